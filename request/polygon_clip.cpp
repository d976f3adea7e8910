// The lines through the rectangle's sides divide the plane around it into eight regions. While the
// ring is outside, only its way through them matters, and that is one number: how many eighths of a
// turn it has gone round since it left. When it comes back, the corners within that turn are put
// between the point where it left and the point where it enters.

#include "request/polygon_clip.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

#include "host/mbr.h"
#include "host/shape_measures.h"
#include "request/shape_builder.h"

namespace {

constexpr int32_t kLeastRingVertices = 4;
constexpr double kMostPosts = 1000;  // on one side

// Anticlockwise, so that corners are odd.
enum Region {
  kSouth,
  kSouthEast,
  kEast,
  kNorthEast,
  kNorth,
  kNorthWest,
  kWest,
  kSouthWest,
  kInside
};
constexpr int32_t kFullTurn = 8, kHalfTurn = 4;

struct Vertex {
  double x, y, z = OV_NO_VALUE, m = OV_NO_VALUE;
};

Region region_of(const KN_CoordPair& at, const KN_Mbr& box) {
  constexpr Region kRegions[3][3] = {
      {kSouthWest, kSouth, kSouthEast}, {kWest, kInside, kEast}, {kNorthWest, kNorth, kNorthEast}};
  return kRegions[1 + (at.y > box.ymax) - (at.y < box.ymin)]
                 [1 + (at.x > box.xmax) - (at.x < box.xmin)];
}

Region region_at(int64_t eighths) {
  return static_cast<Region>(eighths & (kFullTurn - 1));
}

Vertex corner_of(Region corner, const KN_Mbr& box) {
  return {corner == kSouthEast || corner == kNorthEast ? box.xmax : box.xmin,
          corner == kNorthEast || corner == kNorthWest ? box.ymax : box.ymin};
}

// ---- One segment

// Where a segment crosses a side, from 0 at its start to 1 at its end. An end that is inside
// crosses none.
struct Crossing {
  double along;
  Region side;
};

struct Passage {
  Crossing entry{0, kInside}, exit{1, kInside};

  // Narrows the passage to where one coordinate lies between two sides; false if it never does.
  bool narrow(double from, double to, double low, double high, Region below, Region above) {
    if ((from < low && to < low) || (from > high && to > high)) return false;
    const auto crossing = [&](double end) {
      return Crossing{((end < low ? low : high) - from) / (to - from), end < low ? below : above};
    };
    if ((from < low || from > high) && crossing(from).along >= entry.along) entry = crossing(from);
    if ((to < low || to > high) && crossing(to).along <= exit.along) exit = crossing(to);
    return true;
  }
};

bool KN_Clip_Segment_Rect(const KN_Mbr& box, const Vertex& a, const Vertex& b, Passage& passage) {
  return passage.narrow(a.x, b.x, box.xmin, box.xmax, kWest, kEast) &&
         passage.narrow(a.y, b.y, box.ymin, box.ymax, kSouth, kNorth) &&
         passage.entry.along <= passage.exit.along;
}

double interpolate(double from, double to, double along) {
  if (along == 0 || along == 1) return along == 0 ? from : to;
  const bool missing = !(from >= OV_NO_VALUE_BELOW && to >= OV_NO_VALUE_BELOW);
  return missing ? OV_NO_VALUE : from + along * (to - from);
}

// Exactly on the side, however the arithmetic rounds.
Vertex vertex_at(const KN_Mbr& box, const Vertex& a, const Vertex& b, const Crossing& crossing) {
  const auto [along, side] = crossing;
  Vertex at{std::min(std::max(interpolate(a.x, b.x, along), box.xmin), box.xmax),
            std::min(std::max(interpolate(a.y, b.y, along), box.ymin), box.ymax),
            interpolate(a.z, b.z, along), interpolate(a.m, b.m, along)};
  if (side == kWest || side == kEast) at.x = side == kWest ? box.xmin : box.xmax;
  if (side == kSouth || side == kNorth) at.y = side == kSouth ? box.ymin : box.ymax;
  return at;
}

// ---- Parentage

// What is left of a segment: the vertex, from 1, at which it starts, and its segments.
struct Kept {
  int32_t first = 0, segments = 0;
};

// Tuples may overlap, so each is cut by itself. Those that cover the same segments still do.
void carry_parentage(const KN_RingView& part, std::span<const Kept> kept_as, KN_Assembly& clipped) {
  std::vector<KN_ParentageTuple> kept;
  for (const auto& [first, segments, source] : part.parentage) {
    const int64_t begin = int64_t{first} - part.first_vertex;
    const int64_t end = std::min<int64_t>(begin + segments, part.vertices);
    const std::size_t others = kept.size();
    for (int64_t i = std::max<int64_t>(begin, 0); i < end; ++i) {
      const Kept piece = kept_as[i];
      if (piece.segments == 0) continue;
      if (kept.size() > others && kept.back().first + kept.back().segments == piece.first)
        kept.back().segments += piece.segments;
      else
        kept.push_back({piece.first, piece.segments, source});
    }
  }
  std::ranges::stable_sort(kept, {}, &KN_ParentageTuple::first);
  for (const KN_ParentageTuple& tuple : kept) clipped.parentage.append(tuple, nullptr);
}

// ---- One ring

class RingClipper {
 public:
  RingClipper(const KN_RingView& ring, const KN_ClipWindow& window, double post_spacing,
              KN_Assembly& clipped)
      : ring_(ring),
        box_(KN_Mbr_Widened(window.wanted, window.margin)),
        fence_(KN_Mbr_Widened(window.wanted, window.margin / 2)),
        is_fenced_(window.margin > 0 && (ring.z || ring.m)),
        post_spacing_(post_spacing),
        clipped_(clipped),
        start_(clipped.points()) {
    if (!ring.parentage.empty()) kept_as_.resize(ring.vertices);
  }

