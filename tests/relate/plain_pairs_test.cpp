// What coordinates decide without a run must be what a run answers.

#include "relate/plain_pairs.h"

#include <cmath>
#include <numbers>
#include <random>

#include "relate/rules.h"
#include "runtime/poll_interval.h"
#include "tests/relate/relate_fixture.h"
#include "tests/support/heaps.h"

namespace relate_test {
namespace {

constexpr double kHair = 0.0005;  // half a tolerance

// Features with whole coordinates: they touch each other, or lie far further apart than the
// tolerance. Some are in part, or all of them, narrower than that.
class Tidy {
 public:
  explicit Tidy(uint32_t seed) : numbers_(seed) {}

  // About one shape in eight repeats the first, so that equal features occur.
  std::vector<Shape> shapes(int32_t type) {
    std::vector<Shape> shapes;
    for (int count = 12; count > 0; --count)
      shapes.push_back(below(8) == 0 && !shapes.empty() ? Shape(shapes[0])
                       : type == KN_CLASS_AREAS         ? area()
                       : type == KN_CLASS_LINES         ? path()
                                                        : spots());
    return shapes;
  }

 private:
  int below(int limit) { return static_cast<int>(numbers_() % limit); }

  // Corners of the plain box are whole numbers up to 66, and no variant reaches beyond 70, so all
  // stay clear of close_ones(), which starts at y = 90. Width and height are at least 2, which
  // leaves room for what the cases put inside.
  Shape area() {
    const double x = below(50), y = below(50);
    const int size = below(2) ? 3 : 16;
    const double width = 2 + below(size), height = 2 + below(size);
    const double right = x + width, top = y + height;
    Shape shape = box(x, y, right, top);
    switch (below(14)) {
      case 0:  // around a court
        // Runs against the direction of ring(), which makes it a hole. The inner part of case 6
        // runs with it and lies on top instead.
        shape.parts.push_back({{x + .5, y + .5},
                               {right - .5, y + .5},
                               {right - .5, top - .5},
                               {x + .5, top - .5},
                               {x + .5, y + .5}});
        break;
      case 1:  // with an island
        shape.parts.push_back(ring(right + 2, y, right + 4, top));
        break;
      case 2:  // two rooms and a passage of a hair's breadth
        // The rooms span x to x + 1 and right to right + 1. Between them only the strip from y + 1
        // to y + 1 + kHair is filled.
        shape.parts = {{{x, y},
                        {x, top},
                        {x + 1, top},
                        {x + 1, y + 1 + kHair},
                        {right, y + 1 + kHair},
                        {right, top},
                        {right + 1, top},
                        {right + 1, y},
                        {right, y},
                        {right, y + 1},
                        {x + 1, y + 1},
                        {x + 1, y},
                        {x, y}}};
        break;
      case 3:  // a sliver
        return box(x, y, right, y + kHair);
      case 4:  // the wrong way round
        std::ranges::reverse(shape.parts[0]);
        break;
      case 5:  // a coast
        shape.parts[0].clear();
        // A zigzag of 401 vertices, 1/32 apart in x, alternating between top and top + 1. The
        // drawn width plays no part.
        for (int i = 0; i <= 400; ++i) shape.parts[0].push_back({x + i / 32., top + i % 2});
        shape.parts[0].insert(shape.parts[0].end(), {{x + 12.5, y}, {x, y}, {x, top}});
        break;
      case 6:  // one part upon another
        shape.parts.push_back(ring(x + .5, y + .5, right - .5, top - .5));
        break;
      case 7:
      case 8:
        shape.parts = {{{x, y}, {right, top}, {right, y}, {x, y}}};
        break;
      case 9: {  // a crumb, or less than the grid can show
        const double breadth = below(2) ? kHair : 1e-12;
        shape.parts = {{{x, y}, {x + breadth / 2, y + breadth / 2}, {x + breadth, y}, {x, y}}};
        break;
      }
      default:
        break;
    }
    return shape;
  }

