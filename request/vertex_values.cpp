/*
 * Turns the attribute sources gathered for a result record's vertices into the record's Z, M and
 * identifier arrays. KN_ResultWriter_Choose_Values indexes the sources, may enlarge the vertex
 * count for spread Z, and then fills the three arrays with that count. Sources are ranked through
 * their layer's class image, and only when they outnumber the vertices under a method that
 * compares ranks. Flat area heights come after the sources' own Z, to fill what these left open.
 */
#include "request/vertex_values.h"

#include <optional>

#include "host/graph.h"
#include "ovproc/base/class_list.h"

namespace {

constexpr int32_t kOutsideLayer = 32;  // also of vertices without a source

// Guards the layer - 1 subscripts into LayerType and LayerImage. A writer without a request has no
// layers.
bool has_layer(const KN_ResultWriter& writer, int32_t layer) {
  return writer.request && layer >= 1 && layer <= writer.request->control.LayerCount;
}

int32_t kind_of_layer(int32_t type) {
  switch (type) {
    case KN_LAYER_POINTS:
      return KN_FTYPE_POINT;
    case KN_LAYER_LINES:
      return KN_FTYPE_LINE;
    case KN_LAYER_AREAS:
      return KN_FTYPE_AREA;
    default:
      throw KN_STATUS_SOURCE_LAYER_TYPE;
  }
}

// Entries of one source mostly follow each other.
void rank_sources(KN_ResultWriter& writer) {
  KN_VertexAttrStore& sources = writer.record.sources;
  sources.ranks.resize(sources.entries, writer.memory_cache);
  OvClassKey ranked = 0;
  int32_t rank = 1;
  // Looks a rank up only when the key changes: keys A, A, B cost two lookups, A, B, A three. A
  // leading key of 0 matches the start value and keeps rank 1.
  for (int32_t i = 0; i < sources.entries; ++i) {
    const OvClassKey key = ov_key_abs(*sources.entry(i));
    if (key != ranked)
      rank = KN_ResultWriter_Get_Source_Rank(writer, {ov_key_layer(key), ov_key_feature(key)});
    ranked = key;
    sources.ranks.set(i, rank);
  }
}

// The height that a level area gives to its vertices.
std::optional<double> flat_z(const KN_ResultWriter& writer, KN_SourceFeature source) {
  if (writer.methods.z != KN_ADJUST_SOURCE || !has_layer(writer, source.layer)) return {};
  const OverlayControlData& control = writer.request->control;
  KN_ClassImage* image = control.LayerImage[source.layer - 1];
  if (control.LayerType[source.layer - 1] != KN_LAYER_AREAS || !image) return {};
  double flat, unused;
  if (!KN_IdPointMap_Find(image->values, ov_key_abs(source.number), flat, unused)) return {};
  return flat;
}

}  // namespace

void KN_ResultWriter_Fill_Flat_Z(KN_ResultWriter& writer, int32_t vertices,
                                 KN_SourceFeature source) {
  const std::optional<double> flat = flat_z(writer, source);
  if (!flat) return;
  KN_GeometryArray<double>& z = writer.record.z;
  z.resize(vertices, writer.memory_cache, OV_NO_VALUE);
  // Heights 5, none, 7 with a flat height of 3 become 5, 3, 7.
  for (int32_t i = 0; i < vertices; ++i)
    if (z[i] == OV_NO_VALUE) z.set(i, *flat);
}

int32_t KN_ResultWriter_Choose_Values(KN_ResultWriter& writer, int32_t vertices,
                                      KN_SourceFeature source) {
  KN_RecordScratch& record = writer.record;
  KN_VertexAttrStore& sources = record.sources;
  KN_VertexAttrStore_Index(sources, vertices, writer.memory_cache);

  const bool spread = sources.has_z && writer.methods.z == KN_ADJUST_SPREAD;
  // With 4 vertices and 6 entries, spreading gives 6 vertices, so sources_meet below is false and
  // nothing is ranked. Without it the count stays 4 and sources meet.
  if (spread && sources.entries > vertices) vertices = sources.entries;
  const KN_VertexReading reading{writer.model, writer.methods, source, spread};
  if (sources.has_z) {
    // Empties the ranks, so that the store has them only if this call computes them.
    sources.ranks.count = 0;
    const bool sources_meet = sources.entries > vertices;
    if (sources_meet && writer.methods.z <= KN_ADJUST_RANKED_MEAN) rank_sources(writer);
    record.z.resize(vertices, writer.memory_cache);
    // A copy, because M and identifiers are still read with the unchanged outruns_source.
    KN_VertexReading of_z = reading;
    if (flat_z(writer, source)) of_z.methods.outruns_source = false;  // it has a height for all
    KN_VertexAttrStore_Get_Z(sources, of_z, record.z);
  }
  KN_ResultWriter_Fill_Flat_Z(writer, vertices, source);
  if (sources.has_m) {
    record.m.resize(vertices, writer.memory_cache);
    KN_VertexAttrStore_Get_M(sources, reading, record.m);
  }
  if (sources.has_ids) {
    record.ids.resize(vertices, writer.memory_cache);
    KN_VertexAttrStore_Get_ID(sources, reading, record.ids);
  }
  return vertices;
}

int32_t KN_ResultWriter_Get_Source_Rank(const KN_ResultWriter& writer, KN_SourceFeature source) {
  // Comes before the layer check, which could refuse kOutsideLayer.
  if (source.number == 0 || source.layer == kOutsideLayer) return 1;
  if (!has_layer(writer, source.layer)) throw KN_STATUS_SOURCE_LAYER;
  const OverlayControlData& control = writer.request->control;
  const int32_t kind = kind_of_layer(control.LayerType[source.layer - 1]);
  const KN_ClassImage* image = control.LayerImage[source.layer - 1];
  if (!image) throw KN_STATUS_UNRANKED_SOURCE;
  const KN_IdEntry* entry = KN_IdMap_Find_Record(image->kind(kind).ids, source.number);
  // The class number found here is still ranked in the graph of the layer's own image.
  if (!entry && writer.images[1])
    entry = KN_IdMap_Find_Record(writer.images[1]->kind(kind).ids, source.number);
  if (!entry) throw KN_STATUS_UNRANKED_SOURCE;
  return KN_Graph_Class_Rank(*image->graph, entry->class_number);
}
