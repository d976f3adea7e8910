#pragma once

// The two inputs of a relate, and how they are fetched from the host: for the whole graph or for
// one chunk. Everything lies in the context's current channel cache. Failures are thrown.

#include <algorithm>
#include <vector>

#include "host/part_index.h"
#include "operations/frame.h"
#include "request/runs.h"

struct KN_Tile;

struct KN_RelatePairing {
  KN_Pairing kinds;
  KN_FTYPE first, second;

  // Then the features of the queried class are also each other's partners.
  constexpr bool of_one_kind() const { return first == second; }
  constexpr bool has_lines() const { return first == KN_FTYPE_LINE || second == KN_FTYPE_LINE; }
};

constexpr KN_RelatePairing kAreaArea{KN_Pairing::area_area, KN_FTYPE_AREA, KN_FTYPE_AREA};
constexpr KN_RelatePairing kLineArea{KN_Pairing::line_area, KN_FTYPE_LINE, KN_FTYPE_AREA};
constexpr KN_RelatePairing kPointArea{KN_Pairing::point_area, KN_FTYPE_POINT, KN_FTYPE_AREA};
constexpr KN_RelatePairing kLineLine{KN_Pairing::line_line, KN_FTYPE_LINE, KN_FTYPE_LINE};
constexpr KN_RelatePairing kPointLine{KN_Pairing::point_line, KN_FTYPE_POINT, KN_FTYPE_LINE};
constexpr KN_RelatePairing kPointPoint{KN_Pairing::point_point, KN_FTYPE_POINT, KN_FTYPE_POINT};

// What the host has asked.
struct KN_RelateCall {
  KN_RelatePairing pairing;
  KN_Class& cls;
  int64_t** selection;
  KN_OPTION relation;

  KN_Graph& graph() const { return *cls.graph; }
  KN_Context& context() const { return *cls.graph->context; }
  bool selects() const { return selection && *selection; }
  bool asks_disjoint() const { return relation == KN_OPTION_RELATE_DISJOINT; }
};

// Features of one kind. Parts of lines that have no length lie in the image's point table.
struct KN_RelateInput {
  KN_FTYPE kind;
  KN_BlockPtr<KN_ClassImage> image;
  KN_PartIndex parts{};
  int64_t segments = 0;  // a point counts as one

  const KN_IdMap& features() const { return image->kind(kind).ids; }

  // Gives visit(table, record) the geometry of a feature, which counts from 1.
  template <class Visit>
  void each_record(int32_t feature, Visit visit) const {
    const auto& entries = features().entries;
    const int32_t end = feature < std::ssize(entries) ? entries[feature].first_record
                                                      : image->kind(kind).geometry.records + 1;
    for (int32_t record = entries[feature - 1].first_record; record < end; ++record)
      visit(kind, record);
    if (kind != KN_FTYPE_LINE) return;
    const auto points = std::ranges::equal_range(
        parts.point_sources, feature, {}, [&](int32_t source) { return parts.feature_of(source); });
    for (auto point = points.begin(); point != points.end(); ++point)
      visit(KN_FTYPE_POINT, static_cast<int32_t>(point - parts.point_sources.begin()) + 2);
  }
};

// The features that are asked about, and their further partners. From here on a feature is known by
// its place in both: from 0, the first input before the second.
struct KN_RelateInputs {
  KN_RelateInput first, second;

  int32_t queried() const { return first.features().count(); }
  int32_t count() const { return queried() + second.features().count(); }

  bool is_queried(int32_t place) const { return place < queried(); }
  const KN_RelateInput& input_of(int32_t place) const { return is_queried(place) ? first : second; }

  // A feature's number in its input counts from 1.
  int32_t place(const KN_RelateInput& input, int32_t feature) const {
    return (&input == &first ? 0 : queried()) + feature - 1;
  }
  int32_t feature_at(int32_t place) const {
    return place - (is_queried(place) ? 0 : queried()) + 1;
  }

  // The parts of a line, or the points of a multipoint.
  int32_t parts_of(int32_t place) const {
    return input_of(place).parts.part_counts[feature_at(place) - 1];
  }
};

KN_RelateInputs KN_Relate_Fetch_Input(const KN_RelateCall& call);

// The same for the features that reach into a chunk, but none of the class `excluded`, which may be
// null. They come whole, so that whatever the chunk finds of two features is final. Only of areas
// that points or lines are asked about, no more is kept than lies around those and the chunk.
// `searched` is where it has looked for partners. KN_STATUS_MEMORY_ESTIMATE asks to split the
// chunk, and KN_STATUS_SPLIT_IN_VAIN says that the last split was in vain.
KN_RelateInputs KN_Chunk_Fetch_Relate_Input(const KN_RelateCall& call, KN_Tile& chunk,
                                            const KN_Class* excluded, KN_Mbr& searched);
