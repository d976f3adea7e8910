/*
 * Keeps one mark for each place, which only moves forward from unread through read to kept.
 * listen() comes before the run and marks what it is to read; the run's reports then raise marks
 * to kept. A place still at read after the last run has dropped out.
 */
#include "relate/drop_outs.h"

#include <algorithm>
#include <cstdlib>

#include "host/callbacks.h"
#include "ovproc/base/param_block.h"

// A line with a part of no length stays, also when the relation needs no run over such parts.
KN_RelationSet::KN_RelationSet(const KN_RelateInputs& inputs)
    : inputs_(inputs), marks_(inputs.count(), Mark::unread) {
  for (const KN_RelateInput* input : {&inputs.first, &inputs.second}) {
    if (input->kind != KN_FTYPE_LINE) continue;
    for (const int32_t source : input->parts.point_sources)
      marks_[inputs.place(*input, input->parts.feature_of(source))] = Mark::kept;
  }
}

void KN_RelationSet::listen(KN_OverlayRequest& request, const KN_RelateLayers& layers) {
  layers_ = &layers;
  request.control.RelationSet = this;
  request.control.RelatePairHook = report;
  // Only a layer that holds the place's own input, in the table of its own kind, makes it read.
  // What an earlier run has kept stays kept.
  for (const int32_t place : layers.share.places())
    for (const int32_t k : {0, 1})
      if (layers.sides[k] == &inputs_.input_of(place) &&
          layers.tables[k] == layers.sides[k]->kind && marks_[place] == Mark::unread)
        marks_[place] = Mark::read;
}

int32_t KN_RelationSet::report(const OvParamBlock* params, int32_t, int32_t layer, int32_t number) {
  // A static hook has no object, so the set comes back through the request that listen() filled
  // in.
  auto& set = *static_cast<KN_RelationSet*>(params->request.RelationSet);
  const bool by_source = params->markers.points_carry_feature ||
                         params->request.RelatePointMode == OV_POINTS_BY_SOURCE;
  // The sign is dropped, so -7 and 7 keep the same feature.
  set.marks_[set.layers_->piece(layer, std::abs(number), by_source).feature] = Mark::kept;
  return 0;
}

bool KN_Relate_Lists_Drop_Outs(const KN_RelateCall& call) {
  return call.pairing.kinds != KN_Pairing::point_point &&
         KN_Host_Has(call.context(), KN_Callback::Graph_Output_DropOut_List);
}
