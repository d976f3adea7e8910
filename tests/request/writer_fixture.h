#pragma once

// A result writer and result records given as vertices, values and parentage.

#include "request/feature_assembly.h"
#include "request/shape_builder.h"
#include "tests/request/request_fixture.h"

constexpr int64_t kNone = OV_GRID_NULL;  // no Z, no M; as X the start of a new part
constexpr double kMissing = OV_NO_VALUE;

enum ValueFlags : uint32_t { Z = 1, M = 2, IDS = 4 };

// The values of one source. A negative key adds them to the vertex of the entry before.
struct SourceValues {
  int32_t key;
  int64_t z = 0, m = 0;
  int32_t id = 0;
};

constexpr int32_t key_of(int32_t layer, int32_t feature) {
  return (layer - 1) * (1 << 26) + feature;
}

using Tuples = std::vector<std::array<int32_t, 3>>;

struct Result {
  std::vector<int64_t> xs;  // Y is 0
  uint32_t flags = 0;
  std::vector<SourceValues> values = {};
  Tuples parentage = {};

  std::vector<int32_t> words() const {
    std::vector<int32_t> words(10);
    const auto put = [&](int64_t value) {
      words.resize(words.size() + 2);
      store<int64_t>(words.data() + words.size() - 2, value);
    };
    words[1] = static_cast<int32_t>(xs.size());
    words[2] = static_cast<int32_t>(flags);
    words[6] = static_cast<int32_t>(parentage.size());
    words[7] = static_cast<int32_t>(values.size());
    for (const int64_t x : xs) {
      put(x);
      put(x == kNone ? kNone : 0);
    }
    for (const SourceValues& source : values) {
      words.push_back(source.key);
      if (flags & Z) put(source.z);
      if (flags & M) put(source.m);
      if (flags & IDS) words.push_back(source.id);
    }
    for (const auto& tuple : parentage) words.insert(words.end(), tuple.begin(), tuple.end());
    return words;
  }
};

class RecordWriterTest : public RequestTest {
 protected:
  // Ten grid units are one coordinate unit, from 100 on; Z and M are as they are.
  RecordWriterTest() {
    context.model.rounding = OvRounding::false_origin;
    context.model.xy = {.x_origin = 100, .y_origin = 100, .scale = 10, .inverse_scale = 0.1};
    context.model.z = context.model.m = {.present = 1, .scale = 1, .inverse_scale = 1};
    context.model.z.null_value = kMissing;
    writer.model = context.model;
  }

  // Adds a record to the run's polygons and makes it the current one.
  KN_ResultHeader next(const Result& result) {
    KN_ChannelCache& cache = *context.channels.current;
    const int32_t channel = KN_ResultWriter_Open_Channel(writer, ".poly");
    const std::vector<int32_t> words = result.words();
    const auto length = static_cast<int32_t>(words.size());
    KN_Channel_Begin_Record(cache, channel, ++records, length);
    KN_Channel_Write(cache, 1, length, words.data());
    KN_ResultHeader header;
    EXPECT_TRUE(KN_ResultWriter_Read_Header(writer, channel, records, header));
    return header;
  }

  template <class Item>
  static std::vector<Item> items(const KN_GeometryArray<Item>& array) {
    std::vector<Item> found;
    for (int32_t i = 0; i < array.count; ++i) found.push_back(array[i]);
    return found;
  }
  std::vector<double> xs() const {
    std::vector<double> found;
    for (const KN_CoordPair& at : items(writer.assembly.xy)) found.push_back(at.x);
    return found;
  }
  Tuples parentage() const {
    Tuples found;
    for (const KN_ParentageTuple& tuple : items(writer.assembly.parentage))
      found.push_back({tuple.first, tuple.segments, tuple.source});
    return found;
  }

  KN_ResultWriter writer{&image, &second, nullptr, nullptr, &request};
  int32_t records = 0;
};

using Doubles = std::vector<double>;
using Ints = std::vector<int32_t>;
