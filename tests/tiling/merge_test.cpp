/*
 * Exercises the merging of overlapping areas on one track and on several, checking how few shapes
 * remain, what ground they cover and how a host failure comes out. The fixture opens a class and
 * feeds each area to both a feature cache and a box index, which the dissolve then reads together.
 * Results are collected through a callback as plain shapes, so runs can be compared with one
 * another. Tests add areas first and merge afterwards, and some merge again with another track
 * count or after adding more.
 */
#include "tiling/merge.h"

#include "operations/dissolve.h"
#include "operations/frame.h"
#include "runtime/lent_value.h"
#include "runtime/poll_interval.h"
#include "tests/operations/operation_fixture.h"
#include "tests/support/heaps.h"
#include "tests/support/measures.h"
#include "tiling/heaps.h"

namespace {

constexpr int32_t kSlot = 2;

class MergeThreads : public HostSession {
 protected:
  void SetUp() override {
    HostSession::SetUp();
    const Class& areas = host.add_class("areas", 1);
    open_graph();
    cls = open_class(areas);
    slot.emplace(inside(), kSlot);
    input.emplace(*cls, kSlot);
  }
  void TearDown() override {
    // Teardown runs in reverse of SetUp: the cache goes before the slot whose number it was built
    // with, and both go before the base class ends the session.
    input.reset();
    slot.reset();
    HostSession::TearDown();
  }

  // Cache and index get the same feature, id included, so that they describe the same areas. The
  // shape words belong to a local vector and last no longer than this call.
  void add_area(const Part& ring) {
    std::vector<int32_t> shape = memory_host::write_shape({Geometry::polygon, {ring}});
    KN_Feature feature;
    feature.id = 10'000 - input->features;
    feature.shape = shape.data();
    knfeaturecache_Add_Feature(*input, feature);
    KN_FeatureBoxIndex_Add_Feature(index, feature);
  }

  std::vector<memory_host::Shape> merged(int32_t tracks) {
    std::vector<memory_host::Shape> all;
    const KN_BufferTarget target{*cls, false, false};
    KN_Areas_Dissolve_Batches(
        {inside(), *cls->graph, input->description, target},
        {.areas = *input, .index = index, .tracks = tracks},
        [&](KN_Feature& area) { all.push_back(memory_host::read_shape(area.shape)); });
    return all;
  }

  // What areas cover, found in one run.
  double ground_of(const std::vector<memory_host::Shape>& shapes) {
    knfeaturecache areas(*cls, kSlot), whole(*cls, kSlot);
    for (const memory_host::Shape& shape : shapes) {
      std::vector<int32_t> words = memory_host::write_shape(shape);
      KN_Feature feature;
      feature.id = areas.largest_id + 1;
      feature.shape = words.data();
      knfeaturecache_Add_Feature(areas, feature);
    }
    // Dissolving first makes overlapping ground count once, where adding up the areas of the
    // shapes would count it repeatedly. The result is finished before its first feature is read.
    EXPECT_EQ(KN_Areas_Dissolve_FeatureCache(*cls, areas, whole), KN_OK);
    knfeaturecache_Finish(whole);
    return shape_area(memory_host::read_shape(knfeaturecache_Next_Feature(whole)->shape));
  }

