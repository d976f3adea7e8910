#pragma once

// Opening the channel of an input layer, and the header record of a class-image table.

#include "ovproc/base/work_area.h"

// Record 1: what the table's features span. Minima lie above maxima where there is nothing.
struct OvTableHeader {
  KN_Mbr extent;
  double zmin, mmin, zmax, mmax;
  double z_null;  // the Z that stands for a missing one

  // One side alone may be inverted by coordinates that are no numbers; the range checks refuse it.
  bool has_features() const { return !(extent.xmin > extent.xmax && extent.ymin > extent.ymax); }
};

constexpr int32_t kTableHeaderWords = 18;
static_assert(sizeof(OvTableHeader) == 4 * kTableHeaderWords);

// Opens the channel of that name in the current cache of the run's context. Throws
// OV_CHANNEL_RECORD, also for a context without a cache.
int32_t ov_input_open_channel(const OvWorkArea& work, const char* source);

// The same for a class-image table, whose header is read.
struct OvOpenTable {
  int32_t channel;
  OvTableHeader header;
};
OvOpenTable ov_input_open_table(const OvWorkArea& work, const char* source);
