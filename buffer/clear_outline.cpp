#include "buffer/clear_outline.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <ranges>

#include "buffer/outline/deloop.h"
#include "buffer/outline/planar.h"
#include "buffer/passes/outline_pile.h"
#include "glenvor/host_data.h"
#include "host/mbr.h"
#include "host/service_hooks.h"
#include "host/shape_measures.h"
#include "ovproc/base/coords.h"
#include "ovproc/base/ring_index.h"
#include "ovproc/base/tolerances.h"
#include "request/result_writer.h"

namespace {

// A clear outline halves the time of a short line. To look for one in vain doubles that of 10,000
// points, and adds a sixth to that of 2,000.
constexpr int32_t kMostPoints = 2000;

// Of an area, and of the outline of one of its rings. Beyond them runs over stretches take less
// time and memory than one run over the whole.
constexpr int32_t kMostRingPoints = 8000, kMostOutlineVertices = 25'000;

// At corners that may be drawn together. The host is not asked meanwhile.
constexpr std::size_t kMostLooks = 20'000'000;

constexpr double kMostShift = 4;  // of a vertex by a dissolve, in tolerances
constexpr double kGridSlack = 2;  // grid units by which rounding may part two segments that meet

// A vertex, or several that were drawn together. The last of a ring leads to the first.
struct Corner {
  OvCoord at;  // on the grid
  int32_t label;
  double weight = 1;
  double spread = 0;   // how far the vertices lie from there at most
  bool stays = false;  // it cannot be drawn together with the next
};
using Ring = std::vector<Corner>;

OvPoint point_at(const Corner& corner) {
  return {ov_round(corner.at.x), ov_round(corner.at.y)};
}

// The little of a run that an outline needs.
struct Desk {
  explicit Desk(const KN_BufferOperation& op) {
    work.frame.mapping = KN_Graph_Model(op.graph.params);
    ov_coord_set_valid_ranges(work.frame);
    params.xy_used = op.graph.params.xy_tolerance;
    params.request.DecrementCounterHook = KN_Service_Decrement_Counter;
    params.request.CounterData = &op.context;
    work.params = &params;
  }

