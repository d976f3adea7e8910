/*
 * Puts features with attribute rows into a cache and reads them back in sequence, by identifier or
 * joined into a batch. Most results are told as short strings, so that one comparison covers
 * identifiers, parts and rows together. Finish sets the sequential read back to the first feature,
 * and features can still be added after it. The cache works in a slot that is not the current one,
 * and the end of each test checks that the current slot is unchanged.
 */
#include "request/feature_cache.h"

#include "operations/frame.h"
#include "tests/writers/writer_fixture.h"

namespace {

using memory_host::Shape;

// The cache lies in slot 2, while slot 1 is current.
class FeatureCacheTest : public HostSession {
 protected:
  void open(int32_t type, bool has_z = false) {
    const Class& of_host = host.add_class("cached", type, has_z);
    open_graph();
    cls = open_class(of_host);
    // Slot 1 is opened after slot 2 and so stays current; the cache has to switch to its own slot
    // and back in each call.
    own.emplace(inside(), 2);
    other.emplace(inside(), 1);
    cache.emplace(*cls, 2);
  }
  void TearDown() override {
    EXPECT_EQ(KN_ChannelCache_Current_Slot(inside()), 1);
    // Released in the reverse of the order in open, so that the cache goes before the slot it
    // works in.
    cache.reset();
    other.reset();
    own.reset();
    HostSession::TearDown();
  }

  // With a row for each of the numbers.
  void put(int64_t id, const Shape& shape, std::vector<int32_t> numbers = {},
           const KN_AddOptions& kept = KN_CACHE_FIRST_ROW, std::vector<int32_t> parentage = {}) {
    char name[] = "n";
    // Deques, because rows and lists point at the elements and a growing vector would move them.
    // All of this dies on return, so the cache must have copied what it keeps by then.
    std::deque<KN_Attribute> values;
    std::deque<std::array<KN_Attribute*, 2>> lists;
    std::deque<KN_AttributeRow> stored;
    std::vector<KN_AttributeRow*> rows;
    for (const int32_t number : numbers) {
      values.push_back({name, KN_ATTRIBUTE_INT32, 4, {.int32 = number}});
      // A null pointer ends the attributes of a row, as another one ends the rows below. A feature
      // without numbers still gets that end mark, which tell needs to stop.
      lists.push_back({&values.back(), nullptr});
      rows.push_back(&stored.emplace_back(1, lists.back().data()));
    }
    rows.push_back(nullptr);
    std::vector<int32_t> words = memory_host::write_shape(shape);
    KN_Feature feature;
    feature.id = id;
    feature.second_id = -id;
    feature.shape = words.data();
    feature.rows = rows.data();
    if (!parentage.empty()) feature.parentage = parentage.data();
    knfeaturecache_Add_Feature(*cache, feature, kept);
  }

  // "7/-7 2 parts 1 2": identifiers, parts and the numbers of the rows.
  static std::string tell(const KN_Feature* feature) {
    if (!feature) return "none";
    std::string text = std::to_string(feature->id) + '/' + std::to_string(feature->second_id) +
                       ' ' + std::to_string(memory_host::read_shape(feature->shape).parts.size()) +
                       " parts";
    for (KN_AttributeRow** row = feature->rows; *row; ++row)
      text += ' ' + std::to_string((*row)->attributes[0]->value.int32);
    return text;
  }
  std::string next() { return tell(knfeaturecache_Next_Feature(*cache)); }
  std::string get(int64_t id) { return tell(knfeaturecache_Get_Feature(*cache, id)); }

