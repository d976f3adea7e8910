#pragma once

// The steps of which every pass over a feature is made:
//
//   feature image   --draw a stretch-->   outline image   --dissolve-->   group image
//   group image     --dissolve, or overlay with the feature-->   the operation's buffers
//
// Rows never enter the images. A buffer that keeps its row is finished while its feature is at
// hand.

#include "buffer/frame.h"
#include "buffer/stretches.h"

// An image with one table, and the slot of the context that holds it: the first that is free when
// the image is first used, which throws KN_STATUS_CHANNEL_OPEN and KN_STATUS_NO_IMAGE_MEMORY. A run
// over the image leaves its results there too, so renewing frees both.
class KN_WorkImage {
 public:
  KN_WorkImage(KN_Context& context, KN_Graph& graph, KN_FTYPE kind = KN_FTYPE_AREA);
  ~KN_WorkImage();  // makes the slot current that was so at first
  KN_WorkImage(const KN_WorkImage&) = delete;
  KN_WorkImage& operator=(const KN_WorkImage&) = delete;

  KN_ClassImage& operator*();
  int32_t records() const;  // one for each ring, part or point

  // Adds the geometry of a feature, without its marked parts, under a number of its own.
  void add(const KN_FeatureClass& cls, const KN_Feature& feature, const int32_t (&tags)[2] = {});

  // Makes the image ready for a run, and its slot current.
  KN_ClassImage& finish();

  // Empties image and slot.
  void renew();

 private:
  void open();

  KN_Context& context_;
  KN_Graph& graph_;
  const KN_FTYPE kind_;
  const int32_t former_slot_;
  int32_t slot_ = 0;
  KN_BlockPtr<KN_ClassImage> image_;
};

// The three images of a zone pass.
struct KN_WorkImages {
  explicit KN_WorkImages(KN_BufferOperation& op, KN_FTYPE kind_of_features = KN_FTYPE_AREA)
      : outlines(op.context, op.graph),
        group(op.context, op.graph),
        feature(op.context, op.graph, kind_of_features) {}

  KN_WorkImage outlines, group, feature;
};

// ---- A feature

// Its distance in the zone and the chord height for that, from its own values or else the given
// ones, and the tolerance for both, which it notes in the pass. Throws KN_STATUS_DISTANCE,
// KN_STATUS_CHORD_HEIGHT and KN_STATUS_RADIUS. On a globe the red passes take the tolerance from
// the feature's own box, all others from the extent of the input.
KN_BufferValues KN_Buffer_Set_Up_Feature(const KN_Graph& graph, KN_Context& context,
                                         KN_BufferPass& pass, const KN_Feature& feature,
                                         const KN_BufferValues& given, bool is_red = false);

// Makes a feature the only one of an image, which is finished.
void KN_Buffer_Load_Feature(KN_WorkImage& image, KN_FeatureClass cls, const KN_Feature& feature);

// ---- Runs, in the context of their images

// The request that draws one stretch of an image's feature, and a free slot for its results.
struct KN_StretchRun {
  KN_StretchRun(const KN_BufferOperation& op, KN_WorkImage& feature, KN_Setup setup, bool no_clean);

  KN_Context& context;
  const KN_OperationSlot results;
  const KN_BlockPtr<KN_OverlayRequest> request;
};

// How the rings of one area are outlined.
struct KN_AreaOutlining {
  KN_BufferValues values;
  KN_BufferZone zone;
  bool no_clean;                 // loops stay in
  bool outer_side_only = false;  // in the plane, where the area itself covers the inner one
};

// Gives the outline of a stretch to a sink. `vertices`, if given, takes those of the stretch.
void KN_Buffer_Draw_Area_Stretch(const KN_BufferOperation& op, const KN_AreaOutlining& how,
                                 const KN_Stretch& stretch, KN_WorkImage& feature,
                                 const KN_BufferSink& sink, bool host_numbers,
                                 std::vector<OvCoord>* vertices = nullptr);

// A run that has succeeded. Its results lie in the slot of its first image until that is renewed.
using KN_BufferRun = KN_BlockPtr<KN_OverlayRequest>;

// Finishes an image and runs a set-up over it. A run that fails with one of the codes is made once
// more on a finer grid, where it takes crowded cells as they are. Throws {3, status}.
KN_BufferRun KN_Buffer_Dissolve_Image(KN_WorkImage& image, KN_Setup setup, double tolerance,
                                      std::initializer_list<int32_t> retried = {OV_CRACK_OVERFLOW});

// Hands the polygons of a run to a sink. Its slot must be current.
void KN_Buffer_Write(const KN_BufferOperation& op, KN_OverlayRequest& run,
                     const KN_BufferWriting& writing, const KN_BufferSink& sink);

// As the operation's parts say, and with KN_STATUS_EMPTY_BUFFER when the one feature would be
// empty.
KN_BufferWriting KN_Buffer_By_Parts(const KN_BufferOperation& op, KN_AttributeRow** rows = nullptr);

// ---- Sinks

KN_BufferSink KN_Buffer_Stage(const KN_BufferOperation& op, KN_WorkImage& image);

// Adds a buffer to the operation's, without its marked parts. With a source, which is a feature of
// the zone's input, notes which input feature it comes from. Planar buffers are numbered anew,
// since they get the host's identifiers only when they leave.
void KN_Buffer_Keep(KN_BufferOperation& op, const KN_Feature& buffer, const KN_Feature* source);

// Replaces the planar buffers of a pass by their union, in one run and as the operation's parts
// say, and tells the pass so. Does nothing, and answers false, when they are more than a few
// segments. `if_empty` is thrown, unless it is 0, when nothing is left of what is to be one
// feature.
bool KN_Buffer_Dissolve_Few(KN_BufferOperation& op, KN_BufferPass& pass,
                            KN_STATUS if_empty = KN_STATUS_EMPTY_BUFFER);
