/*
 * Builds coverages with KN_Graph_Build_Coverage from classes held in memory and reads back what
 * was written. The first tests state exact rows, counts and codes for small drawings, whose data
 * goes from add through build into the scratch folder, where stored opens it again. Then a fixture
 * makes the n-th host call, disk page or batch of allocations fail and expects nothing to be left.
 * The last one builds generated graphs and checks the result against its sources.
 */
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "tests/exchange/coverage_fixture.h"

namespace {

using memory_host::kNoValue;
using memory_host::Shape;
using CoverageBuild = CoverageTest;

constexpr KN_Status engine(int32_t code) {
  return {KN_KIND_ENGINE, code};
}

TEST_F(CoverageBuild, PolygonsShareTheirArcs) {
  add("p", KN_CLASS_POLYGONS,
      {area_of({{{2, 0}, {0, 0}, {0, 2}, {2, 2}, {2, 0}}}), area_of({square(2, 0, 2)})});
  ASSERT_EQ(build(), KN_OK);
  StoredCoverage map = stored();
  // The two squares cover 4 by 2. Row 1 is the outside, with the negative sum of the areas, -8,
  // and the common perimeter of 12; it has no NAME because no feature made it.
  EXPECT_EQ(map.texts(polygon, {"MAP#", "MAP-ID", "AREA", "PERIMETER", "NAME"}),
            (Texts{"1 1 -8 12 -", "2 2 4 8 p1", "3 3 4 8 p2"}));
  std::set<int32_t> nodes;
  for (const auto& [number, arc] : map.file<CoverageArc>())
    nodes.insert({arc.from_node, arc.to_node});
  // The common side runs from (2, 0) to (2, 2), so its ends are the only nodes; it and the rest of
  // either square make three arcs.
  EXPECT_EQ(nodes, (std::set{1, 2}));
  EXPECT_EQ(map.file<CoverageArc>().size(), 3u);
  EXPECT_EQ(map.file<CoverageCentroid>().at(3).at.x, 3);
  map.check_lists("", 0);
  EXPECT_EQ(files(), (Texts{"coverage.gpkg", "map"}));
}

TEST_F(CoverageBuild, RegionsAreSetsOfPolygons) {
  add("r", KN_CLASS_AREAS, {area_of({square(0, 0, 2)}), area_of({square(1, 1, 2)})});
  // Two pieces; and one polygon, whose hole hangs on its outline by a line, with a dangle.
  add("s", KN_CLASS_AREAS,
      {area_of({square(10, 0, 1), square(12, 0, 2)}),
       area_of({square(20, 0, 10), {{24, 4}, {26, 4}, {26, 6}, {24, 6}, {24, 4}}})});
  add("a", KN_CLASS_ARCS, {line_of({{20, 5}, {24, 5}}), line_of({{28, 0}, {28, 2}})});
  ASSERT_EQ(build(), KN_OK);
  StoredCoverage map = stored();
  // One row for the outside; three polygons where the squares of r overlap in 1 by 1; the two
  // pieces of s1; the ring of s2 and its hole.
  EXPECT_EQ(map.table(polygon).size(), 1u + 3 + 2 + 2);
  EXPECT_EQ(map.texts(region, {"R-ID", "AREA", "PERIMETER", "NAME"}, "r"),
            (Texts{"1 4 8 r1", "2 4 8 r2"}));
  // Each region of r takes two polygons, its own part and the overlap, which is therefore linked
  // twice.
  EXPECT_EQ(map.file<CoverageRegionLink>("r").size(), 4u);
  EXPECT_EQ(map.texts(region, {"AREA", "NAME"}, "s"), (Texts{"5 s1", "96 s2"}));
  map.check_lists("", 0);
  map.check_regions("r", 0);
  EXPECT_EQ(map.check_regions("s", 0).at(2).parts.size(), 2u);
  EXPECT_EQ(std::ranges::count(map.file<CoveragePolygon>("s").at(1).entries, 1,
                               &CoveragePolygon::Entry::polygon),
            1);
}

TEST_F(CoverageBuild, RoutesAreMadeOfSections) {
  const auto at = [](double x, double y, double m) {
    return memory_host::Vertex{x, y, kNoValue, m};
  };
  for (const bool among_areas : {false, true}) {
    start_anew();
    // A class of polygons, though empty, must not change what comes out for the routes.
    if (among_areas) add("none", KN_CLASS_POLYGONS, {});
    add("bus", KN_CLASS_LINES,
        {line_of({at(0, 0, 0), at(10, 0, 100)}, true),
         line_of({at(0, 20, 9), at(1, 20, 8), at(2, 20, 7), at(4, 20, 1)}, true)});
    add("walk", KN_CLASS_LINES, {line_of({{0, 30}, {4, 30}, {0, 30}})});
    add("a", KN_CLASS_ARCS, {line_of({{4, 0}, {4, 5}})});
    ASSERT_EQ(build(), KN_OK);
    StoredCoverage map = stored();
    // bus1 is cut where a1 touches it at x = 4, which is 40 of its 100. The measure of bus2 falls
    // by 1 a unit up to x = 2 and by 3 beyond. A section states only the measures at its two ends,
    // so either slope needs one, though both lie on one arc.
    EXPECT_EQ(map.texts(section, {"ROUTELINK#", "F-MEAS", "T-MEAS"}, "bus"),
              (Texts{"1 0 40", "1 40 100", "2 7 1", "2 9 7"}));
    EXPECT_EQ(map.route_lengths("bus"), (std::map<int32_t, double>{{1, 10}, {2, 4}}));
    EXPECT_EQ(map.route_lengths("walk").at(1), 8);
    EXPECT_EQ(map.texts(route, {"BUS#", "BUS-ID", "NAME"}, "bus"), (Texts{"1 1 bus1", "2 2 bus2"}));
    EXPECT_EQ(map.texts(route, {"NAME"}, "walk"), Texts{"walk1"});
    // Five arcs: 4 and 6 of bus1, one of 4 each for bus2 and walk, and a1, the only one with a
    // name, for names come from the class of arcs.
    EXPECT_EQ(sorted(map.texts(arc, {"LENGTH", "NAME"})),
              (Texts{"4 -", "4 -", "4 -", "5 a1", "6 -"}));
  }
}

TEST_F(CoverageBuild, LongArcsAreCut) {
  Parts::value_type wave, ring;
  for (int i = 0; i < 1200; ++i) wave.push_back({i / 20.0, 50.0 + i % 2});
  // Lines of these lengths fall just short of the limit of 500 points an arc, meet it exactly, and
  // pass it more than twice over.
  for (const std::size_t points : {499, 500, 1200}) {
    start_anew();
    // The lower area meets arcs of the upper one right behind a full arc of its own.
    ring.assign(wave.begin(), wave.begin() + points - 2);
    const auto end = ring.back();
    ring.insert(ring.end(), {{end.x, 40}, {0, 40}, wave[0]});
    add("r", KN_CLASS_AREAS,
        {area_of({ring}), area_of({square(0, 30, 10)}), area_of({square(5, 35, 10)})});
    add("line", KN_CLASS_LINES, {line_of({wave.begin(), wave.begin() + points})});
    ASSERT_EQ(build(), KN_OK);
    StoredCoverage map = stored();
    for (const auto& [number, arc] : map.file<CoverageArc>()) EXPECT_LE(arc.points.size(), 500u);
    map.check_lists("", 1e-9);
    map.check_regions("r", 1e-9);
    // Each step is 0.05 along and 1 up or down, and n points make n - 1 steps: 499 for 500 points.
    // A piece lost or doubled at a cut would show here.
    EXPECT_NEAR(map.route_lengths("line").at(1), (points - 1) * std::hypot(1, 0.05), 1e-3);
  }
}

TEST_F(CoverageBuild, LabelsLearnTheirPolygons) {
  host->add_class("p", KN_CLASS_POLYGONS)
      .add(area_of({square(0, 0, 10)}), {{{"$ID", int64_t{1} << 40}}});
  // The first lies on the border and is dropped, so the numbers of the others move up by one; the
  // second lies outside.
  std::vector<Shape> labels{point_at(10, 5), point_at(20.0001, 20)};
  for (int i = 0; i < 101; ++i) labels.push_back(point_at(1 + i / 20.0, 5));
  add("l", KN_CLASS_POINTS, labels);
  add("n", KN_CLASS_NODES, {point_at(5, 10), point_at(50, 50)});
  ASSERT_EQ(build(), KN_OK);
  StoredCoverage map = stored();
  const auto found = map.file<CoverageLabel>();
  ASSERT_EQ(found.size(), 102u);
  EXPECT_NEAR(found.at(1).at.x, 20.0001, 1e-12);
  EXPECT_EQ(found.at(1).polygon, 1);
  EXPECT_EQ(std::pair(found.at(102).polygon, found.at(102).user_id),
            std::pair(2, int64_t{1} << 40));
  // 101 labels lie within the polygon, but the record of its centroid lists 100 of them.
  EXPECT_EQ(map.file<CoverageCentroid>().at(2).labels.size(), 100u);
  EXPECT_EQ(map.texts(polygon, {"AREA"}), (Texts{"-100", "100"}));
  // n1 splits the outline and joins the node where the ring starts; n2 touches no arc and gets no
  // node.
  EXPECT_EQ(sorted(map.texts(node, {"NAME"})), (Texts{"-", "n1"}));
}

TEST_F(CoverageBuild, PointsAndLinesNeedNoAreas) {
  memory_host::Class& wells = host->add_class("wells", KN_CLASS_NODES);
  // Integer division puts the wells at x = 3, 4 and 4, so 8 and 9 share a place.
  for (const int32_t id : {7, 8, 9})
    wells.add(point_at(id / 2, 1), {{{"$ID", id}, {"depth", id * 1.5}}});
  add("l", KN_CLASS_POINTS, {point_at(9, 9)});
  ASSERT_EQ(build("points"), KN_OK);
  // Without arcs, nodes and points become labels with a row of their own, even two at one place.
  // The point of l was given no id and gets its number, 1.
  EXPECT_EQ(stored("points").texts(polygon, {"ID", "DEPTH"}),
            (Texts{"7 10.5", "8 12", "9 13.5", "1 -"}));
  EXPECT_EQ(stored("points").file<CoverageLabel>().at(2).user_id, 8);

  host->add_class("pipes", KN_CLASS_ARCS).add(line_of({{0, 1}, {10, 1}}), {{{"$ID", 77}}});
  ASSERT_EQ(build("arc"), KN_OK);  // whose "ARC#" is taken in the table of nodes
  StoredCoverage lines = stored("arc");
  EXPECT_EQ(lines.texts(arc, {"ID", "LENGTH"}), (Texts{"77 3", "77 1", "77 6"}));
  EXPECT_EQ(lines.file<CoverageArc>().at(3).user_id, 77);
  // Two wells share one node, and the first of them, 8, gives the row: 8 * 1.5 = 12. The ends of
  // the pipe have no well.
  EXPECT_EQ(lines.texts(node, {"DEPTH"}), (Texts{"-", "10.5", "12", "-"}));
  EXPECT_EQ(lines.texts(polygon, {"ID", "AREA"}), Texts{"1 0"});
}

TEST_F(CoverageBuild, ClassesWithoutFeaturesGiveAnEmptyCoverage) {
  for (const int32_t type : {KN_CLASS_POINTS, KN_CLASS_NODES, KN_CLASS_LINES, KN_CLASS_AREAS}) {
    add(std::to_string(type), type, {});
    ASSERT_EQ(build(), KN_OK) << type;
  }
  EXPECT_EQ(stored().texts(polygon, {"AREA"}), Texts{"0"});
  EXPECT_EQ(run({{path("map.cov")}}), 0);
  EXPECT_TRUE(shapes().empty());
}

TEST_F(CoverageBuild, AttributesBecomeItems) {
  // 2^53 + 1 is the first whole number that a double cannot hold, so a detour through one would
  // change it.
  constexpr int64_t kLarge = 9'007'199'254'740'993;
  const std::string odd = "a\"; drop --";
  host->add_class("roads", KN_CLASS_ARCS)
      .add(line_of({{0, 0}, {1, 0}}), {{{"$ID", kLarge},
                                        {"name", "one"},
                                        {"photo", std::vector<uint8_t>{1}},
                                        {"Name", int16_t{2}},
                                        {"NAME", 3.5f},
                                        {"length", kLarge},
                                        {"a_long_name_of_an_item", 5},
                                        {"a_long_name_of_an_item", 6},
                                        {"a_long_name_of_an_item", 7},
                                        {odd, odd},
                                        {"built", KN_Time{0, 0, 0, 31, 11, 99, 0, 0, 0}}}});
  ASSERT_EQ(build(), KN_OK);
  // Names are put in capitals, so name, Name and NAME collide. The first keeps its name; later
  // ones, and those that meet a standard item such as LENGTH, get the class in front, cut to 16
  // characters, and then a number: ROADS_A_LONG_NAM, ROADS_A_LONG_N_1. In the date, months count
  // from 0 and years from 1900.
  EXPECT_EQ(stored().texts(arc, {"MAP-ID", "NAME", "ROADS_NAME", "ROADS_NAME_1", "LENGTH",
                                 "ROADS_LENGTH", "A_LONG_NAME_OF_AN_ITEM", "ROADS_A_LONG_NAM",
                                 "ROADS_A_LONG_N_1", "A\"; DROP --", "BUILT"}),
            Texts{"9007199254740993 one 2 3.5 1 9007199254740993 5 6 7 " + odd + " 19991231"});
}

TEST_F(CoverageBuild, FloatsKeepTheTopology) {
  constexpr double kFar = 4'000'000;  // where floats lie a quarter apart
  start_anew({kFar, kFar, kFar + 100, kFar + 100});
  std::vector<Shape> areas, lines;
  for (int i = 0; i < 12; ++i) {
    // Steps of 0.37 and 0.11 do not fit a grid of 0.25, so rounding shifts the vertices unevenly
    // and can make lines cross that did not.
    const double x = kFar + 10 + i * 0.37, y = kFar + 10 + i * 0.11;
    areas.push_back(area_of({{{x, y}, {x + 1.3, y + 20 - i}, {x + 30.1, y + 3}, {x, y}}}));
    lines.push_back(line_of({{x - 5, y + i}, {x + 40, y + 9 - i}}));
  }
  add("r", KN_CLASS_AREAS, areas);
  add("line", KN_CLASS_LINES, lines);
  ASSERT_EQ(build("map", KN_OPTION_PRECISION_SINGLE), KN_OK);
  StoredCoverage map = stored();
  for (const auto& [number, arc] : map.file<CoverageArc>())
    for (const CoveragePoint& at : arc.points) ASSERT_EQ(at.x, static_cast<float>(at.x));
  EXPECT_EQ(map.table(region, "r").size(), 12u);
  map.check_regions("r", 20);
  // The lines run 45 across and between 9 up and 13 down, so they are 45 to 46.9 long; the slack
  // of 4 covers what rounding adds or takes.
  for (const auto& [number, length] : map.route_lengths("line")) EXPECT_NEAR(length, 47, 4);
}

TEST_F(CoverageBuild, RefusesWhatItCannotHold) {
  EXPECT_EQ(KN_Graph_Build_Coverage(nullptr, nullptr, "map", KN_OPTION_DEFAULT), engine(3));
  EXPECT_EQ(build(), engine(74));
  add("a", KN_CLASS_LINES, {line_of({{0, 0}, {1, 1}})});
  EXPECT_EQ(build_at(nullptr), engine(3));
  // Fills the whole path up to 124 characters. One more is refused below, and exactly this many is
  // built.
  const std::string longest(124 - path("").size(), 'm');
  for (const std::string& name : Texts{"", "a.b", "a\n", "map/", longest + "m"})
    EXPECT_EQ(build(name), engine(90)) << name;
  EXPECT_EQ(build("none/map"), engine(86));
  EXPECT_EQ(build(longest), KN_OK);

  const Shape line = line_of({{0, 0}, {1, 1}});
  // Two classes of a type that may occur once; rows whose attributes differ in type or number;
  // attribute names that are empty or shared by twelve; class names with a control character or
  // differing only in case.
  const std::pair<std::function<void()>, int32_t> cases[] = {
      {[&] { add("a", KN_CLASS_POLYGONS, {}), add("b", KN_CLASS_POLYGONS, {}); }, 76},
      {[&] { add("a", KN_CLASS_ARCS, {}), add("b", KN_CLASS_ARCS, {}); }, 77},
      {[&] { add("a", KN_CLASS_POINTS, {}), add("b", KN_CLASS_POINTS, {}); }, 78},
      {[&] { add("a", KN_CLASS_NODES, {}), add("b", KN_CLASS_NODES, {}); }, 79},
      {[&] {
         add("a", KN_CLASS_LINES, {line}).add(line, {{{"name", 1}}});
       },
       83},
      {[&] {
         add("a", KN_CLASS_LINES, {line}).add(line, {{{"name", ""}, {"more", 1}}});
       },
       88},
      {[&] {
         add("a", KN_CLASS_LINES, {}).add(line, {{{"", 1}}});
       },
       92},
      {[&] {
         add("a", KN_CLASS_LINES, {}).add(line, {memory_host::Row(12, {"same", 1})});
       },
       92},
      {[&] { add("a\t", KN_CLASS_AREAS, {}); }, 91},
      {[&] { add("a", KN_CLASS_AREAS, {}), add("A", KN_CLASS_AREAS, {}); }, 91},
  };
  for (const auto& [prepare, code] : cases) {
    start_anew();
    prepare();
    EXPECT_EQ(build(longest), engine(code));
    // The first case meets the coverage that was built above under the same name, so a refused
    // build leaves not even the old one.
    EXPECT_EQ(files(), Texts{}) << code;
  }
}

TEST_F(CoverageBuild, LeavesWhatIsNoCoverage) {
  add("a", KN_CLASS_ARCS, {});
  ASSERT_EQ(build(), KN_OK);
  // Such a leftover counts as part of a coverage: the next build clears it away instead of
  // refusing the folder.
  text_file("map/polygons.par~", "of a build that was killed");
  ASSERT_EQ(build(), KN_OK);
  EXPECT_EQ(files(), (Texts{"coverage.gpkg", "map"}));
  text_file("map/letter", "Dear");
  text_file("note", "Sir");
  EXPECT_EQ(build(), engine(86));
  EXPECT_EQ(build("note"), engine(86));
  EXPECT_EQ(contents("map/letter") + contents("note"), "DearSir");
}

TEST_F(CoverageBuild, TakesTheNameForItself) {
  add("a", KN_CLASS_ARCS, {line_of({{0, 0}, {1, 0}})});
  host->before_callback = [&](const std::string& callback) {
    if (callback == "Area_Get_Feature_Iterator") {
      // The build is under way here and holds the name, so a second coverage cannot be begun under
      // it.
      EXPECT_FALSE(NewCoverage().create(path("map"), Coverage::kDouble));
    }
    return KN_OK;
  };
  ASSERT_EQ(build(), KN_OK);
  EXPECT_EQ(stored().file<CoverageArc>().size(), 1u);
  EXPECT_TRUE(NewCoverage().create(path("map"), Coverage::kDouble));
}

// A host may start a pool of workers while another thread builds a coverage.
TEST_F(CoverageBuild, ChildProcessesDoNotKeepItsName) {
  NewCoverage coverage;
  EXPECT_TRUE(coverage.create(path("map"), Coverage::kDouble));
  const pid_t child = fork();
  // The child does nothing but hold copies of the open descriptors. _exit skips destructors and
  // the rest of the test run, which belong to the parent.
  if (child == 0) _exit(sleep(60));
  ASSERT_GT(child, 0);
  coverage.keep();
  // The child still sleeps here, so a lock that lived on in its inherited descriptors would make
  // this fail.
  EXPECT_TRUE(NewCoverage().create(path("map"), Coverage::kDouble));
  kill(child, SIGKILL);
  waitpid(child, nullptr, 0);
}

// ---- Failures

class CoverageFailures : public CoverageTest {
 protected:
  CoverageFailures() {
    add("r", KN_CLASS_AREAS, {area_of({square(0, 0, 2)}), area_of({square(1, 1, 2)})});
    add("line", KN_CLASS_LINES, {line_of({{0, 0}, {5, 4}})});
    add("l", KN_CLASS_POINTS, {point_at(0.5, 1)});
  }
  // The iterator's own descriptor is counted too, but in every count alike, so comparisons hold.
  static std::ptrdiff_t open_files() {
    return std::ranges::distance(std::filesystem::directory_iterator("/proc/self/fd"));
  }

