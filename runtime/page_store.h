#pragma once

// Pages of 128 KB, at most 64 of a store in memory. When another is needed, the one that was used
// longest ago goes to a temporary file, unless the file has it unchanged. A page that cannot be
// written stays in memory, so nothing is lost by a failure.
//
// What brings a page into memory throws: std::bad_alloc; KN_STATUS_NO_TEMPORARY_NAME or
// KN_STATUS_NO_TEMPORARY_FOLDER when no temporary file can be made; KN_STATUS_SPILL_WRITE or
// KN_STATUS_SPILL_READ when it cannot be written or read.

#include <cstddef>
#include <memory>
#include <vector>

#include "runtime/spill_file.h"
#include "runtime/status.h"

constexpr int32_t kPageBytes = 131072;
constexpr int32_t kResidentPages = 64;

class KN_PageStore {
 public:
  // Belongs to its owner, which must destroy it before the store. New pages hold nothing defined.
  class Page {
   public:
    explicit Page(KN_PageStore& store) : store_(store) {}
    ~Page();
    Page(const Page&) = delete;
    Page& operator=(const Page&) = delete;

    // The page's bytes. They stay in place until 64 other pages have been used.
    std::byte* use();

    // The same for a reader that walks over many pages: the page used last stays the last one to
    // go.
    std::byte* use_in_passing();

    // Call it after changing bytes, before another page is used.
    void set_changed() { changed_ = true; }

   private:
    friend KN_PageStore;

    KN_PageStore& store_;
    std::unique_ptr<std::byte[]> bytes_;  // null while the page is not in memory
    int32_t place_ = -1;                  // in the file; -1 while it was never written
    bool changed_ = false;
  };

  KN_PageStore() { recent_.reserve(kResidentPages); }
  KN_PageStore(const KN_PageStore&) = delete;
  KN_PageStore& operator=(const KN_PageStore&) = delete;

 private:
  void bring_in(Page& page, int32_t rank);
  std::unique_ptr<std::byte[]> take_room();
  void write(Page& page);

  std::vector<Page*> recent_;  // the pages in memory, the one used last first
  std::unique_ptr<KN_SpillFile> file_;
  int32_t file_pages_ = 0;
};
