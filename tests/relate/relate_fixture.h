/*
 * Gives the relate tests an engine session over a host in memory, and the vocabulary they ask
 * with. A Session turns the layers of a dense::Graph into host classes, starts the engine and
 * opens what a query needs. call() then takes a function from the Pairing, hands it the Relation
 * and what the Ask says, and the host collects tuples and drop-outs until the next call clears
 * them. The helpers at the end build the shapes that go in.
 */
#pragma once

// Relates as a host calls them, on the classes of tests/support/dense_data.h. The first class is
// the one that is queried; features are numbered from 1 in each.

#include <gtest/gtest.h>

#include <array>
#include <optional>
#include <vector>

#include "glenvor/relate.h"
#include "runtime/context.h"
#include "tests/support/dense_data.h"
#include "tests/support/print_status.h"

namespace relate_test {

using memory_host::Geometry;
using memory_host::Shape;
using memory_host::Vertex;
using Tuple = std::array<int32_t, 4>;
using Tuples = std::vector<Tuple>;

// Both pointers take their type from the functions for two areas, so the functions of the other
// pairings must have the same signature. The name is the key of the table in laws_test.cpp and
// becomes part of test names, so it must be unique and alphanumeric.
struct Pairing {
  const char* name;
  int32_t first, second;
  decltype(&KN_Graph_Area_Relate_Area) whole;
  decltype(&KN_Graph_Area_Relate_Area_Chunked) chunked;

  bool has_lines() const { return first == KN_CLASS_LINES || second == KN_CLASS_LINES; }
};

inline const Pairing AA{"AA", KN_CLASS_AREAS, KN_CLASS_AREAS, KN_Graph_Area_Relate_Area,
                        KN_Graph_Area_Relate_Area_Chunked};
inline const Pairing LA{"LA", KN_CLASS_LINES, KN_CLASS_AREAS, KN_Graph_Line_Relate_Area,
                        KN_Graph_Line_Relate_Area_Chunked};
inline const Pairing PA{"PA", KN_CLASS_POINTS, KN_CLASS_AREAS, KN_Graph_Point_Relate_Area,
                        KN_Graph_Point_Relate_Area_Chunked};
inline const Pairing LL{"LL", KN_CLASS_LINES, KN_CLASS_LINES, KN_Graph_Line_Relate_Line,
                        KN_Graph_Line_Relate_Line_Chunked};
inline const Pairing PL{"PL", KN_CLASS_POINTS, KN_CLASS_LINES, KN_Graph_Point_Relate_Line,
                        KN_Graph_Point_Relate_Line_Chunked};
inline const Pairing PP{"PP", KN_CLASS_POINTS, KN_CLASS_POINTS, KN_Graph_Point_Relate_Point,
                        KN_Graph_Point_Relate_Point_Chunked};

// GoogleTest finds this by argument-dependent lookup, and PrintToStringParamName() builds the test
// names from it.
inline void PrintTo(const Pairing& pairing, std::ostream* out) {
  *out << pairing.name;
}

// Names itself where an expectation fails.
struct Relation {
  KN_OPTION option{};
  const char* name = "";

