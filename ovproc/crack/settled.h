#pragma once

// What changed since a crack pass has compared all segments, and so what the next one has to do.

#include <cstdint>
#include <vector>

#include "ovproc/base/work_area.h"

// The surroundings of some segments: all that may touch one of them or its pieces. They are kept in
// squares, and may be larger than that. Once there are too many, they are everywhere.
class OvUnsettled {
 public:
  OvUnsettled() = default;                       // everywhere
  explicit OvUnsettled(const OvWorkArea& work);  // nowhere yet

  void add(const OvBox& segment);

  bool is_everywhere() const { return squares_.empty(); }
  bool is_nowhere() const { return !is_everywhere() && marked_ == 0; }
  bool touch(const OvBox& segment) const;

  // Whether the surroundings of another segment are among them.
  bool include(const OvBox& segment) const;

 private:
  struct Range {
    int64_t first_column, last_column, first_row, last_row;
    int64_t size() const { return (last_column - first_column + 1) * (last_row - first_row + 1); }
  };
  Range squares_of(const OvBox& box) const;
  template <class Condition>
  bool all_of(const Range& range, Condition holds) const;  // holds(square)

  OvBox extent_{};
  int64_t reach_ = 0;
  int32_t shift_ = 0;  // from coordinates to squares
  int64_t columns_ = 0, marked_ = 0;
  std::vector<bool> squares_;
};

// Where a crack pass may find something to cut, or something that is about to merge. Only a store
// that has been through a pass can have settled. Segments elsewhere need not be compared, unless
// one is cut whose surroundings are not included.
OvUnsettled ov_crack_unsettled(OvWorkArea& work);
