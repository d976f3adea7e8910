#pragma once

// The checks of topology rules at the faces, segments and vertices of a run. Which lists the run
// brings, and what becomes of the answer, stands in ovproc/validate/validate.h.

#include <unordered_map>
#include <vector>

#include "glenvor/request.h"
#include "ovproc/base/class_list.h"
#include "ovproc/base/param_block.h"
#include "ovproc/base/triple_set.h"
#include "validate/rule_set.h"

// A feature at an element.
struct KN_RuleMember {
  const KN_IdEntry* feature;
  OvKind geometry;
  int32_t layer, number;  // the layer is the feature's own
  int32_t count;          // of its upright parts or, at a counted vertex, of its segments there
  bool ends;              // at a vertex: a line ends there; means nothing along a segment
  bool doubled;  // at a vertex: a closed line ends; along a segment: the line runs there again
  bool upright;  // a line that has several heights at this one place
  bool goes_on = false;  // at a face: the feature also lies beyond the segment
};

// Of a feature that a single area should hold: the pairs that count its elements.
struct KN_RuleHolders {
  OvTriple* all = nullptr;
  std::vector<OvTriple*> holding{};  // of the areas that have had all of them
};

// The ValidationObject of a request.
struct KN_RuleChecks {
  const KN_RuleSet& rules;
  KN_ClassImage& image;  // holds the features, and takes the errors

  std::unordered_map<int64_t, KN_RuleHolders> holders{};  // by rule and feature, in 32 bits each

  // Kept between elements, so that a check allocates nothing.
  std::vector<KN_RuleMember> a{}, b{};
  std::vector<const KN_RuleRecord*> concerned{};
  std::vector<OvClassKey> errors{};
};

// Checks the rules of the request's `rule`-th type at one element; an absent list is an empty one.
// Enters what it finds in the image and gives the errors' numbers as keys, or counts pairs. 0,
// OV_ERROR_LIMIT at the error limit, OV_NO_SUCH_RULE for no type of the host, OV_NO_SUCH_LAYER and
// OV_NO_SUCH_FEATURE for a key that is no feature. Throws what the image throws.
int32_t KN_Rule_Check_Dispatch(OvWorkArea* work, int32_t rule, int32_t element, OvClassList* a,
                               OvClassList* out, OvClassList* b, OvTripleSet* pairs);
