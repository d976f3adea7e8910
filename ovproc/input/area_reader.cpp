// The area readers of class images, which have a record for each ring.

#include <algorithm>
#include <bit>

#include "ovproc/base/geodesic.h"
#include "ovproc/input/class_table.h"
#include "ovproc/input/clear_rings.h"
#include "ovproc/input/common_borders.h"
#include "ovproc/input/lone_rings.h"
#include "ovproc/input/plain_overlaps.h"
#include "ovproc/input/readers.h"
#include "ovproc/input/ring_segments.h"
#include "runtime/context.h"

namespace {

constexpr OvRecordForm kForm = OvRecordForm::coordinates;

bool wants_parentage(const OvParamBlock& params) {
  if (params.overlays_points_with_areas()) return true;
  return params.outputs.arc_refs &&
         (params.splits_polygons() || params.names_sides() ||
          params.code_is(OV_OP_RELATE, OV_OP_SPLIT_AREA) ||
          (params.code_is(OV_OP_AREAS_FROM_LINES) && params.tiled_run) ||
          params.markers.merges_area_errors || params.request.TileBoundaryRefs);
}

// Buffers of geographic data reach over the border of their world. Vertices on it hold their place
// against others, so that the pieces on both sides still fit together.
void set_seam(const OvWorkArea& work, const OvTableHeader& header, OvRingValues& values) {
  const OverlayControlData& request = work.params->request;
  const KN_Context* const context = ov_context(work);
  const OvGlobe* const globe = context ? context->buffer.globe : nullptr;  // in all its runs
  if (!globe && (!work.params->markers.depth_count || request.BufferDistanceSet <= 0)) return;
  if (globe || request.BufferDistanceSet == 1) {
    const double centre = globe ? globe->meridian : request.BufferDistance;
    values.seam[0] = ov_coord_x_to_grid(work.frame.mapping, centre - 180);
    values.seam[1] = ov_coord_x_to_grid(work.frame.mapping, centre + 180);
  } else {  // the table names the seam, as a grid value in place of its missing Z
    values.seam[0] = values.seam[1] = std::bit_cast<int64_t>(header.z_null);
  }
}

// What all rings of a layer have in common.
OvRingValues layer_values(const OvWorkArea& work, int32_t layer, const OvTableHeader& header) {
  const OvParamBlock& params = *work.params;
  const uint32_t mask = ov_layer_bit(layer);
  OvRingValues values{
      .sides = {.left_mask = (params.keeps_all_kinds() || params.code_is(OV_OP_RELATE)) ? mask : 0,
                .right_mask = mask,
                .sequence_fixed = !params.names_sides()},
      .key_at_start = params.keeps_all_kinds() || params.names_sides()};
  if (params.markers.depth_count) {
    values.sides.left_mask = 0;
    values.sides.right_mask = 1;
  }
  set_seam(work, header, values);
  return values;
}

// Rings without a box count as inside.
bool lies_in_window(OvFeatureRecord& record) {
  if (!record.work.params->filtering || !record.has_box) return true;
  KN_Mbr box;
  ov_input_read_box(record, box);
  return ov_input_box_in_window(record.work, box);
}

// Regions of coverages count from 2.
int32_t feature_shift(const OvParamBlock& params) {
  return params.code_is(OV_OP_COVERAGE) ? 1 : 0;
}

// Segments of an outline that stands alone. They only cut lines, and name no area.
void add_needed(OvFeatureRecord& record, const std::vector<int32_t>& needed, OvRingValues values) {
  OvUniformGrid& grid = record.work.grid;
  auto next = needed.begin();
  for (std::size_t i = 1; i < record.points.size(); ++i) {
    if (next != needed.end() && *next == static_cast<int32_t>(i))
      ++next;
    else
      ov_ugrid_add_segment(grid, record.points[i - 1], record.points[i]);
  }
  values.sides = {.sequence_fixed = values.sides.sequence_fixed};
  for (const int32_t end : needed) ov_input_add_ring(record, end - 1, end + 1, values);
}

// False when the store does not need it.
bool add_ring(OvFeatureRecord& record, OvRingValues values) {
  OvWorkArea& work = record.work;
  const OvParamBlock& params = *work.params;
  KN_RecordPool_Count(work.pools);
  if (work.plain_overlaps && work.plain_overlaps->skips(record)) return false;
  ov_input_read_vertices(record);
  ov_input_read_part_classes(record);
  if (record.points.empty()) throw OV_RECORD_SHORT;
  // The last vertex repeats the first, and its attributes with it.
  if (record.attrs[0]) ov_vattr_list_free(work.pools, record.attrs[record.vertex_count - 1]);

  if (work.clear_rings && record.layer == 2 && work.clear_rings->take(record)) return false;

  const OvClassKey key = ov_input_feature_key(record);
  const OvKeyList self(key);
  const OvKeyList area(
      ov_make_key(work.pools, record.layer, ov_key_feature(key) + feature_shift(params)));
  values.sides.right = &area.list;
  if (wants_parentage(params)) values.sides.self = &self.list;
  if (values.key_at_start || params.markers.per_feature) values.key = key;
  values.weight = ov_input_vertex_weight(record);
  values.rank = ov_input_vertex_rank(record);
  if (std::vector<int32_t> needed; work.lone_rings && work.lone_rings->skips(record, needed)) {
    add_needed(record, needed, values);
    return false;
  }
  ov_input_add_ring(record, 0, record.vertex_count, values);
  return true;
}

// Shows the rings of a layer that the run will read, until that many vertices have been shown.
// Answers whether it has come to the end.
template <class Judge>
bool show_rings(OvFeatureRecord& record, Judge& judge, int64_t most = INT64_MAX) {
  return ov_input_each_record_while(record, [&] {
    KN_RecordPool_Count(record.work.pools);
    if (!lies_in_window(record)) return true;
    ov_input_read_vertices(record);
    judge.show(record);
    most -= record.vertex_count;
    return most > 0;
  });
}

bool show_both_layers(OvWorkArea& work, OvPlainOverlaps& overlaps, int64_t most_of_each) {
  bool are_all = true;
  for (int32_t layer = 0; layer < 2 && !overlaps.gave_up(); ++layer) {
    OvFeatureRecord record = ov_input_open_layer(work, layer, kForm);
    are_all &= show_rings(record, overlaps, most_of_each);
  }
  return are_all;
}

// A part of each layer tells whether the search pays. Small layers are that part.
void find_plain_overlaps(OvWorkArea& work) {
  constexpr int64_t kSample = 20'000;
  const int32_t layers_named = work.params->asked == OvAsked::clipped_areas ? 1 : 2;
  auto overlaps = std::make_shared<OvPlainOverlaps>(work, layers_named);
  const bool has_seen_all = show_both_layers(work, *overlaps, kSample);
  if (!overlaps->pays()) return;
  if (!has_seen_all) {
    overlaps = std::make_shared<OvPlainOverlaps>(work, layers_named);
    show_both_layers(work, *overlaps, INT64_MAX);
    if (!overlaps->pays()) return;
  }
  overlaps->judge();
  if (!overlaps->gave_up()) work.plain_overlaps = overlaps;
}

void find_lone_rings(OvFeatureRecord& record) {
  OvWorkArea& work = record.work;
  const auto rings = std::make_shared<OvLoneRings>(work);
  show_rings(record, *rings);
  rings->judge();
  work.lone_rings = rings;
}

// Looks for outlines that the store does not need, before a layer is read.
void find_skipped_rings(OvFeatureRecord& record) {
  OvWorkArea& work = record.work;
  switch (work.params->asked) {
    case OvAsked::points_in_areas:
      if (record.layer == 2)
        work.clear_rings = std::make_shared<OvClearRings>(work, ov_input_skip_distance(work));
      break;
    case OvAsked::lines_in_areas:
      find_lone_rings(record);
      break;
    case OvAsked::common_ground:
    case OvAsked::clipped_areas:
      if (record.layer == 1) find_plain_overlaps(work);
      break;
    default:
      break;
  }
}

void read_layer(OvWorkArea& work, int32_t index, bool ranked) {
  OvParamBlock& params = *work.params;
  OvLayer& layer = params.layers[index];
  const auto [channel, header] = ov_input_open_table(work, layer.source);
  OvFeatureRecord record(work, channel, index + 1, kForm);
  OvRingValues values = layer_values(work, record.layer, header);
  int32_t feature = 0, segments = 0;
  if (params.request.TileBoundaryRefs && params.request.TileLayer == record.layer)
    values.segment_number = &segments;
  layer.features += feature_shift(params);
  find_skipped_rings(record);

  ov_input_each_record(record, [&] {
    // Regions are built up to this count, and a feature without rings has taken a number too.
    layer.features = std::max(layer.features + 1, record.feature + feature_shift(params));
    if (feature != record.feature) segments = 0;
    feature = record.feature;
    if (!lies_in_window(record)) return;
    if (ranked) {
      values.rises_behind = record.window_start;
      values.rises_before = record.window_end;
    }
    work.counts.skipped += !add_ring(record, values);
  });
}

}  // namespace

