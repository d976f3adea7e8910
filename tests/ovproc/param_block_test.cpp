/*
 * Requests built in code go through `Ovproc_Load_Control`, and the block it fills is compared with
 * what the operation code, layer types and switches should lead to. `Loaded` does the load while
 * it is constructed and keeps both the block and the thrown status, 0 standing for success. A test
 * often alters one request and loads it again; as every load fills a new block, nothing carries
 * over but the request's own fields, which stay set until changed. The last test takes source
 * names apart without any request.
 */
#include "ovproc/base/param_block.h"

#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <string>

#include "glenvor/status.h"
#include "tests/support/thrown_code.h"

namespace {

// A request for layers of the given types (p, l, a) from class images.
std::unique_ptr<OverlayControlData> make_request(int32_t code, const std::string& types) {
  // make_unique value-initialises the request, so plain fields start at zero and a test sets just
  // the switches it is about.
  auto request = std::make_unique<OverlayControlData>();
  request->OperationCode = code;
  request->LayerCount = static_cast<int32_t>(types.size());
  request->ChannelOutput = 1;
  request->ProcessorOption = -1;
  request->PointPreference = 1;
  for (std::size_t k = 0; k < types.size(); ++k) {
    // Any letter other than p and l counts as an area: "pla" gives the types 1, 2, 3.
    request->LayerType[k] = types[k] == 'p' ? 1 : types[k] == 'l' ? 2 : 3;
    // One source serves for all layers. Tests that depend on the kind of source overwrite it.
    std::strcpy(request->InputFile[k], "cache1.reg");
  }
  return request;
}

// The outcome of one load. `params` has to be declared before `status`, because members are
// initialised in that order and the initialiser of `status` already fills the block.
struct Loaded {
  std::unique_ptr<OvParamBlock> params = std::make_unique<OvParamBlock>();
  int32_t status;

