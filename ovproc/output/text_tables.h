#pragma once

// The plain text tables of a result's topology: rows without a header, numbers in fixed columns,
// the same in every locale. Rows go only to tables that are open.

#include <cstdio>
#include <initializer_list>
#include <list>

#include "ovproc/base/work_area.h"
#include "platform/draft.h"

enum class OvTable : int32_t { cx, pc, px, ct, par, lpr, npr };
constexpr int32_t kTextTables = 7;

struct OvTextTables {
  std::list<Draft> drafts;        // of the whole run
  FILE* files[kTextTables] = {};  // by OvTable; null while closed
  int32_t rows = 0;
};

// Opens those of the tables that the sink plan switches on, under the run's output root; `kind` is
// that of the results. Throws the status of a table that cannot be opened.
void ov_tables_open(OvWorkArea& work, OvKind kind, std::initializer_list<OvTable> tables);

// Closes all that are open, and then throws the status of one that was not written whole.
void ov_tables_close(OvWorkArea& work);

// Tables that are closed take the place of old ones when they are put there, and should be saved
// before. All that the run has not put in place is gone when it is abandoned.
void ov_tables_save(OvWorkArea& work);
void ov_tables_put_in_place(OvWorkArea& work);
void ov_tables_abandon(OvWorkArea& work);

struct OvChainRow {
  int32_t chain, left, right;
};

void ov_table_cx(OvWorkArea& work, const OvChainRow& chain, const OvVertex& vertex);
void ov_table_pc(OvWorkArea& work, int32_t polygon, int32_t ring, int32_t chain, int32_t start_node,
                 int32_t end_node);
void ov_table_px(OvWorkArea& work, int32_t polygon, int32_t ring, int32_t chain,
                 int32_t other_polygon, const OvPoint& at);
void ov_table_ct(OvWorkArea& work, const OvChainRow& chain, int32_t start_node, int32_t end_node);
void ov_table_par(OvWorkArea& work, int32_t a, int32_t b, int32_t c);
void ov_table_par(OvWorkArea& work, int32_t a, int32_t b, int32_t c, int32_t d);
void ov_table_lpr(OvWorkArea& work, int32_t chain, int32_t layer, int32_t feature);
void ov_table_npr(OvWorkArea& work, int32_t node, int32_t layer, int32_t feature);

// Rows written since the result kind was started: ".cx", ".pc", ".px" and ".ct".
int32_t& ov_table_rows(OvWorkArea& work);
