#include "runtime/ref_table.h"

int KN_RunOrder::operator()(const KN_Run& key, const KN_Run& run) const {
  if (key.length != run.length) return key.length < run.length ? -1 : 1;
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
  added->group = older && KN_RunOrder()(*added, *older) == 0 ? older->group : added;
}
