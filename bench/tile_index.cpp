// The bookkeeping of a parallel tiled overlay: indexing a million small features, planning, and
// taking every tile with its members. Over 16,384 tiles it may cost five times as much as over 4.

#include <benchmark/benchmark.h>

#include <random>

#include "host/shape_buffer.h"
#include "shapes.h"
#include "tiling/plan.h"

namespace {

constexpr int32_t kFeatures = 1'000'000;
constexpr KN_Mbr kExtent{0, 0, 1001, 1001};

// Unit squares in a block, row by row or anywhere.
std::vector<KN_Mbr> envelopes(bool shuffled) {
  std::vector<KN_Mbr> boxes;
  for (int32_t i = 0; i < kFeatures; ++i) {
    const double x = i % 1000, y = i / 1000;
    boxes.push_back({x, y, x + 1, y + 1});
  }
  if (shuffled) std::shuffle(boxes.begin(), boxes.end(), std::mt19937(1));
  return boxes;
}

// Arguments: the start level, and whether neighbouring identifiers lie apart.
void BM_IndexPlanAndTake(benchmark::State& state) {
  const auto level = static_cast<int32_t>(state.range(0));
  const std::vector<KN_Mbr> boxes = envelopes(state.range(1));
  std::vector<int32_t> shape = memory_host::write_shape(
      {memory_host::Geometry::polygon, {{{0, 0}, {0, 1}, {1, 1}, {1, 0}, {0, 0}}}});
  const int64_t box_word = KN_Shape_Read_Layout(shape.data()).box;
  KN_Feature feature;
  feature.shape = shape.data();
  KN_Context context;
  context.memory.allocation_limit = 8000;
  KN_Graph graph{};
  graph.context = &context;

  for (auto _ : state) {
    KN_TileFeatureIndex index;
    index.input_class = 1;
    index.overlay_class = 2;
    for (int32_t i = 0; i < kFeatures; ++i) {
      feature.id = i;
      store<KN_Mbr>(feature.shape + box_word, boxes[i]);
      KN_TileFeatureIndex_Add_Feature(index, i < kFeatures / 2 ? 2 : 1, feature);
    }
    KN_TileTree tree(graph, level, level, nullptr, KN_TiledOperation::Unnamed);
    KN_Tiling_Start_PRL(tree, index, kExtent);
    KN_Tiling_Initial_Areas(tree, index, KN_OPTION_UNION, 1);

    int64_t tiles = 0, segments = 0;
    for (; const KN_Tile* tile = KN_TileTree_Next_Tile(tree); ++tiles)
      for (const int32_t cls : {index.overlay_class, index.input_class})
        for (const int32_t position : KN_TileFeatureIndex_Members_Of_Class(
                 index, KN_TileFeatureIndex_Find_Tile(index, tile->id), cls))
          segments += index.features[position].segments;
    state.counters["tiles"] = static_cast<double>(tiles);
    state.counters["segments"] = static_cast<double>(segments);
  }
}
BENCHMARK(BM_IndexPlanAndTake)->ArgsProduct({{2, 5, 8}, {0, 1}})->Unit(benchmark::kMillisecond);

}  // namespace
