/*
 * Replaces the global allocation functions, so that a thread's allocations fail once its count is
 * used up.
 */
#include "tests/exchange/memory_shortage.h"

#include <cstdlib>
#include <limits>
#include <new>

namespace {

constexpr int64_t kEnough = std::numeric_limits<int64_t>::max();
thread_local int64_t allocations_left = kEnough;

}  // namespace

MemoryShortage::MemoryShortage(int64_t allocations) {
  allocations_left = allocations;
}
MemoryShortage::~MemoryShortage() {
  allocations_left = kEnough;
}

void* operator new(std::size_t bytes, const std::nothrow_t&) noexcept {
  // Freeing gives nothing back: after the last allowed piece each request fails until the shortage
  // ends.
  if (allocations_left == 0) return nullptr;
  --allocations_left;
  // Even zero bytes must yield a pointer, as null means failure.
  return std::malloc(bytes ? bytes : 1);
}
void* operator new(std::size_t bytes) {
  if (void* memory = operator new(bytes, std::nothrow)) return memory;
  throw std::bad_alloc();
}
void operator delete(void* memory) noexcept {
  std::free(memory);
}
void operator delete(void* memory, std::size_t) noexcept {
  std::free(memory);
}
