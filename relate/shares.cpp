#include "relate/shares.h"

#include <algorithm>

#include "host/mbr.h"
#include "runtime/channels.h"

namespace {

constexpr int32_t kSamples = 64, kMostShares = 64;

// How many areas lie across the middle of another one, on average. Where one box holds the other,
// the outlines mostly do not cross.
double depth_of(const std::vector<KN_AreaRoom>& rooms) {
  const std::size_t step = std::max<std::size_t>(1, rooms.size() / kSamples);
  double depth = 0;
  int32_t samples = 0;
  for (std::size_t i = 0; i < rooms.size(); i += step, ++samples) {
    const KN_Mbr& box = rooms[i].box;
    const double x = (box.xmin + box.xmax) / 2, y = (box.ymin + box.ymax) / 2;
    for (const KN_AreaRoom& other : rooms)
      if (KN_Mbr_Contains(other.box, {x, y, x, y}) && !KN_Mbr_Contains(other.box, box) &&
          !KN_Mbr_Contains(box, other.box))
        depth += other.filled;
  }
  return samples ? depth / samples : 0;
}

// By microseconds that were measured: for each pair of areas that cross, for each further area
// around them, for a run, and for each segment or point of the first input, which all runs read.
int32_t best_number(double areas, double depth, double first_input) {
  constexpr double kPair = 8, kAreaAround = 1, kRun = 1000, kRead = 5;
  const auto cost = [&](int32_t shares) {
    const double deep = depth / shares;
    return areas * deep * (kPair + kAreaAround * deep) + (kRun + kRead * first_input) * shares;
  };
  int32_t best = 1;
  for (int32_t shares = 2; shares <= kMostShares; ++shares)
    if (cost(shares) < cost(best)) best = shares;
  return best;
}

}  // namespace

std::vector<KN_BlockPtr<KN_ClassImage>> KN_Relate_Share_Areas(const KN_RelateCall& call,
                                                              const KN_RelateInputs& inputs) {
  std::vector<KN_BlockPtr<KN_ClassImage>> shares;
  const KN_ClassImage& all = *inputs.second.image;
  const std::vector<KN_AreaRoom>& rooms = inputs.second.rooms;
  const int32_t number = best_number(static_cast<double>(rooms.size()), depth_of(rooms),
                                     static_cast<double>(inputs.first.segments));
  if (number == 1) return shares;

  for (int32_t i = 0; i < number; ++i) {
    KN_ClassImage& share = *shares.emplace_back(KN_New_Image(call.context()));
    KN_ClassImage_Open_Tables(share, call.graph(), KN_FTYPE_AREA);
    share.z = all.z;
    share.m = all.m;
    KN_ClassImage_Finish_Tables(share);
  }
  const KN_ImageTable& table = all.kind(KN_FTYPE_AREA).geometry;
  const KN_IdMap& features = inputs.second.features();
  for (int32_t feature = 1; feature <= features.count(); ++feature) {
    const int32_t end =
        feature < features.count() ? features.entries[feature].first_record : table.records + 1;
    // Neighbours in the host's order, whatever their distance in it, mostly go to different shares.
    const uint32_t spread = static_cast<uint32_t>(feature) * 0x9E3779B1u;
    KN_ImageTable& share =
        shares[uint64_t{spread} * shares.size() >> 32]->kind(KN_FTYPE_AREA).geometry;
    for (int32_t record = features.entries[feature - 1].first_record; record < end; ++record)
      KN_Channel_Check(KN_Channel_Alias_Record(*table.cache, table.channel, record, share.channel,
                                               ++share.records));
  }
  return shares;
}
