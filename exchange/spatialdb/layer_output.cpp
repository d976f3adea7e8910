#include "exchange/spatialdb/layer_output.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <string>

#include "exchange/simple_rings.h"
#include "exchange/spatialdb/connection.h"
#include "runtime/log.h"

namespace {

constexpr int32_t kChainVertices = 499;

struct Family {
  const char* column;
  OvprocStatEnum open_failure, row_failure, close_failure;
};

const Family& family_of(DatabaseGeometry geometry) {
  static constexpr Family kFamilies[] = {
      {"Point", OV_POINT_LAYER_OPEN, OV_POINT_LAYER_ROW, OV_POINT_LAYER_CLOSE},
      {"Arc", OV_LINE_LAYER_OPEN, OV_LINE_LAYER_ROW, OV_LINE_LAYER_CLOSE},
      {"Polygon", OV_POLYGON_LAYER_OPEN, OV_POLYGON_LAYER_ROW, OV_POLYGON_LAYER_CLOSE},
  };
  return kFamilies[static_cast<int>(geometry)];
}

// What a feature type of the request makes of a kind of result.
struct LayerRule {
  OvKind result;
  int32_t output_type;
  const char* feature_type;  // in "Graph_Classes" and in the layer's name
  DatabaseGeometry geometry;
};

constexpr LayerRule kLayerRules[] = {
    {OvKind::area, KN_OUTPUT_REGION, "region", DatabaseGeometry::polygons},
    {OvKind::area, KN_OUTPUT_POLY, "mxregion", DatabaseGeometry::polygons},
    {OvKind::area, KN_OUTPUT_ARC, "arc", DatabaseGeometry::line},
    {OvKind::area, KN_OUTPUT_ROUTE, "route", DatabaseGeometry::line},
    {OvKind::line, KN_OUTPUT_ROUTE, "route", DatabaseGeometry::line},
    {OvKind::line, KN_OUTPUT_LINE, "route", DatabaseGeometry::line},
    {OvKind::point, KN_OUTPUT_POINT, "topo", DatabaseGeometry::point},
};

// Null where it makes no layer.
const LayerRule* rule_for(OvKind result, int32_t output_type) {
  for (const LayerRule& rule : kLayerRules)
    if (rule.result == result && rule.output_type == output_type) return &rule;
  return nullptr;
}

// Only areas look at the third.
std::span<const int32_t> output_types(const OvWorkArea& work) {
  const std::span<const int32_t> all = work.params->request.FeatureType;
  return work.database->kind == OvKind::area ? all : all.first(2);
}

void say_if_nodes(int32_t output_type) {
  if (output_type == KN_OUTPUT_NODE) KN_Log_Print(stdout, "  Not implemented\n");
}

// --- Opening and closing ---

std::string KN_SpatialDb_Make_Layer_Name(const KN_GraphClassesRow& row) {
  return row.dataset + '_' + row.graph + '_' + row.feature_type + '_' + row.name;
}

void KN_SpatialDb_Create_Layer(OvWorkArea& work, const LayerRule& rule, const char* name) {
  KN_SpatialDbState& state = *work.database;
  const Family& family = family_of(rule.geometry);
  const KN_GraphClassesRow row{state.graph.dataset, state.graph.graph, rule.feature_type, name};
  const std::string table = KN_SpatialDb_Make_Layer_Name(row);
  // Cut short, it could be the name of another layer, which would then be deleted.
  if (table.size() > kDatabaseNameBytes) {
    KN_SpatialDb_Abort(work);
    throw family.open_failure;
  }
  // Two feature types of lines have one name.
  std::erase_if(state.layers, [&](const auto& layer) { return layer.table == table; });
  auto& layer = state.layers.emplace_back(DatabaseLayer{table, family.column, rule.geometry}, row);
  KN_SpatialDb_Attempt(work, family.open_failure,
                       [&](SpatialDatabase& database) { database.create_layer(layer); });
}

void create_layers(OvWorkArea& work) {
  const OvKind kind = work.database->kind;
  const std::span<const int32_t> types = output_types(work);
  for (std::size_t k = 0; k < types.size(); ++k) {
    say_if_nodes(types[k]);
    if (const LayerRule* rule = rule_for(kind, types[k])) {
      const char* name = work.params->request.OutputName[k];
      KN_SpatialDb_Create_Layer(work, *rule, name);
    } else if (types[k] != KN_OUTPUT_NODE && types[k] != KN_OUTPUT_NONE && kind != OvKind::point) {
      throw OV_OUTPUT_TYPE;
    }
  }
}

void change_transaction(OvWorkArea& work, const char* message, void (SpatialDatabase::*change)(),
                        OvprocStatEnum failure) {
  KN_Log_Print(stdout, "%s\n", message);
  try {
    (*work.database->database.*change)();
  } catch (const DatabaseError& error) {
    KN_SpatialDb_Abort(work, &error);
    throw failure;
  }
}

// In the transaction that ends the output. They are listed last, since other runs then have to wait
// for its end, and it may itself have to wait for readers of old layers.
void finish_layers(OvWorkArea& work) {
  std::vector<KN_SpatialDbLayer>& layers = work.database->layers;
  for (KN_SpatialDbLayer& layer : layers) {
    const auto finish = [&](SpatialDatabase& database) { database.finish_layer(layer); };
    const OvprocStatEnum failure = family_of(layer.geometry).close_failure;
    KN_SpatialDb_Attempt(work, failure, finish);
  }
  KN_SpatialDb_Attempt(work, OV_GRAPH_ROW_WRITE, [&](SpatialDatabase& database) {
    for (const KN_SpatialDbLayer& layer : layers)
      KN_SpatialDb_Put_Graph_Class_Row(database, layer.listing);
    layers.clear();
  });
}

void open_output(OvWorkArea& work, OvKind kind) {
  if (!work.database) throw OV_DATABASE;
  work.database->kind = kind;
  KN_GraphsRow& graph = work.database->graph = KN_SpatialDb_Init_Graph_Row(*work.params);
  const auto put_row = [&](SpatialDatabase& database) {
    KN_SpatialDb_Put_Graph_Row(database, graph);
  };
  KN_SpatialDb_Attempt(work, OV_GRAPH_ROW_READ, put_row);
  KN_SpatialDb_Extend_Graph_Extent(work, graph);
  try {
    KN_SpatialDb_Compute_Units(graph);
  } catch (const OvprocStatEnum) {
    if (kind != OvKind::point) throw;
  }
  create_layers(work);
  change_transaction(work, "Starting transaction", &SpatialDatabase::start_transaction,
                     OV_TRANSACTION_START);
}

// --- Rows ---

void add_row(OvWorkArea& work, DatabaseGeometry geometry, int32_t fid,
             std::span<const DatabasePath> paths) {
  auto& layers = work.database->layers;
  const auto layer = std::find_if(layers.rbegin(), layers.rend(), [&](const auto& candidate) {
    return candidate.geometry == geometry;
  });
  if (layer == layers.rend()) return;
  const OvprocStatEnum failure = family_of(geometry).row_failure;
  KN_SpatialDb_Attempt(work, failure,
                       [&](SpatialDatabase& database) { database.add_row(*layer, fid, paths); });
}

double length_of(const std::vector<DatabasePoint>& line) {
  double length = 0;
  for (std::size_t i = 1; i < line.size(); ++i)
    length += std::hypot(line[i].x - line[i - 1].x, line[i].y - line[i - 1].y);
  return length;
}

}  // namespace

