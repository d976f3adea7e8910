/*
 * Checks what an overlay request holds when it is new, what its service hooks do when called
 * directly, and whether a real run leads from class images to polygon references. Set_Defaults can
 * bring a used request back to its defaults without dropping its references or output root. Hooks
 * find what they work on in the parameter block or in the object passed first. A whole run keeps a
 * fixed order: finish the tables, set up, run, load the references, index them and walk the index.
 */
#include "request/overlay_request.h"

#include <cstring>
#include <vector>

#include "ovproc/run/run.h"
#include "request/nesting_map.h"
#include "runtime/memory_cache.h"
#include "tests/request/request_fixture.h"

namespace {

// The range from here up to kObjects is walked in steps of one pointer, so whatever lies between
// the two fields is looked at as a service, numbers included.
constexpr std::size_t kHooks = offsetof(OverlayControlData, StepsHook);
constexpr std::size_t kObjects = offsetof(OverlayControlData, ProgressImage);

TEST(OverlayRequest, AFreshRequestHoldsExactlyTheDefaults) {
  KN_Context context;
  const KN_OverlayRequest request(&context);
  OverlayControlData rest;
  std::memcpy(&rest, &request.control, sizeof rest);

  // Takes a field out after looking at it; what is left must be 0.
  const auto is = [](auto& field, auto value) {
    EXPECT_EQ(field, value);
    field = 0;
  };
  is(rest.DangleDistance, -1.0);
  for (double& weight : rest.Weight) is(weight, 1.0);
  for (int32_t& rank : rest.Rank) is(rank, 1);
  for (int32_t& type : rest.FeatureType) is(type, 8);
  for (int32_t* on : {&rest.ChannelOutput, &rest.ArcRefsOutput, &rest.NodeRefsOutput,
                      &rest.LogSwitch, &rest.CrackRetryMode, &rest.PointPreference})
    is(*on, 1);
  is(rest.ProcessorOption, -1);
  is(rest.Reserved, 2);
  // Compared but not set to 0 like the fields above: it lies among the hooks, which are cleared
  // together further down. A new field with a default other than 0 outside that range has to be
  // taken out here, or the last comparison fails.
  EXPECT_EQ(rest.HookContext, &context);

  // ProcessorOption is no service. It turns up among the empty places because it lies in this
  // range and was set to 0 above, so that step has to come before this scan.
  std::vector<std::size_t> without_service;
  for (std::size_t at = kHooks; at < kObjects; at += sizeof(void*)) {
    void* service;
    std::memcpy(&service, reinterpret_cast<char*>(&rest) + at, sizeof service);
    if (!service) without_service.push_back(at);
  }
  // These come with the objects that an operation lends to its run, or no run calls them.
  EXPECT_EQ(
      without_service,
      (std::vector<std::size_t>{
          offsetof(OverlayControlData, CounterData), offsetof(OverlayControlData, ProcessorOption),
          offsetof(OverlayControlData, LoadCoordModelHook),
          offsetof(OverlayControlData, RuleCheckHook), offsetof(OverlayControlData, PointIdHook),
          offsetof(OverlayControlData, RegionMergeHook),
          offsetof(OverlayControlData, RelatePairHook), offsetof(OverlayControlData, IdLookupHook),
          offsetof(OverlayControlData, IdTableHook)}));
  std::memset(reinterpret_cast<char*>(&rest) + kHooks, 0, kObjects - kHooks);
  const OverlayControlData nothing{};
  EXPECT_EQ(std::memcmp(&rest, &nothing, sizeof rest), 0);
}

TEST(OverlayRequest, KeepsItsReferencesAndRootFromRunToRun) {
  KN_Context context;
  context.progress.suppressed = true;
  context.model.xy.scale = 50;
  KN_OverlayRequest request(&context);
  // The constructor leaves this hook out because progress is suppressed, yet Set_Defaults below
  // puts it in while the context still suppresses progress. A caller that wants it out has to
  // clear it again after a reset.
  EXPECT_EQ(request.control.StepsHook, nullptr);
  EXPECT_EQ(request.model.xy.scale, 50);

  request.node_refs = std::make_unique<KN_RefTable>();
  std::strcpy(request.control.OutputRoot, "cache7");
  request.control.TileRun = 1;
  KN_OverlayRequest_Set_Defaults(request);
  EXPECT_NE(request.node_refs, nullptr);
  EXPECT_STREQ(request.control.OutputRoot, "cache7");
  EXPECT_EQ(request.control.TileRun, 0);
  EXPECT_NE(request.control.StepsHook, nullptr);

  EXPECT_EQ(KN_OverlayRequest(nullptr).control.HookContext, nullptr);
}

// ---- Services

class ServicesTest : public RequestTest {
 protected:
  // A copy, so what the tests lend through control changes the block that is passed to the hooks
  // and leaves the request of the fixture as it was.
  ServicesTest() { params.request = request.control; }

