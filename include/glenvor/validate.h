#pragma once

// Validation: a host states topology rules for the classes of a graph and has them checked in an
// area of interest. The engine keeps the graph's error features in step with what it finds.

#include <iosfwd>

#include "glenvor/records.h"

// What a rule forbids. In front stand the kinds of class 1 and class 2 (areas, lines, points); one
// letter means that both are the same class. All is judged after integration, so "on" means within
// the tolerance. An error is the ground, stretch or point at fault unless "whole" is said, and
// names its feature of class 1 and (0, 0), or a pair where "pair" is said.
//
// The start of a closed line is an end for POINTS_ON_ENDS, ENDS_ON_POINTS and LINES_MEET_AT_ENDS
// (_OF), an inner point for LINES_UNCROSSED (_BY), and satisfies ENDS_CONNECTED and ENDS_BRANCH. No
// point error is made where a shared stretch of the same pair ends.
//
// No rule compares heights. Under KN_ADJUST_SPREAD an upright part (one place, several heights)
// counts as an end and is reported as a point. Two of one line at one place break LINE_RUNS_ONCE
// and LINE_WITHOUT_LOOPS.
//
// These types have no name, for they are accepted and check nothing. Those with a star want a
// single class, and all still demand classes for errors
//
//   of areas   2*, 9, 17, 18, 63
//   of lines   9, 12, 23*, 24*, 27, 49*, 63
//   of points  9, 12, 14, 17, 18, 30, 32, 33, 36, 47, 50
enum KN_RULE_TYPE : int32_t {
  // These need a class of area errors.
  KN_RULE_AREAS_APART = 3,            // A: ground under two areas; pair
  KN_RULE_AREAS_APART_FROM = 8,       // A, A: ground under both classes; pair
  KN_RULE_AREAS_WITHIN = 4,           // A, A: ground of class 1 without class 2
  KN_RULE_AREAS_SAME_GROUND = 5,      // A, A: ground under only one; class 2 is named second
  KN_RULE_AREA_WITHIN_ONE = 7,        // A, A: an area that no single area holds; whole
  KN_RULE_AREAS_SUBDIVIDE = 6,        // A, A: what the two above forbid, and AREAS_APART in either
  KN_RULE_AREA_HOLDS_POINTS = 43,     // A, P: an area with no point strictly inside; whole
  KN_RULE_AREA_HOLDS_ONE_POINT = 16,  // A, P: an area with none or several; whole. And, as point
                                      // errors that name the point first, what POINTS_INSIDE
                                      // forbids

  // These need a class of line errors.
  KN_RULE_AREAS_SEAMLESS = 1,         // A: an edge with the class on one side only, also the outer
                                      // rim; one error for the rule, which names identifier 0
  KN_RULE_OUTLINES_ON_OUTLINES = 38,  // A, A: outline that is no outline of class 2
  KN_RULE_OUTLINES_ON_LINES = 37,     // A, L: outline along which no line runs
  KN_RULE_LINE_WITHIN_ONE = 11,       // L, A: a line that no single area holds, outline included;
                                      // whole. An upright one needs a class of point errors
  KN_RULE_LINES_JOIN_ONCE = 25,       // L: two lines whose ends meet at two points; each whole
  KN_RULE_LINES_OPEN = 48,            // L: a part that ends where it starts; whole

  // These need a class of line errors and one of point errors.
  KN_RULE_LINES_ON_OUTLINES = 10,      // L, A: line that is on no outline
  KN_RULE_LINES_ON_LINES = 26,         // L, L: line along which no line of class 2 runs
  KN_RULE_LINES_APART = 19,            // L: a stretch under two lines; pair
  KN_RULE_LINES_APART_FROM = 28,       // L, L: the same
  KN_RULE_LINES_UNCROSSED = 20,        // L: that, and a point that is inner to both; pair
  KN_RULE_LINES_UNCROSSED_BY = 45,     // L, L: the same
  KN_RULE_LINES_MEET_AT_ENDS = 41,     // L: those, and an end on the inside of the other; pair
  KN_RULE_LINES_MEET_AT_ENDS_OF = 46,  // L, L: the same
  KN_RULE_LINE_RUNS_ONCE = 39,         // L: a stretch that one line runs twice
  KN_RULE_LINE_WITHOUT_LOOPS = 40,     // L: that, and a point where four of its segments meet
  KN_RULE_LINE_IN_ONE_PIECE = 44,      // L: more than one part; whole

