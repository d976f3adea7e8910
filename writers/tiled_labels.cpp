/*
 * Turns the labeled polygons of each tile into host areas and links every placed label to its area
 * by `related_id`. For a tile, finished polygons are added at once and the rest become pieces of
 * the region merge; the labels follow their polygon, and those without one are copied into
 * `doubtful`. The area seam run adds the joined polygons, gives them the doubtful labels they
 * enclose and fills `area_of_piece`, which the label seam run reads to link the waiting labels.
 * All of this passes through one `KN_TiledLabels`, so the order is tiles, area seams, label seams,
 * and last the deletion of unplaced labels.
 */
#include "writers/tiled_labels.h"

#include <algorithm>
#include <cmath>

#include "glenvor/host_data.h"
#include "host/box_tree.h"
#include "host/graph.h"
#include "host/shape_measures.h"
#include "tiling/base/tile_boxes.h"
#include "writers/created_areas.h"
#include "writers/element_seams.h"
#include "writers/labels.h"

namespace {

// ---- A tile

// What has become of a polygon of the tile.
struct Placed {
  int64_t id;     // at the host
  int32_t piece;  // 0 unless it waits
};

// An entry in `doubtful` is not enough: it may also stand for a label that an earlier tile found
// on a line, which this tile may still place.
bool was_placed(const KN_TiledLabels& tiled, const KN_IdEntry& label) {
  const auto found = tiled.doubtful.find(label.id);
  return found != tiled.doubtful.end() && found->second.is_placed;
}

int32_t stage_polygon(KN_ResultWriter& writer, KN_TiledLabels& tiled, int32_t class_number,
                      int32_t polygon) {
  const KN_ClassImage& image = *writer.images[0];
  // The rows go to the area seams first, because the piece added next carries the reference to
  // them.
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
    // Polygon numbers are taken from the count so far, so each path through this callback must
    // push exactly one entry; otherwise labels would look up the wrong polygon.
    const auto polygon = static_cast<int32_t>(polygons.size()) + 1;
    // The whole envelope must lie in the inner box. A polygon that reaches out of it gets host id
    // 0 here, and its real area is known only after the seam run.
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
  // Must stay in step with the piece added above: the label seam run finds this entry by the
  // piece's record number less one.
  tiled.waiting.push_back({label.id, label.second_id, piece});
  KN_ResultWriter_Release_Feature(writer);
}

void write_labels(KN_ResultWriter& writer, KN_TiledLabels& tiled,
                  const std::vector<Placed>& polygons) {
  KN_Write_Each_Label(writer, tiled.labels, [&](const KN_PlacedLabel& label) {
    // A label loaded by two tiles is handled by the first that finds a polygon for it; without
    // this test the second would update or stage it again.
    if (was_placed(tiled, label.entry)) return;
    // Only a label that another tile may load needs remembering. The assignment also replaces an
    // entry left by a tile where the label lay on a line, so the seam run and the final deletion
    // pass it over.
    if (label.entry.part) tiled.doubtful[label.entry.id] = {label.entry.second_id, true};
    const Placed& polygon = polygons.at(label.polygon.element - 1);
    KN_Write_Make_Label(writer, tiled.labels, label, polygon.id);
    if (polygon.piece) return stage_label(writer, tiled, label.entry, polygon.piece);
    KN_Write_Update_Label(writer, tiled.labels);
  });
}

// The frame closes every face, so a label that is left lies on a line.
void keep_unplaced_labels(KN_ResultWriter& writer, KN_TiledLabels& tiled) {
  const KN_WritingMethods methods(writer, KN_METHODS_FROM_SOURCE);
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, ".pnt");
  const KN_IdMap& unplaced = writer.images[0]->kind(KN_FTYPE_POINT).ids;
  for (const int32_t number : KN_IdMap_In_Key_Order(unplaced)) {
    const KN_IdEntry& entry = *KN_IdMap_Find_Record(unplaced, number);
    // Covers labels placed in this or an earlier tile as well as those already kept, whose shape
    // and row need no second copy.
    if (tiled.doubtful.contains(entry.id)) continue;
    KN_Write_Make_Label(writer, tiled.labels,
                        {number, entry, KN_Write_Read_Record(writer, channel, number)}, 0);
    KN_Feature& label = writer.feature;
    label.second_id = entry.id;  // by which the rows of an area are ordered
    // The shape is copied word by word because the feature is released below, while the label may
    // be needed until the seam run.
    tiled.doubtful[entry.id] = {
        entry.second_id,
        false,
        {label.shape, label.shape + KN_Shape_Read_Layout(label.shape).words},
        KN_ClassImage_Write_Attribute_Rows(tiled.area_seams, label)};
    KN_ResultWriter_Release_Feature(writer);
  }
}

