/*
 * Turns polygon rings into the vertices of region outlines. Borders are cut from the rings once;
 * each union then passes on those with a foreign polygon beyond. A stretch writes only the start
 * vertices of its segments and the last vertex follows when the part ends, so write() must come
 * after the last stretch.
 */
#include "ovproc/output/region_outline.h"

#include "ovproc/output/results.h"
#include "ovproc/structure/structure.h"

void OvRegionOutline::add(const OvStretch& stretch) {
  bool starts_part = stretch.first != next_;
  if (starts_part) end_part();
  next_ = stretch.first;
  for (int32_t i = 0; i < stretch.segments; ++i) {
    ov_output_add_vertex(work_, OvSlot::polygon, starts_part, ov_output_vertex(*next_, true));
    starts_part = false;
    next_ = ov_ring_next(next_);
  }
}

void OvRegionOutline::end_part() {
  if (!next_) return;
  ov_output_add_vertex(work_, OvSlot::polygon, false, ov_output_vertex(*next_, false));
  next_ = nullptr;
}

void OvRegionOutline::write() {
  end_part();
  ov_output_write_outline(work_);
}

OvPolygonBorders::OvPolygonBorders(const OvPolygons& polygons) {
  const auto beyond = [](const OvHalfSegment& half) {
    const OvArc& arc = *half.segment()->arc;
    return half.is_first() ? arc.left_polygon : arc.right_polygon;
  };
  for (const OvRing& ring : polygons.rings) {
    // Rings must come by ascending polygon number, as a smaller one would truncate the table. With
    // 3 borders for polygon 1 and 2 for polygon 2 it becomes 0, 3, 5.
    ends_.resize(std::size_t{1} + ring.polygon, borders_.size());
    const OvHalfSegment* half = ring.start;
    do {
      Border border{{half, 0}, beyond(*half)};
      do {
        ++border.stretch.segments;
        half = ov_ring_next(half);
      } while (half != ring.start && beyond(*half) == border.beyond);
      borders_.push_back(border);
    } while (half != ring.start);
    ends_.back() = borders_.size();
  }
  united_.resize(ends_.size());
}

void OvPolygonBorders::add_outline(std::span<const int32_t> polygons, OvRegionOutline& outline) {
  // A fresh number for each union makes older stamps void without clearing them.
  ++unions_;
  for (const int32_t polygon : polygons) united_[polygon] = unions_;
  for (const int32_t polygon : polygons) {
    for (std::size_t i = ends_[polygon - 1]; i < ends_[polygon]; ++i)
      if (united_[borders_[i].beyond] != unions_) outline.add(borders_[i].stretch);
  }
}
