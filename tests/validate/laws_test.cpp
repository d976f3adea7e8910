// Random rectangles, lines and points on a lattice, under rules of all named types. A model that
// looks at every cell, edge and node says what has to be found.

#include <algorithm>
#include <iterator>
#include <random>

#include "tests/support/dense_data.h"
#include "tests/validate/scene.h"

namespace {

using namespace validation;

// Nodes run from 0 to 5 in both directions and cells from 0 to 4, with 10 units between
// neighbours.
constexpr int kSize = 5, kStep = 10;

using Node = std::pair<int, int>;
using Edge = std::pair<Node, Node>;  // the lesser first

Edge edge(Node a, Node b) {
  // Gives an edge the same key from both directions: (2, 1) to (1, 1) becomes (1, 1) to (2, 1).
  // The pair of references is copied into an `Edge` before the parameters end.
  return std::minmax(a, b);
}

// Cells are named by their lower left nodes.
struct Thing {
  int32_t cls;
  int64_t id;
  int32_t subtype;
  Shape shape{};
  std::set<Node> cells{}, nodes{};  // an area has the nodes of its outline
  // Of lines, gathered over their parts: first and last nodes, nodes passed on the way, and starts
  // to which a part returns. One node may be in more than one of these sets.
  std::set<Node> ends{}, inner{}, closed{};
  // A multiset, so that a line running over the same edge twice can be told from one that does it
  // once.
  std::multiset<Edge> edges{};

  // Of an area, the outline included.
  bool covers(const Edge& e) const { return edges.count(e) || cells.count(e.first); }
};

struct Data {
  std::vector<Thing> things;
  std::vector<KN_RuleInstance> rules;
};

struct Signature {
  int32_t type, class1, class2;  // the first class of each geometry; 0 for the same class
};
// `Maker` adds 0 or 1 to each class, so a rule takes either of the two classes of a geometry. With
// a second class given, both sides may still turn out to be the same class.
constexpr Signature kSignatures[] = {
    {1, A, 0},  {3, A, 0},  {8, A, A},  {4, A, A},  {5, A, A},  {7, A, A},  {6, A, A},
    {38, A, A}, {37, A, L}, {43, A, P}, {16, A, P}, {10, L, A}, {11, L, A}, {26, L, L},
    {19, L, 0}, {28, L, L}, {20, L, 0}, {45, L, L}, {41, L, 0}, {46, L, L}, {21, L, 0},
    {22, L, 0}, {25, L, 0}, {48, L, 0}, {39, L, 0}, {40, L, 0}, {44, L, 0}, {42, L, P},
    {13, P, A}, {15, P, A}, {29, P, L}, {31, P, L}, {34, P, 0}, {35, P, P}};

class Maker {
 public:
  explicit Maker(uint32_t seed) : numbers_(seed) {}

  // Few rules make other runs than many.
  Data data() {
    // The draws follow one another in a fixed order, and braces evaluate theirs from left to
    // right. One draw more or less changes whatever comes after it for a seed, the rules included.
    Data data;
    for (int32_t cls = A; cls <= Q; ++cls) {
      // Each class gets 0 to 4 things with ids from 1. `fill` depends on this, because the scene
      // numbers its features in the same order.
      for (int64_t id = 1, count = below(5); id <= count; ++id) {
        Thing& thing = data.things.emplace_back(Thing{cls, id, below(2)});
        cls <= B ? make_area(thing) : cls <= M ? make_line(thing) : make_points(thing);
      }
    }
    for (int32_t id = 1, count = below(2) ? 1 + below(3) : 50; id <= count; ++id) {
      const Signature& of = kSignatures[below(std::size(kSignatures))];
      // The id stays unique and shows the type: the third rule, if of type 38, is 338. A subtype
      // counts in one of four cases.
      KN_RuleInstance rule{of.type,  100 * id + of.type, of.class1 + below(2), of.class2 + below(2),
                           below(2), below(2),           below(4) == 0,        below(4) == 0};
      // Both sides of such a rule have to be the same things, so the subtype is copied along with
      // the class.
      if (!of.class2) {
        rule.class2 = rule.class1;
        rule.subtype2 = rule.subtype1;
        rule.uses_subtype2 = rule.uses_subtype1;
      }
      data.rules.push_back(rule);
    }
    return data;
  }

