/*
 * Turns the arcs, polygons and labels of a coverage into the segments and points of a run. An arc
 * goes through an ArcReader: its coordinates become grid points in a record that the next arc
 * overwrites, and each pair of neighbouring points becomes a segment with the keys of its two
 * sides and, where the run needs it, of the arc. Areas are read arc by arc or polygon by polygon,
 * and both ways collect the ends of the arcs to check that the outlines close. Layers come in by
 * index from 0, while records and keys count them from 1.
 */
#include "exchange/coverage/sources.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "exchange/coverage/failure.h"
#include "exchange/outline_check.h"
#include "exchange/segment.h"
#include "ovproc/base/coords.h"
#include "ovproc/base/store_order.h"
#include "ovproc/input/coverage_arc.h"
#include "ovproc/input/line_segments.h"
#include "ovproc/input/readers.h"
#include "ovproc/output/layer_points.h"

namespace {

constexpr int32_t kOutside = 1;

OvSource source_of(const OvWorkArea& work, int32_t layer) {
  return ov_input_parse_source(work.params->layers[layer].source);
}

template <class Record>
void read_all(const OvWorkArea& work, int32_t layer, OvprocStatEnum no_file,
              OvprocStatEnum no_record, const std::function<void(int32_t, const Record&)>& visit) {
  Coverage coverage;
  CoverageFile<Record> file;
  KN_Coverage_Require(coverage.open(source_of(work, layer).name) && file.open(coverage), no_file);
  KN_Coverage_Require(file.each(visit), no_record);
}

// ---- One arc as segments

struct ArcWalk {
  OvFileSide left{}, right{};  // of the arc itself
  // Takes the points from last to first. `left` and `right` still mean the arc as it is stored;
  // add() swaps them for the walk.
  bool backwards = false;
  bool is_line = false;  // else an outline
};

class ArcReader {
 public:
  ArcReader(OvWorkArea& work, int32_t layer)
      : work_(work), params_(*work.params), record_(KN_Input_File_Record(work, layer)) {}

  OvClassKey key(int32_t feature) const {
    return ov_make_key(work_.pools, record_.layer, std::abs(feature));
  }
  OvFileSide inside(int32_t feature) const { return {key(feature), ov_layer_bit(record_.layer)}; }

  // Some runs, and all regions, have no key for what lies outside.
  OvFileSide outside() const {
    // record_.layer counts from 1, the layers of the block from 0.
    if (!params_.layers[record_.layer - 1].has_outside()) return {};
    return {key(kOutside)};
  }

  void add(int32_t number, const CoverageArc& arc, const ArcWalk& walk);

  // The ends of the arc that was added last.
  std::pair<OvPoint, OvPoint> ends() const {
    // In the stored order of the arc, even after a walk backwards, so callers swap the two
    // themselves.
    if (record_.points.empty()) return {};
    return {record_.points.front(), record_.points.back()};
  }
  void require_closed(const KN_OutlineCheck& outlines) const {
    KN_Coverage_Require(outlines.all_close(params_.cluster_tolerance), OV_COVERAGE_OPEN_RING);
  }

 private:
  void convert(const CoverageArc& arc);
  OvEnd vertex(std::size_t i, const CoverageArc& arc, bool of_line);
  bool names_arcs(const ArcWalk& walk) const;
  bool is_filtered_out(const OvPoint& a, const OvPoint& b) const;
  void add_positions(OvFileSegment& segment, bool of_line);

