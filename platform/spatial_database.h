#pragma once

// A connection to a PostgreSQL server with PostGIS: plain tables, written row by row, and layers,
// written in bulk. Names are quoted and values bound, so either may hold any character. Whatever
// fails throws DatabaseError. A connection that goes away takes its open transaction with it, and
// the layers that it has not finished.

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <variant>
#include <vector>

// Empty values leave the client library's defaults.
struct DatabaseLogin {
  std::string server;    // a host, or the folder of a socket
  std::string instance;  // the port
  std::string database, user, password;
  std::string tablespace;  // of all that is created
};

// No text of it holds a value of the login.
struct DatabaseError {
  static constexpr int32_t kOfServer = -51;  // the only code with an extended error

  int32_t code;
  const char* text;
  int32_t extended_code = 0;  // the server's SQLSTATE where that is a number
  std::string extended_text = {};
};

// The server cuts longer names short without failing.
constexpr std::size_t kDatabaseNameBytes = 63;

// A column of a plain table, and the place where the caller keeps its value.
struct DatabaseField {
  const char* column;
  std::variant<int32_t*, double*, std::string*> value;
};
using DatabaseFields = std::span<const DatabaseField>;

enum class DatabaseGeometry { point, line, polygons };

struct DatabasePoint {
  double x, y;
};

// A point, a line, or a closed ring. Holes follow the ring that they lie in.
struct DatabasePath {
  std::vector<DatabasePoint> points;
  bool is_hole = false;
};

// A table of "Fid" and a geometry column, and the rows that have not been sent yet. They go into a
// draft, another table, which takes the name when the layer is finished. Once another run has begun
// the same layer, this one takes no more rows.
struct DatabaseLayer {
  std::string table, column;
  DatabaseGeometry geometry;
  std::string draft = {};     // its name, made from that of the layer
  std::string identity = {};  // tells it from the draft of another run
  std::string rows = {};
  int32_t row_count = 0;
};

class SpatialDatabase {
 public:
  static constexpr int32_t kRowsPerCommit = 500;

  // Fails also where the database has no PostGIS, and always in a build without the client library.
  //
  // To replace a layer, the server waits for all who read the old one. During such a statement
  // `while_waiting`, unless empty, is called several times a second. What it throws ends the
  // statement and is passed on; the connection can then only be closed.
  static std::unique_ptr<SpatialDatabase> connect(const DatabaseLogin& login,
                                                  std::function<void()> while_waiting);
  virtual ~SpatialDatabase() = default;

  // With the key "row_id" before the fields. A table of that name that is there stays as it is.
  virtual void create_table(const char* table, DatabaseFields fields, const char* description) = 0;

  // A key is the first `key_size` fields. Fetching fills the others from the first row with that
  // key, and answers whether there is one.
  virtual bool fetch(const char* table, DatabaseFields fields, std::size_t key_size) = 0;
  virtual void update(const char* table, DatabaseFields fields, std::size_t key_size) = 0;
  virtual void insert(const char* table, DatabaseFields fields) = 0;

  // Outside a transaction. A table of that name stays until the layer is finished; one that could
  // not be replaced then is a failure now. Drafts of the layer that are there are deleted: a killed
  // process leaves one.
  virtual void create_layer(DatabaseLayer& layer) = 0;

  // Inside a transaction, which is committed and goes on after every kRowsPerCommit rows of a
  // layer.
  virtual void add_row(DatabaseLayer& layer, int32_t fid, std::span<const DatabasePath> paths) = 0;

  // Sends the last rows and builds the spatial index, which is many times faster than growing it.
  // With the end of the transaction the layer takes the place of an old one.
  virtual void finish_layer(DatabaseLayer& layer) = 0;

  virtual void start_transaction() = 0;
  virtual void commit_transaction() = 0;

  // Until the transaction ends, others that ask for this wait. They may go on to read and write.
  virtual void lock_table(const char* table) = 0;
};
