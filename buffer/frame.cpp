/*
 * Sets up and runs a buffer operation, and holds the steps that kinds of buffer share.
 * KN_Buffer_Run checks the arguments, lends the context its settings, builds the
 * KN_BufferOperation for the caller's work and integrates the output afterwards if asked. For that
 * work, KN_Buffer_Load fills op.loaded and the data extent, KN_Buffer_Fit_Graph makes the graph's
 * extent from it, and KN_Buffer_Run_Zones leaves its result in op.buffers for the output
 * functions. Failures are thrown as statuses. The ground covered gathers in context.buffer.ground,
 * which Settings reads at the end.
 */
#include "buffer/frame.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "buffer/geodesic_input.h"
#include "buffer/log.h"
#include "buffer/near_vertices.h"
#include "buffer/outline/outline.h"
#include "host/callbacks.h"
#include "host/graph.h"
#include "host/mbr.h"
#include "host/progress.h"
#include "host/shape_measures.h"
#include "operations/options.h"
#include "ovproc/base/tolerances.h"
#include "runtime/channels.h"
#include "runtime/lent_value.h"
#include "tiling/base/tile_boxes.h"
#include "tiling/dissolve.h"
#include "tiling/integrate.h"
#include "tiling/merge.h"

namespace {

constexpr double kMarginTolerances = 150;
constexpr double kEarthAxis = 6378137, kEarthFlattening = 0.003352813;
// A zone halved 16 times has 1/65,536 of its first width. One that still fails then ends the
// operation.
constexpr int32_t kMostHalvings = 16;
constexpr int32_t kStartLevel = 1, kDissolveLevels = 6, kIntegrationLevels = 5;
constexpr int32_t kMostTileSegments = 3'000'000;  // larger runs take longer than several smaller

// ---- Arguments

KN_FTYPE kind_of_output(KN_Class& output) {
  KN_FTYPE kind{};
  // A kind that cannot be read and one that is neither area nor line end in the same status.
  const bool known = KN_Class_Get_FeatureType(&output, &kind).ok();
  if (!known || (kind != KN_FTYPE_AREA && kind != KN_FTYPE_LINE)) throw KN_STATUS_BUFFER_OUTPUT;
  return kind;
}

// ---- The context

// Sets a context up for a buffer, and puts back all that the buffer may change in it.
class Settings {
 public:
  // The parameters are copied before the operation changes them, for the destructor to return to.
  // Upper and lower segments are lent their own values, which changes nothing yet but has them put
  // back after KN_Buffer_Dissolve_All sets them to 0.
  Settings(KN_Graph& graph, const OvGlobe* globe)
      : graph_(graph),
        context_(*graph.context),
        hosts_params_(graph.params),
        upper_(context_.output.upper_segments, context_.output.upper_segments),
        lower_(context_.output.lower_segments, context_.output.lower_segments),
        globe_(context_.buffer.globe, globe),
        ground_(context_.buffer.ground, KN_EMPTY_MBR),
        no_report_(context_.counts.no_report, true),
        no_steps_(context_.progress.suppressed, true) {
    context_.settings.fast_start = true;
  }
  // A geodesic buffer has worked on its whole span. Tiles and chunks divide the extent, so the host
  // gets back no more of it than was covered.
  ~Settings() {
    // Members are destroyed after this body has run, so the globe and the ground read here are
    // still those of the operation.
    KN_Mbr& extent = graph_.params.extent;
    if (const OvGlobe* globe = context_.buffer.globe)
      extent = KN_Mbr_Intersection(KN_Mbr_Widened(context_.buffer.ground, KN_Buffer_Margin(graph_)),
                                   globe->span);
    // The union keeps the extent from ending up smaller than the host's own.
    extent = KN_Mbr_Union(hosts_params_.extent, extent);
    // A distance that was refused may reach off the grid, and so would every later call.
    const KN_Mbr grid = KN_Grid_Ground(graph_.params);
    if (extent.xmax > grid.xmax || extent.ymax > grid.ymax) graph_.params = hosts_params_;
  }

