#include "ovproc/output/store_vertices.h"

#include <utility>

#include "ovproc/input/clear_rings.h"
#include "runtime/log.h"

int32_t ov_output_merge_sides(KN_PoolSet& pools, OvHalves halves, OvClassList& around) {
  int32_t lists = 0;
  const OvClassRecord* last = nullptr;
  for (const OvHalfSegment* half : halves) {
    const OvClassRecord* classes = half->segment()->classes;
    if (std::exchange(last, classes) == classes) continue;
    ov_classlist_merge(pools, around, classes->left);
    ov_classlist_merge(pools, around, classes->right);
    lists += 2;
  }
  return lists;
}

void ov_output_merge_surroundings(OvWorkArea& work, const OvVertex& vertex, OvHalves halves,
                                  OvClassList& around) {
  const int32_t lists = ov_output_merge_sides(work.pools, halves, around);
  if (work.clear_rings) work.clear_rings->add_areas_around(work.pools, vertex.at, lists, around);
}

OvAttrList ov_link_values(std::vector<OvVertexAttr>& values) {
  if (values.empty()) return {};
  for (std::size_t i = 1; i < values.size(); ++i) values[i - 1].next = &values[i];
  values.back().next = nullptr;
  return {&values.front(), &values.back()};
}

void ov_output_log_banner(const OvWorkArea& work) {
  if (!ov_logging(work)) return;
  KN_Log_Print(work.log, "\n");
  KN_Log_Section(work.log, "OUTPUT");
  KN_Log_Print(work.log, "\n");
}
