// Hosts chain operations on one context. Each must do there what it does on a fresh one, whatever
// has run or failed before it.

#include <chrono>
#include <functional>
#include <random>
#include <set>
#include <thread>

#include "tests/library/session.h"

namespace library {
namespace {

constexpr KN_Mbr kExtent{0, 0, 100, 100};
constexpr KN_OPTION kDefault = KN_OPTION_DEFAULT;
constexpr int kSide = 5;  // parcels in a row
// Parcels span 20 + 5 * 12 = 80 at most, so even corners shifted by 3 and roads shifted by 5 stay
// well within the extent of 100.
constexpr double kParcelWidth = 12, kMargin = 20;
// A code for the host to return, so that a test can tell its own refusal from an error of the
// engine.
constexpr KN_Status kRefusal{KN_KIND_ENGINE, 7777};

// Parcels whose common corners are a little apart, roads across them, and a well in each.
Data random_land(unsigned seed, bool has_z) {
  // The same seed always gives the same land, so a failure can be repeated.
  std::mt19937 random(seed);
  const auto near = [&](Vertex at, double reach) {
    // Gives a shift between -reach and +reach in steps of a thousandth of the reach.
    const auto shift = [&] { return reach * (static_cast<double>(random() % 2001) / 1000 - 1); };
    return Vertex{at.x + shift(), at.y + shift()};
  };
  const auto place = [](double column, double row) {
    return Vertex{kMargin + column * kParcelWidth, kMargin + row * kParcelWidth};
  };
  Data data;
  Class& parcels = data.add_class("parcels", KN_CLASS_AREAS, has_z);
  Class& roads = data.add_class("roads", KN_CLASS_LINES, has_z);
  Class& wells = data.add_class("wells", KN_CLASS_POINTS, has_z);
  data.add_class("zones", KN_CLASS_AREAS);
  data.add_class("pieces", KN_CLASS_AREAS, has_z);
  data.add_class("melted", KN_CLASS_AREAS, has_z);
  // The type number is part of the class name; run_row looks these classes up again by those
  // names.
  for (const int32_t type : {KN_CLASS_AREA_ERRORS, KN_CLASS_LINE_ERRORS, KN_CLASS_POINT_ERRORS})
    data.add_class("errors " + std::to_string(type), type);

  // Corners are shifted once and then shared, so neighbouring parcels differ only by the far
  // smaller shift each adds below.
  Vertex corners[kSide + 1][kSide + 1];
  for (int x = 0; x <= kSide; ++x)
    for (int y = 0; y <= kSide; ++y) corners[x][y] = near(place(x, y), 3);
  for (int x = 0; x < kSide; ++x) {
    std::vector<Vertex> road;
    for (int y = 0; y < kSide; ++y) {
      std::vector ring{corners[x][y], corners[x][y + 1], corners[x + 1][y + 1], corners[x + 1][y]};
      for (Vertex& corner : ring) corner = near(corner, 0.0004);
      // Closes the ring with the corner already shifted; shifting the copy separately would leave
      // the ring open.
      ring.push_back(ring[0]);
      add(parcels, Geometry::polygon, ring);
      // The well is at most 2 from the middle of a cell 12 wide and corners move by at most 3, so
      // at least about 1 remains between the well and the sides.
      add(wells, Geometry::point, {near(place(x + 0.5, y + 0.5), 2)});
      // Odd roads run up a column and even ones along a row, so they cross one another.
      road.push_back(near(x % 2 ? place(x + 0.5, y) : place(y, x + 0.5), 5));
    }
    add(roads, Geometry::polyline, road);
  }
  return data;
}

KN_Status validate(Session& s) {
  const int32_t parcels = s.number("parcels"), roads = s.number("roads");
  KN_RuleInstance apart{KN_RULE_AREAS_APART, 1, parcels, parcels, 0, 0, 0, 0};
  KN_RuleInstance once{KN_RULE_LINES_APART, 2, roads, roads, 0, 0, 0, 0};
  KN_RuleInstance inside{KN_RULE_POINTS_INSIDE, 3, s.number("wells"), parcels, 0, 0, 0, 0};
  // The list of rules ends with a null pointer.
  KN_RuleInstance* rules[] = {&apart, &once, &inside, nullptr};
  const std::vector<int32_t> area = write_shape({Geometry::polygon, {ring_of(kExtent)}});
  return KN_Graph_Validate(area.data(), s.graph, rules, KN_NO_ERROR_LIMIT, nullptr);
}

class OperationsInARowThreads : public ScratchUser {
 protected:
  struct Step {
    const char* name;
    std::function<KN_Status(Session&)> run;
  };

