// The planar buffers of points, lines and areas. Where GEOS is installed, "geos" is how many times
// as long this engine takes for the same buffer, and "area" the ratio of the two areas. The cases
// that end in "_tracks" run in parallel: compare their real times with those of the others.

#include <numbers>

#include "bench/buffers.h"
#include "bench/geos.h"
#include "host/shape_measures.h"

using namespace memory_host;

namespace {

// Every case names a generator of shapes, a largest size and the options of the buffer. The
// registration helper calls run at an eighth, a quarter, a half and the whole of that size; run
// loads the shapes into a session, times the engine and, where the options allow it, gives the
// same shapes to GEOS. The generators scale their shapes by the distance, so changing it keeps
// segments, gaps and holes in proportion, but not the blocks of the street grid.
constexpr int kDistance = 10, kCirclePoints = 36;
constexpr double kBlock = 100;

// ---- Lines

// Each street runs from one crossing to the next, with a slight bend.
Shapes streets(int count) {
  constexpr int kColumns = 100;
  // The position follows from the number of the crossing alone, so streets that meet there end in
  // exactly the same point.
  const auto crossing = [](uint64_t node) {
    return Vertex{kBlock * (node % (kColumns + 1)) + kDistance * offset(2 * node),
                  kBlock * (node / (kColumns + 1)) + kDistance * offset(2 * node + 1)};
  };
  Shapes lines;
  for (int i = 0; i < count; ++i) {
    // A row has 101 crossings but starts only 100 pairs of streets, and the second term skips the
    // last crossing. Streets 198 and 199 start at 99, while 200 starts at 100 + 1 = 101, the first
    // of the next row.
    const int node = i / 2 + i / 2 / kColumns;
    // Even streets go to the next crossing in the row, odd ones to the crossing above, 101 further
    // on.
    const Vertex a = crossing(node), b = crossing(node + (i % 2 ? kColumns + 1 : 1));
    const Vertex bend{(a.x + b.x) / 2 + offset(i), (a.y + b.y) / 2 - offset(i)};
    lines.push_back({Geometry::polyline, {{a, bend, b}}});
  }
  return lines;
}

// A rough spiral with segments of about a fifth of the distance, whose turns do not meet.
Shapes long_line(int vertices) {
  const double step = kDistance / 5.0;
  Ring line;
  // The radius is the distance times the angle, so turns lie 2 pi * 10, about 63, apart, while the
  // buffers of two turns need only 20. Dividing the step by the radius keeps segments near 2 long
  // at any angle; starting at 100 keeps away from the centre, where that division breaks down.
  for (double angle = 100; std::ssize(line) < vertices; angle += step / (kDistance * angle)) {
    const double r = kDistance * angle + step * offset(line.size()) / 2;
    line.push_back({r * std::cos(angle), r * std::sin(angle)});
  }
  return {{Geometry::polyline, {line}}};
}

// One feature with all streets as its parts, so even a buffer for each feature has to merge them.
Shapes many_parts(int parts) {
  Shape all{Geometry::polyline, {}};
  for (const Shape& street : streets(parts)) all.parts.push_back(street.parts[0]);
  return {all};
}

// ---- Areas

Shapes parcels(int count) {
  constexpr int kColumns = 125;
  Shapes areas;
  // Whole rows only, so the count should be a multiple of 125; the smallest size, 6,250, gives 50
  // rows.
  for (const Ring& ring : make_layer({kColumns, count / kColumns}, false))
    areas.push_back({Geometry::polygon, {ring}});
  return areas;
}

// With segments of about a fifth of the distance.
Shapes rough_ring(int vertices) {
  // The circumference is the number of segments times their length: 400,000 segments of 2 give a
  // radius of about 127,324.
  const double step = kDistance / 5.0, radius = vertices * step / (2 * std::numbers::pi);
  Ring ring;
  for (int k = 0; k < vertices; ++k) {
    // The negative angle makes the ring run clockwise, like the outer ring of the area with holes.
    const double angle = -2 * std::numbers::pi * k / vertices, r = radius + step * offset(k);
    ring.push_back({r * std::cos(angle), r * std::sin(angle)});
  }
  // Copying the first vertex closes the ring exactly, which computing it again at a full turn
  // might not.
  ring.push_back(ring.front());
  return {{Geometry::polygon, {ring}}};
}

// Of which every other one closes.
Shapes area_with_holes(int holes) {
  constexpr int kColumns = 100;
  constexpr double kCell = 6 * kDistance;
  // The spare row and column leave room for the last holes, which start in the middle of their
  // cells. This holds only if the number of holes is a multiple of 100, as a row begun but not
  // filled would stick out.
  const double width = kCell * (kColumns + 1), height = kCell * (holes / kColumns + 1);
  Shape area{Geometry::polygon, {{{0, 0}, {0, height}, {width, height}, {width, 0}, {0, 0}}}};
  for (int i = 0; i < holes; ++i) {
    const double x = kCell * (i % kColumns + 0.5), y = kCell * (i / kColumns + 0.5);
    // The largest circle in such a triangle has a radius of about 0.31 times the side. For a side
    // of 20 that is 6, less than the distance, so the hole closes; for 50 it is 15, so the hole
    // stays.
    const double side = kDistance * (i % 2 ? 5 : 2);
    area.parts.push_back({{x, y}, {x + side, y}, {x + side / 2, y + side}, {x, y}});
  }
  return {area};
}

// ---- Cases

constexpr KN_OPTION kAny = KN_OPTION_DEFAULT, kEach = KN_OPTION_NON_PLANAR;

// Some cases give these by position, so planarity, side and end must stay in this order.
struct How {
  KN_OPTION planarity = KN_OPTION_PLANAR, side = kAny, end = kAny;
  double distance = kDistance;
  bool on_tracks = false;
};

struct Case {
  const char* name;
  Shapes (*make)(int size);
  int largest;
  How how{};
};

// The registered benchmarks keep references to these entries, so the table must live as long as
// the program.
const Case kCases[] = {
    {"points", scattered_points<kDistance>, 100'000},
    {"streets", streets, 40'000},
    {"streets_tracks", streets, 40'000, {.on_tracks = true}},
    {"each_street", streets, 40'000, {kEach}},
    {"each_street_tracks", streets, 40'000, {.planarity = kEach, .on_tracks = true}},
    {"left_of_streets", streets, 20'000, {kEach, KN_OPTION_SIDE_LEFT}},
    {"line", long_line, 1'000'000, {kEach}},
    {"line_tracks", long_line, 1'000'000, {.planarity = kEach, .on_tracks = true}},
    {"left_of_line", long_line, 1'000'000, {kEach, KN_OPTION_SIDE_LEFT}},
    {"parts", many_parts, 20'000, {kEach}},
    {"flat_parts", many_parts, 20'000, {kEach, kAny, KN_OPTION_END_FLAT}},
    {"parcels", parcels, 50'000},
    {"each_parcel", parcels, 50'000, {kEach}},
    {"shrunk_parcels", parcels, 50'000, {.distance = -kDistance}},
    {"ring", rough_ring, 400'000},
    {"ring_tracks", rough_ring, 400'000, {.on_tracks = true}},
    {"holes", area_with_holes, 20'000},
};

#ifdef HAS_GEOS
// Lines go part by part: the union of those buffers is much faster than one buffer of all.
geos::Geometry make_buffer(std::span<const Shape> shapes, double distance) {
  geos::Geometries buffers;
  const auto add = [&](const geos::Geometry& geometry) {
    buffers.push_back(geos::buffer(geometry, distance, kCirclePoints));
  };
  for (const Shape& shape : shapes) {
    if (shape.geometry == Geometry::point)
      add(geos::point(shape.parts[0][0]));
    else if (shape.geometry == Geometry::polygon)
      add(geos::polygon(shape.parts[0], std::span(shape.parts).subspan(1)));
    else
      for (const Ring& part : shape.parts) add(geos::line(part));
  }
  return geos::united(std::move(buffers));
}

void compare(benchmark::State& state, const How& how, std::span<const Shape> shapes,
             const Class& output, double seconds) {
  // Planar buffers are merged over all shapes in one go. Otherwise each shape is a group of its
  // own, and land under two buffers counts twice in the area.
  const std::size_t together = how.planarity == kEach ? 1 : shapes.size();
  const double start = processor_seconds();
  double area = 0, their_area = 0;
  for (std::size_t i = 0; i < shapes.size(); i += together)
    their_area += geos::area(make_buffer(shapes.subspan(i, together), how.distance));
  // Taken before the engine's output is measured, so that this sum does not count as time of GEOS.
  state.counters["geos"] = seconds / (processor_seconds() - start);
  for (const auto& [id, buffer] : output.features) area += KN_Shape_Area(buffer.shape.data());
  state.counters["area"] = area / their_area;
}
#endif

KN_Status buffer(const BufferClasses& classes, const How& how) {
  const auto& [geometry, output, from, to] = classes;
  // The height comes from the constant, not from the distance of the case, so shrinking by -10
  // uses the same tolerance as growing by 10.
  const double r = how.distance, h = KN_Buffer_Get_ChordHeight(kDistance, kCirclePoints);
  constexpr KN_OPTION kParts = KN_OPTION_PARTS_SINGLE;
  if (geometry == Geometry::point)
    return KN_Buffer_Points(nullptr, from, to, r, h, how.planarity, kParts, kAny);
  if (geometry == Geometry::polyline)
    return KN_Buffer_Lines(nullptr, from, to, r, h, how.side, how.end, how.planarity, kParts, kAny);
  return KN_Buffer_Areas(nullptr, from, to, r, h, how.planarity, kParts, kAny, kAny);
}

double run(benchmark::State& state, const Case& c, const Shapes& shapes) {
  const How& how = c.how;
  Session session;
  const BufferClasses classes(session, shapes);
  // The context is reached through an open class, so this has to follow the opening, and it must
  // precede the clock.
  if (how.on_tracks)
    KN_Set_ParallelProcessingFactor(classes.from->graph->context, KN_ALL_PROCESSORS);

  const double start = processor_seconds();
  for (auto _ : state) check(buffer(classes, how));
  const double seconds = processor_seconds() - start;
#ifdef HAS_GEOS
  // GEOS is asked only for plain buffers on both sides with default ends, so one-sided and flat
  // cases have no counterpart here.
  if (!how.on_tracks && how.side == kAny && how.end == kAny)
    compare(state, how, shapes, classes.output, seconds);
#endif
  return seconds;
}

const bool registered = register_cases<Case>(kCases, run);

}  // namespace
