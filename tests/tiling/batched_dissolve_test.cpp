/*
 * Dissolves a list of areas in batches and checks the merged features, their boxes in the index
 * and the ground they cover. Each area goes both into the input cache and, with its number of
 * segments, into the batch list; the dissolve reads the two together and fills the output cache
 * and the index. A cache has to be finished before features are read from it.
 */
#include "tiling/batched_dissolve.h"

#include "operations/dissolve.h"
#include "operations/frame.h"
#include "tests/operations/operation_fixture.h"
#include "tests/support/heaps.h"
#include "tests/support/measures.h"

namespace {

constexpr int32_t kSlot = 2;

class BatchedDissolveTest : public HostSession {
 protected:
  void SetUp() override {
    HostSession::SetUp();
    const Class& areas = host.add_class("areas", 1);
    open_graph();
    cls = open_class(areas);
    slot.emplace(inside(), kSlot);
    input.emplace(*cls, kSlot);
    output.emplace(*cls, kSlot);
  }
  // The caches go before the slot, and all three before the session ends; left to the destructors
  // they would outlive it.
  void TearDown() override {
    input.reset();
    output.reset();
    slot.reset();
    HostSession::TearDown();
  }

  void add_area(const Part& ring) {
    std::vector<int32_t> shape = memory_host::write_shape({Geometry::polygon, {ring}});
    KN_Feature feature;
    // Ids count down while the list grows, so an id cannot be mistaken for a place in the list.
    feature.id = 1000 - input->features;
    feature.shape = shape.data();
    knfeaturecache_Add_Feature(*input, feature);
    // A ring repeats its first point at the end, so a box of five points counts four segments.
    KN_BatchList_Add(list, feature.id, static_cast<int32_t>(ring.size()) - 1);
  }

  KN_Status dissolve() {
    return KN_Areas_Dissolve_Batches(host.params.extent, *cls, *input, *output, index, list);
  }

  memory_host::Shape ground_of(knfeaturecache& cache) {
    // Merging everything into one feature counts overlapping ground once, which makes input and
    // output comparable.
    knfeaturecache whole(*cls, kSlot);
    EXPECT_EQ(KN_Areas_Dissolve_FeatureCache(*cls, cache, whole), KN_OK);
    knfeaturecache_Finish(whole);
    return memory_host::read_shape(knfeaturecache_Next_Feature(whole)->shape);
  }

  KN_Class* cls = nullptr;
  std::optional<KN_OperationSlot> slot;
  std::optional<knfeaturecache> input, output;
  KN_FeatureBoxIndex index;
  KN_BatchList list;
};

TEST_F(BatchedDissolveTest, EachBatchOfEqualBoxesLeavesOne) {
  for (int i = 0; i < 60; ++i) add_area(box(0, 10, 5, 15));
  ASSERT_EQ(dissolve(), KN_OK);
  // 60 boxes end as 20, so three equal boxes went into each batch, and each result has the four
  // segments of one box.
  EXPECT_EQ(output->features, 20);
  EXPECT_EQ(output->segments, 80);
  ASSERT_EQ(index.boxes.size(), 20u);

  knfeaturecache_Finish(*output);
  for (const auto& [id, reach] : index.boxes) {
    EXPECT_NEAR(shape_area(memory_host::read_shape(knfeaturecache_Get_Feature(*output, id)->shape)),
                25, 1e-6);
    EXPECT_NEAR(reach.xmin, 0, 1e-6);
    // The box in the index reaches 0.01 further than the area at its upper end, but not at its
    // lower one.
    EXPECT_NEAR(reach.xmax, 5.01, 1e-6);
  }
}

TEST_F(BatchedDissolveTest, SeparateBoxesAreGivenUpAfterOneRun) {
  for (int i = 0; i < 60; ++i) add_area(box(i, 0, i + 0.5, 1));
  EXPECT_EQ(dissolve(), (KN_Status{2, 299}));
  // The boxes lie half a unit apart, so the one batch that ran returned its three boxes unmerged.
  EXPECT_EQ(output->features, 3);
  EXPECT_EQ(inside().channels.slots[0], nullptr);
}

TEST_F(BatchedDissolveTest, TheBatchesCoverTheSameGround) {
  Heaps heaps;
  for (int i = 0; i < 450; ++i) add_area(heaps.disc());
  ASSERT_EQ(dissolve(), KN_OK);
  EXPECT_LT(output->segments, input->segments);
  const memory_host::Shape expected = ground_of(*input);
  // An outline that shifts by the tolerance changes the area by at most about tolerance times
  // length.
  EXPECT_NEAR(shape_area(ground_of(*output)), shape_area(expected),
              host.params.xy_tolerance * outline_length(expected));
}

}  // namespace