 private:
  KN_Graph& graph_;
  KN_Context& context_;
  const KN_GraphParams hosts_params_;
  const KN_LentValue<int32_t> upper_, lower_;
  const KN_LentValue<const OvGlobe*> globe_;
  const KN_LentValue<KN_Mbr> ground_;
  const KN_LentValue<bool> no_report_, no_steps_;
};

// Keeps the steps of the tiles from the host, who was promised others.
class HiddenSteps {
 public:
  // Both forms of the callback are emptied, as the host may have set either.
  explicit HiddenSteps(KN_Context& context)
      : plain_(context.callbacks.Process_Steps_Completed, {}),
        extended_(context.callbacks.Process_Steps_Completed_Ex, {}) {}

 private:
  const KN_LentValue<KN_CB_Process_Steps_Completed> plain_;
  const KN_LentValue<KN_CB_Process_Steps_Completed_Ex> extended_;
};

// ---- Steps that other operations take

std::optional<KN_Mbr> area_to_integrate(const KN_BufferOperation& op) {
  // KN_OPTION_DEFAULT does not count as asking, and a planar buffer is left alone even when
  // integration was chosen.
  const bool asked = op.options.integrate == KN_OPTION_INTEGRATE && !op.options.planar();
  if (!asked || KN_Mbr_Is_Empty(op.data_extent)) return std::nullopt;
  // Buffers may reach beyond the area that was asked for, so it is widened by the reach. Without
  // an area the whole extent is taken.
  return op.area ? KN_Buffer_Extent_Around(op.context, *op.area, op.reach) : op.graph.params.extent;
}

// In a copy of the graph that has no other class.
void integrate(KN_Graph& graph, KN_Class& cls, const KN_Mbr& area) {
  KN_Graph* copy = nullptr;
  const KN_Status copied = KN_Graph_Copy_With_Empty_Class_Array(&graph, &copy);
  // Takes hold of the copy before the status is checked, so it is closed even when the check
  // throws. A null pointer is not handed to KN_Graph_Close.
  const std::unique_ptr<KN_Graph, decltype(&KN_Graph_Close)> owner(copy, KN_Graph_Close);
  KN_Check(copied);
  KN_Check(KN_Graph_Add_ClassName(copy, &cls.name));
  // Comes before the tiles, so that features just added are there for them to read, where the host
  // has such a callback.
  if (KN_Host_Has(*graph.context, KN_Callback::Class_Flush)) KN_Check(KN_Class_Flush(&cls));
  KN_Graph_Integrate_Tiled_Core(*copy, {&area, nullptr, kStartLevel, kIntegrationLevels, nullptr});
}

// Into a cache, or without one to the host. The tiles ask the context for their tolerance.
void dissolve_tiled(KN_BufferOperation& op, knfeaturecache& areas, double tolerance,
                    KN_OPTION parts, knfeaturecache* into) {
  const KN_LentValue lent(op.context.buffer.tolerance_override, tolerance);
  KN_FeatureBoxIndex all, merged;
  KN_Buffer_Each_Feature(
      areas, [&](const KN_Feature& area) { KN_FeatureBoxIndex_Add_Feature(all, area); });
  if (all.boxes.empty()) return;
  // The work has two stages: batches dissolve the areas into this cache, and the tiles then take
  // it as their input. With no areas the function has returned by now and left the target cache as
  // it was.
  const auto fewer = KN_Buffer_New_Cache(op);
  const KN_Mbr& extent = op.graph.params.extent;
  // Must follow the lending of the tolerance above, or the reach would be worked out from another
  // one.
  const double reach = kTileReach * KN_Tile_Tolerance(op.graph);
  KN_ParentageNumbers numbers;
  KN_Areas_Dissolve_Batches(
      {op.context, op.graph, op.staged, op.target},
      {.areas = areas, .index = all, .numbers = &numbers, .tracks = std::max(op.tracks, 1)},
      [&](KN_Feature& area) {
        // New identifiers follow the largest so far, so areas from different batches cannot clash
        // in the cache.
        area.id = fewer->largest_id + 1;
        knfeaturecache_Add_Feature(*fewer, area);
        KN_FeatureBoxIndex_Add_Buffered(merged, extent, area, reach);
        // Noted here as well as in KN_Buffer_Add, since areas that the tiles write straight to the
        // host do not pass through that function.
        KN_Mbr_Expand_By_Shape(op.context.buffer.ground, area);
      });
  KN_Areas_Dissolve_Tiled_Core({.extent = extent,
                                .input = *fewer,
                                .index = merged,
                                .output = op.areas,
                                .parts = parts,
                                .start_level = kStartLevel,
                                .bottom_level = kDissolveLevels,
                                .queue = into,
                                .numbers = &numbers,
                                .most_tile_segments = kMostTileSegments});
  // Has to wait until the tiles are done, because this cache is their input.
  KN_Buffer_Discard(*fewer);
}

}  // namespace

