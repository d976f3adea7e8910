#include "tiling/base/region_merge.h"

#include <gtest/gtest.h>

namespace {

using enum KN_TileSide;
using Keys = std::vector<int32_t>;

// A large tile in the south-west, and two small ones east of it.
constexpr KN_TileStatus kTiles[] = {{.id = 1, .level = 2, .column = 1, .row = 1},
                                    {.id = 2, .level = 3, .column = 3, .row = 1},
                                    {.id = 3, .level = 3, .column = 3, .row = 2}};

// Each tile has one piece, of the given span. Answers their keys, 0 for a piece that is left out.
Keys merged(const std::vector<std::vector<KN_TileStretch>>& stretches, KN_RegionRules rules,
            double span = 0) {
  KN_RegionMerge merge;
  OvCoordConversion model;
  model.xy.scale = model.xy.inverse_scale = 1;
  for (const KN_TileStatus& tile : kTiles) {
    KN_RegionMerge_Add_Stretches(merge, tile, stretches[tile.id - 1], model);
    KN_KeyGroup& piece = merge.pieces.emplace_back();
    piece.tile = tile.id;
    piece.sequence = 1;
    merge.spans[{tile.id, 1}] = span;
  }
  KN_TileOutputStore store;
  KN_RegionMerge_Export_Ids(merge, rules, store);
  Keys keys(std::size(kTiles));
  for (const KN_KeyGroup& piece : store.key_groups) keys[piece.tile - 1] = piece.key;
  return keys;
}

TEST(RegionMerge, JoinsPiecesWhoseOpenStretchesOverlap) {
  const KN_TileStretch lower{1, west, true, 100, 500}, upper{1, west, true, 500, 900};
  const KN_TileStretch spanning{1, east, true, 100, 900}, on_frame{1, south, true, 0, 50};
  const struct {
    std::vector<KN_TileStretch> large;
    KN_RegionRules rules;
    Keys expected;
  } cases[] = {
      {{spanning}, {}, {1, 1, 1}},
      {{{1, east, false, 100, 900}}, {}, {1, 2, 3}},
      {{{1, east, true, 500, 700}}, {}, {1, 2, 1}},  // only touches the lower
      {{{1, east, true, 497, 700}}, {}, {1, 2, 1}},  // but for rounding
      {{{1, east, true, 490, 700}}, {}, {1, 1, 1}},  // more than that
      {{{1, east, true, 490, 700}}, {.tolerance = 5}, {1, 2, 1}},
      {{{1, east, true, 490, 700}}, {.slip = 20}, {1, 2, 1}},
      {{{1, east, true, 490, 505}}, {.slip = 20}, {1, 1, 2}},
      {{{1, north, true, 100, 900}}, {}, {1, 2, 3}},  // on another line
      {{spanning, on_frame}, {}, {1, 1, 1}},
      {{{1, east, true, 100, 400}, on_frame}, {.has_outside = true}, {0, 0, 1}},
      {{spanning, {1, south, false, 0, 50}}, {.has_outside = true}, {1, 1, 1}},
  };
  for (int row = 0; const auto& [large, rules, expected] : cases) {
    SCOPED_TRACE(++row);
    EXPECT_EQ(merged({large, {lower}, {upper}}, rules), expected);
  }
}

// The large tile sees a line on one side of the small tiles' corner, and these on the other.
TEST(RegionMerge, AnOpeningThatOneTileSeesJoinsOnlySpecks) {
  const KN_TileStretch lower{1, west, true, 100, 500}, upper{1, west, true, 500, 900};
  const KN_RegionRules rules{.slip = 20, .crack = 12};
  EXPECT_EQ(merged({{{1, east, true, 490, 505}}, {lower}, {upper}}, rules), (Keys{1, 1, 2}));
  EXPECT_EQ(merged({{{1, east, true, 490, 505}}, {lower}, {upper}}, rules, 300), (Keys{1, 2, 3}));
  const KN_TileStretch neck{1, west, true, 490, 500};
  EXPECT_EQ(merged({{{1, east, true, 490, 505}}, {neck}, {upper}}, rules, 300), (Keys{1, 1, 2}));
}

}  // namespace
