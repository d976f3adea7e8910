#pragma once

// What one processor run works from: a checked copy of its request, and what follows from it.
// Ovproc_Load_Control fills the block once at the start of the run; the comments name the few
// fields that later phases write. It is zero before loading.

#include <cstdint>

#include "glenvor/request.h"
#include "ovproc/base/geometry.h"

struct OvWorkArea;

constexpr int32_t kMaxLayers = 32;
constexpr int32_t kMaxRules = 50;

// The dissolve mode of a run whose selected group held no feature.
constexpr int32_t kGroupEmpty = 3;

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
  int32_t outside_mode;  // other than 2: the universe frame gives the layer an outside key
  OvBox extent;          // on the grid; by the input stage
  int32_t features;      // counted by the area readers, running sums after the input stage
};

// What the request's operation code asked for besides its working code.
struct OvMarkers {
  bool lines_with_areas, lines_with_areas_split;
  bool no_crack_cluster;
  bool per_feature;  // vertices carry the keys of their features
  bool point_operation;
  bool points_after_areas;
  bool from15, from22_62, from23, from24, from25, from26, from27, from28, from29, from33, from47,
      from49;
  bool rule_39_40;
  bool feature_overlay;
  bool point_overlay;
  bool depth_count;  // class records hold coverage counts in place of layer masks
  bool extra_merge_repel;
  bool second_phase() const {
    return from23 || from24 || from25 || from26 || from27 || from28 || from29;
  }
};

struct OvOutputs {
  bool point_shapefile, line_shapefile, area_shapefile, multipoint_shapefile;
  bool coverage, database, channels;
  bool par, lpr, npr, cx, pc, px, ct, text_spare;  // text tables
  bool arc_refs, coverage_arcs, node_refs, coverage_nodes;
};

struct OvParamBlock {
  // A copy with all texts terminated and all counts in range. Hooks, hook data and the switches
  // that no phase changes are read here.
  OverlayControlData request;

  int32_t layer_count;
  OvLayer layers[kMaxLayers];

  // Tolerances in coordinate units (external) and grid units (internal). The used ones are raised
  // to the minimum, and tenfold when a crack pass overflows.
  double xy_requested, xy_used;
  double xy_requested_grid, xy_used_grid;
  double cluster_tolerance;  // grid units: sqrt(2) times the used tolerance
  double z_tolerance, z_tolerance_grid;

  int32_t code;  // working operation code
  template <class... Codes>
  constexpr bool code_is(Codes... codes) const {
    return ((code == codes) || ...);
  }
  OvMarkers markers;
  int32_t dissolve_mode;  // 0; 1 XDL, 2 IDL, or kGroupEmpty

  OvKind current;  // the result kind being written, several while none is
  bool point_result, line_result, area_result;
  int32_t result_kinds;  // how many of the three
  OvKind highest_layer_type;

  OvOutputs outputs;
  bool single_area_coverage;
  bool rings_needed, rings_wanted;
  bool merge_repel_switch, tiled_run;
  bool pre_overlay;
  int32_t point_preference;
  bool grid_refined;
  bool log_run;  // log lines need this and KN_Log_Enabled

  char selection[256];    // selection expression, or the name of its code file
  char output_root[256];  // with "_p", "_l" or "_a" when a run writes several kinds
  char base_root[256];

  // By the input stage.
  bool no_features;  // nor segments: the driver only opens and closes the sinks
  int32_t precision_kind;
  OvBox extent;  // union of the layers
  OvBox window;  // readers skip what lies outside while filtering is set
  bool filtering;
  bool pre_overlay_pass;
  uint32_t feature_one_layers;  // layers whose feature 1 is no outside
  bool has_part_classes, has_z, has_vertex_attrs;
};

// The bit of a layer (1 to 32) in a layer mask.
constexpr uint32_t ov_layer_bit(int32_t layer) {
  return 1u << (layer & 31);
}

// Copies and checks a request; 0, or 15, 49, 50, 66, 67, 68 or 69.
int32_t Ovproc_Load_Control(const OverlayControlData* request, OvParamBlock& params);

// Writes what the run was asked for to its log.
void Ovproc_Print_Control(const OvWorkArea& work);

// Cuts a layer's source at its dots: name, kind, and for coverages the kind of feature and its
// subclass. A name alone is a text segment list. 0, or 15, 49 or 50.
int32_t ov_input_parse_source(const char* spec, OvSource& source);

// The output root for the current result kind, in runs that write several.
void ov_output_suffix_root(OvParamBlock& params);
