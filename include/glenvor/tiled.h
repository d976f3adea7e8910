#pragma once

// The operations that go through their data tile by tile, for classes of any size. What
// glenvor/operations.h says of statuses, options and contexts holds for them too.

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

// ---- Overlays of areas
//
// Options and results are those of KN_Areas_Overlay_With_Areas. A quadtree is laid over `extent`,
// which is required (KN_STATUS_NO_EXTENT). Its tiles start at `start_level`, with 2^(level - 1)
// columns and rows, and are split as memory demands; those of `bottom_level` go on for as long as
// they can. Levels below 1 count as 1. Usual are 4 and 8: 64 tiles, each of which can be split four
// times. The more data, the finer the tiles, but each should meet some thousand features: with far
// fewer the work takes many times as long. `log`, which may be null, gets the tiles' events.
// `tile_class`, which may be null, gets the outline of each finished tile, with the attributes
// TILENUMBER and ISMASK. It must not be read by the operation too: later tiles would take the
// outlines for input.
//
// This holds for all operations with an extent: it may reach beyond the host's grid, as that of a
// map window does, and may be the box of a single point. No tile is less than ten tolerances
// across: a narrower extent is widened to that, tiles start above a level for which there is no
// room, and those that cannot be split go on for as long as they can. OV_TOLERANCE_TOO_LARGE for a
// tolerance above a fifth of the graph's extent, and OV_X_OUT_OF_RANGE or OV_Y_OUT_OF_RANGE for
// features off the grid, as without tiles.
//
// A failure closes the input class, the overlay class and the tile class; what was written stays.

// On the caller's thread; KN_STATUS_TILE_LEVELS for a start level beyond the bottom level. Results
// are cut at the extent; vertices that this adds inside an area, not on its outline, have no Z and
// M. What the tiles have cut is joined again, but keeps a vertex where it crosses a border. Under
// UPDATE and MERGE a covered piece has only the overlay's rows, and the parts of an overlay area
// may become one feature. MERGE runs in one tile. INTERSECTION_QUEUED is INTERSECTION.
//
// A clip of over 500 areas that together are larger than their extent or much alike, or of over 100
// copies in a row, runs in batches instead: it is not planar, cuts nothing at the extent, has no
// tiles, and closes nothing when it fails. Other heaps may run in batches too, but give what tiles
// would.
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
// itself. With INTERSECTION_QUEUED those all come at the end, on the caller's thread, and
// KN_STATUS_AREA_DRAIN stands for whatever the host answers then; single parts come at once.
//
// `overlap` is KN_OVERLAP_NONE, which leaves more room in each tile, or KN_OVERLAP_SMALL_SAMPLE;
// KN_STATUS_OVERLAP_VERDICT for others. A clip finds its own.
KN_API KN_Status KN_Areas_Overlay_With_Areas_Tiled_PRL(
    int32_t tracks, const KN_Mbr* extent, KN_Class* input, KN_Class* overlay, KN_Class* output,
    KN_Class* tile_class, KN_OPTION type, KN_OPTION planarity, KN_OPTION gaps, KN_OPTION parts,
    int32_t start_level, int32_t bottom_level, KN_OverlapStatus overlap, FILE* log);

// The parallel form when the user's setting "Parallel" is above 0 or the context's parallel
// processing factor is KN_ALL_PROCESSORS, except for single parts, filled gaps and areas that seem
// to overlap heavily; else the sequential one. When that test fails, as with
// KN_STATUS_NOTHING_TO_MEASURE for an empty class, no class is closed.
KN_API KN_Status KN_Areas_Overlay_With_Areas_Tiled(const KN_Mbr* extent, KN_Class* input,
                                                   KN_Class* overlay, KN_Class* output,
                                                   KN_Class* tile_class, KN_OPTION type,
                                                   KN_OPTION planarity, KN_OPTION gaps,
                                                   KN_OPTION parts, int32_t start_level,
                                                   int32_t bottom_level, FILE* log);

