/*
 * Finds the places where one segment, the target, has to be cut because of another. Each end of
 * the other is tried as a touch on the target, then as a near end, then for a foot beside it; a
 * crossing comes last, since it may give way to what the ends have found. The findings add up over
 * the calls, and the crossing's state carries the decision from one segment's turn to the other's.
 */
#include "ovproc/crack/split_points.h"

#include <algorithm>
#include <cmath>

#include "ovproc/crack/crossing.h"
#include "runtime/coord_conversion.h"

namespace {

struct Vector {
  double x, y;
};

Vector between(const OvPoint& from, const OvPoint& to) {
  return {static_cast<double>(to.x - from.x), static_cast<double>(to.y - from.y)};
}

double dot(const Vector& a, const Vector& b) {
  return a.x * b.x + a.y * b.y;
}

double squared_distance(const OvPoint& a, const OvPoint& b) {
  const Vector d = between(a, b);
  return dot(d, d);
}

void insert_sorted(const OvCrackSegment& target, OvSplitList& list, const OvSplitPoint& point) {
  const bool to_the_right = target.p2.x > target.p1.x;
  const auto comes_before = [=](const OvPoint& a, const OvPoint& b) {
    return a.y != b.y ? a.y < b.y : to_the_right ? a.x < b.x : a.x > b.x;
  };
  int32_t at = 0;
  while (at < list.count && comes_before(list.points[at].at, point.at)) ++at;
  // A second point at the same place is dropped, and the first keeps its serial, weight and rank.
  // The list has no check for room: two ends give at most one point each and the crossing one
  // more, which makes the three of kRoom.
  if (at < list.count && list.points[at].at == point.at) return;
  std::copy_backward(list.points + at, list.points + list.count, list.points + list.count + 1);
  list.points[at] = point;
  ++list.count;
}

// Both pieces bring the weight to their common vertex: each gives half.
void add_point(int32_t& last_serial, const OvCrackSegment& target, OvSplitList& list,
               const OvPoint& at, double fraction, uint32_t rank) {
  // Weights 4 and 8 at a fraction of 0.25 give 5, of which 2.5 is stored.
  const double weight = (1 - fraction) * target.weight1 + fraction * target.weight2;
  const int32_t serial = target.serial1 != 0 ? --last_serial : 0;
  insert_sorted(target, list, {at, serial, weight * 0.5, fraction, rank});
}

// Whether two points lie within the tolerance of each other. Closer still, clustering will move
// them.
bool are_near(OvCrackFindings& findings, const OvPoint& a, const OvPoint& b) {
  const double square = findings.tolerance * findings.tolerance;
  const double distance = squared_distance(a, b);
  if (distance > square) return false;
  // Half the square: with a tolerance of 10, points up to 10 apart are near, but only those closer
  // than about 7.07 count as unstable.
  if (distance < square / 2) ++findings.unstable;
  return true;
}

bool meets_end(OvCrackFindings& findings, const OvPoint& p, const OvCrackSegment& target) {
  // Equality has to be asked before nearness. A common end has distance 0, which are_near would
  // count as unstable, and segments that merely share an end would then never pass
  // ov_crack_stay_apart.
  return p == target.p1 || are_near(findings, p, target.p1) || p == target.p2 ||
         are_near(findings, p, target.p2);
}

double length_of(OvCrackSegment& segment) {
  if (segment.length < 0) segment.length = std::sqrt(squared_distance(segment.p1, segment.p2));
  return segment.length;
}

// An end on the target cuts it however near its ends: vertices that near need not merge, and the
// segments would stay on each other. Equal products round alike, so that no such end is missed.
bool add_touch(int32_t& last_serial, OvCrackFindings& findings, OvCrackSegment& target,
               const OvPoint& end, OvSplitList& list) {
  const Vector along = between(target.p1, target.p2), to_end = between(target.p1, end);
  if (to_end.x * along.y != to_end.y * along.x) return false;
  const double square = dot(along, along), product = dot(to_end, along);
  // Only places strictly between the ends pass. This also turns away a target without length,
  // whose square of 0 would be divided by below.
  if (product <= 0 || product >= square) return false;
  ++findings.feet;
  ++findings.unstable;
  add_point(last_serial, target, list, end, product / square, target.rank);
  return true;
}

// Cuts the target at the foot of an end that lies beside it; answers whether it does.
bool add_foot(int32_t& last_serial, OvCrackFindings& findings, OvCrackSegment& target,
              const OvPoint& end, OvSplitList& list) {
  const Vector along = between(target.p1, target.p2), to_end = between(target.p1, end);
  // Most ends lie far off; rounding takes a foot less than 2 units from the line.
  const double square = dot(along, along), product = dot(to_end, along);
  // The area is the distance from the line times the target's length, so comparing squares needs
  // no root. For a target from 0,0 to 100,0, an end at 30,5 and a tolerance of 10, 500 squared is
  // less than 12 squared times 10000; the foot is 30,0 at a fraction of 0.3.
  const double area = to_end.x * along.y - to_end.y * along.x, reach = findings.tolerance + 2;
  if (product <= 0 || product >= square || area * area > reach * reach * square) return false;
  const double length = length_of(target);
  const Vector unit{along.x / length, along.y / length};
  const double s = dot(to_end, unit);
  const OvPoint foot{ov_round(static_cast<double>(target.p1.x) + s * unit.x),
                     ov_round(static_cast<double>(target.p1.y) + s * unit.y)};
  if (!are_near(findings, end, foot)) return false;
  ++findings.feet;
  add_point(last_serial, target, list, foot, s / length, target.rank);
  return true;
}

}  // namespace

