// What follows the classifiers in tiled runs and for inputs with part classes.

#include <algorithm>

#include "ovproc/classify/classifiers.h"
#include "ovproc/classify/evaluate.h"
#include "ovproc/classify/points.h"
#include "ovproc/classify/same_features.h"

namespace {

// The directions in which segments leave a point. It is a node where three or more meet, or two
// with unlike features.
class Directions {
 public:
  explicit Directions(KN_PoolSet& pools) : pools_(pools) {}

  // The far end of a segment stands for its direction, so segments with the same far end count
  // once and their features are merged.
  void add(const OvPoint& end, const OvClassList* features) {
    int32_t k = 0;
    while (k < count_ && ends_[k] != end) ++k;
    // A third direction settles the answer, so its features need not be kept.
    if (k == kMost) {
      more_ = true;
      return;
    }
    if (k == count_) ends_[count_++] = end;
    if (features) ov_classlist_merge(pools_, features_[k], *features);
  }

  // Starts anew afterwards.
  bool make_node() {
    // Two ends with features {5} and {5} make no node, {5} and {7} do, and so does a third end
    // whatever its features. One direction alone makes none.
    const bool node =
        more_ || (count_ == kMost && !ov_classlist_equal(&features_[0], &features_[1]));
    for (OvClassList& list : features_) ov_classlist_clear(pools_, list);
    count_ = 0;
    more_ = false;
    return node;
  }

 private:
  static constexpr int32_t kMost = 2;

  KN_PoolSet& pools_;
  OvPoint ends_[kMost]{};
  OvClassList features_[kMost]{};
  int32_t count_ = 0;
  bool more_ = false;
};

template <class Visit>
void for_each_half(OvWorkArea& work, Visit visit) {
  for (OvHalfSegment* half = ov_yskip_first_inside(work); !half->end_mark;
       half = ov_yskip_next(work, half)) {
    visit(*half);
  }
}

bool lies_on_first_layer(const OvHalfSegment* half) {
  const OvClassList* self = half->segment()->classes->self;
  const OvClassEntry* entry = self ? self->first : nullptr;
  while (entry && ov_key_layer(entry->key) != 1) entry = entry->next;
  return entry;
}

}  // namespace

void ov_classify_mark_part_nodes(OvWorkArea& work) {
  Directions directions(work.pools);
  ov_for_each_point(work, [&](const OvHalvesAtPoint& halves) {
    for (const OvHalfSegment* half : halves) {
      directions.add(half->partner()->at(), half->segment()->own);
    }
    // The mark is set here and not taken back, unlike end_piece in the passes below, which write
    // it for each half.
    if (!directions.make_node()) return;
    for (OvHalfSegment* half : halves) half->part_end = true;
  });
}

void ov_classify_mark_self_nodes(OvWorkArea& work) {
  Directions directions(work.pools);
  ov_for_each_point(work, [&](const OvHalvesAtPoint& halves) {
    for (const OvHalfSegment* half : halves) {
      const OvClassList* self = half->segment()->classes->self;
      // A segment without a self list gives no direction: two with like features and one without
      // still make no node.
      if (self) directions.add(half->partner()->at(), self);
    }
    const bool node = directions.make_node();
    for (OvHalfSegment* half : halves) half->end_piece = node;
  });
}

// Only those lines make a node that are in the result, of this tile or of its neighbour.
void ov_classify_mark_line_nodes(OvWorkArea& work) {
  const OvSelection selection = ov_classify_selection(work);
  const uint32_t frame = ov_layer_bit(work.params->layer_count);
  const auto counts = [&](const OvHalfSegment* half) {
    return lies_on_first_layer(half) &&
           ov_classify_selects_line_within(selection, *half->segment(), frame);
  };
  ov_for_each_point(work, [&](const OvHalvesAtPoint& halves) {
    // Counts halves, not directions. The size is tested first, so that the selection is evaluated
    // where three halves could count and not elsewhere.
    const bool node = halves.size() > 2 && std::ranges::count_if(halves, counts) > 2;
    for (OvHalfSegment* half : halves) half->end_piece = node;
  });
}

// A vertex that the overlay does not select as a point may be a node of its lines all the same.
void ov_classify_copy_node_marks(OvWorkArea& work) {
  OvHalvesAtPoint selected;
  ov_for_each_point(work, [&](const OvHalvesAtPoint& halves) {
    selected.clear();
    for (OvHalfSegment* half : halves)
      if (half->segment()->selected()) selected.push_back(half);
    // A feature that runs both ways counts once in this comparison. The vertex is asked half by
    // half, as halves at one point can have different vertices.
    const bool parts = selected.size() > 2 ||
                       (selected.size() == 2 && !ov_same_features(*selected[0], *selected[1]));
    for (OvHalfSegment* half : halves)
      half->end_piece = parts || half->vertex->node || half->vertex->serial > 0;
  });
}

void ov_classify_strip_tile_layer(OvWorkArea& work) {
  const OvClassRecord* last = nullptr;
  const uint32_t frame = ov_layer_bit(work.params->layer_count);
  for_each_half(work, [&](const OvHalfSegment& half) {
    OvClassRecord* classes = half.segment()->classes;
    // The first half stands for its segment, and a record met twice in a row has lost the layer
    // already.
    if (!half.is_first() || classes == last) return;
    last = classes;
    ov_classlist_remove_layers(work.pools, classes->left, frame);
    ov_classlist_remove_layers(work.pools, classes->right, frame);
  });
}

void ov_classify_tile_nodes(OvWorkArea& work) {
  ov_for_each_point(work, [](const OvHalvesAtPoint& halves) {
    // Takes the halves in runs of one vertex: V, V, W gives two runs. A node stays if a segment in
    // its run has the tile mark. The halves of a vertex must therefore stand together, or a run
    // without a mark would clear it.
    for (auto first = halves.begin(), last = first; first != halves.end(); first = last) {
      OvVertex* vertex = (*first)->vertex;
      bool marked = false;
      for (; last != halves.end() && (*last)->vertex == vertex; ++last) {
        marked |= (*last)->segment()->tile_mark;
      }
      vertex->node &= marked;
    }
  });
}

void ov_classify_tile_segments(OvWorkArea& work) {
  // A segment met from both of its halves is masked twice, which changes nothing the second time.
  for_each_half(work, [](const OvHalfSegment& half) {
    OvSegmentRecord& segment = *half.segment();
    segment.selected_left &= segment.tile_mark;
    segment.selected_right &= segment.tile_mark;
  });
}
