#pragma once

// The ordered container for tables that may outgrow memory; no operation has one today. It orders
// records as SkipList does, equal ones newest first, and keeps at most 64 pages of 128 KB in
// memory, the rest in a temporary file. Runs of nearby keys work on one page and cost a few steps
// each.
//
// The address of a record holds until the list or one of its cursors is used again. Whatever needs
// a page that is not in memory may throw as KN_PageStore says; an insertion or removal that throws
// has changed nothing, but for a removal whose following record cannot be read.
//
// A page holds its records in any order, and behind them their numbers: first those of the records
// in key order, then those that are free. The highest record of each page is also kept outside, so
// that a key finds its page without reading any.

#include <algorithm>
#include <cstring>
#include <memory>
#include <type_traits>
#include <vector>

#include "runtime/page_store.h"
#include "runtime/record_order.h"

template <class Record, class Compare>
class PagedSkipList {
  static_assert(std::is_trivially_copyable_v<Record>);

 public:
  using RecordType = Record;
  using Order = Compare;

  explicit PagedSkipList(Compare compare = {}) : compare_(compare) {}

  int64_t size() const { return size_; }

  // Puts a copy of the record before all records equal to it; it becomes the current one.
  const Record* insert(const Record& record);

  // The first record that does not sort before the key, or null; it becomes the current one.
  const Record* seek(const Record& key);
  // The same, but null unless the record equals the key.
  const Record* find(const Record& key);

  const Record* current() { return record_at(page_, at_); }

  // The current record, to change fields that do not take part in the order. There must be one.
  Record& change_current();

  // Takes the current record out and answers the one that follows it, which becomes the current
  // one.
  const Record* remove_current();

  // Walks over the records without driving the pages of searches and insertions out of memory.
  // Insertions and removals make it invalid until it is placed anew.
  class Cursor {
   public:
    explicit Cursor(PagedSkipList& list) : list_(&list) {}  // before the first record
    const Record* first() {
      page_ = 0;
      at_ = -1;
      return next();
    }
    const Record* next();
    const Record* current() { return at_ < 0 ? nullptr : list_->record_at(page_, at_); }
    void stand_on_current_of(PagedSkipList& list) {
      list_ = &list;
      page_ = list.page_;
      at_ = list.at_;
    }

   private:
    PagedSkipList* list_;
    int32_t page_ = 0;
    int32_t at_ = -1;
  };

 private:
  static constexpr int32_t kSlots = kPageBytes / (sizeof(Record) + sizeof(uint16_t));

  struct Slots {
    Record records[kSlots];
    uint16_t order[kSlots];

    Record& operator[](int32_t rank) { return records[order[rank]]; }
  };
  static_assert(kSlots <= 65536 && sizeof(Slots) <= kPageBytes);

  struct Page : KN_PageStore::Page {
    using KN_PageStore::Page::Page;
    Slots& slots() { return *reinterpret_cast<Slots*>(this->use()); }

    Record high;  // the last record; undefined while the page is empty
    int32_t count = 0;
  };

  int32_t page_count() const { return static_cast<int32_t>(pages_.size()); }
  bool is_after(const Record& key, const Record& record) { return compare_(key, record) > 0; }

  void locate(const Record& key);
  int32_t find_page(const Record& key);
  int32_t find_rank(const Record& key, Slots& slots, int32_t count);
  void add_page(int32_t kept);
  const Record* record_at(int32_t page, int32_t rank);

  [[no_unique_address]] Compare compare_;
  int64_t size_ = 0;
  KN_PageStore store_;
  std::vector<std::unique_ptr<Page>> pages_;  // in key order; none is empty
  int32_t page_ = 0;  // where the last operation ended: a page and a rank in it,
  int32_t at_ = 0;    // which is the page's count behind the last record
};

template <class Record, class Compare>
const Record* PagedSkipList<Record, Compare>::insert(const Record& record) {
  if (pages_.empty()) add_page(0);
  locate(record);
  if (pages_[page_]->count == kSlots) {
    // Where records arrive in order, full pages stay full.
    const int32_t kept = at_ == kSlots ? kSlots : kSlots / 2;
    add_page(kept);
    if (at_ >= kept) {
      ++page_;
      at_ -= kept;
    }
  }

  Page& page = *pages_[page_];
  Slots& slots = page.slots();
  uint16_t* place = slots.order + at_;
  const uint16_t slot = slots.order[page.count];
  std::memmove(place + 1, place, (page.count - at_) * sizeof *place);
  *place = slot;
  slots.records[slot] = record;
  if (at_ == page.count) page.high = record;
  ++page.count;
  ++size_;
  page.set_changed();
  return &slots.records[slot];
}

