#pragma once

// The error parentage report says, rule by rule, how many errors there are and which features they
// come from. Only a validation with an error limit writes one.

#include <iosfwd>

#include "validate/validation.h"

// To the engine log, if that is open.
void KN_Validate_Error_Parentage_Report(const KN_Validation& validation);

// To the host's stream, behind a notice that the limit has stopped the validation.
void KN_Validate_Error_Parentage_Report_Stream(std::ostream& stream,
                                               const KN_Validation& validation);
