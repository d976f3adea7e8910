#include "operations/subdivide.h"

#include <algorithm>
#include <cfenv>
#include <utility>
#include <vector>

#include "glenvor/operations.h"
#include "host/graph.h"
#include "host/mbr.h"
#include "host/progress.h"
#include "host/true_header.h"
#include "operations/frame.h"
#include "operations/options.h"
#include "request/feature_cache.h"
#include "runtime/channels.h"
#include "runtime/log.h"
#include "writers/subdivide.h"

namespace {

constexpr int32_t kSlotOfDoArea = 4, kSlotOfDoArea2 = 5;
constexpr int32_t kGridOfPieces = 2;

// Cells have the lowest rank, so that they yield to the area's vertices.
constexpr KN_FeatureClass kCells{.number = 3, .kind = KN_FTYPE_AREA, .weight = 1, .xy_rank = 63};

KN_BlockPtr<KN_ClassImage> new_image_of_areas(KN_Context& context, KN_Graph& graph) {
  KN_BlockPtr<KN_ClassImage> image = KN_New_Image(context);
  image->keeps_boxes = image->headers_extent = true;
  KN_ClassImage_Open_Tables(*image, graph, KN_FTYPE_AREA);
  return image;
}

class Subdivider {
 public:
  explicit Subdivider(const KN_Subdivision& job)
      : job_(job),
        geometry_only_(job.option == KN_OPTION_GEOMETRY_ONLY),
        tolerance_(job.output.graph->params.xy_tolerance),
        slot_(job.context, job.slot),
        stored_(job.output, job.context, job.slot) {}

  void cut(const KN_Feature& area, int32_t columns, int32_t rows) {
    const KN_CellGrid grid = grid_over(area, columns, rows);
    job_.cell_by_cell ? queue(area, grid) : run(&area, grid, 1, grid.cells());
    while (!waiting_.empty()) {
      const Piece piece = waiting_.back();
      waiting_.pop_back();
      job_.cell_by_cell ? cut_cell_by_cell(piece) : cut_at_once(piece);
    }
  }

 private:
  struct Piece {
    int64_t number;  // its identifier among the stored ones
    KN_CellGrid grid;
  };

  KN_CellGrid grid_over(const KN_Feature& piece, int32_t columns, int32_t rows) const {
    return KN_CellGrid_Create(KN_Shape_Get_Envelope(piece.shape), columns, rows, tolerance_);
  }

  void queue(KN_Feature piece, const KN_CellGrid& grid) {
    piece.id = stored_.features + 1;
    knfeaturecache_Add_Feature(stored_, piece, KN_CACHE_ALL_ROWS);
    waiting_.push_back({piece.id, grid});
  }

  void take_large_piece(KN_ResultWriter& writer) {
    const KN_CellGrid grid = grid_over(writer.feature, kGridOfPieces, kGridOfPieces);
    if (grid.cells() == 1) return job_.add(writer);  // it would come back unchanged for ever
    queue(writer.feature, grid);
    KN_ResultWriter_Release_Feature(writer);
  }

  void cut_at_once(const Piece& piece) {
    knfeaturecache_Finish(stored_);
    run(knfeaturecache_Get_Area_Feature(stored_, piece.number), piece.grid, 1, piece.grid.cells());
  }

  // The clip leaves edges along its rectangle, which must lie clear of the cell.
  void cut_cell_by_cell(const Piece& piece) {
    constexpr double kMarginInTolerances = 1000, kWidestMargin = 0.25;  // of the cell's width
    for (int64_t number = 1; number <= piece.grid.cells(); ++number) {
      const KN_Mbr cell = piece.grid.cell(number);
      const double margin =
          std::min(kWidestMargin * (cell.xmax - cell.xmin), kMarginInTolerances * tolerance_);
      knfeaturecache_Finish_With_Mode(stored_, {cell, margin});
      run(knfeaturecache_Get_Area_Feature(stored_, piece.number), piece.grid, number, number);
    }
  }

  KN_BlockPtr<KN_ClassImage> load_cells(const KN_CellGrid& grid, int64_t first, int64_t last) {
    KN_BlockPtr<KN_ClassImage> image = new_image_of_areas(job_.context, *job_.output.graph);
    KN_Feature cell;
    for (cell.id = first; cell.id <= last; ++cell.id) {
      const KN_SearchArea rectangle = KN_Search_In(grid.cell(cell.id));
      cell.shape = rectangle.get();
      KN_ClassImage_Add_Feature(*image, kCells, cell, {.attributes = KN_KeptAttributes::none});
    }
    KN_ClassImage_Finish_Tables(*image);
    return image;
  }

