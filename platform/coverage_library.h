#pragma once

// Coverages on disk. A coverage is a folder with a GeoPackage, "coverage.gpkg", and, until somebody
// deletes them, three files of parentage: "polygons.par", "lines.par" and "nodes.par".
//
//   arcs                features: arc, geom, user_id, from_node, to_node, left_polygon,
//                       right_polygon
//   labels              features: label, geom, user_id, polygon
//   polygons            polygon, xmin, ymin, xmax, ymax, arcs: [[arc, node, polygon], ...] as JSON
//   centroids           polygon, x, y, labels: [label, ...]
//   polygons_NAME       the same for the regions of subclass NAME
//   region_links_NAME   link, region, polygon
//   coverage            one row: precision (1: floats, 2: doubles), tolerance and the box
//   coverage_items      for each item of an attribute table: its place, name, type and widths
//
// Attribute tables have a column for each item. Their standard items come first and end with "N#",
// the row's number, and "N-ID", where N is the subclass or else the coverage, in upper case:
//
//   polygon_attributes, region_attributes_NAME   AREA, PERIMETER; the first serves points too
//   arc_attributes                               FNODE#, TNODE#, LPOLY#, RPOLY#, LENGTH
//   node_attributes                              ARC#
//   section_attributes_NAME                      ROUTELINK#, ARCLINK#, F-MEAS, T-MEAS, F-POS, T-POS
//   route_attributes_NAME, general_attributes    no others
//
// Whatever answers a bool answers whether it worked; what lies on the disk is never trusted.

#include <array>
#include <cstdint>
#include <cstdio>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "glenvor/records.h"

// The float is volatile because g++ 12 drops the rounding of two values that it treats as a vector.
inline double nearest_float(double value) {
  const volatile float rounded = static_cast<float>(value);
  return rounded;
}

struct sqlite3;
struct sqlite3_stmt;

// Nothing is kept between calls, so that starting and ending cost nothing.
inline void feskar_start() {}
inline void feskar_end() {}

// ---- Names

enum class CoverageName { coverage, subclass, item };

// Not empty and without control characters; a coverage's last component also without a point.
bool tullan_name_ok(std::string_view name, CoverageName kind);
std::string tullan_last_component(std::string_view path);
std::string tullan_upper_case(std::string name);

// A new empty folder, for the user alone, in one that ends with a separator. Empty when that fails.
std::string tullan_free_name(const std::string& folder);

bool feskar_coverage_exists(const std::string& path);

// Removes the files of a coverage, also those that a killed process has left, then the folder if it
// is empty. Anything else stays. It allocates nothing.
void feskar_coverage_delete(const std::string& path);

// ---- A coverage

// Not std::monostate: g++ 12 takes a variant of the library's own types for never empty, and
// destroys garbage when copying one runs out of memory. The destructor keeps it from that.
struct CoverageBlank {
  ~CoverageBlank() {}
  bool operator==(const CoverageBlank&) const = default;
};

// Blank, a number, a text, or the bytes of a geometry.
using CoverageValue =
    std::variant<CoverageBlank, int64_t, double, std::string, std::vector<std::byte>>;
using CoverageRow = std::vector<CoverageValue>;

// One connection and one transaction, shared by all files and tables that are opened in it; they
// must end before it does. What is not committed is undone, and a coverage that was created and
// never committed is deleted.
class Coverage {
 public:
  static constexpr int32_t kSingle = 1, kDouble = 2;

  Coverage() = default;
  ~Coverage();
  Coverage(const Coverage&) = delete;
  Coverage& operator=(const Coverage&) = delete;

  bool open(const std::string& path);
  bool create(const std::string& path, int32_t precision);  // where nothing is, or an empty folder
  bool commit();  // nothing may be read or written afterwards

  bool store_bounds(const KN_Mbr& box, double tolerance);

  // Takes away all that is made of the arcs or numbered like them. Tables keep their items, and
  // labels lie in no polygon until they are assigned again.
  bool clear_topology();
  bool has_polygons() const;

  // Before labels get new numbers: no centroid lists them any more.
  bool clear_label_lists();

  const std::string& path() const { return path_; }
  int32_t precision() const { return precision_; }
  const KN_Mbr& box() const { return box_; }  // KN_EMPTY_MBR without features

  // A coordinate as it is stored.
  double rounded(double value) const {
    return precision_ == kSingle ? nearest_float(value) : value;
  }

 private:
  friend class CoverageRows;
  bool connect(const std::string& path, bool creates);

  sqlite3* database_ = nullptr;
  std::string path_;
  int32_t precision_ = kDouble;
  KN_Mbr box_ = KN_EMPTY_MBR;
  bool provisional_ = false;
};

// A coverage that is built in several transactions, in place of one of its name. It is deleted
// again unless it is kept. Until then nobody else can begin one there.
class NewCoverage {
 public:
  NewCoverage() = default;
  ~NewCoverage();
  NewCoverage(const NewCoverage&) = delete;
  NewCoverage& operator=(const NewCoverage&) = delete;

  bool create(const std::string& path, int32_t precision);
  void keep();  // without its parentage

 private:
  void unlock();

  std::string path_;
  int folder_ = -1;  // locked while the coverage is built
};

