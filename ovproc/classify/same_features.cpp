#include "ovproc/classify/same_features.h"

namespace {

bool holds_features_of(const OvClassList* list, const OvClassList* other) {
  for (const OvClassEntry* entry = other ? other->first : nullptr; entry; entry = entry->next) {
    const OvClassEntry* found = list ? list->first : nullptr;
    while (found && ov_key_abs(found->key) != ov_key_abs(entry->key)) found = found->next;
    if (!found) return false;
  }
  return true;
}

}  // namespace

bool ov_same_features(const OvHalfSegment& a, const OvHalfSegment& b) {
  const OvClassList *of_a = a.segment()->classes->self, *of_b = b.segment()->classes->self;
  return ov_classlist_equal(of_a, of_b) ||
         (holds_features_of(of_a, of_b) && holds_features_of(of_b, of_a));
}
