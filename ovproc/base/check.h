#pragma once

// How a run fails: whoever cannot go on throws the OvprocStatEnum of the failure, and the owner of
// the run answers it. What the host refuses, and what breaks a limit, ends the run as a KN_RunEnd.

#include <cstdint>

#include "glenvor/status.h"

// Throws what a hook of the host, or another service, has answered, unless it is 0.
inline void ov_check(int32_t status) {
  if (status) throw static_cast<OvprocStatEnum>(status);
}

// Runs a step whose failure, whichever it is, has this status.
template <class Step>
void ov_fail_as(OvprocStatEnum failure, Step step) {
  try {
    step();
  } catch (const OvprocStatEnum) {
    throw failure;
  }
}

// Steps that are all taken, whether or not one before has failed. The first failure counts.
class OvAttempts {
 public:
  template <class Step>
  void take(Step step) {
    try {
      step();
    } catch (const OvprocStatEnum failure) {
      if (!failure_) failure_ = failure;
    }
  }
  void conclude() const { ov_check(failure_); }

 private:
  int32_t failure_ = 0;
};