OvSplitList ov_crack_split_points(int32_t& last_serial, OvCrackFindings& findings,
                                  OvCrackSegment& target, const OvCrackSegment& other,
                                  OvCrossingPoint& crossing) {
  OvSplitList list;
  bool ends_clear = true;
  for (const OvPoint& end : {other.p1, other.p2}) {
    if (add_touch(last_serial, findings, target, end, list)) {
      ends_clear = false;
    } else if (!findings.only_crossings) {
      // An end near one of the target's ends gets no foot, since a cut there would only add
      // another vertex close by.
      if (meets_end(findings, end, target) || add_foot(last_serial, findings, target, end, list))
        ends_clear = false;
    }
  }
  if (crossing.state == OvCrossing::none) return list;

  ++findings.crossings;
  ++findings.unstable;
  // The caller's state is changed, so that the other segment's turn with the same crossing follows
  // suit: none makes it return early, and cut makes it cut even if ends lie near.
  if (crossing.state == OvCrossing::may_wait && !ends_clear) {
    crossing.state = OvCrossing::none;
    return list;
  }
  crossing.state = OvCrossing::cut;
  const double length = length_of(target);
  const double s = dot(between(target.p1, crossing.at), between(target.p1, target.p2)) / length;
  // The higher rank of the two is the same whichever segment is the target.
  add_point(last_serial, target, list, crossing.at, s / length, std::max(target.rank, other.rank));
  return list;
}

bool ov_crack_collapses(const OvCrackSegment& segment, double tolerance) {
  const double square = squared_distance(segment.p1, segment.p2);
  return square > 0 && square < tolerance * tolerance / 2;
}

bool ov_crack_stay_apart(OvCrackSegment& a, OvCrackSegment& b, double tolerance) {
  if (ov_crack_cross(a, b, tolerance)) return false;
  int32_t serial = 0;  // for cuts that are not made
  OvCrackFindings findings{.tolerance = tolerance};
  OvCrossingPoint none{OvCrossing::none, {}};
  // Each segment is tried as the target, as ends of either may lie near the other. The unstable
  // count is read last, for it also holds ends that are close enough to merge but cut nothing.
  return ov_crack_split_points(serial, findings, a, b, none).count == 0 &&
         ov_crack_split_points(serial, findings, b, a, none).count == 0 && findings.unstable == 0;
}
