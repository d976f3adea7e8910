#pragma once

// Which source features each output element of a processor run came from, and which output elements
// came from the same ones. Both belong to the request of the run.

#include "runtime/skip_list.h"

// ---- The layer word of an area beside an arc also holds the side: 1 on the left, 2 on the right

constexpr int32_t kSideBits = 26;  // below the layer

constexpr bool KN_Layer_Has_Side(int32_t layer) {
  return layer >= 1 << kSideBits;
}
constexpr int32_t KN_Layer_Side(int32_t layer) {
  return layer & ((1 << kSideBits) - 1);
}

// An arc that is written turned round has its areas on the other sides.
constexpr int32_t KN_Layer_As_Written(int32_t layer, bool reversed) {
  constexpr int32_t kBothSides = 3;
  return reversed && KN_Layer_Has_Side(layer) ? layer ^ kBothSides : layer;
}

// ---- References

// A table is sorted by what its reader goes through, and its loader puts that first. Most are in
// the order of the output elements, and their records are read by their fields. Those of any other
// order are read through the view that bears its name.
struct KN_RefRecord {
  int32_t element;        // the output element's number
  int32_t layer;          // input layer
  int32_t source;         // source feature's number
  int64_t source_id = 0;  // identifiers at the host, once they are resolved
  int64_t output_id = 0;
  int32_t side = 0;

  struct BySource {
    int32_t source, layer, element;
  };
  struct OfSplitLine {  // an arc of a line that integration cuts
    int32_t line, class_number, arc;
  };
  struct OfCoveragePolygon {
    int32_t polygon, class_number, area;
  };
  struct ByLabel {  // the polygon that a label point lies in
    int32_t label, layer, polygon;
  };
  struct ByLabeledPolygon {
    int32_t polygon, layer, label;
  };
  BySource by_source() const { return {element, layer, source}; }
  OfSplitLine of_split_line() const { return {element, layer, source}; }
  OfCoveragePolygon of_coverage_polygon() const { return {element, layer, source}; }
  ByLabel by_label() const { return {element, layer, source}; }
  ByLabeledPolygon by_labeled_polygon() const { return {element, layer, source}; }

  // In any order: whether both records are about the same of the things that come first.
  bool same_lead(const KN_RefRecord& other) const { return element == other.element; }
};

// SkipList_Find_Id gives the first record of an output element, or of whatever else comes first.
struct KN_RefTable
    : SkipList<KN_RefRecord,
               OrderedBy<&KN_RefRecord::element, &KN_RefRecord::layer, &KN_RefRecord::source>> {};

// The consecutive references of one output element. Runs with the same sources form a group.
struct KN_Run {
  const KN_RefRecord* first;  // null for an empty run
  int32_t length;
  const KN_Run* group;  // the group's oldest run, which stands for it
};

// Shorter runs first, then by the layers and sources of their records, pair by pair.
struct KN_RunOrder {
  int operator()(const KN_Run& key, const KN_Run& run) const;
};

// The runs of a reference table, those of a group next to each other. The table must outlive them.
struct KN_RunIndex : SkipList<KN_Run, KN_RunOrder> {};

// Adds the run of `length` records that starts with `first`, and joins it to its group.
void KN_RunIndex_Add(KN_RunIndex& index, const KN_RefRecord* first, int32_t length);
