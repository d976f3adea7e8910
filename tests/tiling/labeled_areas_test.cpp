/*
 * Builds areas from lines and labels, once without tiles and then at several tile levels, and
 * demands the same areas, names and links. A scene holds the classes of an in-memory host;
 * creating resets its counters and hooks the host's callbacks, and reading the areas afterwards
 * checks those counters and the links before it returns sizes by name. Reading therefore belongs
 * directly after a creation. Further tests cover values carried across borders, update mode, stops
 * halfway, logging, the order of argument checks and host failures.
 */
#include "runtime/poll_interval.h"
#include "tests/support/scratch_user.h"
#include "tests/support/slope.h"
#include "tests/tiling/region_scene.h"

namespace {

using memory_host::Vertex;

// Adds to the region scene what labels need: names, a choice of level and mode, and counters
// filled by the host's callbacks. The flags kept from the last creation tell the checks what may
// be demanded of its result.
struct LabelScene : RegionScene {
  // Labels are named by the id before theirs, so in a new scene they become "a", "b", "c" in the
  // order given. Tests rely on this when they look areas up by name.
  void put(const std::vector<Part>& parts, const std::vector<Vertex>& points) {
    for (const Part& part : parts) add(lines, "", Geometry::polyline, {part});
    for (const Vertex& at : points)
      add(labels, std::string(1, char('a' + labels.last_id)), Geometry::point, {{at}});
  }

  // Level 0 is the untiled form.
  KN_Status create(int32_t level, KN_OPTION mode = KN_OPTION_MODE_REPLACE) {
    // Remembered for the checks in areas(). The untiled form in update mode is the one combination
    // whose links are not checked.
    replaces = mode == KN_OPTION_MODE_REPLACE;
    links_labels = replaces || level > 0;
    updates = questions = 0;
    // Counts feature updates and questions, and refuses the question whose number is chosen.
    // Counting starts at 1, so the default of 0 refuses none. Installing it anew with each
    // creation is harmless, as it reads the members at the time of the call.
    host.before_callback = [this](const std::string& callback) {
      updates += callback == "Class_Update_Feature";
      if (callback != "Interrupt_Call") return KN_OK;
      return ++questions == refused ? KN_Status{7, 77} : KN_OK;
    };
    if (level == 0) {
      return KN_Labeled_Areas_Create_From_Lines(nullptr, open(output), open(lines), open(labels),
                                                KN_OPTION_CREATE_AREAS, mode);
    }
    return KN_Labeled_Areas_Create_From_Lines_Tiled(
        &extent, open(output), open(lines), open(labels), open(tiles), KN_OPTION_CREATE_AREAS, mode,
        level, 6, nullptr);
  }

  // The size of each area under the names of its rows. The labels that are left must be those.
  std::map<std::string, std::vector<double>> areas() {
    std::map<std::string, std::vector<double>> sizes;
    // Collects for each area id the names of the labels that point to it, in the order of label
    // ids. The names in an area's rows must form the same string, so a row that is lost, doubled
    // or out of order shows.
    std::map<int64_t, std::string> pointing;
    for (const auto& [id, label] : labels.features)
      pointing[label.related_id] += value_in<std::string>(label.rows.at(0), "name");
    for (const auto& [id, area] : output.features) {
      std::string names;
      for (const memory_host::Row& row : area.rows) names += value_in<std::string>(row, "name");
      EXPECT_TRUE(names == pointing[id] || !links_labels) << names << ", " << pointing[id];
      // Entries are removed as their areas are met. What remains after the loop belongs to labels
      // that point to an area that does not exist.
      pointing.erase(id);
      sizes[names].push_back(shape_area(stored_shape(area)));
      std::ranges::sort(sizes[names]);
    }
    EXPECT_TRUE(pointing.empty() || !links_labels);
    // In replace mode the number of updates must equal the number of labels left. A label on a
    // border that was written once for each tile would make it too high.
    EXPECT_TRUE(updates == std::ssize(labels.features) || !replaces);
    return sizes;
  }

