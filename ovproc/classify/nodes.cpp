// Lines with lines, and points with lines or points. There are no sides here: the program sees the
// layers that run along a segment or meet at a vertex. A vertex stays a node when it is a point of
// the result.

#include <algorithm>

#include "ovproc/classify/classifiers.h"
#include "ovproc/classify/evaluate.h"
#include "ovproc/classify/points.h"
#include "ovproc/classify/selection.h"

namespace {

void select(OvSegmentRecord& segment) {
  segment.selected_left = segment.selected_right = true;
}

// Loads a program that is asked about layers only.
int32_t begin(OvWorkArea& work, int32_t (*load)(OvWorkArea&)) {
  const int32_t status = load(work);
  return status ? status : ov_classify_check_for_points(work.program);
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

// Inside a line, the features of the vertex are those of a segment there.
class PlanarPoint {
 public:
  explicit PlanarPoint(const OvWorkArea& work)
      : program_(work.program), tiled_(work.params->tiled_run) {}

  void classify(const OvHalvesAtPoint& halves) {
    OvVertex& vertex = *halves.front()->vertex;
    collect_features(vertex.classes, at_vertex_);
    if (tiled_) {
      std::erase_if(at_vertex_, [](OvClassKey key) { return ov_key_layer(key) == kTileLayer; });
    }
    bool inside_line = false;
    for (OvHalfSegment* half : halves) {
      const OvClassList* self = half->segment->classes->self;
      if (ov_classify_eval_layers(program_, ov_classify_layers(self))) select(*half->segment);
      collect_features(self, along_segment_);
      inside_line |= along_segment_ == at_vertex_;
    }
    Meeting meeting;
    meeting.add(vertex.classes);
    vertex.node &= !inside_line && meeting.selected_by(program_);
  }

 private:
  const OvStatement* program_;
  bool tiled_;
  std::vector<OvClassKey> at_vertex_, along_segment_;
};

// Each line has vertices of its own here. Segments that lie on each other are judged together.
void classify_nonplanar_point(const OvWorkArea& work, OvHalvesAtPoint& halves) {
  const bool tiled = work.params->tiled_run;
  std::ranges::sort(halves, [](const OvHalfSegment* a, const OvHalfSegment* b) {
    return ov_point_before(a->partner->at(), b->partner->at());
  });
  Meeting meeting;
  if (tiled) meeting.add(kTileFrameKey);
  for (auto first = halves.begin(), last = first; first != halves.end(); first = last) {
    uint32_t layers = tiled ? ov_layer_bit(kTileLayer) : 0;
    for (; last != halves.end() && (*last)->partner->at() == (*first)->partner->at(); ++last) {
      layers |= ov_classify_layers((*last)->segment->classes->self);
      meeting.add((*last)->vertex->classes);
    }
    if (!ov_classify_eval_layers(work.program, layers)) continue;
    std::for_each(first, last, [](OvHalfSegment* half) {
      select(*half->segment);
      half->vertex->node = false;
    });
  }
  if (meeting.selected_by(work.program)) return;
  for (OvHalfSegment* half : halves) half->vertex->node = false;
}

// Judges each vertex by the layers that meet there. It needs one of `required`.
int32_t classify_vertices(OvWorkArea& work, uint32_t required) {
  if (const int32_t status = begin(work, ov_classify_load_program)) return status;
  const OvVertex* last = nullptr;
  for (OvHalfSegment* half = ov_yskip_first_inside(work); !half->end_mark;
       half = ov_yskip_next(work, half)) {
    OvVertex& vertex = *half->vertex;
    if (&vertex == last) continue;
    last = &vertex;
    const uint32_t layers = ov_classify_layers(vertex.classes);
    vertex.node &= (layers & required) && ov_classify_eval_layers(work.program, layers);
  }
  return 0;
}

}  // namespace

int32_t ov_classify_lines_lines(OvWorkArea& work) {
  if (const int32_t status = begin(work, ov_classify_begin)) return status;
  PlanarPoint point(work);
  ov_for_each_point(work, [&](const OvHalvesAtPoint& halves) { point.classify(halves); });
  return 0;
}

int32_t ov_classify_lines_lines_nonplanar(OvWorkArea& work) {
  if (const int32_t status = begin(work, ov_classify_begin)) return status;
  ov_for_each_point(work, [&](OvHalvesAtPoint& halves) { classify_nonplanar_point(work, halves); });
  return 0;
}

int32_t ov_classify_points_lines(OvWorkArea& work) {
  return classify_vertices(work, ov_layer_bit(1));
}

int32_t ov_classify_points_points(OvWorkArea& work) {
  return classify_vertices(work, ~0u);
}
