// Lines with lines, and points with lines or points. There are no sides here: the program sees the
// layers that run along a segment or meet at a vertex. A vertex stays a node when it is a point of
// the result.

#include <algorithm>

#include "ovproc/classify/classifiers.h"
#include "ovproc/classify/evaluate.h"
#include "ovproc/classify/frame_pinch.h"
#include "ovproc/classify/points.h"
#include "ovproc/classify/selection.h"

namespace {

using Crossing = OvFramePinch::Crossing;

void select(OvSegmentRecord& segment) {
  segment.selected_left = segment.selected_right = true;
}

// Loads a program that is asked about layers only.
void begin(OvWorkArea& work, void (*load)(OvWorkArea&)) {
  load(work);
  ov_classify_check_for_points(work.program);
}

// The features of a list, whichever way they run.
void collect_features(const OvClassList* list, std::vector<OvClassKey>& features) {
  features.clear();
  for (const OvClassEntry* entry = list ? list->first : nullptr; entry; entry = entry->next) {
    features.push_back(ov_key_abs(entry->key));
  }
  std::ranges::sort(features);
  const auto repeated = std::ranges::unique(features);
  features.erase(repeated.begin(), repeated.end());
}

// What meets at a point: a node needs two features or more.
class Meeting {
 public:
  void add(OvClassKey key) {
    several_ |= last_ && key != last_;
    last_ = key;
    layers_ |= ov_layer_bit(ov_key_layer(key));
  }
  void add(const OvClassList* list) {
    for (const OvClassEntry* entry = list ? list->first : nullptr; entry; entry = entry->next) {
      add(entry->key);
    }
  }
  bool selected_by(const OvStatement* program) const {
    return ov_classify_eval_layers(program, several_ ? layers_ : 0);
  }

 private:
  OvClassKey last_ = 0;
  uint32_t layers_ = 0;
  bool several_ = false;
};

bool selects_one_alone(const OvStatement* program, const OvClassList* features) {
  const OvClassEntry* entry = features ? features->first : nullptr;
  while (entry && !ov_classify_eval_layers(program, ov_layer_bit(ov_key_layer(entry->key))))
    entry = entry->next;
  return entry;
}

// Inside a line, the features of the vertex are those of a segment there.
class PlanarPoint {
 public:
  explicit PlanarPoint(OvWorkArea& work)
      : program_(work.program), tiled_(work.params->tiled_run), pinch_(work) {}

  void classify(const OvHalvesAtPoint& halves) {
    OvVertex& vertex = *halves.front()->vertex;
    collect_features(vertex.classes, at_vertex_);
    if (tiled_) {
      std::erase_if(at_vertex_, [](OvClassKey key) { return ov_key_layer(key) == kTileLayer; });
    }
    bool inside_line = false;
    for (OvHalfSegment* half : halves) {
      const OvClassList* self = half->segment()->classes->self;
      collect_features(self, along_segment_);
      const Crossing crossing = along_segment_.size() > 1 ? pinch_.find(*half) : Crossing::none;
      const bool selected = crossing == Crossing::none
                                ? ov_classify_eval_layers(program_, ov_classify_layers(self))
                                : selects_one_alone(program_, self);
      if (selected) select(*half->segment());
      const bool crosses_here =
          crossing == Crossing::here ||
          (crossing == Crossing::at_either && ov_point_before(half->at(), half->partner()->at()));
      inside_line |= along_segment_ == at_vertex_ && !crosses_here;
    }
    Meeting meeting;
    meeting.add(vertex.classes);
    vertex.node &= !inside_line && meeting.selected_by(program_);
  }

 private:
  const OvStatement* program_;
  bool tiled_;
  OvFramePinch pinch_;
  std::vector<OvClassKey> at_vertex_, along_segment_;
};

// Each line has vertices of its own here. Segments that lie on each other are judged together.
void classify_nonplanar_point(OvWorkArea& work, OvFramePinch& pinch, OvHalvesAtPoint& halves) {
  const bool tiled = work.params->tiled_run;
  std::ranges::sort(halves, [](const OvHalfSegment* a, const OvHalfSegment* b) {
    return ov_point_before(a->partner()->at(), b->partner()->at());
  });
  Meeting meeting;
  if (tiled) meeting.add(kTileFrameKey);
  for (auto first = halves.begin(), last = first; first != halves.end(); first = last) {
    uint32_t layers = tiled ? ov_layer_bit(kTileLayer) : 0;
    for (; last != halves.end() && (*last)->partner()->at() == (*first)->partner()->at(); ++last) {
      layers |= ov_classify_layers((*last)->segment()->classes->self);
      meeting.add((*last)->vertex->classes);
    }
    const Crossing crossing = last - first > 1 ? pinch.find(**first) : Crossing::none;
    if (crossing != Crossing::none) {  // of two ends that may be it both stay, lest it be lost
      std::for_each(first, last, [&](OvHalfSegment* half) {
        const bool selected = selects_one_alone(work.program, half->segment()->classes->self);
        if (selected) select(*half->segment());
        half->vertex->node &= crossing != Crossing::at_partner && !selected;
      });
      continue;
    }
    if (!ov_classify_eval_layers(work.program, layers)) continue;
    std::for_each(first, last, [](OvHalfSegment* half) {
      select(*half->segment());
      half->vertex->node = false;
    });
  }
  if (meeting.selected_by(work.program)) return;
  for (OvHalfSegment* half : halves) half->vertex->node = false;
}

// Judges each vertex by the layers that meet there. It needs one of `required`.
void classify_vertices(OvWorkArea& work, uint32_t required) {
  begin(work, ov_classify_load_program);
  const OvVertex* last = nullptr;
  for (OvHalfSegment* half = ov_yskip_first_inside(work); !half->end_mark;
       half = ov_yskip_next(work, half)) {
    OvVertex& vertex = *half->vertex;
    if (&vertex == last) continue;
    last = &vertex;
    const uint32_t layers = ov_classify_layers(vertex.classes);
    vertex.node &= (layers & required) && ov_classify_eval_layers(work.program, layers);
  }
}

}  // namespace

void ov_classify_lines_lines(OvWorkArea& work) {
  begin(work, ov_classify_begin);
  PlanarPoint point(work);
  ov_for_each_point(work, [&](const OvHalvesAtPoint& halves) { point.classify(halves); });
}

void ov_classify_lines_lines_nonplanar(OvWorkArea& work) {
  begin(work, ov_classify_begin);
  OvFramePinch pinch(work);
  ov_for_each_point(
      work, [&](OvHalvesAtPoint& halves) { classify_nonplanar_point(work, pinch, halves); });
}

void ov_classify_points_lines(OvWorkArea& work) {
  classify_vertices(work, ov_layer_bit(1));
}

void ov_classify_points_points(OvWorkArea& work) {
  classify_vertices(work, ~0u);
}
