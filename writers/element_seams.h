#pragma once

// The lines and points that a seam run has joined, as features: the seam join (seam_join.h) with a
// choice of what makes one feature and of where it goes. The caller has started the writer
// (KN_Write_Start), or its sink does what that does.
//
// Failures are those of the join, KN_STATUS_ARC_REFS_OPEN and KN_STATUS_ARC_REFS_READ for the
// references of lines, and what the sink throws.

#include <optional>

#include "request/segment_graph.h"
#include "writers/seam_join.h"

// Gets an assembled feature, makes it, hands it over and releases it. `first` tells the first
// feature of its group.
using KN_SeamSink = std::function<void(KN_ResultWriter& writer, KN_SeamGroup group, bool first)>;

// Makes a shape of that kind, with parentage if it is a line, loads the group's rows and adds it.
KN_SeamSink KN_Seam_Sink(KN_SHAPE_KIND shape, KN_FeatureSink add);

struct KN_LineSeams {
  // The records of one label make one feature. Else each chain makes one, or each record.
  bool multi_part;

  // Chains the records of a label end to end, where this rule joins their ends; the flag of an end
  // is its tag. Unless `arrange` decides, a start is only joined to an end, so that no record is
  // turned round. None for a planar run, which has joined them itself.
  std::optional<KN_SegmentMerge> merge;

  KN_VertexMethods methods = {};
  int32_t track = 0;  // whose log gets the progress
  bool closes_progress = false;

  // Gets the first and the last end of each record of a label before they are merged, and the step
  // from each into its record. It may move the ends: two that are joined although they lie apart
  // both stay. If it answers false the label is not written. May be empty.
  std::function<bool(std::span<KN_SegmentPoint> ends, std::span<const KN_CoordPair> steps,
                     KN_SeamGroup group)>
      arrange = {};
};

// Lines run as the pieces did that they are made of. Loads the references of the writer's request.
void KN_Write_Lines_Seams(KN_ResultWriter& writer, const KN_LineSeams& seams,
                          const KN_SeamSink& sink);

// A feature for the points of each label, or for each point.
void KN_Write_Points_Seams(KN_ResultWriter& writer, bool multi_part, const KN_SeamSink& sink);
