#pragma once

// Random data that are hard on the engine, and the measures that laws about them need. Features lie
// on a small lattice whose step is a few tolerances: they touch, overlap, run along each other and
// collapse. Areas are valid; lines may cross themselves and turn back.
//
//   for (const uint32_t seed : dense::seeds(1000)) {
//     const dense::Graph data = dense::Random(seed).graph({1, 3});
//     dense::Session session(data);
//     ASSERT_EQ(KN_Graph_Integrate(nullptr, session.graph), KN_OK) << data;
//   }

#include <ostream>
#include <random>
#include <ranges>

#include "memory_host.h"

namespace dense {

using memory_host::Shape;
using memory_host::Vertex;

struct Layer {
  int32_t type;  // of the class
  std::vector<Shape> shapes{};
  uint32_t rank = 1;
  double weight = 1;
};

struct Graph {
  std::vector<Layer> layers;
  double tolerance = 0.001;
  bool roomy = false;  // the features are much larger than the tolerance
  KN_Mbr extent{0, 0, 100, 100};
};
std::ostream& operator<<(std::ostream& out, const Shape& shape);
std::ostream& operator<<(std::ostream& out, const Graph& graph);

// 0 to count - 1. DENSE_SEEDS="5000 6000" in the environment asks for 5000 to 5999 instead.
std::ranges::iota_view<uint32_t, uint32_t> seeds(uint32_t count);

// The seed chooses the lattice too. One in five is roomy: features still meet in all the awkward
// ways there, but nothing has to move, so that a wrong result cannot hide within the tolerance.
class Random {
 public:
  explicit Random(uint32_t seed);

  int32_t between(int32_t least, int32_t most);
  Shape points();
  Shape line();
  Shape area();  // may have a hole or a second part

  // Classes of these types with up to `most` features each, of mixed ranks and weights.
  Graph graph(const std::vector<int32_t>& types, int32_t most = 3);

 private:
  Vertex node();
  std::vector<Vertex> ring();
  Shape on_lattice(Shape shape) const;

  std::mt19937 numbers_;
  double tolerance_, step_;
  int32_t size_;  // in steps
};

// A started engine with an open graph that holds the data, which must outlive it. Each feature has
// an attribute "name": "A1" is the first one of the first class. A layer without shapes serves as
// an output class.
class Session {
 public:
  explicit Session(const Graph& data);
  ~Session();

  KN_Class* open(std::size_t layer);

  // The shapes of the data that the rows of a feature name.
  std::vector<const Shape*> sources(const memory_host::Feature& feature) const;

  memory_host::MemoryHost host;
  std::vector<memory_host::Class*> classes;
  void* context = nullptr;
  KN_Graph* graph = nullptr;

 private:
  const Graph& data_;
};

// The vertices of a shape and the middles of its segments.
std::vector<Vertex> samples(const Shape& shape);

// To the points, the lines or the outline of a shape; infinite for an empty one.
double distance(const Vertex& from, const Shape& to);

// The distance to the outline of an area, negative outside it.
double depth(const Vertex& at, const Shape& area);

bool runs_an_edge_twice(const Shape& shape);

// The borders between tiles down to a level, as lines.
Shape tile_borders(const KN_Mbr& extent, int32_t level);

// Whether a vertex, a point or a crossing of the classes' features and the borders down to a level
// comes within reach of a segment or point without lying on it, or segments cross so flatly that
// rounding moves their crossing far along them. Another form of an operation may then merge
// otherwise. Else all forms must give the same, to some ten tolerances.
bool has_near_misses(const std::vector<const memory_host::Class*>& classes, const KN_Mbr& extent,
                     int32_t level, double reach);

}  // namespace dense
