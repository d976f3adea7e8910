#pragma once

// Named clocks that show in the engine log where the time went. They run only while logging is on.

// False when no clock can be made; starting a running clock changes nothing.
bool KN_ProfileClock_Start(const char* name);
void KN_ProfileClock_Stop(const char* name);
void KN_ProfileClock_Print_Report();
void KN_ProfileClock_Free_All();

// Ends a tiled operation while logging is on: stops the engine's clock, reports and frees all. Then
// that clock starts anew.
void KN_ProfileClock_End_Report();

// Runs a clock for as long as it lives, if logging is on. KN_STATUS_PROFILE_CLOCK when it cannot be
// started.
class KN_ProfileScope {
 public:
  explicit KN_ProfileScope(const char* name);
  ~KN_ProfileScope();
  KN_ProfileScope(const KN_ProfileScope&) = delete;
  KN_ProfileScope& operator=(const KN_ProfileScope&) = delete;

 private:
  const char* name_;  // null while logging is off
};
