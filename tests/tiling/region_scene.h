#pragma once

// A host with the classes of a tiled dissolve, creation or subdivision, on 200 by 200 units.

#include <random>

#include "glenvor/host_data.h"
#include "glenvor/operations.h"
#include "runtime/engine_state.h"
#include "tests/support/dense_data.h"
#include "tests/support/measures.h"
#include "tests/support/small_machine.h"
#include "tests/writers/writer_fixture.h"

struct RegionScene {
  static constexpr KN_Mbr kExtent{0, 0, 200, 200};

  const SmallMachine machine;
  memory_host::MemoryHost host{kExtent};
  Class &input = host.add_class("input", 1), &output = host.add_class("output", 1);
  Class &lines = host.add_class("lines", 3), &labels = host.add_class("labels", 5);
  Class& tiles = host.add_class("tiles", 1);
  void* context = nullptr;
  KN_Graph* graph = nullptr;

  RegionScene() { EXPECT_EQ(KN_Engine_Start(), KN_OK); }
  ~RegionScene() {
    if (context) KN_Context_Close(context);
    KN_Engine_Stop();
  }

  // The graph is opened by the first call, with the host's parameters as they are then.
  KN_Class* open(const Class& cls) {
    KN_Class* opened = nullptr;
    EXPECT_EQ(KN_Class_Open(open_graph(), cls.name, &opened), KN_OK);
    return opened;
  }
  KN_Context& inside() { return *open_graph()->context; }

  // Tiles with more segments than that are split, where they can be.
  void make_room_for(int32_t segments) {
    inside().memory.allocation_limit = 5.0469 + 0.00025463 * segments;
  }

  // The signed sizes of all rings of a class, ascending.
  static std::vector<double> rings(const Class& cls) {
    std::vector<double> sizes;
    for (const auto& [id, feature] : cls.features)
      for (const Part& ring : stored_shape(feature).parts) sizes.push_back(ring_area(ring));
    std::ranges::sort(sizes);
    return sizes;
  }

  // Lets each callback in turn fail for good during `call`, which works on the classes as they are
  // now. Everything must be left as it was found, and `closed` classes closed.
  void fail_everywhere(const std::function<KN_Status(const std::vector<KN_Class*>&)>& call,
                       int closed) {
    constexpr KN_Status kRefusal{7, 77};
    Class* const classes[] = {&input, &output, &lines, &labels, &tiles};
    const std::vector<Class> originals = {input, output, lines, labels, tiles};
    for (int failing = 1;; ++failing) {
      std::vector<KN_Class*> opened;
      for (int i = 0; i < std::ssize(classes); ++i)
        opened.push_back(open(*classes[i] = originals[i]));
      int calls = 0, closes = 0;
      const auto graphs = inside().graphs.count;
      std::string refused;
      host.before_callback = [&](const std::string& callback) {
        const bool is_spared = callback == "Feature_Free" || callback.starts_with("Area_Delete") ||
                               callback == "Class_Close";
        if (!is_spared && ++calls == failing) refused = callback;
        if (callback == refused) return kRefusal;
        closes += (callback == "Class_Close") - (callback == "Class_Open");
        return KN_OK;
      };
      const KN_Status status = call(opened);
      host.before_callback = nullptr;

      SCOPED_TRACE(testing::Message() << "callback " << failing << ", " << refused);
      ASSERT_EQ(status.code, refused.empty() ? 0 : kRefusal.code);
      ASSERT_EQ(closes, refused.empty() ? 0 : closed);
      ASSERT_EQ(inside().graphs.count, graphs);
      ASSERT_EQ(host.open_iterators() + host.lent_features(), 0u);
      for (const KN_ChannelCache* slot : inside().channels.slots) ASSERT_EQ(slot, nullptr);
      ASSERT_FALSE(inside().memory.cache || inside().progress.suppressed || inside().busy);
      ASSERT_EQ(KN_EngineState_Get().active_operations, 0);
      ASSERT_EQ(KN_Graph_CloseAllClasses(graph), KN_OK);
      if (refused.empty()) return;
    }
  }

 private:
  KN_Graph* open_graph() {
    if (graph) return graph;
    EXPECT_EQ(host.open_context(&context), KN_OK);
    EXPECT_EQ(KN_Graph_Open(context, host.name, &graph), KN_OK);
    KN_Engine_Register_CB_Progress_Call_Ex(
        context, [](void* user, void*, int32_t, int32_t, int32_t, int32_t) {
          const auto& before = static_cast<memory_host::MemoryHost*>(user)->before_callback;
          return before ? before("Progress_Call") : KN_OK;
        });
    return graph;
  }
};

inline void expect_alike(const std::vector<double>& found, const std::vector<double>& expected,
                         double slack) {
  ASSERT_EQ(found.size(), expected.size()) << testing::PrintToString(found) << "\n"
                                           << testing::PrintToString(expected);
  for (std::size_t i = 0; i < found.size(); ++i) ASSERT_NEAR(found[i], expected[i], slack);
}

// Places between 40 and 160. Those of an even seed lie on a grid that holds the tiles' borders.
class RandomPlaces {
 public:
  explicit RandomPlaces(uint32_t seed) : numbers_(seed), on_grid_(seed % 2 == 0) {}

  int32_t below(int32_t end) { return static_cast<int32_t>(numbers_() % end); }
  memory_host::Vertex anywhere() { return {40 + below(120'000) / 1e3, 40 + below(120'000) / 1e3}; }
  memory_host::Vertex next() {
    if (!on_grid_) return anywhere();
    return {40. + 10 * below(13), 40. + 10 * below(13)};
  }

  // A triangle or a box, clockwise.
  Part ring() {
    for (;;) {
      const memory_host::Vertex a = next(), b = next(), c = next();
      Part ring = below(3) ? Part{a, b, c, a} : box(a.x, a.y, b.x, b.y);
      if (ring_area(ring) < 0) std::ranges::reverse(ring);
      if (ring_area(ring) > 20 && ring_area(ring) < 1500) return ring;
    }
  }

 private:
  std::mt19937 numbers_;
  const bool on_grid_;
};
