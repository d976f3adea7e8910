#pragma once

// Labeled areas that are built tile by tile. A polygon in a tile's inner box is finished, and so
// are its labels. Any other waits as a piece until the region merge has joined it, and its labels
// wait with it, since they must point at the whole. So does a label on a line between two pieces:
// if they become one area, that line bounds nothing and the label is the area's.

#include <map>
#include <vector>

#include "tiling/base/region_merge.h"
#include "writers/write_back.h"

struct KN_TiledLabels {
  KN_Class &areas, &labels;
  KN_ClassImage &area_seams, &label_seams;  // each with a store
  KN_RegionMerge merge = {};

  // What the writers remember from tile to tile.
  struct Waiting {
    int64_t id, second_id;
    int32_t piece;  // its feature number among the area seams
  };
  struct Doubtful {
    int64_t second_id;
    bool is_placed;

    // Unless it is placed.
    std::vector<int32_t> shape = {};
    KN_AttributeRows row = {};  // among the area seams
  };
  std::vector<Waiting> waiting = {};          // the label staged as number n at n - 1
  std::map<int64_t, Doubtful> doubtful = {};  // on a line, or in a second tile too; by identifier
  std::map<int32_t, int64_t> area_of_piece = {};  // at the host
};

// One tile, whose image is the writer's first; the references are those of KN_Refs::Labeled_Tile.
// Adds or stages the polygons, then updates or stages their labels. Failures are those of labels.h.
void KN_Write_Labeled_Areas_Tiled(KN_ResultWriter& writer, KN_TiledLabels& tiled);

// Adds the polygons of the seam run, the first of each region with the rows of all its labels.
// Labels on lines that have vanished inside a polygon are updated with it.
void KN_Write_Labeled_Areas_Seams(KN_ResultWriter& writer, KN_TiledLabels& tiled);

// After that: updates the waiting labels whose piece has become part of an area, and deletes the
// others.
void KN_Write_Labeled_Areas_Labels_Seams(KN_ResultWriter& writer, KN_TiledLabels& tiled);

// After the last tile: deletes the doubtful labels that have found no area.
void KN_Write_Delete_Unplaced_Labels(const KN_TiledLabels& tiled);
