// The relates chunk by chunk. A chunk loads all that decides about the features that reach into it,
// so whatever it says of two features is final, and other chunks can only say it again. Between
// chunks the tuples lie in channels; at the end they are read back, each once, and sent.

#include <algorithm>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "glenvor/relate.h"
#include "host/progress.h"
#include "relate/rules.h"
#include "runtime/channels.h"
#include "runtime/log.h"
#include "tiling/tile_loop.h"

namespace {

// Counted from 1, so its cache is slots[1]. for_each_tuple goes there directly, whatever slot is
// current.
constexpr int32_t kCollectorSlot = 2;

// ---- Collecting

KN_RelationChannel open_channel(KN_ChannelCache& cache, const char* suffix) {
  const std::string name = "cache" + std::to_string(KN_ChannelCache_Next_Name(cache)) + suffix;
  const int32_t channel = KN_Channel_Open(cache, name.c_str());
  if (channel < 0) throw KN_STATUS_CHANNEL_OPEN;
  return {channel};
}

// Opens the channels in the current slot, while for_each_tuple reads from kCollectorSlot, so that
// slot has to be taken first.
KN_RelationCollector open_collector(KN_Context& context) {
  KN_ChannelCache& cache = *context.channels.current;
  return {&context, open_channel(cache, ".result"), open_channel(cache, ".dropout"),
          open_channel(cache, ".fid"), open_channel(cache, ".fid")};
}

// While it lives, batches go to the collector instead of the host.
class Collecting {
 public:
  explicit Collecting(KN_RelationCollector& collector) : context_(*collector.context) {
    context_.relation_collector = &collector;
  }
  // Runs on an exception too, so that no later batch goes to a collector that is gone. It sets
  // null, not the former collector, so these objects must not be nested.
  ~Collecting() { context_.relation_collector = nullptr; }
  Collecting(const Collecting&) = delete;
  Collecting& operator=(const Collecting&) = delete;

 private:
  KN_Context& context_;
};

KN_TileOutlines relate_chunk(const KN_RelateCall& call, KN_Tile& chunk, const KN_Class* tiles,
                             KN_RelationCollector& collector) {
  KN_Require_Kind(call.cls, call.pairing.first);
  const KN_OperationSlot slot(call.context());
  KN_Progress_Reset_Counters(call.context());
  KN_Mbr searched{};
  const KN_RelateAnswer answer =
      KN_Relate_Decide(call, KN_Chunk_Fetch_Relate_Input(call, chunk, tiles, searched));
  // Related pairs are collected for a disjoint relate as well: they are what
  // KN_Relate_Send_Disjoint leaves out at the end. A chunk cannot name disjoint partners that it
  // has not loaded.
  KN_Relate_Send_Pairs(answer);
  KN_Relate_Send_Drop_Outs(answer);
  // Features without a pair occur in no relation tuple, so a disjoint relate must list them apart.
  if (call.asks_disjoint()) KN_Relate_Collect_Features(answer, collector);
  return {searched};
}

// ---- Reading back

// A large feature comes again from every chunk that it meets. Repeats are dropped whenever the
// values have doubled, so that memory follows the different ones.
template <class Value>
class DistinctValues {
 public:
  void add(const Value& value) {
    values_.push_back(value);
    // The first clean-up comes at 1000 values. If it leaves 400, the next comes at 1800, so more
    // new values arrive between two clean-ups than the first of them kept.
    if (values_.size() >= 2 * distinct_ + kFewValues) drop_repeats();
  }

  // Gives the vector away, hence only for an object that is no longer needed: distinct_ keeps its
  // old count.
  std::vector<Value> sorted() && {
    drop_repeats();
    return std::move(values_);
  }

 private:
  static constexpr std::size_t kFewValues = 1000;

  // The first distinct_ values are already sorted and different, so only the tail is sorted and
  // then merged in. From 2, 5 and the new 5, 1 come 1, 2, 5, 5, and then 1, 2, 5 with distinct_ at
  // 3.
  void drop_repeats() {
    const auto fresh = values_.begin() + static_cast<std::ptrdiff_t>(distinct_);
    std::sort(fresh, values_.end());
    std::inplace_merge(values_.begin(), fresh, values_.end());
    values_.erase(std::unique(values_.begin(), values_.end()), values_.end());
    distinct_ = values_.size();
  }

