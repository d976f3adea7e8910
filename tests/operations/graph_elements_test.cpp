#include <gmock/gmock.h>

#include "tests/operations/operation_fixture.h"
#include "tests/support/dense_data.h"
#include "tests/support/measures.h"

namespace {

using testing::IsSupersetOf;
using testing::UnorderedElementsAre;

Drawings shapes(const Class& cls) {
  Drawings drawn;
  for (const auto& [id, feature] : cls.features) drawn.push_back(draw(feature));
  return drawn;
}

class GraphElementsTest : public OperationTest {
 protected:
  void open() {
    start();
    arc_class = open_class(arcs);
    node_class = open_class(nodes);
  }
  void add_neighbours() {
    add(parcels, "A", Geometry::polygon, {box(10, 10, 20, 20)});
    add(parcels, "B", Geometry::polygon, {box(20, 10, 30, 20)});
    add(roads, "L", Geometry::polyline, {{{15, 5}, {15, 15}}});
    add(towns, "P", Geometry::point, {{{60, 60}}});
    add(towns, "Q", Geometry::point, {{{25, 20}}});
    open();
  }

  Class& roads = host.add_class("roads", KN_CLASS_LINES);
  Class& parcels = host.add_class("parcels", KN_CLASS_AREAS);
  Class& towns = host.add_class("towns", KN_CLASS_POINTS);
  Class& arcs = host.add_class("arcs", KN_CLASS_LINES);
  Class& nodes = host.add_class("nodes", KN_CLASS_POINTS);
  KN_Class *arc_class = nullptr, *node_class = nullptr;
  int32_t integrated = -1;
};

TEST_F(GraphElementsTest, ArcsKnowWhatTheyLieOn) {
  add_neighbours();
  ASSERT_EQ(KN_Graph_Get_Arcs(nullptr, graph, arc_class, &integrated), KN_OK);
  EXPECT_EQ(integrated, 0);
  EXPECT_EQ(arcs.features.size(), 7u);
  EXPECT_THAT(shapes(arcs), IsSupersetOf({"A+B (20 20, 20 10)", "L (15 5, 15 10)"}));
}

TEST_F(GraphElementsTest, ArcsKnowWhatLiesLeftAndRight) {
  add_neighbours();
  ASSERT_EQ(KN_Graph_Get_Arcs_With_LeftRights(nullptr, graph, arc_class, nullptr), KN_OK);
  EXPECT_THAT(shapes(arcs), IsSupersetOf({"A+B+1B+2A (20 20, 20 10)", "L+1A+2A (15 10, 15 15)"}));
}

// Cut at the vertex of the other, half of a segment falls where it rose as a whole.
TEST_F(GraphElementsTest, ArcsAreWholeAlongALevelEdge) {
  add(parcels, "A", Geometry::polygon, {box(10, 10, 30, 20)});
  add(parcels, "B", Geometry::polygon,
      {{{10, 20}, {10, 30}, {30, 30}, {30, 20}, {20, 20.0002}, {10, 20}}});
  open();
  ASSERT_EQ(KN_Graph_Get_Arcs_With_LeftRights(nullptr, graph, arc_class, nullptr), KN_OK);
  EXPECT_THAT(shapes(arcs),
              UnorderedElementsAre("A+2A (10 10, 10 20)", "A+2A (30 20, 30 10, 10 10)",
                                   "A+B+1B+2A (10 20, 20 20.0001, 30 20)",
                                   "B+2B (10 20, 10 30, 30 30, 30 20)"));
}

TEST_F(GraphElementsTest, NodesAreThePointsOfTheGraph) {
  add(towns, "O", Geometry::point, {{{60, 60.0004}}});
  add_neighbours();
  ASSERT_EQ(KN_Graph_Get_Topo_Elements(nullptr, graph, arc_class, node_class, &integrated), KN_OK);
  EXPECT_EQ(arcs.features.size(), 8u);
  EXPECT_THAT(shapes(nodes), UnorderedElementsAre("Q (25 20)", "O+P (60 60.0002)"));
}

// In plan it is a point, and the processor reads it as one.
TEST_F(GraphElementsTest, AnUprightLineCutsArcsButIsNoNode) {
  roads.has_z = true;
  roads.add({Geometry::polyline, {{{10, 10, 0}, {50, 10, 0}}}, true});
  for (const double x : {30, 50}) roads.add({Geometry::polyline, {{{x, 10, 0}, {x, 10, 9}}}, true});
  add(towns, "P", Geometry::point, {{{10, 10}}});
  open();
  ASSERT_EQ(KN_Graph_Get_Topo_Elements(nullptr, graph, arc_class, node_class, nullptr), KN_OK);
  EXPECT_EQ(arcs.features.size(), 2u);
  EXPECT_THAT(shapes(nodes), UnorderedElementsAre("P (10 10)"));
}

TEST_F(GraphElementsTest, IntegratesAndGivesTheArcs) {
  add_neighbours();
  ASSERT_EQ(KN_Graph_Integrate_And_Get_Arcs(nullptr, graph, arc_class), KN_OK);
  EXPECT_EQ(arcs.features.size(), 6u);
  EXPECT_EQ(shapes(roads), Drawings{"L (15 5, 15 10, 15 15)"});
}

TEST_F(GraphElementsTest, AnEmptyGraphHasNoElements) {
  open();
  for (const bool only_errors : {false, true}) {
    if (only_errors) {
      for (Class* cls : {&roads, &parcels, &towns, &arcs, &nodes}) cls->name.type = 11;
      for (KN_ClassName** name = graph->classes; *name; ++name) (*name)->type = 11;
    }
    int32_t flags[3] = {};
    EXPECT_EQ(KN_Graph_Get_Arcs(nullptr, graph, arc_class, &flags[0]), KN_OK);
    EXPECT_EQ(KN_Graph_Get_Arcs_With_LeftRights(nullptr, graph, arc_class, &flags[1]), KN_OK);
    EXPECT_EQ(KN_Graph_Get_Topo_Elements(nullptr, graph, arc_class, node_class, &flags[2]), KN_OK);
    EXPECT_THAT(flags, testing::Each(1));
    EXPECT_EQ(KN_Graph_Integrate_And_Get_Arcs(nullptr, graph, arc_class), KN_OK);
    EXPECT_EQ(KN_Graph_Integrate_And_Get_Polygons(nullptr, graph, arc_class), KN_OK);
    EXPECT_EQ(news().find_first_not_of('x'), std::string::npos);
  }
}

TEST_F(GraphElementsTest, OnlyTheElementsCloseClassesWhenTheyFail) {
  open();
  EXPECT_EQ(KN_Graph_Get_Arcs(nullptr, nullptr, arc_class, nullptr),
            (KN_Status{2, KN_STATUS_NULL_ITEM}));
  EXPECT_EQ(KN_Graph_Integrate_And_Get_Arcs(nullptr, graph, nullptr),
            (KN_Status{2, KN_STATUS_NULL_CLASS}));
  KN_ClassName* const first = std::exchange(graph->classes[0], nullptr);
  EXPECT_EQ(KN_Graph_Get_Arcs_With_LeftRights(nullptr, graph, arc_class, nullptr),
            (KN_Status{2, KN_STATUS_NO_CLASSES}));
  EXPECT_EQ(inside().classes.size(), 2);
  EXPECT_EQ(KN_Graph_Get_Topo_Elements(nullptr, graph, arc_class, node_class, nullptr),
            (KN_Status{2, KN_STATUS_NO_CLASSES}));
  EXPECT_EQ(inside().classes.size(), 0);
  graph->classes[0] = first;
}

// ---- Laws

// Areas of two classes, lines of both types, points, and an empty class for the results.
dense::Graph random_graph(uint32_t seed, int32_t output_type) {
  dense::Graph data = dense::Random(seed).graph(
      {KN_CLASS_AREAS, KN_CLASS_POLYGONS, KN_CLASS_LINES, KN_CLASS_ARCS, KN_CLASS_NODES});
  data.layers.push_back({output_type});
  return data;
}
constexpr std::size_t kOutput = 5;

// Calls check(name, shape) for the areas of such a graph.
template <class Check>
void each_area(const dense::Graph& data, Check&& check) {
  for (const char letter : {'A', 'B'})
    for (int number = 0; const dense::Shape& shape : data.layers[letter - 'A'].shapes)
      check(letter + std::to_string(++number), shape);
}

// Vertices that cluster can move by a few tolerances.
double slack(const dense::Graph& data, const dense::Shape& area) {
  return 4 * data.tolerance * outline_length(area);
}

double area_under(const dense::Shape& line) {
  const Part& at = line.parts.at(0);
  double area = 0;
  for (std::size_t i = 1; i < at.size(); ++i)
    area += (at[i].x - at[i - 1].x) * (at[i].y + at[i - 1].y) / 2;
  return area;
}

TEST(GraphElementsLaws, SideCodesGiveTheAreasBack) {
  for (const uint32_t seed : dense::seeds(100)) {
    const dense::Graph data = random_graph(seed, KN_CLASS_LINES);
    dense::Session session(data);
    ASSERT_EQ(
        KN_Graph_Get_Arcs_With_LeftRights(nullptr, session.graph, session.open(kOutput), nullptr),
        KN_OK)
        << data;
    std::map<std::string, double> areas;
    for (const auto& [id, arc] : session.classes[kOutput]->features)
      for (const memory_host::Row& row : arc.rows)
        if (const auto side = value_in<int32_t>(row, "$SideCode"))
          areas[value_in<std::string>(row, "name")] +=
              (side == 2 ? 1 : -1) * area_under(stored_shape(arc));
    each_area(data, [&](const std::string& name, const dense::Shape& shape) {
      ASSERT_NEAR(areas[name], shape_area(shape), slack(data, shape)) << seed << name << data;
    });
  }
}

std::vector<Drawings> inputs(const dense::Session& session) {
  std::vector<Drawings> drawn;
  for (std::size_t i = 0; i < kOutput; ++i) drawn.push_back(drawings(*session.classes[i]));
  return drawn;
}

TEST(GraphElementsLaws, BothIntegrationsLeaveTheGraphAsThePlainOneDoes) {
  for (const uint32_t seed : dense::seeds(40)) {
    for (const bool polygons : {false, true}) {
      const dense::Graph data = random_graph(seed, polygons ? KN_CLASS_AREAS : KN_CLASS_LINES);
      dense::Session plain(data), session(data);
      ASSERT_EQ(KN_Graph_Integrate(nullptr, plain.graph), KN_OK) << data;
      const auto integrate =
          polygons ? KN_Graph_Integrate_And_Get_Polygons : KN_Graph_Integrate_And_Get_Arcs;
      KN_Class* const output = session.open(kOutput);
      ASSERT_EQ(integrate(nullptr, session.graph, output), KN_OK) << data;
      ASSERT_EQ(inputs(session), inputs(plain)) << seed << data;

      Class& elements = *session.classes[kOutput];
      if (polygons) {
        each_area(data, [&](const std::string& name, const dense::Shape&) {
          ASSERT_NEAR(area_named(elements, name), area_named(*session.classes[name[0] - 'A'], name),
                      1e-9)
              << seed << name << data;
        });
      } else {
        for (const auto& [id, arc] : elements.features)
          for (const dense::Shape* source : session.sources(arc))
            for (const dense::Vertex& at : dense::samples(stored_shape(arc)))
              ASSERT_LT(dense::distance(at, *source), 10 * data.tolerance) << seed << data;
      }
      if (!data.roomy) continue;
      int32_t integrated = 0;
      elements.features.clear();
      ASSERT_EQ(KN_Graph_Get_Arcs(nullptr, session.graph, output, &integrated), KN_OK) << data;
      ASSERT_EQ(integrated, 1) << seed << data;
    }
  }
}

}  // namespace
