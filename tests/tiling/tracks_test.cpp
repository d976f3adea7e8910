/*
 * Checks how work is spread over tracks and how their results reach a host that takes one call at
 * a time. The first tests need no threads: they cover the number of tracks, the context a track
 * gets, and adds that number a feature and then send it to the host, a queue or a store. Next come
 * outputs that gather copies while the host is locked and hand them over later. At the end whole
 * tile runs go through `KN_Tiles_Run_PRL`, two at once, and their log files are read.
 */
#include "tiling/tracks.h"

#include <atomic>
#include <future>
#include <optional>
#include <thread>

#include "ovproc/run/run.h"
#include "platform/parallel.h"
#include "request/feature_cache.h"
#include "runtime/engine_state.h"
#include "runtime/log.h"
#include "tests/support/scratch_user.h"
#include "tests/tiling/tree_fixture.h"
#include "tiling/base/feature_cache.h"
#include "tiling/base/output_store.h"
#include "tiling/base/parallel_features.h"
#include "tiling/tile_loop.h"
#include "writers/area_overlay.h"

namespace {

TEST(Tracks, TheCountFollowsTheCores) {
  // The cases agree with counting two hyper-threading processors as one core, rounded down. 15 of
  // them make 7 cores and get 8 tracks, as 4 plain ones do; 16 make 8 cores and get 10.
  const struct {
    int32_t processors;
    bool hyper_threading;
    int32_t tracks;
  } cases[] = {{1, true, 1},   {7, true, 1},   {4, false, 8},  {15, true, 8},
               {8, false, 10}, {16, true, 10}, {64, false, 10}};
  for (const auto& c : cases)
    EXPECT_EQ(KN_Tracks_Get_Count(c.processors, c.hyper_threading), c.tracks) << c.processors;
  // `thrown` gives `KN_OK` for the four counts that pass. 4 is among them although no case above
  // leads to it, so a caller may ask for it.
  for (int32_t count = -1; count < 13; ++count)
    EXPECT_EQ(thrown([&] { KN_Tracks_Require_Count(count); }),
              count == 1 || count == 4 || count == 8 || count == 10 ? KN_OK : (KN_Status{-1, -1}));
}

using TrackContext = TreeTest;

TEST_F(TrackContext, HasTheHostsSettingsButNotAllItsCallbacks) {
  KN_Context_Set_Z_AdjustmentMethod(context, 8);
  KN_Context_Set_ClusterPointTypePreference(context, KN_OPTION_POINT_PREFERENCE_3);
  inside().output.lower_segments = 5;
  inside().counts.segment_estimate = 9;
  const KN_TrackContext track(inside());
  EXPECT_EQ(track->settings.z_method, 8);
  EXPECT_EQ(track->settings.point_preference, KN_OPTION_POINT_PREFERENCE_3);
  // Limits and settings come along, while the estimate starts at 0 again, so a track does not take
  // over what was counted before it.
  EXPECT_EQ(track->output.lower_segments, 5);
  EXPECT_EQ(track->counts.segment_estimate, 0);
  EXPECT_EQ(KN_ChannelCache_Current_Slot(*track), 1);
  // A track may add features but finds no callback for reading the next one.
  EXPECT_TRUE(track->callbacks.Class_Add_Feature_Ex && !track->callbacks.Get_Next_Feature_Ex);
}

// ---- The adds of tracks

class ParallelAdds : public TreeTest {
 protected:
  KN_Feature* feature(std::vector<int32_t>& shape) {
    // There is one `made`, reset here, so a returned pointer shows the newest feature and the
    // tests can read from `made` what a call wrote. The id 999 makes it visible that an add gave
    // its own number. The shape is borrowed and has to outlive the use.
    made = {};
    made.id = 999;
    made.shape = shape.data();
    return &made;
  }

