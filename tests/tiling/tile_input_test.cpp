/*
 * Checks how the features near a tile or chunk are brought into class images, straight from the
 * host or from a cache filled beforehand. A test adds its features, calls start to build a tree of
 * four quarters and then loads a quarter; identifiers, crossing marks and segment count are mostly
 * compared as one string. On a track the cache must be filled, and its index split down to the
 * quarters, before the tile is fetched. A limit on memory makes large tiles fail.
 */
#include "tiling/tile_input.h"

#include "host/progress.h"
#include "tests/writers/writer_fixture.h"
#include "tiling/base/output_store.h"
#include "tiling/plan.h"

namespace {

constexpr KN_Mbr kExtent{0, 0, 100, 100};
constexpr double kRoomFor208Segments = 5.1;

Part zigzag(double x, double y, int segments) {
  Part line;
  for (int i = 0; i <= segments; ++i) line.push_back({x + i * 0.01, y + i % 2});
  return line;
}

// Four tiles of side 50, whose bands are 0.1 wide.
class TileInputTest : public HostSession {
 protected:
  void start() {
    host.params.xy_tolerance = 0.001;
    open_graph();
    tree.emplace(*graph, 1, 5, nullptr, KN_TiledOperation::Unnamed);
    KN_TileTree_Create_Top_Tiles(*tree, kExtent);
    // The first tile is the top one, and its split gives the tiles from 2 on: quarter 1 is the
    // lower left, 2 the lower right and 3 the upper left.
    KN_TileTree_Subdivide_Tile(*tree, *KN_TileTree_Next_Tile(*tree));
    cache_slot.emplace(inside(), 4);
    slot.emplace(inside(), 1);
  }
  void TearDown() override {
    cached.reset();
    slot.reset();
    cache_slot.reset();
    HostSession::TearDown();
  }

  KN_Tile& quarter(int number) { return tree->tile(1 + number); }

  KN_TileInput fresh_images(const Class& input, const Class& overlay, KN_Tile& tile) {
    KN_Progress_Reset_Counters(inside());
    for (auto& image : images) {
      image.emplace(inside());
      image->widens_extent = true;
      image->tile_status = &tile;
      for (const int32_t kind : {KN_FTYPE_AREA, KN_FTYPE_LINE, KN_FTYPE_POINT})
        KN_ClassImage_Open_Tables(*image, *graph, kind);
    }
    return {*open_class(input), *open_class(overlay), *images[0], *images[1]};
  }

  void assign_tiles() {
    // A tree of its own enters the cached features under the top tile; the split then deals them
    // to the quarters, which have the same numbers in both trees.
    KN_TileTree top(*graph, 1, 5, nullptr, KN_TiledOperation::Unnamed);
    KN_Tiling_Start_PRL(top, cached->index, kExtent);
    KN_TileFeatureIndex_Split_Tile(cached->index, tree->tile(1));
  }

  // "1 2* | 1 (12)": the identifiers in both images with their crossing marks, and the segments.
  // Or the code of the failure.
  std::string load(bool on_track, const Class& input, const Class& overlay, KN_Tile& tile,
                   KN_TileLoader loader = KN_TileLoader::Plain, KN_OPTION type = KN_OPTION_UNION) {
    const KN_TileInput classes = fresh_images(input, overlay, tile);
    const KN_Status status = thrown([&] {
      if (!on_track) return KN_Tile_Fetch_Input(classes, loader, type, tile);
      cached.emplace(*graph, 4);
      // Set before the cache is filled and split, so that a point just over the border, as at x =
      // 50.005, is counted to this tile as well.
      cached->index.margin = loader == KN_TileLoader::Widened ? 0.01 : 0;
      KN_Tiling_Fetch_Upfront_Input(*cached, classes.input, classes.overlay, kExtent);
      assign_tiles();
      KN_Tile_Fetch_Input_PRL(classes, loader, type, tile, *cached, 1);
    });
    if (!status.ok()) return std::to_string(status.code);
    return held(0) + "| " + held(1) + "(" + std::to_string(tile.segments) + ")";
  }

