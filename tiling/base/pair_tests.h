#pragma once

// Small runs without tolerance that answer a question about two geometry records of a class image.
// A record is named by its number less 1. The image's tables are finished and lie in its context's
// current channel cache. Throw KN_STATUS_NO_REQUEST_MEMORY and {3, status of the processor}.

#include "host/class_image.h"

// Whether a feature's first part runs along the whole of a recorded error and nowhere else. The
// feature is appended to the table of such errors, and stays there.
bool KN_Validate_Test_Line_Error_Coincides(const KN_Feature& feature, KN_ClassImage& image,
                                           int32_t error);
bool KN_Validate_Test_Area_Error_Coincides(const KN_Feature& feature, KN_ClassImage& image,
                                           int32_t error);