  const Shape one{Geometry::polygon, {box(0, 0, 1, 1)}};
  const Shape two{Geometry::polygon, {box(2, 2, 3, 3), box(4, 4, 5, 5)}};
  const Shape empty{Geometry::polygon, {}};
  KN_Class* cls = nullptr;
  std::optional<KN_OperationSlot> own, other;
  std::optional<knfeaturecache> cache;
};

TEST_F(FeatureCacheTest, EachFeatureComesBackWithItsOwnRows) {
  open(1);
  put(9, two, {1, 2});
  put(4, empty, {3});
  put(5, one);
  put(7, one, {4, 5}, KN_CACHE_ALL_ROWS);
  put(8, empty);
  // Empty shapes count as features but add no segments: 8 come from the two boxes of feature 9 and
  // 4 each from 5 and 7. Reading then passes over the empty ones.
  EXPECT_EQ(std::tuple(cache->features, cache->segments, cache->largest_id), std::tuple(5, 16, 9));
  for (int round = 0; round < 2; ++round) {
    knfeaturecache_Finish(*cache);
    for (const char* expected : {"9/-9 2 parts 1", "5/-5 1 parts", "7/-7 1 parts 4 5", "none"})
      EXPECT_EQ(next(), expected);
  }
}

TEST_F(FeatureCacheTest, FindsFeaturesByIdentifier) {
  open(1);
  knfeaturecache_Finish(*cache);
  EXPECT_EQ(next(), "none");
  put(9, two, {1});
  put(4, empty, {3});
  put(5, one, {2});
  // Feature 4 was added with an empty shape and gives none, while 6 was not added at all and
  // throws.
  EXPECT_EQ(get(4), "none");
  EXPECT_EQ(get(9), "9/-9 2 parts 1");
  EXPECT_EQ(next(), "9/-9 2 parts 1");
  EXPECT_EQ(tell(knfeaturecache_Get_Area_Feature(*cache, 5)), "5/-5 1 parts 2");
  EXPECT_EQ(get(9), "9/-9 2 parts 1");
  EXPECT_EQ(next(), "none");  // a read has reached the last feature
  EXPECT_EQ(thrown([&] { get(6); }), (KN_Status{2, KN_STATUS_NOT_CACHED}));
}

TEST_F(FeatureCacheTest, KeepsTheValuesAndTheParentageOfLines) {
  open(3, true);
  const Shape upright{Geometry::polyline, {{{0, 0, 1}, {0, 0, 7}, {3, 0, 2}}}, true};
  // The one tuple starts at vertex 2, the second copy of the place 0 0, and has to come back with
  // that number.
  put(1, upright, {}, KN_CACHE_FIRST_ROW, {1, 2, 1, 77});
  knfeaturecache_Finish(*cache);
  const KN_Feature& line = *knfeaturecache_Next_Feature_For_Class(*cache, true);
  EXPECT_EQ(memory_host::read_shape(line.shape), upright);
  EXPECT_EQ(std::vector(line.parentage, line.parentage + 4), (std::vector{1, 2, 1, 77}));

  double a = 0, b = 0;
  EXPECT_FALSE(knfeaturecache_Get_Feature_Values(*cache, line, a, b));
  knfeaturecache_Set_Feature_Values(*cache, line, 2, 3);
  EXPECT_TRUE(knfeaturecache_Get_Feature_Values(*cache, line, a, b) && a == 2 && b == 3);

  // With false as its argument, Finish makes the following read leave out the parentage that was
  // put in.
  knfeaturecache_Finish(*cache, false);
  EXPECT_EQ(knfeaturecache_Next_Feature(*cache)->parentage, nullptr);
  EXPECT_EQ(thrown([&] { knfeaturecache_Get_Area_Feature(*cache, 1); }),
            (KN_Status{2, KN_STATUS_CACHE_NOT_AREAS}));
}

TEST_F(FeatureCacheTest, ABatchJoinsAreas) {
  open(1);
  put(1, two, {1, 2}, KN_CACHE_ALL_ROWS);
  put(2, one, {3}, KN_CACHE_ALL_ROWS);
  knfeaturecache_Finish(*cache);
  // The joined feature stands for two, so both its identifiers are 0; the rows follow in the order
  // of adding.
  EXPECT_EQ(tell(knfeaturecache_Next_Area_Batch(*cache, 1)), "0/0 3 parts 1 2 3");
  EXPECT_EQ(tell(knfeaturecache_Next_Area_Batch(*cache, 1)), "none");
}

TEST_F(FeatureCacheTest, NeedsASlotThatHoldsChannels) {
  open(5);
  EXPECT_EQ(thrown([&] { knfeaturecache(*cls, 6); }), (KN_Status{2, KN_STATUS_NO_SUCH_SLOT}));
  EXPECT_EQ(thrown([&] { knfeaturecache(*cls, 3); }), (KN_Status{2, KN_STATUS_NO_CHANNEL_CACHE}));
}

}  // namespace