  OvWorkArea& work_;
  const OvParamBlock& params_;
  OvFeatureRecord record_;
  double length_ = 0, walked_ = 0;  // of the arc at hand
};

// Checks the range of all grid points before the first segment is made. The walked length starts
// again at 0, so that positions count from the start of this arc.
void ArcReader::convert(const CoverageArc& arc) {
  record_.coords.clear();
  for (const CoveragePoint& at : arc.points) record_.coords.push_back({at.x, at.y});
  ov_input_convert_arc(work_, record_.coords, record_.points);
  for (const OvPoint& at : record_.points) ov_coord_check_range(work_.frame, at);
  if (params_.markers.coverage_pass2) length_ = ov_input_arc_length(record_.coords);
  walked_ = 0;
}

// The ends of a line are told apart by their nodes, so that arcs which meet there share the vertex.
OvEnd ArcReader::vertex(std::size_t i, const CoverageArc& arc, bool of_line) {
  OvEnd end = KN_Input_Vertex(record_, record_.points[i]);
  // `i` counts in stored order on a walk backwards too, so index 0 goes with from_node and the
  // last one with to_node.
  const bool is_node = i == 0 || i + 1 == record_.points.size();
  const OvClassKey node = is_node ? key(i == 0 ? arc.from_node : arc.to_node) : 0;
  if (of_line) {
    // A vertex between the ends has no node and takes the negated next number instead. That number
    // is drawn even where own_numbering then leaves the serial as it was.
    const int32_t serial = node ? node : -ov_input_next_number(work_);
    if (!work_.input.own_numbering) end.serial = serial;
  }
  if (!params_.selects_by_features()) {
    if (params_.outputs.node_refs || params_.outputs.npr) end.key = node;
  } else if (of_line) {
    end.key = ov_input_line_vertex(record_).key;
    // The ends of an open line are marked by a negative key. Where both ends fall on one grid
    // point, the key stays as it is at both.
    if (is_node && record_.points.front() != record_.points.back()) end.key = -end.key;
  }
  return end;
}

// Where points are overlaid with areas, the self list of an outline would be taken for its area.
bool ArcReader::names_arcs(const ArcWalk& walk) const {
  if (params_.markers.coverage_pass2) return true;
  return walk.is_line ? KN_Input_Names_Lines(params_)
                      : KN_Input_Names_Outlines(params_) && !params_.overlays_points_with_areas();
}

bool ArcReader::is_filtered_out(const OvPoint& a, const OvPoint& b) const {
  // The box of the segment is tested, not the segment, so one that only passes near a corner of
  // the window may be kept.
  const auto [xmin, xmax] = std::minmax(a.x, b.x);
  const auto [ymin, ymax] = std::minmax(a.y, b.y);
  return params_.filtering && !params_.window.meets({xmin, xmax, ymin, ymax});
}

// Of two segments that fall on each other the first stands for both: the store would merge their
// positions as if they were keys.
void ArcReader::add_positions(OvFileSegment& segment, bool of_line) {
  constexpr double kPercent = 100;
  const auto position = [&] {
    // An arc of length 8 whose first segment is 2 long gives that segment 0 and 25,000,000, and
    // the rest of the arc ends at 100,000,000, which fits 32 bits.
    const double exact = walked_ / length_ * kPercent * kPositionScale;
    return static_cast<int32_t>(ov_to_integer(of_line ? exact : exact + 0.5));
  };
  // Has to be taken before walked_ grows: it is the start of this segment and the end of the one
  // before.
  const int32_t from = position();
  walked_ += ov_input_grid_distance(work_, segment.from.at, segment.to.at);
  segment.positions = {from, position()};
  // Looked up before this segment is added, or it would find itself. With a self of 0,
  // KN_Input_Add_Segment passes no self list, and so the positions are left out too.
  if (KN_Coverage_Find_Segment(work_, segment.from.at, segment.to.at)) segment.self = 0;
}

// Adds one segment for each pair of neighbouring points. An arc with fewer than two points adds
// none.
void ArcReader::add(int32_t number, const CoverageArc& arc, const ArcWalk& walk) {
  record_.feature = number;
  convert(arc);
  const std::size_t count = record_.points.size();
  if (count < 2) return;
  const auto nth = [&](std::size_t n) {
    // `n` counts along the walk: of 4 points walked backwards, n = 0 is the stored point 3.
    return vertex(walk.backwards ? count - 1 - n : n, arc, walk.is_line);
  };
  const OvClassKey self = names_arcs(walk) ? key(number) : 0;
  OvEnd from = nth(0);
  for (std::size_t n = 1; n < count; ++n) {
    // Walking backwards swaps the sides and negates the key of the arc. KN_Input_Add_Segment does
    // the same to a downward segment, so in the end the sign tells whether the arc runs with the
    // segment as it is stored: backwards and downward gives a positive key again.
    OvFileSegment segment{.from = from,
                          .to = nth(n),
                          .left = walk.backwards ? walk.right : walk.left,
                          .right = walk.backwards ? walk.left : walk.right,
                          .self = walk.backwards ? -self : self,
                          .marks_downward = walk.is_line && !params_.code_is(OV_OP_LABEL_COVERAGE)};
    from = segment.to;
    // Comes before the filter, since the length of a segment that is filtered out still counts for
    // the positions of those behind it.
    if (params_.markers.coverage_pass2 && !walk.backwards) add_positions(segment, walk.is_line);
    // Only lines lose single segments. An outline without some of its segments would be open.
    if (!walk.is_line || !is_filtered_out(segment.from.at, segment.to.at))
      KN_Input_Add_Segment(work_, segment);
  }
}

// ---- One polygon as arcs

// Follows the nodes along the rings of a polygon.
class RingCheck {
 public:
  // Compares node numbers, not coordinates: after an arc that ends at node 8, the next one in the
  // ring has to start at 8, however near another node may lie.
  void pass(const CoverageArc& arc, bool backwards) {
    const int32_t start = backwards ? arc.to_node : arc.from_node;
    KN_Coverage_Require(!in_ring_ || start == last_, OV_COVERAGE_OPEN_RING);
    if (!std::exchange(in_ring_, true)) first_ = start;
    last_ = backwards ? arc.from_node : arc.to_node;
  }
  void end_ring() {
    // A ring without arcs passes, because the two nodes are still equal from the ring before, or
    // both 0.
    KN_Coverage_Require(first_ == last_, OV_COVERAGE_OPEN_RING);
    in_ring_ = false;
  }

