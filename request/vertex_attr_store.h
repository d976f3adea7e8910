#pragma once

// The Z, M and identifiers that the sources of a result record gave to its vertices. Several source
// features may meet at a vertex, each with values of its own: the record has one entry for each of
// them. The readers choose one value per vertex out of these, or spread the vertices so that every
// entry becomes a vertex of its own.
//
// An entry is the key of its source, then Z, M and identifier as far as the record has them. A
// positive key opens the next vertex, a negative one adds a source to the current vertex.

#include "glenvor/engine.h"
#include "request/geometry_array.h"
#include "runtime/coord_conversion.h"

struct KN_VertexMethods {
  int32_t z = 0, m = 0, ids = 0;

  // The feature goes on beyond the end of its source. Under KN_ADJUST_SOURCE, a vertex that is not
  // the source's takes what another has there.
  bool outruns_source = false;
};

// The feature's source where it has a single one. Layer 0 stands for any layer.
struct KN_SourceFeature {
  int32_t layer = 0;
  int32_t number = 0;
};

struct KN_VertexAttrStore {
  const int32_t* words = nullptr;  // the entries; not owned
  int32_t entries = 0;
  bool has_z = false, has_m = false, has_ids = false;

  // By vertex from 0, and the end.
  KN_GeometryArray<int32_t> first_entry{1034, 1064};

  // By entry, the rank of the source's class. While there are none, all rank alike.
  KN_GeometryArray<int32_t> ranks{1035, 1065};

  int32_t entry_words() const { return 1 + 2 * has_z + 2 * has_m + has_ids; }
  const int32_t* entry(int32_t i) const { return words + int64_t{i} * entry_words(); }
  int32_t vertices() const { return first_entry.count - 1; }
};

// Finds the entries of each vertex. Throws KN_STATUS_FIRST_SOURCE when the first entry opens none,
// and KN_STATUS_VERTEX_Z, KN_STATUS_VERTEX_M or KN_STATUS_VERTEX_IDS (of records with Z, with M,
// with identifiers alone) when they open more or fewer vertices than there are.
void KN_VertexAttrStore_Index(KN_VertexAttrStore& store, int32_t vertices, KN_MemoryCache* cache);

// How the values are read. Spread vertices are as many as there are entries.
struct KN_VertexReading {
  const OvCoordConversion& model;
  KN_VertexMethods methods;
  KN_SourceFeature source;
  bool spread;
};

// Give each vertex its value; a missing one is OV_NO_VALUE or 0. The array must have room for all.
void KN_VertexAttrStore_Get_Z(const KN_VertexAttrStore& store, const KN_VertexReading& reading,
                              KN_GeometryArray<double>& z);
void KN_VertexAttrStore_Get_M(const KN_VertexAttrStore& store, const KN_VertexReading& reading,
                              KN_GeometryArray<double>& m);
void KN_VertexAttrStore_Get_ID(const KN_VertexAttrStore& store, const KN_VertexReading& reading,
                               KN_GeometryArray<int32_t>& ids);
