/*
 * Loads the features of a tile or chunk into class images, from the host or from a cache filled
 * beforehand, and stops when the memory estimate is exceeded. Except for dissolves, features pass
 * through one loader, which clips, marks, adds and counts them and then asks the memory guard. The
 * count lies in the context and is shared by the layers, and nothing here resets it. In tiles of
 * overlays the overlay comes first, because its result decides whether the input is needed.
 * Failures are thrown as statuses that tell a tile too large from one whose split was in vain.
 */
#include "tiling/tile_input.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "host/feature_loop.h"
#include "host/graph.h"
#include "host/shape_measures.h"
#include "request/polygon_clip.h"
#include "runtime/locks.h"
#include "runtime/log.h"
#include "runtime/memory_status.h"
#include "runtime/profile_clock.h"
#include "tiling/base/tile_boxes.h"
#include "tiling/rectangle_tests.h"
#include "writers/graph_class.h"

namespace {

// Thrown when the guard finds no more room, in contrast to the next status, which says that
// splitting has not reduced the work.
constexpr KN_Status kTooLarge{KN_KIND_ENGINE, KN_STATUS_MEMORY_ESTIMATE};
constexpr KN_Status kSplitInVain{KN_KIND_ENGINE, KN_STATUS_SPLIT_IN_VAIN};
constexpr int32_t kInputLayer = 1, kOverlayLayer = 2;

// The number under which a cache keeps the input class when the overlay class has taken its own.
constexpr int32_t kSecondRole = 0;

// To a track's log, or else to standard output and the engine log.
template <class... Values>
void report(int32_t track, const char* format, Values... values) {
  // Tested first, so that nothing is formatted without a log.
  if (!KN_Log_Enabled()) return;
  if (track)
    KN_Log_Print(KN_Log_Stream(track), format, values...);
  else
    KN_Log_Print_Both(format, values...);
}

void report_fetched(int32_t track, const char* what, int32_t features) {
  report(track, " --%s features fetched: %d\n", what, features);
}

int32_t segments_of(const KN_Feature& feature) {
  return KN_Shape_Segments(KN_Shape_Read_Layout(feature.shape));
}

// ---- The loader: what becomes of a feature, wherever it comes from

struct Loader {
  // Takes the features and, through its context, their segment count.
  KN_ClassImage& image;
  KN_FeatureClass cls;
  // Its tile and context are what the memory guard looks at. For overlays and chunks this is the
  // input image for both layers, so one tile's lock covers them together.
  const KN_ClassImage& guarded;
  int32_t track = 0;

  std::optional<KN_Mbr> unmarked = {};     // what leaves it gets the crossing mark
  std::optional<KN_ClipWindow> kept = {};  // what lies beyond it and its margin may be cut off
  std::optional<KN_ClipWindow> kept_lines = {};  // the same for whole parts of a line
  std::optional<KN_Mbr> counted = {};            // segments without an end in it do not count

  bool KN_TileStatus::Alongside::*alongside = nullptr;  // set where a feature runs along a border

  // Features, not segments. For the overlay, zero can make the input unnecessary.
  int32_t loaded = 0;
  KN_FeatureClipper clipper = {};