std::string KN_BufferOptions::log_lines() const {
  const char* const integration = integrate == KN_OPTION_DEFAULT     ? "NoOption"
                                  : integrate == KN_OPTION_INTEGRATE ? "Yes"
                                                                     : "No";
  return std::string("    Planarity: ") + (planar() ? "Planar" : "Non-Planar") +
         "\n    Part: " + (multi_part() ? "Multi" : "Single") + "\n    Integrate: " + integration +
         '\n';
}

KN_BufferOptions KN_Buffer_Choose_Options(KN_BufferOptions o) {
  o.side = KN_Choose_Option(
      o.side, {KN_OPTION_SIDE_FULL, KN_OPTION_SIDE_LEFT, KN_OPTION_SIDE_RIGHT}, KN_STATUS_SIDE);
  o.end = KN_Choose_Option(o.end, {KN_OPTION_END_ROUND, KN_OPTION_END_FLAT}, KN_STATUS_END);
  o.planarity =
      KN_Choose_Option(o.planarity, {KN_OPTION_PLANAR, KN_OPTION_NON_PLANAR}, KN_STATUS_PLANARITY);
  o.parts =
      KN_Choose_Option(o.parts, {KN_OPTION_PARTS_MULTI, KN_OPTION_PARTS_SINGLE}, KN_STATUS_PARTS);
  // The default is a choice of its own here. The log shows it apart from a refusal, though
  // area_to_integrate treats the two alike.
  o.integrate = KN_Choose_Option(
      o.integrate, {KN_OPTION_DEFAULT, KN_OPTION_INTEGRATE, KN_OPTION_DO_NOT_INTEGRATE},
      KN_STATUS_INTEGRATE);
  o.overlay =
      KN_Choose_Option(o.overlay, {KN_OPTION_UNION, KN_OPTION_ERASE}, KN_STATUS_OVERLAY_TYPE);
  return o;
}

const KN_Mbr* KN_Buffer_Choose_Area(const KN_Mbr* area) {
  // One side left at its value in KN_EMPTY_MBR is enough for the area to count as unbounded, and
  // the result is null just as for no area.
  const bool bounded = area && area->xmin != KN_EMPTY_MBR.xmin && area->ymin != KN_EMPTY_MBR.ymin &&
                       area->xmax != KN_EMPTY_MBR.xmax && area->ymax != KN_EMPTY_MBR.ymax;
  return bounded ? area : nullptr;
}

std::optional<OvGlobe> KN_Buffer_Choose_Globe(const std::optional<KN_BufferEllipsoid>& ellipsoid,
                                              const KN_Mbr* area) {
  if (!ellipsoid) return std::nullopt;
  const auto [axis, flattening, meridian] = *ellipsoid;
  const KN_Mbr span = ov_geodesic_span(meridian);
  const double precision = ov_buffer_precision_tolerance(span);
  const KN_Mbr allowed = KN_Mbr_Widened(span, precision);
  // Written as the negation of what is allowed, so a missing area and a side that is no number are
  // refused too. A side may pass the span by the precision tolerance.
  if (!(area && area->xmin >= allowed.xmin && area->ymin >= allowed.ymin &&
        area->xmax <= allowed.xmax && area->ymax <= allowed.ymax))
    throw KN_STATUS_OUTSIDE_SPAN;
  // An axis of 0 selects the constants above, and the flattening that came with it is then
  // ignored.
  return axis == 0 ? ov_geodesic_set_ellipsoid(kEarthAxis, kEarthFlattening, meridian, precision)
                   : ov_geodesic_set_ellipsoid(axis, flattening, meridian, precision);
}

