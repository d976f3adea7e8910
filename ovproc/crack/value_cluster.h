#pragma once

// Groups values on a line that lie close together, so that each group can agree on one value.

#include <cstdint>
#include <vector>

struct OvValueCluster {
  double value;
  int32_t rank;
};

// Replaces each value by that of its group. Neighbouring groups join, the nearest ones first, while
// they lie at most the tolerance apart: at the mean of their values, each value counting alike, or
// at the value of the group with the higher rank.
void ov_vcluster_merge_close(std::vector<OvValueCluster>& values, double tolerance);

// Values with the items that they come from.
template <class Source>
class OvValueClustering {
 public:
  void add(double value, int32_t rank, Source* source) {
    values_.push_back({value, rank});
    sources_.push_back(source);
  }

  // Forms the groups and calls report(source, group value) for each value, in the order in which
  // they were added. Nothing is left to cluster afterwards.
  template <class Report>
  void report_back(double tolerance, Report report) {
    ov_vcluster_merge_close(values_, tolerance);
    for (std::size_t k = 0; k < sources_.size(); ++k) report(*sources_[k], values_[k].value);
    values_.clear();
    sources_.clear();
  }

 private:
  std::vector<OvValueCluster> values_;
  std::vector<Source*> sources_;
};
