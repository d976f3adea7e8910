/*
 * Checks a cache that hands out blocks of 32-bit words from one stretch of memory sized when it is
 * created. The tests follow the addresses it returns to show how holes are split, reused and
 * joined again, and compare block contents against stamps to show that blocks do not overlap.
 * Taking the whole capacity in one allocation at the end proves that the freed pieces have merged.
 */
#include "runtime/memory_cache.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "platform/machine.h"
#include "platform/random.h"

namespace {

// Lets unique_ptr give the cache back. It is not called for the null that creation can return.
struct DeleteCache {
  void operator()(KN_MemoryCache* cache) const { KN_MemoryCache_Delete(cache); }
};
using CachePtr = std::unique_ptr<KN_MemoryCache, DeleteCache>;

// A cache on a machine with so much memory left, in bytes.
CachePtr make_cache(double physical, double page_file) {
  // The made-up figures apply only while the cache is created; the null ends the replacement, so
  // later code sees the real machine.
  const MachineMemory figures{64e9, physical, 64e9, page_file, 1e14, 1e14};
  machine_memory_replace(&figures);
  CachePtr cache(KN_MemoryCache_Create());
  machine_memory_replace(nullptr);
  return cache;
}

class MemoryCache : public testing::Test {
 protected:
  CachePtr owner = make_cache(2.5e9, 3e9);
  KN_MemoryCache& cache = *owner;
  // 93,750,000 words, the whole capacity of the fixture's cache. It can be had in one block only
  // when nothing else is taken.
  int32_t all = 375'000'000 / 4;  // words

  int32_t* alloc(int32_t words) { return KN_MemoryCache_Alloc(cache, words, 1); }
  int32_t* resize(int32_t* block, int32_t words) {
    return KN_MemoryCache_Realloc(cache, block, words, 2);
  }
  bool free(int32_t* block) { return KN_MemoryCache_Free(cache, block); }
};

TEST(MemoryCacheSize, IsAShareOfTheMemoryLeft) {
  EXPECT_EQ(make_cache(2e9, 3e9), nullptr);
  const CachePtr cache = make_cache(4e9, 5e9);
  EXPECT_EQ(KN_MemoryCache_Third(*cache), 200'000'000);
}

TEST_F(MemoryCache, GrowsAndShrinksInPlaceWhereItCan) {
  int32_t* first = alloc(10);
  int32_t* second = alloc(20);
  int32_t* third = alloc(30);
  EXPECT_EQ(second, first + 10);
  EXPECT_EQ(third, first + 30);

  EXPECT_TRUE(free(second));
  EXPECT_EQ(resize(first, 30), first);  // takes the hole whole
  // Leaves a hole of 24 words. Growing back to 10 takes 4 of them, and the remaining 20 fit the
  // next allocation exactly.
  EXPECT_EQ(resize(first, 6), first);
  EXPECT_EQ(resize(first, 10), first);  // takes a part of it
  EXPECT_EQ(alloc(20), second);

  std::fill_n(first, 10, 7);
  int32_t* moved = resize(first, 11);  // its neighbour is in use
  // The blocks fill words 0 to 59, so the moved one starts at word 60. Its old place becomes free
  // for the next allocation of 10.
  EXPECT_EQ(moved, third + 30);
  EXPECT_EQ(std::count(moved, moved + 10, 7), 10);
  EXPECT_EQ(alloc(10), first);
  EXPECT_EQ(resize(moved, 5000), moved);  // the last one has all the rest behind it

  EXPECT_TRUE(free(first) && free(third) && free(second) && free(moved));
  EXPECT_EQ(alloc(all), first);
}

TEST_F(MemoryCache, RefusesWhatItCannotServe) {
  int32_t* block = alloc(10);
  int32_t foreign = 0;
  for (int32_t words : {0, -1}) {
    EXPECT_EQ(alloc(words), nullptr);
    // A refused resize leaves the block as it was; it can still be freed below.
    EXPECT_EQ(resize(block, words), nullptr);
  }
  EXPECT_EQ(alloc(all), nullptr);
  EXPECT_EQ(resize(block, all + 1), nullptr);
  // Only the address of a block's start is accepted, not one inside it.
  EXPECT_EQ(resize(block + 1, 20), nullptr);
  EXPECT_FALSE(free(block + 1));
  EXPECT_FALSE(free(&foreign));
  EXPECT_FALSE(free(nullptr));
  EXPECT_TRUE(free(block));
  EXPECT_FALSE(free(block));
  EXPECT_EQ(alloc(all), block);
}

struct StampedBlock {
  int32_t* words;
  int32_t count;
  int32_t stamp;

  void fill(int32_t new_stamp) {
    stamp = new_stamp;
    std::fill_n(words, count, stamp);
  }
  bool intact(int32_t first) const { return std::count(words, words + first, stamp) == first; }
};

// Each block is filled with a number of its own, which no other block may overwrite.
TEST_F(MemoryCache, KeepsBlocksApart) {
  std::vector<StampedBlock> blocks;
  RandomGenerator random;
  const auto below = [&](std::size_t n) { return static_cast<int32_t>(random.next() % n); };
  for (int step = 0; step < 20000; ++step) {
    const int32_t words = 1 + below(200);
    // Grows to 100 blocks first; after that a freed block is replaced in the next step.
    if (blocks.size() < 100) {
      blocks.push_back({alloc(words), words, 0});
      blocks.back().fill(step);
      continue;
    }
    StampedBlock& block = blocks[below(blocks.size())];
    if (below(2)) {
      block.words = resize(block.words, words);
      // Only the words common to the old and new size keep their contents, so this must come
      // before count is updated.
      ASSERT_TRUE(block.intact(std::min(words, block.count)));
      block.count = words;
      block.fill(step);
    } else {
      ASSERT_TRUE(block.intact(block.count));
      ASSERT_TRUE(free(block.words));
      // The last block fills the gap, since order does not matter here.
      block = blocks.back();
      blocks.pop_back();
    }
  }
  for (const StampedBlock& block : blocks) {
    ASSERT_TRUE(block.intact(block.count) && free(block.words));
  }
  EXPECT_NE(alloc(all), nullptr);
}

TEST_F(MemoryCache, PrintsItsCounts) {
  int32_t* block = alloc(10);
  alloc(20);
  resize(block, 15);
  testing::internal::CaptureStdout();
  KN_MemoryCache_Print_Info(cache);
  const std::string text = testing::internal::GetCapturedStdout();
  // The 15 words cannot grow in place and move behind the other two blocks: 10 + 20 + 15 = 45
  // words, or 180 bytes. The move counts as one more alloc and one dealloc, and leaves four
  // elements: the hole, two blocks and the rest.
  EXPECT_NE(text.find("Maximum used (bytes): 180\n"), std::string::npos) << text;
  EXPECT_NE(text.find("Number of elements: 4\n"
                      "Number of allocs: 3\n"
                      "Number of reallocs: 1\n"
                      "Number of deallocs: 1\n"),
            std::string::npos)
      << text;
}

}  // namespace
