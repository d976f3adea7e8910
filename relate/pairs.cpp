/*
 * Turns the records of a run into sets of links between features, one set for each pass. Every key
 * is traced through the layers to a feature's place and part, the links are gathered as they come,
 * and each set is sorted once at the end. The set operators rely on that order and on there being
 * no duplicates.
 */
#include "relate/pairs.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "request/reference_loader.h"

namespace {

KN_Link link_of(const KN_Piece& a, const KN_Piece& b) {
  return {a.feature, b.feature, a.part, b.part};
}

// How a pass writes its keys.
struct KeyForm {
  bool counted = false;
  int32_t extra_layers = 0;
  bool partner_first = false;
  bool points_by_source = false;
};

KeyForm form_of(OvRelatePass pass) {
  using enum OvRelatePass;
  switch (pass) {
    case areas_counted:
    case areas_counted_overlap:
    case lines_counted:
    case lines_counted_overlap:
      // These keys name their layers one too high, so a key of layer 3 means layer 2; the single
      // line passes below are counted too but need no such shift.
      return {.counted = true, .extra_layers = 1};
    case line_counted:
    case line_counted_covered:
      return {.counted = true};
    case line_has_point:
    case line_has_point_crossing:
      return {.partner_first = true};
    case feature_on_outline:
    case features_coincide:
      return {.points_by_source = true};
    default:
      return {};
  }
}

KN_Links read_surroundings(const KN_OverlayRequest& request, const KN_RelateLayers& layers) {
  std::vector<KN_Link> links;
  KN_Request_Read_Point_Refs(request, [&](const KN_PointReference& reference) {
    KN_Piece point = layers.piece(1, reference.source, true);
    // Without a part number all points of a feature would fall into one link for each area. The
    // negative number keeps them apart and cannot be taken for a positive part.
    if (!point.part) point.part = -reference.point;  // the passes number the points otherwise
    links.push_back(link_of(point, layers.piece(reference.layer, reference.area, true)));
  });
  return KN_Links(std::move(links));
}

}  // namespace

KN_Piece KN_RelateLayers::piece(int32_t layer, int32_t number, bool points_by_source) const {
  const KN_RelateInput& input = *sides[layer - 1];
  const KN_PartIndex& index = input.parts;
  int32_t source = number, part = 0;
  if (tables[layer - 1] == KN_FTYPE_POINT && !points_by_source) {
    // With points in both layers the second layer's numbers follow the first's: if the first has
    // 10 points, number 12 is the second point of layer 2.
    const bool counts_on = layer == 2 && tables[0] == KN_FTYPE_POINT;
    part = share.point(input, number - (counts_on ? share.points(*sides[0]) : 0));
    source = index.point_sources[part - 1];
  }
  return {inputs.place(input, index.feature_of(source)), index.numbers_parts ? source : part};
}

KN_Links::KN_Links(std::vector<KN_Link> links) : links_(std::move(links)) {
  if (!std::ranges::is_sorted(links_)) std::ranges::sort(links_);
  links_.erase(std::unique(links_.begin(), links_.end()), links_.end());
}

KN_Links KN_Links::of_features() && {
  // Links that differ in their parts alone become equal, as (3, 7, 1, 2) and (3, 7, 4, 2) do, and
  // the constructor merges them. The order by a and b still holds, so nothing is sorted again.
  for (KN_Link& link : links_) link.part_a = link.part_b = 0;
  return KN_Links(std::move(links_));
}

KN_Links KN_Links::reversed() const {
  std::vector<KN_Link> links = links_;
  for (KN_Link& link : links) link = {link.b, link.a, link.part_b, link.part_a};
  return KN_Links(std::move(links));
}

KN_Links operator+(KN_Links a, KN_Links b) {
  if (a.links_.empty()) return b;
  if (b.links_.empty()) return a;
  KN_Links result;
  result.links_.reserve(a.links_.size() + b.links_.size());
  // Two ascending sets without duplicates give another such set, so the result can skip the
  // constructor that sorts.
  std::ranges::set_union(a, b, std::back_inserter(result.links_));
  return result;
}

// Links are compared with their parts, so one that differs only in a part stays. Use of_features
// on both sides first where just the features matter.
KN_Links operator-(KN_Links a, const KN_Links& b) {
  if (b.links_.empty()) return a;
  KN_Links result;
  std::ranges::set_difference(a, b, std::back_inserter(result.links_));
  return result;
}

KN_Links operator&(const KN_Links& a, const KN_Links& b) {
  KN_Links result;
  std::ranges::set_intersection(a, b, std::back_inserter(result.links_));
  return result;
}

KN_RelateRecords KN_Relate_Read_Records(const KN_OverlayRequest& request,
                                        const KN_RelateLayers& layers) {
  const bool all_by_source = request.control.RelatePointMode == OV_POINTS_BY_SOURCE;
  std::map<OvRelatePass, std::vector<KN_Link>> passes;
  std::vector<KN_Link> full;
  int32_t own_count = 0;  // by the last marker
  KN_Request_Read_Relations(request, [&](const OvBinRelRecord& record) {
    const OvRelatePass pass{record.code};
    const KeyForm form = form_of(pass);
    if (record.b == kNoArea) return;
    // In a counted pass a plain number in b makes the record a marker, whose extra is the full
    // count for the records that follow. After a marker with 4, a link with 4 also goes into
    // `full`, one with 3 only into its pass. So the records must be taken in the order they are
    // read.
    if (form.counted && record.b <= kMaxFeature) {
      own_count = record.extra;
      return;
    }
    const auto piece = [&](int64_t word) {
      const auto key = static_cast<OvClassKey>(word);
      return layers.piece(ov_key_layer(key) - form.extra_layers, ov_key_feature(key),
                          all_by_source || form.points_by_source);
    };
    const KN_Piece a = piece(record.a), b = piece(record.b);
    const KN_Link link = form.partner_first ? link_of(b, a) : link_of(a, b);
    passes[pass].push_back(link);
    if (form.counted && record.extra == own_count) full.push_back(link);
  });

  KN_RelateRecords records;
  for (auto& [pass, links] : passes) records.passes[pass] = KN_Links(std::move(links));
  records.full = KN_Links(std::move(full));
  if (layers.tables[0] == KN_FTYPE_POINT && layers.tables[1] == KN_FTYPE_AREA)
    records.around = read_surroundings(request, layers);
  return records;
}
