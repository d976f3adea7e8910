#include "ovproc/base/param_block.h"

#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <string>

#include "glenvor/status.h"

namespace {

// A request for layers of the given types (p, l, a) from class images.
std::unique_ptr<OverlayControlData> make_request(int32_t code, const std::string& types) {
  auto request = std::make_unique<OverlayControlData>();
  request->OperationCode = code;
  request->LayerCount = static_cast<int32_t>(types.size());
  request->ChannelOutput = 1;
  request->ProcessorOption = -1;
  request->PointPreference = 1;
  for (std::size_t k = 0; k < types.size(); ++k) {
    request->LayerType[k] = types[k] == 'p' ? 1 : types[k] == 'l' ? 2 : 3;
    std::strcpy(request->InputFile[k], "cache1.reg");
  }
  return request;
}

struct Loaded {
  std::unique_ptr<OvParamBlock> params = std::make_unique<OvParamBlock>();
  int32_t status;

  explicit Loaded(const OverlayControlData* request)
      : status(Ovproc_Load_Control(request, *params)) {}
  OvParamBlock* operator->() const { return params.get(); }
};

std::string marker_names(const OvMarkers& markers) {
  const std::pair<bool OvMarkers::*, const char*> names[] = {
      {&OvMarkers::lines_with_areas, "lines_with_areas"},
      {&OvMarkers::lines_with_areas_split, "split"},
      {&OvMarkers::no_crack_cluster, "planar"},
      {&OvMarkers::per_feature, "per_feature"},
      {&OvMarkers::point_operation, "point_operation"},
      {&OvMarkers::points_after_areas, "points_after"},
      {&OvMarkers::coverage_pass2, "15"},
      {&OvMarkers::checks_elements, "22/62"},
      {&OvMarkers::merges_area_errors, "23"},
      {&OvMarkers::merges_line_errors, "24"},
      {&OvMarkers::merges_point_errors, "25"},
      {&OvMarkers::matches_area_errors, "26"},
      {&OvMarkers::matches_line_errors, "27"},
      {&OvMarkers::matches_point_errors, "28"},
      {&OvMarkers::merges_whole_area_errors, "29"},
      {&OvMarkers::update_nonplanar, "33"},
      {&OvMarkers::line_seams, "47"},
      {&OvMarkers::clips_split_lines, "49"},
      {&OvMarkers::checks_self_overlap, "rule"},
      {&OvMarkers::feature_overlay, "features"},
      {&OvMarkers::point_overlay, "point_overlay"},
      {&OvMarkers::depth_count, "depth"},
      {&OvMarkers::extra_merge_repel, "repel"},
  };
  std::string text;
  for (const auto& [marker, name] : names)
    if (markers.*marker) text.append(text.empty() ? "" : " ").append(name);
  return text;
}

std::string result_names(const OvParamBlock& params) {
  return std::string(params.point_result ? "p" : "") + (params.line_result ? "l" : "") +
         (params.area_result ? "a" : "");
}

TEST(LoadControl, NormalisesOperationCodes) {
  struct Case {
    int32_t request;
    const char* layers;
    int32_t code;
    const char* markers;
    const char* results;
    OvKind current;
  };
  const Case cases[] = {
      {17, "aa", 17, "features", "a", OvKind::area},
      {17, "la", 17, "lines_with_areas split features", "l", OvKind::line},
      {19, "la", 17, "lines_with_areas features", "l", OvKind::line},
      {19, "aa", 19, "features", "", OvKind::several},
      {20, "la", 18, "features", "l", OvKind::line},
      {8, "la", 8, "split features", "l", OvKind::line},
      {34, "aa", 17, "features repel", "a", OvKind::area},
      {46, "aa", 17, "planar features", "a", OvKind::area},
      {49, "la", 18, "49 features", "l", OvKind::line},
      {51, "aa", 17, "features depth", "a", OvKind::area},
      {33, "aa", 18, "33 features", "a", OvKind::area},
      {7, "l", 13, "lines_with_areas planar repel", "l", OvKind::line},
      {15, "la", 0, "15", "l", OvKind::line},
      {59, "pl", 40, "per_feature point_operation point_overlay", "pl", OvKind::several},
      {42, "pp", 42, "point_operation point_overlay", "p", OvKind::point},
      {22, "la", 21, "lines_with_areas planar per_feature point_operation 22/62 features repel",
       "l", OvKind::line},
      {23, "la", 18, "lines_with_areas split 23 features", "l", OvKind::line},
      {27, "aa", 17, "lines_with_areas 27 features", "a", OvKind::area},
      {28, "pp", 0, "point_operation 28", "p", OvKind::several},
      {31, "la", 31, "lines_with_areas split features repel", "pl", OvKind::several},
      {36, "ll", 36, "lines_with_areas per_feature", "pl", OvKind::several},
      {4, "pl", 4, "points_after", "a", OvKind::area},
      {44, "l", 44, "features", "a", OvKind::area},
      {5, "p", 5, "", "p", OvKind::several},
      {5, "pla", 5, "", "pla", OvKind::several},
      {14, "la", 14, "lines_with_areas", "a", OvKind::several},
      {47, "la", 17, "47 features", "l", OvKind::line},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::Message() << "code " << c.request << " on " << c.layers);
    const Loaded params(make_request(c.request, c.layers).get());
    ASSERT_EQ(params.status, 0);
    EXPECT_EQ(params->code, c.code);
    EXPECT_EQ(marker_names(params->markers), c.markers);
    EXPECT_EQ(result_names(*params.params), c.results);
    EXPECT_EQ(params->current, c.current);
  }
}

