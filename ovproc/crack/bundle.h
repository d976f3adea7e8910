#pragma once

// What is known of several segments at once: two boxes that together hold all their ends. Unlike
// one box around all, this tells long slanted segments from those beside them.

#include <algorithm>
#include <cmath>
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

// The same for one segment and another, as far as the line through the one tells at once: the other
// has both ends on one side of it.
class OvSegmentLine {
 public:
  OvSegmentLine(const OvPoint& from, const OvPoint& to, int64_t tolerance)
      : from_(from),
        x_(static_cast<double>(to.y - from.y)),
        y_(static_cast<double>(from.x - to.x)),
        margin_(static_cast<double>(tolerance + kBundleRounding) *
                (std::fabs(x_) + std::fabs(y_))) {}

  bool is_clear_of(const OvPoint& a, const OvPoint& b) const {
    const double first = side(a), second = side(b);
    return std::min(first, second) > margin_ || std::max(first, second) < -margin_;
  }

 private:
  double side(const OvPoint& p) const {
    return x_ * static_cast<double>(p.x - from_.x) + y_ * static_cast<double>(p.y - from_.y);
  }

  OvPoint from_;
  double x_, y_, margin_;
};
