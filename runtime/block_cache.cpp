#include "runtime/block_cache.h"

#include <atomic>
#include <cstdlib>
#include <mutex>
#include <new>
#include <utility>

#include "platform/large_pages.h"

#if __has_include(<sanitizer/asan_interface.h>)  // it comes with the sanitizers, not the compiler
#include <sanitizer/asan_interface.h>
#else
#define ASAN_POISON_MEMORY_REGION(memory, size) ((void)(memory), (void)(size))
#define ASAN_UNPOISON_MEMORY_REGION(memory, size) ((void)(memory), (void)(size))
#endif

// The cache is an array of slots that hold a block or nothing. Blocks come and go by one atomic
// exchange on a slot, so no thread waits for another and none can take a block twice. Looking
// through a hundred slots costs nothing beside what is done with half a megabyte.
//
// New blocks are cut from regions in large pages. A run that fills its memory for the first time
// would else spend more time on page faults than on its work. For the same reason a region hands
// out again what came back to it; it is freed when no block of it is in use or in the cache.

namespace {

constexpr std::size_t kSmallestCached = 262144;
constexpr std::size_t kCachedBytes = 524288;  // room of every cached block, whatever was asked for
constexpr int kSlots = 100;

constexpr std::size_t kLine = 64;  // of the processor's caches: records that fill one lie in one

struct Region;

// Lies in front of each block.
struct alignas(kLine) Header {
  Region* region;          // null for blocks of other sizes than the cached ones
  Header* next = nullptr;  // among the region's blocks that came back
};

// Lies at the start of its memory.
struct alignas(kLine) Region {
  Region* next;
  Header* returned = nullptr;
  int cut = 0;   // blocks made so far
  int used = 0;  // of these, the ones that are not with the region
};

constexpr std::size_t kRegionBytes = 16 * kLargePage;
constexpr std::size_t kStride = sizeof(Header) + kCachedBytes;
constexpr int kBlocksInRegion = (kRegionBytes - sizeof(Region)) / kStride;

constinit std::mutex region_lock;
constinit Region* regions = nullptr;  // newest first

bool has_room(const Region& region) {
  return region.returned || region.cut < kBlocksInRegion;
}

Region* add_region() {
  void* memory = std::aligned_alloc(kLargePage, kRegionBytes);
  if (!memory) return nullptr;
  prefer_large_pages(memory, kRegionBytes);
  return regions = new (memory) Region{regions};
}

Header* take_from_region() {
  const std::lock_guard lock(region_lock);
  Region* region = regions;
  while (region && !has_room(*region)) region = region->next;
  if (!region) region = add_region();
  if (!region) return nullptr;
  ++region->used;
  if (region->returned) return std::exchange(region->returned, region->returned->next);
  std::byte* blocks = reinterpret_cast<std::byte*>(region + 1);
  return new (blocks + kStride * region->cut++) Header{region};
}

void return_to_region(Header* header) {
  const std::lock_guard lock(region_lock);
  Region* region = header->region;
  header->next = std::exchange(region->returned, header);
  if (--region->used > 0) return;
  Region** link = &regions;
  while (*link != region) link = &(*link)->next;
  *link = region->next;
  ASAN_UNPOISON_MEMORY_REGION(region, kRegionBytes);
  std::free(region);
}

void give_back(Header* header) {
  if (header->region) {
    return_to_region(header);
  } else {
    std::free(header);
  }
}

constinit std::atomic<Header*> slots[kSlots]{};

// Blocks come and go at the bottom: those that were freed last are still in the processor's caches,
// and found at once.
Header* take_cached() {
  for (std::atomic<Header*>& slot : slots) {
    if (!slot.load(std::memory_order_relaxed)) continue;
    if (Header* header = slot.exchange(nullptr, std::memory_order_acquire)) return header;
  }
  return nullptr;
}

bool keep(Header* header) {
  for (std::atomic<Header*>& slot : slots) {
    Header* empty = nullptr;
    if (!slot.load(std::memory_order_relaxed) &&
        slot.compare_exchange_strong(empty, header, std::memory_order_release,
                                     std::memory_order_relaxed)) {
      return true;
    }
  }
  return false;
}

// Only to be compared with: another thread may free it.
const Region* oldest_region() {
  const std::lock_guard lock(region_lock);
  const Region* region = regions;
  while (region && region->next) region = region->next;
  return region;
}

}  // namespace

void* KN_Block_Alloc(std::size_t size) {
  if (size < kSmallestCached || size > kCachedBytes) {
    const std::size_t lines = (sizeof(Header) + size + kLine - 1) / kLine;
    void* memory = std::aligned_alloc(kLine, lines * kLine);
    return memory ? new (memory) Header{nullptr} + 1 : nullptr;
  }
  Header* header = take_cached();
  if (!header) header = take_from_region();
  if (!header) return nullptr;
  ASAN_UNPOISON_MEMORY_REGION(header + 1, kCachedBytes);
  return header + 1;
}

void KN_Block_Free(void* block) {
  if (!block) return;
  Header* header = static_cast<Header*>(block) - 1;
  if (header->region) {
    // The address sanitizer reports whoever still uses the block while it lies in the cache.
    ASAN_POISON_MEMORY_REGION(block, kCachedBytes);
    if (keep(header)) return;
  }
  give_back(header);
}

int32_t KN_BlockCache_Purge() {
  int32_t purged = 0;
  for (std::atomic<Header*>& slot : slots) {
    if (Header* header = slot.exchange(nullptr, std::memory_order_acquire)) {
      give_back(header);
      ++purged;
    }
  }
  return purged;
}

void KN_BlockCache_Trim() {
  const Region* spared = oldest_region();
  for (std::atomic<Header*>& slot : slots) {
    Header* header = slot.exchange(nullptr, std::memory_order_acquire);
    if (header && !(header->region == spared && keep(header))) give_back(header);
  }
}
