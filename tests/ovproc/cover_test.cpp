#include "ovproc/base/cover.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

#include "ovproc/base/param_block.h"
#include "ovproc/base/pools.h"

namespace {

class Cover : public testing::Test {
 protected:
  Cover() {
    KN_PoolSet_Create(pools, {});
    ov_pools_set_sizes(pools);
  }
  OvClassKey key(int32_t layer, int32_t feature) { return ov_make_key(pools, layer, feature); }

  KN_PoolSet pools;
};

// The same by plain means.
using Counts = std::map<OvClassKey, int32_t>;

std::vector<OvClassKey> lone(const Counts& counts, uint32_t layers, const Counts& other,
                             uint32_t other_layers) {
  const auto has = [](const Counts& in, uint32_t within, OvClassKey area) {
    return in.contains(area) && within & ov_layer_bit(ov_key_layer(area));
  };
  std::vector<OvClassKey> areas;
  for (const auto& [area, times] : counts)
    if (has(counts, layers, area) && !has(other, other_layers, area)) areas.push_back(area);
  return areas;
}

TEST_F(Cover, TellsWhereItDiffersFromAnother) {
  std::mt19937 random(1);
  const auto below = [&](uint32_t end) { return static_cast<int32_t>(random() % end); };
  std::vector<OvCover> covers(8, OvCover(pools));
  std::vector<Counts> counts(covers.size());
  std::vector<OvClassKey> found;
  for (int32_t round = 0; round < 20'000; ++round) {
    const int32_t at = below(8), from = below(8);
    if (below(10) == 0) covers[at] = covers[from], counts[at] = counts[from];
    const OvClassKey area = key(1 + below(3), 1 + below(round < 10'000 ? 5 : 3000));
    const int32_t times = below(2) ? 1 : -1;
    covers[at].add(area, times);
    if ((counts[at][area] += times) == 0) counts[at].erase(area);

    const uint32_t layers = random(), other_layers = below(2) ? layers : random();
    covers[at].find_lone(layers, covers[from], other_layers, found);
    ASSERT_EQ(found, lone(counts[at], layers, counts[from], other_layers)) << round;
    uint32_t all = 0;
    for (const auto& [area, times] : counts[at]) all |= ov_layer_bit(ov_key_layer(area));
    ASSERT_EQ(covers[at].layers(), all);
  }
}

TEST_F(Cover, SharesWhatACopyHasInCommon) {
  OvCover first(pools);
  for (int32_t feature = 1; feature <= 10'000; ++feature) first.add(key(1, feature), 1);
  const int32_t before = pools.memory.poll_countdown = 1000;
  OvCover second = first;
  second.add(key(1, 5000), -1);
  EXPECT_LT(before - pools.memory.poll_countdown, 50);  // records taken
}

}  // namespace
