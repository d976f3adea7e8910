#pragma once

// The small tables that several parts of the engine share. All of them keep records with equal
// keys, unless they say otherwise, and find the newest. Lookups move the table's own position.
// Adding throws as skip lists do.

#include <memory>
#include <set>
#include <utility>

#include "runtime/context.h"
#include "runtime/coord_conversion.h"
#include "runtime/skip_list.h"

// ---- Lookups by leading identifiers, on any of these tables

template <class List>
auto* SkipList_Find_Id(List& list, int32_t id) {
  return SkipList_Find_Leading(list, id);
}

// ---- Table of 32-byte records keyed by (id, a, b)

struct KN_IdRecord {
  int32_t id;
  int32_t word;
  int64_t a, b;
  int64_t c;
};

struct SkipListHandle
    : SkipList<KN_IdRecord, OrderedBy<&KN_IdRecord::id, &KN_IdRecord::a, &KN_IdRecord::b>> {
  explicit SkipListHandle(const KN_Context* context = nullptr)
      : SkipList({}, KN_Context_Nodes_Per_Block(context)) {}
};

// The values of the first record of an id; false when there is none. They must fit in 32 bits, else
// KN_STATUS_ID_TOO_LARGE is thrown.
bool SkipList_Find_Id_Pair64(SkipListHandle& table, int32_t id, int64_t& a, int64_t& b,
                             int32_t& word);

// ---- Two-way map between the features of an error, or any such key, and a number

struct KN_Tuple {
  int32_t rule;
  int32_t class_a;
  int64_t fid_a;
  int32_t class_b;
  int64_t fid_b;
  int32_t number = 0;
};

struct KN_TupleMap {
  SkipList<KN_Tuple, OrderedBy<&KN_Tuple::rule, &KN_Tuple::class_a, &KN_Tuple::fid_a,
                               &KN_Tuple::class_b, &KN_Tuple::fid_b>>
      keys;
  SkipList<KN_Tuple, OrderedBy<&KN_Tuple::number>> numbers;
};

// Answers the record on the list of numbers.
KN_Tuple* KN_TupleMap_Insert(KN_TupleMap& map, const KN_Tuple& tuple);

// The number of a key, whose own number does not matter; false and 0 when it is absent.
bool KN_TupleMap_Find(KN_TupleMap& map, const KN_Tuple& key, int32_t& number);

// ---- Map from one feature identifier to another

struct KN_FidAlias {
  int64_t key;
  int64_t value;
};

struct KN_FidAliasMap : SkipList<KN_FidAlias, OrderedBy<&KN_FidAlias::key>> {};

void KN_FidAliasMap_Insert(KN_FidAliasMap& map, int64_t key, int64_t value);
KN_FidAlias* KN_FidAliasMap_Find(KN_FidAliasMap& map, int64_t key);  // or null

// Adds the key with what the value stands for in `resolved`, or with the value itself. Follows one
// step only.
void KN_FidAliasMap_Insert_Resolved(KN_FidAliasMap& resolved, KN_FidAliasMap& map, int64_t key,
                                    int64_t value);

// The features of a buffer operation: which input feature each output feature comes from, and which
// input features have no output.
struct KN_FidAliasSet {
  std::unique_ptr<KN_FidAliasMap> previous = std::make_unique<KN_FidAliasMap>();  // last zone
  std::unique_ptr<KN_FidAliasMap> current = std::make_unique<KN_FidAliasMap>();   // this zone
  std::unique_ptr<KN_FidAliasMap> inputs = std::make_unique<KN_FidAliasMap>();    // all, value 0
  std::unique_ptr<KN_FidAliasMap> without_output = std::make_unique<KN_FidAliasMap>();
};

// Marks the inputs that the previous zone's output comes from with value 1, and adds the others to
// those without output.
void KN_FidAliasMap_Collect_Unreferenced(KN_FidAliasSet& set);

// ---- Map from an identifier to a coordinate or a pair of coordinates

struct KN_IdPoint {
  int32_t id;
  double x;
  double y = 0;
};

struct KN_IdPointMap : SkipList<KN_IdPoint, OrderedBy<&KN_IdPoint::id>> {
  explicit KN_IdPointMap(const KN_Context* context = nullptr)
      : SkipList({}, KN_Context_Nodes_Per_Block(context)) {}
};

void KN_IdPointMap_Add_X(KN_IdPointMap& map, int32_t id, double x);
void KN_IdPointMap_Add_XY(KN_IdPointMap& map, int32_t id, double x, double y);
bool KN_IdPointMap_Find(KN_IdPointMap& map, int32_t id, double& x, double& y);

// ---- Line ends and how many meet there

struct KN_PointRecord {
  int32_t id;
  int64_t x, y;   // on the grid of the run that counted the ends
  int64_t count;  // what KN_PointTable_Find_XY answers
  double world_x, world_y;
};

struct KN_PointTable
    : SkipList<KN_PointRecord,
               OrderedBy<&KN_PointRecord::id, &KN_PointRecord::x, &KN_PointRecord::y>> {};

// The count of the first record whose world coordinates fall on this grid point, or 0. Looks at
// all.
int64_t KN_PointTable_Find_XY(const KN_PointTable& table, const OvCoordConversion& conversion,
                              int64_t x, int64_t y);

// ---- Pairs of a class number and an identifier; each once

using KN_PairSet = std::set<std::pair<int32_t, int64_t>>;
