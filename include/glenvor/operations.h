#pragma once

// The operations on whole classes.
//
// An operation reads features of the host through the callbacks, computes, and hands the results
// back through them. It answers KN_OK, {2, code} for what the engine refuses, {3, code} for what
// the overlay processor does, or the status that a host callback answered (its code with kind 3,
// if the processor made the call). What a failed operation has handed over by then stays with the
// host; everything else is released, and the context is as it was.
//
// One operation at a time runs on a context: {2, 31} for a second one, which leaves the first
// undisturbed. The classes of a call belong to one context; one that is null gives {2, 58}.
//
// Operations may follow each other on a context in any order. Only this outlasts one:
//
//   - what its own contract says of closed classes, adjustment methods and the graph's extent
//   - in the graph's class list, the ranks of its classes and the shape type of their points
//   - the counts of KN_ProcessStats, the running counter and the queueing of glenvor/host_data.h
//   - the memory allowed for a tile. The context's first tiled operation settles it, one on tracks
//     perhaps at half; it decides only where tiles are split
//
// Where there is an `area`, features are read whose envelope meets it; null stands for the extent
// of the graph. Results are exact to the graph's XY tolerance. Options that can be
// KN_OPTION_DEFAULT are listed with their default first.

#include <cstdio>

#include "glenvor/records.h"

// How much the areas of a tiled overlay's input seem to overlap each other.
enum KN_OverlapStatus : int32_t {
  KN_OVERLAP_NONE = 1,          // or too few areas to tell
  KN_OVERLAP_SMALL_SAMPLE = 2,  // they do, but are few
  KN_OVERLAP_HEAVY = 3,
  KN_OVERLAP_NO_INPUT = 4,
  KN_OVERLAP_ALIKE = 5,  // more than 100 in a row look like copies of one
};

// ---- Overlays: new features in an output class
//
// Each result feature has an attribute row for every feature that it comes from, first those of the
// input class.
//
//   type        UNION, INTERSECTION, CLIP (an intersection without the overlay's attributes),
//               IDENTITY (the input, cut), ERASE, SYMMETRIC_DIFFERENCE
//   planarity   PLANAR cuts where features of one class overlap,
//               NON_PLANAR keeps each feature whole
//   parts       MULTI makes one feature of all pieces with the same sources,
//               SINGLE one of each piece
//
// {2, 96}, {2, 97} and {2, 99} for other values. Whatever fails, the input class and the overlay
// class are closed, unless another operation is running on the context; the output class stays
// open.

// Areas with areas: {2, 46} for a class of another kind. `type` may also be UPDATE (the overlay
// replaces what it covers) or MERGE (a union in which areas of both classes that overlap join; its
// parts can share an edge where areas of one class overlap). `gaps` is GAPS_KEEP or, for planar
// results, GAPS_FILL; {2, 98} for other values.
//
// Not planar, every result comes from one area alone. So an intersection gives the ground that both
// classes cover twice: who wants to know the pairs needs PLANAR. Nor has a corner of the other
// class inside an area a Z then, where planar results take the other area's.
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

// Lines with lines, into `lines`, into `points` where they meet, or both; {2, 171} when both are
// null. {2, 61} for a class that should be of lines, {2, 59} of points. The adjustment methods
// change as above.
//
// Not planar, every line keeps its own copy of a shared stretch, and a crossing gives a point for
// each line; a union gives no points. With Z method 8 and single parts, a crossing at which a line
// runs upright is added to `lines` as that stretch, or left out without them.
KN_API KN_Status KN_Lines_Overlay_With_Lines(const KN_Mbr* area, KN_Class* input, KN_Class* overlay,
                                             KN_Class* lines, KN_Class* points, KN_OPTION type,
                                             KN_OPTION planarity, KN_OPTION parts);

// Points with the areas, lines or points that they lie in or on; an outline belongs to its area.
// The results are points, with MULTI multipoints. Not planar, points at one place stay apart, and
// the points of an overlay class come out too, each with its own row only. {2, 59}, {2, 46} and
// {2, 61} for a class that should be of points, areas or lines.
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
// and the context's Z method is 8. {2, 171} when both are null. When `planarity` is PLANAR itself,
// a Z method of 8 is 9 afterwards.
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

