/*
 * Turns the attributes of host features into items and rows of coverage tables.
 * KN_Coverage_Define_Items derives the items of a class's table from a feature, and
 * KN_Coverage_Set_Attributes fills the rows for one role at a time. For the latter, kRoles names a
 * function that pairs rows with source features; each source is loaded through the writer and its
 * first attribute row goes to KN_Coverage_Set_Id_Items. Values meet their items by position behind
 * the identifier item, not by name, so both sides must see a class's attributes in the same order
 * and skip the same ones.
 */
#include "operations/coverage_attributes.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <span>
#include <string>
#include <utility>

#include "exchange/coverage/sink.h"
#include "host/graph.h"
#include "request/reference_loader.h"
#include "runtime/ref_table.h"

namespace {

using Role = KN_CoverageRole;
using Outcome = CoverageTable::Outcome;

Outcome open_table(CoverageTable& table, const KN_CoverageTarget& target, const KN_ClassName& cls) {
  using enum CoverageTableKind;
  const Role role = KN_Coverage_Role(cls);
  // Region and route tables are opened by the name of the class. The other kinds are opened by
  // kind alone, so all classes of such a role share one table.
  if (role == Role::regions || role == Role::routes)
    return table.open(target.coverage, role == Role::regions ? region : route,
                      KN_Coverage_Class_Name(cls));
  // In a coverage of points the attributes go to the polygon table, whichever of the remaining
  // roles the class has.
  const bool of_polygons = role == Role::polygons || target.of_points;
  return table.open(target.coverage, of_polygons ? polygon : role == Role::arcs ? arc : node);
}

// ---- Items

struct ItemType {
  KN_ATTRIBUTE_TYPE attribute;
  CoverageItem::Type type;
  int32_t width, output_width, decimals;
};

// Looked up by attribute type; a type that is not listed defines no item. The output width is only
// a minimum: KN_Coverage_Define_Items raises it to the attribute's own width where that is larger.
constexpr ItemType kItemTypes[] = {
    {KN_ATTRIBUTE_INT16, CoverageItem::integer, 2, 5, -1},
    {KN_ATTRIBUTE_INT32, CoverageItem::integer, 4, 10, -1},
    {KN_ATTRIBUTE_FLOAT, CoverageItem::floating, 4, 12, 3},
    {KN_ATTRIBUTE_DOUBLE, CoverageItem::floating, 8, 16, 3},
    {KN_ATTRIBUTE_TEXT, CoverageItem::character, 0, 0, -1},  // as wide as the attribute
    {KN_ATTRIBUTE_TIME, CoverageItem::date, 8, 10, -1},
    {KN_ATTRIBUTE_INT64, CoverageItem::integer, 8, 19, -1},
};

std::span<KN_Attribute* const> first_row(const KN_Feature& feature) {
  const KN_AttributeRow* row = feature.rows ? feature.rows[0] : nullptr;
  if (!row || !row->attributes) return {};
  // A null entry ends the row even if the row's count is higher. The comparison is by value, so a
  // negative count gives an empty span instead of turning into a huge unsigned number.
  std::size_t count = 0;
  while (std::cmp_less(count, row->count) && row->attributes[count]) ++count;
  return {row->attributes, count};
}

std::string name_of(const KN_Attribute& attribute) {
  return attribute.name ? attribute.name : "";
}

// Type and name must both fit: a text attribute called "$ID" is an ordinary one and gets an item.
// The integer types also ensure that value_of yields an int64_t for an identifier.
bool is_id(const KN_Attribute& attribute) {
  return (attribute.type == KN_ATTRIBUTE_INT32 || attribute.type == KN_ATTRIBUTE_INT64) &&
         name_of(attribute) == "$ID";
}

// Null for an attribute that defines no item.
const ItemType* item_type(const KN_Attribute& attribute) {
  const ItemType* found = std::ranges::find(kItemTypes, attribute.type, &ItemType::attribute);
  // The identifier already has its place in the table, the one id_item() tells, so it must not
  // define a second item.
  return found == std::end(kItemTypes) || is_id(attribute) ? nullptr : found;
}

// Not inside a character of several bytes.
std::string cut(const std::string& name, std::size_t length) {
  // A byte of the form 10xxxxxx continues a character, so the cut moves left until the first byte
  // dropped starts one. The bytes 61 C3 A9 cut to length 2 would split the last character; A9 & C0
  // is 80, so the length becomes 1 and only 61 stays.
  constexpr unsigned char kLeadBits = 0xC0, kContinues = 0x80;
  while (length > 0 && length < name.size() && (name[length] & kLeadBits) == kContinues) --length;
  return name.substr(0, length);
}

// Tries up to eleven names: the item's own, the one with the class's name in front, and that one
// with _1 to _9 behind. For class PARCELS and item OWNERNAME these are OWNERNAME,
// PARCELS_OWNERNAME cut to PARCELS_OWNERNAM, then PARCELS_OWNERN_1 and so on.
void add_item(CoverageTable& table, CoverageItem item, const std::string& class_name) {
  constexpr std::size_t kLongestNewName = 16;
  constexpr int32_t kRenamings = 10;
  const std::string longer = tullan_upper_case(class_name) + "_" + item.name;
  for (int32_t renamings = 0;; ++renamings) {
    const Outcome outcome = table.add_item(item);
    if (outcome == Outcome::done) return;
    // Another name helps only against a name that is taken; any other failure ends the attempt at
    // once.
    if (outcome != Outcome::name_taken) throw KN_STATUS_ITEM_ADD;
    if (renamings == kRenamings) throw KN_STATUS_ITEM_NAME;
    const std::string digit = renamings ? std::string("_").append(std::to_string(renamings)) : "";
    // Always built from the full name, not from the last attempt, so suffixes do not pile up. Room
    // for the suffix is taken off before the cut, which keeps the result within 16 bytes.
    item.name = cut(longer, kLongestNewName - digit.size()) + digit;
  }
}

// ---- Values

// A time without a day is none.
CoverageValue date_of(const KN_Time* time) {
  // The date becomes one number with the digits YYYYMMDD. Years count from 1900 and months from 0:
  // year 99, month 11, day 31 gives 1999, then 199912, then 19991231.
  constexpr int64_t kFirstYear = 1900, kPlace = 100;
  if (!time || time->day == 0) return {};
  return ((kFirstYear + time->year) * kPlace + time->month + 1) * kPlace + time->day;
}

// Integers of all widths become int64_t and both floating types double, so a reader of the value
// has to tell apart few alternatives. A null text becomes an empty string.
CoverageValue value_of(const KN_Attribute& attribute) {
  const KN_AttributeValue& value = attribute.value;
  switch (attribute.type) {
    case KN_ATTRIBUTE_INT16:
      return int64_t{value.int16};
    case KN_ATTRIBUTE_INT32:
      return int64_t{value.int32};
    case KN_ATTRIBUTE_INT64:
      return value.int64;
    case KN_ATTRIBUTE_FLOAT:
      return double{value.float32};
    case KN_ATTRIBUTE_DOUBLE:
      return value.float64;
    case KN_ATTRIBUTE_TIME:
      return date_of(value.time);
    default:
      return std::string(value.text ? value.text : "");
  }
}

// Answers the identifier, where the attributes bring one.
std::optional<int64_t> KN_Coverage_Set_Id_Items(CoverageTable& table, int32_t number,
                                                std::span<KN_Attribute* const> attributes) {
  // Without attributes the row is neither read nor written.
  if (attributes.empty()) return {};
  CoverageRow row;
  // A row that is there already is read first, so items that these attributes do not cover keep
  // their values.
  if (!table.read(number, row)) row = table.blank_row(number);
  std::size_t item = table.id_item();
  std::optional<int64_t> id;
  // Only the first attribute can set the identifier. A "$ID" further back is passed over in the
  // loop below, since item_type answers null for it.
  if (is_id(*attributes.front())) id = std::get<int64_t>(row[item] = value_of(*attributes.front()));
  for (const KN_Attribute* attribute : attributes) {
    const ItemType* type = item_type(*attribute);
    if (!type) continue;
    // The index moves on only for attributes that define an item, just as KN_Coverage_Define_Items
    // added them. With the identifier item at 1, the first such attribute goes to item 2.
    if (++item == row.size()) throw KN_STATUS_NO_ITEM;
    const bool takes_text = table.items()[item].type == CoverageItem::character;
    // The one check that value and item belong together: text needs a character item, and
    // everything else must not meet one.
    if (takes_text != (type->type == CoverageItem::character)) throw KN_STATUS_ITEM_VALUE;
    row[item] = value_of(*attribute);
  }
  if (!table.write(row)) throw KN_STATUS_ROW_WRITE;
  return id;
}

// ---- Which row takes the attributes of which feature

struct Pairing {
  int32_t row;  // 0: the next one of its class's table
  int32_t source;
};
using Pairings = std::vector<Pairing>;

struct Step {
  const KN_CoverageTarget& target;
  KN_ResultWriter& writer;
  // Initialized from `writer`, so it has to stay declared after it.
  KN_ClassImage& image = *writer.images[0];

