// The buffer of lines: measure the input, connect it, buffer the lines by the first zone's share of
// the distance, grow those buffers as areas through the other zones, and put them together.

#include "buffer/lines.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "buffer/geodesic_input.h"
#include "buffer/log.h"
#include "buffer/passes/area_pass.h"
#include "buffer/passes/line_pass.h"
#include "glenvor/buffers.h"
#include "host/progress.h"
#include "host/shape_measures.h"
#include "runtime/log.h"
#include "runtime/profile_clock.h"
#include "tiling/tracks.h"

namespace {

constexpr KN_BufferKind kLines{"KN_Buffer_Lines", KN_FTYPE_LINE};
// The circle counter starts here in each run, and KN_Buffer_Print_Stats counts it down.
constexpr int32_t kFirstCircleLabel = -1000;
constexpr double kManySegments = 400;     // of a line, on average: worth sharing among tracks
constexpr double kThinnedSegments = 500;  // likewise: worth thinning on a globe
constexpr int32_t kGeodesicStretchVertices = 100;
// Failures on which a zone may be divided and tried again. A run that must not split turns the
// same codes into KN_STATUS_ZONE_UNDIVIDED.
constexpr int32_t kHalvingCodes[] = {OV_FACE_SIDES, KN_STATUS_EMPTY_BUFFER,
                                     KN_STATUS_HOLE_UNDECIDED};

// ---- The input

struct Measures {
  int32_t parts = 0;
  bool has_z = false;
  double length = 0;
  KN_Range distances;                                              // in use, without their sign
  // NaN stands for no own value. As std::fmax passes over NaN, lines with none, 0.5 and 0.2 leave
  // 0.5.
  double chord_height = std::numeric_limits<double>::quiet_NaN();  // the largest own one