 private:
  // Uses the remainder and not a library distribution, whose results may differ between platforms,
  // while those of `mt19937` are fixed. `count` must be above 0.
  int below(int count) { return static_cast<int>(numbers_() % count); }
  Node node() { return {below(kSize + 1), below(kSize + 1)}; }
  static Vertex place(Node n) { return {double(kStep * n.first), double(kStep * n.second)}; }

  void make_area(Thing& area) {
    const int x0 = below(kSize), y0 = below(kSize);
    // At least one cell wide and never past the lattice: from x0 = 4 the only choice is 5.
    const int x1 = x0 + 1 + below(kSize - x0), y1 = y0 + 1 + below(kSize - y0);
    area.shape = box(kStep * x0, kStep * y0, kStep * x1, kStep * y1);
    for (int x = x0; x < x1; ++x) {
      for (int y = y0; y < y1; ++y) area.cells.insert({x, y});
      for (const int y : {y0, y1}) area.edges.insert({{x, y}, {x + 1, y}});
    }
    for (int y = y0; y < y1; ++y)
      for (const int x : {x0, x1}) area.edges.insert({{x, y}, {x, y + 1}});
    // Taken from the outline, so nodes inside the area are missing. `lies_inside` and the rules
    // for points rely on that.
    for (const auto& [from, to] : area.edges) area.nodes.insert({from, to});
  }

  // Only its corners are vertices.
  void make_line(Thing& line) {
    line.shape.geometry = Geometry::polyline;
    for (int parts = below(5) ? 1 : 2; parts; --parts) {
      std::vector<Node> path{{1 + below(3), 1 + below(3)}};
      auto& vertices = line.shape.parts.emplace_back(1, place(path[0]));
      for (int legs = 1 + below(5); legs; --legs) {
        Node at = path.back();
        int& moved = below(2) ? at.first : at.second;
        // Moves by 1 to 5 modulo 6, so a leg is never empty: from 4 with a draw of 3 it is 8 % 6 =
        // 2. The next leg may turn back along the same axis, which is how edges come up twice.
        const int goal = (moved + 1 + below(kSize)) % (kSize + 1);
        while (moved != goal) {
          // `moved` is a coordinate of `at`, so `at` goes one node on while `path.back()` is still
          // the node before it.
          moved += moved < goal ? 1 : -1;
          line.edges.insert(edge(path.back(), at));
          path.push_back(at);
        }
        vertices.push_back(place(at));
      }
      line.nodes.insert(path.begin(), path.end());
      // There is at least one leg of at least one step, so the path has two nodes or more and this
      // range is valid.
      line.inner.insert(path.begin() + 1, path.end() - 1);
      line.ends.insert({path.front(), path.back()});
      if (path.front() == path.back()) line.closed.insert(path.front());
    }
  }

  void make_points(Thing& points) {
    points.nodes = {node()};
    // The second node may equal the first. The set then has one node and the shape is a plain
    // point.
    if (below(4) == 0) points.nodes.insert(node());
    points.shape = {points.nodes.size() == 1 ? Geometry::point : Geometry::multipoint, {{}}};
    for (const Node& n : points.nodes) points.shape.parts[0].push_back(place(n));
  }

  std::mt19937 numbers_;
};

// ---- The model

using Things = std::vector<const Thing*>;

// Finds the things whose chosen set contains `at`, in the order of the data. A thing is listed
// once even if its multiset has the edge twice.
template <class Element>
Things having(const Things& things, Element Thing::*set, const typename Element::value_type& at) {
  Things found;
  for (const Thing* thing : things)
    if ((thing->*set).count(at)) found.push_back(thing);
  return found;
}

class Model {
 public:
  Model(const Data& data, const KN_RuleInstance& rule, Tally& tally) : rule_(rule), tally_(tally) {
    // With one class on both sides a thing can be in both lists, so the checks below have to
    // expect a thing that meets itself.
    for (const Thing& thing : data.things) {
      if (thing.cls == rule.class1 && (!rule.uses_subtype1 || thing.subtype == rule.subtype1))
        first_.push_back(&thing);
      if (thing.cls == rule.class2 && (!rule.uses_subtype2 || thing.subtype == rule.subtype2))
        second_.push_back(&thing);
    }
    // Each edge is visited once, from its lesser node. The cell named by that node lies above or
    // to the right of it, and the one passed along lies on the other side. Cells and edges past
    // the border belong to no thing, so the last row and column need no special case.
    for (int x = 0; x <= kSize; ++x) {
      for (int y = 0; y <= kSize; ++y) {
        at_cell({x, y});
        at_edge({{x, y}, {x + 1, y}}, {x, y - 1});
        at_edge({{x, y}, {x, y + 1}}, {x - 1, y});
        at_node({x, y});
      }
    }
    // Comes after the cells on purpose: for type 6 it replaces the area summed over uncovered
    // cells by the area of the whole thing. Lines have no cells, so their area is 0 and they get a
    // length instead.
    for (const Thing* thing : first_)
      if (fails_as_a_whole(*thing)) {
        Tally::Sum& sum = error(thing);
        sum.area = kStep * kStep * double(thing->cells.size());
        if (thing->cls > B) sum.length = kStep * double(thing->edges.size());
      }
  }

