// The tiled dissolve of 25,000 and 100,000 parcels on 16 tiles, after that of one run: "time" and
// "memory" compare with it, and "MB" is what a call takes beyond the host's data. Where GEOS is
// installed, "area_error" is how far the area lies from that of its union, in units of tolerance
// times perimeter. Then the region merge alone, on ever more tiles with as many pieces each.

#include <benchmark/benchmark.h>

#include <ctime>
#include <random>

#include "bench/geos.h"
#include "bench/measure.h"
#include "bench/parcels.h"
#include "bench/session.h"
#include "tests/support/measures.h"
#include "tiling/base/region_merge.h"

namespace {

constexpr int32_t kSixteenTiles = 3;  // the level

// All parcels, which melt into one area, or two in three, which leave many holes and islands.
void dissolve(benchmark::State& state) {
  static double whole_seconds, whole_megabytes;
  const bool tiled = state.range(0), thinned = state.range(1);
  Session session;
  memory_host::Class& parcels = session.host.add_class("parcels", KN_CLASS_AREAS);
  memory_host::Class& output = session.host.add_class("output", KN_CLASS_AREAS);
  Layer layer;
  std::mt19937 random(1);
  for (const Ring& ring : make_layer(kSizes[state.range(2)], false))
    if (!thinned || random() % 3 != 0)
      parcels.add({memory_host::Geometry::polygon, {layer.emplace_back(ring)}});
  KN_Class *const from = session.open(parcels), *const to = session.open(output);

  const std::clock_t start = std::clock();
  double megabytes = 0;
  for (auto _ : state) {
    megabytes = peak_megabytes([&] {
      check(tiled ? KN_Areas_Dissolve_Tiled(nullptr, from, to, nullptr, KN_OPTION_DEFAULT,
                                            KN_OPTION_DEFAULT, kSixteenTiles, 0, nullptr)
                  : KN_Areas_Dissolve_Into_Feature(nullptr, from, to));
    });
  }
  const double seconds = static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
  if (!tiled) {
    whole_seconds = seconds;
    whole_megabytes = megabytes;
  }
  state.counters["MB"] = megabytes;
  state.counters["time"] = seconds / whole_seconds;
  state.counters["memory"] = megabytes / whole_megabytes;
#ifdef HAS_GEOS
  if (!tiled || state.range(2) > 1) return;
  const memory_host::Shape melted = stored_shape(output.features.begin()->second);
  state.counters["area_error"] =
      std::abs(shape_area(melted) - geos::area(geos::united(geos::polygons(layer)))) /
      (session.host.params.xy_tolerance * outline_length(melted));
#endif
}
BENCHMARK(dissolve)
    ->ArgsProduct({{false, true}, {false, true}, {1, 3}})
    ->Iterations(1)
    ->Unit(benchmark::kSecond);

// Every piece of a tile reaches all four sides.
void fill(KN_RegionMerge& merge, const KN_TileStatus& tile) {
  constexpr int32_t kPieces = 50, kPitch = 100, kWidth = 60;
  std::vector<KN_TileStretch> stretches;
  for (int32_t polygon = 1; polygon <= kPieces; ++polygon) {
    KN_KeyGroup& piece = merge.pieces.emplace_back();
    piece.tile = tile.id;
    piece.sequence = polygon;
    const int64_t x = kPitch * (tile.column * kPieces + polygon);
    const int64_t y = kPitch * (tile.row * kPieces + polygon);
    for (const KN_TileSide side : {KN_TileSide::west, KN_TileSide::east})
      stretches.push_back({polygon, side, true, y, y + kWidth});
    for (const KN_TileSide side : {KN_TileSide::south, KN_TileSide::north})
      stretches.push_back({polygon, side, true, x, x + kWidth});
  }
  OvCoordConversion model;
  model.xy.scale = model.xy.inverse_scale = 1;
  KN_RegionMerge_Add_Stretches(merge, tile, stretches, model);
}

void region_merge(benchmark::State& state) {
  const auto level = static_cast<int32_t>(state.range(0));
  const int32_t columns = 1 << (level - 1);
  for (auto _ : state) {
    KN_RegionMerge merge;
    for (int32_t n = 0; n < columns * columns; ++n)
      fill(merge, {.id = n + 1, .level = level, .column = n % columns + 1, .row = n / columns + 1});
    KN_TileOutputStore store;
    KN_RegionMerge_Export_Ids(merge, {}, store);
  }
  state.SetComplexityN(columns * columns);
}
BENCHMARK(region_merge)->DenseRange(5, 7)->Complexity()->Unit(benchmark::kMillisecond);

}  // namespace
