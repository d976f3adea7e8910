/*
 * Decides whether two edges cross, come near or stay apart, and boxes the ground that they share.
 * KN_Edges_Meet first holds each edge against the other's line, and measures distances only when
 * that leaves the result open. KN_Edges_Common_Ground works without asking for that result.
 */
#include "relate/close_edges.h"

#include <cmath>

namespace {

// Where the ends of `other` lie: 1 both on one side of the edge's line, -1 on either side, in both
// cases further off than the margin; else 0.
int32_t sides(const KN_Edge& edge, const KN_Edge& other, double margin) {
  // side_of() is compared with the margin times the length. With length 10 and margin 0.1 the
  // limit is 1: values 5 and -3 give -1, 5 and 0.5 give 0.
  const double limit = margin * edge.length();
  const double a = edge.side_of(other.from), b = edge.side_of(other.to);
  if (!(std::abs(a) > limit && std::abs(b) > limit)) return 0;
  return (a > 0) == (b > 0) ? 1 : -1;
}

bool divides(const KN_Edge& edge, const KN_Edge& other) {
  return (edge.side_of(other.from) > 0) != (edge.side_of(other.to) > 0);
}

}  // namespace

KN_Meeting KN_Edges_Meet(const KN_Edge& a, const KN_Edge& b, double margin) {
  const int32_t of_b = sides(a, b, margin);
  if (of_b > 0) return KN_Meeting::apart;
  const int32_t of_a = sides(b, a, margin);
  if (of_a > 0) return KN_Meeting::apart;
  if (of_a < 0 && of_b < 0) return KN_Meeting::crossing;
  // Here some end is too close to a line to call. divides() ignores the margin, to catch edges
  // that cross all the same.
  const bool is_near = a.comes_near(b.from, margin) || a.comes_near(b.to, margin) ||
                       b.comes_near(a.from, margin) || b.comes_near(a.to, margin) ||
                       (divides(a, b) && divides(b, a));
  return is_near ? KN_Meeting::near : KN_Meeting::apart;
}

KN_Mbr KN_Edges_Common_Ground(const KN_Edge& a, const KN_Edge& b, double margin) {
  const double limit = margin * b.length(), start = b.side_of(a.from);
  const double change = b.side_of(a.to) - start;
  double first = 0, last = 1;
  if (change != 0) {
    // The shares of `a` at which it meets the borders of the strip around the line of `b`. With
    // limit 1, start 5 and change -10 they are 0.4 and 0.6. The braces make minmax return values,
    // not references to temporaries.
    const auto [low, high] = std::minmax({(-limit - start) / change, (limit - start) / change});
    first = std::clamp(low, 0.0, 1.0);
    last = std::clamp(high, 0.0, 1.0);
  }
  const auto at = [&](double share) {
    return KN_ShapeVertex{a.from.x + share * a.dx(), a.from.y + share * a.dy()};
  };
  // The strip has no ends, so the box of `b` cuts it off.
  return KN_Mbr_Intersection(KN_Mbr_Widened(KN_Mbr_Around(at(first), at(last)), margin),
                             KN_Mbr_Widened(b.box(), margin));
}
