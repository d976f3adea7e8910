// A chain of nearest neighbours on a line never turns round before two groups join. So the groups
// need no list: those on the chain and those ahead of it are two stacks with the sweep between
// them.

#include "ovproc/crack/value_cluster.h"

#include <algorithm>
#include <limits>
#include <numeric>

namespace {

struct Group {
  double value;
  int32_t rank;
  int32_t count;    // of values that made the group's value
  int32_t members;  // values in the group, one after the other in ascending order
};

Group joined(const Group& a, const Group& b) {
  Group group = b.rank > a.rank ? b : a;
  if (a.rank == b.rank) {
    group.count = a.count + b.count;
    group.value = (a.count * a.value + b.count * b.value) / group.count;
  }
  group.members = a.members + b.members;
  return group;
}

}  // namespace

void ov_vcluster_merge_close(std::vector<OvValueCluster>& values, double tolerance) {
  constexpr double kNone = std::numeric_limits<double>::infinity();
  std::vector<int32_t> sorted(values.size());
  std::iota(sorted.begin(), sorted.end(), 0);
  std::stable_sort(sorted.begin(), sorted.end(),
                   [&](int32_t a, int32_t b) { return values[a].value < values[b].value; });
  std::vector<Group> ahead, chain;
  for (auto k = sorted.rbegin(); k != sorted.rend(); ++k) {
    ahead.push_back({values[*k].value, values[*k].rank, 1, 1});
  }
  const auto advance = [&] {
    chain.push_back(ahead.back());
    ahead.pop_back();
  };

  auto settled = sorted.begin();
  while (!chain.empty() || !ahead.empty()) {
    if (chain.empty()) advance();
    const Group top = chain.back();
    const double back = chain.size() > 1 ? top.value - chain[chain.size() - 2].value : kNone;
    const double forth = ahead.empty() ? kNone : ahead.back().value - top.value;
    if (std::min(back, forth) > tolerance) {  // only ever the lowest group
      for (int32_t k = 0; k < top.members; ++k) values[*settled++].value = top.value;
      chain.pop_back();
    } else if (back <= forth) {
      chain.pop_back();
      ahead.push_back(joined(chain.back(), top));
      chain.pop_back();
    } else {
      advance();
    }
  }
}
