/*
 * Groups ten points by key and tile, pre-integrates the loaded image and reads the record headers
 * back: a point that was taken out has label 0. Within a key the tile that brings a place first
 * keeps it, even when its number is the higher one.
 */
#include "request/pre_integration.h"

#include "tests/writers/writer_fixture.h"

namespace {

using PreIntegrationTest = WriterTest;

TEST_F(PreIntegrationTest, TakesOutWhatAnotherTileHasBroughtUnderTheSameKey) {
  struct Case {
    int32_t key, tile;
    memory_host::Vertex at;
    bool stays;
  };
  const Case cases[] = {
      {1, 5, {1, 1, 0}, true},
      {1, 5, {1, 1, 0}, true},
      {1, 0, {1, 1, 0, 7}, false},              // M does not count
      {1, 7, {0.9998, 1.0002, 0.0002}, false},  // nor what is within the tolerances
      {1, 5, {1, 1, 0}, true},
      {1, 7, {1.003, 1, 0}, true},
      {1, 7, {1, 1, 2}, true},
      {1, 7, {1, 1, 0, 0, 9}, true},
      {2, 7, {1, 1, 0}, true},
      {2, 5, {1, 1, 0}, false},
  };
  Class& points = host.add_class("points", 5, true, true);
  std::vector<KN_PointGroup> groups;
  for (const Case& point : cases) {
    const int64_t id = points.add({Geometry::point, {{point.at}}, true, true, true});
    // The point with id n lies in record n + 1, so the first case is record 2 and carries label 1.
    groups.push_back({point.key, static_cast<int32_t>(id) + 1, 1, point.tile});
  }
  start();
  load(0, open_class(points));
  KN_ClassImage& image = *images[0];
  KN_ClassImage_PreIntegrate_Point_Groups(image, groups);

  const KN_ImageTable& table = image.kind(KN_FTYPE_POINT).geometry;
  for (int32_t record = 2; const Case& point : cases) {
    KN_ResultHeader header;
    ASSERT_TRUE(KN_ResultWriter_Read_Header(*table.cache, table.channel, record, header));
    EXPECT_EQ(header.label, point.stays ? record - 1 : 0);
    ++record;
  }

  EXPECT_EQ(thrown([&] { KN_ClassImage_PreIntegrate_Point_Groups(image, {}); }).code, 69);
  // Without this the call would fail with 69 again, before it came to the groups.
  image.pre_integrated = false;
  // The last point lies in record 11, so a count of two reaches past the end.
  groups.back().records = 2;
  EXPECT_EQ(thrown([&] { KN_ClassImage_PreIntegrate_Point_Groups(image, groups); }).code, 26);
}

}  // namespace
