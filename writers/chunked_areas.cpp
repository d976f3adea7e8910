#include "writers/chunked_areas.h"

#include <algorithm>

#include "writers/tiled_areas.h"

namespace {

constexpr int32_t kOverlayLayer = 2;

// An update makes a result of the whole overlay area, which an input area in the chunk does not
// make whole.
bool is_whole(const KN_TileOutputStore& store, KN_OPTION type, const KN_SourceGroup& sources) {
  const auto overlay = std::ranges::find(sources, kOverlayLayer, &KN_Source::layer);
  const bool by_overlay = type == KN_OPTION_UPDATE && overlay != sources.end();
  return !KN_TileOutputStore_All_Sources_Seen(
      store, {by_overlay ? overlay : sources.begin(), sources.end()});
}

}  // namespace

void KN_Write_Areas_Overlay_Chunked(KN_ResultWriter& writer, const KN_ChunkedAreas& areas) {
  const KN_ClassImage& input = *writer.images[0];
  if (!input.tile_status) throw KN_STATUS_NO_CURRENT_TILE;
  KN_TileOutputStore& store = *input.seam_stores[0];
  const int32_t chunk = input.tile_status->id;

  KN_Write_Start(writer, areas.output);
  KN_Write_Each_Area(writer, areas.walk, [&](KN_AreaSources sources) {
    KN_SourceGroup group = KN_ResultWriter_Load_Polygon_Sources(writer, sources);
    if (is_whole(store, areas.type, group) && !KN_TileOutputStore_Has_Group(store, group, chunk)) {
      KN_Tile_Note_Output(input);  // no other chunk will write a group that is stored
      KN_TileOutputStore_Store_Group(store, std::move(group), chunk);
      KN_Write_Add_Feature(writer, areas.output);
    } else if (areas.foreign) {
      KN_Write_Stage_Geometry(writer, *areas.foreign, areas.class_number);
    } else {
      KN_ResultWriter_Release_Feature(writer);
    }
  });

  if (areas.ground) {
    if (KN_Write_Make_Ground(writer))
      KN_Write_Stage_Geometry(writer, *areas.ground, areas.class_number);
  } else if (areas.walk.starts_with_outside) {
    KN_Write_Each_Gap(writer, true, [&](int32_t record, const KN_ResultHeader& header) {
      if (record == 1) return;
      KN_ResultWriter_Assemble_Feature(writer, header);
      KN_Write_Make_Feature(writer, KN_SHAPE_POLYGON);
      KN_Write_Add_Feature(writer, areas.output);
    });
  }
}

void KN_Write_Areas_Overlay_Chunked_Carry(KN_ResultWriter& writer, KN_Class& output,
                                          int32_t class_number) {
  KN_Write_Start(writer, output);
  KN_Write_Each_Record(writer, ".poly", [&](int32_t, const KN_ResultHeader& header) {
    KN_ResultWriter_Assemble_Feature(writer, header);
    KN_Write_Make_Feature(writer, KN_SHAPE_POLYGON);
    KN_Write_Stage_Geometry(writer, *writer.images[2], class_number);
  });
}
