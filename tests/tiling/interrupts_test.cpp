// A host that refuses to go on once, wherever it is asked, ends the operation. Work that is
// divided, or begun again in another way, must not take the refusal for a failure of its own.

#include <functional>

#include "glenvor/relate.h"
#include "runtime/poll_interval.h"
#include "tests/tiling/region_scene.h"
#include "tiling/batched_overlay.h"

namespace {

constexpr KN_OPTION kClip = KN_OPTION_CLIP, kIntersection = KN_OPTION_INTERSECTION;
constexpr KN_OPTION kIdentity = KN_OPTION_IDENTITY, kDefault = KN_OPTION_DEFAULT;
constexpr KN_OPTION kPlanar = KN_OPTION_PLANAR, kNonPlanar = KN_OPTION_NON_PLANAR;
constexpr const KN_Mbr* kExtent = &RegionScene::kExtent;
// The track count doubles as a switch: the helpers below make the parallel call when it is not
// zero and the sequential call when it is 0.
constexpr int32_t kTracks = 4, kTop = 2, kBottom = 3;

// Opened anew for each call, since a failure closes some.
struct Classes {
  // The test gets these from the scene for one run and must not keep them, because closing the
  // graph's classes ends their use. The first five are sources, the last three receive results.
  KN_Class *areas, *zones, *lines, *roads, *points;
  KN_Class *new_areas, *new_lines, *new_points;
};

// Reduces calls with different arguments and results to one shape, a status from a set of open
// classes, so that a single loop can judge them. The name appears in the messages of failed
// checks.
struct Operation {
  const char* name;
  std::function<KN_Status(const Classes& of)> run;
};

KN_Status areas_with_areas(const Classes& of, int32_t tracks, KN_OPTION type) {
  if (tracks)
    return KN_Areas_Overlay_With_Areas_Tiled_PRL(tracks, kExtent, of.areas, of.zones, of.new_areas,
                                                 nullptr, type, kDefault, kDefault, kDefault, kTop,
                                                 kBottom, KN_OVERLAP_NONE, nullptr);
  return KN_Areas_Overlay_With_Areas_Tiled_SEQ(kExtent, of.areas, of.zones, of.new_areas, nullptr,
                                               type, kDefault, kDefault, kDefault, kTop, kBottom,
                                               nullptr);
}

// Planarity is left to the caller because the table pairs planar with identity, and non-planar
// with clip or intersection. As with areas, a track count of 0 selects the sequential form.
KN_Status lines_with_areas(const Classes& of, int32_t tracks, KN_OPTION type, KN_OPTION planarity) {
  if (tracks)
    return KN_Lines_Overlay_With_Areas_Tiled_PRL(tracks, kExtent, of.lines, of.zones, of.new_lines,
                                                 nullptr, type, planarity, kDefault, kTop, kBottom,
                                                 nullptr);
  return KN_Lines_Overlay_With_Areas_Tiled_SEQ(kExtent, of.lines, of.zones, of.new_lines, nullptr,
                                               type, planarity, kDefault, kTop, kBottom, nullptr);
}

KN_Status points_with_areas(const Classes& of, int32_t tracks, KN_OPTION type) {
  if (tracks)
    return KN_Points_Overlay_With_Areas_Tiled_PRL(tracks, kExtent, of.points, of.zones,
                                                  of.new_points, nullptr, type, kDefault, kDefault,
                                                  kTop, kBottom, nullptr);
  return KN_Points_Overlay_With_Areas_Tiled_SEQ(kExtent, of.points, of.zones, of.new_points,
                                                nullptr, type, kDefault, kDefault, kTop, kBottom,
                                                nullptr);
}

// A new operation needs just an entry here. Entries may write to any class of the scene, as the
// test restores their contents before each run, so their order does not matter.
const Operation kOperations[] = {
    {"areas in tiles", [](const auto& of) { return areas_with_areas(of, 0, kIdentity); }},
    {"areas on tracks", [](const auto& of) { return areas_with_areas(of, kTracks, kIdentity); }},
    {"areas in chunks",
     [](const auto& of) {
       return KN_Areas_Overlay_With_Areas_Chunked(kExtent, of.areas, of.zones, of.new_areas,
                                                  nullptr, kIdentity, kDefault, kDefault, kTop,
                                                  kBottom, nullptr);
     }},
    {"a clip in batches",
     [](const auto& of) {
       // The batched clips take their classes by reference and return a result that holds more
       // than a status. The other members are dropped, since the test compares the status alone.
       return KN_Areas_Clip_With_Areas_Batched_SEQ(kExtent, *of.areas, *of.zones, *of.new_areas,
                                                   kDefault)
           .status;
     }},
    {"a clip in waves",
     [](const auto& of) {
       return KN_Areas_Clip_With_Areas_Batched_PRL(kExtent, *of.areas, *of.zones, *of.new_areas,
                                                   kDefault)
           .status;
     }},
    {"lines with areas",
     [](const auto& of) { return lines_with_areas(of, 0, kIdentity, kPlanar); }},
    {"lines with areas on tracks",
     [](const auto& of) { return lines_with_areas(of, kTracks, kIdentity, kPlanar); }},
    {"lines clipped in batches",
     [](const auto& of) { return lines_with_areas(of, 0, kClip, kNonPlanar); }},
    {"lines in batches",
     [](const auto& of) { return lines_with_areas(of, 0, kIntersection, kNonPlanar); }},
    {"lines in batches on tracks",
     [](const auto& of) { return lines_with_areas(of, kTracks, kClip, kNonPlanar); }},
    {"points with areas", [](const auto& of) { return points_with_areas(of, 0, kIdentity); }},
    {"points with areas on tracks",
     [](const auto& of) { return points_with_areas(of, kTracks, kIdentity); }},
    {"points in batches on tracks",
     [](const auto& of) { return points_with_areas(of, kTracks, kIntersection); }},
    {"lines with lines",
     [](const auto& of) {
       return KN_Lines_Overlay_With_Lines_Tiled(kExtent, of.lines, of.roads, of.new_lines,
                                                of.new_points, nullptr, kIdentity, kDefault,
                                                kDefault, kTop, kBottom, nullptr);
     }},
    {"points with lines",
     [](const auto& of) {
       return KN_Points_Overlay_With_Lines_Tiled(kExtent, of.points, of.lines, of.new_points,
                                                 nullptr, kIdentity, kDefault, kDefault, kTop,
                                                 kBottom, nullptr);
     }},
    {"a dissolve",
     [](const auto& of) {
       return KN_Areas_Dissolve_Tiled(kExtent, of.areas, of.new_areas, nullptr, kDefault, kDefault,
                                      kTop, kBottom, nullptr);
     }},
    {"a subdivision",
     [](const auto& of) {
       return KN_Areas_Subdivide_With_Tiles(kExtent, 3, of.areas, of.new_areas, nullptr, kDefault,
                                            kTop, kBottom, nullptr);
     }},
    {"an integration in tiles",
     [](const auto& of) {
       // Integration takes a graph instead of classes, so it is reached through one of the open
       // classes. It may change the sources themselves, which is one reason why the test restores
       // more than the output classes.
       return KN_Graph_Integrate_Tiled(kExtent, of.areas->graph, nullptr, kTop, kBottom, nullptr);
     }},
    {"an integration in chunks",
     [](const auto& of) {
       return KN_Graph_Integrate_Chunked(kExtent, of.areas->graph, nullptr, kTop, kBottom, nullptr);
     }},
    {"arcs in chunks",
     [](const auto& of) {
       return KN_Graph_Integrate_And_Get_Arcs_Chunked(kExtent, of.areas->graph, of.new_lines,
                                                      nullptr, kTop, kBottom, nullptr);
     }},
    {"labeled areas",
     [](const auto& of) {
       // The points serve as labels here. Replace mode can delete labels, so a run may leave fewer
       // points than it found.
       return KN_Labeled_Areas_Create_From_Lines_Tiled(
           kExtent, of.new_areas, of.lines, of.points, nullptr, KN_OPTION_CREATE_AREAS,
           KN_OPTION_MODE_REPLACE, kTop, kBottom, nullptr);
     }},
    {"a relate in chunks",
     [](const auto& of) {
       return KN_Graph_Line_Relate_Area_Chunked(of.lines, nullptr, KN_OPTION_RELATE_CROSSES,
                                                nullptr, kTop, kBottom, nullptr);
     }},
};

// Changes a global setting for the length of one test. The destructor puts the old value back, so
// tests that run later in the same process do not inherit it.
class InterruptsThreads : public testing::Test {
 protected:
  ~InterruptsThreads() override { KN_PollInterval = interval_; }

