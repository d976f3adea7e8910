#include "buffer/outline/runs.h"

#include <algorithm>
#include <cmath>

#include "buffer/outline/circle.h"
#include "buffer/outline/deloop.h"
#include "buffer/outline/geodesic.h"
#include "buffer/outline/planar.h"
#include "host/class_image.h"
#include "ovproc/base/tolerances.h"
#include "ovproc/input/class_table.h"
#include "ovproc/input/extents.h"
#include "ovproc/output/results.h"
#include "ovproc/output/sinks.h"
#include "ovproc/run/run_guard.h"
#include "ovproc/run/special_runs.h"
#include "runtime/lent_value.h"

namespace {

constexpr int32_t kLayer = 1;
constexpr int32_t kFirstRecord = 2;      // behind the table's header
constexpr std::size_t kShortRing = 130;  // vertices: its loops are not worth the search

// ---- The frame

// Makes the cache of the input current for as long as it lives.
class Reading {
 public:
  explicit Reading(const OvWorkArea& work)
      : current_(ov_context(work)->channels.current, cache_of(work.params->request)) {}

 private:
  static KN_ChannelCache* cache_of(const OverlayControlData& request) {
    const auto layer = static_cast<OvKind>(request.LayerType[0]);
    const KN_FTYPE kind = layer == OvKind::area   ? KN_FTYPE_AREA
                          : layer == OvKind::line ? KN_FTYPE_LINE
                                                  : KN_FTYPE_POINT;
    return request.LayerImage[0]->kind(kind).geometry.cache;
  }

  KN_LentValue<KN_ChannelCache*> current_;
};

enum class Labels { dropped, become_sources };

// One run, with the record that it is at.
class Run {
 public:
  Run(OvWorkArea& work, int32_t channel, const KN_Mbr& extent, Labels labels)
      : work(work),
        globe(ov_context(work)->buffer.globe),
        record(work, channel, kLayer, OvRecordForm::coordinates),
        outline(work, globe ? globe->precision : ov_buffer_precision_tolerance(extent)),
        labels_(labels) {}

  // Reads the header of a record; false when there is none.
  bool seek(int32_t number) {
    const Reading reading(work);
    if (!ov_input_seek_record(record, number)) return false;
    ov_input_read_header(record);
    box = KN_EMPTY_MBR;
    if (globe && record.has_box) ov_input_read_box(record, box);
    return true;
  }

  // Calls take(n) at the n-th record of features.
  template <class Take>
  void each_record(Take take) {
    for (int32_t n = 1; seek(kFirstRecord + n - 1); ++n) take(n);
  }

  void go_to(const OvBufferStretch& stretch) {
    if (!seek(stretch.record)) throw OV_NO_SUCH_RECORD;
  }

  void require_single_heights() const {
    if (record.has_z && record.attr_items != record.vertex_count) throw OV_BUFFER_HEIGHTS;
  }

  // The line is valid until the next is read.
  OvBufferLine read(int32_t first, int32_t count) {
    const Reading reading(work);
    ov_input_read_stretch(record, first, count);
    if (!globe) return {record.coords, record.attrs, record.parts};
    check_span();
    return {record.coords};
  }
  OvBufferLine read() { return read(1, record.vertex_count); }

  // Without repeated vertices, unless values or sources are counted by them.
  OvBufferLine read(const OvBufferStretch& stretch) {
    const OvBufferLine line = read(stretch.first, stretch.count);
    if (record.has_z || record.part_entries || line.points.empty()) return line;
    return {line.points.first(ov_drop_repeated_vertices(&record.coords.front().x, stretch.count))};
  }

  // Writes the outline, and says that line number `element` comes from the source.
  void write(const OvBufferLine& line, int32_t element, int32_t source) {
    outline.write(line, labels_ == Labels::become_sources);
    ov_output_write_arf(work, element, kLayer, source);
  }

  OvWorkArea& work;
  const OvGlobe* const globe;  // null in the plane
  OvFeatureRecord record;
  KN_Mbr box = KN_EMPTY_MBR;  // of the record's feature, if the run is geodesic and it has one
  OvOutline outline;

 private:
  // An operation draws around results of its own, which rounding to the grid has moved.
  void check_span() const {
    const double slack = labels_ == Labels::become_sources ? 1 / work.frame.mapping.xy.scale : 0;
    for (const OvCoord& point : record.coords) ov_geodesic_check_point(*globe, point, slack);
  }