// Changes a copy. The caches are laid out as areas even when the output takes lines; KN_Buffer_Add
// changes the shape type at the end.
KN_Class KN_Buffer_As_Areas(KN_Class cls) {
  cls.name.type = KN_CLASS_AREAS;
  return cls;
}

// Members are set in the order of their declaration, and some need earlier ones:
// KN_Buffer_New_Cache reads areas through the unfinished object, and target takes its flags from
// buffers. Moving a declaration can break this. The pointers to input and output are followed
// without a test.
KN_BufferOperation::KN_BufferOperation(const KN_BufferCall& call, const KN_BufferOptions& chosen)
    : input(*call.input),
      output(*call.output),
      graph(*input.graph),
      context(*graph.context),
      area(KN_Buffer_Choose_Area(call.area)),
      values(call.values),
      options(chosen),
      to_lines(kind_of_output(output) == KN_FTYPE_LINE),
      host_transforms(KN_Host_Has(context, KN_Callback::Transform_Feature)),
      areas(KN_Buffer_As_Areas({&graph, output.name, output.handle})),
      source(KN_Class_Describe(input)),
      staged{KN_Class_Describe(areas).number, KN_FTYPE_AREA, source.weight, source.xy_rank},
      loaded(input, kBufferCacheSlot),
      buffers(KN_Buffer_New_Cache(*this)),
      target{areas, buffers->has_z, buffers->has_m} {}

KN_Status KN_Buffer_Run(const KN_BufferKind& kind, const KN_BufferCall& call,
                        const std::function<void(KN_BufferOperation& op)>& work) {
  const KN_CountedOperation counted;
  return KN_Run_Operation([&] {
    KN_Log_Operation_Banner((kind.name + std::string(call.ellipsoid ? "_Geodesic" : "")).c_str());
    // The arguments are checked before Settings is made, so a refused call does not get as far as
    // changing the graph's parameters.
    const std::optional<OvGlobe> globe = KN_Buffer_Choose_Globe(call.ellipsoid, call.area);
    KN_Require_Kind(KN_Required(call.input), kind.input);
    // Called for its throw alone; the operation finds out the kind again for itself.
    kind_of_output(KN_Required(call.output));
    const KN_BufferOptions options = KN_Buffer_Choose_Options(call.options);
    KN_Graph& graph = *call.input->graph;
    KN_Context& context = *graph.context;
    const KN_BusyContext busy(context);
    {
      std::optional<KN_CountedOperation> silence;
      if (kind.quiet) silence.emplace();
      // The globe is declared outside this block, so the pointer lent to the context stays valid
      // until it is taken back.
      const Settings settings(graph, globe ? &*globe : nullptr);
      KN_Progress_Reset_Sequence(context);
      const KN_BufferLog log(context);
      // Carries the answer out of the inner block: the operation and its slot are gone when the
      // integration begins, while Settings still holds.
      std::optional<KN_Mbr> to_integrate;
      {
        const KN_OperationSlot slot(context);
        KN_BufferOperation op(call, options);
        work(op);
        to_integrate = area_to_integrate(op);
      }
      if (to_integrate) integrate(graph, *call.output, *to_integrate);
    }
    // Stands after the block because Settings suppresses reports until it is destroyed.
    KN_Context_Report_Feature_Counts(context);
  });
}

bool KN_Buffer_Load(KN_BufferOperation& op, const std::function<void(const KN_Feature&)>& visit) {
  KN_SearchArea searched;
  if (KN_Buffer_Use_Area_Iterator(op.context, op.area, op.graph))
    searched = KN_Search_In(op.area, op.graph);
  bool found = false;
  KN_NearVertices near(KN_Buffer_Tolerance(op.graph));
  KN_Read_Class(op.input, searched, [&](const KN_Feature& given) {
    std::optional<KN_KeptShape> turned;
    const KN_Feature feature = KN_Turn_Rings(near.drop(given), turned);
    if (op.globe) KN_Buffer_Check_Span(*op.globe, feature.shape);
    // Features without points are stored and get an alias too, but they do not widen the extent,
    // are not visited and do not count as found. If there are no others, the result is false.
    knfeaturecache_Add_Feature(op.loaded, feature);
    KN_FidAliasMap_Insert(*op.ids.inputs, feature.id, 0);
    if (KN_Shape_Read_Layout(feature.shape).points == 0) return;
    KN_Mbr_Expand_By_Shape(op.data_extent, feature);
    visit(feature);
    found = true;
    if (!op.globe) return;
    const KN_BufferValues values = KN_Buffer_Own_Values(feature, op.values).value_or(op.values);
    // Where one of the two is no number, fmin gives the other.
    op.least_chord_height =
        std::fmin(op.least_chord_height, KN_Buffer_Geodesic_Chord_Height(values));
  });
  op.context.buffer.data_extent = op.data_extent;
  return found;
}

