#include "ovproc/output/region_outline.h"

#include "ovproc/output/results.h"
#include "ovproc/structure/structure.h"

void OvRegionOutline::add(const OvStretch& stretch) {
  if (stretch.first != next_) add_vertex(*stretch.first->vertex, true);
  next_ = stretch.first;
  for (int32_t i = 0; i < stretch.segments; ++i) {
    add_vertex(*next_->partner()->vertex, false);
    next_ = ov_ring_next(next_);
  }
}

void OvRegionOutline::add_vertex(const OvVertex& vertex, bool new_part) {
  ov_output_add_vertex(work_, OvSlot::polygon, new_part, {.at = vertex.at, .values = vertex.attrs});
}

void OvRegionOutline::write() {
  ov_output_write_outline(work_);
  next_ = nullptr;
}

OvPolygonBorders::OvPolygonBorders(const OvPolygons& polygons) {
  const auto beyond = [](const OvHalfSegment& half) {
    const OvArc& arc = *half.segment()->arc;
    return half.is_first() ? arc.left_polygon : arc.right_polygon;
  };
  for (const OvRing& ring : polygons.rings) {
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
  ++unions_;
  for (const int32_t polygon : polygons) united_[polygon] = unions_;
  for (const int32_t polygon : polygons) {
    for (std::size_t i = ends_[polygon - 1]; i < ends_[polygon]; ++i)
      if (united_[borders_[i].beyond] != unions_) outline.add(borders_[i].stretch);
  }
}
