#pragma once

// The contexts, graphs and classes that are open in the process. A host may hand in a pointer to
// one that was closed and freed, so the pointer is looked up here before it is followed. The lists
// of the contexts cannot serve: only the record tells its context, and other threads change theirs.
//
// All functions may be called from any thread.

#include <memory>
#include <variant>

#include "runtime/ptr_list.h"

struct KN_Class;
struct KN_Context;
struct KN_Graph;

using KN_OpenRecord = std::variant<const KN_Context*, const KN_Graph*, const KN_Class*>;

void KN_OpenRecords_Add(KN_OpenRecord record, KN_Context& context);  // throws std::bad_alloc
void KN_OpenRecords_Remove(KN_OpenRecord record);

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
KN_Context* KN_OpenRecords_Find(KN_OpenRecord record);

// ---- The door of every exported function
//
// They answer what the host has handed in, and throw KN_STATUS_NOT_IN_LIST for a record that is
// closed; for none KN_STATUS_NULL_CONTEXT, KN_STATUS_NULL_ITEM or KN_STATUS_NULL_CLASS. A class
// whose graph is closed gives KN_STATUS_CLASS_NOT_IN_GRAPH.

KN_Context& KN_Required_Context(void* context);
KN_Graph& KN_Required(KN_Graph* graph);
KN_Class& KN_Required(KN_Class* cls);
KN_Class* KN_Optional(KN_Class* cls);  // none will do
