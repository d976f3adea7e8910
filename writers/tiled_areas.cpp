/*
 * Parts the areas that an overlay yields in one tile into final ones, which go to the caller's
 * sink with their rows, and pieces that may go on in another tile, which are staged in the seam
 * image with the identifiers of their sources. The shape decides for single parts, and the marks
 * of the sources in the identifier maps for multi-part features. When the result has filled gaps,
 * the ground that it covers follows the walk and goes to the writer's output image as bare
 * geometry.
 */
#include "writers/tiled_areas.h"

#include <algorithm>

#include "runtime/locks.h"
#include "tiling/base/tile_boxes.h"

namespace {

constexpr int32_t kInputLayer = 1;

const KN_IdEntry& entry_of(const KN_ResultWriter& writer, KN_SourceFeature source) {
  // Layer 1 belongs to the first image and any other layer to the second. The number is that of a
  // record in the image, not the host's identifier.
  const KN_ClassImage& image = *writer.images[source.layer == kInputLayer ? 0 : 1];
  const KN_IdEntry* entry = KN_IdMap_Find_Record(image.kind(KN_FTYPE_AREA).ids, source.number);
  if (!entry) throw KN_STATUS_NO_SUCH_FEATURE;
  return *entry;
}

// Under these types a result is a whole overlay area, whatever it covers.
bool covers_input(KN_OPTION type) {
  return type == KN_OPTION_UPDATE || type == KN_OPTION_MERGE;
}

// What lies under an overlay area differs from tile to tile, and must not part its pieces.
KN_AreaSources uncovered(KN_AreaSources sources) {
  // Relies on the sources of the input layer coming first, since the rest of the list is taken
  // from the first overlay source on. Layers 1, 1, 2 leave the one source of layer 2; a list with
  // layer 1 alone stays whole.
  const auto overlay = std::ranges::find_if(
      sources, [](KN_SourceFeature source) { return source.layer != kInputLayer; });
  return overlay == sources.end() ? sources : KN_AreaSources(overlay, sources.end());
}

// A feature of many parts must wait for all of them. One that lies within each of its sources is
// complete as soon as one of them stays in the tile; the tracks make use of that.
bool may_go_on(const KN_ResultWriter& writer, const KN_TiledAreas& areas, KN_AreaSources sources,
               const KN_Mbr& inner_box) {
  if (!areas.walk.multi_part) return KN_Shape_Outside_Mbr(writer.feature.shape, inner_box);
  const auto crosses = [&](KN_SourceFeature source) { return entry_of(writer, source).part != 0; };
  // With one source cut by the tile and another not, the feature is final on a track but waits in
  // a sequential run. Under an update or merge it waits on a track too, because the result is not
  // bounded by the input areas it covers.
  return areas.on_track && !covers_input(areas.type) ? std::ranges::all_of(sources, crosses)
                                                     : std::ranges::any_of(sources, crosses);
}

}  // namespace

void KN_Write_Areas_Overlay_Tiled(KN_ResultWriter& writer, const KN_TiledAreas& areas) {
  const KN_ClassImage& input = *writer.images[0];
  if (!input.tile_status) throw KN_STATUS_NO_CURRENT_TILE;
  KN_TileStatus& tile = *input.tile_status;
  const KN_Mbr inner_box = KN_Tile_Inner_Box(tile, *input.graph);

  KN_Write_Start(writer, areas.output);
  KN_Write_Each_Area(writer, areas.walk, [&](KN_AreaSources all) {
    const KN_AreaSources sources = covers_input(areas.type) ? uncovered(all) : all;
    // The decision looks at all sources, also at covered ones that `sources` has dropped. Rows and
    // seam identifiers come from the reduced list.
    if (tile.whole_extent || !may_go_on(writer, areas, all, inner_box)) {
      KN_Write_Load_Area_Rows(writer, sources);
      KN_Tile_Note_Output(input);
      return areas.add(writer);
    }
    KN_SourceGroup group = KN_ResultWriter_Load_Polygon_Sources(writer, sources);
    // The third image is the seam image, and areas use the first store.
    KN_Seam_Add_Piece(*writer.images[2], *input.seam_stores[0], tile,
                      {writer.feature, areas.class_number, KN_FTYPE_AREA, std::move(group)});
    KN_ResultWriter_Release_Feature(writer);
  });

  // The ground is made after the walk, because it uses the same assembly and output feature.
  if (!areas.walk.starts_with_outside || !KN_Write_Make_Ground(writer)) return;
  KN_Tile_Note_Output(input);
  // The ground's number is derived from the count of entries in the output image. Without the
  // lock, two tracks could read the same count and take the same number.
  const KN_LockGuard action(KN_ActionLock);
  KN_Write_Stage_Geometry(writer, *writer.output_image, areas.class_number);
}

KN_SourceGroup KN_ResultWriter_Load_Polygon_Sources(KN_ResultWriter& writer,
                                                    KN_AreaSources sources) {
  KN_Write_Load_Area_Rows(writer, sources);
  KN_SourceGroup group;
  group.reserve(sources.size());
  // One identifier for each source, in the order of the sources, so equal source lists give equal
  // groups.
  for (const KN_SourceFeature source : sources)
    group.push_back({source.layer, entry_of(writer, source).id});
  return group;
}

void KN_Write_Stage_Geometry(KN_ResultWriter& writer, KN_ClassImage& image, int32_t class_number) {
  // An image with 4 entries gives number 5. This is free as long as the image is numbered from 1
  // upwards without gaps.
  writer.feature.id = image.kind(KN_FTYPE_AREA).ids.count() + 1;
  writer.feature.second_id = 0;
  KN_ClassImage_Add_Feature(image, {class_number, KN_FTYPE_AREA, 1, 1}, writer.feature,
                            {.attributes = KN_KeptAttributes::none});
  KN_ResultWriter_Release_Feature(writer);
}

bool KN_Write_Make_Ground(KN_ResultWriter& writer) {
  // All gaps go into one assembly before the shape is made, so the ground is a single feature
  // however many outlines it has.
  KN_Write_Each_Gap(writer, true, [&](int32_t, const KN_ResultHeader& header) {
    KN_ResultWriter_Assemble_Feature(writer, header, true);
  });
  if (writer.assembly.points() == 0) return false;
  KN_Write_Make_Feature(writer, KN_SHAPE_POLYGON);
  return true;
}
