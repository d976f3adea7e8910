/*
 * Opens, copies and closes graphs and classes against an in-memory host, and checks both the
 * status that comes back and the callbacks that reach the host. Classes are added to the host
 * before open_graph, since the graph takes its class list from the host as it opens. A test calls
 * record_calls only after its preparations, so that the recorded names belong to the calls under
 * test. The later tests look up class numbers, weights and ranks in the graph's list, with
 * KN_Class values built on the spot that were never opened.
 */
#include "host/graph.h"

#include <cmath>
#include <cstring>

#include "tests/support/host_session.h"

namespace {

// Kind 2 marks a status that the engine itself answers, as opposed to one handed on from a host
// callback.
constexpr KN_Status engine(int32_t code) {
  return {2, code};
}

class Graphs : public HostSession {
 protected:
  // The callbacks that reach the host from now on.
  void record_calls() {
    // This replaces the hook set before it but keeps the names already recorded; a test that wants
    // a new list clears calls itself.
    host.before_callback = [this](const std::string& name) {
      calls.push_back(name);
      return KN_OK;
    };
  }
  std::vector<std::string> open_names() {
    KN_Class** classes = nullptr;
    EXPECT_EQ(KN_Context_Get_OpenClassArray(graph, &classes), KN_OK);
    std::vector<std::string> names;
    // The array carries no count: a null pointer ends it, also when no class is open.
    for (; *classes; ++classes) names.push_back((*classes)->name.name);
    return names;
  }
  std::vector<std::string> calls;
};

using Names = std::vector<std::string>;

// Types 3 and 4 both close as lines. Type 11 is neither area, line nor point, so "error" stays
// open until KN_Graph_CloseAllClasses.
TEST_F(Graphs, OpenAndCloseByKind) {
  const std::pair<const char*, int32_t> classes[] = {
      {"area", 1}, {"line a", 3}, {"line b", 4}, {"point", 5}, {"error", 11}};
  for (const auto& [name, type] : classes) host.add_class(name, type);
  open_graph();
  EXPECT_EQ(graph->params.xy_scale, 10000);
  for (KN_ClassName* name : KN_Graph_Class_List(*graph)) {
    KN_Class* cls = nullptr;
    EXPECT_EQ(KN_Class_Open(graph, *name, &cls), KN_OK);
  }

  record_calls();
  EXPECT_EQ(KN_Graph_CloseLineClasses(graph), KN_OK);
  EXPECT_EQ(calls, (Names{"Class_Close", "Class_Close"}));
  EXPECT_EQ(open_names(), (Names{"area", "point", "error"}));
  EXPECT_EQ(KN_Graph_ClosePointClasses(graph), KN_OK);
  EXPECT_EQ(KN_Graph_CloseAreaClasses(graph), KN_OK);
  EXPECT_EQ(open_names(), (Names{"error"}));
  EXPECT_EQ(KN_Graph_CloseAllClasses(graph), KN_OK);
  EXPECT_EQ(open_names(), Names{});

  // The hook is still in place, so emptying the list is enough. With no class left open, closing
  // the graph makes just two calls, and the class list is given back after the graph is closed.
  calls.clear();
  EXPECT_EQ(KN_Graph_Close(graph), KN_OK);
  EXPECT_EQ(calls, (Names{"Graph_Close", "Graph_Free_Classes"}));
}

// Closing the graph first must not strand its two classes: each can still be closed and still
// reaches the host. The second attempt to close the graph is refused before any callback, which is
// why Graph_Close is missing from the list.
TEST_F(Graphs, ClassesOutliveTheirGraph) {
  const memory_host::Class& lines = host.add_class("lines", 3);
  open_graph();
  KN_Class* first = open_class(lines);
  KN_Class* second = open_class(lines);
  EXPECT_EQ(KN_Graph_Close(graph), KN_OK);
  record_calls();
  EXPECT_EQ(KN_Graph_Close(graph), engine(KN_STATUS_NOT_IN_LIST));
  EXPECT_EQ(KN_Class_Close(first), KN_OK);
  EXPECT_EQ(KN_Class_Close(second), KN_OK);
  EXPECT_EQ(calls, (Names{"Class_Close", "Class_Close"}));
  // The context may forget the closed graph only when the last class opened from it is gone.
  EXPECT_EQ(inside().closed_graphs.size(), 0);
}

// The pointers passed the second time belong to closed items, so the engine has to search its
// lists for them instead of reading through them.
TEST_F(Graphs, WhatIsClosedIsNotLookedAtAgain) {
  const memory_host::Class& lines = host.add_class("lines", 3);
  open_graph();
  KN_Class* cls = open_class(lines);
  EXPECT_EQ(KN_Class_Close(cls), KN_OK);
  EXPECT_EQ(KN_Class_Close(cls), engine(KN_STATUS_NOT_IN_LIST));
  EXPECT_EQ(KN_Graph_Close(graph), KN_OK);
  EXPECT_EQ(KN_Graph_Close(graph), engine(KN_STATUS_NOT_IN_LIST));

  // From here graph belongs to a second context. Closing that context ends the graph and the class
  // opened in it, so closing either one afterwards is refused like any second close.
  void* other = nullptr;
  ASSERT_EQ(host.open_context(&other), KN_OK);
  ASSERT_EQ(KN_Graph_Open(other, host.name, &graph), KN_OK);
  cls = open_class(lines);
  EXPECT_EQ(KN_Context_Close(other), KN_OK);
  EXPECT_EQ(KN_Class_Close(cls), engine(KN_STATUS_NOT_IN_LIST));
  EXPECT_EQ(KN_Graph_Close(graph), engine(KN_STATUS_NOT_IN_LIST));
}

TEST_F(Graphs, RefusedClassesDoNotBlockClosing) {
  const memory_host::Class& lines = host.add_class("lines", 3);
  open_graph();
  // Starting from a valid name leaves the text of the class name as the one thing the host cannot
  // match.
  KN_ClassName unknown = lines.name;
  std::strcpy(unknown.name, "no such class");
  KN_Class* refused = nullptr;
  EXPECT_EQ(KN_Class_Open(graph, unknown, &refused), engine(KN_STATUS_NOT_IN_LIST));
  open_class(lines);

  record_calls();
  EXPECT_EQ(KN_Graph_CloseAllClasses(graph), KN_OK);
  // Two opens were tried and one succeeded, so one Class_Close is due. A refused class left in the
  // list would add a second call or stop the loop.
  EXPECT_EQ(calls, (Names{"Class_Close"}));
  EXPECT_EQ(open_names(), Names{});
}

TEST_F(Graphs, CopiesHaveAClassListOfTheirOwn) {
  const memory_host::Class& lines = host.add_class("lines", 3);
  open_graph();
  KN_Graph* copy = nullptr;
  ASSERT_EQ(KN_Graph_Copy_With_Empty_Class_Array(graph, &copy), KN_OK);
  EXPECT_EQ(copy->handle, graph->handle);
  EXPECT_EQ(copy->params.xy_scale, 10000);

  KN_ClassName name = lines.name;
  for (int i = 0; i < 25; ++i) {
    // The 25 names differ in rank alone, and the copy takes each as an entry of its own.
    name.rank = i;
    EXPECT_EQ(KN_Graph_Add_ClassName(copy, &name), KN_OK);
  }
  EXPECT_EQ(KN_Graph_Class_List(*copy).size(), 25u);
  // Entries are numbered from 1: entry 25 is the one added with i = 24, while 0 and 26 lie outside
  // the list and give null.
  EXPECT_EQ(KN_Graph_Class_Entry(*copy, 25)->rank, 24u);
  EXPECT_EQ(KN_Graph_Class_Entry(*copy, 26), nullptr);
  EXPECT_EQ(KN_Graph_Class_Entry(*copy, 0), nullptr);
  // Adding to the opened graph succeeds too, but its list stays at the one class that the host
  // named.
  EXPECT_EQ(KN_Graph_Add_ClassName(graph, &name), KN_OK);
  EXPECT_EQ(KN_Graph_Class_List(*graph).size(), 1u);

  record_calls();
  // The copy shares the host's handle, so closing it must not reach the host; otherwise the
  // original could not be closed below.
  EXPECT_EQ(KN_Graph_Close(copy), KN_OK);
  EXPECT_EQ(calls, Names{});
  EXPECT_EQ(inside().class_arrays.size(), 0);
  EXPECT_EQ(KN_Graph_Close(graph), KN_OK);
}

TEST_F(Graphs, NoCallbackCanCloseItsContext) {
  const memory_host::Class& lines = host.add_class("lines", 3);
  ASSERT_EQ(host.open_context(&context), KN_OK);
  int refusals = 0;
  host.before_callback = [&](const std::string&) {
    // A callback counts once, and only if both attempts are refused with 31. Closing the class
    // makes one callback and closing the graph two, which leaves four of the seven for opening
    // them. The context was opened before the hook was set and adds none.
    refusals += KN_Context_Close(context) == engine(31) && KN_Engine_Stop() == engine(31);
    return KN_OK;
  };
  ASSERT_EQ(KN_Graph_Open(context, host.name, &graph), KN_OK);
  EXPECT_EQ(KN_Class_Close(open_class(lines)), KN_OK);
  EXPECT_EQ(KN_Graph_Close(graph), KN_OK);
  EXPECT_EQ(refusals, 7);
}

// The code depends on what is missing: a context, a class, or any other item, which includes the
// graph.
TEST_F(Graphs, NullArguments) {
  const memory_host::Class& lines = host.add_class("lines", 3);
  open_graph();
  KN_Graph* no_graph = nullptr;
  KN_Class* cls = nullptr;
  KN_FTYPE kind;
  EXPECT_EQ(KN_Graph_Open(nullptr, host.name, &no_graph), engine(KN_STATUS_NULL_CONTEXT));
  EXPECT_EQ(KN_Graph_Close(nullptr), engine(KN_STATUS_NULL_ITEM));
  EXPECT_EQ(KN_Graph_CloseAllClasses(nullptr), engine(KN_STATUS_NULL_ITEM));
  EXPECT_EQ(KN_Class_Open(nullptr, lines.name, &cls), engine(KN_STATUS_NULL_ITEM));
  EXPECT_EQ(KN_Class_Close(nullptr), engine(KN_STATUS_NULL_CLASS));
  EXPECT_EQ(KN_Class_Get_FeatureType(nullptr, &kind), engine(KN_STATUS_NULL_CLASS));

  cls = open_class(lines);
  int32_t has_z = 0;
  // Each call lacks a place for a result. One missing place is enough: KN_Class_HasZM is refused
  // although it could store has_z.
  const KN_Status without_a_place[] = {KN_Graph_Open(context, host.name, nullptr),
                                       KN_Graph_Copy_With_Empty_Class_Array(graph, nullptr),
                                       KN_Class_Open(graph, lines.name, nullptr),
                                       KN_Class_Get_FeatureType(cls, nullptr),
                                       KN_Context_Get_OpenClassArray(graph, nullptr),
                                       KN_Class_HasZM(cls, &has_z, nullptr),
                                       KN_Table_Get_Feature_Iterator(context, cls->handle, nullptr),
                                       KN_Get_Next_Feature(context, nullptr, nullptr),
                                       KN_Fid_Get_New(context, cls, nullptr),
                                       KN_Shape_Generate_Rectangle({}, nullptr)};
  for (const KN_Status& status : without_a_place) EXPECT_EQ(status, engine(KN_STATUS_NULL_ITEM));
}

// A host without classes may answer with no array at all.
TEST_F(Graphs, NoClassArray) {
  ASSERT_EQ(host.open_context(&context), KN_OK);
  // The callback reports success without touching its result, so the engine has to read that as an
  // empty list. It must be registered between opening the context and opening the graph, which is
  // why open_graph is not used.
  KN_Engine_Register_CB_Graph_Get_Classes(context, [](void*, KN_ClassName***) { return KN_OK; });
  ASSERT_EQ(KN_Graph_Open(context, host.name, &graph), KN_OK);
  EXPECT_EQ(KN_Graph_Class_List(*graph).size(), 0u);
  EXPECT_EQ(KN_Graph_Class_Entry(*graph, 1), nullptr);
  EXPECT_EQ(KN_Graph_Close(graph), KN_OK);
}

// A host with one graph needs no handle for it.
TEST_F(Graphs, NullHandle) {
  ASSERT_EQ(host.open_context(&context), KN_OK);
  KN_Engine_Register_CB_Graph_Open(context, [](const KN_GraphName&, void**) { return KN_OK; });
  ASSERT_EQ(KN_Graph_Open(context, host.name, &graph), KN_OK);
  // A null handle must not be taken for a graph that was never opened: both closing calls are
  // still due.
  record_calls();
  EXPECT_EQ(KN_Graph_Close(graph), KN_OK);
  EXPECT_EQ(calls, (Names{"Graph_Close", "Graph_Free_Classes"}));
}

TEST_F(Graphs, ClassNumbers) {
  for (const int32_t type : {1, 3, 3}) host.add_class("roads", type);
  memory_host::Class& long_name = host.add_class("", 5);
  // The name fills its field to the last byte and has no terminator, so comparing names must stop
  // at the field's size.
  std::memset(long_name.name.name, 'x', sizeof long_name.name.name);
  open_graph();

  const auto numbers = [&](const KN_ClassName& name) {
    const KN_Class cls{graph, name, nullptr};
    int32_t number = 0, number_of_kind = 0;
    const KN_Status status = KN_Graph_Get_Class_Number(*graph, cls, number);
    EXPECT_EQ(KN_Graph_Get_Class_Number_Of_Kind(*graph, cls, number_of_kind), status);
    // A failure comes back as its negated code, which cannot be mistaken for a class number:
    // status 52 becomes -52. Both lookups must agree on the status.
    return status.ok() ? std::pair(number, number_of_kind) : std::pair(-status.code, 0);
  };
  KN_ClassName name = *KN_Graph_Class_Entry(*graph, 3);
  // Three classes share the name "roads", with types 1, 3 and 3. By name alone the first match is
  // 1; among those of entry 3's own kind it is 2.
  EXPECT_EQ(numbers(name), std::pair(1, 2));
  EXPECT_EQ(numbers(long_name.name), std::pair(4, 4));
  std::memset(name.dataset, 'x', sizeof name.dataset);
  EXPECT_EQ(numbers(name), std::pair(-52, 0));
}

TEST_F(Graphs, WeightsAndRanks) {
  const memory_host::Class& lines = host.add_class("lines", 3);
  open_graph();
  struct Case {
    double weight;
    uint32_t xy_rank, rank;
    int32_t status;
    double found_weight;
    int32_t found_rank;
  };
  // Zero means not set and becomes 1, for the weight as for the rank. Set weights pass at 1 and 10
  // but not at 0.5 or 10.5, and NaN fails as well. Ranks end at 63. The last row shows that rank
  // is checked too, although the rank handed back is xy_rank: the third row gives 5, not 63. After
  // a failure both results keep their 0.
  const Case cases[] = {{0, 0, 0, 0, 1, 1},
                        {1, 63, 0, 0, 1, 63},
                        {10, 5, 63, 0, 10, 5},
                        {0.5, 1, 0, 106, 0, 0},
                        {10.5, 1, 0, 106, 0, 0},
                        {-1, 1, 0, 106, 0, 0},
                        {std::nan(""), 1, 0, 106, 0, 0},
                        {1, 64, 0, 120, 0, 0},
                        {1, 1, 64, 120, 0, 0}};
  for (const Case& c : cases) {
    KN_Class cls{graph, lines.name, nullptr};
    cls.name.weight = c.weight;
    cls.name.xy_rank = c.xy_rank;
    cls.name.rank = c.rank;
    double weight = 0;
    int32_t rank = 0;
    EXPECT_EQ(KN_Class_Get_Weight_And_Rank(cls, weight, rank), engine(c.status));
    EXPECT_EQ(weight, c.found_weight);
    EXPECT_EQ(rank, c.found_rank);
  }

  // The first rank stays with the graph's entry.
  KN_ClassName& entry = *graph->classes[0];
  EXPECT_EQ(entry.rank, 63u);
  const KN_Class cls{graph, entry, nullptr};
  uint32_t old_rank = 0;
  // The swap hands back the 63 it replaces, so that a caller can restore it later. A new rank
  // obeys the same limit, and 64 is refused.
  EXPECT_EQ(KN_Graph_Swap_Class_Rank(*graph, cls, 7, old_rank), KN_OK);
  EXPECT_EQ(old_rank, 63u);
  EXPECT_EQ(entry.rank, 7u);
  EXPECT_EQ(KN_Graph_Swap_Class_Rank(*graph, cls, 64, old_rank), engine(KN_STATUS_RANK));
}

}  // namespace
