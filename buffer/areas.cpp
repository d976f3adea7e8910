// The buffer of areas: measure the input, choose the zones, run a pass for each, and put the
// buffers of the last together.

#include <algorithm>
#include <cmath>
#include <limits>

#include "buffer/geodesic_input.h"
#include "buffer/holes.h"
#include "buffer/inlets.h"
#include "buffer/input_dissolve.h"
#include "buffer/log.h"
#include "buffer/passes/area_pass.h"
#include "buffer/passes/tracks.h"
#include "glenvor/buffers.h"
#include "host/progress.h"
#include "host/shape_measures.h"
#include "runtime/channels.h"
#include "runtime/log.h"
#include "runtime/profile_clock.h"
#include "tiling/heaps.h"

namespace {

constexpr KN_BufferKind kAreas{"KN_Buffer_Areas", KN_FTYPE_AREA};
constexpr int32_t kSampledFeatures = 99;
constexpr int32_t kStretchTracks = 4;
constexpr int64_t kManySegments = 5'000;  // of a single area

// ---- The input

class Measures {
 public:
  explicit Measures(KN_BufferOperation& op) : op_(op) {
    if (std::isfinite(op.values.distance)) add_distance(op.values.distance);
  }

  // Own values are tested here, since a dissolve of the input may drop the rows that hold them.
  void add(const KN_Feature& area) {
    length_ += KN_Shape_Length(area.shape, op_.globe);
    many_rings_ |= KN_Shape_Read_Layout(area.shape).parts > kManyRings;
    if (features_++ < kSampledFeatures) KN_Buffer_Sample_Angles(angles_, area.shape);
    if (const auto own = KN_Buffer_Get_Feature_Params(op_.graph, op_.context, area, op_.values)) {
      KN_Buffer_Require_Numbers(*own);
      add_distance(own->distance);
      chord_height_ = std::fmax(chord_height_, own->chord_height);
    } else if (std::isinf(op_.values.distance)) {
      throw KN_STATUS_DISTANCE;
    }
  }

  // Tells the operation. Where all areas grow by one distance, that becomes its own.
  void settle() const {
    if (distances_.empty()) throw KN_STATUS_DISTANCE;
    const auto [least, most] = distances_;
    op_.reach = std::max(std::abs(least), std::abs(most));
    const auto segments = static_cast<double>(op_.loaded.segments);
    op_.profile = {.all_positive = least > 0,
                   .uniform = least == most,
                   .many_rings = many_rings_,
                   .segment_ratio = (segments > 0 ? length_ / segments : 0) / op_.reach,
                   .angularity = angles_.angularity(),
                   .angles = angles_};
    if (!op_.profile.all_positive || !op_.profile.uniform) return;
    op_.values.distance = least;
    if (!std::isnan(chord_height_)) op_.values.chord_height = chord_height_;
  }

  bool mixed() const { return distances_.minimum < 0 && distances_.maximum > 0; }

 private:
  void add_distance(double distance) {
    distances_ = {std::min(distances_.minimum, distance), std::max(distances_.maximum, distance)};
  }

