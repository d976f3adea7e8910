#include "ovproc/output/ring_writer.h"

#include <algorithm>
#include <utility>

#include "ovproc/base/exchange.h"
#include "ovproc/classify/same_features.h"
#include "ovproc/output/results.h"
#include "ovproc/output/text_tables.h"
#include "ovproc/output/writers.h"
#include "ovproc/structure/structure.h"

namespace {

constexpr int32_t kMostElements = 268435455;

bool is_node(const OvVertex& vertex) {
  return vertex.number < 0;
}

void widen(OvBox& box, const OvPoint& at) {
  box.xmin = std::min(box.xmin, at.x);
  box.xmax = std::max(box.xmax, at.x);
  box.ymin = std::min(box.ymin, at.y);
  box.ymax = std::max(box.ymax, at.y);
}

}  // namespace

OvRingWriter::OvRingWriter(OvWorkArea& work)
    : work_(work), params_(*work.params), plan_(ov_output_plan(work)) {}

void OvRingWriter::write(OvRing& ring, int32_t polygon, bool wanted) {
  polygon_ = polygon;
  wanted_ = wanted;
  starts_ring_ = true;
  find_start(ring.start);
  if (++work_.numbers.rings > kMostElements) ov_end_at_limit(work_.pools, OV_TOO_MANY_RINGS);

  OvHalfSegment* half = ring.start;
  do {
    write_chain(half);
  } while (half != ring.start);
  if (plan_.coverage && wanted_) ov_exchange.Coverage_Pal_Add_Entry(work_, 0, 0, 0);
  if (plan_.rings) write_ring_vertex(*half, false);
}

// A ring starts at the first node behind its first half, or where it turns back. One without
// either gets a node where it began.
void OvRingWriter::find_start(OvHalfSegment*& half) {
  const OvHalfSegment* const first = half;
  const OvHalfSegment* last;
  do {
    last = half;
    half = ov_ring_next(half);
  } while (half != first && half != last->partner() && !is_node(*half->vertex));
  ov_output_number_node(work_, *half->vertex);
}

// Goes on to the first half of the next chain.
void OvRingWriter::write_chain(OvHalfSegment*& half) {
  begin_chain(*half);
  const OvHalfSegment* last;
  do {
    pass_segment(*half);
    last = half;
    half = ov_ring_next(half);
    // A chain that becomes a line, or takes a line's attributes, has the same sources all along.
    const bool sources_change = (params_.splits_polygons() || params_.code_is(OV_OP_COVERAGE)) &&
                                !ov_same_features(*last, *half);
    if (half == last->partner() || is_full_ || sources_change)
      ov_output_number_node(work_, *half->vertex);
  } while (!is_node(*half->vertex));
  chain_.end_node = -half->vertex->number;

  if (is_new_) {
    if (plan_.arcs) write_chain_vertex(*last->partner(), false);
    write_new_chain(half == last->partner());
  }
  write_polygon_chain();
}

void OvRingWriter::begin_chain(const OvHalfSegment& half) {
  const OvArc& arc = *half.segment()->arc;
  is_new_ = arc.number == 0;
  if (is_new_ && ++work_.numbers.chains > kMostElements)
    ov_end_at_limit(work_.pools, OV_TOO_MANY_CHAINS);
  chain_ = arc;
  if (!half.is_first()) std::swap(chain_.left_polygon, chain_.right_polygon);
  chain_.start_node = -half.vertex->number;
  is_full_ = false;
  if (!is_new_) return;

  chain_.number = work_.numbers.chains;
  without_area_ = false;
  features_.clear();
  last_features_ = nullptr;
  if (plan_.database_arcs) ov_exchange.SpatialDb_Start_Line(work_, chain_);
}

void OvRingWriter::pass_segment(const OvHalfSegment& half) {
  if (plan_.tile_borders) write_seam(half);
  if (is_new_) {
    half.segment()->arc->number = chain_.number;
    note_features(half);
    if (plan_.arcs) write_chain_vertex(half, true);
  }
  if (plan_.rings) write_ring_vertex(half, true);
}

// Where a polygon lies along a side of the tile, the neighbour tile may hold the rest of it.
void OvRingWriter::write_seam(const OvHalfSegment& half) {
  const OvSegmentRecord& segment = *half.segment();
  const OvClassRecord& classes = *segment.classes;
  const bool is_repeated = std::exchange(last_seam_, &segment) == &segment;
  if (is_repeated || !plan_.arc_references || !classes.self) return;

  bool on_tile = false, on_others = false;
  for (const OvClassEntry* entry = classes.self->first; entry; entry = entry->next) {
    const bool of_tile = ov_key_layer(entry->key) == params_.request.TileLayer;
    on_tile |= of_tile;
    on_others |= !of_tile && !ov_is_of_type(params_, entry->key, OvKind::point);
  }
  constexpr int32_t kLeft = 1, kRight = 3, kBottom = 4;
  const auto side = static_cast<int32_t>(segment.number);
  if (!on_tile || side < kLeft || side > kBottom) return;
  if (plan_.tile_borders_of_overlay) on_others &= classes.left.empty() || classes.right.empty();

  const OvPoint &a = half.at(), &b = half.partner()->at();
  const bool upright = side == kLeft || side == kRight;
  const auto [lower, upper] = upright ? std::minmax(a.y, b.y) : std::minmax(a.x, b.x);
  ov_output_write_tbrf(work_, polygon_, on_others ? -side : side, lower, upper);
}

