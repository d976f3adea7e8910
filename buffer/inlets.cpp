#include "buffer/inlets.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <optional>
#include <span>
#include <vector>

#include "buffer/holes.h"
#include "buffer/rings.h"
#include "host/box_tree.h"
#include "host/progress.h"
#include "host/shape_measures.h"

namespace {

constexpr double kShareOfChordHeight = 0.1;
constexpr double kWidestMouth = 0.25;  // of the distance, so that the buffer fills the inlet

// Coasts of 20,000 vertices, which take 0.1 s so, take 1 to 4 s with all their inlets. Longer
// segments leave nothing to close, which is then tried in vain for up to a quarter of the time.
constexpr double kFineSegments = 1.2;  // of a mouth, in the mean

// Mouths from its start that an inlet may reach. With one, some coasts take four times as long, and
// with four none is faster.
constexpr double kDepth = 2;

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

KN_Ring without_inlets(std::span<const OvCoord> ring, double mouth) {
  KN_Ring kept;
  for (std::size_t i = 0; i + 1 < ring.size(); i = end_of_inlet(ring, i, mouth))
    kept.push_back(ring[i]);
  kept.push_back(ring.back());
  return kept;
}

// The host's rings may run either way. One that runs backwards is a hole if it lies in its area:
// others then pass an odd number of times on its left. Those that are marked do not matter, since
// all that lies in them will be covered.
class RingSearch {
 public:
  explicit RingSearch(const int32_t* area) {
    const KN_ShapeLayout layout = KN_Shape_Read_Layout(area, KN_PartStarts::marked);
    for (int32_t ring = 0; ring < layout.parts; ++ring) {
      if (area[layout.starts + ring] < 0) continue;
      KN_Shape_Each_Segment(area, layout, ring, [&](KN_ShapeVertex a, KN_ShapeVertex b) {
        segments_.push_back({{a.x, a.y}, {b.x, b.y}});
        boxes_.push_back(
            {std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x), std::max(a.y, b.y)});
      });
    }
    tree_.emplace(boxes_);
  }

  bool surrounds(const KN_ShapeVertex& at) {
    tree_->find({-DBL_MAX, at.y, at.x, at.y}, found_);
    bool is_odd = false;
    for (const int32_t number : found_) {
      const auto& [a, b] = segments_[number];
      const bool passes = (a.y <= at.y) != (b.y <= at.y);
      is_odd ^= passes && a.x + (at.y - a.y) / (b.y - a.y) * (b.x - a.x) < at.x;
    }
    return is_odd;
  }

 private:
  struct Segment {
    OvCoord a, b;
  };

  std::vector<Segment> segments_;
  std::vector<KN_Mbr> boxes_;
  std::optional<KN_BoxTree> tree_;
  std::vector<int32_t> found_;
};

void mark_closing_holes(int32_t* area, const KN_BufferValues& values) {
  KN_BufferRunStats uncounted;
  try {
    KN_Buffer_Count_Closing_Holes(area, values, uncounted);
  } catch (const KN_Status&) {  // the dissolve can do with such rings
    return KN_Buffer_Unmark_Holes(area);
  }
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(area, KN_PartStarts::marked);
  RingSearch others(area);
  for (int32_t ring = 0; ring < layout.parts; ++ring) {
    int32_t& start = area[layout.starts + ring];
    if (start < 0 && !others.surrounds(KN_Shape_Vertex(area, layout, -start))) start = -start;
  }
}

}  // namespace

double KN_Buffer_Inlet_Mouth(const KN_BufferOperation& op) {
  const KN_BufferProfile& profile = op.profile;
  if (op.globe || op.host_transforms || !op.options.planar() || !profile.all_positive ||
      !profile.uniform || op.target.has_z || op.target.has_m)
    return 0;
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
  KN_Buffer_Each_Feature(areas, [&](const KN_Feature& area) {
    KN_ClassImage_Poll(*areas.image);
    const KN_ShapeLayout layout = KN_Shape_Read_Layout(area.shape);
    std::vector<KN_Ring> rings;
    for (int32_t part = 0; part < layout.parts; ++part) {
      KN_Ring ring = without_inlets(KN_Ring_Of(area.shape, layout, part), mouth);
      if (ring.size() >= kFewestOfRing) rings.push_back(std::move(ring));  // else all was inlet
    }
    std::vector<int32_t> shape = KN_Rings_Make_Shape(rings);
    KN_Feature feature;
    feature.id = area.id;
    feature.shape = shape.data();
    knfeaturecache_Add_Feature(*closed, feature);
  });
  return closed;
}

std::unique_ptr<knfeaturecache> KN_Buffer_Close_Holes(KN_BufferOperation& op,
                                                      knfeaturecache& areas) {
  KN_BufferValues values = op.values;
  KN_Buffer_Adjust_Chord_Height(op.graph, op.context, values);
  auto closed = KN_Buffer_New_Cache(op);
  KN_Buffer_Each_Feature(areas, [&](const KN_Feature& area) {
    KN_ClassImage_Poll(*areas.image);
    if (KN_Shape_Read_Layout(area.shape).parts > kManyRings) mark_closing_holes(area.shape, values);
    knfeaturecache_Add_Feature(*closed, area, KN_CACHE_BUFFER);
  });
  return closed;
}
