#pragma once

// The box in front of a shape's points tells where its feature lies, and the ranges whether it has
// heights and measures. Some hosts leave them unfilled. Then features would vanish from tiles, and
// heights from results, without a word.

#include <vector>

#include "glenvor/records.h"

// Gives out features of the host whose boxes and ranges are those of their points.
class KN_TrueHeader {
 public:
  // The host's own feature is never changed. Another one has a shape of its own, if it has to, and
  // is valid until the next call. Throws as KN_Shape_Read_Layout does.
  KN_Feature& of(const KN_Feature& lent);

 private:
  KN_Feature feature_;
  std::vector<int32_t> shape_;
};
