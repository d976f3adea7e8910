#pragma once

// What a validation takes from the host. Failures are thrown.

#include <array>

#include "validate/validation.h"

// The numbers of the classes of area, line and point errors; 0 where the graph has none.
using KN_ErrorClasses = std::array<int32_t, 3>;

// Of each kind the last. Throws KN_STATUS_NO_AREA_ERRORS, KN_STATUS_NO_LINE_ERRORS or
// KN_STATUS_NO_POINT_ERRORS when the rules need one that is missing.
KN_ErrorClasses KN_Validate_Find_Error_Classes(const KN_Validation& validation);

// Makes the images and fills those of the known errors with what the area of interest selects. The
// classes are closed again. Throws KN_STATUS_NO_CLASSES for a graph without any.
void KN_Validate_Load(KN_Validation& validation, const int32_t* area,
                      const KN_ErrorClasses& error_classes);

// Tells the images through which open class the errors of a kind are reached; null for none.
void KN_Validate_Lend_Error_Class(const KN_Validation& validation, int32_t kind, KN_Class* cls);
