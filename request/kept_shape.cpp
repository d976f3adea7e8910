/*
 * Copies a feature's shape and parentage into vectors of its own and mirrors or reverses parts
 * there. Either change alters the shape first and then renumbers the parentage tuples to match.
 * Turning rings makes such a copy only when some ring needs it.
 */
#include "request/kept_shape.h"

#include <algorithm>
#include <span>

#include "host/ring_directions.h"
#include "host/shape_measures.h"
#include "request/result_writer.h"
#include "runtime/status.h"

KN_KeptShape::KN_KeptShape(const KN_Feature& feature)
    : shape_(feature.shape, feature.shape + KN_Shape_Read_Layout(feature.shape).words) {
  if (const int32_t* block = feature.parentage; block && *block >= 0)
    parentage_.assign(block, block + KN_Parentage_Words(*block));
}

KN_Feature KN_KeptShape::feature() {
  KN_Feature feature;
  feature.shape = shape_.data();
  feature.parentage = parentage_.empty() ? nullptr : parentage_.data();
  return feature;
}

void KN_KeptShape::mirror(double sum) {
  KN_Check(KN_Shape_Mirror_X(shape_.data(), sum));
  turn_parentage(std::vector<bool>(KN_Shape_Read_Layout(shape_.data()).parts, true));
}

void KN_KeptShape::turn(const std::vector<bool>& parts) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape_.data());
  for (int32_t part = 0; part < layout.parts; ++part)
    if (parts[part]) KN_Shape_Reverse_Part(shape_.data(), layout, part);
  turn_parentage(parts);
}

void KN_KeptShape::turn_parentage(const std::vector<bool>& parts) {
  const std::span<KN_ParentageTuple> tuples = KN_Parentage_Tuples(feature().parentage);
  if (tuples.empty()) return;
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape_.data());
  const std::span starts(shape_.data() + layout.starts, layout.parts);
  for (KN_ParentageTuple& tuple : tuples) {
    // Starts count from 0 and tuples from 1, so the part is the last one whose start is below the
    // tuple's first vertex: with starts 0 and 5, vertex 5 lies in part 0 and vertex 6 in part 1.
    const auto part =
        static_cast<int32_t>(std::ranges::lower_bound(starts, tuple.first) - starts.begin()) - 1;
    if (part < 0 || !parts[part]) continue;
    const int32_t end = KN_Shape_Part_End(shape_.data(), layout, part);
    const int64_t last = int64_t{tuple.first} + tuple.segments;
    if (tuple.segments < 0 || last > end) continue;  // the host's fault, and refused later
    // In a part of vertices 1 to 5, two segments from vertex 1 end at vertex 3; reversed, they
    // start at 0 + 1 + 5 - 3 = 3.
    tuple.first = starts[part] + 1 + end - static_cast<int32_t>(last);
  }
  // Reversal upsets the order within a part, and the clipper takes tuples off by ascending first
  // vertex.
  std::ranges::stable_sort(tuples, {}, &KN_ParentageTuple::first);
}

KN_Feature KN_Turn_Rings(KN_Feature feature, std::optional<KN_KeptShape>& turned) {
  const std::vector<bool> rings = KN_Shape_Rings_To_Turn(feature.shape);
  if (rings.empty()) return feature;
  // This destroys what `turned` held before, so the feature passed in must not point into it.
  turned.emplace(feature).turn(rings);
  feature.shape = turned->feature().shape;
  feature.parentage = turned->feature().parentage;
  return feature;
}
