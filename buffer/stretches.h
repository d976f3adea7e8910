#pragma once

// Long lines and rings are outlined in stretches, which bounds the work of one run and gives tracks
// something to share. Neighbours have their end vertex in common, so their buffers overlap.

#include <vector>

#include "buffer/outline/runs.h"
#include "host/class_image.h"

constexpr int32_t kStretchVertices = 400;
constexpr int32_t kWholeRecords = INT32_MAX;

struct KN_Stretch : OvBufferStretch {
  bool ends_record;
};

// In the order of records and vertices.
using KN_StretchTable = std::vector<KN_Stretch>;

// Cuts the records of an image's table into stretches of `limit` vertices. The last of a record has
// up to ten more, and at least twelve unless it is the only one. Records without vertices get none,
// nor with `skips_single` those of one. Throws KN_STATUS_RESULT_RECORD.
KN_StretchTable KN_StretchTable_Fill(const KN_ClassImage& image, KN_FTYPE kind, int32_t limit,
                                     bool skips_single);

// The rings of an image. For a geodesic buffer one of five vertices or more is cut in two at least.
KN_StretchTable KN_StretchTable_Fill_Rings(const KN_ClassImage& image);
