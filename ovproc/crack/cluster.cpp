// Vertices are clustered along chains of nearest neighbours: from a cluster to its nearest one, on
// to that one's nearest, until two are each other's nearest. Those two merge, if every vertex of
// both then lies within the cluster tolerance of the new centre; a cluster that cannot merge any
// more becomes a vertex.

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "ovproc/crack/cluster_decision.h"
#include "ovproc/crack/cluster_field.h"
#include "ovproc/crack/cluster_gather.h"
#include "ovproc/crack/cluster_moves.h"
#include "ovproc/crack/crack.h"
#include "runtime/log.h"

namespace {

// The store's vertex count doubles as the last number given. The record is cleared before it is
// filled, so that hand_over() adds uses, classes and attributes to an empty start.
OvVertex* new_vertex(OvWorkArea& work, const OvPoint& at, int32_t serial) {
  OvVertex* vertex = ov_take<OvVertex>(work.pools, OV_POOL_VERTEX);
  *vertex = {};
  vertex->at = at;
  vertex->number = ++work.store.vertices;
  vertex->serial = serial;
  vertex->node = true;
  return vertex;
}

class Clustering {
 public:
  // Two vertices within the tolerance of one point lie at most twice the tolerance apart, so the
  // field need not search farther: 20 for a tolerance of 10.
  Clustering(OvWorkArea& work, OvClusterDecide decide)
      : work_(work),
        decide_(decide),
        keeps_serials_(work.params->current != OvKind::point &&
                       work.params->current != OvKind::area),
        field_(work, 2 * work.params->cluster_tolerance, ov_cluster_gather(work)) {}

  // Each step lengthens the chain, settles its top, or merges or pushes a pair, after which the
  // chain goes on from what is left of it. Segments follow only at the end, when every replaced
  // vertex points to its successor.
  void run() {
    while (OvCluster* cluster = field_.first()) {
      push(*cluster);
      while (!chain_.empty()) advance();
    }
    ov_cluster_move_segments(work_, moved_, keeps_serials_);
  }

  int32_t merges() const { return merges_; }
  int32_t repels() const { return repels_; }

 private:
  void advance() {
    KN_RecordPool_Count(work_.pools);
    OvCluster& top = *chain_.back();
    OvCluster* near = field_.nearest(top);
    const OvClusterDecision decision = near ? decide_(work_, top, *near) : OvClusterDecision{};
    if (decision.action != OvClusterDecision::leave) {
      // The cluster beneath had pushed top as its nearest, so finding it again makes the pair
      // mutual. Both leave the chain before they change, because a stale on_stack would keep later
      // steps from pushing the moved cluster.
      if (chain_.size() > 1 && chain_[chain_.size() - 2] == near) {
        pop();
        pop();
        carry_out(decision, top, *near);
        return;
      }
      // A partner deeper in the chain is not pushed twice, or the chain could run in a circle; top
      // is settled instead.
      if (!near->on_stack) {
        push(*near);
        return;
      }
    }
    pop();
    // This must precede settle(), which cuts the ring: a later decision that still found this
    // cluster would walk broken links.
    field_.remove(top);
    settle(top);
  }

  void push(OvCluster& cluster) {
    cluster.on_stack = true;
    chain_.push_back(&cluster);
  }

  void pop() {
    chain_.back()->on_stack = false;
    chain_.pop_back();
  }

  void carry_out(const OvClusterDecision& decision, OvCluster& top, OvCluster& near) {
    if (decision.action == OvClusterDecision::merge) {
      field_.remove(near);
      // This works because the rings are separate: a1-a2-a1 and b1-b1 become a1-b1-a2-a1.
      std::swap(top.member->cluster, near.member->cluster);  // joins the rings
      top.weight = decision.weight;
      top.rank = decision.rank;
      top.repelled = false;
      // A member is at most the old reach plus the shift of its centre away from the new one. With
      // reach 3 and shift 2 on one side, 1 and 6 on the other, the bound is 7.
      move(top, decision,
           std::max(top.reach + distance(top, decision), near.reach + distance(near, decision)));
      ++merges_;
    } else {
      OvCluster& pushed = decision.action == OvClusterDecision::repel_top ? top : near;
      move(pushed, decision, pushed.reach + distance(pushed, decision));
      pushed.repelled = true;
      ++repels_;
    }
  }

