/*
 * Checks how a store gathers the pieces that tiles make of the same sources and gives them a
 * common key, common rows and numbered piece ends. The fixture stages pieces through an image into
 * the store, and `finish` then turns what was staged into key groups. After that the tests look
 * pieces up by number, or let Group_Pieces take off what an earlier tile covers. The line tests
 * reuse the image to ask whether errors coincide and whether a line meets itself. Store and image
 * both accumulate, so looped cases begin with `renew`.
 */
#include "tiling/base/output_store.h"

#include <array>
#include <bit>
#include <memory>

#include "operations/frame.h"
#include "ovproc/base/param_block.h"
#include "ovproc/run/line_tests.h"
#include "tests/operations/operation_fixture.h"
#include "tiling/base/border_stretches.h"
#include "tiling/base/pair_tests.h"

namespace {

TEST(SourceGroups, AreKnownByTheirMembersInAnyOrder) {
  KN_TileOutputStore store;
  EXPECT_EQ(KN_TileOutputStore_Store_Group(store, {{1, 3}, {2, 7}}, 1), 1);
  EXPECT_EQ(KN_TileOutputStore_Store_Group(store, {{1, 7}, {2, 3}}, 1), 2);
  // The last argument tells who stores or asks, and the asker's own entry does not count: 1 gets
  // no while it alone has stored the group, 2 gets yes, and 1 gets yes once 2 has stored it too.
  EXPECT_FALSE(KN_TileOutputStore_Has_Group(store, {{2, 7}, {1, 3}}, 1));
  EXPECT_TRUE(KN_TileOutputStore_Has_Group(store, {{2, 7}, {1, 3}}, 2));
  EXPECT_EQ(KN_TileOutputStore_Store_Group(store, {{2, 7}, {1, 3}}, 2), 1);
  EXPECT_TRUE(KN_TileOutputStore_Has_Group(store, {{2, 7}, {1, 3}}, 1));
  // A doubled source makes another group. It gets 4, not 3, since the call that answered with the
  // old key 1 used up a number as well.
  EXPECT_EQ(KN_TileOutputStore_Store_Group(store, {{1, 3}, {1, 3}, {2, 7}}, 2), 4);

  // Both sources have the number 3, so seeing 3 of the first must not pass for 3 of the second.
  const KN_SourceGroup sources{{1, 3}, {2, 3}};
  KN_TileOutputStore_Add_Feature(store, 1, 3);
  EXPECT_FALSE(KN_TileOutputStore_All_Sources_Seen(store, sources));
  KN_TileOutputStore_Add_Feature(store, 2, 3);
  EXPECT_TRUE(KN_TileOutputStore_All_Sources_Seen(store, sources));
  KN_TileOutputStore_Reset_Features(store);
  EXPECT_FALSE(KN_TileOutputStore_All_Sources_Seen(store, sources));
}

class Seams : public HostSession {
 protected:
  void SetUp() override {
    HostSession::SetUp();
    host.add_class("lines", 3);
    open_graph();
    slot.emplace(inside(), 2);
    renew();
  }
  // The image goes before the slot, and both go before the session in which they were opened.
  void TearDown() override {
    seam.reset();
    slot.reset();
    HostSession::TearDown();
  }

  // Puts a fresh store at the same address and opens a new image for lines. It needs the graph, so
  // SetUp calls it last.
  void renew() {
    std::destroy_at(&store);
    std::construct_at(&store);
    seam = KN_New_Image(inside());
    KN_ClassImage_Open_Tables(*seam, *graph, KN_FTYPE_LINE);
    KN_ClassImage_Open_Attribute_Channel(*seam, false);
  }

  // Valid until the next one is made. It has one row.
  KN_Feature& line(std::vector<Part> parts, bool has_z = false,
                   Geometry geometry = Geometry::polyline) {
    shape = memory_host::write_shape({geometry, std::move(parts), has_z});
    feature.shape = shape.data();
    feature.rows = rows;
    return feature;
  }

  // Hands over one piece the way a tile does, with {1, source} as its single source. `ends` has
  // two tags for each part, or is empty where a test does not need them.
  void stage(int32_t tile_id, int64_t source, std::vector<Part> parts,
             std::vector<KN_PieceEnds> ends, bool has_z = false) {
    KN_TileStatus tile{.id = tile_id};
    KN_Seam_Add_Piece(*seam, store, tile,
                      {line(std::move(parts), has_z), 1, KN_FTYPE_LINE, {{1, source}}, ends});
    EXPECT_TRUE(tile.handed_over);
  }

  // Comes after the last `stage`: key groups and rows are read from the store and the image only
  // once both steps are done.
  void finish() {
    KN_KeyGroupSet_Flatten_Count(store);
    KN_ClassImage_Finish_Tables(*seam);
  }

