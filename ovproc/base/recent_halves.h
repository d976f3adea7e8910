#pragma once

// Stored half-segments by their points, as far as they came lately. Most new segments begin or end
// where one of these does, as those of a ring or the pieces of a cut segment, and find their place
// beside it without a search through the store.

#include <cstddef>
#include <cstdint>

#include "ovproc/base/geometry.h"

struct OvHalfSegment;

struct OvRecentHalves {
  static constexpr int32_t kBits = 8;

  OvHalfSegment* halves[1 << kBits];  // each where its point belongs; null, or in the store

  OvHalfSegment*& at(const OvPoint& point) { return halves[slot_of(point)]; }
  const OvHalfSegment* at(const OvPoint& point) const { return halves[slot_of(point)]; }

  static constexpr std::size_t slot_of(const OvPoint& point) {
    constexpr uint64_t kMixX = 0x9E3779B97F4A7C15, kMixY = 0xC2B2AE3D27D4EB4F;
    const uint64_t mixed =
        static_cast<uint64_t>(point.x) * kMixX + static_cast<uint64_t>(point.y) * kMixY;
    return mixed >> (64 - kBits);
  }
};
