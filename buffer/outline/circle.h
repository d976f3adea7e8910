#pragma once

// Circles as the buffers draw them: with n chords of equal length, 36 to 360.

#include <span>

#include "ovproc/input/feature_record.h"

constexpr int32_t kFewestCirclePoints = 36, kMostCirclePoints = 360;

// The n at which chords lie about that far from a circle whose radius is above 0. A chord height
// that no circle of the radius has gives the fewest.
int32_t ov_buffer_num_circle_points(double radius, double chord_height);

// How far they lie from it.
double ov_buffer_chord_height(double radius, int32_t points);

// Entry k, from 0 to n, is the point of the unit circle at k/n of a turn counter-clockwise from the
// X axis. Each table is made once and stays; any thread may ask.
std::span<const OvCoord> ov_buffer_circle_table(int32_t points);