  OvParamBlock params{};
  OvWorkArea work;
};

std::vector<OvCoord> points_of(const int32_t* shape, const KN_ShapeLayout& layout, int32_t begin,
                               int32_t end) {
  std::vector<OvCoord> points;
  for (int32_t i = begin; i < end; ++i) {
    const auto [x, y] = KN_Shape_Vertex(shape, layout, i);
    if (points.empty() || points.back() != OvCoord{x, y}) points.push_back({x, y});
  }
  return points;
}

// Most loops of an outline come from segments that are shorter than the distance. An area is worth
// the search for a single one.
bool has_short_segments(std::span<const OvCoord> points, double distance, bool is_area) {
  double length = 0;
  for (std::size_t i = 1; i < points.size(); ++i) {
    const double segment = std::sqrt(ov_squared_distance(points[i - 1], points[i]));
    if (is_area && segment < distance) return true;
    length += segment;
  }
  return length < distance * static_cast<double>(points.size() - 1);
}

// Around a point or a line, or along the left of an area's ring, where its outside is. Nothing when
// too much of that is loops.
Ring draw(OvOutline& outline, std::vector<OvCoord> points, bool is_area,
          const OvBufferStyle& style) {
  std::vector<OvOutlineVertex>& vertices = outline.vertices;
  if (is_area) points.push_back(points[1]);
  const OvBufferLine line{points};
  OvPlanarPen pen(outline, line, style);
  if (is_area) {
    pen.outer_side_of_ring();
  } else if (points.size() > 1) {
    ov_buffer_line_full(pen, outline, line, style);
  } else {
    pen.circle(0);
  }
  const bool loses_ground = is_area && !style.full();  // where its long sides cross each other, too
  const bool has_loops = loses_ground || has_short_segments(points, style.distance, is_area);
  if (has_loops && !is_area) ov_buffer_deloop_line(outline, line, style);
  vertices.pop_back();
  if (is_area) {
    vertices.erase(vertices.begin());  // which the turn at the first point replaces
    points.pop_back();
    if (has_loops && !ov_buffer_deloop_ring(outline, points, style)) return {};
  }
  Ring ring;
  for (const OvOutlineVertex& vertex : vertices)
    ring.push_back(
        {{static_cast<double>(vertex.at.x), static_cast<double>(vertex.at.y)}, vertex.label});
  return ring;
}

// A label is that of the segment behind its corner.
void turn_round(Ring& ring) {
  std::ranges::reverse(ring);
  for (std::size_t i = 1; i < ring.size(); ++i) std::swap(ring[i - 1].label, ring[i].label);
}

// Along the side of an area's ring on which the buffer ends. What lies within reach of a hole, or
// of the boundary of an area that shrinks, is taken away as often as the outline runs around it
// backwards, so it must not leave out a wedge.
Ring draw_ring(OvOutline& outline, std::vector<OvCoord> ring, bool is_hole,
               const KN_BufferValues& values, bool labels_joins) {
  const bool shrinks = values.distance < 0;
  if (shrinks) std::ranges::reverse(ring);
  Ring side = draw(outline, std::move(ring), true,
                   {.distance = std::abs(values.distance),
                    .chord_height = values.chord_height,
                    .side = shrinks || is_hole ? OvBufferSide::left : OvBufferSide::full,
                    .labels_joins = labels_joins});
  if (shrinks) turn_round(side);
  return side;
}

// As a dissolve does: always the two that are nearest to each other, and into the middle of all,
// but none out of reach. False when two would stay within `least_gap`, or when it takes too long.
bool draw_together(Ring& ring, double reach, double least_gap) {
  const auto next = [&](std::size_t i) { return i + 1 < ring.size() ? i + 1 : 0; };
  for (std::size_t looks = 0; ring.size() > 2;) {
    looks += ring.size();
    if (looks > kMostLooks) return false;
    std::size_t first = 0;
    double least = HUGE_VAL;
    for (std::size_t i = 0; i < ring.size(); ++i) {
      const double gap = ov_squared_distance(ring[i].at, ring[next(i)].at);
      if (gap >= least || ring[i].stays) continue;
      least = gap;
      first = i;
    }
    if (least > 4 * reach * reach) break;
    const Corner a = ring[first], b = ring[next(first)];
    const double weight = a.weight + b.weight, of_a = a.weight / weight, of_b = b.weight / weight;
    const OvCoord middle{of_a * a.at.x + of_b * b.at.x, of_a * a.at.y + of_b * b.at.y};
    const double spread = std::max(a.spread + std::sqrt(ov_squared_distance(a.at, middle)),
                                   b.spread + std::sqrt(ov_squared_distance(b.at, middle)));
    if (spread >= reach) {
      if (least <= least_gap * least_gap) return false;
      ring[first].stays = true;
      continue;
    }
    ring[next(first)] = {middle, b.label, weight, spread};
    ring.erase(ring.begin() + static_cast<std::ptrdiff_t>(first));
  }
  for (Corner& corner : ring) {
    const OvPoint at = point_at(corner);
    corner.at = {static_cast<double>(at.x), static_cast<double>(at.y)};
  }
  return ring.size() > 2;
}

std::vector<OvPoint> closed_ring_of(const Ring& ring) {
  std::vector<OvPoint> points;
  for (const Corner& corner : ring) points.push_back(point_at(corner));
  points.push_back(points.front());
  return points;
}

// Whether no segment crosses another or comes nearer to one than that.
bool is_clear(KN_PoolSet& pools, std::span<const OvPoint> ring, double clear) {
  OvRingIndex index(pools, std::llround(std::ceil(clear)));
  index.add(ring);
  return index.each_near_pair(0, 0,
                              [clear](int32_t i, const OvWay& way, int32_t k, const OvWay& other) {
                                return i == k || ov_parts_keep_apart(way, other, clear);
                              });
}

// Starts with the topmost corner, of several the rightmost. False unless the ring runs clockwise.
bool turn_to_start(Ring& ring) {
  const auto height = [](const Corner& corner) { return std::pair(corner.at.y, corner.at.x); };
  std::ranges::rotate(ring, std::ranges::max_element(ring, {}, height));
  const OvCoord &top = ring[0].at, &before = ring.back().at, &behind = ring[1].at;
  return (top.x - before.x) * (behind.y - top.y) < (top.y - before.y) * (behind.x - top.x);
}

KN_KeptShape shape_of(const Ring& ring, const OvOutline& outline) {
  const auto count = static_cast<int32_t>(ring.size());
  const KN_ShapeLayout layout = KN_Shape_Layout(KN_SHAPE_POLYGON, 1, count + 1);
  std::vector<int32_t> shape(layout.words), parentage{0};
  std::vector<KN_ParentageTuple> arcs;
  shape[0] = KN_SHAPE_POLYGON;
  shape[9] = 1;
  shape[10] = count + 1;
  KN_Mbr box = KN_EMPTY_MBR;
  for (int32_t i = 0; i <= count; ++i) {
    const OvCoord at = outline.from_grid(point_at(ring[i % count]));
    store<OvCoord>(shape.data() + layout.xy + int64_t{4} * i, at);
    box = KN_Mbr_Union(box, {at.x, at.y, at.x, at.y});
    if (i == count || !ring[i].label) continue;
    if (i == 0 || ring[i].label != ring[i - 1].label) arcs.push_back({i + 1, 0, ring[i].label});
    ++arcs.back().segments;
  }
  for (const auto& [first, segments, label] : arcs) {
    parentage.insert(parentage.end(), {first, segments, label});
    if (label == outline.double_arc.label)
      parentage.insert(parentage.end(), {first, segments, outline.double_arc.other});
  }
  parentage[0] = static_cast<int32_t>(parentage.size() / 3);
  store<KN_Mbr>(shape.data() + layout.box, box);
  KN_Feature feature;
  feature.shape = shape.data();
  feature.parentage = parentage[0] ? parentage.data() : nullptr;
  return KN_KeptShape(feature);
}

// Which rings of an area are holes, where each lies in an outer one and none comes near itself or
// another. Else nothing.
std::vector<bool> holes_among(OvRingIndex& index) {
  const auto count = static_cast<int32_t>(index.rings().size());
  std::vector<bool> are_holes, lie_in_one(count);
  for (int32_t ring = 0; ring < count; ++ring) {
    if (index.comes_near_itself(ring)) return {};
    are_holes.push_back(ov_twice_ground(index.vertices(ring)) < 0);
  }
  bool are_apart = true;
  index.sort();
  index.each_two_near([&](int32_t a, int32_t b) {
    if (are_holes[a] == are_holes[b]) {
      are_apart &= index.stand_apart(a, b);
      return;
    }
    if (are_holes[a]) std::swap(a, b);
    are_apart &= index.keep_apart(a, b);
    if (index.turns_around(a, index.vertices(b).front())) lie_in_one[b] = true;
  });
  return are_apart && index.looks.are_left() && lie_in_one == are_holes ? are_holes
                                                                        : std::vector<bool>();
}

// Whether an outline that is drawn here has all that one of a run would have.
bool can_draw(const KN_BufferOperation& op, const KN_Feature& feature, const KN_ShapeLayout& layout,
              const KN_BufferValues& values) {
  const bool keeps_values = layout.has_z || layout.has_m || layout.has_ids || op.target.has_z ||
                            op.target.has_m || feature.parentage;
  return !op.globe && !op.host_transforms && !op.to_lines && !keeps_values &&
         values.tolerance * op.graph.params.xy_scale >= kFinestGridTolerance &&
         std::abs(values.distance) > 2 * kClusterReach * values.tolerance;
}

// The outlines of an area's rings, each along the side on which the buffer ends. None when in
// doubt.
KN_KeptShapes outline_rings(const KN_BufferOperation& op, const KN_Feature& area,
                            const KN_BufferValues& values, bool labels_arcs) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(area.shape, KN_PartStarts::marked);
  if (!can_draw(op, area, layout, values) || layout.points > kMostRingPoints) return {};
  Desk desk(op);
  OvOutline outline(desk.work, ov_buffer_precision_tolerance(KN_Shape_Box(area.shape, layout)));
  std::vector<std::vector<OvCoord>> rings;
  std::deque<std::vector<OvPoint>> boundaries;  // which stay in place for the index
  OvRingIndex index(desk.work.pools, std::llround(kGridSlack));
  KN_KeptShapes outlines;
  try {
    for (int32_t part = 0; part < layout.parts; ++part) {
      if (area.shape[layout.starts + part] < 0) continue;
      rings.push_back(points_of(area.shape, layout, KN_Shape_Part_Begin(area.shape, layout, part),
                                KN_Shape_Part_End(area.shape, layout, part)));
      if (rings.back().size() < 4) return {};
      std::vector<OvPoint>& boundary = boundaries.emplace_back();
      for (const OvCoord& at : rings.back()) boundary.push_back(outline.to_grid(at));
      index.add(boundary);
    }
    const std::vector<bool> are_holes = holes_among(index);
    if (are_holes.empty()) return {};

    for (std::size_t i = 0; i < rings.size(); ++i) {
      outline.vertices.clear();
      outline.double_arc = {};
      const Ring side = draw_ring(outline, std::move(rings[i]), are_holes[i], values, labels_arcs);
      if (side.empty() || std::ssize(side) > kMostOutlineVertices) return {};
      outlines.push_back(shape_of(side, outline));
    }
  } catch (const OvprocStatEnum&) {  // the runs will say so in their way
    return {};
  }
  op.context.buffer.counts += desk.work.buffer_counts;
  return outlines;
}

