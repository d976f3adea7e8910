// Clusters hang in buckets by the square of the plane that holds their centre. The squares follow
// the range of the search, not the cells of the grid, which may hold thousands of vertices. A
// search goes outwards from its own square, in rings, and ends when nothing nearer can follow.
// Squares that fall on one bucket are told apart by the distance.
//
// Where many lines meet, thousands of clusters lie at one point. Those of one rank form a pile
// there, and only the newest of them, which is the one that a search prefers, hangs in the bucket.

#include "ovproc/crack/cluster_field.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <utility>

OvClusterField::OvClusterField(OvWorkArea& work, double range,
                               const std::vector<OvVertex*>& vertices)
    : work_(work),
      range_(range),
      stripe_shift_(std::bit_width(static_cast<uint64_t>(2 * range))),  // searches meet 4 squares
      hash_shift_(63 - std::bit_width(vertices.size())),
      counted_bytes_(static_cast<double>(sizeof(Turn) * vertices.size() +
                                         (sizeof(OvCluster*) << (64 - hash_shift_)))) {
  KN_RunMemory_Count(work.pools, counted_bytes_);
  buckets_.resize(std::size_t{1} << (64 - hash_shift_));
  refine_squares(vertices);
  turns_.reserve(vertices.size());
  work.pools[OV_POOL_CLUSTER].record_size = sizeof(OvCluster);
  for (OvVertex* vertex : vertices) {
    OvCluster* cluster = ov_take<OvCluster>(work.pools, OV_POOL_CLUSTER);
    *cluster = {};
    cluster->weight = vertex->weight;
    cluster->member = vertex;
    cluster->rank = vertex->rank;
    insert(*cluster, static_cast<double>(vertex->at.x), static_cast<double>(vertex->at.y));
    turns_.push_back({cluster->order, cluster});
  }
  std::sort(turns_.begin(), turns_.end(), [](const Turn& a, const Turn& b) { return b > a; });
}

OvClusterField::~OvClusterField() {
  work_.pools.memory.freed += counted_bytes_;
}

OvCluster* OvClusterField::first() {
  while (turn_ < turns_.size() && turns_[turn_].is_over()) ++turn_;
  while (!later_turns_.empty() && later_turns_.top().is_over()) later_turns_.pop();
  if (turn_ == turns_.size()) return later_turns_.empty() ? nullptr : later_turns_.top().cluster;
  const Turn& turn = turns_[turn_];
  return later_turns_.empty() || later_turns_.top() > turn ? turn.cluster
                                                           : later_turns_.top().cluster;
}

// Where the range holds very many vertices, smaller squares make up for the greater number of them
// that a search may have to look into.
void OvClusterField::refine_squares(const std::vector<OvVertex*>& vertices) {
  std::vector<int32_t> counts(buckets_.size());
  double pairs = 0;
  const OvVertex* last = nullptr;
  for (const OvVertex* vertex : vertices) {
    KN_RecordPool_Count(work_.pools);
    if (last && last->at == vertex->at) continue;
    last = vertex;
    pairs += counts[bucket(vertex->at.x >> stripe_shift_, vertex->at.y >> stripe_shift_)]++;
  }
  double neighbours = 2 * pairs / static_cast<double>(vertices.size() + 1);
  for (double squares = 4; neighbours > squares && stripe_shift_ > 0; squares *= 4) {
    neighbours /= 4;
    --stripe_shift_;
  }
}

OvCluster* OvClusterField::nearest(const OvCluster& cluster) const {
  const int64_t column = stripe(cluster.x), row = stripe(cluster.y);
  const int64_t first_column = stripe(cluster.x - range_), last_column = stripe(cluster.x + range_);
  const int64_t first_row = stripe(cluster.y - range_), last_row = stripe(cluster.y + range_);
  Nearest nearest{.distance = range_ * range_};
  for (int64_t ring = 0;; ++ring) {
    const int64_t end = std::min(row + ring, last_row);
    for (int64_t r = std::max(row - ring, first_row); r <= end; ++r) {
      const bool whole = r == row - ring || r == row + ring;
      for (int64_t c = column - ring; c <= column + ring; c += whole ? 1 : 2 * ring) {
        if (c < first_column || c > last_column) continue;
        if (search(buckets_[bucket(c, r)], cluster, nearest)) return nearest.cluster;
      }
    }
    const double beyond = distance_beyond(cluster, column, row, ring);
    if (beyond > 0 && beyond * beyond > nearest.distance) return nearest.cluster;
  }
}