// ---- Overlays of areas, tile by tile
//
// For classes of any size; options and results are those of KN_Areas_Overlay_With_Areas. A quadtree
// is laid over `extent`, which is required ({2, 264}). Its tiles start at `start_level`, with
// 2^(level - 1) columns and rows, and are split as memory demands; those of `bottom_level` go on
// for as long as they can. Levels below 1 count as 1. `log`, which may be null, gets the tiles'
// events. `tile_class`, which may be null, gets the outline of each finished tile, with the
// attributes TILENUMBER and ISMASK.
//
// A failure closes the input class, the overlay class and the tile class; what was written stays.

// On the caller's thread; {2, 169} for a start level beyond the bottom level. Results are cut at
// the extent. What the tiles have cut is joined again, but keeps a vertex where it crosses a
// border. Under UPDATE and MERGE a covered piece has only the overlay's rows, and the parts of an
// overlay area may become one feature. MERGE runs in one tile. INTERSECTION_QUEUED is INTERSECTION.
//
// A clip of areas that lie in heaps runs in batches instead: it is not planar, cuts nothing at the
// extent, has no tiles, and closes nothing when it fails ({2, 306} without areas to clip with).
KN_API KN_Status KN_Areas_Overlay_With_Areas_Tiled_SEQ(const KN_Mbr* extent, KN_Class* input,
                                                       KN_Class* overlay, KN_Class* output,
                                                       KN_Class* tile_class, KN_OPTION type,
                                                       KN_OPTION planarity, KN_OPTION gaps,
                                                       KN_OPTION parts, int32_t start_level,
                                                       int32_t bottom_level, FILE* log);

// The same on 1, 4, 8 or 10 tracks, else {-1, -1}. The levels are at least 2. Tiles are split for
// memory only, so the start level decides how many tracks find work: choose it for several tiles a
// track. No outlines are written, and the results of MERGE are cut at the borders of four tiles.
//
// The order of the results may vary from call to call, and the engine may number multi-part ones
// itself. With INTERSECTION_QUEUED those all come at the end, on the caller's thread, and {2, 305}
// stands for whatever the host answers then; single parts come at once.
//
// `overlap` is KN_OVERLAP_NONE, which leaves more room in each tile, or KN_OVERLAP_SMALL_SAMPLE;
// {2, 345} for others. A clip finds its own.
KN_API KN_Status KN_Areas_Overlay_With_Areas_Tiled_PRL(
    int32_t tracks, const KN_Mbr* extent, KN_Class* input, KN_Class* overlay, KN_Class* output,
    KN_Class* tile_class, KN_OPTION type, KN_OPTION planarity, KN_OPTION gaps, KN_OPTION parts,
    int32_t start_level, int32_t bottom_level, KN_OverlapStatus overlap, FILE* log);

// The parallel form when the user's setting "Parallel" is above 0 or the context's parallel
// processing factor is 100, except for single parts, filled gaps and areas that seem to overlap
// heavily; else the sequential one. When that test fails, as with {2, 325} for an empty class, no
// class is closed.
KN_API KN_Status KN_Areas_Overlay_With_Areas_Tiled(const KN_Mbr* extent, KN_Class* input,
                                                   KN_Class* overlay, KN_Class* output,
                                                   KN_Class* tile_class, KN_OPTION type,
                                                   KN_OPTION planarity, KN_OPTION gaps,
                                                   KN_OPTION parts, int32_t start_level,
                                                   int32_t bottom_level, FILE* log);

// Cuts no feature: each tile loads, beside the features that meet it, all that lie around those,
// and writes the multi-part results that no earlier tile has written. The tile class also gets that
// surrounding, as a mask. {2, 96} for INTERSECTION_QUEUED, {2, 169} as above.
KN_API KN_Status KN_Areas_Overlay_With_Areas_Chunked(const KN_Mbr* extent, KN_Class* input,
                                                     KN_Class* overlay, KN_Class* output,
                                                     KN_Class* tile_class, KN_OPTION type,
                                                     KN_OPTION planarity, KN_OPTION gaps,
                                                     int32_t start_level, int32_t bottom_level,
                                                     FILE* log);

