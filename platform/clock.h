#pragma once

#include <chrono>
#include <cstdint>
#include <ctime>
#include <string>

// Milliseconds of a clock that never jumps: for poll intervals and profile clocks.
inline int64_t clock_milliseconds() {
  using namespace std::chrono;
  return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

// The local time as logs show it, with a line end: "Sat Oct  5 14:02:11 2013\n".
inline std::string clock_local_time() {
  char text[26];
  const std::time_t now = std::time(nullptr);
  return ctime_r(&now, text) ? text : "\n";
}
