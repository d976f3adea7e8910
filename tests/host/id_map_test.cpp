/*
 * Checks the map that gives each pair of class number and id a record number, first with a few
 * hand-picked keys and then against std::map over many random steps. Numbers start at 1 and are
 * not used again after a removal.
 */
#include "host/id_map.h"

#include <map>

#include "platform/random.h"
#include "tests/host/image_fixture.h"
#include "tests/support/thrown_code.h"

namespace {

TEST(IdMap, NumbersFeaturesInOrderOfArrival) {
  KN_IdMap map;
  EXPECT_EQ(KN_IdMap_Add(map, {.class_number = 1, .id = 42, .second_id = 7}), 1);
  EXPECT_EQ(KN_IdMap_Add(map, {.class_number = 2, .id = 42}), 2);
  // A key that is already there keeps its number and its first data: second_id stays 7, not 8.
  EXPECT_EQ(KN_IdMap_Add(map, {.class_number = 1, .id = 42, .second_id = 8}), 1);
  EXPECT_EQ(KN_IdMap_Find_Record(map, 1)->second_id, 7);
  EXPECT_EQ(KN_IdMap_Add_Record(map, 5), 3);
  EXPECT_EQ(KN_IdMap_Add(map, {.class_number = 1, .id = -5}), 4);

  // Removing takes away the key but not the record, so record 1 can still be read. Adding the same
  // key later gives the new number 5.
  KN_IdMap_Remove(map, 1, 42);
  EXPECT_EQ(KN_IdMap_Find_Record(map, 1)->id, 42);
  EXPECT_EQ(KN_IdMap_Find_Key(map, 1, 42), 0);
  EXPECT_EQ(thrown_code([&] { KN_IdMap_Remove(map, 1, 42); }), KN_STATUS_NOT_IN_MAP);
  EXPECT_EQ(thrown_code([&] { KN_IdMap_Remove(map, 5, 0); }), KN_STATUS_NOT_IN_MAP);
  EXPECT_EQ(KN_IdMap_Add(map, {.class_number = 1, .id = 42}), 5);

  // Sorted by class, then id: (1, -5), (1, 42), (2, 42). Record 1 has lost its key and record 3
  // was added without one, so neither appears.
  EXPECT_EQ(KN_IdMap_In_Key_Order(map), (std::vector<int32_t>{4, 5, 2}));
  EXPECT_EQ(KN_IdMap_Find_Record(map, 0), nullptr);
  EXPECT_EQ(KN_IdMap_Find_Record(map, 6), nullptr);
}

TEST(IdMap, RemembersWhatItHasSeen) {
  KN_IdMap map;
  EXPECT_FALSE(KN_IdMap_Mark_Seen(map, 9));
  EXPECT_FALSE(KN_IdMap_Mark_Seen(map, -9));
  EXPECT_TRUE(KN_IdMap_Mark_Seen(map, 9));
}

TEST(IdMap, AgreesWithAnOrderedMap) {
  KN_IdMap map;
  std::map<std::pair<int32_t, int64_t>, int32_t> expected;
  int32_t last = 0;
  RandomGenerator random;
  for (int step = 0; step < 20000; ++step) {
    const int32_t cls = random.next() % 3;
    // The shift by 40 bits gives part of the ids a value beyond 32 bits, which a key cut short
    // would confuse.
    const int64_t id = static_cast<int64_t>(random.next() % 4000 - 2000)
                       << (random.next() % 2 * 40);
    if (random.next() % 4) {
      const auto [found, added] = expected.try_emplace({cls, id}, last + 1);
      // last grows only when the key was new, so an erased key that returns gets a fresh number,
      // as in the map.
      last += added;
      ASSERT_EQ(KN_IdMap_Add(map, {.class_number = cls, .id = id}), found->second);
    } else if (expected.erase({cls, id})) {
      KN_IdMap_Remove(map, cls, id);
    } else {
      ASSERT_EQ(KN_IdMap_Find_Key(map, cls, id), 0);
    }
  }
  std::vector<int32_t> numbers;
  for (const auto& [key, number] : expected) numbers.push_back(number);
  EXPECT_EQ(KN_IdMap_In_Key_Order(map), numbers);
}

}  // namespace
