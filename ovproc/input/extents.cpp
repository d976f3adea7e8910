/*
 * Gathers extent and precision from the layers and sinks, derives the run's mapping to the grid
 * from them, and then expresses each layer's extent and their union on that grid. The two steps
 * share work.frame.mapping and the no_features parameter: the first sets both, the second converts
 * boxes with the mapping and consults the parameter. Text sources already hold grid values, so
 * they bypass the conversion, and where they alone supply an extent the second step copies it into
 * the mapping.
 */
#include "ovproc/input/extents.h"

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <limits>
#include <memory>
#include <string>

#include "ovproc/base/coords.h"
#include "ovproc/base/exchange.h"
#include "ovproc/input/class_table.h"
#include "runtime/channels.h"
#include "runtime/log.h"

namespace {

constexpr double kMost = std::numeric_limits<double>::max();
constexpr int32_t kSinglePrecision = ov_precision_kind(KN_OPTION_PRECISION_SINGLE);
constexpr int32_t kDoublePrecision = ov_precision_kind(KN_OPTION_PRECISION_DOUBLE);

bool is_text(OvSourceKind kind) {
  return kind == OvSourceKind::text_segments || kind == OvSourceKind::chain_table ||
         kind == OvSourceKind::point_table;
}

// Inverted X limits mean that there is nothing. Equal limits, as of a vertical line, still count
// as an extent.
bool is_empty(const KN_Mbr& extent) {
  return extent.xmin > extent.xmax;
}

// What the layers say about their coordinates.
struct Findings {
  // The limits start inverted, so the first box added replaces them whatever its values. Z or M
  // limits that no layer touches stay inverted, by which set_up_mapping knows to leave them out.
  OvExtent extent{.xmin = kMost,
                  .ymin = kMost,
                  .xmax = -kMost,
                  .ymax = -kMost,
                  .zmin = kMost,
                  .zmax = -kMost,
                  .mmin = kMost,
                  .mmax = -kMost};
  int32_t precision = kSinglePrecision;
  bool has_extent = false;
  bool only_channels = true;
  bool has_texts = false;  // which hold grid values already

