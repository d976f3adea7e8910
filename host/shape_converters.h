#pragma once

// The converters write shapes into the geometry tables of a class image: one record for each part
// of a line or area, one for each point. The overlay processor reads these records. Their 32-bit
// words, counted from 1:
//
//   1     feature number; the records of one feature follow each other
//   2     vertices in the XY block
//   3     bit 0 Z, bit 1 M, bit 2 point identifiers, bit 3 box; bits 4-19 a zone, bits 20-25 the
//         XY rank
//   4     0
//   5-6   weight, a double
//   7     parentage tuples
//   8     vertex rows
//   9-10  two values of the caller
//   then  the box of the whole shape: xmin, ymin, xmax, ymax
//         the XY block: x and y of each vertex
//         the vertex rows: +feature number, Z, M, identifier, as the shape has them
//         the parentage tuples: first vertex of the record from 1, segments, source
//
// A shape without Z, M and identifiers has no rows and keeps its repeated vertices. With them a
// vertex that repeats the one before is left out of the XY block; its row stays, with the feature
// number negated.
//
// All converters keep the image's extent and ranges up to date. They throw KN_STATUS_NO_SHAPE for a
// null shape, KN_STATUS_SHAPE_TYPE for one of the wrong kind, KN_STATUS_SHAPE_CURVES for curves,
// KN_STATUS_PARENTAGE for parentage that crosses the end of a part, KN_STATUS_MALFORMED_INPUT for a
// malformed or too large shape and for missing memory, and KN_STATUS_CHANNEL_RECORD when a record
// cannot be written. Records written before a failure stay.

#include "host/class_image.h"

struct KN_PartIndex;

// What all records of a feature have in common.
struct KN_RecordSource {
  int32_t feature = 1;
  double weight = 0;
  int32_t xy_rank = 0;
  int32_t values[2] = {};  // words 9 and 10
};

// Lines and areas. With `keeps_flat_z` the image remembers the Z of a feature that lies in one
// height.
void KN_ClassImage_Convert_Arcs(KN_ClassImage& image, KN_ImageTable& table, const int32_t* shape,
                                const int32_t* parentage, const KN_RecordSource& source,
                                bool keeps_flat_z = false);

// The same for the areas of a class. The processor would let a ring that is not closed run on into
// other features: KN_STATUS_MALFORMED_INPUT for it, and for points that belong to no ring.
void KN_ClassImage_Convert_Rings(KN_ClassImage& image, KN_ImageTable& table, const int32_t* shape,
                                 const int32_t* parentage, const KN_RecordSource& source,
                                 bool keeps_flat_z = false);

// The same for the buffers: gives the records a zone and leaves out parts whose start is negative.
void KN_ClassImage_Convert_Arcs_Buffer_Zone(KN_ClassImage& image, KN_ImageTable& table,
                                            const int32_t* shape, const int32_t* parentage,
                                            const KN_RecordSource& source, uint16_t zone,
                                            bool keeps_flat_z = false);

// Points and multipoints.
void KN_ClassImage_Convert_Points(KN_ClassImage& image, KN_ImageTable& table, const int32_t* shape,
                                  const KN_RecordSource& source);

// For relations: enter the feature in the index and, when the index says so, give each part or
// point a number of its own. Lines with Z that are hardly longer than the tolerance shrink to their
// centre; parts of no length go to the image's point table, all others to its line table.
void KN_ClassImage_Convert_Line_Parts(KN_ClassImage& image, const int32_t* shape,
                                      const int32_t* parentage, const KN_RecordSource& source,
                                      KN_PartIndex& index);
void KN_ClassImage_Convert_Point_Parts(KN_ClassImage& image, const int32_t* shape,
                                       const KN_RecordSource& source, KN_PartIndex& index);

// Writes a line or area that belongs to no class into the line table of a fresh image, as
// feature 1.
void KN_ClassImage_Add_Shape(KN_ClassImage& image, const int32_t* shape, const int32_t* parentage);
