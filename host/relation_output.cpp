/*
 * Sends batches of relations and drop-outs either to the host's callback or into a collector's
 * channels, depending on whether the context has a collector. Both kinds share one path, which
 * first gives the host a chance to stop. The host's answer is returned, while a failed write to a
 * channel is thrown.
 */
#include "host/relation_output.h"

#include "host/callbacks.h"
#include "host/graph.h"
#include "host/progress.h"
#include "runtime/channels.h"

namespace {

// The chunk's own channels lie in slot 1; those of the collector are current only while it writes.
struct CollectorChannels {
  KN_Context& context;

  explicit CollectorChannels(KN_Context& context) : context(context) {
    KN_ChannelCache_Select(context, 2);
  }
  // Runs on a throw too. It selects slot 1 whatever was current before, so callers must not count
  // on another slot.
  ~CollectorChannels() { KN_ChannelCache_Select(context, 1); }
};

void log_relations(const KN_RelationTupleBuffer& batch) {
  FILE* log = KN_Log_Stream();
  const KN_Graph& graph = *batch.graph;
  constexpr int width = KN_NAME_SIZE;
  KN_Log_Print(log, "Dataset: %.*s, Graph: %.*s\n", width, graph.name.dataset, width,
               graph.name.graph);
  // Raised before each use, so the numbers match the class numbers in the tuples, counted from 1.
  int32_t number = 0;
  for (const KN_ClassName* name : KN_Graph_Class_List(graph))
    KN_Log_Print(log, "Class Number: %d Class Name: %.*s\n", ++number,
                 static_cast<int>(sizeof name->name), name->name);
  for (int32_t i = 0; i < batch.count; ++i) {
    const KN_RelationTuple& tuple = batch.tuples[i];
    KN_Log_Print(log, "$-- %d %d %d %d\n", tuple.class_a, tuple.id_a, tuple.class_b, tuple.id_b);
  }
}

// The channel comes as a pointer to member because the collector may be null; it is applied only
// after that test.
template <class Callback>
KN_Status output(KN_Context& context, KN_RelationTupleBuffer& batch,
                 KN_RelationChannel KN_RelationCollector::*channel, Callback callback) {
  // A refusal throws here, before the batch is handed on.
  KN_Interrupt_Poll(context, batch.graph);
  KN_RelationCollector* collector = context.relation_collector;
  if (!collector)
    return KN_Host_Timed("kn_callback", [&] { return KN_Host_Call(context, callback, &batch); });
  KN_RelateCollector_Write_Record(*collector, collector->*channel, batch);
  return KN_OK;
}

}  // namespace

void KN_RelateCollector_Write_Record(KN_RelationCollector& collector, KN_RelationChannel& target,
                                     const KN_RelationTupleBuffer& batch) {
  const CollectorChannels selected(*collector.context);
  // Read only after slot 2 is selected, or the record would go to the chunk's own channels.
  KN_ChannelCache& cache = *collector.context->channels.current;
  // Three words precede the tuples and each tuple has four: 2 tuples make 11 words.
  const int32_t words = 3 + 4 * batch.count;
  // Records are numbered from 1, and the count rises even if the write then fails.
  if (KN_Channel_Begin_Record(cache, target.channel, ++target.records, words) != 1 ||
      KN_Channel_Write(cache, 1, words, &batch) != 1)
    throw KN_STATUS_CHANNEL_RECORD;
}

KN_Status KN_Output_Binary_Relation(KN_Context& context, KN_RelationTupleBuffer& batch) {
  // Batches bound for a collector are not logged at this point.
  if (!context.relation_collector && KN_Log_Enabled()) log_relations(batch);
  return output(context, batch, &KN_RelationCollector::relations,
                KN_Callback::Graph_Output_Binary_Relation);
}

KN_Status KN_Output_DropOut_List(KN_Context& context, KN_RelationTupleBuffer& batch) {
  return output(context, batch, &KN_RelationCollector::drop_outs,
                KN_Callback::Graph_Output_DropOut_List);
}
