// Loading features into a class image: how long a million features of 20 vertices take, and that
// they allocate nothing one by one.

#include <benchmark/benchmark.h>

#include <atomic>
#include <cstdlib>
#include <new>

#include "host/add_feature.h"
#include "runtime/channels.h"
#include "runtime/unaligned.h"

static std::atomic<int64_t> allocations{0};

// Not inlined, so that new and delete are seen to match.
[[gnu::noinline]] void* operator new(std::size_t size) {
  ++allocations;
  if (void* block = std::malloc(size)) return block;
  throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* block) noexcept {
  std::free(block);
}
[[gnu::noinline]] void operator delete(void* block, std::size_t) noexcept {
  std::free(block);
}

namespace {

constexpr int32_t kFeatures = 1'000'000;
constexpr int32_t kVertices = 20;

// A line or polygon whose vertices, and Z values where the type has them, all differ.
std::vector<int32_t> make_shape(uint32_t type) {
  const KN_ShapeLayout layout = KN_Shape_Layout(type, 1, kVertices);
  std::vector<int32_t> words(layout.words);
  words[0] = static_cast<int32_t>(type);
  store<KN_Mbr>(&words[layout.box], {0, 0, kVertices, kVertices});
  words[9] = 1;
  words[10] = kVertices;
  for (int32_t i = 0; i < kVertices; ++i) {
    store<double>(&words[layout.xy + 4 * i], i);
    store<double>(&words[layout.xy + 4 * i + 2], kVertices - i);
    if (layout.has_z) store<double>(&words[layout.z + 2 * i], i);
  }
  return words;
}

// Argument: the shape type. A host that gives its features in the order of their identifiers.
void BM_LoadFeatures(benchmark::State& state) {
  std::vector<int32_t> shape = make_shape(static_cast<uint32_t>(state.range(0)));
  char name[] = "name", text[] = "a value";
  KN_Attribute attribute{name, KN_ATTRIBUTE_TEXT, 0, {.text = text}};
  KN_Attribute* attributes[] = {&attribute, nullptr};
  KN_AttributeRow row{1, attributes};
  KN_AttributeRow* rows[] = {&row, nullptr};
  KN_Feature feature;
  feature.shape = shape.data();
  feature.rows = rows;

  int64_t counted = 0;
  for (auto _ : state) {
    KN_Context context;
    KN_ChannelCache_Create(context, 1);
    KN_Graph graph{};
    KN_ClassImage image(context);
    KN_ClassImage_Open_Tables(image, graph, KN_FTYPE_LINE);
    const int64_t before = allocations;
    for (int32_t i = 1; i <= kFeatures; ++i) {
      feature.id = feature.second_id = i;
      KN_ClassImage_Add_Feature(image, {1, KN_FTYPE_LINE, 1, 1}, feature);
    }
    counted += allocations - before;
    KN_ClassImage_Finish_Tables(image);
    KN_ChannelCache_Destroy(context, 1);
  }
  const double features = static_cast<double>(kFeatures) * state.iterations();
  state.SetItemsProcessed(kFeatures * state.iterations());
  state.counters["allocations_per_feature"] = static_cast<double>(counted) / features;
}
BENCHMARK(BM_LoadFeatures)->Arg(3)->Arg(10)->Unit(benchmark::kMillisecond);

// What it is measured against: copying the same shapes into a channel.
void BM_CopyShapes(benchmark::State& state) {
  const std::vector<int32_t> shape = make_shape(static_cast<uint32_t>(state.range(0)));
  const int32_t words = static_cast<int32_t>(shape.size());
  for (auto _ : state) {
    KN_Context context;
    KN_ChannelCache_Create(context, 1);
    KN_ChannelCache& cache = *context.channels.current;
    const int32_t channel = KN_Channel_Open(cache, "shapes");
    for (int32_t i = 1; i <= kFeatures; ++i) {
      KN_Channel_Begin_Record(cache, channel, i, words);
      KN_Channel_Write(cache, 1, words, shape.data());
    }
    KN_ChannelCache_Destroy(context, 1);
  }
  state.SetItemsProcessed(kFeatures * state.iterations());
}
BENCHMARK(BM_CopyShapes)->Arg(3)->Arg(10)->Unit(benchmark::kMillisecond);

}  // namespace
