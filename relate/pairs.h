#pragma once

// What one relate run has found, in terms of the relate's features. Class keys and their layer bits
// end here.

#include <compare>
#include <map>
#include <vector>

#include "ovproc/base/relation_codes.h"
#include "relate/shares.h"

// A feature by its place in the inputs, and a number that tells its parts apart; 0 for all of it.
struct KN_Piece {
  int32_t feature, part;
};

// The tables that a run reads as its layers 1 and 2.
struct KN_RelateLayers {
  const KN_RelateInputs& inputs;
  const KN_RelateShare& share;
  const KN_RelateInput* sides[2];
  KN_FTYPE tables[2];

  // What a layer's feature number stands for. Points go by the first word of their record where the
  // run gives them that as key, else by their place in the run's point tables.
  KN_Piece piece(int32_t layer, int32_t number, bool points_by_source) const;
};

struct KN_Link {
  int32_t a, b;
  int32_t part_a, part_b;

  auto operator<=>(const KN_Link&) const = default;
};

// A set of links, in ascending order.
class KN_Links {
 public:
  KN_Links() = default;
  explicit KN_Links(std::vector<KN_Link> links);

  std::size_t size() const { return links_.size(); }
  auto begin() const { return links_.begin(); }
  auto end() const { return links_.end(); }

  KN_Links of_features() &&;  // with all parts 0
  KN_Links reversed() const;

  friend KN_Links operator+(KN_Links a, KN_Links b);
  friend KN_Links operator-(KN_Links a, const KN_Links& b);
  friend KN_Links operator&(const KN_Links& a, const KN_Links& b);

 private:
  std::vector<KN_Link> links_;
};

// In all of these a is of layer 1, except that the counted passes of areas and of lines have their
// links in both orders.
struct KN_RelateRecords {
  std::map<OvRelatePass, KN_Links> passes;
  KN_Links full;    // of the run's counted pass: those where b has all that was counted of a
  KN_Links around;  // points with the areas around them

  KN_Links& operator[](OvRelatePass pass) { return passes[pass]; }
};

// Throws as KN_Request_Read_Relations and KN_Request_Read_Point_Refs do.
KN_RelateRecords KN_Relate_Read_Records(const KN_OverlayRequest& request,
                                        const KN_RelateLayers& layers);
