#include "ovproc/classify/selection.h"

#include <algorithm>
#include <charconv>
#include <fstream>
#include <string>
#include <string_view>

#include "runtime/log.h"

namespace {

constexpr uint32_t kAllLayers = 0xFFFFFFFF;

void set_default_program(OvWorkArea& work) {
  OvStatement* program = work.program;
  std::fill_n(program, kStatements, OvStatement{OV_END, 0, 0, 0});
  program[0] = {OV_SEL, 1, 0, 0};
  if (work.params->code_is(OV_OP_LABEL_COVERAGE)) program[1] = {OV_IDL, 0, ov_layer_bit(2), 0};
}

// The first letter of a word says all.
int32_t operation_of(std::string_view word) {
  switch (word[0]) {
    case 'S':
      return OV_SEL;
    case 'A':
      return OV_AND;
    case 'O':
      return OV_OR;
    case 'N':
      return OV_NOT;
    case 'I':
      return OV_IDL;
    case 'X':
      return OV_XDL;
  }
  return OV_END;
}

// 0 where the text names none.
int32_t layer_of(std::string_view argument) {
  uint32_t number = 0;
  std::from_chars(argument.data(), argument.data() + argument.size(), number);
  return number <= kMaxLayers ? static_cast<int32_t>(number) : 0;
}

void add_layers(uint32_t& mask, std::string_view argument) {
  const int32_t layer = layer_of(argument);
  if (!layer && argument[0] != 'A') throw OV_NO_SUCH_LAYER;
  mask |= layer ? ov_layer_bit(layer) : kAllLayers;
}

// Compiles a text, line by line.
class Parser {
 public:
  explicit Parser(OvWorkArea& work) : work_(work) {}

  // A statement ends with its line, or at a ";" that stands alone or behind its last token. The
  // first token of a line, and one that follows a lone ";", may have a ";" without ending there.
  void parse(std::string_view line) {
    bool starts = true, may_end = false;
    for (std::string_view token; !(token = take_token(line)).empty();) {
      if (may_end && token[0] == ';') {
        starts = true;
        may_end = false;
        continue;
      }
      if (starts)
        add_statement(token);
      else
        add_argument(token);
      starts = may_end && token.find(';') != token.npos;
      may_end = true;
    }
  }

  void finish() { work_.program[count_] = {OV_END, 0, 0, 0}; }

 private:
  // Passes over what begins with a control character; empty at the end.
  static std::string_view take_token(std::string_view& line) {
    constexpr std::string_view kBlanks = " {}";
    std::string_view token;
    do {
      line.remove_prefix(std::min(line.find_first_not_of(kBlanks), line.size()));
      token = line.substr(0, line.find_first_of(kBlanks));
      line.remove_prefix(token.size());
    } while (!token.empty() && !(token[0] > ' ' && token[0] <= '~'));
    return token;
  }

  void add_statement(std::string_view word) {
    const int32_t operation = operation_of(word);
    if (operation == OV_END) throw OV_NO_STATEMENT;
    const bool dissolves = operation == OV_IDL || operation == OV_XDL;
    if (dissolves && count_ > 0 && last().operation == operation) return;  // adds to its layers
    if (count_ == kStatements - 1) throw OV_TOO_MANY_STATEMENTS;
    ++count_;
    last().operation = operation;
    last().idl_mask = last().xdl_mask = 0;
    if (operation == OV_NOT && work_.params->pre_overlay_pass) work_.params->filtering = false;
  }

  void add_argument(std::string_view argument) {
    OvStatement& statement = last();
    if (statement.operation == OV_IDL) return add_layers(statement.idl_mask, argument);
    if (statement.operation == OV_XDL) return add_layers(statement.xdl_mask, argument);
    const bool selects = statement.operation == OV_SEL;
    statement.layer = selects ? layer_of(argument) : 0;
    if (selects && !statement.layer) throw OV_NO_SUCH_LAYER;
  }

  OvStatement& last() { return work_.program[count_ - 1]; }

  OvWorkArea& work_;
  int32_t count_ = 0;
};

// False when there is no file of that name to read.
bool parse_file(const char* name, Parser& parser) {
  std::ifstream file(name);
  std::string line;
  while (std::getline(file, line)) parser.parse(line);
  return file.is_open() && !file.bad();
}

// Whether every operation finds its operands and the values fit.
bool can_be_evaluated(const OvStatement* program) {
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
  const OvParamBlock& params = *work.params;
  const std::string_view text = params.selection;
  set_default_program(work);
  Parser parser(work);
  if (text.find('{') != text.npos) {
    parser.parse(text);
  } else if (!parse_file(params.selection, parser)) {
    if (ov_logging(work)) KN_Log_Print(KN_Log_Stream(), "  No external code file");
    set_default_program(work);
    return;
  }
  parser.finish();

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
      KN_Log_Print(work.log, "%s", kNames[at->operation]);
    }
    print_layers(work.log, at->idl_mask);
    print_layers(work.log, at->xdl_mask);
  }
}
