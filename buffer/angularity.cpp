/*
 * Measures how far the corners of polygons are from right angles on average. Sampling adds each
 * corner's angle to running totals, which can span several shapes; their mean's distance from 90
 * degrees is then tested against a limit.
 */
#include "buffer/angularity.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "buffer/rings.h"

namespace {

constexpr double kRightAngle = 90;
constexpr double kAngular = 4;             // degrees
constexpr std::size_t kFewestCorners = 4;  // of a ring, with the first again at the end

double angle_at(const OvCoord& before, const OvCoord& at, const OvCoord& after) {
  const double ax = before.x - at.x, ay = before.y - at.y;
  const double bx = after.x - at.x, by = after.y - at.y;
  // The absolute value drops the direction of the turn, so the angle lies between 0 and pi.
  const double radians = std::atan2(std::abs(ax * by - ay * bx), ax * bx + ay * by);
  return radians * 2 * kRightAngle / std::numbers::pi;
}

}  // namespace

double KN_BufferAngleStats::angularity() const {
  // A triangle gives |180 / 3 - 90| = 30, a square 0.
  return count ? std::abs(sum / static_cast<double>(count) - kRightAngle) : KN_NO_ANGULARITY;
}

void KN_Buffer_Sample_Angles(KN_BufferAngleStats& angles, const int32_t* shape) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape);
  if (layout.kind != KN_SHAPE_POLYGON) return;
  for (int32_t part = 0; part < layout.parts; ++part) {
    KN_Ring corners = KN_Ring_Of(shape, layout, part);
    corners.erase(std::ranges::unique(corners).begin(), corners.end());
    if (corners.size() < kFewestCorners) continue;
    // A B C D A becomes A B C D A B, so the loop visits B, C, D and A once each.
    corners.push_back(corners[1]);
    for (std::size_t i = 1; i + 1 < corners.size(); ++i) {
      const double angle = angle_at(corners[i - 1], corners[i], corners[i + 1]);
      ++angles.count;
      angles.sum += angle;
      angles.squares += angle * angle;
    }
  }
}

bool KN_Buffer_Is_Angular(double angularity) {
  // Negative values fail, and so does exactly 4.
  return angularity >= 0 && angularity < kAngular;
}
