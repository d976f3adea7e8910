#include "tiling/merge.h"

#include <algorithm>
#include <cinttypes>
#include <iterator>
#include <optional>
#include <span>
#include <utility>

#include "host/progress.h"
#include "host/shape_measures.h"
#include "runtime/channels.h"
#include "runtime/log.h"
#include "tiling/heaps.h"
#include "tiling/tracks.h"

namespace {

// Found by the times of heaps, scattered circles, strips and parcels. Half or twice as much changes
// them by a quarter at most. Far off they cost more: with 100 segments parcels take half as long
// again, with 64 areas heaps 3 to 10 times as long, with 16 branches deep heaps twice.
constexpr int64_t kGroupSegments = 600;
constexpr std::size_t kFewAreas = 8;  // in one group, however large they are
constexpr std::size_t kBranches = 4;  // groups that make one of the next level

// Of the segments, left by a dissolve. Above it the next level would be in vain: without this
// scattered circles take 2 to 3 times as long.
constexpr double kWorthwhile = 0.9;

// Of a batch. A heap that is cut between batches is whole again in the tile stage, to which a run
// with more than twice as many is left: only tiles can divide a huge area. Sizes from 25,000 to
// 1,000,000 are about as fast; with 5,000 deep heaps take a quarter longer.
constexpr int32_t kBatchSegments = 50'000;

int64_t segments_of(KN_KeptShape& area) {
  return KN_Shape_Segments(KN_Shape_Read_Layout(area.feature().shape));
}

int64_t segments_of(std::span<KN_KeptShape> areas) {
  int64_t segments = 0;
  for (KN_KeptShape& area : areas) segments += segments_of(area);
  return segments;
}

// What the last dissolves were given and have kept.
struct Merged {
  KN_KeptShapes areas;
  int64_t given = 0, kept = 0;  // segments
};

// Tells the polygons of a run which areas lie in them. False when an area that was merged itself
// has come apart: which of its own origins lie in which polygon, nobody knows then.
bool note_origins(KN_RefTable& refs, std::span<KN_KeptShape> areas, KN_KeptShapes& polygons) {
  std::vector<int32_t> pieces(areas.size());
  for (const KN_RefRecord* ref = refs.first(); ref; ref = KN_RefTable::after(ref))
    if (++pieces[ref->source - 1] > 1 && !areas[ref->source - 1].origins.empty()) return false;
  std::vector<std::shared_ptr<KN_KeptShape>> origins;
  for (KN_KeptShape& area : areas)
    origins.push_back(std::make_shared<KN_KeptShape>(std::move(area)));
  for (const KN_RefRecord* ref = refs.first(); ref; ref = KN_RefTable::after(ref))
    polygons[ref->element - 1].origins.push_back(origins[ref->source - 1]);
  return true;
}

// Takes the areas only if it answers what they have become.
std::optional<KN_KeptShapes> run(const KN_Merge& merge, std::span<KN_KeptShape> areas) {
  const KN_OperationSlot slot(merge.context, KN_ChannelCache_First_Free_Slot(merge.context));
  const auto image = KN_New_Image(merge.context);
  KN_ClassImage_Open_Tables(*image, merge.graph, KN_FTYPE_AREA);
  for (int64_t id = 0; KN_KeptShape & area : areas) {
    KN_Feature feature = area.feature();
    feature.id = ++id;
    KN_ClassImage_Add_Feature(*image, merge.cls, feature,
                              {.attributes = KN_KeptAttributes::none, .zone = 0});
  }
  KN_ClassImage_Finish_Tables(*image);
  const auto request = KN_Run_Setup(KN_Setup::Areas_Dissolve_Batch, {.images = {image.get()}});
  KN_KeptShapes polygons;
  KN_Write_Buffer_Areas(*KN_New_Writer(*request, *image), merge.target,
                        {.one_feature = false, .host_numbers = false},
                        [&](KN_Feature& polygon) { polygons.emplace_back(polygon); });
  if (merge.keeps_origins) {
    KN_Request_Load_Refs(*request, KN_Refs::All);
    if (!note_origins(*request->polygon_refs, areas, polygons)) return {};
  }
  return polygons;
}

Merged dissolve(const KN_Merge& merge, KN_KeptShapes areas) {
  Merged merged{{}, segments_of(areas)};
  const KN_RefusalWatch watch;
  try {
    if (merged.given <= 2 * kBatchSegments)
      if (auto polygons = run(merge, areas)) areas = std::move(*polygons);
  } catch (const KN_Status& status) {
    if (status.kind != KN_KIND_PROCESSOR || watch.host_refused()) throw;
  }
  merged.areas = std::move(areas);
  merged.kept = segments_of(merged.areas);
  return merged;
}

KN_Spread spread_of(std::span<KN_KeptShape> areas) {
  KN_Spread spread;
  for (KN_KeptShape& area : areas) spread.add(KN_Shape_Get_Envelope(area.feature().shape));
  return spread;
}

// The areas stand in the order of their places.
Merged merge_levels(const KN_Merge& merge, std::span<KN_KeptShape> areas) {
  const int64_t segments = segments_of(areas);
  if (segments <= kGroupSegments || areas.size() <= kFewAreas) {
    const KN_Spread spread = spread_of(areas);
    if (areas.size() <= kFewAreas || !spread.is_heap()) {
      KN_KeptShapes group{std::move_iterator(areas.begin()), std::move_iterator(areas.end())};
      if (spread.is_loose()) return {std::move(group), segments, segments};
      return dissolve(merge, std::move(group));
    }
  }
  Merged all;
  for (std::size_t branch = 0; branch < kBranches; ++branch) {
    const std::size_t first = areas.size() * branch / kBranches;
    const std::size_t end = areas.size() * (branch + 1) / kBranches;
    Merged part = merge_levels(merge, areas.subspan(first, end - first));
    std::ranges::move(part.areas, std::back_inserter(all.areas));
    all.given += part.given;
    all.kept += part.kept;
  }
  // Thin strips that cross seem to lie in a heap, but only a larger group drops much of them.
  const bool is_worthwhile =
      static_cast<double>(all.kept) <= kWorthwhile * static_cast<double>(all.given);
  if (!is_worthwhile && segments > kGroupSegments) return all;
  return dissolve(merge, std::move(all.areas));
}

// ---- Batches

void report_batch(KN_Context& context, int32_t areas, int64_t segments, int64_t kept) {
  if (KN_Log_Enabled())
    KN_Log_Print(KN_Log_Stream(),
                 "  NumInputSegs:  %" PRId64 "\n  NumOutputSegs: %" PRId64
                 "\n  Output/input segment ratio: %f\n",
                 segments, kept, static_cast<double>(kept) / static_cast<double>(segments));
  KN_Progress_Steps_Completed(context, areas);
}

}  // namespace

