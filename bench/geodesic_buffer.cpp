// The geodesic buffers at latitude 50. The counter "planar" compares the processor time with that
// of the same figure in the plane, drawn as finely.

#include "bench/buffers.h"
#include "ovproc/base/geodesic.h"

using namespace memory_host;

namespace {

constexpr double kLatitude = 50, kMetresPerDegree = 111'200;
// An integer, so that it can be a template argument of the shape makers, which the plain function
// pointer in a case could not pass on.
constexpr int kDistance = 500;  // shapes are made in metres too
constexpr double kChordHeight = 1;
constexpr KN_OPTION kAny = KN_OPTION_DEFAULT, kParts = KN_OPTION_PARTS_SINGLE;
constexpr KN_Mbr kSpan = ov_geodesic_span(0);

// With so many segments to the distance. It is too rough to be thinned.
template <int segments>
Shapes rough_line(int vertices) {
  // With 5 segments to the distance a step is 100 metres, with 100 it is 5. The sideways offset is
  // scaled by the same step, so both lines are equally rough in proportion.
  constexpr double kStep = double{kDistance} / segments;
  Ring line;
  for (int k = 0; k < vertices; ++k) line.push_back({k * kStep, kStep * offset(k)});
  return {{Geometry::polyline, {line}}};
}

struct Case {
  const char* name;
  Shapes (*make)(int size);
  int largest;
};

const Case kCases[] = {{"points", scattered_points<kDistance>, 20'000},
                       {"line", rough_line<5>, 80'000},
                       {"line_in_zones", rough_line<100>, 20'000}};

// Takes the shapes by value, since the geodesic form turns their metres into degrees in place and
// the caller's copy must stay in metres for the planar run.
double measure(Shapes shapes, bool geodesic) {
  Session session;
  KN_GraphParams& params = session.host.params;
  params.extent = geodesic ? kSpan : KN_Mbr{-1e7, -1e7, 1e7, 1e7};
  if (geodesic) {
    params.x_origin = params.y_origin = -400;
    params.xy_scale = 1e9;
    // In degrees here: 1e-8 is about 1.1 millimetres of latitude.
    params.xy_tolerance = 1e-8;
    // A degree of longitude shrinks with the cosine of the latitude, so 500 metres become about
    // 0.0045 degrees north but 0.0070 east. Only the first part of each shape is converted.
    for (Shape& shape : shapes)
      for (Vertex& at : shape.parts[0])
        at = {at.x / kMetresPerDegree / std::cos(ov_radians(kLatitude)),
              kLatitude + at.y / kMetresPerDegree};
  }
  // Comes before the clock is read, so that preparing the classes does not count.
  const auto [geometry, output, from, to] = BufferClasses(session, shapes);

  const double start = processor_seconds(), r = kDistance, h = kChordHeight;
  if (geometry == Geometry::point)
    check(geodesic ? KN_Buffer_Points_Geodesic(&kSpan, from, to, r, h, 0, 0, 0, kAny, kParts, kAny)
                   : KN_Buffer_Points(nullptr, from, to, r, h, kAny, kParts, kAny));
  else
    check(geodesic ? KN_Buffer_Lines_Geodesic(&kSpan, from, to, r, h, 0, 0, 0, kAny, kAny, kAny,
                                              kParts, kAny)
                   : KN_Buffer_Lines(nullptr, from, to, r, h, kAny, kAny, kAny, kParts, kAny));
  return processor_seconds() - start;
}

double run(benchmark::State& state, const Case&, const Shapes& shapes) {
  double seconds = 0;
  for (auto _ : state) seconds = measure(shapes, true);
  // The planar run follows the benchmark loop and so stays out of its reported time.
  state.counters["planar"] = seconds / measure(shapes, false);
  return seconds;
}

const bool registered = register_cases<Case>(kCases, run);

}  // namespace