  const std::string coverage = folder.path / "map";
  // The order matters: buffer fills the zones that overlay needs, overlay makes the pieces that
  // dissolve melts together, and coverage reads the melted result.
  const Step steps[7] = {
      {"integrate", [](Session& s) { return KN_Graph_Integrate(nullptr, s.graph); }},
      {"validate", validate},
      {"buffer",
       [](Session& s) {
         return KN_Buffer_Lines(nullptr, s["roads"], s["zones"], 1.5, 0.01, kDefault, kDefault,
                                kDefault, kDefault, kDefault);
       }},
      {"overlay",
       [](Session& s) {
         return KN_Areas_Overlay_With_Areas_Tiled_PRL(
             4, &kExtent, s["parcels"], s["zones"], s["pieces"], nullptr, KN_OPTION_INTERSECTION,
             kDefault, kDefault, kDefault, 2, 4, KN_OVERLAP_NONE, nullptr);
       }},
      {"dissolve",
       [](Session& s) {
         return KN_Areas_Dissolve_Into_Feature(nullptr, s["pieces"], s["melted"]);
       }},
      {"relate",
       [](Session& s) {
         return KN_Graph_Point_Relate_Area(s["wells"], nullptr, KN_OPTION_RELATE_WITHIN);
       }},
      {"coverage", [&](Session& s) {
         return KN_Graph_Build_Coverage(nullptr,
                                        s.graph_of({"parcels", "roads", "wells", "melted"}),
                                        coverage.c_str(), KN_OPTION_PRECISION_DOUBLE);
       }}};

  // What the host has after the step, which progress it was told, and the polygons of the coverage
  // if it has made one.
  std::vector<std::string> outcome(const Step& step, Session& session) {
    // Static, so that the callbacks below can reach it without a capture. It outlives the call and
    // must be emptied first. Being a set, it also merges repeats, so how often a message came is
    // not compared.
    static std::set<std::string> told;  // in any order, since tracks tell them too
    told.clear();
    KN_Engine_Register_CB_Process_Steps_Completed(
        session.context, [](void*, int32_t done, int32_t total) {
          told.insert("done " + std::to_string(done) + '/' + std::to_string(total));
          return KN_OK;
        });
    KN_Engine_Register_CB_Progress_Call(
        session.context, [](void*, int32_t number, int32_t total, int32_t, int32_t) {
          told.insert("in step " + std::to_string(number) + '/' + std::to_string(total));
          return KN_OK;
        });
    EXPECT_EQ(step.run(session), KN_OK);
    std::vector<std::string> lines = session.contents();
    lines.insert(lines.end(), told.begin(), told.end());
    if (std::filesystem::exists(coverage)) {
      EXPECT_EQ(copy_to_shapefile(coverage, folder.path / "copy"), KN_OK);
      lines.push_back(read("copy.shp"));
      // The same step runs again in the other session and must find no coverage there. Removing it
      // also keeps later outcomes from picking it up.
      std::filesystem::remove_all(coverage);
    }
    return lines;
  }

  // Before each step, `upset` may run it with a host that is in the way. It is told how many
  // callbacks the step makes; what it leaves in the host's classes is undone.
  void run_row(Session& used, const std::function<void(const Step&, int)>& upset) {
    // The step runs on a fresh session first, which yields the expected outcome and the number of
    // callbacks. The used session then goes through upset, gets its data back and must give the
    // same outcome. Its results stay there as input for the next step.
    for (const Step& step : steps) {
      SCOPED_TRACE(step.name);
      const Data before = used.data();
      Session fresh(before, kExtent);
      int calls = 0;
      fresh.host.before_callback = [&](const std::string& callback) {
        // Counts just the callbacks that can_refuse names, so that a test can place a refusal by
        // this number.
        calls += can_refuse(callback);
        return KN_OK;
      };
      const std::vector<std::string> expected = outcome(step, fresh);

      upset(step, calls);
      // The hook may refer to local variables of upset that no longer exist, so it has to go
      // before the session runs again.
      used.host.before_callback = nullptr;
      used.store(before);
      ASSERT_EQ(outcome(step, used), expected);
      // There are 25 wells, one to a parcel, so at least as many relations are due.
      if (step.name == std::string("relate")) {
        EXPECT_GE(used.host.relations.size(), 1u * kSide * kSide);
      }
    }
    for (const char* errors : {"errors 10", "errors 11", "errors 12"})
      EXPECT_TRUE(used.stored(errors).features.empty());
    ASSERT_EQ(used.stored("melted").features.size(), 1u);
    double pieces = 0;
    for (const auto& [id, piece] : used.stored("pieces").features)
      pieces += shape_area(stored_shape(piece));
    // Without this, two empty classes would pass the comparison of areas below.
    EXPECT_GT(pieces, 100);
    EXPECT_NEAR(shape_area(stored_shape(used.stored("melted").features.begin()->second)), pieces,
                0.1);
  }

