#pragma once

// What one processor run works from: a checked copy of its request, and what follows from it.
// Ovproc_Load_Control fills the block at the start of the run. What later phases write stands apart
// from what is fixed. It is zero before loading.

#include <concepts>
#include <cstdint>

#include "glenvor/request.h"
#include "ovproc/base/geometry.h"

struct OvWorkArea;

constexpr int32_t kMaxLayers = 32;
constexpr int32_t kMaxRules = 50;

// What a run does that dissolves one group of its layer's features; 0 in other runs.
enum OvDissolveMode : int32_t {
  kGroupTallied = 1,  // its selection has XDL: the sources of its polygons are counted
  kGroupUnited = 2,   // it has IDL: the group becomes a region
  kGroupEmpty = 3,    // the group held no feature
};

enum class OvKind : int32_t { none = 0, point = 1, line = 2, area = 3, several = 4 };

// The kind of a layer's source, from the pieces of its spec behind the name.
enum class OvSourceKind : int32_t {
  shapefile = 1,
  coverage = 2,
  coverage_regions = 3,
  coverage_routes = 4,
  coverage_sections = 5,
  text_segments = 6,
  chain_table = 7,
  point_table = 8,
  channel = 9,  // a class-image table or a result channel
};

struct OvSource {
  char name[256];
  OvSourceKind kind;
  char subclass[256];
};

struct OvLayer {
  char source[256];
  double weight;
  int32_t rank;
  OvKind type;
  bool no_outside;   // else the universe frame gives the layer an outside key
  OvBox extent;      // on the grid; by the input stage
  int32_t features;  // counted by the area readers, running sums after the input stage

  bool has_outside() const { return !no_outside; }
};

// What the request's operation code asked for besides its working code.
struct OvMarkers {
  bool names_all_sources;   // lines refer to every feature along them, not only to the first,
  bool names_areas_beside;  // and to the areas on their two sides
  bool no_crack_cluster;
  bool per_feature;           // vertices carry the keys of their features
  bool points_carry_feature;  // points carry the key of their feature, not one of their own
  bool points_after_areas;
  bool coverage_pass2;
  bool update_nonplanar;
  bool line_seams;
  bool clips_split_lines;
  bool checks_elements;      // a step of the validation over the result of its integration
  bool checks_self_overlap;  // with a rule against lines that meet themselves
  bool merges_area_errors, merges_line_errors, merges_point_errors, merges_whole_area_errors;
  bool matches_area_errors, matches_line_errors, matches_point_errors;
  bool feature_overlay;
  bool covered_once;  // only the ground that one area covers alone is selected
  bool point_overlay;
  bool depth_count;  // class records hold coverage counts in place of layer masks
  bool extra_merge_repel;

  bool matches_errors() const {
    return matches_area_errors || matches_line_errors || matches_point_errors;
  }
  bool second_phase() const {
    return merges_area_errors || merges_line_errors || merges_point_errors ||
           merges_whole_area_errors || matches_errors();
  }
};

struct OvOutputs {
  bool point_shapefile, line_shapefile, area_shapefile, multipoint_shapefile;
  bool coverage, database, channels;
  bool par, lpr, npr, cx, pc, px, ct, text_spare;  // text tables
  bool arc_refs, coverage_arcs, node_refs, coverage_nodes;

  // No file, table or database.
  bool only_channels() const {
    return channels && !point_shapefile && !line_shapefile && !area_shapefile &&
           !multipoint_shapefile && !coverage && !database && !par && !lpr && !npr && !cx && !pc &&
           !px && !ct;
  }
};

// What a run is asked for where that is less than all that it could tell. It need not see then what
// has no part in the answer.
enum class OvAsked {
  everything,
  points_in_areas,  // which points of layer 1 lie in which areas of layer 2
  lines_in_areas,   // which pieces of the lines of layer 1 do
  common_ground,    // what areas of two layers have in common,
  clipped_areas,    // and the same by the names of layer 1 alone
  borders,          // what is selected of each area, and not how they cut each other
};

