#pragma once

// Shape buffers, channel records and memory-cache blocks hold doubles and 64-bit values on any
// 32-bit word.

#include <cstring>
#include <type_traits>

template <class T>
inline T load(const void* words) {
  static_assert(std::is_trivially_copyable_v<T>);
  T value;
  std::memcpy(&value, words, sizeof(T));
  return value;
}

template <class T>
inline void store(void* words, const std::type_identity_t<T>& value) {
  static_assert(std::is_trivially_copyable_v<T>);
  std::memcpy(words, &value, sizeof(T));
}
