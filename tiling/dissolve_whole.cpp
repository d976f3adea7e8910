// All areas melted into one feature. One run does that, and its references tell the rows. But where
// areas lie in heaps, it would meet every crossing within them, so neighbours are merged
// beforehand, at the precision of the grid.
//
// In the references of the last run a merged area stands for its origins. That is true only while
// it stays in one piece there: else they take its place, and the run is made anew.

#include <cmath>
#include <set>
#include <utility>

#include "glenvor/operations.h"
#include "host/progress.h"
#include "host/shape_measures.h"
#include "operations/frame.h"
#include "operations/subdivide.h"
#include "runtime/channels.h"
#include "runtime/lent_value.h"
#include "runtime/log.h"
#include "tiling/heaps.h"
#include "tiling/merge.h"
#include "writers/dissolve.h"

namespace {

constexpr int32_t kSteps = 16;     // of which the processor reports all but two
constexpr double kLeastWidth = 6;  // tolerances, of a ring that can be merged

using Request = KN_BlockPtr<KN_OverlayRequest>;

Request melt(KN_ClassImage& image) {
  Request request = KN_Run_Setup(KN_Setup::Areas_Dissolve_Into_Feature, {.images = {&image}});
  KN_Request_Load_Refs(*request, KN_Refs::All);
  return request;
}

// ---- What the image of the input holds

// Gives read(cache, header) the records of each area, and calls end(number) after the last of them.
template <class Read, class End>
void each_area(const KN_ClassImage& image, Read&& read, End&& end) {
  constexpr int32_t kFirstRecord = 2;  // behind the header of the table
  const KN_ImageTable& table = image.kind(KN_FTYPE_AREA).geometry;
  KN_ResultHeader header;
  int32_t number = 0;
  for (int32_t record = kFirstRecord;
       KN_ResultWriter_Read_Header(*table.cache, table.channel, record, header); ++record) {
    if (number && header.label != number) end(number);
    number = header.label;
    read(*table.cache, header);
  }
  if (number) end(number);
}

// Vertices within a heap still have a say in the values of others, so such areas are not merged.
bool lies_in_heaps(const KN_ClassImage& image) {
  constexpr int32_t kBox = sizeof(KN_ResultHeader) / sizeof(int32_t) + 1;
  std::vector<KN_Mbr> boxes;
  KN_Mbr box;
  bool has_values = false;
  each_area(
      image,
      [&](KN_ChannelCache& cache, const KN_ResultHeader& header) {
        has_values |= header.has_values();
        KN_Channel_Check(KN_Channel_Read(cache, kBox, sizeof box / sizeof(int32_t), &box));
      },
      [&](int32_t) { boxes.push_back(box); });
  return !has_values && KN_Areas_Lie_In_Heaps(boxes);
}

KN_KeptShapes read_areas(KN_ClassImage& image, KN_ParentageNumbers& numbers) {
  const auto reader = KN_New_Record<KN_ResultWriter>(KN_STATUS_NO_WRITER_MEMORY, &image, nullptr,
                                                     nullptr, nullptr, nullptr);
  KN_KeptShapes areas;
  each_area(
      image,
      [&](KN_ChannelCache& cache, const KN_ResultHeader& header) {
        KN_ResultWriter_Assemble_Cached_Feature(*reader, cache, header);
      },
      [&](int32_t number) {
        KN_ResultWriter_Make_Shape(*reader, KN_SHAPE_POLYGON, false, false, false);
        KN_ResultWriter_Copy_Segment_Parentage(*reader);
        numbers.number(reader->feature);
        areas.emplace_back(reader->feature).number = number;
        KN_ResultWriter_Release_Feature(*reader);
      });
  return areas;
}

// ---- Merging

// What is hardly wider than the tolerance may vanish in the last run, with its row.
bool is_thin(const int32_t* shape, double tolerance) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape);
  for (int32_t ring = 0; ring < layout.parts; ++ring) {
    double length = 0;
    KN_Shape_Each_Segment(shape, layout, ring, [&](KN_ShapeVertex from, KN_ShapeVertex to) {
      length += std::hypot(to.x - from.x, to.y - from.y);
    });
    const double size = std::abs(KN_Shape_Ring_Area(shape, layout, ring));
    if (2 * size < kLeastWidth * tolerance * length) return true;
  }
  return false;
}

