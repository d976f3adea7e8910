#include "platform/temporary_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>

namespace {

FILE* stream_of(int file, const char* mode) {
  if (file < 0) return nullptr;
  FILE* stream = fdopen(file, mode);
  if (!stream) close(file);
  return stream;
}

}  // namespace

std::string temporary_folder() {
  const char* folder = std::getenv("TMPDIR");
  return std::string(folder && *folder ? folder : "/tmp") + "/";
}

FILE* temporary_file(const std::string& folder) {
  std::string path = folder + "xxXXXXXX";
  const int file = mkostemp(path.data(), O_CLOEXEC);
  if (file >= 0) unlink(path.c_str());
  return stream_of(file, "w+b");
}

FILE* open_log_file(const std::string& path, bool truncate) {
  const int flags = O_WRONLY | O_CREAT | O_NOFOLLOW | O_CLOEXEC | (truncate ? O_TRUNC : O_APPEND);
  return stream_of(open(path.c_str(), flags, 0600), truncate ? "w" : "a");
}
