/*
 * Turns the keys along each segment into a sorted list without direction and compares the two
 * lists, so that neither direction nor order counts.
 */
#include "ovproc/classify/same_features.h"

#include <algorithm>
#include <vector>

namespace {

// In ascending order. A feature that runs along both ways is there twice.
std::vector<OvClassKey> features_of(const OvClassList* list) {
  std::vector<OvClassKey> features;
  for (const OvClassEntry* entry = list ? list->first : nullptr; entry; entry = entry->next)
    features.push_back(ov_key_abs(entry->key));
  std::ranges::sort(features);
  return features;
}

void drop_repeated(std::vector<OvClassKey>& features) {
  const auto repeated = std::ranges::unique(features);
  features.erase(repeated.begin(), repeated.end());
}

}  // namespace

bool ov_same_features(const OvHalfSegment& a, const OvHalfSegment& b, bool as_often) {
  const OvClassList *of_a = a.segment()->classes->self, *of_b = b.segment()->classes->self;
  if (ov_classlist_equal(of_a, of_b)) return true;
  std::vector<OvClassKey> along_a = features_of(of_a), along_b = features_of(of_b);
  // A feature 5 that runs both ways gives 5, 5 and one that runs one way gives 5: alike once
  // repeats are dropped, unlike where as_often keeps them.
  if (!as_often) {
    drop_repeated(along_a);
    drop_repeated(along_b);
  }
  return along_a == along_b;
}
