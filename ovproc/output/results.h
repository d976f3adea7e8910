#pragma once

// Result channels: how a run hands its results to the rest of the engine. Each holds records of one
// kind, numbered 1, 2, 3, ... in the order they are written, and is named by the run's base output
// root and a suffix:
//
//   ".poly" ".reg" ".rte" ".pnt"   features: header, grid vertices, values, reference groups
//   ".outline"                     features: the outlines of regions that are no single polygon
//   ".binrel"                      pairs found by relation and validation passes: OvBinRelRecord
//   ".report"                      one record on the run: OvRunCounts, a word each
//   ".tbrf"                        stretches of polygons along the tile frame: polygon, side, and
//                                  from where to where, in 64 bits each
//
// The others tell which sources a result comes from. Results and features go by their numbers; a
// feature's is negative where the line runs against it.
//
//   ".prf"    polygon, layer, feature
//             layer, feature, polygon      of regions; polygon 0 stands for the next outline
//             point, part, layer, area     of points, for the areas around them
//   ".arf"    line, layer, feature
//             line, (layer - 1) << kFeatureBits | side, area     for the areas on the left (side 1)
//                                                                and right (2) of lines
//   ".nrf"    point, layer, feature
//   ".xprf"   label, part, layer, area     for the areas around labels
//
// The geometry of one feature is collected in the lists of its slot before its record is written;
// writing empties them.

#include "ovproc/base/work_area.h"

constexpr int32_t kFeatureHeaderWords = 10;

// Grid vertices whose X and Y are both OV_GRID_NULL separate the parts of a feature.
constexpr OvPoint OV_PART_SEPARATOR{OV_GRID_NULL, OV_GRID_NULL};

enum class OvSlot : int32_t { polygon, region, line, point };

// Each opens the channel of its features and those of their references; record numbers start anew,
// except those of regions, which go on from run to run.
void ov_output_open_polygon_channels(OvWorkArea& work);
void ov_output_open_region_channel(OvWorkArea& work);
void ov_output_open_line_channels(OvWorkArea& work);
void ov_output_open_point_channels(OvWorkArea& work);
void ov_output_open_binrel(OvWorkArea& work);

// Gives the number of the run's channel with a suffix. Throws `failure` when it cannot be opened.
int32_t ov_output_open_channel(const OvWorkArea& work, const char* suffix, OvprocStatEnum failure);

// A vertex of a result. `sources` are the features of the segment that leaves it; `new_group`
// starts a new reference group even when they are the same as before.
struct OvOutputVertex {
  OvPoint at;
  const OvAttrList* values = nullptr;
  const OvClassList* sources = nullptr;
  bool new_group = false;
};

// That of a half, whose segment leaves it unless a line or ring ends there.
inline OvOutputVertex ov_output_vertex(const OvHalfSegment& half, bool leaves) {
  return {.at = half.at(),
          .values = half.vertex->attrs,
          .sources = leaves ? half.segment()->own : nullptr,
          .new_group = half.part_end};
}

// One vertex of a polygon or region; `new_part` starts a part, the first one too. A vertex that
// leads back to the one before the last removes the spike. Throws OV_OUTPUT_SPLIT when there is
// no memory for so many vertices; the feature is then dropped.
void ov_output_add_vertex(OvWorkArea& work, OvSlot slot, bool new_part,
                          const OvOutputVertex& vertex);

// One vertex of a line. Vertices that only lengthened a line's end are left out. `tag` is 0 or the
// number of the source segment, negative at the end of a source line.
void ov_output_line_add_vertex(OvWorkArea& work, const OvOutputVertex& vertex, int32_t tag);

// Drops what the slot has collected: the next vertex is the first of a feature.
void ov_output_drop_feature(OvWorkArea& work, OvSlot slot);

// Writes what the slot has collected as its next record, and empties it. `marked` sets a polygon's
// use counter to 1.
void ov_output_write_record(OvWorkArea& work, OvSlot slot, bool marked = false);

// For the outline of a region: writes what the polygon slot has collected to that channel.
void ov_output_open_outlines(OvWorkArea& work);
void ov_output_write_outline(OvWorkArea& work);

void ov_output_write_point_record(OvWorkArea& work, const OvPoint& at, const OvAttrList* values);

// For a region the words are layer, feature, polygon.
void ov_output_write_prf(OvWorkArea& work, int32_t polygon, int32_t layer, int32_t feature);
void ov_output_write_arf(OvWorkArea& work, int32_t line, int32_t layer, int32_t feature);
void ov_output_write_nrf(OvWorkArea& work, int32_t point, int32_t layer, int32_t feature);
void ov_output_write_prf_point(OvWorkArea& work, int32_t point, int32_t part, int32_t layer,
                               int32_t area);
void ov_output_write_xprf(OvWorkArea& work, int32_t label, int32_t part, int32_t layer,
                          int32_t area);
void ov_output_write_tbrf(OvWorkArea& work, int32_t polygon, int32_t side, int64_t lower,
                          int64_t upper);
void ov_output_write_report(OvWorkArea& work);  // from work.counts
void ov_output_write_binrel(OvWorkArea& work, int32_t code, OvClassKey first, OvClassKey second,
                            int32_t extra);

// Uses of source features are counted with ovproc/input/source_tally.h.

// Closes what is still open and frees all that the output keeps. Called by the driver's guard on
// every way out.
void ov_output_free_result_lists(OvWorkArea& work);
