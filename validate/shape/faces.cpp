/*
 * Numbers the ways through a planar set of faces and marks each face by whether its best way from
 * outside crosses an odd or even number of edges. The rings of all faces are read first, because
 * neighbours are found by matching equal segments across them. Runs of segments with the same
 * neighbour then become passages, a shortest-path search from outside ranks the ways, and a second
 * pass over the records writes the groups into their headers.
 */
#include "validate/shape/faces.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <queue>
#include <span>
#include <tuple>
#include <vector>

#include "ovproc/base/tolerances.h"
#include "ovproc/input/feature_record.h"
#include "runtime/channels.h"
#include "writers/result_features.h"

namespace {

constexpr int32_t kOutside = 0;  // faces count from 1
constexpr double kNarrow = 20;   // tolerances
constexpr int32_t kHeaderWords = sizeof(KN_ResultHeader) / sizeof(int32_t);

// A segment with the face on one side of it.
struct Side {
  // Ordering the ends makes the segment compare equal from both faces, whichever way their rings
  // run.
  OvPoint low, high;  // its ends, in the same order on both sides
  int32_t face;
  int32_t neighbour = kOutside;

  auto segment() const { return std::tie(low.y, low.x, high.y, high.x); }
  double length() const {
    return std::hypot(static_cast<double>(high.x - low.x), static_cast<double>(high.y - low.y));
  }
};
using Ring = std::vector<Side>;

// A stretch between two faces, as a way from one to the other.
struct Passage {
  int32_t from, to;
  bool is_narrow;
};

// How a face is reached from outside. Fewer narrow passages come first.
struct Way {
  int32_t narrow, edges;
  auto operator<=>(const Way&) const = default;
};

// A separator ends a ring and the next point opens a new one. Repeated points give no side, so a
// ring can stay empty.
void read_rings(KN_ChannelCache& cache, int32_t face, int32_t vertices, std::vector<Ring>& rings) {
  std::vector<OvPoint> points(vertices);
  const auto words = static_cast<int32_t>(vertices * sizeof(OvPoint) / sizeof(int32_t));
  KN_Channel_Check(KN_Channel_Read(cache, 1 + kHeaderWords, words, points.data()));
  const OvPoint* previous = nullptr;
  for (const OvPoint& at : points) {
    if (at == OV_SEPARATOR) {
      previous = nullptr;
      continue;
    }
    if (!previous) rings.emplace_back();
    if (previous && *previous != at) {
      const bool rises = ov_point_before(*previous, at);
      rings.back().push_back({rises ? *previous : at, rises ? at : *previous, face});
    }
    previous = &at;
  }
}

// Sorting brings the two sides of a segment next to each other. A side without a partner keeps
// kOutside as its neighbour.
void find_neighbours(std::vector<Ring>& rings) {
  std::vector<Side*> sides;
  for (Ring& ring : rings)
    for (Side& side : ring) sides.push_back(&side);
  std::ranges::sort(sides, {}, &Side::segment);
  for (std::size_t i = 1; i < sides.size(); ++i) {
    if (sides[i - 1]->segment() != sides[i]->segment()) continue;
    sides[i - 1]->neighbour = sides[i]->face;
    sides[i]->neighbour = sides[i - 1]->face;
  }
}

// The ways into the face of a ring.
void add_passages(Ring& ring, double narrow, std::vector<Passage>& passages) {
  const auto leads_elsewhere = [](const Side& from) {
    return [&from](const Side& side) { return side.neighbour != from.neighbour; };
  };
  if (ring.empty()) return;
  // A ring can start amidst a stretch.
  std::ranges::rotate(ring, std::ranges::find_if(ring, leads_elsewhere(Side(ring.back()))));
  // With neighbours 2, 0, 0, 2 the rotation gives 0, 0, 2, 2. Otherwise the stretch along 2 would
  // fall into two pieces, each perhaps short enough to pass for narrow.
  for (auto first = ring.begin(), last = first; first != ring.end(); first = last) {
    last = std::find_if(first, ring.end(), leads_elsewhere(*first));
    const double length = std::accumulate(
        first, last, 0.0, [](double sum, const Side& side) { return sum + side.length(); });
    passages.push_back({first->neighbour, first->face, length < narrow});
  }
}

// Dijkstra's search with narrow passages as the first part of the cost and edges as the second. If
// a hole touches the outline, the direct way {1, 1} loses to {0, 2} through the area, so the hole
// stays even.
std::vector<Way> find_ways(std::vector<Passage> passages, int32_t faces) {
  constexpr int32_t kNever = std::numeric_limits<int32_t>::max();
  std::ranges::sort(passages, {}, &Passage::from);
  std::vector<Way> ways(faces + 1, {kNever, kNever});
  using Reached = std::pair<Way, int32_t>;
  std::priority_queue<Reached, std::vector<Reached>, std::greater<>> reached;
  reached.push({ways[kOutside] = {0, 0}, kOutside});
  while (!reached.empty()) {
    const auto [way, face] = reached.top();
    reached.pop();
    // A better way to this face was found after this entry was queued.
    if (way > ways[face]) continue;
    for (const Passage& passage : std::ranges::equal_range(passages, face, {}, &Passage::from)) {
      const Way next{way.narrow + passage.is_narrow, way.edges + 1};
      if (next < ways[passage.to]) reached.push({ways[passage.to] = next, passage.to});
    }
  }
  return ways;
}

}  // namespace

void KN_Shape_Group_Faces(const KN_ResultWriter& writer, double tolerance) {
  KN_ChannelCache& cache = *writer.context->channels.current;
  int32_t faces = 0;
  std::vector<Ring> rings;
  KN_Write_Each_Record(writer, ".poly", [&](int32_t face, const KN_ResultHeader& header) {
    // The last face's number sizes the table of ways.
    read_rings(cache, faces = face, header.vertices, rings);
  });
  find_neighbours(rings);

  // Lengths are measured on the grid, so the tolerance is scaled to it: 0.01 at a scale of 1000 is
  // 10, and narrow then means below 200, unless the minimum is larger.
  const double on_grid = std::max(tolerance * writer.model.xy.scale, kMinXYGridTolerance);
  std::vector<Passage> passages;
  for (Ring& ring : rings) add_passages(ring, kNarrow * on_grid, passages);

  const std::vector<Way> ways = find_ways(std::move(passages), faces);
  KN_Write_Each_Record(writer, ".poly", [&](int32_t face, KN_ResultHeader header) {
    header.label = face;
    // Odd gives group 1, which the run for the inner faces asks for; even gives 2.
    header.set_uses(ways[face].edges % 2 ? KN_FACES_INSIDE : KN_FACES_INSIDE + 1);
    KN_Channel_Check(KN_Channel_Write(cache, 1, kHeaderWords, &header));
  });
}
