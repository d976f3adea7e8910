#pragma once

// A line or area that is made anew from another: with less of its vertices, or with more.

#include "ovproc/base/coord_pair.h"
#include "request/shape_builder.h"

struct KN_BufferVertex {
  OvCoord at;
  double z, m;
  int32_t id;

  bool operator==(const KN_BufferVertex&) const = default;
};

class KN_RemadeShape {
 public:
  // Starts anew. The old shape must stay until the new one is finished.
  void start(const int32_t* shape);

  // Of the old shape, whose vertices count from 0.
  const KN_ShapeLayout& layout() const { return layout_; }
  int32_t begin(int32_t part) const { return KN_Shape_Part_Begin(shape_, layout_, part); }
  int32_t end(int32_t part) const { return KN_Shape_Part_End(shape_, layout_, part); }
  KN_BufferVertex old_vertex(int32_t i) const;

  void start_part();
  void append(const KN_BufferVertex& vertex);

  // The next of the old vertices lies where the last new one does. Once for each of them, if the
  // parentage is to go along.
  void pass_old_vertex();

  // The feature with the new shape and its parentage, which are valid until the next start.
  KN_Feature finish(KN_Feature feature);

 private:
  void move_parentage(const int32_t* block);

  const int32_t* shape_ = nullptr;
  KN_ShapeLayout layout_{};
  KN_Assembly assembly_;
  std::vector<int32_t> positions_;  // of the old vertices among the new, from 1
  KN_GeometryRoom shape_room_{kShapeRoom}, parentage_room_{kParentageRoom};
};
