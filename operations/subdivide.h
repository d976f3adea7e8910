#pragma once

// Cutting one area into pieces with a grid of cells. The exported forms (glenvor/operations.h) and
// that of the parallel tracks are doors to this.

#include <functional>
#include <utility>

#include "runtime/block_cache.h"
#include "writers/write_back.h"

// Silences the progress of runs, and puts back what they leave in the context: a writer further out
// would take their grid and their output class for its own, and its next run would go on from them.
class KN_InnerRuns {
 public:
  explicit KN_InnerRuns(KN_Context& context)
      : context_(context),
        model_(context.model),
        run_settings_(std::exchange(context.run_settings, nullptr)),
        has_z_(context.output.has_z),
        has_m_(context.output.has_m),
        suppressed_(std::exchange(context.progress.suppressed, true)) {}
  ~KN_InnerRuns() {
    KN_Context_Forget_Grid(context_);
    context_.model = model_;
    context_.run_settings = run_settings_;
    context_.output.has_z = has_z_;
    context_.output.has_m = has_m_;
    context_.progress.suppressed = suppressed_;
  }
  KN_InnerRuns(const KN_InnerRuns&) = delete;
  KN_InnerRuns& operator=(const KN_InnerRuns&) = delete;

 private:
  KN_Context& context_;
  const OvCoordConversion model_;
  void* const run_settings_;
  const bool has_z_, has_m_, suppressed_;
};

// Equal cells over an envelope, numbered from 1, row by row from the south-west.
struct KN_CellGrid {
  KN_Mbr envelope;
  int32_t columns, rows;

  int64_t cells() const { return int64_t{columns} * rows; }
  KN_Mbr cell(int64_t number) const;
};

// The grid with so many columns and rows, or with fewer where cells would be less than six
// tolerances across: a run would collapse those, and lose what lies in them.
KN_CellGrid KN_CellGrid_Create(const KN_Mbr& envelope, int32_t columns, int32_t rows,
                               double tolerance);

struct KN_Subdivision {
  KN_Context& context;  // in which the runs take place: the output class's, or a private one
  KN_Class& output;
  KN_FeatureSink add;  // takes the pieces

  // A piece with so many segments that is also too large for the memory cache is cut again, 2 by 2,
  // the last such piece first. The cache may be null.
  int32_t most_segments;
  KN_MemoryCache* memory_cache;
  KN_OPTION option;

  int32_t slot;               // for the pieces that wait; each run takes the first free one besides
  bool cell_by_cell = false;  // a run for each cell, on what a clip leaves for it
};

// The area stays the caller's. On every way out the context has the slots, the current channel
// cache and the coordinate model that it had, so a writer can go on after it. The runs report no
// progress, and reset the context's counters of features read and segments made.
//
// Throws KN_STATUS_NOT_AREAS for the class, KN_STATUS_SUBDIVIDE_OPTION for the option or a grid
// without cells, KN_STATUS_NO_SHAPE without an area or a shape, KN_STATUS_BUSY without the slots,
// KN_STATUS_CLIP_POINT_IDS cell by cell for point identifiers, and what runs and sink throw.
void KN_Subdivide_Area(const KN_Subdivision& subdivision, const KN_Feature* area, int32_t columns,
                       int32_t rows);

// Copies the areas of a class that have at most so many segments, and gives the others to
// cut(area, segments). Takes slot 1, and gives the context a memory cache meanwhile.
void KN_Subdivide_Class(const KN_Mbr* area, int32_t most_segments, KN_Class& input,
                        KN_Class& output, const std::function<void(KN_Feature&, int32_t)>& cut);

// KN_OPTION_WITH_ATTRIBUTES or KN_OPTION_GEOMETRY_ONLY; throws KN_STATUS_SUBDIVIDE_OPTION.
KN_OPTION KN_Choose_Subdivide_Option(KN_OPTION option);

// An image in the context's current channel cache whose only feature is the area, as one of the
// class, with all its rows or with none. Its tables are finished.
KN_BlockPtr<KN_ClassImage> KN_Input_Load_Single_Feature(KN_Context& context, const KN_Feature& area,
                                                        KN_Class& cls, bool geometry_only);
