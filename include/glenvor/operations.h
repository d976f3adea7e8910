#pragma once

// The operations on whole classes. Their forms for data of any size are in glenvor/tiled.h.
//
// An operation reads features of the host through the callbacks, computes, and hands the results
// back through them. It answers KN_OK, a KN_STATUS for what the engine refuses, an OvprocStatEnum
// for what the overlay processor does, or the status that a host callback answered (its code with
// kind 3, if the processor made the call). What a failed operation has handed over by then stays
// with the host; everything else is released, and the context is as it was.
//
// One operation at a time runs on a context: KN_STATUS_BUSY for a second one, which leaves the
// first undisturbed. The classes of a call belong to one context; one that is null gives
// KN_STATUS_NULL_CLASS, one that is closed KN_STATUS_NOT_IN_LIST.
//
// Operations may follow each other on a context in any order. Only this outlasts one:
//
//   - what its own contract says of closed classes, adjustment methods and the graph's extent and
//     origin
//   - in the graph's class list, the ranks of its classes and the shape type of their points
//   - the counts of KN_ProcessStats, the running counter and the queueing of glenvor/host_data.h
//   - the numbers that KN_Buffer_Areas has given to arcs; after any buffer, the smaller tables of
//     KN_Context_Set_FastFunctionStartup, and the counts of its statistics in the engine log
//   - the memory allowed for a tile. The context's first tiled operation settles it, one on tracks
//     perhaps at half; it decides only where tiles are split
//   - after some failures, the default floating-point environment on the calling thread
//
// Where there is an `area`, features are read whose envelope meets it; null stands for the extent
// of the graph. Results are exact to the graph's XY tolerance. Options are named without their
// KN_OPTION_, and those that can be DEFAULT with their default first.

#include "glenvor/records.h"
#include "glenvor/tiled.h"

// ---- Overlays: new features in an output class
//
// Each result feature has an attribute row for every feature that it comes from, first those of the
// input class.
//
//   type        UNION, INTERSECTION, CLIP (an intersection without the overlay's attributes),
//               IDENTITY (the input, cut), ERASE, SYMMETRIC_DIFFERENCE
//   planarity   PLANAR cuts where features of one class overlap,
//               NON_PLANAR keeps each feature whole
//   parts       PARTS_MULTI makes one feature of all pieces with the same sources,
//               PARTS_SINGLE one of each piece
//
// A hole that touches its outline in one vertex comes as part of the outer ring, which other
// software calls invalid.
//
// KN_STATUS_OVERLAY_TYPE, KN_STATUS_PLANARITY and KN_STATUS_PARTS for other values. Whatever fails,
// the input class and the overlay class are closed, unless another operation is running on the
// context; the output class stays open.

// Areas with areas: KN_STATUS_NOT_AREAS for a class of another kind. `type` may also be UPDATE (the
// overlay replaces what it covers) or MERGE (a union in which areas of both classes that overlap
// join; its parts can share an edge where areas of one class overlap). `gaps` is GAPS_KEEP or, for
// planar results, GAPS_FILL; KN_STATUS_GAPS for other values.
//
// Not planar, every result comes from one area alone. So an intersection gives the ground that both
// classes cover twice: who wants to know the pairs needs PLANAR. Nor has a corner of the other
// class inside an area a Z then, where planar results take the other area's. MERGE repeats the
// ground that it has joined for each area in it, so its output can grow with the square of what
// overlaps.
//
// Under a planar UPDATE, what the overlay covers has a row of the replaced area too; the tiled
// forms give it only the overlay's.
//
// Of most areas without Z, M and identifiers, the coordinates alone tell what they have in common
// in planar intersections and clips. Where two outlines cross at a very small angle, their crossing
// may then lie some tolerances farther along them than with such values.
KN_API KN_Status KN_Areas_Overlay_With_Areas(const KN_Mbr* area, KN_Class* input, KN_Class* overlay,
                                             KN_Class* output, KN_OPTION type, KN_OPTION planarity,
                                             KN_OPTION gaps, KN_OPTION parts);