  Shape path() {
    Shape shape = lines({});
    // below(5) / 4 is 1 only for a draw of 4, so about one line in five has two parts.
    for (int parts = 1 + below(5) / 4; parts > 0; --parts) {
      std::vector<Vertex>& part = shape.parts.emplace_back();
      part.push_back({1. + below(60), 1. + below(60)});
      const int size = below(2) ? 3 : 15;
      for (int more = 1 + below(3); more > 0; --more)
        part.push_back({part[0].x + below(size), part[0].y + 1 + below(size)});
      if (below(20) == 0) part.assign(2, part[0]);
    }
    return shape;
  }

  Shape spots() {
    Shape shape = points({});
    for (int count = below(4); count >= 0; --count)
      shape.parts[0].push_back({1. + below(70), 1. + below(70)});
    return shape;
  }

  std::mt19937 numbers_;
};

// Features that touch each other between their vertices, far from all others. With enough of them a
// run is made over everything.
std::vector<Shape> close_ones(int32_t type, bool beside_areas) {
  // Neighbouring boxes share a side but are shifted by half a unit, so corners meet sides between
  // vertices. Beside areas, lines and points lie on the lower sides of the boxes. Otherwise each
  // line overlaps the next by 2, as 0 to 5 and 3 to 8 do.
  std::vector<Shape> shapes;
  for (int i = 0; i < 30; ++i) {
    const double x = 3 * i, y = 90 + .5 * (i % 2);
    shapes.push_back(type == KN_CLASS_AREAS    ? box(x, y, x + 3, y + 5)
                     : type == KN_CLASS_POINTS ? point(x + 1.5, beside_areas ? y : 90)
                     : beside_areas            ? line({{x + 1, y}, {x + 2, y}})
                                               : line({{x, 90}, {x + 5, 90}}));
  }
  return shapes;
}

class PlainPairs : public testing::TestWithParam<Pairing> {};

TEST_P(PlainPairs, AreRelatedAsInARun) {
  const Pairing& pairing = GetParam();
  for (const uint32_t seed : dense::seeds(40)) {
    Tidy tidy(seed);
    dense::Graph data{{{pairing.first, tidy.shapes(pairing.first)},
                       {pairing.second, tidy.shapes(pairing.second)}}};
    // This session has to take the shapes before the loop below adds the close ones to the same
    // data.
    Session alone(data, DropOuts::wanted);
    // Both layers hold equally many shapes at this point, so one count serves for both ids of a
    // tuple.
    const auto count = static_cast<int32_t>(data.layers[0].shapes.size());
    for (dense::Layer& layer : data.layers)
      for (const Shape& shape : close_ones(layer.type, pairing.second == KN_CLASS_AREAS))
        layer.shapes.push_back(shape);
    Session crowded(data, DropOuts::wanted);

    const auto without_close_ones = [&](Tuples tuples) {
      std::erase_if(tuples, [&](const Tuple& t) { return t[1] > count || t[3] > count; });
      return tuples;
    };
    // The relations are put to each pairing whether or not it has them. call() returns the status
    // where relate() would expect KN_OK, so a refusal is compared as well.
    for (const Relation& relation :
         {kInteriorsMeet, kTouchesAlong, kTouchesAtPoints, kTouches, kWithin, kCoveredBy, kOverlaps,
          kCrosses, kRunsAlong, kAtEnd, kInnerVertex, kEndsMeet, kMeetsOutline, kIntersects,
          kDisjoint, kEquals, kAdjoins}) {
      const KN_Status status = alone.call(pairing, relation);
      ASSERT_EQ(crowded.call(pairing, relation), status);
      ASSERT_EQ(tuples_of(alone.host.relations),
                without_close_ones(tuples_of(crowded.host.relations)))
          << relation << ", seed " << seed << '\n'
          << data;
      ASSERT_EQ(alone.drop_outs(), without_close_ones(crowded.drop_outs())) << data;
    }
  }
}

INSTANTIATE_TEST_SUITE_P(All, PlainPairs, testing::Values(AA, LA, PA, LL, PL),
                         testing::PrintToStringParamName());

// The areas lie far apart, so coordinates alone could pass over them; the empty second part must
// still lead to OV_RECORD_SHORT.
TEST(PlainPairsSearch, LeavesMalformedAreasForARunToRefuse) {
  Shape malformed = box(50, 50, 60, 60);
  malformed.parts.push_back({});
  Session session({{{KN_CLASS_AREAS, {box(1, 1, 9, 9), box(20, 20, 30, 30), malformed}}}});
  EXPECT_EQ(session.call(AA, kIntersects), (KN_Status{KN_KIND_PROCESSOR, OV_RECORD_SHORT}));
}

// How often the host is asked whether to go on.
template <class Work>
int questions_during(Session& session, Work work) {
  // The callback captures nothing, so the count lives in a static and is reset before work runs.
  // KN_PollInterval is global too, and gets its old value back for later tests.
  static int questions;
  KN_Engine_Register_CB_Interrupt_Call(session.context, [](auto...) {
    ++questions;
    return KN_OK;
  });
  questions = 0;
  const int64_t interval = std::exchange(KN_PollInterval, -1);
  work();
  KN_PollInterval = interval;
  return questions;
}

struct Found {
  KN_PlainPairs pairs;
  int questions;  // to the host, after it has read
};

// Performs the search without the runs that KN_Relate_Decide would add. The input is fetched
// first, inside the slot but outside the count of questions.
Found search(const KN_RelatePairing& pairing, const Relation& relation, const dense::Graph& data) {
  Session session(data);
  const KN_OperationSlot slot(session.inside());
  const KN_RelateCall call{pairing, *session.queried, nullptr, relation};
  const KN_RelateInputs inputs = KN_Relate_Fetch_Input(call);
  Found found;
  found.questions =
      questions_during(session, [&] { found.pairs = KN_Relate_Plain_Pairs(call, inputs); });
  return found;
}

// ring() runs clockwise, so the reversed part runs counterclockwise.
Shape against_the_clock(Shape shape) {
  std::ranges::reverse(shape.parts[0]);
  return shape;
}

// Cutting a heap takes a run minutes.
TEST(PlainPairsSearch, LeavesHeapsToNoRun) {
  // at goes from 10 to 39.7, so all boxes of the heap share the square from 39.7 to 50 and none
  // touches another. Box i of beside starts at the right side of heap box i: it overlaps the later
  // ones, while the earlier ones end at least 0.3 short of it.
  constexpr int kCount = 100;
  std::vector<Shape> heap, level, upright, along, beside;
  for (int i = 0; i < kCount; ++i) {
    const double at = 10 + i * .3;
    heap.push_back(against_the_clock(box(at, at, at + 40, at + 40)));
    beside.push_back(box(at + 40, at + 1, 95, at + 39));  // each touches one of the heap
    level.push_back(box(1, at, 99, at + .1));
    upright.push_back(box(at, 1, at + .1, 99));
    along.push_back(line({{2, at}, {98, at}}));
  }
  const auto runs = [](const KN_RelatePairing& pairing, const Relation& relation,
                       const dense::Graph& data) {
    std::vector<std::size_t> sizes;
    for (const auto& places : search(pairing, relation, data).pairs.runs)
      sizes.push_back(places.size());
    return sizes;
  };
  EXPECT_EQ(runs(kAreaArea, kTouches, {{{KN_CLASS_AREAS, heap}}}), std::vector<std::size_t>{1});
  // Line i runs along the lower side of level strip i. The three classes hold 300 features, yet
  // 201 places are expected: the upright strips, which merely cross the lines, are to add no
  // hundred of their own.
  EXPECT_EQ(runs(kLineArea, kWithin,
                 {{{KN_CLASS_LINES, along}, {KN_CLASS_AREAS, level}, {KN_CLASS_AREAS, upright}}}),
            std::vector<std::size_t>{2 * kCount + 1});
  const dense::Graph crowded{{{KN_CLASS_AREAS, heap}, {KN_CLASS_AREAS, beside}}};
  EXPECT_LT(std::ranges::max(runs(kAreaArea, kTouches, crowded)), kCount * 3 / 2);

  Tuples touching;
  for (int32_t i = 1; i <= kCount; ++i) touching.push_back({1, i, 2, i});
  EXPECT_EQ(Session(crowded).relate(AA, kTouches), touching);
}

TEST(PlainPairsSearch, LeavesOfPointsAmongCrossingLinesOnlyThoseNearToARun) {
  dense::Graph crossing{{{KN_CLASS_POINTS}, {KN_CLASS_LINES}}};
  Tuples on_lines;
  for (int32_t i = 1; i <= 400; ++i) {
    // The left side of outline i is at x, from 10.05 to 30. Every fourth point lies on it at y =
    // 35, with the nearest other outline 0.05 away. The other points, at y = 40 and x between 35
    // and 55, are inside all the squares and on no outline.
    const double x = 10 + i * .05;
    const bool is_on_line = i % 4 == 0;
    crossing.layers[0].shapes.push_back(is_on_line ? point(x, 35) : point(x + 25, 40));
    crossing.layers[1].shapes.push_back(line(box(x, x, x + 50, x + 50).parts[0]));
    if (is_on_line) on_lines.push_back({1, i, 2, i});
  }
  const auto runs = search(kPointLine, kMeetsOutline, crossing).pairs.runs;
  ASSERT_EQ(runs.size(), 1u);
  EXPECT_LE(runs[0].size(), 2 * on_lines.size() + 2);
  EXPECT_EQ(Session(crossing).relate(PL, kMeetsOutline), on_lines);
}

TEST(PlainPairsSearch, LeavesManyShortRunsThatAskWhetherToGoOn) {
  dense::Graph nested{{{KN_CLASS_LINES}, {KN_CLASS_AREAS}}};
  for (int i = 0; i < 300; ++i) {
    // Squares nested 0.1 apart, each with its own outline as a line, which makes 300 pairs that
    // touch along.
    const Shape area = box(1 + i * .1, 1 + i * .1, 99 - i * .1, 99 - i * .1);
    nested.layers[0].shapes.push_back(line(area.parts[0]));
    nested.layers[1].shapes.push_back(area);
  }
  const Found found = search(kLineArea, kTouchesAlong, nested);
  EXPECT_GT(found.pairs.runs.size(), 10u);

  Session session(nested);
  const KN_OperationSlot slot(session.inside());
  const KN_RelateCall call{kLineArea, *session.queried, nullptr, kTouchesAlong};
  const KN_RelateInputs inputs = KN_Relate_Fetch_Input(call);
  // KN_Relate_Decide has to search and then do the runs, so at least one question for each run
  // must come on top of those of the search.
  const int questions = questions_during(
      session, [&] { EXPECT_EQ(KN_Relate_Decide(call, inputs).pairs.size(), 300u); });
  EXPECT_GE(questions, found.questions + std::ssize(found.pairs.runs));
}

std::size_t places_in_runs(const Relation& relation, const dense::Graph& data) {
  std::size_t all = 0;
  for (const auto& places : search(kAreaArea, relation, data).pairs.runs) all += places.size();
  return all;
}

// Two equal areas far off need one. They adjoin only where a third one runs through them.
TEST(PlainPairsSearch, LeavesOfAHeapOnlyEqualAreasToARunForWhatAdjoins) {
  Heaps heaps;
  dense::Graph data{.layers = {{KN_CLASS_AREAS}, {KN_CLASS_AREAS}}, .tolerance = 1e-6};
  // Each layer gets 30 discs, so the boxes that follow are number 31 in both.
  for (int i = 0; i < 60; ++i)
    data.layers[i % 2].shapes.push_back({Geometry::polygon, {heaps.disc()}});
  EXPECT_EQ(places_in_runs(kAdjoins, data), 2u);
  Tuples adjoining = Session(data).relate(AA, kAdjoins);
  EXPECT_GT(adjoining.size(), 100u);

  // Two equal boxes with no outline running through them do not adjoin, so the answer must stay as
  // it was.
  for (dense::Layer& layer : data.layers) layer.shapes.push_back(box(1, 1, 3, 3));
  EXPECT_LE(places_in_runs(kAdjoins, data), 4u);
  EXPECT_EQ(Session(data).relate(AA, kAdjoins), adjoining);

  // The left side at x = 2 and the upper side at y = 2 cut through both equal boxes, which now
  // adjoin each other, and the first adjoins the new one. The tuples can go at the end because 31
  // is the highest number in the first class.
  data.layers[1].shapes.push_back(box(2, 0, 5, 2));
  EXPECT_LE(places_in_runs(kAdjoins, data), 5u);
  adjoining.insert(adjoining.end(), {{1, 31, 2, 31}, {1, 31, 2, 32}});
  EXPECT_EQ(Session(data).relate(AA, kAdjoins), adjoining);
}

// Lines that run along each other have an inner vertex in common where a third one crosses them.
TEST(PlainPairsSearch, LeavesSharedStretchesToARunTogetherWithWhatCrossesThem) {
  // across meets the other two at (15, 10), where no line has a vertex of its own. Without it in
  // the run, the vertex that street and route share there would be missed. far and farther meet
  // nothing.
  const Shape street = line({{10, 10}, {20, 10}}), route = line({{12, 10}, {18, 10}});
  const Shape across = line({{15, 7}, {15, 13}});
  const Shape far = line({{50, 50}, {51, 51}}), farther = line({{60, 50}, {61, 51}});
  Session session({{{KN_CLASS_LINES, {street, far}}, {KN_CLASS_LINES, {farther, route, across}}}});
  EXPECT_EQ(session.relate(LL, kInnerVertex), (Tuples{{1, 1, 2, 2}, {1, 1, 2, 3}}));
}

TEST(PlainPairsSearch, LeavesNoNeighboursToARunThatLooksForCopies) {
  constexpr int kSide = 10;
  std::vector<Shape> parcels;
  // Neighbours share whole sides, but none repeats another until the parcel at index 33, number
  // 34, is added again as number 101.
  for (int i = 0; i < kSide * kSide; ++i) {
    const double x = 10 + 5 * (i % kSide), y = 10 + 5 * (i / kSide);
    parcels.push_back(box(x, y, x + 5, y + 5));
  }
  for (const Relation& relation : {kWithin, kCoveredBy, kEquals}) {
    dense::Graph data{{{KN_CLASS_AREAS, parcels}}};
    EXPECT_EQ(places_in_runs(relation, data), 1u);
    data.layers[0].shapes.push_back(parcels[33]);
    EXPECT_LE(places_in_runs(relation, data), 3u);
    EXPECT_EQ(Session(data).relate(AA, relation), (Tuples{{1, 34, 1, 101}, {1, 101, 1, 34}}));
  }
}

// Each of one layer must be related to each of the other, so that a run of its own spares nothing.
TEST(PlainPairsSearch, LeavesAreasThatMeetInOnePointToOneRun) {
  // Triangles 0.01 radians wide start every pi / 120, about 0.026, so neighbours leave a gap and
  // meet only in the centre at (50, 50).
  constexpr int kCount = 120;
  dense::Graph star{{{KN_CLASS_AREAS}, {KN_CLASS_AREAS}}};
  for (int i = 0; i < 2 * kCount; ++i) {
    const auto at = [](double angle) {
      return Vertex{50 + 40 * std::cos(angle), 50 + 40 * std::sin(angle)};
    };
    const double angle = std::numbers::pi * i / kCount;
    star.layers[i % 2].shapes.push_back(
        {Geometry::polygon, {{{50, 50}, at(angle + .01), at(angle), {50, 50}}}});
  }
  EXPECT_EQ(places_in_runs(kTouches, star), 2u * kCount);
}

TEST(PlainPairsSearch, LooksAtPartsOnlyWhereTheyMeetAndAsksWhetherToGoOn) {
  const auto questions = [](int side) {
    Shape parts{Geometry::polygon, {}};
    const double width = 80. / side;
    for (int i = 0; i < side * side; ++i) {
      const double x = 10 + i % side * width, y = 10 + i / side * width;
      parts.parts.push_back(ring(x, y, x + width / 2, y + width / 2));
    }
    return search(kAreaArea, kWithin, {{{KN_CLASS_AREAS, {parts, box(5, 5, 95, 95)}}}}).questions;
  };
  // This compares 10,000 parts with 40,000. Work in step with the parts would ask about four times
  // as often, comparing all parts with each other about sixteen times; the bound of 6 tells them
  // apart.
  const int few = questions(100), many = questions(200);
  EXPECT_GT(few, 1);
  EXPECT_LT(many, 6 * few);
}

}  // namespace
}  // namespace relate_test