struct OvParamBlock {
  // ---- Fixed once the request is loaded. A run inside the run changes a copy.

  // A copy with all texts terminated and all counts in range. Hooks, hook data and the switches
  // that no phase changes are read here.
  OverlayControlData request;

  OvAsked asked;
  bool point_result, line_result, area_result;
  int32_t result_kinds;  // how many of the three
  OvKind highest_layer_type;

  bool single_area_coverage;
  bool rings_needed, rings_wanted;
  bool merge_repel_switch, tiled_run;
  bool pre_overlay;
  bool input_is_planar;
  bool keeps_upright_lines;  // several heights at one place make a line
  bool keeps_mapping;        // of the run before
  bool unnumbered_line_ends;
  bool halves_limit;  // of its allocations
  int32_t point_preference;
  bool log_run;  // log lines need this and KN_Log_Enabled
  char base_root[256];

  // ---- Written again by the phases that are named

  // The working code: several codes of requests run as one, and differ by their markers. Coverages
  // write their lines under another code, with other outputs.
  OvOpCode code;
  template <std::same_as<OvOpCode>... Codes>
  constexpr bool code_is(Codes... codes) const {
    return ((code == codes) || ...);
  }
  OvOutputs outputs;
  OvMarkers markers;      // at the start of relates
  int32_t dissolve_mode;  // 0, or an OvDissolveMode; kGroupEmpty by the input stage
  bool grid_refined;      // by the crack pass, where segments crowd
  char selection[256];    // the expression, or its file's name; in tiles by the classification

  OvKind current;         // the result kind being written, several while none is
  char output_root[256];  // with "_p", "_l" or "_a" when a run writes several kinds

  // ---- Completed by the input stage

  int32_t layer_count;
  OvLayer layers[kMaxLayers];

  // Tolerances in coordinate units (external) and grid units (internal). The used ones are raised
  // where they fall short of the smallest that a run can keep.
  double xy_requested, xy_used;
  double xy_requested_grid, xy_used_grid;
  // Grid units: kClusterReach times the used tolerance, which is what a host calls so. Segments are
  // cut where others come this near. One cluster pass moves no vertex farther, but passes add up.
  double cluster_tolerance;
  double z_tolerance, z_tolerance_grid;

  bool no_features;  // nor segments: the driver only opens and closes the sinks
  int32_t precision_kind;
  OvBox extent;  // union of the layers
  OvBox window;  // readers skip what lies outside while filtering is set
  bool filtering;
  bool pre_overlay_pass;
  uint32_t feature_one_layers;  // layers whose feature 1 is no outside
  bool has_part_classes, has_z, has_vertex_attrs;

  // The layer with the rectangle of a tile, which confines the run; 0 where there is none.
  int32_t frame_layer() const;

  // Whether the segments have to be made planar. Upright lines bring stubs that no earlier run has
  // cracked.
  bool cracks() const {
    return !input_is_planar && !dissolve_mode && (!markers.no_crack_cluster || keeps_upright_lines);
  }

  // ---- What working codes have in common

