#pragma once

// Buffers: the land within a distance of features.
//
// Circles and arcs are drawn as chords, 36 to 360 to a full circle. The chord height says how far a
// chord may lie from its arc; it is adjusted to a whole number of chords. Results are dissolved
// with twice that height as tolerance, or with the graph's if that is larger. Their boundaries lie
// at the distance within a few tolerances, and pieces, holes and gaps that are narrower may vanish.
// A distance that is long against the input's segments is covered in several zones, each of which
// may add that much.
//
// `area` says where input is looked for, and may be null for the graph's extent. Options are named
// without their KN_OPTION_ and with their default first, which DEFAULT chooses. No call closes a
// class, whatever fails.
//
// ---- What the buffers of points, lines and areas have in common
//
// Own values. In a feature's first row the attributes "bufferdistance" and "chordheight" (also in
// capitals, or as "BufferDistance" and "ChordHeight") take the place of the arguments, if they are
// not 0 and are numbers of at least 32 bits. An argument that no feature needs may be NaN.
// KN_STATUS_DISTANCE for a distance in use that is not finite, KN_STATUS_CHORD_HEIGHT for a chord
// height that is NaN, KN_STATUS_RADIUS for a distance of 0.
//
// Planarity (PLANAR, NON_PLANAR). Planar buffers are dissolved into each other and have no
// attributes. The others may overlap, and each has the first row of its input.
//
// Parts (PARTS_MULTI, PARTS_SINGLE). One feature for all that belongs together, or one for each
// polygon.
//
// Integration (DO_NOT_INTEGRATE, INTEGRATE). With INTEGRATE the output class of buffers that are
// not planar is integrated afterwards, in the area grown by the largest distance.
//
// Refusals, in this order: KN_STATUS_NOT_AREAS, KN_STATUS_NOT_LINES or KN_STATUS_NOT_POINTS for an
// input of another kind, KN_STATUS_BUFFER_OUTPUT for an output of neither areas nor lines, and for
// other options KN_STATUS_SIDE, KN_STATUS_END, KN_STATUS_PLANARITY, KN_STATUS_PARTS,
// KN_STATUS_INTEGRATE and KN_STATUS_OVERLAY_TYPE.
//
// The graph. Buffers reach beyond their input, so the extent in the input's graph record grows to
// hold them, and its origin moves below them if need be. Both stay so after the call, unless that
// would leave the grid. Without input nothing changes and nothing is added.
//
// Near vertices. A vertex of a line or an area within the graph's tolerance of the one before is
// left out, with its Z, M, identifier and parentage. The ends of each part stay, and so does a
// vertex in the very place of the one before that has other values. A part that would keep fewer
// than two vertices, or four in an area, keeps them all.
//
// Transformation. A host that has registered Transform_Feature is handed each feature before it is
// buffered, and each buffer afterwards.
//
// The buffer log, "BufferLogFile.txt" in the temporary folder, is written anew by every call. It
// names the feature at which a call failed, and the lines and areas that got no buffer.

#include "glenvor/records.h"

// Grows areas, or shrinks them by a distance below 0; each shrinks by itself, so gaps open between
// neighbours. Overlay (UNION, ERASE): ERASE gives only the band between the old boundary and the
// new. Around thousands of holes that takes far longer if it is not planar; for a single feature,
// the planar band is the same ground. A class of lines gets each buffer as a line, with a part for
// each ring. With the parallel factor KN_ALL_PROCESSORS long boundaries are drawn on four threads.
//
// The arcs that it draws have the parentage -1, -2 and so on. These numbers go on from call to call
// on a context, and from -1001 after KN_Buffer_Lines; they begin anew before 32 bits end.
//
// KN_STATUS_EMPTY_BUFFER when nothing is left of a planar band in one feature,
// KN_STATUS_BUFFER_FAILED when an area cannot be buffered, KN_STATUS_FIRST_RING for one that starts
// with a hole, OV_BUFFER_HEIGHTS for one that has several Z at one place.
KN_API KN_Status KN_Buffer_Areas(const KN_Mbr* area, KN_Class* input, KN_Class* output,
                                 double distance, double chord_height, KN_OPTION planarity,
                                 KN_OPTION parts, KN_OPTION integrate, KN_OPTION overlay);

