#include "exchange/text/text_sources.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <fstream>
#include <span>
#include <string>
#include <string_view>

#include "exchange/outline_check.h"
#include "exchange/segment.h"
#include "ovproc/base/coords.h"

namespace {

constexpr int64_t kMostNumber = 0xFFFFFFF;
constexpr int32_t kOutside = 1;  // the polygon around all others
constexpr std::string_view kBlanks = " \t\r\v\f";

using Row = std::array<int64_t, 6>;

struct Limit {
  int32_t column;
  int64_t most;  // magnitude
  OvprocStatEnum failure;
};

struct Table {
  int32_t columns;
  int32_t x_column;      // Y follows
  int32_t path_columns;  // the first so many name the line, chain or ring
  bool range_first;      // the point is checked before the limits
  std::span<const Limit> limits;
  // Gives a segment its sides, and to the outlines what it is part of.
  void (*set_sides)(OvFeatureRecord& record, const Row& from, const Row& to, OvFileSegment& segment,
                    KN_OutlineCheck& outlines);
};

// --- The three tables ---

OvFileSide layer_side(OvWorkArea& work, int64_t number) {
  if (number == 0) return {};
  const auto layer = static_cast<int32_t>(std::abs(number));
  return {.key = ov_make_key(work.pools, layer, 1), .mask = ov_layer_bit(layer)};
}

// References to regions number the features of all layers in a row, so each must be counted.
OvFileSide polygon_side(OvFeatureRecord& record, int64_t number) {
  if (number == kOutside && !record.work.params->layers[record.layer - 1].has_outside()) return {};
  const auto polygon = static_cast<int32_t>(std::abs(number));
  int32_t& features = record.work.params->layers[record.layer - 1].features;
  features = std::max(features, polygon);
  return {.key = ov_make_key(record.work.pools, record.layer, polygon),
          .mask = number == kOutside ? 0 : ov_layer_bit(record.layer)};
}

OvFileSide chain_side(OvFeatureRecord& record, int64_t polygon) {
  return polygon ? polygon_side(record, polygon) : OvFileSide{.mask = ov_layer_bit(record.layer)};
}

namespace segments {

enum Column { kLine, kX, kY, kLeft, kRight, kColumns };

constexpr Limit kLimits[] = {{kLeft, kMaxLayers, OV_TEXT_LAYER},
                             {kRight, kMaxLayers, OV_TEXT_LAYER}};

void set_sides(OvFeatureRecord& record, const Row&, const Row& to, OvFileSegment& segment,
               KN_OutlineCheck&) {
  segment.left = layer_side(record.work, to[kLeft]);
  segment.right = layer_side(record.work, to[kRight]);
}

constexpr Table kTable{kColumns, kX, kLine + 1, false, kLimits, set_sides};

}  // namespace segments

namespace chains {

enum Column { kChain, kLeft, kRight, kX, kY, kColumns };

constexpr Limit kLimits[] = {{kChain, kMostNumber, OV_TEXT_CHAIN},
                             {kLeft, kMostNumber, OV_TEXT_LEFT_POLYGON},
                             {kRight, kMostNumber, OV_TEXT_RIGHT_POLYGON}};

void set_sides(OvFeatureRecord& record, const Row& from, const Row&, OvFileSegment& segment,
               KN_OutlineCheck& outlines) {
  segment.left = chain_side(record, from[kLeft]);
  segment.right = chain_side(record, from[kRight]);
  outlines.add_between(std::abs(from[kLeft]), std::abs(from[kRight]), segment.from.at,
                       segment.to.at);
}

constexpr Table kTable{kColumns, kX, kChain + 1, true, kLimits, set_sides};

}  // namespace chains

namespace rings {

enum Column { kPolygon, kRing, kChain, kAdjacent, kX, kY, kColumns };

constexpr Limit kLimits[] = {{kPolygon, kMostNumber, OV_TEXT_POLYGON},
                             {kRing, kMostNumber, OV_TEXT_RING},
                             {kChain, kMostNumber, OV_TEXT_CHAIN},
                             {kAdjacent, kMostNumber, OV_TEXT_LEFT_POLYGON}};

// The adjacent polygon brings its own bit when its ring comes by, unless the store then keeps only
// what that ring says. Where there is no key for the outside, it brings its key too.
void set_sides(OvFeatureRecord& record, const Row& from, const Row&, OvFileSegment& segment,
               KN_OutlineCheck& outlines) {
  const OvWorkArea& work = record.work;
  if (work.params->layers[record.layer - 1].has_outside())
    segment.left = polygon_side(record, from[kAdjacent]);
  if (!work.store.rules.keep_masks) segment.left.mask = 0;
  segment.right = polygon_side(record, from[kPolygon]);
  outlines.add(std::abs(from[kPolygon]), segment.from.at, segment.to.at);
}

constexpr Table kTable{kColumns, kX, kRing + 1, true, kLimits, set_sides};

}  // namespace rings

// --- Reading one ---

bool take_number(std::string_view& line, int64_t& number) {
  line.remove_prefix(std::min(line.find_first_not_of(kBlanks), line.size()));
  std::string_view word = line.substr(0, line.find_first_of(kBlanks));
  line.remove_prefix(word.size());
  if (word.starts_with('+') && !word.starts_with("+-")) word.remove_prefix(1);
  const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), number);
  return error == std::errc() && end == word.data() + word.size();
}

