#pragma once

#include <cstdint>

#include "glenvor/status.h"
#include "tests/support/thrown_code.h"

// The status that a call throws as a bare code or as a whole status; 0 when it throws nothing.
template <class Call>
int32_t thrown_code(Call&& call) {
  try {
    call();
    return 0;
  } catch (const KN_STATUS code) {
    return code;
  } catch (const OvprocStatEnum code) {
    return code;
  } catch (const KN_Status& status) {
    return status.code;
  }
}