// Lines with areas: KN_STATUS_NOT_LINES for a class that should be of lines, KN_STATUS_NOT_AREAS of
// areas. The row of an area is led by the attribute "$SideCode": 1 when the area lies on the left
// of the line, 2 on its right. When `planarity` is PLANAR itself and the context's Z method is
// KN_ADJUST_SPREAD, all three adjustment methods of the context are KN_ADJUST_DEFAULT afterwards.
//
// Areas without Z, M and identifiers that stand alone are read no further than the lines need.
// Where lines cross within a few tolerances of each other, vertices may then merge a little
// otherwise than beside areas that carry such values.
KN_API KN_Status KN_Lines_Overlay_With_Areas(const KN_Mbr* area, KN_Class* input, KN_Class* overlay,
                                             KN_Class* output, KN_OPTION type, KN_OPTION planarity,
                                             KN_OPTION parts);

// Lines with lines, into `lines`, into `points` where they meet, or both; KN_STATUS_NO_OUTPUT_CLASS
// when both are null. KN_STATUS_NOT_LINES for a class that should be of lines, KN_STATUS_NOT_POINTS
// of points. The adjustment methods change as above.
//
// Not planar, every line keeps its own copy of a shared stretch, and a crossing gives a point for
// each line; a union gives no points. With KN_ADJUST_SPREAD for Z and single parts, a crossing at
// which a line runs upright is added to `lines` as that stretch, or left out without them.
KN_API KN_Status KN_Lines_Overlay_With_Lines(const KN_Mbr* area, KN_Class* input, KN_Class* overlay,
                                             KN_Class* lines, KN_Class* points, KN_OPTION type,
                                             KN_OPTION planarity, KN_OPTION parts);

// Points with the areas, lines or points that they lie in or on; an outline belongs to its area.
// The results are points, with PARTS_MULTI multipoints. Not planar, points at one place stay apart,
// and the points of an overlay class come out too, each with its own row only.
// KN_STATUS_NOT_POINTS, KN_STATUS_NOT_AREAS and KN_STATUS_NOT_LINES for a class that should be of
// points, areas or lines.
KN_API KN_Status KN_Points_Overlay_With_Areas(const KN_Mbr* area, KN_Class* input,
                                              KN_Class* overlay, KN_Class* output, KN_OPTION type,
                                              KN_OPTION planarity, KN_OPTION parts);
KN_API KN_Status KN_Points_Overlay_With_Lines(const KN_Mbr* area, KN_Class* input,
                                              KN_Class* overlay, KN_Class* output, KN_OPTION type,
                                              KN_OPTION planarity, KN_OPTION parts);
KN_API KN_Status KN_Points_Overlay_With_Points(const KN_Mbr* area, KN_Class* input,
                                               KN_Class* overlay, KN_Class* output, KN_OPTION type,
                                               KN_OPTION planarity, KN_OPTION parts);

// Points with lines that may run upright. `points` gets what KN_Points_Overlay_With_Lines gives.
// `lines` gets the upright stretches of a line at a point, but only when the result is not planar
// and the context's Z method is KN_ADJUST_SPREAD. KN_STATUS_NO_OUTPUT_CLASS when both are null.
// When `planarity` is PLANAR itself, a Z method of KN_ADJUST_SPREAD is KN_ADJUST_DEFAULT
// afterwards.
KN_API KN_Status KN_Points_Overlay_With_3DPathLines(const KN_Mbr* area, KN_Class* input,
                                                    KN_Class* overlay, KN_Class* points,
                                                    KN_Class* lines, KN_OPTION type,
                                                    KN_OPTION planarity, KN_OPTION parts);