 private:
  bool in_ring_ = false;
  int32_t first_ = 0, last_ = 0;
};

// `polygons` alone gives an arc inside a polygon that polygon on both sides. `rings` alone checks
// the nodes and takes each arc in its stored direction. `single` does neither.
enum class Reading { polygons, rings, single };

void add_polygon(ArcReader& reader, CoverageFile<CoverageArc>& arcs, int32_t number,
                 const CoveragePolygon& polygon, Reading reading) {
  const OvFileSide inside = reader.inside(number);
  RingCheck check;
  KN_OutlineCheck outline;
  CoverageArc arc;
  for (const CoveragePolygon::Entry& entry : polygon.entries) {
    // An arc number of 0 parts two rings of the same polygon.
    if (entry.arc == 0) {
      check.end_ring();
      continue;
    }
    const bool against = entry.arc < 0;
    KN_Coverage_Require(arcs.read(std::abs(entry.arc), arc), OV_COVERAGE_ARC_READ);
    if (reading == Reading::rings) check.pass(arc, against);
    const bool within = reading == Reading::polygons && entry.polygon == number;
    const OvFileSide across = within ? inside : reader.outside();
    // The polygon lies to the right of its path. Entry -7 follows arc 7 from its end, so the
    // polygon is on the left of the arc as stored; when add() walks it backwards, it comes to lie
    // on the right again.
    reader.add(std::abs(entry.arc), arc,
               {.left = against ? inside : across,
                .right = against ? across : inside,
                .backwards = against && reading != Reading::rings});
    // Turned into the direction of the path, since the outline check expects the area on the
    // right.
    const auto [from, to] = reader.ends();
    outline.add(number, against ? to : from, against ? from : to);
  }
  // The last ring is ended here, as no 0 has to follow it.
  check.end_ring();
  reader.require_closed(outline);
}

void read_polygons(OvWorkArea& work, int32_t layer, Reading reading) {
  const OvSource source = source_of(work, layer);
  const std::string subclass = source.subclass;
  Coverage coverage;
  CoverageFile<CoveragePolygon> polygons;
  CoverageFile<CoverageArc> arcs;
  KN_Coverage_Require(coverage.open(source.name) && polygons.open(coverage, subclass),
                      OV_COVERAGE_POLYGONS);
  KN_Coverage_Require(arcs.open(coverage), OV_COVERAGE_ARCS);
  ArcReader reader(work, layer);
  int32_t& features = work.params->layers[layer].features = 0;
  const auto take = [&](int32_t number, const CoveragePolygon& polygon) {
    // Set before the polygons are sorted out below, so the outside and those beyond the window
    // count too. The last polygon read decides.
    features = ov_key_feature(reader.key(number));
    // Only the polygons of the coverage itself have an outside; in a subclass, number 1 is a
    // region like any other.
    if (subclass.empty() && number == kOutside) return;
    if (work.params->filtering && !ov_input_box_in_window(work, polygon.box)) return;
    add_polygon(reader, arcs, number, polygon, reading);
  };
  KN_Coverage_Require(polygons.each(take), OV_COVERAGE_POLYGON_READ);
}

// Hands each label to `take` as the only point of the record.
template <class Take>
void read_points(OvWorkArea& work, int32_t layer, Take take) {
  OvFeatureRecord record = KN_Input_File_Record(work, layer);
  KN_Coverage_Each_Label(work, layer, [&](int32_t number, const CoverageLabel& label) {
    record.feature = number;
    record.coords = {{label.at.x, label.at.y}};
    ov_input_convert_vertices(record);
    take(record);
  });
}

}  // namespace

void KN_Coverage_Get_Extent(const char* name, KN_Mbr& extent) {
  Coverage coverage;
  KN_Coverage_Require(coverage.open(name), OV_COVERAGE_OPEN);
  extent = coverage.box();
}

