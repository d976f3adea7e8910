#include "relate/outlines.h"

#include <algorithm>
#include <cmath>

#include "host/mbr.h"
#include "host/progress.h"
#include "runtime/channels.h"

namespace {

// Of a geometry record; its vertices follow.
constexpr int32_t kHeaderWords = 10;

constexpr int32_t kVertexWords = sizeof(KN_ShapeVertex) / sizeof(int32_t);

OvCoord between(const OvPoint& a, const OvPoint& b) {
  return {static_cast<double>(b.x - a.x), static_cast<double>(b.y - a.y)};
}

double cross_of(const OvCoord& a, const OvCoord& b) {
  return a.x * b.y - a.y * b.x;
}

// Whether two ways from one place are soon clear of each other.
bool lead_apart(const OvCoord& a, const OvCoord& b) {
  constexpr double kBluntTangent = 0.6;
  return std::abs(cross_of(a, b)) >= kBluntTangent * (a.x * b.x + a.y * b.y);
}

}  // namespace

KN_Outlines::KN_Outlines(const KN_RelateInputs& inputs, const KN_GraphParams& params,
                         double margin_in_coordinates)
    : margin(std::llround(std::ceil(margin_in_coordinates * params.xy_scale))),
      index(host_, margin) {
  grid_.xy.x_origin = params.x_origin;
  grid_.xy.y_origin = params.y_origin;
  grid_.xy.scale = params.xy_scale;
  grid_.rounding = OvRounding::false_origin;
  const KN_Mbr& all = params.extent;
  const OvBox extent{ov_coord_x_to_grid(grid_, all.xmin), ov_coord_x_to_grid(grid_, all.xmax),
                     ov_coord_y_to_grid(grid_, all.ymin), ov_coord_y_to_grid(grid_, all.ymax)};
  host_.hooks.context = inputs.first.image.get();
  host_.hooks.interrupt = [](void* image) {
    KN_Interrupt_Check(*static_cast<KN_ClassImage*>(image));
    return 0;
  };
  read(inputs.first, extent);
  read(inputs.second, extent);
  index.sort();
}

void KN_Outlines::read(const KN_RelateInput& input, const OvBox& extent) {
  for (int32_t feature = 1; feature <= input.features().count(); ++feature) {
    const auto first = static_cast<int32_t>(owners_.size());
    outlines_.push_back({input.kind, first, first});
    input.each_record(feature, [&](KN_FTYPE table, int32_t record) {
      read_part(input.image->kind(table).geometry, record, table == KN_FTYPE_POINT, extent);
    });
    outlines_.back().end = static_cast<int32_t>(owners_.size());
  }
}

void KN_Outlines::read_part(const KN_ImageTable& table, int32_t record, bool is_point,
                            const OvBox& extent) {
  int32_t words = 0, header[2];
  KN_Channel_Check(KN_Channel_Seek_Record(*table.cache, table.channel, record, words));
  KN_Channel_Check(KN_Channel_Read(*table.cache, 1, 2, header));
  const int32_t count = is_point ? 1 : header[1];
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
  if (points_.size() == 1) points_.push_back(points_[0]);
  if (are_valid) index.add(points_);
  owners_.push_back(static_cast<int32_t>(outlines_.size()) - 1);
}

// Looking through a few parts is faster than asking for those of one feature among all.
template <class Visit>
void KN_Outlines::each_part_near(int32_t feature, const OvWay& way, Visit visit) {
  constexpr int32_t kFewParts = 16;
  const KN_Outline& outline = outlines_[feature];
  if (outline.parts() <= kFewParts) {
    for (int32_t part = outline.first; part < outline.end; ++part) visit(part);
  } else {
    index.each_near(way, [&](int32_t part) {
      if (owner(part) == feature) visit(part);
    });
  }
}

template <class Visit>
bool KN_Outlines::each_way_near(int32_t feature, const OvWay& way, Visit visit) {
  bool all = true;
  each_part_near(feature, way, [&](int32_t part) {
    all = all && index.each_way_near(part, way, [&](int32_t number, const OvWay& other) {
      return visit(part, number, other);
    });
  });
  return all;
}

bool KN_Outlines::comes_near(int32_t feature, const OvPoint& at) {
  return !each_way_near(feature, {at, at}, [&](int32_t, int32_t, const OvWay& way) {
    return !way.comes_near(at, margin);
  });
}

int32_t KN_Outlines::turns_around(int32_t feature, const OvPoint& at) {
  int32_t turns = 0;
  if (outlines_[feature].kind == KN_FTYPE_AREA)
    each_part_near(feature, {at, at}, [&](int32_t part) { turns += index.turns_around(part, at); });
  return turns;
}

bool KN_Outlines::stays(int32_t part) {
  const KN_FTYPE kind = outlines_[owner(part)].kind;
  const std::span<const OvPoint> vertices = index.vertices(part);
  return kind == KN_FTYPE_POINT || std::ranges::any_of(vertices, [&](const OvPoint& at) {
           return kind == KN_FTYPE_AREA ? stays_at(part, at)
                                        : !ov_lies_near(at, vertices[0], vertices[0], margin);
         });
}

// Two ways lead apart from the vertex, or only one does.
bool KN_Outlines::stays_at(int32_t part, const OvPoint& vertex) {
  const auto far_end = [&](const OvWay& way) { return way.from == vertex ? way.to : way.from; };
  OvWay last{vertex, vertex};
  int32_t ways = 0;
  const bool is_clear = each_way_near(owner(part), last, [&](int32_t, int32_t, const OvWay& way) {
    if (way.from != vertex && way.to != vertex) return !way.comes_near(vertex, margin);
    const OvPoint end = far_end(std::exchange(last, way));
    return ++ways <= 2 && lead_apart(between(vertex, end), between(vertex, far_end(way)));
  });
  if (!is_clear || outlines_[owner(part)].kind != KN_FTYPE_AREA) return is_clear;
  const OvCoord way = between(vertex, far_end(last));
  const double share = static_cast<double>(margin) / 2 / std::hypot(way.x, way.y);
  return bounds_ground(owner(part), last, ov_point_along({vertex, far_end(last)}, share));
}

bool KN_Outlines::stays_at(int32_t part, int32_t number, const OvWay& across) {
  const OvWay way = ov_way(index.vertices(part), number);
  const OvCoord along = between(way.from, way.to), other = between(across.from, across.to);
  const double reach =
      static_cast<double>(margin) * std::hypot(other.x, other.y) / std::abs(cross_of(along, other));
  const double share = ov_share_before_crossing(way, across);
  const OvWay stretch{ov_point_along(way, share - reach), ov_point_along(way, share + reach)};
  return each_way_near(owner(part), stretch,
                       [&](int32_t k, int32_t i, const OvWay& next) {
                         return (k == part && i == number) || ov_keep_apart(next, stretch, margin);
                       }) &&
         bounds_ground(owner(part), way, ov_point_along(way, share));
}

// Whether an area lies on one side of its outline. A place on the outline itself counts as west of
// it, or as north of a level one.
bool KN_Outlines::bounds_ground(int32_t feature, const OvWay& way, const OvPoint& at) {
  if (outlines_[feature].kind != KN_FTYPE_AREA) return true;
  const int32_t side = ov_orientation(at, way.from, way.to);
  const bool is_left = side != 0 ? side > 0 : ov_point_before(way.from, way.to);
  const int32_t turns = turns_around(feature, at);
  return (turns == 0) != (turns + (is_left ? 1 : -1) == 0);
}
