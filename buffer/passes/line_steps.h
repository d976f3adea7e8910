#pragma once

// The steps of which the passes over lines are made:
//
//   line --draw a stretch--> outlines --dissolve--> polygons --split--> --dissolve--> buffers
//
// What passes from step to step lies in memory, and every step makes the images that it needs. One
// that fails therefore leaves nothing behind. They run in the given context, which may be a
// track's, and ask the host for nothing but whether to go on. Failures are thrown.

#include "buffer/passes/tracks.h"
#include "runtime/keyed_tables.h"

using KN_KeptShapes = std::vector<KN_KeptShape>;

// What a vertex of an outline gets where several of the line's meet.
constexpr KN_VertexMethods kLeastValues{KN_ADJUST_MINIMUM, KN_ADJUST_MINIMUM, KN_ADJUST_MINIMUM};

struct KN_LineOutline {
  KN_KeptShape shape;
  int32_t tags[2];  // of a one-sided one: its first and last vertex along the line, from 1
};

// How the stretches of one line are outlined.
struct KN_LineOutlining {
  KN_BufferValues values;
  bool no_clean;        // loops stay in
  KN_PointTable* ends;  // how many lines meet at its ends; null when they were not connected
};

// The context of the image learns what the split must know of the outline.
KN_LineOutline KN_Buffer_Draw_Line_Stretch(const KN_BufferOperation& op,
                                           const KN_LineOutlining& how, const KN_Stretch& stretch,
                                           KN_WorkImage& line);

// Adds an outline to an image of areas, with its tags.
void KN_Buffer_Stage_Outline(const KN_BufferOperation& op, KN_WorkImage& image,
                             KN_LineOutline& outline);

// Whether the lines of a finished image, whose slot is current, cross or touch themselves.
bool KN_Overlay_Check_Single_Input(KN_ClassImage& image);

// What a dissolve gives.
enum class KN_BufferPieces {
  polygons,  // each by itself
  whole,     // all in one shape, or nothing
  by_parts,  // as the operation's parts say, and 220 when the one shape would be empty
};

struct KN_OutlineDissolve {
  KN_Setup setup;
  bool overloads;  // the grid, in a second run after 285
  KN_BufferPieces pieces;
};

// What the outlines run around. When the dissolve fails with 109 it is found face by face.
KN_KeptShapes KN_Buffer_Dissolve_Outlines(const KN_BufferOperation& op, KN_Context& context,
                                          std::span<KN_LineOutline> outlines,
                                          const KN_OutlineDissolve& how);

// The union of areas.
KN_KeptShapes KN_Buffer_Dissolve_Group(const KN_BufferOperation& op, KN_Context& context,
                                       KN_KeptShapes& group, KN_Setup setup,
                                       KN_BufferPieces pieces);

// The work of the red pass that waits for a dissolve, in the operation's context. Outlines are
// dissolved into a group of polygons when they are many; tracks add to the group themselves. After
// a failure the pile can only be dropped.
class KN_OutlinePile {
 public:
  KN_OutlinePile(const KN_BufferOperation& op, int32_t most_outlines)
      : op_(op), most_outlines_(most_outlines) {}

  void add(KN_LineOutline outline);
  void add(KN_KeptShape polygon);

  // Whether the group is as large as one run should be.
  bool full() const;

  // The union of all that was added.
  KN_KeptShapes finish(KN_BufferPieces pieces);

 private:
  KN_KeptShapes dissolve_outlines(KN_BufferPieces pieces);
  void move_outlines_to_group();

  const KN_BufferOperation& op_;
  const int32_t most_outlines_;
  std::vector<KN_LineOutline> outlines_;
  KN_KeptShapes group_;
  int64_t outline_segments_ = 0, group_segments_ = 0, group_rings_ = 0;
};
