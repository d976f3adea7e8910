#pragma once

// What the splits of polygons and of areas share, and the one-sided split as a step of the buffers.

#include <functional>

#include "operations/frame.h"

// Throws KN_STATUS_NOT_SPLITTING_LINES for a class that is not of KN_CLASS_LINES.
void KN_Require_Splitting_Lines(const KN_Class& lines);

// Where a feature can meet others: its envelope with a margin of some tolerances. Throws
// KN_STATUS_SEARCH_MARGIN for a tolerance below 0.
KN_Mbr KN_Reach_Of(const KN_Feature& feature, const KN_Graph& graph);

struct KN_OneSidedSplit {
  KN_ClassImage& lines;
  KN_ClassImage& polygons;
  KN_OPTION side;
  KN_Class* cls = nullptr;       // gives the pieces their identifiers; they have none without
  bool lines_are_areas = false;  // the outlines of that image's areas split
  KN_OPTION ends = KN_OPTION_DEFAULT;
};

// Finishes the images and finds, in the current channel cache, what of the polygons borders the
// lines on one side. `write` gets a writer over the polygons, with the references of
// KN_Refs::Split. Failures are thrown.
void KN_Polygons_Split_OneSided_Run(const KN_OneSidedSplit& split,
                                    const std::function<void(KN_ResultWriter&)>& write);
