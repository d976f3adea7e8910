#pragma once

#include "relate/answer.h"
#include "relate/input.h"

// Makes the runs that the relation takes, and decides it. The features of the answer are those of
// the inputs, in their order. For KN_OPTION_RELATE_DISJOINT its pairs are those that meet.
//
// Throws KN_STATUS_RELATION_OPTION, for two lines KN_STATUS_LINES_RELATION, when there is something
// to relate and the pairing does not know the relation; {3, code} when a run fails.
KN_RelateAnswer KN_Relate_Decide(const KN_RelateCall& call, const KN_RelateInputs& inputs);
