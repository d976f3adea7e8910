/*
 * Vertices gather on the grid or in map coordinates and leave as shapefile records, through up to
 * three open files: polygons, lines and points. A create call opens a file and makes it the target
 * of the add calls of its kind; a write call turns what has gathered into a record and empties the
 * store for the next. Polygon rings wait as grid points until they are cut into simple rings,
 * while lines and points are converted as they come. Closing clears the three targets but keeps
 * the files listed, so that saving and putting in place can then cover the whole run.
 */
#include "exchange/shapefile/shapefile_output.h"

#include <cmath>
#include <list>
#include <memory>
#include <vector>

#include "exchange/simple_rings.h"
#include "platform/shapefile.h"

struct KN_ShapefileOutput {
  struct File {
    ShapefileWriter writer;
    ShapefileShape shape;
    std::vector<std::vector<OvPoint>> rings;  // of a polygon
    int32_t last_id = 0;
  };
  // A list, because the three pointers below refer to its elements and must stay valid when later
  // files are added.
  std::list<File> files;                                          // of the whole run
  File *polygons = nullptr, *lines = nullptr, *points = nullptr;  // those that are open
};

namespace {

using File = KN_ShapefileOutput::File;

constexpr ShapefileColumn kId{"ID", 7, 0};
constexpr ShapefileColumn kPolygonColumns[] = {kId, {"Area", 10, 3}};
constexpr ShapefileColumn kLineColumns[] = {kId, {"Length", 10, 3}};
constexpr ShapefileColumn kPointColumns[] = {kId};

// Larger areas are written as 1, larger lengths in units of this.
constexpr double kLargestMeasure = 1000000;

// The member pointer tells which of the three targets the new file takes over. A file that held
// the place before stays in the list and is still finished, saved and closed with the rest.
void create(OvWorkArea& work, File* KN_ShapefileOutput::*slot, const char* name, ShapefileType type,
            std::span<const ShapefileColumn> columns) {
  if (!work.shapefiles) work.shapefiles = std::make_shared<KN_ShapefileOutput>();
  File& file = work.shapefiles->files.emplace_back();
  (*work.shapefiles).*slot = &file;
  ov_check(file.writer.create(name, type, columns));
}

void add_vertex(const OvWorkArea& work, ShapefileShape& shape, const OvPoint& at) {
  shape.x.push_back(ov_coord_x_from_grid(work.frame.mapping, at.x));
  shape.y.push_back(ov_coord_y_from_grid(work.frame.mapping, at.y));
}

void add_to_part(const OvWorkArea& work, ShapefileShape& shape, bool new_part, const OvPoint& at) {
  // The start is the number of points so far, so it must be noted before the vertex goes in.
  if (new_part || shape.part_starts.empty()) shape.part_starts.push_back(shape.points());
  add_vertex(work, shape, at);
}

// Over all segments of all parts, each given by the point at which it ends.
template <class Measure>
double sum_over_segments(const ShapefileShape& shape, Measure measure) {
  double sum = 0;
  // A part's first point ends no segment, so the walk begins at the second. Nothing joins one part
  // to the next, and a part of one point adds nothing.
  for (std::size_t part = 0; part < shape.part_starts.size(); ++part)
    for (int32_t i = shape.part_starts[part] + 1; i < shape.part_end(part); ++i) sum += measure(i);
  return sum;
}

// Seen from the first point: products of whole map coordinates would swallow the decimals.
double KN_Shapefile_Polygon_Area(const ShapefileShape& shape) {
  const auto &x = shape.x, &y = shape.y;
  // Twice the signed area of the triangle between the first point and a segment. A clockwise
  // square of side 10 sums to -200, hence 100. A hole of side 2 runs the other way and adds 8,
  // which leaves 96. All parts must be seen from the same point and keep their directions for this
  // to hold.
  const auto cross = [&](int32_t i) {
    return (x[i - 1] - x[0]) * (y[i] - y[0]) - (x[i] - x[0]) * (y[i - 1] - y[0]);
  };
  return std::fabs(sum_over_segments(shape, cross)) / 2;
}

double KN_Shapefile_Line_Length(const ShapefileShape& shape) {
  const auto &x = shape.x, &y = shape.y;
  return sum_over_segments(shape,
                           [&](int32_t i) { return std::hypot(x[i] - x[i - 1], y[i] - y[i - 1]); });
}

template <class... Measure>
void write_shape(File& file, Measure... measure) {
  // The values must follow the order of the file's columns: the ID, then the measure where there
  // is one. Counting up before use makes the first ID 1.
  ov_check(file.writer.write(file.shape, {double(++file.last_id), measure...}));
  file.shape.clear();
}

}  // namespace

