/*
 * Turns a raw overlay request into the settled parameter block that a run works from.
 * Ovproc_Load_Control copies the request and then derives the working code with its markers, the
 * result kinds, the handling of sources, the outputs and at last the narrowest question that
 * answers the request. The steps pass their findings on through OvParamBlock alone or as small
 * values, and later ones read what earlier ones wrote, so their order matters. What cannot be run
 * is refused by throwing a status. Beside this stand the log print of the settings, the parser for
 * source names, which loading uses too, and the suffix for output names.
 */
#include "ovproc/base/param_block.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "glenvor/validate.h"
#include "ovproc/base/work_area.h"
#include "runtime/log.h"

namespace {

// --- The copy of the request ---

template <std::size_t Size, std::size_t Source>
void copy_text(char (&copy)[Size], const char (&text)[Source]) {
  // The whole source array is copied, its last byte included, so the copy ends where the source
  // does. That holds only for a source that has its terminator already.
  static_assert(Source <= Size);
  std::memcpy(copy, text, Source);
}

// A text that fills its field to the last byte loses that byte to the terminator. Without this,
// the copies, the parsers and the log would read on into the next field.
void terminate_texts(OverlayControlData& request) {
  const auto terminate = [](char(&text)[KN_NAME_SIZE]) { text[KN_NAME_SIZE - 1] = 0; };
  for (auto& source : request.InputFile) terminate(source);
  for (auto& name : request.OutputName) terminate(name);
  terminate(request.CodeFile);
  terminate(request.OutputRoot);
  terminate(request.Dataset);
  terminate(request.ConnectionFile);
}

// Answers false for no request and for counts outside the fixed arrays, before anything in
// `params` is touched. The loops over layers and rules further down rely on these two checks and
// have none of their own. A count of 0 passes.
bool copy_request(const OverlayControlData* source, OvParamBlock& params) {
  if (!source || source->LayerCount < 0 || source->LayerCount > kMaxLayers ||
      source->RuleTypeCount < 0 || source->RuleTypeCount > kMaxRules)
    return false;
  OverlayControlData& request = params.request;
  request = *source;
  // Before the copies below, which take over the terminators set here.
  terminate_texts(request);

  params.layer_count = request.LayerCount;
  for (int32_t k = 0; k < request.LayerCount; ++k) {
    OvLayer& layer = params.layers[k];
    copy_text(layer.source, request.InputFile[k]);
    layer.weight = request.Weight[k];
    layer.rank = request.Rank[k];
    layer.type = static_cast<OvKind>(request.LayerType[k]);
  }
  params.xy_requested = params.xy_used = request.Tolerance;
  params.z_tolerance = request.ZTolerance;
  copy_text(params.selection, request.CodeFile);
  copy_text(params.output_root, request.OutputRoot);
  // Kept without a suffix, so that ov_output_suffix_root can build the output root anew for each
  // kind of result.
  copy_text(params.base_root, request.OutputRoot);

  // Any number but 0 switches an output on. These are the outputs as asked; choose_outputs may
  // still add a shapefile where no main output is on.
  params.outputs = {
      .point_shapefile = request.PointShapeOutput != 0,
      .line_shapefile = request.LineShapeOutput != 0,
      .area_shapefile = request.PolygonShapeOutput != 0,
      .multipoint_shapefile = request.MultipointShapeOutput != 0,
      .coverage = request.CoverageOutput != 0,
      .database = request.DatabaseOutput != 0,
      .channels = request.ChannelOutput != 0,
      .par = request.PolygonParentageTable != 0,
      .lpr = request.ChainParentageTable != 0,
      .npr = request.NodeParentageTable != 0,
      .cx = request.ChainSidesTable != 0,
      .pc = request.PolygonChainsTable != 0,
      .px = request.PolygonAdjacencyTable != 0,
      .ct = request.ChainTopologyTable != 0,
      .text_spare = request.TextOutputSpare != 0,
      .arc_refs = request.ArcRefsOutput != 0,
      .coverage_arcs = request.CoverageArcTable != 0,
      .node_refs = request.NodeRefsOutput != 0,
      .coverage_nodes = request.CoverageNodeTable != 0,
  };
  params.rings_wanted = request.NoGaps != 0;
  params.merge_repel_switch = request.ChunkRun != 0;
  params.tiled_run = request.TileRun != 0;
  params.pre_overlay = request.PreOverlay != 0;
  params.input_is_planar = request.ProcessorSwitch2 != 0;
  params.keeps_upright_lines = request.GraphKindFlag != 0;
  params.keeps_mapping = request.TileFieldB != 0;
  params.unnumbered_line_ends = request.ProcessorSwitch1 != 0;
  params.halves_limit = request.ProcessorSwitch3 != 0;
  params.point_preference = request.PointPreference;
  params.grid_refined = request.UFGridOverload != 0;
  params.log_run = request.LogSwitch != 0;
  return true;
}

// --- The selection ---

// Its statements, none where a file holds them. What is wrong with a text is said when it is
// loaded.
using Selection = std::vector<OvStatement>;

// An empty answer means that the statements are not known here, either because a file holds them
// or because the text does not parse. It does not mean that nothing is selected, and
// asked_of_lines_and_areas depends on that difference.
Selection compile(const char* selection) {
  if (!ov_selection_is_text(selection)) return {};
  // The parser gets a bare pointer, so all the room must be there before it starts.
  Selection program(kStatements);
  try {
    OvSelectionParser parser(program.data());
    parser.parse(selection);
    parser.finish();
  } catch (const OvprocStatEnum) {
    return {};
  }
  // Cuts the unused rest, from the first OV_END on, so that asked_of_areas can compare whole
  // programs by length and content. Without an OV_END nothing is cut.
  program.erase(std::ranges::find(program, OV_END, &OvStatement::operation), program.end());
  return program;
}

bool dissolves(const Selection& selection, OvOperation how) {
  return std::ranges::count(selection, how, &OvStatement::operation) > 0;
}

// --- The working operation code ---

struct CodeMeaning {
  OvOpCode working;
  // Slots that a row does not fill are null, and take_meaning passes over them. A row that needs a
  // sixth marker needs a longer array.
  bool OvMarkers::*markers[5] = {};
};

// Stands for no separate meaning of lines with areas. normalise_code compares with it and then
// keeps the usual one.
constexpr OvOpCode kAsUsual{-1};

// What a requested code means. Lines with areas may have a working code of their own, and get the
// markers of both.
struct CodeRow {
  OvOpCode requested;
  CodeMeaning usual, of_lines_with_areas{kAsUsual};
};

using M = OvMarkers;

// Codes that are not here work as they are, without markers.
constexpr CodeRow kCodes[] = {
    // Overlays
    {OV_OP_OVERLAY,
     {OV_OP_OVERLAY, {&M::feature_overlay}},
     {OV_OP_OVERLAY, {&M::names_all_sources, &M::names_areas_beside}}},
    {OV_OP_OVERLAY_ALONE, {OV_OP_OVERLAY, {&M::feature_overlay, &M::covered_once}}},
    {OV_OP_OVERLAY_NONPLANAR,
     {OV_OP_OVERLAY_NONPLANAR, {&M::feature_overlay}},
     {OV_OP_OVERLAY_NONPLANAR, {&M::names_areas_beside}}},
    {OV_OP_CLIP_AREAS_NONPLANAR,
     {OV_OP_CLIP_AREAS_NONPLANAR, {&M::feature_overlay}},
     {OV_OP_CLIP_AREAS_NONPLANAR, {&M::names_areas_beside}}},
    {OV_OP_UPDATE_NONPLANAR,
     {OV_OP_OVERLAY_NONPLANAR, {&M::update_nonplanar, &M::feature_overlay}},
     {OV_OP_OVERLAY_NONPLANAR, {&M::names_areas_beside}}},
    {OV_OP_CLIP_LINES,
     {OV_OP_CLIP_LINES, {&M::feature_overlay}},
     {OV_OP_OVERLAY, {&M::names_all_sources}}},
    {OV_OP_CLIP_LINES_NONPLANAR,
     {OV_OP_CLIP_LINES_NONPLANAR, {&M::feature_overlay}},
     {OV_OP_OVERLAY_NONPLANAR}},
    {OV_OP_LINES_LINES, {OV_OP_LINES_LINES, {&M::names_all_sources}}},
    {OV_OP_LINES_LINES_NONPLANAR,
     {OV_OP_LINES_LINES_NONPLANAR, {&M::feature_overlay}},
     {OV_OP_LINES_LINES_NONPLANAR, {&M::names_areas_beside}}},
    {OV_OP_POINTS_AREAS,
     {OV_OP_POINTS_AREAS, {&M::points_carry_feature, &M::feature_overlay, &M::point_overlay}},
     {OV_OP_POINTS_AREAS, {&M::names_all_sources, &M::names_areas_beside}}},
    {OV_OP_POINTS_AREAS_NONPLANAR,
     {OV_OP_POINTS_AREAS_NONPLANAR,
      {&M::points_carry_feature, &M::feature_overlay, &M::point_overlay}},
     {OV_OP_POINTS_AREAS_NONPLANAR, {&M::names_all_sources, &M::names_areas_beside}}},
    {OV_OP_POINTS_LINES, {OV_OP_POINTS_LINES, {&M::points_carry_feature, &M::point_overlay}}},
    {OV_OP_POINTS_LINES_NONPLANAR,
     {OV_OP_POINTS_LINES_NONPLANAR, {&M::points_carry_feature, &M::point_overlay}}},
    {OV_OP_POINTS_PATHS_NONPLANAR,
     {OV_OP_POINTS_LINES_NONPLANAR, {&M::points_carry_feature, &M::point_overlay}}},
    {OV_OP_POINTS_POINTS, {OV_OP_POINTS_POINTS, {&M::points_carry_feature, &M::point_overlay}}},
    {OV_OP_POINTS_POINTS_NONPLANAR,
     {OV_OP_POINTS_POINTS_NONPLANAR, {&M::points_carry_feature, &M::point_overlay}}},

    // Graphs
    {OV_OP_ARCS, {OV_OP_ARCS, {&M::names_all_sources}}},
    {OV_OP_ARCS_UNCRACKED, {OV_OP_ARCS, {&M::names_all_sources, &M::no_crack_cluster}}},
    {OV_OP_ARCS_WITH_SIDES,
     {OV_OP_ARCS_WITH_SIDES, {&M::feature_overlay}},
     {OV_OP_ARCS_WITH_SIDES, {&M::names_all_sources, &M::names_areas_beside}}},
    {OV_OP_ELEMENTS,
     {OV_OP_ELEMENTS,
      {&M::names_all_sources, &M::names_areas_beside, &M::feature_overlay, &M::extra_merge_repel}}},
    {OV_OP_SPLIT_AREA, {OV_OP_SPLIT_AREA, {&M::feature_overlay}}},

    // Dissolves, chunks and seams
    {OV_OP_DISSOLVE,
     {OV_OP_OVERLAY, {&M::feature_overlay, &M::depth_count}},
     {OV_OP_OVERLAY, {&M::names_all_sources, &M::names_areas_beside}}},
    {OV_OP_DISSOLVE_GROUP, {OV_OP_SELECT}},
    {OV_OP_GAPS,
     {OV_OP_OVERLAY, {&M::feature_overlay, &M::extra_merge_repel}},
     {OV_OP_OVERLAY, {&M::names_all_sources, &M::names_areas_beside}}},
    {OV_OP_CARRY,
     {OV_OP_OVERLAY, {&M::no_crack_cluster, &M::feature_overlay}},
     {OV_OP_OVERLAY, {&M::names_all_sources, &M::names_areas_beside}}},
    {OV_OP_CHUNK_MASK,
     {OV_OP_OVERLAY, {&M::no_crack_cluster, &M::feature_overlay}},
     {OV_OP_OVERLAY, {&M::names_all_sources, &M::names_areas_beside}}},
    {OV_OP_LINE_SEAMS, {OV_OP_OVERLAY, {&M::line_seams, &M::feature_overlay}}},
    {OV_OP_LINE_SEAMS_NONPLANAR, {OV_OP_OVERLAY_NONPLANAR, {&M::feature_overlay}}},
    {OV_OP_CLIP_SPLIT_LINES,
     {OV_OP_CLIP_LINES_NONPLANAR, {&M::clips_split_lines, &M::feature_overlay}},
     {OV_OP_OVERLAY_NONPLANAR}},

    // Validation
    {OV_OP_VALIDATE, {OV_OP_VALIDATE, {&M::extra_merge_repel}}},
    {OV_OP_VALIDATE_ELEMENTS,
     {OV_OP_VALIDATE,
      {&M::names_all_sources, &M::points_carry_feature, &M::checks_elements, &M::feature_overlay,
       &M::extra_merge_repel}}},
    {OV_OP_VALIDATE_LINES_IN_AREAS,
     {OV_OP_CLIP_LINES_NONPLANAR,
      {&M::points_carry_feature, &M::checks_elements, &M::feature_overlay}},
     {OV_OP_OVERLAY_NONPLANAR}},
    {OV_OP_MERGE_AREA_ERRORS,
     {OV_OP_OVERLAY_NONPLANAR,
      {&M::names_all_sources, &M::merges_area_errors, &M::feature_overlay}},
     {OV_OP_OVERLAY_NONPLANAR, {&M::names_areas_beside}}},
    {OV_OP_MERGE_LINE_ERRORS,
     {OV_OP_CLIP_LINES_NONPLANAR, {&M::merges_line_errors, &M::feature_overlay}},
     {OV_OP_OVERLAY_NONPLANAR}},
    {OV_OP_MERGE_POINT_ERRORS, {OV_OP_SELECT, {&M::merges_point_errors}}},
    {OV_OP_MERGE_WHOLE_AREA_ERRORS,
     {OV_OP_OVERLAY_NONPLANAR, {&M::merges_whole_area_errors, &M::feature_overlay}},
     {OV_OP_OVERLAY_NONPLANAR, {&M::names_areas_beside}}},
    {OV_OP_MATCH_AREA_ERRORS, {OV_OP_SELECT, {&M::matches_area_errors, &M::feature_overlay}}},
    {OV_OP_MATCH_LINE_ERRORS,
     {OV_OP_OVERLAY, {&M::names_all_sources, &M::matches_line_errors, &M::feature_overlay}},
     {OV_OP_OVERLAY, {&M::names_areas_beside}}},
    {OV_OP_MATCH_POINT_ERRORS,
     {OV_OP_SELECT, {&M::points_carry_feature, &M::matches_point_errors}}},

    // Coverages
    {OV_OP_COVERAGE, {OV_OP_COVERAGE, {&M::names_all_sources}}},
    {OV_OP_COVERAGE_PASS2, {OV_OP_SELECT, {&M::coverage_pass2}}},
};

// The start values are the wrong way round on purpose, so that the first layer sets both ends. A
// line layer and an area layer give lowest line and highest area. Without layers the ends stay
// crossed, with lowest area and highest point.
struct LayerTypes {
  OvKind lowest = OvKind::area, highest = OvKind::point;
};

LayerTypes layer_types(const OvParamBlock& params) {
  LayerTypes types;
  for (int32_t k = 0; k < params.layer_count; ++k) {
    types.lowest = std::min(types.lowest, params.layers[k].type);
    types.highest = std::max(types.highest, params.layers[k].type);
  }
  return types;
}

// Markers are only switched on here, never off, while the code is replaced. Two calls in a row
// therefore join the markers and keep the later code: OV_OP_CLIP_LINES on lines with areas ends as
// OV_OP_OVERLAY with both `feature_overlay` and `names_all_sources`.
void take_meaning(OvParamBlock& params, const CodeMeaning& meaning) {
  params.code = meaning.working;
  for (bool OvMarkers::*marker : meaning.markers)
    if (marker) params.markers.*marker = true;
}

// After the table is applied, `params.code` may no longer tell what was asked:
// OV_OP_VALIDATE_ELEMENTS now reads OV_OP_VALIDATE, and OV_OP_DISSOLVE_GROUP reads OV_OP_SELECT.
// Tests for one particular request must therefore look at `request.OperationCode`, as those below
// do.
void normalise_code(OvParamBlock& params, const LayerTypes& types, const Selection& selection) {
  const OverlayControlData& request = params.request;
  OvMarkers& markers = params.markers;
  params.code = OvOpCode{request.OperationCode};
  const auto row = std::ranges::find(kCodes, params.code, &CodeRow::requested);
  if (row != std::end(kCodes)) {
    take_meaning(params, row->usual);
    // One point layer among them makes the lowest type point, and the usual meaning stays. The
    // number of layers does not matter, nor does their order.
    const bool of_lines_with_areas = types.lowest == OvKind::line && types.highest == OvKind::area;
    if (of_lines_with_areas && row->of_lines_with_areas.working != kAsUsual)
      take_meaning(params, row->of_lines_with_areas);
  }
  if (params.code == OV_OP_AREAS_FROM_LINES && params.tiled_run) markers.per_feature = true;

  if (request.OperationCode == OV_OP_VALIDATE_ELEMENTS) {
    markers.no_crack_cluster = types.lowest != OvKind::point;
    const int32_t* rules = request.RuleType;
    // The count was checked by copy_request, so the range stays inside the array. With no rules
    // the marker is false.
    markers.checks_self_overlap =
        std::any_of(rules, rules + request.RuleTypeCount, [](int32_t rule) {
          return rule == KN_RULE_LINE_RUNS_ONCE || rule == KN_RULE_LINE_WITHOUT_LOOPS;
        });
  }
  if (request.OperationCode == OV_OP_DISSOLVE_GROUP) {
    // OV_IDL is tested last and so wins where a selection holds both. Where it holds neither, or
    // is not known here, the mode stays as it was.
    if (dissolves(selection, OV_XDL)) params.dissolve_mode = kGroupTallied;
    if (dissolves(selection, OV_IDL)) params.dissolve_mode = kGroupUnited;
  }
  if (params.merge_repel_switch) markers.extra_merge_repel = true;
}

// --- Labeling a coverage ---

// It builds polygons from the lines of one coverage and the labels of another; the lines come
// first.
void check_label_transfer(OvParamBlock& params) {
  if (params.selection[0]) throw OV_REQUEST_SELECTION;
  // Both layers must be filled before `a` and `b` are read and perhaps exchanged.
  if (params.layer_count != 2) throw OV_REQUEST_LAYERS;
  OvLayer &a = params.layers[0], &b = params.layers[1];
  for (const OvLayer* layer : {&a, &b}) {
    // Only a plain coverage will do: "x.cov" passes, but "x.cov.region" parses as
    // `coverage_regions` and is refused. A malformed name throws its own status from the parser.
    const OvSource source = ov_input_parse_source(layer->source);
    if (source.kind != OvSourceKind::coverage) throw OV_REQUEST_NEEDS_COVERAGE;
  }
  if (!params.outputs.coverage) throw OV_REQUEST_NEEDS_COVERAGE;
  if (a.type == OvKind::line && b.type == OvKind::point) return;
  if (a.type != OvKind::point || b.type != OvKind::line) throw OV_REQUEST_LAYER_TYPES;
  std::swap(a, b);
  // With points of rank 1 first and lines of rank 2 second, the first swap moves everything and
  // this one moves the ranks back: the lines come first with rank 1, the points second with rank
  // 2. Source and weight travel with their layer. `params.request` keeps the order that was asked.
  std::swap(a.rank, b.rank);  // ranks stay in place
  return;
}

// --- Result kinds ---

void add_result(OvParamBlock& params, OvKind kind) {
  // The flags add up over several calls. A kind that is none of the three changes nothing.
  if (kind == OvKind::point) params.point_result = true;
  if (kind == OvKind::line) params.line_result = true;
  if (kind == OvKind::area) params.area_result = true;
}

// The tests are not alternatives: several may hold, and each adds its kind of result to those
// before. They go by the working code, except where the table has merged requests that differ
// here. Some markers are settled on the way, and look_at_sources reads them afterwards.
void choose_results(OvParamBlock& params, const LayerTypes& types) {
  const OverlayControlData& request = params.request;
  OvMarkers& markers = params.markers;
  // The request names what to leave out, so 0 means that the results are wanted.
  const bool points = !request.NoPointResults, lines = !request.NoLineResults;

  if ((params.code_is(OV_OP_RELATE) || params.overlays_lines_with_lines() ||
       params.overlays_points_with_lines() || markers.checks_elements) &&
      !params.checks_lines_in_areas())
    markers.per_feature = true;

  // The table has turned OV_OP_POINTS_PATHS_NONPLANAR into OV_OP_POINTS_LINES_NONPLANAR, so only
  // the request still tells the two apart.
  if (markers.merges_area_errors ||
      (request.OperationCode == OV_OP_POINTS_PATHS_NONPLANAR && lines))
    params.line_result = true;
  // These results have the lowest type among the inputs: a line layer overlaid with an area layer
  // gives lines, two area layers give areas.
  if (params.code_is(OV_OP_SELECT, OV_OP_COVERAGE_RINGS, OV_OP_CLIP_AREAS_NONPLANAR, OV_OP_RELATE,
                     OV_OP_JOINED_LINES, OV_OP_OVERLAY, OV_OP_OVERLAY_NONPLANAR,
                     OV_OP_ARCS_WITH_SIDES, OV_OP_POINTS_LINES) ||
      params.overlays_points_with_areas() || params.overlays_points_with_points() ||
      (params.code_is(OV_OP_POINTS_LINES_NONPLANAR) && points))
    add_result(params, types.lowest);
  if (params.code_is(OV_OP_ELEMENTS) || (params.overlays_lines_with_lines() && points))
    params.point_result = true;
  if (params.code_is(OV_OP_ELEMENTS, OV_OP_LINES_LINES_NONPLANAR) ||
      (params.code_is(OV_OP_LINES_LINES) && lines))
    params.line_result = true;
  if ((params.code_is(OV_OP_LABEL_COVERAGE) && types.lowest == OvKind::point) ||
      params.polygonizes())
    params.area_result = true;
  if (params.cuts_faces_with_lines() && types.lowest < OvKind::area) {
    params.area_result = true;
    markers.points_after_areas = types.lowest == OvKind::point;
  }
  if (params.code_is(OV_OP_AUTO_COMPLETE)) markers.feature_overlay = true;
  if (params.code_is(OV_OP_COVERAGE)) add_result(params, types.highest);
  if (params.code_is(OV_OP_ARCS) && types.lowest < OvKind::area)
    params.line_result = markers.extra_merge_repel = true;
  // Here each layer adds its own kind, so points and areas together give two results. A type other
  // than point or line counts as area.
  if (params.integrates())
    for (int32_t k = 0; k < params.layer_count; ++k) {
      const OvKind kind = params.layers[k].type;
      add_result(params, kind == OvKind::point || kind == OvKind::line ? kind : OvKind::area);
    }
  // Must stay last, because it takes back an area result that a step above may have added. Line
  // and point results from above remain, whatever the two switches say.
  if (markers.checks_elements) {
    if (request.ValidateSwitch3 || params.checks_lines_in_areas()) params.point_result = true;
    if (request.ValidateSwitch2) params.line_result = true;
    params.area_result = false;
  }
}

// Needs `result_kinds` to be counted already. A count of 0 answers `several` just as 2 or 3 does.
// Past the first test exactly one flag is set, so when it is neither line nor area it must be
// point.
OvKind current_result(const OvParamBlock& params) {
  if (params.result_kinds != 1 || params.code_is(OV_OP_COVERAGE) ||
      params.markers.matches_point_errors)
    return OvKind::several;
  if (params.line_result) return OvKind::line;
  if (params.area_result) return OvKind::area;
  // A lone point result of an integration still counts as `several`, unless elements are being
  // checked.
  const bool nodes = params.integrates() && !params.markers.checks_elements;
  return nodes ? OvKind::several : OvKind::point;
}

// --- Sources and sinks ---

bool needs_outside(const OvParamBlock& params, OvSourceKind source, OvKind type) {
  if (source == OvSourceKind::channel) return false;
  const bool bare_sides = params.selects_by_features() ||
                          (source == OvSourceKind::shapefile && params.keeps_all_kinds());
  // Points and lines go without an outside only if both hold: the run has bare sides, and the
  // source is a shapefile or a plain coverage. Lines from a text source keep it even in a run that
  // selects by features.
  if (type != OvKind::area)
    return !bare_sides || (source != OvSourceKind::shapefile && source != OvSourceKind::coverage);
  if (source == OvSourceKind::shapefile || source == OvSourceKind::coverage_regions) return false;
  // A run that tells its areas by their features would take the outside for one of them.
  const bool by_features = params.code_is(OV_OP_COVERAGE_RINGS) || params.markers.feature_overlay ||
                           params.integrates() || params.splits_polygons();
  return !by_features;
}

// Has to follow choose_results, which can still set `feature_overlay`, and needs_outside reads
// that marker. Parsing the names here also means that a malformed one stops the run at loading.
void look_at_sources(OvParamBlock& params) {
  int32_t areas = 0, coverages = 0;
  for (int32_t k = 0; k < params.layer_count; ++k) {
    OvLayer& layer = params.layers[k];
    const OvSource source = ov_input_parse_source(layer.source);
    layer.no_outside = !needs_outside(params, source.kind, layer.type);
    if (layer.type != OvKind::area) continue;
    ++areas;
    coverages += source.kind == OvSourceKind::coverage;
  }
  // Point and line layers do not count. Areas from "a.cov" with lines from "b.shp" give true; two
  // area coverages, or areas from "a.cov.region", give false.
  params.single_area_coverage = areas == 1 && coverages == 1;
}

// When no main output is on, the run writes one shapefile, of the highest kind among its results:
// with lines and areas that is the area shapefile alone. Switches missing from the test, such as
// `par` or `arc_refs`, do not count as a choice, so a request with only those still gets its
// shapefile.
void choose_outputs(OvParamBlock& params) {
  OvOutputs& out = params.outputs;
  const bool chosen = out.point_shapefile || out.line_shapefile || out.area_shapefile ||
                      out.multipoint_shapefile || out.coverage || out.database || out.channels ||
                      out.cx || out.pc || out.px || out.ct || out.text_spare;
  if (!chosen) {
    out.area_shapefile = params.area_result;
    out.line_shapefile = params.line_result && !params.area_result;
    out.point_shapefile = params.point_result && !params.line_result && !params.area_result;
  }
  // Reads the shapefile switches, so it must come after the fallback has set them.
  params.rings_needed = (out.line_shapefile || out.area_shapefile || out.database ||
                         (out.channels && !params.rings_wanted)) &&
                        !params.code_is(OV_OP_SPLIT_WITH_GAPS, OV_OP_AUTO_COMPLETE);
}

// --- What is asked ---

OvAsked asked_of_lines_and_areas(const Selection& selection) {
  // A selection that is not known here might hold a dissolve, so only the full answer is certain
  // to cover it.
  const bool is_known = !selection.empty();
  return is_known && !dissolves(selection, OV_IDL) && !dissolves(selection, OV_XDL)
             ? OvAsked::lines_in_areas
             : OvAsked::everything;
}

// Narrows the question only when channels are the sole output and nothing else in the request
// needs the full topology. The selection must match statement for statement; the same choice
// written in another order gets `everything`, which is slower to narrow but still an answer to the
// request.
OvAsked asked_of_areas(const OvParamBlock& params, const Selection& selection) {
  const bool is_in_pieces = params.merge_repel_switch || params.request.TileBoundaryRefs;
  if (!params.outputs.only_channels() || params.rings_wanted || params.pre_overlay || is_in_pieces)
    return OvAsked::everything;
  constexpr OvStatement kOfBoth[] = {
      {OV_SEL, 1}, {OV_SEL, 2}, {OV_AND}, {OV_IDL, 0, ov_layer_bit(2)}};
  // The ranges must also agree in length. Selecting 1 and 2 with OV_AND is common ground; the same
  // followed by OV_IDL for layer 2 is clipped areas, and any further statement rules out both.
  if (std::ranges::equal(selection, kOfBoth)) return OvAsked::clipped_areas;
  return std::ranges::equal(selection, std::span(kOfBoth).first(3)) ? OvAsked::common_ground
                                                                    : OvAsked::everything;
}

// Gaps are told only where lines close them.
bool asks_for_borders(const OvParamBlock& params) {
  const OvOutputs& out = params.outputs;
  const bool has_areas = std::any_of(
      params.layers, params.layers + params.layer_count,
      [](const OvLayer& layer) { return layer.type == OvKind::area && !layer.has_outside(); });
  const bool completes = params.code_is(OV_OP_AUTO_COMPLETE);
  // `rings_wanted` must be on for OV_OP_AUTO_COMPLETE and off for the other four codes. One
  // differing condition is enough to refuse the shortcut.
  return (completes || params.code_is(OV_OP_INTEGRATE, OV_OP_VALIDATE, OV_OP_OVERLAY_NONPLANAR,
                                      OV_OP_CLIP_AREAS_NONPLANAR)) &&
         params.request.FeatureType[0] == KN_OUTPUT_REGION && has_areas &&
         params.rings_wanted == completes && out.channels && !out.coverage && !out.database &&
         !out.par;
}

// Borders are tried first and win over the rest. The other shortcuts depend on the order of
// layers: points first and areas second can become `points_in_areas`, while the reverse gets
// `everything`, because the second layer must hold areas.
OvAsked what_is_asked(const OvParamBlock& params, const Selection& selection) {
  if (asks_for_borders(params)) return OvAsked::borders;
  const OvKind first = params.layers[0].type;
  if (params.layers[1].type != OvKind::area) return OvAsked::everything;
  if (first == OvKind::point &&
      (params.overlays_points_with_areas() || params.code_is(OV_OP_RELATE)))
    return OvAsked::points_in_areas;

  // Other requests that run as an overlay want more.
  const OverlayControlData& request = params.request;
  // The working code alone is not enough, as the table also turns OV_OP_DISSOLVE and OV_OP_GAPS
  // into OV_OP_OVERLAY. OV_OP_CLIP_LINES arrives there only for lines with areas.
  const bool overlays =
      params.code_is(OV_OP_OVERLAY) &&
      (request.OperationCode == OV_OP_OVERLAY || request.OperationCode == OV_OP_CLIP_LINES);
  if (!overlays || params.layer_count != 2 || params.tiled_run || request.RelationSet)
    return OvAsked::everything;
  return first == OvKind::line   ? asked_of_lines_and_areas(selection)
         : first == OvKind::area ? asked_of_areas(params, selection)
                                 : OvAsked::everything;
}

}  // namespace

