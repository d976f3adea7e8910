/*
 * Gives a test a context with an area class, a point class and an open graph, and grows tile trees
 * on that graph. The callback registered in `SetUp` appends to `events`, and `tiles_with` picks
 * ids from there in the order they came. `plant` replaces the tree and empties the list first, so
 * events are counted from the newest tree on.
 */
#pragma once

// A tile tree on the memory host, which notes every tile event.

#include <optional>

#include "tests/operations/operation_fixture.h"
#include "tiling/base/tile_tree.h"

struct TileEvent {
  KN_TILELIST_ACTIONCODE action;
  int32_t id;
  KN_Mbr extent;
};

using TileIds = std::vector<int32_t>;

class TreeTest : public HostSession {
 protected:
  void SetUp() override {
    HostSession::SetUp();
    areas = &host.add_class("areas", 1, true);
    points = &host.add_class("points", 5);
    open_graph();
    events.clear();
    refused_event = 0;
    KN_Engine_Register_CB_Graph_Output_Tile_Info(
        context, [](void*, KN_TILELIST_ACTIONCODE action, int32_t id, int32_t, int32_t, int32_t,
                    int32_t, int32_t, double xmin, double ymin, double xmax, double ymax) {
          events.push_back({action, id, {xmin, ymin, xmax, ymax}});
          // The event is already in the list when it is refused, so a `refused_event` of 0 refuses
          // none.
          return std::ssize(events) == refused_event ? KN_Status{7, 77} : KN_OK;
        });
  }

  KN_TileTree& plant(int32_t start, int32_t bottom, const KN_Mbr& extent = {0, 0, 100, 100},
                     FILE* log = nullptr) {
    events.clear();
    graph->params.y_origin = std::min(graph->params.y_origin, extent.ymin);
    tree.emplace(*graph, start, bottom, log, KN_TiledOperation::Dissolve);
    KN_TileTree_Create_Top_Tiles(*tree, extent);
    return *tree;
  }

  static TileIds tiles_with(KN_TILELIST_ACTIONCODE action) {
    TileIds ids;
    for (const TileEvent& event : events)
      if (event.action == action) ids.push_back(event.id);
    return ids;
  }

  Class *areas = nullptr, *points = nullptr;
  std::optional<KN_TileTree> tree;
  // Static because a lambda without captures cannot reach the fixture. `SetUp` has to reset both
  // for that reason.
  static inline std::vector<TileEvent> events;
  static inline int refused_event;  // counted from 1
};
