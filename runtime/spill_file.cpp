#include "runtime/spill_file.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

#include "platform/temporary_file.h"
#include "runtime/status.h"
#include "runtime/temp_folder.h"

KN_SpillFile::KN_SpillFile(std::shared_ptr<FILE> file)
    : file_(std::move(file)),
      buffer_(static_cast<int32_t*>(KN_Block_Alloc(std::size_t{4} * kPages * kPageWords))) {
  if (!buffer_) throw std::bad_alloc();
}

std::unique_ptr<KN_SpillFile> KN_SpillFile::create() {
  FILE* file = nullptr;
  const int found = KN_TempDir_Open_Temp_File(file);
  if (found == kTempNoFolder) throw KN_STATUS_NO_TEMPORARY_FOLDER;
  if (found != kTempFound) throw KN_STATUS_NO_TEMPORARY_NAME;
  std::shared_ptr<FILE> owner(file, std::fclose);
  return std::unique_ptr<KN_SpillFile>(new KN_SpillFile(std::move(owner)));
}

bool KN_SpillFile::write(int64_t position, int32_t words, const void* source) {
  if (words > kLongPiece) {
    if (!save_pages(position, words, true) || !put(position, words, source)) return false;
  } else {
    auto from = static_cast<const std::byte*>(source);
    const bool written = for_each_piece(position, words, [&](Slot& slot, int32_t* at, int32_t n) {
      std::memcpy(at, from, std::size_t{4} * n);
      from += std::size_t{4} * n;
      slot.unsaved = true;
    });
    if (!written) return false;
  }
  end_ = std::max(end_, position + words);
  return true;
}

bool KN_SpillFile::read(int64_t position, int32_t words, void* destination) {
  if (position + words > end_) return false;
  if (words > kLongPiece) {
    return save_pages(position, words, false) && get(position, words, destination);
  }
  auto to = static_cast<std::byte*>(destination);
  return for_each_piece(position, words, [&](const Slot&, const int32_t* at, int32_t n) {
    std::memcpy(to, at, std::size_t{4} * n);
    to += std::size_t{4} * n;
  });
}

std::unique_ptr<KN_SpillFile> KN_SpillFile::view() {
  for (int32_t slot = 0; slot < kPages; ++slot)
    if (!save(slot)) return nullptr;
  std::unique_ptr<KN_SpillFile> view(new KN_SpillFile(file_));
  view->end_ = end_;
  view->saved_end_ = saved_end_;
  return view;
}

// Calls copy(slot, words, count) for what lies in each page.
template <class Copy>
bool KN_SpillFile::for_each_piece(int64_t position, int32_t words, Copy copy) {
  while (words > 0) {
    const int64_t page = position / kPageWords;
    const auto slot = static_cast<int32_t>(page % kPages);
    const auto offset = static_cast<int32_t>(position % kPageWords);
    const int32_t count = std::min(words, kPageWords - offset);
    if (slots_[slot].page != page && !load(slot, page)) return false;
    copy(slots_[slot], words_of(slot) + offset, count);
    position += count;
    words -= count;
  }
  return true;
}

// Brings the file up to date for a piece that goes past the pages.
bool KN_SpillFile::save_pages(int64_t position, int32_t words, bool forget) {
  const int64_t first = position / kPageWords, last = (position + words - 1) / kPageWords;
  for (int32_t slot = 0; slot < kPages; ++slot) {
    if (slots_[slot].page < first || slots_[slot].page > last) continue;
    if (!save(slot)) return false;
    if (forget) slots_[slot].page = -1;
  }
  return true;
}

// Saves the page in a slot, together with the unsaved ones that follow it in file and memory.
bool KN_SpillFile::save(int32_t slot) {
  const int64_t page = slots_[slot].page;
  int32_t end = slot;
  while (end < kPages && slots_[end].unsaved && slots_[end].page == page + end - slot) ++end;
  if (end == slot) return true;
  if (!put(page * kPageWords, (end - slot) * kPageWords, words_of(slot))) return false;
  for (int32_t saved = slot; saved < end; ++saved) slots_[saved].unsaved = false;
  return true;
}

bool KN_SpillFile::load(int32_t slot, int64_t page) {
  if (!save(slot)) return false;
  slots_[slot].page = -1;
  if (!get(page * kPageWords, kPageWords, words_of(slot))) return false;
  slots_[slot].page = page;
  return true;
}

bool KN_SpillFile::put(int64_t position, int32_t words, const void* source) {
  const int64_t bytes = int64_t{4} * words;
  if (write_at(file_.get(), 4 * position, source, bytes) != bytes) return false;
  saved_end_ = std::max(saved_end_, position + words);
  return true;
}

// What was never written, and lies behind all that was, reads as 0.
bool KN_SpillFile::get(int64_t position, int32_t words, void* destination) {
  const int64_t saved = std::clamp<int64_t>(saved_end_ - position, 0, words);
  std::memset(static_cast<std::byte*>(destination) + 4 * saved, 0, 4 * (words - saved));
  return read_at(file_.get(), 4 * position, destination, 4 * saved) == 4 * saved;
}
