// Points among areas. The vertex of each point that is selected gets the areas around it, behind
// the points themselves, and all others are no nodes any more.

#include <utility>
#include <vector>

#include "ovproc/classify/classifiers.h"
#include "ovproc/classify/classify.h"
#include "ovproc/classify/cover_sweep.h"
#include "ovproc/classify/evaluate.h"
#include "ovproc/classify/points.h"
#include "ovproc/classify/selection.h"
#include "ovproc/input/clear_rings.h"

namespace {

struct Place {
  OvCover areas;
};

class PointSides {
 public:
  explicit PointSides(OvWorkArea& work) : work_(work), sweep_(work, {OvCover(work.pools)}) {}

  void run();

 private:
  void note(const OvCover& side);
  void judge(OvVertex& vertex, const OvHalvesAtPoint& halves);
  bool selects_layers(const OvHalvesAtPoint& halves) const;
  void add_areas(const OvHalvesAtPoint& halves, OvClassList& around);
  bool selects(const OvClassList& around) const;

  OvWorkArea& work_;
  OvCoverSweep<Place> sweep_;
  std::vector<OvCover> sides_;  // of the segments at the point at hand
};

void PointSides::run() {
  ov_for_each_point(work_, [this](const OvHalvesAtPoint& halves) {
    OvVertex& vertex = *halves.front()->vertex;
    const auto note_sides = [&](const OvHalfSegment& half) {
      if (!vertex.classes) return;
      const auto [left, right] = sweep_.sides_of(half);
      note(left.areas);
      note(right.areas);
    };
    ov_ends_first(halves, [&](OvHalfSegment& half) {
      if (OvSweep::holds(half)) {
        note_sides(half);
        sweep_.leave(half);
      } else {
        sweep_.enter(half);
        note_sides(half);
      }
    });
    if (vertex.classes) judge(vertex, halves);
    sides_.clear();
  });
}

// Neighbours mostly see the same.
void PointSides::note(const OvCover& side) {
  if (sides_.empty() || !side.is_copy_of(sides_.back())) sides_.push_back(side);
}

void PointSides::judge(OvVertex& vertex, const OvHalvesAtPoint& halves) {
  OvClassList around{};
  if (work_.clear_rings) {
    const auto sides = static_cast<int32_t>(sides_.size());
    work_.clear_rings->add_areas_around(work_.pools, vertex.at, sides, around);
  }
  // Where the store has all that lies around, the layers tell whether anybody asks for the areas.
  vertex.node = !around.empty() || selects_layers(halves);
  if (vertex.node) {
    add_areas(halves, around);
    vertex.node = selects(around);
  }
  if (vertex.node) {
    if (work_.params->tiled_run)
      ov_classlist_remove_layers(work_.pools, around, ov_layer_bit(kTileLayer));
    std::swap(*vertex.classes, around);  // so that the few are added to the many
    ov_classlist_merge(work_.pools, *vertex.classes, around);
  }
  ov_classlist_clear(work_.pools, around);
}

bool PointSides::selects_layers(const OvHalvesAtPoint& halves) const {
  uint32_t layers = ov_layer_bit(1);
  for (const OvCover& side : sides_) layers |= side.layers();
  for (const OvHalfSegment* half : halves)
    layers |= ov_classify_layers(half->segment()->classes->self);
  return ov_classify_eval_layers(work_.program, layers);
}

// A point on an outline is inside, also where no side tells so: the segment that stands for the
// point can draw the two edges of a sharp tip together.
void PointSides::add_areas(const OvHalvesAtPoint& halves, OvClassList& around) {
  OvClassList areas{};
  for (const OvCover& side : sides_) {
    side.name(areas);
    ov_classlist_merge(work_.pools, around, areas);
  }
  ov_classlist_clear(work_.pools, areas);
  for (const OvHalfSegment* half : halves) {
    const OvClassList* self = half->segment()->classes->self;
    for (const OvClassEntry* entry = self ? self->first : nullptr; entry; entry = entry->next)
      if (ov_key_layer(entry->key) != 1)
        ov_classlist_insert(work_.pools, around, ov_key_abs(entry->key));
  }
}

bool PointSides::selects(const OvClassList& around) const {
  return work_.params->tiled_run ? ov_classify_eval_point_list(work_, &around)
                                 : ov_classify_eval_point(work_, &around);
}

}  // namespace

void ov_classify_points_areas(OvWorkArea& work) {
  ov_classify_begin(work);
  ov_classify_check_for_points(work.program);
  PointSides(work).run();
}
