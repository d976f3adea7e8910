/*
 * Checks a skip list that keeps records in key order and has a current position. A short test
 * settles the order of equal keys; a long one applies the same random operations to the list and
 * to a sorted vector, and compares size, position and, at intervals, contents. The model spells
 * out where each operation leaves the position, so a change in that behaviour must be made in
 * both.
 */
#include "runtime/skip_list.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace {

struct Item {
  int32_t key;
  int32_t tag;

  bool operator==(const Item&) const = default;
};
using List = SkipList<Item, OrderedBy<&Item::key>>;

// Uses a cursor of its own, so the list's position stays where the random test expects it.
std::vector<Item> contents(const List& list) {
  std::vector<Item> items;
  List::Cursor cursor(list);
  while (const Item* item = cursor.next()) items.push_back(*item);
  return items;
}

TEST(SkipList, PutsNewRecordsBeforeTheirEquals) {
  List list;
  for (const Item& item : {Item{5, 'a'}, {5, 'b'}, {5, 'c'}, {3, 0}, {9, 0}}) list.insert(item);
  EXPECT_EQ(contents(list), (std::vector<Item>{{3, 0}, {5, 'c'}, {5, 'b'}, {5, 'a'}, {9, 0}}));
  EXPECT_EQ(*list.find({5, 0}), (Item{5, 'c'}));
  EXPECT_EQ(list.find({4, 0}), nullptr);
  // The search for 4 found nothing, and the position is on the newest 5, which is also the first
  // record not below 4.
  EXPECT_EQ(list.current()->tag, 'c');
}

// A sorted vector with a position: -1 before the first item, its size behind the last.
struct Model {
  std::vector<Item> items;
  int32_t at = 0;

  int32_t size() const { return static_cast<int32_t>(items.size()); }
  const Item* current() const { return at >= 0 && at < size() ? &items[at] : nullptr; }
  // Goes to the first item not below the key, or behind the last one if there is none.
  void seek(int32_t key) {
    const auto less = [](const Item& item, int32_t k) { return item.key < k; };
    at = static_cast<int32_t>(std::lower_bound(items.begin(), items.end(), key, less) -
                              items.begin());
  }
};

TEST(SkipList, RandomOperationsEqualAModel) {
  RandomGenerator random(7);
  List list({}, 50);
  Model model;
  int32_t key = 0;
  for (int32_t step = 0; step < 60000; ++step) {
    // Near keys as a rule, so that short and long searches both happen.
    key = random.next() % 8 ? key + random.next() % 5 - 2 : random.next() % 5000;
    const Item* answer = nullptr;
    switch (random.next() % 12) {
      case 0:
      case 1:
      case 2:
      case 3:
        answer = list.insert({key, step});
        model.seek(key);
        // The new item goes before its equals and becomes the current one.
        model.items.insert(model.items.begin() + model.at, {key, step});
        break;
      case 4:
      case 5:
        answer = list.seek({key, 0});
        model.seek(key);
        break;
      case 6:
        answer = list.next();
        // Stays behind the last item once it is there.
        if (model.at < model.size()) ++model.at;
        break;
      case 7:
        answer = list.previous();
        // From behind the last item this reaches the last one, and it stops at -1. An empty list
        // keeps its position.
        if (model.size() > 0 && model.at >= 0) --model.at;
        break;
      case 8:
        answer = list.remove_current();
        // The index does not move, so the item after the removed one becomes current.
        if (model.current()) model.items.erase(model.items.begin() + model.at);
        break;
      case 9:
        if (random.next() % 4) break;
        answer = list.first();
        model.at = 0;
        break;
      case 10:
        if (random.next() % 4) break;
        list.to_end();
        model.at = model.size();
        break;
      case 11:
        // Clearing is kept rare, about five times in the whole test, so that the list has time to
        // grow.
        if (random.next() % 1000) break;
        list.clear();
        model = {};
        break;
    }
    if (answer) {
      ASSERT_EQ(answer, list.current()) << step;
    }
    ASSERT_EQ(list.size(), model.size()) << step;
    // Both ends show as no current record; a later next or previous tells them apart.
    ASSERT_EQ(list.current() != nullptr, model.current() != nullptr) << step;
    if (model.current()) {
      ASSERT_EQ(*list.current(), *model.current()) << step;
    }
    if (step % 5000 == 0) {
      ASSERT_EQ(contents(list), model.items);
    }
  }
  EXPECT_EQ(contents(list), model.items);
}

}  // namespace
