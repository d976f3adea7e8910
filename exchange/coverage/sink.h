#pragma once

// Results into the coverage that the run's output root names. It is made where there is none; in
// one that is there, the files of the result's kind are replaced, and with the arcs goes all that
// was built on them. Nothing lasts before the run commits it, at its end. Failures are thrown
// (failure.h).
//
// Polygon 1 is the outside. A run that does not number it gets one without arcs, and its polygons
// one number higher.

#include <algorithm>

#include "ovproc/base/work_area.h"
#include "platform/coverage_library.h"

// All that a run changes in one coverage: the results of each kind that goes there, and what is
// built on them afterwards. It is gone unless it is committed.
struct KN_CoverageChange {
  Coverage coverage;
  ParentageFile polygon_parentage, line_parentage, node_parentage;
  bool replaces_arcs = false;  // and with them the parentage that is there

  // Of a run that builds regions: a layer, a feature of it and a polygon in that feature each.
  std::vector<ParentageRecord> regions;

  // Where labels are transferred: the user identifiers of the source's, which may be those that the
  // run replaces. Until the transfer, a label names its place among them in place of a polygon.
  std::vector<int64_t> source_ids;
};

// The sums along the boundary of a polygon. They are taken from its first vertex, since products of
// map coordinates would lose their last digits.
struct KN_PolygonSums {
  CoveragePoint origin, last;
  double twice_area = 0;  // positive for clockwise rings
  double perimeter = 0;
  CoveragePoint moment;
};

// What a run writes into. Writes to the arcs or to a parentage that is not open are dropped.
struct KN_CoverageOutput {
  std::shared_ptr<KN_CoverageChange> change;
  CoverageFile<CoverageArc> arcs;
  CoverageFile<CoveragePolygon> polygons;
  CoverageFile<CoverageLabel> labels;
  CoverageFile<CoverageCentroid> centroids;
  CoverageTable polygon_table, arc_table, node_table;

  KN_Mbr box = KN_EMPTY_MBR;
  int32_t polygon_shift = 0;  // from the run's numbers to the coverage's
  int32_t last_polygon = 0, last_label = 0, last_node = 0;

  // What is being written; the length stays until the next arc begins.
  CoverageArc arc;
  double arc_length = 0;
  CoveragePolygon polygon;
  KN_PolygonSums sums;
};

// Which files are made. Labels come in three ways: as a point result, to polygons that are there,
// and beside lines that are there.
enum class KN_CoverageResult { areas, lines, points, labels, line_labels };

void KN_Coverage_Create_Output(OvWorkArea& work, KN_CoverageResult result);
void KN_Coverage_Close_Output(OvWorkArea& work);

// What the run has written into the coverage that its output root names, to be added to.
KN_CoverageChange& KN_Coverage_Written(const OvWorkArea& work);

// Makes all changes of the run last.
void KN_Coverage_Commit(OvWorkArea& work);

// Opens or creates an attribute table. Throws OV_COVERAGE_ITEM when it lacks a standard item, else
// `failure`.
void KN_Coverage_Open_Table(CoverageTable& table, Coverage& coverage, CoverageTableKind kind,
                            OvprocStatEnum failure, const std::string& subclass = {});

// How much higher the coverage numbers the polygons than the run does.
int32_t KN_Coverage_Polygon_Shift(const OvParamBlock& params);

// Whether the arc has room for no more than its end.
bool KN_Coverage_Arc_Add_Vertex(OvWorkArea& work, const OvPoint& at);
void KN_Coverage_Write_Arc(OvWorkArea& work, const OvArc& arc);
void KN_Coverage_Write_Arc_Attributes(OvWorkArea& work, const OvArc& arc);
void KN_Coverage_Write_Node_Attributes(OvWorkArea& work, const OvArc& arc);

void KN_Coverage_Polygon_Add_Vertex(OvWorkArea& work, bool new_ring, const OvPoint& at);
void KN_Coverage_Pal_Add_Entry(OvWorkArea& work, int32_t arc, int32_t node, int32_t polygon);
void KN_Coverage_Write_Polygon(OvWorkArea& work, int32_t polygon);

void KN_Coverage_Write_Label(OvWorkArea& work, int32_t id, const OvPoint& at);

// The first three write to the polygon parentage: of polygons or labels, of regions, and of lines.
void KN_Coverage_Write_Polygon_Parentage(OvWorkArea& work, int32_t element, int32_t layer,
                                         int32_t feature);
void KN_Coverage_Write_Region_Parentage(OvWorkArea& work, int32_t layer, int32_t feature,
                                        int32_t polygon);
void KN_Coverage_Write_Line_Sides(OvWorkArea& work, int32_t arc, int32_t layer, int32_t left,
                                  int32_t right);
void KN_Coverage_Write_Line_Parentage(OvWorkArea& work, int32_t arc, int32_t layer,
                                      int32_t feature);
void KN_Coverage_Write_Node_Parentage(OvWorkArea& work, int32_t node, int32_t layer,
                                      int32_t feature);

// The name of the subclass that a class of the host becomes.
inline std::string KN_Coverage_Class_Name(const KN_ClassName& cls) {
  return {cls.name, std::ranges::find(cls.name, '\0')};
}
