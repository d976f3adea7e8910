/*
 * Keeps a coverage as a folder with one SQLite database in GeoPackage form, and parentage files
 * beside it as plain binary records. A Coverage holds the connection and a long transaction, which
 * connect() begins and commit() ends; without commit() the changes are rolled back. CoverageFile
 * and CoverageTable turn records and attributes into rows of values and work through the prepared
 * statements of CoverageRows. Fields does the reverse and gathers mismatches in one flag, so
 * decoders can test it once at the end. NewCoverage guards a folder with a lock while its content
 * is built.
 */
#include "platform/coverage_library.h"

#include <fcntl.h>
#include <sqlite3.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <limits>
#include <new>
#include <span>
#include <utility>

#include "platform/draft.h"

namespace {

namespace fs = std::filesystem;

// ---- Files

constexpr const char* kDatabase = "/coverage.gpkg";
// The order is that of CoverageParentage, whose value is the index in parentage_path().
constexpr const char* kParentage[] = {"/polygons.par", "/lines.par", "/nodes.par"};
constexpr const char* kDraft = "~";  // behind the name of a parentage file

std::string database_path(const std::string& coverage) {
  return coverage + kDatabase;
}

std::string parentage_path(const std::string& coverage, CoverageParentage kind) {
  return coverage + kParentage[static_cast<int>(kind)];
}

// Removes the database with the side files that SQLite may leave, and the parentage files with
// their drafts. The folder and whatever else lies in it stay, so NewCoverage::create() can use
// this on a folder that it has locked.
void delete_files(const std::string& coverage) {
  for (const char* suffix : {"", "-journal", "-wal", "-shm"})
    remove_file({coverage, kDatabase, suffix});
  for (const char* name : kParentage)
    for (const char* suffix : {"", kDraft}) remove_file({coverage, name, suffix});
}

// ---- Statements

std::string identifier(std::string_view name) {
  // A quote in the name is doubled and so cannot end the identifier early. This is needed because
  // SQLite binds values only, never names of tables or columns.
  std::string text = "\"";
  for (const char letter : name) text.append(letter == '"' ? 2 : 1, letter);
  return text + '"';
}

// Null for text that does not compile, as when a table or column is missing. Several methods use
// this as a probe: run() answers false for null, and they take that as "not there".
CoverageStatement compile(sqlite3* database, const std::string& text) {
  sqlite3_stmt* statement = nullptr;
  if (sqlite3_prepare_v2(database, text.c_str(), -1, &statement, nullptr) == SQLITE_NOMEM)
    throw std::bad_alloc();  // null would mean that a table is missing
  return CoverageStatement(statement);
}

// Places count from 1. Text and bytes are bound without a copy, so a value has to stay unchanged
// until the statement has been stepped.
bool bind_value(sqlite3_stmt* statement, int place, const CoverageValue& value) {
  int result;
  if (const auto* whole = std::get_if<int64_t>(&value)) {
    result = sqlite3_bind_int64(statement, place, *whole);
  } else if (const auto* real = std::get_if<double>(&value)) {
    result = sqlite3_bind_double(statement, place, *real);
  } else if (const auto* text = std::get_if<std::string>(&value)) {
    result = sqlite3_bind_text64(statement, place, text->data(), text->size(), SQLITE_STATIC,
                                 SQLITE_UTF8);
  } else if (const auto* bytes = std::get_if<std::vector<std::byte>>(&value)) {
    result = sqlite3_bind_blob64(statement, place, bytes->data(), bytes->size(), SQLITE_STATIC);
  } else {
    result = sqlite3_bind_null(statement, place);
  }
  return result == SQLITE_OK;
}

// The type comes from what is stored, not from the declared column. That leaves it to Fields to
// notice a value of the wrong type.
void fetch_value(sqlite3_stmt* statement, int column, CoverageValue& value) {
  const int type = sqlite3_column_type(statement, column);
  if (type == SQLITE_NULL) {
    value.emplace<CoverageBlank>();
  } else if (type == SQLITE_INTEGER) {
    value.emplace<int64_t>(sqlite3_column_int64(statement, column));
  } else if (type == SQLITE_FLOAT) {
    value.emplace<double>(sqlite3_column_double(statement, column));
  } else {
    // The pointer is fetched before the size, because fetching it may convert the value. It is
    // null for an empty blob, which is why nothing is copied when the size is 0.
    const void* first = sqlite3_column_blob(statement, column);
    const std::size_t size = first ? sqlite3_column_bytes(statement, column) : 0;
    void* copy = type == SQLITE_TEXT
                     ? static_cast<void*>(value.emplace<std::string>(size, '\0').data())
                     : value.emplace<std::vector<std::byte>>(size).data();
    if (size) std::memcpy(copy, first, size);
  }
}

// Runs a statement, which may be null, and hands its rows to `take` while that answers true.
template <class Take>
bool run(sqlite3_stmt* statement, std::span<const CoverageValue> values, CoverageRow& row,
         Take take) {
  // A failure may have ended the transaction, and what follows would be committed at once.
  if (!statement || sqlite3_get_autocommit(sqlite3_db_handle(statement))) return false;
  // Resets the statement on every way out, so the next run can bind again and a broken-off scan
  // does not stay open. Reset keeps old bindings, so callers have to give a value for each place
  // in the text.
  const std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt*)> running(statement, sqlite3_reset);
  for (std::size_t i = 0; i < values.size(); ++i)
    if (!bind_value(statement, static_cast<int>(i) + 1, values[i])) return false;
  int result;
  // A row is fetched completely before take() is called. A false from take() makes the whole run
  // fail, so it cannot serve as a successful early stop.
  while ((result = sqlite3_step(statement)) == SQLITE_ROW) {
    row.resize(sqlite3_column_count(statement));
    for (std::size_t i = 0; i < row.size(); ++i)
      fetch_value(statement, static_cast<int>(i), row[i]);
    if (!take()) return false;
  }
  // A lock that is not released in time, a violated constraint or a read error ends the loop with
  // another result and counts as failure.
  return result == SQLITE_DONE;
}

// Gives nothing on failure but an empty list when the statement ran without rows. execute() rests
// on that difference: a SELECT that finds no row still succeeds.
std::optional<std::vector<CoverageRow>> query(sqlite3* database, const std::string& text,
                                              const CoverageRow& values = {}) {
  std::vector<CoverageRow> rows;
  CoverageRow row;
  const auto keep = [&] {
    rows.push_back(row);
    return true;
  };
  if (!run(compile(database, text).get(), values, row, keep)) return {};
  return rows;
}

