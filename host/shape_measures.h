#pragma once

// Measures of a shape, read in place. They share nothing, so any thread may call them. Unless it is
// said otherwise, a shape is checked and refused as by KN_Shape_Read_Layout.

#include "host/shape_buffer.h"

struct OvGlobe;

struct KN_ShapeVertex {
  double x, y;

  bool strictly_inside(const KN_Mbr& box) const {
    return box.xmin < x && x < box.xmax && box.ymin < y && y < box.ymax;
  }
};

// Vertices count from 0 over the whole shape.
inline KN_ShapeVertex KN_Shape_Vertex(const int32_t* shape, const KN_ShapeLayout& layout,
                                      int32_t vertex) {
  return load<KN_ShapeVertex>(shape + layout.xy + int64_t{4} * vertex);
}

// Gives the two ends of each segment of a part to `visit`.
template <class Visit>
void KN_Shape_Each_Segment(const int32_t* shape, const KN_ShapeLayout& layout, int32_t part,
                           Visit&& visit) {
  const int32_t end = KN_Shape_Part_End(shape, layout, part);
  for (int32_t i = KN_Shape_Part_Begin(shape, layout, part) + 1; i < end; ++i)
    visit(KN_Shape_Vertex(shape, layout, i - 1), KN_Shape_Vertex(shape, layout, i));
}

// Without the holes, whichever way the rings run. 0 for what is no polygon.
double KN_Shape_Area(const int32_t* shape);

// Of one ring of a polygon, which may be marked: positive when it runs clockwise, negative for a
// hole.
double KN_Shape_Ring_Area(const int32_t* shape, const KN_ShapeLayout& layout, int32_t ring);

// Of a line, or of the rings of a polygon: along the geodesics of a globe, or without one in the
// plane. 0 for other shapes.
double KN_Shape_Length(const int32_t* shape, const OvGlobe* globe = nullptr);

// The constant with which a line or polygon is mirrored within its own box.
// KN_STATUS_SHAPE_WITHOUT_PARTS for other shapes.
double KN_Shape_Box_X_Sum(const int32_t* shape);

// Reverses a part with its Z, M and identifiers.
void KN_Shape_Reverse_Part(int32_t* shape, const KN_ShapeLayout& layout, int32_t part);

// Replaces every x of a line or polygon by `sum` - x and reverses every part, so that what was on
// its left stays there. Box, Z, M and identifiers go along, and marks on parts stay.
// KN_STATUS_SHAPE_WITHOUT_PARTS for other shapes, KN_STATUS_SHAPE_TYPE for an unknown type.
KN_Status KN_Shape_Mirror_X(int32_t* shape, double sum);

// What stands in front of a shape's points and values: the box around so many points, and the range
// of so many values, both ends of which are missing where all of them are.
KN_Mbr KN_Box_Of_Points(const int32_t* xy, int32_t count);
KN_Range KN_Range_Of_Values(const int32_t* values, int32_t count);

// Widens a rectangle to hold a feature's shape.
void KN_Mbr_Expand_By_Shape(KN_Mbr& rectangle, const KN_Feature& feature);

// The mean of the rings' least widths. A ring without width counts with the shorter side of the
// shape's envelope; a polygon without rings gives 0. KN_STATUS_NOT_A_POLYGON for what is no
// polygon.
KN_Status KN_Shape_Average_Ring_Size(const int32_t* shape, double& size);

// Whether a vertex lies inside the rectangle and not on its border. Throws KN_STATUS_SHAPE_CURVES
// for curves.
bool KN_Shape_Has_Vertex_In_Rectangle(const int32_t* shape, const KN_Mbr& rectangle);

// How many segments have such a vertex as an end, and how many there are.
// KN_STATUS_SEGMENTS_OF_POINT for a point and KN_STATUS_SEGMENTS_OF_MULTIPOINT for a multipoint.
// Throws KN_STATUS_SHAPE_CURVES for curves.
KN_Status KN_Shape_Count_Segments_In_Rectangle(const int32_t* shape, const KN_Mbr& rectangle,
                                               int32_t& inside, int32_t& total);
