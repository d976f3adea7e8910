/*
 * Makes random points, lines and areas along with the sets of sample points they cover, so that
 * relations can be found by comparing sets. Lattice::figure() builds a Figure; place() turns its
 * paths into a shape for the host, and matches() compares the bodies of two figures with patterns.
 * One generator supplies all random numbers, so the seed and the order of the calls decide which
 * scenes come out.
 */
#pragma once

// Scenes on a lattice of squares with both diagonals, and their relations by brute force. A square
// is four units wide, so every corner, edge and triangle of the lattice has a point with whole
// coordinates on it. Interior, boundary and exterior of a feature are sets of those points.

#include <algorithm>
#include <bitset>
#include <cmath>
#include <map>
#include <random>
#include <set>
#include <string_view>

#include "tests/relate/relate_fixture.h"

namespace relate_test {

// Corners lie at 4, 8, 12, 16 and 20, while samples run from 0 to 24. The rim of one square around
// them guarantees that each figure has exterior samples.
constexpr int kStep = 4, kLow = kStep, kHigh = 5 * kStep, kSide = kHigh + kStep + 1;
using Samples = std::bitset<kSide * kSide>;
using Spot = std::pair<int, int>;
using Path = std::vector<Spot>;

inline int sample(Spot at) {
  return at.first * kSide + at.second;
}

// Corners and middles of squares have dimension 0, as (6, 6). The other points on edges have 1, as
// (5, 7), where 1 + 3 = 4. Points inside a triangle have 2, as (5, 6).
inline int dimension(Spot at) {
  const int x = at.first % kStep, y = at.second % kStep;
  if (x == y && x % 2 == 0) return 0;
  return x == 0 || y == 0 || x == y || x + y == kStep ? 1 : 2;
}

template <class Holds>
Samples samples_where(Holds holds) {
  Samples found;
  for (int i = 0; i < kSide * kSide; ++i) found[i] = holds(Spot{i / kSide, i % kSide});
  return found;
}

struct Body {
  Samples interior, boundary;

  // The index follows the rows and columns of a pattern: 0 is the interior, 1 the boundary, and
  // the exterior is whatever neither holds.
  Samples operator[](int i) const {
    return i == 0 ? interior : i == 1 ? boundary : ~(interior | boundary);
  }
};

// Whether one of the patterns, which are separated by commas, holds.
inline bool matches(const Body& a, const Body& b, std::string_view patterns) {
  static const Samples beyond_points = samples_where([](Spot at) { return dimension(at) > 0; });
  // A pattern has nine letters, so with its comma the next one starts ten further on.
  for (std::size_t start = 0; start < patterns.size(); start += 10) {
    bool holds = true;
    for (int i = 0; i < 9 && holds; ++i) {
      const char wanted = patterns[start + i];
      if (wanted == '*') continue;
      // Letter 5, counted from 0, compares the boundary of a with the exterior of b. An area in
      // common gives 1 just as a line does, so a pattern must not ask for 2.
      const Samples common = a[i / 3] & b[i % 3];
      const char found = common.none() ? 'F' : (common & beyond_points).any() ? '1' : '0';
      holds = wanted == 'T' ? found != 'F' : wanted == found;
    }
    if (holds) return true;
  }
  return false;
}

struct Figure {
  int32_t type;
  std::vector<Path> paths;
  Body body{};
  std::vector<Body> parts{};  // of a line
};

// The faces beside an edge.
inline Path faces_beside(Spot at) {
  Path faces;
  for (const auto& [dx, dy] : {Spot{1, 0}, {-1, 0}, {0, 1}, {0, -1}})
    if (const Spot next{at.first + dx, at.second + dy}; dimension(next) == 2) faces.push_back(next);
  return faces;
}

class Lattice {
 public:
  explicit Lattice(uint32_t seed) : numbers_(seed) {}

  int below(int limit) { return static_cast<int>(numbers_() % limit); }

  Figure figure(int32_t type) {
    return type == KN_CLASS_AREAS ? area() : type == KN_CLASS_LINES ? line() : dots();
  }

