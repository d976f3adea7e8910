/*
 * Adds up elapsed time in named clocks and prints each one's share of the time since the process
 * started. Start finds or makes a clock by its name, Stop adds the interval to it, and a scope
 * object pairs the two. One mutex guards the list, and threads that use the same name share one
 * clock.
 */
#include "runtime/profile_clock.h"

#include <algorithm>
#include <cinttypes>
#include <cstddef>
#include <cstdio>
#include <list>
#include <mutex>
#include <new>
#include <string>

#include "platform/clock.h"
#include "runtime/log.h"

namespace {

struct ProfileClock {
  std::string name;
  int64_t elapsed = 0;  // milliseconds
  int64_t started_at = 0;
  int64_t starts = 0;
  bool running = false;
};

// Tracks start and stop clocks too.
std::mutex clocks_mutex;

// Newest first. Never destroyed: threads may still run while the process ends.
using Clocks = std::list<ProfileClock>;
alignas(Clocks) std::byte room[sizeof(Clocks)];
Clocks& clocks = *new (room) Clocks;

const int64_t process_start = clock_milliseconds();

ProfileClock* find_clock(const char* name) {
  const auto found = std::find_if(clocks.begin(), clocks.end(),
                                  [name](const ProfileClock& clock) { return clock.name == name; });
  return found == clocks.end() ? nullptr : &*found;
}

}  // namespace

bool KN_ProfileClock_Start(const char* name) try {
  const std::lock_guard lock(clocks_mutex);
  ProfileClock* clock = find_clock(name);
  if (!clock) clock = &clocks.emplace_front(ProfileClock{name});
  // A second start is not counted, so with nested scopes of one name the first stop ends the
  // interval.
  if (clock->running) return true;
  clock->running = true;
  clock->started_at = clock_milliseconds();
  ++clock->starts;
  return true;
} catch (const std::bad_alloc&) {
  return false;
}

void KN_ProfileClock_Stop(const char* name) {
  // Read before the lock, so that waiting for it is not charged to the clock.
  const int64_t now = clock_milliseconds();
  const std::lock_guard lock(clocks_mutex);
  ProfileClock* clock = find_clock(name);
  if (!clock) {
    std::printf("Warning: clock `%s' not found\n", name);
    return;
  }
  if (clock->running) clock->elapsed += now - clock->started_at;
  clock->running = false;
}

void KN_ProfileClock_Print_Report() {
  // At least 1, since the percentages divide by it: 500 ms of 2000 print as 25.00 %.
  const int64_t total = std::max<int64_t>(1, clock_milliseconds() - process_start);
  const std::lock_guard lock(clocks_mutex);
  FILE* log = KN_Log_Stream();
  KN_Log_Print(log, "\n\n-----------CPU PROFILE-------------------------------------------\n");
  for (const ProfileClock& clock : clocks) {
    if (clock.running) KN_Log_Print(log, "Warning: clock `%s' not stopped\n", clock.name.c_str());
    KN_Log_Print(log, "%15s: %20" PRId64 " x  %10.2f secs %6.2f %%\n", clock.name.c_str(),
                 clock.starts, clock.elapsed / 1000.0, 100.0 * clock.elapsed / total);
  }
  KN_Log_Print(log, "-----------------------------------------------------------------\n");
  KN_Log_Print(log, "Total CPU: %10.2f secs\n", total / 1000.0);
}

void KN_ProfileClock_Free_All() {
  const std::lock_guard lock(clocks_mutex);
  clocks.clear();
}

// The choice made here also binds the destructor, even if logging is switched in between.
KN_ProfileScope::KN_ProfileScope(const char* name) : name_(KN_Log_Enabled() ? name : nullptr) {
  if (name_ && !KN_ProfileClock_Start(name_)) throw KN_STATUS_PROFILE_CLOCK;
}

KN_ProfileScope::~KN_ProfileScope() {
  if (name_) KN_ProfileClock_Stop(name_);
}

void KN_ProfileClock_End_Report() {
  if (!KN_Log_Enabled()) return;
  // Stopped first, or the report would leave out the running interval and warn about the clock.
  KN_ProfileClock_Stop("engine");
  KN_ProfileClock_Print_Report();
  KN_ProfileClock_Free_All();
  KN_ProfileClock_Start("engine");
}