 private:
  bool is(std::initializer_list<int32_t> types) const {
    return std::ranges::count(types, rule_.type);
  }

  Tally::Sum& error(const Thing* a, const Thing* b = nullptr) {
    // Two things of one class are named with the lesser id first, so what is found from either
    // side adds up in one error. A missing thing stands as class 0 and id 0.
    if (a && b && a->cls == b->cls && a->id > b->id) std::swap(a, b);
    return tally_.errors[{rule_.id, a ? a->cls : 0, a ? a->id : 0, b ? b->cls : 0, b ? b->id : 0}];
  }

  static std::set<std::pair<const Thing*, const Thing*>> pairs(const Things& as, const Things& bs) {
    // Leaves out a thing paired with itself. Within a class (a, b) and (b, a) become one pair; the
    // pointers may be compared because they point into one vector.
    std::set<std::pair<const Thing*, const Thing*>> found;
    for (const Thing* a : as)
      for (const Thing* b : bs)
        if (a != b) found.insert(a->cls == b->cls && b < a ? std::pair{b, a} : std::pair{a, b});
    return found;
  }

  void at_cell(Node cell) {
    const Things as = having(first_, &Thing::cells, cell),
                 bs = having(second_, &Thing::cells, cell);
    auto overlaps = is({3, 8}) ? pairs(as, bs) : pairs({}, {});
    // Here the overlaps are looked for within each side, not between them. If both sides are the
    // same things, merging keeps each pair once.
    if (is({6})) overlaps = pairs(as, as), overlaps.merge(pairs(bs, bs));
    for (const auto& [a, b] : overlaps) error(a, b).area += kStep * kStep;
    // Type 4 asks only for cells of the first side without the second, while 5 and 6 ask in both
    // directions.
    if (is({4, 5, 6}) && bs.empty())
      for (const Thing* a : as) error(a).area += kStep * kStep;
    if (is({5, 6}) && as.empty())
      for (const Thing* b : bs) error(nullptr, b).area += kStep * kStep;
  }

  void at_edge(const Edge& e, Node other_side) {
    const Things as = having(first_, &Thing::edges, e), bs = having(second_, &Thing::edges, e);
    // An edge with areas on exactly one side bounds the covered ground. The error belongs to the
    // class and names no thing.
    if (is({1}) && having(first_, &Thing::cells, e.first).empty() !=
                       having(first_, &Thing::cells, other_side).empty())
      tally_.errors[{rule_.id, rule_.class1}].length += kStep;
    // An edge that a line runs over three times still counts 10, as one that it runs over twice.
    for (const Thing* a : as)
      if ((is({38, 37, 10, 26}) && bs.empty()) || (is({39, 40}) && a->edges.count(e) > 1))
        error(a).length += kStep;
    if (is({19, 28, 20, 45, 41, 46}))
      for (const auto& [a, b] : pairs(as, bs)) error(a, b).length += kStep;
  }

