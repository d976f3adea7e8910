#include "runtime/page_store.h"

#include <algorithm>

namespace {

constexpr int32_t kPageWords = kPageBytes / 4;

}  // namespace

KN_PageStore::Page::~Page() {
  if (bytes_) std::erase(store_.recent_, this);
}

std::byte* KN_PageStore::Page::use() {
  std::vector<Page*>& recent = store_.recent_;
  if (!bytes_) {
    store_.bring_in(*this, 0);
  } else if (recent.front() != this) {
    const auto at = std::find(recent.begin(), recent.end(), this);
    std::rotate(recent.begin(), at, at + 1);
  }
  return bytes_.get();
}

std::byte* KN_PageStore::Page::use_in_passing() {
  if (!bytes_) store_.bring_in(*this, 1);
  return bytes_.get();
}

void KN_PageStore::bring_in(Page& page, int32_t rank) {
  std::unique_ptr<std::byte[]> room = take_room();
  if (page.place_ >= 0) {
    const int64_t position = int64_t{page.place_} * kPageWords;
    if (!file_->read(position, kPageWords, room.get())) throw KN_STATUS_SPILL_READ;
  }
  page.bytes_ = std::move(room);
  recent_.insert(recent_.begin() + std::min<std::size_t>(rank, recent_.size()), &page);
}

std::unique_ptr<std::byte[]> KN_PageStore::take_room() {
  if (recent_.size() < kResidentPages)
    return std::make_unique_for_overwrite<std::byte[]>(kPageBytes);
  Page& oldest = *recent_.back();
  if (oldest.changed_) write(oldest);
  recent_.pop_back();
  return std::move(oldest.bytes_);
}

void KN_PageStore::write(Page& page) {
  if (!file_) file_ = KN_SpillFile::create();
  const int32_t place = page.place_ < 0 ? file_pages_ : page.place_;
  if (!file_->write(int64_t{place} * kPageWords, kPageWords, page.bytes_.get()))
    throw KN_STATUS_SPILL_WRITE;
  if (page.place_ < 0) ++file_pages_;
  page.place_ = place;
  page.changed_ = false;
}
