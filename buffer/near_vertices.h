#pragma once

// A segment within the tolerance has no direction worth an offset, and one that points backwards
// would turn an outline inside out or a flat end round. So what is buffered is rid of them first.

#include "buffer/remade_shape.h"

class KN_NearVertices {
 public:
  explicit KN_NearVertices(double tolerance) : tolerance_(tolerance) {}

  // The same line or area without the vertices that lie so near the one before, and without their
  // values. The ends of a part stay where they are. So does all of a part of which too little would
  // be left, and a vertex that repeats a place with other values. Valid until the next call.
  KN_Feature drop(const KN_Feature& feature);

 private:
  bool are_near(int32_t a, int32_t b) const;
  bool has_any() const;
  std::vector<int32_t> choose(int32_t begin, int32_t end) const;

  const double tolerance_;
  KN_RemadeShape shape_;
};
