/*
 * These tests build short sorted lists of signed class keys, apply one operation and compare the
 * keys that come out, with a repeated key standing for its count. `make` builds a list from plain
 * numbers, and `expect` compares it and then appends to it, which shows that its last entry is
 * still right. Because of that append a list is finished after `expect` and has to be made anew.
 * The lists of a test draw on one set of pools.
 */
#include "ovproc/base/class_list.h"

#include <gtest/gtest.h>

#include "ovproc/base/pools.h"
#include "tests/ovproc/store_fixture.h"

namespace {

using Keys = std::vector<OvClassKey>;

class ClassListTest : public testing::Test {
 protected:
  // The pool sizes have to be set before the first list takes an entry.
  ClassListTest() { ov_pools_set_sizes(pools); }

  // Repeated keys become counts.
  OvClassList make(const Keys& source) {
    OvClassList list{};
    for (OvClassKey key : source) {
      OvClassEntry entry{nullptr, key, 1};
      ov_classlist_merge(pools, list, {&entry, &entry});
    }
    return list;
  }

  // The list's last entry is one that can be appended to.
  void expect(OvClassList& list, const Keys& expected) {
    // The keys are compared first because the insertion below changes the list. No key exceeds
    // INT32_MAX, so it must land at the end, and a stale `last` would show.
    EXPECT_EQ(keys(&list), expected);
    constexpr OvClassKey kHighest = INT32_MAX;
    ov_classlist_insert(pools, list, kHighest);
    EXPECT_EQ(list.last->key, kHighest);
    EXPECT_EQ(keys(&list).size(), expected.size() + 1);
  }

