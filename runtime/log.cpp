#include "runtime/log.h"

#include <algorithm>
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

FILE* streams[1 + kTrackLogs];

void close_log(int32_t track) {
  if (streams[track]) std::fclose(streams[track]);
  streams[track] = nullptr;
}

void open_log(int32_t track, bool truncate) {
  close_log(track);
  const std::string name = "OvprocLogFile" + (track ? std::to_string(track) : "");
  std::string path;
  const int found = KN_TempDir_Make_Path(name.c_str(), path);
  if (found == kTempNoFolder) throw KN_STATUS_NO_TEMPORARY_FOLDER;
  if (found != kTempFound) throw KN_STATUS_PATH_TOO_LONG;
  streams[track] = open_log_file(path, truncate);
  if (!streams[track]) throw KN_STATUS_LOG_FILE;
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
  for (FILE* stream : {stdout, streams[0]}) {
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
  line.resize(45, '_');
  KN_Log_Print(stream, "%s\n", line.c_str());
}

KN_Status KN_LogFile_Open(bool truncate, FILE** stream) {
  const KN_Status status = KN_Guarded([=] {
    open_log(0, truncate);
    return KN_OK;
  });
  if (stream) *stream = streams[0];
  return status;
}

void KN_LogFile_Close() {
  close_log(0);
}

KN_Status KN_LogFile_Open_Tracks(int32_t count) {
  return KN_Guarded([=] {
    for (int32_t track = 1; track <= count; ++track) {
      if (track > kTrackLogs) throw KN_STATUS_PATH_TOO_LONG;
      open_log(track, true);
    }
    return KN_OK;
  });
}

void KN_LogFile_Close_Tracks(int32_t count) {
  for (int32_t track = 1; track <= std::min(count, kTrackLogs); ++track) close_log(track);
}