  const Labels labels_;
};

// The runs whose labels become sources are those of the buffer operations, which have a tolerance.
template <class Body>
KN_Status run(const OverlayControlData& request, Labels labels, Body body) {
  return ov_run_guarded(request, 0, [&](OvWorkArea& work) {
    Ovproc_Load_Control(&request, *work.params);
    const auto [channel, header] = [&] {
      const Reading reading(work);
      ov_input_coordinate_conversion(work);
      return ov_input_open_table(work, work.params->layers[0].source);
    }();
    if (labels == Labels::become_sources) ov_tol_setup(work);
    ov_start_pools(work);
    ov_output_open_lines(work);
    Run run(work, channel, header.extent, labels);
    body(run);
    ov_output_close_lines(work);
    if (request.AddRunStatsHook) request.AddRunStatsHook(&ov_context(work)->buffer.counts, &work);
  });
}

// ---- One outline

// Runs a step under a profile clock while the run is logged.
template <class Step>
void timed(OvWorkArea& work, const char* clock, Step step) {
  ov_run_timed(work, clock, [&](OvWorkArea&) { step(); });
}

template <class Deloop>
void draw_with(OvBufferPen& pen, OvOutline& outline, const OvBufferLine& line,
               const OvBufferStyle& style, bool deloops, Deloop deloop) {
  if (line.points.size() == 1) return pen.circle(0);
  timed(outline.work, "bufferline", [&] {
    if (style.full())
      ov_buffer_line_full(pen, outline, line, style);
    else
      ov_buffer_line_side_pass1(pen, line, style);
  });
  if (deloops) timed(outline.work, "delooping", deloop);
  if (!style.full()) pen.close_along_line();
}

// Leaves the outline empty for a line without points. Answers whether it has crossed the edge of
// the span; the detours would then pass for loops.
bool draw(Run& run, const OvBufferLine& line, const OvBufferStyle& style, bool deloops) {
  OvOutline& outline = run.outline;
  if (line.points.empty()) return false;
  if (!run.globe) {
    OvPlanarPen pen(outline, line, style);
    draw_with(pen, outline, line, style, deloops,
              [&] { ov_buffer_deloop_line(outline, line, style); });
    return false;
  }
  ov_geodesic_buffer_setup(*run.globe, style.chord_height);
  // Near a pole the dissolve of the zone before has left vertices that are apart only in degrees.
  // Each would get an arc or a spike, and so they would multiply from zone to zone.
  const double least_gap =
      style.favours_left ? 2 * ov_radians(style.tolerance) * run.globe->axis : 0;
  const OvGeodesicLine course(*run.globe, line.points, run.box, least_gap);
  OvGeodesicPen pen(outline, course, style);
  draw_with(pen, outline, {course.places}, style, deloops, [&] {
    if (!pen.crossed_edge()) ov_geodesic_deloop_line(outline, course, style);
  });
  return pen.crossed_edge();
}

bool runs_clockwise(std::span<const OvCoord> ring) {
  double twice_area = 0;
  for (std::size_t i = 2; i < ring.size(); ++i)
    twice_area += (ring[i].x - ring[0].x) * (ring[i - 1].y - ring[0].y) -
                  (ring[i - 1].x - ring[0].x) * (ring[i].y - ring[0].y);
  return twice_area > 0;
}

// Around a ring whose inside is covered already: the offset of its outer side is enough. Where
// there are other rings it must not cover what lies in it, and is closed along the ring.
void draw_outer_side(Run& run, const OvBufferLine& line, OvBufferStyle style, bool is_only_ring,
                     bool deloops) {
  std::vector<OvCoord> points(line.points.begin(), line.points.end());
  std::vector<const OvClassList*> sources(line.sources.begin(), line.sources.end());
  points.push_back(points[1]);  // the turn at the start belongs to the outline
  if (!sources.empty()) {
    sources.back() = sources.front();
    sources.push_back(nullptr);
  }
  const OvBufferLine ring{.points = points, .sources = sources};
  if (!runs_clockwise(line.points)) style.side = OvBufferSide::left;  // a hole (walk.h)
  OvPlanarPen pen(run.outline, ring, style);
  pen.outer_side_of_ring();
  if (deloops) ov_buffer_deloop_line(run.outline, ring, style);
  if (!is_only_ring)
    for (int32_t i = ring.last(); i >= 0; --i) run.outline.emit_point(points[i], i);
  run.outline.close();
}

OvBufferStyle style_of(const KN_BufferValues& values) {
  return {.distance = values.distance,
          .chord_height = values.chord_height,
          .tolerance = values.tolerance};
}

// Each point has its own pole to heed, whatever the box of its feature says.
void draw_circle(Run& run, const OvBufferLine& points, int32_t point, const OvBufferStyle& style) {
  if (!run.globe) return OvPlanarPen(run.outline, points, style).circle(point);
  if (point == 0) ov_geodesic_buffer_setup(*run.globe, style.chord_height);
  const OvGeodesicLine centre(*run.globe, points.points.subspan(point, 1));
  OvGeodesicPen(run.outline, centre, style).circle(0);
}

OvBufferCaps caps_of(const Run& run, const OvBufferLine& line, OvBufferSide side, OvBufferEnd end) {
  return line.points.size() > 1 ? ov_buffer_end_caps(run.outline, line, side, end) : OvBufferCaps{};
}

OvBufferLine piece_of(const OvBufferLine& line, const OvBufferStretch& stretch) {
  if (stretch.pieces == 1 || line.last() < 1) return line;
  const int64_t last = line.last(), shared = 1 + last / stretch.pieces / 2;
  const int64_t first = std::max<int64_t>(stretch.piece * last / stretch.pieces - shared, 0);
  const int64_t end = std::max((stretch.piece + 1) * last / stretch.pieces, first + 1) + 1;
  const auto cut = [&](auto all) { return all.empty() ? all : all.subspan(first, end - first); };
  return {cut(line.points), cut(line.values), cut(line.sources)};
}

}  // namespace

