/*
 * Wraps the C interface of GEOS in owning pointers, so that the benchmarks can compare their
 * results and times with it. Rings become coordinate sequences, then lines or polygons, which can
 * be buffered, united or intersected and finally measured as plain numbers. The calls take no
 * context handle and rely on one global start, made when the program's static objects are
 * initialised. Without HAS_GEOS nothing here is declared, so users need the same condition around
 * their calls.
 */
#pragma once

// The yardstick, for one thread. It is there where HAS_GEOS is defined.

#ifdef HAS_GEOS

#include <geos_c.h>

#include <algorithm>
#include <memory>
#include <span>
#include <vector>

#include "bench/parcels.h"

namespace geos {

inline const bool kStarted = (initGEOS(nullptr, nullptr), true);

struct Destroy {
  void operator()(GEOSGeometry* geometry) const { GEOSGeom_destroy(geometry); }
};
using Geometry = std::unique_ptr<GEOSGeometry, Destroy>;
using Geometries = std::vector<Geometry>;

// The caller must hand the result to a GEOS constructor, which takes ownership; nothing here frees
// it.
inline GEOSCoordSequence* points_of(const Ring& path) {
  GEOSCoordSequence* points = GEOSCoordSeq_create(path.size(), 2);
  for (std::size_t i = 0; i < path.size(); ++i) GEOSCoordSeq_setXY(points, i, path[i].x, path[i].y);
  return points;
}

inline Geometry point(const Vertex& at) {
  return Geometry(GEOSGeom_createPointFromXY(at.x, at.y));
}

inline Geometry line(const Ring& path) {
  return Geometry(GEOSGeom_createLineString(points_of(path)));
}

// The rings must be closed. The polygon takes over the outer ring and the holes, but not the array
// that lists them, which the vector frees.
inline Geometry polygon(const Ring& outline, std::span<const Ring> holes = {}) {
  std::vector<GEOSGeometry*> inner;
  for (const Ring& hole : holes) inner.push_back(GEOSGeom_createLinearRing(points_of(hole)));
  GEOSGeometry* outer = GEOSGeom_createLinearRing(points_of(outline));
  return Geometry(GEOSGeom_createPolygon(outer, inner.data(), inner.size()));
}

inline Geometries polygons(const Layer& layer) {
  Geometries all;
  for (const Ring& ring : layer) all.push_back(polygon(ring));
  return all;
}

inline double area(const Geometry& geometry) {
  double area = 0;
  GEOSArea(geometry.get(), &area);
  return area;
}

inline Geometry buffer(const Geometry& geometry, double distance, int circle_points) {
  // GEOS counts segments to a quarter circle, so 36 points become 9.
  return Geometry(GEOSBuffer(geometry.get(), distance, circle_points / 4));
}

inline Geometry united(Geometries members) {
  // A single member is handed back as it is, without the cost of a union.
  if (members.size() == 1) return std::move(members[0]);
  std::vector<GEOSGeometry*> given;
  // The collection becomes the owner of its members, so the pointers must let go of them or they
  // would be destroyed twice.
  for (Geometry& member : members) given.push_back(member.release());
  const Geometry all(
      GEOSGeom_createCollection(GEOS_GEOMETRYCOLLECTION, given.data(), given.size()));
  return Geometry(GEOSUnaryUnion(all.get()));
}

// Visits the positions of all pairs whose envelopes meet, in ascending order, over a tree index.
template <class Visit>
void each_near_pair(std::span<const Geometry> first, std::span<const Geometry> second,
                    Visit visit) {
  GEOSSTRtree* index = GEOSSTRtree_create(10);
  // The tree keeps the address of each wrapper, from which the visit below computes its position.
  // The second span must therefore stay in place until the tree is gone.
  for (const Geometry& b : second) GEOSSTRtree_insert(index, b.get(), const_cast<Geometry*>(&b));
  std::vector<const Geometry*> near;
  // Captures nothing, as a C callback cannot; the list arrives through the user pointer instead.
  const auto note = [](void* found, void* list) {
    static_cast<decltype(near)*>(list)->push_back(static_cast<const Geometry*>(found));
  };
  for (int32_t a = 0; a < std::ssize(first); ++a) {
    near.clear();
    GEOSSTRtree_query(index, first[a].get(), note, &near);
    // The tree promises no order. Addresses within one array sort like positions, so hits at 7 and
    // 2 are visited as 2, 7.
    std::ranges::sort(near);
    for (const Geometry* b : near) visit(a, static_cast<int32_t>(b - second.data()));
  }
  GEOSSTRtree_destroy(index);
}

inline double common_area(const Geometry& a, const Geometry& b) {
  return area(Geometry(GEOSIntersection(a.get(), b.get())));
}

inline double common_length(const Geometry& a, const Geometry& b) {
  const Geometry common(GEOSIntersection(a.get(), b.get()));
  double length = 0;
  GEOSLength(common.get(), &length);
  return length;
}

}  // namespace geos

#endif