// Buffers lines; a distance counts without its sign. Side (SIDE_FULL, SIDE_LEFT, SIDE_RIGHT): both,
// or one. End (END_ROUND, END_FLAT); a closed line always has round ones. A line that crosses or
// touches itself, or winds closely around one of its ends, may have some of its one-sided buffer on
// its other side. A class of lines gets the raw outlines (see KN_Raw_Buffer), those of a full,
// round buffer in stretches of about 400 vertices.
//
// For planar output, lines without Z are first joined where their ends meet. A full buffer is round
// there, and Transform_Feature sees the joined lines. With the parallel factor KN_ALL_PROCESSORS
// the work is shared among up to ten threads.
//
// A line that cannot be buffered may be left out without a failure; the buffer log then names it.
// Outlines, and buffers that threads have made line by line, are numbered by the context's running
// counter and not by Fid_Get_New.
//
// KN_STATUS_NO_LINE_SEGMENTS, after the common refusals, for an input without segments, an empty
// one too. KN_STATUS_ZONE_UNDIVIDED when the distance would have to be covered in more zones, which
// one side, flat ends, a class of lines and unequal distances of planar buffers do not allow.
KN_API KN_Status KN_Buffer_Lines(const KN_Mbr* area, KN_Class* input, KN_Class* output,
                                 double distance, double chord_height, KN_OPTION side,
                                 KN_OPTION end, KN_OPTION planarity, KN_OPTION parts,
                                 KN_OPTION integrate);

// Draws a circle around every point. A class of lines gets the circles of each feature as they are,
// with its row, whatever the planarity. The segments of a feature's first circle have the parentage
// -100, those of the next -101.
//
// A distance below 0 gives no circle, and KN_STATUS_EMPTY_CIRCLE where that would be a feature of
// all parts. Nothing is left of a circle within the tolerance: such a feature has no buffer.
KN_API KN_Status KN_Buffer_Points(const KN_Mbr* area, KN_Class* input, KN_Class* output,
                                  double distance, double chord_height, KN_OPTION planarity,
                                  KN_OPTION parts, KN_OPTION integrate);

// ---- Single steps, for a host to put together. The graph's grid must have room for the results.

// Adds a closed, clockwise line without attributes around each part of every line. Where the line
// bends sharply this outline crosses itself. Side (SIDE_FULL, SIDE_LEFT, SIDE_RIGHT): both, or one.
// End (END_ROUND, END_FLAT); a closed line always has round ones.
//
// KN_STATUS_NOT_LINES for classes that are not of lines, KN_STATUS_SIDE and KN_STATUS_END for other
// options. OV_BUFFER_DISTANCE for a distance that is not above 0, OV_BUFFER_SEGMENT for a line that
// repeats a vertex.
KN_API KN_Status KN_Raw_Buffer(const KN_Mbr* area, KN_Class* input, KN_Class* output,
                               double distance, KN_OPTION side, KN_OPTION end, double chord_height);

// Adds one area: all that closed lines run around clockwise, as outlines do. It has their rows, but
// an outline that lies wholly inside others may give none. KN_STATUS_NOT_LINES for an input that is
// not of lines, KN_STATUS_NOT_AREAS for an output that is not of areas, KN_STATUS_MALFORMED_INPUT
// for a line that is not closed.
KN_API KN_Status KN_Buffer_Dissolve(const KN_Mbr* area, KN_Class* input, KN_Class* output);

// Adds each part of every line as a line on the graph's grid, with its feature's row and without Z
// and M. KN_STATUS_NOT_LINES for classes of another kind.
KN_API KN_Status KN_Copy_Lines(const KN_Mbr* area, KN_Class* input, KN_Class* output);

