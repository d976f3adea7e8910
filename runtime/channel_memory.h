#pragma once

// The memory of channel caches. Every tile makes a cache and destroys it, and a megabyte that comes
// from the system each time costs more than a small tile's work; so a few freed ones are kept.

#include <cstdint>
#include <memory>

// KN_ChannelCache::kMemoryWords words, not cleared. Throws std::bad_alloc.
std::shared_ptr<int32_t[]> KN_ChannelMemory_Take();

// Gives those that are kept back to the system.
void KN_ChannelMemory_Purge();
