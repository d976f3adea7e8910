// A server takes seconds to set up, so each test that has one shows several things.

#include <sys/time.h>

#include <csignal>
#include <thread>

#include "exchange/spatialdb/connection.h"
#include "tests/exchange/exchange_fixture.h"
#include "tests/support/database_server.h"
#include "tests/support/dense_data.h"
#include "tests/support/thrown_code.h"

namespace {

using ConnectionFile = ExchangeTest;

TEST_F(ConnectionFile, HasAKeywordAndAValueOnEachLine) {
  // The longest value that is accepted; the last of the refused texts below has one character
  // more.
  const std::string longest(255, 'x');
  KN_SpatialDbConnection read;
  const auto status = [&](const std::string& text) {
    const std::string file = text_file("connection", text);
    return thrown_code([&] { KN_SpatialDb_Read_Connection_File(file.c_str(), read); });
  };
  // The second SERVER wins, without its equals sign, its quotes and what follows them. A comma
  // also parts keyword and value, and a tab within a value stays. DEFAULTS leaves the tablespace
  // empty. The blank line ends the reading, so the password behind it is not taken.
  ASSERT_EQ(status("SERVER one\r\nSERVER = '" + longest +
                   "'; more\r\nUSERNAME,a\tb\r\nCONFIG DEFAULTS\r\n\r\nPASSWORD late\n"),
            0);
  EXPECT_EQ((Texts{read.server, read.user, read.tablespace, read.password}),
            (Texts{longest, "a\tb", "", ""}));
  for (const std::string& text : Texts{"server a", "PASSWORD\n", "SERVER x" + longest})
    EXPECT_EQ(status(text), OV_CONNECTION_KEYWORD) << text;

  write_to_database(prepare({areas(holed_squares())}), path("missing"), {KN_OUTPUT_POLY});
  EXPECT_EQ(run(), OV_CONNECTION_FILE);
  // The server is given as a folder in which none is listening, so the file can be read and the
  // connection fails.
  set_name(request.ConnectionFile, text_file("connection", "SERVER " + path("")));
  EXPECT_EQ(run(), OV_DATABASE);
}

TEST(GraphRow, UnitsFollowTheExtent) {
  // An extent 1000 wide gets 1e5 units. One of 10 gets just 100 at 1e12, so the size of the
  // coordinates counts and not the width alone. A result of 0.1 is refused but stays in the row.
  // Units that are already stored are kept, and an empty extent is then reported by its axis.
  const struct {
    KN_Mbr extent;
    double stored_units, units;
    int32_t status;
  } cases[] = {{{0, 0, 1000, 500}, 0, 1e5, 0},
               {{1e12, 0, 1e12 + 10, 10}, 0, 100, 0},
               {{0, 0, 1e9, 1}, 0, 0.1, OV_DATABASE_UNITS},
               {{0, 0, 0, 1}, 0, 0, OV_DATABASE_UNITS},
               {{0, 0, 0, 1}, 10, 10, OV_EXTENT_X_EMPTY},
               {{0, 0, 1, 0}, 10, 10, OV_EXTENT_Y_EMPTY}};
  for (const auto& [box, stored_units, units, status] : cases) {
    KN_GraphsRow row{"", "", box.xmin, box.ymin, box.xmax, box.ymax};
    row.xy_units = stored_units;
    EXPECT_EQ(thrown_code([&] { KN_SpatialDb_Compute_Units(row); }), status);
    EXPECT_DOUBLE_EQ(row.xy_units, units);
  }
}

#ifndef GLENVOR_NO_DATABASE

// Interrupts what waits, far more often than a host wants to be asked.
struct RepeatedAlarm {
  // The handler does nothing, but without it the signal would end the program. It stays installed
  // after the timer is stopped, so a late alarm does no harm either.
  RepeatedAlarm() {
    std::signal(SIGALRM, [](int) {});
    set(10'000);
  }
  ~RepeatedAlarm() { set(0); }

  // The time serves both as the first delay and as the interval: 10,000 gives about a hundred
  // alarms a second, and 0 stops the timer.
  static void set(suseconds_t microseconds) {
    const itimerval time{{0, microseconds}, {0, microseconds}};
    setitimer(ITIMER_REAL, &time, nullptr);
  }
};

class Database : public ExchangeTest {
 protected:
  // Its layers are named "d_g_", the word for their type, and "_c".
  OverlayControlData& prepare_layers(const std::vector<FileLayer>& layers,
                                     const std::vector<KN_OUTPUT_TYPE>& types,
                                     OvOpCode code = OV_OP_OVERLAY,
                                     const char* selection = "{SEL 1}") {
    // The request is a member that run() uses, so a test may change fields of the returned
    // reference and run again. The next call overwrites it.
    request = file_request(layers, code, selection, "g");
    write_to_database(request, server.connection_file(), types);
    return request;
  }

