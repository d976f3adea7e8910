#pragma once

// Where the relations that a relate finds go, in batches of up to a hundred: to the engine's own
// store while the context has one, else to the channels of a chunked relate, else to the host.

#include "runtime/context.h"

// A channel that holds one batch in each record.
struct KN_RelationChannel {
  int32_t channel = 0;
  int32_t records = 0;
};

// What a chunked relate gathers while its chunks run. The channels lie in the context's slot 2.
struct KN_RelationCollector {
  KN_Context* context = nullptr;
  KN_RelationChannel relations, drop_outs;
};

// Throws KN_STATUS 10 when a record cannot be written.
KN_Status KN_Output_Binary_Relation(KN_Context& context, KN_RelationTupleBuffer& batch);
KN_Status KN_Output_DropOut_List(KN_Context& context, KN_RelationTupleBuffer& batch);
