#pragma once

// The elements of a planar graph as new features: arcs, nodes and polygons, each with the rows of
// the features that it comes from. The writer's first image holds all of those, and the references
// are in the order of the elements.

#include "tiling/base/output_store.h"
#include "writers/write_back.h"

// Every arc that has a source, in the direction of its record. The sources are lines and, in layer
// 1 of an image that holds any, areas. An arc of one vertex is left out.
void KN_Write_Arcs(KN_ResultWriter& writer, KN_Class& output);

// The same for a sink, which gets the arcs of one vertex too. An arc that is joined of several
// lines keeps the Z, M and identifiers of each.
void KN_Write_Lines_Create(KN_ResultWriter& writer, KN_Class& lines, const KN_FeatureSink& sink);

// Every arc of a run with the lines in layer 1 and the areas in layer 2, in the direction of its
// first source. After the rows of what it lies on comes one with "$SideCode" for each area on each
// side.
void KN_Write_Arcs_With_LeftRights(KN_ResultWriter& writer, KN_Class& output,
                                   const KN_FeatureSink& sink);

// Whether a chunk is to write an arc. The feature is complete; its sources come by class number,
// one for each row. It may change the feature's identifiers.
using KN_ArcVerdict = std::function<bool(KN_Feature& arc, const KN_SourceGroup& sources)>;

// KN_Write_Arcs and KN_Write_Arcs_With_LeftRights for the arcs that pass. KN_STATUS_NO_SUCH_FEATURE
// for a source that the image does not know.
void KN_Write_Arcs_Chunked(KN_ResultWriter& writer, KN_Class& output, const KN_ArcVerdict& passes);
void KN_Write_Arcs_With_LeftRights_Chunked(KN_ResultWriter& writer, KN_Class& output,
                                           const KN_ArcVerdict& passes);

// Every point record, with the rows of the points that lie there.
void KN_Write_Topo_Elements_Nodes(KN_ResultWriter& writer, KN_Class& output);

// Every polygon of an integration, with the rows of the areas that cover it (KN_Refs::Topology).
void KN_Write_Integrate_Polygons(KN_ResultWriter& writer, KN_Class& output);
