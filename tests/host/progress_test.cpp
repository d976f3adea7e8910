/*
 * Drives the engine's progress, interrupt and distress reports with a host that notes what it is
 * told and answers with a chosen code. The KN_Progress and KN_Interrupt functions throw when the
 * host refuses, while their KN_Service counterparts return the code, though these too throw when
 * given a null context or image. Two tests run the reports from several threads to check the host
 * lock. The rest covers what the services read from an image's graph and records, and what a
 * context keeps from one run to the next.
 */
#include "host/progress.h"

#include <atomic>
#include <thread>

#include "host/callbacks.h"
#include "host/class_image.h"
#include "host/service_hooks.h"
#include "ovproc/base/work_area.h"
#include "tests/support/host_session.h"

namespace {

constexpr KN_Status engine(int32_t code) {
  return {2, code};
}

using Calls = std::vector<std::vector<int32_t>>;
// The callbacks are registered as plain functions and cannot capture the fixture, so they share
// these globals; SetUp resets them before each test.
Calls calls;  // what the host saw
int32_t answer;

class Progress : public HostSession {
 protected:
  void SetUp() override {
    HostSession::SetUp();
    host.add_class("areas", 1);
    open_graph();
    image = std::make_unique<KN_ClassImage>(inside());
    image->graph = graph;
    calls.clear();
    answer = 0;
  }
  void TearDown() override {
    // The image was built on the session's context, so it has to go before the base class takes
    // the session down.
    image.reset();
    HostSession::TearDown();
  }
  std::unique_ptr<KN_ClassImage> image;
};

TEST_F(Progress, StepsGoInCycles) {
  KN_Progress_Set_Steps(inside(), graph, 5);
  KN_Progress_Steps_Completed(inside(), 1);  // nobody listens yet
  KN_Engine_Register_CB_Process_Steps_Completed(context, [](void*, int32_t done, int32_t total) {
    calls.push_back({done, total});
    return engine(answer);
  });
  // Setting the steps again drops the step counted while nobody listened, so the first report is 2
  // of 5 and not 3.
  KN_Progress_Set_Steps(inside(), graph, 5);
  // Four calls of two steps give three reports. The third passes the total and is still told as 6
  // of 5; after that the cycle is over and the fourth stays silent.
  for (int i = 0; i < 4; ++i) KN_Progress_Steps_Completed(inside(), 2);
  EXPECT_EQ(calls, (Calls{{2, 5}, {4, 5}, {6, 5}}));

  answer = 7;
  KN_Progress_Set_Steps(inside(), graph, 5);
  EXPECT_THROW(KN_Progress_Steps_Completed(inside(), 1), KN_Status);
  // The same refusal arrives as a return value here, where the call above threw.
  EXPECT_EQ(KN_Service_Steps_Completed(context, 1), 7);
  EXPECT_THROW(KN_Service_Steps_Completed(nullptr, 1), KN_Status);
}

TEST_F(Progress, SequencesAndClassSteps) {
  KN_Engine_Register_CB_Start_Sequence(context, [](void*, int32_t number, int32_t total) {
    calls.push_back({number, total});
    return KN_OK;
  });
  KN_Engine_Register_CB_Progress_Call(
      context, [](void*, int32_t step, int32_t steps, int32_t processed, int32_t total) {
        calls.push_back({step, steps, processed, total});
        return engine(answer);
      });
  KN_Progress_Reset_Sequence(inside());
  KN_Progress_Add_Sequences(inside(), graph, 3);
  KN_Progress_Start_Sequence(inside());

  KN_Context track;
  // A track has a context of its own and shares just the callbacks. The placement made on the main
  // context still applies to its reports, and setting steps on the track does not end it.
  track.callbacks = inside().callbacks;
  KN_ClassImage share(track);
  share.graph = graph;
  // Steps are moved by 10 and totals by 20: step 1 of 3 is reported as 11 of 23, and the final
  // step as 12 of 22. Setting steps on the main context ends this, so the last report is 1 of 3
  // again.
  KN_Progress_Place_Steps(inside(), 10, 20);
  KN_Progress_Set_Steps(track, graph, 5);
  KN_Progress_Report_Step(share, 1, 3, 50, 100);
  KN_Progress_Report_Final_Step(nullptr, *image, 100, 100);
  KN_Progress_Set_Steps(inside(), graph, 1);  // the next operation counts from 1 again
  KN_Progress_Report_Step(*image, 1, 3, 0, 100);
  EXPECT_EQ(calls, (Calls{{1, 3}, {11, 23, 50, 100}, {12, 22, 100, 100}, {1, 3, 0, 100}}));

  answer = 8;
  EXPECT_EQ(KN_Service_Step_Progress(image.get(), 1, 1, 1, 1), 8);
  EXPECT_THROW(KN_Progress_Report_Step(*image, 1, 1, 1, 1), KN_Status);
}

TEST_F(Progress, InterruptAndDistress) {
  // With no callback registered an interrupt check passes. Distress 288 then comes back as it is,
  // while 150 gives 0.
  EXPECT_EQ(KN_Service_Interrupt(image.get()), 0);
  EXPECT_EQ(KN_Service_Distress(288, image.get()), 288);
  EXPECT_EQ(KN_Service_Distress(150, image.get()), 0);

  KN_Engine_Register_CB_Interrupt_Call(context, [](void*) { return KN_Status{5, answer}; });
  // Static, because the lambda below captures nothing and still has to store the handle.
  static void* distressed;
  KN_Engine_Register_CB_Distress_Report(
      context, [](KN_Status status, void* graph_handle, int32_t done, int32_t total) {
        calls.push_back({status.kind, status.code, done, total});
        distressed = graph_handle;
        return engine(answer);
      });
  KN_Interrupt_Check(*image);
  KN_Progress_Set_Steps(inside(), nullptr, 4);  // a relate leaves the graph of earlier steps there
  // Once a host listens, its answer decides: the same distress 206 gives 0 first and 9 after the
  // answer changes.
  EXPECT_EQ(KN_Service_Distress(206, image.get()), 0);
  answer = 9;
  EXPECT_EQ(KN_Service_Distress(206, image.get()), 9);
  EXPECT_EQ(calls, (Calls{{3, 206, 0, 4}, {3, 206, 0, 4}}));
  EXPECT_EQ(distressed, graph->handle);
  EXPECT_EQ(KN_Service_Interrupt(image.get()), 9);
  // Caught by hand to compare the whole status: the kind 5 chosen by the host must survive,
  // whereas the service above returns the code alone.
  try {
    KN_Interrupt_Check(*image);
    FAIL();
  } catch (const KN_Status& status) {
    EXPECT_EQ(status, (KN_Status{5, 9}));
  }
  EXPECT_THROW(KN_Service_Interrupt(nullptr), KN_Status);
}

// Parallel tracks share one host, which need not be able to answer two of them at once.
std::atomic<int32_t> visitors, overlaps;

KN_Status visit_host() {
  // fetch_add gives the count before this visit, so anything but 0 means that another thread is
  // inside. The yield keeps the visit open longer, to make an overlap more likely to show. Both
  // callbacks come through here, so an interrupt check that meets a progress report counts too.
  if (visitors.fetch_add(1) != 0) ++overlaps;
  std::this_thread::yield();
  --visitors;
  return KN_OK;
}

using ProgressThreads = Progress;

TEST_F(ProgressThreads, TracksAskOneAtATime) {
  KN_Engine_Register_CB_Interrupt_Call(context, [](void*) { return visit_host(); });
  KN_Engine_Register_CB_Progress_Call(
      context, [](void*, int32_t, int32_t, int32_t, int32_t) { return visit_host(); });
  std::vector<std::thread> tracks;
  for (int track = 0; track < 4; ++track)
    tracks.emplace_back([this] {
      // The role belongs to the thread, so each track has to set it for itself; without it the
      // host lock is not taken.
      const KN_RoleChange<bool> role(KN_ThisThread.on_track, true);
      for (int i = 0; i < 500; ++i) {
        KN_Service_Interrupt(image.get());
        KN_Service_Step_Progress_To_Stream(nullptr, image.get(), 1, 1, i, 500);
      }
    });
  for (std::thread& track : tracks) track.join();
  EXPECT_EQ(overlaps, 0);
}

// Else a host that starts a tiled operation on another context in there can wait for ever, for
// tracks that wait for it.
TEST_F(ProgressThreads, OnlyTracksLockTheHost) {
  static int locked;
  const auto look = [](auto...) {
    // The lock is tried from another thread, because the calling thread may hold it already and
    // its own attempt would prove nothing. The join makes the plain counter safe to read
    // afterwards.
    std::thread([] {
      const std::unique_lock other(KN_HostLock, std::try_to_lock);
      locked += !other;
    }).join();
    return KN_OK;
  };
  KN_Engine_Register_CB_Interrupt_Call(context, look);
  KN_Engine_Register_CB_Progress_Call(context, look);
  for (const bool on_track : {false, true}) {
    const KN_RoleChange<bool> role(KN_ThisThread.on_track, on_track);
    locked = 0;
    KN_Service_Interrupt(image.get());
    KN_Service_Step_Progress_To_Stream(nullptr, image.get(), 1, 1, 1, 1);
    // One for each of the two callbacks when on a track, none otherwise.
    EXPECT_EQ(locked, on_track ? 2 : 0);
  }
}

// A graph of one class; an image may hold features of classes numbered beyond it.
TEST_F(Progress, RecordsAndTheirClasses) {
  KN_IdMap& areas = image->kind(KN_FTYPE_AREA).ids;
  const int64_t large = int64_t{1} << 40;
  KN_IdMap_Add(areas, {.class_number = 1, .id = large});
  KN_IdMap_Add(areas, {.class_number = 2, .id = 5});

  int64_t id = 0;
  int32_t number = 0, type = 0, rank = 0;
  const KN_ClassName* name = nullptr;
  const auto identity = [&](int32_t record, int32_t kind) {
    return KN_Service_Record_Identity(image.get(), record, kind, &id, &number, &name, &type);
  };
  EXPECT_EQ(identity(1, 7), 0);
  EXPECT_EQ(id, large);
  EXPECT_EQ(number, 1);
  EXPECT_EQ(type, 1);
  EXPECT_STREQ(name->name, "areas");
  // With the type of the graph's entry changed, the record is still found but its class number
  // comes back as 0.
  graph->classes[0]->type = 2;
  EXPECT_EQ(identity(1, 7), 0);
  EXPECT_EQ(number, 0);
  // Record 2 exists, but its class 2 is not in the graph; record 3 does not exist. Both give 179,
  // as does a kind without such a record, while kind 10 gives 180.
  EXPECT_EQ(identity(2, 7), 179);
  EXPECT_EQ(identity(3, 7), 179);
  EXPECT_EQ(identity(1, 9), 179);
  EXPECT_EQ(identity(1, 10), 180);

  const auto rank_of = [&](int32_t record) {
    return KN_Service_Record_Rank(image.get(), record, 7, &rank);
  };
  EXPECT_TRUE(rank_of(1) == 0 && rank == 1);
  graph->classes[0]->rank = 63;
  EXPECT_TRUE(rank_of(1) == 0 && rank == 63);
  // Unlike the identity, the rank does not need the class to be in the graph: record 2 falls back
  // to 1. A rank of 64 throws instead of returning a status.
  EXPECT_TRUE(rank_of(2) == 0 && rank == 1);
  EXPECT_EQ(rank_of(3), 179);
  graph->classes[0]->rank = 64;
  EXPECT_THROW(rank_of(1), KN_STATUS);
}

TEST_F(Progress, GraphPrecision) {
  double v[7] = {};
  const auto precision = [&] {
    return KN_Service_Graph_Precision(image.get(), &v[0], &v[1], &v[2], &v[3], &v[4], &v[5], &v[6]);
  };
  EXPECT_EQ(precision(), 0);
  EXPECT_EQ(std::vector<double>(v, v + 7),
            (std::vector<double>{10000, -5, -5, 10000, -1000, 10000, -1000}));

  KN_GraphParams& params = graph->params;
  const KN_GraphParams good = params;
  image->z = {1, 1};
  image->m = {1, 1};
  // Each round starts from good parameters, so a status belongs to one fault alone. Removing the
  // graph comes last because restoring the parameters does not undo it; it is put back after the
  // loop.
  const std::pair<std::function<void()>, int32_t> faults[] = {
      {[&] { params.extent.xmin = 200; }, 233}, {[&] { params.extent.ymin = 200; }, 233},
      {[&] { params.xy_tolerance = 0; }, 234},  {[&] { params.xy_scale = 0; }, 235},
      {[&] { params.z_scale = 0; }, 236},       {[&] { params.m_scale = 0; }, 237},
      {[&] { image->graph = nullptr; }, 238}};
  for (const auto& [spoil, status] : faults) {
    params = good;
    spoil();
    EXPECT_EQ(precision(), status);
  }
  image->graph = graph;
  image->z = image->m = {};
  EXPECT_EQ(precision(), 0);
}

TEST_F(Progress, WhatOneRunLeavesForTheNext) {
  OvWorkArea first, second;
  first.frame.xy_high = 77;
  // first has not been saved yet, so its 77 must not show up here.
  KN_Service_Load_WorkArea_Defaults(context, &second);
  EXPECT_EQ(second.frame.xy_high, 0);

  KN_Service_Save_WorkArea(context, &first);
  OvCoordConversion model;
  model.xy.scale = 1000;
  EXPECT_EQ(KN_Service_Store_Coord_Model(context, &model), 0);
  KN_Service_Load_WorkArea_Defaults(context, &second);
  EXPECT_EQ(second.frame.xy_high, 77);
  EXPECT_EQ(inside().model.xy.scale, 1000);

  inside().counts.processed = 2'147'482'646;
  // The first 1000 gives 2,147,483,646, one below the largest int32_t. The next two would overflow
  // and leave the count as it is.
  for (int i = 0; i < 3; ++i) KN_Service_Count_Processed(image.get(), 1000);
  EXPECT_EQ(inside().counts.processed, 2'147'483'646);
  EXPECT_EQ(KN_Service_Decrement_Counter(context), -1);
  EXPECT_EQ(KN_Service_Decrement_Counter(context), -2);
  // The counter runs downwards and cannot go below INT32_MIN, so from there it starts again at -1.
  inside().buffer.circle_counter = INT32_MIN;
  EXPECT_EQ(KN_Service_Decrement_Counter(context), -1);
}

}  // namespace
