#pragma once

// One arena of 32-bit words for the geometry that a large operation assembles, shared by all its
// tracks. Blocks are handed out first-fit and merge with free neighbours when they return. Blocks
// are aligned to 4 bytes only: read wider values through load and store helpers.

#include <cstdint>

struct KN_MemoryCache;

// Takes 15 % of the memory that can still be had, at most 2 GB. Null when that is below 360 MB; the
// operation then works without a cache.
KN_MemoryCache* KN_MemoryCache_Create();

// A cache of so many bytes that grants one shape `shape_limit` of them, not a third: with it, small
// areas are oversized. Null when the bytes cannot be had.
KN_MemoryCache* KN_MemoryCache_Create(int32_t bytes, int32_t shape_limit);

void KN_MemoryCache_Delete(KN_MemoryCache* cache);

// Null when no free block is large enough, and for less than one word. The tag shows in the printed
// table.
int32_t* KN_MemoryCache_Alloc(KN_MemoryCache& cache, int32_t words, int32_t tag);

// Grows or shrinks a block, in place where that is possible. Null leaves the old block as it was.
int32_t* KN_MemoryCache_Realloc(KN_MemoryCache& cache, void* block, int32_t words, int32_t tag);

// False when the address is not the start of a used block.
bool KN_MemoryCache_Free(KN_MemoryCache& cache, void* block);

// The bytes that one shape may take.
int32_t KN_MemoryCache_Third(const KN_MemoryCache& cache);

// To standard output and the engine log: the blocks in address order, and how the cache was used.
void KN_MemoryCache_Print_Info(KN_MemoryCache& cache);