  // Lets the n-th of something fail, for each n until there is none.
  void fail_each(const std::function<KN_Status(int32_t n)>& attempt) {
    const std::ptrdiff_t before = open_files();
    int32_t n = 0;
    for (; !attempt(n).ok(); ++n) {
      ASSERT_EQ(files(), Texts{}) << n;
      ASSERT_EQ(open_files(), before) << n;
    }
    // Guards against attempts that hardly failed anything: at least those for 0 to 15 must have
    // failed.
    EXPECT_GT(n, 15);
    EXPECT_GT(stored().file<CoverageLabel>().at(1).polygon, 1);
  }
};

TEST_F(CoverageFailures, OfTheHostLeaveNothing) {
  fail_each([&](int32_t n) {
    // The hook keeps its own copy of n and is set anew for each attempt. Only counted callbacks
    // lower it; the one that finds 0 fails, and after that n is negative, so a build sees one
    // failure.
    host->before_callback = [n](const std::string& callback) mutable {
      const bool counts = callback.starts_with("Class_") || callback.starts_with("Get_") ||
                          callback == "Steps" || callback == "Area_Get_Feature_Iterator";
      return counts && n-- == 0 ? KN_Status{7, 77} : KN_OK;
    };
    const KN_Status status = build();
    EXPECT_TRUE(status.ok() || status.code == 77) << status.code;
    return status;
  });
}

TEST_F(CoverageFailures, OfTheDiskLeaveNothing) {
  constexpr rlim_t kPage = 4096;
  // Writing past the limit raises SIGXFSZ, which would end the process; when it is ignored, the
  // write fails with EFBIG instead.
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  fail_each([&](int32_t pages) {
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    // Only the soft limit sinks; with the hard one lowered too, an ordinary process could not
    // raise it again.
    const rlimit full{pages * kPage, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    const KN_Status status = build();
    setrlimit(RLIMIT_FSIZE, &before);
    return status;
  });
  std::signal(SIGXFSZ, handler);
}

TEST_F(CoverageFailures, OfMemoryLeaveNothing) {
  // The attempts may make 0, 97, 194 and so on allocations. As fail_each wants more than 15
  // failures, 15 * 97 = 1455 must still be too few.
  constexpr int64_t kStep = 97;
  fail_each([&](int32_t n) {
    allocations = n * kStep;
    return build();
  });
}

// ---- Laws

class CoverageLaws : public CoverageTest {
 protected:
  // The name is a letter for the layer and a number from 1: "B12" is layer 1, shape 11, both
  // counted from 0.
  static const Shape& source(const dense::Graph& data, const CoverageValue& name) {
    const std::string& text = std::get<std::string>(name);
    return data.layers.at(text[0] - 'A').shapes.at(std::stoi(text.substr(1)) - 1);
  }

  // With room, each element lies where the feature does that its row names.
  void check(const dense::Graph& data, const dense::Session& session) {
    StoredCoverage map = stored();
    // slack bounds the rounding in areas of the stored geometry itself; near bounds how far that
    // geometry may lie from its source.
    const double slack = 1e-6, near = 2 * data.tolerance;
    for (std::size_t layer = 0; layer < data.layers.size(); ++layer) {
      const std::string name = session.classes[layer]->name.name;
      const int32_t type = data.layers[layer].type;
      if (type == KN_CLASS_AREAS || type == KN_CLASS_POLYGONS) {
        const bool of_regions = type == KN_CLASS_AREAS;
        const auto polygons = map.check_lists("", slack);
        const auto shapes = of_regions ? map.check_regions(name, slack) : polygons;
        const auto rows = of_regions ? map.table(region, name) : map.table(polygon);
        if (!data.roomy) continue;
        EXPECT_TRUE(!of_regions || rows.size() == data.layers[layer].shapes.size());
        for (const auto& [number, shape] : shapes) {
          const CoverageValue& named = rows[number - 1].at("NAME");
          // Polygons without a name, such as the outside, have no source to compare with.
          if (!of_regions && named.index() == 0) continue;
          const Shape& area = source(data, named);
          for (const auto& at : dense::samples(shape)) EXPECT_GT(dense::depth(at, area), -near);
          if (!of_regions) continue;
          // An outline that moves by near sweeps about near times its length at most: 0.02 * 40 =
          // 0.8 for a square of side 10.
          EXPECT_NEAR(shape_area(shape), shape_area(area), near * outline_length(area));
        }
      } else if (type == KN_CLASS_LINES) {
        const auto rows = map.table(route, name);
        const auto lengths = map.route_lengths(name);
        // A route without sections is missing from lengths and shows here.
        EXPECT_EQ(lengths.size(), rows.size());
        if (!data.roomy) continue;
        for (const auto& [number, length] : lengths)
          EXPECT_NEAR(length, outline_length(source(data, rows[number - 1].at("NAME"))), 10 * near);
      } else if (type == KN_CLASS_ARCS && data.roomy) {
        const auto rows = map.table(arc);
        for (const auto& [number, found] : map.file<CoverageArc>()) {
          if (rows[number - 1].at("NAME").index() == 0) continue;
          for (const CoveragePoint& at : found.points)
            EXPECT_LT(dense::distance({at.x, at.y}, source(data, rows[number - 1].at("NAME"))),
                      near);
        }
      }
    }
  }
};

TEST_F(CoverageLaws, RoutesFollowArcsThatWereCrackedOtherwise) {
  // A vertex that only the arcs have, and one that only the route has.
  for (const dense::Graph& data :
       {dense::Random(2113).graph({KN_CLASS_LINES, KN_CLASS_ARCS, KN_CLASS_NODES, KN_CLASS_POINTS}),
        dense::Random(22773).graph({KN_CLASS_LINES, KN_CLASS_LINES, KN_CLASS_AREAS}, 4)}) {
    const dense::Session session(data);
    ASSERT_EQ(
        KN_Graph_Build_Coverage(nullptr, session.graph, path("map").c_str(), KN_OPTION_DEFAULT),
        KN_OK)
        << data;
    check(data, session);
  }
}

TEST_F(CoverageLaws, HoldOnDenseData) {
  // No list has two classes of polygons, arcs, points or nodes, which the build refuses; areas and
  // lines may repeat.
  const std::vector<int32_t> kGraphs[] = {
      {KN_CLASS_AREAS, KN_CLASS_POLYGONS, KN_CLASS_LINES, KN_CLASS_ARCS, KN_CLASS_POINTS,
       KN_CLASS_NODES},
      {KN_CLASS_LINES, KN_CLASS_ARCS, KN_CLASS_NODES, KN_CLASS_POINTS},
      {KN_CLASS_AREAS, KN_CLASS_AREAS, KN_CLASS_NODES},
      {KN_CLASS_POLYGONS, KN_CLASS_LINES, KN_CLASS_LINES},
      {KN_CLASS_ARCS, KN_CLASS_AREAS, KN_CLASS_POINTS},
      {KN_CLASS_NODES, KN_CLASS_POINTS}};
  for (const uint32_t seed : dense::seeds(60)) {
    const dense::Graph data = dense::Random(seed).graph(kGraphs[seed % std::size(kGraphs)]);
    const dense::Session session(data);
    ASSERT_EQ(
        KN_Graph_Build_Coverage(nullptr, session.graph, path("map").c_str(), KN_OPTION_DEFAULT),
        KN_OK)
        << seed << data;
    check(data, session);
    // check goes on after a failed expectation, so this stops at the first bad seed and prints its
    // data.
    ASSERT_FALSE(HasFailure()) << seed << data;
  }
}

}  // namespace
