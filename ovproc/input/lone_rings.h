#pragma once

// A run of lines and areas can skip the outlines that stand alone: no other ring comes near them,
// and lines cross them plainly or not at all. The lines are cut there beforehand. Which of their
// pieces lie in the area shows by how far along its line each piece lies.

#include <vector>

#include "ovproc/base/ring_index.h"
#include "ovproc/input/feature_record.h"

class OvLoneRings {
 public:
  // Takes the lines that are in the store, and gives their segments numbers.
  explicit OvLoneRings(OvWorkArea& work);

  // The rings are shown one by one, then judged, and then read again.
  void show(const OvFeatureRecord& record);
  void judge();

  // Whether the record's ring stands alone, and must not enter the store. Some of its segments may
  // still be needed there to cut a line: they are told, once, by the numbers of the vertices where
  // they end, in their order.
  bool skips(const OvFeatureRecord& record, std::vector<int32_t>& needed);

  // The area whose lone ring runs around a piece of a line, or 0.
  OvClassKey area_around(const OvHalfSegment& piece) const;

 private:
  static constexpr int32_t kNone = -1;

  struct Line {
    OvHalfSegment* piece;  // the last that was cut off, and before that all of it
    OvWay way;
    int32_t ring = kNone, turns = 0;  // the one around its start, and how often clockwise
    std::size_t crossings = 0;        // the number of the first one
  };
  struct Ring {
    OvRecordPlace place;
    OvClassKey area;
    double weight;  // of its vertices in the store
    int32_t rank;
    bool is_lone;
    std::vector<int32_t> needed{};
  };
  struct Crossing {
    int32_t line, ring;
    int32_t way;  // of the ring
    OvPoint at;
    double along, across;  // which share of the line, and of the ring's way, lies before it
    int32_t turns;         // of the ring around what lies behind it; at first only how many more
  };

  void part_rings();
  void cross_rings();
  void cross(int32_t line, int32_t ring);
  void part_crossings();
  bool come_near(const Crossing& a, const Crossing& b) const;
  bool follow_lines();
  void cut_lines();
  bool cut(Line& line, const Crossing& crossing);
  void give_up();

  OvWorkArea& work_;
  const int64_t margin_;
  std::vector<Line> lines_;  // by the numbers of their segments, from 1
  std::vector<Ring> rings_;
  OvRingIndex index_;
  std::vector<Crossing> crossings_;  // by line, once judged
  bool is_readable_ = true;          // whatever is not ends the run when it is read again
};
