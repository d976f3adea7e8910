#pragma once

// How far tiles look beyond their borders, and how far apart their answers may lie there: in the
// graph's tolerances, but for the last one. Each follows from those before it.

#include "ovproc/base/tolerances.h"

// So far a tile or chunk looks across its inner sides, where it does: it then moves what lies at a
// border as its neighbour does.
constexpr double kTileReach = kInfluence;

// Seldom, something beyond that reach has moved a place for one of the two alone. They then have it
// up to so far apart.
constexpr double kTileDrift = 3;

// Where a line runs so far along a border within that distance, two tiles may each leave it to the
// other.
constexpr double kFlatLength = 30;

// So far beyond a border it is looked at once more.
constexpr double kSpareReach = 5;

// A tile looks no farther than a quarter of its width. Below eight tolerances that is too little to
// tell what lies beside a line along its border, and narrower ones collapse with all that they
// hold. So no tile is narrower than this.
constexpr double kNarrowestTile = 10;

// What lies so far inside a tile, no other has loaded: a little more than it reaches.
constexpr double kClearance = kTileReach + 2;

// An overlay is more careful. A result so far inside its tile is of no concern to any other...
constexpr double kInnerMargin = 10 * kTileReach;

// ... and what lies so far outside is of none to the tile, which may clip it there.
constexpr double kOuterMargin = 10 * kInnerMargin;

// Thousands of lines that start at one point still lie within a tolerance of each other there. Cut
// in one place they would all be cut, again and again. So a tile that was divided because segments
// crowd in it clips only where such lines have parted.
constexpr double kCrowdedMargin = 10 * kOuterMargin;

// In grid units. Where an outline passes close to a tile's corner, two tiles may round the end of
// their common border that far apart. Without this the slit between them would stay in the area.
constexpr double kCornerDrift = 3;
