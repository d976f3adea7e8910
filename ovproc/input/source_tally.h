#pragma once

// In some dissolve runs the source records themselves count how many results use them.

#include "ovproc/base/work_area.h"

// Counts a use of a record of the first layer's channel, and gives it its own number if it had
// none. The record is the channel cache's current one afterwards. Throws OV_CHANNEL_RECORD,
// OV_NO_SUCH_RECORD or a channel's status.
void ov_output_tally_source_record(OvWorkArea& work, int32_t record);
