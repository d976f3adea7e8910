#pragma once

// Chooses the Z, M and identifiers of a result record's vertices under the methods of the writer.

#include "request/result_writer.h"

// Reads the sources of the writer's record, which has so many vertices, and fills its values. Gives
// the number of vertices, which is larger when the Z method spreads them. Throws what
// KN_VertexAttrStore_Index and the ranking of sources throw.
int32_t KN_ResultWriter_Choose_Values(KN_ResultWriter& writer, int32_t vertices,
                                      KN_SourceFeature source);

// Under KN_ADJUST_SOURCE, an area whose Z values are all equal gives its height to the record's
// vertices that have none. The record needs no values for that.
void KN_ResultWriter_Fill_Flat_Z(KN_ResultWriter& writer, int32_t vertices,
                                 KN_SourceFeature source);

// The rank of the class that a source belongs to; 1 for what stands outside all features. Throws
// KN_STATUS_SOURCE_LAYER and KN_STATUS_SOURCE_LAYER_TYPE for a layer that the run does not have or
// of no known type, KN_STATUS_UNRANKED_SOURCE for a source in no class image, KN_STATUS_STORED_RANK
// for a rank above 63.
int32_t KN_ResultWriter_Get_Source_Rank(const KN_ResultWriter& writer, KN_SourceFeature source);