// Whether no vertex of a buffer lies too near to the boundary. An outline that loses ground may go
// to the boundary and back in a narrow wedge. That can turn over where vertices are drawn together,
// and would then be kept.
bool keeps_distance(const int32_t* buffer, const KN_Feature& area, const KN_BufferValues& values) {
  const double least = std::abs(values.distance) - kMostShift * values.tolerance;
  if (least <= 0) return true;
  const KN_ShapeLayout of_buffer = KN_Shape_Read_Layout(buffer);
  std::vector<OvCoord> vertices = points_of(buffer, of_buffer, 0, of_buffer.points);
  std::ranges::sort(vertices, {}, &OvCoord::x);  // so that each ring finds those near it
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(area.shape, KN_PartStarts::marked);
  for (int32_t part = 0; part < layout.parts; ++part) {
    const std::vector<OvCoord> ring =
        points_of(area.shape, layout, KN_Shape_Part_Begin(area.shape, layout, part),
                  KN_Shape_Part_End(area.shape, layout, part));
    if (area.shape[layout.starts + part] < 0 || ring.empty()) continue;
    const auto [left, right] = std::ranges::minmax(ring | std::views::transform(&OvCoord::x));
    const auto near = std::ranges::lower_bound(vertices, left - least, {}, &OvCoord::x);
    const auto far = std::ranges::upper_bound(vertices, right + least, {}, &OvCoord::x);
    if (!ov_buffer_keep_away({near, far}, ring, least)) return false;
  }
  return true;
}

}  // namespace

