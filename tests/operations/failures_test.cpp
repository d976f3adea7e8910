// What a host can rely on when it stops an operation, whichever callback it stops it in.

#include <chrono>
#include <thread>

#include "operations/frame.h"
#include "runtime/lent_value.h"
#include "runtime/poll_interval.h"
#include "tests/operations/operation_fixture.h"
#include "tests/support/small_machine.h"

namespace {

// Runs operations while the host refuses, throws, calls back into the library or asks to stop, and
// checks the status that comes back and the state that is left. A table gives every operation the
// same signature, and the fixture hands each one the same list of open classes. The tests steer
// the host through its before_callback hook and put the data back between runs, so that each run
// meets the same input.
constexpr KN_OPTION kAny = KN_OPTION_DEFAULT;

class FailuresTest : public OperationTest {
 protected:
  // The copies in originals are made once the classes are filled and before anything runs, since
  // restore() goes back to exactly that state. A ends at x = 2 and B starts at 2.0004, so town P
  // at 2.0003 stands in the narrow gap between them.
  void SetUp() override {
    OperationTest::SetUp();
    add(parcels, "A", Geometry::polygon, {box(0, 0, 2, 2)});
    add(parcels, "B", Geometry::polygon, {box(2.0004, 0, 4, 2)});
    add(zones, "C", Geometry::polygon, {box(1, 1, 3, 3)});
    add(roads, "R", Geometry::polyline, {{{-1, 1.5}, {5, 1.5}}});
    add(rails, "T", Geometry::polyline, {{{1.5, -1}, {1.5, 5}}});
    add(towns, "P", Geometry::point, {{{2.0003, 1}}});
    add(labels, "N", Geometry::point, {{{1.2, 1.8}}});
    add(fences, "F", Geometry::polyline, {box(1, 1, 6, 6)});
    for (const Class* cls : classes) originals.push_back(*cls);
    open_graph();

    // Callbacks without which a host can do.
    KN_Engine_Register_CB_Process_Steps_Completed_Ex(
        context, [](void* host, void*, int32_t, int32_t) {
          // Both callbacks only pass their name to the hook, so a test can count, refuse or delay
          // them like the others.
          return static_cast<MemoryHost*>(host)->before_callback("Process_Steps_Completed");
        });
    KN_Engine_Register_CB_Interrupt_Call_Ex(context, [](void* host, void*) {
      return static_cast<MemoryHost*>(host)->before_callback("Interrupt_Call");
    });
  }

  // Assigns into the existing objects, so the references of the fixture and the pointers in
  // classes stay good. Rows that an operation added are gone afterwards.
  void restore() {
    for (std::size_t i = 0; i < classes.size(); ++i) *classes[i] = originals[i];
  }

  // Opens the classes that an operation works with, calls it, and closes what it left open.
  template <class Operation>
  KN_Status call(Operation&& operation) {
    std::vector<KN_Class*> open;
    for (const Class* cls : classes) open.push_back(open_class(*cls));
    const KN_Status status = operation(open);
    EXPECT_EQ(KN_Graph_CloseAllClasses(graph), KN_OK);
    return status;
  }

