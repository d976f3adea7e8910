#pragma once

// The frame of the buffers of points, lines and areas:
//
//   KN_Buffer_Run(kind, call, [](KN_BufferOperation& op) {
//     KN_Buffer_Load              the input into a cache, measured by a visitor
//     KN_Buffer_Fit_Graph
//     KN_Buffer_Run_Zones         or a loop of its own; the buffers collect in a second cache
//     KN_Buffer_Add_All, KN_Buffer_Dissolve_All, or a last run into KN_Buffer_Add
//   });
//
// The caches lie in slot 1; all work on features takes place in other slots. Failures are thrown.

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "buffer/angularity.h"
#include "buffer/parameters.h"
#include "buffer/zones.h"
#include "operations/frame.h"
#include "ovproc/base/geodesic.h"
#include "request/feature_cache.h"
#include "writers/buffer.h"

constexpr int32_t kBufferCacheSlot = 1;

// What an operation does not take stays KN_OPTION_DEFAULT.
struct KN_BufferOptions {
  KN_OPTION planarity = KN_OPTION_DEFAULT, parts = KN_OPTION_DEFAULT;
  KN_OPTION integrate = KN_OPTION_DEFAULT, overlay = KN_OPTION_DEFAULT;
  KN_OPTION side = KN_OPTION_DEFAULT, end = KN_OPTION_DEFAULT;

  bool planar() const { return planarity == KN_OPTION_PLANAR; }
  bool multi_part() const { return parts == KN_OPTION_PARTS_MULTI; }
  bool one_sided() const { return side != KN_OPTION_SIDE_FULL; }
  bool flat() const { return end == KN_OPTION_END_FLAT; }

  std::string log_lines() const;  // of planarity, parts and integration
};

// Without defaults, except that of the integration. Throws KN_STATUS_SIDE, KN_STATUS_END,
// KN_STATUS_PLANARITY, KN_STATUS_PARTS, KN_STATUS_INTEGRATE and KN_STATUS_OVERLAY_TYPE, in that
// order.
KN_BufferOptions KN_Buffer_Choose_Options(KN_BufferOptions given);

// The area of interest; null also for one with a side of the empty extent.
const KN_Mbr* KN_Buffer_Choose_Area(const KN_Mbr* given);

// A stand-in for a class that says it is of areas. It serves in the engine, and reaches the host
// as the class itself; it is never closed.
KN_Class KN_Buffer_As_Areas(KN_Class cls);

// What the geodesic entries are given besides.
struct KN_BufferEllipsoid {
  double axis, flattening, meridian;
};

// The globe of a geodesic call, and none for another. Throws KN_STATUS_OUTSIDE_SPAN unless the area
// of interest lies in its span, then OV_GEODESIC_FLATTENING and OV_GEODESIC_AXIS.
std::optional<OvGlobe> KN_Buffer_Choose_Globe(const std::optional<KN_BufferEllipsoid>& ellipsoid,
                                              const KN_Mbr* area);

// The host's arguments.
struct KN_BufferCall {
  const KN_Mbr* area;
  KN_Class *input, *output;
  KN_BufferValues values;
  KN_BufferOptions options;
  std::optional<KN_BufferEllipsoid> ellipsoid{};
};

struct KN_BufferKind {
  const char* name;
  KN_FTYPE input;
  bool quiet = false;  // logs nothing between its banner and its feature counts
};

// What the input is like, as far as the passes over areas ask.
struct KN_BufferProfile {
  bool all_positive = true, uniform = true;  // the distances
  bool many_rings = false;                   // in one area (holes.h)
  double segment_ratio = 0;                  // the mean length of a segment over the distance
  double angularity = KN_NO_ANGULARITY;
  KN_BufferAngleStats angles{};  // from which that comes
};

struct KN_BufferOperation {
  KN_BufferOperation(const KN_BufferCall& call, const KN_BufferOptions& chosen);

  KN_Class &input, &output;
  KN_Graph& graph;  // of the input; all runs are made on its grid
  KN_Context& context;
  const KN_Mbr* const area;                           // may be null
  const OvGlobe* const globe = context.buffer.globe;  // null in the plane
  KN_BufferValues values;
  KN_BufferOptions options;  // as chosen
  const bool to_lines;       // the output is a class of lines
  const bool host_transforms;

  // The output class as if it were of areas and in that graph: buffers are areas until they leave.
  KN_Class areas;
  const KN_FeatureClass source;  // of the input's features
  const KN_FeatureClass staged;  // of outlines and buffers in working images