  OvParamBlock params{};
  OverlayControlData& control = params.request;
};

TEST_F(ServicesTest, LookIntoWhatTheOperationLent) {
  OvCoordConversion model;
  model.xy.scale = 10;
  KN_PointTable shared;
  shared.insert({1, 0, 0, 31, 2, 3});
  control.SharedPointTable = &shared;
  int64_t id = -1;
  // With 2 as the third argument the hook writes nothing, and id keeps its -1. With 1 it divides
  // by the scale of 10: 20 and 30 become 2 and 3, where 31 is stored. A point that is not found,
  // such as 20 and 31, sets id to 0.
  control.FindPointHook(&params, &model, 2, 20, 30, &id);
  EXPECT_EQ(id, -1);
  control.FindPointHook(&params, &model, 1, 20, 30, &id);
  EXPECT_EQ(id, 31);
  control.FindPointHook(&params, &model, 1, 20, 31, &id);
  EXPECT_EQ(id, 0);

  KN_IdPointMap_Add_XY(image.values, 4, 1.5, 0.5);
  control.ProgressImage = &image;
  double distance = 0, height = 0;
  EXPECT_EQ(control.IdToXYHook(&params, 1, 5, &distance, &height), 0);
  EXPECT_NE(control.IdToXYHook(&params, 1, 4, &distance, &height), 0);
  EXPECT_EQ(distance + height, 2);

  OvWorkArea work;
  work.buffer_counts.loops = 3;
  work.buffer_counts.squared_deviation_sum = 0.5;
  for (int32_t run = 0; run < 2; ++run) control.AddRunStatsHook(&context.buffer.counts, &work);
  EXPECT_EQ(context.buffer.counts.loops, 6);
  EXPECT_EQ(context.buffer.counts.squared_deviation_sum, 1);
}

TEST_F(ServicesTest, LendRoomForResultLists) {
  const std::unique_ptr<KN_MemoryCache, void (*)(KN_MemoryCache*)> cache(KN_MemoryCache_Create(),
                                                                         KN_MemoryCache_Delete);
  if (!cache) GTEST_SKIP() << "too little memory for a cache";
  const auto lend = [&](int32_t operation, void* block, void** out, int32_t words) {
    return control.ListStorageHook(cache.get(), operation, block, out, words);
  };
  void *block = nullptr, *larger = nullptr;
  EXPECT_EQ(lend(1, nullptr, &block, 0), OV_LENT_ALLOC);
  ASSERT_EQ(lend(1, nullptr, &block, 100), 0);
  static_cast<int32_t*>(block)[99] = 5;
  // A failed attempt to grow leaves the old block as it was: the next call grows the same one and
  // finds the 5 in its last word. After that success the list lives in larger, and freeing that
  // twice is refused.
  EXPECT_EQ(lend(2, block, &larger, 1 << 30), OV_LENT_GROW);
  ASSERT_EQ(lend(2, block, &larger, 10000), 0);
  EXPECT_EQ(static_cast<int32_t*>(larger)[99], 5);
  EXPECT_EQ(lend(4, larger, &block, 0), 0);
  EXPECT_EQ(lend(3, larger, nullptr, 0), 0);
  EXPECT_EQ(lend(3, larger, nullptr, 0), OV_LENT_FREE);
}

// ---- Whole runs

class RunRequestTest : public RequestTest {
 protected:
  void add_box(KN_ClassImage& to, double xmin, double ymin, double xmax, double ymax) {
    const memory_host::Shape box{
        memory_host::Geometry::polygon,
        {{{xmin, ymin}, {xmin, ymax}, {xmax, ymax}, {xmax, ymin}, {xmin, ymin}}}};
    KN_ClassImage_Add_Feature(to, {1, KN_FTYPE_AREA, 1, 1}, TestFeature(box));
  }

  // The polygons of the result: those with the same sources in one group.
  std::vector<std::vector<int32_t>> overlay(KN_OPTION type) {
    for (KN_ClassImage* finished : {&image, &second}) KN_ClassImage_Finish_Tables(*finished);
    KN_Request_Setup(request, KN_Setup::Areas_Overlay_Planar, {{&image, &second}, type});
    EXPECT_EQ(Ovproc_Run(request.control), KN_OK);
    KN_Request_Load_Refs(request, KN_Refs::Overlay, type);
    KN_Request_Index_Polygon_Refs(request);
    // One open group waits for the first polygon, and each end of a group opens the next, so the
    // last one is empty and is dropped. Without any polygon this leaves an empty list.
    std::vector<std::vector<int32_t>> groups(1);
    KN_RunIndex_Walk(*request.polygon_runs, [&](const KN_Run& run, bool ends_group) {
      groups.back().push_back(run.first->element);
      if (ends_group) groups.emplace_back();
    });
    groups.pop_back();
    return groups;
  }
};

TEST_F(RunRequestTest, LeadsFromClassImagesToReferences) {
  open({KN_FTYPE_AREA});
  add_box(image, 10, 10, 50, 50);
  add_box(second, 20, 0, 30, 60);  // parts it, and is parted by it
  // The wide box falls into a left and a right piece, the tall one into a lower and an upper
  // piece, and one piece is common to both: groups of 2, 2 and 1. The four single pieces have one
  // reference each and the common one has two, which makes 6.
  const auto groups = overlay(KN_OPTION_UNION);
  ASSERT_EQ(groups.size(), 3u);
  EXPECT_EQ(groups[0].size(), 2u);
  EXPECT_EQ(groups[1].size(), 2u);
  EXPECT_EQ(groups[2].size(), 1u);
  EXPECT_EQ(references(request.polygon_refs).size(), 6u);
  EXPECT_GT(context.model.xy.scale, 0);  // the run has left its mapping
  EXPECT_TRUE(KN_Request_Read_Report(request).split);
}

TEST_F(RunRequestTest, WalksNoRunsOfAnEmptyResult) {
  open({KN_FTYPE_AREA});
  add_box(image, 10, 10, 20, 20);
  add_box(second, 30, 30, 40, 40);
  EXPECT_TRUE(overlay(KN_OPTION_INTERSECTION).empty());
  // An index without runs still has the size 1, so the size must not be taken for the number of
  // runs.
  EXPECT_EQ(request.polygon_runs->size(), 1);
}

}  // namespace
