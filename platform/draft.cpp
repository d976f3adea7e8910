#include "platform/draft.h"

#include <unistd.h>

#include <climits>
#include <cstdio>
#include <cstdlib>
#include <utility>

void remove_file(std::initializer_list<std::string_view> pieces) {
  char path[PATH_MAX];  // the system takes no longer one
  std::size_t length = 0;
  for (const std::string_view piece : pieces) {
    if (piece.size() >= sizeof path - length) return;
    length += piece.copy(path + length, piece.size());
  }
  path[length] = 0;
  unlink(path);
}

bool Draft::begin(const std::string& name) {
  discard();
  name_ = name;
  std::string folder = name + "XXXXXX";
  if (!mkdtemp(folder.data())) return false;
  folder_ = std::move(folder);
  return true;
}

std::string Draft::add(const char* suffix) {
  const std::string draft = folder_ + "/new" + suffix;
  files_.push_back({suffix, draft, name_ + suffix});
  return draft;
}

const char* Draft::put_in_place() {
  const char* refused = nullptr;
  for (const File& file : files_)
    if (!refused && std::rename(file.draft.c_str(), file.target.c_str())) refused = file.suffix;
  discard();
  return refused;
}

void Draft::discard() {
  if (!has_begun()) return;
  for (const File& file : files_) unlink(file.draft.c_str());
  rmdir(folder_.c_str());
  files_.clear();
  folder_.clear();
}