  const SmallMachine machine;
  Class& parcels = host.add_class("parcels", KN_CLASS_POLYGONS);
  Class& zones = host.add_class("zones", KN_CLASS_AREAS);
  Class& roads = host.add_class("roads", KN_CLASS_LINES);
  Class& rails = host.add_class("rails", KN_CLASS_ARCS);
  Class& towns = host.add_class("towns", KN_CLASS_NODES);
  Class& results = host.add_class("results", KN_CLASS_AREAS);
  Class& tracks = host.add_class("tracks", KN_CLASS_LINES);
  Class& labels = host.add_class("labels", KN_CLASS_POINTS);
  Class& fences = host.add_class("fences", KN_CLASS_LINES);
  // The table relies on this order: 0 parcels, 1 zones, 2 roads, 3 rails, 4 towns, 5 results, 6
  // tracks, 7 labels, 8 fences. Put new classes at the end. The list must also stay below the
  // references whose addresses it takes.
  std::vector<Class*> classes{&parcels, &zones,  &roads,  &rails, &towns,
                              &results, &tracks, &labels, &fences};
  std::vector<Class> originals;
};

using Operation = KN_Status (*)(const std::vector<KN_Class*>& open);

// Lambdas without captures turn into plain function pointers, so the rows need nothing but the
// open classes. A row added here is run by both tests that walk the table.
const std::pair<const char*, Operation> kOperations[] = {
    {"areas with areas",
     [](const auto& open) {
       return KN_Areas_Overlay_With_Areas(nullptr, open[0], open[1], open[5], kAny, kAny, kAny,
                                          kAny);
     }},
    {"areas with areas, not planar",
     [](const auto& open) {
       return KN_Areas_Overlay_With_Areas(nullptr, open[0], open[1], open[5], kAny,
                                          KN_OPTION_NON_PLANAR, kAny, KN_OPTION_PARTS_SINGLE);
     }},
    {"lines with areas",
     [](const auto& open) {
       return KN_Lines_Overlay_With_Areas(nullptr, open[2], open[1], open[6], kAny, kAny, kAny);
     }},
    {"lines with lines",
     [](const auto& open) {
       return KN_Lines_Overlay_With_Lines(nullptr, open[2], open[3], open[6], open[4], kAny,
                                          KN_OPTION_PLANAR, kAny);
     }},
    {"points with areas",
     [](const auto& open) {
       // The towns are input and output at once, so an operation must cope with writing to a class
       // that it reads.
       return KN_Points_Overlay_With_Areas(nullptr, open[4], open[0], open[4], kAny, kAny, kAny);
     }},
    {"points with lines",
     [](const auto& open) {
       return KN_Points_Overlay_With_Lines(nullptr, open[4], open[2], open[4], kAny, kAny,
                                           KN_OPTION_PARTS_SINGLE);
     }},
    {"points with paths",
     [](const auto& open) {
       return KN_Points_Overlay_With_3DPathLines(nullptr, open[4], open[2], open[4], open[6], kAny,
                                                 KN_OPTION_NON_PLANAR, kAny);
     }},
    {"points with points",
     [](const auto& open) {
       // One class serves as both inputs and as the output.
       return KN_Points_Overlay_With_Points(nullptr, open[4], open[4], open[4], kAny, kAny, kAny);
     }},
    {"dissolve",
     [](const auto& open) { return KN_Areas_Dissolve_Into_Feature(nullptr, open[0], open[5]); }},
    {"subdivide",
     [](const auto& open) {
       return KN_Areas_Subdivide_For_Size(nullptr, 3, open[0], open[5], kAny, 0);
     }},
    {"generate lines",
     [](const auto& open) { return KN_Generate_Lines(nullptr, 3, 20, open[0], open[6]); }},
    {"generate points",
     [](const auto& open) { return KN_Generate_Points(nullptr, 3, open[0], open[4]); }},
    {"create from area",
     [](const auto& open) {
       std::vector<int32_t> shape =
           memory_host::write_shape({Geometry::polygon, {box(1, 0, 5, 3)}});
       // The feature only points into the vector, which must therefore live until the call
       // returns.
       KN_Feature area;
       area.shape = shape.data();
       return KN_Polygons_Create_From_Area(open[0], &area, KN_OPTION_UNION);
     }},
    {"split with lines",
     [](const auto& open) {
       return KN_Polygons_Split_With_Lines(nullptr, open[0], open[2], open[6], kAny);
     }},
    {"arcs",
     [](const auto& open) { return KN_Graph_Get_Arcs(nullptr, open[0]->graph, open[6], nullptr); }},
    {"elements",
     [](const auto& open) {
       return KN_Graph_Get_Topo_Elements(nullptr, open[0]->graph, open[6], open[4], nullptr);
     }},
    {"integrate for arcs",
     [](const auto& open) {
       return KN_Graph_Integrate_And_Get_Arcs(nullptr, open[0]->graph, open[6]);
     }},
    {"integrate for polygons",
     [](const auto& open) {
       return KN_Graph_Integrate_And_Get_Polygons(nullptr, open[0]->graph, open[5]);
     }},
    {"split with labels",
     [](const auto& open) {
       return KN_Labeled_Polygons_Split_With_Lines(nullptr, open[0], open[2], open[7], open[6],
                                                   kAny);
     }},
    {"split one side",
     [](const auto& open) {
       return KN_Polygons_Split_With_Lines_OneSided(nullptr, open[0], open[2], KN_OPTION_SIDE_LEFT);
     }},
    {"split areas",
     [](const auto& open) { return KN_Areas_Split_With_Lines(nullptr, open[0], open[2]); }},
    {"split and complete",
     [](const auto& open) { return KN_Areas_Split_And_Auto_Complete(nullptr, open[0], open[8]); }},
    {"complete",
     [](const auto& open) { return KN_Areas_Auto_Complete(nullptr, open[0], open[8]); }},
    {"create lines",
     [](const auto& open) {
       return KN_Lines_Create_From_Areas(nullptr, open[0], open[2], KN_OPTION_CREATE_LINES,
                                         KN_OPTION_MODE_UPDATE);
     }},
    {"create areas",
     [](const auto& open) {
       return KN_Areas_Create_From_Lines(nullptr, open[0], open[8], KN_OPTION_CREATE_AREAS,
                                         KN_OPTION_MODE_REPLACE);
     }},
    {"create labelled areas",
     [](const auto& open) {
       return KN_Labeled_Areas_Create_From_Lines(nullptr, open[0], open[8], open[7],
                                                 KN_OPTION_CREATE_AREAS, KN_OPTION_MODE_UPDATE);
     }},
    {"create one area",
     [](const auto& open) {
       return KN_Areas_Create_From_Areas(nullptr, open[0], KN_OPTION_CREATE_ONE_AREA,
                                         KN_OPTION_MODE_REPLACE);
     }},
    {"integrate", [](const auto& open) { return KN_Graph_Integrate(nullptr, open[0]->graph); }},
};

// Repeats an operation and stops it at callback 1, then 2 and so on, until a run ends before its
// stop is reached. That last run must succeed. This covers each counted callback without a list of
// them. The second round throws instead of refusing.
TEST_F(FailuresTest, EveryCallbackCanStopEveryOperation) {
  constexpr KN_Status kRefusal{7, 77};
  for (const auto& [name, operation] : kOperations) {
    for (const bool throws : {false, true}) {
      int callbacks = 0, stop_at = 1;
      bool stopped = true;
      for (; stopped; ++stop_at) {
        std::string last;
        // A stopped run can leave rows behind, so the data is put back before each try. Otherwise
        // the count of callbacks could shift from one run to the next.
        restore();
        callbacks = 0;
        stopped = false;
        const KN_Status status = call([&, run = operation](const auto& open) {
          host.before_callback = [&](const std::string& callback) {
            // What the host does not take back stays lent.
            if (callback == "Feature_Free" || ++callbacks != stop_at) return KN_OK;
            stopped = true;
            last = callback;
            // A string is not a std::exception, so a handler for that type alone would let it
            // through.
            if (throws) throw std::string("the host is in trouble");
            return kRefusal;
          };
          const KN_Status result = run(open);
          // The hook is taken off before call() closes the classes, so that the closing is neither
          // counted nor stopped.
          host.before_callback = nullptr;
          return result;
        });
        SCOPED_TRACE(testing::Message() << name << ", callback " << stop_at << ", " << last);
        // Without a stop the code is 0, a refusal comes back with the code of the host, 7, and a
        // throw becomes the library's own code.
        ASSERT_EQ(status.code, !stopped ? 0 : throws ? KN_STATUS_OUT_OF_MEMORY : kRefusal.code);
        // However a run ended, no channel cache may stay in its slot and no class may keep a rank,
        // or the next operation would start from leftovers.
        for (const KN_ChannelCache* slot : inside().channels.slots) ASSERT_EQ(slot, nullptr);
        for (KN_ClassName** entry = graph->classes; *entry; ++entry) ASSERT_EQ((*entry)->rank, 0u);
      }
      // After n counted callbacks the last run has stop_at at n + 1, and the loop adds one more.
      // More than 10 thus asks for at least 9 callbacks, which shows that the hook was really
      // reached.
      EXPECT_GT(stop_at, 10);
    }
  }
}

// Nor does a question about a class with Z make the rest of the results follow that class.
TEST_F(FailuresTest, AnOperationFromInsideACallbackIsRefusedAndDisturbsNothing) {
  // Draws all nine classes and then puts the data back, so the outer operation starts its second
  // run from the same state as its first.
  const auto contents = [&] {
    std::vector<Drawings> drawn;
    for (const Class* cls : classes) drawn.push_back(drawings(*cls));
    restore();
    return drawn;
  };
  for (const auto& [name, outer] : kOperations) {
    SCOPED_TRACE(name);
    host.before_callback = [](const std::string&) { return KN_OK; };
    ASSERT_EQ(call(outer), KN_OK);
    const auto undisturbed = contents();
    const KN_Status status = call([&, run = outer](const auto& open) {
      bool is_inner = false;
      host.before_callback = [&](const std::string& callback) {
        // Acts on the first new id alone, in the midst of the outer operation. Until then the
        // first half of the condition keeps is_inner false.
        if (callback != "Fid_Get_New" || std::exchange(is_inner, true)) return KN_OK;
        // A value set for this scope, which shows two things: no refused operation may change it,
        // and the results of the outer one must come out as though it had never been set.
        const KN_LentValue<int32_t> spread(inside().settings.z_method, KN_ADJUST_SPREAD);
        for (const auto& [inner_name, inner] : kOperations) {
          EXPECT_EQ(inner(open), (KN_Status{2, 31})) << inner_name;
          EXPECT_EQ(inside().settings.z_method, KN_ADJUST_SPREAD) << inner_name;
        }
        const KN_LentValue with_z(fences.has_z, true);
        int32_t has_z = 0, has_m = 0;
        // The question is allowed where an operation is not. Its status becomes the answer of the
        // callback, so a failure here would stop the outer operation and show in the check of its
        // status.
        return KN_Class_HasZM(open[8], &has_z, &has_m);
      };
      const KN_Status result = run(open);
      host.before_callback = nullptr;
      // The refused operations must not have closed or dropped any of the classes that the outer
      // one works with.
      EXPECT_EQ(inside().classes.size(), std::ssize(open));
      return result;
    });
    EXPECT_EQ(status, KN_OK);
    EXPECT_EQ(contents(), undisturbed);
  }
}

// The host is asked four times a second.
TEST_F(FailuresTest, StopsWhenTheHostIsAskedWhetherToGoOn) {
  bool slow = true;
  host.before_callback = [&](const std::string& callback) {
    // Sleeps once, for 260 milliseconds, just over a quarter of a second, so that the next look at
    // the clock finds it time to ask. The second run has no sleep, is over before it is asked, and
    // succeeds with the same hook in place.
    if (callback == "Get_Next_Feature" && std::exchange(slow, false))
      std::this_thread::sleep_for(std::chrono::milliseconds(260));
    return callback == "Interrupt_Call" ? KN_Status{2, 999} : KN_OK;
  };
  EXPECT_EQ(KN_Graph_Integrate(nullptr, graph), (KN_Status{2, 999}));
  EXPECT_EQ(KN_Graph_Integrate(nullptr, graph), KN_OK);
}

// Also when each run is over long before it is time to ask, or when there is but one, and most of
// the time goes into its results. The host may run other operations in its callbacks.
TEST_F(FailuresTest, StopsWhateverAnOperationIsMadeOf) {
  // Twenty separate squares make for many result rows, each of which costs a sleep in the hook
  // below.
  for (int x = 0; x < 20; ++x) add(parcels, "S", Geometry::polygon, {box(x, 4, x + 0.5, 4.5)});
  const KN_LentValue<int64_t> soon(KN_PollInterval, 10);
  KN_Context other;
  host.before_callback = [&](const std::string& callback) {
    if (callback == "Class_Add_Feature") {
      // Marks another context as busy for the length of the sleep, as an operation run by the host
      // there would. The outer operation must still notice that its time to ask has come.
      const KN_BusyContext operation(other);
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return callback == "Interrupt_Call" ? KN_Status{2, 999} : KN_OK;
  };
  const Operation operations[] = {
      [](const auto& open) {
        return KN_Areas_Subdivide_With_Tiles(nullptr, 3, open[0], open[5], nullptr, kAny, 2, 2,
                                             nullptr);
      },
      [](const auto& open) { return KN_Generate_Points(nullptr, 40, open[0], open[7]); }};
  // A slow machine may already be asked inside a run, which answers the code with its own kind.
  for (const Operation& operation : operations) EXPECT_EQ(call(operation).code, 999);
}

}  // namespace
