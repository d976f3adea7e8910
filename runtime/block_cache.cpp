#include "runtime/block_cache.h"

#include <sanitizer/asan_interface.h>

#include <atomic>
#include <cstdlib>

// The cache is an array of slots that hold a block or nothing. Blocks come and go by one atomic
// exchange on a slot, so no thread waits for another and none can take a block twice. Looking
// through a hundred slots costs nothing beside what is done with half a megabyte.

namespace {

constexpr std::size_t kSmallestCached = 262144;
constexpr std::size_t kCachedBytes = 524288;  // room of every cached block, whatever was asked for
constexpr int kSlots = 100;

// Lies in front of each block.
struct alignas(16) Header {
  bool cached_size;
};

constinit std::atomic<Header*> slots[kSlots]{};

// Takes from the top and fills from the bottom: the block that was freed last is still in the
// processor's caches.
Header* take_cached() {
  for (int i = kSlots - 1; i >= 0; --i) {
    if (!slots[i].load(std::memory_order_relaxed)) continue;
    if (Header* header = slots[i].exchange(nullptr, std::memory_order_acquire)) return header;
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

}  // namespace

void* KN_Block_Alloc(std::size_t size) {
  const bool cached_size = size >= kSmallestCached && size <= kCachedBytes;
  Header* header = cached_size ? take_cached() : nullptr;
  if (!header) {
    header =
        static_cast<Header*>(std::malloc(sizeof(Header) + (cached_size ? kCachedBytes : size)));
    if (!header) return nullptr;
    header->cached_size = cached_size;
  } else {
    ASAN_UNPOISON_MEMORY_REGION(header + 1, kCachedBytes);
  }
  return header + 1;
}

void KN_Block_Free(void* block) {
  if (!block) return;
  Header* header = static_cast<Header*>(block) - 1;
  if (header->cached_size) {
    // The address sanitizer reports whoever still uses the block while it lies in the cache.
    ASAN_POISON_MEMORY_REGION(block, kCachedBytes);
    if (keep(header)) return;
  }
  std::free(header);
}

int32_t KN_BlockCache_Purge() {
  int32_t purged = 0;
  for (std::atomic<Header*>& slot : slots) {
    if (Header* header = slot.exchange(nullptr, std::memory_order_acquire)) {
      std::free(header);
      ++purged;
    }
  }
  return purged;
}