bool execute(sqlite3* database, const std::string& text, const CoverageRow& values = {}) {
  return query(database, text, values).has_value();
}

// Takes several statements in one text and does not demand an open transaction as run() does.
// BEGIN therefore has to go through here.
bool execute_script(sqlite3* database, const char* text) {
  return sqlite3_exec(database, text, nullptr, nullptr, nullptr) == SQLITE_OK;
}

// DROP TABLE alone would leave the table's rows in the three lists. Names are compared without
// case there, as SQLite does for the tables themselves.
bool drop_table(sqlite3* database, const std::string& name) {
  const std::string listed = " WHERE table_name = ? COLLATE NOCASE";
  return execute(database, "DROP TABLE IF EXISTS " + identifier(name)) &&
         execute(database, "DELETE FROM gpkg_geometry_columns" + listed, {name}) &&
         execute(database, "DELETE FROM gpkg_contents" + listed, {name}) &&
         execute(database, "DELETE FROM coverage_items" + listed, {name});
}

// Whether a table belongs to the user, who may keep layers of any name in the file: the engine's
// has this first and this last column. Nothing when that cannot be read.
std::optional<bool> is_taken(sqlite3* database, const std::string& table, const std::string& first,
                             const std::string& last) {
  // A missing table has no columns, so the count is 0 and the name is free. A table with both
  // columns totals 2 and counts as the engine's; with one or neither it is the user's.
  const auto found = query(database,
                           "SELECT count(*) > 0 AND total(name COLLATE NOCASE IN (?, ?)) < 2 "
                           "FROM pragma_table_info(?)",
                           {first, last, table});
  if (!found) return {};
  return found->front()[0] == CoverageValue(int64_t{1});
}

// What every GeoPackage must hold, then the tables that every coverage has.
constexpr const char* kSchema = R"sql(
PRAGMA application_id = 0x47504B47;
PRAGMA user_version = 10200;
CREATE TABLE gpkg_spatial_ref_sys (
  srs_name TEXT NOT NULL, srs_id INTEGER NOT NULL PRIMARY KEY, organization TEXT NOT NULL,
  organization_coordsys_id INTEGER NOT NULL, definition TEXT NOT NULL, description TEXT);
INSERT INTO gpkg_spatial_ref_sys VALUES
  ('Undefined Cartesian SRS', -1, 'NONE', -1, 'undefined', NULL),
  ('Undefined geographic SRS', 0, 'NONE', 0, 'undefined', NULL),
  ('WGS 84', 4326, 'EPSG', 4326,
   'GEOGCS["WGS 84",DATUM["WGS_1984",SPHEROID["WGS 84",6378137,298.257223563]],' ||
   'PRIMEM["Greenwich",0],UNIT["degree",0.0174532925199433],AUTHORITY["EPSG","4326"]]', NULL);
CREATE TABLE gpkg_contents (
  table_name TEXT NOT NULL PRIMARY KEY, data_type TEXT NOT NULL, identifier TEXT UNIQUE,
  description TEXT DEFAULT '',
  last_change DATETIME NOT NULL DEFAULT (strftime('%Y-%m-%dT%H:%M:%fZ','now')),
  min_x DOUBLE, min_y DOUBLE, max_x DOUBLE, max_y DOUBLE,
  srs_id INTEGER REFERENCES gpkg_spatial_ref_sys(srs_id));
CREATE TABLE gpkg_geometry_columns (
  table_name TEXT NOT NULL UNIQUE REFERENCES gpkg_contents(table_name), column_name TEXT NOT NULL,
  geometry_type_name TEXT NOT NULL, srs_id INTEGER NOT NULL REFERENCES gpkg_spatial_ref_sys(srs_id),
  z TINYINT NOT NULL, m TINYINT NOT NULL, PRIMARY KEY (table_name, column_name));
CREATE TABLE coverage (
  id INTEGER PRIMARY KEY, precision INTEGER NOT NULL, tolerance DOUBLE,
  xmin DOUBLE, ymin DOUBLE, xmax DOUBLE, ymax DOUBLE);
CREATE TABLE coverage_items (
  table_name TEXT NOT NULL COLLATE NOCASE, place INTEGER NOT NULL, name TEXT NOT NULL, type INTEGER,
  width INTEGER, output_width INTEGER, decimals INTEGER, PRIMARY KEY (table_name, place));
)sql";

// ---- Values

// Takes the values of a row one after the other; `ok` stays true while each is what is asked for.
struct Fields {
  // Only a reference, so the row has to outlive the Fields that read it.
  const CoverageRow& row;
  // Moves on after a mismatch too, so that later fields still meet their own columns.
  std::size_t next = 0;
  bool ok = true;

  template <class Value>
  const Value& take() {
    // Returned on a mismatch. A decoder can go on with an empty value and look at `ok` when it is
    // done.
    static const Value none{};
    const Value* value = std::get_if<Value>(&row[next++]);
    ok &= value != nullptr;
    return value ? *value : none;
  }
  static int32_t narrow(int64_t value) {
    // Values outside the range are clamped instead of wrapping: 3000000000 becomes 2147483647. The
    // lower bound is the negative of the upper one, so a result can be negated without overflow.
    constexpr int64_t kMost = std::numeric_limits<int32_t>::max();
    return static_cast<int32_t>(std::clamp(value, -kMost, kMost));
  }
  int32_t number() { return narrow(take<int64_t>()); }

  // An empty box is four blanks.
  KN_Mbr box() {
    constexpr std::size_t kSides = 4;
    // The first side alone decides whether the box is empty. A blank further on is a mismatch and
    // clears `ok`.
    if (std::holds_alternative<CoverageBlank>(row[next])) {
      next += kSides;
      return KN_EMPTY_MBR;
    }
    KN_Mbr box;
    for (double* side : {&box.xmin, &box.ymin, &box.xmax, &box.ymax})
      ok &= std::isfinite(*side = take<double>());
    // Reversed sides are refused, because add_box() takes xmin > xmax as the sign of an empty box
    // and writes blanks for it.
    ok &= box.xmin <= box.xmax && box.ymin <= box.ymax;
    return box;
  }

