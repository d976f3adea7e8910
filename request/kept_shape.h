#pragma once

// Features that wait in memory for their next run. The engine's intermediate results pass from step
// to step so where they are few; larger amounts lie in a feature cache.

#include <memory>
#include <vector>

#include "glenvor/records.h"

// A feature that outlasts the writer that made it, without rows.
class KN_KeptShape {
 public:
  explicit KN_KeptShape(const KN_Feature& feature);
  KN_Feature feature();  // points into this

  // As KN_Shape_Mirror_X; the parentage goes along.
  void mirror(double sum);

  // What a merge has made an area of, if it keeps that (tiling/merge.h). An area that was not
  // merged has none, but may have a number by which its owner knows it.
  std::vector<std::shared_ptr<KN_KeptShape>> origins;
  int32_t number = 0;

 private:
  std::vector<int32_t> shape_, parentage_;
};

using KN_KeptShapes = std::vector<KN_KeptShape>;
