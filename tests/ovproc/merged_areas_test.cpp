// A merge of two layers, in which areas that overlap become one and belong to all that they came
// from. Regions alone are found by what covers each polygon, others by a list of all polygons in
// each area.

#include <random>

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

}  // namespace
