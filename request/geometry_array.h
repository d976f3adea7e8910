#pragma once

// The growing arrays in which a result writer assembles a feature. They keep their room from
// feature to feature, so that reading many features back allocates nothing.
//
// Small room lies on the heap. Large room comes from the memory cache of a large operation, where
// there is one, and goes back there after each feature, so that the cache does not break up. Items
// lie on any 32-bit word. Missing memory throws KN_STATUS_BOOKKEEPING_MEMORY on the heap,
// KN_STATUS_POOL_ALLOC and KN_STATUS_POOL_GROW in a memory cache; the array is then unchanged.

#include <cstdint>
#include <utility>

#include "runtime/memory_cache.h"
#include "runtime/unaligned.h"

// The tag names a room in the table of the memory cache, the site in the engine log.
struct KN_RoomName {
  int32_t tag, site;
};

// Of a feature that is assembled or changed: where its new shape and parentage lie.
constexpr KN_RoomName kShapeRoom{1028, 1059}, kParentageRoom{1029, 1062};

class KN_GeometryRoom {
 public:
  explicit KN_GeometryRoom(const KN_RoomName& name) : name_(name) {}
  ~KN_GeometryRoom() { give_back(); }
  KN_GeometryRoom(const KN_GeometryRoom&) = delete;
  KN_GeometryRoom& operator=(const KN_GeometryRoom&) = delete;

  int32_t* words() const { return words_; }  // null while there is no room

  // Makes room for so many words in all and keeps what is there. The cache may be null.
  void reserve(int64_t words, KN_MemoryCache* cache) {
    if (words > capacity_) grow(words, cache);
  }

  // Gives large room back. KN_STATUS_POOL_FREE when the memory cache does not take it.
  void trim();

 private:
  void grow(int64_t words, KN_MemoryCache* cache);
  bool resize(int64_t words, KN_MemoryCache* cache);
  bool give_back();

  int32_t* words_ = nullptr;
  int64_t capacity_ = 0;
  KN_MemoryCache* cache_ = nullptr;  // in which the words lie; null for the heap
  KN_RoomName name_;
};

template <class Item>
struct KN_GeometryArray : KN_GeometryRoom {
  static constexpr int32_t kItemWords = sizeof(Item) / sizeof(int32_t);

  KN_GeometryArray(int32_t tag, int32_t site) : KN_GeometryRoom({tag, site}) {}

  int32_t count = 0;

  int32_t* at(int32_t i) const { return words() + int64_t{i} * kItemWords; }
  Item operator[](int32_t i) const { return load<Item>(at(i)); }
  void set(int32_t i, const Item& item) { store<Item>(at(i), item); }

  // Gives the array that many items; new ones hold nothing yet.
  void resize(int32_t items, KN_MemoryCache* cache) {
    reserve(int64_t{items} * kItemWords, cache);
    count = items;
  }

  // The same, with new items equal to `filler`.
  void resize(int32_t items, KN_MemoryCache* cache, const Item& filler) {
    const int32_t old = count;
    resize(items, cache);
    for (int32_t i = old; i < items; ++i) set(i, filler);
  }

  void append(const Item& item, KN_MemoryCache* cache) {
    reserve((int64_t{count} + 1) * kItemWords, cache);
    set(count++, item);
  }

  void clear() {
    count = 0;
    trim();
  }
};
