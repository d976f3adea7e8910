#pragma once

// The results of an integration: every feature of the graph gets its integrated shape back. What
// did not change is not touched, and what the run did not reproduce is deleted.
//
// The writer's first image holds the features of all classes under their numbers in the graph's
// class list. Its identifier maps lose what was written. The classes are opened and closed one by
// one; none stays open, whatever happens.

#include "writers/result_features.h"

// `marks` writes each feature's number into its result records, so that a second run over them
// refers back to it; of points only for classes of type 6. Lines and points need their references
// (KN_Refs::Arc_Node). Lines of type 4 are left to the second run.
void KN_Write_Integrate_Areas(KN_ResultWriter& writer, KN_Graph& graph, bool marks);
void KN_Write_Integrate_Lines(KN_ResultWriter& writer, KN_Graph& graph, bool marks);
void KN_Write_Integrate_Points(KN_ResultWriter& writer, KN_Graph& graph, bool marks);

// Writes the second run's lines of type 4, one feature for each arc: the first keeps the
// identifier, the others are added. Needs the references of KN_Request_Load_Integrate_Arc_Refs with
// resolved identifiers.
void KN_Write_Integrate_Lines_Split(KN_ResultWriter& writer, KN_Graph& graph);