  std::vector<Value> values_;
  std::size_t distinct_ = 0;
};

using Key = std::pair<int32_t, int32_t>;  // class number and identifier

template <class Take>
void for_each_tuple(KN_Context& context, const KN_RelationChannel& source, Take take) {
  KN_ChannelCache& cache = *context.channels.slots[kCollectorSlot - 1];
  KN_RelationTupleBuffer batch{};
  // Records count from 1. A channel without records gives no tuples and is no error, but a record
  // that cannot be found or read throws, since results would be missing.
  for (int32_t record = 1, words = 0; record <= source.records; ++record) {
    if (KN_Channel_Seek_Record(cache, source.channel, record, words) < 1 ||
        KN_Channel_Read(cache, 1, words, &batch) < 1)
      throw KN_STATUS_RESULT_RECORD;
    for (const KN_RelationTuple& tuple : std::span(batch.tuples, batch.count))
      take(Key{tuple.class_a, tuple.id_a}, Key{tuple.class_b, tuple.id_b});
  }
}

// Takes keys from relations and drop-outs too, as `queried` and `partners` stay empty unless the
// relate is disjoint, and a drop-out may have no pair.
std::vector<Key> collected_features(const KN_RelationCollector& collector) {
  KN_Context& context = *collector.context;
  DistinctValues<Key> keys;
  for_each_tuple(context, collector.relations, [&](Key a, Key b) {
    keys.add(a);
    keys.add(b);
  });
  for (const KN_RelationChannel& list :
       {collector.drop_outs, collector.queried, collector.partners})
    for_each_tuple(context, list, [&](Key a, Key) { keys.add(a); });
  return std::move(keys).sorted();
}

KN_RelateAnswer read_back(KN_Graph& graph, const KN_RelationCollector& collector) {
  KN_Context& context = *collector.context;
  const std::vector<Key> keys = collected_features(collector);
  // Features are added in the order of the sorted keys, so an index in one holds for the other.
  // Each key is found, since the keys came from these same channels. With keys (1, 7), (1, 9), (2,
  // 4), the tuple of 1/9 and 2/4 becomes the pair {1, 2}.
  const auto place = [&](Key key) {
    return static_cast<int32_t>(std::ranges::lower_bound(keys, key) - keys.begin());
  };

  KN_RelateAnswer answer{&graph};
  for (const auto& [class_number, id] : keys) answer.features.push_back({class_number, id});
  // Unless the relate is disjoint, no feature gets this mark, and the senders of pairs and
  // drop-outs do not look at it.
  for_each_tuple(context, collector.queried,
                 [&](Key a, Key) { answer.features[place(a)].queried = true; });
  for_each_tuple(context, collector.drop_outs,
                 [&](Key a, Key) { answer.features[place(a)].dropped_out = true; });
  // DistinctValues also leaves the pairs ascending, as KN_Relate_Send_Disjoint needs them.
  DistinctValues<KN_RelatePair> pairs;
  for_each_tuple(context, collector.relations, [&](Key a, Key b) {
    pairs.add({place(a), place(b)});
  });
  answer.pairs = std::move(pairs).sorted();
  return answer;
}

KN_Status relate_chunks(const KN_RelatePairing& pairing, KN_Class* cls, int64_t** selection,
                        KN_OPTION relation, KN_Class* tiles, int32_t start_level,
                        int32_t bottom_level, FILE* log) {
  return KN_Run_Operation([&] {
    KN_Log_Operation_Banner(nullptr);
    const KN_RelateCall call{pairing, KN_Required(cls), selection, relation};
    KN_Optional(tiles);
    const KN_BusyContext busy(call.context());
    KN_TileTree tree(call.graph(), std::max(start_level, 1), std::max(bottom_level, 1), log,
                     KN_TiledOperation::Unnamed);
    // Taken before the channels are opened, and held until they have been read back.
    const KN_OperationSlot slot(call.context(), kCollectorSlot);
    KN_RelationCollector collector = open_collector(call.context());
    {
      // The block ends the collecting before the final sends, which would otherwise go into the
      // channels again.
      const Collecting collecting(collector);
      const auto run = [&](KN_Tile& chunk) { return relate_chunk(call, chunk, tiles, collector); };
      KN_TileTree_Create_Top_Tiles(tree, call.graph().params.extent);
      KN_Tiles_Run(tree, KN_TileRules::Chunks, {.run = run, .tile_class = tiles});
    }

    const KN_RelateAnswer answer = read_back(call.graph(), collector);
    // Only now are the features of all chunks known, so only now can disjoint pairs be named.
    // Drop-outs are kept out of these pairs and go to their own list below.
    if (call.asks_disjoint()) {
      KN_Relate_Send_Disjoint(answer,
                              {.also_queried = pairing.of_one_kind(), .also_drop_outs = false});
    } else {
      KN_Relate_Send_Pairs(answer);
    }
    KN_Relate_Send_Drop_Outs(answer);
    KN_TileTree_Print_Summary(tree);
  });
}

}  // namespace

// The six entry points differ only in the pairing, which sets the kind that relate_chunk requires
// of `cls`.
KN_Status KN_Graph_Area_Relate_Area_Chunked(KN_Class* cls, int64_t** selection, KN_OPTION relation,
                                            KN_Class* tiles, int32_t start_level,
                                            int32_t bottom_level, FILE* log) {
  return relate_chunks(kAreaArea, cls, selection, relation, tiles, start_level, bottom_level, log);
}

KN_Status KN_Graph_Line_Relate_Area_Chunked(KN_Class* cls, int64_t** selection, KN_OPTION relation,
                                            KN_Class* tiles, int32_t start_level,
                                            int32_t bottom_level, FILE* log) {
  return relate_chunks(kLineArea, cls, selection, relation, tiles, start_level, bottom_level, log);
}

KN_Status KN_Graph_Point_Relate_Area_Chunked(KN_Class* cls, int64_t** selection, KN_OPTION relation,
                                             KN_Class* tiles, int32_t start_level,
                                             int32_t bottom_level, FILE* log) {
  return relate_chunks(kPointArea, cls, selection, relation, tiles, start_level, bottom_level, log);
}

KN_Status KN_Graph_Line_Relate_Line_Chunked(KN_Class* cls, int64_t** selection, KN_OPTION relation,
                                            KN_Class* tiles, int32_t start_level,
                                            int32_t bottom_level, FILE* log) {
  return relate_chunks(kLineLine, cls, selection, relation, tiles, start_level, bottom_level, log);
}

KN_Status KN_Graph_Point_Relate_Line_Chunked(KN_Class* cls, int64_t** selection, KN_OPTION relation,
                                             KN_Class* tiles, int32_t start_level,
                                             int32_t bottom_level, FILE* log) {
  return relate_chunks(kPointLine, cls, selection, relation, tiles, start_level, bottom_level, log);
}

KN_Status KN_Graph_Point_Relate_Point_Chunked(KN_Class* cls, int64_t** selection,
                                              KN_OPTION relation, KN_Class* tiles,
                                              int32_t start_level, int32_t bottom_level,
                                              FILE* log) {
  return relate_chunks(kPointPoint, cls, selection, relation, tiles, start_level, bottom_level,
                       log);
}