  std::vector<int32_t> square = memory_host::write_shape({Geometry::polygon, {box(0, 0, 1, 1)}});
  std::vector<int32_t> point = memory_host::write_shape({Geometry::point, {{{3, 4}}}});
  KN_Feature made;
};

TEST_F(ParallelAdds, NumbersBeginAnewAfterTheLast) {
  KN_Class* const cls = open_class(*areas);
  // The counter holds the last number given. The next is INT32_MAX, and after it the count goes on
  // at 1, not at 0 or below.
  inside().output.parallel_features = INT32_MAX - 1;
  for (const int64_t id : {INT32_MAX, 1, 2}) {
    ASSERT_EQ(KN_Class_Add_Area_Feature_PRL(cls, feature(square), nullptr), KN_OK);
    EXPECT_EQ(made.id, id);
  }
}

TEST_F(ParallelAdds, NumberFeaturesAndAddOrKeepThem) {
  KN_Class *area_class = open_class(*areas), *point_class = open_class(*points);
  const KN_OperationSlot slot(inside(), 3);
  knfeaturecache queue(*area_class, 3);
  KN_TileFeatureCache store(*graph, 3);
  const KN_ClassRunInfo info = KN_Class_Get_Run_Info(*point_class);
  // One counter serves both classes and every destination, so the five adds below get 41 to 45 in
  // order.
  inside().output.parallel_features = 40;

  EXPECT_EQ(KN_Class_Add_Area_Feature_PRL(area_class, feature(square), nullptr), KN_OK);
  EXPECT_EQ(KN_Class_Add_Point_Feature_NoDelay_PRL(point_class, feature(point)), KN_OK);
  EXPECT_EQ(KN_Class_Add_Point_Feature_PRL(point_class, feature(point), &store, &info), KN_OK);
  // Given a queue, a feature with a parentage is kept there, not sent to the host. `feature`
  // returns `made`, so the parentage set through it is still there in the next call.
  int32_t parentage[] = {1, 1, 4, 7};
  feature(square)->parentage = parentage;
  EXPECT_EQ(KN_Class_Add_Area_Feature_PRL(area_class, &made, &queue), KN_OK);
  // With this switch on, a feature without parentage goes to the queue as well.
  inside().output.queue_parallel_adds = true;
  EXPECT_EQ(KN_Class_Add_Area_Feature_PRL(area_class, feature(square), &queue), KN_OK);

  EXPECT_EQ(drawings(*areas), Drawings{"41  (0 0, 0 1, 1 1, 1 0)"});
  EXPECT_EQ(drawings(*points), Drawings{"42  (3 4)"});
  // Number 43 is missing from the host because the add was given a store. Reading has to be
  // started before the first feature is asked for.
  KN_TileFeatureCache_Start_Read(store);
  EXPECT_EQ(KN_TileFeatureCache_Next_Point(store, KN_OPTION_PARTS_SINGLE)->id, 43);
  // Two squares of 4 segments each, the later one numbered 45.
  EXPECT_EQ(std::tuple(queue.features, queue.segments, queue.largest_id), std::tuple(2, 8, 45));

  const KN_TrackContext track(inside());
  // The class was made with Z and without M. The call also notes the Z in the output of the
  // track's own context.
  int32_t has_z = 0, has_m = 0;
  EXPECT_EQ(KN_Class_HasZM_PRL(&*track, area_class, &has_z, &has_m), KN_OK);
  EXPECT_TRUE(has_z && !has_m && track->output.has_z);
}

TEST_F(ParallelAdds, AnswerFailures) {
  KN_Class* cls = open_class(*areas);
  int32_t flag;
  int64_t id;
  EXPECT_EQ(KN_Fid_Get_New_PRL(nullptr, &id).code, 58);
  EXPECT_EQ(KN_Class_HasZM_PRL(nullptr, cls, &flag, &flag).code, 43);
  // Getting a number asks the host too, so its refusal comes back from there as well as from an
  // add.
  host.before_callback = [](const std::string&) { return KN_Status{7, 77}; };
  EXPECT_EQ(KN_Fid_Get_New_PRL(cls, &id), (KN_Status{7, 77}));
  EXPECT_EQ(KN_Class_Add_Line_Feature_PRL(cls, feature(square), nullptr), (KN_Status{7, 77}));
  host.before_callback = nullptr;
  // The host answers again, so what fails now is the switch that demands a queue where none is
  // given.
  inside().output.queue_parallel_adds = true;
  EXPECT_EQ(KN_Class_Add_Area_Feature_PRL(cls, feature(square), nullptr),
            (KN_Status{2, KN_STATUS_NULL_ITEM}));
}

class TrackOutputThreads : public ParallelAdds {
 protected:
  // With an attribute of each type that points to something, which is gone afterwards.
  void take(int32_t number) {
    // What the attributes point to are locals of this call, overwritten after `take`. An output
    // that kept pointers instead of copies would later hand over question marks and zeros. The
    // blob takes the first 3 bytes of the text, "elm". `writer->feature` still points to the dead
    // rows afterwards, so it must be filled anew before its next use.
    std::string name = "value", text = "elm " + std::to_string(number);
    KN_Time time{1, 2, 3, 4, 5, 106, 0, 0, 0};
    KN_Blob blob{3, text.data()};
    KN_Attribute attributes[] = {{name.data(), KN_ATTRIBUTE_INT32, 0, {.int32 = number}},
                                 {name.data(), KN_ATTRIBUTE_TEXT, 0, {.text = text.data()}},
                                 {name.data(), KN_ATTRIBUTE_TIME, 0, {.time = &time}},
                                 {name.data(), KN_ATTRIBUTE_BLOB, 0, {.blob = &blob}}};
    KN_Attribute* pointers[] = {&attributes[0], &attributes[1], &attributes[2], &attributes[3],
                                nullptr};
    KN_AttributeRow row{4, pointers};
    KN_AttributeRow* rows[] = {&row, nullptr};
    std::vector<int32_t> shape = square;
    writer->feature = *feature(shape);
    writer->feature.rows = rows;
    output->take(*writer);
    std::ranges::fill(text, '?');
    std::ranges::fill(shape, 0);
  }

