/*
 * Turns a line into the joins from which a pen draws a buffer outline. The full outline runs out
 * along one side and back along the other, while the one-sided pass goes once over a list of
 * turns, from which points close to the straight way may be missing. The pen holds one offset at a
 * time, so joins have to come in the order of travel, with end() after the last. Caps and labels
 * are decided here too, from the table of line ends and the keys of the segments.
 */
#include "buffer/outline/walk.h"

#include <algorithm>

#include "buffer/outline/deloop.h"
#include "ovproc/base/nearest.h"

namespace {

// The test is i - from < 32, so at most 31 points are dropped between two turns. That also bounds
// the work, since run_between goes over the whole run again for each further point.
constexpr int32_t kMostPassedOver = 32;  // points in a row

// How many lines end at a point; 1 without a table.
int64_t ends_at(const OvWorkArea& work, const OvPoint& at) {
  const OverlayControlData& request = work.params->request;
  int64_t ends = 1;
  if (request.SharedPointTable && request.FindPointHook)
    request.FindPointHook(work.params, &work.frame.mapping, OV_HOOK_OPERATION, at.x, at.y, &ends);
  return ends;
}

// Whether the points between two others lead from one to the other, and lie that near to the way.
bool run_between(std::span<const OvCoord> points, double slack) {
  const OvCoord &a = points.front(), &b = points.back();
  // Includes b, so that the last step's direction is tested too. With a at (0, 0), b at (10, 0)
  // and a slack of 1, a point (4, 0.5) passes: 4 * 10 is above 0 and 0.25 is not above 1. A
  // repeated point gives a product of 0 and fails the run.
  for (std::size_t i = 1; i < points.size(); ++i) {
    const OvCoord &at = points[i], &before = points[i - 1];
    const bool onwards = (at.x - before.x) * (b.x - a.x) + (at.y - before.y) * (b.y - a.y) > 0;
    const double squared_gap = ov_squared_distance(at, ov_nearest_on_segment(at, a, b));
    if (!onwards || squared_gap > slack * slack) return false;
  }
  return true;
}

// The points at which an offset has to turn, and the ends. Each end keeps the direction of its
// segment, which says where its cap begins.
std::vector<int32_t> turns_of(const OvBufferLine& line, double slack) {
  std::vector<int32_t> turns{0};
  for (int32_t i = 1; i < line.last(); ++i) {
    const int32_t from = turns.back();
    // The run reaches to point i + 1, so points dropped earlier are measured again against the
    // new, longer way. Points 1 and last - 1 always stay, which keeps the end segments.
    const bool passes = slack > 0 && 0 < from && i + 1 < line.last() &&
                        i - from < kMostPassedOver &&
                        run_between(line.points.subspan(from, i + 2 - from), slack);
    if (!passes) turns.push_back(i);
  }
  turns.push_back(line.last());
  return turns;
}

}  // namespace

OvBufferCaps ov_buffer_end_caps(const OvOutline& outline, const OvBufferLine& line,
                                OvBufferSide side, OvBufferEnd end) {
  const OvPoint first = outline.to_grid(line.points.front());
  const OvPoint last = outline.to_grid(line.points.back());
  // Compared on the grid, so ends that round to the same grid point count as closed, and the table
  // is not asked.
  if (first == last) return {true, true};
  const auto has_cap = [&](const OvPoint& at) {
    const int64_t ends = ends_at(outline.work, at);
    const bool round = end == OvBufferEnd::round;
    return side == OvBufferSide::full ? round || ends != 1 : round && ends >= 1;
  };
  return {has_cap(first), has_cap(last)};
}

bool ov_buffer_join_needs_id(const OvBufferLine& line, int32_t vertex) {
  const int32_t last = line.last();
  const bool at_end = vertex == 0 || vertex == last;
  if (at_end && !line.closed()) return true;
  const int32_t before = vertex == 0 ? last - 1 : vertex == last ? last - 2 : vertex - 1;
  return before < 0 || !line.key(before) || !line.key(at_end ? 0 : vertex);
}

std::optional<OvCoord> ov_buffer_offsets_cross(const OvOutline& outline, const OvBufferOffset& held,
                                               const OvBufferOffset& next) {
  const auto crossing = ov_buffer_segments_relate(outline.to_grid(next.a), outline.to_grid(next.b),
                                                  outline.to_grid(held.a), outline.to_grid(held.b));
  if (!crossing) return std::nullopt;
  return outline.from_grid(*crossing);
}

void ov_buffer_line_full(OvBufferPen& pen, OvOutline& outline, const OvBufferLine& line,
                         const OvBufferStyle& style) {
  const auto labelled = [&](int32_t vertex) {
    return style.labels_joins && ov_buffer_join_needs_id(line, vertex);
  };
  const int32_t last = line.last();
  pen.begin_cap(style.caps.start && labelled(0));
  pen.join({.before = 1, .at = 0, .after = 1, .first = true, .labelled = labelled(0)});
  for (int32_t i = 1; i < last; ++i)
    pen.join({.before = i - 1, .at = i, .after = i + 1, .labelled = labelled(i)});
  pen.join({.before = last - 1,
            .at = last,
            .after = last - 1,
            .last = true,
            .labelled = labelled(last)});
  // Before and after change places on the way back. Points 0, 1, 2 thus get joins at 0, 1, 2 and
  // 1; end() then emits the offset that leads back to 0.
  for (int32_t i = last - 1; i > 0; --i)
    pen.join({.before = i + 1, .at = i, .after = i - 1, .labelled = labelled(i)});
  pen.end();
  outline.close();
}

void ov_buffer_line_side_pass1(OvBufferPen& pen, const OvBufferLine& line,
                               const OvBufferStyle& style) {
  std::vector<int32_t> turns = turns_of(line, style.slack);
  // The entries stay indices into the line, so keys are looked up alike in both directions.
  if (style.side == OvBufferSide::right) std::ranges::reverse(turns);
  pen.begin(turns[0], turns[1]);
  for (std::size_t k = 1; k + 1 < turns.size(); ++k)
    pen.join({.before = turns[k - 1],
              .at = turns[k],
              .after = turns[k + 1],
              .labelled = ov_buffer_join_needs_id(line, turns[k])});
  pen.end();
}
