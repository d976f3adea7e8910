/*
 * Keeps distinct triples in ascending order of kind, a and b, in nodes from the work area's triple
 * pool. Lookup and insertion share one search, and a walk ends when it comes back round to the
 * head.
 */
#include "ovproc/base/triple_set.h"

#include <tuple>

#include "ovproc/base/level_list.h"
#include "ovproc/base/work_area.h"

// A set is the head of its list. The head's triple holds the size as its count.
struct alignas(void*) OvTripleSet : OvTriple {
  uint8_t level;
  bool is_head;
};

namespace {

using TripleNode = OvTripleSet;
using TripleList = OvLevelList<TripleNode>;

OvTriple* after(const TripleNode* node) {
  TripleNode* next = TripleList::next(node);
  return next->is_head ? nullptr : next;
}

}  // namespace

OvTripleSet* ov_tripleset_new(OvWorkArea& work) {
  OvTripleSet* set = TripleList::new_head(work.pools[OV_POOL_TRIPLE]);
  set->count = 0;
  set->is_head = true;
  return set;
}

void ov_tripleset_free(OvWorkArea& work, OvTripleSet* set) {
  TripleList::free(work.pools[OV_POOL_TRIPLE], set);
}

OvTriple* ov_tripleset_find_or_insert(OvWorkArea& work, OvTripleSet* set, int32_t kind, int32_t a,
                                      int32_t b) {
  const auto key = std::tie(kind, a, b);
  TripleList list(work.store, work.pools[OV_POOL_TRIPLE], set);
  TripleNode* found = list.search(
      [&](const TripleNode& node) { return std::tie(node.kind, node.a, node.b) < key; });
  // The search can end at the head, whose key fields are not set here, so is_head is tested before
  // the key.
  if (!found->is_head && std::tie(found->kind, found->a, found->b) == key) return found;
  TripleNode* added = list.insert();
  // Assigns the triple part alone, which leaves the node's level untouched.
  static_cast<OvTriple&>(*added) = {kind, a, b, 0};
  added->is_head = false;
  ++set->count;
  return added;
}

OvTriple* ov_tripleset_first(OvTripleSet* set) {
  return after(set);
}

OvTriple* ov_tripleset_next(OvTriple* triple) {
  // The cast holds only for a triple that is part of a set's node, not for a caller's own copy.
  return after(static_cast<TripleNode*>(triple));
}

int32_t ov_tripleset_size(const OvTripleSet* set) {
  return set->count;
}
