#pragma once

// A run's connection to its spatial database. It lasts from the start of the run to its end,
// however that comes; rows that are not committed by then are rolled back. Messages go to standard
// output, and hold no value of the connection file.

#include <memory>
#include <vector>

#include "exchange/spatialdb/graph_tables.h"
#include "ovproc/base/work_area.h"
#include "platform/spatial_database.h"

struct KN_SpatialDbLayer : DatabaseLayer {
  KN_GraphClassesRow listing;  // to be put once the layer is finished
};

struct KN_SpatialDbState {
  std::unique_ptr<SpatialDatabase> database;

  // Of the output that is open. Of two layers with one geometry the later takes all rows; those of
  // a geometry without a layer go nowhere.
  OvKind kind = OvKind::none;
  KN_GraphsRow graph;
  std::vector<KN_SpatialDbLayer> layers;

  std::vector<std::vector<OvPoint>> rings;  // of the polygon being written
  DatabasePath line;                        // being written, with its chain
  OvArc chain;
  int32_t chain_vertices = 0;
};

using KN_SpatialDbConnection = DatabaseLogin;

// Throws OV_CONNECTION_FILE for a file that cannot be read, and OV_CONNECTION_KEYWORD for a line
// that is not a keyword and its value.
void KN_SpatialDb_Read_Connection_File(const char* name, KN_SpatialDbConnection& connection);

// Does nothing unless the run writes to a database. Creates the two graph tables where they are
// missing. Throws OV_DATABASE and OV_DATABASE_TABLES.
void KN_SpatialDb_Connect(OvWorkArea& work);
void KN_SpatialDb_Disconnect(OvWorkArea& work);

void KN_SpatialDb_Report_Error(const DatabaseError& error);

// Says that the run gives its database up, with the error where there is one, and disconnects.
void KN_SpatialDb_Abort(OvWorkArea& work, const DatabaseError* error = nullptr);

// Takes a step that talks to the server. Throws `failure` after the error has been reported and the
// database given up.
template <class Step>
void KN_SpatialDb_Attempt(OvWorkArea& work, OvprocStatEnum failure, Step&& step) {
  try {
    step(*work.database->database);
  } catch (const DatabaseError& error) {
    KN_SpatialDb_Report_Error(error);
    KN_SpatialDb_Abort(work);
    throw failure;
  }
}