  // The host's features, which stay to the end; the same in flat pieces, where a geodesic buffer
  // needs them so; what the current zone buffers, where that is neither; and the buffers so far.
  knfeaturecache loaded;
  std::unique_ptr<knfeaturecache> cut, previous, buffers;
  const KN_BufferTarget target;
  KN_FidAliasSet ids;

  KN_Mbr data_extent = KN_EMPTY_MBR;                     // of the loaded features
  double reach = 0;                                      // the largest distance, without its sign
  double least_chord_height = kMostGeodesicChordHeight;  // of the features, with a globe
  KN_BufferProfile profile;
  int32_t tracks = 0;  // that draw stretches; 0: the caller's thread does, in its own context

  knfeaturecache& inputs() { return cut ? *cut : loaded; }
  knfeaturecache& zone_input() { return previous ? *previous : inputs(); }
};

// Checks the globe, the classes (the input's kind, KN_STATUS_BUFFER_OUTPUT) and the options, takes
// the context, opens the buffer log and lets `work` do the rest. Then integrates the output, if
// that was asked for and there was input. Closes no class. On every way out the context is as it
// was, but for its counters and its fast start, and the graph's extent covers what it covered
// before, the input and the buffers.
KN_Status KN_Buffer_Run(const KN_BufferKind& kind, const KN_BufferCall& call,
                        const std::function<void(KN_BufferOperation& op)>& work);

// Reads the input into the cache, and shows each feature that has vertices to the visitor. False
// when there is none such. Throws OV_GEODESIC_OUTSIDE for one outside the span of a globe.
bool KN_Buffer_Load(KN_BufferOperation& op, const std::function<void(const KN_Feature&)>& visit);

// What runs over a graph's data take for its tolerance, which their grid may not allow.
double KN_Buffer_Tolerance(const KN_Graph& graph);

// How far outlines may pass their distance in this graph, since every zone rounds.
double KN_Buffer_Margin(const KN_Graph& graph);

// Makes the data's extent, grown by the reach and a margin, the graph's, and fits the origin. With
// a globe that extent is the span for as long as the buffer runs.
void KN_Buffer_Fit_Graph(KN_BufferOperation& op, double margin);

// An empty cache for areas in slot 1.
std::unique_ptr<knfeaturecache> KN_Buffer_New_Cache(KN_BufferOperation& op);

// Frees the records of a cache that is no longer needed; slot 1 would keep them until the end.
void KN_Buffer_Discard(knfeaturecache& cache);

// Gives each feature of a cache to `use`; the cache's read position is its own meanwhile.
template <class Use>
void KN_Buffer_Each_Feature(knfeaturecache& cache, Use&& use) {
  knfeaturecache_Finish(cache);
  while (KN_Feature* feature = knfeaturecache_Next_Feature(cache)) use(*feature);
  knfeaturecache_Release_Feature(cache);
}

// ---- Zones

// One try at a zone, and what it finds out.
struct KN_BufferPass {
  KN_BufferZone zone;
  bool only_grows = false;           // distances count without their sign
  bool direct = false;               // the buffers come from one dissolve, and need no other
  double least_tolerance = DBL_MAX;  // of its features
  bool is_retry = false;             // the feature at hand has failed before: no short ways
};

// Runs the pass for every zone: it reads op.zone_input(), adds to op.buffers and enters each buffer
// in op.ids.current. When it throws one of the codes, and not as the host's answer, all it has made
// is dropped and the zone is halved, up to 16 times. The caller has announced a progress sequence
// for each zone. Answers the last pass, with the least tolerance of the last that had features.
KN_BufferPass KN_Buffer_Run_Zones(KN_BufferOperation& op, KN_BufferZoneList& zones,
                                  std::span<const int32_t> halving_codes,
                                  const std::function<void(KN_BufferPass& pass)>& run_pass);

// ---- Output

// Hands a feature to the host under its identifier; an area becomes a line for a class of lines.
void KN_Buffer_Add(KN_BufferOperation& op, KN_Feature& feature);

// All buffers as they are.
void KN_Buffer_Add_All(KN_BufferOperation& op);

// All buffers dissolved into each other, tile by tile and without steps for the host.
void KN_Buffer_Dissolve_All(KN_BufferOperation& op, double tolerance);

// The same for the next zone: a feature for each polygon takes the place of the buffers.
void KN_Buffer_Dissolve_Zone(KN_BufferOperation& op, double tolerance);

// The union of areas, each polygon by itself. The host gets the steps of the tiles only if asked.
// Below 0 the tolerance is the graph's.
std::unique_ptr<knfeaturecache> KN_Buffer_Unite(KN_BufferOperation& op, knfeaturecache& areas,
                                                double tolerance, bool shows_steps = false);