// ---- Melting and cutting areas: new features in an output class
//
// {2, 46} for a class that is not of areas. Whatever fails, an input class is closed as above.

// Adds one feature that covers all areas of the input, or nothing when none is left. It has a row
// for each source in each of its polygons, so two for a source that lies in two. That takes one run
// over all areas: where they lie in heaps, KN_Areas_Dissolve_Tiled is many times faster.
KN_API KN_Status KN_Areas_Dissolve_Into_Feature(const KN_Mbr* area, KN_Class* input,
                                                KN_Class* output);

// Copies the areas of the input, and cuts those of more than `most_segments` segments with a grid
// over their envelope: a feature for each cell, row by row from the south-west. The grid has
// `grid_dimension` columns and rows; below 2, the fewest up to 50 that leave a cell `most_segments`
// on average. A piece may have more segments than that: it is cut again, 2 by 2, only when it is
// also too large for the engine's memory cache, which takes millions of segments. No grid is
// made so fine that its cells are less than six tolerances across.
//
// `option` is WITH_ATTRIBUTES, or GEOMETRY_ONLY for pieces without rows; {2, 230} for others.
// Features that are only copied always keep theirs.
KN_API KN_Status KN_Areas_Subdivide_For_Size(const KN_Mbr* area, int32_t most_segments,
                                             KN_Class* input, KN_Class* output, KN_OPTION option,
                                             int32_t grid_dimension);

// The same for one feature, which stays the caller's and is cut whatever its size. Without a
// `cache`, no piece is cut again. The first form overlays it with all cells at once. The second
// clips it to one cell after the other, which takes less memory, and answers {2, 366} for a shape
// with point identifiers.
//
// Both close no class and may be called inside another operation, as long as the context has the
// channel caches for it ({2, 31}). {2, 230} for a grid without cells, {2, 257} without a feature or
// a shape.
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

// ---- Melting, cutting and building areas, tile by tile
//
// Levels, tile class and log are as for the tiled overlays. Features gain vertices where they cross
// the borders of tiles. What was written before a failure stays, and a class that is given twice is
// closed once.

// Melts all areas of the input that the host has in the extent (null: the graph's), each of them
// whole. PARTS_SINGLE adds a feature for each polygon with its holes, PARTS_MULTI (the default) one
// for all; {2, 99} for others. Only what exceeds the engine's memory cache is divided. The results
// have no attributes, except that an input of exactly one area is copied, with its identifier and
// first row. `reserved` is not read, and the bottom level is at least 15. {2, 46} for a class that
// is not of areas. A failure closes all three classes.
KN_API KN_Status KN_Areas_Dissolve_Tiled(const KN_Mbr* extent, KN_Class* input, KN_Class* output,
                                         KN_Class* tile_class, KN_OPTION parts, KN_OPTION reserved,
                                         int32_t start_level, int32_t bottom_level, FILE* log);

// KN_Areas_Subdivide_For_Size with a quadtree over each large area, from level 2 down to the bottom
// level, which is at least 2. Only a piece of the bottom level has more than `most_segments`, or
// one whose tile is less than twelve tolerances across. Tile class, start level and log are not
// read. A failure closes the input class.
KN_API KN_Status KN_Areas_Subdivide_With_Tiles(const KN_Mbr* area, int32_t most_segments,
                                               KN_Class* input, KN_Class* output,
                                               KN_Class* tile_class, KN_OPTION option,
                                               int32_t start_level, int32_t bottom_level,
                                               FILE* log);

