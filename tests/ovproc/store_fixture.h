#pragma once

// A segment store with its frame, ready for segments.

#include <initializer_list>
#include <memory>
#include <vector>

#include "ovproc/base/work_area.h"

struct StoreRun {
  explicit StoreRun(int32_t code = 17) {
    params->code = OvOpCode{code};
    params->layer_count = 2;
    params->feature_one_layers = ~0u;
    work.params = params.get();
    ov_start_pools(work);
    start();
  }

  // An empty store for changed parameters.
  void start() {
    ov_yskip_init_levels(work);
    ov_yskip_init_bones(work);
    ov_store_add_frame(work, {});
  }

  OvClassList* list(std::initializer_list<OvClassKey> keys) {
    OvClassList* list = ov_classlist_new(work.pools);
    for (OvClassKey key : keys) ov_classlist_insert(work.pools, *list, key);
    return list;
  }

  OvHalfSegment* add(OvPoint a, OvPoint b, const OvSides& sides = {}) {
    OvEnd from{.at = a}, to{.at = b};
    return ov_store_add_segment(work, from, to, sides);
  }

  // All halves between the frame's ends, in order.
  std::vector<OvHalfSegment*> halves() {
    std::vector<OvHalfSegment*> found;
    for (OvHalfSegment* half = ov_yskip_first_inside(work); !half->end_mark;
         half = ov_yskip_next(work, half)) {
      found.push_back(half);
    }
    return found;
  }

  std::unique_ptr<OvParamBlock> params = std::make_unique<OvParamBlock>();
  OvWorkArea work;
};

// The keys of a list, each as often as its count says.
inline std::vector<OvClassKey> keys(const OvClassList* list) {
  std::vector<OvClassKey> found;
  for (const OvClassEntry* at = list ? list->first : nullptr; at; at = at->next) {
    found.insert(found.end(), at->count_word & 0x7FFFFFFF, at->key);
  }
  return found;
}
