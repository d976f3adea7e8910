#pragma once

// Some tables say in the engine log which of them could not grow.

#include <new>

#include "runtime/log.h"

// Runs an insertion. When memory is missing, logs the number of the site and throws
// KN_STATUS_BOOKKEEPING_MEMORY.
template <class Insertion>
decltype(auto) KN_Insert_At_Site(int32_t site, Insertion&& insertion) {
  try {
    return insertion();
  } catch (const std::bad_alloc&) {
    if (KN_Log_Enabled()) KN_Log_Print(KN_Log_Stream(), "Out of memory %d\n", site);
    throw KN_STATUS_BOOKKEEPING_MEMORY;
  }
}

// The same for making a vector at least so long.
template <class Vector>
void KN_Grow_At_Site(int32_t site, Vector& vector, std::size_t size) {
  if (vector.size() < size) KN_Insert_At_Site(site, [&] { vector.resize(size); });
}
