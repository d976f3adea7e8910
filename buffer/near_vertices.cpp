/*
 * Rewrites a shape without the vertices that crowd the one kept before them. A shape with curves,
 * or one where a first scan finds no near neighbours, is answered as it came. Otherwise the
 * vertices to keep are chosen part by part and written into a shape that the object holds.
 */
#include "buffer/near_vertices.h"

#include <numeric>

bool KN_NearVertices::are_near(int32_t a, int32_t b) const {
  const KN_BufferVertex from = shape_.old_vertex(a), to = shape_.old_vertex(b);
  const double gap = ov_squared_distance(from.at, to.at);
  return gap <= tolerance_ * tolerance_ && (gap > 0 || from == to);
}

bool KN_NearVertices::has_any() const {
  for (int32_t part = 0; part < shape_.layout().parts; ++part)
    for (int32_t i = shape_.begin(part) + 1; i < shape_.end(part); ++i)
      if (are_near(i - 1, i)) return true;
  return false;
}

// The vertices of a part that stay. The last of these gives its place to the end of the part.
std::vector<int32_t> KN_NearVertices::choose(int32_t begin, int32_t end) const {
  std::vector<int32_t> kept;
  // Measured from the last kept vertex, not from the neighbour. At a tolerance of 1, places 0,
  // 0.6, 1.2, 5 and 5.5 keep 0, 1.2 and 5, and the 5 is then written as 5.5.
  for (int32_t i = begin; i < end; ++i)
    if (kept.empty() || !are_near(kept.back(), i)) kept.push_back(i);
  while (kept.size() > 1 && are_near(kept.end()[-2], end - 1)) kept.pop_back();
  // A closed ring needs three corners and the first one again.
  const std::size_t least = shape_.layout().kind == KN_SHAPE_POLYGON ? 4 : 2;
  if (kept.size() < least) {
    kept.resize(end - begin);
    std::iota(kept.begin(), kept.end(), begin);
  }
  return kept;
}

KN_Feature KN_NearVertices::drop(const KN_Feature& feature) {
  shape_.start(feature.shape);
  if (KN_Shape_Has_Curves(feature.shape, shape_.layout()) || !has_any()) return feature;
  for (int32_t part = 0; part < shape_.layout().parts; ++part) {
    const int32_t end = shape_.end(part);
    const std::vector<int32_t> kept = choose(shape_.begin(part), end);
    auto next = kept.begin();
    shape_.start_part();
    for (int32_t i = shape_.begin(part); i < end; ++i) {
      if (next != kept.end() && *next == i)
        shape_.append(shape_.old_vertex(++next == kept.end() ? end - 1 : i));
      shape_.pass_old_vertex();
    }
  }
  return shape_.finish(feature);
}
