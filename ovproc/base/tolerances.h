#pragma once

// The run's tolerances on the grid.

#include <numbers>

#include "ovproc/base/work_area.h"

constexpr double kMinXYGridTolerance = 1.9;
constexpr double kMinZGridTolerance = 1.5;
constexpr double kFinestGridTolerance = 6;        // for less, a run takes a finer grid if it can
constexpr double kToleranceOfExtent = 0.2;        // a larger share of the extent is refused
constexpr double kMaxToleranceFactor = 100000.0;  // of the smallest tolerance

// In tolerances: how near vertices and segments must come for a run to join or cut them.
constexpr double kClusterReach = std::numbers::sqrt2;

// In tolerances: features that lie farther apart hardly ever change each other's place.
constexpr double kInfluence = 10;

// Derives the grid tolerances from the run's external ones. Throws OV_TOLERANCE_TOO_LARGE,
// OV_X_OUT_OF_RANGE and OV_Y_OUT_OF_RANGE.
void ov_tol_setup(OvWorkArea& work);

// The smallest and the largest tolerance that an extent allows. The smallest one is written with
// the three failures above, too.
void ov_tol_for_extent(const KN_Mbr& extent, int32_t precision, double& tolerance);
void ov_tol_max_for_extent(const KN_Mbr& extent, int32_t precision, double& tolerance);