  // Looks for the pair of class number and id, so equal ids in different classes don't hide each
  // other.
  bool holds(int64_t id) const {
    return KN_IdMap_Find_Key(image.kind(cls.kind).ids, cls.number, id);
  }
};

// Adds to the context of the image being loaded, while the guard reads that of the guarded image.
// The two must be the same context for the guard to see both layers.
void count(const Loader& loader, const KN_Feature& feature) {
  int32_t segments = 0, all = 0;
  if (loader.counted)
    KN_Check(KN_Shape_Count_Segments_In_Rectangle(feature.shape, *loader.counted, segments, all));
  else
    segments = segments_of(feature);
  KN_Tile_Count_Segments(*loader.image.context, segments);
}

// The neighbours in the east and the north look at their own borders.
void note_alongside(const Loader& loader, const int32_t* shape) {
  // The member pointer selects the overlay's or the input's flag, so one function serves both
  // layers. A flag once set stays set and spares the later features the test.
  KN_TileStatus& tile = *loader.guarded.tile_status;
  const double tolerance = loader.image.graph->params.xy_tolerance;
  const auto note = [&](KN_TileStatus::Alongside& found, const KN_Mbr& border) {
    bool& runs_along = found.*loader.alongside;
    runs_along = runs_along ||
                 KN_Shape_Stays_In_Rectangle(shape, KN_Mbr_Widened(border, kTileDrift * tolerance),
                                             kFlatLength * tolerance);
  };
  const auto [xmin, ymin, xmax, ymax] = tile.extent;
  // Column 1 has no neighbour in the west and row 1 none in the south, so there is no shared
  // border to look at. The border is passed as a box without width, which the widening by the
  // tolerance turns into a strip.
  if (tile.column > 1) note(tile.west, {xmin, ymin, xmin, ymax});
  if (tile.row > 1) note(tile.south, {xmin, ymin, xmax, ymin});
}

// Answers whether there is room for more.
bool load(Loader& loader, const KN_Feature& whole) {
  // A feature that clipping removes completely answers true, as it takes no room. The guard is
  // asked after the feature has been added and counted, so on false the last feature is already in
  // the image.
  KN_Feature feature = whole;
  if (loader.kept && !loader.clipper.keep_near(feature, *loader.kept)) return true;
  if (loader.kept_lines && !loader.clipper.keep_near_lines(feature, *loader.kept_lines))
    return true;
  if (loader.alongside) note_alongside(loader, feature.shape);
  // Judged by the whole shape, not by what clipping has left. With an inner box from 0 to 100, a
  // shape from 90 to 300 that has been cut near 110 is marked just as it would be uncut.
  if (loader.unmarked) feature.part = !KN_Mbr_Contains(*loader.unmarked, KN_Shape_Box(whole.shape));
  KN_ClassImage_Add_Feature(loader.image, loader.cls, feature, {.mode = KN_WRITE_IF_CHANGED});
  ++loader.loaded;
  count(loader, feature);
  return KN_Tile_Memory_Guard(loader.guarded, loader.track).ok();
}

// ---- The tiles of overlays

// Where the features are looked for, and the loaders of both classes.
struct TileLoad {
  // Starts as the tile's extent and is widened for one kind of loader; both classes are searched
  // with it.
  KN_Mbr area;
  Loader overlay, input;
  bool needs_overlay;

  TileLoad(const KN_TileInput& classes, KN_TileLoader loader, KN_OPTION type,
           const KN_TileStatus& tile, int32_t track)
      : area(tile.extent),
        overlay{classes.overlay_image, KN_Class_Describe(classes.overlay), classes.input_image,
                track},
        input{classes.input_image, KN_Class_Describe(classes.input), classes.input_image, track},
        needs_overlay(type == KN_OPTION_INTERSECTION || type == KN_OPTION_CLIP) {
    const KN_Graph& graph = *classes.input.graph;
    // A tile that covers the whole extent shares no border with another, so nothing is noted for
    // it.
    if (loader == KN_TileLoader::Widened && !tile.whole_extent && input.cls.kind == KN_FTYPE_LINE) {
      overlay.alongside = &KN_TileStatus::Alongside::overlay;
      input.alongside = &KN_TileStatus::Alongside::input;
    }
    if (loader == KN_TileLoader::Widened)
      area = KN_ClassImage_Expand_Tile_Mbr(input.image, tile.extent, tile.level, tile.column,
                                           tile.row, kTileReach);
    // Both layers are measured against the same inner box, so a feature gets its mark by the same
    // rule in each.
    overlay.unmarked = input.unmarked = KN_Tile_Inner_Box(tile, graph);
    for (Loader* one : {&overlay, &input}) {
      const bool of_lines = one->cls.kind == KN_FTYPE_LINE;
      if (of_lines) one->counted = tile.extent;
      // The whole extent has nothing beyond it to cut off, and lines stay uncut where the classes
      // number their segments. Otherwise lines lose whole parts at most, while other kinds are
      // clipped to the window.
      if (tile.whole_extent || (of_lines && classes.numbers_segments)) continue;
      (of_lines ? one->kept_lines : one->kept) = KN_Tile_Outer_Box(tile, graph);
    }
  }