  void add(const KN_Mbr& box) {
    extent.xmin = std::min(extent.xmin, box.xmin);
    extent.ymin = std::min(extent.ymin, box.ymin);
    extent.xmax = std::max(extent.xmax, box.xmax);
    extent.ymax = std::max(extent.ymax, box.ymax);
    has_extent = true;
  }
};

void look_at_shapefile(const OvSource& source, Findings& found) {
  KN_Mbr extent;
  ov_exchange.Shapefile_Get_Extent(source.name, extent);
  if (!is_empty(extent)) found.add(extent);
  found.precision = kDoublePrecision;
}

void look_at_coverage(const OvSource& source, Findings& found) {
  KN_Mbr extent;
  ov_exchange.Coverage_Get_Extent(source.name, extent);
  const int32_t precision = ov_exchange.Coverage_Get_Precision(source.name);
  // Until some layer has given an extent, this coverage's precision replaces the one found so far;
  // later ones can only raise it. The test must come before add(), which sets has_extent.
  found.precision = found.has_extent ? std::max(found.precision, precision) : precision;
  if (!is_empty(extent)) found.add(extent);
}

void look_at_channel(const OvWorkArea& work, const OvLayer& layer, Findings& found) {
  const auto [channel, header] = ov_input_open_table(work, layer.source);
  const OverlayControlData& request = work.params->request;
  found.precision =
      request.PrecisionKindHook ? request.PrecisionKindHook(request.HookContext) : kDoublePrecision;
  found.extent.z_null = header.z_null;
  // A table without features has already contributed its precision and null Z by here, but its
  // limits must not enter the union.
  if (!header.has_features()) return;
  found.add(header.extent);
  found.extent.zmin = std::min(found.extent.zmin, header.zmin);
  found.extent.zmax = std::max(found.extent.zmax, header.zmax);
  found.extent.mmin = std::min(found.extent.mmin, header.mmin);
  found.extent.mmax = std::max(found.extent.mmax, header.mmax);
}

void look_at_layers(const OvWorkArea& work, Findings& found) {
  const OvParamBlock& params = *work.params;
  for (int32_t k = 0; k < params.layer_count; ++k) {
    const OvLayer& layer = params.layers[k];
    const OvSource source = ov_input_parse_source(layer.source);
    found.only_channels &= source.kind == OvSourceKind::channel;
    // Grid values must not be merged with limits in source coordinates, so a text layer leaves
    // only a mark. That mark keeps a run on texts alone from counting as one without features.
    if (is_text(source.kind)) {
      found.extent.z_null = 0;
      found.has_texts = true;
      continue;
    }
    if (source.kind == OvSourceKind::channel)
      look_at_channel(work, layer, found);
    else if (source.kind == OvSourceKind::shapefile)
      look_at_shapefile(source, found);
    else
      look_at_coverage(source, found);
  }
}

// What the sinks store limits the precision too.
void look_at_sinks(const OvParamBlock& params, Findings& found) {
  // This runs after the layers, so the precision of an existing output coverage replaces what they
  // gave. The database is tested last and wins over both.
  if (params.outputs.coverage && ov_exchange.Coverage_Exists(params.output_root))
    found.precision = ov_exchange.Coverage_Get_Precision(params.output_root);
  if (params.outputs.database) found.precision = kDoublePrecision;
}

void set_up_mapping(OvWorkArea& work, const Findings& found) {
  const OvExtent& e = found.extent;
  if (found.only_channels) return ov_coord_setup_host(work, e);
  OvCoordConversion& c = work.frame.mapping;
  // The extent of a coverage's second pass is the whole graph's, where few digits would move its
  // labels and shrink its arcs to points.
  const int32_t precision = work.params->markers.coverage_pass2
                                ? ov_precision_kind(KN_OPTION_PRECISION_FULL)
                                : found.precision;
  // Only the mapping gets the full precision of a second pass; params.precision_kind keeps the one
  // that was found.
  ov_coord_setup_any_xy(c, precision, e);
  // The strict comparison fails for limits still inverted, which leaves Z as it was reset. Equal
  // limits cannot arrive here, because the caller has widened them.
  if (e.zmin < e.zmax) ov_coord_setup_z(c, precision, e.zmin, e.zmax, e.z_null);
  if (e.mmin < e.mmax) ov_coord_setup_m(c, precision, e.mmin, e.mmax);
}

void print_mapping(const OvWorkArea& work) {
  const OvCoordConversion& c = work.frame.mapping;
  FILE* log = work.log;
  KN_Log_Print(log, "\n");
  KN_Log_Section(log, "COORDINATE CONVERSION");
  KN_Log_Print(log, "\n  Original Extent: %f,%f,%f,%f\n", c.xy.xmin, c.xy.xmax, c.xy.ymin,
               c.xy.ymax);
  KN_Log_Print(log, "  Converted Extent: %" PRId64 ",%" PRId64 ",%" PRId64 ",%" PRId64 "\n",
               c.xy.grid_xmin, c.xy.grid_xmax, c.xy.grid_ymin, c.xy.grid_ymax);
  KN_Log_Print(log, "  XY-Scale Factor: %f\n  X-Origin, Y-Origin: %f %f\n", c.xy.scale,
               c.xy.x_origin, c.xy.y_origin);
  KN_Log_Print(log, "  Z-Scale Factor: %f\n", c.z.scale);
  if (c.z.scale > 0) KN_Log_Print(log, "  Z-Origin: %f\n", c.z.origin);
  KN_Log_Print(log, "  M-Scale Factor: %f\n", c.m.scale);
  if (c.m.scale > 0) KN_Log_Print(log, "  M-Origin: %f\n", c.m.origin);
}

// The extent of a text source stands in a file beside it: X and Y limits as grid values.
OvBox read_text_extent(const OvSource& source) {
  const std::string name = source.name + std::string(".bnd");
  // The pointer closes the file on each way out, including the throw below, and does not call
  // fclose for a null one.
  const std::unique_ptr<FILE, int (*)(FILE*)> file(std::fopen(name.c_str(), "r"), std::fclose);
  if (!file) throw OV_TEXT_OPEN;
  OvBox box;
  // The order of the numbers matters: "0 100 0 50" gives X from 0 to 100 and Y from 0 to 50. A
  // short or malformed file raises the same error as one that cannot be opened.
  for (int64_t* limit : {&box.xmin, &box.xmax, &box.ymin, &box.ymax})
    if (std::fscanf(file.get(), "%" SCNd64, limit) != 1) throw OV_TEXT_OPEN;
  return box;
}

OvBox ov_input_read_cache_extent(const OvWorkArea& work, const OvLayer& layer) {
  const OvTableHeader header = ov_input_open_table(work, layer.source).header;
  return header.has_features() ? ov_input_box_on_grid(work.frame.mapping, header.extent)
                               : OV_EMPTY_BOX;
}

OvBox read_layer_extent(const OvWorkArea& work, const OvLayer& layer, const OvSource& source) {
  if (source.kind == OvSourceKind::channel) return ov_input_read_cache_extent(work, layer);
  if (is_text(source.kind)) return read_text_extent(source);
  KN_Mbr extent;
  const auto get_extent = source.kind == OvSourceKind::shapefile ? ov_exchange.Shapefile_Get_Extent
                                                                 : ov_exchange.Coverage_Get_Extent;
  get_extent(source.name, extent);
  // Emptiness has to be tested before the conversion, since ov_input_read_extents recognises a
  // layer without features by exact equality with OV_EMPTY_BOX.
  return is_empty(extent) ? OV_EMPTY_BOX : ov_input_box_on_grid(work.frame.mapping, extent);
}

// Text sources alone set up no mapping. Their extent is then what tolerances are measured by.
void adopt_extent(OvCoordXY& xy, const OvBox& box) {
  // Grid and coordinate limits get the same numbers, which fits the scale of 1 that such a run
  // keeps.
  xy.grid_xmin = box.xmin;
  xy.grid_xmax = box.xmax;
  xy.grid_ymin = box.ymin;
  xy.grid_ymax = box.ymax;
  xy.xmin = static_cast<double>(box.xmin);
  xy.xmax = static_cast<double>(box.xmax);
  xy.ymin = static_cast<double>(box.ymin);
  xy.ymax = static_cast<double>(box.ymax);
}

}  // namespace