// The host's tolerance, but not less than a floor in grid units, which the division by the scale
// turns into ground units. A finer grid so allows a smaller tolerance.
double KN_Buffer_Tolerance(const KN_Graph& graph) {
  return std::max(graph.params.xy_tolerance, kMinXYGridTolerance / graph.params.xy_scale);
}

// A tolerance of 0.001 gives a margin of 0.15.
double KN_Buffer_Margin(const KN_Graph& graph) {
  return kMarginTolerances * graph.params.xy_tolerance;
}

void KN_Buffer_Fit_Graph(KN_BufferOperation& op, double margin) {
  const KN_Mbr extent = KN_Buffer_Extent_Around(op.context, op.data_extent, op.reach + margin);
  // The extent outlasts the call, so nothing that is no number may get into it.
  if (!std::isfinite(extent.xmax - extent.xmin) || KN_Mbr_Is_Empty(extent))
    throw KN_Status{KN_KIND_PROCESSOR, OV_X_OUT_OF_RANGE};
  // The difference shows a bad side whichever it is: with an infinity or a value that is no number
  // on either one it is not finite. An empty extent has already been refused under the code for x.
  if (!std::isfinite(extent.ymax - extent.ymin))
    throw KN_Status{KN_KIND_PROCESSOR, OV_Y_OUT_OF_RANGE};
  // Set after both checks, so a refused extent leaves the graph as it was, and before the origin
  // is fitted to it.
  op.graph.params.extent = extent;
  op.context.buffer.ground = op.data_extent;
  KN_Graph_Fit_Origin(op.graph);
}

std::unique_ptr<knfeaturecache> KN_Buffer_New_Cache(KN_BufferOperation& op) {
  return std::make_unique<knfeaturecache>(op.areas, kBufferCacheSlot);
}

// Drops the stored geometry and attributes but not the object. The callers here replace the cache
// or let it go out of scope right after.
void KN_Buffer_Discard(knfeaturecache& cache) {
  const KN_ImageKind& tables = cache.image->kind(cache.description.kind);
  for (const KN_ImageTable* table : {&tables.geometry, &tables.attributes})
    KN_Channel_Discard(*table->cache, table->channel);
}

// ---- Zones

KN_BufferPass KN_Buffer_Run_Zones(KN_BufferOperation& op, KN_BufferZoneList& zones,
                                  std::span<const int32_t> halving_codes,
                                  const std::function<void(KN_BufferPass& pass)>& run_pass) {
  KN_BufferPass pass{};
  double tolerance = -1;  // also where an earlier zone has left nothing
  for (KN_BufferZone zone{}; KN_BufferZones_Next(zones, zone);) {
    KN_Progress_Start_Sequence(op.context);
    pass = {zone};
    // Parts that are apart after this zone may meet in the next.
    const bool stays_whole = !op.options.planar() && !zone.last;
    const KN_LentValue parts(op.options.parts,
                             stays_whole ? KN_OPTION_PARTS_MULTI : op.options.parts);
    const KN_RefusalWatch watch;
    const KN_Status status = KN_Run_Operation([&] { run_pass(pass); });
    // Taken out whatever the status, so a zone that is tried again begins with an empty map. After
    // a failure the old map goes with this variable.
    auto aliases = std::exchange(op.ids.current, std::make_unique<KN_FidAliasMap>());
    if (status.ok()) {
      // DBL_MAX marks a pass that left nothing, and the value from before then stays. Zones with
      // 0.5 and then DBL_MAX give 0.5; if none leaves anything, the result is -1.
      if (pass.least_tolerance < DBL_MAX) tolerance = pass.least_tolerance;
      op.ids.previous = std::move(aliases);
      // Leaves the result of the last zone in op.buffers for the output functions.
      if (zone.last) break;
      // What this zone took as its input is replaced by its result, which the next zone starts
      // from.
      if (op.previous) KN_Buffer_Discard(*op.previous);
      op.previous = std::move(op.buffers);
    } else {
      // A zone is halved for the codes that the caller named, unless the host refused. op.previous
      // stays as it was, so the first half starts from the same input as the failed zone.
      const bool halves = std::ranges::count(halving_codes, status.code) && !watch.host_refused();
      if (!halves || zone.halvings == kMostHalvings) throw status;
      KN_BufferZones_Subdivide(zones, zone);
      KN_Progress_Add_Sequences(op.context, &op.graph, 2);
      KN_Buffer_Discard(*op.buffers);
    }
    // Needed after success and failure alike: the old cache has been moved to op.previous or
    // discarded.
    op.buffers = KN_Buffer_New_Cache(op);
  }
  pass.least_tolerance = tolerance;
  return pass;
}