void KN_Shapefile_Create_Area_Output(OvWorkArea& work, const char* name) {
  create(work, &KN_ShapefileOutput::polygons, name, ShapefileType::polygon, kPolygonColumns);
}

void KN_Shapefile_Create_Line_Output(OvWorkArea& work, const char* name) {
  create(work, &KN_ShapefileOutput::lines, name, ShapefileType::polyline, kLineColumns);
}

void KN_Shapefile_Create_Point_Output(OvWorkArea& work, const char* name, bool multipoint) {
  const ShapefileType type = multipoint ? ShapefileType::multipoint : ShapefileType::point;
  create(work, &KN_ShapefileOutput::points, name, type, kPointColumns);
}

void KN_Shapefile_Polygon_Add_Vertex(OvWorkArea& work, bool new_ring, const OvPoint& at) {
  auto& rings = work.shapefiles->polygons->rings;
  if (new_ring || rings.empty()) rings.emplace_back();
  // Kept on the grid, since the cutting into simple rings finds returns to a point by exact
  // equality.
  rings.back().push_back(at);
}

void KN_Shapefile_Line_Add_Vertex(OvWorkArea& work, bool new_part, const OvPoint& at) {
  add_to_part(work, work.shapefiles->lines->shape, new_part, at);
}

void KN_Shapefile_Point_Add_Vertex(OvWorkArea& work, const OvPoint& at) {
  add_vertex(work, work.shapefiles->points->shape, at);
}

void KN_Shapefile_Write_Polygon(OvWorkArea& work) {
  File& file = *work.shapefiles->polygons;
  for (const OvSimpleRing& ring : ov_simple_rings(file.rings)) {
    file.shape.part_starts.push_back(file.shape.points());
    for (const OvPoint& at : ring.points) add_vertex(work, file.shape, at);
  }
  // Emptied so that the next polygon's first vertex opens a ring of its own, even without
  // new_ring.
  file.rings.clear();
  const double area = KN_Shapefile_Polygon_Area(file.shape);
  // An area of 2500000 is thus written as 1, whereas a line of that length gets 2.5.
  write_shape(file, area > kLargestMeasure ? 1 : area);
}

void KN_Shapefile_Write_Line(OvWorkArea& work) {
  File& file = *work.shapefiles->lines;
  const double length = KN_Shapefile_Line_Length(file.shape);
  write_shape(file, length > kLargestMeasure ? length / kLargestMeasure : length);
}

void KN_Shapefile_Write_Point(OvWorkArea& work) {
  File& file = *work.shapefiles->points;
  if (file.writer.type() == ShapefileType::multipoint) return write_shape(file);
  // Drawn once, before the loop, so that all points of the shape share it. A shape without points
  // uses up a number but writes no record.
  const double id = ++file.last_id;
  ShapefileShape point;
  for (int32_t i = 0; i < file.shape.points(); ++i) {
    point.x = {file.shape.x[i]};
    point.y = {file.shape.y[i]};
    ov_check(file.writer.write(point, {id}));
  }
  file.shape.clear();
}

void KN_Shapefile_Close_Output(OvWorkArea& work) {
  if (!work.shapefiles) return;
  KN_ShapefileOutput& output = *work.shapefiles;
  output.polygons = output.lines = output.points = nullptr;
  // This passes over every file of the run, also those that an earlier call has finished.
  for (File& file : output.files) ov_check(file.writer.finish());
}

void KN_Shapefile_Save(OvWorkArea& work) {
  if (!work.shapefiles) return;
  for (File& file : work.shapefiles->files) ov_check(file.writer.save());
}

void KN_Shapefile_Put_In_Place(OvWorkArea& work) {
  // Taken out of the work area first, so the run no longer holds these files even if a close
  // fails. A later create call then starts a new set.
  const std::shared_ptr<KN_ShapefileOutput> output = std::move(work.shapefiles);
  if (!output) return;
  for (File& file : output->files) ov_check(file.writer.close());
}
