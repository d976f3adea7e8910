#include "platform/temporary_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

namespace {

constexpr mode_t kForUserAlone = 0600;

FILE* stream_of(int file, const char* mode) {
  if (file < 0) return nullptr;
  FILE* stream = fdopen(file, mode);
  if (!stream) close(file);
  return stream;
}

// One call may move less than it was asked to.
template <class Move>
int64_t move_all(int64_t bytes, Move move) {
  int64_t done = 0;
  while (done < bytes) {
    const int64_t moved = move(done);
    if (moved < 0 && errno == EINTR) continue;
    if (moved <= 0) break;
    done += moved;
  }
  return done;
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

int64_t read_at(FILE* file, int64_t position, void* destination, int64_t bytes) {
  return move_all(bytes, [&](int64_t done) {
    return pread(fileno(file), static_cast<char*>(destination) + done, bytes - done,
                 position + done);
  });
}

int64_t write_at(FILE* file, int64_t position, const void* source, int64_t bytes) {
  return move_all(bytes, [&](int64_t done) {
    return pwrite(fileno(file), static_cast<const char*>(source) + done, bytes - done,
                  position + done);
  });
}

// File systems write what has been emptied to the disk as it is closed, which takes milliseconds.
// So a log that starts anew is a new file. One that belongs to another user, or that others may
// read, is emptied all the same, since a new one would shut them out.
FILE* open_log_file(const std::string& path, bool truncate) {
  struct stat old {};
  if (truncate && lstat(path.c_str(), &old) == 0 && old.st_mode == (S_IFREG | kForUserAlone) &&
      old.st_uid == geteuid())
    unlink(path.c_str());
  // Without O_NONBLOCK a pipe in its place would have the call wait for a reader.
  const int flags =
      O_WRONLY | O_CREAT | O_NOFOLLOW | O_CLOEXEC | O_NONBLOCK | (truncate ? O_TRUNC : O_APPEND);
  return stream_of(open(path.c_str(), flags, kForUserAlone), truncate ? "w" : "a");
}

void redirect_log_file(FILE* stream, FILE* other) {
  dup3(fileno(other), fileno(stream), O_CLOEXEC);
  std::fclose(other);
}
