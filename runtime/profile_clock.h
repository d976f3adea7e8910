#pragma once

// Named clocks that show in the engine log where the time went. They run only while logging is on.

// False when no clock can be made; starting a running clock changes nothing.
bool KN_ProfileClock_Start(const char* name);
void KN_ProfileClock_Stop(const char* name);
void KN_ProfileClock_Print_Report();
void KN_ProfileClock_Free_All();
