#pragma once

// A temporary file of 32-bit words, read and written at any position. The pages used last lie in
// memory, where a piece costs a copy; long pieces go past them. A word can be read once it, or one
// behind it, was written.

#include <cstdint>
#include <cstdio>
#include <memory>

#include "runtime/block_cache.h"

class KN_SpillFile {
 public:
  // A new one in the temporary folder. Throws KN_STATUS_NO_TEMPORARY_NAME or
  // KN_STATUS_NO_TEMPORARY_FOLDER when there can be none, and std::bad_alloc.
  static std::unique_ptr<KN_SpillFile> create();

  // False when the file cannot be written or read; either may fail for words that an earlier write
  // left in memory, and they stay there.
  bool write(int64_t position, int32_t words, const void* source);
  bool read(int64_t position, int32_t words, void* destination);

  // The same words behind pages of their own, for a thread that reads while nobody writes. Null
  // when the file cannot be brought up to date. Throws std::bad_alloc.
  std::unique_ptr<KN_SpillFile> view();

 private:
  static constexpr int32_t kPageWords = 2048;
  static constexpr int32_t kPages = 64;
  static constexpr int32_t kLongPiece = 8 * kPageWords;

  // A page of the file lies in the slot that is its number modulo their count, so that neighbours
  // lie side by side.
  struct Slot {
    int64_t page = -1;
    bool unsaved = false;
  };

  explicit KN_SpillFile(std::shared_ptr<FILE> file);

  template <class Copy>
  bool for_each_piece(int64_t position, int32_t words, Copy copy);
  bool save_pages(int64_t position, int32_t words, bool forget);
  bool save(int32_t slot);
  bool load(int32_t slot, int64_t page);
  bool put(int64_t position, int32_t words, const void* source);
  bool get(int64_t position, int32_t words, void* destination);
  int32_t* words_of(int32_t slot) { return buffer_.get() + slot * kPageWords; }

  std::shared_ptr<FILE> file_;
  std::unique_ptr<int32_t, KN_BlockDeleter> buffer_;
  Slot slots_[kPages];
  int64_t end_ = 0;        // behind the last word written
  int64_t saved_end_ = 0;  // behind the last word in the file
};
