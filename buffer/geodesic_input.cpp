/*
 * Prepares the features of a geodesic buffer in two separate steps. Cutting rebuilds each loaded
 * shape vertex by vertex and collects the results in op.cut, which op.inputs() answers from then
 * on. Thinning reads whatever op.zone_input() gives and leaves its lines in op.previous, which
 * that call prefers afterwards; while op.previous is empty, it therefore works on the cut lines.
 */
#include "buffer/geodesic_input.h"

#include <algorithm>
#include <cmath>

#include "buffer/outline/cutter.h"
#include "buffer/remade_shape.h"
#include "host/progress.h"
#include "host/shape_measures.h"
#include "runtime/log.h"

namespace {

// A value missing at either end is missing in between too, as -DBL_MAX. Otherwise 10 and 20 with a
// share of 0.25 give 12.5.
double interpolated(double from, double to, double share) {
  const bool known = from >= KN_SHAPE_NO_VALUE_BELOW && to >= KN_SHAPE_NO_VALUE_BELOW;
  return known ? from + share * (to - from) : -DBL_MAX;
}

KN_BufferVertex between(const KN_BufferVertex& a, const KN_BufferVertex& b, const OvCoord& at,
                        double share) {
  return {at, interpolated(a.z, b.z, share), interpolated(a.m, b.m, share), 0};
}

// Makes a new shape for each feature, which is valid until the next.
class ShapeCutter {
 public:
  ShapeCutter(const OvGlobe& globe, double chord_height)
      : globe_(globe), cutter_(globe, chord_height, uncounted_) {}

  KN_Feature cut(const KN_Feature& feature) {
    shape_.start(feature.shape);
    for (int32_t part = 0; part < shape_.layout().parts; ++part) cut_part(part);
    return shape_.finish(feature);
  }

 private:
  bool is_area() const { return shape_.layout().kind == KN_SHAPE_POLYGON; }

  KN_BufferVertex read(int32_t i) const {
    KN_BufferVertex vertex = shape_.old_vertex(i);
    vertex.at = {std::clamp(vertex.at.x, globe_.span.xmin, globe_.span.xmax),
                 std::clamp(vertex.at.y, -OV_POLE, OV_POLE)};
    return vertex;
  }

  void start_part(const KN_BufferVertex& vertex) {
    shape_.start_part();
    append(vertex);
  }

  void append(const KN_BufferVertex& vertex) {
    shape_.append(vertex);
    last_ = vertex;
  }

  void cut_part(int32_t part) {
    const int32_t begin = shape_.begin(part);
    for (int32_t i = begin; i < shape_.end(part); ++i) {
      // A copy, since append moves last_ on while the shares of all pieces still count from the
      // start of the segment.
      const KN_BufferVertex from = last_, to = read(i);
      if (i == begin)
        start_part(to);
      else if (!is_area())
        add_segment(from, to);
      else if (std::abs(to.at.x - from.at.x) < OV_HALF_TURN)
        add_edge(from, to);
      else
        add_edge_as_drawn(from, to);
      if (is_area()) shape_.pass_old_vertex();
    }
  }

  void add_segment(const KN_BufferVertex& from, const KN_BufferVertex& to) {
    for (const auto& [at, share] : cutter_.cut(from.at, to.at))
      step_to(between(from, to, at, share));
    step_to(to);
  }

  // With a span from -180 to 180, a step from 179 to -179 ends one part at 180 and starts the next
  // at -180, both with the same Z and M.
  void step_to(const KN_BufferVertex& to) {
    if (const auto crossing = ov_geodesic_wrap_crossing(globe_, last_.at, to.at)) {
      KN_BufferVertex on_edge = between(last_, to, crossing->leaves, crossing->share);
      append(on_edge);
      on_edge.at = crossing->returns;
      start_part(on_edge);
    }
    append(to);
  }

  // A geodesic stays between the longitudes of its ends; only rounding takes it over the edge.
  void add_edge(const KN_BufferVertex& from, const KN_BufferVertex& to) {
    const auto [west, east] = std::minmax(from.at.x, to.at.x);
    const double middle = (west + east) / 2;
    for (const auto& [at, share] : cutter_.cut(from.at, to.at)) {
      // Brings back a longitude that is a whole turn off: between 100 and 180 the middle is 140,
      // and -180 becomes 140 + 40 = 180.
      const double x = std::clamp(middle + ov_longitude_step(middle, at.x), west, east);
      append(between(from, to, {x, at.y}, share));
    }
    append(to);
  }

  // Halves the edge on the map until each piece spans less than half a turn and needs no cut. An
  // edge from -180 to 180 gives halves of 180, which are still too wide and are halved again. The
  // first half is finished before the second, which keeps the vertices in ring order.
  void add_edge_as_drawn(const KN_BufferVertex& from, const KN_BufferVertex& to) {
    if (std::abs(to.at.x - from.at.x) < OV_HALF_TURN && cutter_.cut(from.at, to.at).empty())
      return append(to);
    const OvCoord at{(from.at.x + to.at.x) / 2, (from.at.y + to.at.y) / 2};
    const KN_BufferVertex middle = between(from, to, at, 0.5);
    add_edge_as_drawn(from, middle);
    add_edge_as_drawn(middle, to);
  }

  const OvGlobe& globe_;
  KN_BufferCounts uncounted_;  // the statistics are those of outlines
  OvGeodesicCutter cutter_;
  KN_RemadeShape shape_;
  KN_BufferVertex last_{};
};

// Percent is the share that was kept: 1000 points in and 250 out print 25.00.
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
  // Reads op.loaded itself, because op.inputs() already answers the new, still empty cache. Each
  // shape has to be added before the next cut replaces it.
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
  // A length of 1000 in 50 segments with a reach of 100 gives 0.2. Without segments the earlier
  // ratio stays.
  if (segments > 0) op.profile.segment_ratio = length / static_cast<double>(segments) / op.reach;
  // Comes last, since lines may be the very cache that op.previous holds, which this assignment
  // destroys.
  op.previous = std::move(thinned);
  return segments;
}