  // Turned about the middle of the host's extent, and with each vertex moved by up to `noise`.
  Shape place(const Figure& figure, double angle, double noise) {
    // Draws a number even if the noise is 0, so the scenes that follow do not depend on the noise.
    const auto off = [&] { return noise * (below(2001) - 1000) / 1000; };
    Shape shape{figure.type == KN_CLASS_AREAS   ? Geometry::polygon
                : figure.type == KN_CLASS_LINES ? Geometry::polyline
                                                : Geometry::multipoint,
                {}};
    for (const Path& path : figure.paths) {
      std::vector<Vertex>& part = shape.parts.emplace_back();
      for (const auto& [column, row] : path) {
        // Column 12 is the middle and lands on 50. Without turn or noise the corner (4, 20) is 25
        // units away on each axis, at (25, 75).
        const double x = 3.125 * (column - kSide / 2), y = 3.125 * (row - kSide / 2);
        part.push_back({50 + x * std::cos(angle) - y * std::sin(angle) + off(),
                        50 + x * std::sin(angle) + y * std::cos(angle) + off()});
      }
      // Noise has moved the two ends of a ring apart, so the last vertex is set to the first.
      // Points that happen to coincide form no ring.
      if (figure.type != KN_CLASS_POINTS && path.front() == path.back()) part.back() = part.front();
    }
    return shape;
  }

 private:
  int coordinate() { return kLow + kStep * below(kHigh / kStep); }
  Spot corner() { return {coordinate(), coordinate()}; }

  Figure dots() {
    Figure figure{KN_CLASS_POINTS, {{}}};
    for (int count = 1 + below(3); count > 0; --count) {
      const Spot at =
          below(4) ? corner() : Spot{kLow + below(kHigh - kLow), coordinate() + below(2)};
      // A spot may be drawn twice; the path then has two points there, but the set has one.
      figure.paths[0].push_back(at);
      figure.body.interior.set(sample(at));
    }
    return figure;
  }

  // Steps by one unit on each axis that still differs, and includes both ends. The way must be
  // level, upright or diagonal, or the steps would bend away from it.
  static Samples trace(Spot from, Spot to) {
    Samples on;
    on.set(sample(from));
    while (from != to) {
      from.first += (to.first > from.first) - (to.first < from.first);
      from.second += (to.second > from.second) - (to.second < from.second);
      on.set(sample(from));
    }
    return on;
  }

  // Parts touch neither themselves nor each other, but may be closed.
  Figure line() {
    Figure figure{KN_CLASS_LINES, {}};
    int parts = below(3) ? 1 : 2;
    for (int attempt = 0; std::ssize(figure.paths) < parts; ++attempt) {
      if (attempt == 100) parts = 1;  // the first one may leave no room for another
      Path path{corner()};
      // What is not exterior belongs to the parts made so far.
      const Samples taken = ~figure.body[2];
      Samples on;
      on.set(sample(path[0]));
      // A try that would leave the lattice or touch the path is used up without a new vertex, so
      // the path may stay shorter.
      for (int tries = 2 + below(below(4) ? 4 : 30); tries > 0; --tries) {
        const int length = kStep * (1 + below(3));
        const Spot from = path.back();
        const Spot to{from.first + length * (below(3) - 1), from.second + length * (below(3) - 1)};
        if (to == from || std::min(to.first, to.second) < kLow) continue;
        if (std::max(to.first, to.second) > kHigh) continue;
        // A new stretch may share its start with the path, or start and end if it closes the ring.
        // Going back along the first stretch shares at least five points and is refused.
        if ((trace(from, to) & on).count() != (to == path[0] ? 2u : 1u)) continue;
        on |= trace(from, to);
        path.push_back(to);
        if (to == path[0]) break;
      }
      if (path.size() < 2 || (on & taken).any()) continue;
      Body& part = figure.parts.emplace_back();
      // A closed part has no ends and so no boundary.
      if (path[0] != path.back()) part.boundary.set(sample(path[0])).set(sample(path.back()));
      part.interior = on & ~part.boundary;
      figure.body = {figure.body.interior | part.interior, figure.body.boundary | part.boundary};
      // The doubled last vertex makes a segment without length. It adds no point, so the sets made
      // above still hold.
      if (below(8) == 0) path.push_back(path.back());
      figure.paths.push_back(path);
    }
    return figure;
  }

  Samples rectangle() {
    const Spot a = corner(), b = corner();
    // Only points strictly between the corners count. If these share a row or column, one product
    // is never negative and the set is empty.
    return samples_where([&](Spot at) {
      return (at.first - a.first) * (at.first - b.first) < 0 &&
             (at.second - a.second) * (at.second - b.second) < 0;
    });
  }

