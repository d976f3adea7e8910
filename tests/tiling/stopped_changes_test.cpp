// A host that stops an operation on its own layers must not lose ground by it: afterwards each
// layer has all that it had before, or all that the finished call leaves there.

#include "glenvor/validate.h"
#include "runtime/poll_interval.h"
#include "tests/library/session.h"
#include "tests/support/dense_data.h"

namespace library {
namespace {

constexpr KN_Mbr kExtent{0, 0, 100, 100};
constexpr const KN_Mbr* kAll = &kExtent;
constexpr KN_OPTION kAny = KN_OPTION_DEFAULT;
constexpr KN_OPTION kUpdate = KN_OPTION_MODE_UPDATE, kReplace = KN_OPTION_MODE_REPLACE;
constexpr KN_OPTION kLines = KN_OPTION_CREATE_LINES, kAreas = KN_OPTION_CREATE_AREAS;
constexpr KN_Status kStop{7, 77};

// Strips of land with a label in each, and one that lies in none; fences around the strips, which
// also cut them twice and close a gap beside them; soils that overlap; and ways that cross.
Data land() {
  Data data;
  Class& strips = data.add_class("strips", KN_CLASS_POLYGONS);
  Class& labels = data.add_class("labels", KN_CLASS_POINTS);
  Class& soils = data.add_class("soils", KN_CLASS_AREAS);
  Class& ways = data.add_class("ways", KN_CLASS_ARCS);
  // Strips are 20 wide at steps of 20 and share their borders; soils are 30 wide and so overlap
  // the next one by 10, as between x = 30 and 40.
  for (const double x : {10, 30, 50}) {
    add(strips, Geometry::polygon, ring_of({x, 10, x + 20, 90}));
    add(labels, Geometry::point, {{x + 5, 55}});
    add(soils, Geometry::polygon, ring_of({x, 20, x + 30, 80}));
    add(ways, Geometry::polyline, {{x + 5, 5}, {x + 5, 95}});
  }
  add(labels, Geometry::point, {{95, 5}});
  add(ways, Geometry::polyline, {{5, 45}, {95, 45}});
  Class& fences = data.add_class("fences", KN_CLASS_LINES);
  add(fences, Geometry::polyline, ring_of({10, 10, 70, 90}));
  for (const double y : {35, 75}) add(fences, Geometry::polyline, {{5, y}, {80, y}});
  // Joins the ends of the cross fences, which encloses the gap from x = 70 to 80 and y = 35 to 75.
  add(fences, Geometry::polyline, {{80, 35}, {80, 75}});
  data.add_class("areas", KN_CLASS_AREAS);
  data.add_class("lines", KN_CLASS_LINES);
  data.add_class("errors", KN_CLASS_AREA_ERRORS);
  return data;
}

// For each class the places of a lattice that its features cover.
std::map<std::string, std::set<int>> ground(const Session& session) {
  constexpr double kNear = 0.01;
  std::map<std::string, std::set<int>> covered;
  for (const auto& [name, cls] : session.data().classes) {
    for (const auto& [id, feature] : cls.features) {
      const Shape shape = stored_shape(feature);
      const bool is_area = shape.geometry == Geometry::polygon;
      for (int place = 0; place < 100; ++place) {
        // The tens digit counts the columns and the units digit the rows: place 34 lies at (35,
        // 45).
        const Vertex at{5. + place / 10 * 10, 5. + place % 10 * 10};
        // Lines and points count by nearness, since a lattice place such as (35, 45) lies right on
        // the ways; areas also count by what is inside them.
        if (dense::distance(at, shape) < kNear || (is_area && dense::depth(at, shape) > 0))
          covered[name].insert(place);
      }
    }
  }
  return covered;
}

// A soil as a feature of the caller's.
struct Soil : KN_Feature {
  // Borrows the stored shape without copying it. In kOperations the object is a temporary, which
  // lives until the full expression ends and so outlasts the call that gets its address.
  explicit Soil(Session& s) { shape = s.stored("soils").features.at(1).shape.data(); }
  KN_Feature* get() { return this; }
};

// in_steps is tested in both directions: such an operation must be seen half done at some stop,
// and another must not.
struct Operation {
  bool in_steps;  // else a stopped call has changed all or nothing
  const char* call;
  std::function<KN_Status(Session&)> run;
};
// Fills the two members call and run from one text, so the trace shows the very call that is run.
// The # operator leaves macros unexpanded, so TILES appears there by name.
#define CALL(...) #__VA_ARGS__, [](Session & s) { return __VA_ARGS__; }
#define TILES nullptr, 2, 2, nullptr

// clang-format off
const Operation kOperations[] = {
  {false, CALL(KN_Polygons_Create_From_Area(s["strips"], Soil(s).get(), KN_OPTION_UNION))},
  {false, CALL(KN_Polygons_Create_From_Area(s["strips"], Soil(s).get(), KN_OPTION_UPDATE))},
  {false, CALL(KN_Polygons_Split_With_Lines(kAll, s["strips"], s["fences"], s["lines"], kAny))},
  {false, CALL(KN_Labeled_Polygons_Split_With_Lines(kAll, s["strips"], s["fences"], s["labels"], s["lines"], kAny))},
  {false, CALL(KN_Polygons_Split_With_Lines_OneSided(kAll, s["strips"], s["fences"], KN_OPTION_SIDE_LEFT))},
  {false, CALL(KN_Areas_Split_With_Lines(kAll, s["strips"], s["fences"]))},
  {true, CALL(KN_Areas_Split_And_Auto_Complete(kAll, s["strips"], s["fences"]))},
  {true, CALL(KN_Areas_Auto_Complete(kAll, s["strips"], s["fences"]))},

  {true, CALL(KN_Lines_Create_From_Lines(kAll, s["fences"], kLines, kReplace))},
  {true, CALL(KN_Lines_Create_From_Areas(kAll, s["soils"], s["fences"], kLines, kReplace))},
  {true, CALL(KN_Areas_Create_From_Lines(kAll, s["strips"], s["fences"], kAreas, kReplace))},
  {true, CALL(KN_Labeled_Areas_Create_From_Lines(kAll, s["strips"], s["fences"], s["labels"], kAreas, kReplace))},
  {false, CALL(KN_Areas_Create_From_Areas(kAll, s["soils"], KN_OPTION_CREATE_OVERLAPS, kReplace))},
  {false, CALL(KN_Areas_Create_From_Areas(kAll, s["soils"], KN_OPTION_CREATE_ONE_AREA, kReplace))},
  {false, CALL(KN_Lines_Create_From_Lines(kAll, s["fences"], kLines, kUpdate))},
  {false, CALL(KN_Areas_Create_From_Lines(kAll, s["strips"], s["fences"], kAreas, kUpdate))},
  {false, CALL(KN_Labeled_Areas_Create_From_Lines(kAll, s["strips"], s["fences"], s["labels"], kAreas, kUpdate))},
  {true, CALL(KN_Labeled_Areas_Create_From_Lines_Tiled(kAll, s["strips"], s["fences"], s["labels"], nullptr, kAreas, kUpdate, 2, 2, nullptr))},
  {false, CALL(KN_Areas_Create_From_Areas(kAll, s["soils"], KN_OPTION_CREATE_OVERLAPS, kUpdate))},

  {true, CALL(KN_Graph_Integrate(kAll, s.graph))},
  {true, CALL(KN_Graph_Integrate_Chunked(kAll, s.graph, TILES))},
  {true, CALL(KN_Graph_Integrate_Tiled(kAll, s.graph, TILES))},
  {true, CALL(KN_Graph_Integrate_And_Get_Arcs(kAll, s.graph, s["lines"]))},
  {true, CALL(KN_Graph_Integrate_And_Get_Arcs_Chunked(kAll, s.graph, s["lines"], TILES))},
  {true, CALL(KN_Graph_Integrate_And_Get_Polygons(kAll, s.graph, s["areas"]))},
};
// clang-format on

class StoppedChanges : public testing::Test {
 protected:
  StoppedChanges() {
    // asked is raised before the comparison and starts from 0, so questions count from 1 and a
    // refusal of 0 never matches.
    KN_Engine_Register_CB_Interrupt_Call(session.context,
                                         [](void*) { return ++asked == refused ? kStop : KN_OK; });
  }
  ~StoppedChanges() override { KN_PollInterval = interval_; }