// Cuts no feature: each tile takes the features that meet it, unless an earlier one has finished
// them, and all that lie around those, and writes the multi-part results that no earlier tile has
// written. The tile class also gets, as a mask, the surrounding of all that meets the tile. The
// output class must be neither of the other two: later tiles would take the results for input.
// KN_STATUS_OVERLAY_TYPE for INTERSECTION_QUEUED, KN_STATUS_TILE_LEVELS as above.
KN_API KN_Status KN_Areas_Overlay_With_Areas_Chunked(const KN_Mbr* extent, KN_Class* input,
                                                     KN_Class* overlay, KN_Class* output,
                                                     KN_Class* tile_class, KN_OPTION type,
                                                     KN_OPTION planarity, KN_OPTION gaps,
                                                     int32_t start_level, int32_t bottom_level,
                                                     FILE* log);

// ---- Overlays of lines and points
//
// They give the features of the untiled overlays. The extent is required (KN_STATUS_NO_EXTENT) and
// is tiled from the start level, which has 2^(level - 1) columns and rows. RESULTS ARE CUT AT THE
// EXTENT. What a tile border has cut is joined before the host sees it: a line gains a vertex
// there, a closed line may start elsewhere, and parts of a line that is not planar may become one
// where they meet end to end. Lines whose parts lie all over the extent take longer if the overlay
// is not planar, since each tile then reads all parts. The output classes must be in the graph's
// list (KN_STATUS_CLASS_NOT_IN_GRAPH).
//
// The tile class, which may be null, gets the outline of each finished tile, and the log stream,
// which may be null too, an account of the tiles. A planar overlay gives KN_ADJUST_SPREAD up as the
// untiled ones do, also under the default planarity. A FAILURE CLOSES THE INPUT, OVERLAY AND TILE
// CLASS; what was added until then stays.
//
// With areas there are three forms. _SEQ runs on the caller's thread. _PRL runs on 1, 4, 8 or 10
// tracks (else {-1, -1}) from level 2 at least, and writes no outlines; the order of its features
// may vary from call to call, and the engine may number them itself. KN_STATUS_ELEMENT_DRAIN, or
// KN_STATUS_POINT_TRACK_DRAIN for the points of batches, when the host refuses one that was kept
// for the end. The first form takes _PRL when the setting "Parallel" is above 0 or the context's
// factor is KN_ALL_PROCESSORS. All take KN_OPTION_INTERSECTION_QUEUED for an intersection.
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

// Of two output classes one may be null (KN_STATUS_NO_OUTPUT_CLASS for both). The lines may be
// overlaid with themselves. A planar overlay with paths writes no lines.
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

// ---- Melting, cutting and building areas
//
// Levels, tile class and log are as for the overlays. Features gain vertices where they cross the
// borders of tiles. What was written before a failure stays, and a class that is given twice is
// closed once.

// Melts all areas of the input that the host has in the extent (null: the graph's), each of them
// whole. PARTS_SINGLE adds a feature for each polygon with its holes, PARTS_MULTI (the default) one
// for all; KN_STATUS_PARTS for others. Only what exceeds the engine's memory cache is divided. The
// results have no attributes, except that an input of exactly one area is copied, with its
// identifier and first row. `reserved` is not read, and the bottom level is at least 15.
// KN_STATUS_NOT_AREAS for a class that is not of areas. A failure closes all three classes.
KN_API KN_Status KN_Areas_Dissolve_Tiled(const KN_Mbr* extent, KN_Class* input, KN_Class* output,
                                         KN_Class* tile_class, KN_OPTION parts, KN_OPTION reserved,
                                         int32_t start_level, int32_t bottom_level, FILE* log);

// KN_Areas_Subdivide_For_Size with a quadtree over each large area, from level 2 down to the bottom
// level, which is at least 2. Only a piece of the bottom level has more than `most_segments`, or
// one whose tile is less than twenty tolerances across. Tile class, start level and log are not
// read. A failure closes the input class.
KN_API KN_Status KN_Areas_Subdivide_With_Tiles(const KN_Mbr* area, int32_t most_segments,
                                               KN_Class* input, KN_Class* output,
                                               KN_Class* tile_class, KN_OPTION option,
                                               int32_t start_level, int32_t bottom_level,
                                               FILE* log);