  void clip() {
    follow_ring();
    close_ring();
    if (!has_gone_inside()) return take_back();
    clipped_.part_starts.append(start_, nullptr);
    carry_parentage(ring_, kept_as_, clipped_);
  }

 private:
  KN_CoordPair place(int64_t i) const { return load<KN_CoordPair>(ring_.xy + 4 * i); }

  Vertex vertex(int64_t i) const {
    return {place(i).x, place(i).y, ring_.z ? load<double>(ring_.z + 2 * i) : OV_NO_VALUE,
            ring_.m ? load<double>(ring_.m + 2 * i) : OV_NO_VALUE};
  }

  // Passes over a vertex at the place of the one before.
  void append(const Vertex& at) {
    const int32_t count = clipped_.points();
    if (count > start_ && clipped_.xy[count - 1].x == at.x && clipped_.xy[count - 1].y == at.y)
      return;
    clipped_.xy.append({at.x, at.y}, nullptr);
    if (ring_.z) clipped_.z.resize(count, nullptr, OV_NO_VALUE), clipped_.z.append(at.z, nullptr);
    if (ring_.m) clipped_.m.resize(count, nullptr, OV_NO_VALUE), clipped_.m.append(at.m, nullptr);
  }

  // Along one side of the border, from where the ring is.
  void run_to(const Vertex& to) {
    const int32_t count = clipped_.points();
    if (post_spacing_ > 0 && count > start_) {
      const KN_CoordPair from = clipped_.xy[count - 1];
      if (from.y == to.y) pass_posts(from.x, to.x, [&](double x) { append({x, to.y}); });
      if (from.x == to.x) pass_posts(from.y, to.y, [&](double y) { append({to.x, y}); });
      posts_ += clipped_.points() - count;
    }
    append(to);
  }

  // The spacing is a power of two, so that nothing is rounded.
  template <class Pass>
  void pass_posts(double from, double to, Pass&& pass) {
    const double first = from / post_spacing_, last = to / post_spacing_;
    if (!(std::abs(last - first) < kMostPosts)) return;
    for (double i = std::floor(first) + 1; i < last; ++i) pass(i * post_spacing_);
    for (double i = std::ceil(first) - 1; i > last; --i) pass(i * post_spacing_);
  }

  void take_back() {
    clipped_.xy.count = start_;
    clipped_.z.count = std::min(clipped_.z.count, start_);
    clipped_.m.count = std::min(clipped_.m.count, start_);
  }

  void follow_ring() {
    Region from = region_of(place(0), box_);
    left_at_ = turn_ = from;
    for (int32_t i = 0; i < ring_.vertices; ++i) {
      const int32_t next = i + 1 < ring_.vertices ? i + 1 : 0;
      const Region to = region_of(place(next), box_);
      if (to != from || to == kInside) follow_segment(i, vertex(i), vertex(next), to);
      from = to;
    }
  }

