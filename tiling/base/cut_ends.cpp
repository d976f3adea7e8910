#include "tiling/base/cut_ends.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <map>
#include <numeric>
#include <vector>

#include "tiling/base/tile_boxes.h"

namespace {

constexpr int64_t kRadiusGrowth = 16;
constexpr double kFoldCosine = 0.999;

struct CutEnd : KN_LineNode {
  KN_CoordPair step;
  int32_t index;         // among all ends
  bool settled = false;  // it is paired, or ends the line
};

int64_t distance(const KN_LineNode& a, const KN_LineNode& b) {
  return std::abs(a.x - b.x) + std::abs(a.y - b.y);
}

// Null when none lies so near.
const KN_LineNode* first_node_near(std::span<const KN_LineNode> nodes, const KN_LineNode& at,
                                   int64_t radius) {
  auto node = std::ranges::lower_bound(nodes, at.diagonal() - radius, {}, &KN_LineNode::diagonal);
  for (; node != nodes.end() && node->diagonal() <= at.diagonal() + radius; ++node)
    if (distance(*node, at) <= radius) return &*node;
  return nullptr;
}

// Two tiles may round a node on their border each to its own side, or each to the other's. It still
// cuts the line in one place: where a piece ends at the node, or else next to it.
std::vector<CutEnd> cut_ends_of(std::span<const KN_SegmentPoint> ends,
                                std::span<const KN_CoordPair> steps,
                                std::span<const KN_LineNode> nodes, int64_t tolerance) {
  std::vector<CutEnd> cut_ends;
  for (int32_t index = 0; index < std::ssize(ends); ++index)
    if (!ends[index].no_merge)
      cut_ends.push_back({{ends[index].x, ends[index].y}, steps[index], index});
  std::ranges::stable_partition(
      cut_ends, [&](const KN_LineNode& at) { return std::ranges::binary_search(nodes, at); });

  std::map<const KN_LineNode*, KN_LineNode> places;
  for (CutEnd& end : cut_ends) {
    const KN_LineNode& at = end;
    const KN_LineNode* node = first_node_near(nodes, at, tolerance);
    end.settled = node && places.try_emplace(node, at).first->second == at;
  }
  std::erase_if(cut_ends, std::mem_fn(&CutEnd::settled));
  std::ranges::stable_sort(cut_ends, {}, &CutEnd::diagonal);
  return cut_ends;
}

// Of the angle between two pieces: -1 where one goes straight on in the other.
double cosine(const CutEnd& a, const CutEnd& b) {
  const double steps = std::hypot(a.step.x, a.step.y) * std::hypot(b.step.x, b.step.y);
  return steps > 0 ? (a.step.x * b.step.x + a.step.y * b.step.y) / steps : 0;
}

// Ordered by preference: onwards, in the line's direction, near, straight. Where a line crosses a
// border and comes back the same way, each side has two ends that fold. Where it comes back at the
// same place another way, only the straighter bridges lead across.
struct Bridge {
  bool folds, turns;
  int64_t length;
  double bend;
  std::size_t from, to;

  auto operator<=>(const Bridge&) const = default;
};

// The ends are ordered by their diagonals.
std::vector<Bridge> bridges_within(std::span<const CutEnd> free, int64_t radius, int64_t reach) {
  std::vector<Bridge> bridges;
  for (std::size_t i = 0; i < free.size(); ++i) {
    const CutEnd& a = free[i];
    for (std::size_t k = i + 1; k < free.size(); ++k) {
      const CutEnd& b = free[k];
      if (b.diagonal() - a.diagonal() > radius) break;
      const int64_t length = distance(a, b);
      const bool along_border = std::min(std::abs(a.x - b.x), std::abs(a.y - b.y)) <= reach;
      const bool closes_piece = a.index / 2 == b.index / 2 && length > 0;
      const double bend = cosine(a, b);
      if (length <= radius && along_border && !closes_piece)
        bridges.push_back({bend > kFoldCosine, a.index % 2 == b.index % 2, length, bend, i, k});
    }
  }
  std::ranges::sort(bridges);
  return bridges;
}

// ---- Lines that pass through themselves

bool is_start(int32_t end) {
  return end % 2 == 0;
}

// Which pieces the tags of their ends chain together.
class Chains {
 public:
  explicit Chains(std::span<const KN_SegmentPoint> ends)
      : parents_(ends.size() / 2), free_ends_(ends.size() / 2, 2) {
    std::iota(parents_.begin(), parents_.end(), 0);
    for (int32_t end = 0; end < std::ssize(ends); ++end) {
      const int32_t partner = ends[end].tag - 1;
      if (partner != end) free_ends_[unite(end, partner)] -= 2;
    }
  }

