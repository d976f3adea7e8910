/*
 * Recycles the word arrays of channel caches through atomic slots, so that threads take and return
 * them without a lock.
 */
#include "runtime/channel_memory.h"

#include <atomic>

#include "runtime/channels.h"

namespace {

constexpr int kMostSpares = 15;  // one for each track and for each slot of their operation

constinit std::atomic<int32_t*> spares[kMostSpares]{};

// The shared pointers' deleter: it runs when the last owner, cache or view, lets go, and frees the
// array if no slot is empty.
void keep_or_free(int32_t* memory) {
  for (std::atomic<int32_t*>& spare : spares) {
    int32_t* none = nullptr;
    if (spare.compare_exchange_strong(none, memory)) return;
  }
  delete[] memory;
}

}  // namespace

std::shared_ptr<int32_t[]> KN_ChannelMemory_Take() {
  for (std::atomic<int32_t*>& spare : spares)
    if (int32_t* memory = spare.exchange(nullptr)) return {memory, keep_or_free};
  return {new int32_t[KN_ChannelCache::kMemoryWords], keep_or_free};
}

void KN_ChannelMemory_Purge() {
  for (std::atomic<int32_t*>& spare : spares) delete[] spare.exchange(nullptr);
}
