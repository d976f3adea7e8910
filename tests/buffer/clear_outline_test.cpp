/*
 * Buffers random points, lines and areas twice and holds the two results against each other, then
 * compares the effort the two ways take. A transform callback that does nothing brings on the
 * second way, so the callback is all that differs between the two calls. The random builders draw
 * from one generator per seed, which makes the order of their draws part of the scene. Both tests
 * open the classes first and set the callback after that, before the buffer call.
 */
#include "tests/buffer/buffer_fixture.h"
#include "tests/support/effort.h"

namespace {

using ClearOutlineTest = BufferTest;

// The first vertex lies between 20 and 80 both ways, and a segment is 0.1 to 1.1 steps long. Zero
// segments leave that one vertex. A first heading of up to 7 radians takes in the full circle, and
// from then on it changes by at most turn at each vertex.
Part random_line(std::mt19937& numbers, int segments, double step, double turn) {
  std::uniform_real_distribution<double> share(0, 1);
  Part line{{20 + 60 * share(numbers), 20 + 60 * share(numbers)}};
  for (double heading = 7 * share(numbers); std::ssize(line) <= segments;) {
    const Vertex& at = line.back();
    const double length = step * (0.1 + share(numbers));
    line.push_back({at.x + length * std::cos(heading), at.y + length * std::sin(heading)});
    heading += turn * (2 * share(numbers) - 1);
  }
  return line;
}

// A band along an arc, so that its buffer closes a bay.
Part random_area(std::mt19937& numbers, double roughness) {
  std::uniform_real_distribution<double> share(0, 1);
  const int steps = 1 + numbers() % 15;
  const double x = 100 * share(numbers), start = 7 * share(numbers);
  // One step turns by at most 0.8 radians and the whole arc by at most 6, just short of a full
  // circle, so the two ends of the band do not meet.
  const double bend = std::min(6.0, 0.8 * steps) * share(numbers);
  const double width = 0.2 + 0.7 * share(numbers);
  Part ring;
  for (int i = 0; i < 2 * (steps + 1); ++i) {
    const bool is_outer = i <= steps;
    // The outer side runs along the arc and the inner side comes back. With steps = 2, i = 0, 1, 2
    // takes steps 0, 1, 2, and i = 3, 4, 5 takes 2, 1, 0.
    const double angle = start - bend * (is_outer ? i : 2 * steps + 1 - i) / steps;
    // A width of at least 0.2 keeps the inner radius at 24 or less. The roughness of up to 0.6
    // used below adds at most 12 percent, which gives 26.9 and stays within the outer 30.
    const double radius = 30 * (is_outer ? 1 : 1 - width) * (1 + roughness * share(numbers) / 5);
    ring.push_back({x + radius * std::cos(angle), 50 + radius * std::sin(angle)});
  }
  ring.push_back(ring.front());
  return ring;
}

// Buffers of right angles are made in two zones where they are wide.
Part random_building(std::mt19937& numbers) {
  std::uniform_real_distribution<double> share(0, 1);
  const double x = 100 * share(numbers), y = 100 * share(numbers);
  const double width = 1 + 10 * share(numbers), depth = 1 + 10 * share(numbers);
  return {{x, y}, {x, y + depth}, {x + width, y + depth}, {x + width, y}, {x, y}};
}

// A host that transforms features, if only into themselves, gets every buffer from runs.
TEST_F(ClearOutlineTest, IsWhatTheRunsGive) {
  constexpr KN_Mbr kEverywhere{-100, -100, 200, 200};  // some areas lie outside the graph's extent
  for (const uint32_t seed : dense::seeds(30)) {
    std::mt19937 numbers(seed);
    std::uniform_real_distribution<double> share(0, 1);
    // Remainders of the seed pick the case. Seeds 2, 5, 8 and 11 all take areas: 2 grows bands, 5
    // shrinks buildings, 8 shrinks bands and 11 grows buildings.
    Class& input = seed % 3 == 0 ? points : seed % 3 == 1 ? lines : areas;
    const bool shrinks = &input == &areas && seed % 4 < 2;
    // The distance is 1 to 60 outwards but 0.02 to 1.2 inwards: a building may be as narrow as 1,
    // and is gone once half of that is taken from each side.
    const double distance = std::pow(60, share(numbers)) * (shrinks ? -0.02 : 1);
    const double roughness = 0.6 * share(numbers);
    input.features.clear();
    for (int i = 0; i < 10; ++i) {
      const Part line = random_line(numbers, 1 + numbers() % 12, 20, 3 * roughness);
      if (&input == &points) add(points, "", Geometry::point, {{line[0]}});
      if (&input == &lines) add(lines, "", Geometry::polyline, {line});
      if (&input == &areas)
        add(areas, "", Geometry::polygon,
            {seed % 2 ? random_building(numbers) : random_area(numbers, roughness)});
    }

    const KN_OPTION ends = seed % 2 ? KN_OPTION_END_ROUND : KN_OPTION_END_FLAT;
    const double height = std::abs(distance) * std::pow(0.1, 2 + 2 * share(numbers));
    int32_t circle_points = 0;
    KN_Buffer_Get_NumCirclePoints(std::abs(distance), height, &circle_points);
    // A circle has a whole number of points, so the height is worked out again from that number
    // instead of taking the one asked for.
    const double tolerance = std::max(
        2 * KN_Buffer_Get_ChordHeight(std::abs(distance), circle_points), host.params.xy_tolerance);
    const auto buffers = [&](KN_CB_Transform_Feature transform) {
      KN_Class *const from = opened(input), *const to = opened(new_areas);
      inside().callbacks.Transform_Feature = transform;
      new_areas.features.clear();
      const KN_Status status =
          &input == &points
              ? KN_Buffer_Points(&kEverywhere, from, to, distance, height, kNonPlanar, kAny, kAny)
          : &input == &lines ? KN_Buffer_Lines(&kEverywhere, from, to, distance, height, kAny, ends,
                                               kNonPlanar, kAny, kAny)
                             : KN_Buffer_Areas(&kEverywhere, from, to, distance, height, kNonPlanar,
                                               kAny, kAny, kAny);
      // EXPECT and not ASSERT, which needs a function that returns void.
      EXPECT_EQ(status, KN_OK) << seed;
      return shapes(new_areas);
    };
    const std::vector<Shape> direct = buffers(nullptr);
    const std::vector<Shape> by_runs = buffers([](void*, bool, KN_Feature*) { return KN_OK; });
    // Unequal counts must end the test, or by_runs[i] could be read past its end.
    ASSERT_EQ(direct.size(), by_runs.size()) << seed;
    for (std::size_t i = 0; i < direct.size(); ++i) {
      const double height_of_start = direct[i].parts[0][0].y - by_runs[i].parts[0][0].y;
      EXPECT_LT(std::abs(height_of_start), 3 * tolerance) << seed;
      EXPECT_EQ(direct[i].parts.size(), by_runs[i].parts.size()) << seed;
      // Asked in both orders, so that neither result alone serves as the measure.
      EXPECT_LT(departure(direct[i], by_runs[i]), 3 * tolerance) << seed << ' ' << i;
      EXPECT_LT(departure(by_runs[i], direct[i]), 3 * tolerance) << seed << ' ' << i;
    }
  }
}

// Round a comb some bays close: their loops are cut off without a run. With a hole one run is left.
TEST_F(ClearOutlineTest, SavesMostOfTheRuns) {
  add(lines, "", Geometry::polyline, {{{0, 0}, {30, 0}, {50, 20}}});
  const auto cost = [&](const Class& input, double distance, KN_CB_Transform_Feature transform) {
    KN_Class *const from = opened(input), *const to = opened(new_areas);
    inside().callbacks.Transform_Feature = transform;
    // The classes are opened before this, so that opening them does not count as effort.
    return fine_effort(context, [&] {
      return &input == &lines
                 ? KN_Buffer_Lines(nullptr, from, to, distance, 0.01, kAny, KN_OPTION_END_FLAT,
                                   kNonPlanar, kAny, kAny)
                 : KN_Buffer_Areas(nullptr, from, to, distance, 0.01, kNonPlanar, kAny, kAny, kAny);
    });
  };
  const auto expect_savings = [&](const Class& input, double distance) {
    const auto by_runs = cost(input, distance, [](void*, bool, KN_Feature*) { return KN_OK; });
    // The direct way must take less than half the effort of the runs.
    EXPECT_LT(2 * cost(input, distance, nullptr), by_runs) << input.name.type << ' ' << distance;
  };
  expect_savings(lines, 3);
  const Part comb = comb_of_teeth();
  add(areas, "", Geometry::polygon, {comb});
  expect_savings(areas, 3);
  const std::vector<Part> inputs[] = {{comb}, {comb, reversed(box(5, -4, 40, -1))}};
  for (const std::vector<Part>& rings : inputs) {
    areas.features.clear();
    add(areas, "", Geometry::polygon, rings);
    for (const double distance : {1.0, -0.4}) expect_savings(areas, distance);
  }
}

}  // namespace
