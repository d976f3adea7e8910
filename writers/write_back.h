#pragma once

// Where finished features go, and the second half of operations that change a class in two runs.
//
// Such an operation does not hand the results of its first run to the host. It stages them in a
// class image, beside what it has loaded, each with a state (KN_WRITE_BACK). A second run makes all
// of them agree, and its results are written back by their states.

#include <functional>

#include "host/add_feature.h"
#include "writers/result_features.h"

// ---- Sinks

// Takes the writer's feature, which has its shape, parentage and rows, and releases it.
using KN_FeatureSink = std::function<void(KN_ResultWriter& writer)>;

// An image that takes features of a class. Its tables for their kind and for rows are open.
struct KN_Staging {
  KN_ClassImage& image;
  KN_FeatureClass cls;
};

// Both give the feature a new identifier of the class. The second stages it, to be added later.
KN_FeatureSink KN_Sink_Add(KN_Class& cls);
KN_FeatureSink KN_Sink_Stage(KN_Class& cls, const KN_Staging& staging);

// On a track: the parallel add of an area or line (tiling/base/parallel_features.h), which numbers
// it and leaves its second identifier.
KN_FeatureSink KN_Sink_Add_PRL(KN_Class& cls, knfeaturecache* queue);

// Add and stage under the identifiers that the feature has.
void KN_Write_Add_Numbered_Feature(KN_ResultWriter& writer, KN_Class& cls);
void KN_Write_Stage_Feature(KN_ResultWriter& writer, const KN_Staging& staging,
                            KN_WRITE_BACK state);

// Makes what was assembled the new version of a feature of the first image, with its identifiers
// and rows, and does with it what its state says. The feature leaves the identifier map. Where
// another one is to go on in this shape, `continued` is its number: then its identifiers and state
// count.
void KN_Write_Back_Feature(KN_ResultWriter& writer, KN_Class& cls, int32_t kind,
                           KN_SHAPE_KIND shape, int32_t source, int32_t continued = 0);

// ---- The results of a second run over the writer's first image
//
// What the host has and the run no longer gives is deleted, except lines of KN_CLASS_ARCS.

void KN_Write_Areas_Update(KN_ResultWriter& writer, KN_Class& areas);

// Needs the references by source (KN_Refs::Arc_Node).
void KN_Write_Lines_Update(KN_ResultWriter& writer, KN_Class& lines);
