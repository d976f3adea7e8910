#pragma once

// What the passes share out to parallel tracks: the stretches of one feature, or any other pieces
// of work. A track takes the next piece until none is left or a track has failed. Tracks ask the
// host for nothing but whether to go on.

#include "buffer/passes/steps.h"
#include "request/kept_shape.h"

// Gives the operation tracks if the user's settings or the context ask for them, as many as
// `for_cores` says, and keeps their logs open.
class KN_BufferTrackChoice {
 public:
  KN_BufferTrackChoice(KN_BufferOperation& op, int32_t (*for_cores)(int32_t cores));
  ~KN_BufferTrackChoice();
  KN_BufferTrackChoice(const KN_BufferTrackChoice&) = delete;
  KN_BufferTrackChoice& operator=(const KN_BufferTrackChoice&) = delete;

 private:
  int32_t logs_ = 0;
};

// Calls work(context, number) once for every number below `count`. With tracks these share them,
// each with a context of its own, and stop when one has failed; else all is done in the operation's
// context. Throws the status of the first track that failed.
void KN_Buffer_Share_Work(KN_BufferOperation& op, std::size_t count,
                          const std::function<void(KN_Context& context, std::size_t number)>& work);

// A track counts the arcs of each piece of work from here down.
constexpr int32_t kFirstArcOfTrack = INT32_MIN / 2;

// Gives the arcs of a finished piece the next numbers of the operation. `last` is where the track's
// counter stands. Called in the order of the pieces, whichever track was first with them.
void KN_Buffer_Number_Arcs(KN_BufferOperation& op, KN_KeptShapes& shapes, int32_t last);

// Adds the outline of a stretch of the feature to the outline image. Both images are the track's.
using KN_DrawStretch = std::function<void(int32_t track, const KN_Stretch& stretch,
                                          KN_WorkImage& feature, KN_WorkImage& outlines)>;

// A stretch with a polygon that does not pass is drawn once more, and then taken as it comes.
struct KN_BandCheck {
  std::function<bool(int32_t track, const KN_Feature& polygon)> passes;
  KN_DrawStretch draw_again;
};

// Draws and dissolves every stretch, on op.tracks tracks: one at least, and no more than stretches.
// The polygons reach the sink in the order of the stretches, whichever track made them, and only
// when all have succeeded. Throws the status of the first track that failed.
void KN_BufferTracks_Run(KN_BufferOperation& op, const KN_Feature& feature, KN_FTYPE kind,
                         const KN_StretchTable& stretches, double tolerance,
                         const KN_DrawStretch& draw, const KN_BufferSink& sink,
                         const KN_BandCheck* check = nullptr);