void ov_input_coordinate_conversion(OvWorkArea& work) {
  OvParamBlock& params = *work.params;
  OvCoordConversion& c = work.frame.mapping;
  Findings found;
  // The null Z is saved before the reset below wipes it, and stands unless a layer brings its own.
  found.extent.z_null = c.z.null_value;
  c = {};
  c.xy.scale = c.xy.inverse_scale = 1;
  look_at_layers(work, found);
  look_at_sinks(params, found);
  params.precision_kind = found.precision;
  c.z.null_value = found.extent.z_null;
  // If all Z are 5, the range becomes 5 to 6 and passes the strict test in set_up_mapping. Limits
  // that no layer touched differ from each other and stay inverted.
  if (found.extent.zmin == found.extent.zmax) found.extent.zmax += 1;
  if (found.extent.mmin == found.extent.mmax) found.extent.mmax += 1;

  params.no_features = !found.has_extent && !found.has_texts;
  if (found.has_extent) {
    set_up_mapping(work, found);
    if (ov_logging(work)) print_mapping(work);
  } else if (params.no_features) {
    ov_coord_setup_empty(work);
  }
  const OverlayControlData& request = params.request;
  // A run on texts alone is left out, as no mapping was derived for it.
  if ((found.has_extent || params.no_features) && request.HookContext &&
      request.StoreCoordModelHook)
    request.StoreCoordModelHook(request.HookContext, &c);
  ov_coord_set_valid_ranges(work.frame);
}

