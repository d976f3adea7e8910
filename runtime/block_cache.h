#pragma once

// Memory for large working records. Blocks of 256 to 512 KB are recycled through a process-wide,
// lock-free cache of up to 100 freed blocks; all other sizes come from the system.

#include <cstddef>
#include <cstdint>
#include <memory>

// At least `size` bytes, not cleared, aligned for any record; null when there is no memory.
void* KN_Block_Alloc(std::size_t size);
void KN_Block_Free(void* block);

// Gives every cached block back to the system and answers how many there were.
int32_t KN_BlockCache_Purge();

// A cached block holds on to the 32 MB that it was cut from. This gives back all but those of one
// such region, for when a large piece of work is over.
void KN_BlockCache_Trim();

struct KN_BlockDeleter {
  template <class T>
  void operator()(T* record) const {
    record->~T();
    KN_Block_Free(record);
  }
};

// A large record in a block of its own.
template <class T>
using KN_BlockPtr = std::unique_ptr<T, KN_BlockDeleter>;

// Makes a record in a block; null when there is no memory.
template <class T, class... Arguments>
KN_BlockPtr<T> KN_Block_Make(Arguments&&... arguments) {
  void* block = KN_Block_Alloc(sizeof(T));
  if (!block) return nullptr;
  try {
    return KN_BlockPtr<T>(new (block) T(static_cast<Arguments&&>(arguments)...));
  } catch (...) {
    KN_Block_Free(block);
    throw;
  }
}
