#pragma once

// Nearly every step on a coverage can fail, and each has a status of its own.

#include "glenvor/status.h"

inline void KN_Coverage_Require(bool worked, OvprocStatEnum status) {
  if (!worked) throw status;
}
