#pragma once

// Coverages as the layers of a run, which are given by their index. Features are numbered as the
// coverage numbers its polygons, regions, arcs and labels. Failures are thrown (failure.h); a
// number above 67,108,863 ends the run with OV_TOO_MANY_SEGMENTS.

#include "ovproc/base/work_area.h"
#include "platform/coverage_library.h"

void KN_Coverage_Get_Extent(const char* name, KN_Mbr& extent);
int32_t KN_Coverage_Get_Precision(const char* name);

// Areas: from the polygons on the two sides of each arc; polygon by polygon, or region by region;
// and in that way with a check that each ring is closed.
void KN_Input_Read_Coverage_Arcs(OvWorkArea& work, int32_t layer);
void KN_Input_Read_Coverage_Polygons(OvWorkArea& work, int32_t layer);
void KN_Input_Read_Coverage_Rings(OvWorkArea& work, int32_t layer);

// One polygon of open files, into the first layer.
void KN_Input_Read_Coverage_Polygon(OvWorkArea& work, CoverageFile<CoveragePolygon>& polygons,
                                    CoverageFile<CoverageArc>& arcs, int32_t polygon);

void KN_Input_Read_Coverage_Lines(OvWorkArea& work, int32_t layer);
void KN_Input_Read_Coverage_Points(OvWorkArea& work, int32_t layer);
void ov_output_load_points_coverage(OvWorkArea& work, int32_t layer);

void KN_Coverage_Each_Label(const OvWorkArea& work, int32_t layer,
                            const std::function<void(int32_t, const CoverageLabel&)>& visit);

// In the second pass of a coverage's build, the self list of an arc's segment holds behind the arc
// where its lower and its upper end lie along it: in percent, times this.
constexpr double kPositionScale = 1e6;

// The segment that the store holds between two points with vertices of no serial; or null.
const OvSegmentRecord* KN_Coverage_Find_Segment(const OvWorkArea& work, OvPoint a, OvPoint b);