  void follow_segment(int32_t segment, const Vertex& a, const Vertex& b, Region to) {
    Passage passage;
    if (!KN_Clip_Segment_Rect(box_, a, b, passage)) return turn_to(to, a, b);
    if (passage.entry.side != kInside) {
      turn_to(passage.entry.side, a, b);
      if (clipped_.points() == start_)
        before_entry_ = turn_ - left_at_;
      else
        append_corners();
    }
    run_to(vertex_at(box_, a, b, passage.entry));
    const int32_t first = clipped_.points();
    if (is_fenced_) append_fence_crossings(a, b);
    append(vertex_at(box_, a, b, passage.exit));
    if (!kept_as_.empty()) kept_as_[segment] = {first, clipped_.points() - first};
    left_at_ = turn_ = passage.exit.side;
    if (to != kInside) turn_to(to, a, b);
  }

  void append_fence_crossings(const Vertex& a, const Vertex& b) {
    Passage passage;
    if (!KN_Clip_Segment_Rect(fence_, a, b, passage)) return;
    for (const Crossing& crossing : {passage.entry, passage.exit})
      if (crossing.side != kInside) append(vertex_at(fence_, a, b, crossing));
  }

  // A segment takes the shorter way round. Between opposite corners that is the way on which it
  // passes the centre.
  void turn_to(Region region, const Vertex& a, const Vertex& b) {
    const int32_t forward = region_at(region - turn_);
    const double x = (box_.xmin + box_.xmax) / 2, y = (box_.ymin + box_.ymax) / 2;
    const bool anticlockwise = forward == kHalfTurn
                                   ? (b.x - a.x) * (y - a.y) > (b.y - a.y) * (x - a.x)
                                   : forward < kHalfTurn;
    turn_ += anticlockwise ? forward : forward - kFullTurn;
  }

  void append_corners() {
    for (int64_t at = left_at_; at != turn_; at += turn_ > left_at_ ? 1 : -1)
      if (at & 1) run_to(corner_of(region_at(at), box_));
  }

  // A ring that starts outside ends there, with the way to its first entry still to go. One that
  // never entered has gone round the rectangle in whole turns, or not at all.
  void close_ring() {
    turn_ += before_entry_;
    append_corners();
    if (clipped_.points() == start_) return;
    run_to({clipped_.xy[start_].x, clipped_.xy[start_].y,
            ring_.z ? clipped_.z[start_] : OV_NO_VALUE,
            ring_.m ? clipped_.m[start_] : OV_NO_VALUE});
  }

  // Out and back between two places is a ring without width, unless they lie on one side.
  bool has_gone_inside() const {
    const int32_t vertices = clipped_.points() - start_ - posts_;
    if (vertices != kLeastRingVertices - 1) return vertices >= kLeastRingVertices;
    const KN_CoordPair a = clipped_.xy[start_], b = clipped_.xy[start_ + 1];
    return !(a.x == b.x && (a.x == box_.xmin || a.x == box_.xmax)) &&
           !(a.y == b.y && (a.y == box_.ymin || a.y == box_.ymax));
  }

  const KN_RingView& ring_;
  const KN_Mbr box_, fence_;  // the fence runs halfway through the margin
  const bool is_fenced_;
  const double post_spacing_;  // 0: none
  KN_Assembly& clipped_;
  const int32_t start_;  // of the new part
  int32_t posts_ = 0;    // that it passes

  // In eighths of a turn: where the ring is, where it left, and how far it went before it first
  // entered.
  int64_t turn_ = 0, left_at_ = 0, before_entry_ = 0;

