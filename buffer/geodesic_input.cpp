#include "buffer/geodesic_input.h"

#include <algorithm>
#include <cmath>

#include "buffer/outline/cutter.h"
#include "host/progress.h"
#include "host/shape_measures.h"
#include "request/shape_builder.h"
#include "runtime/log.h"

namespace {

constexpr int32_t kWordsOfDouble = sizeof(double) / sizeof(int32_t);

struct Vertex {
  OvCoord at;
  double z, m;
  int32_t id;
};

double interpolated(double from, double to, double share) {
  const bool known = from >= KN_SHAPE_NO_VALUE_BELOW && to >= KN_SHAPE_NO_VALUE_BELOW;
  return known ? from + share * (to - from) : -DBL_MAX;
}

Vertex between(const Vertex& a, const Vertex& b, const OvCoord& at, double share) {
  return {at, interpolated(a.z, b.z, share), interpolated(a.m, b.m, share), 0};
}

// Makes a new shape for each feature, which is valid until the next.
class ShapeCutter {
 public:
  ShapeCutter(const OvGlobe& globe, double chord_height)
      : globe_(globe), cutter_(globe, chord_height, uncounted_) {}

  KN_Feature cut(KN_Feature feature) {
    layout_ = KN_Shape_Read_Layout(feature.shape);
    assembly_.clear();
    positions_.clear();
    for (int32_t part = 0; part < layout_.parts; ++part) cut_part(feature.shape, part);
    if (feature.parentage && is_area()) move_parentage(feature.parentage);
    feature.shape = KN_Assembly_Make_Shape(assembly_, feature.shape[0], shape_room_, nullptr);
    feature.parentage = KN_Assembly_Make_Parentage(assembly_, parentage_room_, nullptr);
    return feature;
  }

 private:
  bool is_area() const { return layout_.kind == KN_SHAPE_POLYGON; }

  Vertex read(const int32_t* shape, int32_t i) const {
    const auto value = [&](bool has, int64_t values) {
      return has ? load<double>(shape + values + int64_t{kWordsOfDouble} * i) : -DBL_MAX;
    };
    const auto [x, y] = KN_Shape_Vertex(shape, layout_, i);
    return {{std::clamp(x, globe_.span.xmin, globe_.span.xmax), std::clamp(y, -OV_POLE, OV_POLE)},
            value(layout_.has_z, layout_.z),
            value(layout_.has_m, layout_.m),
            layout_.has_ids ? shape[layout_.ids + i] : 0};
  }

  void start_part(const Vertex& vertex) {
    assembly_.part_starts.append(assembly_.points(), nullptr);
    append(vertex);
  }

  void append(const Vertex& vertex) {
    assembly_.xy.append({vertex.at.x, vertex.at.y}, nullptr);
    if (layout_.has_z) assembly_.z.append(vertex.z, nullptr);
    if (layout_.has_m) assembly_.m.append(vertex.m, nullptr);
    if (layout_.has_ids) assembly_.ids.append(vertex.id, nullptr);
    last_ = vertex;
  }

  void cut_part(const int32_t* shape, int32_t part) {
    const int32_t begin = KN_Shape_Part_Begin(shape, layout_, part);
    for (int32_t i = begin; i < KN_Shape_Part_End(shape, layout_, part); ++i) {
      const Vertex from = last_, to = read(shape, i);
      if (i == begin)
        start_part(to);
      else if (!is_area())
        add_segment(from, to);
      else if (std::abs(to.at.x - from.at.x) < OV_HALF_TURN)
        add_edge(from, to);
      else
        add_edge_as_drawn(from, to);
      positions_.push_back(assembly_.points());
    }
  }

  void add_segment(const Vertex& from, const Vertex& to) {
    for (const auto& [at, share] : cutter_.cut(from.at, to.at))
      step_to(between(from, to, at, share));
    step_to(to);
  }

  void step_to(const Vertex& to) {
    if (const auto crossing = ov_geodesic_wrap_crossing(globe_, last_.at, to.at)) {
      Vertex on_edge = between(last_, to, crossing->leaves, crossing->share);
      append(on_edge);
      on_edge.at = crossing->returns;
      start_part(on_edge);
    }
    append(to);
  }