  // On the classes as they were; the host refuses to go on when it is asked for that time.
  int32_t run(const std::function<KN_Status(Session&)>& operation, int refusal = 0) {
    // Storing comes first, so that questions asked during it are not counted.
    session.store(before);
    refused = refusal;
    asked = 0;
    const KN_Status status = operation(session);
    EXPECT_EQ(KN_Graph_CloseAllClasses(session.graph), KN_OK);
    return status.code;
  }

  // Static because the callback has no captures; run sets both anew for its call.
  inline static int asked, refused;
  // Has to stand before session, which is built from it.
  Data before = land();
  Session session{before, kExtent};

 private:
  // Member initializers run before the constructor body; the value found here is kept for the
  // destructor, so that -1 does not outlast the test.
  const int64_t interval_ = std::exchange(KN_PollInterval, -1);
};

TEST_F(StoppedChanges, LoseNoGround) {
  const auto old_ground = ground(session);
  const auto old_contents = session.contents();
  for (const Operation& operation : kOperations) {
    SCOPED_TRACE(operation.call);
    // The full run comes first, for it tells how many questions there are and what the finished
    // call leaves.
    ASSERT_EQ(run(operation.run), 0);
    auto new_ground = ground(session);
    int half_done = 0;

    // A call that is stopped later has changed no less, so where two leave the same, all between
    // them do.
    std::map<int, decltype(session.contents())> left_by{{0, old_contents},
                                                        {asked + 1, session.contents()}};
    // Halves the range of stops. With 7 questions it starts from 0, the old state, and 8, a stop
    // that is not reached; if these differ it tries 4, and then 2 and 6 where the ends still
    // differ. Both ends must be in left_by before a call.
    const std::function<void(int, int)> stop_between = [&](int first, int last) {
      if (last - first == 1 || left_by[first] == left_by[last]) return;
      const int stop = std::midpoint(first, last);
      SCOPED_TRACE(stop);
      EXPECT_EQ(run(operation.run, stop), kStop.code);
      const auto& contents = left_by[stop] = session.contents();
      // Counts a state that equals neither the old contents nor the finished ones.
      half_done += contents != left_by.begin()->second && contents != left_by.rbegin()->second;
      auto left = ground(session);
      for (const auto& [name, places] : old_ground)
        EXPECT_TRUE(std::ranges::includes(left[name], places) ||
                    std::ranges::includes(left[name], new_ground[name]))
            << name;
      stop_between(first, stop);
      stop_between(stop, last);
    };
    stop_between(0, asked + 1);
    EXPECT_EQ(half_done > 0, operation.in_steps);
  }
}

// They are no loss: the next validation finds them again.
TEST_F(StoppedChanges, CanLeaveOutErrors) {
  const auto validate = [](Session& s) {
    const int32_t soils = s.number("soils");
    // The soils are set against themselves; the three of them overlap in two places, which gives
    // two errors.
    KN_RuleInstance apart{KN_RULE_AREAS_APART, 1, soils, soils, 0, 0, 0, 0};
    KN_RuleInstance* rules[] = {&apart, nullptr};
    const std::vector<int32_t> area = write_shape({Geometry::polygon, {ring_of(kExtent)}});
    return KN_Graph_Validate(area.data(), s.graph, rules, KN_NO_ERROR_LIMIT, nullptr);
  };
  const auto error_counts = [&] {
    std::set<std::size_t> counts;
    int status = kStop.code;
    // Stops one question later in each round until the run gets through, which is when stop
    // exceeds the number of questions.
    for (int stop = 1; status; ++stop) {
      status = run(validate, stop);
      counts.insert(session.stored("errors").features.size());
    }
    return counts;
  };
  EXPECT_EQ(error_counts(), (std::set<std::size_t>{0, 1, 2}));
  before = session.data();
  // The stored data holds the two errors of the finished run. Without the middle soil neither
  // overlap remains, so validation now has to remove them, and a stop can leave 2, 1 or 0.
  before.classes["soils"].features.erase(2);
  EXPECT_EQ(error_counts(), (std::set<std::size_t>{0, 1, 2}));
}

TEST_F(StoppedChanges, AFailureBetweenThemDoesNotSilenceTheNextCall) {
  const auto integrate = [](Session& s) { return KN_Graph_Integrate(kAll, s.graph); };
  ASSERT_EQ(run(integrate), 0);
  // The count of a full run serves as the measure: if the failure left the context marked as
  // stopped, the last run would ask fewer questions.
  const int questions = asked;
  // This failure comes from an update of a feature and not from the interrupt callback, though the
  // code is the same.
  session.host.before_callback = [](const std::string& callback) {
    return callback == "Class_Update_Feature" ? kStop : KN_OK;
  };
  EXPECT_EQ(run(integrate), kStop.code);
  session.host.before_callback = nullptr;
  EXPECT_EQ(run(integrate), 0);
  EXPECT_EQ(asked, questions);
}

}  // namespace
}  // namespace library
