#pragma once

// Which pieces of different tiles are one region. Each finished tile enters its polygons that may
// go on next door, and the stretches along which they lie on its border. After the last tile, two
// pieces are joined where their stretches overlap from both sides of a border.
//
// One thread uses a merge. Missing memory throws std::bad_alloc.

#include <compare>
#include <map>
#include <span>
#include <vector>

#include "request/reference_loader.h"
#include "tiling/base/output_store.h"

struct KN_RegionMerge {
  struct Piece {
    int32_t tile, polygon;

    auto operator<=>(const Piece&) const = default;
  };
  struct Stretch {
    Piece piece;
    double lower, upper;  // coordinates along the border
    bool is_open;         // no line or outline lies on it
  };

  // A line across the whole tiling, named by its place among those of the deepest level. So tiles
  // of any size that face each other name the same one.
  struct Line {
    bool upright;
    int32_t place;

    auto operator<=>(const Line&) const = default;
  };
  struct Border {
    std::vector<Stretch> sides[2];  // of the tiles west or south of it, and of the others
  };

  std::map<Line, Border> borders;
  std::vector<KN_KeyGroup> pieces;  // without keys; the sequence is the polygon's number
  std::map<Piece, double> spans;    // longer sides of the pieces' envelopes; absent: 0
  double grid_step = 0;             // of the coarsest run
};

// The stretches of a tile that will not run again, on the grid of its run.
void KN_RegionMerge_Add_Stretches(KN_RegionMerge& merge, const KN_TileStatus& tile,
                                  std::span<const KN_TileStretch> stretches,
                                  const OvCoordConversion& model);

// Stages a polygon of a tile in the seam image, whose table of rows has its `rows` already. Answers
// its feature number there. The tile has handed something over from then on.
int32_t KN_RegionMerge_Add_Piece(KN_RegionMerge& merge, KN_ClassImage& seam, KN_TileStatus& tile,
                                 int32_t polygon, int32_t class_number, KN_Feature feature,
                                 KN_AttributeRows rows = {});

struct KN_RegionRules {
  double tolerance = 0;      // ends of stretches within twice this, or a few grid steps, are one
  bool has_outside = false;  // a region that is open to the outer frame is left out

  // How far apart two tiles may see one line cross their border: each bends it to its own vertices,
  // and at a flat angle that moves the crossing by many tolerances. An overlap up to this long is
  // no opening, unless it is half of one of the two stretches.
  double slip = 0;

  // One tile can close the sharp tip of a region that the other still sees open, or see a line pass
  // a corner of the tiles on the other side. So an opening up to this long joins only specks, which
  // are no larger than the slip, to anything, and two regions where neither is much wider there.
  double crack = 0;
};

// Joins the pieces and enters them in the store under the numbers of their regions: first those
// that meet another piece or the frame, then the others, each by their first tile and polygon. The
// store is flattened, and the merge is used up.
void KN_RegionMerge_Export_Ids(KN_RegionMerge& merge, const KN_RegionRules& rules,
                               KN_TileOutputStore& store);
