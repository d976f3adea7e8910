#pragma once

// Nearly every step on a coverage can fail, and each has a status of its own. The functions of this
// folder throw it as an OvprocStatEnum; the exchange table turns it back into an answer.

#include "glenvor/status.h"

inline void KN_Coverage_Require(bool worked, OvprocStatEnum status) {
  if (!worked) throw status;
}

// Throws what a function of the processor has answered, unless it is 0.
inline void KN_Coverage_Check(int32_t status) {
  KN_Coverage_Require(status == 0, OvprocStatEnum{status});
}
