// A shape is valid when simplifying it changes nothing: the run cuts no segment and merges no
// vertices, and a second run finds every segment once in the shape and once in the result.

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "host/mbr.h"
#include "host/progress.h"
#include "host/shape_measures.h"
#include "ovproc/base/coords.h"
#include "ovproc/base/ring_index.h"
#include "ovproc/base/tolerances.h"
#include "request/result_writer.h"
#include "request/runs.h"
#include "runtime/log.h"
#include "validate/shape/simplify.h"

namespace {

// Missing values lie in every range, and every number in a missing range.
bool lie_in_range(const int32_t* values, int32_t count, KN_Range range) {
  // The negated test counts NaN as missing too, because a comparison with NaN is false. Written as
  // `value < KN_SHAPE_NO_VALUE_BELOW` it would take NaN for a number, which then lies in no range.
  const auto is_missing = [](double value) { return !(value >= KN_SHAPE_NO_VALUE_BELOW); };
  // One missing bound opens the whole range: with a minimum of 5 and a missing maximum, even 3
  // passes.
  const bool unbounded = is_missing(range.minimum) || is_missing(range.maximum);
  for (int64_t i = 0; i < count; ++i) {
    // A double takes two words, so value 3 begins at word 6. The 64-bit index keeps 2 * i from
    // overflowing.
    const double value = load<double>(values + 2 * i);
    const bool inside = range.minimum <= value && value <= range.maximum;
    if (!(inside || unbounded || is_missing(value))) return false;
  }
  return true;
}

// The first failure decides, in the order box, Z, M. The layout must have been read from this same
// shape, as its offsets lead to the values.
KN_SVALID_STATUS check_box_and_ranges(const int32_t* shape, const KN_ShapeLayout& layout) {
  const KN_Mbr box = KN_Shape_Box(shape, layout);
  for (int32_t i = 0; i < layout.points; ++i) {
    const auto [x, y] = KN_Shape_Vertex(shape, layout, i);
    // A vertex is tested as a box of no size, with its low and high corners in one place.
    if (!KN_Mbr_Contains(box, {x, y, x, y})) return KN_SVALID_OUTSIDE_BOX;
  }
  if (layout.has_z &&
      !lie_in_range(shape + layout.z, layout.points, KN_Shape_Z_Range(shape, layout)))
    return KN_SVALID_OUTSIDE_Z_RANGE;
  if (layout.has_m &&
      !lie_in_range(shape + layout.m, layout.points, KN_Shape_M_Range(shape, layout)))
    return KN_SVALID_OUTSIDE_M_RANGE;
  return KN_SVALID_OK;
}

// None when it takes a run to tell.
std::optional<KN_SVALID_STATUS> verdict_at_sight(const int32_t* shape) {
  // Comes before the first read of the shape. A null shape is a failure of the call and not a
  // verdict.
  if (!shape) throw KN_STATUS_NO_SHAPE;
  // The type in the first word must be known before KN_Shape_Read_Layout makes sense of the rest.
  if (int32_t kind; !KN_Shape_Get_Basic_Type(shape[0], kind).ok()) return KN_SVALID_UNKNOWN_TYPE;
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape);
  if (!layout.has_parts()) return KN_SVALID_POINTS;
  if (KN_Shape_Has_Curves(shape, layout)) return KN_SVALID_CURVES;
  // An empty line or polygon is valid whatever its box and ranges say, since those are tested
  // further down.
  if (layout.parts == 0) return KN_SVALID_OK;
  const KN_SVALID_STATUS verdict = check_box_and_ranges(shape, layout);
  // A failed check settles the matter without a run. Passing proves nothing about the segments
  // yet, so it answers none.
  return verdict == KN_SVALID_OK ? std::nullopt : std::optional(verdict);
}

OvCoordFrame grid_of(const KN_GraphParams& graph) {
  OvCoordFrame grid;
  grid.mapping = KN_Graph_Model(graph);
  ov_coord_set_valid_ranges(grid);
  return grid;
}

OvPoint on_grid(const OvCoordFrame& grid, double x, double y) {
  return {ov_coord_x_to_grid(grid.mapping, x), ov_coord_y_to_grid(grid.mapping, y)};
}

