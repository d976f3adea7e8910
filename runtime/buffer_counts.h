#pragma once

// What the runs that draw buffer outlines count. Each run counts for itself; the context adds them
// up.

#include <cstdint>

struct KN_BufferCounts {
  int32_t loops = 0;
  int32_t loops_removed = 0, loop_vertices_removed = 0;
  int32_t subdivisions = 0;  // of segments too long for the chord height
  int32_t deviations = 0;    // points of arcs, which the log lists as observations

  // How far the middles of drawn segments lie off the curve: observations, and the sum of squares.
  int32_t squared_deviations = 0;
  double squared_deviation_sum = 0;

  KN_BufferCounts& operator+=(const KN_BufferCounts& other) {
    loops += other.loops;
    loops_removed += other.loops_removed;
    loop_vertices_removed += other.loop_vertices_removed;
    subdivisions += other.subdivisions;
    deviations += other.deviations;
    squared_deviations += other.squared_deviations;
    squared_deviation_sum += other.squared_deviation_sum;
    return *this;
  }
};

// What the buffer operations count for the engine log. It adds up over those of one context.
struct KN_BufferRunStats {
  int32_t input_holes = 0, scrubbed_by_rectangle = 0, scrubbed_by_width = 0;
  int32_t output_holes = 0;  // scrubbed in the last zone pass
  bool checks_widow_peaks = false, checks_output_holes = false;
  int32_t buffer_dissolves = 0, group_dissolves = 0, final_dissolves = 0;
  int32_t input_features = 0, input_parts = 0, buffer_features = 0, buffer_parts = 0;
  int32_t self_intersecting = 0;
};
