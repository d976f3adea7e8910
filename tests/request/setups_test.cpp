/*
 * Checks how a set-up turns an operation, its option and up to three class images into the control
 * data of a run. The fixture gives the images tables with telling names, set_up() applies one
 * operation to a request put back to its defaults, and layers_of() and rest_of() render the
 * outcome as short text. Two tables of expectations drive most of the cases: one goes through the
 * operations with the union option, the other varies the option. The remaining tests cover names,
 * absent kinds and the rules of a validation.
 */
#include "request/setups.h"

#include <sstream>

#include "tests/request/request_fixture.h"
#include "tests/support/thrown_code.h"

namespace {

class SetupsTest : public RequestTest {
 protected:
  // Every image holds everything, in tables named A1, L1, P1, E1 (area errors), A2 and so on.
  void SetUp() override {
    for (int32_t number = 1; KN_ClassImage * held : {&image, &second, &third}) {
      // The fields are filled in directly instead of opening tables, so the names are known
      // beforehand: "L2" in an expectation means the lines of the second image, and a mixed-up
      // image shows at once.
      held->graph = &graph;
      for (const auto& [kind, letter] : {std::pair{KN_FTYPE_AREA, 'A'},
                                         {KN_FTYPE_LINE, 'L'},
                                         {KN_FTYPE_POINT, 'P'},
                                         {KN_FTYPE_AREA_ERROR, 'E'}}) {
        held->kind(kind).open = true;
        held->kind(kind).geometry.name = letter + std::to_string(number);
      }
      ++number;
    }
    // Equal to the value rest_of() leaves out, so "pref1" marks a set-up that does not follow the
    // context. The override below differs from the graph's tolerance of 0.5 and shows up as
    // "T0.125" where it is used.
    context.settings.point_preference = KN_OPTION_POINT_PREFERENCE_2;
    context.buffer.tolerance_override = 0.125;
  }

  // All three images are passed whatever the operation needs; it has to pick the right ones
  // itself. The tile and the root are filled in just where the caller left them out. The result
  // refers to the control data of the one request, so a later call changes what an earlier
  // reference shows.
  const OverlayControlData& set_up(KN_Setup setup, KN_SetupInput input = {}) {
    input.images[0] = &image;
    input.images[1] = &second;
    input.images[2] = &third;
    if (!input.tile) input.tile = &tile;
    if (!input.root) input.root = "old";
    // The same request serves many operations in a row. Without this, a switch set by one of them
    // would still be on in the next and appear in its text.
    KN_OverlayRequest_Set_Defaults(request);
    // Any address that is not null will do: rest_of() just asks whether it was handed on, which it
    // prints as "lent". Nothing may read through it.
    request.memory_cache = reinterpret_cast<KN_MemoryCache*>(this);
    KN_Request_Setup(request, setup, input);
    return request.control;
  }