// The planar overlay of two loaded class images, whose results are loaded into a third as features
// of the class described. `cls` says whether they have Z and M. `unused` may be anything, and the
// options are not checked. Closes nothing.
KN_API KN_Status KN_Areas_Clip_With_MBR(KN_Class* cls, KN_ClassImage* input, KN_ClassImage* overlay,
                                        KN_ClassImage* output, KN_OPTION type, KN_OPTION unused,
                                        KN_OPTION gaps, int32_t class_number, double weight,
                                        uint32_t rank);

// ---- Melting and cutting areas: new features in an output class
//
// KN_STATUS_NOT_AREAS for a class that is not of areas. Whatever fails, an input class is closed as
// above.

// Adds one feature that covers all areas of the input, or nothing when none is left. It has a row
// for each source in each of its polygons, so two for a source that lies in two. Areas with Z, M or
// point identifiers take one run: where they lie in heaps, KN_Areas_Dissolve_Tiled is many times
// faster.
KN_API KN_Status KN_Areas_Dissolve_Into_Feature(const KN_Mbr* area, KN_Class* input,
                                                KN_Class* output);

// Copies the areas of the input, and cuts those of more than `most_segments` segments with a grid
// over their envelope: a feature for each cell, row by row from the south-west. The grid has
// `grid_dimension` columns and rows; below 2, the fewest up to 50 that leave a cell `most_segments`
// on average. A piece may have more segments than that: it is cut again, 2 by 2, only when it is
// also too large for the engine's memory cache, which takes millions of segments. No grid is
// made so fine that its cells are less than six tolerances across.
//
// `option` is WITH_ATTRIBUTES, or GEOMETRY_ONLY for pieces without rows; KN_STATUS_SUBDIVIDE_OPTION
// for others. Features that are only copied always keep theirs.
KN_API KN_Status KN_Areas_Subdivide_For_Size(const KN_Mbr* area, int32_t most_segments,
                                             KN_Class* input, KN_Class* output, KN_OPTION option,
                                             int32_t grid_dimension);

// The same for one feature, which stays the caller's and is cut whatever its size. Without a
// `cache`, no piece is cut again. The first form overlays it with all cells at once. The second
// clips it to one cell after the other, which takes less memory, and answers
// KN_STATUS_CLIP_POINT_IDS for a shape with point identifiers.
//
// Both close no class and may be called inside another operation, as long as the context has the
// channel caches for it (KN_STATUS_BUSY). KN_STATUS_SUBDIVIDE_OPTION for a grid without cells,
// KN_STATUS_NO_SHAPE without a feature or a shape.
struct KN_MemoryCache;
KN_API KN_Status KN_Areas_Subdivide_For_Size_DoArea(KN_Feature* area, int32_t most_segments,
                                                    KN_Class* output, KN_OPTION option,
                                                    KN_MemoryCache* cache, int32_t columns,
                                                    int32_t rows);
KN_API KN_Status KN_Areas_Subdivide_For_Size_DoArea2(KN_Feature* area, int32_t most_segments,
                                                     KN_Class* output, KN_OPTION option,
                                                     KN_MemoryCache* cache, int32_t columns,
                                                     int32_t rows);

// The first form for parallel tracks: it works in a context of its own, and the pieces go through
// KN_Class_Add_Area_Feature_PRL (glenvor/host_data.h) with that queue.
KN_API KN_Status KN_Areas_Subdivide_For_Size_DoArea_PRL(KN_Feature* area, int32_t most_segments,
                                                        KN_Class* output, KN_OPTION option,
                                                        KN_MemoryCache* cache, int32_t columns,
                                                        int32_t rows, knfeaturecache* queue);

// ---- Random features for tests
//
// Add `count` features without rows, anywhere in the extent of the graph of `areas`; the same call
// gives the same features. `areas` is any class of areas, else KN_STATUS_NOT_AREAS: it is read
// within `area`, but has no bearing on the result, and it is closed on failure. KN_STATUS_NOT_LINES
// or KN_STATUS_NOT_POINTS for an output class of the wrong kind.