  // Overlays what is left of a piece, if anything, with the cells from `first` to `last`.
  void run(const KN_Feature* piece, const KN_CellGrid& grid, int64_t first, int64_t last) {
    if (!piece || KN_Shape_Read_Layout(piece->shape).points == 0) return;
    KN_Context& context = job_.context;
    const KN_OperationSlot slot(context, KN_ChannelCache_First_Free_Slot(context));
    KN_Progress_Reset_Counters(context);
    const auto area = KN_Input_Load_Single_Feature(context, *piece, job_.output, geometry_only_);
    knfeaturecache_Release_Feature(stored_);  // the run needs its room in the memory cache
    const auto cells = load_cells(grid, first, last);

    const auto request = KN_New_Request(context);
    request->memory_cache = job_.memory_cache;
    KN_Request_Setup(*request, KN_Setup::Areas_Subdivide, {.images = {area.get(), cells.get()}});
    KN_Run_Request(*request);
    KN_Request_Load_Refs(*request, KN_Refs::Overlay, KN_OPTION_INTERSECTION);
    KN_Request_Index_Polygon_Refs(*request);

    const auto writer = KN_New_Writer(*request, *area, cells.get());
    writer->memory_cache = job_.memory_cache;
    KN_Write_Areas_Subdivide_For_Size(*writer, job_.output, job_.most_segments, job_.add,
                                      [this](KN_ResultWriter& large) { take_large_piece(large); });
  }

  const KN_Subdivision& job_;
  const bool geometry_only_;
  const double tolerance_;
  const KN_OperationSlot slot_;
  knfeaturecache stored_;
  std::vector<Piece> waiting_;  // a stack, so the pieces of a piece come before its siblings
};

KN_Status subdivide_one(KN_Feature* area, int32_t most_segments, KN_Class* output, KN_OPTION option,
                        KN_MemoryCache* cache, int32_t columns, int32_t rows, bool cell_by_cell) {
  return KN_Run_Operation([&] {
    const KN_CountedOperation counted;
    KN_Class& cls = KN_Required(output);
    KN_Subdivide_Area({.context = *cls.graph->context,
                       .output = cls,
                       .add = KN_Sink_Add(cls),
                       .most_segments = most_segments,
                       .memory_cache = cache,
                       .option = option,
                       .slot = cell_by_cell ? kSlotOfDoArea2 : kSlotOfDoArea,
                       .cell_by_cell = cell_by_cell},
                      area, columns, rows);
  });
}

// Whether they are one class of the host, which may have been opened several times.
bool are_same(const KN_ClassName& a, const KN_ClassName& b) {
  return KN_Text(a.dataset) == KN_Text(b.dataset) && KN_Text(a.graph) == KN_Text(b.graph) &&
         KN_Text(a.name) == KN_Text(b.name);
}

void copy_feature(KN_Feature feature, KN_Class& output) {
  KN_Check(KN_Fid_Get_New(output.graph->context, &output, &feature.id));
  feature.second_id = 0;
  KN_Check(KN_Class_Add_Feature(&output, &feature));
}

}  // namespace

KN_Mbr KN_CellGrid::cell(int64_t number) const {
  const double width = (envelope.xmax - envelope.xmin) / columns;
  const double height = (envelope.ymax - envelope.ymin) / rows;
  const double x = envelope.xmin + static_cast<double>((number - 1) % columns) * width;
  const double y = envelope.ymin + static_cast<double>((number - 1) / columns) * height;
  return {x, y, x + width, y + height};
}

KN_CellGrid KN_CellGrid_Create(const KN_Mbr& envelope, int32_t columns, int32_t rows,
                               double tolerance) {
  constexpr double kNarrowestCell = 6;  // tolerances
  const auto fit = [&](int32_t wanted, double length) {
    const double room = length / (kNarrowestCell * tolerance);
    return tolerance > 0 && room < wanted ? static_cast<int32_t>(std::max(room, 1.0)) : wanted;
  };
  return {envelope, fit(columns, envelope.xmax - envelope.xmin),
          fit(rows, envelope.ymax - envelope.ymin)};
}

void KN_Subdivide_Area(const KN_Subdivision& subdivision, const KN_Feature* area, int32_t columns,
                       int32_t rows) {
  KN_Require_Kind(subdivision.output, KN_FTYPE_AREA);
  KN_Choose_Subdivide_Option(subdivision.option);
  if (columns < 1 || rows < 1) throw KN_STATUS_SUBDIVIDE_OPTION;
  if (!area || !area->shape) throw KN_STATUS_NO_SHAPE;
  const KN_InnerRuns inner(subdivision.context);
  KN_TrueHeader header;
  Subdivider(subdivision).cut(header.of(*area), columns, rows);
}

