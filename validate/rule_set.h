#pragma once

// The rules of one validation, and what follows from their types. The set is filled once and only
// read from then on.

#include <algorithm>
#include <span>
#include <vector>

#include "glenvor/validate.h"
#include "host/id_map.h"

// What rules ask of a validation.
enum KN_RuleNeed : uint32_t {
  // They can find such errors.
  KN_NEEDS_AREA_ERRORS = 1,
  KN_NEEDS_LINE_ERRORS = 2,
  KN_NEEDS_POINT_ERRORS = 4,

  // Their errors are whole areas, which the area of interest does not cut.
  KN_NEEDS_WHOLE_AREAS = 8,

  // They are checked in a step after the integration: of lines and outlines, of points, or of lines
  // in areas, whose errors are lines too.
  KN_NEEDS_STEP_1 = 16,
  KN_NEEDS_STEP_2 = 32,
  KN_NEEDS_STEP_3 = 64,

  // Step 1 has to write points.
  KN_NEEDS_STEP_1_POINTS = 128,
};

// Of one type. Throws KN_STATUS_RULE_TYPE for a number that is none.
uint32_t KN_Rule_Needs(int32_t type);

struct KN_RuleRecord : KN_RuleInstance {
  bool is_implied = false;  // by a rule of the host, whose identifier it has

  bool matches1(const KN_IdEntry& feature) const {
    return feature.class_number == class1 && (!uses_subtype1 || feature.part == subtype1);
  }
  bool matches2(const KN_IdEntry& feature) const {
    return feature.class_number == class2 && (!uses_subtype2 || feature.part == subtype2);
  }
};

using KN_Rules = std::span<const KN_RuleRecord* const>;

struct KN_RuleSet {
  std::vector<KN_RuleRecord> rules;  // by type, class 1 and class 2; of equals the later first
  uint32_t needs = 0;                // of all together

  // By class number less 1: the rules that name the class, in their order, and a bit (1 << step)
  // for each step that reads the class.
  std::vector<std::vector<const KN_RuleRecord*>> by_class;
  std::vector<int32_t> class_flags;

  std::vector<int32_t> types;           // of `rules`, each once
  std::vector<int32_t> of_whole_areas;  // the identifiers of such rules, ascending

  KN_RuleSet() = default;
  KN_RuleSet(const KN_RuleSet&) = delete;

  bool has(int32_t type) const { return std::ranges::binary_search(types, type); }

  // The rules of a type that name a class of the graph on either side.
  KN_Rules of(int32_t class_number, int32_t type) const {
    return std::ranges::equal_range(by_class[class_number - 1], type, {}, &KN_RuleInstance::type);
  }
};

// Fills an empty set with the host's rules and those that they imply, for a graph of so many
// classes. Throws KN_STATUS_RULE_CLASS, KN_STATUS_RULE_TYPE, KN_STATUS_RULE_TWO_CLASSES,
// KN_STATUS_RULE_ID and KN_STATUS_RULE_TWO_SUBTYPES.
void KN_Validate_Register_Rules(KN_RuleSet& set, KN_RuleInstance* const* rules, int32_t classes);

// A rule about whole areas has to see all of them, and the points in them, also beyond the area of
// interest.
enum class KN_ClassRole { container, contained, other };
KN_ClassRole KN_RuleSet_Class_Role(const KN_RuleSet& set, int32_t class_number);
