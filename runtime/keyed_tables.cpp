/*
 * Fills and searches the small shared tables. Lookups build a record in which just the key fields
 * matter and let the skip list find its equal. The alias functions work on feature identifiers:
 * the resolved insert shortens a chain by one step, and the collecting function compares a zone's
 * output with the inputs.
 */
#include "runtime/keyed_tables.h"

namespace {

// A value that changes when narrowed is refused: 4294967297 would become 1.
int32_t to_32_bits(int64_t value) {
  if (value != static_cast<int32_t>(value)) throw KN_STATUS_ID_TOO_LARGE;
  return static_cast<int32_t>(value);
}

}  // namespace

bool SkipList_Find_Id_Pair64(SkipListHandle& table, int32_t id, int64_t& a, int64_t& b,
                             int32_t& word) {
  const KN_IdRecord* found = SkipList_Find_Id(table, id);
  if (!found) return false;
  // Both are converted before an output is written, so a throw leaves the caller's variables
  // alone.
  const int32_t first = to_32_bits(found->a), second = to_32_bits(found->b);
  a = first;
  b = second;
  word = found->word;
  return true;
}

KN_Tuple* KN_TupleMap_Insert(KN_TupleMap& map, const KN_Tuple& tuple) {
  // The two lists hold separate records, so a change through the returned pointer does not reach
  // `keys`.
  map.keys.insert(tuple);
  return map.numbers.insert(tuple);
}

bool KN_TupleMap_Find(KN_TupleMap& map, const KN_Tuple& key, int32_t& number) {
  const KN_Tuple* found = map.keys.find(key);
  number = found ? found->number : 0;
  return found;
}

void KN_FidAliasMap_Insert(KN_FidAliasMap& map, int64_t key, int64_t value) {
  map.insert({key, value});
}

KN_FidAlias* KN_FidAliasMap_Find(KN_FidAliasMap& map, int64_t key) {
  return map.find({key, 0});
}

void KN_FidAliasMap_Insert_Resolved(KN_FidAliasMap& resolved, KN_FidAliasMap& map, int64_t key,
                                    int64_t value) {
  // With 7 to 3 in `resolved`, adding 12 to 7 stores 12 to 3, even if `resolved` also leads from 3
  // to 1.
  const KN_FidAlias* found = KN_FidAliasMap_Find(resolved, value);
  KN_FidAliasMap_Insert(map, key, found ? found->value : value);
}

void KN_FidAliasMap_Collect_Unreferenced(KN_FidAliasSet& set) {
  // Marking must finish before the second loop collects. With inputs 1, 2, 3 and outputs from 1
  // and 3, input 2 is added.
  for (const KN_FidAlias* alias = set.previous->first(); alias; alias = set.previous->next())
    if (KN_FidAlias* input = KN_FidAliasMap_Find(*set.inputs, alias->value)) input->value = 1;
  for (const KN_FidAlias* input = set.inputs->first(); input; input = set.inputs->next())
    if (input->value == 0) KN_FidAliasMap_Insert(*set.without_output, input->key, 0);
}

void KN_IdPointMap_Add_X(KN_IdPointMap& map, int32_t id, double x) {
  map.insert({id, x});
}

void KN_IdPointMap_Add_XY(KN_IdPointMap& map, int32_t id, double x, double y) {
  map.insert({id, x, y});
}

bool KN_IdPointMap_Find(KN_IdPointMap& map, int32_t id, double& x, double& y) {
  const KN_IdPoint* found = map.find({id, 0});
  if (!found) return false;
  x = found->x;
  y = found->y;
  return true;
}

int64_t KN_PointTable_Find_XY(const KN_PointTable& table, const OvCoordConversion& conversion,
                              int64_t x, int64_t y) {
  KN_PointTable::Cursor cursor(table);
  while (const KN_PointRecord* point = cursor.next()) {
    // World coordinates are mapped afresh, because the stored x and y belong to the grid of
    // another run.
    if (ov_coord_x_to_grid(conversion, point->world_x) == x &&
        ov_coord_y_to_grid(conversion, point->world_y) == y)
      return point->count;
  }
  return 0;
}
