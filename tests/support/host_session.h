#pragma once

// A started engine with a context that works on a host's data in memory. Add classes to the host
// first, then open the graph.

#include <gtest/gtest.h>

#include "memory_host.h"
#include "runtime/context.h"
#include "tests/support/print_status.h"

class HostSession : public testing::Test {
 protected:
  void SetUp() override { ASSERT_EQ(KN_Engine_Start(), KN_OK); }
  void TearDown() override {
    EXPECT_EQ(KN_Context_Close(context), KN_OK);
    EXPECT_EQ(KN_Engine_Stop(), KN_OK);
    EXPECT_EQ(host.open_iterators(), 0u);
    EXPECT_EQ(host.lent_features(), 0);
  }

  void open_graph(memory_host::Forms forms = memory_host::Forms::extended) {
    ASSERT_EQ(host.open_context(&context, forms), KN_OK);
    ASSERT_EQ(KN_Graph_Open(context, host.name, &graph), KN_OK);
  }
  KN_Class* open_class(const memory_host::Class& cls) {
    KN_Class* opened = nullptr;
    EXPECT_EQ(KN_Class_Open(graph, cls.name, &opened), KN_OK);
    return opened;
  }
  KN_Context& inside() { return *static_cast<KN_Context*>(context); }

  memory_host::MemoryHost host{{0, 0, 100, 100}};
  void* context = nullptr;
  KN_Graph* graph = nullptr;
};