// Layers count from 1 here, and 0 answers that there is none. A request of 0 takes kTileLayer
// instead. Layer 3 in a run of two layers gives 0, and `exists` is tested first so that the array
// is not read for it.
int32_t OvParamBlock::frame_layer() const {
  const int32_t layer = request.TileLayer ? request.TileLayer : kTileLayer;
  const bool exists = tiled_run && layer >= 1 && layer <= layer_count;
  return exists && layers[layer - 1].type == OvKind::area ? layer : 0;
}

// Expects a fresh block, since result flags and most markers are only switched on and would
// survive from an earlier load. A bad rule count is reported as OV_REQUEST_LAYERS too. After a
// later throw the block is partly filled and not fit for a run. The exchange of layers in
// check_label_transfer leaves `types` valid, as lowest and highest do not depend on order, but it
// must come before the steps that look at single layers.
void Ovproc_Load_Control(const OverlayControlData* request, OvParamBlock& params) {
  if (!copy_request(request, params)) throw OV_REQUEST_LAYERS;
  const LayerTypes types = layer_types(params);
  params.highest_layer_type = types.highest;
  const Selection selection = compile(params.selection);
  normalise_code(params, types, selection);
  if (params.code_is(OV_OP_LABEL_COVERAGE)) check_label_transfer(params);
  choose_results(params, types);
  // Each flag adds 0 or 1. current_result reads the sum in the next step.
  params.result_kinds = params.point_result + params.line_result + params.area_result;
  params.current = current_result(params);
  look_at_sources(params);
  choose_outputs(params);
  params.asked = what_is_asked(params, selection);
}

