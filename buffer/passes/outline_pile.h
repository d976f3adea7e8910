#pragma once

// Outlines that wait to be dissolved. They cross each other so often that the time of one run over
// all would grow with the square of their number, so each run gets a few neighbours. What these
// runs leave is merged further (tiling/merge.h): at once for a buffer that is finished by itself,
// and with those of all features for a planar one.

#include "buffer/passes/line_steps.h"

class KN_OutlinePile {
 public:
  void add(KN_LineOutline outline);
  bool empty() const { return outlines_.empty(); }

  // Whether memory should hold no more of them.
  bool full() const;

  // Whether one run does for all.
  bool is_small() const;

  // Takes all out, in the order in which they came.
  std::vector<KN_LineOutline> take();

  // Takes all out, in groups of neighbours.
  std::vector<std::vector<KN_LineOutline>> take_groups();

 private:
  std::vector<KN_LineOutline> outlines_;
  int64_t segments_ = 0;
};

// Empties a pile. The polygons cover what its outlines run around, but may still overlap.
KN_KeptShapes KN_Buffer_Merge_Pile(const KN_BufferOperation& op, KN_Context& context,
                                   KN_OutlinePile& pile, double tolerance);

// The same into an image of areas, where a small pile comes as it is.
void KN_Buffer_Stage_Pile(const KN_BufferOperation& op, KN_OutlinePile& pile, double tolerance,
                          KN_WorkImage& image);

// Whether very many areas lie over each other.
bool KN_Buffer_Is_Heap(KN_KeptShapes& areas);

// Areas that are to be dissolved into one buffer. Where very many of them lie in a heap they come
// back merged, which covers the same.
KN_KeptShapes KN_Buffer_Merge_Heap(const KN_BufferOperation& op, KN_Context& context,
                                   KN_KeptShapes areas);
