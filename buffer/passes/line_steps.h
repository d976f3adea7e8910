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

// What a vertex of an outline gets where several of the line's meet.
constexpr KN_VertexMethods kLeastValues{KN_ADJUST_MINIMUM, KN_ADJUST_MINIMUM, KN_ADJUST_MINIMUM};

struct KN_LineOutline {
  KN_KeptShape shape;
  int32_t tags[2] = {};  // of a one-sided one: its first and last vertex along the line, from 1
  int64_t line = 0;      // whose it is, in a pile
  OvBufferLineResult drawn = {};
};

// How the stretches of one line are outlined.
struct KN_LineOutlining {
  KN_BufferValues values;
  bool no_clean;        // loops stay in
  KN_PointTable* ends;  // how many lines meet at its ends; null when they were not connected
};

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
  by_parts,  // as the operation's parts say, and KN_STATUS_EMPTY_BUFFER for an empty shape
};

struct KN_OutlineDissolve {
  KN_Setup setup;
  double tolerance;
  bool overloads;  // the grid, in a second run after OV_CRACK_OVERFLOW
  KN_BufferPieces pieces;
};

// Of a group in a pile (outline_pile.h). It draws nothing together: that is left to the last
// dissolve of the buffer.
constexpr KN_OutlineDissolve KN_Group_Dissolve(double tolerance) {
  return {KN_Setup::Buffer_Group_Dissolve, tolerance, false, KN_BufferPieces::polygons};
}

// What the outlines run around. When the dissolve fails with OV_FACE_SIDES it is found face by
// face.
KN_KeptShapes KN_Buffer_Dissolve_Outlines(const KN_BufferOperation& op, KN_Context& context,
                                          std::span<KN_LineOutline> outlines,
                                          const KN_OutlineDissolve& how);

// The union of areas. Without a tolerance it draws nothing together.
KN_KeptShapes KN_Buffer_Dissolve_Group(const KN_BufferOperation& op, KN_Context& context,
                                       KN_KeptShapes& group, KN_BufferPieces pieces,
                                       double tolerance = 0);
