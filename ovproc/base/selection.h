#pragma once

// The selection expression of a run: a small postfix program over its layers, such as
// "{SEL 1; SEL 2; OR}".
//
//   SEL n           whether the place belongs to layer n
//   AND, OR, NOT    combine what stands before them
//   IDL n m ... A   dissolves segments of these layers (A: of all) that lie inside the selection
//   XDL n m ... A   dissolves those that bound it

#include <cstdint>
#include <string_view>

enum OvOperation : int32_t {
  OV_SEL = 1,
  OV_AND = 2,
  OV_OR = 3,
  OV_NOT = 4,
  OV_IDL = 5,
  OV_XDL = 6,
  OV_END = -1,
};

struct OvStatement {
  int32_t operation;
  int32_t layer = 0;
  uint32_t idl_mask = 0, xdl_mask = 0;

  bool operator==(const OvStatement&) const = default;
};
constexpr int32_t kStatements = 200;  // with the end marker
constexpr uint32_t kAllLayers = 0xFFFFFFFF;

// Else the request names a file that holds it.
constexpr bool ov_selection_is_text(std::string_view selection) {
  return selection.find('{') != selection.npos;
}

// Compiles a text into a program that has room for kStatements, line by line. Throws
// OV_TOO_MANY_STATEMENTS, OV_NO_STATEMENT and OV_NO_SUCH_LAYER for a text that is no program.
class OvSelectionParser {
 public:
  explicit OvSelectionParser(OvStatement* program) : program_(program) { reset(); }

  void reset();  // the program is "{SEL 1}" then
  void parse(std::string_view line);
  void finish() { program_[count_] = {OV_END}; }

 private:
  void add_statement(std::string_view word);
  void add_argument(std::string_view argument);
  OvStatement& last() { return program_[count_ - 1]; }

  OvStatement* const program_;
  int32_t count_ = 0;
};
