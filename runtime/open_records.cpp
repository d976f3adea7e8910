#include "runtime/open_records.h"

#include <cstddef>
#include <map>
#include <mutex>
#include <new>

namespace {

using Records = std::map<const void*, KN_Context*>;

constinit std::mutex records_lock;

// Made without memory from the heap, and never destroyed: a host may close its contexts while the
// process ends.
Records& records() {
  alignas(Records) static std::byte room[sizeof(Records)];
  static Records& open = *new (room) Records;
  return open;
}

}  // namespace

void KN_OpenRecords_Add(const void* record, KN_Context& context) {
  const std::lock_guard lock(records_lock);
  records()[record] = &context;
}

void KN_OpenRecords_Remove(const void* record) {
  const std::lock_guard lock(records_lock);
  records().erase(record);
}

KN_Context* KN_OpenRecords_Find(const void* record) {
  const std::lock_guard lock(records_lock);
  const auto found = records().find(record);
  return found == records().end() ? nullptr : found->second;
}
