/*
 * Checks a skip list whose items live in pages that can leave memory for a temporary file, and the
 * page store beneath it. Items are made large so that few pages are needed to outgrow memory. One
 * test compares the list with a sorted vector, one makes the writing of pages fail and then
 * recover, and the last shows which pages stay in memory and which are written back.
 */
#include "runtime/paged_skip_list.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <cstring>
#include <numeric>
#include <optional>
#include <vector>

#include "platform/random.h"
#include "tests/support/scratch_user.h"

namespace {

// The part of an item that the model keeps; comparing an item with a Tag ignores the filler.
struct Tag {
  int32_t key;
  int32_t tag;

  bool operator==(const Tag&) const = default;
};

// So large that 127 fill a page.
struct Item : Tag {
  // 8 + 254 * 4 makes 1024 bytes for an item.
  int32_t rest[254] = {};
};

// The difference cannot overflow, because the keys used here are small and not negative.
struct ByKey {
  int operator()(const Item& key, const Item& item) const { return key.key - item.key; }
};
using List = PagedSkipList<Item, ByKey>;

// 64 pages of 127 items, 8128 in all; one more item forces a page out.
constexpr int32_t kResidentItems = 64 * 127;

bool holds(List& list, const std::vector<Tag>& model) {
  List::Cursor cursor(list);
  for (const Tag& expected : model) {
    const Tag* next = cursor.next();
    if (!next || *next != expected) return false;
  }
  return !cursor.next();
}

// Grows to twice what fits in memory, then shrinks to nothing.
TEST(PagedSkipList, RandomOperationsEqualAModel) {
  RandomGenerator random(3);
  List list;
  std::vector<Tag> model;
  std::size_t at = 0;
  // Finds the first item not below the key, so a new item goes before its equals, as in the list.
  const auto seek = [&](int32_t key) {
    const auto less = [](const Tag& item, int32_t k) { return item.key < k; };
    at = std::lower_bound(model.begin(), model.end(), key, less) - model.begin();
  };
  for (int32_t step = 0; step < 18000 || !model.empty(); ++step) {
    const int32_t key = static_cast<int32_t>(random.next() % 4000);
    const Tag* answer = nullptr;
    switch (random.next() % 8) {
      case 0:
        answer = list.seek({{key, 0}});
        seek(key);
        break;
      case 1:
        if (!list.current()) break;
        // The new tag must survive the page's leaving memory, so the item is changed through
        // change_current.
        list.change_current().tag = model[at].tag = -step;
        break;
      default:
        if (step < 18000) {
          answer = list.insert({{key, step}});
          seek(key);
          model.insert(model.begin() + at, {key, step});
        } else if (list.current()) {
          answer = list.remove_current();
          // The index stays and now names the following item, where the list's position must be
          // too.
          model.erase(model.begin() + at);
        } else {
          // Behind the last item there is nothing to remove, so go back to the start, or the list
          // would never empty.
          answer = list.seek({{0, 0}});
          seek(0);
        }
    }
    ASSERT_EQ(list.size(), model.size()) << step;
    const Tag* current = list.current();
    if (answer) {
      ASSERT_EQ(answer, current) << step;
    }
    ASSERT_EQ(current != nullptr, at < model.size()) << step;
    if (current) {
      ASSERT_EQ(*current, model[at]) << step;
    }
    if (step % 5000 == 0) {
      ASSERT_TRUE(holds(list, model)) << step;
    }
  }
  EXPECT_EQ(list.seek({{0, 0}}), nullptr);
}

// What cannot be written stays, and the list goes on once there is room.
TEST(PagedSkipList, LosesNothingWhenThePagesCannotBeWritten) {
  struct NoFolder {
    ScopedVariable own{"KALTMPDIR", "/none"}, system{"TMPDIR", "/none"};
  };
  struct DiskFull {
    rlimit old;
    DiskFull() {
      // Going over the size limit would otherwise end the process by this signal; ignored, it
      // makes the write fail.
      std::signal(SIGXFSZ, SIG_IGN);
      getrlimit(RLIMIT_FSIZE, &old);
      // Only the soft limit drops to 0; the hard one is kept so that the old value can be
      // restored.
      const rlimit none{0, old.rlim_max};
      setrlimit(RLIMIT_FSIZE, &none);
    }
    ~DiskFull() { setrlimit(RLIMIT_FSIZE, &old); }
  };

  List list;
  std::vector<Tag> items;
  const auto fill = [&](int32_t count) {
    for (int32_t k = static_cast<int32_t>(items.size()); k < count; ++k) {
      // When this throws, the model is not extended, and the next call tries the same key again.
      list.insert({{k, 1}});
      items.push_back({k, 1});
    }
  };
  const auto failure = [&]() -> int32_t {
    try {
      fill(kResidentItems + 200);
    } catch (KN_STATUS status) {
      return status;
    }
    return 0;
  };

  std::optional<NoFolder> no_folder(std::in_place);
  EXPECT_EQ(failure(), 255);
  no_folder.reset();
  std::optional<DiskFull> disk_full(std::in_place);
  EXPECT_EQ(failure(), 275);
  disk_full.reset();
  EXPECT_EQ(items.size(), kResidentItems);

  fill(kResidentItems + 2000);
  EXPECT_TRUE(holds(list, items));
}

TEST(PageStore, KeepsTheLastPageThroughAScanAndWritesOnlyWhatChanged) {
  // Declared before the pages, so it is destroyed after them.
  KN_PageStore store;
  std::vector<std::unique_ptr<KN_PageStore::Page>> pages;
  for (int32_t k = 0; k < 150; ++k) {
    pages.push_back(std::make_unique<KN_PageStore::Page>(store));
    std::memset(pages.back()->use(), k, kPageBytes);
    pages.back()->set_changed();
  }
  // Bytes that change in secret are lost when their page leaves memory, and only then.
  pages[0]->use()[9] = std::byte{200};
  // Two passes over 149 pages, more than memory holds, must not push out page 0.
  for (int32_t round = 0; round < 2; ++round)
    for (int32_t k = 1; k < 150; ++k)
      ASSERT_EQ(pages[k]->use_in_passing()[kPageBytes - 1], std::byte(k));
  EXPECT_EQ(pages[0]->use()[9], std::byte{200});
  // Ordinary use does push it out. It was not marked as changed, so its earlier bytes come back
  // and the 200 is lost.
  for (int32_t k = 1; k < 150; ++k) pages[k]->use();
  EXPECT_EQ(pages[0]->use()[9], std::byte{0});
}

}  // namespace
