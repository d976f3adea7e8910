/*
 * Runs the overlay of two area classes in its tiled, parallel, chunked and dispatched forms and
 * checks what comes out. A test fills a Scene with boxes, rings or seeded random areas, hands it a
 * Call and compares the written features with results worked out by hand or with those of the
 * untiled form. To see or disturb the work from inside, tests set before_callback on the scene's
 * host, which can count, delay or refuse the library's calls. Where a test runs a Scene more than
 * once, each run starts from an emptied output, while the input features, the watcher and the
 * context carry over.
 */
#include <atomic>
#include <thread>

#include "glenvor/host_data.h"
#include "operations/frame.h"
#include "runtime/engine_state.h"
#include "tests/support/dense_data.h"
#include "tests/support/scratch_user.h"
#include "tests/support/slope.h"
#include "tests/tiling/area_scene.h"
#include "tests/tiling/dense_box.h"

namespace {

constexpr Form kForms[] = {Form::sequential, Form::parallel, Form::chunked};
constexpr double kRoomFor208Segments = 5.1;

// Swapping the two x values mirrors the box, so its ring runs the other way round than an outer
// one.
Part hole(double xmin, double ymin, double xmax, double ymax) {
  return box(xmax, ymin, xmin, ymax);
}

// ---- Worked by hand

TEST(AreaOverlayThreads, JoinsWhatTilesHaveCut) {
  // A square of 60 by 60 with a slot of 20 by 50 cut in from below. The overlay up to y = 60 takes
  // two legs of 20 by 40, so 1600 in two rings; the bridge that remains, 1200 - 200 = 1000, must
  // be one ring although the tile border at x = 50 runs through it.
  const Part notched = {{20, 20}, {20, 80}, {80, 80}, {80, 20}, {60, 20},
                        {60, 70}, {40, 70}, {40, 20}, {20, 20}};
  // Results without a source have no name: the filled holes of the second case come out as "
  // 100/1" and " 400/1". There A1 is 6400 - 500 - 400 = 5500 with its outline and two holes, and
  // B1 keeps 625 - 400 = 225.
  const struct {
    std::vector<Part> input, overlay;
    Call call;
    Drawings expected;
  } cases[] = {
      {{box(10, 10, 90, 90)}, {box(40, 40, 60, 60)}, {}, {"A1 6000/2", "A1+B1 400/1"}},
      {{box(10, 10, 90, 90), hole(20, 20, 30, 30), hole(40, 40, 60, 60)},
       {box(70, 70, 95, 95)},
       {.gaps = KN_OPTION_GAPS_FILL},
       {" 100/1", " 400/1", "A1 5500/3", "A1+B1 400/1", "B1 225/1"}},
      {{notched}, {box(10, 10, 90, 60)}, {{}, KN_OPTION_ERASE}, {"A1 1000/1"}},
      {{notched}, {box(10, 10, 90, 60)}, {{}, KN_OPTION_INTERSECTION}, {"A1+B1 1600/2"}},
      {{notched},
       {box(10, 10, 90, 60)},
       {.type = KN_OPTION_INTERSECTION, .parts = KN_OPTION_PARTS_SINGLE},
       {"A1+B1 800/1", "A1+B1 800/1"}},
      {{box(25, 22, 30, 28)}, {box(20, 20, 80, 30)}, {{}, KN_OPTION_UPDATE}, {"B1 600/1"}},
  };
  for (const auto& [input, overlay, call, expected] : cases) {
    Scene scene;
    scene.put(scene.input, input);
    scene.put(scene.overlay, overlay);
    for (const Form form : kForms) {
      // The chunked function takes no argument for parts, and equals_untiled holds its updates to
      // the full set of sources, unlike those of the other forms.
      const bool only_tiled = call.parts == KN_OPTION_PARTS_SINGLE || call.type == KN_OPTION_UPDATE;
      if (form == Form::chunked && only_tiled) continue;
      EXPECT_EQ(scene.summary(call.in(form)), expected) << call.in(form);
    }
  }
}

TEST(AreaOverlay, ChunksShowTheirOutlinesAndWhatTheyLoadAroundThem) {
  Scene scene;
  scene.put(scene.input, {box(10, 10, 20, 20)});
  scene.put(scene.overlay, {box(70, 70, 90, 90)});
  EXPECT_EQ(scene.summary({Form::chunked}), (Drawings{"A1 100/1", "B1 400/1"}));
  // Start level 2 halves the extent once each way, which makes four outlines. There is no mask
  // among them, since neither box crosses x = 50 or y = 50.
  EXPECT_EQ(scene.tiles.features.size(), 4u);

  scene.put(scene.input, {box(40, 10, 70, 20)});
  ASSERT_EQ(scene.run({Form::chunked}), KN_OK);
  // A mask covers what a chunk loads beyond its own border. The new box from x = 40 to 70 crosses
  // x = 50, so the left chunk has 20 by 10 = 200 outside it and the right one 10 by 10 = 100.
  std::map<int32_t, double> masks;
  for (const auto& [id, feature] : scene.tiles.features)
    if (value_in<int32_t>(feature.rows[0], "ISMASK"))
      masks[value_in<int32_t>(feature.rows[0], "TILENUMBER")] = shape_area(stored_shape(feature));
  EXPECT_EQ(masks, (std::map<int32_t, double>{{1, 200}, {2, 100}}));
}

// The input area makes the first chunk load all there is, also what lies beyond the extent.
TEST(AreaOverlay, ChunksFinishFeaturesOnceAndLeaveOutWhatMissesTheExtent) {
  Scene scene;
  scene.put(scene.input, {box(5, 5, 10, 10), box(80, 80, 95, 95)});
  for (const double x : {15, 40, 60}) scene.put(scene.overlay, {box(x, x, x + 5, x + 5)});
  int runs = 0;
  scene.host.before_callback = [&](const std::string& name) {
    // Stands for one overlay run inside the call. Start level 4 allows many chunks, but once the
    // first has finished the features it loaded, nothing is left for the others.
    runs += name == "Class_HasZM";
    return KN_OK;
  };
  const KN_Mbr extent{0, 0, 50, 50};
  // A1 counts whole, 25 + 225 = 250, though its second box lies outside the extent, while the
  // overlay box at 60 misses the extent and gives no B3.
  EXPECT_EQ(scene.summary({.form = Form::chunked, .start = 4, .extent = &extent}),
            (Drawings{"A1 250/2", "B1 25/1", "B2 25/1"}));
  EXPECT_EQ(runs, 1);
}

// The speck of 0.002 by 0.002 leaves no feature, yet the call must succeed, as summary checks, and
// B1 must still be written.
TEST(AreaOverlay, AChunkMayHoldNothingButASpeck) {
  Scene scene;
  scene.put(scene.input, {box(10, 10, 10.002, 10.002)});
  scene.put(scene.overlay, {box(70, 70, 90, 90)});
  EXPECT_EQ(scene.summary({Form::chunked}), Drawings{"B1 400/1"});
}

TEST(AreaOverlayThreads, CutsAtTheExtent) {
  Scene scene;
  scene.put(scene.input, {box(10, 10, 90, 90)});
  scene.put(scene.overlay, {box(0, 0, 5, 5)});
  // Unlike chunks, tiles clip to the extent: the input box keeps x from 20 to 60 and y from 20 to
  // 90, so 40 by 70 = 2800. The overlay box lies wholly outside and must leave no trace.
  const KN_Mbr extent{20, 20, 60, 100};
  for (const Form form : {Form::sequential, Form::parallel})
    EXPECT_EQ(scene.summary({.form = form, .extent = &extent}), Drawings{"A1 2800/1"});
}

TEST(AreaOverlayThreads, KeepsHeights) {
  Scene scene(true);
  // Height rises from 1 at x = 10 to 9 at x = 90. The borders at x = 50 and y = 50 leave new
  // vertices on the outline, whose heights follow from their neighbours: (1 + 9) / 2 = 5 at x =
  // 50, and 1 or 9 on the level sides.
  scene.put(scene.input, {{{10, 10, 1}, {10, 90, 1}, {90, 90, 9}, {90, 10, 9}, {10, 10, 1}}});
  scene.put(scene.overlay, {box(0, 0, 5, 5, 7)});
  for (const Form form : {Form::sequential, Form::parallel}) {
    for (const KN_OPTION planarity : {KN_OPTION_PLANAR, KN_OPTION_NON_PLANAR}) {
      ASSERT_EQ(scene.run({form, KN_OPTION_ERASE, planarity}), KN_OK);
      EXPECT_EQ(draw(scene.output.features.begin()->second),
                "A1 (10 10 1, 10 50 1, 10 90 1, 50 90 5, 90 90 9, 90 50 9, 90 10 9, 50 10 5)");
    }
  }
}

// ---- Laws

class AreaOverlayLaw : public testing::TestWithParam<Form> {};
INSTANTIATE_TEST_SUITE_P(, AreaOverlayLaw, testing::Values(Form::sequential, Form::chunked));
// The prefix puts Threads into the names of the parallel runs, so a filter on that word takes them
// together with the AreaOverlayThreads tests.
INSTANTIATE_TEST_SUITE_P(Threads, AreaOverlayLaw, testing::Values(Form::parallel));

TEST_P(AreaOverlayLaw, TiledEqualsUntiled) {
  for (const uint32_t seed : dense::seeds(1)) {
    Scene scene;
    scene.scatter(seed, 12);
    if (dense::has_near_misses({&scene.input, &scene.overlay}, kExtent, 4, 0.005)) continue;
    for (uint32_t turn = seed; Call call : all_options(GetParam())) {
      // Each source gets all that it is merged with, which on tracks ends at the tile's border.
      if (call.form == Form::parallel && call.type == KN_OPTION_MERGE &&
          call.planarity == KN_OPTION_NON_PLANAR)
        continue;
      // Every fourth call starts at level 3, with tiles of 25 instead of 50. As turn begins at the
      // seed and steps only for calls that are run, a neighbouring seed gives the deeper start to
      // other options.
      call.start = 2 + (turn++ % 4 == 0);
      EXPECT_TRUE(equals_untiled(scene, call)) << "seed " << seed;
    }
  }
}

TEST_P(AreaOverlayLaw, ScarceMemoryChangesOnlyTheTiling) {
  for (const uint32_t seed : dense::seeds(1)) {
    Scene scene;
    scene.scatter(seed, 6);
    // Six rows of six boxes, 4 wide at a pitch of 3.1, so neighbours overlap by 0.9. They crowd
    // the corner of the extent up to 1 + 15.5 + 4 = 20.5.
    for (int i = 0; i < 36; ++i) {
      const double x = 1 + 3.1 * (i % 6), y = 1 + 3.1 * (i / 6);
      scene.put(i % 2 ? scene.input : scene.overlay, {dense_box(x, y, x + 4, y + 4, 5)});
    }
    scene.inside().memory.allocation_limit = kRoomFor208Segments;
    for (Call call : all_options(GetParam())) {
      if (call.type == KN_OPTION_MERGE || (call.type != KN_OPTION_UNION && seed == 0)) continue;
      // Begins with one tile over the whole extent, so each smaller tile comes from a split. Level
      // 6 allows sides down to 100 / 32 = 3.125.
      call.start = 1;
      call.bottom = 6;
      EXPECT_TRUE(equals_untiled(scene, call)) << "seed " << seed;
      if (call.form != Form::sequential || call.type != KN_OPTION_UNION) continue;
      double covered = 0, smallest = 10000;
      for (const auto& [id, outline] : scene.tiles.features) {
        covered += shape_area(stored_shape(outline));
        smallest = std::min(smallest, shape_area(stored_shape(outline)));
      }
      // The outlines must add up to the extent. An exact comparison works because the sides are
      // 100 halved a few times, which a double holds without rounding. The next check asks for a
      // tile of level 4 or deeper, 100 / 8 = 12.5 a side.
      EXPECT_EQ(covered, 10000);
      EXPECT_LE(smallest, 12.5 * 12.5);
    }
  }
}

// The four tiles cut different pieces off it, which must fit together again.
TEST(AreaOverlayThreads, AnOutlineMayPassCloseToTheCornerOfFourTiles) {
  for (const double steepness : {0.02, 0.2, 0.5}) {
    for (double tolerances = 1; tolerances <= 3; tolerances += 0.25) {
      Scene scene(true);
      const double y = 50 + tolerances * scene.host.params.xy_tolerance;
      // The top edge passes through (50, y): x = 46 is 4 to the west of it and x = 78 is 28 to the
      // east. With y from 1 to 3 tolerances above 50, it just misses the corner where the tiles of
      // start level 2 meet.
      const double west = y - 4 * steepness, east = y + 28 * steepness;
      scene.put(scene.input, {on_slope({{46, west}, {78, east}, {78, 25}, {46, 25}, {46, west}})});
      scene.put(scene.overlay, {on_slope(box(1, 1, 2, 2))});
      for (const Form form : {Form::sequential, Form::parallel}) {
        // The overlay box is far from the input, so an identity keeps the input area whole and the
        // tile borders alone cut it.
        const Call call{form, KN_OPTION_IDENTITY};
        EXPECT_TRUE(equals_untiled(scene, call)) << steepness << ' ' << tolerances;
        // equals_untiled makes the tiled run last, so the output examined here is the tiled one.
        EXPECT_TRUE(lies_on_slope(scene.output)) << steepness << ' ' << tolerances;
      }
    }
  }
}

// The tiles are locked, so they clip both rings to a box on whose border these overlap.
TEST(AreaOverlay, AClippedHoleKeepsItsHeights) {
  Scene scene(true);
  const auto put_sloped = [&](Class& cls, std::vector<Part> rings) {
    for (Part& ring : rings)
      for (memory_host::Vertex& at : ring) at.z = at.x;
    // put gets a copy of the rings and gives the feature its name. The shape is then replaced by
    // one written from the same rings, with its third field set; rbegin finds the new feature as
    // long as ids rise.
    scene.put(cls, rings);
    cls.features.rbegin()->second.shape =
        memory_host::write_shape({Geometry::polygon, std::move(rings), true});
  };
  put_sloped(scene.input, {box(70, 52, 90, 95)});
  put_sloped(scene.overlay,
             {box(10, 55, 85, 90), {{80, 60}, {80, 85}, {20, 85}, {20, 60}, {80, 60}}});
  ASSERT_EQ(scene.run({.form = Form::sequential,
                       .type = KN_OPTION_INTERSECTION,
                       .planarity = KN_OPTION_NON_PLANAR,
                       .start = 3,
                       .bottom = 3}),
            KN_OK);
  // The west side of the input, x = 70, meets the lower side of the hole, y = 60, at (70, 60).
  // Height equals x, so B1 must have 70 there. Without the count, a result that lost this vertex
  // would pass.
  int crossings = 0;
  for (const auto& [id, feature] : scene.output.features) {
    if (value_in<std::string>(feature.rows[0], "name") != "B1") continue;
    for (const Part& ring : stored_shape(feature).parts) {
      for (const memory_host::Vertex& at : ring) {
        if (std::abs(at.x - 70) > 0.01 || std::abs(at.y - 60) > 0.01) continue;
        ++crossings;
        EXPECT_NEAR(at.z, 70, 0.01);
      }
    }
  }
  EXPECT_GT(crossings, 0);
}

// Of the results of a non-planar clip, to within a unit; a missing one is 0.
std::set<long> heights_of_clip(Scene& scene, Form form, int32_t bottom) {
  // Start level 3 gives tiles of 25 by 25. With a bottom of 3 they are locked, with 5 they may
  // split twice more.
  EXPECT_EQ(scene.run({form, KN_OPTION_CLIP, KN_OPTION_NON_PLANAR, KN_OPTION_GAPS_KEEP,
                       KN_OPTION_PARTS_MULTI, 3, bottom}),
            KN_OK);
  // 0 can stand for a missing height because the areas given to this helper have heights of 7 and
  // more.
  std::set<long> heights;
  for (const auto& [id, feature] : scene.output.features)
    for (const Part& ring : stored_shape(feature).parts)
      for (const memory_host::Vertex& at : ring)
        heights.insert(at.z == memory_host::kNoValue ? 0 : std::lround(at.z));
  return heights;
}

TEST(AreaOverlay, AnEdgeWithoutHeightsGainsThemOnlyFromAFlatArea) {
  // In the second case the area is level at 7 within the first tile but rises to 90 further east,
  // so corners of the clip inside it stay without height and only crossings with its outline get
  // 7. In the third, the clip's edge at y = 45 crosses x = 50 midway between area vertices of 10
  // and 50; the new vertex must stay at 0 and not take 30.
  const struct {
    const char* what;
    Part input, overlay;
    std::set<long> heights;
  } cases[] = {
      {"flat, with all its vertices in other tiles", box(2, 2, 98, 98, 7), box(1, 40, 60, 45), {7}},
      {"flat in one tile alone",
       {{5, 5, 7}, {5, 20, 7}, {40, 20, 7}, {95, 20, 90}, {95, 5, 90}, {40, 5, 7}, {5, 5, 7}},
       box(10, 10, 15, 22),
       {0, 7}},
      {"across a border, between two vertices of the area",
       {{30, 45, 10}, {45, 70, 10}, {70, 45, 50}, {45, 30, 50}, {30, 45, 10}},
       box(30, 20, 70, 45),
       {0, 10, 50}},
  };
  for (const auto& [what, input, overlay, heights] : cases) {
    Scene scene(true);
    scene.input.add({Geometry::polygon, {input}, true});
    scene.overlay.add({Geometry::polygon, {overlay}});
    for (const int32_t bottom : {3, 5})
      EXPECT_EQ(heights_of_clip(scene, Form::sequential, bottom), heights) << what << bottom;
  }
}

// The clip lies wholly inside the input, so no vertex or side of the input is left in the result.
// The 7 has to come from the area as a whole, in one run as well as in tiles.
TEST(AreaOverlay, AFlatAreaKeepsItsHeightWhereNoVertexIsLeft) {
  Scene scene(true);
  scene.input.add({Geometry::polygon, {box(2, 2, 98, 98, 7)}, true});
  scene.overlay.add({Geometry::polygon, {box(10, 40, 60, 45)}});
  for (const Form form : {Form::untiled, Form::sequential})
    EXPECT_EQ(heights_of_clip(scene, form, 3), std::set<long>{7});
}

TEST(AreaOverlayThreads, TracksChangeNothing) {
  Scene scene(true);
  scene.scatter(7, 12);
  const int32_t counts[] = {4, 8, 10};
  for (std::size_t turn = 0; Call call : all_options(Form::parallel)) {
    if (call.type != KN_OPTION_UNION && call.type != KN_OPTION_UPDATE) continue;
    call.start = 3;
    // Holds the stored shape words as well as the drawing, so shapes must agree bit by bit. A
    // multiset ignores the order in which tracks write but still counts equal features.
    std::multiset<std::pair<std::vector<int32_t>, std::string>> on_one_track;
    ++turn;
    // The options come in threes, so turn % 3 would tie each kind to one count. Adding turn / 3
    // shifts it: turns 1, 4, 7 and 10 get 8, 10, 4 and 8 tracks. The run on one track comes first
    // and sets what the other must equal.
    for (const int32_t tracks : {1, counts[(turn + turn / 3) % std::size(counts)]}) {
      call.tracks = tracks;
      ASSERT_EQ(scene.run(call), KN_OK);
      decltype(on_one_track) features;
      for (const auto& [id, feature] : scene.output.features)
        features.emplace(feature.shape, draw(feature));
      if (tracks == 1) on_one_track = features;
      EXPECT_TRUE(features == on_one_track) << call << " on " << tracks;
    }
  }
}

// Two contexts work at once, and neither host is ever entered twice or asked for input by a track.
TEST(AreaOverlayThreads, CallsTheHostOneAtATime) {
  Scene scenes[2];
  // Declared after the scenes, so the threads are joined before the scenes are destroyed.
  std::vector<std::jthread> threads;
  for (Scene& scene : scenes) {
    scene.scatter(3, 15);
    threads.emplace_back([&scene] {
      std::atomic<int> inside = 0;
      // caller is taken while the lambda is made, on the thread that starts the run; asked for
      // inside the callback, it would be the id of whichever thread calls.
      scene.host.before_callback = [&,
                                    caller = std::this_thread::get_id()](const std::string& name) {
        EXPECT_EQ(++inside, 1);
        if (std::this_thread::get_id() != caller) {
          EXPECT_TRUE(name == "Class_HasZM" || name == "Fid_Get_New" ||
                      name == "Class_Add_Feature");
        }
        // Staying inside a little longer gives another thread the chance to enter too, which the
        // counter would show.
        std::this_thread::yield();
        --inside;
        return KN_OK;
      };
      for (const KN_OPTION parts : {KN_OPTION_PARTS_MULTI, KN_OPTION_PARTS_SINGLE}) {
        EXPECT_EQ(scene.run({.form = Form::parallel,
                             .gaps = KN_OPTION_GAPS_FILL,
                             .parts = parts,
                             .start = 3,
                             .tracks = 8}),
                  KN_OK);
      }
    });
  }
}

TEST(AreaOverlayThreads, QueuedResultsComeAtTheEnd) {
  Scene scene;
  scene.scatter(3, 15);
  const Drawings expected = scene.summary({Form::parallel, KN_OPTION_INTERSECTION});
  std::string events;
  scene.host.before_callback = [&](const std::string& name) {
    // The watcher is off while run closes the classes, so the string ends with the overlay's own
    // last step. Two results must end it in "?+?+".
    events += name == "Fid_Get_New" ? '?' : name == "Class_Add_Feature" ? '+' : '.';
    return KN_OK;
  };
  EXPECT_EQ(scene.summary({Form::parallel, KN_OPTION_INTERSECTION_QUEUED}), expected);
  std::string drain;
  for (std::size_t i = 0; i < expected.size(); ++i) drain += "?+";
  EXPECT_TRUE(events.ends_with(drain)) << events;
}

// ---- Failures

TEST(AreaOverlayThreads, RefusesBadArgumentsAndClosesTheInput) {
  // Fields not named keep the defaults of Call: a start of 5 is thus deeper than the bottom of 4,
  // and KN_OPTION_UNION is an option of another kind than parts.
  const struct {
    Call call;
    KN_Status expected;
  } cases[] = {
      {{.form = Form::sequential, .extent = nullptr}, {2, 264}},
      {{.form = Form::parallel, .extent = nullptr}, {2, 264}},
      {{.form = Form::chunked, .extent = nullptr}, {2, 264}},
      {{.form = Form::sequential, .start = 5}, {2, 169}},
      {{.form = Form::chunked, .type = KN_OPTION_INTERSECTION_QUEUED}, {2, 96}},
      {{.form = Form::parallel, .parts = KN_OPTION_UNION}, {2, 99}},
      {{.form = Form::parallel, .tracks = 3}, {-1, -1}},
      {{.form = Form::parallel, .overlap = KN_OVERLAP_HEAVY}, {2, 345}},
  };
  Scene scene;
  scene.scatter(1, 6);
  for (const auto& [call, expected] : cases) {
    EXPECT_EQ(scene.run(call), expected) << call;
    // The refusing call must itself close three of the four classes that run opened; run closes
    // the remaining one after counting it.
    EXPECT_EQ(scene.left_open, 1);
    EXPECT_TRUE(scene.output.features.empty());
  }
}

// Each call of the host fails in turn, once or for good, also with codes that ask for a split.
TEST_P(AreaOverlayLaw, EveryCallEnds) {
  Scene scene;
  scene.put(scene.input, {box(10, 10, 70, 40), hole(45, 20, 55, 30)});
  scene.put(scene.input, {box(10, 60, 20, 70)});
  scene.put(scene.overlay, {box(15, 35, 30, 65)});
  const Call call{.form = GetParam(), .gaps = KN_OPTION_GAPS_FILL};
  std::map<std::string, int> counts;
  // A first run without failures counts how often each host function is called; the loops below
  // then refuse those calls by number.
  scene.host.before_callback = [&](const std::string& name) { return ++counts[name], KN_OK; };
  const Drawings expected = scene.summary(call);

  const int32_t codes[] = {77, 2, 150, 227, 254};
  for (int turn = 0; const auto& [failing, count] : counts) {
    if (failing == "Feature_Free" || failing == "Area_Delete_Feature_Iterator") continue;
    for (int first = 1; first <= count; ++first) {
      for (const bool for_good : {false, true}) {
        // The number of codes is odd, so five successive calls bring each code to both kinds of
        // failure: 77 once, 2 for good, 150 once and so on.
        const KN_Status refusal{7, codes[turn++ % std::size(codes)]};
        int calls = 0;
        scene.host.before_callback = [&, &failing = failing](const std::string& name) {
          if (name != failing) return KN_OK;
          return ++calls == first || (for_good && calls > first) ? refusal : KN_OK;
        };
        SCOPED_TRACE(failing + ' ' + std::to_string(first) + ' ' + std::to_string(refusal.code));
        const KN_Status status = scene.run(call);
        const Drawings written = scene.written();
        // A failed call may have written part of the result, but no wrong or doubled feature.
        // includes needs both lists sorted, which written sees to.
        EXPECT_TRUE(std::ranges::includes(expected, written));
        if (status.ok()) {
          // 77 must reach the caller. The other codes may be overcome, but a call that then
          // reports success must have written the whole result.
          EXPECT_NE(refusal.code, 77);
          EXPECT_EQ(written, expected);
        } else if (refusal.code == 77) {
          EXPECT_EQ(status.code, 77);
        }
        // Whatever the outcome, nothing may stay on loan or marked as active, since the next turn
        // uses the same context.
        EXPECT_EQ(scene.host.open_iterators() + scene.host.lent_features(), 0u);
        const KN_Context& context = scene.inside();
        EXPECT_EQ(std::ranges::count(context.channels.slots, nullptr), 5);
        EXPECT_FALSE(context.memory.cache || context.busy);
        EXPECT_EQ(KN_EngineState_Get().active_operations, 0);
      }
    }
  }
  scene.host.before_callback = nullptr;
  EXPECT_EQ(scene.summary(call), expected);
}

TEST(AreaOverlayThreads, TheDrainAndTileEventsHaveStatusesOfTheirOwn) {
  Scene scene;
  scene.put(scene.input, {box(10, 10, 90, 90)});
  scene.put(scene.overlay, {box(40, 40, 60, 60)});
  scene.host.before_callback = [](const std::string& name) {
    return name == "Class_Add_Feature" ? KN_Status{7, 77} : KN_OK;
  };
  // The host's 77 does not get through: a refusal while the queue is written out comes back as a
  // status of the drain.
  EXPECT_EQ(scene.run({Form::parallel, KN_OPTION_INTERSECTION_QUEUED}),
            (KN_Status{2, KN_STATUS_AREA_DRAIN}));
  KN_Engine_Register_CB_Graph_Output_Tile_Info(scene.context, [](auto...) {
    return KN_Status{7, 77};
  });
  // run puts the watcher back, so adding features is still refused here, yet the status of the
  // tile event must be the one returned.
  for (const Form form : kForms)
    EXPECT_EQ(scene.run({form}), (KN_Status{2, KN_STATUS_NO_CURRENT_TILE}));
}

TEST_P(AreaOverlayLaw, AnInterruptIsNoticedInSmallTiles) {
  Scene scene;
  for (int i = 0; i < 64; ++i) {  // something to do in each of them
    // Cells of 12.5 match the 8 by 8 tiles of start level 4, and the boxes stay at least 1 away
    // from the cell's edge, so none reaches into the next tile.
    const double x = 12.5 * (i % 8), y = 12.5 * (i / 8);
    scene.put(scene.input, {box(x + 1, y + 1, x + 9, y + 9)});
    scene.put(scene.overlay, {box(x + 2, y + 2, x + 8, y + 8)});
  }
  KN_Engine_Register_CB_Interrupt_Call(scene.context, [](auto...) { return KN_Status{7, 77}; });
  scene.host.before_callback = [](const std::string& name) {
    if (name == "Class_HasZM") std::this_thread::sleep_for(std::chrono::milliseconds(10));
    return KN_OK;
  };
  EXPECT_EQ(scene.run({.form = GetParam(), .start = 4}).code, 77);
}

// ---- The dispatcher

TEST(AreaOverlayThreads, TheDispatcherKeepsHeapsAndSomeOptionsInSequence) {
  const struct {
    int squares, factor;
    KN_OPTION gaps, parts;
    bool in_sequence;
  } cases[] = {{300, 100, KN_OPTION_GAPS_KEEP, KN_OPTION_PARTS_MULTI, false},
               {1500, 100, KN_OPTION_GAPS_KEEP, KN_OPTION_PARTS_MULTI, true},
               {3, 50, KN_OPTION_GAPS_KEEP, KN_OPTION_PARTS_MULTI, true},
               {3, 100, KN_OPTION_GAPS_FILL, KN_OPTION_PARTS_MULTI, true},
               {3, 100, KN_OPTION_GAPS_KEEP, KN_OPTION_PARTS_SINGLE, true}};
  for (const auto& [squares, factor, gaps, parts, in_sequence] : cases) {
    Scene scene;
    for (int i = 0; i < squares; ++i) {
      // Pairs stand 2 apart and a pair is 1.5 wide, so each overlay square meets its own partner
      // alone and the intersection has one feature per pair.
      const double x = 2 * (i % 40), y = 2 * (i / 40);
      scene.put(scene.input, {box(x, y, x + 1, y + 1)});
      scene.put(scene.overlay, {box(x + 0.5, y, x + 1.5, y + 1)});
    }
    scene.inside().settings.parallel_factor = factor;
    EXPECT_EQ(scene.run({Form::dispatched, KN_OPTION_INTERSECTION, KN_OPTION_PLANAR, gaps, parts}),
              KN_OK);
    EXPECT_EQ(std::ssize(scene.output.features), squares);
    // The outlines tell which way was taken: the sequential form writes its four tiles of start
    // level 2, the parallel one none.
    EXPECT_EQ(scene.tiles.features.size(), in_sequence ? 4u : 0u) << squares;
  }

  Scene empty;
  empty.inside().settings.parallel_factor = 100;
  EXPECT_EQ(empty.run({Form::dispatched}), (KN_Status{2, KN_STATUS_NOTHING_TO_MEASURE}));
  // This refusal closes none of the classes, unlike those for bad arguments.
  EXPECT_EQ(empty.left_open, 4);
}

using LoggedAreaOverlayThreads = ScratchUser;

TEST_F(LoggedAreaOverlayThreads, TheUsersSettingSendsACallToTheTracks) {
  set("LogFile", "1");
  set("Parallel", "1");
  KN_EngineState_Get().log_switch_read = false;
  testing::internal::CaptureStdout();
  {
    // The scene has a block of its own, so its context is closed and the engine stopped before the
    // log is read.
    Scene scene(true);
    scene.scatter(3, 15);
    EXPECT_EQ(scene.run({.form = Form::dispatched, .start = 3}), KN_OK);
  }
  testing::internal::GetCapturedStdout();
  KN_EngineState_Get().log_switch_read = false;
  const std::string log = read("OvprocLogFile");
  for (const char* expected : {"\nUsing parallel...\n", "  -- Overlay ClassHasZ 1 ClassHasM 0\n",
                               "     File 4, 2/0\n", "\n== Output ====="})
    EXPECT_NE(log.find(expected), std::string::npos) << expected;
  EXPECT_NE(read("OvprocLogFile4").find("  Units     Dissolves\n"), std::string::npos);
}

// ---- Oversized areas

TEST(AreaOverlay, SubdividesAnAreaForATrack) {
  Scene scene;
  scene.put(scene.input, {dense_box(10, 10, 90, 90, 10)});
  KN_Feature area;
  // Points into the bytes that the input feature owns, so that feature must stay as it is during
  // the call.
  area.shape = scene.input.features.begin()->second.shape.data();
  KN_Class* output = nullptr;
  ASSERT_EQ(KN_Class_Open(scene.graph, scene.output.name, &output), KN_OK);
  // Held to the end of the test, as the subdivision is called here on its own and not from within
  // an overlay.
  const KN_OperationSlot taken(scene.inside());
  EXPECT_EQ(KN_Areas_Subdivide_For_Size_DoArea_PRL(&area, 20, output, KN_OPTION_DEFAULT, nullptr, 2,
                                                   2, nullptr),
            KN_OK);
  // An area of 80 by 80 halved each way gives four pieces of 40 by 40 = 1600. They have no source,
  // hence the space where names would stand.
  EXPECT_EQ(scene.written(), Drawings(4, " 1600/1"));
  EXPECT_EQ(scene.inside().output.parallel_features, 4);
}

}  // namespace
