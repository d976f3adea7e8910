#pragma once

// The operations on whole classes.
//
// An operation reads features of the host through the callbacks, computes, and hands the results
// back through them. It answers KN_OK, {2, code} for what the engine refuses, {3, code} for what
// the overlay processor does, or the status that a host callback answered. What a failed operation
// has handed over by then stays with the host; everything else is released, and the context is as
// it was.
//
// One operation at a time runs on a context: {2, 31} for a second one, which leaves the first
// undisturbed. A class that is null gives {2, 58}.
//
// Where there is an `area`, features are read whose envelope meets it; null stands for the extent
// of the graph. Results are exact to the graph's XY tolerance. Options that can be
// KN_OPTION_DEFAULT are listed with their default first.

#include "glenvor/records.h"

// ---- Overlays: new features in an output class
//
// Each result feature has an attribute row for every feature that it comes from, first those of the
// input class.
//
//   type        UNION, INTERSECTION, CLIP (an intersection without the overlay's attributes),
//               IDENTITY (the input, cut), ERASE, SYMMETRIC_DIFFERENCE
//   planarity   PLANAR cuts where features of one class overlap; NON_PLANAR keeps each feature
//   whole parts       MULTI makes one feature of all pieces with the same sources, SINGLE one of
//   each
//
// {2, 96}, {2, 97} and {2, 99} for other values. Whatever fails, the input class and the overlay
// class are closed, unless another operation is running on the context; the output class stays
// open.

// Areas with areas: {2, 46} for a class of another kind. `type` may also be UPDATE (the overlay
// replaces what it covers) or 50 (a union in which areas of both classes that overlap become one).
// `gaps` is GAPS_KEEP or, for planar results, GAPS_FILL; {2, 98} for other values.
KN_API KN_Status KN_Areas_Overlay_With_Areas(const KN_Mbr* area, KN_Class* input, KN_Class* overlay,
                                             KN_Class* output, KN_OPTION type, KN_OPTION planarity,
                                             KN_OPTION gaps, KN_OPTION parts);

// Lines with areas: {2, 61} for a class that should be of lines, {2, 46} of areas. The row of an
// area is led by the attribute "$SideCode": 1 when the area lies on the left of the line, 2 on its
// right. When `planarity` is PLANAR itself and the context's Z method is 8, the context's three
// adjustment methods are 9 afterwards.
KN_API KN_Status KN_Lines_Overlay_With_Areas(const KN_Mbr* area, KN_Class* input, KN_Class* overlay,
                                             KN_Class* output, KN_OPTION type, KN_OPTION planarity,
                                             KN_OPTION parts);

// The planar overlay of two loaded class images, whose results are loaded into a third as features
// of the class described. `cls` says whether they have Z and M. `unused` may be anything, and the
// options are not checked. Closes nothing.
KN_API KN_Status KN_Areas_Clip_With_MBR(KN_Class* cls, KN_ClassImage* input, KN_ClassImage* overlay,
                                        KN_ClassImage* output, KN_OPTION type, KN_OPTION unused,
                                        KN_OPTION gaps, int32_t class_number, double weight,
                                        uint32_t rank);

// ---- Changing classes in place
//
// No class that the host opened is closed.

// Cuts the polygons of a class along the outline of a new area, and adds the area. The first piece
// of a polygon keeps its identifier, all other pieces are added; polygons that vanish are deleted.
// `type` is UNION, or UPDATE when the new area replaces what it covers; {2, 13} for others. The
// area stays the caller's; {2, 257} without one, or for one without a shape.
KN_API KN_Status KN_Polygons_Create_From_Area(KN_Class* polygons, KN_Feature* area, KN_OPTION type);

// Cuts the polygons of a class (type 2, else {2, 37}) with all lines of another (type 3, else
// {2, 38}; {2, 127} when it is empty), and writes them back as above. The lines are added to
// `output` as far as they cut polygons; with option 25 also their loose ends.
KN_API KN_Status KN_Polygons_Split_With_Lines(const KN_Mbr* area, KN_Class* polygons,
                                              KN_Class* lines, KN_Class* output, KN_OPTION option);

// Makes all classes of a graph agree within its tolerance: near vertices become one, and what
// crosses or touches gets common vertices. Features that change are updated, those that vanish are
// deleted, and lines of classes of type 4 are cut where they meet anything. {2, 3} without a graph,
// {2, 74} when it has no classes.
KN_API KN_Status KN_Graph_Integrate(const KN_Mbr* area, KN_Graph* graph);