  // The whole numbers of a JSON array, however deep they lie.
  std::vector<int32_t> list() {
    const std::string& text = take<std::string>();
    std::vector<int32_t> numbers;
    // Steps over brackets, commas and blanks and reads one number at a time: "[[4,2,9],[-5,3,0]]"
    // gives 4, 2, 9, -5, 3, 0. The nesting is not checked, so decoders regroup by counting.
    for (std::size_t at = 0; ok && (at = text.find_first_not_of("[], ", at)) != text.npos;) {
      int64_t value = 0;
      const auto [end, error] = std::from_chars(text.data() + at, text.data() + text.size(), value);
      // A letter or a number beyond 64 bits ends the loop through `ok`. Without that a letter
      // would keep it going for ever, as `at` would not move.
      ok = error == std::errc();
      numbers.push_back(narrow(value));
      at = end - text.data();
    }
    return numbers;
  }
};

// Other programs keep a layer's extent and an index of its places by triggers, which do not run
// here. They would look for the new features where the old ones were.
bool forget_places(sqlite3* database, const std::string& table) {
  const std::string index = "rtree_" + table + "_geom";
  // instr() compares the beginning literally, whereas LIKE would take each underscore for any
  // character. The names are all collected before the first trigger is dropped.
  const auto triggers = query(
      database, "SELECT name FROM sqlite_master WHERE type = 'trigger' AND instr(name, ?) = 1",
      {index + '_'});
  const auto drop = [&](const CoverageRow& trigger) {
    return execute(database, "DROP TRIGGER " + identifier(Fields{trigger}.take<std::string>()));
  };
  // A probe: a file without extensions need not have this table, and its absence is no failure.
  const bool has_extensions = execute(database, "SELECT 1 FROM gpkg_extensions LIMIT 1");
  return triggers && std::ranges::all_of(*triggers, drop) &&
         execute(database, "DROP TABLE IF EXISTS " + identifier(index)) &&
         (!has_extensions ||
          execute(database, "DELETE FROM gpkg_extensions WHERE table_name = ?", {table})) &&
         execute(database,
                 "UPDATE gpkg_contents SET min_x = NULL, min_y = NULL, max_x = NULL, max_y = NULL "
                 "WHERE table_name = ?",
                 {table});
}

// Adds the four sides in the order in which Fields::box() takes them, or four blanks for an empty
// box. Both must change together.
void add_box(CoverageRow& row, const Coverage& coverage, const KN_Mbr& box) {
  for (const double side : {box.xmin, box.ymin, box.xmax, box.ymax}) {
    CoverageValue& value = row.emplace_back();
    if (box.xmin <= box.xmax) value.emplace<double>(coverage.rounded(side));
  }
}

// The comma goes before every item except the first, which is known by the text being empty still.
// The first item's text must therefore not be empty itself.
template <class Items, class Text>
std::string joined(const Items& items, Text text_of) {
  std::string text;
  for (const auto& item : items) text.append(text.empty() ? 0 : 1, ',').append(text_of(item));
  return text;
}

template <class Items, class Text>
std::string json_array(const Items& items, Text text_of) {
  return std::string("[").append(joined(items, text_of)).append("]");
}

std::string json_numbers(std::span<const int32_t> numbers) {
  return json_array(numbers, [](int32_t number) { return std::to_string(number); });
}

// ---- Geometries: a header of eight bytes, maybe an envelope, then well-known binary

static_assert(std::endian::native == std::endian::little);
constexpr uint8_t kLittleEndian = 1;
constexpr int32_t kPlainCoordinates = -1;  // the reference system
constexpr uint32_t kPoint = 1, kLineString = 2;

// Copied to and from the blob as it lies in memory, so it has to stay at eight bytes without
// padding: 2 + 1 + 1 + 4.
struct GeometryHeader {
  char magic[2] = {'G', 'P'};
  uint8_t version = 0, flags = kLittleEndian;
  int32_t system = kPlainCoordinates;
};

std::vector<std::byte> geometry(const Coverage& coverage, uint32_t type,
                                std::span<const CoveragePoint> points) {
  const bool counted = type == kLineString;
  // The size has to match what is added below, since add() does not check for the end. A line of
  // two points takes 8 + 1 + 4 + 4 + 32 = 49 bytes; a point has no count and takes 8 + 1 + 4 + 16
  // = 29.
  std::vector<std::byte> bytes(sizeof(GeometryHeader) + sizeof kLittleEndian +
                               (1 + counted) * sizeof type + points.size_bytes());
  std::byte* at = bytes.data();
  const auto add = [&](const auto& value) {
    std::memcpy(at, &value, sizeof value);
    at += sizeof value;
  };
  add(GeometryHeader{});
  add(kLittleEndian);
  add(type);
  if (counted) add(static_cast<uint32_t>(points.size()));
  for (const CoveragePoint& point : points)
    add(CoveragePoint{coverage.rounded(point.x), coverage.rounded(point.y)});
  return bytes;
}

// Each take() cuts its value off the front of `bytes` and fails when too little is left. The byte
// order and the type have to be the wanted ones, and no byte may be left over behind the points.
bool read_geometry(std::span<const std::byte> bytes, uint32_t wanted,
                   std::vector<CoveragePoint>& points) {
  const auto take = [&](auto& value) {
    if (bytes.size() < sizeof value) return false;
    std::memcpy(&value, bytes.data(), sizeof value);
    bytes = bytes.subspan(sizeof value);
    return true;
  };
  GeometryHeader header;
  if (!take(header) || header.magic[0] != 'G' || header.magic[1] != 'P') return false;
  // Other programs add an envelope to what they edit.
  constexpr uint8_t kEnvelopeBits = 0x0E;
  // The envelope is read only to step over it. Its values are dropped.
  if (KN_Mbr envelope; header.flags & kEnvelopeBits && !take(envelope)) return false;
  uint8_t order = 0;
  uint32_t type = 0, count = 1;
  if (!take(order) || order != kLittleEndian || !take(type) || type != wanted) return false;
  if (type == kLineString && !take(count)) return false;
  // Compared before the resize, so a damaged count cannot ask for more points than the blob has
  // bytes for.
  if (bytes.size() != count * sizeof(CoveragePoint)) return false;
  points.resize(count);
  // Here take() is both the test and the work: it fills the points one after the other.
  return std::ranges::all_of(points, take);
}

// ---- The feature files: their tables, and their records as rows behind the number