void ov_input_check_no_features(const OvWorkArea& work) {
  constexpr int64_t kFirstFeature = 2;  // behind the header
  for (int32_t k = 0; k < work.params->layer_count; ++k) {
    const char* source = work.params->layers[k].source;
    if (ov_input_parse_source(source).kind != OvSourceKind::channel) continue;
    const int32_t channel = ov_input_open_table(work, source).channel;
    int32_t words;
    // One record behind the header is proof enough, so the search stops at the first. In a run
    // that does have features this would throw for ordinary tables, hence the call only under
    // no_features.
    if (KN_Channel_Seek_Record(*ov_context(work), channel, kFirstFeature, words) == 1)
      throw OV_GRAPH_EXTENT_EMPTY;
  }
}

void ov_input_read_extents(OvWorkArea& work) {
  OvParamBlock& params = *work.params;
  OvBox all = OV_EMPTY_BOX;
  bool only_texts = true;
  for (int32_t k = 0; k < params.layer_count; ++k) {
    OvLayer& layer = params.layers[k];
    OvBox& box = layer.extent;
    const OvSource source = ov_input_parse_source(layer.source);
    box = read_layer_extent(work, layer, source);
    // The inverted limits of an empty box lose every comparison, so such a layer does not affect
    // the union. Boxes with X from 0 to 10 and from 5 to 20 give 0 to 20.
    all = {std::min(all.xmin, box.xmin), std::max(all.xmax, box.xmax), std::min(all.ymin, box.ymin),
           std::max(all.ymax, box.ymax)};
    // Empty layers do not count against the texts, but one other layer with an extent does, for
    // then the mapping is already set up.
    only_texts &= is_text(source.kind) || box == OV_EMPTY_BOX;
  }
  // Inverted limits differ from each other, so without this reset the widening below would let
  // them through into params.extent.
  if (all == OV_EMPTY_BOX) all = {};
  // This comes before the widening, so the mapping gets the limits as read. With no_features the
  // mapping was already set up as an empty one.
  if (only_texts && !params.no_features) adopt_extent(work.frame.mapping.xy, all);

  // A layer or run that is one vertical or horizontal line still needs a box.
  const auto widen = [](int64_t& low, int64_t& high, int64_t to_low, int64_t to_high) {
    if (low != high) return;
    low = to_low;
    high = to_high;
  };
  // The run is widened before its layers, because they borrow its limits. A run whose X is 7
  // throughout gets 7 to 11.
  widen(all.xmin, all.xmax, all.xmin, all.xmin + 4);
  widen(all.ymin, all.ymax, all.ymin, all.ymin + 4);
  for (int32_t k = 0; k < params.layer_count; ++k) {
    OvBox& box = params.layers[k].extent;
    // In a run with X from 0 to 100, a vertical line at 7 gets the whole 0 to 100. A layer without
    // features keeps its inverted box, since its limits differ.
    widen(box.xmin, box.xmax, all.xmin, all.xmax);
    widen(box.ymin, box.ymax, all.ymin, all.ymax);
  }
  params.extent = all;
}

// Each limit is converted by itself with no test for emptiness, so callers must sort out empty
// boxes first.
OvBox ov_input_box_on_grid(const OvCoordConversion& mapping, const KN_Mbr& box) {
  return {ov_coord_x_to_grid(mapping, box.xmin), ov_coord_x_to_grid(mapping, box.xmax),
          ov_coord_y_to_grid(mapping, box.ymin), ov_coord_y_to_grid(mapping, box.ymax)};
}
