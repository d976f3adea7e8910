#pragma once

// The diagnostic logs: one engine log and one log for each of ten parallel tracks. Nothing is
// written unless the user's setting "LogFile" is above 0 and no more than one operation runs.

#include <cstdio>

#include "glenvor/status.h"

constexpr int32_t kTrackLogs = 10;

bool KN_Log_Enabled();

// The engine log (track 0) or a track's log; null while it is closed.
FILE* KN_Log_Stream(int32_t track = 0);

// The same while logging is on, else null.
inline FILE* KN_Log_Stream_If_Enabled(int32_t track = 0) {
  return KN_Log_Enabled() ? KN_Log_Stream(track) : nullptr;
}

// Writes and flushes; a null stream is passed over. Callers ask KN_Log_Enabled first.
void KN_Log_Print(FILE* stream, const char* format, ...) __attribute__((format(printf, 2, 3)));

// The same text to standard output and to the engine log.
void KN_Log_Print_Both(const char* format, ...) __attribute__((format(printf, 1, 2)));

// The banner with which every operation starts; writes only while logging is on.
void KN_Log_Operation_Banner(const char* function_name);

// A line of 45 underscores with the title written over it from the third character on.
void KN_Log_Section(FILE* stream, const char* title);

KN_Status KN_LogFile_Open_Tracks(int32_t count);
void KN_LogFile_Close_Tracks(int32_t count);

// Closes all logs for good. Until then each stream may still be written to after it was closed.
void KN_LogFile_Free();
