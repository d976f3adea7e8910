/*
 * Draws random layers of points, lines and areas from a seed, loads them into a host in memory
 * with an open engine graph, and measures shapes against each other. Random works on whole numbers
 * and scales to the lattice step last, so that the ring tests are exact. All its draws come from
 * one generator, so changing their order changes what a seed stands for. Session names each shape
 * by layer letter and number, and sources() follows such names back.
 */
#include "tests/support/dense_data.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <set>
#include <sstream>
#include <utility>

#include "tests/support/print_status.h"

namespace dense {

namespace {

using memory_host::Geometry;
using Part = std::vector<Vertex>;

constexpr double kInfinity = std::numeric_limits<double>::infinity();

// Above 0 when c lies left of the way from a to b.
double turn(const Vertex& a, const Vertex& b, const Vertex& c) {
  return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
}

double distance(const Vertex& from, const Vertex& a, const Vertex& b) {
  const double dx = b.x - a.x, dy = b.y - a.y, square = dx * dx + dy * dy;
  // A segment without length measures as its point a; the callers below use this for single
  // points.
  const double along = square > 0 ? ((from.x - a.x) * dx + (from.y - a.y) * dy) / square : 0;
  const double part = std::clamp(along, 0.0, 1.0);
  return std::hypot(a.x + part * dx - from.x, a.y + part * dy - from.y);
}

// Exact for whole numbers.
bool lies_on(const Vertex& at, const Vertex& a, const Vertex& b) {
  return turn(a, b, at) == 0 && (a.x - at.x) * (b.x - at.x) + (a.y - at.y) * (b.y - at.y) <= 0;
}

// Whether edges of the rings meet anywhere but at the corner between two neighbours.
bool edges_meet(const Part& ring, const Part& other) {
  for (std::size_t i = 1; i < ring.size(); ++i) {
    for (std::size_t k = 1; k < other.size(); ++k) {
      const Vertex &a = ring[i - 1], &b = ring[i], &c = other[k - 1], &d = other[k];
      // An edge is not tested against itself or the next one, which starts at its end. The modulo
      // wraps round: in a closed ring of 5 vertices, edge 4 is followed by 4 % 4 + 1 = 1.
      const bool own_corner = &ring == &other && (i == k || i % (ring.size() - 1) + 1 == k);
      // Within one closed ring the ends b cover all corners, so spikes and repeated corners are
      // found too. Two different rings need the ends of both.
      if (!own_corner && (lies_on(b, c, d) || (&ring != &other && lies_on(d, a, b)))) return true;
      if (turn(a, b, c) * turn(a, b, d) < 0 && turn(c, d, a) * turn(c, d, b) < 0) return true;
    }
  }
  return false;
}

bool surrounds(const Part& ring, const Vertex& at) {
  bool inside = false;
  for (std::size_t i = 1; i < ring.size(); ++i) {
    const Vertex &a = ring[i - 1], &b = ring[i];
    // Counts the edges that a ray to the east crosses. A corner level with the point counts as
    // below it, so that the ray does not count a corner it passes through twice.
    if ((a.y > at.y) != (b.y > at.y)) inside ^= (turn(a, b, at) > 0) == (b.y > a.y);
  }
  return inside;
}

bool is_clockwise(const Part& ring) {
  double twice = 0;
  for (std::size_t i = 1; i < ring.size(); ++i) twice += turn(ring[0], ring[i - 1], ring[i]);
  return twice < 0;
}

bool has_segments(const Shape& shape) {
  return shape.geometry == Geometry::polyline || shape.geometry == Geometry::polygon;
}

}  // namespace

std::ostream& operator<<(std::ostream& out, const Shape& shape) {
  for (const Part& part : shape.parts) {
    for (const char* joint = "("; const Vertex& at : part) {
      out << std::exchange(joint, ", ") << at.x << ' ' << at.y;
      if (shape.has_z) out << ' ' << at.z;
    }
    out << ')';
  }
  return out;
}

std::ostream& operator<<(std::ostream& out, const Graph& graph) {
  out << "\ntolerance " << graph.tolerance;
  for (const Layer& layer : graph.layers) {
    out << "\ntype " << layer.type << ", rank " << layer.rank << ", weight " << layer.weight << ':';
    for (const Shape& shape : layer.shapes) out << ' ' << shape;
  }
  return out;
}

std::ranges::iota_view<uint32_t, uint32_t> seeds(uint32_t count) {
  const char* wanted = std::getenv("DENSE_SEEDS");
  if (!wanted) return std::views::iota(0u, count);
  uint32_t first = 0, end = 0;
  if (std::istringstream(wanted) >> first >> end && first < end)
    return std::views::iota(first, end);
  // A bad value fails the test, as a loop over no seeds would otherwise pass.
  ADD_FAILURE() << "DENSE_SEEDS is no first seed with a larger end: " << wanted;
  return std::views::iota(0u, 0u);
}

// ---- Random data

// The smaller tolerance is ten units of the host's grid, so that rounding matters.
Random::Random(uint32_t seed) : numbers_(seed) {
  constexpr double kStepsInTolerances[] = {1, 1, 1.2, 1.5, 2, 2.5, 3, 4};
  const bool roomy = between(1, 5) == 1;
  tolerance_ = roomy || between(0, 1) ? 0.001 : 1;
  step_ = roomy ? 1 : tolerance_ * kStepsInTolerances[numbers_() % std::size(kStepsInTolerances)];
  // The widest lattice, 24 steps of 4 tolerances of 1, reaches 96 and so stays within a graph's
  // default extent of 100.
  size_ = roomy ? between(3, 8) : between(8, 24);
}

int32_t Random::between(int32_t least, int32_t most) {
  // Both ends can come up, and most must not be below least. Unlike the standard distributions, a
  // plain remainder gives the same numbers with every library.
  return least + static_cast<int32_t>(numbers_() % static_cast<uint32_t>(most - least + 1));
}

Vertex Random::node() {
  return {static_cast<double>(between(0, size_)), static_cast<double>(between(0, size_))};
}

Shape Random::on_lattice(Shape shape) const {
  for (Part& part : shape.parts)
    for (Vertex& at : part) at = {at.x * step_, at.y * step_};
  return shape;
}

Shape Random::points() {
  Part part(between(1, 3));
  std::ranges::generate(part, [this] { return node(); });
  return on_lattice({part.size() == 1 ? Geometry::point : Geometry::multipoint, {part}});
}

Shape Random::line() {
  Shape shape{Geometry::polyline, std::vector<Part>(between(1, 6) == 1 ? 2 : 1)};
  for (Part& part : shape.parts) {
    part.push_back(node());
    for (const int32_t count = between(2, 5); std::ssize(part) < count;) {
      Vertex next = node();
      const int32_t way = between(1, 6);
      if (way == 1) next.x = part.back().x;
      if (way == 2) next.y = part.back().y;
      if (way == 3) next = part[numbers_() % part.size()];
      // A repeat of the last vertex is dropped and drawn again, so that no segment lacks length
      // and each part has at least two vertices.
      if (next != part.back()) part.push_back(next);
    }
  }
  return on_lattice(shape);
}

// Simple and clockwise.
Part Random::ring() {
  // The kind is drawn once: a ring that meets itself is replaced by another of the same kind.
  for (const bool is_box = between(1, 4) == 1;;) {
    Part ring(is_box ? 2 : between(3, 6));
    std::ranges::generate(ring, [this] { return node(); });
    // Corners 0 0 and 2 3 give 0 0, 0 3, 2 3, 2 0. If they share an x or a y the box is flat, and
    // edges_meet() refuses it.
    if (is_box) ring = {ring[0], {ring[0].x, ring[1].y}, ring[1], {ring[1].x, ring[0].y}};
    ring.push_back(ring.front());
    if (edges_meet(ring, ring)) continue;
    if (!is_clockwise(ring)) std::ranges::reverse(ring);
    return ring;
  }
}

Shape Random::area() {
  constexpr int32_t kTries = 20;
  Shape shape{Geometry::polygon, {ring()}};
  for (int32_t tries = between(0, 1) * kTries; tries > 0 && shape.parts.size() == 1; --tries) {
    Part other = ring();
    if (edges_meet(shape.parts[0], other)) continue;
    // As the edges do not meet, one vertex tells for the whole ring. The outer ring goes first and
    // a ring inside it is reversed into a hole; one beside it stays clockwise.
    if (surrounds(other, shape.parts[0][0])) std::swap(other, shape.parts[0]);
    if (surrounds(shape.parts[0], other[0])) std::ranges::reverse(other);
    shape.parts.push_back(other);
  }
  return on_lattice(shape);
}

Graph Random::graph(const std::vector<int32_t>& types, int32_t most) {
  constexpr Shape (Random::*kMakers[])() = {&Random::area, &Random::line, &Random::points};
  constexpr double kLeastSpan = 6;  // in tolerances; the engine refuses data that span five
  Graph graph{{}, tolerance_, step_ > 100 * tolerance_};
  double west = kInfinity, east = -kInfinity;
  for (const int32_t type : types) {
    Layer layer{type, std::vector<Shape>(between(1, most)), static_cast<uint32_t>(between(1, 3)),
                between(0, 1) ? 1.0 : between(1, 10)};
    for (Shape& shape : layer.shapes) {
      // Types 1 and 2 make areas, 3 and 4 lines, 5 and 6 points.
      shape = (this->*kMakers[(type - 1) / 2])();
      for (const Vertex& at : shape.parts[0]) {
        west = std::min(west, at.x);
        east = std::max(east, at.x);
      }
    }
    graph.layers.push_back(layer);
  }
  // Data that are too narrow are drawn anew from further along the same random numbers, so a seed
  // still has one result. At a step of one tolerance, features must span six steps. The list of
  // types must not be empty, as no features have no span.
  return east - west >= kLeastSpan * tolerance_ ? graph : this->graph(types, most);
}

// ---- The session

Session::Session(const Graph& data) : host(data.extent), data_(data) {
  host.params.xy_tolerance = data.tolerance;
  for (char letter = 'A'; const Layer& layer : data.layers) {
    const std::string name(1, letter++);
    const bool has_z = std::ranges::any_of(layer.shapes, &Shape::has_z);
    memory_host::Class& cls = *classes.emplace_back(&host.add_class(name, layer.type, has_z));
    cls.name.xy_rank = layer.rank;
    cls.name.weight = layer.weight;
    for (int32_t number = 0; const Shape& shape : layer.shapes)
      cls.add(shape, {{{"name", name + std::to_string(++number)}}});
  }
  EXPECT_EQ(KN_Engine_Start(), KN_OK);
  EXPECT_EQ(host.open_context(&context), KN_OK);
  EXPECT_EQ(KN_Graph_Open(context, host.name, &graph), KN_OK);
}

Session::~Session() {
  // The context closes before the engine stops. The host is a member and so is still there for
  // both calls.
  EXPECT_EQ(KN_Context_Close(context), KN_OK);
  EXPECT_EQ(KN_Engine_Stop(), KN_OK);
}

KN_Class* Session::open(std::size_t layer) {
  KN_Class* opened = nullptr;
  EXPECT_EQ(KN_Class_Open(graph, classes[layer]->name, &opened), KN_OK);
  return opened;
}

std::vector<const Shape*> Session::sources(const memory_host::Feature& feature) const {
  std::vector<const Shape*> shapes;
  for (const memory_host::Row& row : feature.rows) {
    for (const memory_host::Attribute& attribute : row) {
      if (attribute.name != "name") continue;
      const std::string& name = std::get<std::string>(attribute.value);
      // "B12" leads to layer 1, shape 11. at() throws for a number that the data do not have.
      shapes.push_back(&data_.layers.at(name[0] - 'A').shapes.at(std::stoi(name.substr(1)) - 1));
    }
  }
  return shapes;
}

// ---- Measures

std::vector<Vertex> samples(const Shape& shape) {
  std::vector<Vertex> found;
  for (const Part& part : shape.parts) {
    found.insert(found.end(), part.begin(), part.end());
    for (std::size_t i = 1; has_segments(shape) && i < part.size(); ++i)
      found.push_back({(part[i - 1].x + part[i].x) / 2, (part[i - 1].y + part[i].y) / 2});
  }
  return found;
}

double distance(const Vertex& from, const Shape& to) {
  double least = kInfinity;
  // Each vertex stands for the segment that ends at it, or for itself if it is the first of its
  // part or the shape has no segments.
  for (const Part& part : to.parts)
    for (std::size_t i = 0; i < part.size(); ++i)
      least = std::min(least, distance(from, part[i && has_segments(to) ? i - 1 : i], part[i]));
  return least;
}

double depth(const Vertex& at, const Shape& area) {
  // A point within two rings lies in a hole, so only an odd count is inside.
  const auto rings = std::ranges::count_if(area.parts, [&](auto& r) { return surrounds(r, at); });
  return rings % 2 ? distance(at, area) : -distance(at, area);
}

bool runs_an_edge_twice(const Shape& shape) {
  using Corner = std::pair<double, double>;
  std::set<std::pair<Corner, Corner>> edges;
  for (const Part& part : shape.parts) {
    for (std::size_t i = 1; i < part.size(); ++i) {
      const Corner a{part[i - 1].x, part[i - 1].y}, b{part[i].x, part[i].y};
      // minmax() puts the ends in order, so a segment and its way back are the same entry.
      // Coordinates must be equal; a partial overlap is not found.
      if (!edges.insert(std::minmax(a, b)).second) return true;
    }
  }
  return false;
}

Shape tile_borders(const KN_Mbr& extent, int32_t level) {
  Shape borders{Geometry::polyline, {}};
  // Levels start at 1, with one tile. Level 3 has 4 to a side: an extent from 0 to 100 gets lines
  // at 0, 25, 50, 75 and 100, which include those of the levels above.
  const int32_t tiles = 1 << (level - 1);
  for (int32_t i = 0; i <= tiles; ++i) {
    const double x = std::lerp(extent.xmin, extent.xmax, static_cast<double>(i) / tiles),
                 y = std::lerp(extent.ymin, extent.ymax, static_cast<double>(i) / tiles);
    borders.parts.push_back({{x, extent.ymin}, {x, extent.ymax}});
    borders.parts.push_back({{extent.xmin, y}, {extent.xmax, y}});
  }
  return borders;
}

bool has_near_misses(const std::vector<const memory_host::Class*>& classes, const KN_Mbr& extent,
                     int32_t level, double reach) {
  constexpr double kRounding = 1e-9, kFlat = 0.01;
  std::vector<std::pair<Vertex, Vertex>> segments;  // a point counts as one
  std::vector<Vertex> places;
  const auto take = [&](const Shape& shape) {
    // 1 for lines and areas, which pair each vertex with the one before; 0 for points, which pair
    // with themselves.
    const std::size_t first = has_segments(shape);
    for (const Part& part : shape.parts) {
      places.insert(places.end(), part.begin(), part.end());
      for (std::size_t i = first; i < part.size(); ++i)
        segments.emplace_back(part[i - first], part[i]);
    }
  };
  take(tile_borders(extent, level));
  for (const memory_host::Class* cls : classes)
    for (const auto& [id, feature] : cls->features)
      take(memory_host::read_shape(feature.shape.data()));
  for (const auto& [a, b] : segments) {
    for (const auto& [c, d] : segments) {
      const double of_c = turn(a, b, c), of_d = turn(a, b, d);
      // Each pair comes up in both orders, but c lies left and d right in only one of them, so a
      // crossing is taken once.
      if (of_c <= 0 || of_d >= 0 || turn(c, d, a) * turn(c, d, b) >= 0) continue;
      const double lengths = std::hypot(b.x - a.x, b.y - a.y) * std::hypot(d.x - c.x, d.y - c.y);
      // The difference is the product of both lengths and the sine of the angle between them, so
      // this catches crossings flatter than about 0.57 degrees.
      if (of_c - of_d < kFlat * lengths) return true;
      const double share = of_c / (of_c - of_d);
      places.push_back({std::lerp(c.x, d.x, share), std::lerp(c.y, d.y, share)});
    }
  }
  return std::ranges::any_of(places, [&](const Vertex& at) {
    return std::ranges::any_of(segments, [&](const auto& segment) {
      const double apart = distance(at, segment.first, segment.second);
      // A computed crossing may fall slightly off its own segments, which must not count as a near
      // miss.
      return apart > kRounding && apart < reach;
    });
  });
}

}  // namespace dense
