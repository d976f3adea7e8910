/*
 * Overlays two area classes of the memory host and compares what the writers put into a third with
 * text drawings. A test adds its features first; start() then loads the input into image 0 and the
 * overlay into image 1, run() sets up and runs the request, and one of the four write functions
 * fills the output class. Planar and non-planar runs need the write function of the same kind.
 * Image 2 is given to the writer as well, but stays empty until a test opens its tables for
 * staging.
 */
#include "writers/area_overlay.h"

#include "tests/writers/writer_fixture.h"

namespace {

using WriteAreas = void (*)(KN_ResultWriter&, KN_Class&);

constexpr WriteAreas kPlanarSingle = KN_Write_Areas_Overlay_Planar_SinglePart;
constexpr WriteAreas kPlanarMulti = KN_Write_Areas_Overlay_Planar_MultiPart;
constexpr WriteAreas kSingle = KN_Write_Areas_Overlay_NonPlanar_SinglePart;
constexpr WriteAreas kMulti = KN_Write_Areas_Overlay_NonPlanar_MultiPart;

class AreaOverlayTest : public WriterTest {
 protected:
  // Features must be added before this call, because loading walks through the classes once and
  // later additions would not reach the images.
  void start() {
    WriterTest::start();
    load(0, open_class(input));
    load(1, open_class(overlay));
    renew_writer();
  }

  // Makes a new writer over the same images and request, so that the results of one run can be
  // written again.
  void renew_writer() {
    writer = std::make_unique<KN_ResultWriter>(images[0].get(), images[1].get(), images[2].get(),
                                               nullptr, request.get());
  }

  void run(KN_OPTION option, bool planar, KN_OPTION gaps = KN_OPTION_GAPS_KEEP) {
    KN_Request_Setup(
        *request, planar ? KN_Setup::Areas_Overlay_Planar : KN_Setup::Areas_Overlay_NonPlanar,
        {.images = {images[0].get(), images[1].get()}, .option = option, .gaps = gaps});
    WriterTest::run();
    // Polygon references are loaded and indexed for planar runs alone, in that order; the
    // non-planar writers are called straight after the run.
    if (!planar) return;
    KN_Request_Load_Refs(*request, KN_Refs::Overlay, option);
    KN_Request_Index_Polygon_Refs(*request);
  }

  void TearDown() override {
    // The writer was built on plain pointers to the images and the request, which the base class
    // destroys, so it has to go first.
    writer.reset();
    WriterTest::TearDown();
  }

  Class& input = host.add_class("input", KN_CLASS_AREAS);
  Class& overlay = host.add_class("overlay", KN_CLASS_AREAS);
  Class& output = host.add_class("output", KN_CLASS_AREAS);
  std::unique_ptr<KN_ResultWriter> writer;
};

struct NamedArea {
  const char* name;
  std::vector<Part> parts;
};
using Areas = std::vector<NamedArea>;

struct OverlayCase {
  const char* name;
  Areas input, overlay;
  KN_OPTION option;
  // Also decides whether the request is set up as planar.
  WriteAreas write;
  Drawings expected;
};

class OverlayCases : public AreaOverlayTest, public testing::WithParamInterface<OverlayCase> {};

// Low and high share the square from 1 to 2. The upright box crosses the wide one between x = 4
// and x = 6 and leaves a piece on each side. In kLapping, A and C cover each other between 2 and
// 4, which makes the difference for the non-planar cases.
const Areas kLow{{"A", {box(0, 0, 2, 2)}}}, kHigh{{"B", {box(1, 1, 3, 3)}}};
const Areas kWide{{"A", {box(0, 1, 10, 3)}}}, kUpright{{"B", {box(4, 0, 6, 4)}}};
const Areas kFar{{"B", {box(5, 5, 6, 6)}}};
const Areas kLapping{{"A", {box(0, 0, 4, 4), box(10, 0, 12, 4)}}, {"C", {box(2, 2, 6, 6)}}};
const Areas kBand{{"B", {box(0, 1, 20, 3)}}};

// A multipart writer puts both remains of an erased area into one feature, a single part writer
// makes a feature of each. In the non-planar cases the band keeps y = 1 to 3, and A gains the
// points (2 3) and (4 2) where the border of C crosses its own. Clip writes regions of the input
// alone; intersection adds those of B, where the stretch under A and C is one piece from x = 0 to
// 6.
const OverlayCase kOverlayCases[] = {
    {"union",
     kLow,
     kHigh,
     KN_OPTION_UNION,
     kPlanarMulti,
     {"A (0 0, 0 2, 1 2, 1 1, 2 1, 2 0)", "B (1 2, 1 3, 3 3, 3 1, 2 1, 2 2)",
      "A+B (1 1, 1 2, 2 2, 2 1)"}},
    {"intersection",
     kLow,
     kHigh,
     KN_OPTION_INTERSECTION,
     kPlanarSingle,
     {"A+B (1 1, 1 2, 2 2, 2 1)"}},
    {"clip", kLow, kHigh, KN_OPTION_CLIP, kPlanarSingle, {"A (1 1, 1 2, 2 2, 2 1)"}},
    {"erase",
     kWide,
     kUpright,
     KN_OPTION_ERASE,
     kPlanarMulti,
     {"A (0 1, 0 3, 4 3, 4 1) (6 1, 6 3, 10 3, 10 1)"}},
    {"erase_single",
     kWide,
     kUpright,
     KN_OPTION_ERASE,
     kPlanarSingle,
     {"A (0 1, 0 3, 4 3, 4 1)", "A (6 1, 6 3, 10 3, 10 1)"}},
    {"disjoint", kLow, kFar, KN_OPTION_INTERSECTION, kPlanarMulti, {}},
    {"disjoint_not_planar", kLow, kFar, KN_OPTION_INTERSECTION, kMulti, {}},
    {"not_planar",
     kLapping,
     kBand,
     KN_OPTION_CLIP,
     kMulti,
     {"A (0 1, 0 3, 2 3, 4 3, 4 2, 4 1) (10 1, 10 3, 12 3, 12 1)",
      "C (2 2, 2 3, 4 3, 6 3, 6 2, 4 2)"}},
    {"not_planar_single",
     kLapping,
     kBand,
     KN_OPTION_INTERSECTION,
     kSingle,
     {"A (0 1, 0 3, 2 3, 4 3, 4 2, 4 1)", "A (10 1, 10 3, 12 3, 12 1)",
      "C (2 2, 2 3, 4 3, 6 3, 6 2, 4 2)", "B (0 1, 0 3, 2 3, 4 3, 6 3, 6 2, 4 2, 4 1)",
      "B (10 1, 10 3, 12 3, 12 1)"}},
};

}  // namespace