  KN_Class* cls = nullptr;
  std::optional<KN_OperationSlot> slot;
  std::optional<knfeaturecache> input;
  KN_FeatureBoxIndex index;
};

// Enough for several batches, of which none knows what the others have merged.
TEST_F(MergeThreads, LittleIsLeftOfAHeapThatCoversTheSameGround) {
  Heaps heaps;
  std::vector<memory_host::Shape> discs;
  for (int i = 0; i < 200; ++i) discs.push_back({Geometry::polygon, {heaps.disc()}});
  for (int copy = 0; copy < 40; ++copy)
    for (const memory_host::Shape& disc : discs) add_area(disc.parts[0]);
  const std::vector<memory_host::Shape> first = merged(1);
  // Equality covers the order of the shapes as well as their points, so four tracks must deliver
  // exactly what one does.
  EXPECT_EQ(merged(4), first);
  EXPECT_LT(first.size(), 30u);
  EXPECT_NEAR(ground_of(first), ground_of(discs), 1);
}

// What lies apart needs no merging; a single heap among it does.
TEST_F(MergeThreads, FindsTheOneHeapAmongScatteredAreas) {
  const auto add_square = [this](double x, double y, double side) {
    add_area({{x, y}, {x, y + side}, {x + side, y + side}, {x + side, y}, {x, y}});
  };
  for (int i = 0; i < 400; ++i) add_square(4 * (i % 20) + 5, 4 * (i / 20) + 5, 1);
  EXPECT_FALSE(KN_Areas_Lie_In_Heaps(KN_Boxes_Of(index)));
  EXPECT_EQ(merged(1).size(), 400u);
  // These 20 squares have sides from 1.1 to 3 and share a corner with the grid square at 45, 45.
  // The largest ends at 48, short of the next grid square at 49, so a complete merge leaves 400
  // shapes and the bound below tolerates four more.
  for (int i = 1; i <= 20; ++i) add_square(45, 45, 1 + i / 10.0);
  EXPECT_TRUE(KN_Areas_Lie_In_Heaps(KN_Boxes_Of(index)));
  EXPECT_LT(merged(1).size(), 405u);
}

// The parts of one line, say, may lie anywhere.
TEST_F(MergeThreads, MergesNeighboursInWhateverOrderTheyCome) {
  KN_KeptShapes areas;
  for (int copy = 0; copy < 4; ++copy) {
    // With heaps in the inner loop, the four overlapping copies of a square stand 100 places apart
    // in the list. Heaps start 9 apart and reach at most 2.3, so they never touch, and 400 shapes
    // must become 100.
    for (int heap = 0; heap < 100; ++heap) {
      const double x = 9 * (heap % 10) + 4, y = 9 * (heap / 10) + 4, end = 2 + copy / 10.0;
      std::vector<int32_t> shape = memory_host::write_shape(
          {Geometry::polygon, {{{x, y}, {x, y + end}, {x + end, y + end}, {x + end, y}, {x, y}}}});
      KN_Feature feature;
      feature.shape = shape.data();
      areas.emplace_back(feature);
    }
  }
  const KN_BufferTarget target{*cls, false, false};
  const KN_Merge merge{inside(), *cls->graph, input->description, target};
  EXPECT_EQ(KN_Merge_Neighbours(merge, std::move(areas)).size(), 100u);
}

// Their boxes lie in a heap, but the few that are merged first have little in common.
TEST_F(MergeThreads, MergesThinStripsThatMeetInOnePlace) {
  constexpr int kStrips = 10'000;
  std::mt19937 numbers(1);
  std::uniform_real_distribution<double> turn(0, 6.283), reach(8, 40);
  for (int i = 0; i < kStrips; ++i) {
    const double angle = turn(numbers), length = reach(numbers);
    const double x = std::cos(angle), y = std::sin(angle);
    // Each strip is a triangle with its tip at 50, 50 and a far side 0.06 wide.
    add_area({{50, 50},
              {50 + length * x - 0.03 * y, 50 + length * y + 0.03 * x},
              {50 + length * x + 0.03 * y, 50 + length * y - 0.03 * x},
              {50, 50}});
  }
  int64_t points = 0;
  for (const memory_host::Shape& shape : merged(1))
    for (const Part& ring : shape.parts) points += std::ssize(ring);
  EXPECT_LT(points, 2 * kStrips);  // of four each
}

TEST_F(MergeThreads, AFailureOfTheHostEndsEveryTrack) {
  Heaps heaps;
  for (int i = 0; i < 8'000; ++i) add_area(heaps.disc());
  KN_Engine_Register_CB_Interrupt_Call(context, [](void*) { return KN_Status{7, 77}; });
  const KN_LentValue<int64_t> always(KN_PollInterval, -1);
  // The shapes are dropped, since what counts is that the callback's status comes out of the
  // operation unchanged, with one track as with four.
  for (const int32_t tracks : {1, 4})
    EXPECT_EQ(KN_Run_Operation([&] { merged(tracks); }), (KN_Status{7, 77}));
}

}  // namespace
