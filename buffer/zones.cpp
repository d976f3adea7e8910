/*
 * Keeps the queue of zones in which a buffer distance is covered. One of the two Init functions
 * fills it with equal shares, the caller takes zones from the front, and a zone just taken can be
 * replaced by its two halves. The halves go to the front, so the waiting zones stay in order of
 * their start, each beginning where the one before ends.
 */
#include "buffer/zones.h"

#include "buffer/angularity.h"
#include "runtime/log.h"

namespace {

constexpr int32_t kMostZones = 80;
constexpr double kLeastZoneRatio = 0.013;  // of a segment to a zone's distance

constexpr int32_t kMostGeodesicZones = 5, kFewestHalvedZones = 4, kEnoughZones = 10;
constexpr double kLeastGeodesicZoneRatio = 0.04;
constexpr int64_t kManySegments = 20'000;
constexpr double kLongFirstZone = 10'000, kLongZone = 100'000;  // metres

constexpr char kInitial[] =
    "--Initial Zone----------------------------------------------------------------";
constexpr char kProcessing[] =
    "--Processing Zone-------------------------------------------------------------";
constexpr char kSubdividing[] =
    "--Subdividing Zone -----------------------------------------------------------";
constexpr char kRule[] =
    "------------------------------------------------------------------------------";

void log_zone(const KN_BufferZoneList& zones, const char* heading, const KN_BufferZone& zone) {
  if (zones.quiet || !KN_Log_Enabled()) return;
  KN_Log_Print_Both("\n%s\n Start: %f, Ratio: %f, Distance: %8.2f, Tol factor: %f\n%s\n", heading,
                    zone.start, zone.ratio, zone.ratio * zones.distance, zone.tolerance_factor,
                    kRule);
}

// More than `count`, but `most` at most, if the ratio is too small for one zone.
int32_t zones_for(double segment_ratio, double least_ratio, int32_t count, int32_t most) {
  // Put as a negation so that a NaN leaves the count alone, just as zero and negative ratios do.
  if (!(segment_ratio > 0 && segment_ratio < least_ratio)) return count;
  // Adds zones until their number times the ratio reaches the least ratio. From one zone, 0.004
  // against 0.013 gives 4, as 3 * 0.004 is still too small.
  ++count;
  while (count < most && count * segment_ratio < least_ratio) ++count;
  return count;
}

void add_equal_zones(KN_BufferZoneList& zones, int32_t count) {
  const double share = 1.0 / count;
  // Ends by the count and not by the start, whose sum is subject to rounding. The list must be
  // empty before, and the first start is exactly 0, on which first() relies.
  for (double start = 0; zones.count < count; start += share)
    KN_BufferZones_Add(zones, {start, share});
}

// These halvings are no answers to failures, and do not count against their limit.
void halve_long_zones(KN_BufferZoneList& zones) {
  std::deque<KN_BufferZone> kept;
  bool halves = true;
  // Halves return to the front and are looked at again. At a distance of 100 km, four zones of 25
  // km become 6.25, 6.25, 12.5 and three of 25 km.
  for (KN_BufferZone zone{}; KN_BufferZones_Next(zones, zone);) {
    if (halves && zone.ratio * zones.distance > (zone.first() ? kLongFirstZone : kLongZone)) {
      KN_BufferZones_Subdivide(zones, zone, false);
      // Halving a later zone stops all further halving once more than ten zones exist; the rest
      // are then kept as they are. The first zone is halved down regardless.
      halves = zone.first() || std::ssize(kept) + std::ssize(zones.waiting) <= kEnoughZones;
    } else {
      // Only start and ratio are carried over, which sets the number of halvings back to 0.
      kept.push_back({zone.start, zone.ratio});
    }
  }
  // Subdividing has counted the halves on top of the zones they replaced: 8 in the example above,
  // where 6 are left.
  zones.count = static_cast<int32_t>(kept.size());
  zones.waiting = std::move(kept);
}

void log_zone_list(const KN_BufferZoneList& zones) {
  if (!KN_Log_Enabled()) return;
  constexpr char kListRule[] = "  =====================================================\n";
  FILE* const log = KN_Log_Stream();
  KN_Log_Print(
      log,
      "  \n\n  Initial Zone List\n%s  Zone       Start      Ratio   Distance  Tol Factor \n"
      "  ----  ---------- ---------- ----------  ---------- \n",
      kListRule);
  for (int32_t number = 0; const KN_BufferZone& zone : zones.waiting)
    KN_Log_Print(log, "  %4d  %10f %10f %10.2f %10f\n", ++number, zone.start, zone.ratio,
                 zone.ratio * zones.distance, zone.tolerance_factor);
  KN_Log_Print(log, "%s\n", kListRule);
}

}  // namespace

KN_BufferZoneList KN_BufferZones_Init(double segment_ratio, bool no_split, double distance,
                                      double angularity) {
  // This is where zones_for starts counting, and it holds under no_split as well, so angular input
  // can still get two zones.
  int32_t count = KN_Buffer_Is_Angular(angularity) && segment_ratio <= kLongSegments ? 2 : 1;
  if (!no_split) count = zones_for(segment_ratio, kLeastZoneRatio, count, kMostZones);
  KN_BufferZoneList zones;
  // Set before the zones are added, because logging a zone multiplies its ratio by the distance.
  zones.distance = distance;
  add_equal_zones(zones, count);
  return zones;
}

KN_BufferZoneList KN_BufferZones_Init_Geodesic(double segment_ratio, bool no_split, double distance,
                                               int64_t segments) {
  KN_BufferZoneList zones;
  zones.distance = distance;
  // Holds back the lines for single zones while the list is filled and halved. The finished list
  // is logged as one table, and later steps are logged again.
  zones.quiet = true;
  add_equal_zones(
      zones,
      no_split ? 1 : zones_for(segment_ratio, kLeastGeodesicZoneRatio, 1, kMostGeodesicZones));
  if (zones.count >= kFewestHalvedZones && segments > kManySegments) halve_long_zones(zones);
  log_zone_list(zones);
  zones.quiet = false;
  return zones;
}

void KN_BufferZones_Add(KN_BufferZoneList& zones, const KN_BufferZone& zone) {
  zones.waiting.push_back(zone);
  ++zones.count;
  log_zone(zones, kInitial, zone);
}

bool KN_BufferZones_Next(KN_BufferZoneList& zones, KN_BufferZone& zone) {
  if (zones.waiting.empty()) return false;
  zone = zones.waiting.front();
  zones.waiting.pop_front();
  // True if nothing else is waiting. Should this zone be subdivided, its halves start without the
  // mark, and the second gets it when taken.
  zone.last = zones.waiting.empty();
  log_zone(zones, kProcessing, zone);
  return true;
}

void KN_BufferZones_Subdivide(KN_BufferZoneList& zones, const KN_BufferZone& zone,
                              bool raises_level) {
  const double half = zone.ratio / 2;
  // Start 0.25 and ratio 0.25 give 0.25 and 0.375, each with 0.125. The zone must already be off
  // the list, or its share would be covered twice.
  const KN_BufferZone halves[] = {
      {zone.start, half, zone.tolerance_factor, zone.level + raises_level, zone.halvings + 1},
      {zone.start + half, half, zone.tolerance_factor, 0, zone.halvings + 1}};
  zones.waiting.insert(zones.waiting.begin(), std::begin(halves), std::end(halves));
  // The parent stays counted too, so this is no measure of how many zones are waiting.
  zones.count += 2;
  ++zones.subdivisions;
  for (const KN_BufferZone& added : halves) log_zone(zones, kSubdividing, added);
}
