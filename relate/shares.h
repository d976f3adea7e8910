#pragma once

// What one run of a relate reads.
//
// A run cuts all that it reads with each other, so it gets no more than it has to relate. In the
// images that are made for it, features keep their numbers.

#include <span>
#include <vector>

#include "relate/input.h"

class KN_RelateShare {
 public:
  // The features at the given places, which must outlive it. Throws what opening tables and channel
  // records does.
  KN_RelateShare(const KN_RelateCall& call, const KN_RelateInputs& inputs,
                 std::span<const int32_t> places);

  std::span<const int32_t> places() const { return places_; }

  KN_ClassImage* image_of(const KN_RelateInput& input) const { return side_of(input).image; }

  // How many points it has of an input; and which one of the input's points, from 1, it has under a
  // number.
  int32_t points(const KN_RelateInput& input) const;
  int32_t point(const KN_RelateInput& input, int32_t number) const;

 private:
  struct Side {
    KN_ClassImage* image;
    KN_BlockPtr<KN_ClassImage> own{};
    std::vector<int32_t> points{};
  };

  const Side& side_of(const KN_RelateInput& input) const {
    return sides_[&input == &inputs_.second];
  }

  const KN_RelateInputs& inputs_;
  const std::span<const int32_t> places_;
  Side sides_[2];
};
