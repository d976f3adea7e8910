#pragma once

// A seam file lists the results that tiles have cut, one record for each piece. The pieces of a key
// follow each other and are to be joined into one feature; their geometry and rows lie in the seam
// image.

#include <cstdint>

constexpr char kSeamSuffix[] = ".xprf";  // behind a run's output root; a share adds its number

struct KN_SeamPieceRecord {
  int32_t key;                                // the same for all pieces that belong together
  int32_t sequence;                           // counts the pieces as they were staged
  int32_t count;                              // pieces of the key
  int32_t first_record, part_count;           // its geometry
  int32_t attribute_record, attribute_count;  // its rows; 0 without any
  int32_t record_number;                      // its feature number

  // The tile that made it. In the copy that a track makes of its lines or points: the first record
  // that the piece has in the operation's seam image.
  int32_t tile;
};

constexpr int32_t kSeamRecordWords = 9;
static_assert(sizeof(KN_SeamPieceRecord) == 4 * kSeamRecordWords);