  // Shared by the count in run_row and the countdown in AlsoAfterFailures; if the two used
  // different lists, the refusals would come at the wrong callbacks.
  static bool can_refuse(const std::string& callback) {
    return callback == "Get_Next_Feature" || callback == "Graph_Output_Binary_Relation" ||
           callback == "Class_Add_Feature" || callback == "Class_Update_Feature";
  }
};

TEST_F(OperationsInARowThreads, EachGivesWhatItGivesOnAFreshContext) {
  for (unsigned seed = 0; seed < 4; ++seed) {
    SCOPED_TRACE(seed);
    // Seeds 1 and 3 have Z values, 0 and 2 have none.
    Session used(random_land(seed, seed % 2), kExtent);
    run_row(used, [](const Step&, int) {});
  }
}

TEST_F(OperationsInARowThreads, AlsoAfterFailures) {
  Session used(random_land(4, true), kExtent);
  run_row(used, [&](const Step& step, int calls) {
    const Data before = used.data();
    // Refuses at the first, a middle and the last callback: with 40 calls, at 1, 20 and 40. Once
    // the countdown reaches 0 every further one is refused too.
    for (int left : {1, calls / 2, calls}) {
      // A run that fails halfway may have changed the classes already, so each attempt starts from
      // the same data.
      used.store(before);
      used.host.before_callback = [&](const std::string& callback) {
        return can_refuse(callback) && --left <= 0 ? kRefusal : KN_OK;
      };
      EXPECT_EQ(step.run(used).code, kRefusal.code);
    }
  });
}

// Batches hide the steps of their runs, and the seams of tiles count theirs in one series.
TEST_F(OperationsInARowThreads, AlsoAfterBatchesAndTiles) {
  Session used(random_land(6, false), kExtent);
  run_row(used, [&](const Step&, int) {
    // The clipped roads go back into the class they came from, and integrating changes the classes
    // as well; run_row restores them before it compares.
    EXPECT_EQ(KN_Lines_Overlay_With_Areas_Tiled_SEQ(&kExtent, used["roads"], used["parcels"],
                                                    used["roads"], nullptr, KN_OPTION_CLIP,
                                                    KN_OPTION_NON_PLANAR, kDefault, 2, 4, nullptr),
              KN_OK);
    EXPECT_EQ(KN_Graph_Integrate_Tiled(nullptr, used.graph, nullptr, 2, 4, nullptr), KN_OK);
  });
}

// The engine asks whether to go on when a quarter of a second has passed.
TEST_F(OperationsInARowThreads, AlsoAfterInterrupts) {
  Session used(random_land(5, false), kExtent);
  run_row(used, [&](const Step& step, int) {
    // Static for the same reason as the set in outcome, and therefore reset for each step.
    static bool asked;
    asked = false;
    KN_Engine_Register_CB_Interrupt_Call(used.context, [](void*) {
      asked = true;
      return kRefusal;
    });
    used.host.before_callback = [&](const std::string& callback) {
      // Two pauses of 130 ms exceed the quarter of a second. Once the engine has asked, the pauses
      // stop, so the rest of the run is not slowed down.
      if (!asked && callback == "Feature_Free")
        std::this_thread::sleep_for(std::chrono::milliseconds(130));
      return KN_OK;
    };
    EXPECT_EQ(step.run(used).code, kRefusal.code);
    // The callback is registered with the context, which run_row goes on using; left in place it
    // would refuse the run to be compared.
    KN_Engine_Register_CB_Interrupt_Call(used.context, nullptr);
  });
}

// Tracks run in contexts of their own, so the caller's has no grid from them when it takes out the
// points that several tiles have found. On a coarse one, two beside a border would be the same.
TEST_F(OperationsInARowThreads, TheGridOfAnEarlierOneIsNotUsed) {
  Data data;
  add(data.add_class("field", KN_CLASS_AREAS), Geometry::polygon, ring_of({10, 10, 90, 90}));
  Class& wells = data.add_class("wells", KN_CLASS_POINTS);
  // The first two points are 0.2 apart, on either side of x = 50, and the third lies on that line.
  wells.add({Geometry::multipoint, {{{49.9, 20}, {50.1, 20}, {50, 70}}}});
  data.add_class("found", KN_CLASS_POINTS);
  add(data.add_class("road", KN_CLASS_LINES), Geometry::polyline, {{10, 10}, {90, 90}});
  Session fresh(data, kExtent), used(data, kExtent);

  const KN_GraphParams fine = used.graph->params;
  // With a tolerance of 5 the two points 0.2 apart would fall together. One operation is run on
  // these values so that the context has worked with a coarse grid, and then the fine ones return.
  used.graph->params.xy_scale = 2;
  used.graph->params.xy_tolerance = 5;
  ASSERT_EQ(KN_Copy_Lines(nullptr, used["road"], used["road"]), KN_OK);
  used.graph->params = fine;
  // Copying the road into its own class changed that class, so both sessions get equal data again.
  used.store(data);
  for (Session* s : {&fresh, &used})
    EXPECT_EQ(KN_Points_Overlay_With_Areas_Tiled_PRL(4, &kExtent, (*s)["wells"], (*s)["field"],
                                                     (*s)["found"], nullptr, KN_OPTION_IDENTITY,
                                                     KN_OPTION_NON_PLANAR, kDefault, 2, 4, nullptr),
              KN_OK);
  EXPECT_EQ(fresh.stored("found").features.size(), 1u);
  EXPECT_EQ(used.contents(), fresh.contents());
}

}  // namespace
}  // namespace library
