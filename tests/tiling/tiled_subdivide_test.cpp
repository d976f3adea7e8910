/*
 * Cuts areas of known size along tiles on the memory host and checks the pieces by number, area,
 * segments, attribute rows and heights. `outline` gives a ring enough vertices to pass a segment
 * limit, `put` adds it to the input with two rows, and `subdivide` empties the output before it
 * runs the operation. One scene can therefore be run with several limits, but its input grows with
 * each `put`. Two tests go past `subdivide`: one calls the operation for a single area, the other
 * runs it while the host fails.
 */
#include "tests/support/slope.h"
#include "tests/tiling/region_scene.h"

namespace {

// With a vertex every so many units.
Part outline(const Part& corners, double step) {
  // Each side gets ceil(length / step) segments and leaves out its end, which the next side starts
  // with. A side of 100 with step 10 gets vertices at 0, 10 and so on to 90. Corners that were
  // left open are closed by one straight segment. At least one side needs a length, or there is no
  // `ring[0]` to close with.
  Part ring;
  for (std::size_t side = 0; side + 1 < corners.size(); ++side) {
    const auto &from = corners[side], &to = corners[side + 1];
    const double count = std::ceil(std::hypot(to.x - from.x, to.y - from.y) / step);
    for (int i = 0; i < count; ++i)
      ring.push_back({from.x + (to.x - from.x) * i / count, from.y + (to.y - from.y) * i / count});
  }
  ring.push_back(ring[0]);
  return ring;
}

int32_t segments_of(const Feature& feature) {
  int32_t segments = 0;
  for (const Part& ring : stored_shape(feature).parts) segments += ring.size() - 1;
  return segments;
}

struct SubdivideScene : RegionScene {
  void put(const Part& ring) {
    input.add({Geometry::polygon, {ring}}, {{{"name", "A"}}, {{"name", "B"}}});
  }

