/*
 * Checks OvCover, which counts how often areas cover a place, against ordinary maps and sets that
 * are given the same random changes. After each change the two must agree on which areas one cover
 * has and another lacks, and now and then on all areas with their counts. The seeds are fixed, so
 * a failing round can be repeated. The last test measures instead what it costs to change a copy.
 */
#include "ovproc/base/cover.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <map>
#include <random>
#include <set>

#include "ovproc/base/param_block.h"
#include "ovproc/base/pools.h"

namespace {

class Cover : public testing::Test {
 protected:
  // The pools must exist and know their sizes before a cover takes records from them or a key is
  // made.
  Cover() {
    KN_PoolSet_Create(pools, {});
    ov_pools_set_sizes(pools);
  }
  OvClassKey key(int32_t layer, int32_t feature) { return ov_make_key(pools, layer, feature); }

  KN_PoolSet pools;
};

// The same by plain means.
using Counts = std::map<OvClassKey, int32_t>;

// An area is lone if it lies in the first set of layers and the other cover lacks it, or has it
// only outside the other set. Counts play no part, and the map hands the areas over in ascending
// order, as find_lone must.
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
  OvClassList names{};
  for (int32_t round = 0; round < 20'000; ++round) {
    const int32_t at = below(8), from = below(8);
    // A later change to either the copy or its source must not show in the other; the maps, being
    // true copies, would tell.
    if (below(10) == 0) covers[at] = covers[from], counts[at] = counts[from];
    std::vector<OvCoverChange> changes(below(4));
    for (auto& [area, times] : changes) {
      // Few features at first make counts return to zero often; up to 3000 later make the covers
      // large.
      area = key(1 + below(3), 1 + below(round < 10'000 ? 5 : 3000));
      times = below(2) ? 1 : -1;
      // An area is gone when its count is exactly zero. A negative count still makes it present.
      if ((counts[at][area] += times) == 0) counts[at].erase(area);
    }
    // Changes go in by ascending area, and one area may come several times, even with opposite
    // signs.
    std::ranges::sort(changes, {}, &OvCoverChange::area);
    covers[at].add(changes);

    const uint32_t layers = random(), other_layers = below(2) ? layers : random();
    covers[at].find_lone(layers, covers[from], other_layers, found);
    ASSERT_EQ(found, lone(counts[at], layers, counts[from], other_layers)) << round;
    uint32_t all = 0;
    for (const auto& [area, times] : counts[at]) all |= ov_layer_bit(ov_key_layer(area));
    ASSERT_EQ(covers[at].layers(), all);

    if (round % 100) continue;
    // The same list is passed each time, so its former entries must not linger.
    covers[at].name(names);
    Counts named;
    for (const OvClassEntry* area = names.first; area; area = area->next)
      named.emplace_hint(named.end(), area->key, ov_entry_count(*area));
    ASSERT_EQ(named, counts[at]);
  }
}

TEST_F(Cover, TakesUpTheAreasOfAnother) {
  std::mt19937 random(2);
  const auto below = [&](uint32_t end) { return static_cast<int32_t>(random() % end); };
  for (int32_t round = 0; round < 2000; ++round) {
    std::vector<OvCover> covers(2, OvCover(pools));
    std::set<OvClassKey> areas[2];
    for (int32_t i : {0, 1}) {
      for (int32_t count = below(6); count > 0; --count)
        areas[i].insert(key(1 + below(3), 1 + below(round % 2 ? 4 : 3000)));
      for (const OvClassKey area : areas[i]) covers[i].add(std::array{OvCoverChange{area, 1}});
    }
    const uint32_t layers = random();
    // Only areas in the chosen layers are taken over. The comparison below looks at which areas
    // are present, not at their counts.
    covers[0].unite(covers[1], layers);
    for (const OvClassKey area : areas[1])
      if (layers & ov_layer_bit(ov_key_layer(area))) areas[0].insert(area);
    std::vector<OvClassKey> found;
    // Against an empty cover, with all layers asked for, find_lone lists everything the cover
    // holds.
    covers[0].find_lone(~0u, OvCover(pools), 0, found);
    ASSERT_TRUE(std::ranges::equal(found, areas[0])) << round;
  }
}

TEST_F(Cover, SharesWhatACopyHasInCommon) {
  OvCover first(pools);
  std::vector<OvCoverChange> all;
  for (int32_t feature = 1; feature <= 10'000; ++feature) all.push_back({key(1, feature), 1});
  first.add(all);
  // The countdown falls as records are taken. Copying 10000 areas one by one would use up far more
  // than the 50 allowed for the copy and its one change.
  const int32_t before = pools.memory.poll_countdown = 1000;
  OvCover second = first;
  second.add(std::array{OvCoverChange{key(1, 5000), -1}});
  EXPECT_LT(before - pools.memory.poll_countdown, 50);  // records taken
}

}  // namespace