  KN_ClassImage third{context};
  // Both flags are on, so that a set-up which takes them over shows "overload1" and "lock1".
  const KN_TileStatus tile{.grid_overload = true, .locked = true};
};

// Source, layer type and weight of each layer.
std::string layers_of(const OverlayControlData& c) {
  std::ostringstream text;
  for (int32_t n = 0; n < c.LayerCount; ++n) {
    // The weight is printed just when it is not 1: "A2:3 L1:2*2" is table A2 with layer type 3,
    // then table L1 with layer type 2 and weight 2.
    text << (n ? " " : "") << c.InputFile[n] << ':' << c.LayerType[n];
    if (c.Weight[n] != 1) text << '*' << c.Weight[n];
  }
  return text.str();
}

// What differs from the defaults, the graph's tolerance and the context's preference.
std::string rest_of(const OverlayControlData& c) {
  using C = OverlayControlData;
  // Built once, from a request without a context, so nothing the fixture sets can slip into the
  // defaults.
  static const OverlayControlData defaults = KN_OverlayRequest(nullptr).control;
  // Pointers to members let one loop compare all these switches. A switch that is not listed here
  // goes unnoticed by the tests, so a new one needs a line; the order of the lines is the order in
  // the expected texts.
  static constexpr std::pair<const char*, int32_t C::*> kFields[] = {
      {"gaps", &C::NoGaps},
      {"chunk", &C::ChunkRun},
      {"tile", &C::TileRun},
      {"log", &C::LogSwitch},
      {"points", &C::RelatePointMode},
      {"retry", &C::CrackRetryMode},
      {"overload", &C::UFGridOverload},
      {"lock", &C::TileLock},
      {"borders", &C::TileBoundaryRefs},
      {"layer", &C::TileLayer},
      {"filter", &C::PreOverlay},
      {"clip", &C::ClipToTileLayer},
      {"nodes", &C::NodeRefsOutput},
      {"coverage", &C::CoverageOutput},
      {"channels", &C::ChannelOutput},
      {"mode", &C::ValidationMode},
      {"raw", &C::RawDissolve},
      {"end", &C::EndCap}};
  std::ostringstream text;
  for (const auto& [name, field] : kFields)
    if (c.*field != defaults.*field) text << name << c.*field << ' ';
  // These are compared with what the fixture leads to, not with the defaults: 0.5 is the tolerance
  // of the graph. Area_Seam_Dissolve, for one, shows "T0.353553", which is 0.5 divided by the
  // square root of two.
  if (c.Tolerance != 0.5) text << 'T' << c.Tolerance << ' ';
  if (c.ZTolerance != 0) text << 'Z' << c.ZTolerance << ' ';
  if (c.PointPreference != 2) text << "pref" << c.PointPreference << ' ';
  if (c.ListStorageCache) text << "lent ";
  std::string result = text.str();
  // Drops the space after the last entry. The check before it is needed, as pop_back on an empty
  // string is undefined.
  if (!result.empty()) result.pop_back();
  return result;
}

// One row of expectations. A row without the last member says that nothing departs from the
// baseline of rest_of().
struct Expected {
  KN_Setup setup;
  const char* layers;
  const char* selection;
  int32_t code;
  const char* rest = "";
};

// Selections are written in postfix order: SEL names a layer, and an operator joins what stands
// before it. The last constant therefore reads as (1 or 2) and 3, which keeps the result inside
// the third layer, the tile. They are compared letter by letter, so "OR;}" in some rows is not the
// same as "OR}" here.
constexpr const char* kOne = "{SEL 1}";
constexpr const char* kOr = "{SEL 1; SEL 2; OR}";
constexpr const char* kOr3 = "{SEL 1; SEL 2; OR; SEL 3; OR}";
constexpr const char* kAnd = "{SEL 1; SEL 2; AND}";
constexpr const char* kIdl = "{SEL 1; IDL 1}";
constexpr const char* kOrInTile = "{SEL 1; SEL 2; OR; SEL 3; AND}";

// Overlays are unions here.
const Expected kSetups[] = {
    {KN_Setup::Integrate, "A1:3 L1:2 P1:1", kOr3, 5},
    {KN_Setup::Integrate_Arcs_Chunked, "A1:3 L1:2 P1:1", kOr3, 5, "retry2 overload1"},
    {KN_Setup::Integrate_Tiled, "A1:3 L1:2 P1:1", kOr3, 5, "tile1 Z0.25"},
    {KN_Setup::Integrate_Chunked, "A1:3 L1:2 P1:1", kOr3, 5, "chunk1 Z0.25"},
    {KN_Setup::Integrate_Pass2, "old.reg:2 old.rte:2 old.pnt:1", kOr3, 7, "pref1"},
    {KN_Setup::Integrate_Arcs_Chunked_Pass2, "old.reg:2 old.rte:2 old.pnt:1", kOr3, 7,
     "retry2 overload1 pref1"},
    {KN_Setup::Integrate_Chunked_Pass2, "old.reg:2 old.rte:2 old.pnt:1", kOr3, 7, "chunk1 pref1"},
    {KN_Setup::Integrate_Tiled_Pass2, "old.reg:2 old.rte:2 old.pnt:1", kOr3, 7, "tile1 pref1"},
    {KN_Setup::Lines_Create, "L1:2", kOne, 5},
    {KN_Setup::Buffer_Lines_OneSided, "L1:2", "", 5, "pref1"},
    {KN_Setup::Shape_Simplify, "L1:2", kOne, 0},
    {KN_Setup::Copy_Lines, "L1:2", kOne, 50, "pref1"},
    {KN_Setup::Areas_Self_Planar, "A1:3", kOne, 17},
    {KN_Setup::Areas_Self_Alone, "A1:3", kOne, 65},
    {KN_Setup::Areas_Self_NonPlanar, "A1:3", kOne, 18},

    {KN_Setup::Area_Relate_Area, "A1:3 A2:3", kOr, 9},
    {KN_Setup::Point_Relate_Area, "P1:1 A2:3", kOr, 9, "nodes0"},
    {KN_Setup::Line_Points_Relate_Area, "P1:1 A2:3", kOr, 9, "points2 nodes0"},
    {KN_Setup::Line_Relate_Area, "L1:2 A2:3", "{SEL 1; SEL 2; OR;}", 9, "nodes0"},
    {KN_Setup::Shape_Validate, "L1:2 L2:2", "{SEL 1; SEL 2; OR;}", 9, "nodes0"},
    {KN_Setup::Line_Relate_Line, "L1:2 L2:2", "{SEL 1; SEL 2; OR;}", 9, "nodes0"},
    {KN_Setup::Point_Relate_Line, "P1:1 L2:2", kOr, 9, "nodes0"},
    {KN_Setup::Line_Points_Relate_Line, "P1:1 L2:2", kOr, 9, "points1 nodes0"},
    {KN_Setup::Point_Relate_Point, "P1:1 P2:1", kOr, 9, "nodes0"},
    {KN_Setup::Point_Parts_Relate, "P1:1 P2:1", kOr, 9, "points1 nodes0"},

    {KN_Setup::Polygons_Create_From_Area, "A1:3 A2:3", kOr, 0},
    {KN_Setup::Polygons_Split, "A1:3 L2:2", kOr, 4},
    {KN_Setup::Polygons_Split_OneSided, "A2:3 L1:2*2", kIdl, 64, "log0"},
    {KN_Setup::Polygons_Split_OneSided_By_Areas, "A2:3 A1:2*2", kIdl, 64, "log0"},
    {KN_Setup::Buffer_Areas_From_Lines, "A1:2", kOne, 45, "log0"},
    {KN_Setup::Labeled_Polygons_Split, "A1:3 L2:2 P1:1", "{SEL 1; SEL 2; OR; IDL 3;}", 4},
    {KN_Setup::Labeled_Areas_From_Lines_Tiled, "L1:2 P1:1 A2:3", "{SEL 1; SEL 3; AND; IDL 2}", 45,
     "tile1 retry2 overload1 lock1 borders1 layer3 filter1 lent"},
    {KN_Setup::Areas_Auto_Complete, "A1:3 L2:2", "{SEL 1; IDL 2; SEL 2; OR}", 32, "gaps1"},

    {KN_Setup::Areas_Overlay_Planar, "A1:3 A2:3", kOr, 17},
    {KN_Setup::Areas_Overlay_NonPlanar, "A1:3 A2:3", kOr, 18},
    {KN_Setup::Areas_Overlay_Planar_Chunked, "A1:3 A2:3", kOr, 17, "chunk1 Z0.25"},
    {KN_Setup::Areas_Overlay_NonPlanar_Chunked, "A1:3 A2:3", kOr, 18, "tile1"},
    {KN_Setup::Areas_Overlay_Planar_Tiled, "A1:3 A2:3 A3:3", kOrInTile, 17,
     "tile1 retry2 overload1 lock1 lent"},
    {KN_Setup::Areas_Overlay_NonPlanar_Tiled, "A1:3 A2:3 A3:3", kOrInTile, 18,
     "tile1 retry2 overload1 lock1"},
    {KN_Setup::Areas_NoGaps, "A1:3", kOne, 34, "gaps1"},
    {KN_Setup::Areas_Subdivide, "A1:3 A2:3", kAnd, 17, "lent"},
    {KN_Setup::Areas_Subdivide_Tile, "A1:3 A2:3", "{SEL 1; SEL 2; AND; IDL 1}", 17, "T0.125 lent"},
    {KN_Setup::Areas_Clip_Areas_Batched, "A1:3 A2:3", kAnd, 8, "filter1"},
    {KN_Setup::Lines_Clip_Areas_Batched, "L1:2 A2:3", kAnd, 20, "log0 retry2 filter1 T0"},
    {KN_Setup::Lines_Overlay_Areas_Planar, "L1:2 A2:3", kOr, 17},
    {KN_Setup::Lines_Overlay_Areas_NonPlanar, "L1:2 A2:3", kOr, 18},
    {KN_Setup::Points_Overlay_Lines_Planar, "P1:1 L2:2", kOr, 41},
    {KN_Setup::Lines_Overlay_Areas_Planar_Tiled, "L1:2 A2:3 A3:3", kOrInTile, 17,
     "tile1 retry2 overload1 lock1 lent"},
    {KN_Setup::Lines_Overlay_Areas_NonPlanar_Tiled, "L1:2 A2:3 A3:3", kOrInTile, 18,
     "tile1 retry2 overload1 lock1 filter1 lent"},
    {KN_Setup::Lines_Overlay_Lines_Planar_Tiled, "L1:2 L2:2 A3:3", kOr, 36,
     "tile1 retry2 overload1 lock1"},
    {KN_Setup::Lines_Overlay_Lines_NonPlanar_Tiled, "L1:2 L2:2 A3:3", kOr, 37,
     "tile1 retry2 overload1 lock1"},
    {KN_Setup::Points_Overlay_Areas_Planar_Tiled_SEQ, "P1:1 A2:3 A3:3", kOrInTile, 38, "tile1"},
    {KN_Setup::Points_Overlay_Areas_Planar_Tiled_PRL, "P1:1 A2:3 A3:3", kOrInTile, 38,
     "tile1 retry0 overload1 lock1"},
    {KN_Setup::Points_Overlay_Areas_NonPlanar_Tiled_SEQ, "P1:1 A2:3 A3:3", kOrInTile, 39, "tile1"},
    {KN_Setup::Points_Overlay_Areas_NonPlanar_Tiled_PRL, "P1:1 A2:3 A3:3", kOrInTile, 39,
     "tile1 retry2 overload1 lock1"},
    {KN_Setup::Points_Overlay_Lines_Planar_Tiled, "P1:1 L2:2 A3:3", kOr, 41, "tile1"},
    {KN_Setup::Points_Overlay_3DPathLines_NonPlanar_Tiled, "P1:1 L2:2 A3:3", kOr, 59, "tile1"},

    {KN_Setup::Validate_Integrate, "A1:3 L1:2 P1:1", kOr3, 21, "Z0.25"},
    {KN_Setup::Validate_Area_Identity, "E1:3 old.reg:3", kOr, 26, "T0.038 pref1"},

    {KN_Setup::Areas_Clip_Tile, "A1:3 A2:3", kAnd, 17,
     "tile1 retry2 overload1 lock1 borders1 layer2 filter1 lent"},
    {KN_Setup::Areas_Dissolve_In_Tile, "A1:3", kIdl, 17, "T0.125 lent"},
    {KN_Setup::Areas_Dissolve_Batch, "A1:3", kIdl, 17, "log0 T0"},
    {KN_Setup::Area_Tile_Dissolve, "A1:3", kIdl, 6, "lent"},
    {KN_Setup::Area_Seam_Dissolve, "A1:3", kIdl, 6, "T0.353553 lent"},
    {KN_Setup::Line_Seam_Dissolve_Planar, "L1:2", kOne, 47},
    {KN_Setup::Line_Seam_Dissolve_NonPlanar, "L1:2", kOne, 48},
    {KN_Setup::Point_Seam_Dissolve_Planar, "P1:1", kOne, 43},

    {KN_Setup::Buffer_Final_Dissolve, "A1:3", kIdl, 17, "log0"},
    {KN_Setup::Buffer_Group_Dissolve, "A1:3", kIdl, 51, "log0 T0"},
    {KN_Setup::Buffer_Dissolve, "A1:3", kIdl, 51, "log0 retry2"},
    {KN_Setup::Buffer_Raw_Dissolve, "A1:3", kIdl, 51, "log0 retry2 raw1"},
    {KN_Setup::Buffer_Lines_Raw, "L1:2", kOne, 57, "log0 pref1"},
    {KN_Setup::Buffer_Areas_Raw, "A1:3", kOne, 52, "log0 pref1"},

    {KN_Setup::Build_Coverage, "A1:3 L1:2 P1:1", kOr3, 14, "coverage1 channels0"},
    {KN_Setup::Build_Coverage_Pass2, "old.cov:4 L1:2 P1:1", "{SEL 1; SEL 3; OR}", 15,
     "coverage1 channels0"},
};

TEST_F(SetupsTest, DescribeTheRunOfEveryOperation) {
  // Scale and inverse are separate fields and have to agree: 1 / 100 = 0.01.
  request.model.xy.scale = 100;
  request.model.xy.inverse_scale = 0.01;
  for (const Expected& expected : kSetups) {
    // Names the row in a failure message, which would otherwise point at the same lines for all of
    // them.
    SCOPED_TRACE(testing::Message() << expected.layers << ' ' << expected.code);
    const OverlayControlData& c = set_up(expected.setup, {.option = KN_OPTION_UNION});
    EXPECT_EQ(layers_of(c), expected.layers);
    EXPECT_STREQ(c.CodeFile, expected.selection);
    EXPECT_EQ(c.OperationCode, expected.code);
    EXPECT_EQ(rest_of(c), expected.rest);
    // Progress goes to the first image even where the first layer comes from the second, as in
    // "A2:3 L1:2*2".
    EXPECT_EQ(c.ProgressImage, &image);
  }
}

// The operation code and selection of a set-up for one of its options.
struct ByOption {
  KN_Setup setup;
  int32_t option;
  int32_t code;
  const char* selection;
  const char* rest = "";
};

// The same operation can change both its code and its selection with the option. For
// Areas_Overlay_NonPlanar, option 49 gives 1 and not 2; option 51 gives (1 or 2) and not (1 and
// 2), that is, what lies in exactly one layer; option 48 gives (1 and 2) or 1, which covers the
// same ground as layer 1 alone. Tiled variants add "SEL 3; AND" at the end to stay within the
// tile.
const ByOption kByOption[] = {
    {KN_Setup::Shape_Simplify, 2, 13, kOne},
    {KN_Setup::Polygons_Split_OneSided, 11, 63, kIdl, "log0"},
    {KN_Setup::Labeled_Polygons_Split, 25, 10, "{SEL 1; SEL 2; OR; IDL 3;}"},
    {KN_Setup::Buffer_Lines_Raw, 34, 56, kOne, "log0 pref1"},
    {KN_Setup::Buffer_Areas_Raw, 34, 55, kOne, "log0 pref1"},
    {KN_Setup::Areas_Overlay_NonPlanar, 3, 33, "{SEL 1; SEL 2; IDL 1; OR}"},
    {KN_Setup::Areas_Overlay_NonPlanar, 17, 18, kAnd},
    {KN_Setup::Areas_Overlay_NonPlanar, 47, 8, "{SEL 1; SEL 2; AND; IDL 2}"},
    {KN_Setup::Areas_Overlay_NonPlanar, 48, 18, "{SEL 1; SEL 2; AND; SEL 1; OR}"},
    {KN_Setup::Areas_Overlay_NonPlanar, 49, 18, "{SEL 1; SEL 2; NOT; AND}"},
    {KN_Setup::Areas_Overlay_NonPlanar, 50, 33,
     "{SEL 1; SEL 2; AND; XDL 2; SEL 2; IDL 1; SEL 1; OR; OR}"},
    {KN_Setup::Areas_Overlay_NonPlanar, 51, 18, "{SEL 1; SEL 2; OR; SEL 1; SEL 2; AND; NOT; AND}"},
    {KN_Setup::Areas_Overlay_Planar, 15, 17, ""},
    {KN_Setup::Areas_Overlay_Planar_Tiled, 47, 17, "{SEL 1; SEL 2; AND; IDL 2; SEL 3; AND}",
     "tile1 retry2 overload1 lock1 filter1 lent"},
    {KN_Setup::Lines_Overlay_Areas_Planar, 47, 19, kAnd},
    {KN_Setup::Lines_Overlay_Areas_NonPlanar, 49, 18, "{SEL 1; SEL 2; NOT; AND; XDL 1}"},
    {KN_Setup::Lines_Overlay_Areas_Planar_Tiled, 47, 19, "{SEL 1; SEL 2; AND; SEL 3; AND}",
     "tile1 retry2 overload1 lock1 filter1 lent"},
    {KN_Setup::Lines_Overlay_Areas_NonPlanar_Tiled, 49, 18,
     "{SEL 1; SEL 2; NOT; AND; XDL 1; SEL 3; AND}",
     "tile1 retry2 overload1 lock1 layer3 clip1 lent"},
    {KN_Setup::Points_Overlay_Areas_Planar_Tiled_SEQ, 49, 38,
     "{SEL 1; SEL 2; NOT; AND; SEL 3; AND}", "tile1"},
    {KN_Setup::Points_Overlay_Areas_Planar_Tiled_SEQ, 3, 38, "", "tile1"},
    {KN_Setup::Lines_Overlay_Lines_Planar_Tiled, 47, 36, kAnd, "tile1 retry2 overload1 lock1"},
};

TEST_F(SetupsTest, ChooseCodeAndSelectionByTheOption) {
  for (const ByOption& expected : kByOption) {
    SCOPED_TRACE(testing::Message() << expected.code << " for option " << expected.option);
    const OverlayControlData& c = set_up(expected.setup, {.option = expected.option});
    EXPECT_EQ(c.OperationCode, expected.code);
    EXPECT_STREQ(c.CodeFile, expected.selection);
    EXPECT_EQ(rest_of(c), expected.rest);
  }
  EXPECT_EQ(set_up(KN_Setup::Polygons_Split_OneSided, {.ends = KN_OPTION_END_FLAT}).EndCap, 2);
  // A tolerance in the input wins over the graph's 0.5, which this operation uses when none is
  // given.
  EXPECT_EQ(set_up(KN_Setup::Buffer_Dissolve, {.tolerance = 0.25}).Tolerance, 0.25);
}

TEST_F(SetupsTest, NameResultsAfterTheTablesOfTheImages) {
  KN_ClassImage areas(context), clip(context);
  // The expected names depend on the order of opening: the first table becomes cache1, the second
  // cache3, and the output, for which no root is given, cache5. Opening another table in between
  // would shift them.
  KN_ClassImage_Open_Tables(areas, graph, KN_FTYPE_AREA);
  KN_ClassImage_Open_Tables(clip, graph, KN_FTYPE_AREA);
  // Called directly, since set_up() would put the fixture's images and the root "old" in place of
  // what is tested here.
  KN_Request_Setup(request, KN_Setup::Areas_Overlay_Planar,
                   {{&areas, &clip}, KN_OPTION_CLIP, KN_OPTION_GAPS_FILL});
  EXPECT_EQ(layers_of(request.control), "cache1.reg:3 cache3.reg:3");
  EXPECT_STREQ(request.control.OutputRoot, "cache5");
  EXPECT_EQ(request.control.NoGaps, 1);

  set_up(KN_Setup::Build_Coverage, {.root = "streets"});
  EXPECT_STREQ(request.control.OutputRoot, "streets");
}

TEST_F(SetupsTest, TakeOnlyWhatTheImageHolds) {
  image.kind(KN_FTYPE_LINE).open = false;
  EXPECT_EQ(layers_of(set_up(KN_Setup::Integrate)), "A1:3 P1:1");
  // Selections number the layers of the run, not the kinds: with the lines gone, the points move
  // up from layer 3 to layer 2 and two terms are enough.
  EXPECT_STREQ(request.control.CodeFile, kOr);
  KN_ClassImage empty(context);
  KN_OverlayRequest_Set_Defaults(request);
  KN_Request_Setup(request, KN_Setup::Integrate, {{&empty}});
  // An image that holds nothing is no error; it gives a run without layers.
  EXPECT_EQ(request.control.LayerCount, 0);
  // Again without set_up(), which would supply a tile and so hide the failure.
  EXPECT_EQ(thrown_code([&] { KN_Request_Setup(request, KN_Setup::Areas_Clip_Tile, {{&image}}); }),
            KN_STATUS_NO_CURRENT_TILE);
}

TEST_F(SetupsTest, ValidateClassesThatHaveRules) {
  KN_ClassName classes[3] = {};
  // Gives types 1, 3 and 5. The flags in the calls below follow the order of this list, one number
  // for each class.
  for (int32_t i = 0; i < 3; ++i) classes[i].type = 2 * i + 1;  // areas, lines, points
  KN_ClassName* list[] = {&classes[0], &classes[1], &classes[2], nullptr};
  graph.classes = list;
  const auto layers = [&](KN_Setup step, std::vector<int32_t> flags) {
    return layers_of(set_up(step, {.class_flags = flags}));
  };
  // Each step looks for a bit of its own: 2 in the first, 4 in the second, 8 in the third. With
  // {4, 2, 4} the first step therefore takes the lines alone.
  EXPECT_EQ(layers(KN_Setup::Validate_Second_Phase_Step1, {4, 2, 4}), "old.rte:2");
  // Reads what the call just before it left in the request, so the two must stay together.
  EXPECT_EQ(rest_of(request.control), "mode1 T0 pref1");
  // The 6 of the point class contains the bit 4 and is taken. Its bit 2 does no harm in this step,
  // while in the first step a point class with that bit is refused, as checked below.
  EXPECT_EQ(layers(KN_Setup::Validate_Second_Phase_Step2, {4, 2, 6}), "old.reg:3 old.pnt:1");
  EXPECT_EQ(layers(KN_Setup::Validate_Second_Phase_Step3, {2, 8, 8}), "old.rte:2 old.rte:1");
  EXPECT_EQ(request.control.OperationCode, 62);
  EXPECT_EQ(thrown_code([&] {
              layers(KN_Setup::Validate_Second_Phase_Step1, {0, 0, 2});
            }),
            KN_STATUS_POINT_CLASS_RULE);

  std::vector<int32_t> types{3, 3, 7, 3};
  const OverlayControlData& c = set_up(KN_Setup::Validate_Integrate, {.rule_types = types});
  // Just neighbours that are equal fall together: 3, 3, 7, 3 becomes 3, 7, 3, and the later 3
  // stays.
  EXPECT_EQ(std::vector<int32_t>(c.RuleType, c.RuleType + c.RuleTypeCount),
            (std::vector<int32_t>{3, 7, 3}));
  // Now 52 entries. The double 3 at the start counts once, which leaves 51, one more than the 50
  // that fit.
  for (int32_t type = 1; type <= 48; ++type) types.push_back(type);
  EXPECT_EQ(thrown_code([&] { set_up(KN_Setup::Validate_Integrate, {.rule_types = types}); }),
            KN_STATUS_RULE_TYPES);
  // The reference still shows the request's control data, now as the failed call left it: filled
  // up to the limit and not beyond.
  EXPECT_EQ(c.RuleTypeCount, 50);
}

}  // namespace
