#pragma once

// What the output keeps in a run, behind OvWorkArea::output. Made on first use and freed by
// ov_output_free_result_lists.

#include <cstdio>

#include "ovproc/output/layer_points.h"
#include "ovproc/output/result_lists.h"
#include "ovproc/output/results.h"
#include "ovproc/output/sinks.h"
#include "ovproc/output/text_tables.h"

struct OvResultChannel {
  int32_t number = 0;   // 0: not open
  int32_t records = 0;  // the number of the last one
};

// Where one feature is collected.
struct OvResultSlot {
  OvResultChannel channel;  // regions count their records in OvLabels
  OvXYList vertices;
  OvZMList values;
  OvRefList sources;
  int32_t first_tag = 0, last_tag = 0;  // of a line
};

constexpr int32_t kResultSlots = 4;

struct OvOutputState {
  OvResultSlot slots[kResultSlots];  // by OvSlot
  OvResultChannel prf, arf, nrf, xprf, tbrf, binrel, outlines;

  OvSinkPlan plan{};
  OvTextTables tables;
  bool coverage_open = false, database_open = false;

  OvLayerPoints layer_points;  // while a point result is written
};

OvOutputState& ov_output_state(OvWorkArea& work);

// Frees the lists of a slot, also when their storage refuses one. Its channel stays open.
void ov_output_close_slot(OvWorkArea& work, OvSlot slot);
