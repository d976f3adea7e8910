/*
 * Runs overlays from shapefiles to shapefiles and checks measures, parentage tables, status codes
 * and which files remain in the folder. A test writes its sources through the fixture, fills the
 * shared request, runs it and reads the results back. Several tests first spoil something, such as
 * a byte of a source, the disk or a name, and expect a status while earlier results stay as they
 * were. The last part sends random layers through the host interface too and balances both answers
 * source by source.
 */
#include <sys/resource.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <map>
#include <random>

#include "tests/exchange/exchange_fixture.h"
#include "tests/support/dense_data.h"

// Set to n, it lets n saves pass and fails the next one. That failure takes it to -1, and counting
// down from there does not meet 0 again, so one setting gives one failure.
static thread_local int saves_that_work = -1;  // all

// Takes the place of the system's, for a disk that fails to write what it has taken.
int fsync(int file) {
  // Calls fdatasync because fsync here would be this function again.
  if (saves_that_work-- != 0) return fdatasync(file);
  errno = EIO;
  return -1;
}

namespace {

using Shapefiles = ExchangeTest;
using memory_host::Vertex;

constexpr auto kPointZ = ShapefileType{11}, kPointM = ShapefileType{21};
constexpr auto kMultipointZ = ShapefileType{18}, kMultipointM = ShapefileType{28};

TEST_F(Shapefiles, OverlayTwoSquares) {
  // The squares of 4 share a unit square, which leaves 3, 1 and 3. The null shape ahead of the
  // second square takes number 1 of its layer, so the parentage rows name that square as source 2.
  const std::vector layers{areas({{square(0, 0, 2)}}), areas({{}, {square(1, 1, 2)}})};
  for (const OvOpCode code : {OV_OP_OVERLAY, OV_OP_SELECT}) {
    prepare(layers, code, kEither).PolygonParentageTable = 1;
    ASSERT_EQ(run(), 0);
    EXPECT_EQ(attributes(), (Texts{"1 3.000", "2 1.000", "3 3.000"}));
    // Each row holds the result, the layer and the source; result 2, the shared square, has a row
    // for each of its two sources.
    EXPECT_EQ(rows("out.par"), (Texts{"1 1 1", "2 1 1", "2 2 2", "3 2 2"}));
  }
  ASSERT_EQ(run(layers, OV_OP_OVERLAY, kBoth), 0);
  EXPECT_EQ(attributes(), Texts{"1 1.000"});
  // Selections are postfix: NOT applies to layer 2 alone before AND joins it to layer 1, so 4 - 1
  // = 3 remains.
  ASSERT_EQ(run(layers, OV_OP_OVERLAY, "{SEL 1; SEL 2; NOT; AND}"), 0);
  EXPECT_EQ(attributes(), Texts{"1 3.000"});
  ASSERT_EQ(run(layers, OV_OP_OVERLAY, "{SEL 1; SEL 2; OR; IDL A}"), 0);
  EXPECT_EQ(attributes(), Texts{"1 7.000"});

  prepare(layers, OV_OP_INTEGRATE, kEither).PolygonParentageTable = 1;
  ASSERT_EQ(run(), 0);
  // The columns come in another order here: layer, source, result. The last row says that shape 2
  // of layer 2 has a share in result 3.
  EXPECT_EQ(rows("out.par"), (Texts{"1 1 1", "1 1 2", "2 2 2", "2 2 3"}));
}

TEST_F(Shapefiles, HoleThatTouchesIsARingOfItsOwn) {
  prepare({areas(holed_squares())});
  // With both kinds asked for, the areas keep the plain name and the lines go to out_l.
  request.PolygonShapeOutput = request.LineShapeOutput = 1;
  ASSERT_EQ(run(), 0);
  EXPECT_EQ(attributes(), (Texts{"1 96.000", "2 94.000"}));
  EXPECT_EQ(shapes().at(0).size(), 2u);
  EXPECT_EQ(shapes().at(1).size(), 2u);
  // The touching hole measures 4 + 2 * sqrt(13) = 11.211. Its square keeps an unbroken outline of
  // 40, so the shared corner neither cuts the outline nor joins the rings.
  EXPECT_EQ(measures("out_l"), (Texts{"11.211", "40.000", "40.000", "8.000"}));
}

TEST_F(Shapefiles, LinesKeepTheirDirectionAndSources) {
  // Inside the square the vertical line keeps 10 of its 30, and the two parts of the second shape
  // keep 2 and 1. The repeated point (5, 5) must not split the first line.
  const std::vector layers{
      lines({{{{5, 20}, {5, 5}, {5, 5}, {5, -10}}}, {{{-5, 1}, {2, 1}}, {{8, 1}, {9, 1}}}}),
      areas({{square(0, 0, 10)}})};
  for (const OvOpCode code : {OV_OP_SELECT, OV_OP_OVERLAY}) {
    for (const int32_t parentage : {0, 1}) {
      prepare(layers, code, kBoth).ChainParentageTable = parentage;
      ASSERT_EQ(run(), 0);
      EXPECT_EQ(measures(), (Texts{"1.000", "10.000", "2.000"})) << code << ' ' << parentage;
    }
    // The inner loop ends with the table switched on, so this reads what the last run wrote.
    // Results 1 and 2 are the two parts of source 2.
    EXPECT_EQ(rows("out.lpr"), (Texts{"1 1 2", "2 1 2", "3 1 1"}));
    for (const Parts& line : shapes())
      EXPECT_TRUE(line[0].front().y > line[0].back().y || line[0].front().x < line[0].back().x);
  }
  // Joining puts 10 + 2 + 1 = 13 into one record; the pieces do not meet, so it keeps three parts.
  ASSERT_EQ(run(layers, OV_OP_JOINED_LINES, kBoth), 0);
  EXPECT_EQ(attributes(), Texts{"1 13.000"});
  EXPECT_EQ(shapes().at(0).size(), 3u);
}

TEST_F(Shapefiles, PointsOfEveryType) {
  const FileLayer zones = areas({{square(-10, -10, 20)}});
  for (const ShapefileType type : {ShapefileType::point, kPointZ, kPointM}) {
    // Of the four records the second lies outside the zone and the third is a null shape. The null
    // shape still counts, which is why (2, 3) is source 4.
    const FileLayer points =
        layer(type, {{{{0, 0}}}, {{{20, 0}}}, {}, {{{2, 3}}}}, KN_LAYER_POINTS);
    prepare({points, zones}, OV_OP_SELECT, kBoth);
    request.PolygonParentageTable = request.NodeParentageTable = 1;
    ASSERT_EQ(run(), 0);
    EXPECT_EQ(rows("out.npr"), (Texts{"1 1 1", "2 1 4"}));
    EXPECT_EQ(rows("out.par"), (Texts{"1 1 2 1", "2 1 2 1"}));
    EXPECT_NEAR(shapes().at(1)[0][0].y, 3, 1e-6);
    // The reader takes the name without its suffix. It is cut at the last point, since the
    // folder's name has one too.
    EXPECT_EQ(ShapefileReader(points.source.substr(0, points.source.rfind('.'))).extent().xmin, 0);
  }
  for (const ShapefileType type : {ShapefileType::multipoint, kMultipointZ, kMultipointM}) {
    const FileLayer points =
        layer(type, {{{{1, 1}, {20, 0}, {2, 2}}}, {{{3, 3}}}}, KN_LAYER_POINTS);
    ASSERT_EQ(run({points, zones}, OV_OP_SELECT, kBoth), 0);
    // By default each selected point is a record of its own, and points of one multipoint share
    // its number. The point (20, 0) is outside the zone.
    EXPECT_EQ(attributes(), (Texts{"1", "1", "2"}));
    // The same request runs again with both options on, and the two points of the first shape come
    // back as one record.
    request.PointShapeOutput = request.MultipointShapeOutput = 1;
    ASSERT_EQ(run(), 0);
    EXPECT_EQ(attributes(), (Texts{"1", "2"}));
    EXPECT_EQ(shapes().at(0).at(0).size(), 2u);
  }
}

TEST_F(Shapefiles, ResultsMayReplaceTheirSource) {
  const FileLayer zones = areas({{square(0, 0, 10)}});
  // The root of the results is the name of the point file itself, so the run must be done with
  // reading before it puts the new file in place.
  for (const OvOpCode code : {OV_OP_SELECT, OV_OP_POINTS_AREAS}) {  // the first reads points twice
    const FileLayer points =
        layer(ShapefileType::point, {{{{1, 1}}}, {{{20, 3}}}}, KN_LAYER_POINTS);
    prepare({points, zones}, code, kBoth);
    const std::string name = std::filesystem::path(points.source).stem();
    set_name(request.OutputRoot, path(name));
    text_file(name + ".qix", "where the old points lie");
    ASSERT_EQ(run(), 0);
    EXPECT_EQ(shapes(name).size(), 1u);
    EXPECT_EQ(attributes(name), Texts{"1"});
    // An index beside the source describes the old points and would mislead readers of the new
    // ones, so it has to go with them.
    EXPECT_FALSE(exists("v1.2/" + name + ".qix"));
  }
}

// One begins and ends while the other writes.
TEST_F(Shapefiles, RunsUnderOneNameDoNotMeet) {
  // This is a copy, taken before the next call overwrites the shared request. Both requests keep
  // the root "out", and the outer one, which finishes last, decides what stands there.
  OverlayControlData inner = prepare({areas(holed_squares())});
  prepare({areas({{square(0, 0, 3)}})}).PolygonParentageTable = inner.PolygonParentageTable = 1;
  run_at_first_step(inner);
  text_file("out.par~", "the user's");
  ASSERT_EQ(run(), 0);
  EXPECT_EQ(attributes(), Texts{"1 9.000"});
  EXPECT_EQ(rows("out.par"), Texts{"1 1 1"});
  EXPECT_EQ(contents("out.par~"), "the user's");
  // Two sources of three files, the three files of the result, then out.par and the user's
  // out.par~. A temporary file left behind by either run would raise the count.
  EXPECT_EQ(std::ranges::distance(std::filesystem::directory_iterator(path(""))), 2 * 3 + 3 + 2);
}

TEST_F(Shapefiles, EachKindOfResultHasItsFile) {
  const FileLayer parcels = areas({{square(0, 0, 10)}}), roads = lines({{{{-5, 5}, {15, 5}}}});
  const FileLayer wells = layer(ShapefileType::point, {{{{2, 2}}}, {{{12, 5}}}}, KN_LAYER_POINTS);
  ASSERT_EQ(run({parcels, roads, wells}, OV_OP_INTEGRATE, "{SEL 1; SEL 2; OR; SEL 3; OR}"), 0);
  EXPECT_EQ(measures("out_a"), Texts{"100.000"});
  // The road crosses the parcel from x = -5 to 15 and is expected whole, with its full length of
  // 20.
  EXPECT_EQ(measures("out_l"), Texts{"20.000"});
  EXPECT_EQ(attributes("out_p"), (Texts{"1", "2"}));

  prepare({parcels, roads, wells}, OV_OP_SPLIT);
  request.PolygonShapeOutput = request.PointShapeOutput = 1;
  ASSERT_EQ(run(), 0);
  // The road at y = 5 halves the parcel of 100.
  EXPECT_EQ(measures(), (Texts{"50.000", "50.000"}));
}

TEST_F(Shapefiles, AreasComeFromPolygonsOrFromLinesThatEncloseThem) {
  // The line at x = 4 runs past the square at both ends and divides it into 4 * 10 and 6 * 10. The
  // ends that stick out enclose nothing.
  const Parts fence{square(0, 0, 10), {{4, -1}, {4, 11}}};
  const FileLayer fences = layer(ShapefileType::polyline, {fence}, KN_LAYER_AREAS);
  for (const int32_t type : {KN_LAYER_AREAS, KN_LAYER_LINES}) {
    ASSERT_EQ(run({{fences.source, type}}, OV_OP_POLYGONIZE), 0);
    EXPECT_EQ(measures(), (Texts{"40.000", "60.000"})) << type;
  }
  // The same file that can be polygonized is refused as a source of areas for an overlay, since
  // its shapes are lines.
  EXPECT_EQ(run({fences}), OV_SOURCE_TEXT);
  EXPECT_EQ(run({layer(ShapefileType::polygon_z, {{square(0, 0, 1)}}, KN_LAYER_AREAS)}), 0);
  EXPECT_EQ(run({layer(ShapefileType{25}, {{square(0, 0, 1)}}, KN_LAYER_AREAS)}),
            OV_SHAPEFILE_TYPE);
  EXPECT_EQ(run({{path("missing.shp")}}), OV_SHAPEFILE_OPEN);
}

// Streets along a parallel, points without coordinates, rows that are only marked as deleted.
TEST_F(Shapefiles, OfOtherPrograms) {
  constexpr double kNorth = 5e6, kNone = -std::numeric_limits<double>::max();
  // The header takes 32 bytes, the one column another 32 and the end mark 1. A row is the deletion
  // flag and one digit.
  constexpr std::size_t kRowsAt = 65, kRowBytes = 2;
  std::vector<Parts> street;
  // Each street is one unit long and rises or falls by at most 6e-8, far out at y = 5e6, so the
  // digits of the coordinates are nearly used up.
  for (int i = 0; i < 100; ++i)
    street.push_back({{{7.6 * i, kNorth + 1e-8 * (i % 7)}, {7.6 * i + 1, kNorth}}});
  const FileLayer parcels = areas({{square(0, 0, 10)}, {square(20, 0, 1)}, {square(1e6, 0, 1)}});
  std::string rows = contents("in1.dbf");
  // Marks the row of the third parcel, at offset 65 + 2 * 2 = 69. Its shape is still in the .shp,
  // yet the result must hold two areas and not three.
  rows.at(kRowsAt + 2 * kRowBytes) = '*';
  text_file("in1.dbf", rows);
  const struct {
    FileLayer layer;
    int32_t status;
    Texts measures;
  } cases[] = {
      {lines(street), 0, Texts(100, "1.000")},
      {lines({{{{0, kNorth}, {10, kNorth}}}}), 0, {"10.000"}},
      {lines({{{{kNorth, 0}, {kNorth, 10}}}}), 0, {"10.000"}},
      {layer(ShapefileType::point, {{{{1, 1}}}}, KN_LAYER_POINTS), 0, {"1"}},
      {layer(ShapefileType::point, {{{{kNone, kNone}}}}, KN_LAYER_POINTS), OV_X_OUT_OF_RANGE, {}},
      {layer(ShapefileType::point, {{{{1, 1}}}, {{{kNone, kNone}}}}, KN_LAYER_POINTS),
       OV_X_OUT_OF_RANGE,
       {}},
      {parcels, 0, {"1.000", "100.000"}},
  };
  for (const auto& [layer, status, expected] : cases) {
    EXPECT_EQ(run({layer}, OV_OP_INTEGRATE), status) << layer.source;
    // A failed run leaves the files of the case before it, so there is nothing of its own to
    // compare.
    if (status) continue;
    EXPECT_EQ(measures(), expected) << layer.source;
  }
}

// Reading this file is an error of the disk from the first byte on.
TEST_F(Shapefiles, WhatCannotBeReadIsNotTakenForMissing) {
  const char* const kUnreadable = "/proc/self/mem";
  const FileLayer parcels = areas(holed_squares());
  // A selection file or attribute table that is absent does not stop the run, but one that exists
  // and fails on reading must.
  EXPECT_EQ(run({parcels}, OV_OP_OVERLAY, "missing"), 0);
  EXPECT_EQ(run({parcels}, OV_OP_OVERLAY, kUnreadable), OV_CODE_FILE);
  std::filesystem::remove(path("in1.dbf"));
  EXPECT_EQ(run({parcels}), 0);
  // The link takes the place of the table just removed, so the name exists again and every read
  // through it fails.
  std::filesystem::create_symlink(kUnreadable, path("in1.dbf"));
  EXPECT_EQ(run({parcels}), OV_SHAPEFILE_OPEN);
}

// The header of an empty file says (0, 0), which would cost far-off data most of their digits.
TEST_F(Shapefiles, EmptyFilesHaveNoExtent) {
  ASSERT_EQ(run({areas({})}), 0);
  EXPECT_TRUE(shapes().empty());
  ASSERT_EQ(run({areas({}), areas({{square(4e7, 4e7, 0.0625)}})}, OV_OP_OVERLAY, kEither), 0);
  // The square has an area of 0.0625 * 0.0625 = 0.0039, shown as 0.004. It comes out right just if
  // coordinates near 4e7 keep their small digits.
  EXPECT_EQ(attributes(), Texts{"1 0.004"});
}

TEST_F(Shapefiles, FilteredShapesKeepTheirNumbers) {
  // The square at (100, 100) is far from the other layer, so filtering may drop it early. The one
  // behind it must still be reported as source 2 of layer 1.
  prepare({areas({{square(100, 100, 1)}, {square(0, 0, 2)}}), areas({{square(1, 1, 2)}})},
          OV_OP_OVERLAY, kBoth);
  request.PreOverlay = request.PolygonParentageTable = 1;
  ASSERT_EQ(run(), 0);
  EXPECT_EQ(rows("out.par"), (Texts{"1 1 2", "1 2 1"}));
}

TEST_F(Shapefiles, MeasuresFitTheirColumns) {
  ASSERT_EQ(run({areas({{square(0, 0, 1000)}, {square(2000, 0, 2000)}})}), 0);
  EXPECT_EQ(measures(), (Texts{"1.000", "1000000.00"}));
  ASSERT_EQ(run({lines({{{{0, 0}, {1e6, 0}}}, {{{0, 1e6}, {2.5e6, 1e6}}}})}, OV_OP_SELECT), 0);
  EXPECT_EQ(measures(), (Texts{"1000000.00", "2.500"}));
  // The length is about 1.4e16, and the run has to answer with a status of its own for it.
  EXPECT_EQ(run({lines({{{{0, 0}, {1e16, 1e16}}}})}, OV_OP_SELECT), OV_SHAPEFILE_VALUE);
}

TEST_F(Shapefiles, FullDiskReplacesNothing) {
  std::vector<Parts> many;
  for (int i = 0; i < 1000; ++i) many.push_back({square(2 * i, 0, 1)});
  prepare({areas(many)});
  ASSERT_EQ(run(), 0);
  const auto results = [&] { return contents("out.shp") + contents("out.shx"); };
  const std::string whole = results();
  rlimit before;
  getrlimit(RLIMIT_FSIZE, &before);
  // By default the signal for exceeding the size limit ends the process. Ignored, it lets the
  // write fail with an error that the run can report.
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  // The limits stop a file at its first byte, early on, and one byte short of the whole .shp,
  // where the failure may surface as late as the last flush.
  for (const rlim_t room : {rlim_t{0}, rlim_t{1000}, rlim_t{contents("out.shp").size() - 1}}) {
    // Only the soft limit is lowered; with the hard one kept, it can be raised again.
    const rlimit full{room, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    const int32_t status = run();
    // Lifted before anything is checked, so that output of the test itself does not run into the
    // limit.
    setrlimit(RLIMIT_FSIZE, &before);
    EXPECT_EQ(status, OV_SHAPEFILE_WRITE) << room;
    EXPECT_EQ(results(), whole) << room;
  }
  std::signal(SIGXFSZ, handler);
}

// Whichever of a shapefile's files cannot be replaced, the others stay too.
TEST_F(Shapefiles, NewFilesNeverStandBesideOldOnes) {
  const FileLayer small = areas({{square(0, 0, 1)}}), large = areas({{square(0, 0, 2)}});
  for (const std::string refused : {".dbf", ".shx", ".shp"}) {
    ASSERT_EQ(run({small}), 0);
    // Gathers the files of the result that can be read: the refused one is a directory by then,
    // and absent ones count as empty.
    const auto others = [&] {
      std::string bytes;
      for (const std::string suffix : {".dbf", ".shx", ".shp"})
        if (suffix != refused && exists("v1.2/out" + suffix)) bytes += contents("out" + suffix);
      return bytes;
    };
    const std::string before = others();
    std::filesystem::remove(path("out" + refused));
    // A directory of that name cannot be replaced by a file, so the new set fails at this member
    // whichever order the files are moved in.
    std::filesystem::create_directory(path("out" + refused));
    EXPECT_EQ(run({large}), OV_SHAPEFILE_WRITE) << refused;
    EXPECT_EQ(others(), before) << refused;
    // Two sources of three files and the three names of the result, the directory among them; more
    // would mean leftovers.
    EXPECT_EQ(std::ranges::distance(std::filesystem::directory_iterator(path(""))), 9) << refused;
    // Where nothing was, nothing is left.
    for (const char* suffix : {".dbf", ".shx", ".shp"})
      if (suffix != refused) std::filesystem::remove(path("out") + suffix);
    EXPECT_EQ(run({large}), OV_SHAPEFILE_WRITE) << refused;
    EXPECT_EQ(others(), "") << refused;
    // Clears the directory, so that the next round can write all three files first.
    std::filesystem::remove(path("out" + refused));
  }
}

TEST_F(Shapefiles, FailedRunsReplaceNothing) {
  const auto results = [&] { return contents("out.shp") + contents("out.par"); };
  prepare({areas(holed_squares())}).PolygonParentageTable = 1;
  ASSERT_EQ(run(), 0);
  const std::string before = results();
  prepare({areas({{square(0, 0, 3)}})}).PolygonParentageTable = 1;
  ASSERT_EQ(KN_Context_Open(&request.HookContext), KN_OK);
  // A status other than zero from the hook ends the run, and the caller gets that same status.
  request.StepsHook = [](void*, int32_t) -> int32_t { return KN_STATUS_NO_CALLBACK; };
  EXPECT_EQ(run(), KN_STATUS_NO_CALLBACK);
  EXPECT_EQ(results(), before);

  request.StepsHook = nullptr;
  // The run saves the three files of the shapefile first and the parentage table fourth. Even when
  // the table alone fails, the finished shapefile must not replace the old one, or the two would
  // disagree.
  for (int files = 0; files < 4; ++files) {
    saves_that_work = files;
    EXPECT_EQ(run(), files < 3 ? OV_SHAPEFILE_WRITE : OV_TABLE_PARENTAGE);
    EXPECT_EQ(results(), before) << files;
  }
  saves_that_work = -1;
  EXPECT_EQ(run(), 0);
  EXPECT_EQ(measures(), Texts{"9.000"});
}

TEST_F(Shapefiles, FalseClaimsAreRefused) {
  // The file header takes 100 bytes and the record header 8. In the record the type is at 0, the
  // number of parts at 36, that of points at 40, the part starts at 44 and 48, and the coordinates
  // begin at 52. The last case sets the top two bytes of the first x, which makes it infinite.
  constexpr std::size_t kRecordAt = 108;
  const struct {
    const char* suffix;
    std::size_t at;
    std::string bytes;  // none: the file ends there
    int32_t status;
  } cases[] = {
      {".shp", 200, "", OV_SHAPEFILE_READ},
      {".shx", 104, "", OV_SHAPEFILE_OPEN},
      {".shx", 24, "\x01", OV_SHAPEFILE_OPEN},              // two million records
      {".shx", 27, "\x36", OV_SHAPEFILE_OPEN},              // one record of two
      {".shx", 111, "\x22", OV_SHAPEFILE_READ},             // the second lies in the header
      {".shp", kRecordAt, "\x06", OV_SHAPEFILE_READ},       // the type
      {".shp", kRecordAt, "\x01", OV_SHAPEFILE_READ},       // a point among polygons
      {".shp", kRecordAt + 40, "\x09", OV_SHAPEFILE_READ},  // the hole is not closed
      {".shp", kRecordAt + 43, "\x02", OV_SHAPEFILE_READ},  // 33 million points
      {".shp", kRecordAt + 44, "\x07", OV_SHAPEFILE_READ},  // part starts 7, 5
      {".shp", kRecordAt + 48, "\x0a", OV_SHAPEFILE_READ},  // 0, 10 of 10 points
      {".shp", kRecordAt + 52 + 6, "\xf0\x7f", OV_X_OUT_OF_RANGE},
  };
  for (const auto& [suffix, at, bytes, status] : cases) {
    // Written anew for each case, so that damage does not add up.
    write_shapefile(path("bad"), ShapefileType::polygon, holed_squares());
    const std::string name = std::string("bad") + suffix;
    // Overwrites bytes in place and keeps the length; without bytes everything from the offset on
    // is cut off.
    text_file(name, contents(name).replace(at, bytes.empty() ? name.npos : bytes.size(), bytes));
    testing::internal::CaptureStderr();
    EXPECT_EQ(run({{path("bad.shp")}}), status) << suffix << ' ' << at;
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  }
}

TEST_F(Shapefiles, RingsCloseWithinTheTolerance) {
  Parts open{square(0, 0, 10)};
  // Moves the closing point 0.01 away from the start, ten times the first tolerance and exactly
  // the second, which must suffice.
  open[0].back().x = 0.01;
  prepare({areas({open, {square(20, 0, 1)}})}).Tolerance = 0.001;
  EXPECT_EQ(run(), OV_SHAPEFILE_READ);
  request.Tolerance = 0.01;
  ASSERT_EQ(run(), 0);
  EXPECT_EQ(shapes().size(), 2u);

  // The end of the second ring is as near to the start of the first as that one's own.
  const Parts near{{{0, 0}, {-9, 5}, {-9, -5}, {0.002, -0.012}},
                   {{0.003, 0.024}, {9, 5}, {9, 9}, {0.001, 0.012}}};
  // This call prepares the request anew, so the tolerance is back at zero and has to be set again
  // below. Each ring has a gap of 0.0122, while the second one's end is 0.0120 from the first
  // one's start: going by the nearest point would pair the wrong ends.
  ASSERT_EQ(run({areas({near})}), OV_SHAPEFILE_READ);
  request.Tolerance = 0.01;
  EXPECT_EQ(run(), 0);
}

TEST_F(Shapefiles, ExtentsAreThoseOfTheShapes) {
  constexpr std::size_t kExtentAt = 36;
  // Made in this order, the wide square is in1 and the parcels are in2, whose index gets the false
  // claims.
  const FileLayer wide = areas({{square(-50, 0, 100)}}), parcels = areas(holed_squares());
  const std::string index = contents("in2.shx");
  // The parcels truly span (0, 0) to (30, 10). The claims are far too wide, too narrow for the
  // second square, empty, and not a number.
  const double claims[][4] = {{0, 0, 1e12, 10}, {0, 0, 10, 10}, {0, 0, 0, 0}, {NAN, 0, 0, 0}};
  for (const auto& claim : claims) {
    // Goes by size and not by terminator, as the doubles are full of zero bytes.
    const std::string_view bytes(reinterpret_cast<const char*>(claim), sizeof claim);
    text_file("in2.shx", std::string(index).replace(kExtentAt, bytes.size(), bytes));
    // Filtering by extent would drop a parcel if it believed a claim that is too narrow, so both
    // ways are tried.
    for (const int32_t pre_overlay : {0, 1}) {
      prepare({parcels, wide}, OV_OP_OVERLAY, kBoth).PreOverlay = pre_overlay;
      ASSERT_EQ(run(), 0);
      EXPECT_EQ(measures(), (Texts{"94.000", "96.000"})) << claim[2];
    }
    ASSERT_EQ(run({parcels}), 0);
    EXPECT_EQ(measures(), (Texts{"94.000", "96.000"})) << claim[2];
  }
}

TEST_F(Shapefiles, ResultsWithoutANameReplaceNoSource) {
  const FileLayer parcels = areas(holed_squares()), roads = lines({{{{-5, 1}, {15, 1}}}});
  const std::string before = contents("in2.shp") + contents("in2.dbf");
  // Without a root the results go by the name of the last source, here in2. An overlay adds no
  // suffix to it and would write over the roads, so it must refuse.
  prepare({parcels, roads}, OV_OP_OVERLAY, kBoth).OutputRoot[0] = 0;
  EXPECT_EQ(run(), OV_SHAPEFILE_OPEN);
  EXPECT_EQ(contents("in2.shp") + contents("in2.dbf"), before);

  // This operation adds a suffix for each kind of result, so the borrowed name becomes in2_l and
  // meets no source.
  prepare({parcels, roads}, OV_OP_INTEGRATE, kEither).OutputRoot[0] = 0;
  ASSERT_EQ(run(), 0);
  EXPECT_EQ(measures("in2_l"), Texts{"20.000"});

  prepare({parcels}).OutputRoot[0] = 0;
  request.ChainSidesTable = 1;
  ASSERT_EQ(run(), 0);
  text_file("in1.bnd", "-1000000000 1000000000 -1000000000 1000000000");
  // The request is otherwise the one just run, with its root still empty and its table still asked
  // for, but the source is now the table in1.cx.
  set_name(request.InputFile[0], path("in1.cx"));
  EXPECT_EQ(run(), OV_TABLE_CX);
}

TEST_F(Shapefiles, GarbledFilesGiveAStatusOrAResult) {
  const FileLayer zones = areas({{square(5, 5, 20)}});
  const std::pair<ShapefileType, int32_t> kinds[] = {{ShapefileType::polygon, KN_LAYER_AREAS},
                                                     {ShapefileType::polyline, KN_LAYER_LINES},
                                                     {kMultipointZ, KN_LAYER_POINTS}};
  // A seed fixes the kind of file and all its damage, so a failure can be repeated from its
  // number.
  for (const uint32_t seed : dense::seeds(300)) {
    std::mt19937 random(seed);
    const auto& [type, layer_type] = kinds[seed % 3];
    write_shapefile(path("bad"), type, holed_squares());
    const std::string name = random() % 4 ? "bad.shp" : "bad.shx";
    std::string bytes = contents(name);
    // Changes one to four bytes. Half of the new values are below 8, where types, counts and part
    // starts of small files lie, so that more of the damage gets past the first checks.
    for (uint32_t changes = 1 + random() % 4; changes; --changes)
      bytes[random() % bytes.size()] = static_cast<char>(random() % 2 ? random() : random() % 8);
    // One file in eight is also cut short, possibly to nothing.
    if (random() % 8 == 0) bytes.resize(random() % bytes.size());
    text_file(name, bytes);
    const OvOpCode code = seed % 2 && layer_type != KN_LAYER_POINTS ? OV_OP_OVERLAY : OV_OP_SELECT;
    // Either outcome will do, so the status is not checked; but a result that claims success must
    // be readable to its end.
    if (run({{path("bad.shp"), layer_type}, zones}, code, kEither) == 0) shapes();
  }
}

// ---- The same data through a host

// Area, length or the number of points.
double measure(const Parts& parts, int32_t layer_type) {
  double sum = 0;
  for (const auto& part : parts) {
    if (layer_type == KN_LAYER_POINTS) sum += static_cast<double>(part.size());
    for (std::size_t i = 1; i < part.size(); ++i) {
      const Vertex &a = part[i - 1], &b = part[i];
      if (layer_type == KN_LAYER_LINES) sum += std::hypot(b.x - a.x, b.y - a.y);
      // Clockwise rings add to the sum and holes, which run the other way, take from it.
      if (layer_type == KN_LAYER_AREAS) sum += (b.x * a.y - a.x * b.y) / 2;
    }
  }
  return sum;
}

// Triangles, bent lines or pairs of points, anywhere.
dense::Layer random_layer(std::mt19937& random, int32_t layer_type) {
  using enum memory_host::Geometry;
  dense::Layer layer{layer_type == KN_LAYER_AREAS   ? KN_CLASS_AREAS
                     : layer_type == KN_LAYER_LINES ? KN_CLASS_LINES
                                                    : KN_CLASS_POINTS};
  const auto anywhere = [&] {
    // Steps of 0.01 from 1 to 98.99.
    return Vertex{1 + random() % 9800 / 100.0, 1 + random() % 9800 / 100.0};
  };
  for (int i = 0; i < 4; ++i) {
    Parts parts{{anywhere(), anywhere(), anywhere()}};
    if (layer_type == KN_LAYER_AREAS) {
      parts[0].push_back(parts[0][0]);
      // Outer rings must run clockwise. The ring is closed already, so turning it round keeps its
      // first and last points equal.
      if (measure(parts, KN_LAYER_AREAS) < 0) std::ranges::reverse(parts[0]);
    }
    layer.shapes.push_back({layer_type == KN_LAYER_AREAS   ? polygon
                            : layer_type == KN_LAYER_LINES ? polyline
                                                           : multipoint,
                            parts});
  }
  return layer;
}

TEST_F(Shapefiles, GiveWhatAHostGets) {
  for (const uint32_t seed : dense::seeds(60)) {
    std::mt19937 random(seed);
    // Takes turns through the three layer types; the second layer consists of areas in each case.
    const int32_t type = 1 + seed % 3;
    dense::Graph data{{random_layer(random, type), random_layer(random, KN_LAYER_AREAS)}, 1e-5};
    // A layer without shapes, which receives the host's results.
    data.layers.push_back({data.layers[0].type});
    dense::Session session(data);
    // Seeds with near misses are passed over, as slight differences between the two ways could
    // decide there what meets and what does not.
    if (dense::has_near_misses({session.classes[0], session.classes[1]}, data.extent, 1, 1e-4))
      continue;
    KN_Class *first = session.open(0), *second = session.open(1), *output = session.open(2);
    constexpr KN_OPTION kUsual = KN_OPTION_DEFAULT, kCut = KN_OPTION_INTERSECTION;
    ASSERT_EQ(
        type == KN_LAYER_AREAS ? KN_Areas_Overlay_With_Areas(nullptr, first, second, output, kCut,
                                                             kUsual, kUsual, kUsual)
        : type == KN_LAYER_LINES
            ? KN_Lines_Overlay_With_Areas(nullptr, first, second, output, kCut, kUsual, kUsual)
            : KN_Points_Overlay_With_Areas(nullptr, first, second, output, kCut, kUsual, kUsual),
        KN_OK);

    std::vector<FileLayer> layers;
    for (const int32_t k : {0, 1}) {
      std::vector<Parts> all;
      for (const dense::Shape& shape : data.layers[k].shapes) all.push_back(shape.parts);
      // Relies on geometries and shapefile types having the same numbers.
      const auto file_type = static_cast<ShapefileType>(data.layers[k].shapes[0].geometry);
      layers.push_back(layer(file_type, all, k ? KN_LAYER_AREAS : type));
    }
    prepare(layers, type != KN_LAYER_POINTS && seed % 2 ? OV_OP_OVERLAY : OV_OP_SELECT, kBoth);
    // Both ways must work with the same tolerance to be comparable.
    request.Tolerance = data.tolerance;
    request.PolygonParentageTable = request.ChainParentageTable = request.NodeParentageTable = 1;
    ASSERT_EQ(run(), 0) << data;

    // What each source has a share in: the host's is added, the files' taken off.
    std::map<const dense::Shape*, double> shares;
    // A feature counts in full for each of its sources: an overlap of 5 adds 5 to the shape of
    // either layer.
    for (const auto& [id, feature] : session.classes[2]->features)
      for (const dense::Shape* source : session.sources(feature))
        shares[source] += measure(memory_host::read_shape(feature.shape.data()).parts, type);
    const std::vector<Parts> results = shapes();
    for (const std::string& row : rows(type == KN_LAYER_AREAS   ? "out.par"
                                       : type == KN_LAYER_LINES ? "out.lpr"
                                                                : "out.npr")) {
      int32_t id, k, source;
      std::istringstream(row) >> id >> k >> source;
      // Layers, sources and results count from 1 in the tables, and a source may carry a sign,
      // which is dropped. Points have a row each, so a row takes off 1 and not the measure of a
      // record.
      shares[&data.layers[k - 1].shapes.at(std::abs(source) - 1)] -=
          type == KN_LAYER_POINTS ? 1 : measure(results.at(id - 1), type);
    }
    // For lines and points the table read above names sources of the first layer, so the areas of
    // the second have nothing to balance against.
    for (int32_t k = 0; k < (type == KN_LAYER_AREAS ? 2 : 1); ++k)
      for (const dense::Shape& source : data.layers[k].shapes)
        ASSERT_NEAR(shares[&source], 0, 0.01) << seed << data;
  }
}

}  // namespace
