#pragma once

// Short segments buffered by a long distance give outlines that cross themselves without end. The
// distance is therefore covered in zones: each buffers the result of the one before, which is
// smoother, by its share. A zone that fails is cut in two and done again.

#include <deque>

#include "glenvor/records.h"

struct KN_BufferZone {
  double start, ratio;  // fractions of the distance
  double tolerance_factor = 1;
  int32_t level = 0;     // one more than its parent's in a first half, else 0
  int32_t halvings = 0;  // that have led to it
  bool last = false;     // set when it is taken

  bool first() const { return start == 0; }
};

struct KN_BufferZoneList {
  std::deque<KN_BufferZone> waiting;  // in order
  int32_t count = 0;                  // of all that were ever added
  int32_t subdivisions = 0;
  double distance = 0;  // for the log
  bool quiet = false;   // zones are not logged
};

// The ratio of the mean length of segments to the distance above which they count as long.
constexpr double kLongSegments = 0.8;

// 1 to 80 equal zones: more, the smaller that ratio is, unless `no_split`; and two for angular
// input (angularity.h) whose segments are not long.
KN_BufferZoneList KN_BufferZones_Init(double segment_ratio, bool no_split, double distance,
                                      double angularity);

// 1 to 5 equal zones by the same ratio. Of four or five, for input of very many segments, the first
// is halved down to 10 km and the next ones down to 100 km.
KN_BufferZoneList KN_BufferZones_Init_Geodesic(double segment_ratio, bool no_split, double distance,
                                               int64_t segments);

// Appends a zone of the first filling.
void KN_BufferZones_Add(KN_BufferZoneList& zones, const KN_BufferZone& zone);

// Takes the next zone off the list; false when there is none.
bool KN_BufferZones_Next(KN_BufferZoneList& zones, KN_BufferZone& zone);

// Puts the halves of the zone that was taken last in front of the others.
void KN_BufferZones_Subdivide(KN_BufferZoneList& zones, const KN_BufferZone& zone,
                              bool raises_level = true);
