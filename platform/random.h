#pragma once

#include <cstdint>
#include <span>

// Repeatable random numbers: the same seed gives the same sequence on every machine. The host's own
// rand() is never touched.
class RandomGenerator {
 public:
  explicit RandomGenerator(uint32_t seed = 1) : state_(seed + 0x9E3779B97F4A7C15u) {}

  uint64_t next() {
    uint64_t z = (state_ += 0x9E3779B97F4A7C15u);
    z = (z ^ (z >> 30)) * 0xBF58476D1CE4E5B9u;
    z = (z ^ (z >> 27)) * 0x94D049BB133111EBu;
    return z ^ (z >> 31);
  }

  // In [0, 1).
  double unit() { return static_cast<double>(next() >> 11) * 0x1p-53; }

  // In [0, 32767], as generators of test data expect.
  int32_t small() { return static_cast<int32_t>(next() >> 49); }

 private:
  uint64_t state_;
};

// Draws an index k with probability cumulative[k] - cumulative[k - 1]; the last entry is 1.
inline int RandomIndex(RandomGenerator& generator, std::span<const double> cumulative) {
  const double u = generator.unit();
  int k = 0;
  while (k + 1 < static_cast<int>(cumulative.size()) && u >= cumulative[k]) ++k;
  return k;
}
