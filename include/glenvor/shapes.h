#pragma once

// Shape buffers: how geometry travels between host and engine.
//
// A shape is one block of 32-bit words. Doubles take two words and may start on any word: copy them
// with memcpy, never through a cast. Word 0 is the type:
//
//   kind        plain   Z   ZM    M   general
//   point          1    9   11   21   52
//   multipoint     8   20   18   28   53
//   polyline       3   10   13   23   50
//   polygon        5   19   15   25   51
//
// The general types say with bit 31 that the points have Z values, with bit 30 M values, with bit
// 29 that there are curves (which the engine refuses) and with bit 28 point identifiers.
//
//   point       x, y, [z], [m], [identifier]
//   multipoint  box, point count n, n x (x, y), [Z block], [M block], [n identifiers]
//   polyline,   box, part count, point count n, the first point of each part counted from 0,
//   polygon     n x (x, y), [Z block], [M block], [curve count], [n identifiers]
//
// A box is xmin, ymin, xmax, ymax. A Z or M block is the smallest and the largest value, then n
// values; what is below -1e38 or no number is a missing value. The curve count, always 0, stands in
// general polylines and polygons that have bit 29 set or none of the bits 24 to 29.
//
// Outer rings run clockwise, and holes against them. The areas of a class may also run the other
// way round, as a whole or part by part: to an operation, ground is what rings run around more
// often in one direction than in the other. What it makes of them runs clockwise, each outer ring
// followed by its holes. But areas that are only copied keep their rings, and lines and arcs made
// from outlines run as those do.
//
// In the areas of a class every ring ends exactly where it starts, the first part starts at point
// 0, and there are no points without a part. An operation that meets another area fails with
// KN_STATUS_MALFORMED_INPUT.

#include "glenvor/records.h"

// Makes the polygon of a rectangle, which is not checked. Release it with free().
// KN_STATUS_BOOKKEEPING_MEMORY and a null shape when there is no memory, KN_STATUS_NULL_ITEM
// without a place for it.
KN_API KN_Status KN_Shape_Generate_Rectangle(const KN_Mbr& rectangle, int32_t** shape);

// Whether two shapes differ in type, box, parts, points or their Z, M and identifier values. Rings
// may start at another point and parts may stand in another order. Values that are no numbers
// always differ. KN_STATUS_SHAPE_TYPE when the first shape has no known type;
// KN_STATUS_MALFORMED_INPUT when a part starts outside its shape.
KN_API KN_Status KN_Shape_Geometry_Compare(const int32_t* a, const int32_t* b, bool* differ);

// ---- Mending and judging one line or polygon, outside any graph
//
// The grid comes from KN_Context_Set_Params; without one a call ends with OV_GRAPH_TOLERANCE or
// OV_GRAPH_XY_SCALE. A tolerance that is not above 0 stands for that of those parameters. The frame
// of the work is the shape's own box, unless the extent of the parameters holds it; a tolerance
// above a fifth of the frame both ways gives OV_TOLERANCE_TOO_LARGE. Interrupt_Call is asked with a
// null graph; no steps are reported.
//
// The input is never changed. Results belong to the context until they are given back with
// KN_Shape_Free; a failure leaves none. `parentage` and `out_parentage` may be null.
//
// KN_STATUS_NULL_CONTEXT without a context, KN_STATUS_NO_SHAPE without a shape, KN_STATUS_NULL_ITEM
// without a place for shape or verdict, KN_STATUS_SIMPLIFY_KIND for an unknown kind,
// KN_STATUS_MALFORMED_INPUT when a part starts outside its shape.

// What the parts of a shape are taken for.
enum KN_STYPE : int32_t {
  // The parts, whatever their direction, cut the plane into faces. A face is kept when the fewest
  // edges to cross from outside are odd in number; a stretch that is run twice is one edge. Loose
  // ends and spikes go. A line type becomes its polygon type.
  //
  // So parts that border on each other lose those in the middle: of 3 x 3 squares 8 are left. Melt
  // such parts first, with KN_Areas_Dissolve_Into_Feature. And a spike across a bay fills the bay.
  KN_STYPE_AREAS = 0,

  // Parts stay whole and get a vertex where they cross. The type stays, also that of a polygon.
  KN_STYPE_LINES = 1,

  // Parts are cut where they meet, and a stretch that is run twice is there once. The type stays.
  KN_STYPE_PLANAR_LINES = 2,
};