  // A request that is refused leaves its code in `status` instead of ending the test, so refusals
  // can be compared like any other value. The request is not kept, so a temporary one will do.
  explicit Loaded(const OverlayControlData* request)
      : status(thrown_code([&] { Ovproc_Load_Control(request, *params); })) {}
  // Even a const Loaded gives a block that can be written to, which the test of output roots uses
  // to set `current`.
  OvParamBlock* operator->() const { return params.get(); }
};

// Spells the markers that are set, in the order of this table and with one space between them.
// Expected texts must keep that order, and a new marker goes unnoticed by these tests until it has
// a row here.
std::string marker_names(const OvMarkers& markers) {
  const std::pair<bool OvMarkers::*, const char*> names[] = {
      {&OvMarkers::names_all_sources, "names_all_sources"},
      {&OvMarkers::names_areas_beside, "names_areas_beside"},
      {&OvMarkers::no_crack_cluster, "no_crack_cluster"},
      {&OvMarkers::per_feature, "per_feature"},
      {&OvMarkers::points_carry_feature, "points_carry_feature"},
      {&OvMarkers::points_after_areas, "points_after_areas"},
      {&OvMarkers::coverage_pass2, "coverage_pass2"},
      {&OvMarkers::checks_elements, "checks_elements"},
      {&OvMarkers::merges_area_errors, "merges_area_errors"},
      {&OvMarkers::merges_line_errors, "merges_line_errors"},
      {&OvMarkers::merges_point_errors, "merges_point_errors"},
      {&OvMarkers::matches_area_errors, "matches_area_errors"},
      {&OvMarkers::matches_line_errors, "matches_line_errors"},
      {&OvMarkers::matches_point_errors, "matches_point_errors"},
      {&OvMarkers::merges_whole_area_errors, "merges_whole_area_errors"},
      {&OvMarkers::update_nonplanar, "update_nonplanar"},
      {&OvMarkers::line_seams, "line_seams"},
      {&OvMarkers::clips_split_lines, "clips_split_lines"},
      {&OvMarkers::checks_self_overlap, "checks_self_overlap"},
      {&OvMarkers::feature_overlay, "feature_overlay"},
      {&OvMarkers::point_overlay, "point_overlay"},
      {&OvMarkers::depth_count, "depth_count"},
      {&OvMarkers::extra_merge_repel, "extra_merge_repel"},
  };
  std::string text;
  for (const auto& [marker, name] : names)
    if (markers.*marker) text.append(text.empty() ? "" : " ").append(name);
  return text;
}

// Letters come in the fixed order p, l, a, whatever the order of the layers: "la" can lead to
// "pl". Empty where no result is wanted.
std::string result_names(const OvParamBlock& params) {
  return std::string(params.point_result ? "p" : "") + (params.line_result ? "l" : "") +
         (params.area_result ? "a" : "");
}

TEST(LoadControl, NormalisesOperationCodes) {
  // `request` is the code asked for and `code` the one the block ends up with. `layers` and
  // `results` use the letters p, l and a.
  struct Case {
    int32_t request;
    const char* layers;
    int32_t code;
    const char* markers;
    const char* results;
    OvKind current;
  };
  // The layer types matter as much as the code: clipping lines becomes an overlay on "la" but
  // keeps its code on "aa", with no results. Nor does `current` follow from the results alone:
  // integrating points gives just "p", yet the kind is `several`.
  const Case cases[] = {
      {OV_OP_OVERLAY, "aa", OV_OP_OVERLAY, "feature_overlay", "a", OvKind::area},
      {OV_OP_OVERLAY, "la", OV_OP_OVERLAY, "names_all_sources names_areas_beside feature_overlay",
       "l", OvKind::line},
      {OV_OP_CLIP_LINES, "la", OV_OP_OVERLAY, "names_all_sources feature_overlay", "l",
       OvKind::line},
      {OV_OP_CLIP_LINES, "aa", OV_OP_CLIP_LINES, "feature_overlay", "", OvKind::several},
      {OV_OP_CLIP_LINES_NONPLANAR, "la", OV_OP_OVERLAY_NONPLANAR, "feature_overlay", "l",
       OvKind::line},
      {OV_OP_CLIP_AREAS_NONPLANAR, "la", OV_OP_CLIP_AREAS_NONPLANAR,
       "names_areas_beside feature_overlay", "l", OvKind::line},
      {OV_OP_GAPS, "aa", OV_OP_OVERLAY, "feature_overlay extra_merge_repel", "a", OvKind::area},
      {OV_OP_CHUNK_MASK, "aa", OV_OP_OVERLAY, "no_crack_cluster feature_overlay", "a",
       OvKind::area},
      {OV_OP_CLIP_SPLIT_LINES, "la", OV_OP_OVERLAY_NONPLANAR, "clips_split_lines feature_overlay",
       "l", OvKind::line},
      {OV_OP_DISSOLVE, "aa", OV_OP_OVERLAY, "feature_overlay depth_count", "a", OvKind::area},
      {OV_OP_UPDATE_NONPLANAR, "aa", OV_OP_OVERLAY_NONPLANAR, "update_nonplanar feature_overlay",
       "a", OvKind::area},
      {OV_OP_ARCS_UNCRACKED, "l", OV_OP_ARCS,
       "names_all_sources no_crack_cluster extra_merge_repel", "l", OvKind::line},
      {OV_OP_COVERAGE_PASS2, "la", OV_OP_SELECT, "coverage_pass2", "l", OvKind::line},
      {OV_OP_POINTS_PATHS_NONPLANAR, "pl", OV_OP_POINTS_LINES_NONPLANAR,
       "per_feature points_carry_feature point_overlay", "pl", OvKind::several},
      {OV_OP_POINTS_POINTS_NONPLANAR, "pp", OV_OP_POINTS_POINTS_NONPLANAR,
       "points_carry_feature point_overlay", "p", OvKind::point},
      {OV_OP_VALIDATE_ELEMENTS, "la", OV_OP_VALIDATE,
       "names_all_sources no_crack_cluster per_feature points_carry_feature checks_elements "
       "feature_overlay extra_merge_repel",
       "l", OvKind::line},
      {OV_OP_MERGE_AREA_ERRORS, "la", OV_OP_OVERLAY_NONPLANAR,
       "names_all_sources names_areas_beside merges_area_errors feature_overlay", "l",
       OvKind::line},
      {OV_OP_MATCH_LINE_ERRORS, "aa", OV_OP_OVERLAY,
       "names_all_sources matches_line_errors feature_overlay", "a", OvKind::area},
      {OV_OP_MATCH_POINT_ERRORS, "pp", OV_OP_SELECT, "points_carry_feature matches_point_errors",
       "p", OvKind::several},
      {OV_OP_ELEMENTS, "la", OV_OP_ELEMENTS,
       "names_all_sources names_areas_beside feature_overlay extra_merge_repel", "pl",
       OvKind::several},
      {OV_OP_LINES_LINES, "ll", OV_OP_LINES_LINES, "names_all_sources per_feature", "pl",
       OvKind::several},
      {OV_OP_SPLIT, "pl", OV_OP_SPLIT, "points_after_areas", "a", OvKind::area},
      {OV_OP_SPLIT_AREA, "l", OV_OP_SPLIT_AREA, "feature_overlay", "a", OvKind::area},
      {OV_OP_INTEGRATE, "p", OV_OP_INTEGRATE, "", "p", OvKind::several},
      {OV_OP_INTEGRATE, "pla", OV_OP_INTEGRATE, "", "pla", OvKind::several},
      {OV_OP_COVERAGE, "la", OV_OP_COVERAGE, "names_all_sources", "a", OvKind::several},
      {OV_OP_LINE_SEAMS, "la", OV_OP_OVERLAY, "line_seams feature_overlay", "l", OvKind::line},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::Message() << "code " << c.request << " on " << c.layers);
    const Loaded params(make_request(c.request, c.layers).get());
    // The block of a refused request says nothing, so the test stops at the first one; the trace
    // names its row.
    ASSERT_EQ(params.status, 0);
    EXPECT_EQ(params->code, c.code);
    EXPECT_EQ(marker_names(params->markers), c.markers);
    EXPECT_EQ(result_names(*params.params), c.results);
    EXPECT_EQ(params->current, c.current);
  }
}

