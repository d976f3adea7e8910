/*
 * Runs one engine session with logging on, triggers progress, relation and feature count reports,
 * and looks for their exact text in the log file. The setting has to be made before the engine
 * starts. The host's callbacks merely succeed, since the log is what counts here. The file is read
 * while the engine is still running, so each report must have been written out by then; graph,
 * context and engine are closed afterwards, in that order.
 */
#include <cstring>

#include "host/class_image.h"
#include "host/graph.h"
#include "host/progress.h"
#include "host/relation_output.h"
#include "host/service_hooks.h"
#include "memory_host.h"
#include "tests/support/print_status.h"
#include "tests/support/scratch_user.h"

namespace {

using HostLog = ScratchUser;

// The lines that a run leaves in the engine log, with a host whose names fill their fields.
TEST_F(HostLog, ProgressAndResults) {
  set("LogFile", "1");
  ASSERT_EQ(KN_Engine_Start(), KN_OK);
  memory_host::MemoryHost host({0, 0, 1, 1});
  // The graph name has no terminator, so the log must stop after KN_NAME_SIZE characters, as the
  // expected text does.
  std::memset(host.name.graph, 'g', sizeof host.name.graph);
  host.add_class("roads", 3);
  void* handle = nullptr;
  KN_Graph* graph = nullptr;
  ASSERT_EQ(host.open_context(&handle), KN_OK);
  KN_Engine_Register_CB_Process_Steps_Completed(handle,
                                                [](void*, int32_t, int32_t) { return KN_OK; });
  KN_Engine_Register_CB_Start_Sequence(handle, [](void*, int32_t, int32_t) { return KN_OK; });
  KN_Engine_Register_CB_Progress_Call(
      handle, [](void*, int32_t, int32_t, int32_t, int32_t) { return KN_OK; });
  KN_Engine_Register_CB_Graph_Output_Binary_Relation(handle,
                                                     [](KN_RelationTupleBuffer*) { return KN_OK; });
  ASSERT_EQ(KN_Graph_Open(handle, host.name, &graph), KN_OK);
  KN_Context& context = *static_cast<KN_Context*>(handle);

  // No total has been set yet, so this step is logged as 1/0. Setting five steps then starts the
  // count afresh, and two completed steps give 2/5, not 3/5.
  EXPECT_EQ(KN_Service_Steps_Completed(handle, 1), 0);
  KN_Progress_Set_Steps(context, graph, 5);
  KN_Progress_Steps_Completed(context, 2);
  KN_Progress_Add_Sequences(context, graph, 3);
  KN_Progress_Start_Sequence(context);
  {
    // The inner scope ends the image before its graph and context are closed.
    KN_ClassImage image(context);
    image.graph = graph;
    KN_Progress_Report_Step(image, 1, 2, 3, 4);
  }
  KN_RelationTupleBuffer batch{graph, 1, {{1, 20, 1, 30}}};
  EXPECT_EQ(KN_Output_Binary_Relation(context, batch), KN_OK);
  context.counts.features_added = 6;
  KN_Context_Report_Feature_Counts(context);

  const std::string log = read("OvprocLogFile");
  const std::string expected[] = {
      ".........................\nCompletion: 1/0\n.........................\n",
      ".........................\nCompletion: 2/5\n.........................\n",
      "\nSequence: 1/3 >>>\n",
      "\n+++++++++++++++++++++++++++\nStep 1/2 Processed 3/4\n+++++++++++++++++++++++++++\n",
      "Dataset: memory, Graph: " + std::string(KN_NAME_SIZE, 'g') +
          "\nClass Number: 1 Class Name: roads\n$-- 1 20 1 30\n",
      "\n__GLENVOR-FEATURE ASSEMBLY___________________\n\n  Number of Features Added: 6\n"
      "  Number of Features Updated: 0\n  Number of Features Deleted: 0\n"};
  // Each block is searched for on its own, so other log lines may stand between them and their
  // order is not checked.
  for (const std::string& lines : expected)
    EXPECT_NE(log.find(lines), std::string::npos) << lines << "\nis missing in\n" << log;

  EXPECT_EQ(KN_Graph_Close(graph), KN_OK);
  EXPECT_EQ(KN_Context_Close(handle), KN_OK);
  EXPECT_EQ(KN_Engine_Stop(), KN_OK);
}

}  // namespace