void KN_Subdivide_Class(const KN_Mbr* area, int32_t most_segments, KN_Class& input,
                        KN_Class& output, const std::function<void(KN_Feature&, int32_t)>& cut) {
  KN_Context& context = *input.graph->context;
  const KN_OperationSlot slot(context);
  const KN_SearchArea searched = KN_Search_In(area, *input.graph);
  const KN_OperationMemory memory(context);
  KN_Class_Describe(input, 1);  // refuses a weight or rank that no operation takes

  // The iterator of some hosts also meets what is added to the class meanwhile. Its pieces and
  // copies would be copied without end.
  const bool adds_to_input = are_same(input.name, output.name);
  std::vector<int64_t> there_first;
  if (adds_to_input) {
    KN_Read_Class(input, searched, [&](const KN_Feature& feature) {
      KN_Interrupt_Poll(context, input.graph);
      there_first.push_back(feature.id);
    });
    std::ranges::sort(there_first);
  }
  KN_Read_Class(input, searched, [&](KN_Feature feature) {
    if (adds_to_input && !std::ranges::binary_search(there_first, feature.id)) return;
    const int32_t segments = KN_Shape_Segments(KN_Shape_Read_Layout(feature.shape));
    segments <= most_segments ? copy_feature(feature, output) : cut(feature, segments);
  });
  if (KN_Log_Enabled()) KN_Context_Report_Feature_Counts(context);
}

KN_OPTION KN_Choose_Subdivide_Option(KN_OPTION option) {
  return KN_Choose_Option(option, {KN_OPTION_WITH_ATTRIBUTES, KN_OPTION_GEOMETRY_ONLY},
                          KN_STATUS_SUBDIVIDE_OPTION);
}

KN_BlockPtr<KN_ClassImage> KN_Input_Load_Single_Feature(KN_Context& context, const KN_Feature& area,
                                                        KN_Class& cls, bool geometry_only) {
  KN_BlockPtr<KN_ClassImage> image = new_image_of_areas(context, *cls.graph);
  KN_ClassImage_Open_Attribute_Channel(*image, true);
  const auto kept = geometry_only ? KN_KeptAttributes::none : KN_KeptAttributes::all_rows;
  KN_ClassImage_Add_Feature(*image, KN_Class_Describe(cls), area, {.attributes = kept});
  KN_ClassImage_Finish_Tables(*image);
  return image;
}

KN_Status KN_Areas_Subdivide_For_Size_DoArea(KN_Feature* area, int32_t most_segments,
                                             KN_Class* output, KN_OPTION option,
                                             KN_MemoryCache* cache, int32_t columns, int32_t rows) {
  return subdivide_one(area, most_segments, output, option, cache, columns, rows, false);
}

KN_Status KN_Areas_Subdivide_For_Size_DoArea2(KN_Feature* area, int32_t most_segments,
                                              KN_Class* output, KN_OPTION option,
                                              KN_MemoryCache* cache, int32_t columns,
                                              int32_t rows) {
  return subdivide_one(area, most_segments, output, option, cache, columns, rows, true);
}

KN_Status KN_Areas_Subdivide_For_Size(const KN_Mbr* area, int32_t most_segments, KN_Class* input,
                                      KN_Class* output, KN_OPTION option, int32_t grid_dimension) {
  const auto body = [&] {
    const KN_CountedOperation counted;
    KN_Log_Operation_Banner("KN_Areas_Subdivide_For_Size");
    KN_Require_Kind(KN_Required(input), KN_FTYPE_AREA);
    KN_Require_Kind(KN_Required(output), KN_FTYPE_AREA);
    const KN_OPTION chosen = KN_Choose_Subdivide_Option(option);
    const auto cut = [&](KN_Feature& large, int32_t segments) {
      const int32_t dimension = grid_dimension > 1
                                    ? grid_dimension
                                    : KN_Subdivide_Grid_Dimension(segments, most_segments);
      // A run would refuse such a speck, and so end the work on the whole class.
      const KN_CellGrid grid = KN_CellGrid_Create(KN_Shape_Get_Envelope(large.shape), dimension,
                                                  dimension, output->graph->params.xy_tolerance);
      if (grid.cells() == 1) return copy_feature(large, *output);
      KN_Subdivide_Log(segments, most_segments, dimension, true);
      KN_Check(KN_Areas_Subdivide_For_Size_DoArea(&large, most_segments, output, chosen,
                                                  input->graph->context->memory.cache, dimension,
                                                  dimension));
    };
    KN_Subdivide_Class(area, most_segments, *input, *output, cut);
  };
  const KN_Status status = KN_Run_Operation(body, {input});
  if (!status.ok()) std::fesetenv(FE_DFL_ENV);
  return status;
}