// Shows the layers as the run uses them, so after an exchange for labels the order differs from
// the request. The tolerance is the one requested, not `xy_used`.
void Ovproc_Print_Control(const OvWorkArea& work) {
  if (!ov_logging(work)) return;
  const OvParamBlock& params = *work.params;
  FILE* log = work.log;
  KN_Log_Print(log, "\n");
  KN_Log_Section(log, "CONTROL");
  KN_Log_Print(log, "\n  Tolerance: %f\n", params.xy_requested);
  KN_Log_Print(log, "  Dangle distance: %f\n", params.request.DangleDistance);
  KN_Log_Print(log, "  Point preference: %d\n", params.point_preference);
  for (int32_t k = 0; k < params.layer_count; ++k) {
    const OvLayer& layer = params.layers[k];
    KN_Log_Print(log, "  InputFile: %s \n  Weight: %f\n  Rank: %d\n", layer.source, layer.weight,
                 layer.rank);
  }
  KN_Log_Print(log, "  CodeFile:  %s\n  OutputRoot: %s\n", params.selection, params.output_root);
  if (!params.outputs.database) return;

  static constexpr const char* kFeatureTypes[] = {"poly", "arc",   "node",  "route",
                                                  "line", "point", "region"};
  KN_Log_Print(log, "  Dataset: %s\n", params.request.Dataset);
  for (const int32_t type : params.request.FeatureType) {
    if (type == KN_OUTPUT_NONE) continue;
    // A name stands at its code less 1, so the array must follow the order of the codes, and a new
    // code within these bounds needs its name there.
    if (type >= KN_OUTPUT_POLY && type <= KN_OUTPUT_REGION)
      KN_Log_Print(log, "  FeatureType: %s\n", kFeatureTypes[type - 1]);
    else
      KN_Log_Print(log, "  Invalid output type");
  }
}

