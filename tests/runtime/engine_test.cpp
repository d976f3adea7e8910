#include <cstdlib>
#include <new>

#include "glenvor/glenvor.h"
#include "platform/base_library.h"
#include "platform/debugger.h"
#include "runtime/context.h"
#include "runtime/engine_state.h"
#include "runtime/log.h"
#include "runtime/status.h"
#include "tests/support/print_status.h"
#include "tests/support/scratch_user.h"

namespace {

constexpr KN_Status engine(int32_t code) {
  return {2, code};
}

using Engine = ScratchUser;

TEST_F(Engine, CountsStartsAndOwnsItsContexts) {
  void* contexts[3];
  EXPECT_EQ(KN_Context_Open(&contexts[0]), engine(KN_STATUS_NOT_STARTED));
  EXPECT_EQ(contexts[0], nullptr);

  EXPECT_EQ(KN_Engine_Start(), KN_OK);
  EXPECT_EQ(KN_Engine_Start(), KN_OK);
  EXPECT_EQ(KN_Context_Close(contexts), engine(KN_STATUS_NOT_IN_LIST));
  for (void*& context : contexts) EXPECT_EQ(KN_Context_Open(&context), KN_OK);
  EXPECT_EQ(KN_Context_Open(nullptr), engine(KN_STATUS_NULL_ITEM));

  EXPECT_EQ(KN_Context_Close(contexts[0]), KN_OK);
  EXPECT_EQ(KN_EngineState_Get().contexts->items[0], contexts[2]);
  EXPECT_EQ(KN_Context_Close(contexts[0]), engine(KN_STATUS_NOT_IN_LIST));
  EXPECT_EQ(KN_Context_Close(nullptr), engine(KN_STATUS_NULL_ITEM));

  EXPECT_EQ(KN_Engine_Stop(), KN_OK);
  EXPECT_EQ(KN_Context_Close(contexts[1]), KN_OK);
  EXPECT_EQ(KN_Engine_Stop(), KN_OK);
  EXPECT_EQ(KN_Context_Close(contexts[2]), engine(KN_STATUS_NOT_IN_LIST));
  EXPECT_EQ(KN_Context_Open(&contexts[0]), engine(KN_STATUS_NOT_STARTED));
  EXPECT_EQ(KN_Engine_Stop(), KN_OK);
}

TEST_F(Engine, KeepsAContextWhoseOperationRuns) {
  void* context;
  KN_Engine_Start();
  KN_Context_Open(&context);
  std::atomic<bool>& busy = static_cast<KN_Context*>(context)->busy;
  busy = true;
  EXPECT_EQ(KN_Context_Close(context), engine(31));
  EXPECT_EQ(KN_Engine_Stop(), engine(31));
  busy = false;
  EXPECT_EQ(KN_Context_Close(context), KN_OK);
  EXPECT_EQ(KN_Engine_Stop(), KN_OK);
  EXPECT_EQ(KN_Context_Open(&context), engine(KN_STATUS_NOT_STARTED));
}

TEST_F(Engine, WorksWithoutALogThatCannotBeOpened) {
  set("LogFile", "1");
  std::filesystem::create_directory(folder.path / "OvprocLogFile");
  void* context;
  EXPECT_EQ(KN_Engine_Start(), engine(KN_STATUS_LOG_FILE));
  EXPECT_EQ(KN_Context_Open(&context), KN_OK);
  KN_Log_Print(KN_Log_Stream(), "nowhere\n");
  EXPECT_EQ(KN_Context_Close(context), KN_OK);
  EXPECT_EQ(KN_Engine_Stop(), KN_OK);
}

TEST_F(Engine, LogsWhereTheUserAsksForIt) {
  for (const char* value : {"", "0", "-1"}) {
    set("LogFile", value);
    EXPECT_EQ(KN_Engine_Start(), KN_OK);
    EXPECT_FALSE(KN_Log_Enabled());
    EXPECT_EQ(KN_Engine_Stop(), KN_OK);
    EXPECT_FALSE(exists("OvprocLogFile")) << value;
  }

  set("LogFile", "1");
  std::ofstream(folder.path / "OvprocLogFile") << "old text";
  EXPECT_EQ(KN_Engine_Start(), KN_OK);
  EXPECT_EQ(read("OvprocLogFile"), "");

  EXPECT_TRUE(KN_Log_Enabled());
  KN_EngineState_Get().active_operations = 2;
  EXPECT_FALSE(KN_Log_Enabled());
  KN_EngineState_Get().active_operations = 1;

  EXPECT_EQ(KN_Engine_Stop(), KN_OK);
  EXPECT_NE(read("OvprocLogFile").find("         engine:                    1 x "),
            std::string::npos);
  EXPECT_EQ(KN_Log_Stream(), nullptr);
}

TEST_F(Engine, TakesTheBaseLibrarysAbnormalExitOver) {
  const tullan_call own = tullan_get_call(tullan_call_table(), TULLAN_ABNORMAL_EXIT);
  EXPECT_EQ(KN_Engine_Start(), KN_OK);
  testing::internal::CaptureStderr();
  try {
    tullan_get_call(tullan_call_table(), TULLAN_ABNORMAL_EXIT)();
    ADD_FAILURE();
  } catch (const RaisedException& exception) {
    EXPECT_EQ(exception.code, 0xA0000001u);
  }
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "TULLAN::AEXEND\n");
  EXPECT_EQ(KN_Engine_Stop(), KN_OK);
  EXPECT_EQ(tullan_get_call(tullan_call_table(), TULLAN_ABNORMAL_EXIT), own);
}

