/*
 * Checks how pieces staged under source numbers are joined into whole features. A test stages
 * pieces in the first store of a seam image, finishes the image and then dissolves it; the
 * dissolve passes a writer to a callback, and the joined groups end in the output class or in a
 * map of the test. The name attribute carries the source number through, so the results show which
 * pieces met. The finish has to come after the last piece and before the dissolve. Splitting a
 * seam file and deleting unwritten features are tested by direct calls, without a dissolve.
 */
#include "tiling/seams.h"

#include <mutex>

#include "runtime/channels.h"
#include "tests/support/measures.h"
#include "tests/writers/writer_fixture.h"
#include "tiling/base/seam_file.h"
#include "writers/delete_features.h"
#include "writers/seam_join.h"

namespace {

using Keys = std::vector<int32_t>;

class SeamsThreads : public HostSession {
 protected:
  void SetUp() override {
    HostSession::SetUp();
    open_graph();
    slot.emplace(inside(), 2);
    seams.emplace(*graph, std::initializer_list<KN_FTYPE>{KN_FTYPE_AREA, KN_FTYPE_LINE});
    cls = open_class(output);
  }
  void TearDown() override {
    seams.reset();
    slot.reset();
    HostSession::TearDown();
  }

  // A piece of the result that comes from that source, with its number as name.
  void stage(int64_t source, const Part& part, KN_FTYPE kind = KN_FTYPE_AREA) {
    const bool is_area = kind == KN_FTYPE_AREA;
    std::vector<int32_t> shape =
        memory_host::write_shape({is_area ? Geometry::polygon : Geometry::polyline, {part}});
    std::string text = std::to_string(source);
    char name[] = "name";
    KN_Attribute attribute{name, KN_ATTRIBUTE_TEXT, 0, {.text = text.data()}};
    KN_Attribute* attributes[] = {&attribute, nullptr};
    KN_AttributeRow row{1, attributes};
    KN_AttributeRow* rows[] = {&row, nullptr};
    KN_Feature feature;
    feature.shape = shape.data();
    feature.rows = rows;
    KN_TileStatus tile;
    const KN_PieceEnds ends[] = {{static_cast<int32_t>(source), static_cast<int32_t>(source)}};
    // Shape, text and rows are locals of this method, so the store must have taken what it needs
    // from them before the call returns.
    KN_Seam_Add_Piece(*seams->image, seams->stores[0], tile,
                      {feature, 1, kind, {{1, source}}, std::span(ends, is_area ? 0 : 1)});
  }

  KN_SeamDissolve of_areas() {
    // Finishing an image without pieces answers false, so this check also fails for a test that
    // forgot to stage.
    EXPECT_TRUE(KN_Seams_Finish(*seams->image));
    return {.seam = *seams->image,
            .kind = KN_FTYPE_AREA,
            .setup = KN_Setup::Area_Seam_Dissolve,
            .write = [this](KN_ResultWriter& writer, int32_t track) {
              KN_Write_Areas_Seams(writer, *cls, true, track, KN_Sink_Add(*cls));
            }};
  }

  Drawings written() const {
    Drawings drawn;
    for (const auto& [id, feature] : output.features) drawn.push_back(draw(feature));
    return drawn;
  }

