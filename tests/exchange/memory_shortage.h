#pragma once

#include <cstdint>

// While it lives, its thread gets no more than so many pieces of memory.
class MemoryShortage {
 public:
  explicit MemoryShortage(int64_t allocations);
  ~MemoryShortage();
  MemoryShortage(const MemoryShortage&) = delete;
  MemoryShortage& operator=(const MemoryShortage&) = delete;
};
