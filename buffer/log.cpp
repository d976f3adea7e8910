/*
 * Writes two logs. The buffer log is a stream in the context: KN_BufferLog opens and closes it,
 * and dumps of features go there while it is open. The statistics go to the engine log, in a
 * planar or a geodesic form. After the last zone the drop-outs are written and counted first,
 * because the statistics end with their number.
 */
#include "buffer/log.h"

#include <algorithm>
#include <cinttypes>
#include <cmath>
#include <string>
#include <utility>

#include "host/attribute_record.h"
#include "platform/clock.h"
#include "platform/temporary_file.h"
#include "runtime/locks.h"
#include "runtime/log.h"
#include "runtime/temp_folder.h"

namespace {

// The names are padded to eight places, so 5 seconds give "Value: tm_sec:    5".
void print_time(FILE* log, const KN_Time& time) {
  const std::pair<const char*, int32_t> fields[] = {
      {"sec:", time.second},   {"min:", time.minute},   {"hour:", time.hour},
      {"mday:", time.day},     {"mon:", time.month},    {"year:", time.year},
      {"wday:", time.weekday}, {"yday:", time.yearday}, {"isdst:", time.daylight_saving}};
  std::fputs("Type: time\n", log);
  for (const auto& [name, value] : fields) std::fprintf(log, "Value: tm_%-8s%d\n", name, value);
}

// Missing text prints as nothing, a missing blob as length 0 and a missing time as a default one.
// Of a blob only the length is written, not its bytes.
void print_value(FILE* log, const KN_Attribute& attribute) {
  const KN_AttributeValue& value = attribute.value;
  switch (attribute.type) {
    case KN_ATTRIBUTE_INT16:
      std::fprintf(log, "%d", value.int16);
      break;
    case KN_ATTRIBUTE_INT32:
      std::fprintf(log, "%d", value.int32);
      break;
    case KN_ATTRIBUTE_INT64:
      std::fprintf(log, "%" PRId64, value.int64);
      break;
    case KN_ATTRIBUTE_FLOAT:
      std::fprintf(log, "%f", value.float32);
      break;
    case KN_ATTRIBUTE_DOUBLE:
      std::fprintf(log, "%f", value.float64);
      break;
    case KN_ATTRIBUTE_TEXT:
      std::fputs(value.text ? value.text : "", log);
      break;
    case KN_ATTRIBUTE_BLOB:
      std::fprintf(log, "Type: blob\nValue: Length: %d\n", value.blob ? value.blob->length : 0);
      break;
    case KN_ATTRIBUTE_TIME:
      print_time(log, value.time ? *value.time : KN_Time{});
      break;
    default:
      // Thrown in the middle of a dump, when the name of the attribute and all before it have been
      // written.
      throw KN_STATUS_LOGGED_ATTRIBUTE;
  }
}

// ---- Statistics

void print_planar_stats(FILE* log, const KN_BufferRunStats& stats) {
  KN_Log_Print(log,
               "    Number of input holes: %d \n    Scrubbed by rectangle: %d \n"
               "    Scrubbed by width: %d \n    Number of output holes: %d \n",
               stats.input_holes, stats.scrubbed_by_rectangle, stats.scrubbed_by_width,
               stats.output_holes);
  KN_Log_Print(log,
               "    InputFeatures  : %d\n    InputParts     : %d\n    BufferFeatures : %d\n"
               "    BufferParts    : %d\n    BufferDissolves: %d\n    GroupDissolves : %d\n"
               "    FinalDissolve  : %d\n",
               stats.input_features, stats.input_parts, stats.buffer_features, stats.buffer_parts,
               stats.buffer_dissolves, stats.group_dissolves, stats.final_dissolves);
}

// 0 without observations.
double mean_of(double sum, double count) {
  // Serves for other divisors too, such as the deviation in print_angles.
  return count > 0 ? sum / count : 0;
}

void print_angles(FILE* log, const KN_BufferAngleStats& angles) {
  const auto count = static_cast<double>(angles.count);
  // Without samples all three show the marker KN_NO_ANGULARITY, and nothing is divided by zero.
  double mean = KN_NO_ANGULARITY, deviation = mean, student = mean;
  if (count > 0) {
    mean = angles.sum / count;
    // Rounding can push the difference slightly below 0, and its root would then be NaN. Angles of
    // 1 and 3 give a mean of 2 and a deviation of sqrt(10 / 2 - 4) = 1.
    deviation = std::sqrt(std::max(0.0, angles.squares / count - mean * mean));
    // Tells how far the mean lies from a quarter turn, measured by its spread. Five angles with a
    // mean 0.1 above it and a deviation of 0.2 give 2 * 0.1 / 0.2 = 1. Equal angles have no
    // deviation and give 0.
    student = mean_of(std::sqrt(count - 1) * (mean - OV_QUARTER_TURN), deviation);
  }
  KN_Log_Print(log,
               "    NumAngles Sampled: %" PRId64
               "\n    Average Angle: %f\n    Std Dev Angle: %f\n"
               "    Student 90 deg: %f\n    Angularity: %f\n",
               angles.count, mean, deviation, student, angles.angularity());
}

void print_geodesic_stats(FILE* log, const KN_BufferOperation& op, const KN_BufferZoneList& zones) {
  const KN_BufferCounts& counts = op.context.buffer.counts;
  const KN_BufferRunStats& stats = op.context.buffer.stats;
  KN_Log_Print(log, " \n -- Buffer Statistics --------------------\n\n");
  KN_Log_Print_Both("    Zones Processed : %d\n    Zones Subdivided: %d\n", zones.count,
                    zones.subdivisions);
  print_angles(log, op.profile.angles);
  KN_Log_Print(log,
               "    Ave Segment Length / Distance: %f\n    Total Number of Loops: %d\n"
               "    Loops removed by BufCln: %d\n    Number of loop vertices removed: %d\n"
               "    Average points per loop: %f \n",
               op.profile.segment_ratio, counts.loops, counts.loops_removed,
               counts.loop_vertices_removed,
               mean_of(counts.loop_vertices_removed, counts.loops_removed));
  // Nothing counts peaks or stretches, and the points of arcs are placed without measuring.
  KN_Log_Print(log,
               "    OutputHoleCheck %d\n    Number of output holes: %d\n    WPCheck %d\n"
               "    Number of widow peaks: 0\n    Number of Stretches: 0\n",
               stats.checks_output_holes, stats.output_holes, stats.checks_widow_peaks);
  const auto print_deviation = [&](double deviation, int32_t observations) {
    KN_Log_Print(log,
                 "    Root Mean Squared Midpoint Deviation: %f \n    Number of Observations: %d \n",
                 deviation, observations);
  };
  print_deviation(0, counts.deviations);
  // Squares that add up to 0.08 over 2 observations print as 0.2.
  print_deviation(std::sqrt(mean_of(counts.squared_deviation_sum, counts.squared_deviations)),
                  counts.squared_deviations);
  KN_Log_Print(log, "    Number of binary segment subdivisions: %d\n", counts.subdivisions);
}

}  // namespace