// Winding lines of an odd number of vertices: at least 11, and at most about `most_vertices`.
KN_API KN_Status KN_Generate_Lines(const KN_Mbr* area, int32_t count, int32_t most_vertices,
                                   KN_Class* areas, KN_Class* output);
KN_API KN_Status KN_Generate_Points(const KN_Mbr* area, int32_t count, KN_Class* areas,
                                    KN_Class* output);

// ---- Changing classes in place
//
// No class that the host opened is closed.

// Cuts the polygons of a class along the outline of a new area, and adds the area. The first piece
// of a polygon keeps its identifier, all other pieces are added; polygons that vanish are deleted.
// `type` is UNION, or UPDATE when the new area replaces what it covers; KN_STATUS_CREATION_OPTION
// for others. The area stays the caller's; KN_STATUS_NO_SHAPE without one, or for one without a
// shape.
KN_API KN_Status KN_Polygons_Create_From_Area(KN_Class* polygons, KN_Feature* area, KN_OPTION type);

// Cuts the polygons of a class (KN_CLASS_POLYGONS, else KN_STATUS_NOT_POLYGONS) with all lines of
// another (KN_CLASS_LINES, else KN_STATUS_NOT_SPLITTING_LINES; KN_STATUS_NO_SPLITTING_LINES when it
// is empty), and writes them back as above. The lines are added to `output` as far as they cut
// polygons; with LOOSE_ENDS also their loose ends. A face that the lines close outside all polygons
// is added as a polygon too, without attributes.
KN_API KN_Status KN_Polygons_Split_With_Lines(const KN_Mbr* area, KN_Class* polygons,
                                              KN_Class* lines, KN_Class* output, KN_OPTION option);

// The same with the label points of the polygons (KN_CLASS_POINTS, else KN_STATUS_NOT_LABELS). A
// piece that is written has, after the rows of its polygons, those of the labels in it. A label in
// a new piece is updated with that piece's identifier as `related_id`; labels in no polygon are
// deleted. KN_STATUS_NO_SUCH_FEATURE for a label that has not exactly one point, before anything is
// written.
KN_API KN_Status KN_Labeled_Polygons_Split_With_Lines(const KN_Mbr* area, KN_Class* polygons,
                                                      KN_Class* lines, KN_Class* labels,
                                                      KN_Class* output, KN_OPTION option);

// Cuts likewise, but ONLY WHAT BORDERS THE LINES ON THAT SIDE STAYS: all other polygons that were
// read are deleted. Ground that hangs together between the lines is judged as one, and goes too
// when it also has a line on its other side. Neighbours that stay are joined into one new feature.
// `side` is SIDE_LEFT or SIDE_RIGHT, else KN_STATUS_SIDE.
KN_API KN_Status KN_Polygons_Split_With_Lines_OneSided(const KN_Mbr* area, KN_Class* polygons,
                                                       KN_Class* lines, KN_OPTION side);

// Cuts every area by itself, so areas may overlap (KN_STATUS_NOT_SPLITTABLE for a class that is not
// of areas). All lines are read, as above. One piece keeps the area's identifier, the others are
// added, and all have its first row. The pieces of an area with several outer rings are grouped
// into multi-part features whose parts do not adjoin. Where a line cuts, the vertices take its Z
// and M.
KN_API KN_Status KN_Areas_Split_With_Lines(const KN_Mbr* area, KN_Class* areas, KN_Class* lines);

// Adds the gaps that the lines close between areas, or by themselves, as new areas without rows,
// and updates the areas that get new vertices by it. Without a gap nothing is written.
// A gap is ground that areas and lines enclose and no area covers, as soon as a line lies in it or
// along its rim: also a hole into which a line only leads.
// KN_STATUS_NOT_POLYGONS for a class that is not of areas, KN_STATUS_NOT_SPLITTING_LINES for lines
// that are not KN_CLASS_LINES. All lines are read; none is no failure.
KN_API KN_Status KN_Areas_Auto_Complete(const KN_Mbr* area, KN_Class* areas, KN_Class* lines);

