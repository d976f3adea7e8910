/*
 * Judges whether two clusters can become one, and where, without changing either. Both rules
 * derive a place from ranks and centres and test it against the members of both clusters; if no
 * place passes, an empty decision tells the caller to leave them. The second rule also keeps
 * places inside the grid's extent and, for unequal ranks, tries a push and then the middle. The
 * caller must keep reach and the member rings up to date, as the tests rest on them.
 */
#include "ovproc/crack/cluster_decision.h"

#include <cmath>

#include "ovproc/base/coord_pair.h"

namespace {

struct Place {
  double x, y;
  bool operator==(const Place&) const = default;
};

Place centre(const OvCluster& cluster) {
  return {cluster.x, cluster.y};
}

Place between(const Place& a, double share_a, const Place& b, double share_b) {
  return {share_a * a.x + share_b * b.x, share_a * a.y + share_b * b.y};
}

// Whether all members lie within the tolerance of a place. The reach settles most cases; where it
// leaves a doubt, the members are asked.
bool is_within(const OvCluster& cluster, const Place& place, double tolerance) {
  // The margin keeps rounding errors in the shift and the reach from passing a member just
  // outside. With tolerance 10, reach 4 and shift 5 pass at once, while shift 7 gives 11 and sends
  // the test to the members.
  constexpr double kWithoutDoubt = 1 - 1e-9;
  const double shift = std::sqrt(ov_squared_distance(centre(cluster), place));
  if (shift + cluster.reach <= tolerance * kWithoutDoubt) return true;
  const OvVertex* member = cluster.member;
  do {
    const Place at{static_cast<double>(member->at.x), static_cast<double>(member->at.y)};
    if (ov_squared_distance(at, place) > tolerance * tolerance) return false;
    member = member->cluster;
  } while (member != cluster.member);
  return true;
}

bool is_in_extent(const OvWorkArea& work, const Place& place) {
  const OvCoordXY& xy = work.frame.mapping.xy;
  // Tested after rounding, because the final vertex will lie at the rounded centre.
  const OvPoint at{ov_round(place.x), ov_round(place.y)};
  return at.x >= xy.grid_xmin && at.x <= xy.grid_xmax && at.y >= xy.grid_ymin &&
         at.y <= xy.grid_ymax;
}

// Where a repelled cluster goes: away from the other one, past the reach of any merge.
Place pushed_from(const Place& fixed, const Place& middle, double tolerance) {
  // The two places must differ, or this divides by zero. For tolerance 10, fixed at x = 0 and
  // middle at 6, the stretch is 21 / 6 and the result 21, just beyond the search range of 20.
  const double half_way = std::sqrt(ov_squared_distance(fixed, middle));
  const double stretch = (2 * tolerance + 1) / half_way;
  return {fixed.x + stretch * (middle.x - fixed.x), fixed.y + stretch * (middle.y - fixed.y)};
}

OvClusterDecision decision(OvClusterDecision::Action action, const Place& place, double weight,
                           uint8_t rank) {
  return {.action = action, .x = place.x, .y = place.y, .weight = weight, .rank = rank};
}

}  // namespace

OvClusterDecision ov_cluster_decide_merge(const OvWorkArea& work, const OvCluster& top,
                                          const OvCluster& near) {
  const double tolerance = work.params->cluster_tolerance;
  const OvCluster& leading = near.rank > top.rank ? near : top;
  Place place = centre(leading);
  double weight = leading.weight;
  if (top.rank == near.rank) {
    weight = top.weight + near.weight;
    // Equal centres skip the mean, whose rounding could shift them. Otherwise weights 3 and 1 at x
    // = 0 and 8 meet at 2; without any weight the halves avoid a division by zero.
    if (place != centre(near)) {
      place = weight > 0 ? between(place, top.weight / weight, centre(near), near.weight / weight)
                         : between(place, 0.5, centre(near), 0.5);
    }
  }
  if (!is_within(top, place, tolerance) || !is_within(near, place, tolerance)) return {};
  return decision(OvClusterDecision::merge, place, weight, leading.rank);
}

OvClusterDecision ov_cluster_decide_repel(const OvWorkArea& work, const OvCluster& top,
                                          const OvCluster& near) {
  const double tolerance = work.params->cluster_tolerance;
  const auto fits = [&](const OvCluster& cluster, const Place& place) {
    return is_in_extent(work, place) && is_within(cluster, place, tolerance);
  };
  const auto meet = [&](const Place& place) { return fits(top, place) && fits(near, place); };

  const Place middle = between(centre(top), 0.5, centre(near), 0.5);
  const bool top_leads = top.rank > near.rank;
  const OvCluster& leading = top_leads ? top : near;
  const OvCluster& yielding = top_leads ? near : top;
  const Place place = top.rank == near.rank ? middle : centre(leading);
  // The weight can be 0, as this rule never reads it and settling sums the weights of the members.
  if (meet(place)) return decision(OvClusterDecision::merge, place, 0, leading.rank);
  if (top.rank == near.rank) return {};

  if (!is_in_extent(work, middle) ||
      ov_squared_distance(centre(top), middle) > tolerance * tolerance ||
      ov_squared_distance(centre(near), middle) > tolerance * tolerance) {
    return {};
  }
  // With tolerance 10, a leading centre at 0 and a single yielding vertex at 12, the push goes to
  // 21, 9 from the vertex, and fits. Had it been pushed before, both would meet at 6.
  if (centre(leading) != middle && !yielding.repelled) {
    const Place away = pushed_from(centre(leading), middle, tolerance);
    const auto action = top_leads ? OvClusterDecision::repel_near : OvClusterDecision::repel_top;
    if (fits(yielding, away)) return decision(action, away, 0, yielding.rank);
  }
  if (meet(middle)) return decision(OvClusterDecision::merge, middle, 0, leading.rank);
  return {};
}
