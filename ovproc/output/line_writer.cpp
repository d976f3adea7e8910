/*
 * Sends the vertices of assembled lines to whichever sinks the plan has open. A line opens a chain
 * at its first half, adds the vertex at which it enters each segment, and closes at the far vertex
 * of the last one. Where a coverage arc is full, the chain is closed and another opened in
 * midline. chain_ and chain_start_ describe the open chain: its sources, its direction and the
 * areas beside it all come from the segment it started with. finish has to follow the last line,
 * as it writes the joined shape and logs the counts.
 */
#include "ovproc/output/line_writer.h"

#include <algorithm>
#include <utility>

#include "ovproc/base/exchange.h"
#include "ovproc/output/results.h"
#include "ovproc/output/store_vertices.h"
#include "ovproc/output/text_tables.h"
#include "ovproc/output/writers.h"
#include "runtime/log.h"

namespace {

// The number that the reader gave the segment, negative where a source line ends.
int32_t tag_of(const OvHalfSegment& half) {
  const int32_t number = static_cast<int32_t>(half.segment()->number);
  return half.end_piece ? -number : number;
}

// Negative where the line runs against its source.
int32_t feature_along(OvClassKey source, const OvHalfSegment& from) {
  return from.is_first() ? ov_key_feature(source) : -ov_key_feature(source);
}

// The stubs at the ends of a line are not written. What remains must be two vertices, or one with
// two heights.
bool is_more_than_stubs(OvLine line) {
  // A vertex without attributes counts as 1, and one whose values are all -OV_GRID_NULL as 0.
  // Several values count singly only if a height is among them. So a line from a 0 to a plain
  // vertex adds up to 1 and is dropped, while two heights at its other end make 2 and keep it.
  const auto values_at = [](const OvHalfSegment& half) {
    if (!half.vertex->attrs) return 1;
    int32_t values = 0, heights = 0;
    for (const OvVertexAttr* value = half.vertex->attrs->first; value; value = value->next) {
      values += value->z != -OV_GRID_NULL;
      heights += ov_is_height(*value);
    }
    return heights ? values : std::min(values, 1);
  };
  int32_t values = values_at(*line.back()->partner());
  for (const OvHalfSegment* half : line) values += values_at(*half);
  return values > 1;
}

// A list that has run out sorts behind all layers, so the smaller of two layers comes from the
// list that still has entries.
int32_t layer_of(const OvClassEntry* entry) {
  return entry ? ov_key_layer(entry->key) : kMaxLayers + 1;
}

int32_t take_feature(const OvClassEntry*& entry) {
  const int32_t feature = ov_key_feature(entry->key);
  entry = entry->next;
  return feature;
}

}  // namespace

OvLineWriter::OvLineWriter(OvWorkArea& work)
    : work_(work),
      plan_(ov_output_plan(work)),
      joins_shapes_(work.params->code_is(OV_OP_JOINED_LINES)) {}

void OvLineWriter::write(OvLine line) {
  // A line is dropped before it takes a chain or node number, so it leaves no gap in either.
  if (plan_.channels && work_.params->keeps_upright_lines && !is_more_than_stubs(line)) return;
  starts_part_ = true;
  bool starts_chain = true;
  for (const OvHalfSegment* half : line) {
    if (starts_chain) start_chain(*half);
    starts_chain = add_vertex(*half, half == line.back());
  }
  end_line(*line.back()->partner());
}

void OvLineWriter::start_chain(const OvHalfSegment& from) {
  const OvClassRecord& classes = *from.segment()->classes;
  // refer_to_sources reads the first source without a test. The throw comes before anything is
  // numbered.
  if (plan_.arc_references && (!classes.self || classes.self->empty())) throw OV_LINE_SOURCE;
  // This has to come before the node is read: a numbered vertex holds its number negated, so -12
  // there becomes start node 12.
  ov_output_number_node(work_, *from.vertex);
  chain_ = {};
  chain_.number = ++work_.numbers.chains;
  chain_.start_node = -from.vertex->number;
  chain_start_ = &from;

  // The class record has its sides as seen along the first half. They change places when the chain
  // runs the other way.
  const OvClassList& left = from.is_first() ? classes.left : classes.right;
  const OvClassList& right = from.is_first() ? classes.right : classes.left;
  if (plan_.coverage) write_areas_beside(left, right);
  if (plan_.database) ov_exchange.SpatialDb_Start_Line(work_, chain_);
  if (!plan_.channels || !plan_.arc_refs || !work_.params->markers.names_areas_beside) return;
  refer_to_areas(left, 1);
  refer_to_areas(right, 2);
}

bool OvLineWriter::add_vertex(const OvHalfSegment& from, bool is_last) {
  const OvPoint& at = from.at();
  bool full = false, cut = false;
  if (plan_.coverage) {
    full = ov_exchange.Coverage_Arc_Add_Vertex(work_, at);
    // On the last half a full arc is not cut, since end_line closes the chain at that same far
    // vertex. After a cut, the next half starts a new chain there, so both arcs share the vertex.
    cut = full && !is_last;
    if (cut) end_chain(*from.partner());
  }
  // The shape runs on through a cut, because starts_part_ is set once for the whole line.
  add_to_shape(at);
  if (plan_.database) full = ov_exchange.SpatialDb_Add_Vertex(work_, at);
  if (plan_.channels) {
    const OvOutputVertex vertex{.at = at,
                                .values = from.vertex->attrs,
                                .sources = from.segment()->own,
                                .new_group = from.part_end};
    ov_output_line_add_vertex(work_, vertex, tag_of(from));
    full = false;
  }
  return cut || full;
}

