#pragma once

// A point near a tile border reaches the seam image once from every tile that has it. Before the
// seams are dissolved, the repeats are taken out of the image.

#include <span>

#include "host/class_image.h"

// Consecutive records of the image's point table that one tile left for one group of sources.
struct KN_PointGroup {
  int32_t key;  // of the sources
  int32_t first_record, records;
  int32_t value;  // the tile
};

// Groups of one key follow each other. Among them, a point is taken out when its place, its Z and
// its identifier were first met under another value. The graph's tolerances hold for that, since
// each tile works a crossing out by itself. The record stays, with the feature number 0, which runs
// pass over. The image lies in the context's current channel cache.
//
// Throws KN_STATUS_PRE_INTEGRATED the second time on an image, KN_STATUS_IMAGE_RECORD when a record
// cannot be read, KN_STATUS_RESULT_WRITE when it cannot be marked, and {3, status} when the
// processor's reader has no memory.
void KN_ClassImage_PreIntegrate_Point_Groups(KN_ClassImage& image,
                                             std::span<const KN_PointGroup> groups);
