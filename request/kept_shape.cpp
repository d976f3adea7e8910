#include "request/kept_shape.h"

#include <algorithm>
#include <span>

#include "host/shape_measures.h"
#include "request/result_writer.h"
#include "runtime/status.h"

KN_KeptShape::KN_KeptShape(const KN_Feature& feature)
    : shape_(feature.shape, feature.shape + KN_Shape_Read_Layout(feature.shape).words) {
  if (const int32_t* block = feature.parentage)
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
  if (parentage_.empty()) return;
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape_.data());
  const std::span starts(shape_.data() + layout.starts, layout.parts);
  const std::span tuples(reinterpret_cast<KN_ParentageTuple*>(parentage_.data() + 1),
                         parentage_[0]);
  for (KN_ParentageTuple& tuple : tuples) {
    const auto part =
        static_cast<int32_t>(std::ranges::lower_bound(starts, tuple.first) - starts.begin()) - 1;
    if (part < 0) continue;
    const int32_t end = KN_Shape_Part_End(shape_.data(), layout, part);
    tuple.first = starts[part] + 1 + end - (tuple.first + tuple.segments);
  }
  std::ranges::stable_sort(tuples, {}, &KN_ParentageTuple::first);
}
