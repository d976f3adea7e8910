#pragma once

// For the validation, which may include this header: with which classes and subtypes the rule
// checks of a run have paired a feature.

#include <optional>

#include "host/class_image.h"
#include "request/overlay_request.h"

enum class KN_ValidatePartners {
  holding_areas,  // of an area or a line
  inner_points,   // of an area
  joined_lines,   // which share two ends with a line
  closed_lines,   // each is its own partner
};

// Adds to a table one record {id: the feature's number, a: the partner's class number, b: the
// partner's subtype} for each such combination in the run's relation records. Its `word` counts the
// points, and is the extra value of the first record for the others. Throws KN_STATUS_CHANNEL_OPEN
// or KN_STATUS_RESULT_RECORD when the records cannot be opened or read, and
// KN_STATUS_NO_SUCH_FEATURE for a partner that the image does not know.
void KN_RelateContext_Load_Validate_Partners(KN_ValidatePartners which,
                                             const KN_OverlayRequest& request,
                                             const KN_ClassImage& image, SkipListHandle& partners);

// The sum of the words that a feature has for partners of a class: of one subtype, or of all.
int32_t KN_RelateContext_Count_Partners(SkipListHandle& partners, int32_t feature,
                                        int32_t class_number, std::optional<int32_t> subtype);
