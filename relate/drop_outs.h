#pragma once

#include <vector>

#include "relate/pairs.h"

// Which features the runs of one relate, or of one chunk, have left in their planar stores. The
// others have dropped out, provided that a run has read them.
class KN_RelationSet {
 public:
  explicit KN_RelationSet(const KN_RelateInputs& inputs);

  // Lets the request's run report to this set. The layers must outlive the run.
  void listen(KN_OverlayRequest& request, const KN_RelateLayers& layers);

  bool has_dropped_out(int32_t place) const { return marks_[place] == Mark::read; }

 private:
  enum class Mark : uint8_t { unread, read, kept };

  static int32_t report(const OvParamBlock* params, int32_t operation, int32_t layer,
                        int32_t number);

  const KN_RelateInputs& inputs_;
  const KN_RelateLayers* layers_ = nullptr;
  std::vector<Mark> marks_;
};

// Whether the host wants to know, and the pairing tells.
bool KN_Relate_Lists_Drop_Outs(const KN_RelateCall& call);
