/*
 * Grows, moves and releases one block of 32-bit words, on the heap or in a memory cache. Growth
 * tries a generous size first, then the exact one, and throws when neither works. A block enters a
 * cache only above 65536 words and stays in that cache until it is given back.
 */
#include "request/geometry_array.h"

#include <algorithm>
#include <cstdlib>

#include "runtime/out_of_memory.h"

namespace {

constexpr int64_t kMostWords = INT32_MAX;
constexpr int64_t kSmallWords = 65536;

}  // namespace

// Asks for half as much again, so that a feature of many records grows in few steps, and makes do
// with what is needed.
void KN_GeometryRoom::grow(int64_t words, KN_MemoryCache* cache) {
  const int64_t limit = words <= kSmallWords ? kSmallWords : kMostWords;
  // The cap keeps a small request on the heap: at capacity 60000, asking for 60001 tries 65536,
  // not 90000.
  const int64_t ample = std::min(capacity_ + capacity_ / 2, limit);
  if (words < ample && resize(ample, cache)) return;
  if (words <= kMostWords && resize(words, cache)) return;
  if (cache_) throw KN_STATUS_POOL_GROW;
  if (cache && words > kSmallWords) throw KN_STATUS_POOL_ALLOC;
  KN_Insert_At_Site(name_.site, [] { throw std::bad_alloc(); });
}

bool KN_GeometryRoom::resize(int64_t words, KN_MemoryCache* cache) {
  const auto size = static_cast<int32_t>(words);
  int32_t* resized;
  if (cache_) {
    resized = KN_MemoryCache_Realloc(*cache_, words_, size, name_.tag);
  } else if (cache && words > kSmallWords) {
    resized = KN_MemoryCache_Alloc(*cache, size, name_.tag);
    if (resized && words_) std::memcpy(resized, words_, capacity_ * sizeof(int32_t));
    if (resized) {
      std::free(words_);
      cache_ = cache;
    }
  } else {
    resized = static_cast<int32_t*>(std::realloc(words_, words * sizeof(int32_t)));
  }
  // No member has changed yet, so grow can try again with the exact size.
  if (!resized) return false;
  words_ = resized;
  capacity_ = words;
  return true;
}

void KN_GeometryRoom::trim() {
  if (capacity_ > kSmallWords && !give_back()) throw KN_STATUS_POOL_FREE;
}

bool KN_GeometryRoom::give_back() {
  // The members are emptied before the release, so that the destructor does not free a refused
  // block again.
  int32_t* const words = std::exchange(words_, nullptr);
  KN_MemoryCache* const cache = std::exchange(cache_, nullptr);
  capacity_ = 0;
  if (cache) return KN_MemoryCache_Free(*cache, words);
  std::free(words);
  return true;
}
