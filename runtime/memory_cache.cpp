#include "runtime/memory_cache.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <vector>

#include "platform/large_pages.h"
#include "runtime/locks.h"
#include "runtime/log.h"
#include "runtime/memory_status.h"

// The blocks lie in one array in address order and tile the arena; no two free ones are neighbours.
// There are a few hundred at most, for which walking and shifting an array is faster than any tree.

namespace {

constexpr double kShare = 0.15;  // of the usable memory
constexpr double kSmallestShare = 3.6e8;
constexpr int32_t kLargestArena = 2'146'483'648;  // bytes; a size has to fit in 32 bits
constexpr int32_t kSmallestArena = 120'000'000;
constexpr int32_t kArenaStep = 1'000'000;  // less, when an arena cannot be had

struct Block {
  int32_t start;  // in words from the start of the arena
  int32_t words;
  int32_t id;
  int32_t tag;
  bool free;
};

struct FreeArena {
  void operator()(int32_t* words) const { std::free(words); }
};

// In large pages: a large feature that is put together in fresh memory would else spend more time
// on page faults than on its copying.
int32_t* make_arena(int32_t bytes) {
  const std::size_t size = (bytes + kLargePage - 1) / kLargePage * kLargePage;
  void* const arena = std::aligned_alloc(kLargePage, size);
  if (arena) prefer_large_pages(arena, size);
  return static_cast<int32_t*>(arena);
}

}  // namespace

struct KN_MemoryCache {
  std::unique_ptr<int32_t[], FreeArena> arena;
  int32_t size = 0, shape_limit = 0;  // bytes
  std::vector<Block> blocks;
  int32_t last_id = 0;
  int32_t most_words = 0;  // up to the highest end of a block that was cut from a larger one
  int32_t allocations = 0, reallocations = 0, frees = 0;
};

namespace {

using BlockIterator = std::vector<Block>::iterator;

// The used block that starts at an address, or the end. Callers ask with foreign addresses too.
BlockIterator find_used(KN_MemoryCache& cache, const void* address) {
  const auto bytes =
      reinterpret_cast<uintptr_t>(address) - reinterpret_cast<uintptr_t>(cache.arena.get());
  const auto end = cache.blocks.end();
  if (bytes >= static_cast<uintptr_t>(cache.size) || bytes % sizeof(int32_t)) return end;
  const auto start = static_cast<int32_t>(bytes / sizeof(int32_t));
  const auto found = std::ranges::lower_bound(cache.blocks, start, {}, &Block::start);
  return found != end && found->start == start && !found->free ? found : end;
}

// Cuts a block down to its first words. The rest joins a free block behind it or becomes one.
BlockIterator cut(KN_MemoryCache& cache, BlockIterator block, int32_t words) {
  const int32_t rest = block->words - words;
  auto next = block + 1;
  if (next != cache.blocks.end() && next->free) {
    next->start -= rest;
    next->words += rest;
  } else {
    next = cache.blocks.insert(next, {block->start + words, rest, ++cache.last_id, 0, true});
    block = next - 1;
  }
  block->words = words;
  return block;
}

// Gives a block words from the free block behind it; false when that one has too few.
bool grow(KN_MemoryCache& cache, BlockIterator block, int32_t words) {
  const int32_t more = words - block->words;
  const auto next = block + 1;
  if (next == cache.blocks.end() || !next->free || next->words < more) return false;
  block->words = words;
  next->start += more;
  next->words -= more;
  if (next->words == 0) cache.blocks.erase(next);
  return true;
}

}  // namespace

KN_MemoryCache* KN_MemoryCache_Create() {
  const double share = kShare * KN_Memory_Query_Status().usable();
  if (KN_Log_Enabled()) KN_Log_Print_Both("  CacheAvail:    %6.2f\n\n", share / 1e6);
  if (share < kSmallestShare) return nullptr;

  auto size = static_cast<int32_t>(std::min<double>(share, kLargestArena));
  for (; size >= kSmallestArena; size -= kArenaStep) {
    KN_MemoryCache* const cache = KN_MemoryCache_Create(size, size / 3);
    if (!cache) continue;
    if (KN_Log_Enabled()) KN_Log_Print_Both("  CacheSize:    %6.2f\n\n", size / 1e6);
    return cache;
  }
  return nullptr;
}

