/*
 * Numbers the errors of a validation, keeps their geometry, and makes the runs and writers that
 * find them. KN_Validate_Error puts an error into a fixed form, by which KN_Validate_Add_Error
 * finds it again or enters it in the known image. The number it answers is the one under which
 * KN_Validate_Keep_Error stores geometry in the found image. New area and line errors count
 * towards a limit in the context that all steps share.
 */
#include "validate/validation.h"

#include <utility>

#include "request/runs.h"
#include "request/shape_builder.h"

namespace {

// Tests before it counts: with a limit of 3 the fourth error throws, and the tally stays at 3.
// Without a limit it still counts.
void count_error(KN_ContextValidation& tally) {
  if (tally.error_limit != KN_NO_ERROR_LIMIT && tally.errors >= tally.error_limit)
    throw KN_STATUS_ERROR_LIMIT;
  ++tally.errors;
}

}  // namespace

KN_Tuple KN_Validate_Error(int32_t rule, const KN_IdEntry* a, const KN_IdEntry* b) {
  KN_Tuple error{rule, a ? a->class_number : 0, a ? a->id : 0, b ? b->class_number : 0,
                 b ? b->id : 0};
  // Features 9 and 4 of one class become 4 and 9, so an error met from either side is the same
  // tuple and gets one number.
  if (error.class_a == error.class_b && error.fid_a > error.fid_b)
    std::swap(error.fid_a, error.fid_b);
  return error;
}

// The error that passes the limit is entered all the same, so that the report shows it.
int32_t KN_Validate_Add_Error(KN_ClassImage& known, int32_t kind, const KN_Tuple& error) {
  KN_ErrorKind& errors = KN_Errors_Of(known, kind);
  KN_Tuple entered = error;
  // Fills in the number if the error is there. A known error thus does not count towards the limit
  // again.
  if (KN_TupleMap_Find(errors.numbers, error, entered.number)) return entered.number;
  // Checked before anything is entered, so a refused error leaves no trace in the image.
  KN_ClassImage_Check_Rule_Classes(*known.errors, error.rule, error.class_a, error.class_b);
  entered.number = KN_IdMap_Add_Record(known.kind(kind).ids, errors.class_number);
  KN_TupleMap_Insert(errors.numbers, entered);
  if (kind != KN_FTYPE_POINT_ERROR) count_error(known.context->validation);
  return entered.number;
}

const KN_Tuple& KN_Validate_Find_Error(const KN_ClassImage& known, int32_t kind, int32_t number,
                                       KN_STATUS absent) {
  const KN_Tuple* error = SkipList_Find_Id(KN_Errors_Of(known, kind).numbers.numbers, number);
  if (!error) throw absent;
  return *error;
}

int32_t KN_Validate_Add_Error_Area(KN_ClassImage& known, int32_t error) {
  return KN_IdMap_Add(
      known.kind(KN_FTYPE_AREA).ids,
      {.class_number = KN_Errors_Of(known, KN_FTYPE_AREA_ERROR).class_number, .id = error});
}

void KN_Validate_Make_Error(KN_ResultWriter& writer, KN_SHAPE_KIND kind) {
  KN_ResultWriter_Make_Shape(writer, kind, false, false, false);
  KN_ResultWriter_Copy_Segment_Parentage(writer);
}

void KN_Validate_Keep_Error(KN_ResultWriter& writer, KN_ClassImage& found, int32_t kind,
                            int32_t number) {
  // Error kinds run parallel to feature kinds: 10 becomes KN_FTYPE_AREA, 11 the kind after it.
  KN_Validate_Make_Error(writer, KN_Shape_Kind_Of(kind - KN_FTYPE_AREA_ERROR + KN_FTYPE_AREA));
  KN_ClassImage_Add_Error(found, kind, number, writer.feature, 1);
  // Must follow the line above, which still reads the writer's feature.
  KN_ResultWriter_Release_Feature(writer);
}

KN_BlockPtr<KN_OverlayRequest> KN_Validate_Run(
    const char* name, KN_Setup setup, const KN_SetupInput& input,
    const std::function<void(OverlayControlData&)>& adjust) {
  // The run takes its context from the first image, so the input needs at least one.
  auto request = KN_New_Request(*input.images[0]->context);
  KN_Request_Setup(*request, setup, input);
  // Between set-up and run: earlier, the set-up would overwrite the changes; later, they would
  // have no effect.
  if (adjust) adjust(request->control);
  KN_Check(KN_Request_Run_Validate_Step(*request, name));
  return request;
}

KN_BlockPtr<KN_ResultWriter> KN_Validate_New_Writer(KN_OverlayRequest& request,
                                                    const KN_ErrorImages& images) {
  auto writer = KN_New_Writer(request, *images.known, images.found.get());
  writer->methods = {KN_ADJUST_MAXIMUM, KN_ADJUST_MAXIMUM, KN_ADJUST_MAXIMUM};
  return writer;
}