  // Lets a relation be passed as an option, compared, or used as a map key. Only the option counts
  // there, not the name.
  constexpr operator KN_OPTION() const { return option; }
};

inline std::ostream& operator<<(std::ostream& out, const Relation& relation) {
  return out << relation.name;
}

inline constexpr Relation kAdjoins{KN_OPTION_RELATE_ADJOINS, "adjoins"};
inline constexpr Relation kInteriorsMeet{KN_OPTION_RELATE_INTERIORS_MEET, "interiors meet"};
inline constexpr Relation kTouchesAlong{KN_OPTION_RELATE_TOUCHES_ALONG, "touches along"};
inline constexpr Relation kTouchesAtPoints{KN_OPTION_RELATE_TOUCHES_AT_POINTS, "touches at points"};
inline constexpr Relation kTouches{KN_OPTION_RELATE_TOUCHES, "touches"};
inline constexpr Relation kWithin{KN_OPTION_RELATE_WITHIN, "within"};
inline constexpr Relation kCoveredBy{KN_OPTION_RELATE_COVERED_BY, "covered by"};
inline constexpr Relation kOverlaps{KN_OPTION_RELATE_OVERLAPS, "overlaps"};
inline constexpr Relation kCrosses{KN_OPTION_RELATE_CROSSES, "crosses"};
inline constexpr Relation kRunsAlong{KN_OPTION_RELATE_RUNS_ALONG, "runs along"};
inline constexpr Relation kAtEnd{KN_OPTION_RELATE_AT_END, "at end"};
inline constexpr Relation kInnerVertex{KN_OPTION_RELATE_INNER_VERTEX, "inner vertex"};
inline constexpr Relation kEndsMeet{KN_OPTION_RELATE_ENDS_MEET, "ends meet"};
inline constexpr Relation kMeetsOutline{KN_OPTION_RELATE_MEETS_OUTLINE, "meets outline"};
inline constexpr Relation kIntersects{KN_OPTION_RELATE_INTERSECTS, "intersects"};
inline constexpr Relation kDisjoint{KN_OPTION_RELATE_DISJOINT, "disjoint"};
inline constexpr Relation kEquals{KN_OPTION_RELATE_EQUALS, "equals"};

// Keeps the order of sending, so comparing two lists also compares their order.
inline Tuples tuples_of(const std::vector<KN_RelationTuple>& sent) {
  Tuples tuples;
  for (const KN_RelationTuple& t : sent) tuples.push_back({t.class_a, t.id_a, t.class_b, t.id_b});
  return tuples;
}

// Tests fill this by position as well as by name, so the order of the fields matters: {{1}, level}
// sets selection and start_level. The whole form ignores the last two.
struct Ask {
  std::vector<int64_t> selection = {};
  int32_t start_level = 0;  // 0: the whole form
  int32_t bottom_level = 4;
  KN_Class* tiles = nullptr;
};

enum class DropOuts { unwanted, wanted };

class Session {
 public:
  // The data needs at least one layer, since the first class is opened as the queried one. Steps
  // are checked with EXPECT because the ASSERT macros of GoogleTest cannot be used in a
  // constructor.
  explicit Session(const dense::Graph& data, DropOuts drop_outs = DropOuts::unwanted) {
    host.params.xy_tolerance = data.tolerance;
    host.wants_drop_outs = drop_outs == DropOuts::wanted;
    for (const dense::Layer& layer : data.layers) {
      auto& cls = host.add_class("class" + std::to_string(classes.size() + 1), layer.type);
      cls.name.xy_rank = layer.rank;
      cls.name.weight = layer.weight;
      for (const Shape& shape : layer.shapes) cls.add(shape);
      classes.push_back(&cls);
    }
    EXPECT_EQ(KN_Engine_Start(), KN_OK);
    EXPECT_EQ(host.open_context(&context), KN_OK);
    EXPECT_EQ(KN_Graph_Open(context, host.name, &graph), KN_OK);
    EXPECT_EQ(KN_Class_Open(graph, classes[0]->name, &queried), KN_OK);
  }
  // The hook is removed first, so that nothing a test left there runs while the context closes.
  // The engine stops last.
  ~Session() {
    host.before_callback = nullptr;
    EXPECT_EQ(KN_Context_Close(context), KN_OK);
    EXPECT_EQ(KN_Engine_Stop(), KN_OK);
  }

  // ask is a copy because the selection is passed as pointers to its ids, which must be mutable
  // and last for the call. A null ends the list; an empty selection is that null alone.
  KN_Status call(const Pairing& pairing, const Relation& relation, Ask ask = {}) {
    host.relations.clear();
    host.drop_outs.clear();
    std::vector<int64_t*> selection;
    for (int64_t& id : ask.selection) selection.push_back(&id);
    selection.push_back(nullptr);
    if (!ask.start_level) return pairing.whole(queried, selection.data(), relation);
    return pairing.chunked(queried, selection.data(), relation, ask.tiles, ask.start_level,
                           ask.bottom_level, nullptr);
  }

  // A failed status is recorded but does not end the test; whatever the host has collected is
  // still returned.
  Tuples relate(const Pairing& pairing, const Relation& relation, const Ask& ask = {}) {
    EXPECT_EQ(call(pairing, relation, ask), KN_OK) << pairing.name << ' ' << relation;
    return tuples_of(host.relations);
  }

  Tuples drop_outs() const { return tuples_of(host.drop_outs); }
  // The engine's own type behind the opaque handle, for tests that set limits or call internal
  // functions.
  KN_Context& inside() { return *static_cast<KN_Context*>(context); }

  memory_host::MemoryHost host{{0, 0, 100, 100}};
  std::vector<memory_host::Class*> classes;
  void* context = nullptr;
  KN_Graph* graph = nullptr;
  KN_Class* queried = nullptr;
};

// Clockwise from the lower left, with the first corner repeated to close the ring.
inline std::vector<Vertex> ring(double xmin, double ymin, double xmax, double ymax) {
  return {{xmin, ymin}, {xmin, ymax}, {xmax, ymax}, {xmax, ymin}, {xmin, ymin}};
}
inline Shape box(double xmin, double ymin, double xmax, double ymax) {
  return {Geometry::polygon, {ring(xmin, ymin, xmax, ymax)}};
}
inline Shape lines(std::vector<std::vector<Vertex>> parts) {
  return {Geometry::polyline, std::move(parts)};
}
inline Shape line(std::vector<Vertex> vertices) {
  return lines({std::move(vertices)});
}
inline Shape points(std::vector<Vertex> vertices) {
  return {Geometry::multipoint, {std::move(vertices)}};
}
inline Shape point(double x, double y) {
  return {Geometry::point, {{{x, y}}}};
}

}  // namespace relate_test
