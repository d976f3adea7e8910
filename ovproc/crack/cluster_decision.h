#pragma once

// What becomes of two clusters that are each other's nearest. A cluster of higher rank keeps its
// centre; equal ranks meet between their centres.

#include "ovproc/crack/cluster_field.h"

struct OvClusterDecision {
  enum Action : uint8_t {
    leave,       // they have nothing to do with each other
    merge,       // at the place; every vertex of both lies within the cluster tolerance of it
    repel_top,   // push the first cluster away to the place
    repel_near,  // or the second
  };
  Action action = leave;
  double x = 0, y = 0;
  double weight = 0;  // of a merged cluster, as its rank
  uint8_t rank = 0;
};

using OvClusterDecide = OvClusterDecision (*)(const OvWorkArea& work, const OvCluster& top,
                                              const OvCluster& near);

// Equal ranks meet at their weighted mean.
OvClusterDecision ov_cluster_decide_merge(const OvWorkArea& work, const OvCluster& top,
                                          const OvCluster& near);

// Equal ranks meet halfway. Where ranks differ and the lower one cannot join the higher one, it is
// pushed out of its neighbourhood, once; failing that, both meet halfway.
OvClusterDecision ov_cluster_decide_repel(const OvWorkArea& work, const OvCluster& top,
                                          const OvCluster& near);
