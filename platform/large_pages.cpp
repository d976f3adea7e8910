#include "platform/large_pages.h"

#include <sys/mman.h>

void prefer_large_pages(void* memory, std::size_t size) {
  madvise(memory, size, MADV_HUGEPAGE);
}
