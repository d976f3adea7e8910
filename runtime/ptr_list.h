#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <new>

#include "runtime/status.h"

// A growing array of pointers that ends with a null pointer, so that hosts can walk it. It owns its
// items, which were made with new. `count` is the number of items plus 2.
template <class Item>
struct KN_PtrList {
  int32_t count = 2;
  int32_t capacity = 10;
  Item** items = static_cast<Item**>(std::calloc(10, sizeof(Item*)));

  KN_PtrList() {
    if (!items) throw std::bad_alloc();
  }
  ~KN_PtrList() {
    for (Item* item : *this) delete item;
    std::free(items);
  }
  KN_PtrList(const KN_PtrList&) = delete;
  KN_PtrList& operator=(const KN_PtrList&) = delete;

  int32_t size() const { return count - 2; }
  Item** begin() const { return items; }
  Item** end() const { return items + size(); }
  bool contains(const Item* item) const { return std::find(begin(), end(), item) != end(); }
};

// Appends an item; the list owns it once the call returns. Throws KN_STATUS_BOOKKEEPING_MEMORY when
// it cannot grow.
template <class Item>
Item* KN_PtrList_Append(KN_PtrList<Item>& list, Item* item) {
  if (list.count > list.capacity) {
    Item** grown = static_cast<Item**>(std::realloc(list.items, 2 * list.capacity * sizeof(Item*)));
    if (!grown) throw KN_STATUS_BOOKKEEPING_MEMORY;
    list.items = grown;
    std::fill(grown + list.capacity, grown + 2 * list.capacity, nullptr);
    list.capacity *= 2;
  }
  list.items[list.size()] = item;
  ++list.count;
  return item;
}

// Takes an item out without freeing it; the last item moves into the hole. Throws
// KN_STATUS_NULL_ITEM for a null item and KN_STATUS_NOT_IN_LIST for one that the list does not
// hold.
template <class Item>
void KN_PtrList_Detach(KN_PtrList<Item>& list, Item* item) {
  if (!item) throw KN_STATUS_NULL_ITEM;
  Item** found = std::find(list.begin(), list.end(), item);
  if (found == list.end()) throw KN_STATUS_NOT_IN_LIST;
  --list.count;
  *found = list.items[list.size()];
  list.items[list.size()] = nullptr;
}

// The same, and frees the item.
template <class Item>
void KN_PtrList_Remove(KN_PtrList<Item>& list, Item* item) {
  KN_PtrList_Detach(list, item);
  delete item;
}