  std::vector<ParentageRecord> parentage(CoverageParentage kind, KN_STATUS failure) const {
    auto records = ParentageFile::read(target.coverage.path(), kind);
    if (!records) throw failure;
    return std::move(*records);
  }
  // The source is a record number within the image's features of that kind, not a host identifier.
  const KN_ClassName& class_of(KN_FTYPE kind, int32_t source) const {
    const KN_IdEntry* entry = KN_IdMap_Find_Record(image.kind(kind).ids, source);
    if (!entry) throw KN_STATUS_NO_SUCH_FEATURE;
    return *KN_Graph_Class_Entry(*image.graph, entry->class_number);
  }
};

// Regions were numbered in the order of the parentage.
Pairings pair_regions(const Step& step) {
  Pairings pairs;
  for (const auto& [layer, region, polygon] :
       step.parentage(CoverageParentage::polygons, KN_STATUS_POLYGON_REFS_OPEN)) {
    const int32_t area = region - 1;  // the outside comes first
    // A region has one record for each of its polygons. Comparing with the last pair is enough
    // because the records of a region follow each other: regions 2, 2, 3 give the areas 1 and 2.
    if (pairs.empty() || pairs.back().source != area) pairs.push_back({0, area});
  }
  return pairs;
}

Pairings pair_polygons(const Step& step) {
  KN_OverlayRequest& request = *step.writer.request;
  KN_Request_Load_Coverage_Polygon_Refs(
      request, *step.image.graph, step.image,
      step.parentage(CoverageParentage::polygons, KN_STATUS_POLYGON_REFS_OPEN));
  Pairings pairs;
  for (auto* ref = request.polygon_refs->first(); ref; ref = KN_RefTable::after(ref))
    pairs.push_back({ref->of_coverage_polygon().polygon, ref->of_coverage_polygon().area});
  // The references serve only this walk, so they are freed before the attributes are loaded.
  request.polygon_refs.reset();
  return pairs;
}

Pairings pair_routes(const Step& step) {
  Pairings pairs;
  // Lines that are no routes are listed too; KN_Coverage_Set_Attributes drops them by their role
  // before it counts a row.
  for (int32_t line = 1; line <= step.image.kind(KN_FTYPE_LINE).ids.count(); ++line)
    pairs.push_back({0, line});
  return pairs;
}

Pairings pair_arcs(const Step& step) {
  Pairings pairs;
  for (const auto& [arc, layer, line] :
       step.parentage(CoverageParentage::lines, KN_STATUS_ARC_REFS_OPEN)) {
    // Must come before the test for a repeated arc. Otherwise a route that lies on the arc could
    // take the arc's only pair, and the line that has the attributes would be passed over.
    if (KN_Coverage_Role(step.class_of(KN_FTYPE_LINE, std::abs(line))) != Role::arcs) continue;
    // The first fitting line of an arc wins. The records (5, -3), (5, 7), with both lines of the
    // arc role, give the single pair {5, 3}.
    if (pairs.empty() || pairs.back().row != arc) pairs.push_back({arc, std::abs(line)});
  }
  return pairs;
}

Pairings pair_nodes(const Step& step) {
  KN_OverlayRequest& request = *step.writer.request;
  const int32_t point_layer = request.control.LayerCount;
  KN_Request_Load_Coverage_Node_Refs(
      request, point_layer, step.parentage(CoverageParentage::nodes, KN_STATUS_NODE_REFS_OPEN));
  Pairings pairs;
  for (auto* ref = request.node_refs->first(); ref; ref = KN_RefTable::after(ref))
    pairs.push_back({ref->by_source().element, ref->by_source().source});
  request.node_refs.reset();
  return pairs;
}

struct RoleRow {
  Role role;
  KN_FTYPE kind;
  Pairings (*pair)(const Step& step);
  KN_STATUS no_table;
};

// There is no entry for labels, and KN_Coverage_Set_Attributes uses the entry it finds without a
// test, so it may be called only with the roles listed here.
constexpr RoleRow kRoles[] = {
    {Role::regions, KN_FTYPE_AREA, pair_regions, KN_STATUS_CLASS_TABLE},
    {Role::polygons, KN_FTYPE_AREA, pair_polygons, KN_STATUS_POLYGON_TABLE},
    {Role::routes, KN_FTYPE_LINE, pair_routes, KN_STATUS_CLASS_TABLE},
    {Role::arcs, KN_FTYPE_LINE, pair_arcs, KN_STATUS_ARC_TABLE},
    {Role::nodes, KN_FTYPE_POINT, pair_nodes, KN_STATUS_NODE_TABLE},
};

// Arcs and points have their identifier in their feature file too.
template <class Record>
void set_user_id(CoverageFile<Record>& file, Coverage& coverage, int32_t number, int64_t id) {
  Record record;
  // Opened on first use, so a coverage whose sources bring no identifier never has this file
  // opened here.
  if (!(file.is_open() || file.open(coverage)) || !file.read(number, record))
    throw KN_STATUS_ROW_WRITE;
  record.user_id = id;
  if (!file.write(number, record)) throw KN_STATUS_ROW_WRITE;
}

}  // namespace

