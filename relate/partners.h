#pragma once

// For the validation, which may include this header: with which classes and subtypes the rule
// checks of a run have paired a feature.
//
// Each loader adds to a table one record {id: the feature's number, a: the partner's class number,
// b: the partner's subtype} for each such combination in the run's relation records, to be asked
// with the function at the end. Partners are features of the image. Throw KN_STATUS 31 or 20 when
// the records cannot be opened or read, and 42 for a partner that the image does not know.

#include <optional>

#include "host/class_image.h"
#include "request/overlay_request.h"

// From all records. `word` is the extra value of the first record of a combination.
void KN_RelateContext_Load_Validate_Area_Partners(const KN_OverlayRequest& request,
                                                  const KN_ClassImage& image,
                                                  SkipListHandle& partners);

// From the records of code 34. `word` counts them.
void KN_RelateContext_Load_Validate_Point_Partners(const KN_OverlayRequest& request,
                                                   const KN_ClassImage& image,
                                                   SkipListHandle& partners);

// From the records of code 56, and of 57. Each line of a record is the other's partner, and keys
// count as feature numbers with their layer bits. `word` is as for areas.
void KN_RelateContext_Load_Validate_Line_Partners(const KN_OverlayRequest& request,
                                                  const KN_ClassImage& image,
                                                  SkipListHandle& partners);
void KN_RelateContext_Load_Validate_Line_Partners_Second(const KN_OverlayRequest& request,
                                                         const KN_ClassImage& image,
                                                         SkipListHandle& partners);

// The sum of the words that a feature has for partners of a class: of one subtype, or of all.
int32_t KN_RelateContext_Count_Partners(SkipListHandle& partners, int32_t feature,
                                        int32_t class_number, std::optional<int32_t> subtype);
