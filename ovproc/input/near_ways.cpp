/*
 * Decides whether a reader takes a way, by its nearness to the window and to the ways that lead
 * out of it. The constructor gathers those ways from the line layers and sorts them before hold
 * can search them. Without cutting it gathers none, and the window alone decides.
 */
#include "ovproc/input/near_ways.h"

#include <array>

#include "ovproc/input/feature_record.h"
#include "ovproc/input/pre_overlay.h"

OvNearWays::OvNearWays(OvWorkArea& work)
    : takes_all_(!work.params->filtering),
      window_(work.params->window),
      reach_(window_),
      leaving_(work.pools, ov_input_window_margin(work)) {
  const OvParamBlock& params = *work.params;
  if (takes_all_ || params.request.ClipToTileLayer != OV_CLIP_WITH_CUTTING) return;
  for (int32_t layer = 0; layer < params.layer_count; ++layer)
    if (params.layers[layer].type == OvKind::line) look_through(work, layer);
  reach_ = reach_.grown(ov_input_window_margin(work));
  leaving_.sort();
}

void OvNearWays::look_through(OvWorkArea& work, int32_t layer) {
  OvFeatureRecord record = ov_input_open_layer(work, layer, OvRecordForm::coordinates);
  ov_input_each_record(record, [&] {
    ov_input_read_vertices(record);
    leaving_.looks.allow(record.points.size());
    for (std::size_t i = 1; i < record.points.size(); ++i) add(ov_way(record.points, i));
  });
}

void OvNearWays::add(const OvWay& way) {
  const OvBox box = way.box();
  if (!window_.meets(box) || (window_.holds(way.from) && window_.holds(way.to))) return;
  reach_ = reach_.united(box);
  leaving_.add(std::array{way.from, way.to});
}

bool OvNearWays::hold(const OvWay& way) {
  const OvBox box = way.box();
  if (takes_all_ || window_.meets(box)) return true;
  if (!reach_.meets(box)) return false;
  bool is_near = false;
  leaving_.each_near(way, [&](int32_t leaving) {
    // The inner search breaks off at the first way it finds near and answers false, which is
    // turned round here.
    is_near |= !leaving_.each_way_near(leaving, way, [](int32_t, const OvWay&) { return false; });
  });
  // Once the looks are used up the search may have missed a neighbour, so the way is taken.
  return is_near || !leaving_.looks.are_left();
}
