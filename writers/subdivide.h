#pragma once

// Areas that are too large for one feature: how a writer notices one, and the pieces into which a
// run with a grid of cells cuts it (operations/subdivide.h).

#include <functional>

#include "writers/write_back.h"

// The columns, and rows, of the smallest grid from 2 to 50 whose cells get at most so many segments
// on average.
int32_t KN_Subdivide_Grid_Dimension(int32_t segments, int32_t most_segments);

// Writes the line that announces a subdivision into the engine log, or to standard output too.
// Only while logging is on.
void KN_Subdivide_Log(int32_t segments, int32_t most_segments, int32_t dimension, bool echoed);

// ---- Oversized output

// How many segments the writer allows a feature. The values are Z or M.
int32_t KN_Write_Segment_Limit(const KN_ResultWriter& writer, bool has_parentage, bool has_values);

// KN_Areas_Subdivide_For_Size_DoArea or one of its siblings, which lie above the writers.
using KN_Subdivider = std::function<KN_Status(
    KN_Feature* area, int32_t most_segments, KN_Class* output, KN_OPTION option,
    KN_MemoryCache* cache, int32_t columns, int32_t rows)>;

// Gives the writer's finished area to `add`, unless it has as many segments as the writer allows
// and is too large for the writer's memory cache: then `subdivide` adds its pieces to the class,
// and what it answers is thrown. Releases the feature. The current record may be another
// afterwards.
void KN_Write_Add_Or_Subdivide(KN_ResultWriter& writer, KN_Class& output, const KN_FeatureSink& add,
                               const KN_Subdivider& subdivide,
                               KN_OPTION option = KN_OPTION_WITH_ATTRIBUTES);

// ---- The pieces. Layer 1 is the one area that is cut, with all its rows or none.

// Makes a feature of the pieces in each cell. One that KN_ResultWriter_Shape_Exceeds_Pool finds too
// large goes to `queue`, any other to `add`. The polygon references are loaded and indexed.
void KN_Write_Areas_Subdivide_For_Size(KN_ResultWriter& writer, KN_Class& output,
                                       int32_t most_segments, const KN_FeatureSink& add,
                                       const KN_FeatureSink& queue);

// Makes one feature of all that a run has left of the area in a tile, and adds it, unless it has
// more segments than that. No references are loaded.
void KN_Write_Areas_Subdivide_With_Tiles(KN_ResultWriter& writer, KN_Class& output,
                                         int32_t most_segments, const KN_FeatureSink& too_large);