std::optional<KN_KeptShape> KN_Buffer_Clear_Outline(const KN_BufferOperation& op,
                                                    const KN_Feature& feature,
                                                    const KN_BufferValues& values) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(feature.shape, KN_PartStarts::marked);
  const bool is_area = layout.kind == KN_SHAPE_POLYGON;
  if (!can_draw(op, feature, layout, values) || (op.tracks && !is_area) || layout.parts > 1 ||
      (!layout.has_parts() && layout.points > 1) || layout.points > kMostPoints)
    return std::nullopt;
  const std::vector<OvCoord> points = points_of(feature.shape, layout, 0, layout.points);
  if (points.empty() || (is_area && points.size() < 4)) return std::nullopt;
  // The outline of a closed line meets itself at the seam. Flat ends leave nothing of a point.
  const bool is_flat = layout.has_parts() && !is_area && op.options.flat();
  const bool is_point = points.size() == 1;
  if (is_point ? is_flat : !is_area && points.front() == points.back()) return std::nullopt;

  Desk desk(op);
  OvOutline outline(desk.work, ov_buffer_precision_tolerance(KN_Shape_Box(feature.shape, layout)));
  std::vector<OvPoint> boundary;
  Ring ring;
  try {
    for (const OvCoord& at : points) boundary.push_back(outline.to_grid(at));
    ring = is_area ? draw_ring(outline, points, false, values, true)
                   : draw(outline, points, false,
                          {.distance = values.distance,
                           .chord_height = values.chord_height,
                           .caps = {!is_flat, !is_flat}});
  } catch (const OvprocStatEnum&) {  // the runs will say so in their way
    return std::nullopt;
  }
  // Where a boundary crosses itself, however little, its outline may run through the area.
  const double scale = op.graph.params.xy_scale;
  const double least_gap = 2 * kClusterReach * op.graph.params.xy_tolerance * scale;
  if (!draw_together(ring, kClusterReach * values.tolerance * scale, least_gap) ||
      !turn_to_start(ring) || !is_clear(desk.work.pools, closed_ring_of(ring), least_gap) ||
      (is_area && !is_clear(desk.work.pools, boundary, kGridSlack)))
    return std::nullopt;
  KN_KeptShape buffer = shape_of(ring, outline);
  if (values.distance < 0 && !keeps_distance(buffer.feature().shape, feature, values))
    return std::nullopt;
  op.context.buffer.counts += desk.work.buffer_counts;
  return buffer;
}

