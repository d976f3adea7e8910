/*
 * Puts each feature of both inputs on the grid, part by part, with places and part numbers that
 * count on from the first input to the second. The index is sorted once all parts are in. A
 * question then goes from a feature to its parts near a place and on to their ways, and the
 * outline holds there if nothing but its own one or two ways comes near. Ask only while are_valid
 * is true.
 */
#include "relate/outlines.h"

#include <algorithm>
#include <cmath>

#include "host/mbr.h"
#include "host/progress.h"
#include "ovproc/input/extents.h"
#include "request/feature_assembly.h"
#include "request/result_writer.h"
#include "runtime/channels.h"

namespace {

constexpr int32_t kHeaderWords = sizeof(KN_ResultHeader) / sizeof(int32_t);
constexpr int32_t kVertexWords = sizeof(KN_ShapeVertex) / sizeof(int32_t);

double cross_of(const OvCoord& a, const OvCoord& b) {
  return a.x * b.y - a.y * b.x;
}

// Whether two ways from one place are soon clear of each other.
bool lead_apart(const OvCoord& a, const OvCoord& b) {
  // About 31 degrees: leads (10, 0) and (10, 5) give 50 against 60 and fail, (10, 0) and (10, 7)
  // give 70 and pass. Beyond a right angle the right side is negative, so these pass.
  constexpr double kBluntTangent = 0.6;
  return std::abs(cross_of(a, b)) >= kBluntTangent * (a.x * b.x + a.y * b.y);
}

}  // namespace

KN_Outlines::KN_Outlines(const KN_RelateInputs& inputs, const KN_GraphParams& params,
                         double margin_in_coordinates)
    : margin(std::llround(std::ceil(margin_in_coordinates * params.xy_scale))),
      index(host_, margin) {
  grid_ = KN_Graph_Model(params);
  const OvBox extent = ov_input_box_on_grid(grid_, params.extent);
  host_.hooks.context = inputs.first.image.get();
  host_.hooks.interrupt = [](void* image) {
    KN_Interrupt_Check(*static_cast<KN_ClassImage*>(image));
    return 0;
  };
  read(inputs.first, extent);
  read(inputs.second, extent);
  // The last entry counts the vertices of all parts. The size must not change later, since
  // stays_at holds a reference into this while is_firm works.
  vertices_stay_.resize(first_vertices_.back());
  index.sort();
}

void KN_Outlines::read(const KN_RelateInput& input, const OvBox& extent) {
  for (int32_t feature = 1; feature <= input.features().count(); ++feature) {
    const auto first = static_cast<int32_t>(owners_.size());
    // A feature without records keeps end at first: it has no parts but still takes a place, or
    // all later places would shift.
    outlines_.push_back({input.kind, first, first});
    input.each_record(feature, [&](KN_FTYPE table, int32_t record) {
      read_part(input.image->kind(table).geometry, record, table == KN_FTYPE_POINT, extent);
    });
    outlines_.back().end = static_cast<int32_t>(owners_.size());
  }
}

void KN_Outlines::read_part(const KN_ImageTable& table, int32_t record, bool is_point,
                            const OvBox& extent) {
  int32_t words = 0;
  KN_ResultHeader header;
  KN_Channel_Check(KN_Channel_Seek_Record(*table.cache, table.channel, record, words));
  KN_Channel_Check(KN_Channel_Read(*table.cache, 1, kHeaderWords, &header));
  const int32_t count = is_point ? 1 : header.vertices;
  outlines_.back().is_malformed |= count == 0;
  if (count == 0) return;

  read_.resize(count);
  KN_Channel_Check(
      KN_Channel_Read(*table.cache, 1 + kHeaderWords, count * kVertexWords, read_.data()));
  points_.clear();
  for (const KN_ShapeVertex& at : read_) {
    points_.push_back({ov_coord_x_to_grid(grid_, at.x), ov_coord_y_to_grid(grid_, at.y)});
    are_valid &= extent.holds(points_.back());
  }
  points_.erase(std::unique(points_.begin(), points_.end()), points_.end());
  // A point, or a line that shrinks to one grid place, gets its vertex twice so that it still has
  // a way.
  if (points_.size() == 1) points_.push_back(points_[0]);
  // After the first vertex outside the extent nothing more enters the index, while owners_ and
  // first_vertices_ go on, so the part numbers no longer fit it.
  if (are_valid) index.add(points_);
  owners_.push_back(static_cast<int32_t>(outlines_.size()) - 1);
  first_vertices_.push_back(first_vertices_.back() + points_.size());
}

// Looking through a few parts is faster than asking for those of one feature among all.
template <class Visit>
void KN_Outlines::each_part_near(int32_t feature, const OvBox& ground, Visit visit) {
  constexpr int32_t kFewParts = 16;
  const KN_Outline& outline = outlines_[feature];
  if (outline.parts() <= kFewParts) {
    for (int32_t part = outline.first; part < outline.end; ++part) visit(part);
  } else {
    index.each_in(ground, [&](int32_t part) {
      if (owner(part) == feature) visit(part);
    });
  }
}