OvPoint point_of(const Table& table, const Row& row) {
  return {row[table.x_column], row[table.x_column + 1]};
}

void check_limits(const Table& table, const Row& row) {
  for (const Limit& limit : table.limits)
    if (row[limit.column] > limit.most || row[limit.column] < -limit.most) throw limit.failure;
}

void parse_row(const OvWorkArea& work, const Table& table, std::string_view line, Row& row) {
  for (int64_t& number : std::span(row).first(table.columns))
    if (!take_number(line, number)) throw OV_TEXT_OPEN;
  const OvPoint at = point_of(table, row);
  if (table.range_first) ov_coord_check_range(work.frame, at);
  check_limits(table, row);
  if (!table.range_first) ov_coord_check_range(work.frame, at);
}

void join_rows(OvFeatureRecord& record, const Table& table, const Row& from, const Row& to,
               KN_OutlineCheck& outlines) {
  const OvPoint start = point_of(table, from), end = point_of(table, to);
  if (start == end || !std::equal(from.begin(), from.begin() + table.path_columns, to.begin()))
    return;
  OvFileSegment segment{.from = KN_Input_Vertex(record, start), .to = KN_Input_Vertex(record, end)};
  table.set_sides(record, from, to, segment, outlines);
  KN_Input_Add_Segment(record.work, segment);
}

void read_table(OvWorkArea& work, int32_t layer, const Table& table) {
  std::ifstream file(work.params->layers[layer].source);
  OvFeatureRecord record = KN_Input_File_Record(work, layer);
  std::optional<Row> last;
  KN_OutlineCheck outlines;
  for (std::string line; std::getline(file, line);) {
    if (line.find_first_not_of(kBlanks) == line.npos) continue;
    Row row{};
    parse_row(work, table, line, row);
    if (last) join_rows(record, table, *last, row, outlines);
    last = row;
  }
  const OvParamBlock& params = *work.params;
  const bool of_areas =
      params.layers[layer].type == OvKind::area && !params.code_is(OV_OP_POLYGONIZE);
  if (of_areas && !outlines.all_close(params.cluster_tolerance)) throw OV_TEXT_OPEN;
  if (!file.is_open() || file.bad()) throw OV_TEXT_OPEN;
}

}  // namespace

void KN_Input_Read_Text_Segments(OvWorkArea& work, int32_t layer) {
  read_table(work, layer, segments::kTable);
}

void KN_Input_Read_Table_CX(OvWorkArea& work, int32_t layer) {
  read_table(work, layer, chains::kTable);
}

void KN_Input_Read_Table_PX(OvWorkArea& work, int32_t layer) {
  read_table(work, layer, rings::kTable);
}
