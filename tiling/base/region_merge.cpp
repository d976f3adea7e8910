// The stretches on one side of a border line do not overlap each other. So once both sides are
// sorted, one walk along the line finds all pairs that do, and a union-find makes regions of them.

#include "tiling/base/region_merge.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "host/add_feature.h"
#include "host/shape_measures.h"
#include "ovproc/crack/value_cluster.h"
#include "tiling/base/tile_tree.h"

namespace {

using Piece = KN_RegionMerge::Piece;
using Stretch = KN_RegionMerge::Stretch;
using Border = KN_RegionMerge::Border;

// The place of the far frame. The single tile of level 1 has its west side at place 0 and its east
// side at 1 << (kDeepestTileLevel - 1).
constexpr int32_t kLastPlace = 1 << (kDeepestTileLevel - 1);
constexpr double kLeastSnap = 1.9;  // grid steps

Piece piece_of(const KN_KeyGroup& group) {
  return {group.tile, group.sequence};
}

// Sets of the pieces that a sorted list holds. A stretch of any other polygon is passed over.
class Regions {
 public:
  // Index i stands for pieces[i], and one more entry for the outside. The list must stay sorted
  // and in place while this object is used, because it is viewed and not copied. met_ takes its
  // size from parents_, so parents_ must be declared first.
  Regions(std::span<const KN_KeyGroup> pieces, const std::map<Piece, double>& spans)
      : pieces_(pieces), parents_(pieces.size() + 1), met_(parents_.size()) {
    std::iota(parents_.begin(), parents_.end(), 0);
    for (const KN_KeyGroup& piece : pieces) {
      const auto span = spans.find(piece_of(piece));
      spans_.push_back(span == spans.end() ? 0 : span->second);
    }
    // The outside is infinitely large, so neither it nor a region joined to it passes for a speck.
    spans_.push_back(HUGE_VAL);
  }

  int32_t outside() const { return static_cast<int32_t>(pieces_.size()); }
  bool has_met(int32_t piece) const { return met_[piece]; }

  // Halves the path on the way up, which keeps later searches short.
  int32_t root(int32_t piece) {
    while (parents_[piece] != piece) piece = parents_[piece] = parents_[parents_[piece]];
    return piece;
  }

  void meet(const Stretch& a, const Stretch& b) {
    meet(find(a.piece), find(b.piece), a.is_open && b.is_open);
  }
  // Both join if one is a speck, or if they are a neck of one region, seen alike by both tiles.
  void meet_narrowly(const Stretch& a, const Stretch& b, const KN_RegionRules& rules) {
    const int32_t first = find(a.piece), second = find(b.piece);
    if (first == kUnknown || second == kUnknown) return;
    // Judged by the largest piece of the region so far. A speck that has joined something large is
    // a speck no longer, and cannot tie further regions together.
    const auto is_speck = [&](int32_t piece) { return spans_[root(piece)] <= rules.slip; };
    const auto is_outside = [&](int32_t piece) { return root(piece) == root(outside()); };
    // With a crack of 5, stretches of 8 and 10 make a neck, but 8 and 11 do not. A region open to
    // the outside is no partner in a neck, or a narrow gap could remove its neighbour from the
    // result.
    const bool is_neck = !is_outside(first) && !is_outside(second) &&
                         std::max(a.upper - a.lower, b.upper - b.lower) <= 2 * rules.crack;
    meet(first, second, a.is_open && b.is_open && (is_neck || is_speck(first) || is_speck(second)));
  }
  void meet_frame(const Stretch& stretch, bool has_outside) {
    meet(find(stretch.piece), outside(), has_outside && stretch.is_open);
  }

 private:
  static constexpr int32_t kUnknown = -1;

  // Binary search by tile and polygon, hence the need for sorted pieces. For polygons that were
  // not entered it answers kUnknown, which the callers pass over.
  int32_t find(Piece piece) const {
    const auto found = std::ranges::lower_bound(pieces_, piece, {}, piece_of);
    if (found == pieces_.end() || piece_of(*found) != piece) return kUnknown;
    return static_cast<int32_t>(found - pieces_.begin());
  }

