/*
 * Fixes the record sizes that ov_take later relies on without checking, and frees the scratch
 * pools apart from the rest.
 */
#include "ovproc/base/pools.h"

#include <algorithm>

#include "ovproc/base/cover.h"
#include "ovproc/base/store_parts.h"

void ov_pools_set_sizes(KN_PoolSet& pools) {
  // Class and attribute lists share one header pool, hence the larger of their sizes; another type
  // sharing a pool needs the same.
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
  // By far the most numerous records.
  pools[OV_POOL_CLASS_ENTRY].warning = OV_ALLOCATION_LIMIT_LISTS;
}

void ov_pools_release_work(KN_PoolSet& pools) {
  // Store, list, arc and vertex pools are not named here, so their records outlast this call.
  for (const OvPool kind :
       {OV_POOL_GRID_CELLS, OV_POOL_GRID_DIRECTORY, OV_POOL_CELL_CHAIN, OV_POOL_CLUSTER})
    KN_RecordPool_Release(pools[kind]);
}
