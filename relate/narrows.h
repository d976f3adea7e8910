#pragma once

// Where lines and areas come close to themselves. In such narrows a run may merge their edges,
// parts of them may vanish, and what crosses one edge may lie on another.

#include <vector>

#include "relate/close_edges.h"

struct KN_Narrows {
  bool are_known = false;
  bool is_firm = false;         // a run surely keeps some of the area, or each part of the line
  bool has_firm_parts = false;  // it keeps each part
  int32_t first = 0, last = 0;  // in the list that the search keeps of all narrows
};

class KN_NarrowSearch {
 public:
  KN_NarrowSearch(double margin, int32_t features)
      : margin_(margin), found_(features), close_(margin) {}

  // Of a feature by its place. It is looked through when it is first asked for.
  const KN_Narrows& of(int32_t place, const KN_Outline& outline) {
    KN_Narrows& narrows = found_[place];
    if (!narrows.are_known) narrows = look_through(outline);
    return narrows;
  }

  bool meet(const KN_Narrows& narrows, const KN_Mbr& ground) const;

 private:
  enum class Part { firm, loose, wrong };

  KN_Narrows look_through(const KN_Outline& outline);
  bool find_narrows(const KN_Outline& outline);
  void add_tip(const KN_Edge& edge, const KN_Edge& next);
  Part judge_ring(const KN_Outline& area, const KN_OutlinePart& ring,
                  const KN_Narrows& narrows) const;
  Part judge_line(const KN_Outline& line, const KN_OutlinePart& part) const;

  double margin_;
  std::vector<KN_Narrows> found_;
  KN_CloseEdges close_;
  std::vector<KN_Mbr> boxes_;     // of all narrows
  std::vector<int32_t> touched_;  // the edges at those of the outline at hand
};
