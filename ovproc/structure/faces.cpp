// Finds the faces between the selected segments. How their rings go on at a vertex follows from the
// order of the segments there; a sweep through the store tells which rings belong to one face, and
// when the face is closed.
//
// What lies between two neighbours of the sweep is a strip. At a vertex the strips below it end and
// others begin above it. A vertex from which no segment leads down cuts a strip in two; one from
// which none leads up lets the strips beside it grow together. A face is closed when the last of
// its strips ends, and the segment right of that strip is where its outer ring starts.
//
// In a planar store the segments that end at a vertex lie side by side in the sweep, and those that
// begin there take their places. So only vertices from which more segments lead up than down cost a
// search.

#include "ovproc/structure/faces.h"

#include <algorithm>
#include <utility>

#include "ovproc/base/sweep_list.h"
#include "ovproc/classify/points.h"

// A ring of the face runs up along the strip's left segments and down along its right ones. While
// the strip is open, `up` is followed by `down`.
struct OvStrip {
  struct Side {
    Side* next;            // on the same ring
    OvHalfSegment* start;  // of the ring, if it is entered here
    OvStrip* strip;
    bool passed;
  };
  Side up, down;
  OvStrip* parent;  // in the tree of the face's strips; the root is its own
  int32_t open;     // of the face's strips, at the root
};

namespace {

constexpr int32_t kMostStrips = 134217727;

OvStrip& face_of(OvStrip& strip) {
  OvStrip* at = &strip;
  while (at->parent != at) at = at->parent = at->parent->parent;
  return *at;
}

// The face of a strip grows by another strip's face, while some of their open strips end.
void unite(OvStrip& strip, OvStrip& other, int32_t ended) {
  OvStrip& root = face_of(strip);
  OvStrip& joined = face_of(other);
  if (&root != &joined) {
    joined.parent = &root;
    root.open += joined.open;
  }
  root.open -= ended;
}

bool is_selected_beside(const OvHalfSegment& half) {
  const OvSegmentRecord& segment = *half.segment();
  return half.is_first() ? segment.selected_right : segment.selected_left;
}

int32_t& polygon_beside(const OvHalfSegment& half) {
  OvArc& arc = *half.segment()->arc;
  return half.is_first() ? arc.right_polygon : arc.left_polygon;
}

OvStrip& strip_right_of(const OvHalfSegment& half) {
  return *half.segment()->arc->strip;
}

// Ends the run where the segments at a vertex do not lie side by side: the strips between them
// would come apart. A host may say of data that are not planar that they are.
void check_neighbours(const std::vector<OvHalfSegment*>& halves) {
  for (std::size_t i = 1; i < halves.size(); ++i)
    if (ov_sweep_right(halves[i - 1]->segment()->sweep) != halves[i]->segment()->sweep)
      KN_Abnormal_Exit(OV_STORE_CONTRADICTION);
}

class FaceBuilder {
 public:
  FaceBuilder(OvWorkArea& work, OvNodeSink node)
      : work_(work),
        node_(node),
        outside_(ov_outside_is_polygon(*work.params)),
        last_polygon_(outside_),
        sweep_(ov_sweep_new_list(work)) {
    work.pools[OV_POOL_FACE].record_size = sizeof(OvStrip);
  }
  ~FaceBuilder() {
    ov_sweep_free_list(work_, sweep_);
    KN_RecordPool_Release(work_.pools[OV_POOL_FACE]);
  }
  FaceBuilder(const FaceBuilder&) = delete;
  FaceBuilder& operator=(const FaceBuilder&) = delete;

  void run();

 private:
  void pass_vertex(OvHalvesAtPoint& halves);
  void number_node(const OvHalvesAtPoint& halves);
  void link_rings(const OvHalvesAtPoint& halves);
  void give_arc(OvHalfSegment& half, int32_t left_polygon, int32_t right_polygon);

  void go_on();
  void cut_strip();
  void replace_in_sweep();
  void begin_between();
  OvStrip& begin_strip(OvHalfSegment& left, OvHalfSegment& right);
  void end_strip(OvStrip& strip);

  void close_face(OvStrip& last);
  void take_rings(OvStrip::Side& first);
  bool label_rings(int32_t polygon);

  OvWorkArea& work_;
  const OvNodeSink node_;
  const int32_t outside_;  // the number of what belongs to no polygon
  int32_t last_polygon_;
  int32_t strips_ = 0;
  OvSweepNode* const sweep_;

  // At the vertex at hand, from left to right.
  std::vector<OvHalfSegment*> ending_, beginning_;

