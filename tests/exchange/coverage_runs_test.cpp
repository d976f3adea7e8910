// Coverages as the sources and sinks of a host's own requests.

#include <sqlite3.h>
#include <sys/resource.h>

#include <csignal>
#include <random>

#include "tests/exchange/coverage_fixture.h"

namespace {

// Another program that has the file of a coverage open.
class OtherProgram {
 public:
  // The argument is the folder of a coverage; the database is coverage.gpkg inside it. This
  // connection stays open while runs replace the data, and its later queries see what they left.
  explicit OtherProgram(const std::string& coverage) {
    EXPECT_EQ(sqlite3_open((coverage + "/coverage.gpkg").c_str(), &database_), SQLITE_OK);
  }
  ~OtherProgram() { sqlite3_close(database_); }
  OtherProgram(const OtherProgram&) = delete;
  OtherProgram& operator=(const OtherProgram&) = delete;

  // The values of all rows, each with a blank behind it.
  std::string query(const std::string& text) {
    std::string rows;
    // It captures nothing, so that it can pass as a C function. The first column alone is kept,
    // and a NULL there would arrive as a null pointer, so a query has to select a column with
    // values.
    const auto add = [](void* to, int, char** values, char**) {
      *static_cast<std::string*>(to) += values[0] + std::string(" ");
      return 0;
    };
    EXPECT_EQ(sqlite3_exec(database_, text.c_str(), add, &rows, nullptr), SQLITE_OK) << text;
    return rows;
  }

 private:
  sqlite3* database_ = nullptr;
};

// Stands for the system call while one read of a database fails, as on a network drive.
int reads_that_work;
// The counter passes zero once, so a single read fails and later ones work again. With 2 at the
// start, two calls reach pread, the third finds 0 and fails, and the counter goes on below zero.
ssize_t read_or_fail(int file, void* to, size_t bytes, off_t at) {
  if (reads_that_work-- != 0) return pread(file, to, bytes, at);
  errno = ESTALE;
  return -1;
}

class CoverageRuns : public CoverageTest {
 protected:
  // Squares of 100 and 16 that share a side, the first with a gap of 4 and a dangle; two regions
  // that overlap and share a side with a third.
  void SetUp() override {
    CoverageTest::SetUp();
    add("p", KN_CLASS_POLYGONS, {area_of(holed_squares()[0]), area_of({square(10, 0, 4)})});
    add("a", KN_CLASS_ARCS, {line_of({{0, 8}, {2, 8}})});
    add("l", KN_CLASS_POINTS, {point_at(1, 1), point_at(11, 1), point_at(30, 30)});
    ASSERT_EQ(build(), KN_OK);
    // The classes above must not be built into "town" as well; a later test relies on its having
    // no labels.
    start_anew();
    add("zones", KN_CLASS_AREAS,
        {area_of({square(0, 0, 2)}), area_of({square(1, 1, 2)}), area_of({square(3, 1, 2)})});
    ASSERT_EQ(build("town"), KN_OK);
  }

  FileLayer source(const std::string& name, int32_t type = KN_LAYER_AREAS) {
    return {path(name), type};
  }

  int32_t run_into_coverage(const std::vector<FileLayer>& layers, OvOpCode code,
                            const char* selection = "{SEL 1}") {
    prepare(layers, code, selection).CoverageOutput = 1;
    return run();
  }