void OvRingWriter::note_features(const OvHalfSegment& half) {
  if (!plan_.chain_sources) return;
  const OvClassList* features = half.segment()->classes->self;
  if (!features || features == last_features_) return;
  last_features_ = features;
  features_.add(*features, !half.is_first());
  if (plan_.area_source_check) without_area_ |= !ov_belongs_to_area(params_, *features);
}

void OvRingWriter::write_chain_vertex(const OvHalfSegment& half, bool leaves) {
  const OvVertex& vertex = *half.vertex;
  if (params_.pre_overlay_pass) {
    widen(work_.params->window, vertex.at);
  } else {
    ov_table_cx(work_, {chain_.number, chain_.left_polygon, chain_.right_polygon}, vertex);
  }
  if (plan_.line_shapefile) ov_exchange.Shapefile_Line_Add_Vertex(work_, false, vertex.at);
  if (plan_.coverage) is_full_ |= ov_exchange.Coverage_Arc_Add_Vertex(work_, vertex.at);
  if (plan_.database_arcs) is_full_ |= ov_exchange.SpatialDb_Add_Vertex(work_, vertex.at);
  if (!plan_.channels || !plan_.polygon_arcs_as_lines) return;
  const auto number = static_cast<int32_t>(half.segment()->number);
  ov_output_line_add_vertex(work_, ov_output_vertex(half, leaves),
                            half.end_piece ? -number : number);
}

void OvRingWriter::write_ring_vertex(const OvHalfSegment& half, bool leaves) {
  const OvVertex& vertex = *half.vertex;
  if (plan_.px)
    ov_table_px(work_, polygon_, work_.numbers.rings, chain_.number, chain_.left_polygon,
                vertex.at);
  if (!wanted_) return;
  const bool starts_ring = std::exchange(starts_ring_, false);
  if (plan_.area_shapefile) ov_exchange.Shapefile_Polygon_Add_Vertex(work_, starts_ring, vertex.at);
  if (plan_.coverage) ov_exchange.Coverage_Polygon_Add_Vertex(work_, starts_ring, vertex.at);
  if (plan_.database) ov_exchange.SpatialDb_Polygon_Add_Vertex(work_, starts_ring, vertex.at);
  if (!plan_.channels) return;
  ov_output_add_vertex(work_, plan_.region_mode ? OvSlot::region : OvSlot::polygon, starts_ring,
                       ov_output_vertex(half, leaves));
}

void OvRingWriter::write_new_chain(bool turns_back) {
  if (plan_.line_shapefile) {
    ov_exchange.Shapefile_Write_Line(work_);
    ++line_shapes_;
  }
  if (plan_.coverage) ov_output_write_coverage_arc(work_, chain_);
  const bool dropped =
      plan_.database_arcs && !ov_exchange.SpatialDb_Write_Line(work_, chain_.end_node, turns_back);
  ov_table_ct(work_, {chain_.number, chain_.left_polygon, chain_.right_polygon}, chain_.start_node,
              chain_.end_node);
  if (plan_.channels && plan_.polygon_arcs_as_lines) {
    // Readers take the chains that have references for the records, one after the other.
    if (!without_area_) {
      ov_output_drop_feature(work_, OvSlot::line);
      return;
    }
    ov_output_write_record(work_, OvSlot::line);
  }
  if (dropped) {
    dropped_ = chain_.number;
    return;
  }
  write_chain_references();
}

void OvRingWriter::write_chain_references() {
  for (const OvClassKey key : features_.sorted()) {
    if (params_.code_is(OV_OP_LABEL_COVERAGE) && ov_is_of_type(params_, key, OvKind::point))
      continue;
    const int32_t layer = ov_key_layer(key), feature = ov_key_feature(key);
    ov_table_lpr(work_, chain_.number, layer, feature);
    if (!plan_.arc_refs) continue;
    if (plan_.channels) {
      // Runs that write regions alone open no channel of line references.
      if (!plan_.region_mode) ov_output_write_arf(work_, chain_.number, layer, feature);
    } else if (plan_.coverage) {
      ov_exchange.Coverage_Write_Line_Parentage(work_, chain_.number, layer, feature);
    }
  }
}

void OvRingWriter::write_polygon_chain() {
  if (!plan_.polygons) return;
  if (chain_.number == dropped_) {
    // Behind the way back from a dropped dangle, its number is free again.
    if (!is_new_ && work_.numbers.chains == dropped_) {
      --work_.numbers.chains;
      dropped_ = 0;
    }
    return;
  }
  const int32_t number = is_new_ ? chain_.number : -chain_.number;
  if (plan_.coverage && wanted_)
    ov_exchange.Coverage_Pal_Add_Entry(work_, number, chain_.start_node, chain_.left_polygon);
  ov_table_pc(work_, polygon_, work_.numbers.rings, number, chain_.start_node, chain_.end_node);
}