constexpr const char* kKey = "INTEGER PRIMARY KEY";
constexpr const char* kWhole = "INTEGER";
constexpr const char* kReal = "DOUBLE";
constexpr const char* kText = "TEXT";

struct Layout {
  const char* table;
  // The first column is the number and key. The others stand in the order in which encode() adds
  // them and decode() takes them, so a new column has to enter all three at the same place. The
  // first and last names are also the mark by which is_taken() knows the engine's tables.
  std::vector<std::pair<const char*, const char*>> columns;
  const char* geometry = nullptr;
};

Layout layout_of(const CoverageArc&) {
  return {"arcs",
          {{"arc", kKey},
           {"geom", "LINESTRING"},
           {"user_id", kWhole},
           {"from_node", kWhole},
           {"to_node", kWhole},
           {"left_polygon", kWhole},
           {"right_polygon", kWhole}},
          "LINESTRING"};
}
void encode(const Coverage& coverage, const CoverageArc& arc, CoverageRow& row) {
  row.emplace_back(geometry(coverage, kLineString, arc.points));
  row.emplace_back(arc.user_id);
  // Widened on the way, because bind_value() knows whole numbers as int64_t alone.
  for (const int64_t number : {arc.from_node, arc.to_node, arc.left_polygon, arc.right_polygon})
    row.emplace_back(number);
}
void decode(Fields& fields, CoverageArc& arc) {
  const bool has_points =
      read_geometry(fields.take<std::vector<std::byte>>(), kLineString, arc.points);
  fields.ok &= has_points;
  arc.user_id = fields.take<int64_t>();
  for (int32_t* number : {&arc.from_node, &arc.to_node, &arc.left_polygon, &arc.right_polygon})
    *number = fields.number();
}

Layout layout_of(const CoverageLabel&) {
  return {"labels",
          {{"label", kKey}, {"geom", "POINT"}, {"user_id", kWhole}, {"polygon", kWhole}},
          "POINT"};
}
void encode(const Coverage& coverage, const CoverageLabel& label, CoverageRow& row) {
  row.emplace_back(geometry(coverage, kPoint, {&label.at, 1}));
  row.emplace_back(label.user_id);
  row.emplace_back(int64_t{label.polygon});
}
void decode(Fields& fields, CoverageLabel& label) {
  std::vector<CoveragePoint> points(1);
  const bool has_point = read_geometry(fields.take<std::vector<std::byte>>(), kPoint, points);
  fields.ok &= has_point;
  // Braces are evaluated from left to right, so the id is taken before the polygon, as the columns
  // stand. Arguments in parentheses would not promise that order.
  label = {fields.take<int64_t>(), fields.number(), points[0]};
}

Layout layout_of(const CoveragePolygon&) {
  return {"polygons",
          {{"polygon", kKey},
           {"xmin", kReal},
           {"ymin", kReal},
           {"xmax", kReal},
           {"ymax", kReal},
           {"arcs", kText}}};
}
// The entries become one JSON text with three numbers each, arc, node and polygon, such as
// [[4,2,9],[-5,3,0]]. decode() gets them as a flat list and cuts it into threes again.
void encode(const Coverage& coverage, const CoveragePolygon& polygon, CoverageRow& row) {
  add_box(row, coverage, polygon.box);
  row.emplace_back(json_array(polygon.entries, [](const CoveragePolygon::Entry& entry) {
    return json_numbers(std::array{entry.arc, entry.node, entry.polygon});
  }));
}
void decode(Fields& fields, CoveragePolygon& polygon) {
  constexpr std::size_t kEntryWords = 3;
  polygon.box = fields.box();
  const std::vector<int32_t> words = fields.list();
  // Seven numbers would be two entries and a rest. Such a row is refused, since the loop below
  // would read past the end of the list.
  fields.ok &= words.size() % kEntryWords == 0;
  polygon.entries.clear();
  for (std::size_t i = 0; fields.ok && i < words.size(); i += kEntryWords)
    polygon.entries.push_back({words[i], words[i + 1], words[i + 2]});
}

Layout layout_of(const CoverageCentroid&) {
  return {"centroids", {{"polygon", kKey}, {"x", kReal}, {"y", kReal}, {"labels", kText}}};
}
void encode(const Coverage& coverage, const CoverageCentroid& centroid, CoverageRow& row) {
  row.emplace_back(coverage.rounded(centroid.at.x));
  row.emplace_back(coverage.rounded(centroid.at.y));
  row.emplace_back(json_numbers(centroid.labels));
}
void decode(Fields& fields, CoverageCentroid& centroid) {
  centroid = {{fields.take<double>(), fields.take<double>()}, fields.list()};
}

Layout layout_of(const CoverageRegionLink&) {
  return {"region_links", {{"link", kKey}, {"region", kWhole}, {"polygon", kWhole}}};
}
void encode(const Coverage&, const CoverageRegionLink& link, CoverageRow& row) {
  row.emplace_back(int64_t{link.region});
  row.emplace_back(int64_t{link.polygon});
}
void decode(Fields& fields, CoverageRegionLink& link) {
  link = {fields.number(), fields.number()};
}

// A row is accepted only if every field had its type and the number is above 0. On failure the
// record may be filled in part and must not be used.
template <class Record>
bool decode_row(const CoverageRow& row, int32_t& number, Record& record) {
  Fields fields{row};
  number = fields.number();
  decode(fields, record);
  return fields.ok && number > 0;
}

// The stem "region_links" and the subclass "roads" give "region_links_roads". clear_topology()
// finds the tables of all subclasses by the part in front.
std::string table_name(const std::string& stem, const std::string& subclass) {
  return subclass.empty() ? stem : stem + "_" + subclass;
}

// ---- The attribute tables

struct TableLayout {
  const char* table;
  std::vector<CoverageItem> leading;  // the standard items in front of the number
};

