#pragma once

// The graphs and classes that are open in the process. A host may hand in a pointer to one that was
// closed and freed, so the pointer is looked up here before it is followed. The lists of the
// contexts cannot serve: only the record tells its context, and other threads change theirs.
//
// All functions may be called from any thread.

#include <memory>

#include "runtime/ptr_list.h"

struct KN_Context;

void KN_OpenRecords_Add(const void* record, KN_Context& context);  // throws std::bad_alloc
void KN_OpenRecords_Remove(const void* record);

// Hands a new record to a list of its context, and enters it here: both or neither.
template <class Record>
Record* KN_OpenRecords_Append(KN_Context& context, KN_PtrList<Record>& list,
                              std::unique_ptr<Record> record) {
  KN_OpenRecords_Add(record.get(), context);
  try {
    KN_PtrList_Append(list, record.get());
  } catch (...) {
    KN_OpenRecords_Remove(record.get());
    throw;
  }
  return record.release();
}

// The context in which the record is open, or null.
KN_Context* KN_OpenRecords_Find(const void* record);