  void meet(int32_t a, int32_t b, bool joins) {
    if (a == kUnknown || b == kUnknown) return;
    // Marked even where a line keeps the two apart: the order of export depends on the meeting,
    // not on the join.
    met_[a] = met_[b] = true;
    if (!joins) return;
    const int32_t first = root(a), second = root(b);
    // The lower index becomes the root, so a region's root is its first piece. The outside has the
    // highest index and gives way to the pieces that join it.
    parents_[std::max(first, second)] = std::min(first, second);
    spans_[std::min(first, second)] = std::max(spans_[first], spans_[second]);
  }

  const std::span<const KN_KeyGroup> pieces_;
  std::vector<int32_t> parents_;  // the outside comes last
  std::vector<bool> met_;
  std::vector<double> spans_;  // at the roots, that of the largest piece
};

// Ends that two tiles rounded differently become equal here, so that tiny overlaps between
// neighbours vanish. The values are read back in the order in which they were put in, so both
// loops must run alike.
void snap_ends(Border& border, double distance) {
  std::vector<OvValueCluster> ends;
  for (const auto& side : border.sides)
    for (const Stretch& stretch : side)
      ends.insert(ends.end(), {{stretch.lower, 1}, {stretch.upper, 1}});
  ov_vcluster_merge_close(ends, distance);

  auto end = ends.begin();
  for (auto& side : border.sides) {
    for (Stretch& stretch : side) {
      stretch.lower = end++->value;
      stretch.upper = end++->value;
    }
  }
}

double overlap_of(const Stretch& a, const Stretch& b) {
  return std::min(a.upper, b.upper) - std::max(a.lower, b.lower);
}

// With a slip of 4 and an overlap of 3, stretches of 5 and 20 face each other, since 3 exceeds
// half of 5. Stretches of 10 and 20 do not, since 3 is below the slip. Ones that merely touch have
// an overlap of 0 and never count.
bool face_each_other(const Stretch& a, const Stretch& b, double slip) {
  const double overlap = overlap_of(a, b);
  const double shorter = std::min(a.upper - a.lower, b.upper - b.lower);
  return overlap > 0 && overlap > std::min(slip, shorter / 2);
}

// Calls visit(a, b) for the stretches that face each other.
template <class Visit>
void for_each_pair(Border& border, double slip, Visit&& visit) {
  for (auto& side : border.sides) std::ranges::stable_sort(side, {}, &Stretch::lower);
  auto a = border.sides[0].begin(), b = border.sides[1].begin();
  while (a != border.sides[0].end() && b != border.sides[1].end()) {
    if (face_each_other(*a, *b, slip)) visit(*a, *b);
    // The stretch that ends first can meet nothing more on the other side, so its side moves on.
    // When both end together either may go, as the next one starts no earlier than that end.
    ++(a->upper < b->upper ? a : b);
  }
}

Regions join_pieces(KN_RegionMerge& merge, const KN_RegionRules& rules) {
  Regions regions(merge.pieces, merge.spans);
  // With a grid step of 0.001 and a tolerance of 0.001 the steps decide, giving 0.0038; a
  // tolerance of 0.01 gives 0.02.
  const double distance = 2 * std::max(kLeastSnap * merge.grid_step, rules.tolerance);
  std::vector<std::pair<const Stretch*, const Stretch*>> narrow_pairs;
  for (auto& [line, border] : merge.borders) {
    // On the outer frame there is no tile on the other side to pair with, so the stretches meet
    // the outside instead.
    if (line.place == 0 || line.place == kLastPlace) {
      for (const auto& side : border.sides)
        for (const Stretch& stretch : side) regions.meet_frame(stretch, rules.has_outside);
    } else {
      snap_ends(border, distance);
      for_each_pair(border, rules.slip, [&](const Stretch& a, const Stretch& b) {
        if (overlap_of(a, b) > rules.crack)
          regions.meet(a, b);
        else
          narrow_pairs.emplace_back(&a, &b);
      });
    }
  }
  // Last, when the wide openings of every border have been joined. Specks are then judged by the
  // size of their whole region, and it is known which regions lie open to the outside.
  for (const auto& [a, b] : narrow_pairs) regions.meet_narrowly(*a, *b, rules);
  return regions;
}

}  // namespace

