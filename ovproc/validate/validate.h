#pragma once

// The validation phase offers the elements of the classified store to the request's rule check,
// once for each listed type of rules that applies there. What the check answers becomes the
// element's features, so that the output writes errors as it writes any feature.
//
//   run               element              list a           list b          the answer
//   integration       face                 its areas                        joins list a
//   step 1            segment              what runs there                  replaces that
//                     segment, for type 1  left areas       right areas     the same
//                     vertex               its owners       line errors     replaces the owners
//                     counted, for 40      its owners       segments        the same
//   step 2            vertex               its owners       areas around    the same
//   step 3            vertex               its owners       areas around    none
//                     face (of a segment)  areas beside it  its line        none
//
// In the owners of a vertex a line's key is negative at its end and positive inside it, lies in the
// folded layer at the last vertex of a closed line, and is flagged for an upright line, which has
// several heights at one place. The "segments" of a counted vertex are the lines there, each
// counted once for every segment.

#include <cstdint>

#include "ovproc/base/class_list.h"

struct OvWorkArea;

enum OvRuleElement : int32_t {
  OV_AT_FACE = 1,
  OV_AT_SEGMENT = 2,
  OV_AT_VERTEX = 3,
  OV_AT_COUNTED_VERTEX = 4,
};

// Rules that two of the host's types imply.
constexpr int32_t kRuleSubdivisionApart = 103, kRuleOnePointInside = 115;

// Verdicts on whole features rest on pairs, which the check counts in a triple set and the phase
// writes to ".binrel". In the integration and in step 3 a triple is (rule, feature, partner), both
// as ov_pair_key; one with the bare feature number in place of the partner counts all elements of
// the feature, and a pair is written when it has as many. Steps 1 and 2 have these kinds:
enum OvPairKind : int32_t {
  OV_PAIR_POINT_IN_AREA = 34,  // area, point
  OV_PAIR_COMMON_ENDS = 56,    // two lines; written when they have two
  OV_PAIR_CLOSED_LINE = 57,    // a line, twice
};

constexpr int32_t ov_pair_key(int32_t feature) {
  return 1 << kFeatureBits | feature;
}

// Throws what the check answers, unless 0, OV_RELATION_CHANNEL, and OV_RULE_NOT_CHECKED for rules
// of no known type or without a check.
void ov_validate_run(OvWorkArea& work);
