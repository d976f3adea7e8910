#include "exchange/shapefile/shapefile_sources.h"

#include <algorithm>
#include <string>

#include "exchange/outline_check.h"
#include "exchange/segment.h"
#include "ovproc/base/coords.h"
#include "ovproc/input/line_segments.h"
#include "ovproc/input/readers.h"
#include "ovproc/input/ring_segments.h"
#include "ovproc/output/layer_points.h"
#include "platform/shapefile.h"
#include "runtime/log.h"

namespace {

constexpr int32_t kMostRecords = 0xFFFFFFF, kMostParts = 0xFFFFFFF;

std::string name_of(const OvLayer& layer) {
  return ov_input_parse_source(layer.source).name;
}

// The walk over a layer's shapes. `record` holds the number and the points of the current one.
class Shapes {
 public:
  Shapes(OvWorkArea& work, int32_t layer)
      : record(KN_Input_File_Record(work, layer)), file_(name_of(work.params->layers[layer])) {}

  void check_file() const {
    if (!file_.is_open()) throw OV_SHAPEFILE_OPEN;
    if (file_.records() > kMostRecords) throw OV_SHAPEFILE_RECORDS;
  }

  void begin_input() const {
    if (file_.is_open() && ov_logging(record.work))
      KN_Log_Print_Both("  Shape type: %d\n", static_cast<int32_t>(type()));
    check_file();
  }

  template <class Take>
  void each_shape(Take take) {
    for (record.feature = 1; record.feature <= file_.records(); ++record.feature) {
      if (!file_.read(record.feature - 1, shape_)) throw OV_SHAPEFILE_READ;
      if (shape_.part_starts.size() > kMostParts) throw OV_SHAPEFILE_PARTS;
      record.coords.resize(shape_.points());
      std::ranges::transform(shape_.x, shape_.y, record.coords.begin(), [](double x, double y) {
        return OvCoord{x, y};
      });
      ov_input_convert_vertices(record);
      take();
    }
  }

  // `take` gets a part's first point and the one behind its last.
  template <class Take>
  void each_part(Take take) const {
    for (std::size_t part = 0; part < shape_.part_starts.size(); ++part)
      take(shape_.part_starts[part], shape_.part_end(part));
  }

  ShapefileType type() const { return file_.type(); }
  int32_t count() const { return file_.records(); }
  bool is_filtered_out() const {
    return record.work.params->filtering && !ov_input_box_in_window(record.work, shape_.box());
  }

  OvFeatureRecord record;

 private:
  ShapefileReader file_;
  ShapefileShape shape_;
};

// A file of another type than polygons passes as long as it yields no segment.
void refuse_segments(const OvFeatureRecord& record, int32_t first, int32_t end) {
  for (int32_t i = first; i < end; ++i) {
    ov_coord_check_range(record.work.frame, record.points[i]);
    if (record.points[i] != record.points[first]) throw OV_SHAPEFILE_TYPE;
  }
}

// Lines and points lie in feature 1 of their layer, which covers the plane, unless the run takes
// them as features of their own.
const OvClassList* sides_of(const OvParamBlock& params, const OvKeyList& plane) {
  return params.code_is(OV_OP_INTEGRATE) || params.selects_by_features() ? nullptr : &plane.list;
}

OvSides line_sides(const OvFeatureRecord& record, const OvKeyList& feature,
                   const OvKeyList& plane) {
  const OvParamBlock& params = *record.work.params;
  OvSides sides = ov_input_line_sides(record, feature);
  sides.left = sides.right = sides_of(params, plane);
  sides.sequence_fixed = false;
  if (params.overlays_line_features()) sides.left_mask = sides.right_mask = 0;
  if (KN_Input_Names_Lines(params)) sides.self = &feature.list;
  return sides;
}

}  // namespace