  void at_node(Node n) {
    const auto mark = [&](const Thing* a, const Thing* b = nullptr) {
      error(a, b).points.emplace(kStep * n.first, kStep * n.second);
    };
    const auto [x, y] = n;
    const Edge around[] = {edge(n, {x + 1, y}), edge(n, {x - 1, y}), edge(n, {x, y + 1}),
                           edge(n, {x, y - 1})};
    // Counts distinct edges at the node that both things have. Called with the same thing twice it
    // counts that thing's own edges, and 4 of them mean that it crosses itself.
    const auto shared_edges = [&](const Thing* a, const Thing* b) {
      return std::ranges::count_if(
          around, [&](const Edge& e) { return a->edges.count(e) && b->edges.count(e); });
    };
    const auto passes = [&](const Thing* line) {
      return line->inner.count(n) || line->closed.count(n);
    };
    const Things as = having(first_, &Thing::nodes, n), bs = having(second_, &Thing::nodes, n);
    const Things ends = having(first_, &Thing::ends, n);

    for (const auto& [a, b] : pairs(as, bs)) {
      // Where two lines share an edge at the node, `at_edge` has the overlap as a length, so no
      // point is marked. Types 20 and 45 need both lines to pass, with the start of a closed part
      // counting as passing; for 41 and 46 it is enough that the node is an inner one of either
      // line.
      const bool meet = (is({20, 45}) && passes(a) && passes(b)) ||
                        (is({41, 46}) && (a->inner.count(n) || b->inner.count(n))) || is({34});
      if (meet && !shared_edges(a, b)) mark(a, b);
    }
    // An end on a line that passes is neither loose nor a false joint. Otherwise one line ending
    // here is an error of type 21, and exactly two are one of type 22.
    if (std::ranges::none_of(as, passes)) {
      if (is({21}) && ends.size() == 1) mark(ends[0]);
      if (is({22}) && ends.size() == 2) mark(ends[0], ends[1]);
    }
    for (const Thing* a : as)
      if ((is({40}) && shared_edges(a, a) == 4) || (is({13, 29, 35}) && bs.empty()) ||
          (is({42}) && a->ends.count(n) && bs.empty()) ||
          (is({31}) && having(second_, &Thing::ends, n).empty()))
        mark(a);
    if (!is({15, 16})) return;
    // The same question with the sides exchanged: type 15 has the points first, type 16 the areas.
    // The cell above and to the right of a node tells whether the node is inside only when no
    // outline runs through it, so outlines are asked first.
    const Things &areas = is({15}) ? second_ : first_, &outlines = is({15}) ? bs : as;
    for (const Thing* point : is({15}) ? as : bs)
      if (!outlines.empty() || having(areas, &Thing::cells, n).empty())
        mark(point, outlines.empty() ? nullptr : outlines[0]);
  }

  bool fails_as_a_whole(const Thing& a) const {
    const auto count = [&](auto wanted) { return std::ranges::count_if(second_, wanted); };
    // Strictly inside: the node names a cell of the area and is not on its outline.
    const auto lies_inside = [&](const Thing* points) {
      return std::ranges::any_of(points->nodes,
                                 [&](Node n) { return a.cells.count(n) && !a.nodes.count(n); });
    };
    // One single area has to hold all the cells; several that do it together are not enough. An
    // area that is in both lists holds itself.
    const auto holds_area = [&](const Thing* b) {
      return std::ranges::includes(b->cells, a.cells);
    };
    const auto holds_line = [&](const Thing* b) {
      // Again a single area has to cover the whole line, and edges along its outline count as
      // covered.
      return std::ranges::all_of(a.edges, [&](const Edge& e) { return b->covers(e); });
    };
    // The ends are a set, so two lines have to share two different nodes. The line itself is left
    // out, as it would always match.
    const auto joins_twice = [&](const Thing* b) {
      return b != &a && std::ranges::count_if(a.ends, [&](Node n) { return b->ends.count(n); }) > 1;
    };
    return (is({6, 7}) && !count(holds_area)) || (is({11}) && !count(holds_line)) ||
           (is({43}) && !count(lies_inside)) || (is({16}) && count(lies_inside) != 1) ||
           (is({25}) && count(joins_twice)) || (is({48}) && !a.closed.empty()) ||
           (is({44}) && a.shape.parts.size() > 1);
  }