// ---- Labels on lines

struct LineLabel {
  int64_t id;
  // Points into the `doubtful` map, whose entries stay where they are while others are added.
  // Setting `is_placed` through it is seen by later polygons too.
  KN_TiledLabels::Doubtful* label;
  KN_ShapeVertex at;
  bool is_inside = false, is_on_rim = false;
};

class LineLabels {
 public:
  explicit LineLabels(KN_TiledLabels& tiled) : tree_(gather(tiled)) {
    constexpr double kRimWidth = 2;  // the seam run may have moved the rim off a label
    const KN_GraphParams& params = tiled.labels.graph->params;
    // With a tolerance of 0.001 and a scale of 10000, the larger of 0.001 and 0.0001 is doubled,
    // giving a reach of 0.002.
    reach_ = kRimWidth * std::max(params.xy_tolerance, 1 / params.xy_scale);
  }

  std::vector<LineLabel> within(const int32_t* area) const {
    const KN_ShapeLayout layout = KN_Shape_Read_Layout(area);
    std::vector<int32_t> found;
    tree_.find(KN_Shape_Box(area, layout), found);
    std::vector<LineLabel> near;
    for (const int32_t position : found) near.push_back(labels_[position]);
    // `pass` searches by height with a binary search, so this order must hold until all rings are
    // done.
    std::ranges::sort(near, {}, height);
    // Outer rings and holes are treated alike: a label in a hole is passed an even number of times
    // and ends up outside.
    for (int32_t ring = 0; ring < layout.parts && !near.empty(); ++ring)
      KN_Shape_Each_Segment(area, layout, ring, [&](auto a, auto b) { pass(a, b, near); });
    std::erase_if(near, [](const LineLabel& one) {
      return !one.is_inside || one.is_on_rim || one.label->is_placed;
    });
    std::ranges::sort(near, {}, &LineLabel::id);
    return near;
  }

 private:
  static double height(const LineLabel& label) { return label.at.y; }

  std::vector<KN_Mbr> gather(KN_TiledLabels& tiled) {
    std::vector<KN_Mbr> boxes;
    for (auto& [id, label] : tiled.doubtful) {
      if (label.is_placed) continue;
      const KN_Mbr& box = boxes.emplace_back(KN_Shape_Box(label.shape.data()));
      labels_.push_back({id, &label, {box.xmin, box.ymin}});
    }
    return boxes;
  }

  // A label is inside when an odd number of segments pass east of it.
  void pass(KN_ShapeVertex a, KN_ShapeVertex b, std::span<LineLabel> by_height) const {
    // With `a` as the lower end, a positive `left` means that the label lies west of the segment,
    // whichever way the ring runs.
    if (a.y > b.y) std::swap(a, b);
    const KN_Mbr rim = KN_Mbr_Widened({std::min(a.x, b.x), a.y, std::max(a.x, b.x), b.y}, reach_);
    auto label = std::ranges::lower_bound(by_height, rim.ymin, {}, height);
    for (; label != by_height.end() && label->at.y <= rim.ymax; ++label) {
      const auto [x, y] = label->at;
      const double left = (b.x - a.x) * (y - a.y) - (b.y - a.y) * (x - a.x);
      // The upper end is left out, so a vertex shared by two rising segments counts once and a
      // level segment never counts. For a = (4, 0), b = (4, 10) and a label at (1, 5), `left` is
      // 30, so the flag flips.
      label->is_inside ^= a.y <= y && y < b.y && left > 0;
      // `left` divided by the segment's length is the distance to its endless line, 30 / 10 = 3 in
      // the case above. The box test keeps labels far beyond the ends from counting as near.
      label->is_on_rim |= label->at.strictly_inside(rim) &&
                          std::abs(left) <= reach_ * std::hypot(b.x - a.x, b.y - a.y);
    }
  }

  // Must be declared before `tree_`: `gather` fills it while `tree_` is being initialised, and
  // positions found in the tree are indexes into it.
  std::vector<LineLabel> labels_;
  KN_BoxTree tree_;
  double reach_;
};

