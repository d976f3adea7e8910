// A merge of two layers, in which areas that overlap become one and belong to all that they came
// from. Regions alone are found by what covers each polygon, others by a list of all polygons in
// each area.

#include <random>

#include "ovproc/base/exchange.h"
#include "platform/machine.h"
#include "tests/ovproc/overlay_fixture.h"

namespace {

class MergedAreas : public OverlayTest {
 protected:
  using Layer = std::vector<std::vector<Path>>;

  // The regions with their numbers, each of them told by a record.
  std::vector<Words> merge(const std::array<Layer, 2>& layers, int32_t output) {
    request.LayerCount = 0;
    for (const Layer& areas : layers) add_layer(OvKind::area, areas);
    request.FeatureType[0] = output;
    EXPECT_EQ(
        overlay(OV_OP_UPDATE_NONPLANAR, "{SEL 1; SEL 2; AND; XDL 2; SEL 2; IDL 1; SEL 1; OR; OR}"),
        0);
    return records(".reg");
  }
};

TEST_F(MergedAreas, AreTheSameWhereOnlyTheirRegionsAreAskedFor) {
  std::mt19937 random(1);
  const auto step = [&](int32_t end) { return 100. * static_cast<int32_t>(random() % end); };
  for (int32_t round = 0; round < 40; ++round) {
    std::array<Layer, 2> layers;
    for (Layer& areas : layers) {
      for (int32_t count = 1 + round / 4; count > 0; --count) {
        const double x = 100 + step(9), y = 100 + step(9), size = 100 + step(5);
        areas.push_back({square(x, y, size)});
        // A part may lie over another one of its area, whose outline is no border there.
        if (random() % 2) areas.back().push_back(square(x + step(3), y + step(3), size));
      }
    }
    const auto regions = merge(layers, KN_OUTPUT_REGION);
    ASSERT_EQ(regions, merge(layers, KN_OUTPUT_POLY)) << round;
    ASSERT_GE(regions.size(), layers[0].size() / 2);
  }
}

// Lists of all that covers each place would grow with the square of their number.
TEST_F(MergedAreas, NeedLittleMemoryWhereTheyAreNested) {
  constexpr int32_t kAreas = 1000;
  constexpr MachineMemory kTiny{};  // a run then gets 5 MB
  machine_memory_replace(&kTiny);
  request.DistressHook = [](int32_t, void*) { return 1; };  // no more
  std::array<Layer, 2> layers;
  for (int32_t k = 0; k < kAreas; ++k)
    layers[k % 2].push_back({square(10 * k, 10 * k, 20 * (kAreas - k))});
  EXPECT_EQ(merge(layers, KN_OUTPUT_REGION).size(), kAreas / 2 + 1);
  machine_memory_replace(nullptr);
}

// The areas behind that polygon have not been looked at. Whatever else fails then, the first status
// counts.
TEST_F(MergedAreas, AreNotToldWhereAPolygonFindsNoMemory) {
  request.ListStorageHook = [](KN_MemoryCache*, int32_t operation, void* block, void** room,
                               int32_t words) -> int32_t {
    if (operation == OV_STORAGE_LEND) *room = std::malloc(sizeof(int32_t) * words);
    if (operation != OV_STORAGE_TAKE_BACK) return 0;  // and no list grows
    std::free(block);
    return OV_RESULT_LISTS;
  };
  const OvExchange exchange = ov_exchange;
  ov_exchange.Shapefile_Close_Output = [](OvWorkArea& work) {
    if (work.polygons.count) throw OV_SHAPEFILE_WRITE;
  };
  request.ListStorageCache = reinterpret_cast<KN_MemoryCache*>(this);
  Path stairs;
  for (double at = 200; at < 6000; at += 20) stairs.insert(stairs.end(), {{at, at}, {at, at + 20}});
  stairs.insert(stairs.end(), {{6000, 200}, {200, 200}});
  add_layer(OvKind::area, {{square(0, 0, 100)}, {stairs}, {square(0, 7000, 100)}});
  request.FeatureType[0] = KN_OUTPUT_REGION;
  EXPECT_EQ(overlay(OV_OP_UPDATE_NONPLANAR, "{SEL 1}"), OV_OUTPUT_SPLIT);
  EXPECT_EQ(records(".poly").size(), 1u);
  EXPECT_TRUE(records(".prf").empty());
  ov_exchange = exchange;
}

}  // namespace
