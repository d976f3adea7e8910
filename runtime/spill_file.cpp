#include "runtime/spill_file.h"

#include <algorithm>
#include <cstring>

KN_SpillFile::KN_SpillFile(FILE* file)
    : file_(file), buffer_(std::make_unique_for_overwrite<int32_t[]>(kBufferWords)) {
  std::setvbuf(file, nullptr, _IONBF, 0);
}

KN_SpillResult KN_SpillFile::write(int64_t position, int32_t words, const void* source) {
  int64_t at = position - start_;
  if (at < 0 || at > size_ || at + words > kBufferWords) {
    if (const KN_SpillResult saved = save(); saved != KN_SpillResult::done) return saved;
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
  return KN_SpillResult::done;
}

KN_SpillResult KN_SpillFile::read(int64_t position, int32_t words, void* destination,
                                  int64_t likely_end) {
  const int64_t at = position - start_;
  if (at < 0 || at + words > size_) {
    if (const KN_SpillResult saved = save(); saved != KN_SpillResult::done) return saved;
    if (words > kBufferWords) {
      if (!seek(position)) return KN_SpillResult::no_seek;
      const std::size_t got = std::fread(destination, 4, words, file_.get());
      return got == std::size_t(words) ? KN_SpillResult::done : KN_SpillResult::cut_short;
    }
    // Whoever reads in order gets a full buffer, whoever jumps about only the rest of the record.
    const bool in_order = at >= 0 && at <= size_;
    const int64_t wanted = in_order ? kBufferWords : likely_end - position;
    const KN_SpillResult filled = fill(
        position, words, static_cast<int32_t>(std::clamp<int64_t>(wanted, words, kBufferWords)));
    if (filled != KN_SpillResult::done) return filled;
  }
  std::memcpy(destination, buffer_.get() + (position - start_), std::size_t{4} * words);
  return KN_SpillResult::done;
}

KN_SpillResult KN_SpillFile::save() {
  if (unsaved_begin_ == unsaved_end_) return KN_SpillResult::done;
  const KN_SpillResult saved =
      put(start_ + unsaved_begin_, unsaved_end_ - unsaved_begin_, buffer_.get() + unsaved_begin_);
  if (saved == KN_SpillResult::done) unsaved_begin_ = unsaved_end_ = 0;
  return saved;
}

KN_SpillResult KN_SpillFile::put(int64_t position, int32_t words, const void* source) {
  if (!seek(position)) return KN_SpillResult::no_seek;
  const std::size_t written = std::fwrite(source, 4, words, file_.get());
  return written == std::size_t(words) ? KN_SpillResult::done : KN_SpillResult::cut_short;
}

KN_SpillResult KN_SpillFile::fill(int64_t position, int32_t needed, int32_t wanted) {
  start_ = position;
  size_ = 0;
  if (!seek(position)) return KN_SpillResult::no_seek;
  size_ = static_cast<int32_t>(std::fread(buffer_.get(), 4, wanted, file_.get()));
  return size_ >= needed ? KN_SpillResult::done : KN_SpillResult::cut_short;
}
