#pragma once

// Brings the host's error features of one kind up to date. Failures are thrown; what was written
// until then stays.

#include "validate/validation.h"

enum class KN_ErrorMerge {
  areas,  // comes first: an error that collapses in it is found as a line
  lines,
  points,
  whole_areas,
};

// Outside the window the known errors stay, inside it the found ones take their place. A feature
// that lies where one of the same error lay is updated if it has changed; the others are added, and
// what is left of the known ones is deleted. Reports its steps, also when there is nothing to do.
void KN_Validate_Merge_Errors(KN_Validation& validation, KN_ErrorMerge merge);

// How many steps that is reckoned to be.
int32_t KN_Validate_Merge_Steps(KN_ErrorMerge merge);
