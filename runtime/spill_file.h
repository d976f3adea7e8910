#pragma once

// A temporary file of 32-bit words, read and written at any position through one buffer. Pieces
// that lie near each other cost a copy, in whatever order they are read and written; the file is
// touched when the buffer moves on. A word can be read once it, or one behind it, was written.

#include <cstdint>
#include <cstdio>
#include <memory>

class KN_SpillFile {
 public:
  // Owns the file, even when it throws std::bad_alloc.
  explicit KN_SpillFile(FILE* file);

  // False when the file cannot be written or read; either may fail for words that an earlier write
  // left in the buffer, and they stay there.
  // `likely_end` tells a read how far the caller may want to read on.
  bool write(int64_t position, int32_t words, const void* source);
  bool read(int64_t position, int32_t words, void* destination, int64_t likely_end);

 private:
  static constexpr int32_t kBufferWords = 65407 / 4;

  struct Close {
    void operator()(FILE* file) const { std::fclose(file); }
  };

  bool save();
  bool put(int64_t position, int32_t words, const void* source);
  int32_t get(int64_t position, int32_t words, void* destination);  // words read
  bool fill(int64_t position, int32_t needed, int32_t wanted);

  std::unique_ptr<FILE, Close> file_;
  std::unique_ptr<int32_t[]> buffer_;
  int64_t start_ = 0;                            // position of the buffer's first word
  int32_t size_ = 0;                             // words that the buffer holds
  int32_t unsaved_begin_ = 0, unsaved_end_ = 0;  // of these, the ones that the file lacks
};
