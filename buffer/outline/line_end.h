#pragma once

// The land to which an end is the nearest point of its line. A flat end leaves it out, and no more:
// where the line bends, other land behind the end's normal lies beside one of its segments.
//
// A place belongs to that land when the circle around it that passes through the end has nothing of
// the line inside. Such circles grow into each other along a ray from the end, so the land is known
// by how far it reaches in each direction.

#include <span>
#include <vector>

#include "ovproc/base/geodesic.h"

// Turns are in degrees, counter-clockwise from the direction in which the line would go on.
class OvLineEnd {
 public:
  // The line starts with the end and has another place too. The globe is null in the plane. The
  // distance is above 0, and on a globe less than a quarter of the way around it.
  OvLineEnd(const OvGlobe* globe, std::span<const OvCoord> line, double distance);

  // How far the land reaches, but no farther than the distance.
  double reach(double turn) const;
  bool is_free(double turn) const;  // for all of the distance

  OvCoord place(double turn, double distance) const;

  // The way of a full outline from the left of a flat end to its right, without these two corners.
  // It is empty where that is straight. The line's other end is given if that is flat and in reach.
  std::vector<OvCoord> flat_way(const OvLineEnd* other, double chord_height) const;

 private:
  struct Ray {
    double turn, length;
  };

  OvCoord mapped(const OvCoord& at) const;
  OvCoord unmapped(const OvCoord& at) const;
  double arc_step(double height) const;
  double add_lobe(double side, double limit, double height, std::vector<Ray>& way) const;
  void add_border(const Ray& from, const Ray& to, double height, std::vector<Ray>& way) const;
  std::vector<OvCoord> shared_land(const OvLineEnd& other, double height) const;

  const OvGlobe* const globe_;
  const OvCoord end_;
  const double distance_;

  // Around the end. A globe is projected from the opposite point, which keeps circles round.
  std::vector<OvCoord> line_;
  double onwards_ = 0;  // radians from the X axis
};

// How many points of a line, from its first or its last, lead out of reach of that end: no circle
// of the distance holds both the end and the last of them. All, if none is so far away.
int32_t ov_buffer_points_near_end(const OvGlobe* globe, std::span<const OvCoord> line,
                                  bool at_start, double distance);

// The flat way at the first or the last point of a line.
std::vector<OvCoord> ov_buffer_flat_way(const OvGlobe* globe, std::span<const OvCoord> line,
                                        bool at_start, bool both_flat, double distance,
                                        double chord_height);