// Answers true when no nearer one can follow.
bool OvClusterField::search(OvCluster* top, const OvCluster& cluster, Nearest& nearest) {
  for (; top; top = top->next) {
    OvCluster* other = top == &cluster ? top->below : top;
    if (!other) continue;
    const double dx = other->x - cluster.x, dy = other->y - cluster.y;
    const double distance = dx * dx + dy * dy;
    if (distance > nearest.distance) continue;
    const int32_t rank_gap = std::abs(other->rank - cluster.rank);
    if (nearest.cluster && distance == nearest.distance &&
        (rank_gap > nearest.rank_gap ||
         (rank_gap == nearest.rank_gap && other->order > nearest.cluster->order))) {
      continue;
    }
    nearest = {other, distance, rank_gap};
    if (distance == 0 && rank_gap == 0) return true;
  }
  return false;
}

// How far what lies outside a ring of squares is away at least.
double OvClusterField::distance_beyond(const OvCluster& cluster, int64_t column, int64_t row,
                                       int64_t ring) const {
  const auto to_border = [&](double coordinate, int64_t stripe) {
    const double low = static_cast<double>((stripe - ring) << stripe_shift_);
    const double high = static_cast<double>((stripe + ring + 1) << stripe_shift_);
    return std::min(coordinate - low, high - coordinate);
  };
  constexpr double kCutOff = 1;  // stripes go by the whole part of coordinates
  return std::min(to_border(cluster.x, column), to_border(cluster.y, row)) - kCutOff;
}

void OvClusterField::remove(OvCluster& cluster) {
  cluster.order = 0;
  OvCluster* heir = cluster.below ? cluster.below : cluster.next;
  *cluster.link = heir;
  if (heir) heir->link = cluster.link;
  if (!cluster.below || !cluster.next) return;
  heir->next = cluster.next;
  heir->next->link = &heir->next;
}

void OvClusterField::put_back(OvCluster& cluster, double x, double y) {
  insert(cluster, x, y);
  later_turns_.push({cluster.order, &cluster});
}

void OvClusterField::insert(OvCluster& cluster, double x, double y) {
  cluster.x = x;
  cluster.y = y;
  const OvCell cell = ov_ugrid_cell(work_.grid, {ov_round(x), ov_round(y)});
  const uint64_t place = uint64_t{cell.row} << 16 | cell.column;
  cluster.order = place << 32 | (UINT32_MAX - ++made_);

  OvCluster** link = &buckets_[bucket(stripe(x), stripe(y))];
  const auto is_alike = [&](const OvCluster& top) {
    return top.x == x && top.y == y && top.rank == cluster.rank;
  };
  while (*link && !is_alike(**link)) link = &(*link)->next;
  cluster.link = link;
  cluster.below = std::exchange(*link, &cluster);
  cluster.next = cluster.below ? std::exchange(cluster.below->next, nullptr) : nullptr;
  if (cluster.below) cluster.below->link = &cluster.below;
  if (cluster.next) cluster.next->link = &cluster.next;
}

int64_t OvClusterField::stripe(double coordinate) const {
  return static_cast<int64_t>(coordinate) >> stripe_shift_;
}

std::size_t OvClusterField::bucket(int64_t column, int64_t row) const {
  const uint64_t square = static_cast<uint64_t>(row) * 0x9E3779B97F4A7C15 + column;
  return square * 0xD6E8FEB86659FD93 >> hash_shift_;
}
