#include "writers/tiled_labels.h"

#include "glenvor/host_data.h"
#include "host/graph.h"
#include "tiling/base/tile_boxes.h"
#include "writers/created_areas.h"
#include "writers/delete_features.h"
#include "writers/element_seams.h"
#include "writers/labels.h"

namespace {

// What has become of a polygon of the tile.
struct Placed {
  int64_t id;     // at the host
  int32_t piece;  // 0 unless it waits
};

bool was_placed(const KN_TiledLabels& tiled, const KN_IdEntry& label) {
  const auto found = tiled.at_borders.find(label.id);
  return found != tiled.at_borders.end() && found->second.is_placed;
}

int32_t stage_polygon(KN_ResultWriter& writer, KN_TiledLabels& tiled, int32_t class_number,
                      int32_t polygon) {
  const KN_ClassImage& image = *writer.images[0];
  const KN_AttributeRows rows = KN_ClassImage_Write_Tagged_Attribute_Rows(
      tiled.area_seams, writer.feature, polygon, image.kind(KN_FTYPE_POINT).ids,
      writer.request->label_refs.get());
  const int32_t piece = KN_RegionMerge_Add_Piece(tiled.merge, tiled.area_seams, *image.tile_status,
                                                 polygon, class_number, writer.feature, rows);
  KN_ResultWriter_Release_Feature(writer);
  return piece;
}

// Polygon n at n - 1.
std::vector<Placed> write_polygons(KN_ResultWriter& writer, KN_TiledLabels& tiled) {
  const KN_ClassImage& image = *writer.images[0];
  const KN_Mbr inner = KN_Tile_Inner_Box(*image.tile_status, *image.graph);
  const int32_t class_number = KN_Class_Describe(tiled.areas).number;
  std::vector<Placed> polygons;
  KN_Write_Labeled_Areas_Polygons(writer, tiled.areas, [&](KN_ResultWriter&) {
    const auto polygon = static_cast<int32_t>(polygons.size()) + 1;
    if (!KN_Mbr_Contains(inner, KN_Shape_Get_Envelope(writer.feature.shape)))
      return polygons.push_back({0, stage_polygon(writer, tiled, class_number, polygon)});
    KN_Check(KN_Fid_Get_New(writer.context, &tiled.areas, &writer.feature.id));
    polygons.push_back({writer.feature.id, 0});
    KN_Write_Add_Numbered_Feature(writer, tiled.areas);
  });
  return polygons;
}

void stage_label(KN_ResultWriter& writer, KN_TiledLabels& tiled, const KN_IdEntry& label,
                 int32_t piece) {
  KN_Seam_Add_Piece(
      tiled.label_seams, *tiled.label_seams.seam_stores[0], *writer.images[0]->tile_status,
      {writer.feature, label.class_number, KN_FTYPE_POINT, {{label.class_number, label.id}}});
  tiled.waiting.push_back({label.id, label.second_id, piece});
  KN_ResultWriter_Release_Feature(writer);
}

void write_labels(KN_ResultWriter& writer, KN_TiledLabels& tiled,
                  const std::vector<Placed>& polygons) {
  KN_Write_Each_Label(writer, tiled.labels, [&](const KN_PlacedLabel& label) {
    if (was_placed(tiled, label.entry)) return;
    if (label.entry.part) tiled.at_borders[label.entry.id] = {label.entry.second_id, true};
    const Placed& polygon = polygons.at(label.polygon.element - 1);
    KN_Write_Make_Label(writer, tiled.labels, label, polygon.id);
    if (polygon.piece) return stage_label(writer, tiled, label.entry, polygon.piece);
    KN_Write_Update_Label(writer, tiled.labels);
  });

  KN_IdMap& unplaced = writer.images[0]->kind(KN_FTYPE_POINT).ids;
  for (const KN_IdEntry& label : unplaced.entries) {
    if (!label.has_key || !label.part) continue;
    tiled.at_borders.try_emplace(label.id, label.second_id, false);
    KN_IdMap_Remove(unplaced, label.class_number, label.id);
  }
  KN_Write_Delete_Unwritten_Features(tiled.labels, unplaced);
}

}  // namespace

void KN_Write_Labeled_Areas_Tiled(KN_ResultWriter& writer, KN_TiledLabels& tiled) {
  KN_TileStatus& tile = *writer.images[0]->tile_status;
  const std::vector<KN_TileStretch> stretches = KN_Request_Load_Tile_Boundary_Refs(*writer.request);
  tile.handed_over = true;
  KN_RegionMerge_Add_Stretches(tiled.merge, tile, stretches, writer.model);
  write_labels(writer, tiled, write_polygons(writer, tiled));
}

void KN_Write_Labeled_Areas_Seams(KN_ResultWriter& writer, KN_TiledLabels& tiled) {
  const auto write = [&](KN_SeamGroup group, bool first) {
    KN_Write_Make_Feature(writer, KN_SHAPE_POLYGON);
    if (first) KN_Write_Load_Distinct_Seam_Rows(writer, group);
    KN_Check(KN_Fid_Get_New(writer.context, &tiled.areas, &writer.feature.id));
    writer.feature.second_id = 0;
    for (const KN_SeamPieceRecord& piece : group)
      tiled.area_of_piece[piece.record_number] = writer.feature.id;
    KN_Write_Add_Numbered_Feature(writer, tiled.areas);
  };
  KN_VertexMethods of_any_piece = KN_METHODS_FROM_SOURCE;
  of_any_piece.outruns_source = true;
  const KN_WritingMethods methods(writer, of_any_piece);
  KN_Write_Start(writer, tiled.areas);
  KN_Write_Seam_Join(writer, {.kind = KN_FTYPE_AREA,
                              .by_label = false,
                              .drops_strays = true,
                              .counts_groups = true,
                              .write = write});
}

void KN_Write_Labeled_Areas_Labels_Seams(KN_ResultWriter& writer, KN_TiledLabels& tiled) {
  const KN_SHAPE_KIND shape =
      KN_Write_Label_Shape(tiled.labels, KN_Class_Describe(tiled.labels).number);
  KN_Write_Start(writer, tiled.labels);
  KN_Write_Points_Seams(writer, false, [&](KN_ResultWriter&, KN_SeamGroup group, bool) {
    const KN_TiledLabels::Waiting& label = tiled.waiting[group.front().record_number - 1];
    const auto area = tiled.area_of_piece.find(label.piece);
    if (area == tiled.area_of_piece.end()) {
      KN_Check(KN_Class_Delete_Feature(&tiled.labels, label.second_id));
      return KN_ResultWriter_Release_Feature(writer);
    }
    KN_Write_Make_Feature(writer, shape);
    KN_Write_Load_Seam_Rows(writer, group);
    writer.feature.id = label.id;
    writer.feature.second_id = label.second_id;
    writer.feature.related_id = area->second;
    KN_Write_Update_Label(writer, tiled.labels);
  });
}

void KN_Write_Delete_Unplaced_Labels(const KN_TiledLabels& tiled) {
  for (const auto& [id, label] : tiled.at_borders)
    if (!label.is_placed) KN_Check(KN_Class_Delete_Feature(&tiled.labels, label.second_id));
}
