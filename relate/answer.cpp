/*
 * Sends the answer of a relate as batches of tuples, and can renumber its features by key. The
 * senders walk features or pairs in stored order and give each tuple to a Batches object, which
 * passes its buffer on when a further tuple finds it full. What is left goes out only with
 * flush(), so each sender must end with it.
 */
#include "relate/answer.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <numeric>
#include <utility>

namespace {

class Batches {
 public:
  using Output = std::function<KN_Status(KN_Context&, KN_RelationTupleBuffer&)>;

  Batches(KN_Graph* graph, Output output) : graph_(graph), output_(std::move(output)) {}

  // A single feature goes out with 0 and 0 as its second half.
  void add(const KN_RelateFeature& a, const KN_RelateFeature& b = {0, 0}) {
    if (batch_.count == std::ssize(batch_.tuples)) flush();
    batch_.tuples[batch_.count++] = {a.class_number, narrowed(a.id), b.class_number,
                                     narrowed(b.id)};
  }

  void flush() {
    if (batch_.count == 0) return;
    batch_.graph = graph_;
    const KN_Status status = output_(*graph_->context, batch_);
    if (!status.ok()) throw static_cast<KN_STATUS>(status.code);
    batch_ = {};
  }

 private:
  static int32_t narrowed(int64_t id) {
    if (!std::in_range<int32_t>(id)) throw KN_STATUS_ID_TOO_LARGE;
    return static_cast<int32_t>(id);
  }

  KN_Graph* graph_;
  Output output_;
  KN_RelationTupleBuffer batch_{};
};

template <class Wanted>
void send_features(const KN_RelateAnswer& answer, Batches::Output output, Wanted wanted) {
  Batches batches(answer.graph, std::move(output));
  for (const KN_RelateFeature& feature : answer.features)
    if (std::invoke(wanted, feature)) batches.add(feature);
  batches.flush();
}

}  // namespace

KN_RelateAnswer KN_Relate_In_Key_Order(const KN_RelateAnswer& answer) {
  // Places are sorted, not features, so that the pairs can follow. With identifiers 30, 10, 20 of
  // one class, `order` is 1, 2, 0 and `new_place` is 2, 0, 1, so a pair {0, 1} becomes {2, 0}.
  std::vector<int32_t> order(answer.features.size()), new_place(order.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::sort(order, {}, [&](int32_t place) {
    return std::pair(answer.features[place].class_number, answer.features[place].id);
  });

  KN_RelateAnswer sorted{answer.graph};
  for (const int32_t place : order) {
    new_place[place] = static_cast<int32_t>(sorted.features.size());
    sorted.features.push_back(answer.features[place]);
  }
  for (const auto& [a, b] : answer.pairs) sorted.pairs.push_back({new_place[a], new_place[b]});
  // The new places break the ascending order that KN_Relate_Send_Disjoint relies on.
  std::ranges::sort(sorted.pairs);
  return sorted;
}

void KN_Relate_Send_Pairs(const KN_RelateAnswer& answer) {
  Batches batches(answer.graph, KN_Output_Binary_Relation);
  for (const auto& [a, b] : answer.pairs) batches.add(answer.features[a], answer.features[b]);
  batches.flush();
}

void KN_Relate_Send_Drop_Outs(const KN_RelateAnswer& answer) {
  send_features(answer, KN_Output_DropOut_List, &KN_RelateFeature::dropped_out);
}

void KN_Relate_Send_Disjoint(const KN_RelateAnswer& answer,
                             const KN_DisjointCandidates& candidates) {
  std::vector<int32_t> firsts, seconds;
  for (int32_t place = 0; place < std::ssize(answer.features); ++place) {
    const KN_RelateFeature& feature = answer.features[place];
    if (feature.dropped_out && !candidates.also_drop_outs) continue;
    if (feature.queried) firsts.push_back(place);
    // With also_queried a queried feature is in both lists, so two of them can go out both ways
    // round.
    if (!feature.queried || candidates.also_queried) seconds.push_back(place);
  }

  Batches batches(answer.graph, KN_Output_Binary_Relation);
  auto related = answer.pairs.begin();
  // Both lists ascend, so pairs are asked for in ascending order and one pass over the related
  // ones is enough. With firsts 0, 1, seconds 2, 3 and related {0, 3}, {1, 2}, only {0, 2} and {1,
  // 3} are sent.
  const auto is_related = [&](const KN_RelatePair& pair) {
    while (related != answer.pairs.end() && *related < pair) ++related;
    return related != answer.pairs.end() && *related == pair;
  };
  for (const int32_t a : firsts)
    for (const int32_t b : seconds)
      if (a != b && !is_related({a, b})) batches.add(answer.features[a], answer.features[b]);
  batches.flush();
}

void KN_Relate_Collect_Features(const KN_RelateAnswer& answer, KN_RelationCollector& collector) {
  const auto into = [&](KN_RelationChannel& channel) {
    return [&](KN_Context&, KN_RelationTupleBuffer& batch) {
      KN_RelateCollector_Write_Record(collector, channel, batch);
      return KN_OK;
    };
  };
  // Each feature goes to one of the two channels, dropped out or not.
  send_features(answer, into(collector.queried), &KN_RelateFeature::queried);
  send_features(answer, into(collector.partners), std::not_fn(&KN_RelateFeature::queried));
}
