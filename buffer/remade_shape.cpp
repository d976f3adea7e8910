/*
 * Rebuilds a line or area vertex by vertex from an old one. After start has read the old layout
 * and emptied the gathered arrays, the caller mixes start_part, append and pass_old_vertex, and
 * finish makes the new feature. The positions noted on the way tie old vertices to new ones, so
 * that parentage can be renumbered.
 */
#include "buffer/remade_shape.h"

#include <span>

#include "host/shape_measures.h"

void KN_RemadeShape::start(const int32_t* shape) {
  shape_ = shape;
  layout_ = KN_Shape_Read_Layout(shape);
  assembly_.clear();
  positions_.clear();
}

KN_BufferVertex KN_RemadeShape::old_vertex(int32_t i) const {
  const auto value = [&](bool has, int64_t values) {
    // A double fills two 32-bit words, hence the step of 2 for each vertex.
    return has ? load<double>(shape_ + values + int64_t{2} * i) : OV_NO_VALUE;
  };
  const auto [x, y] = KN_Shape_Vertex(shape_, layout_, i);
  return {{x, y},
          value(layout_.has_z, layout_.z),
          value(layout_.has_m, layout_.m),
          layout_.has_ids ? shape_[layout_.ids + i] : 0};
}

void KN_RemadeShape::start_part() {
  assembly_.part_starts.append(assembly_.points(), nullptr);
}

void KN_RemadeShape::append(const KN_BufferVertex& vertex) {
  assembly_.xy.append({vertex.at.x, vertex.at.y}, nullptr);
  if (layout_.has_z) assembly_.z.append(vertex.z, nullptr);
  if (layout_.has_m) assembly_.m.append(vertex.m, nullptr);
  if (layout_.has_ids) assembly_.ids.append(vertex.id, nullptr);
}

void KN_RemadeShape::pass_old_vertex() {
  positions_.push_back(assembly_.points());
}

KN_Feature KN_RemadeShape::finish(KN_Feature feature) {
  // Must come before the new parentage is made, which replaces the old block that is read here.
  if (feature.parentage && !positions_.empty()) move_parentage(feature.parentage);
  feature.shape = KN_Assembly_Make_Shape(assembly_, shape_[0], shape_room_, nullptr);
  feature.parentage = KN_Assembly_Make_Parentage(assembly_, parentage_room_, nullptr);
  return feature;
}

// What the host has wrong stays so, and is refused with the feature.
void KN_RemadeShape::move_parentage(const int32_t* block) {
  if (block[0] <= 0) return;
  // Maps an old vertex number, from 1, to its new one. Numbers out of range pass unchanged.
  const auto position = [&](int64_t vertex) {
    const bool exists = 0 < vertex && vertex <= std::ssize(positions_);
    return static_cast<int32_t>(exists ? positions_[vertex - 1] : vertex);
  };
  const std::span tuples(reinterpret_cast<const KN_ParentageTuple*>(block + 1), block[0]);
  for (const auto& [first, segments, source] : tuples) {
    // With positions 1, 3, 4, a tuple of 2 segments from vertex 1 now has 4 - 1 = 3. One whose
    // segments have all gone is dropped.
    const int32_t left = position(int64_t{first} + segments) - position(first);
    if (left || segments <= 0) assembly_.parentage.append({position(first), left, source}, nullptr);
  }
}
