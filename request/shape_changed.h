#pragma once

#include "request/result_writer.h"

// Whether the output feature differs from the host's feature as it was loaded: in its geometry on
// the run's grid or, unless they are left out, in its parentage. Writers that update in place pass
// over the others. Shape and parentage of the output feature must be there; the assembly is lost.
//
// The number is that of the feature in the image, which holds the class's features. Throws
// KN_STATUS_NO_SUCH_FEATURE for an unknown feature, KN_STATUS_IMAGE_RECORD when its records cannot
// be read, KN_STATUS_IMAGE_VALUES when they hold values for too many vertices, and what the host
// answers when it is asked whether to go on.
bool KN_ResultWriter_Shape_Changed(KN_ResultWriter& writer, KN_Class& cls, int32_t number,
                                   const KN_ClassImage& image, bool compares_parentage = true);
