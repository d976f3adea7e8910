#include "platform/draft.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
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
  files_.push_back({suffix, draft, name_ + suffix, folder_ + "/old" + suffix});
  return draft;
}

bool Draft::File::has_target() const {
  return access(target.c_str(), F_OK) == 0;
}

bool Draft::File::save() const {
  const int file = open(draft.c_str(), O_WRONLY | O_CLOEXEC);
  const bool is_saved = TEMP_FAILURE_RETRY(fsync(file)) == 0;
  close(file);
  return is_saved;
}

bool Draft::File::replace() {
  is_kept = link(target.c_str(), old.c_str()) == 0;
  is_first = !is_kept && errno == ENOENT;
  return std::rename(draft.c_str(), target.c_str()) == 0;
}

void Draft::File::restore() {
  if (is_kept) std::rename(old.c_str(), target.c_str());
  if (is_first) unlink(target.c_str());
}

const char* Draft::save() const {
  if (std::ranges::none_of(files_, &File::has_target)) return nullptr;
  const auto refused = std::ranges::find_if_not(files_, &File::save);
  return refused == files_.end() ? nullptr : refused->suffix;
}

const char* Draft::put_in_place() {
  auto file = files_.begin();
  while (file != files_.end() && file->replace()) ++file;
  const char* refused = file == files_.end() ? nullptr : file->suffix;
  // New files beside old ones would be worse than none.
  if (refused)
    while (file != files_.begin()) (--file)->restore();
  discard();
  return refused;
}

void Draft::discard() {
  if (!has_begun()) return;
  for (const File& file : files_)
    for (const std::string* path : {&file.draft, &file.old}) unlink(path->c_str());
  rmdir(folder_.c_str());
  files_.clear();
  folder_.clear();
}
