#pragma once

// The lines or areas of a relate's input as its runs read them, side by side in memory, so that two
// of them can be compared without a run.

#include <algorithm>
#include <span>
#include <vector>

#include "host/mbr.h"
#include "host/shape_measures.h"
#include "relate/input.h"

inline KN_Mbr KN_Mbr_Around(const KN_ShapeVertex& a, const KN_ShapeVertex& b) {
  return {std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x), std::max(a.y, b.y)};
}
inline KN_Mbr KN_Mbr_Around(const KN_ShapeVertex& at) {
  return {at.x, at.y, at.x, at.y};
}

struct KN_Edge {
  KN_ShapeVertex from, to;
  int32_t number;  // that of its first vertex

  double dx() const { return to.x - from.x; }
  double dy() const { return to.y - from.y; }
  double length() const;
  KN_Mbr box() const { return KN_Mbr_Around(from, to); }

  // The distance from its line times its length, above 0 for what lies on its left.
  double side_of(const KN_ShapeVertex& at) const {
    return dx() * (at.y - from.y) - dy() * (at.x - from.x);
  }
  bool comes_near(const KN_ShapeVertex& at, double distance) const;
};

// A part of a line or a ring, by the numbers of its first and last vertex.
struct KN_OutlinePart {
  int32_t first, last;
};

// A stretch of a part, again by its vertices. Most parts are one chain; what lies far from a chain
// of a large one is passed over with it.
struct KN_Chain {
  KN_Mbr box;
  int32_t first, last;
};

// One line or area. Edges without length are left out, and so are the parts of a line that have
// none; these still widen its box.
struct KN_Outline {
  bool is_area;
  bool lacks_parts;  // that had no length
  KN_Mbr box;
  std::span<const KN_OutlinePart> parts;
  std::span<const KN_Chain> chains;
  const KN_ShapeVertex* vertices;  // by number

  KN_Edge edge(int32_t number) const { return {vertices[number], vertices[number + 1], number}; }
  bool comes_near(const KN_ShapeVertex& at, double distance) const;

  // How often the rings of an area run around a point: against the clock counts up, with it down.
  // For a point on an edge, which is then left out, it is the number on the edge's eastern side, or
  // on the northern side of a level one.
  int32_t turns_around(const KN_ShapeVertex& at, int32_t without_edge = -1) const;
};

class KN_Outlines {
 public:
  // Throws what reading channel records does.
  explicit KN_Outlines(const KN_RelateInput& input);

  // Features count from 0 here.
  KN_Outline operator[](int32_t feature) const;

  // Whether all vertices do. What is no number does not.
  bool lie_in(const KN_Mbr& box) const;

 private:
  struct Feature {
    KN_Mbr box = KN_EMPTY_MBR;
    int32_t parts_end = 0, chains_end = 0;
    bool lacks_parts = false;
  };

  void read_part(const KN_ImageTable& table, int32_t record, Feature& feature);
  void add_chains(const KN_OutlinePart& part, Feature& feature);
  void read_parts_without_length(const KN_RelateInput& lines);

  bool of_areas_;
  std::vector<KN_ShapeVertex> vertices_;
  std::vector<KN_OutlinePart> parts_;
  std::vector<KN_Chain> chains_;
  std::vector<Feature> features_;
};
