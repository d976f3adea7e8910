#pragma once

// The ordered container of nearly every table in the engine. Records of one type lie in the order
// of a comparator; equal records may coexist, the newest first. A list remembers where its last
// operation ended and starts the next search from there, so that filling and reading in key order
// cost a few steps each. Nodes come in blocks and are reused; a record never moves.
//
// Compare is a callable `int (const Record& key, const Record& record)`, negative when the key
// sorts before the record, 0 when they are equal; OrderedBy makes one of a list of fields. A key is
// a record whose key fields are set and whose rest is 0. Records are plain data.
//
// One thread at a time. A full list throws SkipListError, missing memory std::bad_alloc; the list
// is then unchanged.
//
// Inside, a node is its record: the links to the next records of its levels lie right before it,
// the bottom one next to the key. The path holds, for each level, the last record before the
// position. The head has links on all levels and no record; it stands before everything. One level
// more than nodes can have stays empty, so that no climb needs a bound.

#include <algorithm>
#include <cstddef>
#include <limits>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>
#include <vector>

#include "platform/random.h"
#include "runtime/block_cache.h"
#include "runtime/record_order.h"
#include "runtime/status.h"

template <class Record, class Compare>
class SkipList {
  static_assert(std::is_trivially_copyable_v<Record> && alignof(Record) <= alignof(void*));

 public:
  using RecordType = Record;
  using Order = Compare;

  SkipList() : SkipList(Compare{}) {}
  explicit SkipList(Compare compare, int32_t nodes_per_block = 1000)
      : compare_(compare), nodes_per_block_(nodes_per_block) {
    clear();
  }
  SkipList(const SkipList&) = delete;
  SkipList& operator=(const SkipList&) = delete;

  int32_t size() const { return size_; }

  // Links a copy of the record before all records equal to it; it becomes the current one.
  Record* insert(const Record& record);

  // The first record that does not sort before the key, or null; it becomes the current one.
  Record* seek(const Record& key) {
    search(key);
    return current();
  }
  // The same, but null unless the record equals the key.
  Record* find(const Record& key) { return search(key) ? current() : nullptr; }

  // The list's own position. Each answers the record it stops on, or null past either end.
  Record* current() const { return before_first_ ? nullptr : link(path_[0], 0); }
  Record* first();
  Record* next();
  Record* previous();
  void to_end();

  // Takes the current record out and answers the one that follows it.
  Record* remove_current();

  void clear();

  // The record behind one that is on a list, or null.
  static Record* after(const Record* record) { return link(record, 0); }

  // A position of its own on the list; removing the record it stands on makes it invalid.
  class Cursor {
   public:
    Cursor() = default;
    explicit Cursor(const SkipList& list) : head_(list.head()), at_(head_) {}  // before the first
    Record* first() {
      at_ = head_;
      return next();
    }
    Record* next() { return at_ = at_ ? link(at_, 0) : nullptr; }
    Record* current() const { return at_ == head_ ? nullptr : at_; }
    void stand_on_current_of(const SkipList& list) {
      head_ = list.head();
      at_ = list.current();
    }

   private:
    Record* head_ = nullptr;
    Record* at_ = nullptr;
  };

 private:
  static constexpr int kLevels = 12;
  static constexpr std::size_t kRecordBytes =
      (sizeof(Record) + sizeof(void*) - 1) / sizeof(void*) * sizeof(void*);
  static constexpr std::size_t kMeanLinkBytes = 10;

  // The chance that a node's level is at most k: one in eight climbs to level 1, of those one in
  // four to each further level.
  static constexpr double kLevelChances[kLevels] = {
      1 - 0x1p-3,  1 - 0x1p-5,  1 - 0x1p-7,  1 - 0x1p-9,  1 - 0x1p-11, 1 - 0x1p-13,
      1 - 0x1p-15, 1 - 0x1p-17, 1 - 0x1p-19, 1 - 0x1p-21, 1 - 0x1p-23, 1};

  using Block = std::unique_ptr<std::byte, KN_BlockDeleter>;

  static Record*& link(const Record* node, int level) {
    return reinterpret_cast<Record**>(const_cast<Record*>(node))[-1 - level];
  }
  Record* head() const {
    return reinterpret_cast<Record*>(const_cast<Record**>(head_links_ + kLevels + 1));
  }

  bool search(const Record& key);
  Record* take_node(int& level);
  void add_block();

  [[no_unique_address]] Compare compare_;
  bool before_first_ = false;
  int32_t size_ = 0;
  int32_t nodes_per_block_;
  Record* path_[kLevels + 1];
  Record* head_links_[kLevels + 1];
  Record* free_nodes_ = nullptr;  // chained through their bottom links
  std::byte* fresh_ = nullptr;    // room for new nodes in the newest block
  std::byte* fresh_end_ = nullptr;
  std::vector<Block> blocks_;
  RandomGenerator random_;
};

