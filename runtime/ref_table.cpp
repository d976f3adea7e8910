/*
 * Brings runs of references with the same sources together and gives them a common group. The
 * comparator decides what counts as the same, and KN_RunIndex_Add relies on it to find an equal
 * neighbour.
 */
#include "runtime/ref_table.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace {

// An arc that runs against its first source is written turned round.
std::vector<std::pair<int32_t, int32_t>> sources_as_written(const KN_Run& run) {
  std::vector<std::pair<int32_t, int32_t>> sources;
  for (const KN_RefRecord* ref = run.first; std::ssize(sources) < run.length;
       ref = KN_RefTable::after(ref))
    sources.emplace_back(KN_Layer_As_Written(ref->layer, run.first->side != 0), ref->source);
  // Turning swaps sides 1 and 2 (1 ^ 3 = 2), which can upset the table's order, so the pairs are
  // sorted again.
  std::ranges::sort(sources);
  return sources;
}

}  // namespace

int KN_RunOrder::operator()(const KN_Run& key, const KN_Run& run) const {
  if (key.length != run.length) return key.length < run.length ? -1 : 1;
  if (key.length > 1 && (key.first->side || run.first->side)) {
    const auto order = sources_as_written(key) <=> sources_as_written(run);
    return order < 0 ? -1 : order > 0;
  }
  constexpr OrderedBy<&KN_RefRecord::layer, &KN_RefRecord::source> by_source;
  const KN_RefRecord *a = key.first, *b = run.first;
  for (int32_t i = 0; i < key.length; ++i) {
    if (const int order = by_source(*a, *b)) return order;
    a = KN_RefTable::after(a);
    b = KN_RefTable::after(b);
  }
  return 0;
}

void KN_RunIndex_Add(KN_RunIndex& index, const KN_RefRecord* first, int32_t length) {
  KN_Run* added = index.insert({first, length, nullptr});
  const KN_Run* older = KN_RunIndex::after(added);  // equal runs lie newest first
  // With equal runs A, B and C added in turn, C finds B next to it, whose group is already A.
  added->group = older && KN_RunOrder()(*added, *older) == 0 ? older->group : added;
}