  bool uniform() const { return distances.minimum == distances.maximum; }
};

// Values are tested here, while the feature that a failure names is still the host's.
KN_BufferValues values_of(KN_BufferOperation& op, const KN_Feature& line) try {
  // The line's own values win over those of the operation. A KN_STATUS thrown here is written to
  // the buffer log together with the line, and then thrown on unchanged.
  const KN_BufferValues values =
      KN_Buffer_Get_Feature_Params(op.graph, op.context, line, op.values).value_or(op.values);
  KN_Buffer_Require_Numbers(values);
  return values;
} catch (const KN_STATUS code) {
  KN_BufferLog_Report_Failure(op.context, line, {KN_KIND_ENGINE, code});
  throw;
}

Measures load(KN_BufferOperation& op) {
  Measures measures;
  KN_Buffer_Load(op, [&](const KN_Feature& line) {
    const KN_ShapeLayout layout = KN_Shape_Read_Layout(line.shape);
    measures.parts += layout.parts;
    measures.has_z |= layout.has_z;
    measures.length += KN_Shape_Length(line.shape, op.globe);
    const KN_BufferValues values = values_of(op, line);
    // The sign is dropped, so lines of -5 and 5 count as uniform.
    const double distance = std::abs(values.distance);
    measures.distances = {std::min(measures.distances.minimum, distance),
                          std::max(measures.distances.maximum, distance)};
    measures.chord_height = std::fmax(measures.chord_height, values.chord_height);
  });
  return measures;
}

// Planar buffers have no rows that could carry a line's values into the later zones.
void settle_values(KN_BufferOperation& op, const Measures& measures) {
  // A copy, because only the refusal is wanted here and op.values must keep what was given until
  // the lines below settle it.
  KN_BufferValues given = op.values;
  KN_Buffer_Adjust_Chord_Height(op.graph, op.context, given);  // refuses a distance of 0
  op.reach = measures.distances.maximum;
  // Where all lines share one distance, it replaces the given one: 10 given but 5 on every line
  // makes 5. Otherwise the given distance stays, without its sign.
  op.values.distance = measures.uniform() ? op.reach : std::abs(op.values.distance);
  if (std::isnan(op.values.chord_height)) op.values.chord_height = measures.chord_height;
  // The mean segment length in units of the reach: a length of 1000 in 50 segments at a reach of
  // 40 gives 0.5. The caller makes sure that there are segments to divide by.
  op.profile.segment_ratio = measures.length / static_cast<double>(op.loaded.segments) / op.reach;
}

// ---- The engine log

void print_options(const KN_BufferOperation& op) {
  if (!KN_Log_Enabled()) return;
  const KN_BufferOptions& options = op.options;
  const char* const side = options.side == KN_OPTION_SIDE_LEFT    ? "Left"
                           : options.side == KN_OPTION_SIDE_RIGHT ? "Right"
                                                                  : "Full";
  KN_Log_Print(KN_Log_Stream(),
               "\n -- Line Buffer Options --------------------\n\n    Distance %f\n"
               "    ChordHeight %f\n    SideType: %s\n    EndType: %s\n%s",
               op.values.distance, op.values.chord_height, side, options.flat() ? "Flat" : "Round",
               options.log_lines().c_str());
}

void print_states(const KN_BufferOperation& op, double mean_segments, bool connects, bool thins) {
  if (!KN_Log_Enabled()) return;
  KN_Log_Print(KN_Log_Stream(),
               "    Ave segments/feature: %f\n\n -- Line Buffer States --------------------\n\n"
               "    %s execution\n    %s input lines\n    %s one-sided overlay\n"
               "    %s\n",
               mean_segments, op.tracks ? "Partial parallel" : "Sequential",
               connects ? "Connect" : "No connection of", op.options.one_sided() ? "Do" : "Skip",
               thins ? "Do input line thinning " : "No input line thinning");
}

// ---- Zones

// Answers the last pass, and which lines or chains the first zone has dropped.
KN_BufferPass run_zones(const KN_LineRun& run, KN_BufferZoneList& zones, bool few_segments,
                        std::vector<int64_t>& dropped) {
  KN_BufferOperation& op = run.op;
  // Matters to the first zone only, as later zones grow areas either way. Besides tracks it takes
  // a run that asks for it or lines that are short on average, and it is ruled out by host
  // transforms and by line output.
  const bool green_tracks =
      op.tracks && (run.green_first() || few_segments) && !op.host_transforms && !op.to_lines;
  const auto run_pass = [&](KN_BufferPass& pass) {
    pass.only_grows = true;
    if (!pass.zone.first()) return KN_Buffer_Areas_DoFeature(op, pass);
    // Assigned rather than appended, so that a first zone that is run again leaves only the drops
    // of its last try.
    dropped = (green_tracks ? KN_Buffer_Lines_DoGreenZone : KN_Buffer_Lines_DoFeature)(run, pass);
  };
  if (!run.no_split) return KN_Buffer_Run_Zones(op, zones, kHalvingCodes, run_pass);

  // Has to stand before the try, so that it covers all the zones. A refusal by the host passes on
  // unchanged, even when its code is one of the halving codes.
  const KN_RefusalWatch watch;
  try {
    return KN_Buffer_Run_Zones(op, zones, {}, run_pass);
  } catch (const KN_Status& status) {
    if (watch.host_refused() || !std::ranges::count(kHalvingCodes, status.code)) throw;
    throw KN_STATUS_ZONE_UNDIVIDED;
  }
}

// ---- Output

// Buffers that are not planar name their lines, so the frame finds those without one by itself.
int32_t log_drop_outs(const KN_LineRun& run, const std::vector<int64_t>& dropped) {
  KN_BufferOperation& op = run.op;
  if (!op.options.planar()) return KN_Buffer_Log_Drop_Outs(op);
  // The lookup before the insertion keeps a line from being noted twice.
  const auto note = [&, &lost = *op.ids.without_output](int64_t line) {
    if (!KN_FidAliasMap_Find(lost, line)) KN_FidAliasMap_Insert(lost, line, 0);
  };
  for (const int64_t id : dropped) {
    if (!run.connection) {
      note(id);
      continue;
    }
    const auto chain_of = [](const auto& member) { return member.first; };
    for (const auto& member : std::ranges::equal_range(run.connection->members, id, {}, chain_of))
      note(member.second);
  }
  // Without drops the buffer log of a planar run gets no heading either.
  return dropped.empty() ? 0 : KN_Buffer_Log_Drop_Outs(op);
}

// The steps depend on their order: loading gives the reach and the counts by which the later steps
// are chosen, connecting and thinning prepare what the zones work on, and only the last pass tells
// how the results are to be put together.
void buffer_lines(KN_BufferOperation& op, const KN_LineAttempt& attempt) {
  const KN_ProfileScope clock("function");
  op.context.buffer.circle_counter = kFirstCircleLabel;
  const KN_BufferTrackChoice tracks(op, KN_Tracks_For_Cores);
  const Measures measures = load(op);
  // Without segments the mean length would divide by zero. So settling is skipped, the options are
  // still logged, and then the run fails.
  if (op.loaded.segments > 0) settle_values(op, measures);
  print_options(op);
  if (op.loaded.segments <= 0) throw KN_STATUS_NO_LINE_SEGMENTS;
  KN_Buffer_Fit_Graph(op, KN_Buffer_Margin(op.graph));

  const KN_BufferOptions& options = op.options;
  // Taken before any thinning, and used in that state for the choice of tracks below as well.
  const double mean_segments = static_cast<double>(op.loaded.segments) / op.loaded.features;
  const bool connects = options.planar() && !measures.has_z;
  const bool thins = op.globe && !measures.has_z && mean_segments > kThinnedSegments;
  // The flags count as 0 or 1. With both set and three zones, 3 sequences are announced here and 2
  // more once the zones are known.
  KN_Progress_Add_Sequences(op.context, &op.graph, connects + thins + 1);  // at least one zone
  print_states(op, mean_segments, connects, thins);
  if (connects && op.globe) KN_Buffer_Cut_Input(op);
  std::optional<KN_LineConnection> connection;
  if (connects) connection = KN_Buffer_Lines_Connect(op);
  // Geodesic zones are laid out by the count that thinning answers, not by the one that was
  // loaded.
  const int64_t segments = thins ? KN_Buffer_Lines_Thin_Geodesic(op) : op.loaded.segments;

  // Later zones grow a buffer all round, and planar ones by the same distance everywhere.
  const bool no_split = options.one_sided() || options.flat() || op.to_lines ||
                        (options.planar() && !measures.uniform());
  // The run points into the optional above, which therefore has to outlive the zones and the
  // logging of drop-outs.
  KN_LineRun run{op, connects ? &*connection : nullptr, measures.uniform(), no_split, attempt};
  if (op.globe) run.stretch_vertices = kGeodesicStretchVertices;
  const double ratio = op.profile.segment_ratio;
  KN_BufferZoneList zones = op.globe
                                ? KN_BufferZones_Init_Geodesic(ratio, no_split, op.reach, segments)
                                : KN_BufferZones_Init(ratio, no_split, op.reach, KN_NO_ANGULARITY);
  KN_Progress_Add_Sequences(op.context, &op.graph, zones.count - 1);
  std::vector<int64_t> dropped;
  const KN_BufferPass last = run_zones(run, zones, mean_segments < kManySegments, dropped);

  KN_BufferRunStats& stats = op.context.buffer.stats;
  // Planar results are dissolved as a whole unless the last pass was direct. Line output and
  // buffers that are not planar are added without that.
  if (options.planar() && !last.direct && !op.to_lines) {
    ++stats.final_dissolves;
    KN_Buffer_Dissolve_All(op, last.least_tolerance);
  } else {
    KN_Buffer_Add_All(op);
  }
  stats.input_features += op.loaded.features;
  stats.input_parts += measures.parts;
  // The argument is worked out even while engine logging is off, so the buffer log gets its
  // drop-outs regardless.
  KN_Buffer_Print_Stats(op, zones, log_drop_outs(run, dropped));
}

}  // namespace