  // The edges of the triangles, with the area on their right.
  static std::set<std::pair<Spot, Spot>> outline_of(const Samples& faces) {
    std::set<std::pair<Spot, Spot>> edges;
    for (int x = kLow; x < kHigh; x += kStep) {
      for (int y = kLow; y < kHigh; y += kStep) {
        const Spot corners[] = {{x, y}, {x, y + 4}, {x + 4, y + 4}, {x + 4, y}, {x, y}};
        const Spot inside[] = {{x + 1, y + 2}, {x + 2, y + 3}, {x + 3, y + 2}, {x + 2, y + 1}};
        for (int k = 0; k < 4; ++k) {
          if (!faces[sample(inside[k])]) continue;
          const Spot triangle[] = {corners[k], corners[k + 1], {x + 2, y + 2}, corners[k]};
          // Neighbouring triangles run along their common edge in opposite directions. The second
          // one finds the reverse edge and removes it, so only edges between filled and empty
          // triangles remain.
          for (int i = 0; i < 3; ++i)
            if (!edges.erase({triangle[i + 1], triangle[i]}))
              edges.insert({triangle[i], triangle[i + 1]});
        }
      }
    }
    return edges;
  }

  // Expects the ring without a closing vertex and adds one. Between (4, 4) and (4, 12) the vertex
  // (4, 8) makes both products 0, so it is dropped.
  static Path without_straight_vertices(const Path& ring) {
    Path kept;
    for (std::size_t i = 0; i < ring.size(); ++i) {
      const Spot a = ring[(i + ring.size() - 1) % ring.size()], b = ring[i];
      const Spot c = ring[(i + 1) % ring.size()];
      if ((b.first - a.first) * (c.second - b.second) !=
          (b.second - a.second) * (c.first - b.first))
        kept.push_back(b);
    }
    kept.push_back(kept[0]);
    return kept;
  }

  Figure area() {
    Samples faces = rectangle();
    if (below(3) == 0) faces |= rectangle();
    if (below(3) == 0) faces &= ~rectangle();
    if (below(3) == 0) {
      const Spot on = corner();
      const int sx = below(2) ? 1 : -1, sy = below(2) ? 1 : -1;
      // The line runs through a corner at 45 degrees and so along diagonals of squares. It never
      // cuts a triangle in two.
      faces &= samples_where(
          [&](Spot at) { return sx * (at.first - on.first) + sy * (at.second - on.second) > 0; });
    }
    auto edges = outline_of(faces);
    // Taking away or cutting may leave nothing, so the figure is drawn again until it has an area.
    if (edges.empty()) return area();

    Figure figure{KN_CLASS_AREAS, {}};
    for (Path walk; !edges.empty();) {
      if (walk.size() < 2) walk = {edges.begin()->first};
      // The empty Spot is (0, 0), below all targets, so this finds the first edge that starts
      // where the walk ends. There is one, since as many edges leave a vertex as enter it.
      const auto [from, to] = edges.extract(edges.lower_bound({walk.back(), {}})).value();
      figure.body.boundary |= trace(from, to);
      // Returning to a vertex of the walk closes a ring, which is cut out at once. After a, b, c,
      // d and again b, the ring is b, c, d and the walk goes on from a, b. So no ring passes a
      // vertex twice.
      if (const auto again = std::ranges::find(walk, to); again != walk.end()) {
        figure.paths.push_back(without_straight_vertices({again, walk.end()}));
        walk.erase(again, walk.end());
      }
      walk.push_back(to);
    }
    // Away from the boundary all triangles that meet at a point are filled or all are empty. For
    // (9, 11), dx is 1 and dy is 3, so {2, 3} is chosen and the triangle at (10, 11) decides.
    figure.body.interior = ~figure.body.boundary & samples_where([&](Spot at) {
      const int x = at.first / kStep * kStep, y = at.second / kStep * kStep;
      if (std::max(x, y) >= kHigh) return false;
      const int dx = at.first - x, dy = at.second - y;  // any triangle at the point tells
      const Spot face = dx < dy ? (dx + dy < kStep ? Spot{1, 2} : Spot{2, 3})
                                : (dx + dy < kStep ? Spot{2, 1} : Spot{3, 2});
      return faces.test(sample({x + face.first, y + face.second}));
    });
    return figure;
  }

  std::mt19937 numbers_;
};

}  // namespace relate_test