// Cuts crossings, merges vertices within the tolerance and builds the parts anew. Lines are also
// joined where exactly two ends meet when the option is KN_OPTION_JOIN_PARTS; other options mean
// nothing. Rings that touch at a point can come back as one ring, which other software calls
// invalid. A shape of which nothing is left comes back without parts. So does one that had none,
// and then `out_parentage` is not written. May be called from a callback. Vertices that end up less
// than three tolerances apart may be merged by a further call.
//
// The Z method KN_ADJUST_SPREAD suits KN_STYPE_LINES, where it keeps upright parts. With the other
// kinds every visit of a vertex repeats it for each height that others have there.
//
// KN_STATUS_SHAPE_WITHOUT_PARTS for points, KN_STATUS_SHAPE_CURVES for curves, KN_STATUS_SHAPE_TYPE
// for an unknown type.
KN_API KN_Status KN_Shape_Simplify(void* context, const int32_t* shape, const int32_t* parentage,
                                   KN_STYPE kind, KN_OPTION option, double tolerance,
                                   int32_t** out_shape, int32_t** out_parentage);

// The same for lines. As areas, the faces are coloured so that neighbours differ, and only the
// colour with the longest outline is kept. That is repeated until the number of rings settles;
// KN_STATUS_COLORS_UNSETTLED when six passes do not settle it. KN_STATUS_BUSY while an operation
// runs on the context.
KN_API KN_Status KN_Shape_ColorMap_Simplify(void* context, const int32_t* shape,
                                            const int32_t* parentage, KN_STYPE kind,
                                            KN_OPTION option, double tolerance, int32_t** out_shape,
                                            int32_t** out_parentage);

// The first fault that was found in a shape.
enum KN_SVALID_STATUS : int32_t {
  KN_SVALID_OK = 0,            // also a shape without parts
  KN_SVALID_UNDECIDED = 1,     // the call failed
  KN_SVALID_NOT_COMPARED = 2,  // lines that were simplified without cutting or merging anything

  // Segments cross, or vertices are within the tolerance. Under KN_STYPE_LINES that holds for
  // closed lines and parts that touch, too: KN_STYPE_PLANAR_LINES is the test for those.
  KN_SVALID_CUT_OR_MERGED = 3,

  KN_SVALID_POINTS = 4,  // neither a line nor a polygon
  KN_SVALID_CURVES = 5,
  KN_SVALID_BOUNDARY_DIFFERS = 6,  // areas: a stretch is run twice, as in a spike
  KN_SVALID_WRONG_DIRECTION = 7,   // areas: a ring runs the wrong way round
  KN_SVALID_STRAY_ARC = 8,         // a stretch would vanish, as that of an open ring
  KN_SVALID_NOT_PLANAR = 9,        // planar lines: parts would be cut, or a stretch is run twice
  KN_SVALID_PART_COUNT = 10,       // lines: a part would vanish
  KN_SVALID_OUTSIDE_BOX = 11,      // or a coordinate is no number
  KN_SVALID_OUTSIDE_Z_RANGE = 12,
  KN_SVALID_OUTSIDE_M_RANGE = 13,
  KN_SVALID_UNKNOWN_TYPE = 14,
};

// Judges whether simplifying would leave the shape as it is. Of areas only the outlines count: a
// ring all of whose points lie in one place, or a part of one vertex, is sound although simplifying
// drops it. Succeeds whatever the verdict. Where the context's Z method is KN_ADJUST_SPREAD, lines
// may touch and be closed. KN_STATUS_BUSY while an operation runs on the context.
KN_API KN_Status KN_Shape_Validate(void* context, const int32_t* shape, KN_STYPE kind,
                                   double tolerance, KN_SVALID_STATUS* verdict);

// Judges likewise, but without counting parts, and hands out the simplified shape. There is none
// for a shape without parts, nor after KN_SVALID_POINTS, _CURVES, _UNKNOWN_TYPE and _OUTSIDE_...
KN_API KN_Status KN_Shape_Validate_And_Simplify(void* context, const int32_t* shape,
                                                const int32_t* parentage, double tolerance,
                                                KN_SVALID_STATUS* verdict, KN_STYPE kind,
                                                int32_t** out_shape, int32_t** out_parentage);

// Frees a shape and a parentage block that the engine made in this context, and sets the pointers
// to null. Either may be left out. Anything that the engine did not make is not freed.
KN_API KN_Status KN_Shape_Free(void* context, int32_t** shape, int32_t** parentage);
