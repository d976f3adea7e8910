/*
 * Keeps segments in left-to-right order at the sweep's height and finds the place of a new one by
 * comparing it with stored ones. An insertion first tries the gap right of a given neighbour and
 * searches the level list only when that does not fit. Both ways, like a replacement, rest on
 * compare, which tells on which side of the new segment a stored one lies. The head has no half,
 * which is how the neighbour functions recognise it.
 */
#include "ovproc/base/sweep_list.h"

#include <algorithm>

#include "ovproc/base/level_list.h"
#include "ovproc/base/work_area.h"

namespace {

using SweepList = OvLevelList<OvSweepNode>;

// Answers of ov_sweep_side are passed on as they come, so it has to use these numbers too.
// kUnknown must be 0 for the sum in compare.
constexpr int32_t kUnknown = 0, kLeft = 1, kRight = 2, kContradiction = 3;

// Which side of a new segment a stored one lies on. The lower ends are compared first, by the end
// that begins higher up, then the upper ends, by the end that stops lower down; where X ranges do
// not meet, no side test is needed.
struct Sides {
  const OvPoint &p1, &p2;  // the new segment, from below
  const OvPoint &q1, &q2;  // the stored one

  int32_t at_lower_ends() const {
    if (p1.y > q1.y) {
      const auto [low, high] = std::minmax(q1.x, q2.x);
      // A stored segment from (0,0) to (4,8) and P1 at (5,2): 5 > 4, so the stored one lies left.
      return p1.x > high ? kLeft : p1.x >= low ? ov_sweep_side(p1, q2, q1) : kRight;
    }
    const auto [low, high] = std::minmax(p1.x, p2.x);
    // Now a stored end is tested against the new segment, so the answers turn round: farther right
    // means kRight.
    return q1.x > high ? kRight : q1.x >= low ? ov_sweep_side(q1, p1, p2) : kLeft;
  }

  int32_t at_upper_ends() const {
    if (p2.y < q2.y) {
      const auto [low, high] = std::minmax(q1.x, q2.x);
      return p2.x > high ? kLeft : p2.x >= low ? ov_sweep_side(p2, q2, q1) : kRight;
    }
    const auto [low, high] = std::minmax(p1.x, p2.x);
    return q2.x > high ? kRight : q2.x >= low ? ov_sweep_side(q2, p1, p2) : kLeft;
  }
};

int32_t compare(const OvPoint& p1, const OvPoint& p2, bool with_serial, const OvPoint& q1,
                const OvPoint& q2, const OvHalfSegment& stored) {
  const Sides sides{p1, p2, q1, q2};
  const int32_t lower = sides.at_lower_ends();
  const int32_t upper = sides.at_upper_ends();
  // Where one pair of ends leaves it open, the other decides: 0 + 2 is kRight. Left at one end and
  // right at the other cannot be ordered.
  if (lower != upper) return lower == 0 || upper == 0 ? lower + upper : kContradiction;
  if (lower != 0) return lower;
  // The same two ends. The store keeps such segments apart if an end of theirs has a serial.
  return with_serial || stored.has_serial() ? kLeft : kUnknown;
}

// Either neighbour may be missing.
bool lies_between(const OvSweepNode* left, const OvHalfSegment& half, const OvSweepNode* right) {
  const bool with_serial = half.has_serial();
  const auto lies = [&](const OvSweepNode* beside, int32_t side) {
    return !beside || compare(half.at(), half.partner()->at(), with_serial, beside->from,
                              beside->to, *beside->half) == side;
  };
  // An equal segment kept apart by a serial answers kLeft, so it may stand left of the half but
  // not right of it. Equal ones thus line up in order of insertion.
  return lies(left, kLeft) && lies(right, kRight);
}

[[noreturn]] void end_run(OvWorkArea& work, const OvHalfSegment* half, const OvHalfSegment* stored,
                          int32_t answer) {
  ov_store_dump_segment(work, half);
  ov_store_dump_segment(work, stored);
  KN_Abnormal_Exit(answer == kUnknown ? OV_STORE_EQUAL_SEGMENT : OV_STORE_CONTRADICTION);
}

}  // namespace

OvSweepNode* ov_sweep_new_list(OvWorkArea& work) {
  OvSweepNode* head = SweepList::new_head(work.pools[OV_POOL_SWEEP]);
  head->half = nullptr;
  return head;
}

void ov_sweep_free_list(OvWorkArea& work, OvSweepNode* head) {
  SweepList::free(work.pools[OV_POOL_SWEEP], head);
}

OvSweepNode* ov_sweep_insert(OvWorkArea& work, OvSweepNode* head, OvHalfSegment* half,
                             OvSweepNode* beside) {
  const OvPoint from = half->at(), to = half->partner()->at();
  SweepList list(work.store, work.pools[OV_POOL_SWEEP], head);
  OvSweepNode* node;
  // An unclear answer merely rules out the shortcut; only the search below ends the run over one.
  if (beside && beside->from == from && lies_between(beside, *half, ov_sweep_right(beside))) {
    node = list.insert_behind(beside);
  } else {
    const bool with_serial = half->has_serial();
    list.search([&](const OvSweepNode& stored) {
      const int32_t answer = compare(from, to, with_serial, stored.from, stored.to, *stored.half);
      if (answer == kUnknown || answer == kContradiction) end_run(work, half, stored.half, answer);
      return answer == kLeft;
    });
    node = list.insert();
  }
  node->half = half;
  node->from = from;
  node->to = to;
  node->place = 0;
  return node;
}

bool ov_sweep_try_replace(OvSweepNode* node, OvHalfSegment* half) {
  // Compared before anything is written. On success the node keeps its position and its `place`
  // value.
  const bool fits = lies_between(ov_sweep_left(node), *half, ov_sweep_right(node));
  if (fits) ov_sweep_replace(node, half);
  return fits;
}

void ov_sweep_remove(OvWorkArea& work, OvSweepNode* node) {
  SweepList::remove(work.pools[OV_POOL_SWEEP], node);
}

OvSweepNode* ov_sweep_left(const OvSweepNode* node) {
  OvSweepNode* left = SweepList::previous(node);
  return left->half ? left : nullptr;
}

OvSweepNode* ov_sweep_right(const OvSweepNode* node) {
  OvSweepNode* right = SweepList::next(node);
  return right->half ? right : nullptr;
}
