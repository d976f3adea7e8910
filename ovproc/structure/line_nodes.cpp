// Where lines may not be joined. The mark is the one that readers give the ends of source lines.

#include <algorithm>

#include "ovproc/classify/points.h"
#include "ovproc/structure/structure.h"

namespace {

bool carries_first_layer(const OvHalfSegment* half) {
  const OvClassList* self = half->segment->classes->self;
  const OvClassEntry* entry = self ? self->first : nullptr;
  while (entry && ov_key_layer(entry->key) != 1) entry = entry->next;
  return entry;
}

}  // namespace

void ov_structure_mark_line_nodes(OvWorkArea& work) {
  ov_for_each_point(work, [](const OvHalvesAtPoint& halves) {
    const bool node = std::ranges::count_if(halves, carries_first_layer) > 2;
    for (OvHalfSegment* half : halves) half->end_piece = node;
  });
}

void ov_structure_copy_node_marks(OvWorkArea& work) {
  ov_for_each_point(work, [](const OvHalvesAtPoint& halves) {
    for (OvHalfSegment* half : halves) half->end_piece = half->vertex->node;
  });
}
