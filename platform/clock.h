#pragma once

#include <chrono>
#include <cstdint>

// Milliseconds of a clock that never jumps: for poll intervals and profile clocks.
inline int64_t clock_milliseconds() {
  using namespace std::chrono;
  return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}
