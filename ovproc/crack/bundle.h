#pragma once

// What is known of several segments at once: two boxes that together hold all their ends. Unlike
// one box around all, this tells long slanted segments from those beside them.

#include <span>

#include "ovproc/base/geometry.h"

struct OvBundle {
  OvBox ends[2];
  constexpr OvBox box() const { return ends[0].united(ends[1]); }
};

constexpr OvBundle ov_bundle_of(const OvPoint& a, const OvPoint& b) {
  return {{{a.x, a.x, a.y, a.y}, {b.x, b.x, b.y, b.y}}};
}

// One bundle for the segments of one or more.
OvBundle ov_bundle_around(std::span<const OvBundle> parts);

// More than a crack test and the sums for bundles can be off by rounding, on the largest grid.
constexpr int64_t kBundleRounding = 32;

// True only if a crack test of the one segment against any of the others would find nothing: they
// keep their distance, or have an end in common and spread from there.
bool ov_bundle_is_clear_of(const OvBundle& one, const OvBundle& others, int64_t tolerance);
