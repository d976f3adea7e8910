/*
 * Checks how values close to each other are joined, first in plain lists and then for the heights
 * at segment ends in a work area. ov_vcluster_merge_close changes the values in place and keeps
 * their order, so results are compared by index. The fixture prepares a work area with a tolerance
 * of 5 and a hook for ranks. Its tests give the ends heights through add(), store the segments and
 * call ov_zcluster_nodes, which writes the joined heights into the same entries.
 */
#include "ovproc/crack/value_cluster.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "ovproc/crack/z_cluster.h"
#include "tests/support/thrown_code.h"

namespace {

TEST(ValueClusterTest, NeighboursJoinWithinTheTolerance) {
  // In the case of the nearest first, the gaps are 9, 6 and 9, so 9 and 15 join at their mean 12.
  // That leaves 0 and 24 each 12 away, beyond the tolerance of 10, although both had a neighbour
  // at 9.
  const struct {
    const char* name;
    double tolerance;
    std::vector<OvValueCluster> values;
    std::vector<double> groups;
  } cases[] = {
      {"the mean moves away", 2.5, {{15, 1}, {10, 1}, {12, 1}}, {15, 11, 11}},
      {"a higher rank decides", 2.5, {{10, 2}, {12, 5}}, {12, 12}},
      {"... and reaches on", 2.5, {{10, 2}, {12, 5}, {14, 2}, {17, 2}}, {12, 12, 12, 17}},
      {"exactly the tolerance", 2, {{10, 1}, {12, 1}, {14.5, 1}}, {11, 11, 14.5}},
      {"of two equally near ones the lower", 10, {{0, 1}, {10, 1}, {20, 1}}, {5, 5, 20}},
      {"the nearest first", 10, {{0, 1}, {9, 1}, {15, 1}, {24, 1}}, {0, 12, 12, 24}},
      {"every value counts", 8, {{0, 1}, {0, 1}, {0, 1}, {8, 1}}, {2, 2, 2, 2}},
      {"nothing", 1, {}, {}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    std::vector<OvValueCluster> values = c.values;
    ov_vcluster_merge_close(values, c.tolerance);
    for (std::size_t k = 0; k < values.size(); ++k) EXPECT_EQ(values[k].value, c.groups[k]) << k;
  }
}

TEST(ValueClusterTest, GroupsKeepTheMeanAndLieApart) {
  std::mt19937 random(3);
  for (int32_t round = 0; round < 100; ++round) {
    std::vector<OvValueCluster> values;
    double sum = 0;
    for (int32_t k = 0; k < 500; ++k) {
      // The range grows from 100 to 10000 over the rounds, so the 500 values lie densely at first
      // and sparsely at the end.
      values.push_back({static_cast<double>(random() % (100 * (round + 1))), 1});
      sum += values.back().value;
    }
    ov_vcluster_merge_close(values, 5);
    std::vector<double> groups;
    for (const OvValueCluster& value : values) {
      groups.push_back(value.value);
      // All ranks are equal, so a group takes its mean and the sum over all values stays the same
      // but for rounding.
      sum -= value.value;
    }
    EXPECT_NEAR(sum, 0, 1e-6);
    std::sort(groups.begin(), groups.end());
    // Members of one group must hold the very same number: a rounding difference would survive
    // here as a gap far below 5.
    groups.erase(std::unique(groups.begin(), groups.end()), groups.end());
    for (std::size_t k = 1; k < groups.size(); ++k) EXPECT_GT(groups[k] - groups[k - 1], 5);
  }
}

class ZClusterTest : public testing::Test {
 protected:
  ZClusterTest() {
    work.params = &params;
    params.z_tolerance_grid = 5;
    params.layer_count = 2;
    params.layers[0].type = OvKind::area;
    params.layers[1].type = OvKind::line;
    // Features above 9 have rank 3, the host knows none above 99.
    params.request.RecordRankHook = [](void*, int32_t feature, int32_t kind, int32_t* rank) {
      // The hook captures nothing and goes by the feature number alone. The tests give numbers
      // below 50 to the first layer and higher ones to others, so the kind tells whether the right
      // layer was looked up.
      EXPECT_EQ(kind, feature < 50 ? 7 : 8);
      if (feature > 99) return int32_t{OV_NO_SUCH_FEATURE};
      *rank = feature > 9 ? 3 : 1;
      return 0;
    };
    // The pools come first, because add() takes its lists and entries from them.
    ov_start_pools(work);
    ov_yskip_init_levels(work);
    ov_yskip_init_bones(work);
    ov_store_add_frame(work, {});
  }

  // Layers count from 1 here but from 0 in the key, where they stand above the bits of the feature
  // number. An end gets its list with its first entry.
  OvVertexAttr* add(OvEnd& end, int32_t layer, int32_t feature, int64_t z) {
    if (!end.attrs) {
      end.attrs = ov_take<OvAttrList>(work.pools, OV_POOL_LIST_HEADER);
      *end.attrs = {};
    }
    OvVertexAttr* entry = ov_take<OvVertexAttr>(work.pools, OV_POOL_VERTEX_ATTR);
    *entry = {};
    entry->z = z;
    entry->key = (layer - 1) << kFeatureBits | feature;
    ov_vattr_insert(*end.attrs, entry);
    return entry;
  }

  OvWorkArea work;
  OvParamBlock params{};
};

TEST_F(ZClusterTest, ValuesAtOnePositionAgree) {
  // The ends share positions but not attribute lists, so the heights must be gathered by position
  // and not by end.
  OvEnd here{.at = {0, 0}}, also_here{.at = {0, 0}, .serial = -1};
  OvEnd there{.at = {0, 50}}, also_there{.at = {0, 50}, .serial = -2};
  OvVertexAttr* mean[] = {add(here, 1, 1, 10), add(also_here, 12, 100, 11)};
  OvVertexAttr* apart = add(also_here, 1, 2, 20);
  OvVertexAttr* missing = add(here, 1, 3, OV_GRID_NULL);
  OvVertexAttr* ranked[] = {add(there, 1, 10, -9), add(also_there, 1, 1, -12)};
  ov_store_add_segment(work, here, there, {});
  ov_store_add_segment(work, also_here, also_there, {});

  // The height 20 is more than 5 from the others and stays, and so does the null. At the other
  // position feature 10 has rank 3 against 1, so its -9 replaces the -12.
  ov_zcluster_nodes(work);
  for (const OvVertexAttr* entry : mean) EXPECT_EQ(entry->z, 11);
  EXPECT_EQ(apart->z, 20);
  EXPECT_EQ(missing->z, OV_GRID_NULL);
  for (const OvVertexAttr* entry : ranked) EXPECT_EQ(entry->z, -9);
}

TEST_F(ZClusterTest, RefusesLayersThatTheRunDoesNotHave) {
  const struct {
    int32_t layer;
    OvKind type;
    int32_t status;
  } cases[] = {{3, OvKind::area, OV_NO_SUCH_LAYER}, {2, OvKind::none, OV_NO_SUCH_KIND}};
  for (const auto& c : cases) {
    params.layers[1].type = c.type;
    // Both cases use one work area, so the layer number also serves as x and gives each case a
    // position of its own.
    OvEnd here{.at = {c.layer, 0}}, there{.at = {c.layer, 50}};
    add(here, 1, 1, 10);
    add(here, c.layer, 60, 11);
    ov_store_add_segment(work, here, there, {});
    EXPECT_EQ(thrown_code([&] { ov_zcluster_nodes(work); }), c.status);
  }
}

}  // namespace