void KN_SpatialDb_Open_Area_Output(OvWorkArea& work) {
  open_output(work, OvKind::area);
}

void KN_SpatialDb_Open_Line_Output(OvWorkArea& work) {
  open_output(work, OvKind::line);
}

void KN_SpatialDb_Open_Point_Output(OvWorkArea& work) {
  open_output(work, OvKind::point);
}

void KN_SpatialDb_Close_Output(OvWorkArea& work) {
  if (!work.database) throw OV_DATABASE;
  const auto update_row = [&](SpatialDatabase& database) {
    KN_SpatialDb_Update_Graph_Row(database, work.database->graph);
  };
  KN_SpatialDb_Attempt(work, OV_GRAPH_ROW_WRITE, update_row);
  for (const int32_t type : output_types(work)) say_if_nodes(type);
  finish_layers(work);
  change_transaction(work, "Committing the transaction", &SpatialDatabase::commit_transaction,
                     OV_TRANSACTION_COMMIT);
}

void KN_SpatialDb_Start_Line(OvWorkArea& work, const OvArc& chain) {
  KN_SpatialDbState& state = *work.database;
  state.chain = chain;
  state.chain_vertices = 0;
  state.graph.max_node = std::max(state.graph.max_node, chain.start_node);
}

bool KN_SpatialDb_Add_Vertex(OvWorkArea& work, const OvPoint& at) {
  KN_SpatialDbState& state = *work.database;
  state.line.points.push_back(ov_coord_xy_from_grid<DatabasePoint>(work.frame.mapping, at));
  return ++state.chain_vertices == kChainVertices;
}

bool KN_SpatialDb_Write_Line(OvWorkArea& work, int32_t end_node, bool may_drop) {
  KN_SpatialDbState& state = *work.database;
  const bool dropped = may_drop && state.chain.left_polygon == state.chain.right_polygon &&
                       length_of(state.line.points) <= work.params->request.DangleDistance;
  if (!dropped) {
    state.graph.max_node = std::max(state.graph.max_node, end_node);
    add_row(work, DatabaseGeometry::line, state.chain.number, {&state.line, 1});
  }
  state.line.points.clear();
  return !dropped;
}

void KN_SpatialDb_Polygon_Add_Vertex(OvWorkArea& work, bool new_ring, const OvPoint& at) {
  auto& rings = work.database->rings;
  if (new_ring) rings.emplace_back();
  rings.back().push_back(at);
}

void KN_SpatialDb_Write_Polygon(OvWorkArea& work, int32_t polygon) {
  std::vector<DatabasePath> paths;
  for (const OvSimpleRing& ring : ov_simple_rings(work.database->rings)) {
    DatabasePath& path = paths.emplace_back();
    path.is_hole = ring.is_hole;
    path.points.reserve(ring.points.size());
    for (const OvPoint& at : ring.points)
      path.points.push_back(ov_coord_xy_from_grid<DatabasePoint>(work.frame.mapping, at));
  }
  work.database->rings.clear();
  add_row(work, DatabaseGeometry::polygons, polygon, paths);
}

void KN_SpatialDb_Write_Point(OvWorkArea& work, int32_t number, const OvPoint& at) {
  const DatabasePath point{{ov_coord_xy_from_grid<DatabasePoint>(work.frame.mapping, at)}};
  add_row(work, DatabaseGeometry::point, number, {&point, 1});
}
