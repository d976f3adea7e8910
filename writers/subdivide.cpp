/*
 * Deals with areas that have too many segments for one feature. A finished shape is measured
 * against a segment limit and the room in the memory pool; one that fits goes to a callback that
 * adds it, another is handed to a callback that cuts it with a square grid sized from its segment
 * count. The other writers make features from the result of a cut, one for each group of polygon
 * runs or one for a whole tile, and pass what is still too large to a second callback.
 */
#include "writers/subdivide.h"

#include <algorithm>

#include "glenvor/host_data.h"
#include "runtime/log.h"
#include "writers/dissolve.h"

namespace {

// Cells along one side, so a cut makes from 4 to 2500 cells.
constexpr int32_t kSmallestGrid = 2, kLargestGrid = 50;

bool exceeds_pool(const KN_ResultWriter& writer, const KN_ShapeLayout& layout,
                  int32_t most_segments) {
  return KN_ResultWriter_Shape_Exceeds_Pool(writer, KN_Shape_Segments(layout), layout.parts,
                                            most_segments, layout.has_z, layout.has_m);
}

// Gives the writer's feature the rows of the area that is cut, if the first polygon reference names
// it.
void KN_Write_Load_Source_Attribute_Rows(KN_ResultWriter& writer) {
  // No reference, or a first one of another layer, is no failure: the feature then goes on without
  // rows.
  const KN_RefRecord* first = writer.request->polygon_refs->first();
  if (first && first->layer == 1)
    KN_ResultWriter_Load_Attribute_Rows(writer, KN_FTYPE_AREA, first->source,
                                        KN_KeptAttributes::all_rows);
}

}  // namespace

int32_t KN_Subdivide_Grid_Dimension(int32_t segments, int32_t most_segments) {
  int32_t dimension = kSmallestGrid;
  // The average drops its fraction. For 1000 segments and a limit of 100 it is 250, 111 and then
  // 62, so the answer is 4. At 50 the search ends whatever the average, and cells may then still
  // hold more than the limit.
  while (dimension < kLargestGrid && segments / (dimension * dimension) > most_segments)
    ++dimension;
  return dimension;
}

void KN_Subdivide_Log(int32_t segments, int32_t most_segments, int32_t dimension, bool echoed) {
  if (!KN_Log_Enabled()) return;
  constexpr char kText[] = "-- Subdividing Feature with %d Segs: MaxSegs %d GridDim %d\n";
  if (echoed)
    KN_Log_Print_Both(kText, segments, most_segments, dimension);
  else
    KN_Log_Print(KN_Log_Stream(), kText, segments, most_segments, dimension);
}

int32_t KN_Write_Segment_Limit(const KN_ResultWriter& writer, bool has_parentage, bool has_values) {
  // With a lower limit of 1000 and an upper one of 5000, values without parentage give 2500. With
  // parentage, the half of 1000 is raised to 1000 again, so values make no difference there.
  int32_t limit = has_parentage ? writer.lower_segments : writer.upper_segments;
  if (has_values) limit /= 2;
  return std::max(limit, writer.lower_segments);
}

void KN_Write_Add_Or_Subdivide(KN_ResultWriter& writer, KN_Class& output, const KN_FeatureSink& add,
                               const KN_Subdivider& subdivide, KN_OPTION option) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(writer.feature.shape);
  const int32_t most_segments =
      KN_Write_Segment_Limit(writer, writer.feature.parentage, layout.has_z || layout.has_m);
  if (!exceeds_pool(writer, layout, most_segments)) return add(writer);

  const int32_t segments = KN_Shape_Segments(layout);
  const int32_t dimension = KN_Subdivide_Grid_Dimension(segments, most_segments);
  KN_Subdivide_Log(segments, most_segments, dimension, false);
  // Assembly and shape each hold a third of the memory cache, and the inner runs need that room.
  KN_ResultWriter_Reset_Feature(writer);
  KN_Check(subdivide(&writer.feature, most_segments, &output, option, writer.memory_cache,
                     dimension, dimension));
  KN_ResultWriter_Release_Feature(writer);
}

void KN_Write_Areas_Subdivide_For_Size(KN_ResultWriter& writer, KN_Class& output,
                                       int32_t most_segments, const KN_FeatureSink& add,
                                       const KN_FeatureSink& queue) {
  KN_Write_Start(writer, output);
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, ".poly");
  KN_RunIndex_Walk(*writer.request->polygon_runs, [&](const KN_Run& run, bool ends_group) {
    // Runs before the last of a group just add their parts to the assembly, which so gathers all
    // pieces of a cell before one feature is made of them.
    KN_ResultWriter_Assemble_Feature(writer,
                                     KN_Write_Read_Record(writer, channel, run.first->element));
    if (!ends_group) return;
    KN_Write_Make_Feature(writer, KN_SHAPE_POLYGON);
    // The rows come before the choice of the sink, so that `queue` gets them as well as `add`.
    KN_Write_Load_Source_Attribute_Rows(writer);
    const KN_ShapeLayout layout = KN_Shape_Read_Layout(writer.feature.shape);
    (exceeds_pool(writer, layout, most_segments) ? queue : add)(writer);
  });
}

void KN_Write_Areas_Subdivide_With_Tiles(KN_ResultWriter& writer, KN_Class& output,
                                         int32_t most_segments, const KN_FeatureSink& too_large) {
  constexpr int32_t kOnlyArea = 1;
  KN_Write_Areas_Dissolve_Into_Feature(writer, output, [&](KN_ResultWriter&) {
    KN_ResultWriter_Load_Attribute_Rows(writer, KN_FTYPE_AREA, kOnlyArea,
                                        KN_KeptAttributes::all_rows);
    // The identifier is taken before the size is known, so `too_large` also receives a numbered
    // feature.
    KN_Check(KN_Fid_Get_New(writer.context, &output, &writer.feature.id));
    writer.feature.second_id = 0;
    const int32_t segments = KN_Shape_Segments(KN_Shape_Read_Layout(writer.feature.shape));
    // The count alone decides here, without a look at the memory pool. A feature with exactly the
    // limit is still added.
    if (segments <= most_segments) return KN_Write_Add_Numbered_Feature(writer, output);
    if (KN_Log_Enabled())
      KN_Log_Print(KN_Log_Stream(), "-- Subdividing feature with %d Segs: MaxSegs %d\n", segments,
                   most_segments);
    too_large(writer);
  });
}
