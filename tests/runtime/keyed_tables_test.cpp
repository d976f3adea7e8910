/*
 * Checks keyed lookups on small hand-made tables: by identifier, by a tuple of keys, by alias, by
 * place and by a run of references. The tests build their own tables, fill them and compare the
 * answers, so they do not depend on one another. Where a lookup also moves a table's position or
 * overwrites its result on a miss, that is checked too, since callers can notice both.
 */
#include "runtime/keyed_tables.h"

#include <gtest/gtest.h>

#include <vector>

#include "runtime/ref_table.h"

namespace {

// Turns a thrown KN_STATUS into its number, with 0 for a body that returns; other exceptions pass
// through.
template <class Body>
int32_t thrown(Body&& body) {
  try {
    body();
  } catch (KN_STATUS status) {
    return status;
  }
  return 0;
}

// The pairs come in the cursor's order, so one comparison checks contents and order together.
std::vector<std::pair<int64_t, int64_t>> pairs(const KN_FidAliasMap& map) {
  std::vector<std::pair<int64_t, int64_t>> all;
  KN_FidAliasMap::Cursor cursor(map);
  while (const KN_FidAlias* alias = cursor.next()) all.push_back({alias->key, alias->value});
  return all;
}

TEST(IdTable, AnswersByIdentifier) {
  // 2147483648 is one more than an int32_t holds, so the lookup of record 2, which carries it,
  // throws 369 instead of answering.
  constexpr int64_t kTooLarge = int64_t{1} << 31;
  SkipListHandle table;
  table.insert({1, 10, -kTooLarge, 2, 3});
  table.insert({2, 20, kTooLarge, 2, 3});
  table.insert({3, 30, 4, 7, 3});

  int64_t a = 0, b = 0;
  int32_t word = 0;
  EXPECT_FALSE(SkipList_Find_Id_Pair64(table, 4, a, b, word));
  EXPECT_TRUE(SkipList_Find_Id_Pair64(table, 3, a, b, word));
  EXPECT_EQ(std::tuple(a, b, word), std::tuple(4, 7, 30));
  EXPECT_EQ(thrown([&] { SkipList_Find_Id_Pair64(table, 2, a, b, word); }), 369);

  EXPECT_EQ(SkipList_Find_Id(table, 2)->word, 20);
  // The lookup left the position on record 2, so the next record is 3, with the word 30.
  EXPECT_EQ(table.next()->word, 30);
  EXPECT_EQ(SkipList_Find_Id(table, 4), nullptr);
}

TEST(TupleMap, LeadsFromTheNewestKeyToItsNumberAndBack) {
  KN_TupleMap map;
  KN_TupleMap_Insert(map, {4, 1, 70, 2, 80, 5});
  // The same five keys again: the lookup gives the newer number 6, while the older 5 still leads
  // back to its keys.
  KN_TupleMap_Insert(map, {4, 1, 70, 2, 80, 6});
  int32_t number = -1;
  EXPECT_TRUE(KN_TupleMap_Find(map, {4, 1, 70, 2, 80}, number));
  EXPECT_EQ(number, 6);
  EXPECT_FALSE(KN_TupleMap_Find(map, {4, 1, 70, 2, 81}, number));
  // A miss overwrites the 6 with 0.
  EXPECT_EQ(number, 0);
  EXPECT_EQ(SkipList_Find_Id(map.numbers, 5)->fid_b, 80);
}

TEST(FidAliases, AreResolvedOneStepAndShowWhatHasNoOutput) {
  KN_FidAliasSet set;
  KN_FidAliasMap_Insert(*set.previous, 5, 9);
  KN_FidAliasMap_Insert(*set.previous, 9, 11);
  // 5 is replaced by 9, but 9 is not followed on to 11. 6 has no alias and is stored as it is.
  KN_FidAliasMap_Insert_Resolved(*set.previous, *set.current, 7, 5);
  KN_FidAliasMap_Insert_Resolved(*set.previous, *set.current, 8, 6);
  EXPECT_EQ(pairs(*set.current), (std::vector<std::pair<int64_t, int64_t>>{{7, 9}, {8, 6}}));

  set = {};
  for (const auto& [output, input] : {std::pair{10, 1}, {11, 1}, {12, 3}})
    KN_FidAliasMap_Insert(*set.previous, output, input);
  for (const int64_t input : {1, 2, 3, 4}) KN_FidAliasMap_Insert(*set.inputs, input, 0);
  // Inputs 1 and 3 occur as values in previous and are marked 1; 2 and 4 stay 0 and are copied to
  // without_output.
  KN_FidAliasMap_Collect_Unreferenced(set);
  EXPECT_EQ(pairs(*set.without_output), (std::vector<std::pair<int64_t, int64_t>>{{2, 0}, {4, 0}}));
  EXPECT_EQ(pairs(*set.inputs),
            (std::vector<std::pair<int64_t, int64_t>>{{1, 1}, {2, 0}, {3, 1}, {4, 0}}));
}

TEST(PointTables, FindPointsByIdentifierAndByPlace) {
  KN_IdPointMap map;
  KN_IdPointMap_Add_XY(map, 3, 1, 2);
  KN_IdPointMap_Add_XY(map, 3, 4, 5);
  double x = 0, y = 0;
  EXPECT_TRUE(KN_IdPointMap_Find(map, 3, x, y));
  EXPECT_EQ(std::pair(x, y), std::pair(4.0, 5.0));
  EXPECT_FALSE(KN_IdPointMap_Find(map, 2, x, y));

  // Halfway between two grid points: away from zero, or up with the origin below all data.
  OvCoordConversion conversion;
  // Scaled by 2, the point (-0.75, 0.25) becomes (-1.5, 0.5): (-2, 1) away from zero, (-1, 1) when
  // rounded up.
  conversion.xy.scale = 2;
  KN_PointTable table;
  EXPECT_EQ(KN_PointTable_Find_XY(table, conversion, 0, 0), 0);
  table.insert({1, 0, 0, 12, -0.75, 0.25});
  table.insert({2, 0, 0, 13, -0.75, 0.25});
  EXPECT_EQ(KN_PointTable_Find_XY(table, conversion, -2, 1), 12);
  conversion.rounding = OvRounding::false_origin;
  EXPECT_EQ(KN_PointTable_Find_XY(table, conversion, -2, 1), 0);
  EXPECT_EQ(KN_PointTable_Find_XY(table, conversion, -1, 1), 12);
}

TEST(RunIndex, GroupsElementsWithTheSameSources) {
  KN_RefTable table;
  const std::vector<std::vector<std::pair<int32_t, int32_t>>> sources = {
      {{1, 7}, {2, 4}}, {{1, 7}}, {{1, 7}, {2, 4}}, {{1, 6}, {2, 9}}, {{1, 7}}, {{1, 7}, {2, 4}}};
  for (int32_t element = 6; element >= 1; --element)
    for (const auto& [layer, source] : sources[element - 1]) table.insert({element, layer, source});

  KN_RunIndex index;
  for (int32_t element = 1; element <= 6; ++element)
    KN_RunIndex_Add(index, SkipList_Find_Id(table, element),
                    static_cast<int32_t>(sources[element - 1].size()));
  KN_RunIndex_Add(index, nullptr, 0);  // as for an empty table
  KN_RunIndex_Add(index, nullptr, 0);

  std::vector<std::pair<int32_t, int32_t>>
      groups;  // element, and the one that its group began with
  // Elements 2 and 5 share a list, as do 1, 3 and 6. Within a group the newest run comes first,
  // and the one that began it comes last.
  for (const KN_Run* run = index.first(); run; run = index.next())
    if (run->length > 0) groups.push_back({run->first->element, run->group->first->element});
  EXPECT_EQ(groups, (std::vector<std::pair<int32_t, int32_t>>{
                        {5, 2}, {2, 2}, {4, 4}, {6, 1}, {3, 1}, {1, 1}}));
  EXPECT_EQ(KN_RunIndex::after(index.first()), index.first()->group);
}

}  // namespace