TEST(LoadControl, SwitchesChangeWhatACodeMeans) {
  auto request = make_request(OV_OP_POINTS_PATHS_NONPLANAR, "pl");
  // Without this switch the same request gives "pl", as in the table above.
  request->NoLineResults = 1;
  EXPECT_EQ(result_names(*Loaded(request.get()).params), "p");

  request = make_request(OV_OP_AREAS_FROM_LINES, "la");
  request->TileRun = 1;
  EXPECT_EQ(marker_names(Loaded(request.get())->markers), "per_feature");

  request = make_request(OV_OP_DISSOLVE_GROUP, "a");
  std::strcpy(request->CodeFile, "{SEL 1; XDL 1}");
  EXPECT_EQ(Loaded(request.get())->dissolve_mode, 1);
  // Adding IDL to the selection is all that takes the mode from 1 to 2.
  std::strcpy(request->CodeFile, "{SEL 1; XDL 1; IDL 1}");
  EXPECT_EQ(Loaded(request.get())->dissolve_mode, 2);

  request = make_request(OV_OP_VALIDATE_LINES_IN_AREAS, "pla");
  request->ValidationMode = 3;
  const Loaded validation(request.get());
  EXPECT_EQ(marker_names(validation->markers),
            "points_carry_feature checks_elements feature_overlay");
  EXPECT_EQ(validation->current, OvKind::point);

  request = make_request(OV_OP_VALIDATE_ELEMENTS, "pa");
  // A rule can alter the markers of a code: on "la" and without rules, validating elements sets
  // `no_crack_cluster`, which must be off here.
  request->RuleType[0] = 40;
  request->RuleTypeCount = 1;
  const Loaded rules(request.get());
  EXPECT_TRUE(rules->markers.checks_self_overlap);
  EXPECT_FALSE(rules->markers.no_crack_cluster);
}