  // Of the face at hand.
  std::vector<OvHalfSegment*> starts_;
  std::vector<OvStrip::Side*> waiting_;
  std::vector<OvStrip*> passed_;
};

void FaceBuilder::run() {
  OvPolygons& polygons = work_.polygons;
  polygons.rings.clear();
  polygons.outside.clear();
  polygons.count = 0;
  polygons.voids = 1 - outside_;

  OvHalfSegment* left = ov_yskip_first(work_);
  OvHalfSegment* right = ov_yskip_next(work_, left);
  give_arc(*left, 0, outside_);
  give_arc(*right, outside_, 0);
  ov_sweep_insert(work_, sweep_, left);
  ov_sweep_insert(work_, sweep_, right);
  begin_strip(*left, *right);

  ov_for_each_point(work_, [this](OvHalvesAtPoint& halves) { pass_vertex(halves); });

  // What stays open is the outside. Its first ring is the frame.
  take_rings(strip_right_of(*left).down);
  for (std::size_t i = 1; i < starts_.size(); ++i)
    if (is_selected_beside(*starts_[i])) polygons.outside.push_back({starts_[i], 1});
}

void FaceBuilder::pass_vertex(OvHalvesAtPoint& halves) {
  ending_.clear();
  beginning_.clear();
  for (OvHalfSegment* half : halves) {
    if (half->segment()->sweep) {
      ending_.push_back(half);
    } else if (half->is_first() && ov_bounds_faces(*half)) {
      beginning_.push_back(half);
    }
  }
  halves.assign(ending_.begin(), ending_.end());
  halves.insert(halves.end(), beginning_.rbegin(), beginning_.rend());
  if (halves.empty()) return;

  number_node(halves);
  for (OvHalfSegment* half : beginning_) give_arc(*half, outside_, outside_);
  link_rings(halves);
  if (!ending_.empty()) return go_on();
  cut_strip();
}

// A vertex is a node where three segments meet, or where the input has a point.
void FaceBuilder::number_node(const OvHalvesAtPoint& halves) {
  OvVertex& vertex = *halves.front()->vertex;
  if (vertex.number <= 0) return;
  if (halves.size() < 3) {
    if (!vertex.classes || vertex.classes->empty()) return;
    const OvClassEntry& entry = *vertex.classes->first;
    const OvParamBlock& params = *work_.params;
    const bool lone_point = !entry.next && params.code_is(OV_OP_LABEL_COVERAGE) &&
                            params.layers[ov_key_layer(entry.key) - 1].type == OvKind::point;
    if (lone_point) return;
  }
  const int32_t number = ++work_.numbers.nodes;
  vertex.number = -number;
  if (node_) node_(work_, number, vertex);
}

// The halves come in the order in which they surround the vertex. The ring that arrives along one
// of them leaves along the next.
void FaceBuilder::link_rings(const OvHalvesAtPoint& halves) {
  const OvHalfSegment* arriving = halves.back()->partner();
  for (OvHalfSegment* leaving : halves) {
    arriving->segment()->arc->next[arriving->half - 1] = leaving;
    arriving = leaving->partner();
  }
}

void FaceBuilder::give_arc(OvHalfSegment& half, int32_t left_polygon, int32_t right_polygon) {
  OvArc*& arc = half.segment()->arc;
  if (!arc) arc = ov_take<OvArc>(work_.pools, OV_POOL_ARC);
  *arc = {};
  arc->left_polygon = left_polygon;
  arc->right_polygon = right_polygon;
}

// Segments end here, and others may begin.
void FaceBuilder::go_on() {
  check_neighbours(ending_);
  OvHalfSegment& left = *ov_sweep_left(ending_.front()->segment()->sweep)->half;
  OvHalfSegment& right = *ov_sweep_right(ending_.back()->segment()->sweep)->half;
  OvStrip& on_left = strip_right_of(left);
  OvStrip& on_right = strip_right_of(*ending_.back());
  for (std::size_t i = 1; i < ending_.size(); ++i) end_strip(strip_right_of(*ending_[i - 1]));
  replace_in_sweep();

  if (!beginning_.empty()) {
    on_left.down.start = beginning_.front()->partner();
    beginning_.back()->segment()->arc->strip = &on_right;
    begin_between();
    return;
  }
  OvStrip& joined = begin_strip(left, right);
  on_left.up.next = &joined.up;
  on_right.up.next = &on_left.down;
  joined.down.next = &on_right.down;
  unite(joined, on_left, 0);
  unite(joined, on_right, 2);
}

// Segments begin inside a face.
void FaceBuilder::cut_strip() {
  replace_in_sweep();
  OvHalfSegment& left = *ov_sweep_left(beginning_.front()->segment()->sweep)->half;
  OvHalfSegment& right = *ov_sweep_right(beginning_.back()->segment()->sweep)->half;
  OvStrip& cut = strip_right_of(left);
  OvStrip& on_left = begin_strip(left, *beginning_.front());
  begin_between();
  OvStrip& on_right = begin_strip(*beginning_.back(), right);
  cut.up.next = &on_left.up;
  on_left.down.next = &on_right.up;
  on_right.down.next = &cut.down;
  unite(cut, on_left, 0);
  unite(cut, on_right, 1);
}

void FaceBuilder::replace_in_sweep() {
  const std::size_t replaced = std::min(ending_.size(), beginning_.size());
  for (std::size_t i = 0; i < ending_.size(); ++i) {
    OvSweepNode* node = std::exchange(ending_[i]->segment()->sweep, nullptr);
    if (i < replaced) {
      ov_sweep_replace(node, beginning_[i]);
      beginning_[i]->segment()->sweep = node;
    } else {
      ov_sweep_remove(work_, node);
    }
  }
  for (std::size_t i = replaced; i < beginning_.size(); ++i) {
    OvSweepNode* left = i > 0 ? beginning_[i - 1]->segment()->sweep : nullptr;
    beginning_[i]->segment()->sweep = ov_sweep_insert(work_, sweep_, beginning_[i], left);
  }
  check_neighbours(beginning_);
}

void FaceBuilder::begin_between() {
  for (std::size_t i = 1; i < beginning_.size(); ++i)
    begin_strip(*beginning_[i - 1], *beginning_[i]);
}

// Between the first halves of two segments.
OvStrip& FaceBuilder::begin_strip(OvHalfSegment& left, OvHalfSegment& right) {
  if (++strips_ > kMostStrips) ov_end_at_limit(work_.pools, OV_TOO_MANY_FACES);
  OvStrip* strip = ov_take<OvStrip>(work_.pools, OV_POOL_FACE);
  *strip = {.up = {&strip->down, &left, strip, false},
            .down = {&strip->up, right.partner(), strip, false},
            .parent = strip,
            .open = 1};
  left.segment()->arc->strip = strip;
  return *strip;
}

void FaceBuilder::end_strip(OvStrip& strip) {
  if (--face_of(strip).open == 0) close_face(strip);
}

void FaceBuilder::close_face(OvStrip& last) {
  take_rings(last.down);
  OvPolygons& polygons = work_.polygons;
  if (!label_rings(last_polygon_ + 1)) {
    ++polygons.voids;
    return;
  }
  ++polygons.count;
  ++last_polygon_;
  for (OvHalfSegment* start : starts_) polygons.rings.push_back({start, last_polygon_});
}

// Finds the rings of a face, the one at hand first, and gives the face's strips back. The others
// are found across the strips; the strip passed last leads to the next ring.
void FaceBuilder::take_rings(OvStrip::Side& first) {
  starts_.clear();
  passed_.clear();
  waiting_.push_back(&first);
  while (!waiting_.empty()) {
    OvStrip::Side* const ring = waiting_.back();
    waiting_.pop_back();
    if (ring->passed) continue;
    starts_.push_back(ring->start);
    OvStrip::Side* side = ring;
    do {
      OvStrip& strip = *side->strip;
      OvStrip::Side& other = side == &strip.up ? strip.down : strip.up;
      side->passed = true;
      if (other.passed) {
        passed_.push_back(&strip);
      } else {
        waiting_.push_back(&other);
      }
      side = side->next;
    } while (side != ring);
  }
  for (OvStrip* strip : passed_) ov_give_back(work_.pools, OV_POOL_FACE, strip);
}

bool FaceBuilder::label_rings(int32_t polygon) {
  const bool selected = is_selected_beside(*starts_.front());
  for (OvHalfSegment* const start : starts_) {
    OvHalfSegment* half = start;
    do {
      if (is_selected_beside(*half) != selected) throw OV_FACE_SIDES;
      if (selected) polygon_beside(*half) = polygon;
      half = ov_ring_next(half);
    } while (half != start);
  }
  return selected;
}

}  // namespace

void ov_structure_build_polygons(OvWorkArea& work, OvNodeSink node) {
  FaceBuilder(work, node).run();
}
