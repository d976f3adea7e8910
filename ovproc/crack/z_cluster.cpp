/*
 * Walks the store's half segments position by position and makes the Z values that meet at each
 * one agree within the grid tolerance. ZClustering holds the entries of the position at hand: add
 * gathers them, and settle looks up their ranks, clusters them, writes the results back through
 * the entry pointers and empties itself. The walk must therefore settle each time the position
 * changes, and once more at its end.
 */
#include "ovproc/crack/z_cluster.h"

#include <algorithm>
#include <vector>

#include "glenvor/records.h"
#include "ovproc/crack/value_cluster.h"

namespace {

// The kinds by which the host's image looks its features up.
int32_t feature_kind(OvKind layer_type) {
  switch (layer_type) {
    case OvKind::area:
      return KN_FTYPE_AREA;
    case OvKind::line:
      return KN_FTYPE_LINE;
    case OvKind::point:
      return KN_FTYPE_POINT;
    default:
      return 0;
  }
}

// The rank of the feature that an entry comes from; 1 where the host knows none.
void find_rank(const OvParamBlock& params, OvClassKey key, int32_t& rank) {
  const int32_t layer = ov_key_folded_layer(key);
  if (layer > params.layer_count) throw OV_NO_SUCH_LAYER;
  const int32_t kind = feature_kind(params.layers[layer - 1].type);
  if (!kind) throw OV_NO_SUCH_KIND;
  rank = 1;
  const OverlayControlData& request = params.request;
  if (request.RecordRankHook) {
    request.RecordRankHook(request.ProgressImage, ov_key_abs(key) & kMaxFeature, kind, &rank);
  }
}

class ZClustering {
 public:
  explicit ZClustering(const OvWorkArea& work) : params_(*work.params) {}

  void add(const OvAttrList* attrs) {
    for (OvVertexAttr* entry = attrs ? attrs->first : nullptr; entry; entry = entry->next) {
      // An entry without a Z has no say in the grouping and stays without one.
      if (entry->z != OV_GRID_NULL) entries_.push_back(entry);
    }
  }

  // Makes the values added so far agree. Most positions have one value, and no rank is looked up.
  void settle() {
    const auto differs = [&](const OvVertexAttr* entry) { return entry->z != entries_[0]->z; };
    // With no entries the lambda is never called, so entries_[0] is read only where it exists.
    if (std::any_of(entries_.begin(), entries_.end(), differs)) {
      for (OvVertexAttr* entry : entries_) {
        int32_t rank;
        find_rank(params_, entry->key, rank);
        values_.add(static_cast<double>(entry->z), rank, entry);
      }
      // With a tolerance of 5, the values 100 and 104 both become 102 if their ranks are equal,
      // but 104 if that entry ranks higher.
      values_.report_back(params_.z_tolerance_grid,
                          [](OvVertexAttr& entry, double z) { entry.z = ov_round(z); });
    }
    entries_.clear();
  }

 private:
  const OvParamBlock& params_;
  std::vector<OvVertexAttr*> entries_;
  OvValueClustering<OvVertexAttr> values_;
};

}  // namespace

void ov_zcluster_nodes(OvWorkArea& work) {
  ZClustering clustering(work);
  const OvVertex* last = nullptr;
  for (OvHalfSegment* half = ov_yskip_first_inside(work); !half->end_mark;
       half = ov_yskip_next(work, half)) {
    const OvVertex* vertex = half->vertex;
    if (vertex == last) continue;
    // Different vertices can share a position, so it is the position that ends a group and not the
    // vertex.
    if (last && last->at != vertex->at) {
      clustering.settle();
    }
    clustering.add(vertex->attrs);
    last = vertex;
  }
  clustering.settle();
}