TableLayout table_layout(CoverageTableKind kind) {
  const auto real = [](const char* name, int64_t width = sizeof(double)) {
    constexpr int32_t kOutputWidth = 18, kDecimals = 5;
    return CoverageItem{name, CoverageItem::floating, width, kOutputWidth, kDecimals};
  };
  switch (kind) {
    case CoverageTableKind::arc:
      return {"arc_attributes", {{"FNODE#"}, {"TNODE#"}, {"LPOLY#"}, {"RPOLY#"}, real("LENGTH")}};
    case CoverageTableKind::polygon:
      return {"polygon_attributes", {real("AREA"), real("PERIMETER")}};
    case CoverageTableKind::region:
      return {"region_attributes", {real("AREA"), real("PERIMETER")}};
    case CoverageTableKind::node:
      return {"node_attributes", {{"ARC#"}}};
    case CoverageTableKind::section:
      return {"section_attributes",
              {{"ROUTELINK#"},
               {"ARCLINK#"},
               real("F-MEAS", sizeof(float)),
               real("T-MEAS", sizeof(float)),
               real("F-POS", sizeof(float)),
               real("T-POS", sizeof(float))}};
    case CoverageTableKind::route:
      return {"route_attributes", {}};
    default:
      return {"general_attributes", {}};
  }
}

// The order of the tests matters: a float of 4 bytes would otherwise fall to the width test and
// become a MEDIUMINT. Integers of a width other than 2 and 4 become INTEGER.
const char* column_type(const CoverageItem& item) {
  if (item.type == CoverageItem::character) return kText;
  if (item.type == CoverageItem::floating) return item.width == sizeof(float) ? "FLOAT" : kReal;
  if (item.type == CoverageItem::date || item.width == sizeof(int32_t)) return "MEDIUMINT";
  return item.width == sizeof(int16_t) ? "SMALLINT" : kWhole;
}

// `bytes` comes straight from ftell(), which is negative on failure. An empty file gives an empty
// list rather than a failure, and a rest shorter than one record is ignored.
std::optional<std::vector<ParentageRecord>> read_records(FILE* file, long bytes) {
  if (bytes < 0 || std::fseek(file, 0, SEEK_SET)) return {};
  std::vector<ParentageRecord> records(bytes / sizeof(ParentageRecord));
  if (!records.empty() &&
      std::fread(records.data(), sizeof(ParentageRecord), records.size(), file) != records.size())
    return {};
  return records;
}

}  // namespace

// ---- Names

bool tullan_name_ok(std::string_view name, CoverageName kind) {
  constexpr unsigned char kDelete = 0x7F;
  // The letters are compared as unsigned. Where char is signed, the bytes of UTF-8 text beyond
  // ASCII would be negative and fall below the blank.
  return !name.empty() && std::ranges::none_of(name, [=](unsigned char letter) {
    return letter < ' ' || letter == kDelete || (letter == '.' && kind == CoverageName::coverage);
  });
}

std::string tullan_last_component(std::string_view path) {
  // Without a slash rfind() gives npos, and npos + 1 is 0, so the whole path is the result. "a/b"
  // gives "b", and a slash at the end gives an empty name.
  return std::string(path.substr(path.rfind('/') + 1));
}

std::string tullan_upper_case(std::string name) {
  // Changes ASCII letters alone, whatever the locale is, and leaves the bytes of other letters as
  // they are.
  for (char& letter : name)
    if (letter >= 'a' && letter <= 'z') letter += 'A' - 'a';
  return name;
}

std::string tullan_free_name(const std::string& folder) {
  // mkdtemp() creates the folder as well, so the name is taken at once. `folder` has to end with a
  // slash, or its last part becomes the beginning of the new name. The result is empty on failure.
  std::string path = folder + "xxXXXXXX";
  return mkdtemp(path.data()) ? path : std::string();
}

bool feskar_coverage_exists(const std::string& path) {
  std::error_code error;
  const auto bytes = fs::file_size(database_path(path), error);
  // On failure file_size() gives the largest number, so the size alone proves nothing. An empty
  // file counts as no coverage, which lets create() go on with one.
  return !path.empty() && !error && bytes > 0;
}

void feskar_coverage_delete(const std::string& path) {
  // With an empty path the names would point into the root folder.
  if (path.empty()) return;
  delete_files(path);
  // rmdir() refuses a folder that still has content, so a folder with files of the user stays.
  rmdir(path.c_str());
}

// ---- A coverage

Coverage::~Coverage() {
  // The connection goes before the files. What it has not committed is rolled back.
  sqlite3_close_v2(database_);
  if (provisional_) feskar_coverage_delete(path_);
}

// On success a transaction is open, without which run() refuses every statement. If opening fails,
// the handle stays in database_ for the destructor to close.
bool Coverage::connect(const std::string& path, bool creates) {
  constexpr int kWaitMilliseconds = 5000;  // for another connection's lock
  path_ = path;
  // A relative name might be taken for an address with options.
  const std::string file = (path.starts_with('/') ? "" : "./") + database_path(path);
  // Without the flag for creating, a missing database is an error instead of a new empty one.
  // SQLITE_OPEN_NOMUTEX leaves it to the callers that only one thread at a time uses the
  // connection.
  const int flags =
      SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX | (creates ? SQLITE_OPEN_CREATE : 0);
  if (sqlite3_open_v2(file.c_str(), &database_, flags, nullptr) != SQLITE_OK) return false;
  // A file must not bring code of its own, and a missing column must not pass for a text.
  for (const int option : {SQLITE_DBCONFIG_ENABLE_VIEW, SQLITE_DBCONFIG_ENABLE_TRIGGER,
                           SQLITE_DBCONFIG_TRUSTED_SCHEMA, SQLITE_DBCONFIG_DQS_DML})
    sqlite3_db_config(database_, option, 0, nullptr);
  sqlite3_busy_timeout(database_, kWaitMilliseconds);
  // A negative cache size counts in KiB, so this is 32 MiB. BEGIN takes no lock yet; that comes
  // with the first read or write.
  return execute_script(database_,
                        "PRAGMA cell_size_check = ON; PRAGMA cache_size = -32768; BEGIN");
}

bool Coverage::open(const std::string& path) {
  if (!feskar_coverage_exists(path) || !connect(path, false)) return false;
  const auto rows = query(database_, "SELECT precision, xmin, ymin, xmax, ymax FROM coverage");
  // The schema does not prevent a second row, so exactly one is demanded. store_bounds() updates
  // without a WHERE and relies on it.
  if (!rows || rows->size() != 1) return false;
  Fields fields{rows->front()};
  precision_ = fields.number();
  box_ = fields.box();
  return fields.ok && (precision_ == kSingle || precision_ == kDouble);
}

