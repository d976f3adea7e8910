#pragma once

// The results of an integration: every feature of the graph gets its integrated shape back. What
// did not change is not touched, and what the run did not reproduce is deleted.
//
// The writer's first image holds the features of all classes under their numbers in the graph's
// class list. Its identifier maps lose what was written. The classes are opened and closed one by
// one; none stays open, whatever happens.

#include <functional>

#include "writers/result_features.h"

// Where the results go. The first two get the writer's feature with shape, parentage and its
// source's row, and release it.
struct KN_IntegrationSink {
  // The new version of a source, which it takes out of the identifier map.
  std::function<void(KN_ResultWriter& writer, KN_Class& cls, int32_t kind, int32_t source)> update;

  // A further arc of a line that is cut.
  std::function<void(KN_ResultWriter& writer, KN_Class& cls, int32_t line)> add;

  // What is left in a map at the end of a writer.
  std::function<void(KN_Graph& graph, KN_IdMap& unwritten, bool keeps_split_lines)> remove;

  // In a validation there is no second run, so lines of KN_CLASS_ARCS are written whole. The
  // regions of errors are passed over. Points keep their own values, and in a class of single
  // points a feature of one point is no multipoint.
  bool validates = false;
};

// Updates what has changed, adds and deletes, all at the host.
const KN_IntegrationSink& KN_Integration_Host_Sink();

// `marks` writes each feature's number into its result records, so that a second run over them
// refers back to it; of points only for KN_CLASS_NODES. Lines and points need their references
// (KN_Refs::Arc_Node). Lines of KN_CLASS_ARCS are left to the second run, but for their upright
// parts.
void KN_Write_Integrate_Areas(KN_ResultWriter& writer, KN_Graph& graph, bool marks,
                              const KN_IntegrationSink& sink = KN_Integration_Host_Sink());
void KN_Write_Integrate_Lines(KN_ResultWriter& writer, KN_Graph& graph, bool marks,
                              const KN_IntegrationSink& sink = KN_Integration_Host_Sink());
void KN_Write_Integrate_Points(KN_ResultWriter& writer, KN_Graph& graph, bool marks,
                               const KN_IntegrationSink& sink = KN_Integration_Host_Sink());

// Writes the second run's lines of KN_CLASS_ARCS, one feature for each arc: the first keeps the
// identifier, the others are added. Needs the references of KN_Request_Load_Integrate_Arc_Refs with
// resolved identifiers.
void KN_Write_Integrate_Lines_Split(KN_ResultWriter& writer, KN_Graph& graph,
                                    const KN_IntegrationSink& sink = KN_Integration_Host_Sink());

// Stages the lines of KN_CLASS_LINES in another image, each made of its arcs (KN_Refs::Arc_Node)
// and under its own identifiers, for the second pass of a coverage. The host's features stay as
// they are.
void KN_Write_Build_Coverage_Lines(KN_ResultWriter& writer, KN_Graph& graph,
                                   KN_ClassImage& coverage);
