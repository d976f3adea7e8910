/*
 * Swaps the sources in an area's parentage for numbers not used by an earlier area, and back again
 * after the last run. Both directions share one list, so restore works only with the object that
 * gave out the numbers.
 */
#include "tiling/parentage_numbers.h"

#include <algorithm>
#include <map>
#include <span>
#include <tuple>

#include "host/parentage.h"

void KN_ParentageNumbers::number(KN_Feature& area) {
  std::map<int32_t, int32_t> numbers;  // by source
  for (KN_ParentageTuple& tuple : KN_Parentage_Tuples(area.parentage)) {
    const auto next = static_cast<int32_t>(sources_.size()) + 1;
    // With 4 numbers given out, sources 7, 7, 9 become 5, 5, 6.
    const auto [number, is_new] = numbers.emplace(tuple.source, next);
    if (is_new) sources_.push_back(tuple.source);
    tuple.source = number->second;
  }
}

// A run names the sources of the same segments in ascending order, and each of them once.
void KN_ParentageNumbers::restore(KN_Feature& area) const {
  const std::span<KN_ParentageTuple> tuples = KN_Parentage_Tuples(area.parentage);
  if (tuples.empty()) return;
  for (KN_ParentageTuple& tuple : tuples) tuple.source = sources_[tuple.source - 1];
  const auto place = [](const KN_ParentageTuple& tuple) {
    return std::tuple(tuple.first, tuple.segments, tuple.source);
  };
  std::ranges::sort(tuples, {}, place);
  const auto repeated = std::ranges::unique(tuples, {}, place);
  // Entry 0 counts the tuples; the array keeps its size.
  area.parentage[0] -= static_cast<int32_t>(repeated.size());
}