void place(KN_ResultWriter& writer, KN_Class& labels, const LineLabel& found, int64_t area) {
  KN_ResultWriter_Load_Attribute_Rows(writer, found.label->row);
  KN_Feature label = writer.feature;
  // Set on the copy only, since the words belong to the `doubtful` entry and not to the writer's
  // feature.
  label.shape = found.label->shape.data();
  label.id = found.id;
  label.second_id = found.label->second_id;
  label.related_id = area;
  KN_Check(KN_Class_Update_Feature(&labels, &label));
  KN_ResultWriter_Release_Feature(writer);
  found.label->is_placed = true;
}

}  // namespace

void KN_Write_Labeled_Areas_Tiled(KN_ResultWriter& writer, KN_TiledLabels& tiled) {
  KN_TileStatus& tile = *writer.images[0]->tile_status;
  const std::vector<KN_TileStretch> stretches = KN_Request_Load_Tile_Boundary_Refs(*writer.request);
  tile.handed_over = true;
  KN_RegionMerge_Add_Stretches(tiled.merge, tile, stretches, writer.model);
  write_labels(writer, tiled, write_polygons(writer, tiled));
  keep_unplaced_labels(writer, tiled);
}

void KN_Write_Labeled_Areas_Seams(KN_ResultWriter& writer, KN_TiledLabels& tiled) {
  const LineLabels on_lines(tiled);
  const auto write = [&](KN_SeamGroup group, bool first) {
    KN_Write_Make_Feature(writer, KN_SHAPE_POLYGON);
    const std::vector<LineLabel> enclosed = on_lines.within(writer.feature.shape);
    // Rows of the pieces go to the first polygon of a region only; a further one starts empty and
    // takes just the rows of the line labels it encloses.
    std::vector<KN_SeamPieceRecord> with_rows(group.begin(), first ? group.end() : group.begin());
    for (const LineLabel& one : enclosed) {
      KN_SeamPieceRecord& piece = with_rows.emplace_back();
      piece.attribute_record = static_cast<int32_t>(one.label->row.first);
      piece.attribute_count = static_cast<int32_t>(one.label->row.count);
    }
    KN_Write_Load_Distinct_Seam_Rows(writer, with_rows);
    KN_Check(KN_Fid_Get_New(writer.context, &tiled.areas, &writer.feature.id));
    writer.feature.second_id = 0;
    // Kept apart from the writer's feature, into which `place` loads the rows of each label.
    const int64_t area = writer.feature.id;
    for (const KN_SeamPieceRecord& piece : group) tiled.area_of_piece[piece.record_number] = area;
    KN_Write_Add_Numbered_Feature(writer, tiled.areas);
    // Comes after the area has been added, so that the labels refer to an area the host already
    // has.
    for (const LineLabel& one : enclosed) place(writer, tiled.labels, one, area);
  };
  KN_VertexMethods of_any_piece = KN_METHODS_FROM_SOURCE;
  of_any_piece.outruns_source = true;
  const KN_WritingMethods methods(writer, of_any_piece);
  KN_Write_Start(writer, tiled.areas);
  KN_Write_Seam_Join(writer, {.kind = KN_FTYPE_AREA,
                              .by_label = false,
                              .drops_strays = true,
                              .counts_groups = true,
                              .first_count = 1,
                              .write = write});
}

void KN_Write_Labeled_Areas_Labels_Seams(KN_ResultWriter& writer, KN_TiledLabels& tiled) {
  const KN_SHAPE_KIND shape =
      KN_Write_Label_Shape(tiled.labels, KN_Class_Describe(tiled.labels).number);
  KN_Write_Start(writer, tiled.labels);
  KN_Write_Points_Seams(writer, false, [&](KN_ResultWriter&, KN_SeamGroup group, bool) {
    // A label is staged by one tile at most, so the first record of the group identifies it. If it
    // was staged third, it is `waiting[2]`; with piece 7 and `area_of_piece[7]` = 512, it is
    // linked to area 512.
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

// Has to follow the area seam run, which may still place some of these labels; run earlier, it
// would delete labels that belong to a joined area.
void KN_Write_Delete_Unplaced_Labels(const KN_TiledLabels& tiled) {
  for (const auto& [id, label] : tiled.doubtful)
    if (!label.is_placed) KN_Check(KN_Class_Delete_Feature(&tiled.labels, label.second_id));
}
