#pragma once

// How far a feature is buffered and how finely, and the room that this needs in its graph.

#include <optional>

#include "runtime/context.h"

struct KN_BufferValues {
  double distance, chord_height;
  double tolerance = -1;  // with which the buffer is dissolved, once its feature is set up
};

// Throws KN_STATUS_DISTANCE for a distance that is not finite, and KN_STATUS_CHORD_HEIGHT for a
// chord height that is NaN.
void KN_Buffer_Require_Numbers(const KN_BufferValues& values);

// The largest that the next function gives.
constexpr double kMostGeodesicChordHeight = 100;

// The chord height of geodesic buffers, which goes more by the distance than by what was asked.
double KN_Buffer_Geodesic_Chord_Height(const KN_BufferValues& values);

// Fits the chord height to a whole number of circle points, and answers the tolerance with which
// buffers of those values are dissolved: twice that height or the graph's tolerance. Changes
// nothing unless both values are numbers, and then answers -1. Throws KN_STATUS_RADIUS for a
// distance of 0.
//
// With a globe the height is the geodesic one, no distance is refused, and the tolerance is what
// the height measures in the input's extent, or in the one given.
struct KN_ToleranceGrid {
  const KN_Mbr* extent = nullptr;
  bool prints = false;  // to the engine log
};
double KN_Buffer_Adjust_Chord_Height(const KN_Graph& graph, const KN_Context& context,
                                     KN_BufferValues& values, KN_ToleranceGrid grid = {});

// The values in a feature's first row, if it has one of them; the operation's stand in for the
// other and for 0. The chord height is as the row has it. Throws KN_STATUS_ATTRIBUTE_TYPE for a
// value of no type.
std::optional<KN_BufferValues> KN_Buffer_Own_Values(const KN_Feature& feature,
                                                    const KN_BufferValues& of_operation);

// The same, adjusted. With a globe the tolerance, which is dear there, stays as it is.
std::optional<KN_BufferValues> KN_Buffer_Get_Feature_Params(const KN_Graph& graph,
                                                            KN_Context& context,
                                                            const KN_Feature& feature,
                                                            const KN_BufferValues& of_operation);

// Whether the host can be asked for the features in an area, and there is one to ask for.
bool KN_Buffer_Use_Area_Iterator(const KN_Context& context, const KN_Mbr* area,
                                 const KN_Graph& graph);

// Moves the graph's origin below its extent, if it is not there. The grid stays the same.
void KN_Graph_Fit_Origin(KN_Graph& graph);

// The extent that buffers of so far a reach around a box need: with a globe, its span.
KN_Mbr KN_Buffer_Extent_Around(const KN_Context& context, const KN_Mbr& box, double reach);

// Gives a graph another extent, and an origin that fits it, for as long as it lives.
class KN_LentExtent {
 public:
  KN_LentExtent(KN_Graph& graph, const KN_Mbr& extent);
  ~KN_LentExtent();
  KN_LentExtent(const KN_LentExtent&) = delete;
  KN_LentExtent& operator=(const KN_LentExtent&) = delete;

 private:
  KN_GraphParams& params_;
  const KN_Mbr extent_;
  const double x_origin_, y_origin_;
};
