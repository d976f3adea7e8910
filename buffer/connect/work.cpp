/*
 * Builds a graph of arc ends and walks it to join arcs into chains. The build sorts two ends per
 * arc, makes a node of each place and links arcs, nodes and entries by index, so these arrays must
 * not be reordered afterwards. Each request for a chain makes a Walk, which finds an open start,
 * follows it and closes both entries of the arcs it takes. The open flags, walk_node and
 * first_sweep stay in the shared work, so a call goes on where the last one stopped.
 */
#include "buffer/connect/work.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <tuple>
#include <utility>

namespace {

constexpr int32_t kStart = 0, kEnd = 1, kAnyEnd = -1;
constexpr int32_t kMostChainPoints = 10'000;
constexpr double kHalfTurn = 180, kFullTurn = 360;
constexpr double kDownwards = 270;  // the direction from which chains come to their first node
constexpr double kTurnsBackWithin = 1e-10, kParallelWithin = 0.3;

struct End {
  KN_ConnectPoint at;
  int32_t end, arc;

  auto operator<=>(const End&) const = default;
};

void add_node(KN_LineConnectWork& work, std::span<const End> ends) {
  const std::size_t first = work.entries.size();
  for (const End& end : ends) {
    // Works because the ends are sorted by at. Of three ends at one place, two with measure 5 and
    // one with 7, the counts are 2, 2 and 1: the last is free although it shares the node.
    const auto meeting = std::ranges::equal_range(ends, end.at, {}, &End::at);
    work.entries.push_back({end.arc, end.end, static_cast<int32_t>(meeting.size())});
  }
  // Made after the last push_back, which may move the entries and would leave an earlier span
  // dangling.
  const std::span entries = std::span(work.entries).subspan(first);
  const auto node = static_cast<int32_t>(work.nodes.size());
  work.nodes.push_back({ends[0].at.y, ends[0].at.x, entries[0].count, static_cast<int32_t>(first)});

  std::ranges::reverse(entries);  // the later end of a closed arc comes first
  std::ranges::stable_sort(entries, {}, [&](const auto& at) { return work.arcs[at.arc].record; });
  for (const KN_ConnectEntry& entry : entries) {
    work.arcs[entry.arc].nodes[entry.end] = node;
    work.arcs[entry.arc].entries[entry.end] = static_cast<int32_t>(&entry - work.entries.data());
  }
}

// The making of one chain.
class Walk {
 public:
  // Numbers start at 1, so the 0 of a fresh node means not visited. A new number for each Walk
  // saves clearing the marks of earlier chains.
  Walk(KN_LineConnectWork& work, KN_ConnectChain& chain)
      : work_(work), chain_(chain), number_(++work.chains) {}

  KN_ConnectEntry* find_start() {
    // A reference, so the next call looks at the same node again, where more chains may start.
    // After the second sweep it stays past the last node, and further calls give null at once.
    for (int32_t& node = work_.walk_node;; ++node) {
      if (node == std::ssize(work_.nodes)) {
        if (!std::exchange(work_.first_sweep, false) || node == 0) return nullptr;
        node = 0;
      }
      if (KN_ConnectEntry* start = choose(node, kDownwards, kStart)) return start;
    }
  }

  void follow(KN_ConnectEntry* entry) {
    chain_.values = arc_of(*entry).values;
    for (int32_t points = 0; entry;) {
      const KN_ConnectArc& arc = arc_of(*entry);
      points += arc.points;
      if (!chain_.links.empty()) {
        // Returning leaves the chain without connectors, whereas the break below still lets one
        // side add them.
        if (std::abs(turn_ - kHalfTurn) <= kTurnsBackWithin) return;
        // With 9,990 points so far and a next arc of 20 the sum passes 10,000, so that arc stays
        // open for another chain. The first arc is not checked and may be longer.
        if (!has_chains_values(arc) || points > kMostChainPoints) break;
        if (one_sided_ && visited(arc.nodes[kEnd])) return;
      }
      const int32_t far = 1 - entry->end;
      // Both ends are closed together, or the arc could be entered again from the other one.
      take(*entry);
      take(work_.entries[arc.entries[far]]);
      for (const int32_t node : arc.nodes) work_.nodes[node].visited_by = number_;
      chain_.links.push_back({entry->arc, far == kStart});
      entry = choose(arc.nodes[far], arc.angles[far], one_sided_ ? kStart : kAnyEnd);
    }
    if (one_sided_) add_connectors();
  }

 private:
  std::span<KN_ConnectEntry> entries_of(int32_t node) const {
    const bool last = node + 1 == std::ssize(work_.nodes);
    const auto begin = work_.entries.begin();
    return {begin + work_.nodes[node].first_entry,
            last ? work_.entries.end() : begin + work_.nodes[node + 1].first_entry};
  }
  const KN_ConnectArc& arc_of(const KN_ConnectEntry& entry) const { return work_.arcs[entry.arc]; }
  bool visited(int32_t node) const { return work_.nodes[node].visited_by == number_; }

