#include "relate/shares.h"

#include <algorithm>
#include <span>
#include <utility>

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

using Image = KN_BlockPtr<KN_ClassImage>;

Image open_image(const KN_RelateCall& call, const KN_RelateInput& input) {
  Image image = KN_New_Image(call.context());
  KN_ClassImage_Open_Tables(*image, call.graph(), input.kind);
  if (input.kind == KN_FTYPE_LINE) KN_ClassImage_Open_Tables(*image, call.graph(), KN_FTYPE_POINT);
  image->z = input.image->z;
  image->m = input.image->m;
  image->tile_status = input.image->tile_status;
  KN_ClassImage_Finish_Tables(*image);
  return image;
}

void add_records(const KN_ImageTable& from, int32_t first, int32_t end, KN_ImageTable& to) {
  for (int32_t record = first; record < end; ++record)
    KN_Channel_Check(
        KN_Channel_Alias_Record(*from.cache, from.channel, record, to.channel, ++to.records));
}

void share_out(const KN_RelateInputs& inputs, const KN_RelateInput& input,
               const KN_PlainPairs& plain, std::span<const Image> images) {
  const KN_ImageTable& table = input.image->kind(input.kind).geometry;
  const KN_IdMap& features = input.features();
  for (int32_t feature = 1; feature <= features.count(); ++feature) {
    if (!plain.is_open(inputs.place(input, feature))) continue;
    const int32_t end =
        feature < features.count() ? features.entries[feature].first_record : table.records + 1;
    // Neighbours in the host's order, whatever their distance in it, mostly go to different images.
    const uint32_t spread = static_cast<uint32_t>(feature) * 0x9E3779B1u;
    KN_ClassImage& image = *images[uint64_t{spread} * images.size() >> 32];
    add_records(table, features.entries[feature - 1].first_record, end,
                image.kind(input.kind).geometry);
  }
}

}  // namespace

KN_OpenFeatures::KN_OpenFeatures(const KN_RelateCall& call, const KN_RelateInputs& inputs,
                                 const KN_PlainPairs& plain)
    : inputs_(inputs) {
  if (!plain.decided) return;
  for (const auto& [input, image] :
       {std::pair(&inputs.first, &first_), std::pair(&inputs.second, &second_)}) {
    *image = open_image(call, *input);
    share_out(inputs, *input, plain, {image, 1});
    if (input->kind != KN_FTYPE_LINE) continue;
    // Parts without length, which are points here, belong to open lines alone.
    const KN_ImageTable& points = input->image->kind(KN_FTYPE_POINT).geometry;
    add_records(points, 2, points.records + 1, (*image)->kind(KN_FTYPE_POINT).geometry);
  }
}

KN_ClassImage* KN_OpenFeatures::image_of(const KN_RelateInput& input) const {
  const Image& open = &input == &inputs_.first ? first_ : second_;
  return open ? open.get() : input.image.get();
}

std::vector<Image> KN_Relate_Share_Areas(const KN_RelateCall& call, const KN_RelateInputs& inputs,
                                         const KN_PlainPairs& plain) {
  const KN_RelateInput& areas = inputs.second;
  std::vector<KN_AreaRoom> rooms;
  for (int32_t i = 0; i < std::ssize(areas.rooms); ++i)
    if (plain.is_open(inputs.place(areas, i + 1))) rooms.push_back(areas.rooms[i]);
  const int32_t number = best_number(static_cast<double>(rooms.size()), depth_of(rooms),
                                     static_cast<double>(inputs.first.segments));
  std::vector<Image> shares;
  if (number == 1) return shares;
  for (int32_t i = 0; i < number; ++i) shares.push_back(open_image(call, areas));
  share_out(inputs, areas, plain, shares);
  return shares;
}