TEST(LoadControl, SwitchesChangeWhatACodeMeans) {
  auto request = make_request(59, "pl");
  request->NoLineResults = 1;
  EXPECT_EQ(result_names(*Loaded(request.get()).params), "p");

  request = make_request(45, "la");
  request->TileRun = 1;
  EXPECT_EQ(marker_names(Loaded(request.get())->markers), "per_feature");

  request = make_request(12, "a");
  std::strcpy(request->CodeFile, "{SEL 1; XDL 1}");
  EXPECT_EQ(Loaded(request.get())->dissolve_mode, 1);
  std::strcpy(request->CodeFile, "{SEL 1; XDL 1; IDL 1}");
  EXPECT_EQ(Loaded(request.get())->dissolve_mode, 2);

  request = make_request(62, "pla");
  request->ValidationMode = 3;
  const Loaded validation(request.get());
  EXPECT_EQ(marker_names(validation->markers), "point_operation 22/62 features");
  EXPECT_EQ(validation->current, OvKind::point);

  request = make_request(22, "pa");
  request->RuleType[0] = 40;
  request->RuleTypeCount = 1;
  const Loaded rules(request.get());
  EXPECT_TRUE(rules->markers.checks_self_overlap);
  EXPECT_FALSE(rules->markers.no_crack_cluster);
}

TEST(LoadControl, ChoosesSinksAndOutsides) {
  auto request = make_request(0, "aa");
  request->ChannelOutput = 0;
  request->PolygonParentageTable = 1;  // says nothing about where features go
  std::strcpy(request->InputFile[0], "old.cov");
  const Loaded files(request.get());
  EXPECT_TRUE(files->outputs.area_shapefile);
  EXPECT_TRUE(files->rings_needed);
  EXPECT_FALSE(files->single_area_coverage);
  EXPECT_EQ(files->layers[0].outside_mode, 1);
  EXPECT_EQ(files->layers[1].outside_mode, 2);

  std::strcpy(request->OutputRoot, "result");
  const Loaded named(request.get());
  named->current = OvKind::line;
  ov_output_suffix_root(*named.params);
  EXPECT_STREQ(named->output_root, "result_l");
}

TEST(LoadControl, LabelTransferWantsLinesAndPointsOfCoverages) {
  auto request = make_request(1, "pl");
  std::strcpy(request->InputFile[0], "labels.cov");
  std::strcpy(request->InputFile[1], "arcs.cov");
  request->Rank[0] = 5;
  EXPECT_EQ(Loaded(request.get()).status, OV_REQUEST_NEEDS_COVERAGE);
  request->CoverageOutput = 1;
  const Loaded swapped(request.get());
  ASSERT_EQ(swapped.status, 0);
  EXPECT_STREQ(swapped->layers[0].source, "arcs.cov");
  EXPECT_EQ(swapped->layers[0].type, OvKind::line);
  EXPECT_EQ(swapped->layers[0].rank, 5);

  request->LayerType[0] = 2;
  EXPECT_EQ(Loaded(request.get()).status, OV_REQUEST_LAYER_TYPES);
  request->LayerCount = 1;
  EXPECT_EQ(Loaded(request.get()).status, OV_REQUEST_LAYERS);
  std::strcpy(request->CodeFile, "{SEL 1}");
  EXPECT_EQ(Loaded(request.get()).status, OV_REQUEST_SELECTION);
}

TEST(LoadControl, RefusesOrBoundsMalformedRequests) {
  EXPECT_EQ(Loaded(nullptr).status, OV_REQUEST_LAYERS);
  for (const int32_t count : {-1, 33, INT32_MAX}) {
    auto request = make_request(17, "aa");
    request->LayerCount = count;
    EXPECT_EQ(Loaded(request.get()).status, OV_REQUEST_LAYERS);
    request = make_request(22, "aa");
    request->RuleTypeCount = count == 33 ? 51 : count;
    EXPECT_EQ(Loaded(request.get()).status, OV_REQUEST_LAYERS);
  }

  // Nothing ends any text.
  auto request = std::make_unique<OverlayControlData>();
  std::memset(request->InputFile, 'x', sizeof request->InputFile);
  std::memset(request->CodeFile, 'y', sizeof request->CodeFile);
  std::memset(request->OutputRoot, 'z', sizeof request->OutputRoot);
  request->LayerCount = kMaxLayers;
  request->OperationCode = 12;
  const Loaded params(request.get());
  EXPECT_EQ(params.status, 0);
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
  const Case cases[] = {
      {"roads.shp", 0, OvSourceKind::shapefile, "roads", ""},
      {"roads", 0, OvSourceKind::text_segments, "roads", ""},
      {"cache3.reg", 0, OvSourceKind::channel, "cache3", ""},
      {"cache3.pnterror", 0, OvSourceKind::channel, "cache3", ""},
      {"x.cov", 0, OvSourceKind::coverage, "x", ""},
      {"x.cov.region.sub.more", 0, OvSourceKind::coverage_regions, "x", "sub"},
      {"..x..cov.route", 0, OvSourceKind::coverage_routes, "x", ""},
      {"x.SHP", OV_SOURCE_KIND, {}, "x", ""},
      {"x.shp.region", OV_SOURCE_KIND, {}, "x", ""},
      {"x.cov.zone", OV_SOURCE_COVERAGE_KIND, {}, "x", ""},
      {"", OV_SOURCE_EMPTY, {}, "", ""},
      {"...", OV_SOURCE_EMPTY, {}, "", ""},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.spec);
    OvSource source;
    ASSERT_EQ(ov_input_parse_source(c.spec, source), c.status);
    EXPECT_STREQ(source.name, c.name);
    if (c.status) continue;
    EXPECT_EQ(source.kind, c.kind);
    EXPECT_STREQ(source.subclass, c.subclass);
  }
}

}  // namespace