KN_MemoryCache* KN_MemoryCache_Create(int32_t bytes, int32_t shape_limit) {
  auto cache = std::make_unique<KN_MemoryCache>();
  cache->size = bytes;
  cache->shape_limit = shape_limit;
  cache->arena.reset(make_arena(bytes));
  if (!cache->arena) return nullptr;

  const auto words = static_cast<int32_t>(cache->size / sizeof(int32_t));
  cache->blocks.push_back({0, words, ++cache->last_id, 0, true});
  return cache.release();
}

void KN_MemoryCache_Delete(KN_MemoryCache* cache) {
  if (cache && KN_Log_Enabled()) KN_MemoryCache_Print_Info(*cache);
  delete cache;
}

int32_t* KN_MemoryCache_Alloc(KN_MemoryCache& cache, int32_t words, int32_t tag) {
  if (words <= 0) return nullptr;
  KN_LockGuard guard(KN_MemoryCacheLock);
  ++cache.allocations;
  auto block = std::ranges::find_if(
      cache.blocks, [words](const Block& block) { return block.free && block.words >= words; });
  if (block == cache.blocks.end()) return nullptr;
  if (block->words > words) {
    block = cut(cache, block, words);
    cache.most_words = std::max(cache.most_words, block->start + words);
  }
  block->free = false;
  block->tag = tag;
  return &cache.arena[block->start];
}

int32_t* KN_MemoryCache_Realloc(KN_MemoryCache& cache, void* address, int32_t words, int32_t tag) {
  if (words <= 0) return nullptr;
  int32_t old_words;
  {
    KN_LockGuard guard(KN_MemoryCacheLock);
    ++cache.reallocations;
    auto block = find_used(cache, address);
    if (block == cache.blocks.end()) return nullptr;
    old_words = block->words;
    if (words < old_words) block = cut(cache, block, words);
    if (words <= old_words || grow(cache, block, words)) {
      block->tag = tag;
      return static_cast<int32_t*>(address);
    }
  }
  // The old block is the caller's until it is freed: other tracks need not wait for the copy.
  int32_t* moved = KN_MemoryCache_Alloc(cache, words, tag);
  if (!moved) return nullptr;
  std::memcpy(moved, address, sizeof(int32_t) * old_words);
  KN_MemoryCache_Free(cache, address);
  return moved;
}

bool KN_MemoryCache_Free(KN_MemoryCache& cache, void* address) {
  KN_LockGuard guard(KN_MemoryCacheLock);
  ++cache.frees;
  auto block = find_used(cache, address);
  if (block == cache.blocks.end()) return false;
  block->free = true;
  if (const auto next = block + 1; next != cache.blocks.end() && next->free) {
    block->words += next->words;
    cache.blocks.erase(next);
  }
  if (block != cache.blocks.begin() && block[-1].free) {
    block->start = block[-1].start;
    block->words += block[-1].words;
    cache.blocks.erase(block - 1);
  }
  return true;
}

int32_t KN_MemoryCache_Third(const KN_MemoryCache& cache) {
  return cache.shape_limit;
}

void KN_MemoryCache_Print_Info(KN_MemoryCache& cache) {
  KN_LockGuard guard(KN_MemoryCacheLock);
  KN_Log_Print_Both(
      "\nMemory Cache Info\n"
      "============================================================\n\n"
      "         ID      START        END       SIZE   FREE   TRACE\n"
      " ---------- ---------- ---------- ---------- ------ -------\n");
  FILE* log = KN_Log_Stream();
  for (const Block& block : cache.blocks) {
    const int32_t* start = &cache.arena[block.start];
    KN_Log_Print(log, "%11d   %p   %p %10d %6d   %5d\n", block.id, static_cast<const void*>(start),
                 static_cast<const void*>(start + block.words - 1), block.words, block.free,
                 block.tag);
  }
  const double most_bytes = 4.0 * cache.most_words;
  KN_Log_Print_Both(
      "\nCache Size (bytes): %d\n"
      "Maximum used (bytes): %.0f\n"
      "Usage percentage: %f\n"
      "Number of elements: %d\n"
      "Number of allocs: %d\n"
      "Number of reallocs: %d\n"
      "Number of deallocs: %d\n",
      cache.size, most_bytes, most_bytes / cache.size * 100,
      static_cast<int32_t>(cache.blocks.size()), cache.allocations, cache.reallocations,
      cache.frees);
  KN_Log_Print(stdout, "============================================================\n\n");
  KN_Log_Print(log, "=============================================================\n\n");
}
