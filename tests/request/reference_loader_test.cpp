/*
 * Writes the channels of a finished run by hand, lets the loader turn them into reference tables
 * and compares these as rows of element, layer, source and side. The kind of load decides which
 * layers count, which word becomes the leading key and whether signs survive. The later tests go
 * on to give references their identifiers or to read tile borders. A request loads its references
 * once, so a test that loads again first calls new_run.
 */
#include "request/reference_loader.h"

#include "tests/request/request_fixture.h"
#include "tests/support/thrown_code.h"

namespace {

using Records = std::vector<std::vector<int32_t>>;

class ReferenceLoaderTest : public RequestTest {
 protected:
  void SetUp() override { new_run(); }

  // Forgets what was loaded.
  void new_run() {
    request = KN_OverlayRequest(&context);
    // The set-up gives the request its output root, from which write() builds channel names, so it
    // has to come before the first write.
    KN_Request_Setup(request, KN_Setup::Areas_Self_Planar, {{&image}});
  }
};

TEST_F(ReferenceLoaderTest, ReadsSourcesOfArcsOnceAndClipsToTheFirstLayer) {
  // Sources 5 and 6 run both ways, 7 runs twice against the arc.
  const Records arcs{{1, 1, -7}, {1, 1, -7}, {1, 1, -5}, {1, 1, 6},
                     {1, 2, 9},  {1, 1, 5},  {1, 1, -6}};
  write(".arf", arcs);
  write(".prf", {{1, 1, 3, 8}});  // of points
  KN_Request_Load_Refs(request, KN_Refs::Overlay, KN_OPTION_UNION);
  // Words are arc, layer and signed source. Source 5 occurs as -5 and 5 and gets side 0; 7 occurs
  // twice, both times negative, and becomes one reference with side 1.
  EXPECT_EQ(references(request.arc_refs),
            (References{{1, 1, 5, 0}, {1, 1, 6, 0}, {1, 1, 7, 1}, {1, 2, 9, 0}}));
  EXPECT_TRUE(references(request.polygon_refs).empty());
  EXPECT_EQ(thrown_code([&] { KN_Request_Load_Refs(request, KN_Refs::All); }),
            KN_STATUS_REFS_LOADED);

  new_run();
  write(".arf", arcs);
  write(".nrf", {{1, 1, -4}, {1, 2, 4}});
  KN_Request_Load_Refs(request, KN_Refs::Line_Overlay, KN_OPTION_CLIP);
  // Source 9 is gone because it belongs to layer 2. Nodes have no direction, so -4 turns into 4
  // with side 0.
  EXPECT_EQ(references(request.arc_refs), (References{{1, 1, 5, 0}, {1, 1, 6, 0}, {1, 1, 7, 1}}));
  EXPECT_EQ(references(request.node_refs), (References{{1, 1, 4, 0}}));
}

TEST_F(ReferenceLoaderTest, OrdersReferencesBySourceForWritersThatUpdate) {
  const Records arcs{{1, 1, -6}, {2, 1, 6}, {3, 2, 1}};
  write(".arf", arcs);
  write(".prf", {{2, 6, 1}, {1, 4, 2, 7}});  // regions: layer, source, polygon
  KN_Request_Load_Refs(request, KN_Refs::Topology);
  // The source now leads the key and keeps its sign: arc 1 with source -6 becomes {-6, 1, 1, 0}
  // and sorts before the others.
  EXPECT_EQ(references(request.arc_refs), (References{{-6, 1, 1, 0}, {1, 2, 3, 0}, {6, 1, 2, 0}}));
  EXPECT_EQ(references(request.polygon_refs), (References{{1, 2, 6, 0}, {2, 1, 4, 0}}));

  new_run();
  write(".arf", arcs);
  KN_Request_Load_Refs(request, KN_Refs::Validate_Arc);
  // This kind drops the sign, so arcs 1 and 2 both come under source 6.
  EXPECT_EQ(references(request.arc_refs), (References{{1, 2, 3, 0}, {6, 1, 1, 0}, {6, 1, 2, 0}}));
}

TEST_F(ReferenceLoaderTest, NumbersPolygonsAsTheirRecordsAre) {
  const Records polygons{{8, 1, 3}, {8, 2, 4}, {5, 2, 4}, {9, 1, 6}};
  const Records labels{{1, 0, 2, 9}, {2, 0, 2, 7}, {3, 0, 1, 8}};
  write(".prf", polygons);
  write(".xprf", labels);
  KN_Request_Load_Refs(request, KN_Refs::Labeled);
  // Runs of equal numbers in .prf count as one polygon: 8, 8, 5, 9 become 1, 1, 2, 3. Layer 2 is
  // left out afterwards, so 9 is still polygon 3.
  EXPECT_EQ(references(request.polygon_refs), (References{{1, 1, 3, 0}, {3, 1, 6, 0}}));
  // The fourth word of a label names its polygon by the number in .prf: 9 becomes 3 and 8 becomes
  // 1, while 7 has no polygon and its label is dropped.
  EXPECT_EQ(references(request.node_refs), (References{{1, 2, 3, 0}, {3, 1, 1, 0}}));
  EXPECT_EQ(references(request.label_refs), (References{{1, 1, 3, 0}, {3, 2, 1, 0}}));

  new_run();
  write(".prf", {{8, 3, 1}, {8, 1, 4}});
  write(".xprf", labels);
  KN_Request_Load_Refs(request, KN_Refs::Labeled_Tile);
  EXPECT_EQ(references(request.polygon_refs), (References{{8, 3, 1, 0}}));
  // Here the numbers stay as they were written, so label 2 keeps its 7.
  EXPECT_EQ(references(request.node_refs), (References{{1, 2, 9, 0}, {2, 2, 7, 0}, {3, 1, 8, 0}}));
}

TEST_F(ReferenceLoaderTest, GroupsElementsWithTheSameSources) {
  write(".nrf", {{1, 1, 7}, {1, 2, 3}, {2, 1, 7}, {3, 2, 3}, {3, 1, 7}, {4, 1, 8}, {5, 1, 7}});
  KN_Request_Load_Refs(request, KN_Refs::All);
  KN_Request_Index_Node_Refs(request);
  std::vector<std::vector<int32_t>> groups(1);
  KN_RunIndex_Walk(*request.node_runs, [&](const KN_Run& run, bool ends_group) {
    groups.back().push_back(run.first->element);
    // A new group is opened after the last one too, which is why the expected list ends with an
    // empty group.
    if (ends_group) groups.emplace_back();
  });
  EXPECT_EQ(groups, (std::vector<std::vector<int32_t>>{{5, 2}, {4}, {3, 1}, {}}));
  EXPECT_EQ(thrown_code([&] { KN_Request_Index_Node_Refs(request); }), KN_STATUS_NODES_INDEXED);
}

// ---- Identifiers

constexpr int64_t kNone = KN_NO_IDENTIFIER;
// The callback below is a lambda without captures, so its counter has to live outside the test.
int64_t next_id = 0;

TEST_F(ReferenceLoaderTest, GivesOutputPolygonsIdentifiers) {
  next_id = -1;  // as hosts may number what is not stored yet
  context.callbacks.Fid_Get_New = [](void*, void*, int64_t* fid) {
    *fid = next_id--;
    return KN_OK;
  };
  KN_Class output{&graph, {}, nullptr};
  KN_IdMap& areas = image.kind(KN_FTYPE_AREA).ids;
  for (const int64_t id : {5, 6, 100, 200}) KN_IdMap_Add(areas, {.class_number = 1, .id = id});
  write(".prf", {{1, 1, 3}, {2, 1, 3}, {3, 1, 4}, {3, 2, 7}, {4, 2, 7}});
  KN_Request_Load_Refs(request, KN_Refs::Validate_Polygon);
  KN_Request_Resolve_Polygon_Fids(request, image, &output);
  std::vector<std::pair<int64_t, int64_t>> ids;
  for (const KN_RefRecord* ref = request.polygon_refs->first(); ref; ref = KN_RefTable::after(ref))
    ids.emplace_back(ref->source_id, ref->output_id);
  // Source 3 is the third identifier added, 100. Polygon 1 keeps it; polygon 2 has the same source
  // and gets the new -1. Polygon 3 has two references: the first takes -2 and the second stays
  // without. Polygon 4 has no source in this layer and gets -3.
  EXPECT_EQ(ids, (std::vector<std::pair<int64_t, int64_t>>{
                     {100, 100}, {100, -1}, {200, -2}, {kNone, kNone}, {kNone, -3}}));

  new_run();
  write(".prf", {{1, 1, 5}});
  KN_Request_Load_Refs(request, KN_Refs::Validate_Polygon);
  // Source 5 lies past the four identifiers of the image.
  EXPECT_EQ(thrown_code([&] { KN_Request_Resolve_Polygon_Fids(request, image, &output); }),
            KN_STATUS_NO_SOURCE);
}

TEST_F(ReferenceLoaderTest, FollowsLinesThatAreSplitAtNodes) {
  KN_ClassName kept{}, split{};
  kept.type = 3;
  split.type = 4;
  KN_ClassName* classes[] = {&kept, &split, nullptr};
  graph.classes = classes;
  open({KN_FTYPE_AREA});  // lines are the second layer
  KN_IdMap& lines = image.kind(KN_FTYPE_LINE).ids;
  KN_IdMap_Add(lines, {.class_number = 1, .id = 70});
  KN_IdMap_Add(lines, {.class_number = 2, .id = 80});
  write(".arf", {{1, 2, 1}, {2, 2, -2}, {3, 1, 9}, {4, 2, 2}});
  KN_Request_Load_Integrate_Arc_Refs(request, graph, image);
  EXPECT_EQ(references(request.arc_refs), (References{{2, 2, 2, 1}, {2, 2, 4, 0}}));

  KN_Request_Resolve_Arc_Fids(request, image);
  const KN_RefRecord* first = request.arc_refs->first();
  EXPECT_EQ(first->output_id, 80);
  // The first arc inherits identifier 80; a second one with it would make a duplicate.
  EXPECT_EQ(KN_RefTable::after(first)->output_id, kNone);

  new_run();
  write(".arf", {{1, 2, 3}});
  EXPECT_EQ(thrown_code([&] { KN_Request_Load_Integrate_Arc_Refs(request, graph, image); }),
            KN_STATUS_NO_SUCH_FEATURE);
}

// ---- Coverages and tiles

TEST_F(ReferenceLoaderTest, GivesEachCoveragePointANodeOfItsOwn) {
  const KN_CoverageRecord records[] = {{1, 2, 10}, {2, 2, 10}, {2, 2, 11}, {2, 2, 12},
                                       {3, 1, 13}, {4, 2, 11}, {5, 2, 14}};
  KN_Request_Load_Coverage_Node_Refs(request, 2, records);
  // Point 10 takes node 1, so node 2 is left for point 11. Point 12 knows no node but 2 and goes
  // without; point 13 is in layer 1.
  EXPECT_EQ(references(request.node_refs),
            (References{{10, 2, 1, 0}, {11, 2, 2, 0}, {14, 2, 5, 0}}));
}

TEST_F(ReferenceLoaderTest, ReadsStretchesWithTheSignOfTheirSide) {
  const auto stretches = [&](int32_t side) {
    new_run();
    write(".tbrf", {{6, side, 100, 0, 200, 0}});
    return KN_Request_Load_Tile_Boundary_Refs(request);
  };
  using Stretches = std::vector<KN_TileStretch>;
  EXPECT_EQ(stretches(2), (Stretches{{6, KN_TileSide::north, true, 100, 200}}));
  EXPECT_EQ(stretches(-1), (Stretches{{6, KN_TileSide::west, false, 100, 200}}));
  EXPECT_EQ(thrown_code([&] { stretches(5); }), KN_STATUS_BORDER_SIDE);
}

}  // namespace