// Whether a run surely takes an extent. The tolerance is in grid units.
bool suits_run(const OvCoordFrame& grid, const KN_Mbr& extent, double tolerance) {
  constexpr double kLeastWidth = 10;  // tolerances; a run refuses an extent of less than 5
  // Both corners are tested in grid units, as the tolerance is.
  const OvPoint low = on_grid(grid, extent.xmin, extent.ymin),
                high = on_grid(grid, extent.xmax, extent.ymax);
  // The longer side alone has to be wide enough, so a long and thin extent passes. With a
  // tolerance of 20 it must span more than 200 units; exactly 200 is refused.
  return tolerance >= kFinestGridTolerance && ov_coord_in_range(grid, low) &&
         ov_coord_in_range(grid, high) &&
         static_cast<double>(std::max(high.x - low.x, high.y - low.y)) > kLeastWidth * tolerance;
}

// Whether an area has only one outline, which plainly stays away from itself, as most do. No run
// would find a fault in it.
bool is_plainly_sound(KN_Context& host, const int32_t* shape, double tolerance) {
  // False means no more than "not known": judge() then goes on to the runs, which may still find
  // the shape valid.
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape);
  const KN_GraphParams graph = KN_Shape_Graph_Params(host, shape, tolerance);
  const OvCoordFrame grid = grid_of(graph);
  // The tolerance in grid units: 0.001 at a scale of 10000 makes 10.
  const double reach = graph.xy_tolerance * graph.xy_scale;
  // Several parts, Z or M values, and an extent that a run might refuse are left to the run, so
  // that its verdict or failure reaches the caller.
  if (layout.parts != 1 || layout.has_z || layout.has_m || !suits_run(grid, graph.extent, reach))
    return false;

  std::vector<OvPoint> ring;
  for (int32_t i = KN_Shape_Part_Begin(shape, layout, 0); i < layout.points; ++i) {
    const auto [x, y] = KN_Shape_Vertex(shape, layout, i);
    ring.push_back(on_grid(grid, x, y));
  }
  // A closed triangle already takes four vertices, as the first is repeated at the end. The ends
  // are compared as grid points. A ring with zero or negative ground is left to compare(), which
  // can tell a wrong direction.
  if (ring.size() < 4 || ring.front() != ring.back() || ov_twice_ground(ring) <= 0) return false;
  KN_PoolSet pools;  // through which the index asks whether to go on
  pools.hooks.context = &host;
  // The hook captures nothing and gets the host back through hooks.context, so that must point to
  // the host while the index is at work.
  pools.hooks.interrupt = [](void* context) {
    return KN_Interrupt_Ask(*static_cast<KN_Context*>(context), nullptr).code;
  };
  // The distance is rounded up, so 28.3 becomes 29 units: too wide a search merely costs a run,
  // while too narrow a one could pass a ring that a run would change.
  OvRingIndex index(pools, std::llround(std::ceil(2 * kClusterReach * reach)));
  index.add(ring);
  // The one ring added above has the number 0.
  return !index.comes_near_itself(0);
}

// Holds a reference and a bare pointer and copies nothing, so it must not outlive the call that
// supplied them.
struct Validation {
  KN_Context& context;
  const int32_t* shape;
  KN_STYPE kind;
  double tolerance;

  // `as` may differ from `kind`: judge() asks a second time as planar lines.
  KN_SimplifiedShape simplify(KN_STYPE as, const int32_t* parentage = nullptr) const {
    return KN_Shape_Simplify_Run(context, shape, parentage, as, KN_OPTION_DEFAULT, tolerance);
  }

  // The rings of areas must also keep their direction.
  KN_SVALID_STATUS compare(const KN_SimplifiedShape& simplified) const {
    // Expects a clean result. It runs the shape and its simplified form against each other,
    // segment by segment, and translates the status of that run into a verdict.
    const bool of_areas = kind == KN_STYPE_AREAS;
    // Declared before the images and the request, hence destroyed after them, as they stand on its
    // context.
    KN_ShapeWorkplace place(context, shape, tolerance);
    const auto before = place.image_of(shape), after = place.image_of(simplified.shape.data());
    const auto run =
        place.request(KN_Setup::Shape_Validate, {.images = {before.get(), after.get()}});
    // Identical lines must agree in direction as well, congruent ones need not. So
    // OV_LINES_OPPOSED is a matter for areas.
    const KN_Status status =
        KN_Request_Run_Relate(*run, KN_Pairing::line_line,
                              of_areas ? KN_OPTION_LINES_IDENTICAL : KN_OPTION_LINES_CONGRUENT);
    switch (status.code) {
      case 0:
        return KN_SVALID_OK;
      case OV_LINES_REPEATED:
        return of_areas ? KN_SVALID_BOUNDARY_DIFFERS : KN_SVALID_NOT_PLANAR;
      case OV_LINES_OPPOSED:
        return KN_SVALID_WRONG_DIRECTION;
      case OV_LINES_APART:
        return KN_SVALID_STRAY_ARC;
      default:
        // Other codes, such as that of an interruption, say nothing about the shape. They end the
        // operation and leave the verdict undecided.
        throw status;
    }
  }