// The same for one feature, which stays the caller's, with the levels, tile class and log given.
// The cache may be null. KN_STATUS_NO_SHAPE without a feature or a shape, KN_STATUS_TILE_LEVELS for
// a start level beyond the bottom level. A failure closes the tile class.
KN_API KN_Status KN_Areas_Subdivide_With_Tiles_DoArea(KN_Feature* area, int32_t most_segments,
                                                      KN_Class* output, KN_Class* tile_class,
                                                      KN_OPTION option, int32_t start_level,
                                                      int32_t bottom_level, FILE* log,
                                                      KN_MemoryCache* cache);

// KN_Labeled_Areas_Create_From_Lines for an extent (KN_STATUS_NO_EXTENT without). Only faces that
// lie within it become areas: one that its border cuts counts as the outside, whose labels are
// deleted. With MODE_REPLACE the old areas that meet the extent go last: a call that is stopped
// leaves all of them or all new ones. With MODE_UPDATE they stay, the two classes are then
// integrated as by KN_Graph_Integrate_Tiled, and labels get their area as `related_id` here too.
// KN_STATUS_NOT_AREAS, KN_STATUS_NOT_LINES and KN_STATUS_NOT_POINTS for classes of the wrong kind.
// A failure closes all four classes.
KN_API KN_Status KN_Labeled_Areas_Create_From_Lines_Tiled(const KN_Mbr* extent, KN_Class* areas,
                                                          KN_Class* lines, KN_Class* labels,
                                                          KN_Class* tile_class, KN_OPTION kind,
                                                          KN_OPTION mode, int32_t start_level,
                                                          int32_t bottom_level, FILE* log);

// ---- Graphs

// KN_Graph_Integrate for graphs that are too large for one run. The extent, or the graph's for
// null, is cut into 4^(start_level - 1) tiles, and one that is too heavy is split, down to the
// bottom level. Levels below 1 count as 1; KN_STATUS_TILE_LEVELS for a start level beyond the
// bottom level or above 16. The tile class, which may be null, gets the outline of each tile; if it
// is a class of the graph it is integrated like any other. The log may be null. What was written
// before a failure stays, and no class of the host's is closed.
//
// A chunk takes and writes back all of every feature that it meets, so a large one may be updated
// several times, and where features lie all over the extent, low levels are the fast ones. Two
// features stay apart when no chunk meets both. Where a coarse tolerance joins much, as between two
// surveys of the same land, a few crossings can be left; a second call mends them.
KN_API KN_Status KN_Graph_Integrate_Chunked(const KN_Mbr* extent, KN_Graph* graph,
                                            KN_Class* tile_class, int32_t start_level,
                                            int32_t bottom_level, FILE* log);

// A tile writes back only what lies clear of its borders. Any other feature is put together of its
// pieces after the last tile and updated once, changed or not; it gains vertices on the borders. A
// line or multipoint whose pieces do not make it whole again is left as it was. What reaches beyond
// the extent is kept, and so are all rows of a feature and its `related_id`.
KN_API KN_Status KN_Graph_Integrate_Tiled(const KN_Mbr* extent, KN_Graph* graph,
                                          KN_Class* tile_class, int32_t start_level,
                                          int32_t bottom_level, FILE* log);

// KN_Graph_Get_Arcs_With_LeftRights and KN_Graph_Integrate_And_Get_Arcs chunk by chunk. Arcs are
// not cut at the chunks' borders, and each comes once. Neither the output class nor points are
// read. The area is required: KN_STATUS_NO_EXTENT. Levels and log are those of
// KN_Graph_Integrate_Chunked, but the work starts deeper when memory is short. For each chunk with
// features the outline class, which may be null, gets its outline and, as mask, the rectangle
// around its features. What was written before a failure stays, and no class of the host's is
// closed.
KN_API KN_Status KN_Graph_Get_Arcs_With_LeftRights_Chunked(const KN_Mbr* area, KN_Graph* graph,
                                                           KN_Class* output, KN_Class* outlines,
                                                           int32_t* integrated, int32_t top_level,
                                                           int32_t bottom_level, FILE* log);
KN_API KN_Status KN_Graph_Integrate_And_Get_Arcs_Chunked(const KN_Mbr* area, KN_Graph* graph,
                                                         KN_Class* output, KN_Class* outlines,
                                                         int32_t top_level, int32_t bottom_level,
                                                         FILE* log);
