#include "buffer/outline/walk.h"

namespace {

constexpr int32_t kCountEnds = 1;  // what the hooks of line ends are asked

// How many lines end at a point; 1 without a table.
int64_t ends_at(const OvWorkArea& work, const OvPoint& at) {
  const OverlayControlData& request = work.params->request;
  int64_t ends = 1;
  if (request.SharedPointTable && request.FindPointHook)
    request.FindPointHook(work.params, &work.frame.mapping, kCountEnds, at.x, at.y, &ends);
  return ends;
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