TEST(Status, NamesWhateverIsThrown) {
  const auto status_of = [](auto thrown) {
    return KN_Guarded([&]() -> KN_Status { throw thrown; }, KN_STATUS_BOOKKEEPING_MEMORY);
  };
  EXPECT_EQ(status_of(KN_STATUS_NOT_STARTED), engine(KN_STATUS_NOT_STARTED));
  EXPECT_EQ(status_of(KN_Status{7, 5}), (KN_Status{7, 5}));
  EXPECT_EQ(status_of(OV_NO_WORK_AREA), (KN_Status{3, OV_NO_WORK_AREA}));
  EXPECT_EQ(status_of(KN_RunEnd{206}), (KN_Status{3, 206}));
  EXPECT_EQ(status_of(std::bad_alloc()), engine(KN_STATUS_BOOKKEEPING_MEMORY));
  EXPECT_EQ(status_of(SkipListError{}), engine(KN_STATUS_OUT_OF_MEMORY));
  EXPECT_EQ(status_of("text"), engine(KN_STATUS_OUT_OF_MEMORY));
}

class Context : public ScratchUser {
 protected:
  Context() {
    KN_Engine_Start();
    KN_Context_Open(&context);
  }
  ~Context() override { KN_Engine_Stop(); }

  KN_Context& inside() { return *static_cast<KN_Context*>(context); }

  void* context = nullptr;
};

TEST_F(Context, KeepsParametersWithinTheirFields) {
  KN_ContextParams params;
  KN_Context_Get_Params(context, &params);
  EXPECT_GT(params.extent.xmin, params.extent.xmax);
  EXPECT_GT(params.extent.ymin, params.extent.ymax);
  EXPECT_STREQ(params.text, "");

  std::fill(std::begin(params.text), std::end(params.text), 'x');
  params.xy_scale = 1000;
  KN_Context_Set_Params(context, &params);
  const KN_Mbr extent{1, 2, 3, 4};
  KN_Context_Set_ContextMbr(context, &extent);
  KN_Context_Get_Params(context, &params);
  EXPECT_EQ(std::string(params.text), std::string(135, 'x'));
  EXPECT_EQ(params.xy_scale, 1000);
  EXPECT_EQ(params.extent.ymax, 4);
}

TEST_F(Context, TakesOnlyKnownAdjustmentMethods) {
  const struct {
    KN_Status (*set)(void*, int32_t);
    int32_t KN_ContextSettings::*field;
    std::string allowed;
    int32_t refusal;
  } cases[] = {
      {KN_Context_Set_Z_AdjustmentMethod, &KN_ContextSettings::z_method, "1345789", 201},
      {KN_Context_Set_M_AdjustmentMethod, &KN_ContextSettings::m_method, "356789", 202},
      {KN_Context_Set_PID_AdjustmentMethod, &KN_ContextSettings::point_id_method, "356789", 203},
  };
  for (const auto& c : cases) {
    int32_t kept = 9;
    for (int32_t method = 0; method <= 10; ++method) {
      const bool allowed = method < 10 && c.allowed.find(char('0' + method)) != std::string::npos;
      EXPECT_EQ(c.set(context, method), allowed ? KN_OK : engine(c.refusal)) << method;
      if (allowed) kept = method;
      EXPECT_EQ(inside().settings.*c.field, kept);
    }
  }
}

TEST_F(Context, RefreshesOneRecordOfStatistics) {
  KN_ProcessStats *first, *second;
  KN_Context_Get_Process_Stats(context, &first);
  EXPECT_EQ(first->features_added, 0);
  inside().counts.features_added = 5;
  inside().counts.segment_estimate = 8;
  KN_Context_Get_Process_Stats(context, &second);
  EXPECT_EQ(first, second);
  EXPECT_EQ(first->features_added, 5);
  EXPECT_EQ(first->segment_estimate, 8);
}

TEST_F(Context, GrowsItsListsAndFreesWhatTheyHold) {
  const KN_PtrList<KN_Graph>& graphs = inside().graphs;
  for (int i = 0; i < 9; ++i) KN_Context_Add_Graph(inside());
  EXPECT_EQ(graphs.count, 11);
  EXPECT_EQ(graphs.capacity, 10);
  KN_Graph* last = KN_Context_Add_Graph(inside());
  EXPECT_EQ(graphs.capacity, 20);
  EXPECT_EQ(graphs.items[9], last);
  EXPECT_EQ(graphs.items[10], nullptr);
  EXPECT_GT(last->params.extent.xmin, last->params.extent.xmax);

  KN_PtrList_Remove(inside().graphs, graphs.items[0]);
  EXPECT_EQ(graphs.items[0], last);
  EXPECT_EQ(graphs.items[9], nullptr);

  auto* cell = KN_PtrList_Append(inside().shapes, new KN_ShapeCell);
  cell->words = static_cast<int32_t*>(std::malloc(100));
}

TEST_F(Context, SurvivesCallsWithoutAContext) {
  KN_ContextParams params{};
  KN_ProcessStats* stats;
  int32_t factor = 0;
  KN_Context_Set_Params(nullptr, &params);
  KN_Context_Get_Params(context, nullptr);
  KN_Context_Get_Process_Stats(nullptr, &stats);
  EXPECT_EQ(stats, nullptr);
  EXPECT_EQ(KN_Context_Get_GeometryStatus(nullptr), 3);
  EXPECT_EQ(KN_Set_ParallelProcessingFactor(nullptr, 100), engine(KN_STATUS_NULL_ITEM));
  EXPECT_EQ(KN_Get_ParallelProcessingFactor(context, nullptr), engine(KN_STATUS_NULL_ITEM));
  EXPECT_EQ(KN_Get_ParallelProcessingFactor(context, &factor), KN_OK);
  EXPECT_EQ(factor, -1);
}

}  // namespace
