#pragma once

// The error features of a validation. The host says for each existing error which rule it breaks
// and between which features; the image numbers the errors, so that errors found again are told
// from new ones.

#include <map>
#include <vector>

#include "host/class_image.h"

// An error feature that the host had before the validation.
struct KN_LoadedError {
  int32_t records_before;  // records of the error geometry table before its own
  int32_t flag;            // the host's
  int32_t number;
  int64_t id, second_id;
  int32_t records = 0;  // of its own
  bool stays = false;   // it was found again
};

struct KN_ErrorKind {
  int32_t class_number = 0;            // of the error class
  KN_Class* cls = nullptr;             // not owned
  KN_TupleMap numbers;                 // what an error stands for, and its number
  std::vector<KN_LoadedError> loaded;  // by records_before
};

struct KN_RuleClasses {
  int32_t type, class1, class2;
};

// What the image of a validation has besides. The numbers of errors come from the identifier maps
// of the image's error kinds.
struct KN_ErrorImage {
  KN_ErrorKind kinds[3];  // areas, lines, points
  KN_IdMap area_geometries;
  std::map<int32_t, KN_RuleClasses> rules;  // by rule identifier
};

void KN_ClassImage_Init_Error_Maps(KN_ClassImage& image);

// What an existing error feature stands for, and the host's flag. Throws KN_STATUS_NO_ERROR_INFO
// when the host cannot say, and KN_STATUS_ERROR_RULE for a rule that is not above 0.
KN_Tuple KN_ClassImage_Ask_Error_Info(const KN_ClassImage& image, const KN_Feature& feature,
                                      int32_t kind, int32_t& flag);

// Adds such a feature and gives the number of its error. Throws the same, and what the checks below
// throw.
int32_t KN_ClassImage_Add_Error_Feature(KN_ClassImage& image, const KN_Feature& feature,
                                        int32_t kind, double weight, int32_t xy_rank);

// Whether an error fits its rule; anything does while there are no rules. Class and identifier are
// 0 for a side that the rule does not have. KN_STATUS_NO_SUCH_RULE for an unknown rule,
// KN_STATUS_ERROR_CLASSES_REVERSED and KN_STATUS_ERROR_CLASSES for classes that are not the rule's,
// KN_STATUS_ERROR_PAIR for a pair within one class that names the larger identifier first.
void KN_ClassImage_Check_Error_Pair(const KN_ErrorImage& errors, const KN_Tuple& error);
void KN_ClassImage_Check_Rule_Classes(const KN_ErrorImage& errors, int32_t rule, int32_t class1,
                                      int32_t class2);
