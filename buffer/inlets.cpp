#include "buffer/inlets.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

#include "host/progress.h"
#include "host/shape_measures.h"
#include "request/shape_builder.h"

namespace {

constexpr double kShareOfChordHeight = 0.1;
constexpr double kWidestMouth = 0.25;  // of the distance, so that the buffer fills the inlet
constexpr double kFineSegments = 1.2;  // of a mouth, in the mean
constexpr double kDepth = 2;           // mouths from its start that an inlet may reach

constexpr std::size_t kFewestOfRing = 4;  // vertices, with the first again at the end

double cross(const OvCoord& a, const OvCoord& b) {
  return a.x * b.y - a.y * b.x;
}

double dot(const OvCoord& a, const OvCoord& b) {
  return a.x * b.x + a.y * b.y;
}

// The last vertex to which a way from vertex `from` is no longer than the mouth and has all between
// them on its right, where the inside is; or else the next vertex. All that was passed lies in a
// fan of less than half a turn.
std::size_t end_of_inlet(std::span<const OvCoord> ring, std::size_t from, double mouth) {
  const auto way_to = [&](std::size_t i) {
    return OvCoord{ring[i].x - ring[from].x, ring[i].y - ring[from].y};
  };
  std::size_t end = from + 1;
  OvCoord leftmost = way_to(end), rightmost = leftmost;
  if (dot(leftmost, leftmost) > kDepth * kDepth * mouth * mouth) return end;
  for (std::size_t i = end + 1; i < ring.size(); ++i) {
    const OvCoord way = way_to(i);
    const double squared_length = dot(way, way);
    if (squared_length > kDepth * kDepth * mouth * mouth) break;
    const double from_left = cross(leftmost, way), from_right = cross(rightmost, way);
    if (from_left < 0) {
      if (from_right < 0) rightmost = way;
      continue;
    }
    if (from_left > 0 ? from_right <= 0 : dot(leftmost, way) <= 0) break;
    leftmost = way;
    if (squared_length <= mouth * mouth) end = i;
  }
  return end;
}

std::vector<OvCoord> without_inlets(std::span<const OvCoord> ring, double mouth) {
  std::vector<OvCoord> kept;
  for (std::size_t i = 0; i + 1 < ring.size(); i = end_of_inlet(ring, i, mouth))
    kept.push_back(ring[i]);
  kept.push_back(ring.back());
  return kept;
}

}  // namespace

double KN_Buffer_Inlet_Mouth(const KN_BufferOperation& op) {
  const KN_BufferProfile& profile = op.profile;
  if (op.globe || op.host_transforms || !op.options.planar() || !profile.all_positive ||
      !profile.uniform || op.target.has_z || op.target.has_m)
    return 0;
  const KN_RoleChange kept(op.context.buffer.tolerance_override, -1.0);  // which adjusting sets
  KN_BufferValues values = op.values;
  KN_Buffer_Adjust_Chord_Height(op.graph, op.context, values);
  const double rise = kShareOfChordHeight * values.chord_height;
  const double mouth =
      std::min(std::sqrt(8 * values.distance * rise), kWidestMouth * values.distance);
  return profile.segment_ratio * op.reach < kFineSegments * mouth ? mouth : 0;
}

std::unique_ptr<knfeaturecache> KN_Buffer_Close_Inlets(KN_BufferOperation& op,
                                                       knfeaturecache& areas, double mouth) {
  auto closed = KN_Buffer_New_Cache(op);
  KN_Assembly assembly;
  KN_GeometryRoom room{1028, 1059};
  std::vector<OvCoord> ring;
  KN_Buffer_Each_Feature(areas, [&](const KN_Feature& area) {
    KN_ClassImage_Poll(*areas.image);
    const KN_ShapeLayout layout = KN_Shape_Read_Layout(area.shape);
    assembly.clear();
    for (int32_t part = 0; part < layout.parts; ++part) {
      ring.clear();
      for (int32_t i = KN_Shape_Part_Begin(area.shape, layout, part);
           i < KN_Shape_Part_End(area.shape, layout, part); ++i) {
        const auto [x, y] = KN_Shape_Vertex(area.shape, layout, i);
        ring.push_back({x, y});
      }
      const std::vector<OvCoord> kept = without_inlets(ring, mouth);
      if (kept.size() < kFewestOfRing) continue;  // a hole that was all inlet
      assembly.part_starts.append(assembly.points(), nullptr);
      for (const OvCoord& at : kept) assembly.xy.append({at.x, at.y}, nullptr);
    }
    KN_Feature feature;
    feature.id = area.id;
    feature.shape = KN_Assembly_Make_Shape(
        assembly, KN_Shape_Type(KN_SHAPE_POLYGON, false, false, false), room, nullptr);
    knfeaturecache_Add_Feature(*closed, feature);
  });
  return closed;
}