  KN_Status subdivide(int32_t most, int32_t bottom, KN_OPTION option = KN_OPTION_DEFAULT) {
    output.features.clear();
    return KN_Areas_Subdivide_With_Tiles(nullptr, most, open(input), open(output), open(tiles),
                                         option, 5, bottom, nullptr);
  }
};

TEST(TiledSubdivide, SplitsTilesUntilTheirPiecesAreSmall) {
  SubdivideScene scene;
  scene.put(outline(box(0, 0, 100, 100), 10));
  constexpr KN_OPTION kAll = KN_OPTION_DEFAULT, kBare = KN_OPTION_GEOMETRY_ONLY;
  // The ring has 40 segments, so a limit of 40 leaves it whole, and it keeps its rows even with
  // the geometry option. A quarter has 5 + 5 segments of the outline and 2 cuts, which is 12:
  // limits of 20 and 12 stop at 4 pieces, 11 goes on to 16. Bottom 0 stops at 4 in spite of the
  // limit.
  const struct {
    int32_t most, bottom;
    KN_OPTION option;
    std::size_t pieces, rows;
  } cases[] = {{40, 4, kBare, 1, 2}, {20, 4, kAll, 4, 2},   {12, 4, kAll, 4, 2},
               {11, 4, kAll, 16, 2}, {11, 4, kBare, 16, 0}, {11, 0, kAll, 4, 2}};
  for (const auto& [most, bottom, option, pieces, rows] : cases) {
    ASSERT_EQ(scene.subdivide(most, bottom, option), KN_OK);
    expect_alike(scene.rings(scene.output), std::vector(pieces, 10'000.0 / pieces), 1e-6);
    for (const auto& [id, piece] : scene.output.features) EXPECT_EQ(piece.rows.size(), rows);
  }
  EXPECT_TRUE(scene.tiles.features.empty());
  EXPECT_EQ(scene.subdivide(11, 4, KN_OPTION_UNION).code, 230);
}

TEST(TiledSubdivide, ThePiecesAddUpToTheArea) {
  for (const uint32_t seed : dense::seeds(6)) {
    SCOPED_TRACE(seed);
    SubdivideScene scene;
    const Part ring = outline(RandomPlaces(seed).ring(), 3);
    scene.put(ring);
    ASSERT_EQ(scene.subdivide(16, 12), KN_OK);
    for (const auto& [id, piece] : scene.output.features) EXPECT_LE(segments_of(piece), 16);
    EXPECT_NEAR(area_named(scene.output, "B"), ring_area(ring), 0.2);
  }
}

TEST(TiledSubdivide, MakesNoTilesThatWouldCollapse) {
  for (const double width : {0.004, 0.03}) {
    SubdivideScene scene;
    scene.put(outline(box(10, 10, 110, 10 + width), 10));
    // Upright cuts of this strip leave rectangles, which have 4 segments, so the limit of 3 is out
    // of reach and cannot be what ends the division.
    ASSERT_EQ(scene.subdivide(3, 30), KN_OK);
    EXPECT_NEAR(area_named(scene.output, "A"), 100 * width, 1e-6);
  }
}

TEST(TiledSubdivide, OneAreaShowsItsFinishedTiles) {
  SubdivideScene scene;
  Part ring = outline({{0, 0}, {0, 40}}, 4);
  // Nine segments of 4 from 0 to 36, one on to 100 and three long sides make 13, one more than the
  // limit.
  ring.insert(ring.end() - 1, {{0, 100}, {100, 100}, {100, 0}});
  std::vector<int32_t> shape = memory_host::write_shape({Geometry::polygon, {ring}});
  KN_Feature area;
  area.shape = shape.data();
  const auto cut = [&](int32_t start, int32_t bottom) {
    return KN_Areas_Subdivide_With_Tiles_DoArea(&area, 12, scene.open(scene.output),
                                                scene.open(scene.tiles), KN_OPTION_DEFAULT, start,
                                                bottom, nullptr, nullptr);
  };
  ASSERT_EQ(cut(0, 5), KN_OK);
  // The quarter at the origin has 10 segments on its left side and 3 others, so it is divided once
  // more. The area fills its extent, which makes each finished tile a piece of the output too.
  expect_alike(scene.rings(scene.tiles), {625, 625, 625, 625, 2500, 2500, 2500}, 1e-6);
  EXPECT_EQ(scene.rings(scene.output), scene.rings(scene.tiles));
  EXPECT_EQ(cut(3, 2).code, 169);
}

// An edge along the first tiles runs from one outline to the other, so it has heights in between.
TEST(TiledSubdivide, TheCornersOfLaterTilesOnAnEdgeGetItsHeight) {
  SubdivideScene scene;
  scene.input.has_z = scene.output.has_z = true;
  const Part hole = reversed(outline(box(20, 20, 44, 44), 2));
  memory_host::Shape frame{Geometry::polygon,
                           {on_slope(outline(box(0, 0, 64, 64), 2)), on_slope(hole)}};
  frame.has_z = true;
  scene.input.add(frame);
  ASSERT_EQ(scene.subdivide(12, 8), KN_OK);
  // (32, 16) is a corner of second tiles on the edge x = 32, which runs from the frame at y = 0 to
  // the hole at y = 20. No input vertex lies there, so its height has to come from the edge.
  int corners = 0;
  for (const auto& [id, piece] : scene.output.features)
    for (const Part& ring : stored_shape(piece).parts)
      for (const memory_host::Vertex& at : ring)
        if (at.x == 32 && at.y == 16) corners += std::abs(at.z - on_slope({at})[0].z) < 0.01;
  EXPECT_GE(corners, 2);
}

TEST(TiledSubdivide, AnyFailureOfTheHostComesBack) {
  SubdivideScene scene;
  // The small box has 4 segments and stays whole under the limit of 8. The triangle has 5 + 8 + 5
  // and is divided, so failures can strike in both cases.
  scene.put(box(1, 1, 2, 2));
  scene.put(outline({{0, 0}, {0, 100}, {100, 0}, {0, 0}}, 20));
  scene.fail_everywhere(
      [](const std::vector<KN_Class*>& open) {
        return KN_Areas_Subdivide_With_Tiles(nullptr, 8, open[0], open[1], open[4],
                                             KN_OPTION_DEFAULT, 1, 3, nullptr);
      },
      1);
}

}  // namespace
