/*
 * Takes the error features that a host already has into the image of a validation. The host is
 * asked which rule and features each one concerns, and that tuple decides whether it shares a
 * known number or is checked and gets a new one. Its shape then goes into the geometry table of
 * its kind. The error maps must be set up before the first feature is added, and the rule checks
 * pass everything while no rules are loaded.
 */
#include "host/error_features.h"

#include "glenvor/host_data.h"
#include "host/shape_converters.h"

namespace {

// Rules whose errors may name any classes.
constexpr int32_t kAnyClassesRules[] = {6, 16};

}  // namespace

KN_Tuple KN_ClassImage_Ask_Error_Info(const KN_ClassImage& image, const KN_Feature& feature,
                                      int32_t kind, int32_t& flag) {
  // Needs the error maps and one of the three error kinds, as the difference is used as an index
  // unchecked.
  KN_Class* const cls = image.errors->kinds[kind - KN_FTYPE_AREA_ERROR].cls;
  KN_Tuple key{};
  const KN_Status status =
      KN_ErrorInfo_Get(image.context, cls, feature.id, feature.second_id, &key.rule, &key.class_a,
                       &key.fid_a, &key.class_b, &key.fid_b, &flag);
  if (!status.ok()) throw KN_STATUS_NO_ERROR_INFO;
  if (key.rule <= 0) throw KN_STATUS_ERROR_RULE;
  return key;
}

void KN_ClassImage_Init_Error_Maps(KN_ClassImage& image) {
  image.errors = std::make_unique<KN_ErrorImage>();
}

int32_t KN_ClassImage_Add_Error_Feature(KN_ClassImage& image, const KN_Feature& feature,
                                        int32_t kind, double weight, int32_t xy_rank) {
  if (!image.errors) throw KN_STATUS_NO_ERROR_INFO;
  KN_ErrorImage& errors = *image.errors;
  KN_ErrorKind& own = errors.kinds[kind - KN_FTYPE_AREA_ERROR];
  KN_ImageKind& tables = image.kind(kind);
  int32_t flag = 0;
  KN_Tuple key = KN_ClassImage_Ask_Error_Info(image, feature, kind, flag);

  KN_IdEntry entry{.class_number = own.class_number,
                   .id = feature.id,
                   .second_id = feature.second_id,
                   .part = feature.part,
                   .first_record = tables.geometry.records + 1};
  if (kind == KN_FTYPE_AREA_ERROR)
    KN_IdMap_Add(errors.area_geometries, entry);
  else
    entry.mode = key.rule;

  // Features with an equal tuple share one number. The check precedes both insertions, so an error
  // that fails it is never numbered.
  if (!KN_TupleMap_Find(own.numbers, key, key.number)) {
    KN_ClassImage_Check_Error_Pair(errors, key);
    key.number = KN_IdMap_Add(tables.ids, entry);
    KN_TupleMap_Insert(own.numbers, key);
  }
  KN_LoadedError& loaded = own.loaded.emplace_back(
      KN_LoadedError{tables.geometry.records, flag, key.number, feature.id, feature.second_id});

  const KN_RecordSource source{key.number, weight, xy_rank, {}};
  if (kind == KN_FTYPE_POINT_ERROR)
    KN_ClassImage_Convert_Points(image, tables.geometry, feature.shape, source);
  else
    KN_ClassImage_Convert_Arcs(image, tables.geometry, feature.shape, feature.parentage, source);
  // With 7 records before the conversion and 10 after it, the feature has 3, the first being
  // record 8.
  loaded.records = tables.geometry.records - loaded.records_before;
  return key.number;
}

void KN_ClassImage_Check_Error_Pair(const KN_ErrorImage& errors, const KN_Tuple& error) {
  if (errors.rules.empty()) return;
  // Within one class, 5 and 9 pass, 9 and 5 do not, and equal identifiers pass.
  if (error.class_a == error.class_b && error.fid_a > error.fid_b) throw KN_STATUS_ERROR_PAIR;
  KN_ClassImage_Check_Rule_Classes(errors, error.rule, error.class_a, error.class_b);
}

void KN_ClassImage_Check_Rule_Classes(const KN_ErrorImage& errors, int32_t rule, int32_t class1,
                                      int32_t class2) {
  if (errors.rules.empty()) return;
  const auto found = errors.rules.find(rule);
  if (found == errors.rules.end()) throw KN_STATUS_NO_SUCH_RULE;
  const KN_RuleClasses& classes = found->second;
  for (const int32_t type : kAnyClassesRules)
    if (classes.type == type) return;

  // 0 stands for a side that the error does not have.
  const bool fits1 = class1 == 0 || class1 == classes.class1;
  const bool fits2 = class2 == 0 || class2 == classes.class2;
  // For a rule on classes 3 and 5, the pairs 3 and 5, 3 and 0, and 0 and 5 fit. An error without
  // classes fits only a rule whose first class is 0.
  if (class1 || class2 ? fits1 && fits2 : classes.class1 == 0) return;
  // For the same rule, 5 and 3 or 0 and 3 count as reversed, but 4 and 3 do not.
  const bool reversed =
      class2 == classes.class1 && (class1 == classes.class2 || !class1 || !class2);
  throw reversed ? KN_STATUS_ERROR_CLASSES_REVERSED : KN_STATUS_ERROR_CLASSES;
}