// Adds a page behind the current one and moves all records there but those kept.
template <class Record, class Compare>
void PagedSkipList<Record, Compare>::add_page(int32_t kept) {
  auto added = std::make_unique<Page>(store_);
  Slots& to = added->slots();
  for (int32_t slot = 0; slot < kSlots; ++slot) to.order[slot] = static_cast<uint16_t>(slot);
  if (pages_.empty()) {
    pages_.push_back(std::move(added));
    return;
  }

  Page& page = *pages_[page_];
  Slots& from = page.slots();
  for (int32_t rank = kept; rank < page.count; ++rank) to.records[rank - kept] = from[rank];
  added->count = page.count - kept;
  added->high = page.high;
  added->set_changed();
  pages_.insert(pages_.begin() + page_ + 1, std::move(added));
  page.count = kept;
  page.high = from[kept - 1];
}

template <class Record, class Compare>
const Record* PagedSkipList<Record, Compare>::seek(const Record& key) {
  if (pages_.empty()) return nullptr;
  locate(key);
  return current();
}

template <class Record, class Compare>
const Record* PagedSkipList<Record, Compare>::find(const Record& key) {
  const Record* found = seek(key);
  return found && compare_(key, *found) == 0 ? found : nullptr;
}

// Moves to the first record that does not sort before the key, or behind the last record.
template <class Record, class Compare>
void PagedSkipList<Record, Compare>::locate(const Record& key) {
  const int32_t index = find_page(key);
  Page& page = *pages_[index];
  Slots& slots = page.slots();
  if (index != page_) at_ = 0;
  at_ = find_rank(key, slots, page.count);
  page_ = index;
}

// The first page whose highest record does not sort before the key, or the last page.
template <class Record, class Compare>
int32_t PagedSkipList<Record, Compare>::find_page(const Record& key) {
  int32_t low = 0, high = page_count() - 1;
  if (page_ < high && is_after(key, pages_[page_]->high))
    low = page_ + 1;
  else if (page_ == 0 || is_after(key, pages_[page_ - 1]->high))
    return page_;
  else
    high = page_ - 1;
  while (low < high) {
    const int32_t middle = (low + high) / 2;
    if (is_after(key, pages_[middle]->high))
      low = middle + 1;
    else
      high = middle;
  }
  return low;
}

// The rank of the first record of a page that does not sort before the key. Looks next to the old
// position first.
template <class Record, class Compare>
int32_t PagedSkipList<Record, Compare>::find_rank(const Record& key, Slots& slots, int32_t count) {
  int32_t low = 0, high = count;
  if (at_ < count && is_after(key, slots[at_])) {
    low = at_ + 1;
    if (low == count || !is_after(key, slots[low])) return low;
  } else if (at_ <= count) {
    high = at_;
    if (high == 0 || is_after(key, slots[high - 1])) return high;
  }
  while (low < high) {
    const int32_t middle = (low + high) / 2;
    if (is_after(key, slots[middle]))
      low = middle + 1;
    else
      high = middle;
  }
  return low;
}

template <class Record, class Compare>
const Record* PagedSkipList<Record, Compare>::record_at(int32_t page, int32_t rank) {
  if (page >= page_count() || rank >= pages_[page]->count) return nullptr;
  return &(*reinterpret_cast<Slots*>(pages_[page]->use_in_passing()))[rank];
}

template <class Record, class Compare>
Record& PagedSkipList<Record, Compare>::change_current() {
  Record& record = pages_[page_]->slots()[at_];
  pages_[page_]->set_changed();
  return record;
}

template <class Record, class Compare>
const Record* PagedSkipList<Record, Compare>::remove_current() {
  if (!current()) return nullptr;
  Page& page = *pages_[page_];
  Slots& slots = page.slots();
  uint16_t* place = slots.order + at_;
  const uint16_t slot = *place;
  --page.count;
  --size_;
  std::memmove(place, place + 1, (page.count - at_) * sizeof *place);
  slots.order[page.count] = slot;
  page.set_changed();

  if (at_ == page.count) {
    if (page.count > 0) page.high = slots[page.count - 1];
    const bool emptied = page.count == 0;
    if (emptied) pages_.erase(pages_.begin() + page_);
    const int32_t following = emptied ? page_ : page_ + 1;
    if (following < page_count()) {
      page_ = following;
      at_ = 0;
    } else if (emptied && page_ > 0) {
      at_ = pages_[--page_]->count;
    }
  }
  return current();
}

template <class Record, class Compare>
const Record* PagedSkipList<Record, Compare>::Cursor::next() {
  if (page_ >= list_->page_count()) return nullptr;
  if (++at_ >= list_->pages_[page_]->count) {
    ++page_;
    at_ = 0;
  }
  return list_->record_at(page_, at_);
}