  // Tells whether a label is so near a line that rounding could put it on either side. Random
  // scenes of that kind have no single right answer.
  bool has_label_beside_line() const {
    constexpr double kBeside = 0.005;
    for (const auto& [id, label] : labels.features)
      for (const auto& [line_id, line] : lines.features)
        if (dense::distance(stored_shape(label).parts[0][0], stored_shape(line)) < kBeside)
          return true;
    return false;
  }

  // Lines that cross at flat angles leave specks between them, of which one form may close some.
  // Both lists ascend.
  static void drop_extra_specks(std::vector<double>& sizes, const std::vector<double>& others) {
    while (sizes.size() > others.size() && sizes[0] < 0.05) sizes.erase(sizes.begin());
  }

  // In replace mode each level works on the areas that the one before has left.
  void expect_as_untiled(KN_OPTION mode = KN_OPTION_MODE_REPLACE) {
    const Class all_labels = labels, old_areas = output;
    ASSERT_EQ(create(0, mode), KN_OK);
    const auto expected = areas();
    for (const int32_t level : {1, 2, 3, 4}) {
      SCOPED_TRACE(testing::Message() << "level " << level);
      labels = all_labels;
      if (!replaces) output = old_areas;
      ASSERT_EQ(create(level, mode), KN_OK);
      auto found = areas();
      ASSERT_EQ(found.size(), expected.size());
      // Copies the sizes on purpose: specks dropped for one level must not be missing from the
      // measure for the next. Trimming runs both ways because either form may have the extra
      // speck, and it touches just the longer list.
      for (auto [names, sizes] : expected) {
        drop_extra_specks(sizes, found[names]);
        drop_extra_specks(found[names], sizes);
        expect_alike(found[names], sizes, 0.5);
      }
    }
  }

