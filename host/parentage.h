#pragma once

// A block of parentage, as features carry it (glenvor/records.h).

#include <cstdint>
#include <span>

// Segments that come from one source.
struct KN_ParentageTuple {
  int32_t first;  // vertex, counted from 1 over the whole feature
  int32_t segments;
  int32_t source;
};

// The words of a block: the number of its tuples, then these.
constexpr int64_t KN_Parentage_Words(int64_t tuples) {
  return 1 + tuples * int64_t{sizeof(KN_ParentageTuple) / sizeof(int32_t)};
}

// The tuples in a block, which may be null.
inline std::span<KN_ParentageTuple> KN_Parentage_Tuples(int32_t* block) {
  if (!block || block[0] <= 0) return {};
  return {reinterpret_cast<KN_ParentageTuple*>(block + 1), static_cast<std::size_t>(block[0])};
}
inline std::span<const KN_ParentageTuple> KN_Parentage_Tuples(const int32_t* block) {
  return KN_Parentage_Tuples(const_cast<int32_t*>(block));
}