  const KN_RuleInstance& rule_;
  Tally& tally_;
  Things first_, second_;
};

Texts expected(const Data& data) {
  Tally tally;
  for (const KN_RuleInstance& rule : data.rules) Model(data, rule, tally);
  return tally.texts();
}

// What only one of the two lists has.
std::string difference(Texts found, Texts wanted) {
  // A plus marks what was found but not expected, a minus what was expected but not found, and an
  // empty text means equality. `std::erase` removes all equal entries, so an error found twice
  // shows up with a plus.
  std::string text;
  for (const std::string& error : found)
    if (!std::erase(wanted, error)) text += "\n+ " + error;
  for (const std::string& error : wanted) text += "\n- " + error;
  return text;
}

void fill(Scene& scene, const Data& data) {
  // Features go and the numbering starts again at 0, so that ids agree with those `Maker` gave.
  // Errors of earlier data are left where they are.
  for (int32_t cls = A; cls <= Q; ++cls) {
    scene[cls].features.clear();
    scene[cls].last_id = 0;
  }
  for (const Thing& thing : data.things) scene.add(thing.cls, thing.shape, thing.subtype);
}

// ---- Laws

TEST(ValidateLaws, FindWhatTheModelFindsAndThenWriteNothing) {
  for (const uint32_t seed : dense::seeds(60)) {
    const Data data = Maker(seed).data();
    Scene scene;
    fill(scene, data);
    ASSERT_EQ(scene.validate(data.rules), KN_OK) << seed;
    ASSERT_EQ(difference(scene.errors(), expected(data)), "") << seed;
    // Takes away what the first run wrote, so that the check after the second run sees that run
    // alone.
    scene.writes();
    ASSERT_EQ(scene.validate(data.rules), KN_OK) << seed;
    ASSERT_EQ(scene.writes(), "") << seed;
  }
}

// The errors of other data are there before. Type 25 may not see the second line.
TEST(ValidateLaws, InPiecesEqualAtOnce) {
  // Not multiples of 10, so the borders of the pieces cut through cells and edges and miss the
  // nodes.
  constexpr double x = 23, y = 27;
  const auto [west, south, east, north] = kEverywhere;
  for (const uint32_t seed : dense::seeds(20)) {
    Data data = Maker(seed).data();
    std::erase_if(data.rules, [](const auto& rule) { return rule.type == 25; });
    Scene scene;
    // Validated under the same rules, so that errors of these rules exist which the pieces have to
    // replace.
    fill(scene, Maker(seed + 1).data());
    ASSERT_EQ(scene.validate(data.rules), KN_OK) << seed;
    fill(scene, data);
    // The four pieces meet at (23, 27) and cover everything together. The errors are compared
    // after the last one, since things that cross a border are seen in parts until then.
    for (const KN_Mbr& piece : {KN_Mbr{west, south, x, y}, KN_Mbr{x, y, east, north},
                                KN_Mbr{x, south, east, y}, KN_Mbr{west, y, x, north}})
      ASSERT_EQ(scene.validate(data.rules, piece), KN_OK) << seed;
    ASSERT_EQ(difference(scene.errors(), expected(data)), "") << seed;
  }
}

// Features a few tolerances wide collapse and move, so that no model holds. But the validation must
// end well, and come to rest once the integration does.
TEST(ValidateLaws, ComeToRestOnDenseData) {
  std::vector<uint32_t> seeds{655};  // three lines on one segment, not all in one direction
  std::ranges::copy(dense::seeds(30), std::back_inserter(seeds));
  for (const uint32_t seed : seeds) {
    const dense::Graph graph =
        dense::Random(seed).graph({kEveryType.begin(), kEveryType.begin() + Q});
    // Only the rules are used; the things drawn before them are dropped.
    const std::vector<KN_RuleInstance> rules = Maker(seed).data().rules;
    Scene scene;
    scene.host.params.xy_tolerance = graph.tolerance;
    for (int32_t cls = A; cls <= Q; ++cls)
      for (const Shape& shape : graph.layers[cls - 1].shapes) scene.add(cls, shape);
    const auto features = [&] {
      std::vector<std::vector<int32_t>> shapes;
      for (int32_t cls = A; cls <= Q; ++cls)
        for (const auto& [id, feature] : scene[cls].features) shapes.push_back(feature.shape);
      return shapes;
    };
    ASSERT_EQ(scene.validate(rules), KN_OK) << seed;
    const auto integrated = features();
    scene.writes();
    ASSERT_EQ(scene.validate(rules), KN_OK) << seed;
    // If the second run still moved a vertex, it had reason to write, so silence is asked for only
    // when the shapes stayed the same.
    if (features() == integrated) {
      ASSERT_EQ(scene.writes(), "") << seed;
    }
  }
}

}  // namespace