// The same for one feature, which stays the caller's, with the levels, tile class and log given.
// The cache may be null. {2, 257} without a feature or a shape, {2, 169} for a start level beyond
// the bottom level. A failure closes the tile class.
KN_API KN_Status KN_Areas_Subdivide_With_Tiles_DoArea(KN_Feature* area, int32_t most_segments,
                                                      KN_Class* output, KN_Class* tile_class,
                                                      KN_OPTION option, int32_t start_level,
                                                      int32_t bottom_level, FILE* log,
                                                      KN_MemoryCache* cache);

// KN_Labeled_Areas_Create_From_Lines for an extent ({2, 264} without). Only faces that lie within
// it become areas: one that its border cuts counts as the outside, whose labels are deleted. With
// MODE_UPDATE the old areas stay, and the two classes are then integrated as by
// KN_Graph_Integrate_Tiled. {2, 46}, {2, 61} and {2, 59} for classes of the wrong kind. A failure
// closes all four classes.
KN_API KN_Status KN_Labeled_Areas_Create_From_Lines_Tiled(const KN_Mbr* extent, KN_Class* areas,
                                                          KN_Class* lines, KN_Class* labels,
                                                          KN_Class* tile_class, KN_OPTION kind,
                                                          KN_OPTION mode, int32_t start_level,
                                                          int32_t bottom_level, FILE* log);

// ---- Random features for tests
//
// Add `count` features without rows, anywhere in the extent of the graph of `areas`; the same call
// gives the same features. `areas` is any class of areas, else {2, 46}: it is read within `area`,
// but has no bearing on the result, and it is closed on failure. {2, 61} or {2, 59} for an output
// class of the wrong kind.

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
// `type` is UNION, or UPDATE when the new area replaces what it covers; {2, 13} for others. The
// area stays the caller's; {2, 257} without one, or for one without a shape.
KN_API KN_Status KN_Polygons_Create_From_Area(KN_Class* polygons, KN_Feature* area, KN_OPTION type);

// Cuts the polygons of a class (type 2, else {2, 37}) with all lines of another (type 3, else
// {2, 38}; {2, 127} when it is empty), and writes them back as above. The lines are added to
// `output` as far as they cut polygons; with LOOSE_ENDS also their loose ends. A face that the
// lines close outside all polygons is added as a polygon too, without attributes.
KN_API KN_Status KN_Polygons_Split_With_Lines(const KN_Mbr* area, KN_Class* polygons,
                                              KN_Class* lines, KN_Class* output, KN_OPTION option);

// The same with the label points of the polygons (type 5, else {2, 63}). A piece that is written
// has, after the rows of its polygons, those of the labels in it. A label in a new piece is updated
// with that piece's identifier as `related_id`; labels in no polygon are deleted. {2, 42} for a
// label that has not exactly one point, before anything is written.
KN_API KN_Status KN_Labeled_Polygons_Split_With_Lines(const KN_Mbr* area, KN_Class* polygons,
                                                      KN_Class* lines, KN_Class* labels,
                                                      KN_Class* output, KN_OPTION option);

// Cuts likewise, but ONLY WHAT BORDERS THE LINES ON THAT SIDE STAYS: all other polygons that were
// read are deleted. Neighbours that stay are joined into one new feature. `side` is SIDE_LEFT or
// SIDE_RIGHT, else {2, 215}.
KN_API KN_Status KN_Polygons_Split_With_Lines_OneSided(const KN_Mbr* area, KN_Class* polygons,
                                                       KN_Class* lines, KN_OPTION side);

// Cuts every area by itself, so areas may overlap ({2, 177} for a class that is not of areas). All
// lines are read, as above. One piece keeps the area's identifier, the others are added, and all
// have its first row. The pieces of an area with several outer rings are grouped into multi-part
// features whose parts do not adjoin. Where a line cuts, the vertices take its Z and M.
KN_API KN_Status KN_Areas_Split_With_Lines(const KN_Mbr* area, KN_Class* areas, KN_Class* lines);

// Adds the gaps that the lines close between areas, or by themselves, as new areas without rows,
// and updates the areas that get new vertices by it. Without a gap nothing is written. {2, 37} for
// a class that is not of areas, {2, 38} for lines not of type 3. All lines are read; none is no
// failure.
KN_API KN_Status KN_Areas_Auto_Complete(const KN_Mbr* area, KN_Class* areas, KN_Class* lines);

