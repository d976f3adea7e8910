#pragma once

// The attribute rows of a result feature, read back from the records of its sources.
//
// A list keeps its memory from feature to feature. The rows that it gives out, with all texts,
// times and blobs, stay valid until the list is cleared or destroyed.

#include <memory>
#include <vector>

#include "glenvor/records.h"

struct KN_ChannelCache;

struct KN_AttrList {
  struct Row;

  // Put in front of every row that is loaded from now on. Each row has copies, also of their names,
  // since the host may change what it is given. What their values point to must outlive the rows.
  std::vector<KN_Attribute> fixed;

  int64_t value = 0;  // the 64-bit value of the record loaded last

  std::vector<KN_AttributeRow*> rows;  // ends with a null pointer: the rows of a KN_Feature
  std::vector<std::unique_ptr<Row>> pool;

  KN_AttrList();
  ~KN_AttrList();
  KN_AttrList(const KN_AttrList&) = delete;
  KN_AttrList& operator=(const KN_AttrList&) = delete;
};

// Appends the row that lies in a record. Throws KN_STATUS_ATTRIBUTE_READ when the record cannot be
// read and KN_STATUS_BOOKKEEPING_MEMORY when memory is missing.
void KN_AttrList_Load_Record(KN_AttrList& list, KN_ChannelCache& cache, int32_t channel,
                             int64_t record);

// Takes away the rows and the fixed attributes.
void KN_AttrList_Clear(KN_AttrList& list);
