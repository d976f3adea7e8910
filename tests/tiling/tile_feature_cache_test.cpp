/*
 * Checks a cache that keeps features and gives them back by class and identifier, or one after the
 * other for points added on a track. Calls to the host count as failures while a test runs, so
 * what is read has to come from the cache itself. The features are samples whose rows point into
 * the sample, and the cache works in a slot that has to be open before it is made.
 */
#include "tiling/base/feature_cache.h"

#include "operations/frame.h"
#include "runtime/lent_value.h"
#include "runtime/poll_interval.h"
#include "tests/host/image_fixture.h"
#include "tests/support/thrown_code.h"
#include "tests/writers/writer_fixture.h"

namespace {

using memory_host::Shape;

constexpr KN_FeatureClass kAreas{1, KN_FTYPE_AREA, 1, 1}, kLines{2, KN_FTYPE_LINE, 1, 1},
    kPoints{3, KN_FTYPE_POINT, 1, 1};

// A feature with a row for each value.
struct Sample : TestFeature {
  Sample(int64_t key, const Shape& from, std::vector<int32_t> values = {},
         std::vector<int32_t> tuples = {})
      : TestFeature(from, std::move(tuples)) {
    id = key;
    // -7 gets 93, which tells a second identifier that was kept from one that was taken from the
    // first.
    second_id = key + 100;
    // There is room for two values; the spare places in lists and row_list stay null and end the
    // lists. The pointers lead into this object, so a copy of a Sample would still point at the
    // first one.
    for (std::size_t i = 0; i < values.size(); ++i) {
      attributes[i] = {name, KN_ATTRIBUTE_INT32, 0, {.int32 = values[i]}};
      lists[i][0] = &attributes[i];
      kept_rows[i] = {1, lists[i]};
      row_list[i] = &kept_rows[i];
    }
    rows = row_list;
  }

  char name[2] = "v";
  KN_Attribute attributes[2];
  KN_Attribute* lists[2][2] = {};
  KN_AttributeRow kept_rows[2];
  KN_AttributeRow* row_list[3] = {};
};

std::vector<int32_t> values(const KN_Feature& feature) {
  std::vector<int32_t> found;
  for (KN_AttributeRow** row = feature.rows; *row; ++row)
    found.push_back((*row)->attributes[0]->value.int32);
  return found;
}

Shape square(double side) {
  Part ring = box(0, 0, side, side, memory_host::kNoValue);
  return {Geometry::polygon, {ring}};
}

class TileFeatureCacheTest : public HostSession {
 protected:
  void SetUp() override {
    HostSession::SetUp();
    for (const int32_t type : {1, 3, 5}) host.add_class(std::to_string(type), type);
    open_graph();
    slot.emplace(inside(), 4);
    // Slot 4 is for the cache, while slot 2 is made current; TearDown checks that the cache left
    // the current one as it was.
    current.emplace(inside(), 2);
    cache.emplace(*graph, 4);
    host.before_callback = [](const std::string& callback) {
      ADD_FAILURE() << callback;
      return KN_OK;
    };
  }
  void TearDown() override {
    EXPECT_EQ(KN_ChannelCache_Current_Slot(inside()), 2);
    EXPECT_TRUE(inside().channels.current->channels.empty());
    // The ban on callbacks is lifted before cache and session are closed.
    host.before_callback = {};
    cache.reset();
    current.reset();
    slot.reset();
    HostSession::TearDown();
  }

  KN_CacheAdd add(const KN_FeatureClass& cls, const KN_Feature& feature) {
    return KN_TileFeatureCache_Add_Feature(*cache, cls, feature);
  }
  const KN_Feature* get(const KN_FeatureClass& cls, int64_t id) {
    return KN_TileFeatureCache_Get_Feature(*cache, cls, id);
  }

