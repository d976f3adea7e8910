#pragma once

// A host with a graph of longitudes and latitudes, and the distance law on the earth.

#include "glenvor/buffers.h"
#include "ovproc/base/geodesic.h"
#include "tests/buffer/buffer_fixture.h"

inline const OvGlobe kEarth = ov_geodesic_set_ellipsoid(6378137, 0.003352813, 0, 1e-11);

inline double earth_distance(const Vertex& a, const Vertex& b) {
  return ov_geodesic_distance(kEarth, {a.x, a.y}, {b.x, b.y});
}

inline Vertex travelled(const Vertex& from, double azimuth, double distance) {
  const OvCoord to = ov_geodesic_forward(kEarth, {from.x, from.y}, azimuth, distance);
  return {to.x, to.y};
}

// To the geodesic between two places. Each step goes to the foot that a sphere would have.
inline double earth_distance(const Vertex& at, const Vertex& a, const Vertex& b) {
  const OvGeodesic way = ov_geodesic_inverse(kEarth, {a.x, a.y}, {b.x, b.y});
  double least = std::min(earth_distance(at, a), earth_distance(at, b)), along = way.length / 2;
  for (int step = 0; step < 4 && along > 0 && along < way.length; ++step) {
    const OvCoord foot = ov_geodesic_at(kEarth, way, along / way.length);
    const OvGeodesic sight = ov_geodesic_inverse(kEarth, foot, {at.x, at.y});
    least = std::min(least, sight.length);
    const double turn = sight.azimuth - ov_geodesic_inverse(kEarth, foot, way.b).azimuth;
    const double arc = sight.length / kEarth.axis;
    along += kEarth.axis * std::atan2(std::sin(arc) * std::cos(ov_radians(turn)), std::cos(arc));
  }
  return least;
}

// To the points, the lines or the outline of a shape.
inline double earth_distance(const Vertex& at, const Shape& shape) {
  const bool joined = shape.geometry == Geometry::polyline || shape.geometry == Geometry::polygon;
  double least = HUGE_VAL;
  for (const Part& part : shape.parts)
    for (std::size_t i = 0; i < part.size(); ++i) {
      const double to_vertex = earth_distance(at, part[i]);
      least = std::min(least, to_vertex);
      if (joined && i > 0 && to_vertex - earth_distance(part[i - 1], part[i]) < least)
        least = std::min(least, earth_distance(at, part[i - 1], part[i]));
    }
  return least;
}

// A line that wanders off from a place, in steps of up to that length.
inline Part wander(std::mt19937& numbers, Vertex from, int vertices, double step, double bend) {
  std::uniform_real_distribution<double> share(0, 1);
  Part line{from};
  for (double azimuth = 360 * share(numbers); std::ssize(line) < vertices;) {
    const Vertex to = travelled(line.back(), azimuth, step * (0.1 + 0.9 * share(numbers)));
    const OvGeodesic way =
        ov_geodesic_inverse(kEarth, {line.back().x, line.back().y}, {to.x, to.y});
    azimuth = way.back_azimuth + 180 + bend * (2 * share(numbers) - 1);
    line.push_back(to);
  }
  return line;
}

class GlobeTest : public BufferTest {
 protected:
  GlobeTest() {
    host.params.extent = {-400, -90, 400, 90};
    host.params.x_origin = host.params.y_origin = -400;
    host.params.xy_scale = 1e9;
    host.params.xy_tolerance = 1e-8;
  }

  // Buffers a class into the emptied `new_areas`, with the members below.
  KN_Status buffer(Class& input, double distance, KN_OPTION planarity = kAny) {
    new_areas.features.clear();
    const KN_Mbr span = ov_geodesic_span(meridian);
    KN_Class *from = opened(input), *to = opened(new_areas);
    if (input.name.type == points.name.type)
      return KN_Buffer_Points_Geodesic(&span, from, to, distance, chord_height, axis, flattening,
                                       meridian, planarity, parts, integrate);
    if (input.name.type == lines.name.type)
      return KN_Buffer_Lines_Geodesic(&span, from, to, distance, chord_height, axis, flattening,
                                      meridian, side, end, planarity, parts, integrate);
    return KN_Buffer_Areas_Geodesic(&span, from, to, distance, chord_height, axis, flattening,
                                    meridian, planarity, parts, integrate, overlay);
  }

  // Makes the shapes the only ones of the class for their kind.
  Class& holding(const std::vector<Shape>& all) {
    const Geometry kind = all[0].geometry;
    Class& cls = kind == Geometry::polygon ? areas : kind == Geometry::polyline ? lines : points;
    cls.features.clear();
    for (Shape shape : all) {
      for (Part& part : shape.parts)
        for (Vertex& vertex : part) vertex = in_span(vertex);
      cls.add(shape);
    }
    return cls;
  }

  Vertex in_span(Vertex at) const {
    at.x = meridian + ov_longitude_step(meridian, at.x);
    return at;
  }

  bool covers(const std::vector<Shape>& buffers, const Vertex& at) const {
    return std::ranges::any_of(
        buffers, [&](const Shape& one) { return dense::depth(in_span(at), one) > 0; });
  }
  bool covers(const Vertex& at) const { return covers(shapes(new_areas), at); }

  // The most by which a place lies on the wrong side of the buffers, as a host reads them. `beyond`
  // is negative inside the true buffer and grows as a distance does. Places are tried near the
  // boundaries, around the input and all over the globe.
  template <class Beyond>
  double error(const std::vector<Shape>& input, double distance, Beyond beyond, int tries = 60) {
    const std::vector<Shape> buffers = shapes(new_areas);
    std::vector<Vertex> boundary, centres;
    for (const Shape& one : buffers)
      std::ranges::copy(dense::samples(one), std::back_inserter(boundary));
    for (const Shape& one : input)
      for (const Part& part : one.parts) std::ranges::copy(part, std::back_inserter(centres));
    for (const Vertex& at : boundary)
      if (std::abs(at.x - meridian) > 180 + 1e-9 || std::abs(at.y) > 90 + 1e-9) return HUGE_VAL;

    std::mt19937 numbers(1);
    const auto share = [&] { return std::uniform_real_distribution<double>(0, 1)(numbers); };
    const auto near = [&](const std::vector<Vertex>& places, double reach) {
      const Vertex& from = places[numbers() % places.size()];
      return travelled(from, 360 * share(), reach);
    };
    double worst = 0;
    const auto test = [&](const Vertex& at) {
      const double truth = beyond(at);
      if (std::abs(truth) > worst && covers(buffers, at) != (truth < 0)) worst = std::abs(truth);
    };
    for (int i = 0; i < tries; ++i) {
      if (!boundary.empty()) test(near(boundary, std::abs(distance) * std::pow(1e-5, share())));
      test(near(centres, 1.5 * std::abs(distance) * share()));
      if (i % 4 == 0) test({360 * share() - 180, 179.9 * (share() - 0.5)});
    }
    return worst;
  }

  // The same for all land within the distance of points or lines.
  double error(const std::vector<Shape>& input, double distance) {
    return error(input, distance, [&](const Vertex& at) {
      double least = HUGE_VAL;
      for (const Shape& one : input) least = std::min(least, earth_distance(at, one));
      return least - distance;
    });
  }

  double chord_height = 100, axis = 0, flattening = 0, meridian = 0;
  KN_OPTION side = kAny, end = kAny, parts = kAny, overlay = kAny, integrate = kAny;
};