// ---- Output

void KN_Buffer_Add(KN_BufferOperation& op, KN_Feature& feature) {
  if (op.to_lines) {  // which are laid out as areas are
    const KN_ShapeLayout layout = KN_Shape_Read_Layout(feature.shape);
    // Replaces the type alone and carries over the flags for z, m and identifiers, which tell how
    // the rest of the shape is laid out.
    feature.shape[0] = static_cast<int32_t>(
        KN_Shape_Type(KN_SHAPE_POLYLINE, layout.has_z, layout.has_m, layout.has_ids));
  }
  KN_Mbr_Expand_By_Shape(op.context.buffer.ground, feature);
  KN_Check(KN_Class_Add_Feature(&op.output, &feature));
}

void KN_Buffer_Add_All(KN_BufferOperation& op) {
  KN_Buffer_Each_Feature(*op.buffers, [&](KN_Feature& buffer) {
    KN_ClassImage_Poll(*op.buffers->image);
    // Planar buffers get new identifiers for the output, while the others keep the one they
    // already carry.
    if (op.options.planar()) KN_Check(KN_Fid_Get_New(&op.context, &op.output, &buffer.id));
    KN_Buffer_Add(op, buffer);
  });
}

std::unique_ptr<knfeaturecache> KN_Buffer_Unite(KN_BufferOperation& op, knfeaturecache& areas,
                                                double tolerance, bool shows_steps) {
  std::optional<HiddenSteps> hidden;
  if (!shows_steps) hidden.emplace(op.context);
  auto united = KN_Buffer_New_Cache(op);
  dissolve_tiled(op, areas, tolerance, KN_OPTION_PARTS_SINGLE, united.get());
  return united;
}

void KN_Buffer_Dissolve_Zone(KN_BufferOperation& op, double tolerance) {
  auto dissolved = KN_Buffer_Unite(op, *op.buffers, tolerance);
  // Waits until the union has read the cache. If the union throws, op.buffers is still the old
  // one.
  KN_Buffer_Discard(*op.buffers);
  op.buffers = std::move(dissolved);
}

void KN_Buffer_Dissolve_All(KN_BufferOperation& op, double tolerance) {
  const HiddenSteps hidden(op.context);
  // Settings puts both back when the operation ends.
  op.context.output.upper_segments = op.context.output.lower_segments = 0;
  // For areas the tiles write straight to the host. Lines go through a cache, as KN_Buffer_Add has
  // to change the type of each shape before it is written.
  if (!op.to_lines) return dissolve_tiled(op, *op.buffers, tolerance, op.options.parts, nullptr);

  const auto dissolved = KN_Buffer_New_Cache(op);
  dissolve_tiled(op, *op.buffers, tolerance, op.options.parts, dissolved.get());
  KN_Buffer_Each_Feature(*dissolved, [&](KN_Feature& area) {
    KN_Check(KN_Fid_Get_New(&op.context, &op.output, &area.id));
    KN_Buffer_Add(op, area);
  });
}
