#pragma once

// Features that wait in memory for their next run. The engine's intermediate results pass from step
// to step so where they are few; larger amounts lie in a feature cache.

#include <memory>
#include <optional>
#include <vector>

#include "glenvor/records.h"

// A feature that outlasts the writer that made it, without rows.
class KN_KeptShape {
 public:
  explicit KN_KeptShape(const KN_Feature& feature);
  KN_Feature feature();  // points into this

  // As KN_Shape_Mirror_X; the parentage goes along.
  void mirror(double sum);

  // Reverses some of the parts, with their parentage.
  void turn(const std::vector<bool>& parts);

  // What a merge has made an area of, if it keeps that (tiling/merge.h). An area that was not
  // merged has none, but may have a number by which its owner knows it.
  std::vector<std::shared_ptr<KN_KeptShape>> origins;
  int32_t number = 0;

 private:
  void turn_parentage(const std::vector<bool>& parts);

  std::vector<int32_t> shape_, parentage_;
};

using KN_KeptShapes = std::vector<KN_KeptShape>;

// The feature, or if some rings of an area run the wrong way round, the same with those turned: its
// shape and parentage then lie in `turned`.
KN_Feature KN_Turn_Rings(KN_Feature feature, std::optional<KN_KeptShape>& turned);
