// A vertex that moves names its new vertex in its cluster link. Vertices that vanished segments tie
// together are linked, through each other, to the one of them with the lowest number; their
// segments follow in a second round, when all ties are known.
//
// Segments move in the order of the store, so that nothing depends on the way they were found.

#include "ovproc/crack/cluster_moves.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "ovproc/base/store_order.h"

namespace {

struct Move {
  OvStoreKey point;     // of the first half
  OvHalfSegment* half;  // first
  OvVertex* ends[2];

  bool operator<(const Move& other) const {
    return point != other.point ? point < other.point : ov_yskip_precedes(half, other.half);
  }
  bool operator==(const Move& other) const { return half == other.half; }
};

template <class PointOf>
std::vector<OvPoint> points_of(const std::vector<OvVertex*>& vertices, PointOf point_of) {
  std::vector<OvPoint> points(vertices.size());
  std::transform(vertices.begin(), vertices.end(), points.begin(), point_of);
  std::sort(points.begin(), points.end(), ov_point_before);
  points.erase(std::unique(points.begin(), points.end()), points.end());
  return points;
}

class SegmentMover {
 public:
  explicit SegmentMover(OvWorkArea& work) : work_(work) {}

  void move_all(const std::vector<OvVertex*>& vertices, bool ties_ends) {
    for (const Move& move : gather(vertices)) this->move(move, ties_ends);
    release_vacated();
  }

  // Clusters that could not merge may still come to one grid point, or to a vertex that stays
  // there. From then on they are one vertex.
  void tie_at(const std::vector<OvPoint>& points) {
    for (const OvPoint& point : points) {
      KN_RecordPool_Count(work_.pools);
      OvVertex* last = nullptr;
      OvStorePlace place = ov_store_first_from(work_.store, ov_store_key(point));
      for (; ov_index_stand(place) && place.half()->at() == point; ++place.slot) {
        OvVertex* vertex = place.half()->vertex;
        if (last && vertex != last && vertex->serial == last->serial) tie(root(vertex), root(last));
        last = vertex;
      }
    }
  }

  // Sends the segments of tied vertices to the vertex that stands for all of them.
  void move_tied() {
    for (OvVertex* vertex : tied_) {
      vertex->cluster = &root(vertex);
      vertex->cluster->uses += vertex->uses;
    }
    move_all(tied_, false);
  }

 private:
  // The new ends are fixed beforehand, for ties made on the way are no moves yet.
  std::vector<Move> gather(const std::vector<OvVertex*>& vertices) {
    const auto target = [](OvVertex* vertex) { return vertex->cluster ? vertex->cluster : vertex; };
    std::vector<Move> moves;
    for (const OvPoint& point : points_of(vertices, [](const OvVertex* v) { return v->at; })) {
      OvStorePlace place = ov_store_first_from(work_.store, ov_store_key(point));
      for (; ov_index_stand(place) && place.half()->at() == point; ++place.slot) {
        KN_RecordPool_Count(work_.pools);
        OvHalfSegment* half = place.half();
        if (!half->vertex->cluster) continue;
        if (!half->is_first()) half = half->partner();
        OvVertex *first = half->vertex, *second = half->partner()->vertex;
        moves.push_back({ov_store_key(first->at), half, {target(first), target(second)}});
      }
    }
    std::sort(moves.begin(), moves.end());
    moves.erase(std::unique(moves.begin(), moves.end()), moves.end());
    return moves;
  }

  void move(const Move& move, bool ties_ends) {
    OvTakenSegment taken = ov_store_take_segment(work_, move.half);
    for (int32_t k : {0, 1})
      if (move.ends[k] != taken.vertex[k]) leave(*taken.vertex[k]);
    if (move.ends[0]->at == move.ends[1]->at && taken.sides.kind != kPointSegment) {
      collapse(*move.ends[0], *move.ends[1], ties_ends);
    } else {
      put_back(move, taken);
    }
    ov_store_drop_taken(work_, taken);
  }

