#pragma once

// What a relate run looks for, and the records in which it answers.

#include <cstdint>

// One walk over the planar store. It finds pairs (a, b) of class keys, each once, and writes them
// in ascending order. Unless said otherwise a lies in layer 1, b is another feature of either
// layer, and keys have no signs.
//
// Some passes make the same walk as another. Each keeps a code of its own, since the codes stand in
// the records of ".binrel".
enum class OvRelatePass : int32_t {
  none = 0,

  areas_across = 1,  // a lies on one side of an edge, b on the other, and one of them ends there
  areas_same_side = 2,
  areas_around = 3,  // both lie on both sides; may leave out what areas_across finds
  areas_at_vertex = 5,

  // Counted along the outline of a, on its inner side, and negative where b ends in the midst of a.
  // a lies in either layer, and layers count from 1. Before the pairs of each a comes its marker,
  // whose b is a's number alone: all that was counted of a.
  areas_counted = 7,
  areas_counted_overlap = 8,

  // Lines with the areas of layer 2.
  line_meets_outline = 12,
  line_inside = 13,   // a line that runs outside all areas also has the partner kNoArea
  line_counted = 14,  // segments with the area on either side; a's marker is (a, a)
  line_counted_covered = 15,
  line_along_outline = 17,

  lines_along = 22,
  lines_counted = 23,  // common stretches, with keys and markers as for areas
  lines_counted_overlap = 24,
  lines_at_end = 25,  // a common vertex is an end of one of them,
  lines_inside = 26,  // of none,
  lines_ends = 27,    // of both

  // Points with the features of layer 2.
  point_on_outline = 37,
  feature_on_outline = 38,
  point_on_line = 41,
  point_at_end = 42,
  point_inside_line = 43,
  line_has_point = 44,  // the line comes first
  line_has_point_crossing = 47,

  features_coincide = 49,
  points_coincide = 50,

  // These write no pairs. They fail unless every segment belongs to one line of each layer.
  lines_identical = 53,  // once, and in the same direction
  lines_congruent = 54,
};

constexpr int32_t kNoArea = -(1 << 26);

// A record of the channel ".binrel". Validations write their own codes into it.
struct OvBinRelRecord {
  int32_t code;   // of OvRelatePass
  int32_t extra;  // the count of a counted pass
  int64_t a, b;
  int64_t reserved;
};

// The passes that it takes to decide one relation between two kinds of features. The codes follow
// each other without gaps.
enum class OvRelateCode : int32_t {
  areas_adjoin = 1,
  areas_interiors_meet,
  areas_touch_along,
  areas_touch_at_points,
  areas_outlines_meet,
  areas_touch,
  areas_within,
  areas_overlap,
  areas_intersect,
  areas_disjoint,

  line_area_touch_along = 11,
  line_area_meets_outline,
  line_area_interiors_meet,
  line_area_within,
  line_area_covered,
  line_area_cross,
  line_area_runs_along,
  line_area_touch_at_points,
  line_area_touch,
  line_area_intersect,
  line_area_disjoint,

  lines_run_along = 22,
  lines_within,
  lines_overlap,
  lines_at_end,
  lines_inner_vertex,
  lines_ends_meet,
  lines_touch,
  lines_cross,
  lines_interiors_meet,
  lines_intersect,
  lines_disjoint,

  // All but 38 write the areas around each point to ".prf".
  point_area_interiors_meet = 33,
  point_area_within,
  point_area_covered,
  point_area_cross,
  point_area_touch,
  point_area_on_outline,
  point_area_intersect,
  point_area_disjoint,

  point_line_meet = 41,
  point_line_at_end,
  point_line_interiors_meet,
  point_line_within,
  point_line_covered,
  point_line_touch,
  point_line_cross,
  point_line_disjoint,

  points_meet = 49,
  points_within,
  points_overlap,
  points_disjoint,

  lines_identical = 53,
  lines_congruent,

  last = lines_congruent,
};
