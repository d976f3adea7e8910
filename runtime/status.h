#pragma once

// How a failure travels. Inside an operation it is thrown: a bare KN_STATUS, a whole KN_Status, an
// OvprocStatEnum, a SkipListError or std::bad_alloc. Each exported function turns it back into a
// KN_Status with KN_Exception_Status and lets nothing escape.

#include "glenvor/status.h"

// A skip list is full.
struct SkipListError {};

// Ends a processor run. Thrown by KN_Abnormal_Exit through the phases to the driver that owns the
// run, which releases everything and then reports the status to the run's error hook.
struct KN_RunEnd {
  int32_t status;
};

// The status of the exception being handled; call it only inside a catch clause. An allocation
// failure becomes {2, allocation_code}, anything unknown KN_STATUS_OUT_OF_MEMORY.
KN_Status KN_Exception_Status(int32_t allocation_code = KN_STATUS_OUT_OF_MEMORY) noexcept;

// Runs the body of an exported function: its status, or that of whatever it throws.
template <class Body>
KN_Status KN_Guarded(Body&& body, int32_t allocation_code = KN_STATUS_OUT_OF_MEMORY) noexcept {
  try {
    return body();
  } catch (...) {
    return KN_Exception_Status(allocation_code);
  }
}

// Throws a status that a callee answered, unless it is a success.
inline void KN_Check(KN_Status status) {
  if (!status.ok()) throw status;
}

// For what is released after a failure, or at an end that nothing can change any more.
inline void KN_Ignore(KN_Status) {}
