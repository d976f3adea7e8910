#include "runtime/open_records.h"

#include <cstddef>
#include <map>
#include <mutex>
#include <new>

#include "glenvor/records.h"

namespace {

using Records = std::map<KN_OpenRecord, KN_Context*>;

constinit std::mutex records_lock;

// Made without memory from the heap, and never destroyed: a host may close its contexts while the
// process ends.
Records& records() {
  alignas(Records) static std::byte room[sizeof(Records)];
  static Records& open = *new (room) Records;
  return open;
}

template <class Record>
Record& required(Record* record, KN_STATUS without) {
  if (!record) throw without;
  if (!KN_OpenRecords_Find(record)) throw KN_STATUS_NOT_IN_LIST;
  return *record;
}

}  // namespace

void KN_OpenRecords_Add(KN_OpenRecord record, KN_Context& context) {
  const std::lock_guard lock(records_lock);
  records()[record] = &context;
}

void KN_OpenRecords_Remove(KN_OpenRecord record) {
  const std::lock_guard lock(records_lock);
  records().erase(record);
}

KN_Context* KN_OpenRecords_Find(KN_OpenRecord record) {
  const std::lock_guard lock(records_lock);
  const auto found = records().find(record);
  return found == records().end() ? nullptr : found->second;
}

KN_Context& KN_Required_Context(void* context) {
  return required(static_cast<KN_Context*>(context), KN_STATUS_NULL_CONTEXT);
}

KN_Graph& KN_Required(KN_Graph* graph) {
  return required(graph, KN_STATUS_NULL_ITEM);
}

KN_Class& KN_Required(KN_Class* cls) {
  KN_Class& open = required(cls, KN_STATUS_NULL_CLASS);
  if (!KN_OpenRecords_Find(open.graph)) throw KN_STATUS_CLASS_NOT_IN_GRAPH;
  return open;
}

KN_Class* KN_Optional(KN_Class* cls) {
  return cls ? &KN_Required(cls) : nullptr;
}