bool Coverage::create(const std::string& path, int32_t precision) {
  path_ = path;
  const fs::path folder = path, database = database_path(path);
  const bool is_new = !feskar_coverage_exists(path);
  std::error_code error;
  // A folder is usable when it is empty or has a database file, which is looked into further down.
  // One that holds only other things is refused. A missing folder is created, but not its parents.
  const bool is_free = fs::is_directory(folder, error)
                           ? fs::is_empty(folder, error) || fs::exists(database, error)
                           : fs::create_directory(folder, error);
  if (!is_free) return false;
  // A database without tables belongs to whoever holds its lock. A process that was killed while it
  // created a coverage leaves one, too.
  provisional_ = is_new;
  // The transaction from connect() holds no lock yet. It is exchanged for one that takes the write
  // lock at once, so two processes cannot both find the database empty below.
  if (!connect(path, true) || !execute_script(database_, "COMMIT; BEGIN IMMEDIATE")) {
    // Busy means that another process works on this file, and the destructor must then leave it
    // alone. After other failures a new file is deleted.
    provisional_ = is_new && sqlite3_errcode(database_) != SQLITE_BUSY;
    return false;
  }
  const auto tables = query(database_, "SELECT 1 FROM sqlite_master LIMIT 1");
  // Tables are there, so the coverage existed before or another process was quicker. Clearing
  // `provisional_` keeps the destructor from deleting it.
  if (!tables || !tables->empty()) {
    provisional_ = false;
    return false;
  }
  // Whatever is not kSingle becomes kDouble, so open() will find one of the two values that it
  // accepts.
  precision_ = precision == kSingle ? kSingle : kDouble;
  return execute_script(database_, kSchema) &&
         execute(database_, "INSERT INTO coverage (precision) VALUES (?)", {int64_t{precision_}});
}

// Ends the only transaction, and no new one is begun. run() refuses whatever comes later on this
// object, so all changes have to be made before.
bool Coverage::commit() {
  if (!forget_places(database_, "arcs") || !forget_places(database_, "labels") ||
      !execute(database_, "COMMIT"))
    return false;
  // From here on the files outlive the object. Until then a new coverage is deleted with it.
  provisional_ = false;
  return true;
}

bool Coverage::store_bounds(const KN_Mbr& box, double tolerance) {
  CoverageRow values{tolerance};
  add_box(values, *this, box);
  box_ = box;
  return execute(database_,
                 "UPDATE coverage SET tolerance = ?, xmin = ?, ymin = ?, xmax = ?, ymax = ?",
                 values);
}

bool Coverage::has_polygons() const {
  // A table without rows counts as well. The answer is no when the table or one of the two columns
  // is missing.
  return execute(database_, "SELECT polygon, arcs FROM polygons LIMIT 1");
}

bool Coverage::clear_topology() {
  // Asked before the loop, which may drop the polygons table before it comes to
  // polygon_attributes.
  const bool keeps_points = !has_polygons();
  // The engine's attribute tables are those that have a number among their items. Other programs
  // that delete a table leave its items, and the user may give its name to another.
  const auto tables =
      query(database_,
            "SELECT table_name, EXISTS "
            "(SELECT 1 FROM coverage_items AS item, pragma_table_info(listed.table_name) AS found "
            "WHERE item.table_name = listed.table_name AND item.name LIKE '%#' "
            "AND item.name = found.name COLLATE NOCASE) FROM gpkg_contents AS listed");
  // The list of tables is complete before the first one is changed, so no SELECT is running while
  // tables are dropped. The first failure ends the loop.
  return tables && std::ranges::all_of(*tables, [&](const CoverageRow& row) {
           Fields fields{row};
           const std::string name = fields.take<std::string>();
           const bool has_items = fields.take<int64_t>();
           const auto is = [&](auto... stems) { return (name.starts_with(stems) || ...); };
           const auto change = [&](const Layout& own, auto how) {
             const auto taken =
                 is_taken(database_, name, own.columns.front().first, own.columns.back().first);
             // A table that cannot be examined is a failure. One of the user's is passed over and
             // counts as done; how() runs on the engine's alone.
             return taken && (*taken || how());
           };
           const auto drop = [&] { return drop_table(database_, name); };
           if (is("polygons")) return change(layout_of(CoveragePolygon{}), drop);
           if (is("centroids")) return change(layout_of(CoverageCentroid{}), drop);
           if (is("region_links_")) return change(layout_of(CoverageRegionLink{}), drop);
           if (name == "labels")
             return change(layout_of(CoverageLabel{}), [&] {
               // Labels keep their place and id and lose only their polygon. A labels table
               // without that column has nothing to reset, which counts as done.
               return !execute(database_, "SELECT polygon FROM labels LIMIT 1") ||
                      execute(database_, "UPDATE labels SET polygon = 0");
             });
           // Only the rows go; the table and its items stay, with those the user added. In a
           // coverage without polygons, polygon_attributes keeps its rows too.
           const bool emptied =
               has_items && (is("arc_attributes", "node_attributes", "region_attributes_",
                                "route_attributes_", "section_attributes_") ||
                             (is("polygon_attributes") && !keeps_points));
           return !emptied || execute(database_, "DELETE FROM " + identifier(name));
         });
}

bool Coverage::clear_label_lists() {
  // Without a centroids table there is nothing to empty, and the answer is true.
  return !execute(database_, "SELECT polygon, labels FROM centroids LIMIT 1") ||
         execute(database_, "UPDATE centroids SET labels = '[]'");
}

// ---- A coverage that is built

NewCoverage::~NewCoverage() {
  // Negative after keep(), or when create() got no folder or no lock. Then there is nothing here
  // that this object may delete.
  if (folder_ < 0) return;
  // Deleted while the lock is still held, so that no other process starts to build in the folder
  // meanwhile.
  feskar_coverage_delete(path_);
  unlock();
}

bool NewCoverage::create(const std::string& path, int32_t precision) {
  path_ = path;
  mkdir(path.c_str(), S_IRWXU | S_IRWXG | S_IRWXO);  // unless it is there
  folder_ = ::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (folder_ < 0) {
    rmdir(path.c_str());  // unless there is something in it
    return false;
  }
  // Some file systems have no locks.
  if (flock(folder_, LOCK_EX | LOCK_NB) && errno == EWOULDBLOCK) {
    ::close(std::exchange(folder_, -1));
    return false;
  }
  // Has to wait for the lock, since the files could otherwise be those of a process still at work.
  // An older coverage at this path is lost here.
  delete_files(path);
  // The local object closes its connection on return, and what remains is a committed coverage
  // without features. If this fails, the folder is still locked and the destructor clears it.
  Coverage coverage;
  return coverage.create(path, precision) && coverage.commit();
}

