#include "runtime/block_cache.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <thread>
#include <vector>

namespace {

TEST(BlockCache, KeepsUpToAHundredFreedBlocks) {
  KN_BlockCache_Purge();
  std::vector<void*> blocks(101);
  std::ranges::generate(blocks, [] { return KN_Block_Alloc(300000); });
  std::ranges::for_each(blocks, KN_Block_Free);
  EXPECT_EQ(KN_BlockCache_Purge(), 100);
  EXPECT_EQ(KN_BlockCache_Purge(), 0);
}

TEST(BlockCache, TrimmedItHoldsOnToOneRegion) {
  KN_BlockCache_Purge();
  std::vector<void*> blocks(300);
  std::ranges::generate(blocks, [] { return KN_Block_Alloc(300000); });
  for (std::size_t first = 0; first < 3; ++first)  // the cache fills with blocks of every region
    for (std::size_t i = first; i < blocks.size(); i += 3) KN_Block_Free(blocks[i]);
  KN_BlockCache_Trim();
  EXPECT_EQ(KN_BlockCache_Purge(), 21);  // a third of the region's 63
}

TEST(BlockCache, KeepsOneClassOfSizes) {
  KN_BlockCache_Purge();
  const struct {
    std::size_t size;
    int32_t kept;
  } cases[] = {{1, 0}, {262143, 0}, {262144, 1}, {524288, 1}, {524289, 0}};
  for (const auto& c : cases) {
    void* block = KN_Block_Alloc(c.size);
    std::memset(block, 1, c.size);
    KN_Block_Free(block);
    EXPECT_EQ(KN_BlockCache_Purge(), c.kept) << c.size;
  }
  KN_Block_Free(nullptr);
}

TEST(BlockCache, ACachedBlockHasRoomForTheLargestOfItsClass) {
  KN_Block_Free(KN_Block_Alloc(262144));
  void* block = KN_Block_Alloc(524288);
  std::memset(block, 1, 524288);
  KN_Block_Free(block);
  KN_BlockCache_Purge();
}

TEST(BlockCacheThreads, NeverShareABlock) {
  std::vector<int> foreign_stamps(8);
  std::vector<std::thread> threads;
  for (int t = 0; t < 8; ++t) {
    threads.emplace_back([t, &foreign_stamps] {
      for (int round = 0; round < 20000; ++round) {
        int* blocks[3];
        for (int*& block : blocks) *(block = static_cast<int*>(KN_Block_Alloc(524288))) = t;
        if (round % 1000 == 0) KN_BlockCache_Purge();
        for (int* block : blocks) {
          foreign_stamps[t] += *block != t;
          KN_Block_Free(block);
        }
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(foreign_stamps, std::vector<int>(8));
  EXPECT_LE(KN_BlockCache_Purge(), 24);
}

}  // namespace
