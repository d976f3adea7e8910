#include "ovproc/base/selection.h"

#include <algorithm>
#include <charconv>

#include "ovproc/base/param_block.h"

namespace {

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

// Passes over what begins with a control character; empty at the end.
std::string_view take_token(std::string_view& line) {
  constexpr std::string_view kBlanks = " {}";
  std::string_view token;
  do {
    line.remove_prefix(std::min(line.find_first_not_of(kBlanks), line.size()));
    token = line.substr(0, line.find_first_of(kBlanks));
    line.remove_prefix(token.size());
  } while (!token.empty() && !(token[0] > ' ' && token[0] <= '~'));
  return token;
}

}  // namespace

void OvSelectionParser::reset() {
  std::fill_n(program_, kStatements, OvStatement{OV_END});
  program_[0] = {OV_SEL, 1};
  count_ = 0;
}

// A statement ends with its line, or at a ";" that stands alone or behind its last token. The
// first token of a line, and one that follows a lone ";", may have a ";" without ending there.
void OvSelectionParser::parse(std::string_view line) {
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

void OvSelectionParser::add_statement(std::string_view word) {
  const int32_t operation = operation_of(word);
  if (operation == OV_END) throw OV_NO_STATEMENT;
  const bool dissolves = operation == OV_IDL || operation == OV_XDL;
  if (dissolves && count_ > 0 && last().operation == operation) return;  // adds to its layers
  if (count_ == kStatements - 1) throw OV_TOO_MANY_STATEMENTS;
  ++count_;
  last().operation = operation;
  last().idl_mask = last().xdl_mask = 0;
}

void OvSelectionParser::add_argument(std::string_view argument) {
  OvStatement& statement = last();
  if (statement.operation == OV_IDL) return add_layers(statement.idl_mask, argument);
  if (statement.operation == OV_XDL) return add_layers(statement.xdl_mask, argument);
  const bool selects = statement.operation == OV_SEL;
  statement.layer = selects ? layer_of(argument) : 0;
  if (selects && !statement.layer) throw OV_NO_SUCH_LAYER;
}