  // Meaningful once the overlay has been loaded: an intersection or clip without overlay features
  // needs no input.
  bool wants_input() const { return overlay.loaded || !needs_overlay; }
};

void report_tile(const TileLoad& load) {
  report_fetched(load.input.track, "Input", load.input.loaded);
  report_fetched(load.input.track, "Overlay", load.overlay.loaded);
}

// What a tile of areas or points with areas would load.
int64_t KN_Tile_Count_Region_Segments(const KN_TileInput& classes, const KN_Tile& tile,
                                      bool needs_overlay) {
  // Reads the host again and clips as the loader would, but puts nothing into an image and leaves
  // the context's count alone.
  const KN_SearchArea area = KN_Search_In(tile.extent);
  const KN_ClipWindow kept = KN_Tile_Outer_Box(tile, *classes.input.graph);
  KN_FeatureClipper clipper;
  int64_t segments = 0;
  const auto add = [&](KN_Feature feature) {
    if (clipper.keep_near(feature, kept)) segments += segments_of(feature);
  };
  // The overlay is read in either case, being the left operand. The input is skipped when the host
  // gave no overlay feature and the type needs one.
  if (KN_Read_Class(classes.overlay, area, add, KN_RETRIEVAL_TILE) || !needs_overlay)
    KN_Read_Class(classes.input, area, add, KN_RETRIEVAL_TILE);
  return segments;
}

// The siblings are counted only for a first child that has kept most of its parent's work.
bool makes_progress(const KN_TileInput& classes, const KN_Tile& tile, bool needs_overlay) {
  // Relies on the tile's segments having been set. The cheap comparison with the parent comes
  // first; only if it fails are the siblings read from the host.
  if (tile.parent && tile.parent->restored) return true;  // its second split has other reasons
  if (KN_TileTree_Check_Quarter_Progress(tile).ok()) return true;
  int64_t siblings = 0;
  // Leaves out the first child, which is the tile itself and has been counted by loading it.
  for (const KN_Tile* sibling : std::span(tile.parent->children).subspan(1))
    siblings += KN_Tile_Count_Region_Segments(classes, *sibling, needs_overlay);
  return KN_TileTree_Check_Children_Progress(tile, siblings).ok();
}

// For a feature whose envelope meets the area.
bool reaches(const Loader& loader, const KN_Feature& feature, const KN_Mbr& area) {
  // The tests go from cheap to dear. Points and lines need a vertex inside or a crossing of the
  // border, whereas an area may also surround the rectangle, which can take a run on the loader's
  // context.
  if (loader.kept) return true;  // clipping tells
  if (loader.cls.kind != KN_FTYPE_AREA)
    return KN_Shape_Has_Vertex_In_Rectangle(feature.shape, area) ||
           KN_Shape_Crosses_Rectangle_Boundary(feature.shape, area);
  bool meets = false;
  KN_Check(KN_Shape_Area_Meets_Rectangle(*loader.image.graph, *loader.image.context, feature.shape,
                                         area, meets));
  return meets;
}

void load_members(Loader& loader, KN_TileFeatureView& cache, const KN_TileFeatureIndex& index,
                  const KN_TileMembers& members, int32_t class_number, const KN_Mbr& area) {
  KN_FeatureClass as_cached = loader.cls;
  // The number in the cache can differ from the real one, when both roles are played by one class.
  // It serves the lookup alone; the image gets the feature under the loader's own class.
  as_cached.number = class_number;
  for (const int32_t position :
       KN_TileFeatureIndex_Members_Of_Class(index, members, class_number)) {
    const KN_IndexedFeature& member = index.features[position];
    // The envelope in the index rules out distant members before the cache has to produce them.
    if (!KN_Mbr_Meets(member.envelope, area)) continue;
    const KN_Feature* feature = cache.get(as_cached, member.id);
    // A member that the cache does not give is passed over. Reaching is tested before loading, so
    // a feature that misses the area costs no memory count.
    if (feature && reaches(loader, *feature, area) && !load(loader, *feature)) throw kTooLarge;
  }
}

// A track measures the memory for itself, but takes no more than the plan has reckoned with.
void limit_memory(KN_Context& track, const KN_ContextMemory& operation) {
  track.memory.parallel_tiling = operation.parallel_tiling;
  // Zero stands for no limit from the operation; taken into the minimum it would leave the track
  // nothing.
  if (operation.allocation_limit == 0) return;
  // Called for the limit that it sets in the track's context; the answer is dropped. If the track
  // finds 3 GB and the operation allows 2 GB, the next line leaves 2 GB.
  KN_Memory_Estimate_Fits_PRL(track);
  track.memory.allocation_limit =
      std::min(track.memory.allocation_limit, operation.allocation_limit);
}

// The lock covers the lookup, but the reference is used after it is released. So the tile's entry
// must stay in place while the track loads.
const KN_TileMembers& members_of(const KN_CachedInput& cached, const KN_TileStatus& tile) {
  const KN_LockGuard action(KN_ActionLock);
  return KN_TileFeatureIndex_Find_Tile(cached.index, tile.id);
}

// ---- Chunks, and the tiles of labeled areas

int32_t fetch_chunk_layer(const KN_TileInput& classes, int32_t layer, const KN_Tile& chunk,
                          int32_t* area, const KN_ChunkChoice& takes) {
  KN_Class& cls = layer == kInputLayer ? classes.input : classes.overlay;
  Loader loader{layer == kInputLayer ? classes.input_image : classes.overlay_image,
                KN_Class_Describe(cls), classes.input_image};
  // False means that the callback has stopped the reading, which happens here when a load leaves
  // no more room.
  const bool complete =
      KN_Read_Class_While(cls, area, KN_RETRIEVAL_TILE, [&](const KN_Feature& feature) {
        // Features already in the image are turned away before the choice is asked, so an
        // overlapping search neither loads nor counts them twice.
        const bool is_new = !loader.holds(feature.id);
        const bool wanted = is_new && takes({layer, feature.id}, KN_Shape_Box(feature.shape));
        return !wanted || load(loader, feature);
      });
  if (complete) return loader.loaded;
  // The extent of both images together, set against the chunk's area, decides whether a further
  // split could help.
  const KN_Mbr extent = KN_Mbr_Union(classes.input_image.extent, classes.overlay_image.extent);
  throw KN_Chunk_Split_In_Vain(chunk, KN_Mbr_Area(extent)) ? kSplitInVain : kTooLarge;
}

// A run numbers points, not features, so a label must be exactly one.
int32_t fetch_labeled_layer(KN_ClassImage& image, KN_Class& cls, const KN_SearchArea& area) {
  Loader loader{image, KN_Class_Describe(cls), image};
  const KN_TileStatus& tile = *image.tile_status;
  loader.unmarked = KN_Tile_Inner_Box(tile, *cls.graph);
  // Points are never cut, and a tile over the whole extent has no outside.
  if (loader.cls.kind == KN_FTYPE_LINE && !tile.whole_extent)
    loader.kept_lines = KN_Tile_Outer_Box(tile, *cls.graph);
  KN_ClassImage_Open_Tables(image, *cls.graph, loader.cls.kind);
  KN_Read_Class(cls, area, [&](const KN_Feature& feature) {
    // Comes before the test against the tile, so a label of several points is refused even if it
    // lies in the searched area outside the tile.
    if (loader.cls.kind == KN_FTYPE_POINT && segments_of(feature) != 1)
      throw KN_STATUS_NO_SUCH_FEATURE;
    // The searched area need not be the tile's extent. Labels beyond the extent are dropped, while
    // lines go on to the loader.
    if (loader.cls.kind == KN_FTYPE_POINT &&
        !KN_Mbr_Meets(KN_Shape_Box(feature.shape), tile.extent))
      return;
    if (!load(loader, feature)) throw kTooLarge;
  });
  return loader.loaded;
}

// ---- Filling a cache

// Keeps the features of a class that `wanted` accepts. Answers how many the host gave.
template <class Wanted>
int32_t cache_class(KN_CachedInput& cached, KN_Class& cls, const KN_FeatureClass& description,
                    const KN_SearchArea& area, Wanted&& wanted) {
  // The number answered includes the features that were not wanted.
  return KN_Read_Class(cls, area, [&](const KN_Feature& feature) {
    if (!wanted(feature)) return;
    // Cache and index take the feature under the same class number, since a member found in the
    // index is later looked up in the cache by that number and its id.
    KN_TileFeatureCache_Add_Feature(cached.cache, description, feature);
    KN_TileFeatureIndex_Add_Feature(cached.index, description.number, feature);
  });
}

}  // namespace

