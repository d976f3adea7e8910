#include "ovproc/output/store_vertices.h"

#include <utility>

#include "runtime/log.h"

void ov_output_merge_sides(KN_PoolSet& pools, OvHalves halves, OvClassList& around) {
  const OvClassRecord* last = nullptr;
  for (const OvHalfSegment* half : halves) {
    const OvClassRecord* classes = half->segment->classes;
    if (std::exchange(last, classes) == classes) continue;
    ov_classlist_merge(pools, around, classes->left);
    ov_classlist_merge(pools, around, classes->right);
  }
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
