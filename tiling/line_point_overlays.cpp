// The tiled overlays of lines and of points: each call is worked off in batches where these suit
// it, else in tiles.

#include <string>

#include "glenvor/host_data.h"
#include "host/graph.h"
#include "runtime/log.h"
#include "runtime/profile_clock.h"
#include "tiling/batched_overlay.h"
#include "tiling/input_statistics.h"
#include "tiling/line_point_tiles.h"
#include "tiling/tracks.h"

namespace {

// ---- The way through the batches

bool suits_batches(const KN_OverlayOptions& given) {
  return given.planarity == KN_OPTION_NON_PLANAR &&
         (given.type == KN_OPTION_INTERSECTION || given.type == KN_OPTION_CLIP);
}

// Whether the batches have done the work; they take the two input classes from the host then. Tiles
// start afresh after their failure, unless the host has refused something or been offered a
// feature.
template <class Batches>
bool done_in_batches(const KN_TiledCall& call, Batches&& run) {
  const KN_RefusalWatch watch;
  const KN_BatchedResult result = run();
  if (!result.status.ok()) {
    if (watch.host_refused() || result.reached_host) throw result.status;
    return false;
  }
  KN_Ignore(KN_Class_Close(call.input));
  KN_Ignore(KN_Class_Close(call.overlay));
  return true;
}

void require_classes(const KN_TiledCall& call) {
  for (KN_Class* cls : {call.input, call.overlay, call.output}) KN_Required(cls);
}

// ---- The doors

template <class Body>
KN_Status drive(const KN_TiledCall& call, Body&& body) {
  return KN_Run_Operation(body, call.closed_on_failure());
}

KN_Status in_sequence(KN_ElementOverlay overlay, const KN_TiledCall& call,
                      KN_Class* second_output = nullptr) {
  return drive(call, [&] { KN_Elements_Overlay_Tiles_SEQ(overlay, call, second_output); });
}

KN_Status lines_in_sequence(const KN_TiledCall& call) {
  return drive(call, [&] {
    require_classes(call);
    const auto batches = call.options.type == KN_OPTION_CLIP
                             ? KN_Lines_Clip_With_Areas_Batched
                             : KN_Lines_Overlay_With_Areas_Batched_SEQ;
    const bool done =
        suits_batches(call.options) && done_in_batches(call, [&] {
          return batches(call.extent, *call.input, *call.overlay, *call.output, call.options.parts);
        });
    if (!done) KN_Elements_Overlay_Tiles_SEQ(KN_ElementOverlay::Lines_With_Areas, call);
  });
}

KN_Status lines_on_tracks(int32_t tracks, const KN_TiledCall& given, KN_OverlapStatus) {
  return drive(given, [&] {
    require_classes(given);
    KN_Tracks_Require_Count(tracks);
    KN_Tiling_Check_Tolerance_Ratio(*given.output);
    KN_TiledCall call = given;
    const bool queued = call.options.type == KN_OPTION_INTERSECTION_QUEUED;
    if (queued) call.options.type = KN_OPTION_INTERSECTION;
    KN_Context& context = *call.input->graph->context;
    const KN_BusyContext busy(context);
    context.output.queue_parallel_adds = queued;

    const bool done = suits_batches(call.options) && done_in_batches(call, [&] {
                        return KN_Lines_Overlay_With_Areas_Batched_PRL(
                            tracks, call.extent, *call.input, *call.overlay, *call.output,
                            call.options.type, call.options.parts);
                      });
    if (done) return;
    KN_Lines_Overlay_Tiles_PRL(tracks, call);
    KN_ProfileClock_End_Report();
  });
}

KN_Status points_in_sequence(const KN_TiledCall& call) {
  return in_sequence(KN_ElementOverlay::Points_With_Areas, call);
}

KN_Status points_on_tracks(int32_t tracks, const KN_TiledCall& given, KN_OverlapStatus) {
  return drive(given, [&] {
    require_classes(given);
    KN_Tracks_Require_Count(tracks);
    KN_TiledCall call = given;
    if (call.options.type == KN_OPTION_INTERSECTION || call.options.type == KN_OPTION_CLIP) {
      call.options.planarity = KN_OPTION_NON_PLANAR;
      const bool done = done_in_batches(call, [&] {
        return KN_Points_Overlay_With_Areas_Batched_PRL(tracks, call.extent, *call.input,
                                                        *call.overlay, *call.output,
                                                        call.options.type, call.options.parts);
      });
      if (done) return;
    }
    KN_Points_Overlay_Tiles_PRL(tracks, call);
  });
}

// ---- The dispatchers

void log_inconsistency(const KN_TiledCall& call) {
  constexpr char kRule[] = "--------------------------------------------";
  FILE* const log = KN_Log_Stream();
  const auto name = [](const KN_ClassName& cls) { return std::string(KN_Text(cls.name)); };
  KN_Log_Print(log, "\n\n%s\nGraph-classes inconsistency - use sequential\n%s\n", kRule, kRule);
  KN_Log_Print(log, "\nGraph info\n%s\n", kRule);
  int32_t number = 0;
  for (const KN_ClassName* cls : KN_Graph_Class_List(*call.input->graph))
    KN_Log_Print(log, "Class Number: %d Class Name: %s ClassType: %d\n", ++number,
                 name(*cls).c_str(), cls->type);
  const KN_ClassName &input = call.input->name, &overlay = call.overlay->name;
  KN_Log_Print(log, "\nClasses info\n%s--\n", kRule);
  KN_Log_Print(log, "Input Class Name  : %s Input Class Type  : %d\n", name(input).c_str(),
               input.type);
  KN_Log_Print(log, "Overlay Class Name: %s Overlay Class Type: %d\n%s--\n", name(overlay).c_str(),
               overlay.type, kRule);
}

bool graph_lists_input(const KN_TiledCall& call) {
  const auto is_listed = [](const KN_Class& cls) {
    int32_t number = 0;
    return KN_Graph_Get_Class_Number_Of_Kind(*cls.graph, cls, number).ok();
  };
  const bool listed = is_listed(*call.input) && is_listed(*call.overlay);
  if (!listed && KN_Log_Enabled()) log_inconsistency(call);
  return listed;
}

constexpr KN_Dispatch kLineDispatch = {.name = "KN_Lines_Overlay_With_Areas_Tiled",
                                       .prints_options = true,
                                       .single_parts_in_sequence = true,
                                       .sequential = lines_in_sequence,
                                       .parallel = lines_on_tracks};

constexpr KN_Dispatch kPointDispatch = {.name = "KN_Points_Overlay_With_Areas_Tiled",
                                        .checks_tolerance = true,
                                        .prints_options = true,
                                        .suits_tracks = graph_lists_input,
                                        .sequential = points_in_sequence,
                                        .parallel = points_on_tracks};

KN_OverlayOptions options_of(KN_OPTION type, KN_OPTION planarity, KN_OPTION parts) {
  return {type, planarity, KN_OPTION_DEFAULT, parts};
}

}  // namespace

