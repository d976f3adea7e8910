/*
 * Finds which end of a short shared segment is the crossing of its lines, in tiled runs only. An
 * end passes as the meeting with the frame when some segment there bounds the tile and no two
 * different lines go on from it to the same next point. The crossing is then at the opposite end,
 * or at either one if both pass.
 */
#include "ovproc/classify/frame_pinch.h"

#include <algorithm>
#include <cmath>

OvFramePinch::Crossing OvFramePinch::find(const OvHalfSegment& half) {
  constexpr double kMostTolerances = 4;
  if (!work_.params->tiled_run) return Crossing::none;
  const OvPoint &from = half.at(), &to = half.partner()->at();
  const double length =
      std::hypot(static_cast<double>(to.x - from.x), static_cast<double>(to.y - from.y));
  if (length > kMostTolerances * work_.params->cluster_tolerance) return Crossing::none;
  const bool frame_here = lines_part_at_frame(half);
  if (!lines_part_at_frame(*half.partner()))
    return frame_here ? Crossing::at_partner : Crossing::none;
  return frame_here ? Crossing::at_either : Crossing::here;
}

bool OvFramePinch::lines_part_at_frame(const OvHalfSegment& half) {
  const OvPoint at = half.at();
  const OvHalfSegment* first = &half;
  // The walks that follow go forward only, so they must start from the first half at this point.
  for (const OvHalfSegment* before = first; before && before->at() == at;
       before = ov_yskip_prev(work_, before))
    first = before;
  return lies_on_frame(first) && lines_part(first, half.partner()->at());
}

bool OvFramePinch::lies_on_frame(const OvHalfSegment* half) const {
  const auto bounds = [](const OvClassRecord& classes) {
    // The key on both sides or on neither means that the segment does not bound the tile.
    return ov_classlist_holds(classes.left, kTileFrameKey) !=
           ov_classlist_holds(classes.right, kTileFrameKey);
  };
  const OvPoint at = half->at();
  while (half && half->at() == at && !bounds(*half->segment()->classes))
    half = ov_yskip_next(work_, half);
  return half && half->at() == at;
}

// Whether no two lines go on together from there.
bool OvFramePinch::lines_part(const OvHalfSegment* half, const OvPoint& from) {
  onward_.clear();
  for (const OvPoint at = half->at(); half && half->at() == at; half = ov_yskip_next(work_, half)) {
    const OvPoint to = half->partner()->at();
    const OvClassList* lines = half->segment()->classes->self;
    if (to == from || !lines) continue;
    for (const OvClassEntry* entry = lines->first; entry; entry = entry->next)
      onward_.push_back({to, ov_key_abs(entry->key)});
  }
  std::ranges::sort(onward_, [](const Way& a, const Way& b) {
    return a.to == b.to ? a.line < b.line : ov_point_before(a.to, b.to);
  });
  const auto run_together = [](const Way& a, const Way& b) {
    return a.to == b.to && a.line != b.line;
  };
  // Sorting by end and then by line puts lines with a common end side by side: A, A, B matches at
  // A, B, while A, A is one line and does not.
  return std::ranges::adjacent_find(onward_, run_together) == onward_.end();
}