KN_Status Ovproc_Copy_Lines(const OverlayControlData& request) {
  return run(request, Labels::dropped, [](Run& run) {
    run.each_record([&](int32_t n) {
      const OvBufferLine line{run.read().points};
      for (const OvCoord& point : line.points) run.outline.emit_point(point, 0);
      std::vector<OvOutlineVertex>& vertices = run.outline.vertices;
      vertices.erase(std::ranges::unique(vertices, {}, &OvOutlineVertex::at).begin(),
                     vertices.end());
      run.write(line, n, run.record.feature);
    });
  });
}

KN_Status Ovproc_Buffer_Raw(const OverlayControlData& request, double distance, OvBufferSide side,
                            OvBufferEnd end, double chord_height) {
  return run(request, Labels::dropped, [&](Run& run) {
    if (!(distance > 0)) throw OV_BUFFER_DISTANCE;
    run.each_record([&](int32_t n) {
      const OvBufferLine line{run.read().points};
      draw(run, line, {distance, chord_height, side, caps_of(run, line, side, end)}, false);
      run.write(line, n, n);
    });
  });
}

KN_Status Ovproc_Buffer_Points(const OverlayControlData& request, const KN_BufferValues& values) {
  return run(request, Labels::become_sources, [&](Run& run) {
    run.each_record([&](int32_t n) {
      run.require_single_heights();
      if (!(values.distance > 0)) return;
      const OvBufferLine points = run.read();
      for (int32_t point = 0; point <= points.last(); ++point) {
        draw_circle(run, points, point, style_of(values));
        run.write(points, n, run.record.feature);
      }
    });
  });
}

KN_Status Ovproc_Buffer_Areas(const OverlayControlData& request, const KN_BufferValues& values,
                              const OvBufferStretch& stretch, bool last_zone, OvBufferSide needed,
                              std::vector<OvCoord>* vertices) {
  return run(request, Labels::become_sources, [&](Run& run) {
    const bool is_only_ring = !run.seek(kFirstRecord + 1);
    run.go_to(stretch);
    run.require_single_heights();
    OvBufferStyle style = style_of(values);
    style.distance = std::abs(style.distance);
    style.labels_joins = last_zone;
    style.favours_left = run.globe && needed != OvBufferSide::full;
    if (!(style.distance > 0) || stretch.count == 0) return;
    const OvBufferLine line = run.read(stretch);
    if (run.globe && needed == OvBufferSide::right)
      std::reverse(run.record.coords.begin(), run.record.coords.begin() + std::ssize(line.points));
    if (vertices) vertices->assign(line.points.begin(), line.points.end());
    const bool has_outer_side = !run.globe && needed == OvBufferSide::left && line.values.empty();
    if (has_outer_side && line.points.size() > 1 && !line.closed()) style.side = OvBufferSide::left;
    if (has_outer_side && line.points.size() > 3 && line.closed())
      draw_outer_side(run, line, style, is_only_ring, !request.SkipDelooping);
    else
      draw(run, line, style,
           !request.SkipDelooping && (run.globe || line.points.size() > kShortRing));
    run.write(line, 1, run.record.feature);
  });
}

KN_Status Ovproc_Buffer_Lines(const OverlayControlData& request, const KN_BufferValues& values,
                              OvBufferSide side, OvBufferEnd end, const OvBufferStretch& stretch,
                              OvBufferLineResult& result) {
  OvBufferStyle style = style_of(values);
  style.side = side;
  bool crossed_edge = false;
  const KN_Status status = run(request, Labels::become_sources, [&](Run& run) {
    run.go_to(stretch);
    if (request.IdToXYHook)
      request.IdToXYHook(run.work.params, OV_HOOK_OPERATION, run.record.feature, &style.distance,
                         &style.chord_height);
    if (!(style.distance > 0) || stretch.count == 0) return;
    const OvBufferLine whole = run.read(stretch);
    const OvBufferLine line = piece_of(whole, stretch);
    style.caps = caps_of(run, whole, side, end);
    style.caps.start &= line.points.begin() == whole.points.begin();
    style.caps.end &= line.points.end() == whole.points.end();
    if (!run.globe && line.values.empty())
      style.slack = ov_buffer_chord_height(
          style.distance, ov_buffer_num_circle_points(style.distance, style.chord_height));
    crossed_edge = draw(run, line, style, !request.SkipDelooping);
    run.write(line, 1, run.record.feature);
  });
  if (status.ok()) result = {style.caps, style.distance, crossed_edge};
  return status;
}