void ov_input_read_areas(OvWorkArea& work, int32_t layer) {
  read_layer(work, layer, false);
}

void ov_input_read_areas_ranked(OvWorkArea& work, int32_t layer) {
  read_layer(work, layer, true);
}

void ov_input_read_area_records(OvWorkArea& work, int32_t channel,
                                std::span<const KN_SeamPieceRecord> pieces) {
  OvFeatureRecord ring(work, channel, 1, kForm);
  const auto each_ring = [&](auto&& take) {
    for (const KN_SeamPieceRecord& piece : pieces) {
      for (int32_t part = 0; part < piece.part_count; ++part) {
        if (!ov_input_seek_record(ring, piece.first_record + part)) throw OV_NO_SUCH_RECORD;
        ov_input_read_header(ring);
        ov_input_read_vertices(ring);
        take(piece);
      }
    }
  };
  OvCommonBorders borders(ov_input_clear_distance(work));
  if (pieces.size() > 1) each_ring([&](const auto&) { borders.show(ring.points); });
  borders.sort();

  each_ring([&](const KN_SeamPieceRecord& piece) {
    ov_input_read_part_classes(ring);
    borders.thin(ring);
    const OvKeyList area(ov_make_key(work.pools, ring.layer, ov_key_abs(piece.first_record)));
    const OvSides sides{.right_mask = ov_layer_bit(ring.layer),
                        .right = &area.list,
                        .sequence_fixed = !work.params->names_sides()};
    ov_input_add_ring(ring, 0, static_cast<int32_t>(ring.points.size()),
                      {.sides = sides, .rank = ring.rank});
  });
}
