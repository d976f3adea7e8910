#pragma once

// How far the angles of areas are from right ones. Those of buildings are near, and such outlines
// are buffered in other zones than rough ones.

#include <cstdint>

constexpr double KN_NO_ANGULARITY = -1;

// The angles at the vertices of polygons, in degrees: 180 where a ring runs straight on, 0 where it
// turns back.
struct KN_BufferAngleStats {
  int64_t count = 0;
  double sum = 0, squares = 0;

  double angularity() const;  // how far their mean lies from 90, or KN_NO_ANGULARITY
};

void KN_Buffer_Sample_Angles(KN_BufferAngleStats& angles, const int32_t* shape);

// Whether the angles are about right ones.
bool KN_Buffer_Is_Angular(double angularity);
