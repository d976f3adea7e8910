// Intersects two layers of SIDE by SIDE squares on all cores, and shows how the tiles are taken.

#include <cstdio>
#include <stdexcept>
#include <thread>

#include "scene.h"

using namespace example;

namespace {

void fill_with_squares(Layer& layer, int side, double offset) {
  for (int row = 0; row < side; ++row) {
    for (int column = 0; column < side; ++column) {
      const double x = column + offset, y = row + offset;
      layer.data.add(
          {Geometry::polygon, {{{x, y}, {x, y + 1}, {x + 1, y + 1}, {x + 1, y}, {x, y}}}});
    }
  }
}

// Callbacks come from any thread, but never two at once: the counts need no lock.
KN_Status show_tile(void* /*graph*/, KN_TILELIST_ACTIONCODE action, auto... /*the tile*/) {
  static int made = 0, taken = 0;
  if (action == KN_TILE_TOP_CREATED || action == KN_TILE_CHILD_CREATED) ++made;
  if (action == KN_TILE_TAKEN) std::fprintf(stderr, "\rtile %d of %d", ++taken, made);
  return KN_OK;
}

void intersect(const Arguments& given) {
  const double side = number(given[0]);
  if (side < 1 || side > 2000) throw std::runtime_error("the side is from 1 to 2000");
  Scene scene;
  Layer &parcels = scene.add("parcels", KN_CLASS_AREAS),
        &zones = scene.add("zones", KN_CLASS_AREAS);
  Layer& output = scene.add("output", KN_CLASS_AREAS);
  fill_with_squares(parcels, static_cast<int>(side), 0);
  fill_with_squares(zones, static_cast<int>(side), 0.375);
  scene.open();
  check(KN_Engine_Register_CB_Graph_Output_Tile_Info(scene.context, show_tile));

  const unsigned cores = std::thread::hardware_concurrency();
  const int32_t tracks = cores >= 10 ? 10 : cores >= 8 ? 8 : 4;
  const int32_t start_level = 4, bottom_level = 8;  // 64 tiles, which may be split four times
  const KN_OPTION usual = KN_OPTION_DEFAULT;
  check(KN_Areas_Overlay_With_Areas_Tiled_PRL(
      tracks, &scene.host.params.extent, parcels, zones, output, nullptr, KN_OPTION_INTERSECTION,
      usual, usual, usual, start_level, bottom_level, KN_OVERLAP_NONE, nullptr));
  std::fprintf(stderr, "\n");
  std::printf("%zu and %zu squares gave %zu pieces\n", parcels.data.features.size(),
              zones.data.features.size(), output.data.features.size());
}

}  // namespace

int main(int count, char** arguments) {
  return run(count, arguments, {"tiled SIDE", {"100"}}, intersect);
}
