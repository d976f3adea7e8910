/*
 * Fills the list of layer points in the output state, in one of two ways. ov_output_load_points
 * reads the point layers, and ov_output_keep_points_by_sides then walks the vertices of selected
 * segments, marks the points named there and attaches what lies around them.
 * ov_output_make_points_in_polygons instead creates points, already kept, from the vertices
 * themselves. In the first way a point's number is its position plus one, so the list must not be
 * reordered between loading and keeping.
 */
#include "ovproc/output/layer_points.h"

#include <algorithm>
#include <utility>

#include "ovproc/base/exchange.h"
#include "ovproc/input/feature_record.h"
#include "ovproc/output/output_state.h"
#include "ovproc/output/store_vertices.h"
#include "ovproc/structure/structure.h"

namespace {

void load_channel(OvWorkArea& work, int32_t layer) {
  constexpr OvRecordForm form = OvRecordForm::coordinates;
  OvFeatureRecord record = ov_input_open_layer(work, layer, form);
  // A feature with several vertices gives as many points, each with a number of its own. The
  // exchange leaves null in the record, since the point takes over the values.
  ov_input_each_record(record, [&] {
    ov_input_read_vertices(record);
    for (std::size_t i = 0; i < record.points.size(); ++i)
      ov_output_add_layer_point(work, record.layer, record.feature, record.points[i],
                                std::exchange(record.attrs[i], nullptr));
  });
}

void load_layer(OvWorkArea& work, int32_t layer) {
  const OvSource source = ov_input_parse_source(work.params->layers[layer].source);
  switch (source.kind) {
    case OvSourceKind::shapefile:
      return ov_exchange.Shapefile_Load_Points(work, layer);
    case OvSourceKind::coverage:
      return ov_exchange.Coverage_Load_Points(work, layer);
    case OvSourceKind::channel:
      return load_channel(work, layer);
    default:
      return;
  }
}

// A missing list holds nothing, so vertices without classes can be passed in.
bool holds(const OvWorkArea& work, const OvClassList* list, OvKind kind) {
  const OvClassEntry* entry = list ? list->first : nullptr;
  while (entry && !ov_key_is(work, entry->key, kind)) entry = entry->next;
  return entry;
}

// Reads vertex.classes without a check; callers have made sure with holds that the vertex belongs
// to a point.
template <class Take>
void for_each_point_key(const OvWorkArea& work, const OvVertex& vertex, Take take) {
  for (const OvClassEntry* entry = vertex.classes->first; entry; entry = entry->next)
    if (ov_key_is(work, entry->key, OvKind::point)) take(entry->key);
}

// A feature that owns the vertex only touches it there.
void remove_owners(KN_PoolSet& pools, const OvVertex& vertex, OvClassList& around) {
  // The owners are subtracted by way of a copy, because the vertex's own list is still read for
  // its point keys afterwards.
  OvClassList owners{};
  ov_classlist_copy_abs(pools, *vertex.classes, owners);
  ov_classlist_subtract(pools, around, owners);
  ov_classlist_clear(pools, owners);
}

// Gathers the polygons on both sides of each half. A segment without an arc has the outside on
// both sides, which is number 1 where the outside is a polygon and 0 otherwise. Neighbouring
// halves name the same polygon again, and the caller's test for several polygons relies on equal
// keys being kept once.
OvClassList* polygons_around(OvWorkArea& work, OvHalves halves) {
  OvClassList* around = ov_classlist_new(work.pools);
  for (const OvHalfSegment* half : halves) {
    const OvArc* arc = half->segment()->arc;
    const int32_t outside = ov_outside_is_polygon(*work.params);
    for (const int32_t polygon :
         {arc ? arc->left_polygon : outside, arc ? arc->right_polygon : outside})
      ov_classlist_insert(work.pools, *around, ov_make_key(work.pools, 1, polygon));
  }
  return around;
}

}  // namespace

OvLayerPoints& ov_output_layer_points(OvWorkArea& work) {
  return ov_output_state(work).layer_points;
}

void ov_output_load_points(OvWorkArea& work) {
  const OvParamBlock& params = *work.params;
  // The order of the layers settles the numbers: after a first point layer with 10 points, the
  // next one begins at 11.
  for (int32_t layer = 0; layer < params.layer_count; ++layer)
    if (params.layers[layer].type == OvKind::point) load_layer(work, layer);
}

void ov_output_add_layer_point(OvWorkArea& work, int32_t layer, int32_t feature, const OvPoint& at,
                               const OvAttrList* values) {
  ov_output_layer_points(work).push_back({.at = at,
                                          .values = values,
                                          .around = nullptr,
                                          .source = ov_make_key(work.pools, layer, feature),
                                          .kept = false});
}

void ov_output_keep_points_by_sides(OvWorkArea& work) {
  OvLayerPoints& points = ov_output_layer_points(work);
  const bool only_inside = work.params->code_is(OV_OP_RELATE);
  ov_output_each_vertex(work, ov_walk_selected, [&](const OvVertex& vertex, OvHalves halves) {
    if (!holds(work, vertex.classes, OvKind::point)) return 0;
    OvClassList* around = ov_classlist_new(work.pools);
    ov_output_merge_surroundings(work, vertex, halves, *around);
    if (only_inside) remove_owners(work.pools, vertex, *around);
    for_each_point_key(work, vertex, [&](OvClassKey key) {
      const std::size_t number = ov_key_abs(key) & kMaxFeature;
      // The subtraction is unsigned, so one comparison covers both ends. With 3 points, number 3
      // gives 2 and passes, 4 gives 3 and is refused, and 0 wraps to the largest value and is
      // refused too.
      if (number - 1 >= points.size()) return;
      points[number - 1].kept = true;
      // Points at the same vertex share one list, so a change to it through one would show in the
      // others.
      points[number - 1].around = around;
    });
    return 0;
  });
}

void ov_output_make_points_in_polygons(OvWorkArea& work) {
  OvLayerPoints& points = ov_output_layer_points(work);
  ov_output_each_vertex(work, ov_walk_all, [&](const OvVertex& vertex, OvHalves halves) {
    if (!holds(work, vertex.classes, OvKind::point)) return 0;
    // A tile's frame is no boundary, so there a point may lie in several polygons: unless a line
    // passes through it.
    const OvClassList* around = polygons_around(work, halves);
    // Dropping the list takes away just the references to polygons; the point is still added below
    // and kept.
    if (work.params->tiled_run && around->first != around->last &&
        holds(work, vertex.classes, OvKind::line))
      around = nullptr;
    for_each_point_key(work, vertex, [&](OvClassKey key) {
      points.push_back({vertex.at, vertex.attrs, around, ov_key_abs(key), true});
    });
    return 0;
  });
  // The walk yields points by place, but the writer needs those of a feature together: features 7,
  // 3, 7 become 3, 7, 7. A stable sort leaves the points of a feature in the order of the walk,
  // which settles their part numbers.
  std::ranges::stable_sort(points, {},
                           [](const OvLayerPoint& point) { return ov_key_feature(point.source); });
}