// Splits a name of the form folder/name.kind.part.subclass. From "data/roads.cov.route.main" come
// the name "data/roads", the kind `coverage_routes` and the subclass "main". A name without a kind
// is taken for text segments.
OvSource ov_input_parse_source(const char* spec) {
  OvSource source{};
  source.kind = OvSourceKind::text_segments;
  const std::string_view whole = spec;
  // Without a slash, rfind answers npos, and adding 1 wraps it to 0, which makes the folder empty.
  // Dots inside the folder are thus never taken for separators.
  const std::string_view folder = whole.substr(0, whole.rfind('/') + 1);
  std::string_view pieces[4];
  int32_t count = 0;
  for (std::size_t end = folder.size(); count < 4; ++count) {
    // Skips a whole run of dots, so "a..shp" reads like "a.shp" and pieces are never empty. What
    // follows the fourth piece is ignored.
    const std::size_t start = whole.find_first_not_of('.', end);
    if (start == whole.npos) break;
    end = std::min(whole.find('.', start), whole.size());
    pieces[count] = whole.substr(start, end - start);
  }
  if (!count) throw OV_SOURCE_EMPTY;
  // The struct starts zeroed and the last byte is never written, so both texts end properly. A
  // longer name is cut without a message.
  constexpr std::size_t kLongest = sizeof source.name - 1;
  const std::size_t name_start = folder.copy(source.name, kLongest);
  pieces[0].copy(source.name + name_start, kLongest - name_start);
  pieces[3].copy(source.subclass, sizeof source.subclass - 1);

  using Word = std::pair<std::string_view, OvSourceKind>;
  static constexpr Word kKinds[] = {
      {"shp", OvSourceKind::shapefile},    {"cov", OvSourceKind::coverage},
      {"cx", OvSourceKind::chain_table},   {"px", OvSourceKind::point_table},
      {"reg", OvSourceKind::channel},      {"poly", OvSourceKind::channel},
      {"rte", OvSourceKind::channel},      {"pnt", OvSourceKind::channel},
      {"regerror", OvSourceKind::channel}, {"rteerror", OvSourceKind::channel},
      {"pnterror", OvSourceKind::channel},
  };
  static constexpr Word kCoverageKinds[] = {{"region", OvSourceKind::coverage_regions},
                                            {"route", OvSourceKind::coverage_routes},
                                            {"section", OvSourceKind::coverage_sections}};

  if (count == 1) return source;
  // The words must match exactly, in lower case: "roads.SHP" throws OV_SOURCE_KIND.
  const auto kind = std::ranges::find(kKinds, pieces[1], &Word::first);
  if (kind == std::end(kKinds)) throw OV_SOURCE_KIND;
  source.kind = kind->second;
  if (count == 2) return source;
  const auto coverage_kind = std::ranges::find(kCoverageKinds, pieces[2], &Word::first);
  if (coverage_kind == std::end(kCoverageKinds)) throw OV_SOURCE_COVERAGE_KIND;
  // Only coverages have such parts. "x.shp.region" fails here, while "x.shp.other" has already
  // failed above with OV_SOURCE_COVERAGE_KIND.
  if (source.kind != OvSourceKind::coverage) throw OV_SOURCE_KIND;
  source.kind = coverage_kind->second;
  return source;
}

// Starts from `base_root` each time, so suffixes do not pile up when the current kind changes
// between calls. With the base "out/roads", kind number 2 gives "out/roads_l". A kind outside
// point to area leaves the output root as it was, including a suffix from an earlier call.
void ov_output_suffix_root(OvParamBlock& params) {
  static constexpr const char* kSuffixes[] = {"", "_p", "_l", "_a"};
  const OvKind kind = params.current;
  if (kind < OvKind::point || kind > OvKind::area) return;
  std::snprintf(params.output_root, sizeof params.output_root, "%s%s", params.base_root,
                kSuffixes[static_cast<int32_t>(kind)]);
}
