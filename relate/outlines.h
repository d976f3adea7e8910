#pragma once

// The features of a relate as its runs read them, on a grid and in one index, so that two of them
// can be compared without a run.
//
// A run merges what comes close. So an outline surely stays where it is only while nothing else of
// its feature is near.

#include <optional>
#include <vector>

#include "host/shape_measures.h"
#include "ovproc/base/ring_index.h"
#include "relate/input.h"
#include "runtime/coord_conversion.h"

// One feature. Its parts count on from those of the feature before it: rings, parts of a line with
// or without length, or points.
struct KN_Outline {
  KN_FTYPE kind;
  int32_t first, end;
  bool is_malformed = false;  // for a run to refuse

  int32_t parts() const { return end - first; }
};

class KN_Outlines {
  KN_PoolSet host_;  // through which the index asks whether to go on

 public:
  // Nearer than the margin, in coordinates, is near. Throws what reading channel records does.
  KN_Outlines(const KN_RelateInputs& inputs, const KN_GraphParams& params, double margin);

  // Features go by their place in the inputs.
  const KN_Outline& operator[](int32_t feature) const { return outlines_[feature]; }
  int32_t owner(int32_t part) const { return owners_[part]; }

  // How often an area runs around a place, and whether a feature comes near it. Only what does not
  // touch the place tells the first.
  int32_t turns_around(int32_t feature, const OvPoint& at);
  bool comes_near(int32_t feature, const OvPoint& at);

  // Whether a run surely keeps some of a part, or its outline: at the vertex of that number, or
  // where the way of that number is crossed by another one.
  bool stays(int32_t part);
  bool stays_at(int32_t part, int32_t vertex);
  bool stays_at(int32_t part, int32_t way, const OvWay& across);

  const int64_t margin;   // on the grid
  OvRingIndex index;      // of all parts
  bool are_valid = true;  // else a run refuses a vertex, and not all parts are in the index

 private:
  void read(const KN_RelateInput& input, const OvBox& extent);
  void read_part(const KN_ImageTable& table, int32_t record, bool is_point, const OvBox& extent);

  template <class Visit>
  void each_part_near(int32_t feature, const OvBox& ground, Visit visit);
  template <class Visit>
  bool each_way_near(int32_t feature, const OvPoint& at, double distance, Visit visit);
  bool is_firm(int32_t feature, const OvPoint& vertex);
  bool bounds_ground(int32_t feature, const OvWay& way, const OvPoint& at);

  OvCoordConversion grid_;
  std::vector<KN_Outline> outlines_;
  std::vector<int32_t> owners_;                     // of the parts
  std::vector<std::size_t> first_vertices_{0};      // also of the part that would come next
  std::vector<std::optional<bool>> vertices_stay_;  // once a neighbour has asked
  std::vector<KN_ShapeVertex> read_;                // scratch
  std::vector<OvPoint> points_;
};