  KN_Mbr extent = kExtent;
  bool replaces = true, links_labels = true;
  int updates = 0, questions = 0;
  int refused = 0;  // the number of the question whether to go on that is answered with no
};

// The line at y = 50 halves the large box into two faces of 100 by 30, hence 3000 each. The small
// box is 9.95 by 10, hence 99.5. Labels "c" and "e" lie in no face and must be gone. Level 2 cuts
// the extent into four tiles.
TEST(TiledLabeledAreas, LabelsTheFacesAndDeletesLabelsOfTheOutside) {
  LabelScene scene;
  scene.put({box(50, 20, 150, 80), {{50, 50}, {150, 50}}, box(90, 110, 99.95, 120)},
            {{70, 30}, {130, 70}, {10, 10}, {95, 115}, {100, 10}});
  ASSERT_EQ(scene.create(2), KN_OK);
  auto areas = scene.areas();
  EXPECT_EQ(areas.size(), 3u);
  expect_alike(areas["a"], {3000}, 1e-6);
  expect_alike(areas["b"], {3000}, 1e-6);
  expect_alike(areas["d"], {99.5}, 1e-6);
  EXPECT_EQ(scene.tiles.features.size(), 4u);
}

// The triangle measures (54 * 16 + 48 * 42) / 2 = 1440. The wide tolerance of 0.2 moves its edges
// a little, so the size may differ by 10, but the face must not vanish when tiles cut it into
// small pieces.
TEST(TiledLabeledAreas, AFaceAcrossNarrowTilesIsNoSpeck) {
  LabelScene scene;
  scene.host.params.xy_tolerance = 0.2;
  scene.extent = {0, 0, 64, 64};
  scene.put({{{55, 46}, {1, 4}, {7, 62}, {55, 46}}}, {{20, 30}});
  ASSERT_EQ(scene.create(3), KN_OK);
  expect_alike(scene.areas()["a"], {1440}, 10);
}

TEST(TiledLabeledAreas, HardPlacesEqualTheUntiled) {
  // The cases put labels, lines and loose ends on or very near tile borders, such as x = 100. In
  // the case with a gap, the ends at y = 50 and 50.02 decide whether both labels name one area
  // "ab" or two areas "a" and "b"; tiles must decide as the untiled form does.
  const struct {
    const char* what;
    std::vector<Part> lines;
    std::vector<Vertex> labels;
  } cases[] = {
      {"labels on borders", {box(20, 20, 180, 180)}, {{100, 30}, {30, 100}, {100, 100}, {50, 50}}},
      {"labels beside borders",
       {box(20, 20, 180, 180)},
       {{99.9996, 30}, {100.0004, 40}, {30, 99.9996}, {40, 100.0004}, {99.9996, 100.0004}}},
      {"a line on a border",
       {box(20, 20, 180, 180), {{100, 20}, {100, 180}}},
       {{90, 30}, {110, 30}}},
      {"labels on lines on borders",
       {box(20, 20, 180, 180), {{100, 20}, {100, 180}}, {{20, 100}, {180, 100}}},
       {{100, 30}, {30, 100}, {100, 100}}},
      {"a tile as a face", {box(50, 50, 100, 100)}, {{70, 70}, {120, 70}}},
      {"the frame as a face", {box(0, 0, 200, 200), box(60, 60, 140, 140)}, {{5, 5}, {99, 99}}},
      {"a loose end across a border", {box(20, 20, 180, 180), {{20, 30}, {150, 30}}}, {{60, 25}}},
      {"a label on a loose end", {box(20, 20, 180, 180), {{20, 30}, {24, 30}}}, {{22, 30}}},
      {"labels on loose lines across and along borders",
       {box(20, 20, 180, 180), {{20, 30}, {150, 30}}, {{100, 60}, {100, 160}}},
       {{60, 30}, {40, 40}, {100, 30}, {100, 70}, {100, 100}, {20, 30}, {110, 180}}},
      {"a line that one tile bends",
       {box(20, 20, 180, 80), {{90, 80.0008}, {90, 20}}},
       {{30, 30}, {150, 30}}},
      {"a flat line that one tile bends",
       {{{90, 20}, {110, 180}, {180, 20}, {90, 20}}, {{50, 92}, {98.999, 92}}},
       {{130, 40}}},
      {"loose ends on a border with a gap between them",
       {box(20, 20, 180, 80), {{20, 50}, {100, 50}}, {{100, 50.02}, {180, 50.02}}},
       {{30, 30}, {30, 70}}},
      {"a sharp tip that one tile closes",
       {{{24.9414, 100.0038}, {17.8169, 90.6099}, {32.8017, 93.2282}, {24.9414, 100.0038}},
        {{24.9414, 100.0038}, {22.6248, 96.3592}, {28.7030, 93.0554}, {24.9414, 100.0038}}},
       {{20, 92}, {25, 96}}},
      {"no lines", {}, {{30, 30}, {100, 100}}},
  };
  // Each case needs its own scene, since replacing leaves areas and deletes labels that would
  // spill into the next case.
  for (const auto& [what, lines, labels] : cases) {
    SCOPED_TRACE(what);
    LabelScene scene;
    scene.put(lines, labels);
    scene.expect_as_untiled();
  }
}

// The face is cut by tile borders and must come back with heights and measures on the slope, one
// row and its parentage.
TEST(TiledLabeledAreas, AreasAndLabelsKeepTheirValuesAcrossBorders) {
  LabelScene scene;
  for (Class* cls : {&scene.lines, &scene.labels, &scene.output}) cls->has_z = cls->has_m = true;
  const int64_t ring =
      scene.lines.add({Geometry::polyline, {on_slope(box(50, 20, 150, 180))}, true, true});
  // The marked side is one of the two that are 100 long, from x = 50 to 150, so it crosses a
  // border. The lengths that carry the parentage must still add up to 100 at the end.
  scene.lines.features[ring].parentage = {1, 2, 1, 7};  // of the second side
  // Pushes the label's id beyond 32 bits, so an id cut short on the way would lose the label or
  // its row.
  scene.labels.last_id = int64_t{1} << 40;
  scene.labels.add({Geometry::point, {on_slope({{70, 30}})}, true, true},
                   {{{"name", std::string("a")}}});
  ASSERT_EQ(scene.create(2), KN_OK);
  ASSERT_EQ(scene.labels.features.size(), 1u);
  EXPECT_EQ(scene.output.features.begin()->second.rows.size(), 1u);
  EXPECT_TRUE(lies_on_slope(scene.output));
  EXPECT_TRUE(lies_on_slope(scene.labels));
  EXPECT_NEAR(length_with_parentage(scene.output), 100, 1e-6);
}

TEST(TiledLabeledAreas, RandomLinesEqualTheUntiled) {
  for (const uint32_t seed : dense::seeds(6)) {
    SCOPED_TRACE(seed);
    LabelScene scene;
    RandomPlaces places(seed);
    // The middle of 20 to 180 is 100, so the third label of each round falls on the border between
    // the halves.
    scene.extent = {20, 20, 180, 180};
    for (int count = 1 + places.below(8); count > 0; --count)
      scene.put({places.ring(), {places.next(), places.next(), places.next()}},
                {places.anywhere(), places.anywhere(), {100, places.anywhere().y}});
    if (scene.has_label_beside_line()) continue;  // it may belong to either side
    if (seed % 3 == 2) scene.make_room_for(25);
    // Update goes first, while there are no old areas. It leaves areas behind, which gives the
    // replacement after it something to replace. Labels are put back in between because both modes
    // change them.
    for (const KN_OPTION mode : {KN_OPTION_MODE_UPDATE, KN_OPTION_MODE_REPLACE}) {
      const Class labels = scene.labels;
      scene.expect_as_untiled(mode);
      scene.labels = labels;
    }
  }
}

// The second label lies on the border at x = 100 and touches more than one tile. The single area
// must still be named "ab", with no row repeated.
TEST(TiledLabeledAreas, AnUpdateKeepsAllRowsAndLinksAcrossBorders) {
  LabelScene scene;
  scene.put({box(20, 20, 180, 180)}, {{70, 70}, {100, 130}});
  scene.expect_as_untiled(KN_OPTION_MODE_UPDATE);
}

// The old area reaches 0.0004 into the new one. Both must end up on exactly the same x, which is
// why the boxes are compared without a tolerance. The old area keeps id 1, so the label must point
// to 2.
TEST(TiledLabeledAreas, AnUpdateKeepsTheOldAreasAndIntegratesThem) {
  LabelScene scene;
  add(scene.output, "old", Geometry::polygon, {box(20, 20, 50.0004, 80)});
  scene.put({box(50, 20, 150, 80)}, {{70, 30}});
  ASSERT_EQ(scene.create(2, KN_OPTION_MODE_UPDATE), KN_OK);
  ASSERT_EQ(scene.output.features.size(), 2u);
  const auto box_of = [&](int64_t id) {
    return memory_host::shape_box(scene.output.features.at(id).shape.data());
  };
  EXPECT_EQ(box_of(1).xmax, box_of(2).xmin);
  EXPECT_EQ(scene.labels.features.at(1).related_id, 2);
}

// One area lies in all tiles, the other in one.
TEST(TiledLabeledAreas, AReplacementThatIsStoppedLeavesAllOldAreasOrAllNewOnes) {
  const int64_t interval = std::exchange(KN_PollInterval, -1);
  LabelScene scene;
  // The second ring lies in a corner of the first. The labels fall at (25, 175), in the large ring
  // alone, and at (25, 25), in the small one.
  for (const double size : {160, 10}) {
    const Part ring = box(20, 20, 20 + size, 20 + size);
    add(scene.output, "old", Geometry::polygon, {ring});
    scene.put({ring}, {{25, 15 + size}});
  }
  // Forwards to the hook that each creation installs, so the refusal follows the scene's current
  // counters without registering again.
  KN_Engine_Register_CB_Interrupt_Call_Ex(&scene.inside(), [](void* host, void*) {
    return static_cast<memory_host::MemoryHost*>(host)->before_callback("Interrupt_Call");
  });
  const Class labels = scene.labels, old = scene.output;
  do {
    // The message also moves on to the next question, so the first run refuses question 1. Labels
    // and areas are restored below before each run.
    SCOPED_TRACE(testing::Message() << "question " << ++scene.refused);
    scene.labels = labels;
    scene.output = old;
    const KN_Status status = scene.create(2);
    ASSERT_EQ(status.ok(), scene.questions < scene.refused);
    // Old areas are recognised by their ids, and whatever else is in the output counts as new. Old
    // and new may stand side by side after a stop, but one of the two sets must be complete, and
    // success must leave no old area.
    const auto left = std::ranges::count_if(
        old.features, [&](const auto& area) { return scene.output.features.contains(area.first); });
    const auto added = std::ssize(scene.output.features) - left;
    ASSERT_TRUE(left == 2 || added == 2) << left << " old, " << added << " new";
    EXPECT_TRUE(left == 0 || !status.ok());
  } while (scene.questions >= scene.refused);
  KN_PollInterval = interval;
}

using LoggedLabeledAreas = ScratchUser;

TEST_F(LoggedLabeledAreas, CountTheOldAreasOnceForAllTiles) {
  set("LogFile", "1");
  // Clearing the flag makes the engine read the log setting again. It is cleared once more after
  // the run, so that the setting made here does not stay in force for later tests.
  KN_EngineState_Get().log_switch_read = false;
  testing::internal::CaptureStdout();
  {
    LabelScene scene;
    add(scene.output, "old", Geometry::polygon, {box(20, 20, 180, 180)});
    scene.put({box(20, 20, 180, 180)}, {{70, 70}});
    EXPECT_EQ(scene.create(2), KN_OK);
  }
  testing::internal::GetCapturedStdout();
  KN_EngineState_Get().log_switch_read = false;
  // The old area spans all four tiles, yet the log must count it once. The first and the last
  // match being at the same place proves that the line occurs exactly once.
  const std::string log = read("OvprocLogFile"), counted = " --Area features fetched: 1\n";
  EXPECT_NE(log.find(counted), log.npos);
  EXPECT_EQ(log.find(counted), log.rfind(counted));
}

// Each call mends the fault that the call before was refused for, so the codes show the order of
// the checks: lines, labels, mode, kind, and then what is left, a null extent and levels of 0.
TEST(TiledLabeledAreas, RefusesWrongArgumentsInOrder) {
  LabelScene scene;
  const auto code = [&](Class& lines, Class& labels, KN_OPTION kind, KN_OPTION mode) {
    return KN_Labeled_Areas_Create_From_Lines_Tiled(nullptr, scene.open(scene.output),
                                                    scene.open(lines), scene.open(labels), nullptr,
                                                    kind, mode, 0, 0, nullptr)
        .code;
  };
  constexpr KN_OPTION kWrong = KN_OPTION_UNION, kReplace = KN_OPTION_MODE_REPLACE;
  EXPECT_EQ(code(scene.labels, scene.lines, kWrong, kWrong), 61);
  EXPECT_EQ(code(scene.lines, scene.input, kWrong, kWrong), 59);
  EXPECT_EQ(code(scene.lines, scene.labels, kWrong, kWrong), 179);
  EXPECT_EQ(code(scene.lines, scene.labels, kWrong, kReplace), 180);
  EXPECT_EQ(code(scene.lines, scene.labels, KN_OPTION_CREATE_AREAS, kReplace), 264);
}

// One label lies in each box and one in neither, so the calls for linking and for unmatched labels
// both come into play. The old area stands apart from the new boxes.
TEST(TiledLabeledAreas, AnyFailureOfTheHostComesBack) {
  for (const KN_OPTION mode : {KN_OPTION_MODE_REPLACE, KN_OPTION_MODE_UPDATE}) {
    LabelScene scene;
    add(scene.output, "old", Geometry::polygon, {box(5, 5, 8, 8)});
    scene.put({box(50, 20, 150, 80), box(10, 10, 20, 20)}, {{70, 30}, {15, 15}, {5, 150}});
    scene.fail_everywhere(
        [&](const std::vector<KN_Class*>& open) {
          return KN_Labeled_Areas_Create_From_Lines_Tiled(
              &scene.extent, open[1], open[2], open[3], open[4], KN_OPTION_CREATE_AREAS, mode,
              mode == KN_OPTION_MODE_REPLACE ? 2 : 1, 2, nullptr);
        },
        4);
  }
}

}  // namespace
