#include "ovproc/base/pools.h"

#include <algorithm>

#include "ovproc/base/cover.h"
#include "ovproc/base/store_parts.h"

void ov_pools_set_sizes(KN_PoolSet& pools) {
  const auto set = [&](OvPool kind, std::size_t size) {
    pools[kind].record_size = static_cast<int32_t>(size);
  };
  set(OV_POOL_COVER, sizeof(OvCoverNode));
  set(OV_POOL_CLASS_RECORD, sizeof(OvClassRecord));
  set(OV_POOL_HALF_SEGMENT, sizeof(OvSegmentBlock));
  set(OV_POOL_LIST_HEADER, std::max(sizeof(OvClassList), sizeof(OvAttrList)));
  set(OV_POOL_CLASS_ENTRY, sizeof(OvClassEntry));
  set(OV_POOL_BONES, sizeof(OvStoreNode));
  set(OV_POOL_ARC, sizeof(OvArc));
  set(OV_POOL_VERTEX, sizeof(OvVertex));
  set(OV_POOL_VERTEX_ATTR, sizeof(OvVertexAttr));
}
