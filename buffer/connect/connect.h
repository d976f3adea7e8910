#pragma once

// The connection of input lines: one run puts them on the grid, and each chain of them (work.h)
// becomes a line. For a buffer on one side or with flat ends the run also lets ends meet that lie
// within the tolerance.

#include "buffer/connect/work.h"
#include "buffer/frame.h"

struct KN_LineConnection {
  KN_LineConnectWork work;

  // Pairs of a chain's identifier and that of a line of the host in it, in order.
  std::vector<std::pair<int64_t, int64_t>> members{};
};

// Makes the chains of the loaded lines the input of the next zone. They are numbered from 1 and
// have no rows; the cache keeps distance and chord height for each. Of equal parts one stays, with
// the largest distance. Starts a progress sequence. Failures are thrown.
KN_LineConnection KN_Buffer_Lines_Connect(KN_BufferOperation& op);