  // Reads one record of a stored coverage, lets the caller alter it and writes it back under the
  // same number. A failed assertion leaves this helper and not the test that calls it.
  template <class Record, class Change>
  void change(int32_t number, Change how, const std::string& name = "map") {
    Coverage coverage;
    CoverageFile<Record> file;
    Record record;
    ASSERT_TRUE(coverage.open(path(name)) && file.open(coverage) && file.read(number, record));
    how(record);
    ASSERT_TRUE(file.write(number, record) && coverage.commit());
  }
};

TEST_F(CoverageRuns, EachAreaReaderGivesThePolygonsBack) {
  // The measures are sorted as text, hence 16 before 4. The square of 100 gives 96 because of its
  // gap, and the gap comes back as a polygon of 4 in its own right.
  const Texts areas{"16.000", "4.000", "96.000"};
  for (const OvOpCode code : {OV_OP_SELECT, OV_OP_COVERAGE_RINGS, OV_OP_OVERLAY, OV_OP_INTEGRATE}) {
    // A shapefile needs rings, and so the reader of polygons; a coverage takes that of arcs.
    ASSERT_EQ(run({source("map.cov")}, code), 0) << code;
    EXPECT_EQ(measures(), areas) << code;
    ASSERT_EQ(run_into_coverage({source("map.cov")}, code), 0) << code;
    // A stored coverage also holds the outside as a polygon, with minus the sum of the others for
    // its area: -(96 + 4 + 16) = -116.
    EXPECT_EQ(sorted(stored("out").texts(polygon, {"AREA"})), (Texts{"-116", "16", "4", "96"}))
        << code;
    stored("out").check_lists("", 1e-6);
  }
}

TEST_F(CoverageRuns, TheOutsideIsNoArea) {
  // The window spans x from 8 to 12 and y from -1 to 3. Each square shares 2 by 3 with it, which
  // gives 6 twice. The strip of 4 below y = 0 is outside and must not turn up as a third area.
  const FileLayer window = areas({{square(8, -1, 4)}});
  for (const OvOpCode code : {OV_OP_SELECT, OV_OP_OVERLAY}) {
    ASSERT_EQ(run({source("map.cov"), window}, code, kBoth), 0);
    EXPECT_EQ(measures(), (Texts{"6.000", "6.000"})) << code;
    ASSERT_EQ(run({lines({{{{12, 2}, {20, 2}}}}), source("map.cov")}, code, kBoth), 0);
    EXPECT_EQ(measures(), Texts{"2.000"}) << code;
    // Inside the window lie 2 of the lower side of each square and 3 of the side they share, which
    // is stored as one arc and so counts once.
    ASSERT_EQ(run({source("map.cov", KN_LAYER_LINES), window}, code, kBoth), 0);
    EXPECT_EQ(measures(), (Texts{"2.000", "2.000", "3.000"})) << code;
  }
}

TEST_F(CoverageRuns, LinesAndLabelsComeBack) {
  ASSERT_EQ(run({source("map.cov", KN_LAYER_LINES)}, OV_OP_SELECT), 0);
  EXPECT_EQ(shapes().size(), stored().file<CoverageArc>().size());
  // The label at (30, 30) lies in no polygon and drops out.
  ASSERT_EQ(run({source("map.cov", KN_LAYER_POINTS), source("map.cov")}, OV_OP_SELECT, kBoth), 0);
  ASSERT_EQ(shapes().size(), 2u);
  EXPECT_NEAR(shapes()[1][0][0].x, 11, 1e-6);
}

// Floats leave few digits to a grid, which must not be made for the short side of an extent.
TEST_F(CoverageRuns, StreetsInSinglePrecisionComeBack) {
  constexpr double kNorth = 1.5e6;
  // With a width of 0 the extent of the streets has no height at all. At this y neighbouring
  // floats are 0.125 apart. Each dash is 4 long with 6 to the next, and a grid that is too coarse
  // would lose some of them.
  for (const double width : {0, 50}) {
    start_anew({0, kNorth - 500, 1000, kNorth + 500});
    std::vector<memory_host::Shape> street;
    for (int i = 0; i < 100; ++i) {
      const double y = kNorth + i % 2 * width;
      street.push_back(line_of({{10.0 * i, y}, {10.0 * i + 4, y}}));
    }
    add("a", KN_CLASS_ARCS, street);
    ASSERT_EQ(build("street", KN_OPTION_PRECISION_SINGLE), KN_OK);
    ASSERT_EQ(run({source("street.cov", KN_LAYER_LINES)}, OV_OP_SELECT), 0);
    EXPECT_EQ(shapes().size(), street.size()) << width;
  }
}

TEST_F(CoverageRuns, RegionsComeBackAsRegions) {
  for (const OvOpCode code : {OV_OP_COVERAGE_RINGS, OV_OP_OVERLAY_NONPLANAR}) {
    ASSERT_EQ(run_into_coverage({source("town.cov.region.zones")}, code), 0) << code;
    // The regions keep their whole area of 4, although the first two overlap in a square of 1.
    EXPECT_EQ(stored("out").texts(region, {"AREA"}, "zones"), (Texts{"4", "4", "4"})) << code;
    stored("out").check_regions("zones", 1e-6);
  }
  // Beside a shapefile the run does not number the outside.
  prepare({areas({{square(0, 0, 2), square(5, 0, 1)}, {square(1, 1, 2)}})},
          OV_OP_OVERLAY_NONPLANAR);
  request.CoverageOutput = request.PolygonShapeOutput = request.CoverageRegionSwitch = 1;
  ASSERT_EQ(run(), 0);
  // The first polygon is the outside, here without an area. The overlap of 1 leaves 3 of each
  // square of 4, and the part at x = 5 adds another 1.
  EXPECT_EQ(stored("out").texts(polygon, {"AREA"}), (Texts{"0", "1", "3", "1", "3"}));
  // The two parts of the first feature lie apart and become regions of their own, so two features
  // give three regions.
  EXPECT_EQ(stored("out").texts(region, {"AREA"}, "in1"), (Texts{"1", "4", "4"}));
  stored("out").check_regions("in1", 1e-6);
  EXPECT_TRUE(stored("out").file<CoveragePolygon>("zones").empty());

  std::vector<FileLayer> cantons;
  for (const char* year : {"2020", "2024"}) {
    std::filesystem::create_directory(path(year));
    // Taken before the layer is added, so the sizes are 1 and 2 and the areas 1 and 4. Both files
    // are called "cantons", in different folders, and the second set of regions gets a number to
    // keep them apart.
    const double size = 1 + cantons.size();
    cantons.push_back({write_shapefile(path(year) + "/cantons", ShapefileType::polygon,
                                       {{square(10 * size, 0, size)}})});
  }
  ASSERT_EQ(run_into_coverage(cantons, OV_OP_OVERLAY_NONPLANAR, kEither), 0);
  EXPECT_EQ(stored("out").texts(region, {"AREA"}, "cantons"), Texts{"1"});
  EXPECT_EQ(stored("out").texts(region, {"AREA"}, "cantons_2"), Texts{"4"});

  // Labels that come after the polygons.
  ASSERT_EQ(run_into_coverage({cantons[1], lines({{{{21, -1}, {21, 3}}}}),
                               layer(ShapefileType::point, {{{{20.5, 1}}}}, KN_LAYER_POINTS)},
                              OV_OP_AUTO_COMPLETE),
            0);
  // The line at x = 21 cuts the square in half, yet its region stays whole.
  EXPECT_EQ(stored("out").texts(region, {"AREA"}, "cantons"), Texts{"4"});
}

TEST_F(CoverageRuns, LabelsOfOneCoverageGoToTheFacesOfAnother) {
  start_anew();
  memory_host::Class& points = host->add_class("points", KN_CLASS_NODES);
  const Parts::value_type places{{10, 2}, {12, 2.5}, {30, 3}, {5, 5}};  // the first on a boundary
  for (int32_t i = 0; i < 4; ++i)
    points.add(point_at(places[i].x, places[i].y), {{{"$ID", 70 + i}}});
  ASSERT_EQ(build("points"), KN_OK);
  prepare({source("points.cov", KN_LAYER_POINTS), source("map.cov", KN_LAYER_LINES)},
          OV_OP_LABEL_COVERAGE, "")
      .CoverageOutput = 1;
  for (const char* name : {"out", "points"}) {  // the second in place of the labels' own
    set_name(request.OutputRoot, path(name));
    ASSERT_EQ(run(), 0);
    StoredCoverage out = stored(name);
    const Texts areas = out.texts(polygon, {"AREA"});
    Texts found;
    for (const auto& [number, label] : out.file<CoverageLabel>()) {
      found.push_back(std::to_string(label.user_id) + " " + areas.at(label.polygon - 1));
      // The link is kept on both sides: a label names its polygon, and the centroid of that
      // polygon lists the label.
      EXPECT_EQ(out.file<CoverageCentroid>().at(label.polygon).labels, std::vector{number});
    }
    // Label 70 on the shared side belongs to no single face and is left out. 71 falls into the
    // square of 16, 72 into the outside and 73 into the gap.
    EXPECT_EQ(found, (Texts{"71 16", "72 -116", "73 4"})) << name;
  }
}

// They name each other by number, and either may be replaced without the other.
TEST_F(CoverageRuns, LabelsAndPolygonsForgetThoseThatAreReplaced) {
  // The copy gives "out" labels that name polygons, and the run then replaces the polygons alone.
  // The old numbers would point at the wrong ones, so they become 0.
  std::filesystem::copy(path("map"), path("out"));
  ASSERT_EQ(run_into_coverage({areas({{square(20, 0, 1)}})}, OV_OP_OVERLAY), 0);
  const auto labels = stored("out").file<CoverageLabel>();
  EXPECT_EQ(labels.size(), 3u);
  for (const auto& [number, label] : labels) EXPECT_EQ(label.polygon, 0) << number;

  const FileLayer point = layer(ShapefileType::point, {{{{12, 1}}}}, KN_LAYER_POINTS);
  prepare({point, areas({{square(10, 0, 4)}})}, OV_OP_SELECT, kBoth).CoverageOutput = 1;
  set_name(request.OutputRoot, path("map"));
  ASSERT_EQ(run(), 0);
  EXPECT_EQ(stored().file<CoverageLabel>().size(), 1u);
  for (const auto& [number, centroid] : stored().file<CoverageCentroid>())
    EXPECT_EQ(centroid.labels, std::vector<int32_t>{}) << number;
}

TEST_F(CoverageRuns, LinesKnowThePolygonsBesideThem) {
  // The first line runs inside the square of 96. The second goes up along the shared side, with 96
  // on its left and 16 on its right.
  prepare({lines({{{{1, 1}, {3, 1}}}, {{{10, 1}, {10, 3}}}}), source("map.cov")}, OV_OP_SELECT,
          kBoth);
  request.CoverageOutput = request.PolygonParentageTable = 1;
  ASSERT_EQ(run(), 0);
  // The numbers beside the lines are those of the polygons in the source, so the areas are looked
  // up in "map" and not in "out".
  const Texts areas = stored().texts(polygon, {"AREA"});
  Texts sides;
  for (const auto& [number, arc] : stored("out").file<CoverageArc>())
    sides.push_back(areas.at(arc.left_polygon - 1) + " " + areas.at(arc.right_polygon - 1));
  EXPECT_EQ(sorted(sides), (Texts{"96 16", "96 96"}));
  EXPECT_EQ(rows("out.par").size(), 2u);
}

TEST_F(CoverageRuns, PointsAndLinesAreOverlaidFromFiles) {
  start_anew();
  add("a", KN_CLASS_ARCS, {line_of({{0, 5}, {10, 5}}), line_of({{0, 7}, {10, 9}})});
  add("l", KN_CLASS_POINTS, {point_at(2, 5), point_at(12, 1), point_at(30, 20)});
  ASSERT_EQ(build("net"), KN_OK);
  const FileLayer files[][3] = {
      {layer(ShapefileType::point, {{{{2, 5}}}, {{{12, 1}}}, {{{30, 20}}}}, KN_LAYER_POINTS),
       lines({{{{0, 5}, {10, 5}}}, {{{0, 7}, {10, 9}}}}),
       areas({{square(0, 0, 10)}, {square(10, 0, 4)}})},
      {source("net.cov", KN_LAYER_POINTS), source("net.cov", KN_LAYER_LINES), source("map.cov")}};
  const FileLayer other_points =
      layer(ShapefileType::point, {{{{12, 1}}}, {{{3, 3}}}}, KN_LAYER_POINTS);
  // The first line crosses y = 5 at x = 4. The second runs along it from x = 6 to 9, which gives a
  // common line of 3 and no point.
  const FileLayer other_lines = lines({{{{4, 0}, {4, 6}}}, {{{6, 3}, {6, 5}, {9, 5}}}});
  for (const auto& [points, net, parcels] : files) {
    const struct {
      OvOpCode planar, non_planar;
      FileLayer first, second;
      Texts xs;
    } cases[] = {
        {OV_OP_POINTS_AREAS, OV_OP_POINTS_AREAS_NONPLANAR, points, parcels, {"12", "2"}},
        {OV_OP_POINTS_LINES, OV_OP_POINTS_LINES_NONPLANAR, points, net, {"2"}},
        {OV_OP_POINTS_POINTS, OV_OP_POINTS_POINTS_NONPLANAR, points, other_points, {"12"}},
        {OV_OP_LINES_LINES, OV_OP_LINES_LINES_NONPLANAR, net, other_lines, {"4"}},
    };
    for (const auto& c : cases) {
      for (const OvOpCode code : {c.planar, c.non_planar}) {
        SCOPED_TRACE(c.first.source + " " + std::to_string(code));
        const bool of_lines = c.first.type == KN_LAYER_LINES;
        prepare({c.first, c.second}, code, kBoth).NodeParentageTable = 1;
        ASSERT_EQ(run(), 0);
        // A set, so that a point given more than once counts once. It sorts as text, which puts
        // "12" before "2".
        std::set<std::string> xs;
        for (const Parts& point : shapes(of_lines ? "out_p" : "out"))
          xs.insert(std::to_string(std::lround(point[0][0].x)));
        EXPECT_EQ(Texts(xs.begin(), xs.end()), c.xs);
        if (of_lines) {
          EXPECT_EQ(measures("out_l"), Texts(code == c.planar ? 1 : 2, "3.000"));
        } else {
          EXPECT_GE(rows("out.npr").size(), 2 * c.xs.size());
        }
      }
    }
  }
}

// Another program's index is kept by triggers, which run only there.
TEST_F(CoverageRuns, NoIndexOutlivesItsFeatures) {
  OtherProgram other(path("map"));
  const auto query = [&](const std::string& text) { return other.query(text); };
  // The trigger has a quote in its name, which must be doubled again when a run drops it. If it
  // outlived the index, inserting a label would fail, as the table it writes to would be gone.
  query(R"(CREATE TABLE gpkg_extensions (table_name TEXT, extension_name TEXT);
      CREATE TRIGGER "rtree_labels_geom_""insert" AFTER INSERT ON labels
        BEGIN INSERT INTO rtree_labels_geom VALUES (NEW.label, 0, 0, 0, 0); END)");
  for (const std::string table : {"arcs", "labels"})
    query("CREATE VIRTUAL TABLE rtree_" + table + "_geom USING rtree (id, x0, x1, y0, y1);" +
          "INSERT INTO gpkg_extensions VALUES ('" + table + "', 'gpkg_rtree_index');" +
          "UPDATE gpkg_contents SET min_x = 0 WHERE table_name = '" + table + "'");
  // Looks for traces of an index in the schema, the list of extensions and the extents in the list
  // of contents. The helper tables that SQLite makes for an R-tree match the pattern too.
  const auto places = [&] {
    return query(R"(SELECT name FROM sqlite_master WHERE name LIKE 'rtree%geom%' UNION ALL
        SELECT table_name FROM gpkg_extensions UNION ALL
        SELECT table_name FROM gpkg_contents WHERE min_x IS NOT NULL)");
  };
  const std::string before = places();
  prepare({areas({{square(20, 0, 1)}})}).CoverageOutput = 1;
  set_name(request.OutputRoot, path("map"));
  ASSERT_EQ(KN_Context_Open(&request.HookContext), KN_OK);
  // A status other than 0 from the hook ends the run with that status, and the index must then
  // still be there in full.
  request.StepsHook = [](void*, int32_t) -> int32_t { return KN_STATUS_NO_CALLBACK; };
  EXPECT_EQ(run(), KN_STATUS_NO_CALLBACK);
  EXPECT_EQ(places(), before);
  request.StepsHook = nullptr;
  EXPECT_EQ(run(), 0);
  EXPECT_EQ(places(), "");
}

TEST_F(CoverageRuns, LayersOfTheUserStay) {
  const FileLayer layers[] = {lines({{{{0, 0}, {5, 5}}}}), areas({{square(20, 0, 1)}}),
                              layer(ShapefileType::point, {{{{12, 1}}}}, KN_LAYER_POINTS)};
  const auto run_into = [&](const std::string& name, const FileLayer& layer) {
    prepare({layer}, OV_OP_SELECT).CoverageOutput = 1;
    set_name(request.OutputRoot, path(name));
    return run();
  };
  ASSERT_EQ(run_into("net", layers[0]), 0);
  // The statuses follow the order of the layers: lines, areas, points. In "map" the names merely
  // resemble those of the coverage's tables, so nothing stands in the way of a run.
  const struct {
    const char* coverage;
    std::vector<std::string> names;
    int32_t status[std::size(layers)];
  } cases[] = {{"map",
                {"polygons_2020", "polygons of the plan", "centroids_old", "region_links_",
                 "arc_attributes_"},
                {0, 0, 0}},
               // These names are taken where the coverage has no such table itself.
               {"net",
                {"polygons", "centroids", "labels"},
                {0, OV_COVERAGE_POLYGON_WRITE, OV_COVERAGE_LABEL_WRITE}}};
  for (const auto& [coverage, names, status] : cases) {
    OtherProgram other(path(coverage));
    // The name is put in double quotes, which lets it contain blanks. In the last statement it
    // serves as a value: SQLite reads a quoted name that fits no column as a string.
    for (const std::string& name : names)
      for (const std::string text :
           {"CREATE TABLE $ (fid INTEGER PRIMARY KEY, geom BLOB, labels TEXT)",
            "INSERT INTO $ VALUES (1, NULL, 'kept')",
            "INSERT INTO gpkg_contents (table_name, data_type) VALUES ($, 'attributes')"})
        other.query(std::string(text).replace(text.find('$'), 1, '"' + name + '"'));
    for (std::size_t i = 0; i < std::size(layers); ++i) {
      EXPECT_EQ(run_into(coverage, layers[i]), status[i]) << coverage << i;
      for (const std::string& name : names)
        EXPECT_EQ(other.query("SELECT labels FROM \"" + name + '"'), "kept ") << name << i;
    }
  }
}

// Other programs show them as layers, and some of them are always empty. Not all programs strike a
// table that they delete off the list.
TEST_F(CoverageRuns, TablesThatTheUserDeletesAreMadeAnew) {
  OtherProgram other(path("map"));
  for (const std::string name : {"'general_attributes'", "'polygon_attributes'"})
    other.query("DROP TABLE " + name + "; DELETE FROM gpkg_contents WHERE table_name = " + name);
  other.query("DROP TABLE labels; DROP TABLE arc_attributes");
  prepare({areas({{square(20, 0, 1)}})}).CoverageOutput = 1;
  set_name(request.OutputRoot, path("map"));
  EXPECT_EQ(run(), 0);
  EXPECT_EQ(stored().texts(polygon, {"AREA"}), (Texts{"-1", "1"}));

  // This succeeds only if the run left arc_attributes missing. The table is now the user's,
  // although it bears a name that the coverage uses, and the next run has to leave its row alone.
  other.query("CREATE TABLE arc_attributes (of_the_user)");
  other.query("INSERT INTO arc_attributes VALUES ('kept')");
  EXPECT_EQ(run(), 0);
  EXPECT_EQ(other.query("SELECT * FROM arc_attributes"), "kept ");
}

TEST_F(CoverageRuns, AReadThatFailsReplacesNothing) {
  const std::string before = contents("map/coverage.gpkg");
  prepare({areas({{square(20, 0, 1)}})}).CoverageOutput = 1;
  set_name(request.OutputRoot, path("map"));
  sqlite3_vfs* disk = sqlite3_vfs_find(nullptr);
  disk->xSetSystemCall(disk, "pread64", reinterpret_cast<sqlite3_syscall_ptr>(read_or_fail));
  int32_t failed = 0;
  // One more read works on each turn, so the failure moves through the run read by read until a
  // run succeeds. The file must differ from its old bytes after that run and after no other.
  for (int32_t status = 1; status; failed += status != 0) {
    reads_that_work = failed;
    status = run();
    EXPECT_EQ(contents("map/coverage.gpkg") == before, status != 0) << failed;
  }
  // Shows that the replaced call was used. Otherwise the first run would succeed and the loop
  // would prove nothing.
  EXPECT_GT(failed, 0);
  disk->xSetSystemCall(disk, nullptr, nullptr);
}

TEST_F(CoverageRuns, DamageGivesAStatus) {
  EXPECT_EQ(run({source("none.cov")}), OV_COVERAGE_OPEN);
  EXPECT_EQ(run({source("town.cov.region.none")}), OV_COVERAGE_POLYGONS);
  EXPECT_EQ(run({source("town.cov", KN_LAYER_POINTS)}, OV_OP_SELECT), OV_COVERAGE_LABELS);

  // The damage adds up from here on, so the order of the checks matters. A wrong node does not
  // disturb the output as a shapefile, but building rings for a coverage fails on it.
  change<CoverageArc>(1, [](CoverageArc& arc) { arc.to_node = 99; });
  EXPECT_EQ(run({source("map.cov")}, OV_OP_SELECT), 0);
  EXPECT_EQ(run_into_coverage({source("map.cov")}, OV_OP_COVERAGE_RINGS), OV_COVERAGE_OPEN_RING);
  change<CoverageArc>(1, [](CoverageArc& arc) { arc.points.back().x += 1; });
  EXPECT_EQ(run({source("map.cov")}, OV_OP_SELECT), OV_COVERAGE_OPEN_RING);
  EXPECT_EQ(run_into_coverage({source("map.cov")}, OV_OP_SELECT), OV_COVERAGE_OPEN_RING);
  change<CoveragePolygon>(2, [](CoveragePolygon& list) { list.entries[0].arc = 99; });
  EXPECT_EQ(run({source("map.cov")}), OV_COVERAGE_ARC_READ);
  change<CoverageArc>(1, [](CoverageArc& arc) { arc.left_polygon = 67'108'864; });
  EXPECT_EQ(run_into_coverage({source("map.cov")}, OV_OP_SELECT), OV_TOO_MANY_SEGMENTS);
  // NaN is neither below a minimum nor above a maximum, so a plain comparison with both limits
  // would let it through.
  change<CoverageArc>(1, [](CoverageArc& arc) { arc.points[1].x = NAN; });
  EXPECT_EQ(run({source("map.cov", KN_LAYER_LINES)}), OV_X_OUT_OF_RANGE);
  EXPECT_FALSE(exists("v1.2/out"));
}

TEST_F(CoverageRuns, FailedRunsReplaceNothing) {
  const auto files = [&](const std::string& name) {
    return contents(name + "/coverage.gpkg") + contents(name + "/polygons.par");
  };
  ASSERT_EQ(run_into_coverage({source("map.cov")}, OV_OP_OVERLAY), 0);
  const std::string before = files("out"), town = files("town");
  prepare({source("town.cov")}).CoverageOutput = 1;
  ASSERT_EQ(KN_Context_Open(&request.HookContext), KN_OK);
  request.StepsHook = [](void*, int32_t) -> int32_t { return KN_STATUS_NO_CALLBACK; };
  EXPECT_EQ(run(), KN_STATUS_NO_CALLBACK);
  EXPECT_EQ(files("out"), before);
  request.StepsHook = nullptr;

  // Regions are built last. The files beside the coverage belong to it.
  const auto areas = [&] { return stored("out").texts(region, {"AREA"}, "zones"); };
  const auto run_with_files = [&](const std::string& name) {
    prepare({source(name)}, OV_OP_OVERLAY_NONPLANAR);
    request.CoverageOutput = request.PolygonShapeOutput = request.PolygonParentageTable = 1;
    return run();
  };
  const auto beside = [&] { return contents("out.shp") + contents("out.par"); };
  ASSERT_EQ(run_with_files("town.cov.region.zones"), 0);
  const Texts whole = areas();
  const std::string files_of_whole = beside();
  // A write beyond the limit on file size raises SIGXFSZ, which would end the whole program. With
  // the signal ignored the write fails instead, much as on a full disk.
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  // The room grows by 8192 bytes a turn until a run succeeds, so that the failures strike at
  // different stages of the writing.
  for (rlim_t room = 0, status = 1; status; room += 8192) {
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    // The soft limit alone goes down, since an ordinary process could not raise a lowered hard
    // limit again.
    const rlimit full{room, limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    status = run_with_files("map.cov");
    setrlimit(RLIMIT_FSIZE, &limit);
    // "map" has no regions, so the list is empty after success; until then the regions of "town"
    // must remain.
    EXPECT_EQ(areas(), status ? whole : Texts{}) << room;
    EXPECT_EQ(beside() == files_of_whole, status != 0) << room;
  }
  std::signal(SIGXFSZ, handler);

  prepare({source("town.cov")}).CoverageOutput = 1;
  request.OutputRoot[0] = 0;
  EXPECT_EQ(run(), OV_COVERAGE_FILE);
  EXPECT_EQ(files("town"), town);
}

TEST_F(CoverageRuns, GarbledFilesDoNoHarm) {
  const std::string sound = contents("town/coverage.gpkg");
  // Places that hold a zero are passed over, as much of a database page may be unused.
  std::vector<std::size_t> used;
  for (std::size_t at = 0; at < sound.size(); ++at)
    if (sound[at]) used.push_back(at);
  const std::pair<const char*, OvOpCode> kReadings[] = {
      {"town.cov", OV_OP_SELECT},
      {"town.cov", OV_OP_INTEGRATE},
      {"town.cov.region.zones", OV_OP_COVERAGE_RINGS}};
  for (const uint32_t seed : dense::seeds(60)) {
    std::mt19937 random(seed);
    // The three changes draw from all of these places, their last half and their last third: of
    // 900, the third change falls among the last 300. Seeds divisible by 10 also cut the file
    // short.
    std::string bytes = sound;
    // The features lie behind the schema.
    for (int i = 0; i < 3; ++i)
      bytes[used[used.size() - 1 - random() % (used.size() / (i + 1))]] = random();
    if (seed % 10 == 0) bytes.resize(random() % bytes.size());
    text_file("town/coverage.gpkg", bytes);
    const auto [name, code] = kReadings[seed % std::size(kReadings)];
    // The status is left unchecked, because some damage may go unnoticed. What counts is that the
    // run returns.
    run_into_coverage({source(name)}, code);
  }
}

}  // namespace
