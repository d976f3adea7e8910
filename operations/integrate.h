#pragma once

// The runs and writers of an integration, which the whole graph, a chunk and a tile have in common.
// Failures are thrown.

#include <functional>

#include "operations/frame.h"
#include "writers/integrate.h"

// The writers, in their order.
enum class KN_IntegrationStep { areas, lines, points, split_lines };

struct KN_Integration {
  KN_Graph& graph;
  KN_Setup first = KN_Setup::Integrate, second = KN_Setup::Integrate_Pass2;
  KN_Refs refs = KN_Refs::Arc_Node;  // of the first run
  KN_IntegrationSink sink = KN_Integration_Host_Sink();

  // There is a second run when the graph has a class of KN_CLASS_ARCS, or for the writer of its
  // arcs, which comes last and finds KN_Refs::All.
  bool splits_lines = false;
  std::function<void(KN_ResultWriter& writer)> arcs = {};

  std::function<void(KN_IntegrationStep step, KN_ResultWriter& writer)> after = {};  // may be empty
};

// The image is finished and holds the classes under their numbers in the graph. If it has a tile,
// the first run may ask for a split.
void KN_Integrate_Image(KN_ClassImage& image, const KN_Integration& integration);

// Takes slot 1, loads what the host has in the area, or in the graph's extent for null, and
// integrates it in one cycle of steps. Finds out by itself whether lines are to be split.
void KN_Integrate_Area(const KN_Mbr* area, KN_Integration integration,
                       KN_TileStatus* chunk = nullptr);
