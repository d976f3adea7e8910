#include "runtime/spill_file.h"

#include <algorithm>
#include <cstring>

#include "platform/temporary_file.h"

KN_SpillFile::KN_SpillFile(FILE* file)
    : file_(file), buffer_(std::make_unique_for_overwrite<int32_t[]>(kBufferWords)) {}

bool KN_SpillFile::write(int64_t position, int32_t words, const void* source) {
  int64_t at = position - start_;
  if (at < 0 || at > size_ || at + words > kBufferWords) {
    if (!save()) return false;
    start_ = position;
    size_ = 0;
    at = 0;
    if (words > kBufferWords) return put(position, words, source);
  }
  const int32_t begin = static_cast<int32_t>(at), end = begin + words;
  std::memcpy(buffer_.get() + begin, source, std::size_t{4} * words);
  const bool all_saved = unsaved_begin_ == unsaved_end_;
  unsaved_begin_ = all_saved ? begin : std::min(unsaved_begin_, begin);
  unsaved_end_ = all_saved ? end : std::max(unsaved_end_, end);
  size_ = std::max(size_, end);
  return true;
}

bool KN_SpillFile::read(int64_t position, int32_t words, void* destination, int64_t likely_end) {
  const int64_t at = position - start_;
  if (at < 0 || at + words > size_) {
    if (!save()) return false;
    if (words > kBufferWords) return get(position, words, destination) == words;
    // Whoever reads in order gets a full buffer, whoever jumps about only the rest of the record.
    const bool in_order = at >= 0 && at <= size_;
    const int64_t wanted = in_order ? kBufferWords : likely_end - position;
    const auto room = static_cast<int32_t>(std::clamp<int64_t>(wanted, words, kBufferWords));
    if (!fill(position, words, room)) return false;
  }
  std::memcpy(destination, buffer_.get() + (position - start_), std::size_t{4} * words);
  return true;
}

bool KN_SpillFile::save() {
  const int32_t words = unsaved_end_ - unsaved_begin_;
  if (words == 0) return true;
  if (!put(start_ + unsaved_begin_, words, buffer_.get() + unsaved_begin_)) return false;
  unsaved_begin_ = unsaved_end_ = 0;
  return true;
}

bool KN_SpillFile::put(int64_t position, int32_t words, const void* source) {
  const int64_t bytes = int64_t{4} * words;
  return write_at(file_.get(), 4 * position, source, bytes) == bytes;
}

bool KN_SpillFile::fill(int64_t position, int32_t needed, int32_t wanted) {
  start_ = position;
  size_ = get(position, wanted, buffer_.get());
  return size_ >= needed;
}

int32_t KN_SpillFile::get(int64_t position, int32_t words, void* destination) {
  const int64_t bytes = read_at(file_.get(), 4 * position, destination, int64_t{4} * words);
  return static_cast<int32_t>(bytes / 4);
}