  KN_PoolSet pools;
};

TEST_F(ClassListTest, CombinesListsInOrder) {
  using Combine = void (*)(KN_PoolSet&, OvClassList&, const OvClassList&);
  struct Case {
    Combine combine;
    Keys a, b, expected;
  };
  const Combine merge = ov_classlist_merge;
  // Exclusive or drops a common key with its whole count: two 4s against one leave none. Merging
  // adds counts, so two 3s and one make three.
  const Case cases[] = {
      {ov_classlist_xor, {4, 4, 6}, {4}, {6}},
      {ov_classlist_xor, {2, 5, 9}, {1, 5, 7, 9, 11, 11}, {1, 2, 7, 11, 11}},
      {ov_classlist_xor, {3}, {3}, {}},
      {ov_classlist_subtract, {4, 6}, {4, 5}, {6}},
      {ov_classlist_subtract, {4, 6}, {6}, {4}},
      {merge, {3, 3, 8}, {-2, 3, 9}, {-2, 3, 3, 3, 8, 9}},
      {merge, {}, {1, 2}, {1, 2}},
  };
  for (const Case& c : cases) {
    OvClassList a = make(c.a), b = make(c.b);
    c.combine(pools, a, b);
    expect(a, c.expected);
    // The right-hand list must come out unchanged.
    EXPECT_EQ(keys(&b), c.b);
  }
}

TEST_F(ClassListTest, InsertedKeysCountOnce) {
  OvClassList list{};
  for (OvClassKey key : {5, 1, 5, 9, 3, 1}) ov_classlist_insert(pools, list, key);
  expect(list, {1, 3, 5, 9});
}

TEST_F(ClassListTest, AddsToTheLastKeyAgain) {
  OvClassList list = make({2, 4});
  ov_classlist_add(pools, list, 4, 2);
  expect(list, {2, 4, 4, 4});
  list = make({2, 4});
  // The count of 4 falls from 1 to 0, so its entry goes and 2 becomes the last.
  ov_classlist_add(pools, list, 4, -1);
  expect(list, {2});
}

TEST_F(ClassListTest, ChangesOneList) {
  OvClassList list = make({-5, 3, 9});
  // Negation turns the order round, so the entries must be reversed to stay sorted.
  ov_classlist_reverse_negate(list);
  expect(list, {-9, -3, 5});

  // The negative key stays and its positive twin gives way: -7 and a single 7 leave -7. A 7
  // without a twin stays.
  const std::pair<Keys, Keys> pruned[] = {{{-7, 7, 7, 8}, {-7, 8}},
                                          {{-7, 7, 7, 7, 7, 8}, {-7, 7, 7, 7, 8}},
                                          {{-9, -7, 7}, {-9, -7}},
                                          {{7, 8}, {7, 8}}};
  for (const auto& [source, expected] : pruned) {
    list = make(source);
    ov_classlist_prune_opposed(pools, list);
    expect(list, expected);
  }

  const OvClassKey other = ov_make_key(pools, 3, 5);
  list = make({-other, 1, other});
  // Bit 3 stands for layer 3 here, and keys of both signs go.
  ov_classlist_remove_layers(pools, list, 1u << 3);
  expect(list, {1});
}

TEST_F(ClassListTest, CancelsOneOfEachCommonKey) {
  OvClassList a = make({1, 2, 2, 5}), b = make({2, 3, 5});
  // One 2 and the 5 leave both lists, so the second 2 of `a` remains.
  ov_classlist_cancel_common(pools, a, b);
  expect(a, {1, 2});
  expect(b, {3});
}

TEST_F(ClassListTest, MapsKeysWhileCopying) {
  const OvClassKey upper = ov_make_key(pools, 12, 5), lower = ov_make_key(pools, 2, 5);
  // The 77 must vanish, since copying replaces what the target held.
  OvClassList source = make({-upper, -3, 3, upper}), copy = make({77});
  ov_classlist_copy_abs(pools, source, copy);
  EXPECT_EQ(keys(&copy), (Keys{3, upper}));
  // Besides losing its sign, the key of layer 12 moves to layer 2 with its feature number kept.
  ov_classlist_copy_renumber(pools, source, copy);
  EXPECT_EQ(keys(&copy), (Keys{3, lower}));
  // Without their signs the negative keys run downwards, 9, 5, 2, so they must be woven into the
  // rising positive ones. The two 5s become one.
  source = make({-9, -5, -2, 3, 5, 8});
  ov_classlist_copy_abs(pools, source, copy);
  EXPECT_EQ(keys(&copy), (Keys{2, 3, 5, 8, 9}));
}

TEST_F(ClassListTest, FindsKeysOfBothSigns) {
  const std::pair<Keys, Keys> cases[] = {
      {{-9, -7, -4, 1, 4, 7, 8}, {4, 7}}, {{-3, -2}, Keys{}}, {{2, 3}, Keys{}}, {Keys{}, Keys{}}};
  for (const auto& [source, twins] : cases) EXPECT_EQ(ov_classlist_twins(make(source)), twins);
}

TEST_F(ClassListTest, ComparesFeaturesAndCounts) {
  // A feature counts once whatever its sign, so -4 and 4 are not several.
  OvClassList opposed = make({-4, 4}), several = make({4, 5}), twice = make({4, 4, 5});
  EXPECT_FALSE(ov_classlist_several_features(&opposed));
  EXPECT_TRUE(ov_classlist_several_features(&several));
  EXPECT_FALSE(ov_classlist_equal(&several, &twice));
  EXPECT_FALSE(ov_classlist_equal(&several, nullptr));
  EXPECT_TRUE(ov_classlist_equal(nullptr, nullptr));
}

// A larger feature number would name the next layer.
TEST_F(ClassListTest, KeysHoldWhatFits) {
  const OvClassKey key = ov_make_key(pools, 32, kMaxFeature);
  EXPECT_EQ(ov_key_layer(-key), 32);
  // The sign of a key stays with the feature number, while the layer comes out the same for both
  // signs.
  EXPECT_EQ(ov_key_feature(-key), -kMaxFeature);

  const auto end_status = [&] {
    try {
      ov_make_key(pools, 1, kMaxFeature + 1);
    } catch (const KN_RunEnd& end) {
      return end.status;
    }
    return 0;
  };
  EXPECT_EQ(end_status(), 151);
  // What the hook returns replaces the status the run ends with, so 151 becomes 7.
  pools.hooks.distress = [](int32_t status, void*) { return status == 151 ? 7 : 0; };
  EXPECT_EQ(end_status(), 7);
}

}  // namespace