KN_Status KN_Lines_Overlay_With_Areas_Tiled(const KN_Mbr* extent, KN_Class* input,
                                            KN_Class* overlay, KN_Class* output,
                                            KN_Class* tile_class, KN_OPTION type,
                                            KN_OPTION planarity, KN_OPTION parts,
                                            int32_t start_level, int32_t bottom_level, FILE* log) {
  return KN_Tiled_Dispatch(kLineDispatch,
                           {extent, input, overlay, output, tile_class,
                            options_of(type, planarity, parts), start_level, bottom_level, log});
}

KN_Status KN_Lines_Overlay_With_Areas_Tiled_SEQ(const KN_Mbr* extent, KN_Class* input,
                                                KN_Class* overlay, KN_Class* output,
                                                KN_Class* tile_class, KN_OPTION type,
                                                KN_OPTION planarity, KN_OPTION parts,
                                                int32_t start_level, int32_t bottom_level,
                                                FILE* log) {
  return lines_in_sequence({extent, input, overlay, output, tile_class,
                            options_of(type, planarity, parts), start_level, bottom_level, log});
}

KN_Status KN_Lines_Overlay_With_Areas_Tiled_PRL(int32_t tracks, const KN_Mbr* extent,
                                                KN_Class* input, KN_Class* overlay,
                                                KN_Class* output, KN_Class* tile_class,
                                                KN_OPTION type, KN_OPTION planarity,
                                                KN_OPTION parts, int32_t start_level,
                                                int32_t bottom_level, FILE* log) {
  return lines_on_tracks(tracks,
                         {extent, input, overlay, output, tile_class,
                          options_of(type, planarity, parts), start_level, bottom_level, log},
                         KN_OVERLAP_NONE);
}

