// Overlays of lines that run out and back: each source has one row, and one set of sources makes
// one feature, also where the neighbours of a tile have only one of the two ways.

#include <gtest/gtest.h>

#include <algorithm>

#include "tests/support/dense_data.h"
#include "tests/support/measures.h"

namespace {

using memory_host::Geometry;
using Part = std::vector<dense::Vertex>;
using Rows = std::vector<std::string>;

constexpr int32_t kUntiled = -1, kInSequence = 0;

// The rows of each feature of a planar intersection: a name, and behind it the side of an area.
std::vector<Rows> intersection(const dense::Graph& data, int32_t level, int32_t tracks) {
  constexpr KN_OPTION kType = KN_OPTION_INTERSECTION, kPlanar = KN_OPTION_PLANAR,
                      kMulti = KN_OPTION_PARTS_MULTI;
  dense::Session session(data);
  KN_Class *lines = session.open(0), *areas = session.open(1), *output = session.open(2);
  const KN_Mbr& extent = data.extent;
  EXPECT_EQ(
      tracks == kUntiled
          ? KN_Lines_Overlay_With_Areas(&extent, lines, areas, output, kType, kPlanar, kMulti)
      : tracks == kInSequence
          ? KN_Lines_Overlay_With_Areas_Tiled_SEQ(&extent, lines, areas, output, nullptr, kType,
                                                  kPlanar, kMulti, level, level, nullptr)
          : KN_Lines_Overlay_With_Areas_Tiled_PRL(tracks, &extent, lines, areas, output, nullptr,
                                                  KN_OPTION_INTERSECTION_QUEUED, kPlanar, kMulti,
                                                  level, level, nullptr),
      KN_OK);
  std::vector<Rows> features;
  for (const auto& [id, feature] : session.classes[2]->features) {
    Rows& rows = features.emplace_back();
    for (const memory_host::Row& row : feature.rows) {
      const int32_t side = value_in<int32_t>(row, "$SideCode");
      rows.push_back(value_in<std::string>(row, "name") + (side ? "/" + std::to_string(side) : ""));
    }
  }
  return features;
}

TEST(ReturningLinesThreads, HaveOneRowAndOneFeature) {
  const struct {
    std::vector<Part> lines;
    Part area;
    int32_t level;
    Rows rows;
  } scenes[] = {
      // The first line shares the way of the second one.
      {{{{100, 100}, {900, 100}}, {{100, 100}, {900, 100}, {100, 100}}},
       {{10, 10}, {10, 990}, {990, 990}, {990, 10}, {10, 10}},
       3,
       {"A1", "A2", "B1/1", "B1/2"}},
      // The line turns back on the border of two tiles.
      {{{{32, 896}, {928, 896}, {704, 896}}},
       {{640, 896}, {768, 1024}, {768, 896}, {640, 896}},
       5,
       {"A1", "B1/1"}},
  };
  for (const auto& [lines, area, level, rows] : scenes) {
    dense::Graph data{
        {{KN_CLASS_LINES}, {KN_CLASS_AREAS, {{Geometry::polygon, {area}}}}, {KN_CLASS_LINES}}};
    data.extent = {0, 0, 1024, 1024};
    for (const Part& line : lines) data.layers[0].shapes.push_back({Geometry::polyline, {line}});
    for (const int32_t tracks : {kUntiled, kInSequence, 4})
      EXPECT_EQ(intersection(data, level, tracks), std::vector<Rows>{rows}) << tracks << data;
  }
}

}  // namespace