  void put_back(const Move& move, const OvTakenSegment& taken) {
    OvEnd a{.end_piece = taken.end_piece[0], .vertex = move.ends[0]};
    OvEnd b{.end_piece = taken.end_piece[1], .vertex = move.ends[1]};
    // The rings of a coverage know no sides: their segments are never turned.
    if (work_.params->code_is(OV_OP_COVERAGE_RINGS) && ov_point_before(b.vertex->at, a.vertex->at))
      std::swap(a, b);
    ov_store_put_segment(work_, a, b, taken.sides);
  }

  void collapse(OvVertex& a, OvVertex& b, bool ties_ends) {
    if (work_.params->code_is(OV_OP_LINES_LINES) && a.classes)
      ov_classlist_prune_opposed(work_.pools, *a.classes);
    drop_use(a);
    drop_use(b);
    if (ties_ends) tie(root(&a), root(&b));
  }

  // Vertices stay in memory until the move ends, so that a miscounted one is noticed.
  void leave(OvVertex& vertex) {
    if (vertex.released) KN_Abnormal_Exit(OV_CLUSTER_LINK);
    drop_use(vertex);
    if (vertex.uses > 0) return;
    vertex.released = true;
    vacated_.push_back(&vertex);
  }

  static void drop_use(OvVertex& vertex) {
    if (vertex.uses <= 0) KN_Abnormal_Exit(OV_STORE_VERTEX_USE);
    --vertex.uses;
  }

  static OvVertex& root(OvVertex* vertex) {
    while (vertex->cluster) {
      if (vertex->cluster->cluster) vertex->cluster = vertex->cluster->cluster;
      vertex = vertex->cluster;
    }
    return *vertex;
  }

  void tie(OvVertex& a, OvVertex& b) {
    if (&a == &b) return;
    OvVertex& root = a.number < b.number ? a : b;
    OvVertex& other = &root == &a ? b : a;
    if (other.rank > root.rank) {
      root.rank = other.rank;
      root.weight = other.weight;
    } else if (other.rank == root.rank) {
      root.weight += other.weight;
    }
    OvClassList* classes = join_classes(a, b);
    OvAttrList* attrs = join_attributes(a, b);
    root.classes = classes;
    root.attrs = attrs;
    if (a.serial > 0 || b.serial > 0) root.serial = std::abs(root.serial);
    other.cluster = &root;
    tied_.push_back(&other);
  }

  // These take the vertices' lists.
  OvClassList* join_classes(OvVertex& a, OvVertex& b) {
    const bool both = a.classes && b.classes;
    ov_classlist_merge(work_.pools, a.classes, b.classes);
    ov_classlist_free(work_.pools, b.classes);
    if (both && work_.params->code_is(OV_OP_LINES_LINES_NONPLANAR))
      ov_classlist_prune_opposed(work_.pools, *a.classes);
    return std::exchange(a.classes, nullptr);
  }

  // Of two vertices with values one with a positive serial counts alone, unless the run joins lines
  // and points.
  OvAttrList* join_attributes(OvVertex& a, OvVertex& b) {
    if (a.attrs && b.attrs && !work_.params->keeps_upright_lines) {
      if (b.serial > 0) {
        ov_vattr_list_free(work_.pools, a.attrs);
      } else if (a.serial > 0) {
        ov_vattr_list_free(work_.pools, b.attrs);
      }
    }
    ov_vattr_list_merge(work_.pools, a.attrs, b.attrs);
    return std::exchange(a.attrs, nullptr);
  }

  void release_vacated() {
    for (OvVertex* vertex : vacated_) {
      ov_classlist_free(work_.pools, vertex->classes);
      ov_vattr_list_free(work_.pools, vertex->attrs);
      ov_give_back(work_.pools, OV_POOL_VERTEX, vertex);
    }
    vacated_.clear();
  }

  OvWorkArea& work_;
  std::vector<OvVertex*> vacated_;
  std::vector<OvVertex*> tied_;
};

}  // namespace

void ov_cluster_move_segments(OvWorkArea& work, const std::vector<OvVertex*>& vertices,
                              bool ties_ends) {
  const std::vector<OvPoint> reached =
      points_of(vertices, [](const OvVertex* vertex) { return vertex->cluster->at; });
  SegmentMover mover(work);
  mover.move_all(vertices, ties_ends);
  mover.tie_at(reached);
  mover.move_tied();
}
