/*
 * Answers two questions about lines by loading them into a fresh store, cutting them at their
 * meetings and inspecting the segments that result. Both tests go through prepare, which must
 * finish before a line is read, and then through make_planar. They work inside the run guard,
 * which turns a thrown status into the returned one.
 */
#include "ovproc/run/line_tests.h"

#include "ovproc/base/vertex_attrs.h"
#include "ovproc/crack/crack.h"
#include "ovproc/input/class_table.h"
#include "ovproc/input/extents.h"
#include "ovproc/input/input.h"
#include "ovproc/input/readers.h"
#include "ovproc/run/run_guard.h"
#include "ovproc/run/special_runs.h"

namespace {

// Leaves an empty store, and answers the channel of the first layer's table.
int32_t prepare(OvWorkArea& work, const OverlayControlData& request) {
  OvParamBlock& params = *work.params;
  Ovproc_Load_Control(&request, params);
  // Set after the control is loaded, since loading fills the same parameters.
  params.log_run = false;
  const auto [channel, header] = ov_input_open_table(work, request.InputFile[0]);
  ov_start_pools(work);
  ov_yskip_init_levels(work);
  ov_input_coordinate_conversion(work);
  if (params.no_features) throw OV_STORE_EMPTY;
  ov_input_read_extents(work);
  ov_input_check_sources(params);
  ov_input_init_store(work);
  return channel;
}

void make_planar(OvWorkArea& work) {
  ov_ugrid_size(work);
  ov_crack_cluster(
      work, {.min_iterations = work.params->markers.extra_merge_repel ? 2 : 1, .repels = false});
}

// One segment used by a single feature settles the answer as false. Segments without classes are
// passed over, so a store that has no others answers true.
bool share_all_segments(OvWorkArea& work) {
  for (const OvHalfSegment* half = ov_yskip_first_inside(work); !half->end_mark;
       half = ov_yskip_next(work, half)) {
    const OvClassList* lines = half->segment()->classes->self;
    if (lines && !lines->empty() && !ov_classlist_several_features(lines)) return false;
  }
  return true;
}

// Counts a segment at its first half only, as the walk meets both.
int32_t stored_segments(OvWorkArea& work) {
  int32_t segments = 0;
  for (const OvHalfSegment* half = ov_yskip_first_inside(work); !half->end_mark;
       half = ov_yskip_next(work, half))
    segments += half->is_first();
  return segments;
}

}  // namespace

KN_Status Ovproc_Test_Features_Coincide(const OverlayControlData& request, int32_t a, int32_t b,
                                        bool& coincide) {
  return ov_run_guarded(request, 0, [&](OvWorkArea& work) {
    const int32_t channel = prepare(work, request);
    const OvAttrList* of_a = ov_input_read_line_record(work, channel, a + 1, 0, 0);
    const OvAttrList* of_b = ov_input_read_line_record(work, channel, b + 1, 0, 0);
    // Values that differ settle the answer before the costly planar step.
    if (of_a && of_b && !ov_vattr_list_equal(of_a, of_b)) {
      coincide = false;
      return;
    }
    make_planar(work);
    coincide = share_all_segments(work);
  });
}

KN_Status Ovproc_Test_Line_Self_Intersect(const OverlayControlData& request, bool& meets) {
  return ov_run_guarded(request, 0, [&](OvWorkArea& work) {
    prepare(work, request);
    // Taken before the lines are read, so that the difference later counts only their segments. If
    // five were entered and four are stored, one was run twice.
    const int32_t frame_segments = work.store.sequence;
    ov_input_read_lines(work, 0);
    // The store keeps a segment that the line runs twice as one, which then meets nothing.
    if (stored_segments(work) < work.store.sequence - frame_segments) {
      meets = true;
      return;
    }
    // A segment that was cut settles it, whatever becomes of later passes.
    try {
      make_planar(work);
    } catch (const OvprocStatEnum) {
      // Without a cut the answer is still open, so the failure is passed on.
      if (!work.counts.split) throw;
    }
    meets = work.counts.split || ov_store_scan_vertex_uses(work);
  });
}