KN_KeptShapes KN_Merge_Neighbours(const KN_Merge& merge, KN_KeptShapes areas) {
  if (areas.empty()) return {};
  std::vector<KN_Mbr> boxes;
  for (KN_KeptShape& area : areas) boxes.push_back(KN_Shape_Get_Envelope(area.feature().shape));
  KN_KeptShapes sorted;
  for (const std::size_t position : KN_Sort_By_Place(boxes))
    sorted.push_back(std::move(areas[position]));
  return merge_levels(merge, sorted).areas;
}

void KN_Areas_Dissolve_Batches(const KN_Merge& merge, const KN_MergeBatches& given,
                               const KN_BufferSink& sink) {
  knfeaturecache_Finish(given.areas, given.numbers != nullptr);
  const std::vector<std::size_t> order = KN_Sort_By_Place(KN_Boxes_Of(given.index));
  std::size_t next = 0;
  const auto take_batch = [&]() -> std::optional<KN_KeptShapes> {
    KN_KeptShapes batch;
    for (int64_t segments = 0; next < order.size() && segments < kBatchSegments; ++next) {
      const int64_t id = given.index.boxes[order[next]].id;
      KN_Feature* const area = knfeaturecache_Get_Feature(given.areas, id);
      if (!area) continue;
      if (given.numbers) given.numbers->number(*area);
      batch.emplace_back(*area);
      segments += segments_of(batch.back());
    }
    return batch.empty() ? std::nullopt : std::optional(std::move(batch));
  };
  const auto hand_over = [&](KN_KeptShapes& merged) {
    for (KN_KeptShape& area : merged) {
      KN_Feature feature = area.feature();
      sink(feature);
    }
  };
  if (given.reports) {
    if (KN_Log_Enabled()) KN_Log_Print_Both("  BatchSize: %d\n", kBatchSegments);
    KN_Progress_Set_Steps(merge.context, &merge.graph,
                          static_cast<int32_t>(given.index.boxes.size()));
  }
  KN_SharedWork<KN_KeptShapes, KN_KeptShapes> batches(take_batch, hand_over);
  batches.run(given.tracks, KN_TrackReport::None, [&](int32_t, auto work_off) {
    const KN_TrackContext context(merge.context);
    const KN_Merge on_track{*context, merge.graph, merge.cls, merge.target};
    work_off([&](KN_KeptShapes& batch) {
      const auto count = static_cast<int32_t>(batch.size());
      const int64_t segments = segments_of(batch);
      KN_KeptShapes merged = merge_levels(on_track, batch).areas;
      if (given.reports) report_batch(merge.context, count, segments, segments_of(merged));
      return merged;
    });
  });
  knfeaturecache_Release_Feature(given.areas);
}
