#pragma once

// The two tables that tell what a spatial database holds. "Graphs" has a row for each dataset and
// graph, which grows with every run that writes to it; "Graph_Classes" has one for each layer.
// Whatever is given the database throws DatabaseError when that fails.

#include <string>

#include "ovproc/base/work_area.h"
#include "platform/spatial_database.h"

struct KN_GraphsRow {
  static constexpr double kFar = int64_t{1} << 36;  // the extent starts empty

  std::string dataset, graph;
  double xmin = kFar, ymin = kFar, xmax = -kFar, ymax = -kFar;
  double fuzzy = 0;  // the largest tolerance
  double dangle = -1;
  int32_t max_node = 0, coordinate_system = 0;
  std::string description = " ";
  double false_m = 0, m_units = 0, false_x = 0, false_y = 0, false_z = 0;
  double xy_units = 0, z_units = 0;
};

struct KN_GraphClassesRow {
  std::string dataset, graph;
  std::string feature_type;  // "region", "mxregion", "route", "arc" or "topo"
  std::string name;
};

void KN_SpatialDb_Create_Graph_Tables(SpatialDatabase& database);

// The row of a graph that nothing has been written to, named by the run's dataset and output root.
KN_GraphsRow KN_SpatialDb_Init_Graph_Row(const OvParamBlock& params);

// Inserts the row, or loads the one that is stored; the larger tolerance stays.
void KN_SpatialDb_Put_Graph_Row(SpatialDatabase& database, KN_GraphsRow& row);
void KN_SpatialDb_Update_Graph_Row(SpatialDatabase& database, KN_GraphsRow& row);

void KN_SpatialDb_Extend_Graph_Extent(const OvWorkArea& work, KN_GraphsRow& row);

// Derives the false origin and the units from the extent. Throws OV_DATABASE_UNITS where the units
// are below 1, else OV_EXTENT_X_EMPTY or OV_EXTENT_Y_EMPTY for an extent without width or height.
void KN_SpatialDb_Compute_Units(KN_GraphsRow& row);

// Inserts the row unless one of any dataset has its graph, feature type and name. Inside a
// transaction: others that look for a row wait until it ends.
void KN_SpatialDb_Put_Graph_Class_Row(SpatialDatabase& database, KN_GraphClassesRow row);
