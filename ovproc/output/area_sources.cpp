#include "ovproc/output/area_sources.h"

#include <algorithm>
#include <utility>

#include "ovproc/structure/structure.h"

void OvKeySet::add(const OvClassList& list, bool negated) {
  const std::size_t former = std::exchange(last_, keys_.size());
  for (const OvClassEntry* entry = list.first; entry; entry = entry->next)
    keys_.push_back(negated ? -entry->key : entry->key);
  // Around a polygon mostly the same features lie all along.
  const std::span<const OvClassKey> keys = keys_;
  if (!std::ranges::equal(keys.subspan(former, last_ - former), keys.subspan(last_))) return;
  keys_.resize(last_);
  last_ = former;
}

std::span<const OvClassKey> OvKeySet::sorted() {
  if (!std::ranges::is_sorted(keys_)) std::ranges::sort(keys_);
  const auto repeated = std::ranges::unique(keys_);
  keys_.erase(repeated.begin(), repeated.end());
  last_ = keys_.size();
  return keys_;
}

bool ov_belongs_to_area(const OvParamBlock& params, const OvClassList& features) {
  const OvClassEntry* entry = features.first;
  while (entry && !ov_is_of_type(params, entry->key, OvKind::area)) entry = entry->next;
  return entry;
}

OvAreaSources::OvAreaSources(OvWorkArea& work)
    : params_(*work.params), plan_(ov_output_plan(work)), regions_(work) {}

void OvAreaSources::examine(std::span<const OvRing> rings, int32_t polygon, bool is_outside) {
  polygon_ = polygon;
  is_outside_ = is_outside;
  keys_.clear();
  last_inside_ = nullptr;
  last_boundary_ = nullptr;
  is_covered_ = without_area_ = along_line_ = on_wrong_side_ = false;
  const bool has_sources = !plan_.region_mode && !(is_outside && ov_outside_is_polygon(params_));
  // Only then are the class records read, which lie elsewhere in memory.
  const bool judges_boundary = plan_.arc_references && (plan_.one_sided || plan_.area_source_check);
  for (const OvRing& ring : rings) {
    const OvHalfSegment* half = ring.start;
    do {
      const OvSegmentRecord& segment = *half->segment();
      // Lines that lead into the polygon hang on its boundary.
      const OvSegmentRecord* piece = judges_boundary ? &segment : nullptr;
      for (; piece; piece = half->is_first() ? piece->pieces : nullptr)
        if (piece->classes->self) look_along(*piece->classes->self, !half->is_first());
      // The features right of a segment are the polygon's own, unless only its left was selected.
      if (has_sources && half->is_first() && segment.kind == kPlainSegment) look_inside(segment);
      half = ov_ring_next(half);
    } while (half != ring.start);
  }
}

void OvAreaSources::look_along(const OvClassList& boundary, bool backwards) {
  if (plan_.one_sided && !boundary.empty()) {
    const bool along = (boundary.first->key > 0) != backwards;
    along_line_ = true;
    on_wrong_side_ |= along == params_.code_is(OV_OP_SPLIT_LEFT);
  }
  if (plan_.area_source_check && &boundary != last_boundary_)
    without_area_ |= !ov_belongs_to_area(params_, boundary);
  last_boundary_ = &boundary;
}

// Segments dissolved inside the polygon hang on those to their left. Where only borders are told,
// the lists do not say what covers it, but the segment's kind has said that something does.
void OvAreaSources::look_inside(const OvSegmentRecord& segment) {
  if (plan_.region_borders) {
    is_covered_ = true;
    return;
  }
  for (const OvSegmentRecord* piece = &segment; piece; piece = piece->pieces) {
    if (piece->classes == last_inside_) continue;
    last_inside_ = piece->classes;
    is_covered_ |= ov_belongs_to_area(params_, piece->classes->right);
    if (plan_.region_references) {
      regions_.add(piece->classes->right, polygon_);
    } else {
      keys_.add(piece->classes->right);
    }
  }
}

bool OvAreaSources::wanted() {
  if (!plan_.channels) return true;
  if (plan_.polygon_arcs_as_lines) {
    const bool from_area = without_area_ || std::ranges::any_of(keys(), [&](OvClassKey key) {
                             return ov_is_of_type(params_, key, OvKind::area);
                           });
    return from_area && (!is_outside_ || params_.rings_needed);
  }
  return !plan_.one_sided || (along_line_ && !on_wrong_side_);
}