int32_t KN_Coverage_Get_Precision(const char* name) {
  Coverage coverage;
  KN_Coverage_Require(coverage.open(name), OV_COVERAGE_OPEN);
  return coverage.precision();
}

void KN_Input_Read_Coverage_Arcs(OvWorkArea& work, int32_t layer) {
  ArcReader reader(work, layer);
  int32_t& features = work.params->layers[layer].features = 0;
  const auto side = [&](int32_t polygon) -> OvFileSide {
    // The highest polygon number on either side of an arc becomes the feature count: sides 1 and
    // 4, then 4 and 7, give 7.
    features = std::max(features, std::min(polygon, kMaxFeature));
    if (polygon > kOutside) return reader.inside(polygon);
    const OvFileSide outside = reader.outside();
    // A number below 1 takes the key of the outside but, unlike polygon 1, also the mask of the
    // layer. Where the outside has no key, neither gets one.
    return polygon == kOutside || !outside.key ? outside : reader.inside(kOutside);
  };
  KN_OutlineCheck outlines;
  read_all<CoverageArc>(
      work, layer, OV_COVERAGE_ARCS, OV_COVERAGE_ARC_READ,
      [&](int32_t number, const CoverageArc& arc) {
        reader.add(number, arc, {.left = side(arc.left_polygon), .right = side(arc.right_polygon)});
        const auto [from, to] = reader.ends();
        outlines.add_between(arc.left_polygon, arc.right_polygon, from, to);
      });
  reader.require_closed(outlines);
}

void KN_Input_Read_Coverage_Polygons(OvWorkArea& work, int32_t layer) {
  read_polygons(work, layer, Reading::polygons);
}

void KN_Input_Read_Coverage_Rings(OvWorkArea& work, int32_t layer) {
  read_polygons(work, layer, Reading::rings);
}

void KN_Input_Read_Coverage_Polygon(OvWorkArea& work, CoverageFile<CoveragePolygon>& polygons,
                                    CoverageFile<CoverageArc>& arcs, int32_t polygon) {
  CoveragePolygon record;
  KN_Coverage_Require(polygons.read(polygon, record), OV_COVERAGE_POLYGON_READ);
  // The first layer has index 0. Its feature count is left alone, unlike in read_polygons.
  ArcReader reader(work, 0);
  add_polygon(reader, arcs, polygon, record, Reading::single);
}

void KN_Input_Read_Coverage_Lines(OvWorkArea& work, int32_t layer) {
  const OvParamBlock& params = *work.params;
  ArcReader reader(work, layer);
  // A line parts nothing, so both sides get the same key and mask.
  OvFileSide plane = reader.inside(kOutside);
  if (params.selects_by_features()) plane.key.reset();
  if (params.overlays_line_features()) plane.mask = 0;
  read_all<CoverageArc>(work, layer, OV_COVERAGE_ARCS, OV_COVERAGE_ARC_READ,
                        [&](int32_t number, const CoverageArc& arc) {
                          reader.add(number, arc, {.left = plane, .right = plane, .is_line = true});
                        });
}

void KN_Input_Read_Coverage_Points(OvWorkArea& work, int32_t layer) {
  // `sides` points into this list, so it has to live until all points are read.
  const OvKeyList plane(ov_make_key(work.pools, layer + 1, kOutside));
  const OvClassList* sides = work.params->selects_by_features() ? nullptr : &plane.list;
  read_points(work, layer, [&](OvFeatureRecord& record) { KN_Input_Add_Points(record, sides); });
}

void ov_output_load_points_coverage(OvWorkArea& work, int32_t layer) {
  read_points(work, layer, [&](const OvFeatureRecord& record) {
    ov_output_add_layer_point(work, record.layer, record.feature, record.points[0], nullptr);
  });
}

void KN_Coverage_Each_Label(const OvWorkArea& work, int32_t layer,
                            const std::function<void(int32_t, const CoverageLabel&)>& visit) {
  read_all(work, layer, OV_COVERAGE_LABELS, OV_COVERAGE_LABELS, visit);
}

const OvSegmentRecord* KN_Coverage_Find_Segment(const OvWorkArea& work, OvPoint a, OvPoint b) {
  // Segments are stored from the end that comes first, so the ends may be given in either order.
  if (ov_point_before(b, a)) std::swap(a, b);
  const auto sequence = static_cast<uint32_t>(work.store.sequence + 1);
  const OvHalfOrder first{{a, 0, nullptr}, {b, 0, nullptr}, 1, sequence};
  const OvHalfSegment* half = ov_store_find_equal(ov_store_find_place(work.store, first), first);
  return half ? half->segment() : nullptr;
}
