#include "validate/report.h"

#include <cinttypes>
#include <cstdio>
#include <ostream>
#include <string>

#include "host/graph.h"
#include "runtime/log.h"

namespace {

constexpr char kRule[] = "-----------------------------------------\n";
constexpr int32_t kMostRows = 100;  // of one list

struct List {
  const char* title;
  KN_ErrorImages KN_Validation::*images;
  KN_FTYPE kind;
  uint32_t need;  // of the rules that have it
};

constexpr List kLists[] = {
    {"Areas", &KN_Validation::cut, KN_FTYPE_AREA_ERROR, KN_NEEDS_AREA_ERRORS},
    {"Lines", &KN_Validation::cut, KN_FTYPE_LINE_ERROR, KN_NEEDS_LINE_ERRORS},
    {"Points", &KN_Validation::cut, KN_FTYPE_POINT_ERROR, KN_NEEDS_POINT_ERRORS},
    {"Areas", &KN_Validation::whole, KN_FTYPE_AREA_ERROR, KN_NEEDS_AREA_ERRORS},
};

// Gives each error of a rule to visit(row, error), from row 1 on, and answers how many there are.
template <class Visit>
int32_t each_error(const KN_Validation& validation, const List& list, int32_t rule, Visit visit) {
  const KN_ClassImage* image = (validation.*list.images).known.get();
  if (!image) return 0;
  auto& errors = KN_Errors_Of(*image, list.kind).numbers.keys;
  int32_t rows = 0;
  for (const KN_Tuple* error = SkipList_Find_Id(errors, rule); error && error->rule == rule;
       error = errors.after(error))
    visit(++rows, *error);
  return rows;
}

std::string side(const KN_Validation& validation, int32_t which, int32_t class_number,
                 int32_t uses_subtype, int32_t subtype) {
  std::string text = "Class " + std::to_string(which) + ": ";
  text += KN_Text(KN_Graph_Class_Entry(validation.graph, class_number)->name);
  if (uses_subtype) text += "\nSubtype: " + std::to_string(subtype);
  return text + "\n";
}

std::string list_of(const KN_Validation& validation, const List& list, int32_t rule) {
  std::string text;
  each_error(validation, list, rule, [&](int32_t row, const KN_Tuple& error) {
    if (row > kMostRows) return;
    if (row == 1)
      text = text + "\n" + kRule + list.title + "\n" + kRule +
             "   No.        Feature 1       Feature 2\n"
             "---------   -------------   -------------\n";
    char line[64];
    std::snprintf(line, sizeof line, "%9d   %" PRId64 "   %" PRId64 "\n", row, error.fid_a,
                  error.fid_b);
    text += line;
  });
  return text;
}

std::string section_of(const KN_Validation& validation, const KN_RuleRecord& rule) {
  int32_t total = 0;
  std::string lists;
  for (const List& list : kLists) {
    total += each_error(validation, list, rule.id, [](int32_t, const KN_Tuple&) {});
    if (KN_Rule_Needs(rule.type) & list.need) lists += list_of(validation, list, rule.id);
  }
  return "\nRule : " + std::to_string(rule.type) + "\n" +
         side(validation, 1, rule.class1, rule.uses_subtype1, rule.subtype1) +
         side(validation, 2, rule.class2, rule.uses_subtype2, rule.subtype2) +
         "Total (multi-part) errors: " + std::to_string(total) + "\n" + lists + kRule;
}

std::string report_of(const KN_Validation& validation) {
  if (validation.rules.rules.empty()) return {};
  std::string text =
      "\n======================\n"
      "Error Parentage Report\n"
      "======================\n";
  if (validation.context.validation.errors == 0) return text + "No new errors were generated\n";
  for (const KN_RuleRecord& rule : validation.rules.rules)
    if (!rule.is_implied) text += section_of(validation, rule);
  return text;
}

bool has_limit(const KN_Validation& validation) {
  return validation.context.validation.error_limit != KN_NO_ERROR_LIMIT;
}

}  // namespace

void KN_Validate_Error_Parentage_Report(const KN_Validation& validation) {
  if (has_limit(validation)) KN_Log_Print(KN_Log_Stream(), "%s", report_of(validation).c_str());
}

// The numbers are made here, so that the stream's format and locale do not count.
void KN_Validate_Error_Parentage_Report_Stream(std::ostream& stream,
                                               const KN_Validation& validation) {
  if (!has_limit(validation)) return;
  constexpr char kBar[] = "======================================================\n";
  const KN_ContextValidation& limits = validation.context.validation;
  stream << kBar << "The validate process has been terminated because there\n"
         << "are more than " << std::to_string(limits.error_limit)
         << " (multi-part) errors. The following\n"
         << "report summarizes the parentage for these errors by \n"
         << "rule, and lists the first " << std::to_string(kMostRows)
         << " (or less) for each rule.\n"
         << kBar << std::flush;
  stream << report_of(validation) << std::flush;
}
