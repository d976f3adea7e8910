#include "ovproc/output/text_tables.h"

#include <algorithm>
#include <charconv>
#include <cinttypes>
#include <string>
#include <utility>

#include "ovproc/output/output_state.h"
#include "runtime/log.h"

namespace {

struct TableKind {
  const char* suffix;
  bool OvSinkPlan::*on;
  OvprocStatEnum failure;
  const char* columns;  // null: they depend on the result
};

constexpr TableKind kTables[kTextTables] = {
    {".cx", &OvSinkPlan::cx, OV_TABLE_CX, "Chain, Left, Right, X, Y"},
    {".pc", &OvSinkPlan::pc, OV_TABLE_PC, "Polygon, Ring, Chain"},
    {".px", &OvSinkPlan::px, OV_TABLE_PX, "Polygon, Ring, Chain, Adjacent_Polygon, X, Y"},
    {".ct", &OvSinkPlan::ct, OV_TABLE_CT,
     "Chain, Left_Polygon, Right_Polygon, Start_Node, End_Node"},
    {".par", &OvSinkPlan::par, OV_TABLE_PARENTAGE, nullptr},
    {".lpr", &OvSinkPlan::lpr, OV_TABLE_PARENTAGE, "Chain, Layer, Old_Chain"},
    {".npr", &OvSinkPlan::npr, OV_TABLE_PARENTAGE, "Node, Layer, Old_Node"},
};

const char* parentage_columns(const OvWorkArea& work, OvKind kind) {
  if (kind == OvKind::line) return "Chain, Layer, Left_Old_Polygon, Right_Old_Polygon";
  if (kind == OvKind::area)
    return ov_output_plan(work).region_references ? "Layer, Old_Polygon, New_Polygon"
                                                  : "Polygon, Layer, Old_Polygon";
  return work.params->code_is(OV_OP_LABEL_COVERAGE)
             ? "New_MultiSet, New_Point_In_MultiSet, Layer, New_Polygon"
             : "New_MultiSet, New_Point_In_MultiSet, Layer, Old_Polygon";
}

FILE* open_file(OvWorkArea& work, OvTable table) {
  return ov_output_state(work).tables.files[static_cast<int32_t>(table)];
}

// Takes what a draft answers: null, or the suffix of a table that it could not keep.
void check_draft(const char* refused) {
  if (refused) throw std::ranges::find(kTables, refused, &TableKind::suffix)->failure;
}

}  // namespace

void ov_tables_open(OvWorkArea& work, OvKind kind, std::initializer_list<OvTable> tables) {
  OvOutputState& state = ov_output_state(work);
  const OvParamBlock& params = *work.params;
  // Points that come after polygons under the same root must not replace the polygons' tables.
  const bool follows = kind == OvKind::point && params.markers.points_after_areas;
  const std::string root = params.output_root + std::string(follows ? "_p" : "");
  Draft* draft = nullptr;
  for (const OvTable table : tables) {
    const TableKind& described = kTables[static_cast<int32_t>(table)];
    if (!(state.plan.*described.on)) continue;
    const std::string name = root + described.suffix;
    if (ov_output_keeps(params, name)) throw described.failure;
    if (!draft) {
      draft = &state.tables.drafts.emplace_back();
      if (!draft->begin(root)) throw described.failure;
    }
    FILE*& file = state.tables.files[static_cast<int32_t>(table)];
    file = std::fopen(draft->add(described.suffix).c_str(), "we");
    if (!file) throw described.failure;
    if (ov_logging(work))
      KN_Log_Print(work.log, "  %s, schema: %s\n", name.c_str(),
                   described.columns ? described.columns : parentage_columns(work, kind));
  }
}

void ov_tables_close(OvWorkArea& work) {
  OvAttempts closing;
  for (int32_t table = 0; table < kTextTables; ++table) {
    FILE* const file = std::exchange(ov_output_state(work).tables.files[table], nullptr);
    if (!file) continue;
    const bool failed = std::ferror(file);
    closing.take([&] {
      if (std::fclose(file) || failed) throw kTables[table].failure;
    });
  }
  closing.conclude();
}

void ov_tables_save(OvWorkArea& work) {
  for (const Draft& draft : ov_output_state(work).tables.drafts) check_draft(draft.save());
}

void ov_tables_put_in_place(OvWorkArea& work) {
  for (Draft& draft : ov_output_state(work).tables.drafts) check_draft(draft.put_in_place());
}

void ov_tables_abandon(OvWorkArea& work) {
  OvAttempts closing;
  closing.take([&] { ov_tables_close(work); });
  ov_output_state(work).tables.drafts.clear();
}

void ov_table_cx(OvWorkArea& work, const OvChainRow& chain, const OvVertex& vertex) {
  FILE* file = open_file(work, OvTable::cx);
  if (!file) return;
  char weight[64];
  *std::to_chars(weight, weight + sizeof weight - 1, vertex.weight, std::chars_format::fixed, 6)
       .ptr = 0;
  std::fprintf(file, "%9d%9d%9d%12" PRId64 "%12" PRId64 "%12s%5d\n", chain.chain, chain.left,
               chain.right, vertex.at.x, vertex.at.y, weight, vertex.uses);
  ++ov_table_rows(work);
}

void ov_table_pc(OvWorkArea& work, int32_t polygon, int32_t ring, int32_t chain, int32_t start_node,
                 int32_t end_node) {
  FILE* file = open_file(work, OvTable::pc);
  if (!file) return;
  std::fprintf(file, "%9d%9d%9d%9d%9d\n", polygon, ring, chain, start_node, end_node);
  ++ov_table_rows(work);
}

void ov_table_px(OvWorkArea& work, int32_t polygon, int32_t ring, int32_t chain,
                 int32_t other_polygon, const OvPoint& at) {
  FILE* file = open_file(work, OvTable::px);
  if (!file) return;
  std::fprintf(file, "%9d %9d %9d %9d% 12" PRId64 " %12" PRId64 "\n", polygon, ring, chain,
               other_polygon, at.x, at.y);
  ++ov_table_rows(work);
}

void ov_table_ct(OvWorkArea& work, const OvChainRow& chain, int32_t start_node, int32_t end_node) {
  FILE* file = open_file(work, OvTable::ct);
  if (!file) return;
  std::fprintf(file, "%9d%9d%9d%9d%9d\n", chain.chain, chain.left, chain.right, start_node,
               end_node);
  ++ov_table_rows(work);
}

void ov_table_par(OvWorkArea& work, int32_t a, int32_t b, int32_t c) {
  if (FILE* file = open_file(work, OvTable::par)) std::fprintf(file, " %9d %9d %9d\n", a, b, c);
}

void ov_table_par(OvWorkArea& work, int32_t a, int32_t b, int32_t c, int32_t d) {
  if (FILE* file = open_file(work, OvTable::par))
    std::fprintf(file, " %9d %9d %9d %9d\n", a, b, c, d);
}

void ov_table_lpr(OvWorkArea& work, int32_t chain, int32_t layer, int32_t feature) {
  if (FILE* file = open_file(work, OvTable::lpr))
    std::fprintf(file, "%9d %9d %9d\n", chain, layer, feature);
}

void ov_table_npr(OvWorkArea& work, int32_t node, int32_t layer, int32_t feature) {
  if (FILE* file = open_file(work, OvTable::npr))
    std::fprintf(file, "%9d %9d %9d\n", node, layer, feature);
}

int32_t& ov_table_rows(OvWorkArea& work) {
  return ov_output_state(work).tables.rows;
}