// Moves the position before the first record that does not sort before the key, and answers whether
// that record equals the key. Starts from the old position: climbs from there as far as the key is
// away, then descends.
template <class Record, class Compare>
bool SkipList<Record, Compare>::search(const Record& key) {
  before_first_ = false;
  Record* bound = nullptr;  // the first record known not to sort before the key
  bool equal = false;
  const auto reaches = [&](Record* record) {
    const int order = compare_(key, *record);
    if (order > 0) return false;
    bound = record;
    equal = order == 0;
    return true;
  };

  int level = 0;
  Record* at = path_[0];
  if (at != head() && reaches(at)) {
    do {
      while (path_[level] == bound) ++level;
      at = path_[level];
    } while (at != head() && reaches(at));
  } else {
    Record* ahead = link(at, 0);
    while (ahead && (ahead == at || !reaches(ahead))) {
      at = ahead;
      ++level;
      ahead = link(path_[level], level);
    }
  }

  while (level-- > 0) {
    Record* ahead = link(at, level);
    while (ahead && ahead != bound && !reaches(ahead)) {
      at = ahead;
      ahead = link(at, level);
    }
    path_[level] = at;
  }
  return equal;
}

template <class Record, class Compare>
Record* SkipList<Record, Compare>::insert(const Record& record) {
  if (size_ == std::numeric_limits<int32_t>::max()) throw SkipListError();
  int top;
  Record* node = new (take_node(top)) Record(record);
  search(*node);
  for (int level = 0; level <= top; ++level) {
    link(node, level) = link(path_[level], level);
    link(path_[level], level) = node;
  }
  ++size_;
  return node;
}

// A removed node keeps its links; while it is free, its first byte holds its level.
template <class Record, class Compare>
Record* SkipList<Record, Compare>::take_node(int& level) {
  if (Record* node = free_nodes_) {
    free_nodes_ = link(node, 0);
    level = *reinterpret_cast<const unsigned char*>(node);
    return node;
  }
  level = RandomIndex(random_, kLevelChances);
  const std::size_t link_bytes = (level + 1) * sizeof(Record*);
  if (static_cast<std::size_t>(fresh_end_ - fresh_) < link_bytes + kRecordBytes) add_block();
  std::byte* node = fresh_ + link_bytes;
  fresh_ = node + kRecordBytes;
  return reinterpret_cast<Record*>(node);
}

// A list that has grown long takes the large blocks that others leave behind: their memory has been
// used before, which spares the page faults.
template <class Record, class Compare>
void SkipList<Record, Compare>::add_block() {
  constexpr std::size_t kSmallBlocks = 8, kLargeBlockBytes = 524288;
  const std::size_t bytes =
      blocks_.size() >= kSmallBlocks
          ? kLargeBlockBytes
          : nodes_per_block_ * (kRecordBytes + kMeanLinkBytes) + kLevels * sizeof(Record*);
  Block block(static_cast<std::byte*>(KN_Block_Alloc(bytes)));
  if (!block) throw std::bad_alloc();
  blocks_.push_back(std::move(block));
  fresh_ = blocks_.back().get();
  fresh_end_ = fresh_ + bytes;
}

template <class Record, class Compare>
Record* SkipList<Record, Compare>::first() {
  before_first_ = false;
  for (int level = 0; path_[level] != head(); ++level) path_[level] = head();
  return current();
}

template <class Record, class Compare>
Record* SkipList<Record, Compare>::next() {
  if (before_first_) return first();
  Record* at = current();
  if (!at) return nullptr;
  for (int level = 0; link(path_[level], level) == at; ++level) path_[level] = at;
  return current();
}

template <class Record, class Compare>
Record* SkipList<Record, Compare>::previous() {
  Record* at = path_[0];
  if (at == head()) {
    before_first_ = size_ > 0;
    return nullptr;
  }
  int level = 0;
  while (path_[level] == at) ++level;
  Record* from = path_[level];
  while (level-- > 0) {
    while (link(from, level) != at) from = link(from, level);
    path_[level] = from;
  }
  return at;
}

template <class Record, class Compare>
void SkipList<Record, Compare>::to_end() {
  before_first_ = false;
  int level = 0;
  while (link(path_[level], level)) ++level;
  Record* at = path_[level];
  while (level-- > 0) {
    while (Record* ahead = link(at, level)) at = ahead;
    path_[level] = at;
  }
}

template <class Record, class Compare>
Record* SkipList<Record, Compare>::remove_current() {
  Record* node = current();
  if (!node) return nullptr;
  int levels = 0;
  for (; link(path_[levels], levels) == node; ++levels)
    link(path_[levels], levels) = link(node, levels);
  link(node, 0) = free_nodes_;
  free_nodes_ = node;
  *reinterpret_cast<unsigned char*>(node) = static_cast<unsigned char>(levels - 1);
  --size_;
  return current();
}

template <class Record, class Compare>
void SkipList<Record, Compare>::clear() {
  std::fill(std::begin(head_links_), std::end(head_links_), nullptr);
  std::fill(std::begin(path_), std::end(path_), head());
  before_first_ = false;
  size_ = 0;
  free_nodes_ = nullptr;
  fresh_ = fresh_end_ = nullptr;
  blocks_.clear();
}