// ---- The memory guard

void KN_Tile_Count_Segments(KN_Context& context, int64_t segments) {
  // The sum is formed in 64 bits and then capped: 2,147,483,000 and 1,000 more give 2,147,483,647
  // instead of wrapping to a negative count that would seem to fit.
  int32_t& counted = context.counts.segment_estimate;
  counted = static_cast<int32_t>(std::min<int64_t>(counted + segments, INT32_MAX));
}

// Returns its refusal instead of throwing, so a caller can go on counting without loading.
KN_Status KN_Tile_Memory_Guard(const KN_ClassImage& image, int32_t track) {
  if (!image.tile_status) throw KN_STATUS_NO_CURRENT_TILE;
  KN_Context& context = *image.context;
  const auto fits = track ? KN_Memory_Estimate_Fits_PRL : KN_Memory_Estimate_Fits;
  // A locked tile is let through before any estimate is made; it can't be split again, so a
  // refusal would lead nowhere.
  if (image.tile_status->locked || fits(context)) return KN_OK;
  KN_ProcessStats* refreshed = nullptr;
  // Refreshed for the log alone; the decision has been made.
  if (KN_Log_Enabled()) KN_Context_Get_Process_Stats(&context, &refreshed);
  report(track,
         "+++++++++++++++++++++++++++\n"
         "Estimating use memory will be exceeded\n"
         "Line segments input: %d\n"
         "+++++++++++++++++++++++++++\n",
         context.counts.segment_estimate);
  return kTooLarge;
}