  std::vector<Kept> kept_as_;  // for each segment; empty without parentage
};

// ---- One part of a line, or all points

KN_CoordPair place_of(const KN_RingView& part, int32_t i) {
  return load<KN_CoordPair>(part.xy + int64_t{4} * i);
}

void keep_vertex(const KN_RingView& part, int32_t i, KN_Assembly& kept) {
  kept.xy.append(place_of(part, i), nullptr);
  if (part.z) kept.z.append(load<double>(part.z + int64_t{2} * i), nullptr);
  if (part.m) kept.m.append(load<double>(part.m + int64_t{2} * i), nullptr);
}

// What is infinite or no number passes: the range check of the run refuses it.
bool is_near(const KN_CoordPair& a, const KN_CoordPair& b, const KN_Mbr& box) {
  const bool is_apart = (a.x < box.xmin && b.x < box.xmin) || (a.x > box.xmax && b.x > box.xmax) ||
                        (a.y < box.ymin && b.y < box.ymin) || (a.y > box.ymax && b.y > box.ymax);
  return !is_apart || !std::isfinite(a.x + a.y + b.x + b.y);
}

void keep_near_points(const KN_RingView& points, const KN_Mbr& box, KN_Assembly& kept) {
  for (int32_t i = 0; i < points.vertices; ++i)
    if (is_near(place_of(points, i), place_of(points, i), box)) keep_vertex(points, i, kept);
}

void keep_near_segments(const KN_RingView& line, const KN_Mbr& box, KN_Assembly& kept) {
  std::vector<Kept> kept_as(line.parentage.empty() ? 0 : line.vertices);
  bool goes_on = false;
  for (int32_t i = 0; i + 1 < line.vertices; ++i) {
    const bool stays = is_near(place_of(line, i), place_of(line, i + 1), box);
    if (stays && !goes_on) {
      kept.part_starts.append(kept.points(), nullptr);
      keep_vertex(line, i, kept);
    }
    if (stays) keep_vertex(line, i + 1, kept);
    if (stays && !kept_as.empty()) kept_as[i] = {kept.points() - 1, 1};
    goes_on = stays;
  }
  carry_parentage(line, kept_as, kept);
}

void keep_near_line(const KN_RingView& line, const KN_Mbr& box, KN_Assembly& kept) {
  constexpr KN_Mbr kEverywhere{-DBL_MAX, -DBL_MAX, DBL_MAX, DBL_MAX};
  for (int32_t i = 0; i + 1 < line.vertices; ++i)
    if (is_near(place_of(line, i), place_of(line, i + 1), box))
      return keep_near_segments(line, kEverywhere, kept);
}

// ---- Whole features

bool has_open_part(const int32_t* shape, const KN_ShapeLayout& layout) {
  for (int32_t part = 0; part < layout.parts; ++part) {
    const int32_t begin = KN_Shape_Part_Begin(shape, layout, part);
    const int32_t end = KN_Shape_Part_End(shape, layout, part);
    if (begin == end) continue;
    const KN_ShapeVertex first = KN_Shape_Vertex(shape, layout, begin);
    const KN_ShapeVertex last = KN_Shape_Vertex(shape, layout, end - 1);
    if (first.x != last.x || first.y != last.y) return true;
  }
  return false;
}

KN_Mbr box_of(const KN_RingView& ring) {
  KN_Mbr box = KN_EMPTY_MBR;
  for (int64_t i = 0; i < ring.vertices; ++i) {
    const auto [x, y] = load<KN_CoordPair>(ring.xy + 4 * i);
    box = KN_Mbr_Union(box, {x, y, x, y});
  }
  return box;
}

// Areas that reach out of a window run along its border on top of each other, and each would be cut
// wherever one of the others comes in. So they pass posts on their way: between two of these all
// have the same edge, and only the way to the first post is cut, by as many as come in there. The
// posts are as many as to make up for that. They get closer, and the old ones stay.
double post_spacing(const KN_Mbr& ground, int64_t rings) {
  constexpr int64_t kFewRings = 50;  // cut each other in no time
  if (rings < kFewRings) return 0;
  const double size = std::max(ground.xmax - ground.xmin, ground.ymax - ground.ymin);
  return std::exp2(std::floor(std::log2(size / std::sqrt(rings))));
}

// Takes the tuples that start up to a vertex off those that are left.
std::span<const KN_ParentageTuple> take_tuples(std::span<const KN_ParentageTuple>& left,
                                               int32_t last_vertex) {
  const auto end =
      std::ranges::find_if(left, [&](auto& tuple) { return tuple.first > last_vertex; });
  const std::span<const KN_ParentageTuple> taken(left.begin(), end);
  left = left.subspan(taken.size());
  return taken;
}

}  // namespace

void KN_Polygon_Clip_Rect(const KN_RingView& ring, const KN_ClipWindow& window,
                          KN_Assembly& clipped, double post_spacing) {
  if (ring.vertices > 0) RingClipper(ring, window, post_spacing, clipped).clip();
}