  std::string held(int image) {
    std::string list;
    for (const KN_ImageKind& kind : images[image]->kinds)
      for (const KN_IdEntry& entry : kind.ids.entries)
        list += std::to_string(entry.id) + (entry.part ? "* " : " ");
    return list;
  }

  Class& areas = host.add_class("areas", 1);
  Class& lines = host.add_class("lines", 3);
  Class& points = host.add_class("points", 5);
  std::optional<KN_TileTree> tree;
  std::optional<KN_OperationSlot> slot, cache_slot;
  std::optional<KN_ClassImage> images[2];
  std::optional<KN_CachedInput> cached;
};

TEST_F(TileInputTest, HostAndCacheGiveTheSameTile) {
  areas.last_id = -3;
  add(areas, "", Geometry::polygon, {box(10, 10, 20, 20)});
  add(areas, "", Geometry::polygon, {box(50, 10, 60, 20)});
  add(lines, "", Geometry::polyline, {{{5, 5}, {6, 6}, {60, 6}, {70, 6}}});
  add(lines, "", Geometry::polyline, {{{50, 20}, {50, 70}}});
  add(lines, "", Geometry::polyline, {{{1, 60}, {2, 60}}});
  add(points, "", Geometry::point, {{{30, 30}}});
  add(points, "", Geometry::point, {{{49.95, 30}}});
  add(points, "", Geometry::multipoint, {{{50, 30}, {70, 30}}});
  // This point lies 0.005 past the border of quarter 1, so the widened load alone takes it. A
  // point counts as one segment: 3 points and 8 sides of areas make 11, with this one 12.
  add(points, "", Geometry::point, {{{50.005, 30}}});
  start();
  for (const bool on_track : {false, true}) {
    EXPECT_EQ(load(on_track, lines, areas, quarter(1)), "1* 2* | -2 -1* (10)");
    EXPECT_EQ(load(on_track, points, areas, quarter(1)), "1 2* 3* | -2 -1* (11)");
    EXPECT_EQ(load(on_track, points, areas, quarter(1), KN_TileLoader::Widened),
              "1 2* 3* 4* | -2 -1* (12)");
    EXPECT_EQ(load(on_track, lines, areas, quarter(3)), "2* 3 | (1)");
    EXPECT_EQ(load(on_track, lines, areas, quarter(3), KN_TileLoader::Plain, KN_OPTION_CLIP),
              "| (0)");
    // The same class is input and overlay here, so the square counts twice, 4 + 4 = 8; the index
    // below has 4 for the input alone.
    EXPECT_EQ(load(on_track, areas, areas, quarter(2), KN_TileLoader::Areas), "-1* | -1* (8)");
    for (const auto& image : images)
      EXPECT_EQ(image->kind(KN_FTYPE_AREA).ids.entries[0].class_number, 1);
  }
  EXPECT_EQ(KN_TileFeatureIndex_Find_Tile(cached->index, quarter(2).id).input_segments, 4);
}

TEST_F(TileInputTest, ATrackLeavesOutWhatOnlyPassesBy) {
  // The box around this line reaches into quarter 1, but its segments run along y = 60 and x = 60.
  // The load from the host still lists it, without a segment; the cached way drops it.
  add(lines, "", Geometry::polyline, {{{10, 60}, {60, 60}, {60, 10}}});
  start();
  EXPECT_EQ(load(false, lines, areas, quarter(1)), "1* | (0)");
  EXPECT_EQ(load(true, lines, areas, quarter(1)), "| (0)");
}

TEST_F(TileInputTest, TheGuardStopsAllButLockedTiles) {
  add(lines, "", Geometry::polyline, {zigzag(10, 10, 208)});
  add(lines, "", Geometry::polyline, {zigzag(60, 10, 209)});
  add(lines, "", Geometry::polyline, {zigzag(60, 20, 1)});
  start();
  inside().memory.allocation_limit = kRoomFor208Segments;
  for (const bool on_track : {false, true}) {
    EXPECT_EQ(load(on_track, lines, points, quarter(1)), "1 | (208)");
    quarter(2).locked = false;
    EXPECT_EQ(load(on_track, lines, points, quarter(2)), "287");
    EXPECT_EQ(held(0), "2 ");
    quarter(2).locked = true;
    EXPECT_EQ(load(on_track, lines, points, quarter(2)), "2 3 | (210)");
  }
}

TEST_F(TileInputTest, ATileClipsAreasWithoutPointIdentifiers) {
  Class& numbered = host.add_class("numbered", 1);
  // The box of this corner shape covers the place (45, 45), but the shape itself keeps out of
  // quarter 1 and must not be loaded.
  const Part beside = {{40, 90}, {90, 90}, {90, 40}, {80, 40}, {80, 80}, {40, 80}, {40, 90}};
  add(areas, "", Geometry::polygon, {box(10, 10, 90, 20)});
  add(areas, "", Geometry::polygon, {beside});
  numbered.add({Geometry::polygon, {box(10, 10, 90, 20)}, false, false, true});
  start();
  for (const bool on_track : {false, true}) {
    EXPECT_EQ(load(on_track, areas, numbered, quarter(1), KN_TileLoader::Areas), "1* | 1* (8)");
    // The strip up to x = 90 is cut off 1 past the border at 50, while the one from the class with
    // point identifiers keeps its full length.
    EXPECT_EQ(images[0]->extent.xmax, 51);
    EXPECT_EQ(images[1]->extent.xmax, 90);
  }
}

TEST_F(TileInputTest, OfALineComeThePartsThatAreNearUnlessItsSegmentsAreNumbered) {
  add(lines, "", Geometry::polyline,
      {{{60, 10}, {70, 10}}, {{49, 10}, {70, 10}}, {{10, 10}, {20, 10}}});
  start();
  for (const bool numbers_segments : {false, true}) {
    KN_TileInput classes = fresh_images(lines, areas, quarter(1));
    classes.numbers_segments = numbers_segments;
    KN_Tile_Fetch_Input(classes, KN_TileLoader::Widened, KN_OPTION_UNION, quarter(1));
    // The part from 60 to 70 is out of reach and left out. With numbered segments it must stay, or
    // the numbers of the parts after it would shift.
    const int32_t parts = images[0]->kind(KN_FTYPE_LINE).geometry.records - 1;  // and a header
    EXPECT_EQ(parts, numbers_segments ? 3 : 2);
  }
}

TEST_F(TileInputTest, AChunkAsksAboutWhatItDoesNotHold) {
  for (const double x : {10, 55}) {
    add(lines, "", Geometry::polyline, {zigzag(x, 10, 60)});
    add(areas, "", Geometry::polygon, {box(x, 10, x + 5, 15)});
  }
  add(lines, "", Geometry::polyline, {zigzag(10, 60, 100), {{-10, 0}, {110, 100}}});
  start();
  std::set<KN_Source> asked;
  const auto fetch = [&](const KN_TileInput& classes, KN_Tile& chunk, const KN_Mbr& area) {
    asked.clear();
    const auto takes = [&](KN_Source feature, const KN_Mbr&) {
      return asked.insert(feature).second;
    };
    return thrown([&] { KN_Chunk_Fetch_Input(classes, chunk, area, takes); }).code;
  };
  const KN_TileInput classes = fresh_images(lines, areas, quarter(1));
  EXPECT_EQ(fetch(classes, quarter(1), quarter(1).extent), 0);
  EXPECT_EQ(fetch(classes, quarter(1), kExtent), 0);
  EXPECT_EQ(held(0) + held(1), "1 3 2 1 2 ");
  EXPECT_EQ(asked, (std::set<KN_Source>{{1, 2}, {2, 2}}));
  // The short lines have 60 + 60 segments, the long one 100 + 1 and the areas 4 + 4, in sum 229,
  // so nothing was counted twice.
  EXPECT_EQ(inside().counts.segment_estimate, 229);

  // The long line covers more than four chunks, which only the first of them holds against a split.
  inside().memory.allocation_limit = kRoomFor208Segments;
  EXPECT_EQ(fetch(fresh_images(lines, areas, quarter(1)), quarter(1), kExtent), 166);
  EXPECT_EQ(fetch(fresh_images(lines, areas, quarter(2)), quarter(2), kExtent), 287);
}

TEST_F(TileInputTest, ACachedChunkHasItsNeighboursFeatures) {
  Class& output = host.add_class("output", 3);
  add(areas, "", Geometry::polygon, {box(40, 10, 60, 20)});
  add(areas, "", Geometry::polygon, {box(55, 10, 70, 20)});
  add(areas, "", Geometry::polygon, {box(80, 10, 90, 20)});
  add(lines, "", Geometry::polyline, {{{5, 5}, {6, 6}}});
  add(points, "", Geometry::point, {{{30, 30}}});
  add(output, "", Geometry::polyline, {{{5, 5}, {6, 6}}});
  start();
  cached.emplace(*graph, 4);
  KN_Tiling_Fetch_Graph_Features(*cached, kExtent, open_class(output));
  EXPECT_EQ(cached->cache.features, 4);
  assign_tiles();
  // The area reaches to x = 60, so quarter 1 also gets the second square, which begins at 55; the
  // one at 80 stays out. Quarter 3 holds no feature and gets none, though the area is the same.
  for (const auto& [number, expected] : {std::pair(1, "1 2 1 "), {3, ""}}) {
    fresh_images(areas, areas, quarter(number));
    KN_Chunk_Load_Cached_Features(*cached, *tree, {0, 0, 60, 60}, *images[0]);
    EXPECT_EQ(held(0), expected);
  }
}

TEST_F(TileInputTest, LabeledAreasLoadLinesAndLabelsIntoOneImage) {
  add(lines, "", Geometry::polyline, {zigzag(10, 10, 204)});
  add(points, "", Geometry::point, {{{30, 30}}});
  add(points, "", Geometry::multipoint, {{{70, 30}, {80, 30}}});
  start();
  // Quarter 1 has 204 segments and a label, which fit into the full room but not into half of it.
  // Quarter 2 has a multipoint, which is refused as a label with 42.
  for (const auto& [number, room, code] : {std::tuple(1, kRoomFor208Segments, 0),
                                           {1, kRoomFor208Segments / 2, 287},
                                           {2, kRoomFor208Segments, 42}}) {
    inside().memory.allocation_limit = room;
    const KN_TileInput classes = fresh_images(lines, points, quarter(number));
    const KN_Status status = thrown([&] {
      KN_Tile_Fetch_Labeled_Areas_Input(classes.input, classes.overlay,
                                        KN_Search_In(quarter(number).extent), *images[0]);
    });
    EXPECT_EQ(status.code, code);
  }
}

TEST_F(TileInputTest, EveryFailureOfTheHostComesBack) {
  add(areas, "", Geometry::polygon, {box(10, 10, 20, 20)});
  add(lines, "", Geometry::polyline, {zigzag(10, 10, 300)});
  start();
  inside().memory.allocation_limit = kRoomFor208Segments;
  const KN_TileInput classes = fresh_images(lines, areas, quarter(1));
  const auto open_classes = inside().classes.count;
  const std::function<void()> loads[] = {
      [&] { KN_Tile_Fetch_Input(classes, KN_TileLoader::Plain, KN_OPTION_UNION, quarter(1)); },
      [&] { KN_Tiling_Fetch_Graph_Features(cached.emplace(*graph, 4), kExtent, nullptr); }};
  for (const auto& fetch : loads) {
    // Lets the first call to the host fail, then the second and so on, until a round passes
    // without a refusal because the load makes no more calls than were let through.
    for (int failing = 0;; ++failing) {
      int calls = 0;
      std::string refused;
      host.before_callback = [&](const std::string& callback) {
        // Calls that release something are neither refused nor counted, since the clean-up after a
        // failure depends on them.
        const bool gives_back = callback == "Feature_Free" || callback.starts_with("Area_Delete");
        if (gives_back || calls++ != failing) return KN_OK;
        refused = callback;
        return KN_Status{7, 77};
      };
      KN_Progress_Reset_Counters(inside());
      const KN_Status status = thrown(fetch);
      host.before_callback = {};
      EXPECT_EQ(inside().classes.count, open_classes) << refused;
      // The last round is left before the comparison, as nothing was refused in it and its status
      // is not that of a refusal.
      if (refused.empty()) break;
      EXPECT_EQ(status, (KN_Status{7, 77})) << refused;
    }
  }
}

}  // namespace