// The member refers to the context's own pointer, so opening the file here is what lets the other
// functions write. The pointer is overwritten, so a context should have only one such object at a
// time.
KN_BufferLog::KN_BufferLog(KN_Context& context) : stream_(context.buffer.log) {
  constexpr char kRule[] = "========================================\n";
  const std::string time = clock_local_time();
  std::string path;
  if (KN_TempDir_Make_Path("BufferLogFile.txt", path) == kTempFound)
    stream_ = open_log_file(path, true);
  KN_Log_Print(stream_, "%s%s%s", kRule, time.c_str(), kRule);
}

KN_BufferLog::~KN_BufferLog() {
  // Leaves null in the context, so that a later dump returns at once instead of writing to a
  // closed file.
  if (stream_) std::fclose(std::exchange(stream_, nullptr));
}

void KN_BufferLog_Dump_Feature(const KN_Context& context, const KN_Feature& feature) {
  FILE* const log = context.buffer.log;
  if (!log) return;
  std::fprintf(log, "\nFEATURE: %" PRId64 " RowID: %" PRId64 " AuxFid: %" PRId64 "\nATTRIBUTES: ",
               feature.id, feature.second_id, feature.related_id);
  // Rows and attributes are arrays of pointers that end with a null one. An array that is null
  // itself counts as empty.
  for (KN_AttributeRow* const* row = feature.rows; row && *row; ++row) {
    for (KN_Attribute* const* at = (*row)->attributes; at && *at; ++at) {
      std::fprintf(log, "%s: ", (*at)->name ? (*at)->name : "");
      print_value(log, **at);
      std::fputc(' ', log);
    }
    KN_Log_Print(log, "\n");
  }
}

void KN_BufferLog_Report_Failure(const KN_Context& context, const KN_Feature& feature,
                                 KN_Status status) {
  KN_Log_Print(context.buffer.log, "\nKN_Component: %d Error Code: %d\n%s", status.kind,
               status.code,
               status.code == OV_FACE_SIDES ? "\nBuffer distance may be too large\n" : "");
  KN_BufferLog_Dump_Feature(context, feature);
}

int32_t KN_Buffer_Log_Drop_Outs(KN_BufferOperation& op) {
  // Buffers that are not planar refer to their inputs, so the inputs without a reference are
  // collected before the walk. For planar ones the caller has to have filled the map.
  if (!op.options.planar()) KN_FidAliasMap_Collect_Unreferenced(op.ids);
  KN_Log_Print(op.context.buffer.log, "Features without buffer output:\n");
  knfeaturecache_Finish(op.loaded);
  int32_t count = 0;
  for (const KN_FidAlias* lost = op.ids.without_output->first(); lost;
       lost = KN_FidAliasMap::after(lost), ++count) {
    // An input that the cache does not find is still counted, and is logged by its identifier
    // alone.
    KN_Feature without_parts;
    without_parts.id = lost->key;
    const KN_Feature* feature = knfeaturecache_Get_Feature(op.loaded, lost->key);
    KN_BufferLog_Dump_Feature(op.context, feature ? *feature : without_parts);
  }
  return count;
}

void KN_Buffer_Print_Stats(const KN_BufferOperation& op, const KN_BufferZoneList& zones,
                           int32_t drop_outs) {
  if (!KN_Log_Enabled()) return;
  KN_Context& context = op.context;
  const KN_BufferRunStats& stats = context.buffer.stats;
  FILE* const log = KN_Log_Stream();
  op.globe ? print_geodesic_stats(log, op, zones) : print_planar_stats(log, stats);
  // Held to the end of the function, so it covers both reading and lowering the counter. At -1000
  // the log shows -1000, and the counter is left at -1001.
  const KN_LockGuard counter(KN_CounterLock);
  KN_Log_Print(log,
               "    Number of Dropouts: %d \n    Largest Circle ID: %d \n"
               "    Number of Self Intersecting Features: %d \n"
               "\n ------------------------------------------\n\n",
               drop_outs, context.buffer.circle_counter--, stats.self_intersecting);
}