KN_KeptShapes merge(KN_Class& cls, KN_KeptShapes areas) {
  KN_Graph& graph = *cls.graph;
  std::vector<KN_Mbr> boxes;
  for (KN_KeptShape& area : areas) boxes.push_back(KN_Shape_Box(area.feature().shape));
  KN_KeptShapes thin, wide;
  for (const std::size_t position : KN_Sort_By_Place(boxes)) {
    KN_KeptShape& area = areas[position];
    (is_thin(area.feature().shape, graph.params.xy_tolerance) ? thin : wide)
        .push_back(std::move(area));
  }
  const KN_InnerRuns quiet(*graph.context);
  KN_KeptShapes merged = KN_Merge_Neighbours({.context = *graph.context,
                                              .graph = graph,
                                              .cls = KN_Class_Describe(cls, 1),
                                              .target = {cls, false, false},
                                              .keeps_origins = true},
                                             std::move(wide));
  std::ranges::move(thin, std::back_inserter(merged));
  return merged;
}

// Puts the origins of areas that lie in several polygons in their place. False when there are none.
bool take_apart(KN_RefTable& refs, KN_KeptShapes& areas) {
  std::vector<int32_t> pieces(areas.size());
  for (const KN_RefRecord* ref = refs.first(); ref; ref = KN_RefTable::after(ref))
    ++pieces[ref->source - 1];
  KN_KeptShapes next;
  std::set<const KN_KeptShape*> taken;  // an origin may lie in several areas itself
  for (std::size_t i = 0; i < areas.size(); ++i) {
    if (pieces[i] < 2 || areas[i].origins.empty()) {
      next.push_back(std::move(areas[i]));
      continue;
    }
    for (const auto& origin : areas[i].origins)
      if (taken.insert(origin.get()).second) next.push_back(*origin);
  }
  areas = std::move(next);
  return !taken.empty();
}

void add_numbers(const KN_KeptShape& area, std::set<int32_t>& numbers) {
  if (area.origins.empty()) numbers.insert(area.number);
  for (const auto& origin : area.origins) add_numbers(*origin, numbers);
}

// The references of a run over merged areas, as if it had been made over the input.
std::unique_ptr<KN_RefTable> refs_to_input(KN_RefTable& refs, const KN_KeptShapes& areas) {
  auto named = std::make_unique<KN_RefTable>();
  std::set<int32_t> numbers;
  for (const KN_RefRecord* ref = refs.first(); ref;) {
    const int32_t polygon = ref->element;
    add_numbers(areas[ref->source - 1], numbers);
    ref = KN_RefTable::after(ref);
    if (ref && ref->element == polygon) continue;
    for (const int32_t number : std::exchange(numbers, {})) named->insert({polygon, 1, number});
  }
  return named;
}

Request melt_merged(KN_Class& cls, KN_KeptShapes areas) {
  const KN_FeatureClass description = KN_Class_Describe(cls, 1);
  KN_Context& context = *cls.graph->context;
  for (bool repeats = false;; repeats = true) {
    // The host has had the steps of a run then.
    const KN_LentValue quiet(context.progress.suppressed, repeats || context.progress.suppressed);
    const auto image = KN_New_Image(context);
    image->keeps_boxes = true;
    KN_ClassImage_Open_Tables(*image, *cls.graph, KN_FTYPE_AREA);
    for (int64_t id = 0; KN_KeptShape & area : areas) {
      KN_Feature feature = area.feature();
      feature.id = ++id;
      KN_ClassImage_Add_Feature(*image, description, feature,
                                {.attributes = KN_KeptAttributes::none});
    }
    KN_ClassImage_Finish_Tables(*image);
    Request request = melt(*image);
    if (!take_apart(*request->polygon_refs, areas)) {
      request->polygon_refs = refs_to_input(*request->polygon_refs, areas);
      return request;
    }
  }
}

}  // namespace

KN_Status KN_Areas_Dissolve_Into_Feature(const KN_Mbr* area, KN_Class* input, KN_Class* output) {
  const auto body = [&] {
    KN_Log_Operation_Banner("KN_Areas_Dissolve_Into_Feature");
    KN_Require_Kind(KN_Required(input), KN_FTYPE_AREA);
    KN_Require_Kind(KN_Required(output), KN_FTYPE_AREA);
    KN_Context& context = *input->graph->context;
    const KN_OperationSlot slot(context);
    const auto image = KN_Load_Only_Input(*input, area, kSteps);
    const bool merges = lies_in_heaps(*image);
    KN_ParentageNumbers numbers;
    const Request request =
        merges ? melt_merged(*input, merge(*input, read_areas(*image, numbers))) : melt(*image);
    KN_Write_Areas_Dissolve_Into_Feature(*KN_New_Writer(*request, *image), *output,
                                         [&, add = KN_Sink_Add(*output)](KN_ResultWriter& writer) {
                                           if (merges) numbers.restore(writer.feature);
                                           add(writer);
                                         });
    KN_Progress_Steps_Completed(context, 1);
  };
  return KN_Run_Operation(body, {input});
}