void NewCoverage::keep() {
  // The database stays and the parentage files go. unlock() makes folder_ negative, which tells
  // the destructor to delete nothing.
  ParentageFile::remove_all(path_);
  unlock();
}

// Closing alone would leave the lock to a child process that was forked meanwhile.
void NewCoverage::unlock() {
  flock(folder_, LOCK_UN);
  ::close(std::exchange(folder_, -1));
}

// ---- Rows

void CoverageFinalize::operator()(sqlite3_stmt* statement) const {
  sqlite3_finalize(statement);
}

bool CoverageRows::make(const std::vector<Column>& columns, const char* geometry) {
  const std::string list = joined(
      columns, [](const Column& column) { return identifier(column.name) + " " + column.type; });
  const CoverageValue system = geometry ? int64_t{kPlainCoordinates} : CoverageValue();
  // An optional without a value is not equal to false. A table that cannot be examined therefore
  // stops here just like one of the user's, before drop_table() could remove it.
  return is_taken(database(), name_, columns.front().name, columns.back().name) == false &&
         drop_table(database(), name_) &&
         execute(database(), "CREATE TABLE " + identifier(name_) + " (" + list + ")") &&
         execute(database(),
                 "INSERT INTO gpkg_contents (table_name, identifier, data_type, srs_id) "
                 "VALUES (?1, ?1, ?2, ?3)",
                 {name_, geometry ? "features" : "attributes", system}) &&
         (!geometry ||
          execute(database(), "INSERT INTO gpkg_geometry_columns VALUES (?, 'geom', ?, ?, 0, 0)",
                  {name_, geometry, system}));
}

bool CoverageRows::prepare(const std::vector<Column>& columns) {
  // The key is found by its place, since in attribute tables other items may stand in front of it.
  // REPLACE puts a row in the place of one with the same number. The statements name each column,
  // so a table that gets a new one has to be prepared again.
  const std::string table = identifier(name_), key = identifier(columns[key_].name);
  const std::string names = joined(columns, [](const Column& one) { return identifier(one.name); });
  const std::string places = joined(columns, [](const Column&) { return "?"; });
  const std::string select = "SELECT " + names + " FROM " + table;
  put_ = compile(database(), "REPLACE INTO " + table + " (" + names + ") VALUES (" + places + ")");
  scan_ = compile(database(), select + " ORDER BY " + key);
  get_ = compile(database(), select + " WHERE " + key + " = ?");
  return is_open();
}

bool CoverageRows::get(int32_t number, CoverageRow& row) {
  const CoverageValue key = int64_t{number};
  // run() succeeds without a row too, so this tells whether the number was there. A missing number
  // and a failure both end as false.
  bool found = false;
  return run(get_.get(), {&key, 1}, row, [&] { return found = true; }) && found;
}

bool CoverageRows::put(const CoverageRow& row) {
  CoverageRow none;
  return run(put_.get(), row, none, [] { return true; });
}

// ---- Feature files

template <class Record>
std::vector<CoverageRows::Column> CoverageFile<Record>::attach(Coverage& coverage,
                                                               const std::string& subclass) {
  const Layout layout = layout_of(Record{});
  // Kept as a pointer, so the coverage has to outlive the file.
  coverage_ = &coverage;
  name_ = table_name(layout.table, subclass);
  std::vector<Column> columns;
  for (const auto& [name, type] : layout.columns) columns.push_back({name, type});
  return columns;
}

template <class Record>
bool CoverageFile<Record>::open(Coverage& coverage, const std::string& subclass) {
  // Creates nothing. Where the table or one of its columns is missing, compile() gives null and
  // the file does not count as open.
  return prepare(attach(coverage, subclass));
}

template <class Record>
bool CoverageFile<Record>::create(Coverage& coverage, const std::string& subclass) {
  const std::vector<Column> columns = attach(coverage, subclass);
  return make(columns, layout_of(Record{}).geometry) && prepare(columns);
}

template <class Record>
bool CoverageFile<Record>::read(int32_t number, Record& record) {
  return get(number, row_) && decode_row(row_, number, record);
}

template <class Record>
bool CoverageFile<Record>::write(int32_t number, const Record& record) {
  // read(), write() and each() share this row. The number goes in first, because decode_row()
  // takes it first.
  row_.clear();
  row_.emplace_back(int64_t{number});
  encode(*coverage_, record, row_);
  return put(row_);
}

template <class Record>
bool CoverageFile<Record>::each(const std::function<void(int32_t, const Record&)>& visit) {
  // Each row is decoded into this record before the visit. A visit that reads or writes through
  // the same file refills row_ but leaves the record as it is. One bad row ends the walk with
  // false.
  Record record;
  return run(scan_.get(), {}, row_, [&] {
    int32_t number;
    if (!decode_row(row_, number, record)) return false;
    visit(number, record);
    return true;
  });
}

// The bodies of the template are in this file alone, so every type of record that others use has
// to be instantiated here.
template class CoverageFile<CoverageArc>;
template class CoverageFile<CoveragePolygon>;
template class CoverageFile<CoverageLabel>;
template class CoverageFile<CoverageCentroid>;
template class CoverageFile<CoverageRegionLink>;

// ---- Attribute tables

CoverageTable::Outcome CoverageTable::open(Coverage& coverage, CoverageTableKind kind,
                                           const std::string& subclass) {
  const auto [table, leading] = table_layout(kind);
  coverage_ = &coverage;
  name_ = table_name(table, subclass);
  // The number stands behind the leading items. With AREA and PERIMETER in front its place is 2,
  // counted from 0; a route table has none in front, and its place is 0.
  key_ = leading.size();
  if (!read_items()) return Outcome::failed;
  // No items means that the table is not there yet, or is not listed. It is then made with the
  // standard items; otherwise the items are taken as they were read.
  if (items_.empty()) {
    items_ = leading;
    std::string stem =
        tullan_upper_case(subclass.empty() ? tullan_last_component(coverage.path()) : subclass);
    // The name may collide with a leading item. In a coverage called "arc" the node table already
    // has ARC#, so its number becomes ARC_# and its id ARC_-ID.
    if (has_item(stem + "#")) stem += '_';
    constexpr int32_t kIdOutputWidth = 19;
    items_.push_back({stem + "#"});
    items_.push_back({stem + "-ID", CoverageItem::integer, sizeof(int64_t), kIdOutputWidth});
    if (!make(columns(), nullptr)) return Outcome::failed;
    // Comes after make(), whose drop_table() removes all items listed under this name.
    for (std::size_t place = 0; place < items_.size(); ++place)
      if (!list_item(place)) return Outcome::failed;
  }
  // The count is tested first, because first(key_) needs at least that many items. The leading
  // names have to match in order and in case, as write() fills them by place.
  const bool complete =
      items_.size() > id_item() && std::ranges::equal(leading, std::span(items_).first(key_), {},
                                                      &CoverageItem::name, &CoverageItem::name);
  if (!complete) return Outcome::lacks_item;
  return prepare(columns()) ? Outcome::done : Outcome::failed;
}

