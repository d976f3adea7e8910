#include "buffer/outline/walk.h"

#include "buffer/outline/deloop.h"

namespace {

constexpr double kSlightStep = 0.1;  // from one offset to the next, of the distance
constexpr std::size_t kFewPoints = 100;

// How many lines end at a point; 1 without a table.
int64_t ends_at(const OvWorkArea& work, const OvPoint& at) {
  const OverlayControlData& request = work.params->request;
  int64_t ends = 1;
  if (request.SharedPointTable && request.FindPointHook)
    request.FindPointHook(work.params, &work.frame.mapping, OV_HOOK_OPERATION, at.x, at.y, &ends);
  return ends;
}

bool is_last_attempt(const OvOutline& outline) {
  return outline.work.params->request.SkipDelooping;
}

}  // namespace

OvBufferCaps ov_buffer_end_caps(const OvOutline& outline, const OvBufferLine& line,
                                OvBufferSide side, OvBufferEnd end) {
  const OvPoint first = outline.to_grid(line.points.front());
  const OvPoint last = outline.to_grid(line.points.back());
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

bool ov_buffer_makes_detour(const OvOutline& outline, const OvBufferStyle& style,
                            std::size_t points, double step) {
  if (!style.full()) return !is_last_attempt(outline) || step >= kSlightStep * style.distance;
  return !(style.caps.start && style.caps.end) && !ov_buffer_spares_detours(outline, points);
}

bool ov_buffer_spares_detours(const OvOutline& outline, std::size_t points) {
  return points > kFewPoints || is_last_attempt(outline);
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
  for (int32_t i = last - 1; i > 0; --i)
    pen.join({.before = i + 1, .at = i, .after = i - 1, .labelled = labelled(i)});
  pen.end();
  outline.close();
}

void ov_buffer_line_side_pass1(OvBufferPen& pen, const OvBufferLine& line,
                               const OvBufferStyle& style) {
  const bool forward = style.side == OvBufferSide::left;
  const int32_t step = forward ? 1 : -1;
  const int32_t from = forward ? 0 : line.last(), to = line.last() - from;
  pen.begin(from, from + step);
  for (int32_t i = from + step; i != to; i += step)
    pen.join({.before = i - step,
              .at = i,
              .after = i + step,
              .labelled = ov_buffer_join_needs_id(line, i)});
  pen.end();
}