  RegionScene scene;
  // These references are initialised from the host inside the scene, so the scene must stay
  // declared above them. The numbers follow the kind of shape stored: 3 for lines, 1 for areas, 5
  // for points.
  Class &roads = scene.host.add_class("roads", 3), &zones = scene.host.add_class("zones", 1);
  Class& new_lines = scene.host.add_class("new lines", 3);
  Class& new_points = scene.host.add_class("new points", 5);

 private:
  // The exchange sets -1 and hands back the former value in one step, so there is no moment at
  // which the old value could be lost before it is saved.
  const int64_t interval_ = std::exchange(KN_PollInterval, -1);
};

// Runs each operation again and again, refusing one poll later or a few polls later each time,
// until a run finishes before its refusal comes due. Every run starts from the same data.
TEST_F(InterruptsThreads, ASingleRefusalEndsEveryOperation) {
  static constexpr KN_Status kRefusal{7, 77};
  // Each round makes shapes that meet, so that the overlays have work to do. For x = 90 the area
  // spans 90 to 120 and the zone 95 to 125, they share y from 80 to 110, and the point at (100,
  // 100) lies in both.
  for (const double x : {20, 90, 140}) {
    add(scene.input, "area", Geometry::polygon, {box(x, 80, x + 30, 120)});
    add(zones, "zone", Geometry::polygon, {box(x + 5, 60, x + 35, 110)});
    add(scene.lines, "line", Geometry::polyline, {box(x - 5, 70, x + 15, 130)});
    add(roads, "road", Geometry::polyline, {{{x, 60}, {x + 30, 130}}});
    add(scene.labels, "point", Geometry::point, {{{x + 10, 100}}});
  }
  Class* const stored[] = {&scene.input,  &zones,        &scene.lines, &roads,
                           &scene.labels, &scene.output, &new_lines,   &new_points};
  // These are copies by value. Restoring assigns them back through the pointers, so the addresses
  // of the stored classes stay the same and the references in the fixture remain good.
  std::vector<Class> originals;
  for (const Class* cls : stored) originals.push_back(*cls);

  // Static, because the callback below must be a lambda without captures to convert to a plain
  // function pointer.
  static int polls, refused;
  // Exactly one poll of a run is refused, since the count passes the chosen number once. Later
  // polls are answered with yes, so an operation that swallows the refusal and tries again would
  // succeed and be found out.
  KN_Engine_Register_CB_Interrupt_Call(&scene.inside(),
                                       [](void*) { return ++polls == refused ? kRefusal : KN_OK; });
  for (const Operation& operation : kOperations) {
    // Steps by one up to 8, then by about an eighth: 8, 10, 12, 14, 16, 19. Early polls are thus
    // refused one by one, while operations that poll very often still finish in a reasonable
    // number of runs.
    for (refused = 1;; refused += 1 + refused / 8) {
      // Must come before the classes are opened, since the run before may have stopped halfway and
      // left partial results or altered sources.
      for (std::size_t i = 0; i < originals.size(); ++i) *stored[i] = originals[i];
      const Classes classes{scene.open(scene.input),  scene.open(zones),
                            scene.open(scene.lines),  scene.open(roads),
                            scene.open(scene.labels), scene.open(scene.output),
                            scene.open(new_lines),    scene.open(new_points)};
      // Reset after opening, so that the number of the refused poll is counted from the start of
      // the operation itself.
      polls = 0;
      const KN_Status status = operation.run(classes);
      SCOPED_TRACE(testing::Message() << operation.name << ", poll " << refused << " of " << polls);
      // Closes whatever the operation has left open. It must succeed after a refusal too, or the
      // next round could not open the classes afresh.
      ASSERT_EQ(KN_Graph_CloseAllClasses(scene.graph), KN_OK);
      // With refusal 12 and a run of 9 polls nothing was refused, so the code must be 0. With 12
      // polls or more the host's own code 7 must come back, neither replaced by another error nor
      // turned into success.
      ASSERT_EQ(status.code, polls < refused ? 0 : kRefusal.code);
      if (polls < refused) break;
    }
    // The loop ends at the first number that is not reached, so a value above 5 proves at least
    // five polls. An operation that never polls would leave at 1 and otherwise pass without
    // testing anything.
    EXPECT_GT(refused, 5) << operation.name;
  }
}

}  // namespace