// Both in one call, which refuses what the split does. Cut vertices keep the area's Z and M.
KN_API KN_Status KN_Areas_Split_And_Auto_Complete(const KN_Mbr* area, KN_Class* areas,
                                                  KN_Class* lines);

// Makes all classes of a graph agree within its tolerance: near vertices become one, and what
// crosses or touches gets common vertices. Features that change are updated, those that vanish are
// deleted, and lines of classes of type 4 are cut where they meet anything. {2, 3} without a graph,
// {2, 74} when it has no classes.
//
// A point that moves comes back as a multipoint, also to a class of single points. Lines that run
// within a few tolerances of each other, as repeated GPS tracks do, each get the vertices of all.
KN_API KN_Status KN_Graph_Integrate(const KN_Mbr* area, KN_Graph* graph);

// The same for graphs that are too large for one run. The extent, or the graph's for null, is cut
// into 4^(start_level - 1) tiles, and one that is too heavy is split, down to the bottom level.
// Levels below 1 count as 1; {2, 169} for a start level beyond the bottom level or above 16. The
// tile class, which may be null, gets the outline of each tile; if it is a class of the graph it is
// integrated like any other. The log may be null. What was written before a failure stays, and no
// class of the host's is closed.
//
// A chunk writes back all of every feature that it meets, so a large one may be updated several
// times. Two features stay apart when no chunk meets both.
KN_API KN_Status KN_Graph_Integrate_Chunked(const KN_Mbr* extent, KN_Graph* graph,
                                            KN_Class* tile_class, int32_t start_level,
                                            int32_t bottom_level, FILE* log);

// A tile writes back only what lies clear of its borders. Any other feature is put together of its
// pieces after the last tile and updated once, changed or not; it gains vertices on the borders. A
// line or multipoint whose pieces do not make it whole again is left as it was. What reaches beyond
// the extent is kept.
KN_API KN_Status KN_Graph_Integrate_Tiled(const KN_Mbr* extent, KN_Graph* graph,
                                          KN_Class* tile_class, int32_t start_level,
                                          int32_t bottom_level, FILE* log);

// ---- The elements of a graph
//
// All classes of the graph but those of errors are made planar together, also an output class that
// is one of them. An arc runs from one place where lines or outlines meet, end or start to the
// next. {2, 3} without a graph, {2, 74} when it has no classes.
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

// KN_Graph_Get_Arcs_With_LeftRights and KN_Graph_Integrate_And_Get_Arcs chunk by chunk. Arcs are
// not cut at the chunks' borders, and each comes once. Neither the output class nor points are
// read. The area is required: {2, 264}. Levels and log are those of KN_Graph_Integrate_Chunked, but
// the work starts deeper when memory is short. For each chunk with features the outline class,
// which may be null, gets its outline and, as mask, the rectangle around its features. What was
// written before a failure stays, and no class of the host's is closed.
KN_API KN_Status KN_Graph_Get_Arcs_With_LeftRights_Chunked(const KN_Mbr* area, KN_Graph* graph,
                                                           KN_Class* output, KN_Class* outlines,
                                                           int32_t* integrated, int32_t top_level,
                                                           int32_t bottom_level, FILE* log);
KN_API KN_Status KN_Graph_Integrate_And_Get_Arcs_Chunked(const KN_Mbr* area, KN_Graph* graph,
                                                         KN_Class* output, KN_Class* outlines,
                                                         int32_t top_level, int32_t bottom_level,
                                                         FILE* log);

// ---- Coverages