struct CoverageFinalize {
  void operator()(sqlite3_stmt* statement) const;
};
using CoverageStatement = std::unique_ptr<sqlite3_stmt, CoverageFinalize>;

// What files and attribute tables are made of: rows with numbers, from 1.
class CoverageRows {
 public:
  bool is_open() const { return get_ != nullptr; }

 protected:
  struct Column {
    std::string name;
    const char* type;
  };

  sqlite3* database() const { return coverage_->database_; }
  bool make(const std::vector<Column>& columns, const char* geometry);
  bool prepare(const std::vector<Column>& columns);
  bool get(int32_t number, CoverageRow& row);
  bool put(const CoverageRow& row);

  Coverage* coverage_ = nullptr;
  std::string name_;
  std::size_t key_ = 0;  // the column of the number
  CoverageStatement get_, put_, scan_;
};

// ---- Feature files. Numbers too large for 32 bits are read as the largest that fits.

struct CoveragePoint {
  double x = 0, y = 0;
};

struct CoverageArc {
  int64_t user_id = 0;
  int32_t from_node = 0, to_node = 0;
  int32_t left_polygon = 0, right_polygon = 0;
  std::vector<CoveragePoint> points;
};

// The polygon lies right of its boundary, which runs against the arcs that are negative. An entry
// without an arc ends a ring.
struct CoveragePolygon {
  struct Entry {
    int32_t arc = 0;
    int32_t node = 0;     // where the boundary enters the arc
    int32_t polygon = 0;  // on its other side
  };
  KN_Mbr box = KN_EMPTY_MBR;
  std::vector<Entry> entries;
};

struct CoverageLabel {
  int64_t user_id = 0;
  int32_t polygon = 0;
  CoveragePoint at;
};

struct CoverageCentroid {
  CoveragePoint at;
  std::vector<int32_t> labels;
};

struct CoverageRegionLink {
  int32_t region = 0, polygon = 0;
};

// All records of one of those kinds; polygons and links may be of a subclass of regions.
template <class Record>
class CoverageFile : public CoverageRows {
 public:
  bool open(Coverage& coverage, const std::string& subclass = {});
  bool create(Coverage& coverage, const std::string& subclass = {});  // in place of the old one

  bool read(int32_t number, Record& record);
  bool write(int32_t number, const Record& record);

  // In the order of their numbers. `visit` may throw, but not write to this file.
  bool each(const std::function<void(int32_t number, const Record& record)>& visit);

 private:
  std::vector<Column> attach(Coverage& coverage, const std::string& subclass);

  CoverageRow row_;
};

// ---- Attribute tables

enum class CoverageTableKind { arc, polygon, node, section, route, region, general };

struct CoverageItem {
  enum Type : int32_t { date = 1, character = 2, integer = 5, floating = 6 };

  std::string name;
  Type type = integer;
  int64_t width = 4, output_width = 10;
  int32_t decimals = -1;
};

// A row has a value for each item. Dates are numbers: year, month and day as YYYYMMDD.
class CoverageTable : public CoverageRows {
 public:
  enum class Outcome { done, failed, lacks_item, name_taken };

  // Creates the table with its standard items where there is none.
  Outcome open(Coverage& coverage, CoverageTableKind kind, const std::string& subclass = {});

  // Behind the others; names are compared without regard to case.
  Outcome add_item(const CoverageItem& item);

  const std::vector<CoverageItem>& items() const { return items_; }
  std::size_t id_item() const { return key_ + 1; }  // the last standard item, from 0

  bool clear();
  CoverageRow blank_row(int32_t number) const;
  bool read(int32_t number, CoverageRow& row) { return get(number, row); }
  bool write(const CoverageRow& row) { return put(row); }

  // A new row: the standard items in front of its number, and its identifier.
  bool write(int32_t number, int64_t id, std::initializer_list<CoverageValue> leading = {});

 private:
  std::vector<Column> columns() const;
  bool has_item(const std::string& name) const;
  bool read_items();
  bool list_item(std::size_t place);

  std::vector<CoverageItem> items_;
};

// ---- Parentage: plain files of records, each a few 32-bit words

enum class CoverageParentage { polygons, lines, nodes };
using ParentageRecord = std::array<int32_t, 3>;

// One that is written stands in the place of the old one only when it is put there; else it is gone
// with this object.
class ParentageFile {
 public:
  ParentageFile() = default;
  ~ParentageFile();
  ParentageFile(const ParentageFile&) = delete;
  ParentageFile& operator=(const ParentageFile&) = delete;

  bool create(const std::string& coverage, CoverageParentage kind);
  bool is_open() const { return file_ != nullptr; }
  bool write(std::initializer_list<int32_t> words);
  bool close();         // true for a file that is not open
  bool put_in_place();  // after closing; true where nothing was created

  // Answers the records written so far, and begins again in front.
  std::optional<std::vector<ParentageRecord>> take();

  static std::optional<std::vector<ParentageRecord>> read(const std::string& coverage,
                                                          CoverageParentage kind);
  static void remove_all(const std::string& coverage);

 private:
  struct Close {
    void operator()(FILE* file) const { std::fclose(file); }
  };
  std::string path_, draft_;
  std::unique_ptr<FILE, Close> file_;
};
