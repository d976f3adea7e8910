// Reading results back: how long a million polygons of 20 vertices take, and that they allocate
// nothing one by one.

#include <benchmark/benchmark.h>

#include <atomic>
#include <cstdlib>

#include "request/feature_assembly.h"
#include "request/shape_builder.h"
#include "runtime/channels.h"

// Atomic because any thread may enter malloc, and constant-initialised, so that calls made before
// main are counted rightly too.
static std::atomic<int64_t> allocations{0};

// Shapes are made with malloc, lists with new, which ends here too.
extern "C" void* __libc_malloc(std::size_t size);
// The C library's own entry points under glibc; calling malloc or realloc by name from the
// replacements below would recurse without end.
extern "C" void* __libc_realloc(void* block, std::size_t size);
// Replaces malloc for the whole program. Blocks still come from the library's heap, so its free,
// which is not replaced, can take them back.
extern "C" void* malloc(std::size_t size) noexcept {
  ++allocations;
  return __libc_malloc(size);
}
extern "C" void* realloc(void* block, std::size_t size) noexcept {
  ++allocations;
  return __libc_realloc(block, size);
}

namespace {

constexpr int32_t kPolygons = 1'000'000;
constexpr int32_t kVertices = 20;

// A record of one ring from one source, whose vertices all differ; with Z, two sources meet at
// each.
std::vector<int32_t> make_record(bool has_z) {
  const int32_t sources = has_z ? 2 * kVertices : 0;
  KN_ResultHeader header{};
  header.vertices = kVertices;
  header.flags = has_z;
  header.parentage = 1;
  header.values = sources;
  // Ten header words, four per vertex, three per entry and three of parentage: 10 + 80 + 0 + 3 =
  // 93 words without Z, 10 + 80 + 120 + 3 = 213 with it.
  std::vector<int32_t> words(10 + 4 * kVertices + 3 * sources + 3);
  std::memcpy(words.data(), &header, sizeof header);
  int32_t* word = &words[10];
  // Each coordinate takes two words; the vertices run from (0, 0) to (190, -190).
  for (int64_t i = 0; i < kVertices; ++i, word += 4) {
    store<int64_t>(word, 10 * i);
    store<int64_t>(word + 2, -10 * i);
  }
  for (int32_t i = 0; i < sources; ++i, word += 3) {
    *word = i % 2 ? -6 : 5;
    store<int64_t>(word + 1, i);
  }
  // The loops have moved word past the last entry, so this fills the final three words with or
  // without Z.
  store<KN_ParentageTuple>(word, {1, kVertices - 1, 5});
  return words;
}

// Argument: whether the polygons have Z.
void BM_ReadPolygonsBack(benchmark::State& state) {
  const bool has_z = state.range(0);
  KN_Context context;
  KN_ChannelCache_Create(context, 1);
  context.model.xy = {.scale = 1000, .inverse_scale = 0.001};
  context.model.z = {.present = 1, .scale = 1000, .inverse_scale = 0.001};
  KN_OverlayRequest request(&context);
  KN_ClassImage image(context);
  {
    // The inner scope ends the writer's life before the cache is destroyed below.
    KN_ResultWriter writer(&image, nullptr, nullptr, nullptr, &request);
    writer.methods = {KN_ADJUST_DEFAULT, KN_ADJUST_DEFAULT, KN_ADJUST_DEFAULT};
    const int32_t channel = KN_ResultWriter_Open_Channel(writer, ".poly");
    const std::vector<int32_t> record = make_record(has_z);
    const auto words = static_cast<int32_t>(record.size());
    // Ids run from 1 without a gap, because the reading loop starts there and stops at the first
    // id that yields no header.
    for (int32_t i = 1; i <= kPolygons; ++i) {
      KN_Channel_Begin_Record(*context.channels.current, channel, i, words);
      KN_Channel_Write(*context.channels.current, 1, words, record.data());
    }

    // Taken once the channel is filled, so the writing is left out; the counter is then the sum
    // over all iterations, not per polygon.
    const int64_t before = allocations;
    for (auto _ : state) {
      KN_ResultHeader header;
      for (int32_t i = 1; KN_ResultWriter_Read_Header(writer, channel, i, header); ++i) {
        KN_ResultWriter_Assemble_Feature(writer, header);
        KN_ResultWriter_Make_Shape(writer, KN_SHAPE_POLYGON, has_z, false, false);
        KN_ResultWriter_Copy_Segment_Parentage(writer);
        benchmark::DoNotOptimize(writer.feature.shape);
        KN_ResultWriter_Release_Feature(writer);
      }
    }
    state.counters["allocations"] = static_cast<double>(allocations - before);
    state.SetItemsProcessed(kPolygons * state.iterations());
  }
  KN_ChannelCache_Destroy(context, 1);
}
BENCHMARK(BM_ReadPolygonsBack)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

// What it is measured against: copying the same records out of the channel.
void BM_CopyRecords(benchmark::State& state) {
  KN_Context context;
  KN_ChannelCache_Create(context, 1);
  KN_ChannelCache& cache = *context.channels.current;
  const int32_t channel = KN_Channel_Open(cache, "polygons");
  std::vector<int32_t> record = make_record(state.range(0));
  auto words = static_cast<int32_t>(record.size());
  for (int32_t i = 1; i <= kPolygons; ++i) {
    KN_Channel_Begin_Record(cache, channel, i, words);
    KN_Channel_Write(cache, 1, words, record.data());
  }
  for (auto _ : state)
    for (int32_t i = 1; KN_Channel_Seek_Record(cache, channel, i, words) > 0; ++i) {
      // Positions in a record count from 1 but the buffer from 0: ten header words go to index 0,
      // and the other 83 of 93, from position 11, to index 10.
      KN_Channel_Read(cache, 1, 10, record.data());
      KN_Channel_Read(cache, 11, words - 10, record.data() + 10);
      benchmark::DoNotOptimize(record.data());
    }
  state.SetItemsProcessed(kPolygons * state.iterations());
  KN_ChannelCache_Destroy(context, 1);
}
BENCHMARK(BM_CopyRecords)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

}  // namespace
