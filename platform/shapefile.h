#pragma once

// Shapefiles, read and written record by record, in X and Y alone. Names are without ".shp".
// Nothing here prints, depends on the locale or is shared between two objects.

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>
#include <vector>

#include "glenvor/records.h"
#include "platform/draft.h"

// As the format numbers them. A file that is read may be of other types too.
enum class ShapefileType : int32_t {
  point = 1,
  polyline = 3,
  polygon = 5,
  multipoint = 8,
  polygon_z = 15,
};

// Parts begin at ascending places among the points, the first at 0. Points and multipoints have no
// parts, a null shape has no points either.
struct ShapefileShape {
  std::vector<double> x, y;
  std::vector<int32_t> part_starts;

  int32_t points() const { return static_cast<int32_t>(x.size()); }
  int32_t part_end(std::size_t part) const {
    return part + 1 < part_starts.size() ? part_starts[part + 1] : points();
  }
  // Around its points and another box.
  KN_Mbr box(KN_Mbr around = KN_EMPTY_MBR) const;
  void clear() {
    x.clear();
    y.clear();
    part_starts.clear();
  }
};

class ShapefileReader {
 public:
  // Needs the ".shp" and the ".shx" file. Stays closed when one is missing or its header is none,
  // or when there is a ".dbf" file that cannot be read.
  explicit ShapefileReader(const std::string& name);
  ~ShapefileReader();
  ShapefileReader(const ShapefileReader&) = delete;
  ShapefileReader& operator=(const ShapefileReader&) = delete;

  bool is_open() const { return shapes_; }
  ShapefileType type() const { return type_; }
  int32_t records() const { return records_; }

  // As the header claims it; KN_EMPTY_MBR without records, or where it is not finite and in order.
  const KN_Mbr& extent() const { return extent_; }

  // Reads a record, counted from 0. False when it is cut short, or contradicts itself or the file.
  // A shape whose row in the ".dbf" file is marked as deleted is a null shape.
  bool read(int32_t record, ShapefileShape& shape);

 private:
  void* shapes_ = nullptr;
  void* table_ = nullptr;  // null without one
  ShapefileType type_{};
  int32_t records_ = 0;
  KN_Mbr extent_ = KN_EMPTY_MBR;
  bool read_failed_ = false;
};

// A column of numbers.
struct ShapefileColumn {
  const char* name;
  int32_t width, decimals;
};

// The files are a draft, which takes the place of what has their name when they are closed; spatial
// indexes of the old shapes go then. Those of a writer that ends without that are gone. Answers are
// 0 or a processor status. Once the disk has refused a byte, all of them are OV_SHAPEFILE_WRITE.
class ShapefileWriter {
 public:
  ShapefileWriter() = default;
  ~ShapefileWriter() { finish(); }
  ShapefileWriter(const ShapefileWriter&) = delete;
  ShapefileWriter& operator=(const ShapefileWriter&) = delete;

  // Drops what was open, and begins three files; OV_SHAPEFILE_OPEN, or OV_SHAPEFILE_COLUMNS for the
  // columns, which must outlive the writer.
  int32_t create(const std::string& name, ShapefileType type,
                 std::span<const ShapefileColumn> columns);
  ShapefileType type() const { return type_; }

  // Adds a record with a value for each column. A value loses decimals until it fits;
  // OV_SHAPEFILE_VALUE when it does not fit without any, and nothing is written.
  int32_t write(const ShapefileShape& shape, std::initializer_list<double> values);

  // Writes out what is left. All but saving and closing is over then.
  int32_t finish();

  // Has the disk keep what closing puts in the place of old files.
  int32_t save();
  int32_t close();

 private:
  std::string name_;
  Draft draft_;
  void* shapes_ = nullptr;
  void* table_ = nullptr;
  ShapefileType type_{};
  std::span<const ShapefileColumn> columns_;
  std::string row_;
  KN_Mbr extent_ = KN_EMPTY_MBR;
  bool write_failed_ = false;
};