KN_BufferRun KN_Buffer_Dissolve_Rings(const KN_BufferOperation& op, const KN_Feature& area,
                                      const KN_BufferValues& values, bool labels_arcs,
                                      KN_WorkImage& image) {
  int32_t& arcs = op.context.buffer.circle_counter;
  const int32_t arcs_before = arcs;
  KN_KeptShapes outlines = outline_rings(op, area, values, labels_arcs);
  bool runs_backwards = values.distance < 0;
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(area.shape, KN_PartStarts::marked);
  for (int32_t part = 0; part < layout.parts; ++part)
    runs_backwards |=
        area.shape[layout.starts + part] >= 0 && KN_Shape_Ring_Area(area.shape, layout, part) < 0;
  // What runs backwards counts only beside what it runs in, so a heap of them cannot be shared out.
  if (!outlines.empty() && !(runs_backwards && KN_Buffer_Is_Heap(outlines))) {
    KN_OutlinePile pile;
    for (KN_KeptShape& outline : outlines)
      if (runs_backwards)
        image.add(op.staged, outline.feature());
      else
        pile.add({std::move(outline)});
    if (!pile.empty()) KN_Buffer_Stage_Pile(op, pile, values.tolerance, image);
    KN_BufferRun run = KN_Buffer_Dissolve_Image(image, KN_Setup::Buffer_Dissolve, values.tolerance);
    bool is_sound = true;
    if (runs_backwards)
      KN_Buffer_Write(op, *run, {.host_numbers = false}, [&](const KN_Feature& buffer) {
        is_sound = keeps_distance(buffer.shape, area, values);
      });
    if (is_sound) return run;
    image.renew();
  }
  arcs = arcs_before;
  return {};
}

bool KN_Buffer_Keep_Clear(KN_BufferOperation& op, const KN_Feature& feature,
                          const KN_BufferValues& values, const KN_Feature* source,
                          bool is_last_zone) {
  int32_t& arcs = op.context.buffer.circle_counter;
  const int32_t arcs_before = arcs;
  std::optional<KN_KeptShape> outline = KN_Buffer_Clear_Outline(op, feature, values);
  if (!is_last_zone || !outline) arcs = arcs_before;
  if (!outline) return false;
  KN_Feature buffer = outline->feature();
  if (!is_last_zone) buffer.parentage = nullptr;
  buffer.rows = feature.rows;
  KN_Check(KN_Fid_Get_New(&op.context, &op.target.cls, &buffer.id));
  KN_Buffer_Keep(op, buffer, source);
  return true;
}