// Visits the ways that come near a place until one answers false; answers whether none did.
template <class Visit>
bool KN_Outlines::each_way_near(int32_t feature, const OvPoint& at, double distance, Visit visit) {
  const OvBox ground = OvWay{at, at}.box().grown(std::llround(distance));
  bool all = true;
  each_part_near(feature, ground, [&](int32_t part) {
    // each_part_near cannot be stopped, so once `all` is false the parts left are skipped here.
    all = all && index.each_way_in(part, ground, [&](int32_t, const OvWay& way) {
      return !way.comes_near(at, distance) || visit(way);
    });
  });
  return all;
}

bool KN_Outlines::comes_near(int32_t feature, const OvPoint& at) {
  return !each_way_near(feature, at, margin, [](const OvWay&) { return false; });
}

// The turns of all rings add up: inside a hole that runs against its outer ring they are 1 - 1 =
// 0, as outside.
int32_t KN_Outlines::turns_around(int32_t feature, const OvPoint& at) {
  int32_t turns = 0;
  if (outlines_[feature].kind == KN_FTYPE_AREA)
    each_part_near(feature, OvWay{at, at}.box(),
                   [&](int32_t part) { turns += index.turns_around(part, at); });
  return turns;
}

bool KN_Outlines::stays(int32_t part) {
  const KN_FTYPE kind = outlines_[owner(part)].kind;
  if (kind == KN_FTYPE_POINT) return true;
  const std::span<const OvPoint> vertices = index.vertices(part);
  // A line needs one vertex beyond the margin from its first, so one that goes out and comes back
  // stays too.
  for (int32_t i = 0; i < std::ssize(vertices); ++i)
    if (kind == KN_FTYPE_AREA ? stays_at(part, i)
                              : !ov_lies_near(vertices[i], vertices[0], vertices[0], margin))
      return true;
  return false;
}

bool KN_Outlines::stays_at(int32_t part, int32_t vertex) {
  std::optional<bool>& stays = vertices_stay_[first_vertices_[part] + vertex];
  if (!stays) stays = is_firm(owner(part), index.vertices(part)[vertex]);
  return *stays;
}

// Whether all that comes near a vertex are its own two ways, which lead apart, or one that ends.
bool KN_Outlines::is_firm(int32_t feature, const OvPoint& vertex) {
  const auto lead = [&](const OvWay& way) {
    return ov_from_to(vertex, way.from == vertex ? way.to : way.from);
  };
  OvWay last{vertex, vertex};
  int32_t ways = 0;
  // `last` starts without length, so the first way is compared with (0, 0) and passes as 0 >= 0;
  // the second is compared with the first. A third way, or one that only passes by, ends the
  // search.
  const bool is_clear = each_way_near(feature, vertex, margin, [&](const OvWay& way) {
    const OvCoord other = lead(std::exchange(last, way));
    return (way.from == vertex || way.to == vertex) && ++ways <= 2 && lead_apart(lead(way), other);
  });
  if (!is_clear || outlines_[feature].kind != KN_FTYPE_AREA) return is_clear;
  if (last.from == last.to) return false;  // the whole ring lies there
  const OvCoord way = lead(last);
  // Half a margin from the vertex, by the longer axis: a margin of 20 and a lead of (100, 40) give
  // 0.1, or 0.9 where the way ends at the vertex. The share stays below 1, since after so short a
  // way the next one would have come near too.
  const double share = static_cast<double>(margin) / 2 / std::max(std::abs(way.x), std::abs(way.y));
  return bounds_ground(feature, last,
                       ov_point_along(last, last.from == vertex ? share : 1 - share));
}

// The stretch of the way that lies near the other one must keep clear.
bool KN_Outlines::stays_at(int32_t part, int32_t number, const OvWay& across) {
  const OvWay way = ov_way(index.vertices(part), number);
  const OvCoord along = ov_from_to(way.from, way.to), other = ov_from_to(across.from, across.to);
  const double sine = std::abs(cross_of(along, other)) /
                      std::sqrt(ov_squared_distance(along, {}) * ov_squared_distance(other, {}));
  // The flatter the crossing, the longer the two stay close: at 30 degrees a margin of 20 gives
  // 40, and 60 is searched. Parallel ways would divide by 0, so ask only about ways that cross.
  const double reach = static_cast<double>(margin) / sine;
  const OvPoint at = ov_point_along(way, ov_share_before_crossing(way, across));
  int32_t ways = 0;
  return each_way_near(owner(part), at, reach + static_cast<double>(margin),
                       [&](const OvWay&) { return ++ways == 1; }) &&
         bounds_ground(owner(part), way, at);
}

// Whether an area lies on one side of its outline. A place on the outline itself counts as west of
// it, or as north of a level one.
bool KN_Outlines::bounds_ground(int32_t feature, const OvWay& way, const OvPoint& at) {
  if (outlines_[feature].kind != KN_FTYPE_AREA) return true;
  const int32_t side = ov_orientation(at, way.from, way.to);
  const bool is_left = side != 0 ? side > 0 : ov_point_before(way.from, way.to);
  // Across the way the turns differ by one, and exactly one side must have 0. Turns of 0 and 1
  // bound ground; 1 and 2 mean ground on both sides.
  const int32_t turns = turns_around(feature, at);
  return (turns == 0) != (turns + (is_left ? 1 : -1) == 0);
}
