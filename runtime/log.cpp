/*
 * Opens, writes and closes the log files, number 0 for the engine and 1 upwards for parallel
 * tracks. Writers take their stream from `streams`, where null means closed and print does
 * nothing. Closing clears that entry but leaves the stream in `kept_streams`, and opening again
 * redirects it to the new file. KN_LogFile_Free finally closes the kept ones.
 */
#include "runtime/log.h"

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <string>

#include "glenvor/engine.h"
#include "platform/clock.h"
#include "platform/settings.h"
#include "platform/temporary_file.h"
#include "runtime/engine_state.h"
#include "runtime/status.h"
#include "runtime/temp_folder.h"

namespace {

std::atomic<FILE*> streams[1 + kTrackLogs];  // null while closed

// A log may be closed just as the operation of another context writes to it. So the streams stay
// until the engine stops, and serve again.
std::atomic<FILE*> kept_streams[1 + kTrackLogs];

FILE* open_file(int32_t track, bool truncate) {
  const std::string name = "OvprocLogFile" + (track ? std::to_string(track) : "");
  std::string path;
  const int found = KN_TempDir_Make_Path(name.c_str(), path);
  if (found == kTempNoFolder) throw KN_STATUS_NO_TEMPORARY_FOLDER;
  if (found != kTempFound) throw KN_STATUS_PATH_TOO_LONG;
  FILE* stream = open_log_file(path, truncate);
  if (!stream) throw KN_STATUS_LOG_FILE;
  return stream;
}

void open_log(int32_t track, bool truncate) {
  if (FILE* last = kept_streams[track]) std::fflush(last);  // before its file may be emptied
  FILE *opened = open_file(track, truncate), *kept = nullptr;
  // On the first opening the exchange stores the new stream. Later it fails and puts the existing
  // stream into `kept`, which is then redirected, so a pointer that another thread holds stays
  // usable.
  if (!kept_streams[track].compare_exchange_strong(kept, opened)) redirect_log_file(kept, opened);
  streams[track] = kept_streams[track].load();
}

void print(FILE* stream, const char* format, std::va_list arguments) {
  if (!stream) return;
  std::vfprintf(stream, format, arguments);
  std::fflush(stream);
}

}  // namespace

bool KN_Log_Enabled() {
  KN_EngineState& state = KN_EngineState_Get();
  if (!state.log_switch_read) {
    state.logging = engine_setting("LogFile").value_or(0) > 0;
    // Set after `logging`, so a thread that sees the flag also sees the value read.
    state.log_switch_read = true;
  }
  return state.logging && state.active_operations < 2;
}

FILE* KN_Log_Stream(int32_t track) {
  return streams[track];
}

void KN_Log_Print(FILE* stream, const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  print(stream, format, arguments);
  va_end(arguments);
}

void KN_Log_Print_Both(const char* format, ...) {
  // Printing uses the argument list up, so it is started anew for each stream.
  for (FILE* stream : {stdout, KN_Log_Stream()}) {
    std::va_list arguments;
    va_start(arguments, format);
    print(stream, format, arguments);
    va_end(arguments);
  }
}

void KN_Log_Operation_Banner(const char* function_name) {
  if (!KN_Log_Enabled()) return;
  constexpr const char* kRule = "========================================\n";
  KN_Log_Print_Both("\n%s", kRule);
  if (function_name) {
    KN_Log_Print_Both("%s\n", function_name);
  } else {
    KN_Log_Print_Both("\n%s", kRule);
  }
  KN_Log_Print_Both("%s", clock_local_time().c_str());
  KN_Log_Print_Both("Glenvor Without Global Or \nFile Scope Variables  10/5/2013-1\n%s", kRule);
}

void KN_Log_Section(FILE* stream, const char* title) {
  std::string line = "__" + std::string(title);
  // Pads or cuts to 45 characters: "Input" gets 38 underscores after it, and a title over 43
  // characters loses its end.
  line.resize(45, '_');
  KN_Log_Print(stream, "%s\n", line.c_str());
}

KN_Status KN_LogFile_Open(bool truncate, FILE** stream) {
  const KN_Status status = KN_Guarded([=] {
    open_log(0, truncate);
    return KN_OK;
  });
  if (stream) *stream = status.ok() ? streams[0].load() : nullptr;
  return status;
}

void KN_LogFile_Close() {
  if (FILE* log = streams[0].exchange(nullptr)) std::fflush(log);  // the host's lines wait in it
}

KN_Status KN_LogFile_Open_Tracks(int32_t count) {
  return KN_Guarded([=] {
    for (int32_t track = 1; track <= count; ++track) {
      // Tracks opened before a failure stay open until they are closed or the logs are freed.
      if (track > kTrackLogs) throw KN_STATUS_PATH_TOO_LONG;
      open_log(track, true);
    }
    return KN_OK;
  });
}

void KN_LogFile_Close_Tracks(int32_t count) {
  // The limit keeps a larger count inside the array; entry 0, the engine's log, is not touched.
  for (int32_t track = 1; track <= std::min(count, kTrackLogs); ++track) streams[track] = nullptr;
}

void KN_LogFile_Free() {
  // Cleared first, so that a writer asking from now on gets null and not a stream about to be
  // closed.
  for (std::atomic<FILE*>& stream : streams) stream = nullptr;
  for (std::atomic<FILE*>& stream : kept_streams)
    if (FILE* open = stream.exchange(nullptr)) std::fclose(open);
}
