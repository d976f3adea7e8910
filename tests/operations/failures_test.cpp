// What a host can rely on when it stops an operation, whichever callback it stops it in.

#include <chrono>
#include <thread>

#include "tests/operations/operation_fixture.h"

namespace {

constexpr KN_OPTION kAny = KN_OPTION_DEFAULT;

class FailuresTest : public OperationTest {
 protected:
  void SetUp() override {
    OperationTest::SetUp();
    add(parcels, "A", Geometry::polygon, {box(0, 0, 2, 2)});
    add(parcels, "B", Geometry::polygon, {box(2.0004, 0, 4, 2)});
    add(zones, "C", Geometry::polygon, {box(1, 1, 3, 3)});
    add(roads, "R", Geometry::polyline, {{{-1, 1.5}, {5, 1.5}}});
    add(rails, "T", Geometry::polyline, {{{1.5, -1}, {1.5, 5}}});
    add(towns, "P", Geometry::point, {{{2.0003, 1}}});
    for (const Class* cls : classes) originals.push_back(*cls);
    open_graph();

    // Callbacks without which a host can do.
    KN_Engine_Register_CB_Process_Steps_Completed_Ex(
        context, [](void* host, void*, int32_t, int32_t) {
          return static_cast<MemoryHost*>(host)->before_callback("Process_Steps_Completed");
        });
    KN_Engine_Register_CB_Interrupt_Call_Ex(context, [](void* host, void*) {
      return static_cast<MemoryHost*>(host)->before_callback("Interrupt_Call");
    });
  }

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

  Class& parcels = host.add_class("parcels", 2);
  Class& zones = host.add_class("zones", 1);
  Class& roads = host.add_class("roads", 3);
  Class& rails = host.add_class("rails", 4);
  Class& towns = host.add_class("towns", 6);
  Class& results = host.add_class("results", 1);
  Class& tracks = host.add_class("tracks", 3);
  std::vector<Class*> classes{&parcels, &zones, &roads, &rails, &towns, &results, &tracks};
  std::vector<Class> originals;
};

using Operation = KN_Status (*)(const std::vector<KN_Class*>& open);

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
    {"create from area",
     [](const auto& open) {
       std::vector<int32_t> shape =
           memory_host::write_shape({Geometry::polygon, {box(1, 0, 5, 3)}});
       KN_Feature area;
       area.shape = shape.data();
       return KN_Polygons_Create_From_Area(open[0], &area, KN_OPTION_UNION);
     }},
    {"split with lines",
     [](const auto& open) {
       return KN_Polygons_Split_With_Lines(nullptr, open[0], open[2], open[6], kAny);
     }},
    {"integrate", [](const auto& open) { return KN_Graph_Integrate(nullptr, open[0]->graph); }},
};

TEST_F(FailuresTest, EveryCallbackCanStopEveryOperation) {
  constexpr KN_Status kRefusal{7, 77};
  for (const auto& [name, operation] : kOperations) {
    for (const bool throws : {false, true}) {
      int callbacks = 0, stop_at = 1;
      bool stopped = true;
      for (; stopped; ++stop_at) {
        std::string last;
        restore();
        callbacks = 0;
        stopped = false;
        const KN_Status status = call([&, run = operation](const auto& open) {
          host.before_callback = [&](const std::string& callback) {
            // What the host does not take back stays lent.
            if (callback == "Feature_Free" || ++callbacks != stop_at) return KN_OK;
            stopped = true;
            last = callback;
            if (throws) throw std::string("the host is in trouble");
            return kRefusal;
          };
          const KN_Status result = run(open);
          host.before_callback = nullptr;
          return result;
        });
        SCOPED_TRACE(testing::Message() << name << ", callback " << stop_at << ", " << last);
        ASSERT_EQ(status.code, !stopped ? 0 : throws ? KN_STATUS_OUT_OF_MEMORY : kRefusal.code);
        ASSERT_EQ(inside().channels.slots[0], nullptr);
      }
      EXPECT_GT(stop_at, 10);
    }
  }
}

// The host is asked four times a second.
TEST_F(FailuresTest, StopsWhenTheHostIsAskedWhetherToGoOn) {
  bool slow = true;
  host.before_callback = [&](const std::string& callback) {
    if (callback == "Get_Next_Feature" && std::exchange(slow, false))
      std::this_thread::sleep_for(std::chrono::milliseconds(260));
    return callback == "Interrupt_Call" ? KN_Status{2, 999} : KN_OK;
  };
  EXPECT_EQ(KN_Graph_Integrate(nullptr, graph), (KN_Status{2, 999}));
  EXPECT_EQ(KN_Graph_Integrate(nullptr, graph), KN_OK);
}

}  // namespace
