#pragma once

// Room for arrays of plain records, in large blocks. They never move, so that nothing is copied
// when more come.

#include <algorithm>
#include <new>
#include <span>
#include <type_traits>
#include <vector>

#include "runtime/block_cache.h"

class KN_ArrayRoom {
 public:
  // The copy stays until the room is cleared.
  template <class Record>
  std::span<const Record> keep(std::span<const Record> records) {
    static_assert(std::is_trivially_copyable_v<Record> && sizeof(Record) % sizeof(double) == 0);
    const std::size_t bytes = records.size_bytes();
    if (bytes > left_.size()) add_block(bytes);
    auto* copy = reinterpret_cast<Record*>(left_.data());
    std::uninitialized_copy(records.begin(), records.end(), copy);
    left_ = left_.subspan(bytes);
    return {copy, records.size()};
  }

  // Keeps one block for what comes next.
  void clear() {
    if (blocks_.size() > 1) blocks_.erase(blocks_.begin(), blocks_.end() - 1);
    left_ = newest_;
  }

 private:
  static constexpr std::size_t kBlockBytes = 524288;  // as the cache recycles them

  void add_block(std::size_t bytes) {
    bytes = std::max(bytes, kBlockBytes);
    KN_BlockPtr<std::byte> block(static_cast<std::byte*>(KN_Block_Alloc(bytes)));
    if (!block) throw std::bad_alloc();
    blocks_.push_back(std::move(block));
    left_ = newest_ = {blocks_.back().get(), bytes};
  }

  std::vector<KN_BlockPtr<std::byte>> blocks_;
  std::span<std::byte> newest_, left_;  // the newest block, and what is left of it
};
