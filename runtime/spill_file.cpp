/*
 * Keeps a temporary file of words behind a set of pages in memory, where the number of a page
 * fixes its slot. Short pieces are copied page by page through for_each_piece, which calls load
 * for a page that is not there; load tries to grow before it gives up what the slot holds. Long
 * pieces go straight to put or get, once save_pages has brought the file in line with memory. end_
 * moves only after a whole write has succeeded, saved_end_ after each successful put.
 */
#include "runtime/spill_file.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <new>
#include <utility>

#include "platform/temporary_file.h"
#include "runtime/status.h"
#include "runtime/temp_folder.h"

namespace {

constinit std::atomic<int32_t> spare_blocks{512};  // that files may still take beside their first

// Subtracts first and judges by the old value, so that two threads cannot both take the last
// blocks. With 3 spare and 4 asked for, the count falls to -1 for a moment, then the 4 are added
// back and the answer is false.
bool reserve(int32_t blocks) {
  if (spare_blocks.fetch_sub(blocks) >= blocks) return true;
  spare_blocks += blocks;
  return false;
}

}  // namespace

KN_SpillFile::KN_SpillFile(std::shared_ptr<FILE> file) : file_(std::move(file)) {
  blocks_[0].reset(static_cast<int32_t*>(KN_Block_Alloc(kBlockBytes)));
  if (!blocks_[0]) throw std::bad_alloc();
}

KN_SpillFile::~KN_SpillFile() {
  // The first block was never reserved, so only the others go back.
  spare_blocks += block_count_ - 1;
}

std::unique_ptr<KN_SpillFile> KN_SpillFile::create() {
  FILE* file = nullptr;
  const int found = KN_TempDir_Open_Temp_File(file);
  if (found == kTempNoFolder) throw KN_STATUS_NO_TEMPORARY_FOLDER;
  if (found != kTempFound) throw KN_STATUS_NO_TEMPORARY_NAME;
  // The file is shared with its views and closes when the last of them is gone.
  std::shared_ptr<FILE> owner(file, std::fclose);
  return std::unique_ptr<KN_SpillFile>(new KN_SpillFile(std::move(owner)));
}

bool KN_SpillFile::write(int64_t position, int32_t words, const void* source) {
  if (words > kLongPiece) {
    // Pages that the piece covers only in part hold other unsaved words, so they are saved first.
    // They are also forgotten, since a later read would otherwise find the old words in memory.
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
  // A view starts with empty pages and knows only what is on disk, so one page that cannot be
  // saved makes it impossible.
  for (int32_t slot = 0; slot < slots(); ++slot)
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
    const auto offset = static_cast<int32_t>(position % kPageWords);
    const int32_t count = std::min(words, kPageWords - offset);
    if (slots_[slot_of(page)].page != page && !load(page)) return false;
    // Asked again because load may have grown the memory: page 70 lies in slot 6 of 64, but in
    // slot 70 of 128.
    const int32_t slot = slot_of(page);
    copy(slots_[slot], words_of(slot) + offset, count);
    position += count;
    words -= count;
  }
  return true;
}

// Brings the file up to date for a piece that goes past the pages.
bool KN_SpillFile::save_pages(int64_t position, int32_t words, bool forget) {
  const int64_t first = position / kPageWords, last = (position + words - 1) / kPageWords;
  for (int32_t slot = 0; slot < slots(); ++slot) {
    if (slots_[slot].page < first || slots_[slot].page > last) continue;
    if (!save(slot)) return false;
    if (forget) slots_[slot].page = -1;
  }
  return true;
}

// Saves the page in a slot, together with the unsaved ones that follow it in file and memory.
bool KN_SpillFile::save(int32_t slot) {
  const int64_t page = slots_[slot].page;
  // A run ends with its block, since the words of two blocks do not lie side by side.
  const int32_t block_end = (slot / kBlockPages + 1) * kBlockPages;
  int32_t end = slot;
  while (end < block_end && slots_[end].unsaved && slots_[end].page == page + end - slot) ++end;
  if (end == slot) return true;
  if (!put(page * kPageWords, (end - slot) * kPageWords, words_of(slot))) return false;
  for (int32_t saved = slot; saved < end; ++saved) slots_[saved].unsaved = false;
  return true;
}

// In place of the page in its slot, unless more memory gives both a slot.
bool KN_SpillFile::load(int64_t page) {
  // One doubling may not be enough: with page 0 in memory, page 128 shares its slot among 64 and
  // among 128 slots, and gets its own among 256.
  while (slots_[slot_of(page)].page >= 0 && grow()) {
  }
  const int32_t slot = slot_of(page);
  if (!save(slot)) return false;
  // Empty until the read has succeeded, so that a failure leaves no slot with half a page under a
  // valid number.
  slots_[slot].page = -1;
  if (!get(page * kPageWords, kPageWords, words_of(slot))) return false;
  slots_[slot].page = page;
  return true;
}

// Doubles the memory; false when the file has to do with what it has.
bool KN_SpillFile::grow() {
  const int32_t had = block_count_, had_slots = slots();
  if (had == kMostBlocks || !reserve(had)) return false;
  for (int32_t k = had; k < 2 * had; ++k) {
    blocks_[k].reset(static_cast<int32_t*>(KN_Block_Alloc(kBlockBytes)));
    if (blocks_[k]) continue;
    while (k >= had) blocks_[k--].reset();
    spare_blocks += had;
    return false;
  }
  block_count_ *= 2;
  // With twice the slots a page stays or moves up by the old count, into a slot that is still
  // empty: of 64 slots, page 70 goes from 6 to 70 and page 134 stays in 6.
  for (int32_t slot = 0; slot < had_slots; ++slot) {
    if (slots_[slot].page < 0 || slot_of(slots_[slot].page) == slot) continue;
    std::memcpy(words_of(slot + had_slots), words_of(slot), std::size_t{4} * kPageWords);
    slots_[slot + had_slots] = std::exchange(slots_[slot], {});
  }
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
  // With saved_end_ at 100, 20 words from position 90 are 10 from the file and 10 zeros.
  const int64_t saved = std::clamp<int64_t>(saved_end_ - position, 0, words);
  std::memset(static_cast<std::byte*>(destination) + 4 * saved, 0, 4 * (words - saved));
  return read_at(file_.get(), 4 * position, destination, 4 * saved) == 4 * saved;
}