// Serves both a cut in midline and the end of a line. The end node is numbered first because the
// arc carries it. For a coverage, the arc and its references are written here; channels get theirs
// in end_line, after the line record.
void OvLineWriter::end_chain(const OvHalfSegment& to) {
  ov_output_number_node(work_, *to.vertex);
  chain_.end_node = -to.vertex->number;
  if (!plan_.coverage) return;
  ov_exchange.Coverage_Arc_Add_Vertex(work_, to.at());
  ov_output_write_coverage_arc(work_, chain_);
  if (plan_.arc_refs) refer_to_sources(ov_exchange.Coverage_Write_Line_Parentage);
}

void OvLineWriter::end_line(const OvHalfSegment& to) {
  end_chain(to);
  add_to_shape(to.at());
  // Joined lines stay parts of one open shape, which finish writes.
  if (plan_.line_shapefile && !joins_shapes_) write_shape();
  if (plan_.lpr) {
    const OvClassKey source = chain_start_->segment()->classes->self->first->key;
    ov_table_lpr(work_, chain_.number, ov_key_layer(source), feature_along(source, *chain_start_));
  }
  if (plan_.database) {
    ov_exchange.SpatialDb_Add_Vertex(work_, to.at());
    ov_exchange.SpatialDb_Write_Line(work_, chain_.end_node, false);
  }
  if (!plan_.channels) return;
  const OvOutputVertex vertex{.at = to.at(), .values = to.vertex->attrs};
  ov_output_line_add_vertex(work_, vertex, tag_of(to));
  ov_output_write_record(work_, OvSlot::line);
  if (plan_.arc_refs) refer_to_sources(ov_output_write_arf);
}

void OvLineWriter::add_to_shape(const OvPoint& at) {
  if (plan_.line_shapefile)
    ov_exchange.Shapefile_Line_Add_Vertex(work_, std::exchange(starts_part_, false), at);
}

void OvLineWriter::write_shape() {
  ++shapes_;
  ov_exchange.Shapefile_Write_Line(work_);
}

// Areas of the same layer on the two sides make one row. The chain has the polygons of the last row
// only where a single coverage brings all areas.
void OvLineWriter::write_areas_beside(const OvClassList& left, const OvClassList& right) {
  const OvParamBlock& params = *work_.params;
  const OvClassEntry *at_left = left.first, *at_right = right.first;
  // Merges two lists that have to be in ascending order of layers. With layers 1 and 3 at the left
  // and 1 at the right, the first pass pairs the features of layer 1, and the second takes layer 3
  // with 0 for the right.
  while (at_left || at_right) {
    const int32_t layer = std::min(layer_of(at_left), layer_of(at_right));
    const int32_t left_feature = layer_of(at_left) == layer ? take_feature(at_left) : 0;
    const int32_t right_feature = layer_of(at_right) == layer ? take_feature(at_right) : 0;
    // Both lists have already moved on past this layer, so skipping the row cannot stall the loop.
    if (params.layers[layer - 1].type != OvKind::area || !(left_feature || right_feature)) continue;
    ov_exchange.Coverage_Write_Line_Sides(work_, chain_.number, layer, left_feature, right_feature);
    ov_table_par(work_, chain_.number, layer, left_feature, right_feature);
    if (!params.single_area_coverage) continue;
    chain_.left_polygon = left_feature;
    chain_.right_polygon = right_feature;
  }
}

// The side, 1 left or 2 right, stands in place of a feature number beside the layer.
void OvLineWriter::refer_to_areas(const OvClassList& areas, int32_t side) {
  for (const OvClassEntry* area = areas.first; area; area = area->next) {
    // For layer 3 and the right side this is (2 << kFeatureBits) + 2.
    const int32_t layer_and_side = ((ov_key_layer(area->key) - 1) << kFeatureBits) + side;
    ov_output_write_arf(work_, chain_.number, layer_and_side, ov_key_feature(area->key));
  }
}

// Lines between areas belong to all features on them, others to the first one.
void OvLineWriter::refer_to_sources(Refer refer) {
  const bool all = work_.params->markers.names_all_sources;
  const OvClassEntry* source = chain_start_->segment()->classes->self->first;
  do {
    refer(work_, chain_.number, ov_key_layer(source->key),
          feature_along(source->key, *chain_start_));
    source = source->next;
  } while (all && source);
}

void OvLineWriter::finish() {
  if (joins_shapes_ && plan_.line_shapefile) write_shape();
  if (!ov_logging(work_)) return;
  if (plan_.line_shapefile) KN_Log_Print(work_.log, "  Line shapes: %d\n", shapes_);
  // Cut lines count once for each of their arcs.
  if (plan_.coverage) KN_Log_Print(work_.log, "  Arcs: %d\n", work_.numbers.chains);
  KN_Log_Print(work_.log, "  Rows: %d\n", ov_table_rows(work_));
}