// Writes the features of the graph that meet the area (null: the graph's extent) into a new
// coverage: a folder `name` with a GeoPackage in it. The graph stays as it is. The type of a class
// says what becomes of it; classes of errors are left out:
//
//   1  regions, each a set of polygons, in a subclass named as the class
//   2  the attributes of the polygons; of areas that overlap, those of the last
//   3  routes along the arcs, with their M values as measures, in a system named as the class
//   4  the attributes of the arcs; of lines that coincide, those of the first
//   5  labels. Among polygons each takes the identifier of its own; one on a boundary is left out.
//   6  the attributes of the nodes that they lie on, or, without lines and areas, points. A
//      multipoint gives its attributes to one of them.
//
// The attributes of the first row of a class's first feature become items, except blobs, and those
// of the other features must be alike: {2, 88} for more, {2, 83} for another type. A 32-bit or
// 64-bit attribute "$ID" in first place is the element's identifier instead. With
// KN_OPTION_PRECISION_SINGLE coordinates are floats, and what floats cannot tell apart is snapped
// together; with any other option they are doubles.
//
// The name has at most 124 characters, and no point behind its last "/", else {2, 90}. {2, 91} for
// a class name that is empty, holds a control character or is that of another class of its type;
// {2, 76} to {2, 79} for a second class of type 2, 4, 5 or 6. Once the names are accepted, A
// COVERAGE OF THAT NAME IS DELETED, even if the build then fails; anything else there stays and
// gives {2, 86}, as does another build of that name that is under way. A failure leaves no coverage,
// and CLOSES EVERY CLASS OF THE CONTEXT, unless another operation is running on it.
KN_API KN_Status KN_Graph_Build_Coverage(const KN_Mbr* area, KN_Graph* graph, const char* name,
                                         KN_OPTION precision);

// ---- Creating features in the host's classes
//
// MODE_REPLACE adds the new features and then deletes what was read of their class, even when there
// are no new ones. MODE_UPDATE keeps it beside them, even where they coincide, and makes old and
// new agree within the tolerance.
//
// Refused in this order: {2, 61} for `lines` and {2, 46} for `areas` of another kind, {2, 189} for
// `labels` that are no points, {2, 179} for another mode, {2, 180} for another kind of creation.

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
// {2, 42} for a label that has not exactly one point, before anything is written.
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

// ---- Tiled overlays of lines and points
//
// They give the features of the untiled overlays from data of any size. The extent is required
// ({2, 264}) and is tiled from the start level, which has 2^(level - 1) columns and rows. RESULTS
// ARE CUT AT THE EXTENT. What a tile border has cut is joined before the host sees it: a line gains
// a vertex there, a closed line may start elsewhere, and parts of a line that is not planar may
// become one where they meet end to end. The output classes must be in the graph's list ({2, 52}).
//
// The tile class, which may be null, gets the outline of each finished tile, and the log stream,
// which may be null too, an account of the tiles. A planar overlay gives Z method 8 up as the
// untiled ones do, also under the default planarity. A FAILURE CLOSES THE INPUT, OVERLAY AND TILE
// CLASS; what was added until then stays.
//
// With areas there are three forms. _SEQ runs on the caller's thread. _PRL runs on 1, 4, 8 or 10
// tracks (else {-1, -1}) from level 2 at least, and writes no outlines; the order of its features
// may vary from call to call, and the engine may number them itself. {2, 331}, or {2, 341} for the
// points of batches, when the host refuses one that was kept for the end. The first form takes _PRL
// when the setting "Parallel" is above 0 or the context's factor is 100. All take
// KN_OPTION_INTERSECTION_QUEUED for an intersection.
//
// Some calls with areas are tried in batches of features first, before any argument is checked.
// Those take a null extent, cut nothing at the extent and send no tile events. WHEN THEY SUCCEED
// THEY CLOSE THE INPUT AND THE OVERLAY CLASS, where tiles leave them open: after such a call the
// host leaves both to the context. Tiles take over when the batches fail before a feature was
// offered.

// Clip and intersection that are not planar go to the batches; the queued type only on tracks,
// where it keeps all multi-part lines for the end. Such a clip knows no tolerance: a line that runs
// just outside an outline is left out, where the untiled clip keeps it. The first form runs single
// parts in sequence.
KN_API KN_Status KN_Lines_Overlay_With_Areas_Tiled(const KN_Mbr* extent, KN_Class* input,
                                                   KN_Class* overlay, KN_Class* output,
                                                   KN_Class* tile_class, KN_OPTION type,
                                                   KN_OPTION planarity, KN_OPTION parts,
                                                   int32_t start_level, int32_t bottom_level,
                                                   FILE* log);