TEST_P(OverlayCases, WritesPiecesWithRowsOfTheirSources) {
  const OverlayCase& c = GetParam();
  for (const auto& [name, parts] : c.input) add(input, name, Geometry::polygon, parts);
  for (const auto& [name, parts] : c.overlay) add(overlay, name, Geometry::polygon, parts);
  start();
  run(c.option, c.write == kPlanarSingle || c.write == kPlanarMulti);
  c.write(*writer, *open_class(output));
  EXPECT_EQ(drawings(output), c.expected);
  // One identifier is fetched for each feature written, and none where the classes are disjoint.
  EXPECT_EQ(calls["Fid_Get_New"], std::ssize(c.expected));
  EXPECT_EQ(writer->methods.z, 0);
}

// The test library needs names that are unique and made of letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(, OverlayCases, testing::ValuesIn(kOverlayCases),
                         [](const auto& info) { return info.param.name; });

// Two bars of A and two blocks of B enclose the square from 3 to 6, which neither covers. Filling
// makes it a feature without source rows, so its drawing starts with the blank before the bracket.
TEST_F(AreaOverlayTest, WritesFilledGapsWithoutRows) {
  add(input, "A", Geometry::polygon, {box(0, 0, 9, 3), box(0, 6, 9, 9)});
  add(overlay, "B", Geometry::polygon, {box(0, 3, 3, 6), box(6, 3, 9, 6)});
  start();
  run(KN_OPTION_UNION, true, KN_OPTION_GAPS_FILL);
  kPlanarMulti(*writer, *open_class(output));
  EXPECT_EQ(drawings(output),
            (Drawings{"A (0 0, 0 3, 3 3, 6 3, 9 3, 9 0) (0 6, 0 9, 9 9, 9 6, 6 6, 3 6)",
                      "B (0 3, 0 6, 3 6, 3 3) (6 3, 6 6, 9 6, 9 3)", " (3 3, 3 6, 6 6, 6 3)"}));
}

// Each region that is not planar has the heights of its own source.
TEST_F(AreaOverlayTest, TakesHeightsFromTheSource) {
  // Must come before add(), which copies has_z into each shape.
  input.has_z = overlay.has_z = output.has_z = true;
  add(input, "A", Geometry::polygon, {box(0, 0, 2, 2, 5)});
  add(overlay, "B", Geometry::polygon, {box(0, 0, 2, 2, 7)});
  start();
  run(KN_OPTION_INTERSECTION, false);
  kMulti(*writer, *open_class(output));
  EXPECT_EQ(drawings(output),
            (Drawings{"A (0 0 5, 0 2 5, 2 2 5, 2 0 5)", "B (0 0 7, 0 2 7, 2 2 7, 2 0 7)"}));
}

// Erasing leaves two pieces, which are staged in image 2 under class number 12 with the
// identifiers 1 and 2. The host is not asked for identifiers and gets no feature.
TEST_F(AreaOverlayTest, StagesClippedAreas) {
  add(input, "A", Geometry::polygon, {box(0, 1, 10, 3)});
  add(overlay, "B", Geometry::polygon, {box(4, 0, 6, 4)});
  start();
  run(KN_OPTION_ERASE, true);
  KN_ClassImage_Open_Tables(*images[2], *graph, KN_FTYPE_AREA);
  KN_Write_Areas_Clip_With_MBR(*writer, *open_class(output), {12, KN_FTYPE_AREA, 1, 1});
  const KN_IdMap& staged = images[2]->kind(KN_FTYPE_AREA).ids;
  ASSERT_EQ(staged.count(), 2);
  EXPECT_NE(KN_IdMap_Find_Key(staged, 12, 1), 0);
  EXPECT_NE(KN_IdMap_Find_Key(staged, 12, 2), 0);
  EXPECT_TRUE(calls.empty());
}

TEST_F(AreaOverlayTest, PassesOnWhatTheHostRefuses) {
  add(input, "A", Geometry::polygon, {box(0, 1, 10, 3)});
  add(overlay, "B", Geometry::polygon, {box(4, 0, 6, 4)});
  start();
  run(KN_OPTION_ERASE, true);
  KN_Class* cls = open_class(output);
  for (const char* callback : {"Class_HasZM", "Fid_Get_New", "Class_Add_Feature"}) {
    // Set after the run, so that only the writer meets the refusal. The name is compared as a
    // whole here, whereas the counted calls are matched by their endings.
    refused = callback;
    renew_writer();  // one that failed is of no further use
    EXPECT_EQ(thrown([&] { kPlanarSingle(*writer, *cls); }), (KN_Status{7, 77})) << callback;
  }
  EXPECT_TRUE(output.features.empty());
}
