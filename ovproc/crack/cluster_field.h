#pragma once

// The open clusters of a pass: found by place, and taken up in a fixed order.

#include <cstdint>
#include <queue>
#include <vector>

#include "ovproc/base/work_area.h"

// Vertices that are to meet at one point. It starts as a single vertex.
struct OvCluster {
  double x, y;       // centre
  double weight;     // of the members of the highest rank
  double reach;      // no member lies farther from the centre
  uint64_t order;    // clusters are taken up in ascending order; 0 once out of the field
  OvVertex* member;  // one of the ring that the members form through their cluster links
  OvCluster* next;   // in the field's bucket
  OvCluster* below;  // the next older one of its rank at its centre, which is not in the bucket
  OvCluster** link;  // what points to this cluster
  uint8_t rank;
  bool on_stack;
  bool repelled;  // has been pushed away, which happens once
};

// Clusters come from pool OV_POOL_CLUSTER and stay in memory until that is released. The order goes
// by the cells of the grid, row by row, and in a cell from the newest cluster to the oldest.
class OvClusterField {
 public:
  // One cluster for each vertex. No two clusters farther apart than the range affect each other.
  OvClusterField(OvWorkArea& work, double range, const std::vector<OvVertex*>& vertices);
  ~OvClusterField();
  OvClusterField(const OvClusterField&) = delete;
  OvClusterField& operator=(const OvClusterField&) = delete;

  // The first cluster in the field; null when it is empty.
  OvCluster* first();

  // The nearest other cluster within the range, or null. Among equally near ones the rank that
  // differs least decides, then the order.
  OvCluster* nearest(const OvCluster& cluster) const;

  void remove(OvCluster& cluster);

  // Puts a removed cluster back as the newest one, at a new centre. Its rank is to be set before.
  void put_back(OvCluster& cluster, double x, double y);

 private:
  struct Turn {
    uint64_t order;
    OvCluster* cluster;
    bool is_over() const { return cluster->order != order; }
    bool operator>(const Turn& other) const { return order > other.order; }
  };

  struct Nearest {
    OvCluster* cluster = nullptr;
    double distance;  // squared
    int32_t rank_gap = 0;
  };

  void refine_squares(const std::vector<OvVertex*>& vertices);
  static bool search(OvCluster* top, const OvCluster& cluster, Nearest& nearest);
  double distance_beyond(const OvCluster& cluster, int64_t column, int64_t row, int64_t ring) const;
  void insert(OvCluster& cluster, double x, double y);
  int64_t stripe(double coordinate) const;
  std::size_t bucket(int64_t column, int64_t row) const;

  OvWorkArea& work_;
  double range_;
  int32_t stripe_shift_, hash_shift_;
  uint32_t made_ = 0;
  std::vector<OvCluster*> buckets_;
  std::vector<Turn> turns_;  // of the single vertices, sorted
  std::size_t turn_ = 0;
  std::priority_queue<Turn, std::vector<Turn>, std::greater<>> later_turns_;  // of those put back
  double counted_bytes_;
};