void KN_Coverage_Define_Items(const KN_CoverageTarget& target, const KN_ClassName& cls,
                              const KN_Feature& feature) {
  CoverageTable table;
  if (open_table(table, target, cls) != Outcome::done) throw KN_STATUS_CLASS_TABLE;
  for (const KN_Attribute* attribute : first_row(feature)) {
    const ItemType* type = item_type(*attribute);
    if (!type) continue;
    const std::string name = name_of(*attribute);
    // The name is tested as the host has it, before add_item may put the class's name in front.
    if (!tullan_name_ok(name, CoverageName::item)) throw KN_STATUS_ITEM_NAME;
    add_item(table,
             {.name = tullan_upper_case(name),
              .type = type->type,
              .width = type->width ? type->width : attribute->width,
              .output_width = std::max<int64_t>(type->output_width, attribute->width),
              .decimals = type->decimals},
             KN_Coverage_Class_Name(cls));
  }
}

void KN_Coverage_Set_Attributes(const KN_CoverageTarget& target, KN_ResultWriter& writer,
                                KN_CoverageRole role) {
  const RoleRow& row = *std::ranges::find(kRoles, role, &RoleRow::role);
  const Step step{target, writer};
  CoverageTable table;
  CoverageFile<CoverageArc> arcs;
  CoverageFile<CoverageLabel> labels;
  const KN_ClassName* open = nullptr;
  int32_t number = 0;
  for (const Pairing& pair : row.pair(step)) {
    const KN_ClassName& cls = step.class_of(row.kind, pair.source);
    if (KN_Coverage_Role(cls) != role) continue;
    // Classes are compared by address. A new class opens its table and starts the count again, so
    // where rows are simply numbered on, the sources of a class must come one after another.
    if (std::exchange(open, &cls) != &cls) {
      if (open_table(table, target, cls) != Outcome::done) throw row.no_table;
      number = 0;
    }
    // Regions and routes take the next row; the other roles bring their row number with them.
    number = pair.row ? pair.row : number + 1;
    KN_ResultWriter_Poll(writer);
    KN_ResultWriter_Load_Attributes(writer, step.image, row.kind, pair.source);
    const auto id = KN_Coverage_Set_Id_Items(table, number, first_row(writer.feature));
    // Comes after the row is written, because the span from first_row points into this feature.
    KN_ResultWriter_Release_Feature(writer);
    if (id && role == Role::arcs) set_user_id(arcs, target.coverage, number, *id);
    if (id && target.of_points) set_user_id(labels, target.coverage, number, *id);
  }
}
