#pragma once

// What the steps of one validation share. Failures are thrown.
//
// An error is a rule and one or two features. It gets a number when it is loaded or first found,
// and keeps it through all runs. Its geometry from before the validation lies under that number in
// one class image, what is found now in another; merge_errors.h brings the two together.

#include "host/error_features.h"
#include "operations/frame.h"
#include "validate/rule_set.h"

struct KN_ErrorImages {
  KN_BlockPtr<KN_ClassImage> known;  // numbers the errors, and holds those that the host had
  KN_BlockPtr<KN_ClassImage> found;  // the geometry found now, and a window as its only area

  // The known features once more, but for those of which the window certainly leaves nothing. In a
  // run with the found errors they would only pull these out of place.
  KN_BlockPtr<KN_ClassImage> lasting;
};

struct KN_Validation {
  KN_Graph& graph;
  KN_Context& context;
  KN_RuleSet rules{};

  // Errors that are cut to the area of interest, which is their window. The image of the known ones
  // holds the graph's features too.
  KN_ErrorImages cut{};

  // Errors that are whole areas, with a frame around all as window. Null without such rules.
  KN_ErrorImages whole{};

  KN_ClassImage& features() const { return *cut.known; }
};

inline KN_ErrorKind& KN_Errors_Of(const KN_ClassImage& image, int32_t kind) {
  return image.errors->kinds[kind - KN_FTYPE_AREA_ERROR];
}

// An error with the smaller identifier first where both features are of one class. Null stands for
// a side that it does not have.
KN_Tuple KN_Validate_Error(int32_t rule, const KN_IdEntry* a, const KN_IdEntry* b = nullptr);

// The number of an error of a kind (10 to 12), which is entered in the image if it is new. Throws
// KN_STATUS_ERROR_LIMIT for an area or line error beyond the context's limit, and what
// KN_ClassImage_Check_Rule_Classes throws.
int32_t KN_Validate_Add_Error(KN_ClassImage& known, int32_t kind, const KN_Tuple& error);

// The same backwards. Throws `absent` for a number that no error has.
const KN_Tuple& KN_Validate_Find_Error(const KN_ClassImage& known, int32_t kind, int32_t number,
                                       KN_STATUS absent);

// A run builds regions for areas only. So an area error is entered among the image's areas too, as
// a feature of the error class whose identifier is the error's number. Answers its number there.
int32_t KN_Validate_Add_Error_Area(KN_ClassImage& known, int32_t error);

// Makes a shape without Z, M and identifiers of what the writer has assembled, for an error of a
// kind. The second form adds it to the geometry found under that number, and releases it.
void KN_Validate_Make_Error(KN_ResultWriter& writer, KN_SHAPE_KIND kind);
void KN_Validate_Keep_Error(KN_ResultWriter& writer, KN_ClassImage& found, int32_t kind,
                            int32_t number);

// Makes a run that the log knows by a name. `adjust` may change what the set-up has described.
KN_BlockPtr<KN_OverlayRequest> KN_Validate_Run(
    const char* name, KN_Setup setup, const KN_SetupInput& input,
    const std::function<void(OverlayControlData&)>& adjust = {});

// A writer of errors. They have no values at their vertices, so its methods ask nothing of sources.
KN_BlockPtr<KN_ResultWriter> KN_Validate_New_Writer(KN_OverlayRequest& request,
                                                    const KN_ErrorImages& images);
