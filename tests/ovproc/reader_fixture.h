/*
 * Turns plain descriptions of features into the word layout of stored records, writes them to a
 * channel in memory, and gives the readers a store to fill. The constructor sets up the channel
 * cache, the parameters and the conversion of coordinates, then starts an empty store. A test
 * describes a layer with add_layer(), runs a reader on the work area, and inspects the outcome
 * through segments(), vertex_at() and keys(). The pointers these return belong to the store and
 * are of no use after the next start().
 */
#pragma once

// Feature records written by hand into a channel, for the input readers, and a store to read them
// into. Coordinates are grid units; Z and M have ten units to one.

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "ovproc/input/feature_record.h"
#include "ovproc/input/readers.h"
#include "runtime/channels.h"
#include "runtime/context.h"
#include "tests/ovproc/empty_store.h"

// Layers count from 1 but are stored from 0 above the feature bits, so key(1, 9) is simply 9. The
// feature must fit into the lower bits, or it would change the layer.
inline OvClassKey key(int32_t layer, int32_t feature) {
  return (layer - 1) << kFeatureBits | feature;
}

// Which of these values reach the record depends on the flags of the record, not on whether they
// are set here.
struct TestItem {
  int32_t source;
  double z, m = 0;
  uint32_t point_id = 0;
};

// The default values describe a feature without vertices. A weight of zero leaves the vertices
// with the weight of the layer.
struct TestRecord {
  int32_t feature = 1;
  std::vector<OvCoord> vertices{};  // grid values in a result channel
  uint32_t flags = 0;               // as stored
  double weight = 0;
  std::vector<TestItem> items{};
  std::vector<int32_t> parts{};  // three numbers for each entry
  int32_t window_start = 0, window_end = 0;
  std::vector<double> box{};
};

class ReaderTest : public testing::Test {
 protected:
  // The bits for Z, M and ids decide which item values are written. The bit for the box is not
  // looked at: a box is written if it has values, so a test that fills one has to set the bit as
  // well.
  enum Flags : uint32_t { kZ = 1, kM = 2, kIds = 4, kBox = 8 };

  ReaderTest() {
    KN_ChannelCache_Create(context, 1);
    work.params = &params;
    params.request.HookContext = &context;
    params.cluster_tolerance = 2.69;
    params.point_preference = 1;
    OvCoordConversion& c = work.frame.mapping;
    c.rounding = OvRounding::false_origin;
    c.xy.scale = c.xy.inverse_scale = 1;
    // With ten units to one, a height of 7 becomes 70. In x and y the scale is 1, so coordinates
    // and grid units are the same number unless a test changes that.
    c.z = c.m = {.present = 1, .scale = 10, .inverse_scale = 0.1, .null_value = -9999};
    work.frame.xy_high = work.frame.zm_high = OV_GRID_LIMIT;
    work.input.own_numbering = true;
    // Comes last, because the store is built from the parameters and the frame set above.
    start();
  }
  ~ReaderTest() override { KN_ChannelCache_Destroy(context, 1); }

  // An empty store for the parameters as they stand now.
  void start() {
    restart_store(work);
    ov_store_add_frame(work, {});
    work.input.points = 0;
  }

  // Makes the records a new layer and gives its index.
  int32_t add_layer(OvRecordForm form, const std::vector<TestRecord>& records, double weight = 1,
                    int32_t rank = 1) {
    OvLayer& layer = params.layers[params.layer_count];
    const std::string name = "layer" + std::to_string(params.layer_count);
    // copy() adds no terminating zero; the name ends properly because params starts out zeroed.
    name.copy(layer.source, name.size());
    layer.weight = weight;
    layer.rank = rank;
    channel = KN_Channel_Open(*context.channels.current, layer.source);
    int32_t number = 0;
    // A channel of coordinates opens with a record of 18 words, here all zero, so its features
    // begin at record 2. In a grid channel they begin at record 1.
    if (form == OvRecordForm::coordinates) write(++number, std::vector<int32_t>(18));
    for (const TestRecord& record : records) write(++number, words_of(form, record));
    return params.layer_count++;
  }

  void write(int32_t number, const std::vector<int32_t>& words) {
    KN_ChannelCache& cache = *context.channels.current;
    const int32_t count = static_cast<int32_t>(words.size());
    KN_Channel_Begin_Record(cache, channel, number, count);
    KN_Channel_Write(cache, 1, count, words.data());
  }

  static std::vector<int32_t> words_of(OvRecordForm form, const TestRecord& record) {
    std::vector<int32_t> words;
    // Appends a value as whole words, so a double or a 64-bit integer takes two. The copy works
    // byte by byte because such a value may start at an odd word.
    const auto put = [&](auto value) {
      const std::size_t at = words.size();
      words.resize(at + sizeof(value) / 4);
      std::memcpy(&words[at], &value, sizeof(value));
    };
    const auto put_value = [&](double value) {
      form == OvRecordForm::grid ? put(static_cast<int64_t>(value)) : put(value);
    };
    // The header takes ten words, two of them for the weight. A grid record with one vertex and
    // one item that has only Z is 10 + 4 + 3 = 17 words long.
    put(record.feature);
    put(static_cast<int32_t>(record.vertices.size()));
    put(record.flags);
    put(0);
    put(record.weight);
    put(static_cast<int32_t>(record.parts.size() / 3));
    put(static_cast<int32_t>(record.items.size()));
    put(record.window_start);
    put(record.window_end);
    // Box values stay doubles in both forms, unlike vertices and heights.
    for (const double value : record.box) put(value);
    for (const auto& [x, y] : record.vertices) {
      put_value(x);
      put_value(y);
    }
    for (const TestItem& item : record.items) {
      put(item.source);
      if (record.flags & kZ) put_value(item.z);
      if (record.flags & kM) put_value(item.m);
      if (record.flags & kIds) put(item.point_id);
    }
    for (const int32_t value : record.parts) put(value);
    return words;
  }

  // The halves at which the stored segments begin in store order, in the order of their making.
  std::vector<OvHalfSegment*> segments() {
    std::vector<OvHalfSegment*> found;
    for (OvHalfSegment* half = ov_yskip_first_inside(work); !half->end_mark;
         half = ov_yskip_next(work, half)) {
      // Both halves of a segment are in the list, so only the first is taken. The list is in store
      // order, hence the sort by sequence that lets tests count on the order of reading.
      if (half->is_first()) found.push_back(half);
    }
    std::sort(found.begin(), found.end(), [](const OvHalfSegment* a, const OvHalfSegment* b) {
      return a->segment()->sequence < b->segment()->sequence;
    });
    return found;
  }

  OvVertex* vertex_at(const OvPoint& at) {
    // Either end may match, and the segment made first wins if several have a vertex there. The
    // result is null if none has.
    for (OvHalfSegment* half : segments())
      for (OvVertex* vertex : {half->vertex, half->partner()->vertex})
        if (vertex->at == at) return vertex;
    return nullptr;
  }

  static std::vector<OvClassKey> keys(const OvClassList* list) {
    std::vector<OvClassKey> found;
    for (const OvClassEntry* entry = list ? list->first : nullptr; entry; entry = entry->next)
      found.push_back(entry->key);
    return found;
  }

  KN_Context context;
  OvParamBlock params{};
  OvWorkArea work;
  int32_t channel = 0;  // of the layer added last
};

using Keys = std::vector<OvClassKey>;
