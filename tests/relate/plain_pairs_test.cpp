// What coordinates decide without a run must be what a run answers.

#include <random>

#include "runtime/poll_interval.h"
#include "tests/relate/relate_fixture.h"

namespace relate_test {
namespace {

constexpr double kHair = 0.0005;  // half a tolerance

// Features with whole coordinates: they touch each other, or lie far further apart than the
// tolerance. Some are in part, or all of them, narrower than that.
class Tidy {
 public:
  explicit Tidy(uint32_t seed) : numbers_(seed) {}

  std::vector<Shape> shapes(int32_t type) {
    std::vector<Shape> shapes;
    for (int count = 12; count > 0; --count)
      shapes.push_back(below(8) == 0 && !shapes.empty() ? Shape(shapes[0])
                       : type == KN_CLASS_AREAS         ? area()
                                                        : path());
    return shapes;
  }

 private:
  int below(int limit) { return static_cast<int>(numbers_() % limit); }

  Shape area() {
    const double x = below(50), y = below(50);
    const int size = below(2) ? 3 : 16;
    const double width = 2 + below(size), height = 2 + below(size);
    const double right = x + width, top = y + height;
    Shape shape = box(x, y, right, top);
    switch (below(14)) {
      case 0:  // around a court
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
      case 9:  // a crumb
        shape.parts = {{{x, y}, {x + kHair / 2, y + kHair / 2}, {x + kHair, y}, {x, y}}};
        break;
      default:
        break;
    }
    return shape;
  }

  Shape path() {
    Shape shape = lines({});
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

  std::mt19937 numbers_;
};

// Features that touch each other between their vertices, far from all others. With enough of them a
// run is made over everything.
std::vector<Shape> close_ones(int32_t type, bool beside_areas) {
  std::vector<Shape> shapes;
  for (int i = 0; i < 30; ++i) {
    const double x = 3 * i, y = 90 + .5 * (i % 2);
    shapes.push_back(type == KN_CLASS_AREAS ? box(x, y, x + 3, y + 5)
                     : beside_areas         ? line({{x + 1, y}, {x + 2, y}})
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
    Session alone(data, DropOuts::wanted);
    const auto count = static_cast<int32_t>(data.layers[0].shapes.size());
    for (dense::Layer& layer : data.layers)
      for (const Shape& shape : close_ones(layer.type, pairing.second == KN_CLASS_AREAS))
        layer.shapes.push_back(shape);
    Session crowded(data, DropOuts::wanted);

    const auto without_close_ones = [&](Tuples tuples) {
      std::erase_if(tuples, [&](const Tuple& t) { return t[1] > count || t[3] > count; });
      return tuples;
    };
    for (const Relation& relation :
         {kInteriorsMeet, kTouchesAlong, kTouchesAtPoints, kTouches, kWithin, kCoveredBy, kOverlaps,
          kCrosses, kMeetsOutline, kIntersects, kDisjoint, kEquals}) {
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

INSTANTIATE_TEST_SUITE_P(All, PlainPairs, testing::Values(AA, LA, LL),
                         testing::PrintToStringParamName());

TEST(PlainPairsSearch, LeavesMalformedAreasForARunToRefuse) {
  Shape malformed = box(50, 50, 60, 60);
  malformed.parts.push_back({});
  Session session({{{KN_CLASS_AREAS, {box(1, 1, 9, 9), box(20, 20, 30, 30), malformed}}}});
  EXPECT_EQ(session.call(AA, kIntersects), (KN_Status{KN_KIND_PROCESSOR, OV_RECORD_SHORT}));
}

TEST(PlainPairsSearch, AsksWhetherToGoOn) {
  constexpr int kCount = 200;
  std::vector<Shape> apart;
  for (int i = 0; i < kCount; ++i) apart.push_back(line({{i / 4., 1}, {i / 4., 50}}));
  Session session({{{KN_CLASS_LINES, apart}}});
  static int questions;
  questions = 0;
  KN_Engine_Register_CB_Interrupt_Call(session.context, [](auto...) {
    ++questions;
    return KN_OK;
  });
  const int64_t interval = std::exchange(KN_PollInterval, -1);
  EXPECT_EQ(session.relate(LL, kIntersects), Tuples{});
  KN_PollInterval = interval;
  EXPECT_GE(questions, 2 * kCount);  // also while they were loaded
}

}  // namespace
}  // namespace relate_test