  Class& output = host.add_class("output", 1);
  KN_Class* cls = nullptr;
  std::optional<KN_OperationSlot> slot;
  std::optional<KN_SeamImage> seams;
};

TEST_F(SeamsThreads, WholeKeysAreDealtToTheShares) {
  for (const int32_t key : {3, 3, 7, 9, 12, 15})
    KN_KeyGroupSet_Add_Region(seams->stores[0], {key, 0, 0, 0, 0, 0, 0, 0, 0});
  KN_OverlayRequest request(&inside());
  KN_Request_Setup(request, KN_Setup::Area_Seam_Dissolve, {.images = {seams->image.get()}});
  // Five different keys go round four shares: 3, 7, 9 and 12 open the shares 1 to 4, and 15 comes
  // back to share 1. Both pieces with key 3 stay together, or their group could not be joined
  // within one share.
  KN_Request_Split_Seam_File(request, 4);
  std::vector<Keys> shares(4);
  for (int32_t share = 1; share <= 4; ++share)
    for (const auto& piece :
         KN_Seam_File_Read(*inside().channels.current, request.control.OutputRoot, share))
      shares[share - 1].push_back(piece.key);
  EXPECT_EQ(shares, (std::vector<Keys>{{3, 3, 15}, {7}, {9}, {12}}));
  EXPECT_EQ(request.control.LargestSeamGroup, 15);
  EXPECT_EQ(request.seam_group_count, 5u);

  for (const int32_t wrong : {0, 11}) {
    EXPECT_EQ(thrown([&] { KN_Request_Split_Seam_File(request, wrong); }),
              (KN_Status{2, KN_STATUS_NO_SEAM_STORE}));
    EXPECT_EQ(thrown([&] { KN_Request_Write_Seam_File(request, wrong); }),
              (KN_Status{2, KN_STATUS_NO_SEAM_STORE}));
  }
}

// As a run leaves the file when it has split the second group, of which one piece gave nothing.
TEST_F(SeamsThreads, TheJoinFindsKeysThatStandOutOfOrder) {
  stage(3, box(0, 0, 1, 1));
  stage(13, box(2, 0, 3, 1));
  // This ring runs from (4, 0) to (4, 1) and back and encloses nothing, so 14 is missing from the
  // result.
  stage(14, {{4, 0}, {4, 1}, {4, 0}, {4, 0}});
  stage(7, box(6, 0, 7, 1));
  const KN_SeamDissolve dissolve = of_areas();
  // Set after the finish, so the order 3, 13, 14, 7 stays as it is; a search that counts on rising
  // keys would miss the 7 behind 14.
  for (int n = 0; const int32_t key : {3, 13, 14, 7}) seams->stores[0].key_groups[n++].key = key;
  KN_Seams_Dissolve(dissolve);
  EXPECT_EQ(written(), (Drawings{"3 (0 0, 0 1, 1 1, 1 0)", "13 (2 0, 2 1, 3 1, 3 0)",
                                 "7 (6 0, 6 1, 7 1, 7 0)"}));
}

TEST_F(SeamsThreads, ALabelWithoutAGroupIsDroppedOrRefused) {
  for (const int source : {1, 2, 3}) stage(source, box(2 * source, 0, 2 * source + 1, 1));
  KN_SeamDissolve dissolve = of_areas();
  // The old callback is copied into the new one before the assignment; calling dissolve.write from
  // inside would call this lambda again without end.
  dissolve.write = [&, write = dissolve.write](KN_ResultWriter& writer, int32_t track) {
    std::vector<KN_SeamPieceRecord> pieces = seams->stores[0].key_groups;
    // No group has the key 9. The area writer passes over this piece and still writes 1 and 3,
    // whereas the join with by_label off throws, which is why it comes second.
    pieces[1].key = 9;
    KN_Request_Write_Seam_File(*writer.request, pieces);
    write(writer, track);
    KN_Write_Seam_Join(writer, {.kind = KN_FTYPE_AREA, .by_label = false, .write = [](auto...) {}});
  };
  EXPECT_EQ(thrown([&] { KN_Seams_Dissolve(dissolve); }), (KN_Status{2, KN_STATUS_NO_SEAM_GROUP}));
  EXPECT_EQ(written(), (Drawings{"1 (2 0, 2 1, 3 1, 3 0)", "3 (6 0, 6 1, 7 1, 7 0)"}));
}

TEST_F(SeamsThreads, AGroupThatCollapsesIsJoinedOnceMoreWithoutTolerance) {
  // Two strips of 10 by 0.0008 make 20 * 0.0008 = 0.016 once joined, an area that is lost when the
  // tolerance draws the long sides together.
  stage(1, box(10, 10, 20, 10.0008));
  stage(1, box(20, 10, 30, 10.0008));
  stage(2, box(10, 20, 20, 30));
  stage(2, box(20.0008, 20, 30, 30));  // the tolerance is back for these
  KN_Seams_Dissolve(of_areas());
  ASSERT_EQ(output.features.size(), 2u);
  EXPECT_NEAR(area_named(output, "1"), 0.016, 1e-6);
  // One part means that the gap of 0.0008 at x = 20 was closed, so the second group was joined
  // with the tolerance.
  EXPECT_EQ(stored_shape(output.features.rbegin()->second).parts.size(), 1u);
}

TEST_F(SeamsThreads, APieceThatIsTooLargeByItselfEndsTheRun) {
  stage(1, box(10, 10, 20, 20));
  Part fan{{50, 0}};
  for (int i = 0; i <= 20000; ++i) fan.push_back({i / 200.0, 50.0 + i % 2});
  fan.push_back(fan[0]);
  stage(2, fan);
  KN_SeamDissolve dissolve = of_areas();
  dissolve.adjust = [this](OverlayControlData& control) {
    control.ListStorageCache = reinterpret_cast<KN_MemoryCache*>(this);  // never looked into
    // Operations 1 and 3 allocate and free blocks as asked, while 2 is answered with
    // OV_OUTPUT_SPLIT. A group of one piece leaves nothing to divide, so that code has to come out
    // as the failure.
    control.ListStorageHook = [](KN_MemoryCache*, int32_t operation, void* block, void** out,
                                 int32_t words) -> int32_t {
      if (operation == 1) *out = new int32_t[words];
      if (operation == 3) delete[] static_cast<int32_t*>(block);
      return operation == 2 ? OV_OUTPUT_SPLIT : 0;
    };
  };
  EXPECT_EQ(thrown([&] { KN_Seams_Dissolve(dissolve); }), (KN_Status{3, OV_OUTPUT_SPLIT}));
}

TEST_F(SeamsThreads, BothStepsReportEveryFiveHundredGroups) {
  static Drawings reports;
  reports.clear();
  KN_Engine_Register_CB_Progress_Call(context, [](void*, auto step, auto, auto done, auto total) {
    reports.push_back(std::to_string(step) + ": " + std::to_string(done) + '/' +
                      std::to_string(total));
    return KN_OK;
  });
  // The empty image yields the two reports with 0/0; after it, 600 groups give one report at 500
  // and one at the end for both steps.
  EXPECT_FALSE(KN_Seams_Finish(*seams->image));
  for (int i = 0; i < 600; ++i) stage(i, box(1, 1, 2, 2));
  KN_Seams_Dissolve(of_areas());
  EXPECT_EQ(reports,
            (Drawings{"1: 0/0", "2: 0/0", "1: 500/600", "1: 600/600", "2: 500/600", "2: 600/600"}));
}

// A track renumbers its records, while the end tags stay under the old numbers.
TEST_F(SeamsThreads, EachLineKeepsItsOwnEndTagsAndRowsOnTracks) {
  // The halves of a line lie six positions apart, as 4 and 10 for the fifth, and measure 40 each,
  // so a joined line measures 80.
  for (const double x : {10, 50})
    for (int source = 1; source <= 6; ++source)
      stage(source, {{x, 10.0 * source}, {x + 40, 10.0 * source}}, KN_FTYPE_LINE);
  // Left out: both pieces of the fifth line, and the second of the sixth.
  for (const int piece : {4, 10, 11}) seams->stores[0].pieces[piece] = {};
  ASSERT_TRUE(KN_Seams_Finish(*seams->image));

  for (const int32_t tracks : {0, 1, 4, 10}) {
    std::mutex mutex;
    std::map<std::string, double> lengths;
    const auto write = [&](KN_ResultWriter& writer, int32_t) {
      const auto measure = [&](KN_SeamGroup group, bool) {
        KN_ResultWriter_Make_Shape(writer, KN_SHAPE_POLYLINE, false, false, false);
        KN_Write_Load_Seam_Rows(writer, group);
        const std::lock_guard lock(mutex);
        // A name that came twice would overwrite its entry, so halves written apart would show as
        // 40 instead of 80.
        lengths[writer.feature.rows[0]->attributes[0]->value.text] =
            outline_length(memory_host::read_shape(writer.feature.shape));
        KN_ResultWriter_Release_Feature(writer);
      };
      KN_Write_Seam_Join(writer, {.kind = KN_FTYPE_LINE, .by_label = true, .write = measure});
    };
    const KN_SeamDissolve dissolve{.seam = *seams->image,
                                   .kind = KN_FTYPE_LINE,
                                   .setup = KN_Setup::Line_Seam_Dissolve_Planar,
                                   .write = write};
    tracks ? KN_Seams_Dissolve_PRL(dissolve, tracks) : KN_Seams_Dissolve(dissolve);
    const decltype(lengths) expected{{"1", 80}, {"2", 80}, {"3", 80}, {"4", 80}, {"6", 40}};
    EXPECT_EQ(lengths, expected) << tracks;
  }
}

TEST_F(SeamsThreads, UnwrittenFeaturesThatCrossATilesBorderAreDeferred) {
  KN_IdMap map;
  for (const int64_t id : {1, 2, 3}) {
    add(output, "", Geometry::polygon, {box(1, 1, 2, 2)});
    // 1 and 2 are in the map, 2 with the mark for crossing; 3 is not in it. Hence 1 is deleted at
    // once, 2 is put off, and 2 and 3 are left in the class.
    if (id < 3) KN_IdMap_Add(map, {1, id, memory_host::second_id_of(id), id == 2});
  }
  KN_PairSet deferred;
  KN_Write_Delete_Unwritten_Features_Tiled(*graph, map, false, deferred);
  EXPECT_EQ(deferred, (KN_PairSet{{1, memory_host::second_id_of(2)}}));
  EXPECT_TRUE(KN_IdMap_In_Key_Order(map).empty());
  EXPECT_EQ(output.features.size(), 2u);
}

}  // namespace
