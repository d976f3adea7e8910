#pragma once

#include "glenvor/records.h"

// Whether the interiors of two polygons meet, by a relate run with the graph's tolerance. The run
// works in slot 5 of the context, which may be a track's; afterwards slot 1 is current, also after
// a failure. KN_STATUS_BUSY when slot 5 is taken. A failure leaves `meet` as it was.
KN_Status KN_Shapes_Relate_Binrel(KN_Graph& graph, KN_Context& context, const int32_t* first,
                                  const int32_t* second, bool& meet) noexcept;