KN_Status KN_Buffer_Lines_Run(const KN_BufferCall& call, const KN_LineAttempt& attempt) {
  const KN_Status status =
      KN_Buffer_Run(kLines, call, [&](KN_BufferOperation& op) { buffer_lines(op, attempt); });
  if (status.ok()) KN_ProfileClock_End_Report();
  return status;
}

KN_Status KN_Buffer_Lines(const KN_Mbr* area, KN_Class* input, KN_Class* output, double distance,
                          double chord_height, KN_OPTION side, KN_OPTION end, KN_OPTION planarity,
                          KN_OPTION parts, KN_OPTION integrate) {
  const KN_BufferOptions options{
      .planarity = planarity, .parts = parts, .integrate = integrate, .side = side, .end = end};
  // No ellipsoid is passed here, which is all that sets this call apart from the geodesic one
  // below.
  return KN_Buffer_Lines_Run({area, input, output, {distance, chord_height}, options});
}

KN_Status KN_Buffer_Lines_Geodesic(const KN_Mbr* area, KN_Class* input, KN_Class* output,
                                   double distance, double chord_height, double semi_major_axis,
                                   double flattening, double central_meridian, KN_OPTION side,
                                   KN_OPTION end, KN_OPTION planarity, KN_OPTION parts,
                                   KN_OPTION integrate) {
  const KN_BufferOptions options{
      .planarity = planarity, .parts = parts, .integrate = integrate, .side = side, .end = end};
  const KN_BufferEllipsoid ellipsoid{semi_major_axis, flattening, central_meridian};
  return KN_Buffer_Lines_Run({area, input, output, {distance, chord_height}, options, ellipsoid});
}