  static double distance(const OvCluster& cluster, const OvClusterDecision& to) {
    return std::hypot(cluster.x - to.x, cluster.y - to.y);
  }

  void move(OvCluster& cluster, const OvClusterDecision& to, double reach) {
    field_.remove(cluster);
    // The decision has found every member within the tolerance, so that caps the sum: a bound of 7
    // becomes 5 if the tolerance is 5.
    cluster.reach = std::min(reach, work_.params->cluster_tolerance);
    field_.put_back(cluster, to.x, to.y);
  }

  bool keeps_own_vertex(const OvVertex& member) const {
    return keeps_serials_ && member.serial != 0;
  }

  // Gives the members their vertices at the rounded centre: one for all, but members with a serial
  // keep one of their own where serials count. A vertex that is there already stays.
  void settle(const OvCluster& cluster) {
    const OvPoint at{ov_round(cluster.x), ov_round(cluster.y)};
    OvVertex* shared = shared_vertex(cluster, at);
    OvVertex* member = cluster.member;
    do {
      // The link is read first, since hand_over() reuses it to point to the replacement. A member
      // that stays is left with null.
      OvVertex* next = member->cluster;
      OvVertex* target = shared;
      if (keeps_own_vertex(*member)) {
        target = member->at == at ? member : new_vertex(work_, at, member->serial);
        target->rank = cluster.rank;
        target->weight = member->weight;
      }
      member->cluster = nullptr;
      if (target != member) hand_over(*member, *target);
      member = next;
    } while (member != cluster.member);
  }

  // Null when every member keeps its own.
  OvVertex* shared_vertex(const OvCluster& cluster, const OvPoint& at) {
    int32_t sharing = 0;
    double weight = 0;
    OvVertex* shared = nullptr;
    OvVertex* member = cluster.member;
    do {
      if (!keeps_own_vertex(*member)) {
        ++sharing;
        shared = member;
        // Lower ranks add nothing: members of rank 2 with weights 3 and 4 and one of rank 1 with
        // weight 9 give 7.
        if (member->rank == cluster.rank) weight += member->weight;
      }
      member = member->cluster;
    } while (member != cluster.member);
    if (sharing == 0) return nullptr;
    // A lone sharing member already at the centre is reused; two or more get a new vertex even if
    // one of them lies there.
    if (sharing > 1 || shared->at != at) shared = new_vertex(work_, at, 0);
    shared->rank = cluster.rank;
    shared->weight = static_cast<float>(weight);
    return shared;
  }

  void hand_over(OvVertex& member, OvVertex& target) {
    target.uses += member.uses;
    ov_classlist_merge(work_.pools, target.classes, member.classes);
    ov_vattr_list_merge(work_.pools, target.attrs, member.attrs);
    member.cluster = &target;
    moved_.push_back(&member);
  }

  OvWorkArea& work_;
  OvClusterDecide decide_;
  bool keeps_serials_;  // results with lines: vertices of different lines may share a place
  OvClusterField field_;
  std::vector<OvCluster*> chain_;
  std::vector<OvVertex*> moved_;
  int32_t merges_ = 0, repels_ = 0;
};

int32_t run_pass(OvWorkArea& work, OvClusterDecide decide) {
  if (ov_yskip_first_inside(work)->end_mark) return 0;
  Clustering clustering(work, decide);
  clustering.run();
  // The clusters' memory goes here while `clustering` still exists, so only its counters may be
  // read afterwards.
  ov_pools_release_work(work.pools);
  if (ov_logging(work)) {
    KN_Log_Print(work.log, "  MergeCount: %d\n", clustering.merges());
    KN_Log_Print(work.log, "  RepelCount: %d\n", clustering.repels());
  }
  return clustering.merges() + clustering.repels();
}

}  // namespace

int32_t ov_cluster_run(OvWorkArea& work) {
  return run_pass(work, ov_cluster_decide_merge);
}

int32_t ov_cluster_merge_repel_run(OvWorkArea& work) {
  return run_pass(work, ov_cluster_decide_repel);
}