  KN_BufferOperation& op_;
  int32_t features_ = 0;
  double length_ = 0;
  bool many_rings_ = false;
  KN_BufferAngleStats angles_;
  KN_Range distances_;
  double chord_height_ = std::numeric_limits<double>::quiet_NaN();  // the largest own one
};

// ---- The engine log

void print_options(const KN_BufferOperation& op) {
  if (!KN_Log_Enabled()) return;
  KN_Log_Print_Both(
      "\n -- Area Buffer Options ---------------------\n\n    Distance %f\n    ChordHeight %f\n"
      "%s    Overlay: %s\n",
      op.values.distance, op.values.chord_height, op.options.log_lines().c_str(),
      op.options.overlay == KN_OPTION_UNION ? "Union" : "Erase");
}

// ---- Zones

// A wide outline crosses itself up to as often as the segments of its ring make pairs. Rough areas
// of 300 segments, grown by ten times their size, take as long in one zone as in several; those of
// 100 take a third of that.
bool are_small(knfeaturecache& areas) {
  constexpr double kFewSegments = 200;
  double pairs = 0;
  KN_Buffer_Each_Feature(areas, [&](const KN_Feature& area) {
    pairs += std::pow(KN_Shape_Segments(KN_Shape_Read_Layout(area.shape)), 2);
  });
  return pairs <= kFewSegments * kFewSegments * areas.features;
}

// Boundaries between neighbours that grow alike would be outlined in vain, and so would the inner
// side of each: once an area has been dissolved its rings are known to run around their inside.
bool dissolves_first(const KN_BufferOperation& op) {
  return op.options.planar() && op.profile.all_positive && op.profile.uniform &&
         (op.loaded.features > 1 || op.loaded.segments > kManySegments ||
          KN_Buffer_Inlet_Mouth(op) > 0);
}

// Small areas need one zone only, however far they grow. More would be dear where areas have
// distances of their own, which later zones cannot tell, and where every outline needs its runs
// since there are heights to keep.
bool takes_one_zone(KN_BufferOperation& op) {
  return !op.globe && !op.host_transforms && op.profile.all_positive &&
         op.options.overlay == KN_OPTION_UNION &&
         (!op.profile.uniform || op.target.has_z || op.target.has_m) && are_small(op.inputs());
}

// What has been dissolved is outlined on one side, with so few loops that one zone does for it.
KN_BufferZoneList choose_zones(const KN_BufferOperation& op, bool is_dissolved, bool one_zone) {
  const KN_BufferProfile& profile = op.profile;
  if (op.globe)
    return KN_BufferZones_Init_Geodesic(profile.segment_ratio, false, op.reach, op.loaded.segments);
  const double angularity = is_dissolved || one_zone ? KN_NO_ANGULARITY : profile.angularity;
  return KN_BufferZones_Init(profile.segment_ratio, one_zone || KN_Buffer_Inlet_Mouth(op) > 0,
                             op.reach, angularity);
}

// Announces a progress sequence for each zone, and dissolves the input first where that pays.
KN_BufferZoneList prepare_zones(KN_BufferOperation& op) {
  const bool dissolves = dissolves_first(op), one_zone = takes_one_zone(op);
  KN_BufferZoneList zones = choose_zones(op, dissolves, one_zone);
  KN_Progress_Add_Sequences(op.context, &op.graph, zones.count + dissolves);
  if (!dissolves) return zones;

  KN_Progress_Start_Sequence(op.context);
  op.previous = KN_Buffer_Dissolve_Input(op, op.inputs());
  if (one_zone && !are_small(*op.previous)) {  // neighbours have become a large one
    zones = choose_zones(op, dissolves, false);
    KN_Progress_Add_Sequences(op.context, &op.graph, zones.count - 1);
  }
  return zones;
}

// ---- Output

bool lie_in_heaps(knfeaturecache& areas) {
  std::vector<KN_Mbr> boxes;
  KN_Buffer_Each_Feature(
      areas, [&](const KN_Feature& area) { boxes.push_back(KN_Shape_Box(area.shape)); });
  return KN_Areas_Lie_In_Heaps(boxes);
}

// The band between all buffers and all input, in one overlay. That would meet every crossing in a
// heap, so heaps are dissolved before.
void erase(KN_BufferOperation& op, double tolerance) {
  const bool in_heaps = lie_in_heaps(op.inputs());
  if (op.profile.all_positive || in_heaps) KN_Buffer_Dissolve_Zone(op, tolerance);
  const auto united = in_heaps ? KN_Buffer_Unite(op, op.inputs(), tolerance) : nullptr;
  const KN_OperationSlot slot(op.context, KN_ChannelCache_First_Free_Slot(op.context));
  const auto image_of = [&](knfeaturecache& cache, int32_t class_number) {
    auto image = KN_New_Image(op.context);
    image->keeps_boxes = true;
    KN_ClassImage_Open_Tables(*image, op.graph, KN_FTYPE_AREA);
    KN_FeatureClass cls = op.buffers->description;
    cls.number = class_number;
    KN_Buffer_Each_Feature(cache, [&](const KN_Feature& area) {
      if (KN_Shape_Read_Layout(area.shape).points > 0)
        KN_ClassImage_Add_Feature(*image, cls, area, {.attributes = KN_KeptAttributes::none});
    });
    KN_ClassImage_Finish_Tables(*image);
    return image;
  };
  const auto buffers = image_of(*op.buffers, op.buffers->description.number);
  const auto inputs = image_of(united ? *united : op.inputs(), op.inputs().description.number);
  const KN_BufferRun run = KN_Run_Setup(
      op.profile.all_positive ? KN_Setup::Buffer_Erase_Grown : KN_Setup::Buffer_Erase_Shrunk,
      {.images = {buffers.get(), inputs.get()}, .tolerance = tolerance});
  KN_Buffer_Write(op, *run, KN_Buffer_By_Parts(op),
                  [&](KN_Feature& band) { KN_Buffer_Add(op, band); });
}

void buffer_areas(KN_BufferOperation& op) {
  const KN_BufferTrackChoice tracks(op, [](int32_t) { return kStretchTracks; });
  Measures measures(op);
  if (!KN_Buffer_Load(op, [&](const KN_Feature& area) { measures.add(area); })) return;
  measures.settle();
  KN_Buffer_Fit_Graph(op, KN_Buffer_Margin(op.graph));
  if (op.globe) KN_Buffer_Cut_Input(op);

  // A planar band on one side only is what the whole buffer differs from the input by.
  const bool planar = op.options.planar();
  const bool erases_last = planar && op.options.overlay == KN_OPTION_ERASE && !measures.mixed();
  if (erases_last) op.options.overlay = KN_OPTION_UNION;

  if (KN_Log_Enabled())
    KN_Log_Print(KN_Log_Stream(), "\n-- SegDistRatio %f", op.profile.segment_ratio);
  KN_BufferZoneList zones = prepare_zones(op);
  print_options(op);
  const KN_BufferPass last =
      KN_Buffer_Run_Zones(op, zones, KN_AREA_HALVING_CODES,
                          [&](KN_BufferPass& pass) { KN_Buffer_Areas_DoFeature(op, pass); });
  if (erases_last)
    erase(op, last.least_tolerance);
  else if (planar && !last.direct)
    KN_Buffer_Dissolve_All(op, last.least_tolerance);
  else
    KN_Buffer_Add_All(op);
  KN_Buffer_Print_Stats(op, zones, planar ? 0 : KN_Buffer_Log_Drop_Outs(op));
}

KN_Status run(const KN_BufferCall& call) {
  const KN_Status status = KN_Buffer_Run(kAreas, call, buffer_areas);
  if (status.ok()) KN_ProfileClock_End_Report();
  return status;
}

}  // namespace

KN_Status KN_Buffer_Areas(const KN_Mbr* area, KN_Class* input, KN_Class* output, double distance,
                          double chord_height, KN_OPTION planarity, KN_OPTION parts,
                          KN_OPTION integrate, KN_OPTION overlay) {
  const KN_BufferOptions options{planarity, parts, integrate, overlay};
  return run({area, input, output, {distance, chord_height}, options});
}

KN_Status KN_Buffer_Areas_Geodesic(const KN_Mbr* area, KN_Class* input, KN_Class* output,
                                   double distance, double chord_height, double semi_major_axis,
                                   double flattening, double central_meridian, KN_OPTION planarity,
                                   KN_OPTION parts, KN_OPTION integrate, KN_OPTION overlay) {
  const KN_BufferOptions options{planarity, parts, integrate, overlay};
  const KN_BufferEllipsoid ellipsoid{semi_major_axis, flattening, central_meridian};
  return run({area, input, output, {distance, chord_height}, options, ellipsoid});
}