// Judged on the first child only, so one split is not condemned four times. If what was loaded
// covers 900 units and the chunk 100, the ratio is 9, and the split was in vain for a bound below
// 9.
bool KN_Chunk_Split_In_Vain(const KN_Tile& chunk, double loaded_area, double times) {
  return !chunk.grid_overload && !chunk.split_mark && chunk.is_first_child() &&
         loaded_area / KN_Mbr_Area(chunk.extent) > times;
}

// ---- From the host

void KN_Tile_Fetch_Input(const KN_TileInput& classes, KN_TileLoader loader, KN_OPTION type,
                         KN_Tile& tile) {
  const KN_ProfileScope clock("tile input");
  TileLoad plan(classes, loader, type, tile, 0);
  const KN_SearchArea area = KN_Search_In(plan.area);
  // Areas that lie in heaps are as many in every tile, however small it is.
  const bool tests_progress =
      loader == KN_TileLoader::Areas ||
      (plan.input.cls.kind == KN_FTYPE_POINT && plan.overlay.cls.kind == KN_FTYPE_AREA);
  // Shared by both classes: once the overlay has used up the memory, the input is not loaded
  // either.
  bool has_room = true;
  const auto fetch = [&](KN_Class& cls, Loader& into) {
    const bool complete =
        KN_Read_Class_While(cls, area.get(), KN_RETRIEVAL_TILE, [&](const auto& feature) {
          // With a progress test, the remaining features are still counted, because the comparison
          // with the parent needs the tile's full number. Without it the reading stops at once and
          // the tile is reported as too large.
          if (has_room)
            has_room = load(into, feature);
          else
            count(into, feature);
          return has_room || tests_progress;
        });
    if (!complete) throw kTooLarge;
  };
  // This order matters, since wants_input reads the number of overlay features loaded.
  fetch(classes.overlay, plan.overlay);
  if (plan.wants_input()) fetch(classes.input, plan.input);

  // Set before the progress check, which compares it with the parent, and before the throws, so a
  // failed tile keeps its count too.
  tile.segments = classes.input_image.context->counts.segment_estimate;
  // A locked tile has had its answer to a split in vain: another would repeat it for ever.
  if (tests_progress && !makes_progress(classes, tile, plan.needs_overlay) && !tile.locked)
    throw kSplitInVain;
  // After the progress check, so that a tile which is both too large and split in vain gets the
  // second answer.
  if (!has_room) throw kTooLarge;
  report_tile(plan);
}

void KN_Chunk_Fetch_Input(const KN_TileInput& classes, const KN_Tile& chunk, const KN_Mbr& area,
                          const KN_ChunkChoice& takes) {
  const KN_SearchArea searched = KN_Search_In(area);
  // Both layers add to one count, so the overlay finds less room when the input has taken much.
  const int32_t input = fetch_chunk_layer(classes, kInputLayer, chunk, searched.get(), takes);
  const int32_t overlay = fetch_chunk_layer(classes, kOverlayLayer, chunk, searched.get(), takes);
  report_fetched(0, "Input", input);
  report_fetched(0, "Overlay", overlay);
}