  std::optional<KN_OperationSlot> slot, current;
  std::optional<KN_TileFeatureCache> cache;
};

// The context's model is that of its last run, here of none: it knows no Z.
TEST_F(TileFeatureCacheTest, GivesBackWhatWentIn) {
  const Shape line{Geometry::polyline,
                   {{{1, 1, 0.123456789}, {1, 1, 2}, {2, 2, 3}},
                    {{4, 4, 4}, {5, 5, 5}},
                    {{6, 6, 6}, {7, 7, 7}, {8, 9, 8}}},
                   true};
  const std::vector<int32_t> parentage = {3, 2, 1, 11, 4, 1, 12, 6, 2, 13};
  add(kLines, Sample(-7, line, {5, 6}, parentage));
  add(kLines, Sample(3, {Geometry::polyline, {}}, {8}));
  add(kLines, Sample(4, line, {9}));
  add(kAreas, Sample(-7, square(2), {1}));

  const KN_Feature* read = get(kLines, -7);
  ASSERT_TRUE(read);
  EXPECT_EQ(memory_host::read_shape(read->shape), line);
  EXPECT_EQ(std::vector(read->parentage, read->parentage + parentage.size()), parentage);
  // Two rows went in for this line, and the first one comes back.
  EXPECT_EQ(values(*read), std::vector{5});
  EXPECT_EQ(std::pair(read->id, read->second_id), (std::pair<int64_t, int64_t>(-7, 93)));
  EXPECT_EQ(memory_host::read_shape(get(kAreas, -7)->shape), square(2));
  EXPECT_FALSE(get(kLines, 4)->parentage);
  EXPECT_FALSE(get(kLines, 3));  // it has no parts
  EXPECT_FALSE(get(kAreas, 4));
  EXPECT_EQ(cache->highest_ids[kLines.number], 4);
  // Two lines of 2 + 1 + 2 segments and a square of 4 make 14; the line without parts adds none.
  EXPECT_EQ(cache->segments, 14);
}

TEST_F(TileFeatureCacheTest, OnlyTheSecondAddReplacesAShape) {
  for (const int32_t time : {1, 2, 3}) {
    EXPECT_EQ(add(kAreas, Sample(1, square(time), {time})), time);
    // The sides read back are 1, 2 and 2: the second add brings a new shape, the third changes
    // nothing, and the row stays that of the first.
    EXPECT_EQ(memory_host::read_shape(get(kAreas, 1)->shape), square(std::min(time, 2)));
    EXPECT_EQ(values(*get(kAreas, 1)), std::vector{1});
  }
}

TEST_F(TileFeatureCacheTest, ReadsPointsOfTracksInTheirOrder) {
  const Shape two{Geometry::multipoint, {{{1, 2, 3}, {4, 5, 6}}}, true};
  const Shape one{Geometry::point, {{{7, 8}}}};
  const KN_LentValue<int64_t> always(KN_PollInterval, -1);
  KN_TileFeatureCache_Add_Point_PRL(*cache, kPoints, Sample(9, two, {1, 2}));
  KN_TileFeatureCache_Add_Point_PRL(*cache, kPoints, Sample(5, one));

  for (const KN_OPTION parts : {KN_OPTION_PARTS_MULTI, KN_OPTION_PARTS_SINGLE}) {
    // Goes back to the start, so the second round reads the same two features. They come in the
    // order of adding, 9 before 5, not by identifier.
    KN_TileFeatureCache_Start_Read(*cache);
    // With single parts the multipoint gives its first point, and the next call goes on to the
    // next feature.
    const KN_Feature* read = KN_TileFeatureCache_Next_Point(*cache, parts);
    EXPECT_EQ(memory_host::read_shape(read->shape),
              parts == KN_OPTION_PARTS_MULTI ? two : (Shape{Geometry::point, {{{1, 2, 3}}}, true}));
    EXPECT_EQ(values(*read), (std::vector{1, 2}));
    read = KN_TileFeatureCache_Next_Point(*cache, parts);
    EXPECT_EQ(read->id, 5);
    EXPECT_TRUE(values(*read).empty());
    EXPECT_FALSE(KN_TileFeatureCache_Next_Point(*cache, parts));
  }
}

TEST_F(TileFeatureCacheTest, Refusals) {
  // SetUp makes its cache with slot 4; the slots 3 and 6 are refused here, with a code for each.
  EXPECT_EQ(thrown_code([&] { KN_TileFeatureCache(*graph, 3); }), 214);
  EXPECT_EQ(thrown_code([&] { KN_TileFeatureCache(*graph, 6); }), 261);
  EXPECT_EQ(thrown_code([&] { add({101, KN_FTYPE_AREA, 1, 1}, Sample(1, square(1))); }), 267);
  EXPECT_EQ(thrown_code([&] { add({1, KN_FTYPE_AREA_ERROR, 1, 1}, Sample(1, square(1))); }), 260);
}

}  // namespace
