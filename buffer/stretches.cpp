/*
 * Cuts the records of an image into stretches that share their end vertices, and for a geodesic
 * buffer halves the rings that were left whole.
 */
#include "buffer/stretches.h"

#include "request/feature_assembly.h"

KN_StretchTable KN_StretchTable_Fill(const KN_ClassImage& image, KN_FTYPE kind, int32_t limit,
                                     bool skips_single) {
  constexpr int32_t kFirstRecord = 2;  // behind the table's header
  constexpr int32_t kSlack = 10;
  const KN_ImageTable& table = image.kind(kind).geometry;
  KN_StretchTable stretches;
  KN_ResultHeader header;
  for (int32_t record = kFirstRecord;
       KN_ResultWriter_Read_Header(*table.cache, table.channel, record, header); ++record) {
    if (header.vertices < (skips_single ? 2 : 1)) continue;
    int32_t first = 1, left = header.vertices;
    // Steps by one less than the limit, so that the end vertex is used twice. With a limit of 400,
    // a record of 1000 vertices gives 1 to 400, 400 to 799 and 799 to 1000.
    for (; left - kSlack > limit; first += limit - 1, left -= limit - 1)
      stretches.push_back({{record, first, limit}, false});
    stretches.push_back({{record, first, left}, true});
  }
  return stretches;
}

KN_StretchTable KN_StretchTable_Fill_Rings(const KN_ClassImage& image) {
  constexpr int32_t kFewestHalved = 5;
  const KN_StretchTable whole = KN_StretchTable_Fill(image, KN_FTYPE_AREA, kStretchVertices, true);
  KN_StretchTable stretches;
  for (const KN_Stretch& ring : whole) {
    const bool is_uncut = ring.first == 1 && ring.ends_record;
    if (!image.context->buffer.globe || !is_uncut || ring.count < kFewestHalved) {
      stretches.push_back(ring);
      continue;
    }
    // Five vertices give 1 to 2 and 2 to 5; the added 1 accounts for the shared vertex.
    const int32_t half = ring.count / 2;
    stretches.push_back({{ring.record, 1, half}, false});
    stretches.push_back({{ring.record, half, ring.count - half + 1}, true});
  }
  return stretches;
}
