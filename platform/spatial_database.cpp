/*
 * Writes layers of geometry and rows of plain tables to a PostGIS database through libpq, or
 * refuses every connection when built without that library. A layer grows in a draft table:
 * create_layer() makes it, add_row() gathers binary rows in memory and sends them off in batches,
 * and finish_layer() puts the draft in the place of the old table. Adding and finishing need a
 * transaction that the caller has started, and the caller's commit makes the new layer visible.
 * Failures are thrown as DatabaseError, and the destructor rolls back and removes drafts that were
 * not finished.
 */
#include "platform/spatial_database.h"

#ifdef GLENVOR_NO_DATABASE

std::unique_ptr<SpatialDatabase> SpatialDatabase::connect(const DatabaseLogin&,
                                                          std::function<void()>) {
  throw DatabaseError{-1, "The engine was built without the database client."};
}

#else

#include <libpq-fe.h>
#include <poll.h>

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstring>
#include <string_view>
#include <utility>

namespace {

using Result = std::unique_ptr<PGresult, decltype(&PQclear)>;

// --- Values of plain tables, as text ---

const char* type_of(const DatabaseField& field) {
  // In the order of the alternatives that a field's value can hold; a new alternative needs its
  // type at the same place.
  constexpr const char* kTypes[] = {"integer", "double precision", "varchar(129)"};
  return kTypes[field.value.index()];
}

std::string text_of(const std::string* value) {
  return *value;
}
template <class Number>
std::string text_of(const Number* value) {
  // Enough for the longest double, since std::to_chars without a precision writes the shortest
  // text that reads back as the same number.
  char text[32];
  return {text, std::to_chars(text, text + sizeof text, *value).ptr};
}

void parse(std::string_view text, std::string* value) {
  *value = text;
}
template <class Number>
void parse(std::string_view text, Number* value) {
  // Text that is no number leaves the value as it was. That includes a null column, which libpq
  // hands over as empty text.
  std::from_chars(text.data(), text.data() + text.size(), *value);
}

// What `item` makes of each field and its number, from 1.
template <class Item>
std::string join(DatabaseFields fields, const char* separator, Item item) {
  std::string text;
  for (std::size_t i = 0; i < fields.size(); ++i) {
    if (i) text += separator;
    text += item(fields[i], std::to_string(i + 1));
  }
  return text;
}

// --- Rows of layers, in the binary form of COPY, with well-known binary for the geometry ---

constexpr std::string_view kCopyHeader{"PGCOPY\n\377\r\n\0\0\0\0\0\0\0\0\0", 19};
// Stands where the next row would have its count of fields, and reads as -1 in 16 bits.
constexpr std::string_view kCopyTrailer = "\377\377";

enum class Wkb : uint32_t { point = 1, line = 2, polygon = 3, multipolygon = 6 };

// Appends the value in the machine's own byte order. That suits the geometry, where put_type()
// says which order follows, but not the lengths around it, which need set_big_endian().
template <class Value>
void put(std::string& bytes, Value value) {
  bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

void set_big_endian(char* bytes, uint32_t value) {
  // Fills from the last byte back: 300 becomes 0, 0, 1, 44.
  for (int i = 3; i >= 0; --i, value >>= 8) bytes[i] = static_cast<char>(value);
}

// The first byte is 1 for little endian and 0 for big endian. Each polygon inside a multipolygon
// needs this head again.
void put_type(std::string& bytes, Wkb type) {
  put<uint8_t>(bytes, std::endian::native == std::endian::little);
  put(bytes, type);
}

void put_points(std::string& bytes, const DatabasePath& path) {
  put(bytes, static_cast<uint32_t>(path.points.size()));
  // Copies the points as they lie in memory, so DatabasePoint must stay two doubles, X before Y,
  // with nothing between or behind them.
  bytes.append(reinterpret_cast<const char*>(path.points.data()),
               path.points.size() * sizeof(DatabasePoint));
}

// The first ring must be an outline, and holes must follow the outline they belong to. For
// outline, hole, hole, outline the count is 2 polygons, the first with 3 rings and the second with
// 1.
void put_polygons(std::string& bytes, std::span<const DatabasePath> rings) {
  const auto is_outline = [](const DatabasePath& ring) { return !ring.is_hole; };
  put_type(bytes, Wkb::multipolygon);
  put(bytes, static_cast<uint32_t>(std::ranges::count_if(rings, is_outline)));
  for (auto ring = rings.begin(); ring != rings.end(); ++ring) {
    if (is_outline(*ring)) {
      put_type(bytes, Wkb::polygon);
      put(bytes, static_cast<uint32_t>(std::find_if(ring + 1, rings.end(), is_outline) - ring));
    }
    put_points(bytes, *ring);
  }
}

// Points and lines take their first path alone, which must exist; a point also needs a first point
// in it.
void put_geometry(std::string& bytes, DatabaseGeometry geometry,
                  std::span<const DatabasePath> paths) {
  switch (geometry) {
    case DatabaseGeometry::point:
      put_type(bytes, Wkb::point);
      return put(bytes, paths.front().points.front());
    case DatabaseGeometry::line:
      put_type(bytes, Wkb::line);
      return put_points(bytes, paths.front());
    case DatabaseGeometry::polygons:
      return put_polygons(bytes, paths);
  }
}

// Two fields, each behind its length: the identifier and the geometry.
void put_row(DatabaseLayer& layer, int32_t fid, std::span<const DatabasePath> paths) {
  // Two bytes for the count of fields, then four each for the first length, the identifier and the
  // second length: 14 bytes before the geometry.
  constexpr std::size_t kFidLengthAt = 2, kFidAt = 6, kGeometryLengthAt = 10, kGeometryAt = 14;
  const std::size_t start = layer.rows.size();
  layer.rows.append(kGeometryAt, 0);
  put_geometry(layer.rows, layer.geometry, paths);
  // Taken only now, because appending the geometry may have moved the string. The geometry's
  // length is not known earlier either: a point has 1 + 4 + 16 = 21 bytes, which makes a row of
  // 35.
  char* const row = &layer.rows[start];
  row[1] = 2;
  set_big_endian(row + kFidLengthAt, sizeof fid);
  set_big_endian(row + kFidAt, fid);
  set_big_endian(row + kGeometryLengthAt, layer.rows.size() - start - kGeometryAt);
}

// --- The server's errors ---

std::string_view state_of(const PGresult* result) {
  // Null for a result that is no error of the server, and for no result at all.
  const char* state = PQresultErrorField(result, PG_DIAG_SQLSTATE);
  return state ? state : "";
}

// Who creates a table at the same moment as another meets its row type first, or its name in an
// index of the catalogue.
bool says_table_exists(const PGresult* result) {
  constexpr std::string_view kDuplicateTable = "42P07", kDuplicateType = "42710";
  constexpr std::string_view kDuplicateKey = "23505";
  const std::string_view state = state_of(result);
  return state == kDuplicateTable || state == kDuplicateType || state == kDuplicateKey;
}

bool says_table_is_missing(const PGresult* result) {
  constexpr std::string_view kUndefinedTable = "42P01";
  return state_of(result) == kUndefinedTable;
}

// Where the word stands by itself, and not inside a longer one.
void hide_word(std::string& text, const std::string& word) {
  if (word.empty()) return;
  // Before the first character, at - 1 wraps round to the largest number, which is past the end
  // and so counts as a border. Thus "ann" is hidden in 'user "ann"', but not in "planner".
  const auto in_word = [&](std::size_t at) {
    return at < text.size() && !std::strchr(" \"'.,:;/()\n", text[at]);
  };
  for (std::size_t at = 0; (at = text.find(word, at)) != text.npos; at += word.size())
    if (!in_word(at - 1) && !in_word(at + word.size()))
      text.replace(at, word.size(), word.size(), '*');
}

// One connection, used by one statement at a time: the results of each must be fetched to the end
// before the next can start. Table and column names are quoted on their way into a statement, and
// values travel as parameters.
class Connection final : public SpatialDatabase {
 public:
  Connection(const DatabaseLogin& login, std::function<void()> while_waiting)
      : login_(login), while_waiting_(std::move(while_waiting)) {
    const char* const keywords[] = {"host", "port", "dbname", "user", "password", "client_encoding",
                                    nullptr};
    const char* const values[] = {login.server.c_str(),
                                  login.instance.c_str(),
                                  login.database.c_str(),
                                  login.user.c_str(),
                                  login.password.c_str(),
                                  "UTF8",
                                  nullptr};
    // Else a database name with an equals sign in it would be taken for a list of connection
    // parameters.
    constexpr int kNoConnectionStrings = 0;
    server_.reset(PQconnectdbParams(keywords, values, kNoConnectionStrings));
    // Also true when libpq had no memory for a connection and gave null. When the constructor
    // throws, the destructor's body does not run, but server_ still closes the connection.
    if (PQstatus(server_.get()) != CONNECTION_OK)
      throw DatabaseError{kRefused, "The server cannot be reached, or refuses the login."};
    // By default libpq prints notices to stderr, and DROP TABLE IF EXISTS causes one for each
    // table that is not there.
    PQsetNoticeProcessor(
        server_.get(), [](void*, const char*) {}, nullptr);

    // Both names come back quoted where they need it, so that they can be put into statements as
    // they are.
    const Result schemas = run(
        "SELECT extnamespace::regnamespace, pg_catalog.quote_ident(pg_catalog.current_schema()) "
        "FROM pg_catalog.pg_extension WHERE extname = 'postgis'");
    if (PQntuples(schemas.get()) == 0)
      throw DatabaseError{kNoExtension, "The database does not have the extension postgis."};
    geometry_type_ = PQgetvalue(schemas.get(), 0, 0) + std::string(".geometry");
    schema_ = PQgetvalue(schemas.get(), 0, 1);
    if (!login.tablespace.empty()) tablespace_ = " TABLESPACE " + quoted(login.tablespace);
  }

  ~Connection() override {
    // Where this fails, the next run into the layer deletes its draft.
    try {
      // First of all, since a failed transaction refuses every other statement.
      if (PQtransactionStatus(server_.get()) != PQTRANS_IDLE)
        PQclear(PQexec(server_.get(), "ROLLBACK"));  // also in the middle of a COPY
      // The name of a draft depends on the layer's name alone, so another run may have put its own
      // table there. A layer that was finished and committed has no draft of that name any more;
      // if its transaction was rolled back, the draft is back under its old name and goes here.
      for (const DatabaseLayer& layer : layers_)
        if (identity_of(layer.draft) == layer.identity) run("DROP TABLE " + quoted(layer.draft));
    } catch (...) {
    }
  }

  void create_table(const char* table, DatabaseFields fields, const char* description) override {
    const std::string columns = join(fields, ", ", [&](const DatabaseField& field, auto) {
      return quoted(field.column) + ' ' + type_of(field);
    });
    // Who may write to the table need not be allowed to create one.
    std::string name = quoted(table);
    // to_regclass reads its parameter as an identifier, so the name must be quoted even here, or
    // capitals would be folded to lower case. It answers null when there is no such table.
    const DatabaseField wanted[] = {{"", &name}};
    if (!PQgetisnull(run("SELECT pg_catalog.to_regclass($1)", wanted).get(), 0, 0)) return;
    // Outside a transaction block both statements succeed or fail together. That create() may
    // answer false does not matter: someone else has just made the table.
    create("CREATE TABLE " + name +
           " (row_id integer GENERATED BY DEFAULT AS IDENTITY PRIMARY KEY, " + columns + ')' +
           tablespace_ + "; COMMENT ON TABLE " + name + " IS " +
           escaped(PQescapeLiteral, description));
  }

  // The first key_size fields are what is looked for, and the others receive what is found.
  // Without a matching row they stay untouched.
  bool fetch(const char* table, DatabaseFields fields, std::size_t key_size) override {
    const DatabaseFields key = fields.first(key_size);
    const Result found = run("SELECT " + columns(fields) + " FROM " + quoted(table) + " WHERE " +
                                 equations(key, " AND ") + " LIMIT 1",
                             key);
    if (PQntuples(found.get()) == 0) return false;
    for (std::size_t i = key_size; i < fields.size(); ++i)
      std::visit([&](auto* value) { parse(PQgetvalue(found.get(), 0, i), value); },
                 fields[i].value);
    return true;
  }

  // The key fields come first, so their numbers serve both clauses and each value is sent once.
  // With fields a and b and a key of one: SET a = $1, b = $2 WHERE a = $1. Another transaction may
  // hold the row, hence the patient run.
  void update(const char* table, DatabaseFields fields, std::size_t key_size) override {
    run_patiently("UPDATE " + quoted(table) + " SET " + equations(fields, ", ") + " WHERE " +
                      equations(fields.first(key_size), " AND "),
                  fields);
  }

  void insert(const char* table, DatabaseFields fields) override {
    run("INSERT INTO " + quoted(table) + " (" + columns(fields) + ") VALUES (" +
            join(fields, ", ", [](auto, const std::string& number) { return '$' + number; }) + ')',
        fields);
  }

  void create_layer(DatabaseLayer& layer) override {
    constexpr const char* kKinds[] = {"(Point, 0)", "(LineString, 0)", "(MultiPolygon, 0)"};
    // Whether the old layer can go shows here, and not after hours of work.
    run("BEGIN");
    drop_old(layer);
    run("ROLLBACK");

    layer.draft = draft_of(layer.table);
    const std::string draft = quoted(layer.draft);
    const std::string creation = "CREATE TABLE " + draft + " (\"Fid\" integer, " +
                                 quoted(layer.column) + ' ' + geometry_type_ +
                                 kKinds[static_cast<int>(layer.geometry)] + ')' + tablespace_;
    // A draft that is there already was left behind by an earlier run or belongs to one still at
    // work. The latter finds out in send_rows(), by the identity of its table.
    if (!create(creation)) {
      run("DROP TABLE IF EXISTS " + draft);  // its run may end at this moment
      run(creation);
    }
    layer.identity = identity_of(layer.draft);
    layers_.push_back(layer);
  }

  // The chained commit opens the next transaction at once, so the caller's single
  // start_transaction() covers any number of batches. What is committed so far is only in the
  // draft.
  void add_row(DatabaseLayer& layer, int32_t fid, std::span<const DatabasePath> paths) override {
    put_row(layer, fid, paths);
    if (++layer.row_count < kRowsPerCommit) return;
    send_rows(layer);
    run("COMMIT AND CHAIN");
  }

  void finish_layer(DatabaseLayer& layer) override {
    // Before the old layer goes: this sends the last rows, makes sure that the draft is still this
    // run's, and locks it against replacement until the transaction ends.
    send_rows(layer);
    drop_old(layer);
    run("ALTER TABLE " + quoted(layer.draft) + " RENAME TO " + quoted(layer.table));
    // Last, since the server names the index after the table.
    run_patiently("CREATE INDEX ON " + quoted(layer.table) + " USING gist (" +
                  quoted(layer.column) + ')' + tablespace_);
  }

  void start_transaction() override { run("BEGIN"); }
  void commit_transaction() override { run("COMMIT"); }
  void lock_table(const char* table) override {
    // This mode excludes others that ask for the same, but lets them read and change rows. The
    // lock lasts until the transaction ends, and the server refuses it outside of one.
    run_patiently("LOCK TABLE " + quoted(table) + " IN SHARE UPDATE EXCLUSIVE MODE");
  }

 private:
  static constexpr int32_t kRefused = -10, kNoExtension = -11, kReplaced = -12;

  [[noreturn]] void fail(const PGresult* result) const {
    DatabaseError error{DatabaseError::kOfServer, "The server reports an error."};
    const std::string_view state = state_of(result);
    // A state such as 23505 becomes the code; one with letters, such as 42P01, leaves the code at
    // its default.
    if (state.find_first_not_of("0123456789") == state.npos) parse(state, &error.extended_code);
    const char* text = PQresultErrorField(result, PG_DIAG_MESSAGE_PRIMARY);
    // Without a result, or without a message in it, the connection has the last word. Either text
    // may name the server or the user, so the login's values are starred out before it leaves.
    error.extended_text = text ? text : PQerrorMessage(server_.get());
    for (const std::string* value : {&login_.password, &login_.server, &login_.instance,
                                     &login_.database, &login_.user, &login_.tablespace})
      hide_word(error.extended_text, *value);
    throw error;
  }

  // A null result has the status of a fatal error, and so fails too. The result lives until fail()
  // has copied its texts.
  Result checked(Result result) const {
    const ExecStatusType status = PQresultStatus(result.get());
    if (status != PGRES_COMMAND_OK && status != PGRES_TUPLES_OK && status != PGRES_COPY_IN)
      fail(result.get());
    return result;
  }

  Result run(const std::string& statement, DatabaseFields parameters = {}) {
    start(statement, parameters);
    return checked(last_result());
  }

  // The same for what takes long or has to wait for others. The host is asked meanwhile whether to
  // go on.
  Result run_patiently(const std::string& statement, DatabaseFields parameters = {}) {
    start(statement, parameters);
    constexpr int kMilliseconds = 100;
    // Once this is false, last_result() can fetch the result without blocking. The host is asked
    // before each wait, so about every 100 milliseconds when the server is silent.
    while (PQisBusy(server_.get())) {
      ask_whether_to_wait();
      pollfd news{PQsocket(server_.get()), POLLIN, 0};
      poll(&news, 1, kMilliseconds);  // a signal may end it early
      if (!PQconsumeInput(server_.get())) fail(nullptr);
    }
    return checked(last_result());
  }

  void start(const std::string& statement, DatabaseFields parameters) {
    std::vector<std::string> texts;
    for (const DatabaseField& field : parameters)
      texts.push_back(std::visit([](auto* value) { return text_of(value); }, field.value));
    // Filled only when all texts are in place, since a growing vector would move them and leave
    // these pointers astray.
    std::vector<const char*> values;
    for (const std::string& text : texts) values.push_back(text.c_str());
    if (!PQsendQueryParams(server_.get(), statement.c_str(), static_cast<int>(values.size()),
                           nullptr, values.data(), nullptr, nullptr, 0))
      fail(nullptr);
  }

  // Afterwards the connection takes new statements.
  Result last_result() {
    // Stays null when the server gave no result, which checked() takes for a failure.
    Result last(nullptr, PQclear);
    while (Result next{PQgetResult(server_.get()), PQclear}) last = std::move(next);
    return last;
  }

  void ask_whether_to_wait() {
    // The host stops the work by throwing. The statement is ended first, so that the connection is
    // free for the destructor's ROLLBACK.
    try {
      if (while_waiting_) while_waiting_();
    } catch (...) {
      cancel();
      throw;
    }
  }

  // A server that cannot be told would go on, and closing the connection must not wait for that.
  void cancel() {
    const std::unique_ptr<PGcancel, decltype(&PQfreeCancel)> request(PQgetCancel(server_.get()),
                                                                     PQfreeCancel);
    char error[256];
    // After a cancellation the results must still be fetched, whether the statement was stopped or
    // had just finished. Otherwise server_ becomes null, and later calls fail as on a broken
    // connection.
    if (PQcancel(request.get(), error, sizeof error))
      last_result();
    else
      server_.reset();
  }

  // False when the table is there already.
  bool create(const std::string& statements) {
    // PQexec takes several statements in one string, which the parameterised call in start() does
    // not.
    Result result(PQexec(server_.get(), statements.c_str()), PQclear);
    if (says_table_exists(result.get())) return false;
    checked(std::move(result));
    return true;
  }

  void send(std::string_view bytes) {
    constexpr std::size_t kPieceBytes = 1 << 20;  // the server limits the size of one message
    for (std::size_t at = 0; at < bytes.size(); at += kPieceBytes) {
      // A piece may end in the middle of a row: 2,500,000 bytes go as two pieces of 1,048,576 and
      // one of 402,848.
      const std::string_view piece = bytes.substr(at, kPieceBytes);
      if (PQputCopyData(server_.get(), piece.data(), static_cast<int>(piece.size())) != 1)
        fail(nullptr);
    }
  }

  // The object number of the table as text, empty when there is none. A name can pass to another
  // table, but this number stays with the one it was given to.
  std::string identity_of(const std::string& table) {
    std::string name = quoted(table);
    const DatabaseField wanted[] = {{"", &name}};
    return PQgetvalue(run("SELECT pg_catalog.to_regclass($1)::oid", wanted).get(), 0, 0);
  }

  // Only where a new table goes: one of that name in another schema is no old layer.
  void drop_old(const DatabaseLayer& layer) {
    run_patiently("DROP TABLE IF EXISTS " + schema_ + '.' + quoted(layer.table));
  }

  // The name of a layer may be as long as names can be, so that of its draft is a hash.
  std::string draft_of(std::string table) {
    // "draft_" and 56 hexadecimal digits make 62 characters, within the server's usual limit of 63
    // bytes. The same layer always gets the same draft name, by which a later run finds what was
    // left behind.
    const DatabaseField hashed[] = {{"", &table}};
    const Result name =
        run("SELECT 'draft_' || pg_catalog.encode("
            "pg_catalog.sha224(pg_catalog.convert_to($1, 'UTF8')), 'hex')",
            hashed);
    return PQgetvalue(name.get(), 0, 0);
  }

  // Also without rows: the transaction then holds the table, which cannot be replaced any more.
  void send_rows(DatabaseLayer& layer) {
    const std::string copy = "COPY " + quoted(layer.draft) + " FROM STDIN (FORMAT binary)";
    // Not by run(): last_result() would not get past a COPY that still waits for its data.
    Result begun(PQexec(server_.get(), copy.c_str()), PQclear);
    const bool is_gone = says_table_is_missing(begun.get());
    if (!is_gone) {
      checked(std::move(begun));
      for (const std::string_view bytes : {kCopyHeader, std::string_view(layer.rows), kCopyTrailer})
        send(bytes);
      if (PQputCopyEnd(server_.get(), nullptr) != 1) fail(nullptr);
      // The server's verdict on the rows comes only here, after the end of the data has been sent.
      checked(last_result());
    }
    // Compared after the COPY, whose lock keeps the table in place from then on; before it, the
    // table could still change in between. Rows that went into another run's table vanish with the
    // rollback.
    if (is_gone || identity_of(layer.draft) != layer.identity)
      throw DatabaseError{kReplaced, "Another run has replaced the layer."};
    layer.rows.clear();
    layer.row_count = 0;
  }

  // The text comes back with its quotes around it. libpq needs the connection for the encoding,
  // and gives null for text that is invalid in it.
  std::string escaped(decltype(&PQescapeLiteral) escape, std::string_view text) const {
    const std::unique_ptr<char, decltype(&PQfreemem)> made(
        escape(server_.get(), text.data(), text.size()), PQfreemem);
    if (!made) fail(nullptr);
    return made.get();
  }
  std::string quoted(const std::string& name) const { return escaped(PQescapeIdentifier, name); }

  std::string columns(DatabaseFields fields) const {
    return join(fields, ", ",
                [&](const DatabaseField& field, auto) { return quoted(field.column); });
  }

  // A parameter that stands in two places needs its type said.
  std::string equations(DatabaseFields fields, const char* separator) const {
    return join(fields, separator, [&](const DatabaseField& field, const std::string& number) {
      // Gives, for example, "a" = $1::integer.
      return quoted(field.column) + " = $" + number + "::" + type_of(field);
    });
  }

  // Kept for fail(), which hides these values in messages.
  const DatabaseLogin login_;
  std::function<void()> while_waiting_;
  // Null after a cancellation that could not be delivered.
  std::unique_ptr<PGconn, decltype(&PQfinish)> server_{nullptr, PQfinish};
  std::string geometry_type_;          // with the schema of the extension
  std::string schema_;                 // where new tables go, quoted
  std::string tablespace_;             // the clause, or nothing
  std::vector<DatabaseLayer> layers_;  // all that were begun, without rows
};

}  // namespace

// Waits for the login and the first query without asking the host; while_waiting serves the
// patient statements later.
std::unique_ptr<SpatialDatabase> SpatialDatabase::connect(const DatabaseLogin& login,
                                                          std::function<void()> while_waiting) {
  return std::make_unique<Connection>(login, std::move(while_waiting));
}

#endif
