#pragma once

// The ordered container of nearly every table in the engine. Records of one type lie in the order
// of a comparator; equal records may coexist, the newest first. A list remembers where its last
// operation ended and starts the next search from there, so that filling and reading in key order
// cost a few steps each. Nodes come in blocks and are reused; a record never moves.
//
// Compare is a callable `int (const Record& key, const Record& record)`, negative when the key
// sorts before the record, 0 when they are equal. It may have side effects: it is called for the
// same pairs whatever the build. A key is a record whose key fields are set and whose rest is 0.
//
// One thread at a time. A full list throws SkipListError, missing memory std::bad_alloc; the list
// is then unchanged.

#include "runtime/status.h"

template <class Record, class Compare>
class SkipList {
 public:
  explicit SkipList(Compare compare = {}, int32_t nodes_per_block = 1000);
  ~SkipList();
  SkipList(const SkipList&) = delete;
  SkipList& operator=(const SkipList&) = delete;

  int32_t size() const;

  // Links a copy of the record before all records equal to it.
  Record* insert(const Record& record);

  // The first record that does not sort before the key, or null; it becomes the current one.
  Record* seek(const Record& key);
  // The same, but null unless the record equals the key.
  Record* find(const Record& key);

  // The list's own position. Each answers the record it stops on, or null past either end.
  Record* current() const;
  Record* first();
  Record* next();
  Record* previous();
  void to_end();

  // Takes the current record out and answers the one that follows it.
  Record* remove_current();

  void clear();

  // A position of its own on the list; removing the record it stands on makes it invalid.
  class Cursor {
   public:
    Cursor() = default;
    explicit Cursor(const SkipList& list);  // before the first record
    Record* first();
    Record* next();
    Record* current() const;
    void stand_on_current_of(const SkipList& list);
  };
};