  bool has_chains_values(const KN_ConnectArc& arc) const {
    return arc.values.distance == chain_.values.distance &&
           arc.values.chord_height == chain_.values.chord_height;
  }

  void take(KN_ConnectEntry& entry) { work_.entries_taken += std::exchange(entry.open, false); }

  // The open entry that runs on most nearly straight; but a free end decides at once. Angles are
  // compared as numbers, so 350 and 10 lie far apart: that only moves the breaks between chains.
  KN_ConnectEntry* choose(int32_t node, double incoming, int32_t end) {
    const bool starts = chain_.links.empty();
    // Angles point outwards, so an arc that runs straight on has the opposite of the incoming one:
    // 270 for 90, and 200 + 180 - 360 = 20 for 200.
    const double straight = incoming + kHalfTurn - (incoming > kHalfTurn ? kFullTurn : 0);
    KN_ConnectEntry* best = nullptr;
    double least = HUGE_VAL;
    for (KN_ConnectEntry& entry : entries_of(node)) {
      // A start has to be open. When going on, closed entries are looked at too, since a free end
      // that was just taken shows that nothing follows.
      if ((end != kAnyEnd && entry.end != end) || (starts && !entry.open)) continue;
      if (entry.count == 1) return entry.open ? &entry : nullptr;
      if (starts && work_.first_sweep) return nullptr;
      if (!entry.open) continue;
      turn_ = std::abs(straight - arc_of(entry).angles[entry.end]);
      if (turn_ >= least) continue;
      least = turn_;
      best = &entry;
    }
    return best;
  }

  // The first arc that could go on from an end of the chain's arc with a buffer at least as wide,
  // unless it runs straight back, is closed, or has both ends on the chain.
  const KN_ConnectEntry* find_connector(const KN_ConnectArc& from, int32_t end) const {
    for (const KN_ConnectEntry& entry : entries_of(from.nodes[end])) {
      const KN_ConnectArc& arc = arc_of(entry);
      // At the start of the chain this asks for an arc that ends there, at its end for one that
      // begins there. Arcs already taken count as well.
      if (entry.end == end || arc.values.distance < chain_.values.distance) continue;
      const bool covered = visited(arc.nodes[kStart]) && visited(arc.nodes[kEnd]);
      return covered || arc.angles[entry.end] == from.angles[end] ? nullptr : &entry;
    }
    return nullptr;
  }

  void add_connectors() {
    std::vector<KN_ConnectLink>& links = chain_.links;
    // These refer to the arcs of the work and not to links, so they stay valid when links grows.
    const KN_ConnectArc &first = work_.arcs[links.front().arc],
                        &last = work_.arcs[links.back().arc];
    if (links.size() == 1 && first.nodes[kStart] == first.nodes[kEnd]) return;
    if (const KN_ConnectEntry* before = find_connector(first, kStart))
      links.insert(links.begin(), {.arc = before->arc, .connector = true});
    const KN_ConnectEntry* after = find_connector(last, kEnd);
    if (!after) return;
    const double apart = std::abs(arc_of(*after).angles[kStart] - first.angles[kEnd]);
    if (apart > kParallelWithin || work_.keeps_parallel_connectors)
      links.push_back({.arc = after->arc, .connector = true});
  }

  KN_LineConnectWork& work_;
  KN_ConnectChain& chain_;
  const int32_t number_;
  const bool one_sided_ = work_.side != KN_OPTION_SIDE_FULL;
  double turn_ = 0;  // off the straight way, of the open entry that was looked at last
};

}  // namespace

void KN_LineConnectWork_Build(KN_LineConnectWork& work) {
  std::vector<End> ends;
  for (int32_t number = 0; const KN_ConnectArc& arc : work.arcs) {
    for (const int32_t end : {kStart, kEnd}) ends.push_back({arc.ends[end], end, number});
    ++number;
  }
  std::ranges::sort(ends);
  // Grouped by x and y alone, so ends that differ in measure or point number share a node. The
  // sort also gives the nodes the order by which KN_LineConnectWork_Count_At searches.
  for (auto begin = ends.begin(), end = begin; begin != ends.end(); begin = end) {
    while (end != ends.end() && end->at.x == begin->at.x && end->at.y == begin->at.y) ++end;
    add_node(work, {begin, end});
  }
}

bool KN_LineConnectWork_Next_Chain(KN_LineConnectWork& work, KN_ConnectChain& chain) {
  chain.links.clear();
  Walk walk(work, chain);
  KN_ConnectEntry* const start = walk.find_start();
  if (start) walk.follow(start);
  return start;
}

int32_t KN_LineConnectWork_Count_At(const KN_LineConnectWork& work, double x, double y) {
  const auto place = [](const KN_ConnectNode& node) { return std::tuple(node.y, node.x); };
  // Converted with the mapping that the ends went through, so whole grid numbers are compared.
  const std::tuple at(ov_coord_y_to_grid(work.mapping, y), ov_coord_x_to_grid(work.mapping, x));
  const auto node = std::ranges::lower_bound(work.nodes, at, {}, place);
  return node != work.nodes.end() && place(*node) == at ? node->count : 0;
}