// Whatever wants more than an answer of this kind must see everything.
TEST(LoadControl, SaysWhatIsAsked) {
  const struct {
    int32_t code;
    std::string types;
    const char* selection;
    OvAsked asked;
    // A switch that must turn the answer into `everything`, or null where the row is loaded just
    // once. As a pointer to a member it can be applied to whichever request the row builds.
    int32_t OverlayControlData::*wants_more;
  } cases[] = {
      {OV_OP_POINTS_AREAS, "pa", "{SEL 1; SEL 2; OR}", OvAsked::points_in_areas, nullptr},
      {OV_OP_RELATE, "pa", "", OvAsked::points_in_areas, nullptr},
      {OV_OP_OVERLAY, "la", "{SEL 1}", OvAsked::lines_in_areas, &OverlayControlData::TileRun},
      {OV_OP_CLIP_LINES, "la", "{SEL 1}", OvAsked::lines_in_areas, &OverlayControlData::TileRun},
      {OV_OP_OVERLAY, "la", "{SEL 1; XDL 1}", OvAsked::everything, nullptr},
      {OV_OP_OVERLAY, "aa", "{ SEL 1 ; SEL 2; AND; }", OvAsked::common_ground,
       &OverlayControlData::NoGaps},
      {OV_OP_OVERLAY, "aa", "{SEL 1; SEL 2; AND; IDL 2}", OvAsked::clipped_areas,
       &OverlayControlData::PolygonParentageTable},
      {OV_OP_OVERLAY, "aa", "{SEL 1; SEL 2; AND; NOT}", OvAsked::everything, nullptr},
      {OV_OP_GAPS, "aa", "{SEL 1; SEL 2; AND}", OvAsked::everything, nullptr},
  };
  // Blanks and a closing semicolon in a selection make no difference, but an operator too many
  // does: "SEL 1; SEL 2; AND" asks for common ground, and with NOT after it for everything.
  for (const auto& c : cases) {
    SCOPED_TRACE(c.types + c.selection);
    const auto request = make_request(c.code, c.types);
    std::strcpy(request->CodeFile, c.selection);
    EXPECT_EQ(Loaded(request.get())->asked, c.asked);
    if (!c.wants_more) continue;
    (*request).*c.wants_more = 1;
    // The same request once more, with only the switch added, so a different answer can come from
    // nothing else.
    EXPECT_EQ(Loaded(request.get())->asked, OvAsked::everything);
  }
}

TEST(LoadControl, ChoosesSinksAndOutsides) {
  auto request = make_request(OV_OP_SELECT, "aa");
  request->ChannelOutput = 0;
  request->PolygonParentageTable = 1;  // says nothing about where features go
  // Just the first layer becomes a coverage. It alone must have an outside, while the second keeps
  // its channel source and has none.
  std::strcpy(request->InputFile[0], "old.cov");
  const Loaded files(request.get());
  EXPECT_TRUE(files->outputs.area_shapefile);
  EXPECT_TRUE(files->rings_needed);
  EXPECT_FALSE(files->single_area_coverage);
  EXPECT_TRUE(files->layers[0].has_outside());
  EXPECT_FALSE(files->layers[1].has_outside());

  std::strcpy(request->OutputRoot, "result");
  const Loaded named(request.get());
  // The suffix follows `current`, so it is set by hand before the call: a line turns "result" into
  // "result_l".
  named->current = OvKind::line;
  ov_output_suffix_root(*named.params);
  EXPECT_STREQ(named->output_root, "result_l");
}

TEST(LoadControl, LabelTransferWantsLinesAndPointsOfCoverages) {
  auto request = make_request(OV_OP_LABEL_COVERAGE, "pl");
  std::strcpy(request->InputFile[0], "labels.cov");
  std::strcpy(request->InputFile[1], "arcs.cov");
  // The rank belongs to the place and not to the source. The loader puts the lines first, so
  // "arcs.cov" moves from second to first place and is then found with this 5.
  request->Rank[0] = 5;
  EXPECT_EQ(Loaded(request.get()).status, OV_REQUEST_NEEDS_COVERAGE);
  // The one thing that was lacking: the same two layers now load.
  request->CoverageOutput = 1;
  const Loaded swapped(request.get());
  ASSERT_EQ(swapped.status, 0);
  EXPECT_STREQ(swapped->layers[0].source, "arcs.cov");
  EXPECT_EQ(swapped->layers[0].type, OvKind::line);
  EXPECT_EQ(swapped->layers[0].rank, 5);

  // From here on faults pile up, which shows the order of the checks. Two line layers fail by
  // their types; a single layer fails by the count, though its type is still wrong; a selection is
  // refused before either of these.
  request->LayerType[0] = 2;
  EXPECT_EQ(Loaded(request.get()).status, OV_REQUEST_LAYER_TYPES);
  request->LayerCount = 1;
  EXPECT_EQ(Loaded(request.get()).status, OV_REQUEST_LAYERS);
  std::strcpy(request->CodeFile, "{SEL 1}");
  EXPECT_EQ(Loaded(request.get()).status, OV_REQUEST_SELECTION);
}