  // Goes from the cheapest test to the dearest: the look at a single outline, the simplification,
  // the count of parts, and last the comparison, which takes another run.
  KN_SVALID_STATUS judge() const {
    if (kind == KN_STYPE_AREAS && is_plainly_sound(context, shape, tolerance)) return KN_SVALID_OK;
    const KN_SimplifiedShape simplified = simplify(kind);
    const bool of_lines = kind == KN_STYPE_LINES;
    // Vertices that lie above each other count as merged in the run that keeps them all.
    const bool spreads = of_lines && context.settings.z_method == KN_ADJUST_SPREAD;
    // The second simplification takes place only for lines with KN_ADJUST_SPREAD whose first run
    // was not clean. If it is clean, the first finding is put down to vertices above each other.
    if (!simplified.clean && !(spreads && simplify(KN_STYPE_PLANAR_LINES).clean))
      return KN_SVALID_CUT_OR_MERGED;
    // A clean run may still join or split parts. A line of three parts that comes back with two
    // gets KN_SVALID_PART_COUNT. Areas are not counted here but go on to compare().
    if (kind != KN_STYPE_AREAS && simplified.parts() != KN_Shape_Read_Layout(shape).parts)
      return of_lines ? KN_SVALID_PART_COUNT : KN_SVALID_NOT_PLANAR;
    return of_lines ? KN_SVALID_OK : compare(simplified);
  }

  // Judges by a simplification that the caller has already made, so it saves a run. It does not
  // count parts, and says of plain lines that they were not compared.
  KN_SVALID_STATUS judge_by(const KN_SimplifiedShape& simplified) const {
    if (!simplified.clean) return KN_SVALID_CUT_OR_MERGED;
    return kind == KN_STYPE_LINES ? KN_SVALID_NOT_COMPARED : compare(simplified);
  }
};

// What both exported forms do around the runs, which `by_runs` makes.
template <class ByRuns>
KN_Status validate_for_host(const char* banner, void* context, const int32_t* shape,
                            KN_SVALID_STATUS* verdict, ByRuns by_runs) {
  return KN_Run_Operation([&] {
    // Set before anything can throw. As the result of `by_runs` is assigned after it returns, a
    // failure in there leaves KN_SVALID_UNDECIDED too.
    if (verdict) *verdict = KN_SVALID_UNDECIDED;
    KN_Log_Operation_Banner(banner);
    KN_Context& host = KN_Required_Context(context);
    if (!verdict) throw KN_STATUS_NULL_ITEM;
    if (const auto seen = verdict_at_sight(shape)) {
      *verdict = *seen;
      return;
    }
    // Taken only once runs are needed; a verdict at sight returns before it.
    const KN_BusyContext busy(host);
    *verdict = by_runs(host);
  });
}

}  // namespace

KN_Status KN_Shape_Validate(void* context, const int32_t* shape, KN_STYPE kind, double tolerance,
                            KN_SVALID_STATUS* verdict) {
  return validate_for_host("KN_Shape_Validate", context, shape, verdict, [&](KN_Context& host) {
    return Validation{host, shape, kind, tolerance}.judge();
  });
}

KN_Status KN_Shape_Validate_And_Simplify(void* context, const int32_t* shape,
                                         const int32_t* parentage, double tolerance,
                                         KN_SVALID_STATUS* verdict, KN_STYPE kind,
                                         int32_t** out_shape, int32_t** out_parentage) {
  // Cleared first, so that the caller holds null after a failure, and also when the verdict is
  // reached at sight and nothing is simplified.
  for (int32_t** out : {out_shape, out_parentage})
    if (out) *out = nullptr;
  if (verdict) *verdict = KN_SVALID_UNDECIDED;
  // A null context is let through, for KN_Required_Context to deal with in validate_for_host. This
  // return bypasses that function, which is why the verdict is set above.
  if (context && !out_shape) return {KN_KIND_ENGINE, KN_STATUS_NULL_ITEM};
  return validate_for_host(nullptr, context, shape, verdict, [&](KN_Context& host) {
    const Validation validation{host, shape, kind, tolerance};
    const KN_SimplifiedShape simplified = validation.simplify(kind, parentage);
    // Judging comes before handing out: if the comparison throws, the host has no copies to free.
    const KN_SVALID_STATUS judged = validation.judge_by(simplified);
    KN_Shape_Hand_Out(host, simplified, *out_shape, out_parentage);
    return judged;
  });
}