// Both in one call, which refuses what the split does. Where a line crosses an area's outline, the
// vertices keep the area's Z and M. Inside they take the line's M, and the line's Z unless the area
// is level.
KN_API KN_Status KN_Areas_Split_And_Auto_Complete(const KN_Mbr* area, KN_Class* areas,
                                                  KN_Class* lines);

// Makes all classes of a graph agree within its tolerance: near vertices become one, and what
// crosses or touches gets common vertices. Features that change are updated, those that vanish are
// deleted, and lines of KN_CLASS_ARCS are cut where they meet anything. KN_STATUS_NULL_ITEM without
// a graph, KN_STATUS_NO_CLASSES when it has no classes.
//
// A point that moves comes back as a multipoint, also to a class of single points. Lines that run
// within a few tolerances of each other, as repeated GPS tracks do, each get the vertices of all.
KN_API KN_Status KN_Graph_Integrate(const KN_Mbr* area, KN_Graph* graph);

// ---- The elements of a graph
//
// All classes of the graph but those of errors are made planar together, also an output class that
// is one of them. An arc runs from one place where lines or outlines meet, end or start to the
// next. KN_STATUS_NULL_ITEM without a graph, KN_STATUS_NO_CLASSES when it has no classes.
//
// `integrated` may be null. It becomes 1 when no segment had to be split, else 0, before the first
// feature is added.

// Adds the arcs to a class of lines, each with one row for each line or area boundary on it. Points
// are not read.
KN_API KN_Status KN_Graph_Get_Arcs(const KN_Mbr* area, KN_Graph* graph, KN_Class* output,
                                   int32_t* integrated);

// Besides, an arc has one row for each area on each of its sides, led by the attribute "$SideCode":
// 1 on the left, 2 on the right. So an area gives two rows on its own boundary.
KN_API KN_Status KN_Graph_Get_Arcs_With_LeftRights(const KN_Mbr* area, KN_Graph* graph,
                                                   KN_Class* output, int32_t* integrated);

// The same arcs, cut at the graph's points too. Those are the nodes: one for each place, with the
// rows of all points there. A FAILURE CLOSES EVERY CLASS OF THE CONTEXT, unless another operation
// is running on it.
KN_API KN_Status KN_Graph_Get_Topo_Elements(const KN_Mbr* area, KN_Graph* graph, KN_Class* arcs,
                                            KN_Class* nodes, int32_t* integrated);

// Change the graph as KN_Graph_Integrate does, and add its arcs or its polygons to the output
// class. A polygon has the rows of the areas that cover it; a gap or hole that comes as one has
// none.
KN_API KN_Status KN_Graph_Integrate_And_Get_Arcs(const KN_Mbr* area, KN_Graph* graph,
                                                 KN_Class* output);
KN_API KN_Status KN_Graph_Integrate_And_Get_Polygons(const KN_Mbr* area, KN_Graph* graph,
                                                     KN_Class* output);

// ---- Coverages