  std::optional<KN_OperationSlot> slot;
  KN_BlockPtr<KN_ClassImage> seam;
  KN_TileOutputStore store;

  std::vector<int32_t> shape;
  KN_Attribute* no_attributes[1] = {};
  KN_AttributeRow row{0, no_attributes};
  KN_AttributeRow* rows[2] = {&row};
  KN_Feature feature;
};

// A line of one segment along `y`. It runs backwards where `from` is the larger, as in east(30,
// 20).
Part east(double from, double to, double y = 50) {
  return {{from, y}, {to, y}};
}

TEST_F(Seams, PiecesOfOneKeyShareItsRowsAndCount) {
  stage(1, 70, {east(1, 2), east(3, 4)}, {{1, 2}, {3, -4}});
  stage(1, 80, {east(5, 6)}, {{5, 6}});
  stage(2, 70, {east(7, 8)}, {{7, 8}});
  finish();
  std::vector<std::array<int32_t, 9>> records;
  // The cast compiles only while a key group is exactly nine 32-bit numbers, so a new field shows
  // up here.
  for (const KN_KeyGroup& group : store.key_groups)
    records.push_back(std::bit_cast<std::array<int32_t, 9>>(group));
  // Source 70 comes from tiles 1 and 2, so its two records stand together with key 1 and a count
  // of 2, though 80 was staged between them. The fourth number is the first record: 2 for the two
  // parts staged first, then 4 for source 80 and 5 for tile 2.
  EXPECT_EQ(records, (decltype(records){{1, 1, 2, 2, 2, 1, 1, 1, 1},
                                        {1, 3, 2, 5, 1, 1, 1, 3, 2},
                                        {2, 2, 1, 4, 1, 2, 1, 2, 1}}));
  EXPECT_EQ(seam->rows.records, 2);

  OvParamBlock params{};
  const auto request = KN_New_Request(inside());
  KN_TileOutputStore_Lend(store, *request);
  params.request = request->control;
  KN_PieceEnds ends{};
  // Lookup counts from 1, so 2 finds the second part of the first piece. Four parts were staged,
  // and 5 is answered with status 289.
  EXPECT_EQ(params.request.IdLookupHook(&params, 2, &ends.first, &ends.last), 0);
  EXPECT_EQ(ends, (KN_PieceEnds{3, -4}));
  EXPECT_EQ(params.request.IdLookupHook(&params, 5, &ends.first, &ends.last), 289);
}

// A remainder takes over the tag of the earlier piece where it was cut. From 30 to 60 only 40 to
// 60 is left, which starts with the 9 of the first piece and keeps its own 7; from 0 to 60 two
// remainders are left. Backwards or in the same tile, a piece goes only if it is spare, and a
// spare one that is cut loses that mark.
TEST_F(Seams, WhatAnEarlierTileCoversIsLeftOut) {
  using Ends = std::vector<KN_PieceEnds>;
  const struct {
    const char* what;
    Part second;
    Ends left;  // of the second piece; the first runs from 10 to 40 and has the tags 2 and 9
    int32_t second_tile = 2;
    int64_t second_source = 1;
    bool second_is_spare = false;
  } cases[] = {{"inside it", east(20, 30), {}},
               {"the same", east(10, 40), {}},
               {"over its end", east(30, 60), {{9, 7}}},
               {"over its start", east(0, 20), {{3, 2}}},
               {"on both sides of it", east(0, 60), {{3, 2}, {9, 7}}},
               {"behind it", east(40, 60), {{3, 7}}},
               {"inside it, backwards", east(30, 20), {{3, 7}}},
               {"in the same tile", east(20, 30), {{3, 7}}, 1},
               {"of another source", east(20, 30), {{3, 7}}, 2, 2},
               {"spare, in the same tile", east(20, 30), {}, 1, 1, true},
               {"spare, inside it, backwards", east(30, 20), {}, 2, 1, true},
               {"spare, over its end", east(30, 60), {{9, 7}}, 2, 1, true},
               {"spare, behind it", east(50, 60), {{3, 7, true}}, 2, 1, true}};
  for (const auto& c : cases) {
    renew();
    stage(1, 1, {east(10, 40)}, {{2, 9}});
    stage(c.second_tile, c.second_source, {c.second}, {{3, 7, c.second_is_spare}});
    finish();
    KN_TileOutputStore_Group_Pieces(store, *seam);
    const KN_KeyGroup& second = store.key_groups[1];
    // First records start at 2, hence the offset into `pieces`. The second piece was staged last,
    // so what lies behind its start is its own; entries that were blanked are dropped before
    // comparing.
    Ends left(store.pieces.begin() + second.first_record - 2, store.pieces.end());
    std::erase(left, KN_PieceEnds{});
    EXPECT_EQ(left, c.left) << c.what;
    EXPECT_EQ(store.pieces[0], (KN_PieceEnds{2, 9}));
  }

  // Pieces may be staged without ends, but Group_Pieces then has no entry to change where two of
  // them overlap, and throws.
  renew();
  stage(1, 1, {east(10, 40)}, {});
  stage(2, 1, {east(10, 40)}, {});
  finish();
  EXPECT_EQ(thrown([&] { KN_TileOutputStore_Group_Pieces(store, *seam); }),
            (KN_Status{3, OV_NO_SUCH_PIECE}));
}

// ---- Questions about lines

using LineTests = Seams;

// The comparison is of the course, not of the vertices: direction and an extra vertex at 25 make
// no difference, while a shift of 0.0009 or a partial overlap does.
TEST_F(LineTests, ErrorsCoincideWhereTheyShareEverySegment) {
  const struct {
    const char* what;
    Part a, b;
    bool coincide;
  } cases[] = {{"a part of it", east(10, 40), east(20, 30), false},
               {"backwards", east(10, 40), east(40, 10), true},
               {"with a vertex more", east(10, 40), {{10, 50}, {25, 50}, {40, 50}}, true},
               {"an overlap", {{10, 10}, {40, 40}}, {{30, 30}, {60, 60}}, false},
               {"behind it", east(10, 40), east(40, 60), false},
               {"moved within the tolerance", east(10, 40), east(10, 40, 50.0009), false},
               {"a crossing", east(10, 40), {{20, 40}, {30, 60}}, false}};
  for (const auto& c : cases) {
    renew();
    KN_ClassImage_Open_Tables(*seam, *graph, KN_FTYPE_LINE_ERROR);
    KN_ClassImage_Add_Error(*seam, KN_FTYPE_LINE_ERROR, 1, line({c.a}), 1);
    finish();
    // This call to `line` overwrites the shape of `c.a`, so Add_Error must have kept what it needs
    // by now.
    EXPECT_EQ(KN_Validate_Test_Line_Error_Coincides(line({c.b}), *seam, 1), c.coincide) << c.what;
  }
  EXPECT_EQ(thrown([&] { KN_Validate_Test_Line_Error_Coincides(line({east(1, 2)}), *seam, 9); }),
            (KN_Status{3, OV_NO_SUCH_RECORD}));

  KN_ClassImage_Open_Tables(*seam, *graph, KN_FTYPE_AREA_ERROR);
  const auto ring = [&](Part part) { return line({part}, false, Geometry::polygon); };
  KN_ClassImage_Add_Error(*seam, KN_FTYPE_AREA_ERROR, 1, ring(box(1, 1, 9, 9)), 1);
  EXPECT_FALSE(KN_Validate_Test_Area_Error_Coincides(ring(box(1, 1, 9, 8)), *seam, 1));
  // The same square, though it starts at 9, 9 and has an extra vertex at 1, 5. The box above ends
  // at 8 instead of 9 and differs.
  EXPECT_TRUE(KN_Validate_Test_Area_Error_Coincides(
      ring({{9, 9}, {9, 1}, {1, 1}, {1, 5}, {1, 9}, {9, 9}}), *seam, 1));
}

// Closing a ring and repeating a vertex in place do not count as meeting. Running back over a
// segment does, even when the line ends where it began.
TEST_F(LineTests, ALineMeetsItself) {
  const struct {
    const char* what;
    Part line;
    bool meets;
  } cases[] = {{"crosses itself", {{1, 1}, {9, 9}, {9, 1}, {1, 9}, {1, 1}}, true},
               {"comes to a vertex twice", {{0, 0}, {5, 5}, {5, 9}, {9, 5}, {5, 5}, {9, 0}}, true},
               {"ends on itself", {{1, 1}, {9, 1}, {9, 5}, {5, 1}}, true},
               {"runs back", {{1, 1}, {9, 1}, {5, 1}}, true},
               {"runs back to its start", {{1, 1}, {9, 1}, {1, 1}}, true},
               {"repeats a vertex", {{1, 1}, {9, 1}, {9, 1}, {9, 5}}, false},
               {"a ring", box(1, 1, 9, 9), false},
               {"a bend", {{1, 1}, {9, 1}, {9, 5}}, false}};
  for (const auto& c : cases) {
    renew();
    stage(1, 1, {c.line}, {});
    finish();
    const auto request = KN_New_Request(inside());
    KN_Request_Setup(*request, KN_Setup::Test_Line_Self, {.images = {seam.get()}});
    // Starts with the wrong answer, so that a call that leaves `meets` alone fails.
    bool meets = !c.meets;
    EXPECT_EQ(Ovproc_Test_Line_Self_Intersect(request->control, meets), KN_OK);
    EXPECT_EQ(meets, c.meets) << c.what;
  }
}

}  // namespace
