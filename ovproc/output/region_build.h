#pragma once

// Small runs at the end of a run, on its work area, each of which dissolves a few of its polygons
// into one area. They are planar already.

#include <memory>

#include "ovproc/base/work_area.h"

// While it lives the work area has the parameters of such runs: one layer of areas, and region
// records as output. The run's own come back whatever happens, since its owner reads them. Ends the
// run with OV_NO_PARAMS when memory is missing.
class OvUnionRuns {
 public:
  explicit OvUnionRuns(OvWorkArea& work);
  ~OvUnionRuns() { work_.params = run_; }
  OvUnionRuns(const OvUnionRuns&) = delete;
  OvUnionRuns& operator=(const OvUnionRuns&) = delete;

  OvParamBlock& params() { return *params_; }
  int32_t count() const { return count_; }

  void begin();  // empties the store, for the caller to load the polygons
  void unite();  // into the open sinks

 private:
  OvWorkArea& work_;
  OvParamBlock* const run_;
  const std::unique_ptr<OvParamBlock> params_;
  int32_t count_ = 0;
};
