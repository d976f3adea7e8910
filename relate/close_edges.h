#pragma once

// Edges that come close to each other, and how they then lie.

#include <vector>

#include "relate/outlines.h"

enum class KN_Meeting {
  apart,     // further than the margin
  crossing,  // and each has its ends further than that from the other's line
  near,
};

KN_Meeting KN_Edges_Meet(const KN_Edge& a, const KN_Edge& b, double margin);

// Around the stretch of one edge that lies no further from the other than the margin.
KN_Mbr KN_Edges_Common_Ground(const KN_Edge& a, const KN_Edge& b, double margin);

class KN_CloseEdges {
 public:
  explicit KN_CloseEdges(double margin) : margin_(margin) {}

  // Gives visit(one, other) an edge of each outline whose boxes are no further apart than the
  // margin, until it answers false.
  template <class Visit>
  void between(const KN_Outline& a, const KN_Outline& b, Visit visit) {
    const KN_Mbr ground = common(a.box, b.box);
    effort_ += std::ssize(a.chains) + std::ssize(b.chains);
    for (const KN_Chain& one : a.chains) {
      if (!KN_Mbr_Meets(one.box, ground)) continue;
      for (const KN_Chain& other : b.chains)
        if (!between(a, one, b, other, visit)) return;
    }
  }

  // The same for two edges of one outline, in their order.
  template <class Visit>
  void within(const KN_Outline& outline, Visit visit) {
    const auto in_order = [&](const KN_Edge& one, const KN_Edge& other) {
      return one.number >= other.number || visit(one, other);
    };
    for (auto one = outline.chains.begin(); one != outline.chains.end(); ++one)
      for (auto other = one; other != outline.chains.end(); ++other)
        if (!between(outline, *one, outline, *other, in_order)) return;
  }

  // How many boxes it has looked at.
  int64_t effort() const { return effort_; }

 private:
  KN_Mbr common(const KN_Mbr& a, const KN_Mbr& b) const {
    return KN_Mbr_Intersection(KN_Mbr_Widened(a, margin_), KN_Mbr_Widened(b, margin_));
  }

  template <class Visit>
  bool between(const KN_Outline& a, const KN_Chain& of_a, const KN_Outline& b, const KN_Chain& of_b,
               Visit& visit) {
    const KN_Mbr ground = common(of_a.box, of_b.box);
    if (KN_Mbr_Is_Empty(ground)) return true;
    others_.clear();
    for (int32_t i = of_b.first; i < of_b.last; ++i)
      if (const KN_Edge edge = b.edge(i); KN_Mbr_Meets(edge.box(), ground)) others_.push_back(edge);
    effort_ += of_a.last - of_a.first + of_b.last - of_b.first;
    for (int32_t i = of_a.first; i < of_a.last; ++i) {
      const KN_Edge edge = a.edge(i);
      if (!KN_Mbr_Meets(edge.box(), ground)) continue;
      const KN_Mbr near = KN_Mbr_Widened(edge.box(), margin_);
      effort_ += std::ssize(others_);
      for (const KN_Edge& other : others_)
        if (KN_Mbr_Meets(near, other.box()) && !visit(edge, other)) return false;
    }
    return true;
  }

  double margin_;
  int64_t effort_ = 0;
  std::vector<KN_Edge> others_;
};