  // Features come back as themselves, snapped and cracked.
  bool integrates() const { return code_is(OV_OP_INTEGRATE, OV_OP_VALIDATE); }
  // Every layer gives results of its own kind, and each point is a node.
  bool keeps_all_kinds() const { return integrates() || code_is(OV_OP_COVERAGE); }
  // Polygons are cut by lines, and their arcs are written too.
  bool splits_polygons() const { return code_is(OV_OP_SPLIT, OV_OP_SPLIT_WITH_GAPS); }
  bool splits_one_side() const { return code_is(OV_OP_SPLIT_LEFT, OV_OP_SPLIT_RIGHT); }
  // Lines cut areas or enclose new ones; points among the layers are their labels.
  bool cuts_faces_with_lines() const {
    return splits_polygons() || splits_one_side() ||
           code_is(OV_OP_AUTO_COMPLETE, OV_OP_SPLIT_AREA, OV_OP_AREAS_FROM_LINES);
  }
  // Faces are made of lines alone.
  bool polygonizes() const { return code_is(OV_OP_POLYGONIZE, OV_OP_COLOR_MAP); }
  // Lines bound faces, whatever their direction.
  bool lines_bound_faces() const {
    return code_is(OV_OP_LABEL_COVERAGE) || polygonizes() || cuts_faces_with_lines();
  }
  // Segments know the lines that run along them.
  bool names_lines() const { return outputs.lpr || outputs.arc_refs || code_is(OV_OP_SPLIT_AREA); }
  // Arcs know the areas on their two sides.
  bool names_sides() const { return code_is(OV_OP_ARCS_WITH_SIDES, OV_OP_ELEMENTS); }
  // Lines are cut into arcs, and the end of a line is a node.
  bool builds_arcs() const { return code_is(OV_OP_ARCS, OV_OP_COVERAGE) || names_sides(); }
  // Polygons are put together again into one region for each source.
  bool builds_regions() const {
    return code_is(OV_OP_COVERAGE_RINGS, OV_OP_INTEGRATE, OV_OP_CLIP_AREAS_NONPLANAR,
                   OV_OP_COVERAGE, OV_OP_OVERLAY_NONPLANAR, OV_OP_VALIDATE, OV_OP_AUTO_COMPLETE,
                   OV_OP_SPLIT_AREA, OV_OP_COLOR_MAP);
  }
  // Neighbouring polygons are reported to the nesting map.
  bool reports_nesting() const { return code_is(OV_OP_SPLIT_AREA, OV_OP_COLOR_MAP); }
  bool overlays_lines_with_lines() const {
    return code_is(OV_OP_LINES_LINES, OV_OP_LINES_LINES_NONPLANAR);
  }
  bool overlays_points_with_areas() const {
    return code_is(OV_OP_POINTS_AREAS, OV_OP_POINTS_AREAS_NONPLANAR);
  }
  bool overlays_points_with_lines() const {
    return code_is(OV_OP_POINTS_LINES_NONPLANAR, OV_OP_POINTS_LINES);
  }
  bool overlays_points_with_points() const {
    return code_is(OV_OP_POINTS_POINTS_NONPLANAR, OV_OP_POINTS_POINTS);
  }
  // Lines are selected by the features that run along them, not by what lies on their sides.
  bool overlays_line_features() const { return markers.feature_overlay && line_result; }
  // The same for lines and points, in whatever run: nothing stands for the plane beside them.
  bool selects_by_features() const {
    return overlays_line_features() || overlays_lines_with_lines() || markers.point_overlay;
  }
  // Points are labels, written after the polygons that they lie in.
  bool has_labels() const { return code_is(OV_OP_LABEL_COVERAGE) || markers.points_after_areas; }
  // In a validation the first run asks which areas lie over each other, and the last step which
  // areas hold each line.
  bool checks_faces() const {
    return code_is(OV_OP_VALIDATE) && !markers.checks_elements && request.RuleTypeCount > 0;
  }
  bool checks_lines_in_areas() const { return request.ValidationMode == OV_STEP_LINES_IN_AREAS; }
};

// The bit of a layer (1 to 32) in a layer mask.
constexpr uint32_t ov_layer_bit(int32_t layer) {
  return 1u << (layer & 31);
}

// Copies and checks a request. Throws an OV_REQUEST_... status, or what parsing a source does.
void Ovproc_Load_Control(const OverlayControlData* request, OvParamBlock& params);

// Writes what the run was asked for to its log.
void Ovproc_Print_Control(const OvWorkArea& work);

// Cuts a layer's source at the dots behind its last "/": name, kind, and for coverages the kind of
// feature and its subclass. A name alone is a text segment list. Throws
// OV_SOURCE_KIND, OV_SOURCE_EMPTY and OV_SOURCE_COVERAGE_KIND.
OvSource ov_input_parse_source(const char* spec);

// The output root for the current result kind, in runs that write several.
void ov_output_suffix_root(OvParamBlock& params);
