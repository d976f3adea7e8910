#pragma once

// The answer of a relate, and its way to the host or to the collector of a chunked relate.
//
// Sending throws KN_STATUS_ID_TOO_LARGE on reaching a tuple whose identifiers do not fit in 32
// bits, and the bare code with which a batch is refused. Full batches before it are gone.

#include <compare>
#include <vector>

#include "host/relation_output.h"

struct KN_RelateFeature {
  int32_t class_number;
  int64_t id;
  bool queried = false;  // of the first input
  bool dropped_out = false;
};

struct KN_RelatePair {
  int32_t a, b;  // places among the features

  auto operator<=>(const KN_RelatePair&) const = default;
};

// The order of the features is the order of sending.
struct KN_RelateAnswer {
  KN_Graph* graph;
  std::vector<KN_RelateFeature> features{};
  std::vector<KN_RelatePair> pairs{};  // ascending, each once; a is queried
};

// The same with the features by class and identifier.
KN_RelateAnswer KN_Relate_In_Key_Order(const KN_RelateAnswer& answer);

void KN_Relate_Send_Pairs(const KN_RelateAnswer& answer);
void KN_Relate_Send_Drop_Outs(const KN_RelateAnswer& answer);

// Sends every queried feature with every candidate that it is not paired with, and stores none of
// it. Candidates are the features that are not queried.
struct KN_DisjointCandidates {
  bool also_queried;
  bool also_drop_outs;  // on either side
};
void KN_Relate_Send_Disjoint(const KN_RelateAnswer& answer,
                             const KN_DisjointCandidates& candidates);

// Writes the queried features, and the others, to the collector's channels for them.
void KN_Relate_Collect_Features(const KN_RelateAnswer& answer, KN_RelationCollector& collector);