TEST(LoadControl, RefusesOrBoundsMalformedRequests) {
  EXPECT_EQ(Loaded(nullptr).status, OV_REQUEST_LAYERS);
  // Below zero, just too many, and the largest number there is, which would overflow if anything
  // were added to it.
  for (const int32_t count : {-1, 33, INT32_MAX}) {
    auto request = make_request(OV_OP_OVERLAY, "aa");
    request->LayerCount = count;
    EXPECT_EQ(Loaded(request.get()).status, OV_REQUEST_LAYERS);
    request = make_request(OV_OP_VALIDATE_ELEMENTS, "aa");
    // Rules have a bound of their own, so 51 stands in for 33 here; the other two counts are tried
    // on both.
    request->RuleTypeCount = count == 33 ? 51 : count;
    EXPECT_EQ(Loaded(request.get()).status, OV_REQUEST_LAYERS);
  }

  // Nothing ends any text.
  auto request = std::make_unique<OverlayControlData>();
  // With no zero byte in these fields, a copy that looked for the end of the text would run on
  // into the next field.
  std::memset(request->InputFile, 'x', sizeof request->InputFile);
  std::memset(request->CodeFile, 'y', sizeof request->CodeFile);
  std::memset(request->OutputRoot, 'z', sizeof request->OutputRoot);
  request->LayerCount = kMaxLayers;
  request->OperationCode = 12;
  const Loaded params(request.get());
  EXPECT_EQ(params.status, 0);
  // Comparing with a string reads up to a zero, so these checks hold only if the loader copies
  // exactly the 128 characters and ends the text itself. First and last layer are both looked at.
  EXPECT_EQ(params->layers[0].source, std::string(128, 'x'));
  EXPECT_EQ(params->layers[31].source, std::string(128, 'x'));
  EXPECT_EQ(params->selection, std::string(128, 'y'));
  EXPECT_EQ(params->output_root, std::string(128, 'z'));
}

TEST(ParseSource, CutsAtDots) {
  struct Case {
    const char* spec;
    int32_t status;
    OvSourceKind kind;
    const char* name;
    const char* subclass;
  };
  // Empty pieces between dots are skipped: "..x..cov.route" reads as x, cov, route, and "..." has
  // no piece at all. A name alone means text segments. The piece after a coverage's kind is the
  // subclass, and what follows it is dropped, so "more" leaves no trace. Kinds are matched by
  // case, hence SHP is refused.
  const Case cases[] = {
      {"roads.shp", 0, OvSourceKind::shapefile, "roads", ""},
      {"roads", 0, OvSourceKind::text_segments, "roads", ""},
      {"cache3.reg", 0, OvSourceKind::channel, "cache3", ""},
      {"cache3.pnterror", 0, OvSourceKind::channel, "cache3", ""},
      {"x.cov", 0, OvSourceKind::coverage, "x", ""},
      {"x.cov.region.sub.more", 0, OvSourceKind::coverage_regions, "x", "sub"},
      {"..x..cov.route", 0, OvSourceKind::coverage_routes, "x", ""},
      {"x.SHP", OV_SOURCE_KIND, {}, "", ""},
      {"x.shp.region", OV_SOURCE_KIND, {}, "", ""},
      {"x.cov.zone", OV_SOURCE_COVERAGE_KIND, {}, "", ""},
      {"", OV_SOURCE_EMPTY, {}, "", ""},
      {"...", OV_SOURCE_EMPTY, {}, "", ""},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.spec);
    // When parsing throws, nothing is assigned and the source keeps these empty values, which is
    // why the refused rows expect empty names and a kind of {}.
    OvSource source{};
    ASSERT_EQ(thrown_code([&] { source = ov_input_parse_source(c.spec); }), c.status);
    EXPECT_STREQ(source.name, c.name);
    EXPECT_EQ(source.kind, c.kind);
    EXPECT_STREQ(source.subclass, c.subclass);
  }
}

}  // namespace