template <class CutPart>
KN_Feature KN_FeatureClipper::cut(const KN_Feature& feature, const KN_ShapeLayout& layout,
                                  CutPart&& cut_part) {
  const int32_t* shape = feature.shape;
  if (KN_Shape_Has_Curves(shape, layout)) throw KN_STATUS_SHAPE_CURVES;
  std::span<const KN_ParentageTuple> tuples = KN_Parentage_Tuples(feature.parentage);
  assembly_.clear();
  const int32_t parts = layout.has_parts() ? layout.parts : 1;
  for (int32_t part = 0; part < parts; ++part) {
    const int32_t begin = layout.has_parts() ? KN_Shape_Part_Begin(shape, layout, part) : 0;
    const int32_t end = KN_Shape_Part_End(shape, layout, part);
    cut_part(KN_RingView{.vertices = end - begin,
                         .xy = shape + layout.xy + int64_t{4} * begin,
                         .z = layout.has_z ? shape + layout.z + int64_t{2} * begin : nullptr,
                         .m = layout.has_m ? shape + layout.m + int64_t{2} * begin : nullptr,
                         .parentage = take_tuples(tuples, end),
                         .first_vertex = begin + 1});
  }

  KN_Feature kept = feature;
  kept.shape = KN_Assembly_Make_Shape(
      assembly_, KN_Shape_Type(layout.kind, layout.has_z, layout.has_m, false), shape_, nullptr);
  if (layout.has_z) {
    const int64_t range = KN_Shape_Read_Layout(kept.shape).z_range;
    store<KN_Range>(kept.shape + range, KN_Shape_Z_Range(shape, layout));
  }
  kept.parentage = KN_Assembly_Make_Parentage(assembly_, parentage_, nullptr);
  return kept;
}

KN_Feature KN_FeatureClipper::clip(const KN_Feature& area, const KN_ClipWindow& window) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(area.shape);
  if (layout.kind != KN_SHAPE_POLYGON) throw KN_Status{KN_KIND_ENGINE, KN_STATUS_SHAPE_TYPE};
  if (layout.has_ids) throw KN_STATUS_CLIP_POINT_IDS;
  return cut(area, layout,
             [&](const KN_RingView& ring) { KN_Polygon_Clip_Rect(ring, window, assembly_); });
}

bool KN_FeatureClipper::keep_near_lines(KN_Feature& feature, const KN_ClipWindow& window) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(feature.shape);
  if (layout.parts < 2 || layout.has_ids) return true;
  const KN_Mbr box = KN_Mbr_Widened(window.wanted, window.margin);
  if (KN_Mbr_Contains(box, KN_Shape_Box(feature.shape, layout))) return true;
  feature =
      cut(feature, layout, [&](const KN_RingView& line) { keep_near_line(line, box, assembly_); });
  return assembly_.points() > 0;
}

bool KN_FeatureClipper::keep_near(KN_Feature& feature, const KN_ClipWindow& window) {
  const int32_t* shape = feature.shape;
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape);
  const KN_Mbr box = KN_Mbr_Widened(window.wanted, window.margin);
  const bool is_point = layout.kind == KN_SHAPE_POINT;
  if (is_point || layout.has_ids || KN_Mbr_Contains(box, KN_Shape_Box(shape, layout))) return true;
  if (layout.kind == KN_SHAPE_POLYGON) {
    if (has_open_part(shape, layout)) return true;
    cut_boxes_ = KN_Mbr_Union(cut_boxes_, KN_Shape_Box(shape, layout));
    const double spacing = post_spacing(KN_Mbr_Intersection(cut_boxes_, box), cut_rings_);
    // A cut ring runs along the border, on top of those before it, and the run cuts each where the
    // others end. A ring with fewer vertices than that is cheaper whole.
    feature = cut(feature, layout, [&](const KN_RingView& ring) {
      const KN_Mbr own = ring.vertices < assembly_.parts() ? box_of(ring) : KN_EMPTY_MBR;
      KN_Polygon_Clip_Rect(ring, KN_Mbr_Meets(own, box) ? KN_ClipWindow{own} : window, assembly_,
                           spacing);
    });
    cut_rings_ += assembly_.parts();
  } else {
    const auto keep = layout.has_parts() ? keep_near_segments : keep_near_points;
    feature = cut(feature, layout, [&](const KN_RingView& part) { keep(part, box, assembly_); });
  }
  return assembly_.points() > 0;
}