  // A geodesic stays between the longitudes of its ends; only rounding takes it over the edge.
  void add_edge(const Vertex& from, const Vertex& to) {
    const auto [west, east] = std::minmax(from.at.x, to.at.x);
    const double middle = (west + east) / 2;
    for (const auto& [at, share] : cutter_.cut(from.at, to.at)) {
      const double x = std::clamp(middle + ov_longitude_step(middle, at.x), west, east);
      append(between(from, to, {x, at.y}, share));
    }
    append(to);
  }

  void add_edge_as_drawn(const Vertex& from, const Vertex& to) {
    if (std::abs(to.at.x - from.at.x) < OV_HALF_TURN && cutter_.cut(from.at, to.at).empty())
      return append(to);
    const OvCoord at{(from.at.x + to.at.x) / 2, (from.at.y + to.at.y) / 2};
    const Vertex middle = between(from, to, at, 0.5);
    add_edge_as_drawn(from, middle);
    add_edge_as_drawn(middle, to);
  }

  void move_parentage(const int32_t* block) {
    const std::span tuples(reinterpret_cast<const KN_ParentageTuple*>(block + 1), block[0]);
    const auto position = [&](int32_t vertex) {
      return positions_[std::clamp(vertex, 1, layout_.points) - 1];
    };
    for (const auto& [first, segments, source] : tuples)
      assembly_.parentage.append(
          {position(first), position(first + segments) - position(first), source}, nullptr);
  }

  const OvGlobe& globe_;
  KN_BufferCounts uncounted_;  // the statistics are those of outlines
  OvGeodesicCutter cutter_;

  KN_ShapeLayout layout_{};
  KN_Assembly assembly_;
  Vertex last_{};
  std::vector<int32_t> positions_;  // of the old vertices among the new, from 1
  KN_GeometryRoom shape_room_{kShapeRoom}, parentage_room_{kParentageRoom};
};

void print_thinning(const OvWeeding& weeding) {
  if (!KN_Log_Enabled()) return;
  const auto mean = [](double sum, int32_t count) { return count ? sum / count : 0; };
  KN_Log_Print(KN_Log_Stream(),
               "\n -- Geodesic Line Thinning--------------------\n\n    InPoints:  %d\n"
               "    OutPoints: %d\n    Percent:   %3.2f\n    Max strip length: %d\n"
               "    Ave strip length: %4.2f",
               weeding.points_in, weeding.points_out,
               100 * mean(weeding.points_out, weeding.points_in), weeding.longest_strip,
               mean(weeding.strip_sum, weeding.strips));
}

}  // namespace

void KN_Buffer_Check_Span(const OvGlobe& globe, const int32_t* shape) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape);
  for (int32_t i = 0; i < layout.points; ++i) {
    const auto [x, y] = KN_Shape_Vertex(shape, layout, i);
    ov_geodesic_check_point(globe, {x, y});
  }
}

void KN_Buffer_Cut_Input(KN_BufferOperation& op) {
  ov_geodesic_buffer_setup(*op.globe, op.least_chord_height);
  ShapeCutter cutter(*op.globe, op.least_chord_height);
  op.cut = std::make_unique<knfeaturecache>(op.input, kBufferCacheSlot);
  KN_Buffer_Each_Feature(op.loaded, [&](const KN_Feature& feature) {
    KN_ClassImage_Poll(*op.loaded.image);
    knfeaturecache_Add_Feature(*op.cut, cutter.cut(feature));
  });
}

int64_t KN_Buffer_Lines_Thin_Geodesic(KN_BufferOperation& op) {
  KN_Progress_Start_Sequence(op.context);
  auto thinned = std::make_unique<knfeaturecache>(op.input, kBufferCacheSlot);
  knfeaturecache& lines = op.zone_input();
  knfeaturecache_Finish_Geodesic(lines, *op.globe, op.least_chord_height);
  double length = 0;
  while (const KN_Feature* line = knfeaturecache_Next_Feature(lines)) {
    KN_ClassImage_Poll(*lines.image);
    length += KN_Shape_Length(line->shape, op.globe);
    knfeaturecache_Add_Feature(*thinned, *line);
    KN_BufferValues own{};
    if (knfeaturecache_Get_Feature_Values(lines, *line, own.distance, own.chord_height))
      knfeaturecache_Set_Feature_Values(*thinned, *line, own.distance, own.chord_height);
  }
  knfeaturecache_Release_Feature(lines);
  print_thinning(*lines.weeding);

  const int64_t segments = thinned->segments;
  if (segments > 0) op.profile.segment_ratio = length / static_cast<double>(segments) / op.reach;
  op.previous = std::move(thinned);
  return segments;
}
