/*
 * Turns the run's selection into a program of statements in the work area. Text goes straight to
 * the parser and a named file line by line; where there is no such file, a default program takes
 * its place. A parsed program is then adjusted to the kind of run, and its use of values is
 * checked once so that evaluation need not. Printing comes last and shows the adjusted program.
 */
#include "ovproc/classify/selection.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <string>
#include <string_view>

#include "runtime/log.h"

namespace {

// False when there is no file of that name.
bool parse_file(const char* name, OvSelectionParser& parser) {
  // A name that is there but cannot be read goes on to the open and ends in OV_CODE_FILE, not in
  // the default program.
  std::error_code error;
  const auto found = std::filesystem::status(name, error);
  if (found.type() == std::filesystem::file_type::not_found || is_directory(found)) return false;
  std::ifstream file(name);
  std::string line;
  while (std::getline(file, line)) parser.parse(line);
  if (!file.is_open() || file.bad()) throw OV_CODE_FILE;
  return true;
}

// Whether every operation finds its operands and the values fit.
bool can_be_evaluated(const OvStatement* program) {
  // Counts the values as a stack would hold them: SEL SEL AND gives 1, 2, 1 and passes, while SEL
  // AND falls to 0 and fails. IDL and XDL leave the count as it is.
  int32_t values = 0;
  for (; program->operation != OV_END; ++program) {
    switch (program->operation) {
      case OV_SEL:
        if (++values > kSelectionValues) return false;
        break;
      case OV_AND:
      case OV_OR:
        if (--values < 1) return false;
        break;
      case OV_NOT:
        if (values < 1) return false;
    }
  }
  return true;
}

void print_layers(FILE* log, uint32_t mask) {
  if (!mask) return;
  if (mask == kAllLayers) {
    KN_Log_Print(log, " all\n");
    return;
  }
  for (int32_t layer = 1; layer <= kMaxLayers; ++layer) {
    if (mask & ov_layer_bit(layer)) KN_Log_Print(log, " %d", layer);
  }
  KN_Log_Print(log, "\n");
}

}  // namespace

void ov_classify_begin(OvWorkArea& work) {
  const bool logging = ov_logging(work);
  if (logging) {
    KN_Log_Print(work.log, "\n");
    KN_Log_Section(work.log, "CLASSIFICATION");
    KN_Log_Print(work.log, "\n");
  }
  ov_classify_load_program(work);
  if (logging) ov_classify_print_program(work);
}

void ov_classify_load_program(OvWorkArea& work) {
  OvParamBlock& params = *work.params;
  OvSelectionParser parser(work.program);
  if (ov_selection_is_text(params.selection)) {
    parser.parse(params.selection);
  } else if (!parse_file(params.selection, parser)) {
    if (ov_logging(work)) KN_Log_Print(KN_Log_Stream(), "  No external code file");
    parser.reset();
    if (params.code_is(OV_OP_LABEL_COVERAGE)) work.program[1] = {OV_IDL, 0, ov_layer_bit(2)};
    return;
  }
  parser.finish();
  // With a NOT, a place can be selected for what it lacks. The switch is made in the run's own
  // parameters, so it outlasts this call.
  if (params.pre_overlay_pass && std::ranges::count(work.program, OV_NOT, &OvStatement::operation))
    params.filtering = false;

  // Points have no sides to dissolve between, and the pre-overlay wants the boxes whole.
  if (params.current == OvKind::point || params.pre_overlay_pass) {
    for (OvStatement& statement : work.program) statement.idl_mask = statement.xdl_mask = 0;
  }
  if (!can_be_evaluated(work.program)) throw OV_CODE_FILE;
}

void ov_classify_print_program(const OvWorkArea& work) {
  static constexpr const char* kNames[] = {"",        "",      "  AND\n", "  OR\n",
                                           "  NOT\n", "  IDL", "  XDL"};
  KN_Log_Print(work.log, "  Classification Code\n");
  KN_Log_Print(work.log, "  ___________________\n");
  for (const OvStatement* at = work.program; at->operation != OV_END; ++at) {
    if (at->operation == OV_SEL) {
      KN_Log_Print(work.log, "  SEL %d\n", at->layer);
    } else {
      // AND, OR and NOT bring their own line end; IDL and XDL get theirs from print_layers, which
      // prints nothing for an empty mask.
      KN_Log_Print(work.log, "%s", kNames[at->operation]);
    }
    print_layers(work.log, at->idl_mask);
    print_layers(work.log, at->xdl_mask);
  }
}