KN_API KN_Status KN_Lines_Overlay_With_Areas_Tiled_SEQ(const KN_Mbr* extent, KN_Class* input,
                                                       KN_Class* overlay, KN_Class* output,
                                                       KN_Class* tile_class, KN_OPTION type,
                                                       KN_OPTION planarity, KN_OPTION parts,
                                                       int32_t start_level, int32_t bottom_level,
                                                       FILE* log);
KN_API KN_Status KN_Lines_Overlay_With_Areas_Tiled_PRL(int32_t tracks, const KN_Mbr* extent,
                                                       KN_Class* input, KN_Class* overlay,
                                                       KN_Class* output, KN_Class* tile_class,
                                                       KN_OPTION type, KN_OPTION planarity,
                                                       KN_OPTION parts, int32_t start_level,
                                                       int32_t bottom_level, FILE* log);

// The sequential form has a bottom level of 15 at least, and cuts a single tile of fewer than 100
// segments at the graph's extent instead. On tracks, clip and intersection go to the batches and
// are never planar, whatever was asked; the queued type avoids both. Points of tiles reach the host
// at the end, numbered from 1.
KN_API KN_Status KN_Points_Overlay_With_Areas_Tiled(const KN_Mbr* extent, KN_Class* input,
                                                    KN_Class* overlay, KN_Class* output,
                                                    KN_Class* tile_class, KN_OPTION type,
                                                    KN_OPTION planarity, KN_OPTION parts,
                                                    int32_t start_level, int32_t bottom_level,
                                                    FILE* log);
KN_API KN_Status KN_Points_Overlay_With_Areas_Tiled_SEQ(const KN_Mbr* extent, KN_Class* input,
                                                        KN_Class* overlay, KN_Class* output,
                                                        KN_Class* tile_class, KN_OPTION type,
                                                        KN_OPTION planarity, KN_OPTION parts,
                                                        int32_t start_level, int32_t bottom_level,
                                                        FILE* log);
KN_API KN_Status KN_Points_Overlay_With_Areas_Tiled_PRL(int32_t tracks, const KN_Mbr* extent,
                                                        KN_Class* input, KN_Class* overlay,
                                                        KN_Class* output, KN_Class* tile_class,
                                                        KN_OPTION type, KN_OPTION planarity,
                                                        KN_OPTION parts, int32_t start_level,
                                                        int32_t bottom_level, FILE* log);

// Of two output classes one may be null ({2, 171} for both). The lines may be overlaid with
// themselves. A planar overlay with paths writes no lines.
KN_API KN_Status KN_Lines_Overlay_With_Lines_Tiled(const KN_Mbr* extent, KN_Class* input,
                                                   KN_Class* overlay, KN_Class* lines,
                                                   KN_Class* points, KN_Class* tile_class,
                                                   KN_OPTION type, KN_OPTION planarity,
                                                   KN_OPTION parts, int32_t start_level,
                                                   int32_t bottom_level, FILE* log);
KN_API KN_Status KN_Points_Overlay_With_3DPathLines_Tiled(const KN_Mbr* extent, KN_Class* input,
                                                          KN_Class* overlay, KN_Class* points,
                                                          KN_Class* lines, KN_Class* tile_class,
                                                          KN_OPTION type, KN_OPTION planarity,
                                                          KN_OPTION parts, int32_t start_level,
                                                          int32_t bottom_level, FILE* log);

KN_API KN_Status KN_Points_Overlay_With_Lines_Tiled(const KN_Mbr* extent, KN_Class* input,
                                                    KN_Class* overlay, KN_Class* output,
                                                    KN_Class* tile_class, KN_OPTION type,
                                                    KN_OPTION planarity, KN_OPTION parts,
                                                    int32_t start_level, int32_t bottom_level,
                                                    FILE* log);