  // What the run prints is left in `printed`.
  int32_t run() {
    testing::internal::CaptureStdout();
    const int32_t status = ExchangeTest::run();
    printed = testing::internal::GetCapturedStdout();
    return status;
  }

  // Rows, valid rows, rings and area.
  std::string polygons(const std::string& table = "d_g_mxregion_c") {
    // The values come back with bars between them. Sums over no rows are null and print as
    // nothing, so an empty layer reads "0|0||".
    return server.query(R"(SELECT count(*), count(*) FILTER (WHERE ST_IsValid("Polygon")),
        sum(ST_NRings("Polygon")), round(sum(ST_Area("Polygon"))) FROM )" +
                        table);
  }
  std::string arcs(const std::string& table) {
    return server.query(R"(SELECT count(*), round(sum(ST_Length("Arc"))) FROM )" + table);
  }

  FileLayer squares(int count) {
    std::vector<Parts> many;
    // Fifty squares to a row, with a gap of 1 on each side, so that none touch: number 57 lies at
    // (14, 2). The count of rows, the rings and the area are thus all equal to the count asked
    // for.
    for (int i = 0; i < count; ++i) many.push_back({square(i % 50 * 2, i / 50 * 2, 1)});
    return areas(many);
  }

  // Declared before the server and so destroyed after it, since the server works in this folder.
  ScratchFolder server_folder;
  DatabaseServer server{server_folder.path};
  std::string printed;
};

TEST_F(Database, TakesPolygonsLinesAndPoints) {
  prepare_layers({areas(holed_squares())}, {KN_OUTPUT_REGION, KN_OUTPUT_ARC, KN_OUTPUT_POLY});
  ASSERT_EQ(run(), 0) << printed;
  EXPECT_EQ(printed, "Starting transaction\nCommitting the transaction\n");
  EXPECT_EQ(polygons(), "2|2|4|190");
  EXPECT_EQ(polygons("d_g_region_c"), "0|0||");
  EXPECT_EQ(arcs("d_g_arc_c"), "4|99");
  EXPECT_EQ(
      server.query("SELECT indexname FROM pg_indexes WHERE indexdef LIKE '%gist%' ORDER BY 1"),
      "d_g_arc_c_Arc_idx\nd_g_mxregion_c_Polygon_idx\nd_g_region_c_Polygon_idx");
  EXPECT_EQ(server.query(R"(SELECT * FROM "Graph_Classes")"),
            "1|d|g|region|c\n2|d|g|arc|c\n3|d|g|mxregion|c");
  // With the two types in the other order, the polygons go to the other table: the one listed
  // later gets them, and the earlier one is made but stays empty.
  prepare_layers({areas(holed_squares())}, {KN_OUTPUT_POLY, KN_OUTPUT_REGION});
  ASSERT_EQ(run(), 0) << printed;
  EXPECT_EQ(polygons(), "0|0||");
  EXPECT_EQ(polygons("d_g_region_c"), "2|2|4|190");

  // Dangles of 2 and 5, and a bridge to an island.
  const Parts fence{
      square(0, 0, 10), {{0, 1}, {2, 1}}, {{0, 9}, {5, 9}}, {{0, 5}, {4, 5}}, square(4, 4, 2)};
  prepare_layers({layer(ShapefileType::polyline, {fence}, KN_LAYER_AREAS)},
                 {KN_OUTPUT_POLY, KN_OUTPUT_NODE, KN_OUTPUT_ARC}, OV_OP_POLYGONIZE);
  // The lines measure 40 + 2 + 5 + 4 + 8 = 59. A distance of 3 removes the dangle of 2, and 9 also
  // that of 5. The bridge of 4 stays even then, as it does not end freely.
  for (const auto& [distance, length] : {std::pair{-1, "59"}, {3, "57"}, {9, "52"}}) {
    request.DangleDistance = distance;
    ASSERT_EQ(run(), 0) << printed;
    EXPECT_EQ(polygons(), "2|2|3|100");
    EXPECT_EQ(server.query(R"(SELECT round(sum(ST_Length("Arc"))) FROM d_g_arc_c)"), length);
  }
  EXPECT_EQ(
      printed,
      "  Not implemented\nStarting transaction\n  Not implemented\nCommitting the transaction\n");

  // A line of more vertices than a chain holds is one row all the same.
  Parts road(1);
  // Each step is 0.6 across and 0.8 up or down, which is a length of 1, so 1200 steps make 1200.
  for (int i = 0; i <= 1200; ++i) road[0].push_back({0.6 * i, 0.8 * (i % 2)});
  prepare_layers({lines({road})}, {KN_OUTPUT_ROUTE, KN_OUTPUT_LINE}, OV_OP_SELECT);
  ASSERT_EQ(run(), 0) << printed;
  EXPECT_EQ(arcs("d_g_route_c"), "1|1200");
  request.FeatureType[0] = KN_OUTPUT_POLY;
  EXPECT_EQ(run(), OV_OUTPUT_TYPE);

  prepare_layers({layer(ShapefileType::point, {{{{0, 0}}}, {{{4, 2}}}}, KN_LAYER_POINTS)},
                 {KN_OUTPUT_POINT, KN_OUTPUT_POLY}, OV_OP_INTEGRATE);
  ASSERT_EQ(run(), 0) << printed;
  EXPECT_EQ(server.query(R"(SELECT "Fid", ST_AsText("Point", 6) FROM d_g_topo_c)"),
            "1|POINT(0 0)\n2|POINT(4 2)");

  // Whatever the tolerance makes of dense data is valid.
  for (const uint32_t seed : dense::seeds(10)) {
    const dense::Graph data = dense::Random(seed).graph({KN_CLASS_AREAS}, 12);
    // The unit square makes sure that there is a polygon; bool_and over no rows would be null and
    // not true.
    std::vector<Parts> all{{square(0, 0, 1)}};
    for (const dense::Shape& shape : data.layers[0].shapes) all.push_back(shape.parts);
    prepare_layers({areas(all)}, {KN_OUTPUT_POLY}, OV_OP_OVERLAY,
                   seed % 2 ? "{SEL 1}" : "{SEL 1; IDL A}");
    request.Tolerance = data.tolerance;
    ASSERT_EQ(run(), 0) << seed << data;
    ASSERT_EQ(server.query(R"(SELECT bool_and(ST_IsValid("Polygon")) FROM d_g_mxregion_c)"), "t")
        << seed << data;
  }
}

TEST_F(Database, KeepsItsBooksWhateverTheNames) {
  const auto graphs = [&] {
    return server.query(R"(SELECT "GraphName", round("XMin"), round("XMax"), round("YMax"), "Fuzzy",
        "MaxNodeID", "XYUnits", round("FalseX"), round("FalseY") FROM "Graphs")");
  };
  prepare_layers({areas({{square(0, 0, 500)}, {square(600, 0, 400)}})},
                 {KN_OUTPUT_POLY, KN_OUTPUT_ARC});
  set_name(request.OutputRoot, "O'Hara");
  request.Tolerance = 0.5;
  ASSERT_EQ(run(), 0) << printed;
  EXPECT_EQ(graphs(), "O'Hara|0|1000|500|0.5|2|100000|-1|-1");
  set_name(request.InputFile[0], areas({{square(-10000, 0, 10)}}).source);
  request.Tolerance = 0.25;
  ASSERT_EQ(run(), 0) << printed;
  // The extent grows to hold both runs, and the units and the false origin follow it. The
  // tolerance stays at the 0.5 of the first run, although this one asked for 0.25.
  EXPECT_EQ(graphs(), "O'Hara|-10000|1000|500|0.5|2|10000|-10001|-1");
  EXPECT_EQ(polygons(R"("d_O'Hara_mxregion_c")"), "1|1|1|100");

  // A name that would end its quotes and start a statement of its own if it were put into the text
  // as it is. With its quotes doubled it is just an odd table name.
  set_name(request.Dataset, R"(x"; DROP TABLE "Graphs"; --)");
  ASSERT_EQ(run(), 0) << printed;
  EXPECT_EQ(polygons(R"("x""; DROP TABLE ""Graphs""; --_O'Hara_mxregion_c")"), "1|1|1|100");
  EXPECT_EQ(server.query(R"(SELECT count(*) FROM "Graphs")"), "2");
  EXPECT_EQ(server.query(R"(SELECT count(*) FROM "Graph_Classes")"), "2");

  // std::size counts the null at the end of the literal, which makes room for the underscore
  // before the last part. PostgreSQL cuts longer names short, so one more letter would lead to the
  // table of the first layer.
  const std::string longest(kDatabaseNameBytes - std::size("d_g_mxregion"), 'c');
  set_name(prepare_layers({squares(1)}, {KN_OUTPUT_POLY}).OutputName[0], longest);
  ASSERT_EQ(run(), 0) << printed;
  set_name(prepare_layers({squares(2)}, {KN_OUTPUT_POLY}).OutputName[0], longest + 'c');
  EXPECT_EQ(run(), OV_POLYGON_LAYER_OPEN);
  EXPECT_EQ(polygons("d_g_mxregion_" + longest), "1|1|1|1");
}

TEST_F(Database, FailuresGiveAStatusAndTheNextRunWorks) {
  prepare_layers({squares(1200)}, {KN_OUTPUT_POLY});
  // The third name looks like a connection string, which libpq can expand into settings; here it
  // has to fail as the name of a database. The secrets must not show up in what is printed,
  // whatever fails.
  const struct {
    const char* lines;
    int32_t status;
    const char* says;
  } cases[] = {{"PASSWORD hush-hush", OV_DATABASE, "Disconnecting from Rovan\nencountered a"},
               {"DATABASE template1", OV_DATABASE, "extension postgis"},
               {"DATABASE postgresql:///postgres", OV_DATABASE, "Disconnecting"},
               {"CONFIG hush-hush", OV_DATABASE_TABLES, "Rovan Error -51:"}};
  for (const auto& [lines, status, says] : cases) {
    server.connection_file(lines);
    EXPECT_EQ(run(), status) << lines;
    EXPECT_NE(printed.find(says), printed.npos) << printed;
    for (const char* secret : {"hush-hush", DatabaseServer::kPassword, "tester"})
      EXPECT_EQ(printed.find(secret), printed.npos) << printed;
  }
  server.connection_file("CONFIG pg_default");

  // The first step is reported once the sinks are open.
  ASSERT_EQ(KN_Context_Open(&request.HookContext), KN_OK);
  request.StepsHook = [](void*, int32_t) -> int32_t { return KN_STATUS_NO_CALLBACK; };
  EXPECT_NE(run(), 0);
  const std::string open_transactions =
      "SELECT count(*) FROM pg_stat_activity WHERE state = 'idle in transaction'";
  // The server takes a moment to notice that its client has gone.
  for (int asked = 0; server.query(open_transactions) != "0"; ++asked) ASSERT_LT(asked, 50);
  const std::string tables = R"(SELECT tablename FROM pg_tables WHERE tableowner = 'tester'
      AND schemaname = 'public' AND tablename NOT IN ('Graphs', 'spatial_ref_sys') ORDER BY 1)";
  EXPECT_EQ(server.query(tables), "Graph_Classes");
  EXPECT_EQ(server.query(R"(SELECT count(*) FROM "Graph_Classes")"), "0");

  // Another run puts its layer in the place of this one's.
  OverlayControlData rival = prepare_layers({squares(7)}, {KN_OUTPUT_POLY});
  prepare_layers({squares(1200)}, {KN_OUTPUT_POLY});
  run_at_first_step(rival);
  EXPECT_EQ(run(), OV_POLYGON_LAYER_ROW);
  EXPECT_NE(printed.find("Another run has replaced the layer."), printed.npos) << printed;
  EXPECT_EQ(polygons(), "7|7|7|7");

  // Hooks are plain functions that capture nothing, so they reach the server through a static
  // pointer.
  static DatabaseServer* victim;
  victim = &server;
  request.StepsHook = [](void*, int32_t) {
    victim->stop();
    return 0;
  };
  EXPECT_EQ(run(), OV_POLYGON_LAYER_ROW);
  server.start();
  EXPECT_EQ(polygons(), "7|7|7|7");
  // The run could not clear up its draft without a server. The next run that succeeds has to
  // remove it.
  EXPECT_NE(server.query(tables).find("draft_"), std::string::npos);
  request.StepsHook = nullptr;
  ASSERT_EQ(run(), 0) << printed;
  EXPECT_EQ(server.query(tables), "Graph_Classes\nd_g_mxregion_c");
  EXPECT_EQ(polygons(), "1200|1200|1200|1200");
  // xmin is the transaction that wrote a row, so the 1200 rows were written under three
  // transaction numbers.
  EXPECT_EQ(server.query("SELECT count(DISTINCT xmin::text) FROM d_g_mxregion_c"), "3");

  // The layer cannot be replaced while others read it. The run waits for them, at its start or at
  // its end, until the host stops it. A timer of the host interrupts the waiting.
  static std::unique_ptr<SpatialDatabase> reader;
  // Reading a row in an open transaction holds a lock on the table until the reader goes. Once
  // there is a reader, further steps change nothing.
  const auto read_old_layer = [](void*, int32_t) -> int32_t {
    if (reader) return 0;
    KN_SpatialDbConnection login;
    KN_SpatialDb_Read_Connection_File(victim->connection_file().c_str(), login);
    reader = SpatialDatabase::connect(login, {});
    reader->start_transaction();
    int32_t fid = 1;
    const DatabaseField row[] = {{"Fid", &fid}};
    return !reader->fetch("d_g_mxregion_c", row, 1);
  };
  constexpr int32_t kStopped = 77;
  // Asks the run to stop once somebody waits for a lock, so it is stopped while waiting and not
  // before.
  request.InterruptHook = [](void*) {
    return victim->query("SELECT count(*) FROM pg_locks WHERE NOT granted") == "0" ? 0 : kStopped;
  };
  // Applies to new sessions of the role. A run that ignores the hook ends with an error after 20
  // seconds instead of hanging.
  server.query("ALTER ROLE tester SET lock_timeout = '20s'");
  const RepeatedAlarm alarm;
  for (const bool at_end : {false, true}) {
    if (at_end)
      request.StepsHook = read_old_layer;
    else
      ASSERT_EQ(read_old_layer(nullptr, 0), 0);
    EXPECT_EQ(run(), kStopped);
    EXPECT_EQ(printed, at_end ? "Starting transaction\n" : "");
    EXPECT_EQ(server.query(tables), "Graph_Classes\nd_g_mxregion_c");
    EXPECT_EQ(polygons(), "1200|1200|1200|1200");
    reader.reset();
  }
  request.StepsHook = nullptr;
  EXPECT_EQ(run(), 0) << printed;

  // The view depends on the table, so PostgreSQL refuses to drop it. The run must report that and
  // not take the view down as well.
  server.query("CREATE VIEW map AS SELECT * FROM d_g_mxregion_c");
  EXPECT_EQ(run(), OV_POLYGON_LAYER_OPEN);
  EXPECT_EQ(polygons("map"), "1200|1200|1200|1200");
}

using DatabaseThreads = Database;

TEST_F(DatabaseThreads, RunsDoNotMeet) {
  // The list copies its elements from left to right, so the first request for the database is
  // stored before the second call overwrites the member.
  std::vector requests{file_request({squares(600)}, OV_OP_OVERLAY, "{SEL 1}", path("one")),
                       file_request({squares(700)}, OV_OP_OVERLAY, "{SEL 1}", path("two")),
                       prepare_layers({squares(800)}, {KN_OUTPUT_POLY}),
                       prepare_layers({squares(900)}, {KN_OUTPUT_REGION})};
  // Done after the copying, so that each request opens a context of its own.
  for (OverlayControlData& each : requests) ASSERT_EQ(KN_Context_Open(&each.HookContext), KN_OK);
  {
    // The threads are joined at the end of this block, before the results are read. They call the
    // library directly, as run() captures the output of the whole process.
    std::vector<std::jthread> threads;
    for (OverlayControlData& each : requests)
      threads.emplace_back([&each] {
        for (int i = 0; i < 3; ++i) EXPECT_EQ(KN_OVPROC_Overlay(&each), KN_OK);
      });
  }
  EXPECT_EQ(measures("one"), Texts(600, "1.000"));
  EXPECT_EQ(shapes("two").size(), 700u);
  EXPECT_EQ(polygons(), "800|800|800|800");
  EXPECT_EQ(polygons("d_g_region_c"), "900|900|900|900");
  // Both runs into the database belong to the same graph and must not enter it twice, even when
  // they start together.
  EXPECT_EQ(server.query(R"(SELECT count(*) FROM "Graphs")"), "1");
}

#endif

}  // namespace
