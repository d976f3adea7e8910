#pragma once

// The result writer puts the records that a processor run left together as features. An operation
// makes one after its run and gives it to the writers of its variant. For each output feature they
//
//   read the header of each of its records and assemble it   feature_assembly.h
//   make the shape                                           shape_builder.h
//   load the attributes of its sources and copy its parentage
//   hand `feature` over and release it.
//
// Shape, rows and parentage of the feature belong to the writer and stay valid until the feature is
// released. Failures are thrown; the writer can then only be destroyed. One thread at a time uses a
// writer, and no two writers share anything but their memory cache.

#include <optional>

#include "host/add_feature.h"
#include "host/attributes.h"
#include "host/class_image.h"
#include "host/parentage.h"
#include "request/geometry_array.h"
#include "request/overlay_request.h"
#include "request/vertex_attr_store.h"

// What matters of an area, and how far beyond that a clip keeps it (polygon_clip.h).
struct KN_ClipWindow {
  KN_Mbr wanted;
  double margin = 0;
};

struct KN_CoordPair {
  double x, y;
};

// The feature under assembly. Z, M and identifiers may end before the vertices do, or be missing
// altogether: the vertices behind them have none.
struct KN_Assembly {
  KN_GeometryArray<KN_CoordPair> xy{1012, 1005};
  KN_GeometryArray<double> z{1014, 1006}, m{1016, 1007};
  KN_GeometryArray<int32_t> ids{1018, 1008};
  KN_GeometryArray<KN_ParentageTuple> parentage{1020, 1009};
  KN_GeometryArray<int32_t> part_starts{1022, 1010};  // from 0

  int32_t points() const { return xy.count; }
  int32_t parts() const { return part_starts.count; }
  void clear();
};

// Makes the block of the assembled parentage in the given room; null when there is none.
int32_t* KN_Assembly_Make_Parentage(const KN_Assembly& assembly, KN_GeometryRoom& room,
                                    KN_MemoryCache* cache);

// The mapping onto a graph's own grid.
OvCoordConversion KN_Graph_Model(const KN_GraphParams& params);

// The mapping of the last run in the image's context. A context that no run has given one yet gets
// that of the image's graph.
const OvCoordConversion& KN_ClassImage_Model(const KN_ClassImage& image);

// The record assembled last, as it was read, and the values chosen for its vertices. Those that it
// does not have are empty.
struct KN_RecordScratch {
  KN_GeometryArray<int32_t> words{1000, 1000};  // vertices, entries of their values, parentage
  KN_GeometryArray<KN_CoordPair> spread{1003, 1000};  // vertices of which some are repeated
  KN_VertexAttrStore sources;
  KN_GeometryArray<double> z{1004, 1001}, m{1006, 1002};
  KN_GeometryArray<int32_t> ids{1008, 1003};
};

struct KN_ResultWriter {
  // The input of the run; the first image is required. Not owned.
  KN_ClassImage* images[3];
  KN_ClassImage* output_image;  // takes the features in place of the host; may be null
  KN_OverlayRequest* request;   // null for writers that read no results
  KN_Context* context;          // of the first image

  // How Z, M and identifiers of a vertex are chosen from those of its sources. Writers set them
  // before they assemble.
  KN_VertexMethods methods;

  // Lent by a large operation, which sets it after creation: large geometry then lies there.
  KN_MemoryCache* memory_cache = nullptr;

  // Areas of an in-engine feature class are clipped to it as they are assembled. Such a writer has
  // no memory cache.
  std::optional<KN_ClipWindow> clip;

  // Features of more segments than that are divided; the lower limit counts for those with
  // parentage, Z or M.
  int32_t upper_segments = 3'000'000, lower_segments = 1'000'000;

  OvCoordConversion model;  // from the run's grid back to coordinates

  KN_Feature feature;  // the output feature
  KN_AttrList attributes;

  KN_Assembly assembly;
  KN_RecordScratch record;

  // Where the feature's shape and parentage lie, and a shape that is compared with it.
  KN_GeometryRoom shape_room{kShapeRoom}, parentage_room{kParentageRoom}, compared_room{kShapeRoom};

  // A context that no run has given a model yet gets one from the graph of the first image.
  KN_ResultWriter(KN_ClassImage* image1, KN_ClassImage* image2, KN_ClassImage* image3,
                  KN_ClassImage* output_image, KN_OverlayRequest* request);
};

// Empties the assembly, and takes over the model of a run that came after the writer was made.
void KN_ResultWriter_Reset_Feature(KN_ResultWriter& writer);

// The same, and the output feature loses its shape, rows and parentage: after every feature that
// was handed over.
void KN_ResultWriter_Release_Feature(KN_ResultWriter& writer);

// Asks the host whether to go on, when it is time. Its refusal is thrown.
void KN_ResultWriter_Poll(const KN_ResultWriter& writer);

// ---- Parentage

// Gives the output feature the parentage that was assembled; null when there is none.
void KN_ResultWriter_Copy_Segment_Parentage(KN_ResultWriter& writer);

// ---- Attributes. Each adds rows to the output feature and gives it the second identifier of the
// last one. Throws KN_STATUS_ATTRIBUTE_READ when a record cannot be read.

// The channel of a run's regions, lines or points, behind its output root.
constexpr const char* KN_Result_Suffix(int32_t kind) {
  return kind == KN_FTYPE_AREA ? ".reg" : kind == KN_FTYPE_LINE ? ".rte" : ".pnt";
}

// The first row of a feature as its image keeps it (a kind of KN_FTYPE); without an image, the
// first.
void KN_ResultWriter_Load_Attributes(KN_ResultWriter& writer, const KN_ClassImage& image,
                                     int32_t kind, int32_t number);
void KN_ResultWriter_Load_Attributes(KN_ResultWriter& writer, int32_t kind, int32_t number);

// The rows that the first image keeps of a feature: the first, or all.
void KN_ResultWriter_Load_Attribute_Rows(KN_ResultWriter& writer, int32_t kind, int32_t number,
                                         KN_KeptAttributes kept);

// Records of the first image's table of attribute rows.
void KN_ResultWriter_Load_Attribute_Rows(KN_ResultWriter& writer, KN_AttributeRows rows);

// ---- Size

// Whether a feature of at least `most_segments` segments takes more room than a memory cache grants
// to one shape. Never without a memory cache.
bool KN_ResultWriter_Shape_Exceeds_Pool(const KN_ResultWriter& writer, int32_t segments,
                                        int32_t parts, int32_t most_segments, bool has_z,
                                        bool has_m);