// ---- On an ellipsoid
//
// These are the buffers above for coordinates that are longitudes and latitudes in degrees.
// Distance and chord height are metres, or whatever unit the semi-major axis has. An axis of 0
// stands for 6378137 with the flattening 0.003352813. The graph needs a fine grid, such as the
// scale 1e9 with the tolerance 1e-8.
//
// The span. Input and results lie within 180 degrees of the central meridian. Buffers are cut at
// that edge and go on at the other; one around a pole is closed along the top or bottom of the
// span. The whole span is what gets integrated.
//
// Segments. A segment of the input is the shortest geodesic between its ends, so a line from 179 to
// -179 is two degrees long. An area, though, is a figure in the span: an edge of 180 degrees of
// longitude or more is followed as drawn, and an area that is cut at the edge shrinks from there
// too. The segments of results are short enough to be read as straight. Their new boundaries have
// no Z, M, identifiers or parentage.
//
// The chord height is 100 for distances above 50,000, at most 1 below 10,000, at most a 500th of
// the distance, and at least 0.01, whatever was asked; only the raw buffer takes it as given.
// Results are dissolved with about that tolerance, near the poles with up to ten times as much.
// Lines of more than 500 segments on average are first thinned within it, unless they have Z, M,
// identifiers or parentage. A distance of 0 is not refused, but gives KN_STATUS_RESULT_RECORD for
// lines and areas.
//
// Before all other refusals: KN_STATUS_OUTSIDE_SPAN without an area of interest or for one outside
// the span, OV_GEODESIC_FLATTENING for a flattening that is not from 0 to below 1, OV_GEODESIC_AXIS
// for an axis that is below 0 or not finite. Later OV_GEODESIC_OUTSIDE for coordinates outside the
// span, OV_GEODESIC_POLES for a buffer over both poles, OV_GEODESIC_CHORD for a chord height that
// is not above 0, and OV_GEODESIC_TOO_FINE for one below about a billionth of the axis, 7 mm on the
// earth.

KN_API KN_Status KN_Buffer_Areas_Geodesic(const KN_Mbr* area, KN_Class* input, KN_Class* output,
                                          double distance, double chord_height,
                                          double semi_major_axis, double flattening,
                                          double central_meridian, KN_OPTION planarity,
                                          KN_OPTION parts, KN_OPTION integrate, KN_OPTION overlay);

// A one-sided buffer that reaches over the edge may have some of its ground on the other side of
// its line.
KN_API KN_Status KN_Buffer_Lines_Geodesic(const KN_Mbr* area, KN_Class* input, KN_Class* output,
                                          double distance, double chord_height,
                                          double semi_major_axis, double flattening,
                                          double central_meridian, KN_OPTION side, KN_OPTION end,
                                          KN_OPTION planarity, KN_OPTION parts,
                                          KN_OPTION integrate);

KN_API KN_Status KN_Buffer_Points_Geodesic(const KN_Mbr* area, KN_Class* input, KN_Class* output,
                                           double distance, double chord_height,
                                           double semi_major_axis, double flattening,
                                           double central_meridian, KN_OPTION planarity,
                                           KN_OPTION parts, KN_OPTION integrate);

// Unlike KN_Raw_Buffer it takes the chord height before side and end, and passes over repeated
// vertices. Where an outline crosses the edge it runs along that to a pole and back along the other
// edge; these detours cancel in KN_Buffer_Dissolve. The graph's grid must hold the whole span.
KN_API KN_Status KN_Raw_Buffer_Geodesic(const KN_Mbr* area, KN_Class* input, KN_Class* output,
                                        double distance, double chord_height,
                                        double semi_major_axis, double flattening,
                                        double central_meridian, KN_OPTION side, KN_OPTION end);

// ---- Chords

// How far the chords of a circle of so many points lie from it.
KN_API double KN_Buffer_Get_ChordHeight(double radius, int32_t points);

// The other way round, rounded and kept from 36 to 360. KN_STATUS_RADIUS for a radius that is not
// above 0, KN_STATUS_NULL_ITEM for a null pointer.
KN_API KN_Status KN_Buffer_Get_NumCirclePoints(double radius, double chord_height, int32_t* points);