  // These need a class of point errors.
  KN_RULE_ENDS_CONNECTED = 21,      // L: an end that meets neither another line nor its own inside
  KN_RULE_ENDS_BRANCH = 22,         // L: two lines end and the class has nothing else there; pair
  KN_RULE_ENDS_ON_POINTS = 42,      // L, P: an end without a point
  KN_RULE_POINTS_ON_OUTLINES = 13,  // P, A: a point on no outline
  KN_RULE_POINTS_INSIDE = 15,       // P, A: a point in no area, or on an outline (then a pair)
  KN_RULE_POINTS_ON_LINES = 29,     // P, L: a point on no line
  KN_RULE_POINTS_ON_ENDS = 31,      // P, L: a point on no end of a line
  KN_RULE_POINTS_APART = 34,        // P: two features at one point; pair
  KN_RULE_POINTS_ON_POINTS = 35,    // P, P: a point without one of class 2
};

// A rule of the host. One for a single class names class and subtype twice.
struct KN_RuleInstance {
  int32_t type;                          // a KN_RULE_TYPE
  int32_t id;                            // above 0, and that of no other rule
  int32_t class1, class2;                // positions in the graph's class list, from 1
  int32_t subtype1, subtype2;            // a feature's subtype is KN_Feature::part
  int32_t uses_subtype1, uses_subtype2;  // 0: every feature of the class counts
};
static_assert(sizeof(KN_RuleInstance) == 32);

constexpr int32_t KN_NO_ERROR_LIMIT = -1;

// Integrates the features that the polygon `area` selects, which changes them as
// KN_Graph_Integrate does, and checks the rules: a null-terminated array, or null for none.
//
// Within the area, new errors are added to the graph's error classes, changed ones updated and
// mended ones deleted; what lies outside stays. Area errors of AREA_WITHIN_ONE, AREA_HOLDS_POINTS
// and AREA_HOLDS_ONE_POINT are whole, all others are cut to the area. An error is one feature for
// each polygon, chain or point: ErrorFid_Get must give each a new identifier that fits 32 bits
// (else KN_STATUS_ID_TOO_LARGE when it is found again), and ErrorInfo_Get must tell what it stands
// for. Every error that exists must belong to a rule that is passed. Of two error classes of one
// kind the last is used.
//
// AREAS_APART gives an error for every pair of areas that share ground. Where a hundred areas cross
// each other at one place, these are 5,000, and may have a million vertices.
//
// Errors that lie within a rectangular area are replaced exactly. Any other known error is joined
// with those that are found, which may draw them a few units of the grid aside and give them
// further vertices; a later validation can then update them once more.
//
// With more than `error_limit` new area and line errors, also outside the area, the call stops with
// OV_ERROR_LIMIT or KN_STATUS_ERROR_LIMIT and writes which features they come from to `report`,
// which may be null.
//
// A failure closes every class of the context and leaves what was written; the next validation
// mends it. A call from inside another operation on the context gives KN_STATUS_BUSY and closes
// nothing. Further refusals:
//
//   KN_STATUS_NO_SHAPE                there is no area,
//   KN_STATUS_SHAPE_TYPE              or it is no polygon
//   KN_STATUS_NO_CLASSES              the graph has no classes
//   KN_STATUS_NO_AREA_ERRORS          a class is needed and missing: of area errors,
//   KN_STATUS_NO_LINE_ERRORS          of line errors,
//   KN_STATUS_NO_POINT_ERRORS         of point errors
//   KN_STATUS_RULE_CLASS              a rule names no class of the graph,
//   KN_STATUS_RULE_TYPE               no type,
//   KN_STATUS_RULE_ID                 or an identifier that is taken or not above 0
//   KN_STATUS_RULE_TWO_CLASSES        a rule for a single class names two classes,
//   KN_STATUS_RULE_TWO_SUBTYPES       or two subtypes
//   KN_STATUS_POINT_CLASS_RULE        a rule for lines or outlines names a class of points. Any
//                                     other class of the wrong kind counts as empty
//   KN_STATUS_RULE_TYPES              more than 50 different types, of which AREAS_SUBDIVIDE and
//                                     AREA_HOLDS_ONE_POINT count twice
//   KN_STATUS_NO_ERROR_INFO           ErrorInfo_Get has failed
//   KN_STATUS_ERROR_RULE              an error names no rule,
//   KN_STATUS_NO_SUCH_RULE            or one that is not passed
//   KN_STATUS_ERROR_CLASSES_REVERSED  it names its rule's classes in reverse,
//   KN_STATUS_ERROR_CLASSES           other classes,
//   KN_STATUS_ERROR_PAIR              or the larger of two identifiers of one class first
KN_API KN_Status KN_Graph_Validate(const int32_t* area, KN_Graph* graph, KN_RuleInstance** rules,
                                   int32_t error_limit, std::ostream* report);
