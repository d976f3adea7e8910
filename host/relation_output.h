#pragma once

// Where the relations that a relate finds go, in batches of up to a hundred: to the channels of a
// chunked relate while the context has a collector, else to the host. KN_STATUS_CHANNEL_RECORD is
// thrown when a record cannot be written.

#include "runtime/context.h"

// A channel that holds one batch in each record.
struct KN_RelationChannel {
  int32_t channel = 0;
  int32_t records = 0;
};

// What a chunked relate gathers while its chunks run. The channels lie in the context's slot 2.
struct KN_RelationCollector {
  KN_Context* context = nullptr;
  KN_RelationChannel relations{}, drop_outs{};

  // The features of both inputs, in the form of drop-outs.
  KN_RelationChannel queried{}, partners{};
};

// Appends the batch as it lies in memory, up to its last tuple; slot 1 is current afterwards.
void KN_RelateCollector_Write_Record(KN_RelationCollector& collector, KN_RelationChannel& target,
                                     const KN_RelationTupleBuffer& batch);

KN_Status KN_Output_Binary_Relation(KN_Context& context, KN_RelationTupleBuffer& batch);
KN_Status KN_Output_DropOut_List(KN_Context& context, KN_RelationTupleBuffer& batch);