  void SetUp() override {
    ParallelAdds::SetUp();
    // The writer points to the image, so the image comes first. As members they are destroyed in
    // the reverse order of their declaration, the output before the writer and the writer before
    // the image.
    image.emplace(inside());
    writer.emplace(&*image, nullptr, nullptr, nullptr, nullptr);
    output.emplace(*open_class(*areas), nullptr);
  }

  std::optional<KN_ClassImage> image;
  std::optional<KN_ResultWriter> writer;
  std::optional<KN_TrackOutput> output;
};

TEST_F(TrackOutputThreads, GathersWhileTheHostIsBusyAndLosesNothing) {
  constexpr int32_t kFeatures = 1000;
  // `is_busy` makes sure that the lock is held before the first `take`, and `taken` frees it after
  // the last. A `take` that waited for the host would therefore hang here.
  std::promise<void> taken, is_busy;
  std::jthread other([&] {
    const KN_LockGuard host(KN_HostLock);
    is_busy.set_value();
    taken.get_future().wait();
  });
  is_busy.get_future().wait();
  for (int32_t number = 1; number <= kFeatures; ++number) take(number);
  // The class has to be empty still, since the host is locked. An ASSERT would be wrong here: its
  // early return would join a thread that still waits for `taken`.
  EXPECT_TRUE(areas->features.empty());
  taken.set_value();
  output->hand_over();

  ASSERT_EQ(std::ssize(areas->features), kFeatures);
  for (const auto& [id, feature] : areas->features) {
    ASSERT_EQ(feature.shape, square);
    const memory_host::Row& row = feature.rows.at(0);
    // The attribute holds the number given to `take` and the id comes with the add, so equality
    // shows that the order was kept as well.
    EXPECT_EQ(std::get<int32_t>(row.at(0).value), id);
    EXPECT_EQ(std::get<std::string>(row.at(1).value), "elm " + std::to_string(id));
    EXPECT_EQ(std::get<KN_Time>(row.at(2).value).year, 106);
    EXPECT_EQ(std::get<std::vector<uint8_t>>(row.at(3).value),
              (std::vector<uint8_t>{'e', 'l', 'm'}));
  }
}

TEST_F(TrackOutputThreads, GivesNothingTwice) {
  for (int32_t number = 1; number <= 5; ++number) take(number);
  host.before_callback = [&](const std::string&) {
    // Refuses the third add, when two features have arrived.
    return areas->features.size() == 2 ? KN_Status{7, 77} : KN_OK;
  };
  EXPECT_EQ(thrown([&] { output->hand_over(); }), (KN_Status{7, 77}));
  host.before_callback = nullptr;
  output->hand_over();
  // Still 2 after a second call: the first two are not repeated, and the three others are not made
  // up for after the failure.
  EXPECT_EQ(areas->features.size(), 2u);
}

// ---- Side by side

class TracksThreads : public ScratchUser {
 protected:
  void SetUp() override {
    set("LogFile", "1");
    // Makes the engine read the log switch again, which was set just before. `TearDown` does the
    // same for the tests that follow.
    KN_EngineState_Get().log_switch_read = false;
    ASSERT_EQ(KN_Engine_Start(), KN_OK);
    testing::internal::CaptureStdout();
  }
  void TearDown() override {
    testing::internal::GetCapturedStdout();
    EXPECT_EQ(KN_Engine_Stop(), KN_OK);
    KN_EngineState_Get().log_switch_read = false;
  }
};

TEST_F(TracksThreads, AllEndAndTheLowestFailureIsThrown) {
  std::atomic<int> ran = 0;
  const auto body = [&](int32_t track) {
    // Tracks are numbered from 1, so six of them add up to 21. That sum is reached only if the
    // failures of 3 and 5 keep no other track from running.
    ran += track;
    if (track == 3) throw KN_Status{3, 173};
    if (track == 5) throw KN_STATUS_NO_SHAPE;
  };
  EXPECT_EQ(thrown([&] { KN_Tracks_Run(6, KN_TrackReport::Seams, body); }), (KN_Status{3, 173}));
  EXPECT_EQ(ran, 21);
  // Runs after the sum was checked, because it adds 1 + 2 to it. Neither track fails, and the log
  // shows nothing of this kind of report.
  KN_Tracks_Run(2, KN_TrackReport::Stretches, body);
  const std::string log = read("OvprocLogFile");
  EXPECT_NE(log.find("Dissolve Track States ======\n     File 1, 2/0\n     File 2, 2/0\n"
                     "     File 3, 3/173\n     File 4, 2/0\n     File 5, 2/257\n"),
            std::string::npos);
  EXPECT_EQ(log.find("Stretch"), std::string::npos);
}

// Every tile overlays a square with Z on itself and hands the result over in each way that a track
// has, to a host that counts who is inside it.
void overlay_on_tracks(int32_t tracks) {
  MemoryHost host({0, 0, 100, 100});
  Class &written = host.add_class("written", 1, true), &numbered = host.add_class("numbered", 1);
  void* context = nullptr;
  KN_Graph* graph = nullptr;
  KN_Class *writers_class = nullptr, *tracks_class = nullptr;
  KN_Check(host.open_context(&context));
  KN_Check(KN_Graph_Open(context, host.name, &graph));
  KN_Check(KN_Class_Open(graph, written.name, &writers_class));
  KN_Check(KN_Class_Open(graph, numbered.name, &tracks_class));
  std::atomic<int> inside = 0;
  host.before_callback = [&](const std::string&) {
    // Each run has a host and a counter of its own, so two operations may be in callbacks at once
    // but two tracks of one may not. The yield gives other tracks a chance to break in before the
    // counter goes down.
    EXPECT_EQ(++inside, 1);
    std::this_thread::yield();
    --inside;
    return KN_OK;
  };
  {
    // What is made in this block is destroyed at its end, before the context is closed. Queue and
    // seam are also declared after the slots, so they go first.
    const KN_BusyContext busy(*graph->context);
    const KN_OperationSlot queue_slot(*graph->context, 3), seam_slot(*graph->context, 2);
    knfeaturecache queue(*tracks_class, 3);
    KN_ClassImage seam(*graph->context);
    KN_ClassImage_Open_Tables(seam, *graph, KN_FTYPE_AREA);
    KN_ClassImage_Open_Attribute_Channel(seam, false);
    KN_TileOutputStore store;
    const KN_FeatureClass described = KN_Class_Describe(*writers_class);

    const auto run = [&](KN_Context& own, int32_t track, KN_TileStatus& tile) {
      // Sends the tiles of one column back to be divided. It throws before anything is written, so
      // a divided tile leaves nothing behind. Locked tiles have to be let through, since they
      // cannot be divided further.
      if (!tile.locked && tile.column == 1) throw KN_STATUS_MEMORY_ESTIMATE;
      const auto [xmin, ymin, xmax, ymax] = tile.extent;
      std::vector<int32_t> shape =
          memory_host::write_shape({Geometry::polygon, {box(xmin, ymin, xmax, ymax, 5)}, true});
      KN_Feature square;
      square.shape = shape.data();
      const auto image = KN_New_Image(own);
      // The tile has to be known to the image before writing, after which `handed_over` is
      // expected to be set on it.
      image->tile_status = &tile;
      KN_ClassImage_Open_Tables(*image, *graph, KN_FTYPE_AREA);
      KN_ClassImage_Add_Feature(*image, described, square);
      KN_ClassImage_Finish_Tables(*image);
      const auto request = KN_New_Request(own);
      KN_Request_Setup(*request, KN_Setup::Areas_Overlay_Planar,
                       {.images = {image.get(), image.get()}, .option = KN_OPTION_UNION});
      KN_Check(Ovproc_Run_Track(request->control, track));
      KN_Request_Load_Refs(*request, KN_Refs::Overlay, KN_OPTION_UNION);
      KN_Write_Areas_Overlay_Planar_SinglePart(*KN_New_Writer(*request, *image, image.get()),
                                               *writers_class);
      EXPECT_TRUE(tile.handed_over);

      // Seam and store are shared by the tracks of this run. The tile level is the attribute, so
      // pieces fall into one group for each level.
      KN_Seam_Add_Piece(seam, store, tile, {square, 1, KN_FTYPE_AREA, {{1, tile.level}}});
      // Without a parentage the square goes to the host although a queue is given. The second add
      // has one and stays in the queue.
      KN_Track_Add_Feature(*tracks_class, square, &queue);
      int32_t parentage[] = {1, 1, 4, 7};
      square.parentage = parentage;
      KN_Track_Add_Feature(*tracks_class, square, &queue);
    };
    KN_TileTree tree(*graph, 3, 4, nullptr, KN_TiledOperation::Areas_Overlay);
    KN_TileTree_Create_Top_Tiles_PRL(tree, {0, 0, 100, 100});
    KN_Tiles_Run_PRL(tracks, tree, KN_TileRules::Area_And_Line_Tracks, {run});

    KN_KeyGroupSet_Flatten_Count(store);
    // Of 16 first tiles the 4 in one column are divided into 4 each, so 12 + 16 = 28 are finished.
    // Each gives one overlaid area, one direct add, one queued add and one seam piece. The pieces
    // come from two levels, hence 2 groups.
    EXPECT_EQ(std::tuple(written.features.size(), numbered.features.size(), queue.features,
                         store.key_groups.size(), store.groups.size()),
              std::tuple(28u, 28u, 28, 28u, 2u));
    for (const auto& [id, feature] : written.features)
      EXPECT_EQ(memory_host::read_shape(feature.shape.data()).parts[0][0].z, 5);
  }
  KN_Check(KN_Context_Close(context));
}

TEST_F(TracksThreads, TwoOperationsReachTheirHostsOneTrackAtATime) {
  // The files of the tracks are opened once for both operations and closed before they are read.
  ASSERT_EQ(KN_LogFile_Open_Tracks(kMostTracks), KN_OK);
  parallel_invoke(2, [](int32_t task) { overlay_on_tracks(task ? 4 : 10); });
  KN_LogFile_Close_Tracks(kMostTracks);
  const std::string log = read("OvprocLogFile");
  for (const char* expected : {" Pop Tile 17 --\n", " Divide Tile 5 --\n", "     Track 10, 2/0\n"})
    EXPECT_NE(log.find(expected), std::string::npos) << expected;

  // Tiles that were divided stand in the logs of their tracks.
  std::string of_tracks;
  for (int32_t track = 1; track <= kMostTracks; ++track)
    of_tracks += read("OvprocLogFile" + std::to_string(track));
  EXPECT_NE(of_tracks.find("Status 2/287\n"), std::string::npos);
  EXPECT_EQ(log.find("Status 2/287\n"), std::string::npos);
}

}  // namespace