KN_Status KN_Points_Overlay_With_Areas_Tiled(const KN_Mbr* extent, KN_Class* input,
                                             KN_Class* overlay, KN_Class* output,
                                             KN_Class* tile_class, KN_OPTION type,
                                             KN_OPTION planarity, KN_OPTION parts,
                                             int32_t start_level, int32_t bottom_level, FILE* log) {
  return KN_Tiled_Dispatch(kPointDispatch,
                           {extent, input, overlay, output, tile_class,
                            options_of(type, planarity, parts), start_level, bottom_level, log});
}

KN_Status KN_Points_Overlay_With_Areas_Tiled_SEQ(const KN_Mbr* extent, KN_Class* input,
                                                 KN_Class* overlay, KN_Class* output,
                                                 KN_Class* tile_class, KN_OPTION type,
                                                 KN_OPTION planarity, KN_OPTION parts,
                                                 int32_t start_level, int32_t bottom_level,
                                                 FILE* log) {
  return points_in_sequence({extent, input, overlay, output, tile_class,
                             options_of(type, planarity, parts), start_level, bottom_level, log});
}

KN_Status KN_Points_Overlay_With_Areas_Tiled_PRL(int32_t tracks, const KN_Mbr* extent,
                                                 KN_Class* input, KN_Class* overlay,
                                                 KN_Class* output, KN_Class* tile_class,
                                                 KN_OPTION type, KN_OPTION planarity,
                                                 KN_OPTION parts, int32_t start_level,
                                                 int32_t bottom_level, FILE* log) {
  return points_on_tracks(tracks,
                          {extent, input, overlay, output, tile_class,
                           options_of(type, planarity, parts), start_level, bottom_level, log},
                          KN_OVERLAP_NONE);
}

KN_Status KN_Lines_Overlay_With_Lines_Tiled(const KN_Mbr* extent, KN_Class* input,
                                            KN_Class* overlay, KN_Class* lines, KN_Class* points,
                                            KN_Class* tile_class, KN_OPTION type,
                                            KN_OPTION planarity, KN_OPTION parts,
                                            int32_t start_level, int32_t bottom_level, FILE* log) {
  return in_sequence(KN_ElementOverlay::Lines_With_Lines,
                     {extent, input, overlay, lines, tile_class, options_of(type, planarity, parts),
                      start_level, bottom_level, log},
                     points);
}

KN_Status KN_Points_Overlay_With_Lines_Tiled(const KN_Mbr* extent, KN_Class* input,
                                             KN_Class* overlay, KN_Class* output,
                                             KN_Class* tile_class, KN_OPTION type,
                                             KN_OPTION planarity, KN_OPTION parts,
                                             int32_t start_level, int32_t bottom_level, FILE* log) {
  return in_sequence(KN_ElementOverlay::Points_With_Lines,
                     {extent, input, overlay, output, tile_class,
                      options_of(type, planarity, parts), start_level, bottom_level, log});
}

KN_Status KN_Points_Overlay_With_3DPathLines_Tiled(const KN_Mbr* extent, KN_Class* input,
                                                   KN_Class* overlay, KN_Class* points,
                                                   KN_Class* lines, KN_Class* tile_class,
                                                   KN_OPTION type, KN_OPTION planarity,
                                                   KN_OPTION parts, int32_t start_level,
                                                   int32_t bottom_level, FILE* log) {
  return in_sequence(KN_ElementOverlay::Points_With_Paths,
                     {extent, input, overlay, points, tile_class,
                      options_of(type, planarity, parts), start_level, bottom_level, log},
                     lines);
}
