#include "buffer/passes/dissolve_run.h"

#include <cmath>
#include <optional>

#include "buffer/clear_outline.h"
#include "buffer/passes/outline_pile.h"
#include "host/mbr.h"
#include "host/shape_measures.h"

namespace {

// The input feature of which the area is the band so far.
const KN_Feature& input_of(KN_BufferOperation& op, const KN_Feature& band) {
  const KN_FidAlias* alias = KN_FidAliasMap_Find(*op.ids.previous, band.id);
  if (!alias) throw KN_STATUS_BUFFER_SOURCE;
  KN_Feature* input = knfeaturecache_Get_Feature(op.inputs(), alias->value);
  if (!input) throw KN_STATUS_BUFFER_SOURCE_READ;
  KN_Check(KN_Class_Transform_Feature(&op.input, true, input));
  return *input;
}

// Around thousands of holes that lie close together the bands lie over each other, and one run over
// all of them would take gigabytes. So heaps are merged first. False when the area has no boundary.
bool make_band(KN_BufferOperation& op, KN_WorkImages& images, const KN_Feature& area,
               const KN_AreaOutlining& how) {
  KN_Buffer_Load_Feature(images.feature, op.source, area);
  const KN_StretchTable stretches = KN_StretchTable_Fill_Rings(*images.feature);
  KN_KeptShapes bands;
  for (const KN_Stretch& stretch : stretches) {
    KN_Buffer_Draw_Area_Stretch(op, how, stretch, images.feature,
                                KN_Buffer_Stage(op, images.outlines), true);
    if (op.options.overlay != KN_OPTION_UNION && &stretch != &stretches.back()) continue;
    const KN_BufferRun run =
        KN_Buffer_Dissolve_Image(images.outlines, KN_Setup::Buffer_Dissolve, how.values.tolerance);
    KN_Buffer_Write(op, *run, {.one_feature = false},
                    [&](KN_Feature& band) { bands.emplace_back(band); });
    images.outlines.renew();
  }
  for (KN_KeptShape& band : KN_Buffer_Merge_Heap(op, op.context, std::move(bands)))
    images.group.add(op.staged, band.feature());
  return !stretches.empty();
}

KN_Setup overlay_for(KN_OPTION overlay, double distance) {
  using enum KN_Setup;
  if (overlay == KN_OPTION_UNION) return distance > 0 ? Buffer_Area_Grow : Buffer_Area_Shrink;
  return distance > 0 ? Buffer_Area_Outer_Band : Buffer_Area_Inner_Band;
}

}  // namespace

// A band of an earlier zone is widened on both sides like any area, and cut with the input again.
void KN_Buffer_Dissolve_Run(KN_BufferOperation& op, KN_BufferPass& pass, KN_WorkImages& images,
                            const KN_Feature& area, const KN_BufferValues& given, bool no_clean) {
  const KN_BufferValues values = KN_Buffer_Set_Up_Feature(op.graph, op.context, pass, area, given);
  const KN_BufferWriting writing{.one_feature = op.options.multi_part(), .rows = area.rows};
  const auto keep = [&](KN_Feature& buffer) {
    KN_Check(KN_Class_Transform_Feature(&op.output, false, &buffer));
    KN_Buffer_Keep(op, buffer, &area);
  };
  if (op.options.overlay == KN_OPTION_UNION && values.distance < 0 && !pass.is_retry) {
    if (KN_Buffer_Keep_Clear(op, area, values, &area, pass.zone.last)) return;
    if (const KN_BufferRun run =
            KN_Buffer_Dissolve_Rings(op, area, values, pass.zone.last, images.outlines)) {
      KN_Buffer_Write(op, *run, writing, keep);
      return images.outlines.renew();
    }
  }
  const bool widens_band = op.options.overlay == KN_OPTION_ERASE && !pass.zone.first();
  const KN_Feature& whole = widens_band ? input_of(op, area) : area;

  std::optional<KN_LentExtent> transformed;  // the host may have moved it anywhere
  if (op.host_transforms) {
    KN_Mbr box = KN_EMPTY_MBR;
    KN_Mbr_Expand_By_Shape(box, area);
    KN_Mbr_Expand_By_Shape(box, whole);
    const double reach = std::abs(values.distance) + KN_Buffer_Margin(op.graph);
    transformed.emplace(op.graph, KN_Buffer_Extent_Around(op.context, box, reach));
  }
  if (!make_band(op, images, area, {values, pass.zone, no_clean})) return;
  if (widens_band) images.group.add(op.staged, area);

  // A run finds both its layers in one slot.
  KN_ClassImage& band = images.group.finish();
  {
    const auto inside = KN_New_Image(op.context);
    KN_ClassImage_Open_Tables(*inside, op.graph, KN_FTYPE_AREA);
    KN_ClassImage_Add_Feature(*inside, op.staged, whole, {.attributes = KN_KeptAttributes::none});
    KN_ClassImage_Finish_Tables(*inside);
    const KN_BufferRun run = KN_Run_Setup(overlay_for(op.options.overlay, values.distance),
                                          {.images = {inside.get(), &band}});
    transformed.reset();
    KN_Buffer_Write(op, *run, writing, keep);
  }
  images.group.renew();
}