// A header need not be true: one that claims too much would make the grid so coarse that the
// features vanish, and some writers leave it empty or as it was. But so would a shape with a broken
// number, which must come out as a point beyond the grid.
void KN_Shapefile_Get_Extent(const char* name, KN_Mbr& extent) {
  constexpr double kFarthest = 1e6;  // times what the header claims
  // Beyond this lies no place in any unit, but what some writers put for a missing number.
  constexpr double kLargest = 1e18;
  ShapefileReader file(name);
  if (!file.is_open()) throw OV_SHAPEFILE_OPEN;
  extent = KN_EMPTY_MBR;
  ShapefileShape shape;
  for (int32_t record = 0; record < file.records(); ++record) {
    if (!file.read(record, shape)) throw OV_SHAPEFILE_READ;
    extent = shape.box(extent);
    if (std::max(-extent.xmin, extent.xmax) > kLargest) throw OV_X_OUT_OF_RANGE;
    if (std::max(-extent.ymin, extent.ymax) > kLargest) throw OV_Y_OUT_OF_RANGE;
  }
  const KN_Mbr& claimed = file.extent();
  const double size = std::max(claimed.xmax - claimed.xmin, claimed.ymax - claimed.ymin);
  const double reach = std::max(extent.xmax - extent.xmin, extent.ymax - extent.ymin);
  if (size > 0 && !(reach <= kFarthest * size)) extent = claimed;
}

void KN_Input_Read_Shapefile_Areas(OvWorkArea& work, int32_t layer) {
  Shapes shapes(work, layer);
  shapes.begin_input();
  const bool of_lines = shapes.type() == ShapefileType::polyline;
  const bool of_polygons =
      shapes.type() == ShapefileType::polygon || shapes.type() == ShapefileType::polygon_z;
  if (of_lines && !work.params->code_is(OV_OP_POLYGONIZE)) throw OV_SOURCE_TEXT;
  work.params->layers[layer].features = shapes.count();
  // The keys beside a line stand for the plane around it, and the sweep must not count them as
  // areas.
  if (of_lines) work.params->layers[layer].no_outside = 0;

  OvFeatureRecord& record = shapes.record;
  const OvKeyList plane(ov_make_key(work.pools, 1, 1));
  const OvSides fence{.left_mask = ov_layer_bit(1),
                      .right_mask = ov_layer_bit(1),
                      .left = &plane.list,
                      .right = &plane.list};
  shapes.each_shape([&] {
    if (shapes.is_filtered_out()) return;
    const OvKeyList feature(ov_input_feature_key(record));
    OvRingValues values{.sides = of_lines ? fence
                                          : OvSides{.right_mask = ov_layer_bit(record.layer),
                                                    .right = &feature.list},
                        .weight = ov_input_vertex_weight(record),
                        .rank = ov_input_vertex_rank(record)};
    values.sides.sequence_fixed = true;
    if (KN_Input_Names_Outlines(*work.params)) values.sides.self = &feature.list;
    KN_OutlineCheck outline;
    shapes.each_part([&](int32_t first, int32_t end) {
      if (of_polygons) outline.add(record.feature, record.points[first], record.points[end - 1]);
      if (of_lines || of_polygons)
        ov_input_add_ring(record, first, end, values);
      else
        refuse_segments(record, first, end);
    });
    if (!outline.all_close(work.params->cluster_tolerance)) throw OV_SHAPEFILE_READ;
  });
}

void KN_Input_Read_Shapefile_Lines(OvWorkArea& work, int32_t layer) {
  Shapes shapes(work, layer);
  shapes.begin_input();
  const OvParamBlock& params = *work.params;
  OvFeatureRecord& record = shapes.record;
  const OvKeyList plane(ov_make_key(work.pools, record.layer, 1));
  shapes.each_shape([&] {
    const OvKeyList feature(ov_input_feature_key(record));
    OvLineValues values{.sides = line_sides(record, feature, plane),
                        .inner = ov_input_line_vertex(record),
                        .window = params.filtering ? &params.window : nullptr};
    shapes.each_part([&](int32_t first, int32_t end) {
      values.end = values.inner;
      if (record.points[first] != record.points[end - 1]) values.end.key = -values.inner.key;
      values.start = values.end;
      ov_input_add_line(record, first, end - 1, values);
    });
  });
}

void KN_Input_Read_Shapefile_Points(OvWorkArea& work, int32_t layer) {
  Shapes shapes(work, layer);
  shapes.begin_input();
  const OvKeyList plane(ov_make_key(work.pools, shapes.record.layer, 1));
  shapes.each_shape([&] { KN_Input_Add_Points(shapes.record, sides_of(*work.params, plane)); });
}

void ov_output_load_points_shapefile(OvWorkArea& work, int32_t layer) {
  Shapes shapes(work, layer);
  shapes.check_file();
  const OvFeatureRecord& record = shapes.record;
  shapes.each_shape([&] {
    for (const OvPoint& at : record.points)
      ov_output_add_layer_point(work, record.layer, record.feature, at, nullptr);
  });
}