// Writes the features of the graph that meet the area (null: the graph's extent) into a new
// coverage: a folder `name` with a GeoPackage in it. The graph stays as it is. The type of a class
// says what becomes of it; classes of errors are left out:
//
//   KN_CLASS_AREAS     regions, each a set of polygons, in a subclass named as the class
//   KN_CLASS_POLYGONS  the attributes of the polygons; of areas that overlap, those of the last
//   KN_CLASS_LINES     routes along the arcs, with their M values as measures, in a system named as
//                      the class
//   KN_CLASS_ARCS      the attributes of the arcs; of lines that coincide, those of the first
//   KN_CLASS_POINTS    labels. Among polygons each takes the identifier of its own; one on a
//                      boundary is left out
//   KN_CLASS_NODES     the attributes of the nodes that they lie on, or, without lines and areas,
//                      points. A multipoint gives its attributes to one of them
//
// The attributes of the first row of a class's first feature become items, except blobs, and those
// of the other features must be alike: KN_STATUS_NO_ITEM for more, KN_STATUS_ITEM_VALUE for another
// type. A 32-bit or 64-bit attribute "$ID" in first place is the element's identifier instead. With
// KN_OPTION_PRECISION_SINGLE coordinates are floats, and what floats cannot tell apart is snapped
// together; with any other option they are doubles.
//
// The name has at most 124 characters, and no point behind its last "/", else
// KN_STATUS_COVERAGE_NAME. KN_STATUS_CLASS_NAME for a class name that is empty, holds a control
// character or is that of another class of its type; KN_STATUS_POLYGON_CLASSES,
// KN_STATUS_ARC_CLASSES, KN_STATUS_LABEL_CLASSES and KN_STATUS_NODE_CLASSES for a second class of
// polygons, arcs, points or nodes. Once the names are accepted, A COVERAGE OF THAT NAME IS DELETED,
// even if the build then fails; anything else there stays and gives KN_STATUS_COVERAGE_CREATE, as
// does another build of that name under way. A failure leaves no coverage, and CLOSES EVERY CLASS
// OF THE CONTEXT, unless another operation is running on it.
KN_API KN_Status KN_Graph_Build_Coverage(const KN_Mbr* area, KN_Graph* graph, const char* name,
                                         KN_OPTION precision);

// ---- Creating features in the host's classes
//
// MODE_REPLACE adds the new features and then deletes what was read of their class, even when there
// are no new ones. MODE_UPDATE keeps it beside them, even where they coincide, and makes old and
// new agree within the tolerance.
//
// Refused in this order: KN_STATUS_NOT_LINES for `lines` and KN_STATUS_NOT_AREAS for `areas` of
// another kind, KN_STATUS_NOT_LABEL_POINTS for `labels` that are no points, KN_STATUS_CREATION_MODE
// for another mode, KN_STATUS_CREATION_KIND for another kind of creation.

// CREATE_LINES: cuts the lines, or the outlines of the areas, where three or more meet, and joins
// those that meet end to end. A new line has the rows of what its first segment lies on.
KN_API KN_Status KN_Lines_Create_From_Lines(const KN_Mbr* area, KN_Class* lines, KN_OPTION kind,
                                            KN_OPTION mode);
KN_API KN_Status KN_Lines_Create_From_Areas(const KN_Mbr* area, KN_Class* areas, KN_Class* lines,
                                            KN_OPTION kind, KN_OPTION mode);

// CREATE_AREAS: an area without rows for every face that the lines enclose.
KN_API KN_Status KN_Areas_Create_From_Lines(const KN_Mbr* area, KN_Class* areas, KN_Class* lines,
                                            KN_OPTION kind, KN_OPTION mode);

// The same with the rows of the labels in each face. Those are updated: in replace mode with their
// area's identifier as `related_id`, else with 0. Labels in no face, or on its rim, are deleted.
// KN_STATUS_NO_SUCH_FEATURE for a label that has not exactly one point, before anything is written.
KN_API KN_Status KN_Labeled_Areas_Create_From_Lines(const KN_Mbr* area, KN_Class* areas,
                                                    KN_Class* lines, KN_Class* labels,
                                                    KN_OPTION kind, KN_OPTION mode);

// CREATE_OVERLAPS adds each piece that several areas cover, with the rows of all. In replace mode
// the areas lose those pieces, and are deleted only when nothing is left of them.
//
// CREATE_ONE_AREA, in either mode, replaces all areas by one that has the rows of its sources. WHAT
// TWO AREAS COVER IS DROPPED.
//
// The kind is checked before the mode. A FAILURE CLOSES THE CLASS, unless another operation is
// running on the context.
KN_API KN_Status KN_Areas_Create_From_Areas(const KN_Mbr* area, KN_Class* areas, KN_OPTION kind,
                                            KN_OPTION mode);
