#pragma once

// A temporary file of 32-bit words, read and written at any position. The pages used last lie in
// memory, where a piece costs a copy; long pieces go past them. A word can be read once it, or one
// behind it, was written.
//
// The memory grows with the file up to 16 MB, since most runs then read all that they wrote without
// a call to the system. All files of the process together take at most 256 MB, and half a megabyte
// for each.

#include <cstdint>
#include <cstdio>
#include <memory>

#include "runtime/block_cache.h"

class KN_SpillFile {
 public:
  ~KN_SpillFile();
  KN_SpillFile(const KN_SpillFile&) = delete;
  KN_SpillFile& operator=(const KN_SpillFile&) = delete;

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
  static constexpr int32_t kBlockPages = 64;
  static constexpr int32_t kMostBlocks = 32;
  static constexpr std::size_t kBlockBytes = std::size_t{4} * kBlockPages * kPageWords;
  static constexpr int32_t kLongPiece = 8 * kPageWords;

  // A page of the file lies in the slot that is its number modulo their count, so that neighbours
  // lie side by side.
  struct Slot {
    int64_t page = -1;
    bool unsaved = false;
  };
  using Block = std::unique_ptr<int32_t, KN_BlockDeleter>;

  explicit KN_SpillFile(std::shared_ptr<FILE> file);

  template <class Copy>
  bool for_each_piece(int64_t position, int32_t words, Copy copy);
  bool save_pages(int64_t position, int32_t words, bool forget);
  bool save(int32_t slot);
  bool load(int64_t page);
  bool grow();
  bool put(int64_t position, int32_t words, const void* source);
  bool get(int64_t position, int32_t words, void* destination);

  int32_t slots() const { return block_count_ * kBlockPages; }
  int32_t slot_of(int64_t page) const { return static_cast<int32_t>(page & (slots() - 1)); }
  int32_t* words_of(int32_t slot) {
    return blocks_[slot / kBlockPages].get() + slot % kBlockPages * kPageWords;
  }

  std::shared_ptr<FILE> file_;
  int32_t block_count_ = 1;  // a power of two
  Block blocks_[kMostBlocks];
  Slot slots_[kMostBlocks * kBlockPages];
  int64_t end_ = 0;        // behind the last word written
  int64_t saved_end_ = 0;  // behind the last word in the file
};
