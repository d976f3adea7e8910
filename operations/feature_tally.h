#pragma once

// Tells how many of a tile's features no other tile has had, so that progress counts each feature
// once however many tiles it lies in.

#include <cstdint>
#include <unordered_map>
#include <utility>

class KN_FeatureTally {
 public:
  // Notes one meeting of a feature. Throws std::bad_alloc.
  void add(int64_t id) {
    const auto [entry, is_new] = met_once_in_.try_emplace(id, round_);
    if (is_new) {
      ++new_features_;
    } else if (entry->second == round_) {
      --new_features_;
      entry->second = kNoRound;
    }
  }

  // How many features have been met exactly once, and since the last count.
  int32_t count_new() {
    ++round_;
    return std::exchange(new_features_, 0);
  }

 private:
  static constexpr int64_t kNoRound = -1;

  std::unordered_map<int64_t, int64_t> met_once_in_;  // by identifier; a count ends a round
  int64_t round_ = 0;
  int32_t new_features_ = 0;
};
