#pragma once

// When long work asks the host whether to go on.

#include <cstdint>

#include "platform/clock.h"
#include "runtime/record_pool.h"

// So many milliseconds after it last did. Only tests change it: below 0, work asks at every chance.
inline constinit int64_t KN_PollInterval = 250;

// After so many records a run of the processor looks at the clock. Only tests change it.
inline constinit int32_t KN_PollRecords = kPoolPollEvery;

// When the calling thread has last asked, or has taken up its work. No image, run or writer keeps a
// clock of its own: an operation may be made of thousands that are all gone before it is time.
inline thread_local int64_t KN_LastPoll = clock_milliseconds();

// Whether it is time; the caller then asks.
inline bool KN_Poll_Is_Due() {
  const int64_t now = clock_milliseconds();
  if (now - KN_LastPoll <= KN_PollInterval) return false;
  KN_LastPoll = now;
  return true;
}
