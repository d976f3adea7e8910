#pragma once

// The growing lists in which the geometry of one result feature is collected before its record is
// written: its vertices, their values, and which sources own the segments between them. They are
// emptied and used again from feature to feature.
//
// Items lie on any 32-bit word, since a memory cache may lend the room for them. A closed list has
// no room and opens with its first item.

#include "glenvor/request.h"
#include "ovproc/base/class_list.h"
#include "ovproc/base/geometry.h"
#include "ovproc/base/vertex_attrs.h"
#include "runtime/unaligned.h"

// Who lends a list its room: the hook, working on the cache, or the heap where there is no hook.
struct OvListStorage {
  KN_ListStorageHook hook = nullptr;
  KN_MemoryCache* cache = nullptr;
};

struct OvListRoom {
  int32_t* words = nullptr;  // null while the list is closed
  int32_t capacity = 0;      // items
  int32_t count = 0;
  OvListStorage storage;  // set it while the list is closed
};

// Gives the list room for 500 items, for twice as many, or, from 256,000 on, for 10,000 more.
// Throws OV_OUTPUT_SPLIT when there is no memory or the list would not fit into a record, and what
// the hook answers.
void ov_output_list_grow(OvListRoom& list, int32_t item_words);

// Closes the list, whatever the hook answers, and then throws that.
void ov_output_list_free(OvListRoom& list);

template <class Item>
struct OvResultList : OvListRoom {
  static constexpr int32_t kItemWords = sizeof(Item) / sizeof(int32_t);

  Item operator[](int32_t i) const { return load<Item>(at(i)); }
  void set(int32_t i, const Item& item) { store<Item>(at(i), item); }

  void append(const Item& item) {
    if (count == capacity) [[unlikely]]
      ov_output_list_grow(*this, kItemWords);
    set(count++, item);
  }

 private:
  int32_t* at(int32_t i) const { return words + int64_t{i} * kItemWords; }
};

using OvXYList = OvResultList<OvPoint>;

// One value of a vertex, in the layout that records and storage hooks know. The key is positive in
// a vertex's first entry and negated in its others.
#pragma pack(push, 4)
struct OvResultValue {
  int32_t key;
  int64_t z, m;  // or OV_GRID_NULL
  uint32_t point_id;
};
#pragma pack(pop)
static_assert(sizeof(OvResultValue) == 24);

// While vertices have values, each of them has at least one entry, and so has each part separator:
// readers find a vertex's values by counting positive keys.
struct OvZMList : OvResultList<OvResultValue> {
  bool has_z = false, has_m = false, has_ids = false;
};

// Appends the values of the next vertex. Those that only mark a lengthened line end are left out;
// where none remains, and for an absent list, `placeholder` says whether an empty entry stands in.
void ov_output_zmlist_append_chain(OvZMList& list, const OvAttrList* values, bool placeholder);

// Appends an empty entry.
void ov_output_zmlist_end_part(OvZMList& list);

// Removes the values of the last two vertices.
void ov_output_zmlist_drop_two(OvZMList& list);

// Brings the entries into the form of a record, which holds only what some vertex has, and gives
// the words of one; 0 when no vertex has a value. Empty the list afterwards.
int32_t ov_output_zmlist_compact(OvZMList& list);

// Vertices whose segments belong to one source feature. A run with several sources has one group
// for each, with the same vertices, in the order of the segments' list.
struct OvReferenceGroup {
  int32_t first;  // from 1
  int32_t count;
  OvClassKey source;
};

struct OvRefList : OvResultList<OvReferenceGroup> {
  int32_t last_set = 0;  // groups at the end that cover the same vertices
};

// Adds the sources of the segment that leaves a vertex to the last run when they continue it, else
// as new groups.
void ov_output_reflist_append(OvRefList& list, int32_t vertex, const OvClassList& sources,
                              bool new_group);

// Ends the runs before the last of so many vertices: no segment leaves it.
void ov_output_reflist_trim(OvRefList& list, int32_t vertices);