void KN_Tile_Fetch_Labeled_Areas_Input(KN_Class& lines, KN_Class& labels, const KN_SearchArea& area,
                                       KN_ClassImage& image) {
  const int32_t line_count = fetch_labeled_layer(image, lines, area);
  const int32_t label_count = fetch_labeled_layer(image, labels, area);
  // Both layers write into tables of the same image, which are finished once the second is in.
  KN_ClassImage_Finish_Tables(image);
  report_fetched(0, "Area", 0);  // those that are replaced are fetched and told before all tiles
  report_fetched(0, "Line", line_count);
  report_fetched(0, "Point", label_count);
}

// ---- Through a cache

void KN_Tile_Fetch_Dissolve_Input(knfeaturecache& areas, const KN_FeatureBoxIndex& index,
                                  const KN_FeatureClass& cls, KN_ClassImage& image,
                                  int32_t most_segments) {
  const KN_TileStatus& tile = *image.tile_status;
  const auto members = KN_FeatureBoxIndex_Select_Tile(index, tile.id);
  // Areas with point ids, and those in tiles of level 1, are taken without the tile's box. Deeper
  // tiles give the cache their outer box.
  if (areas.has_point_ids || tile.level == 1)
    knfeaturecache_Finish(areas);
  else
    knfeaturecache_Finish_With_Mode(areas, KN_Tile_Outer_Box(tile, *image.graph));

  // A negative number means no limit, and a locked tile ignores it as well. The memory guard below
  // is a separate test.
  const bool is_limited = most_segments >= 0 && !tile.locked;
  int32_t loaded = 0;
  for (const int64_t id : members) {
    const KN_Feature* area = knfeaturecache_Get_Feature(areas, id);
    const int32_t segments = area ? segments_of(*area) : 0;
    // An id without a feature, or a feature without segments, is skipped and not counted as
    // loaded. If nothing else is there, the tile is reported as empty.
    if (segments == 0) continue;
    KN_ClassImage_Add_Feature(image, cls, *area, {.attributes = KN_KeptAttributes::none});
    ++loaded;
    KN_Tile_Count_Segments(*image.context, segments);
    // Reaching the limit is allowed: with 1,000, areas of 600 and 400 segments pass and the next
    // one throws.
    if (is_limited && image.context->counts.segment_estimate > most_segments)
      throw KN_STATUS_TILE_SEGMENT_LIMIT;
    KN_Check(KN_Tile_Memory_Guard(image));
  }
  if (loaded == 0) throw KN_STATUS_TILE_EMPTY;
  report_fetched(0, "Input", loaded);
}

void KN_Tiling_Fetch_Upfront_Input(KN_CachedInput& cached, KN_Class& input, KN_Class& overlay,
                                   const KN_Mbr& extent) {
  const KN_ProfileScope clock("upfrontinput");
  const KN_SearchArea area = KN_Search_In(extent);
  const KN_FeatureClass overlay_class = KN_Class_Describe(overlay);
  KN_FeatureClass input_class = KN_Class_Describe(input);
  // If both roles are played by class 3, the overlay is kept under 3 and the input under 0. Under
  // one number their members could not be told apart.
  if (input_class.number == overlay_class.number) input_class.number = kSecondRole;
  // The tracks read these two numbers to select the members of each role.
  cached.index.overlay_class = overlay_class.number;
  cached.index.input_class = input_class.number;

  const auto inside = [&](const KN_Feature& feature) {
    return KN_Mbr_Meets(KN_Shape_Box(feature.shape), extent);
  };
  const int32_t overlays = cache_class(cached, overlay, overlay_class, area, inside);
  const int32_t inputs = cache_class(cached, input, input_class, area, inside);
  if (!KN_Log_Enabled()) return;
  KN_Log_Print(KN_Log_Stream(), " -- Up-front overlay features fetched: %d\n", overlays);
  KN_Log_Print(KN_Log_Stream(), " -- Up-front input features fetched  : %d\n", inputs);
}