  int32_t of(int32_t end) {
    int32_t piece = end / 2;
    while (parents_[piece] != piece) piece = parents_[piece] = parents_[parents_[piece]];
    return piece;
  }
  bool is_ring(int32_t end) { return free_ends_[of(end)] == 0; }

  int32_t unite(int32_t a, int32_t b) {
    const int32_t first = of(a), second = of(b);
    if (first != second) free_ends_[second] += free_ends_[first];
    return parents_[first] = second;
  }

 private:
  std::vector<int32_t> parents_, free_ends_;
};

// Of the free ends at a node, only as many stay free as parts end there.
void pair_at_node(std::span<KN_SegmentPoint> ends, std::span<const int32_t> here,
                  std::ptrdiff_t part_ends) {
  std::map<int32_t, int32_t> times;  // by tag
  for (const int32_t end : here) ++times[ends[end].tag];
  std::vector<int32_t> starts, lasts;
  for (const int32_t end : here)
    if (times[ends[end].tag] == 1) (is_start(end) ? starts : lasts).push_back(end);
  const auto passes = std::min({(std::ssize(starts) + std::ssize(lasts) - part_ends) / 2,
                                std::ssize(starts), std::ssize(lasts)});
  for (int32_t i = 0; i < passes; ++i) ends[starts[i]] = ends[lasts[i]];
}

// Two ends of one kind at one place may change partners. That opens a ring into the other's chain.
void open_rings(std::span<KN_SegmentPoint> ends, std::span<const int32_t> here, Chains& chains) {
  for (const int32_t end : here) {
    if (!chains.is_ring(end)) continue;
    const auto other = std::ranges::find_if(here, [&](int32_t candidate) {
      return is_start(candidate) == is_start(end) && chains.of(candidate) != chains.of(end);
    });
    if (other == here.end()) continue;
    std::swap(ends[end], ends[*other]);
    chains.unite(end, *other);
  }
}

}  // namespace

// The radius grows in rounds, so that an end is tried only against those near it.
bool KN_Pair_Cut_Ends(std::span<KN_SegmentPoint> ends, std::span<const KN_CoordPair> steps,
                      std::span<const KN_LineNode> nodes, int64_t tolerance) {
  std::vector<CutEnd> free = cut_ends_of(ends, steps, nodes, tolerance);
  for (int32_t tag = 0; KN_SegmentPoint & end : ends) end = {.x = end.x, .y = end.y, .tag = ++tag};

  const int64_t reach = std::llround(kTileReach) * tolerance;
  int64_t span = 0;  // no two ends are farther apart
  for (const CutEnd& end : free) span = std::max(span, 2 * distance(end, free.front()));
  for (int64_t radius = reach + 1; free.size() > 1; radius *= kRadiusGrowth) {
    for (const Bridge& bridge : bridges_within(free, radius, reach)) {
      CutEnd &from = free[bridge.from], &to = free[bridge.to];
      if (from.settled || to.settled) continue;
      from.settled = to.settled = true;
      ends[to.index] = ends[from.index];
    }
    std::erase_if(free, [&](const CutEnd& end) {
      return end.settled || first_node_near(nodes, end, tolerance);
    });
    if (radius >= span) break;
  }
  return std::ranges::all_of(
      free, [&](const CutEnd& end) { return first_node_near(nodes, end, reach) != nullptr; });
}

void KN_Pair_Passing_Ends(std::span<KN_SegmentPoint> ends, std::span<const KN_LineNode> nodes) {
  std::map<KN_LineNode, std::vector<int32_t>> places;
  for (int32_t end = 0; end < std::ssize(ends); ++end)
    places[{ends[end].x, ends[end].y}].push_back(end);
  for (const auto& [at, here] : places)
    if (const auto part_ends = std::ssize(std::ranges::equal_range(nodes, at)))
      pair_at_node(ends, here, part_ends);

  Chains chains(ends);
  for (const auto& [at, here] : places) open_rings(ends, here, chains);
}