void KN_RegionMerge_Add_Stretches(KN_RegionMerge& merge, const KN_TileStatus& tile,
                                  std::span<const KN_TileStretch> stretches,
                                  const OvCoordConversion& model) {
  merge.grid_step = std::max(merge.grid_step, 1 / model.xy.scale);
  for (const KN_TileStretch& stretch : stretches) {
    const bool upright = stretch.side == KN_TileSide::west || stretch.side == KN_TileSide::east;
    const bool beyond = stretch.side == KN_TileSide::west || stretch.side == KN_TileSide::south;
    // Rows and columns count from 1. If the deepest level were 5, the west side of column 3 on
    // level 4 would be edge 2 and place 4, and so would the west side of column 5 on level 5 (edge
    // 4). Shifting to the deepest level is what lets tiles of different size share a border.
    const int32_t edge = (upright ? tile.column : tile.row) - beyond;
    const auto from_grid = upright ? ov_coord_y_from_grid : ov_coord_x_from_grid;
    merge.borders[{upright, edge << (kDeepestTileLevel - tile.level)}].sides[beyond].push_back(
        {{tile.id, stretch.polygon},
         from_grid(model, stretch.lower),
         from_grid(model, stretch.upper),
         stretch.is_open});
  }
}

int32_t KN_RegionMerge_Add_Piece(KN_RegionMerge& merge, KN_ClassImage& seam, KN_TileStatus& tile,
                                 int32_t polygon, int32_t class_number, KN_Feature feature,
                                 KN_AttributeRows rows) {
  tile.handed_over = true;
  const KN_ImageTable& geometry = seam.kind(KN_FTYPE_AREA).geometry;
  // A polygon may add several records, so their count is taken from the table's growth. With 10
  // records before and 13 after, first_record is 11 and part_count 3.
  const int32_t records_before = geometry.records;
  const KN_Mbr box = KN_Shape_Box(feature.shape);
  merge.spans[{tile.id, polygon}] = std::max(box.xmax - box.xmin, box.ymax - box.ymin);
  feature.id = std::ssize(merge.pieces) + 1;
  const int32_t number = KN_ClassImage_Add_Feature(
      seam, {class_number, KN_FTYPE_AREA, 1, 1}, feature, {.attributes = KN_KeptAttributes::none});
  merge.pieces.push_back({.key = 0,
                          .sequence = polygon,
                          .count = 1,
                          .first_record = records_before + 1,
                          .part_count = geometry.records - records_before,
                          .attribute_record = static_cast<int32_t>(rows.first),
                          .attribute_count = static_cast<int32_t>(rows.count),
                          .record_number = number,
                          .tile = tile.id});
  return number;
}

void KN_RegionMerge_Export_Ids(KN_RegionMerge& merge, const KN_RegionRules& rules,
                               KN_TileOutputStore& store) {
  // Must come before the join, which searches this list and names pieces by their index in it.
  std::ranges::sort(merge.pieces, {}, piece_of);
  Regions regions = join_pieces(merge, rules);
  std::vector<int32_t> numbers(merge.pieces.size());  // of the regions, at their roots
  int32_t last_number = 0;
  // Joined pieces have all met something, so a region falls wholly into one of the two passes.
  // Numbers run on from the first pass to the second.
  for (const bool met : {true, false}) {
    for (int32_t index = 0; index < std::ssize(merge.pieces); ++index) {
      const int32_t root = regions.root(index);
      if (regions.has_met(index) != met || root == regions.root(regions.outside())) continue;
      if (!numbers[root]) numbers[root] = ++last_number;
      KN_KeyGroup piece = merge.pieces[index];
      piece.key = numbers[root];
      KN_KeyGroupSet_Add_Region(store, piece);
    }
  }
  KN_KeyGroupSet_Flatten(store);
  merge = {};
}
