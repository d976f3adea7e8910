#include "relate/outlines.h"

#include <cmath>
#include <iterator>

#include "runtime/channels.h"

namespace {

// Of a geometry record; its vertices follow.
constexpr int32_t kHeaderWords = 10;

constexpr int32_t kVertexWords = sizeof(KN_ShapeVertex) / sizeof(int32_t);

// A large part has about as many chains as a chain has edges, so that looking through both takes
// the least time.
constexpr int32_t kFewestEdges = 16, kMostEdges = 256;

// Answers how many vertices the record has.
int32_t seek(const KN_ImageTable& table, int32_t record) {
  int32_t words = 0, header[2];
  KN_Channel_Check(KN_Channel_Seek_Record(*table.cache, table.channel, record, words));
  KN_Channel_Check(KN_Channel_Read(*table.cache, 1, 2, header));
  return header[1];
}

void read_vertices(const KN_ImageTable& table, int32_t count, KN_ShapeVertex* vertices) {
  KN_Channel_Check(KN_Channel_Read(*table.cache, 1 + kHeaderWords, count * kVertexWords, vertices));
}

}  // namespace

double KN_Edge::length() const {
  return std::sqrt(dx() * dx() + dy() * dy());
}

bool KN_Edge::comes_near(const KN_ShapeVertex& at, double distance) const {
  const double along = dx() * (at.x - from.x) + dy() * (at.y - from.y);
  const double share = std::clamp(along / (dx() * dx() + dy() * dy()), 0.0, 1.0);
  const double x = from.x + share * dx() - at.x, y = from.y + share * dy() - at.y;
  return x * x + y * y <= distance * distance;
}

bool KN_Outline::comes_near(const KN_ShapeVertex& at, double distance) const {
  const KN_Mbr around = KN_Mbr_Widened(KN_Mbr_Around(at), distance);
  for (const KN_Chain& chain : chains) {
    if (!KN_Mbr_Meets(chain.box, around)) continue;
    for (int32_t i = chain.first; i < chain.last; ++i)
      if (edge(i).comes_near(at, distance)) return true;
  }
  return false;
}

int32_t KN_Outline::turns_around(const KN_ShapeVertex& at, int32_t without_edge) const {
  int32_t turns = 0;
  for (const KN_Chain& chain : chains) {
    if (chain.box.xmax < at.x || chain.box.ymax < at.y || chain.box.ymin > at.y) continue;
    if (chain.box.xmin > at.x) {  // then only its ends matter
      turns += (vertices[chain.last].y > at.y) - (vertices[chain.first].y > at.y);
      continue;
    }
    for (int32_t i = chain.first; i < chain.last; ++i) {
      const int32_t rise = (vertices[i + 1].y > at.y) - (vertices[i].y > at.y);
      if (rise && i != without_edge && edge(i).side_of(at) * rise > 0) turns += rise;
    }
  }
  return turns;
}

KN_Outlines::KN_Outlines(const KN_RelateInput& input) : of_areas_(input.kind == KN_FTYPE_AREA) {
  const KN_ImageTable& table = input.image->kind(input.kind).geometry;
  const auto& entries = input.features().entries;
  vertices_.reserve(input.segments + table.records);
  parts_.reserve(table.records);
  chains_.reserve(table.records);
  features_.reserve(entries.size());
  for (auto entry = entries.begin(); entry != entries.end(); ++entry) {
    const auto next = std::next(entry);
    const int32_t end = next != entries.end() ? next->first_record : table.records + 1;
    Feature& feature = features_.emplace_back();
    for (int32_t record = entry->first_record; record < end; ++record)
      read_part(table, record, feature);
    feature.parts_end = static_cast<int32_t>(parts_.size());
    feature.chains_end = static_cast<int32_t>(chains_.size());
  }
  if (!of_areas_) read_parts_without_length(input);
}

void KN_Outlines::read_part(const KN_ImageTable& table, int32_t record, Feature& feature) {
  const int32_t count = seek(table, record);
  if (count == 0) {
    feature.lacks_parts = true;
    return;
  }
  const auto first = static_cast<int32_t>(vertices_.size());
  vertices_.resize(first + count);
  read_vertices(table, count, vertices_.data() + first);
  const auto repeats = [](const KN_ShapeVertex& a, const KN_ShapeVertex& b) {
    return a.x == b.x && a.y == b.y;
  };
  vertices_.erase(std::unique(vertices_.begin() + first, vertices_.end(), repeats),
                  vertices_.end());
  add_chains(parts_.emplace_back(first, static_cast<int32_t>(vertices_.size()) - 1), feature);
}

void KN_Outlines::add_chains(const KN_OutlinePart& part, Feature& feature) {
  const int32_t length =
      std::clamp(static_cast<int32_t>(std::sqrt(part.last - part.first)), kFewestEdges, kMostEdges);
  for (int32_t first = part.first; first < part.last; first += length) {
    const int32_t last = std::min(first + length, part.last);
    KN_Mbr box = KN_EMPTY_MBR;
    for (int32_t i = first; i <= last; ++i) box = KN_Mbr_Union(box, KN_Mbr_Around(vertices_[i]));
    chains_.push_back({box, first, last});
    feature.box = KN_Mbr_Union(feature.box, box);
  }
}

void KN_Outlines::read_parts_without_length(const KN_RelateInput& lines) {
  const KN_ImageTable& table = lines.image->kind(KN_FTYPE_POINT).geometry;
  int32_t record = 1;  // the table's header
  for (const int32_t source : lines.parts.point_sources) {
    seek(table, ++record);
    KN_ShapeVertex& at = vertices_.emplace_back();
    read_vertices(table, 1, &at);
    Feature& feature = features_[lines.parts.feature_of(source) - 1];
    feature.box = KN_Mbr_Union(feature.box, KN_Mbr_Around(at));
    feature.lacks_parts = true;
  }
}

KN_Outline KN_Outlines::operator[](int32_t feature) const {
  const Feature &own = features_[feature],
                before = feature > 0 ? features_[feature - 1] : Feature{};
  return {of_areas_,
          own.lacks_parts,
          own.box,
          {parts_.data() + before.parts_end, parts_.data() + own.parts_end},
          {chains_.data() + before.chains_end, chains_.data() + own.chains_end},
          vertices_.data()};
}

bool KN_Outlines::lie_in(const KN_Mbr& box) const {
  return std::ranges::all_of(
      vertices_, [&](const KN_ShapeVertex& at) { return KN_Mbr_Contains(box, KN_Mbr_Around(at)); });
}