CoverageTable::Outcome CoverageTable::add_item(const CoverageItem& item) {
  if (has_item(item.name)) return Outcome::name_taken;
  items_.push_back(item);
  // Rows that exist are blank in the new column. The statements are prepared again because they
  // list the columns by name.
  const bool added = execute(database(), "ALTER TABLE " + identifier(name_) + " ADD COLUMN " +
                                             identifier(item.name) + " " + column_type(item)) &&
                     list_item(items_.size() - 1) && prepare(columns());
  return added ? Outcome::done : Outcome::failed;
}

bool CoverageTable::clear() {
  return execute(database(), "DELETE FROM " + identifier(name_));
}

CoverageRow CoverageTable::blank_row(int32_t number) const {
  CoverageRow row(items_.size());
  row[key_] = int64_t{number};
  return row;
}

bool CoverageTable::write(int32_t number, int64_t id,
                          std::initializer_list<CoverageValue> leading) {
  // The row replaces the stored one as a whole, so items behind the id become blank. `leading` may
  // have at most key_ values, or it would run into the number: for a polygon the area is 0, the
  // perimeter 1, the number 2 and the id 3.
  CoverageRow row = blank_row(number);
  std::ranges::copy(leading, row.begin());
  row[id_item()] = id;
  return put(row);
}

std::vector<CoverageRows::Column> CoverageTable::columns() const {
  std::vector<Column> columns;
  // The count of columns so far is the place of the item at hand, and at key_ the number gets the
  // key's type instead of its own.
  for (const CoverageItem& item : items_)
    columns.push_back({item.name, columns.size() == key_ ? kKey : column_type(item)});
  return columns;
}

// Compares without case, because SQLite does so for column names and would refuse "Area" beside
// "AREA".
bool CoverageTable::has_item(const std::string& name) const {
  return std::ranges::any_of(items_, [&](const CoverageItem& item) {
    return sqlite3_stricmp(item.name.c_str(), name.c_str()) == 0;
  });
}

bool CoverageTable::read_items() {
  // Other programs that delete a table leave its items.
  const auto rows = query(database(),
                          "SELECT name, type, width, output_width, decimals FROM coverage_items "
                          "WHERE table_name = ? AND EXISTS "
                          "(SELECT 1 FROM pragma_table_info(table_name)) ORDER BY place",
                          {name_});
  // Emptied even if the query failed, so no items of an earlier table remain. A blank in one of
  // the five fields makes the whole list unreadable.
  items_.clear();
  return rows && std::ranges::all_of(*rows, [&](const CoverageRow& row) {
           Fields fields{row};
           items_.push_back({fields.take<std::string>(), CoverageItem::Type{fields.number()},
                             fields.take<int64_t>(), fields.take<int64_t>(), fields.number()});
           return fields.ok;
         });
}

bool CoverageTable::list_item(std::size_t place) {
  const CoverageItem& item = items_[place];
  // Places in the list count from 1, those in items_ from 0.
  return execute(database(), "INSERT INTO coverage_items VALUES (?, ?, ?, ?, ?, ?, ?)",
                 {name_, static_cast<int64_t>(place) + 1, item.name, int64_t{item.type}, item.width,
                  item.output_width, int64_t{item.decimals}});
}

// ---- Parentage

ParentageFile::~ParentageFile() {
  // A draft that was not put in place is removed, so an older file under the final name stays as
  // it was.
  if (!draft_.empty()) unlink(draft_.c_str());
}

bool ParentageFile::create(const std::string& coverage, CoverageParentage kind) {
  path_ = parentage_path(coverage, kind);
  draft_ = path_ + kDraft;
  unlink(draft_.c_str());  // a link is not written through
  // The mode fails if the name exists, which is why the old draft is removed first. The plus sign
  // lets take() read back what was written.
  file_.reset(std::fopen(draft_.c_str(), "w+bxe"));
  return is_open();
}

bool ParentageFile::write(std::initializer_list<int32_t> words) {
  return std::fwrite(words.begin(), sizeof(int32_t), words.size(), file_.get()) == words.size();
}

bool ParentageFile::close() {
  // Closing writes out what is still buffered, so a full disk may show only here. It has to come
  // before put_in_place(), or an incomplete file could get the final name.
  return !file_ || std::fclose(file_.release()) == 0;
}

bool ParentageFile::put_in_place() {
  // rename() replaces an old file in one step, so a reader finds either the old or the new one.
  // draft_ is emptied first and leaves the destructor nothing to remove.
  return draft_.empty() || std::rename(std::exchange(draft_, {}).c_str(), path_.c_str()) == 0;
}

std::optional<std::vector<ParentageRecord>> ParentageFile::take() {
  // The position behind the last write is the number of bytes to read. The seek in read_records()
  // is also what allows reading after writing; the one below turns back to writing, from the start
  // again.
  auto records = read_records(file_.get(), std::ftell(file_.get()));
  if (std::fseek(file_.get(), 0, SEEK_SET)) return {};
  return records;
}

std::optional<std::vector<ParentageRecord>> ParentageFile::read(const std::string& coverage,
                                                                CoverageParentage kind) {
  const std::unique_ptr<FILE, Close> file(
      std::fopen(parentage_path(coverage, kind).c_str(), "rbe"));
  // A missing file and one that cannot be read both give nothing, while an empty file gives an
  // empty list.
  if (!file || std::fseek(file.get(), 0, SEEK_END)) return {};
  return read_records(file.get(), std::ftell(file.get()));
}

void ParentageFile::remove_all(const std::string& coverage) {
  // Takes the final names alone; a draft is left to its ParentageFile.
  for (const char* name : kParentage) remove_file({coverage, name});
}