void KN_Tiling_Fetch_Graph_Features(KN_CachedInput& cached, const KN_Mbr& extent,
                                    const KN_Class* left_out) {
  KN_Graph& graph = *cached.cache.image.graph;
  const KN_SearchArea area = KN_Search_In(extent);
  const auto names = KN_Graph_Class_List(graph);
  if (names.empty()) throw KN_STATUS_NO_CLASSES;
  int32_t unwanted = 0;
  // Zero matches no class, as the numbers below start at 1. So a class that is not in the graph
  // leaves nothing out.
  if (left_out && !KN_Graph_Get_Class_Number_Of_Kind(graph, *left_out, unwanted).ok()) unwanted = 0;

  int32_t fetched = 0;
  KN_GraphClass cls(graph);
  for (int32_t number = 1; number <= std::ssize(names); ++number) {
    cls.open(number);
    const KN_FeatureClass description = KN_Graph_Describe_Class(graph, number);
    // Admits the kinds that come before points in the enumeration.
    if (number != unwanted && description.kind < KN_FTYPE_POINT)
      fetched += cache_class(cached, *cls, description, area, [&](const KN_Feature& feature) {
        // Counted before the envelope is tested, so features that are then not kept are in the
        // count as well.
        KN_Tile_Count_Segments(*graph.context, segments_of(feature));
        return KN_Mbr_Meets(KN_Shape_Box(feature.shape), extent);
      });
  }
  cls.close();
  report(0, " --Features fetched: %d\n", fetched);
}

void KN_Tile_Fetch_Input_PRL(const KN_TileInput& classes, KN_TileLoader loader, KN_OPTION type,
                             KN_TileStatus& tile, KN_CachedInput& cached, int32_t track) {
  const KN_TileMembers& members = members_of(cached, tile);
  const KN_ProfileScope clock("tile input");
  KN_Context& context = *classes.input_image.context;
  // Must precede the first load, after which the guard already asks about the track's memory.
  limit_memory(context, cached.cache.image.context->memory);

  TileLoad plan(classes, loader, type, tile, track);
  KN_TileFeatureView cache(cached.cache, context);
  const KN_TileFeatureIndex& index = cached.index;
  load_members(plan.overlay, cache, index, members, index.overlay_class, plan.area);
  if (plan.wants_input())
    load_members(plan.input, cache, index, members, index.input_class, plan.area);
  // Set from the track's own context when both layers are in. No progress test follows here.
  tile.segments = context.counts.segment_estimate;
  report_tile(plan);
}

void KN_Chunk_Load_Cached_Features(KN_CachedInput& cached, const KN_TileTree& tree,
                                   const KN_Mbr& answered, KN_ClassImage& image) {
  if (!image.tile_status) throw KN_STATUS_NO_CURRENT_TILE;
  const KN_TileFeatureIndex& index = cached.index;
  // A tile without members ends the work here, even if its neighbours have some within the margin.
  if (KN_TileFeatureIndex_Find_Tile(index, image.tile_status->id).positions.empty()) return;

  const KN_Mbr area = KN_Mbr_Widened(answered, index.margin);
  Loader loader{image, {}, image};
  // In the order in which they came: a shared arc takes direction, rows and Z from the first.
  std::vector<int32_t> positions;
  // A feature that spans several tiles is listed once for each, so its position can occur
  // repeatedly.
  for (const KN_Tile* tile : KN_TileTree_Tiles_Meeting(tree, area))
    for (const int32_t position : KN_TileFeatureIndex_Find_Tile(index, tile->id).positions)
      if (KN_Mbr_Meets(index.features[position].envelope, area)) positions.push_back(position);
  // Sorting by number restores the order of arrival across tiles, and brings repeated positions
  // together.
  std::ranges::sort(positions, {},
                    [&](int32_t position) { return index.features[position].number; });
  for (const int32_t position : positions) {
    const KN_IndexedFeature& member = index.features[position];
    // The description is fetched again only when the class changes from one member to the next.
    if (loader.cls.number != member.class_number)
      loader.cls = KN_Graph_Describe_Class(tree.graph, member.class_number);
    // Drops the repeats from neighbouring tiles, and what an earlier call has put into the image.
    if (loader.holds(member.id)) continue;
    const KN_Feature* feature =
        KN_TileFeatureCache_Get_Feature(cached.cache, loader.cls, member.id);
    if (!feature) continue;
    const bool has_room = load(loader, *feature);
    // Released before the throw, so the cache does not go on holding the feature when the chunk is
    // given up.
    KN_TileFeatureCache_Release_Feature(cached.cache);
    if (!has_room) throw kTooLarge;
  }
}
