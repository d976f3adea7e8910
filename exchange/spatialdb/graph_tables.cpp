/*
 * Rows of the two graph tables are created, looked up, added and brought up to date here. Each row
 * type has one list of column names with pointers to its members, and the same list serves to
 * create the table, to fetch into the row and to write from it. A graph's row is first put, which
 * also loads what is stored; then its extent is widened, its units are derived from that extent,
 * and the update stores the result.
 */
#include "exchange/spatialdb/graph_tables.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "ovproc/base/coords.h"

namespace {

constexpr const char* kGraphs = "Graphs";
constexpr const char* kGraphClasses = "Graph_Classes";
// Counts fields from the front of the list, so these two must stay first in fields_of.
constexpr std::size_t kGraphKey = 2;  // dataset and graph

// Whoever looks for a row of either table, and adds it where it is missing, does so alone. The lock
// is one that everybody may take who writes layers, since they update "Graphs".
constexpr const char* kLock = kGraphs;

// The fields point into the row, which must live as long as they are used; a fetch overwrites its
// members.
auto fields_of(KN_GraphsRow& row) {
  return std::to_array<DatabaseField>({
      {"DatasetName", &row.dataset},
      {"GraphName", &row.graph},
      {"XMin", &row.xmin},
      {"YMin", &row.ymin},
      {"XMax", &row.xmax},
      {"YMax", &row.ymax},
      {"Fuzzy", &row.fuzzy},
      {"Dangle", &row.dangle},
      {"MaxNodeID", &row.max_node},
      {"CoordSysID", &row.coordinate_system},
      {"Description", &row.description},
      {"FalseM", &row.false_m},
      {"MUnits", &row.m_units},
      {"FalseX", &row.false_x},
      {"FalseY", &row.false_y},
      {"FalseZ", &row.false_z},
      {"XYUnits", &row.xy_units},
      {"ZUnits", &row.z_units},
  });
}

auto fields_of(KN_GraphClassesRow& row) {
  return std::to_array<DatabaseField>({{"DatasetName", &row.dataset},
                                       {"GraphName", &row.graph},
                                       {"FeatureType", &row.feature_type},
                                       {"ClassName", &row.name}});
}

// The digits that are left to a range: of the 15 of a double, and at most the 9 of 32 bits.
double digits_of(double low, double high) {
  // From 99999990 to 100000000 the width has the logarithm 1 and the farthest value 8, so 1 - 8 +
  // 15 = 8 digits are left. Near zero the result would be 15 and is held to 9.
  constexpr double kDoubleDigits = 15, kMostDigits = 9;
  const double reach = std::max(std::fabs(low), std::fabs(high));
  return std::min(ov_whole_log10(high - low) - ov_whole_log10(reach) + kDoubleDigits, kMostDigits);
}

void derive_units(KN_GraphsRow& row) {
  const double width = row.xmax - row.xmin, height = row.ymax - row.ymin;
  // Written as a negation so that a NaN is refused along with zero and negative widths.
  if (!(width > 0)) throw OV_EXTENT_X_EMPTY;
  if (!(height > 0)) throw OV_EXTENT_Y_EMPTY;
  // The axis with fewer digits decides for both, as they share one unit.
  const double digits = std::min(digits_of(row.xmin, row.xmax), digits_of(row.ymin, row.ymax));
  // With 8 digits and a larger side of 10 this is 10 to the power 8 - 1 - 1, or 1000000.
  row.xy_units = std::pow(10.0, digits - ov_whole_log10(std::max(width, height)) - 1);
  row.false_x = row.xmin - 1;
  row.false_y = row.ymin - 1;
}

}  // namespace

void KN_SpatialDb_Create_Graph_Tables(SpatialDatabase& database) {
  KN_GraphsRow graph;
  database.create_table(kGraphs, fields_of(graph), "Graphs Table for Glenvor Test Data");
  KN_GraphClassesRow graph_class;
  database.create_table(kGraphClasses, fields_of(graph_class),
                        "Graph_Classes Table for Glenvor Test Data");
}

KN_GraphsRow KN_SpatialDb_Init_Graph_Row(const OvParamBlock& params) {
  return {.dataset = params.request.Dataset, .graph = params.output_root, .fuzzy = params.xy_used};
}

void KN_SpatialDb_Put_Graph_Row(SpatialDatabase& database, KN_GraphsRow& row) {
  // Saved because a fetch replaces the row's own value. With 0.5 asked for and 0.2 stored, the row
  // goes on with 0.5, which reaches the table only with the next update.
  const double fuzzy = row.fuzzy;
  database.start_transaction();
  database.lock_table(kLock);
  if (database.fetch(kGraphs, fields_of(row), kGraphKey)) {
    row.fuzzy = std::max({fuzzy, row.fuzzy, 0.0});
  } else {
    database.insert(kGraphs, fields_of(row));
  }
  database.commit_transaction();
}

void KN_SpatialDb_Update_Graph_Row(SpatialDatabase& database, KN_GraphsRow& row) {
  database.update(kGraphs, fields_of(row), kGraphKey);
}

void KN_SpatialDb_Extend_Graph_Extent(const OvWorkArea& work, KN_GraphsRow& row) {
  // Without features the row keeps the extent that it came with.
  if (work.params->no_features) return;
  const OvCoordConversion& c = work.frame.mapping;
  const OvBox& extent = work.params->extent;
  // The extent only grows: a stored range of 0 to 100 and a new one of 50 to 150 give 0 to 150.
  row.xmin = std::min(row.xmin, ov_coord_x_from_grid(c, extent.xmin));
  row.ymin = std::min(row.ymin, ov_coord_y_from_grid(c, extent.ymin));
  row.xmax = std::max(row.xmax, ov_coord_x_from_grid(c, extent.xmax));
  row.ymax = std::max(row.ymax, ov_coord_y_from_grid(c, extent.ymax));
}

void KN_SpatialDb_Compute_Units(KN_GraphsRow& row) {
  OvAttempts deriving;
  deriving.take([&] { derive_units(row); });
  // A square from 0 to 10000000000 has 9 digits, and 9 - 10 - 1 gives 0.01, which is refused; a
  // side of 100000000 still gives 1. If derive_units throws, the unit is still the one that the
  // row came with.
  if (row.xy_units < 1) throw OV_DATABASE_UNITS;
  deriving.conclude();
  row.coordinate_system = 0;
  row.description.assign(1, ' ');
  row.false_m = row.m_units = 0;
}

void KN_SpatialDb_Put_Graph_Class_Row(SpatialDatabase& database, KN_GraphClassesRow row) {
  const auto fields = fields_of(row);
  // All fields but the dataset form the key, so a row with the same graph, type and name counts as
  // present under whichever dataset it stands. A fetch that finds one changes just this function's
  // copy of the row.
  const DatabaseFields without_dataset = std::span(fields).subspan(1);
  database.lock_table(kLock);
  if (!database.fetch(kGraphClasses, without_dataset, without_dataset.size()))
    database.insert(kGraphClasses, fields);
}
