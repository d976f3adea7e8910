/*
 * Gives one run the images it reads. If the run takes all features, these are the inputs' own
 * images; otherwise each side gets a new image, into which the records of the chosen features are
 * aliased one by one. Points are renumbered by this, so a list for each side leads from their new
 * numbers back to those of the input.
 */
#include "relate/shares.h"

#include "runtime/channels.h"

namespace {

KN_BlockPtr<KN_ClassImage> open_image(const KN_RelateCall& call, const KN_RelateInput& input) {
  auto image = KN_New_Image(call.context());
  KN_ClassImage_Open_Tables(*image, call.graph(), input.kind);
  if (input.kind == KN_FTYPE_LINE) KN_ClassImage_Open_Tables(*image, call.graph(), KN_FTYPE_POINT);
  image->z = input.image->z;
  image->m = input.image->m;
  // The run reads this from the share's image when it decides whether to set its hook.
  image->tile_status = input.image->tile_status;
  KN_ClassImage_Finish_Tables(*image);
  return image;
}

}  // namespace

KN_RelateShare::KN_RelateShare(const KN_RelateCall& call, const KN_RelateInputs& inputs,
                               std::span<const int32_t> places)
    : inputs_(inputs),
      places_(places),
      sides_{{inputs.first.image.get()}, {inputs.second.image.get()}} {
  // Comparing counts is enough only while no place occurs twice.
  if (std::ssize(places) == inputs.count()) return;
  for (const KN_RelateInput* input : {&inputs.first, &inputs.second}) {
    Side& side = sides_[input == &inputs.second];
    side.own = open_image(call, *input);
    side.image = side.own.get();
  }
  for (const int32_t place : places) {
    const KN_RelateInput& input = inputs.input_of(place);
    Side& side = sides_[!inputs.is_queried(place)];
    input.each_record(inputs.feature_at(place), [&](KN_FTYPE table, int32_t record) {
      const KN_ImageTable& from = input.image->kind(table).geometry;
      KN_ImageTable& to = side.image->kind(table).geometry;
      KN_Channel_Check(
          KN_Channel_Alias_Record(*from.cache, from.channel, record, to.channel, ++to.records));
      // Point numbers are one less than their records: record 3 is point 2.
      if (table == KN_FTYPE_POINT) side.points.push_back(record - 1);
    });
  }
}

int32_t KN_RelateShare::points(const KN_RelateInput& input) const {
  const Side& side = side_of(input);
  return static_cast<int32_t>(side.own ? side.points.size() : input.parts.point_sources.size());
}

int32_t KN_RelateShare::point(const KN_RelateInput& input, int32_t number) const {
  const Side& side = side_of(input);
  // If records 3 and 7 were aliased, points holds {2, 6}, and number 2 gives 6. Without an own
  // image the numbers are unchanged.
  return side.own ? side.points[number - 1] : number;
}
