/*
 * Runs the output sinks through opening, writing, closing and putting in place, and compares the
 * files, log lines and calls that result with literal expectations. A test picks outputs in
 * params.outputs and a path root, opens the sinks for areas, lines or points, writes rows through
 * the ov_table_ functions, closes the sinks and then calls ov_output_put_in_place before it reads
 * a table. Shapefile and coverage writers are reached through the global ov_exchange table, whose
 * entries take_notes replaces with functions that append to the static notes. That table outlives
 * a test, so the fixture restores it on destruction.
 */
#include "ovproc/output/sinks.h"

#include <fstream>
#include <iterator>
#include <utility>

#include "ovproc/base/exchange.h"
#include "ovproc/output/text_tables.h"
#include "runtime/engine_state.h"
#include "tests/ovproc/output_fixture.h"
#include "tests/support/scratch_user.h"
#include "tests/support/thrown_code.h"

namespace {

using Names = std::vector<std::string>;

class SinksTest : public OutputTest {
 protected:
  SinksTest() { set_root("run"); }
  ~SinksTest() override { ov_exchange = exchange_; }

  // The folder path plus name has to be shorter than output_root. std::string::copy adds no
  // terminator, so the zero is set by hand, and it also cuts off what remains of a longer earlier
  // root.
  void set_root(const std::string& name) {
    const std::string root = folder.path / name;
    root.copy(params.output_root, sizeof params.output_root - 1);
    params.output_root[root.size()] = 0;
  }
  void switch_on(std::initializer_list<bool OvOutputs::*> outputs) {
    // Clears the outputs chosen earlier in the test, so that only the listed ones are on.
    params.outputs = {};
    for (bool OvOutputs::*output : outputs) params.outputs.*output = true;
  }
  // A file that cannot be opened reads as an empty string, so an empty result alone does not show
  // that the file exists.
  std::string read(const char* name) {
    std::ifstream file(folder.path / name);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  bool exists(const char* name) { return std::filesystem::exists(folder.path / name); }

  // Sinks of files that only note what is asked of them.
  void take_notes() {
    notes.clear();
    has_shapefiles = false;
    const auto create = [](OvWorkArea&, const char* name) {
      // Only the last part of the path is noted, which keeps the expectations free of the scratch
      // folder's name.
      notes.push_back(std::filesystem::path(name).filename());
      has_shapefiles = true;
    };
    ov_exchange.Shapefile_Create_Area_Output = create;
    ov_exchange.Shapefile_Create_Line_Output = create;
    ov_exchange.Shapefile_Close_Output = [](OvWorkArea&) {
      // Taking the flag back means that a close is noted once after a creation, however many
      // shapefiles were created, and not at all when none was.
      if (std::exchange(has_shapefiles, false)) notes.push_back("closed");
    };
    ov_exchange.Coverage_Create_Area_Output =
        ov_exchange.Coverage_Create_Line_Output = [](OvWorkArea&) { notes.push_back("coverage"); };
    // Notes the call before it fails with code 24, so a test can tell a failing close from one
    // that was not reached.
    ov_exchange.Coverage_Close_Output = [](OvWorkArea&) {
      notes.push_back("coverage closed");
      ov_check(24);
    };
  }

  // Static because the replacement functions capture nothing and so cannot reach the fixture
  // object. The values carry over from test to test, which is why take_notes resets them.
  inline static Names notes;
  inline static bool has_shapefiles = false;
  ScratchFolder folder;

 private:
  // Copied while the fixture is constructed, before a test body can call take_notes, and written
  // back by the destructor.
  const OvExchange exchange_ = ov_exchange;
};

TEST_F(SinksTest, TablesKeepTheirColumns) {
  params.outputs.cx = params.outputs.pc = params.outputs.px = params.outputs.ct = true;
  params.outputs.par = params.outputs.lpr = params.outputs.npr = true;
  ov_output_open_areas(work);
  const OvChainRow chain{1, 2, 3};
  OvVertex vertex{};
  vertex.at = {-5, 1234567890123};
  vertex.weight = 2.5f;
  vertex.uses = 4;
  ov_table_cx(work, chain, vertex);
  ov_table_pc(work, 2, 3, -1, 4, 5);
  ov_table_px(work, 2, 3, 1, 4, {5, -6});
  ov_table_px(work, 2, 3, 1, 4, {1234567890123, 7});
  ov_table_ct(work, chain, 4, 5);
  ov_table_par(work, 2, 1, -7);
  ov_table_par(work, 2, 1, 8, 9);
  ov_table_lpr(work, 1, 2, -7);
  ov_table_npr(work, 4, 1, 123456789);
  // Nine rows have been written by now but the count is five, which is what one cx, one pc, two px
  // and one ct row add up to.
  EXPECT_EQ(ov_table_rows(work), 5);
  ov_output_close_areas(work);
  // Closing does not yet give the file its final name; that happens in ov_output_put_in_place.
  EXPECT_FALSE(exists("run.cx"));
  ov_output_put_in_place(work);
  // The 13-digit y fills its column here and runs straight into the x of -5, while run.px keeps a
  // blank in front of the same number.
  EXPECT_EQ(read("run.cx"),
            "        1        2        3          -51234567890123    2.500000    4\n");
  EXPECT_EQ(read("run.pc"), "        2        3       -1        4        5\n");
  EXPECT_EQ(read("run.px"),
            "        2         3         1         4           5           -6\n"
            "        2         3         1         4 1234567890123            7\n");
  EXPECT_EQ(read("run.ct"), "        1        2        3        4        5\n");
  EXPECT_EQ(read("run.par"),
            "         2         1        -7\n"
            "         2         1         8         9\n");
  EXPECT_EQ(read("run.lpr"), "        1         2        -7\n");
  EXPECT_EQ(read("run.npr"), "        4         1 123456789\n");
}

TEST_F(SinksTest, AnnouncesWhatItOpens) {
  KN_EngineState& engine = KN_EngineState_Get();
  engine.log_switch_read = engine.logging = true;
  params.log_run = true;
  params.outputs.cx = params.outputs.par = params.outputs.area_shapefile = true;
  take_notes();
  const std::string path = folder.path / "log";
  work.log = std::fopen(path.c_str(), "w");
  ov_output_open_areas(work);
  ov_output_open_lines(work);
  // Closing flushes the stream, so the read below sees the whole text.
  std::fclose(work.log);
  // The engine state is shared by the whole process, so the switches are cleared before other
  // tests run.
  engine.log_switch_read = engine.logging = false;
  const std::string root = params.output_root;
  // The par table has one schema for areas and another for lines, while cx has the same in both.
  // The shapefile is announced by name alone, and only when areas are opened, since only
  // area_shapefile is on.
  EXPECT_EQ(read("log"), "  " + root + ".cx, schema: Chain, Left, Right, X, Y\n  " + root +
                             ".shp\n  " + root + ".par, schema: Polygon, Layer, Old_Polygon\n  " +
                             root + ".cx, schema: Chain, Left, Right, X, Y\n  " + root +
                             ".par, schema: Chain, Layer, Left_Old_Polygon, Right_Old_Polygon\n");
}

TEST_F(SinksTest, ShapefilesFollowTheResultKind) {
  take_notes();
  params.outputs.line_shapefile = params.outputs.area_shapefile = true;
  params.result_kinds = 1;
  ov_output_open_areas(work);
  ov_output_close_areas(work);
  params.result_kinds = 2;
  set_root("run_a");
  ov_output_open_areas(work);
  ov_output_close_areas(work);
  set_root("run_l");
  ov_output_open_lines(work);
  ov_output_close_lines(work);
  // With result_kinds 1 the area pass creates both shapefiles, the one for lines under the root
  // with _l added, and one close is noted for the pair. With 2 each pass creates just its own,
  // under the root as it stands.
  EXPECT_EQ(notes, (Names{"run_l", "run", "closed", "run_a", "closed", "run_l", "closed"}));
}

TEST_F(SinksTest, PlanFollowsTheWorkingCode) {
  switch_on({&OvOutputs::channels, &OvOutputs::npr, &OvOutputs::arc_refs, &OvOutputs::node_refs});
  // The plan is taken while the sinks are open, and they are closed again so that the next code
  // starts afresh.
  const auto plan = [&](int32_t code) {
    params.code = OvOpCode{code};
    ov_output_open_areas(work);
    const OvSinkPlan plan = ov_output_plan(work);
    ov_output_close_areas(work);
    return plan;
  };
  EXPECT_TRUE(plan(17).node_references);
  EXPECT_TRUE(plan(17).rings);
  EXPECT_FALSE(plan(17).arcs);
  EXPECT_FALSE(plan(9).rings);
  EXPECT_TRUE(plan(5).region_references);
  EXPECT_FALSE(plan(5).node_references);
  ov_output_put_in_place(work);
  // No npr row was written, yet the table appears as an empty file. Existence is asked separately
  // because read gives the same empty string for a missing file.
  EXPECT_TRUE(exists("run.npr"));
  EXPECT_EQ(read("run.npr"), "");
  EXPECT_TRUE(plan(10).arcs);
  EXPECT_TRUE(plan(10).area_source_check);
  EXPECT_TRUE(plan(6).region_mode);
  EXPECT_TRUE(plan(63).one_sided);

  params.markers.merges_area_errors = true;  // its arcs are referred to by the lines that follow
  EXPECT_FALSE(plan(18).arc_references);
  params.markers = {};
  switch_on({&OvOutputs::cx});
  params.pre_overlay_pass = true;
  std::filesystem::remove(folder.path / "run.cx");
  EXPECT_TRUE(plan(0).arcs);
  EXPECT_FALSE(exists("run.cx"));
}

// Line records of a run that asks for both are still written while its points are.
TEST_F(SinksTest, LinesStayOpenWhilePointsAreWritten) {
  switch_on({&OvOutputs::channels, &OvOutputs::npr});
  params.result_kinds = 2;
  ov_output_open_lines(work);
  ov_table_npr(work, 1, 1, 1);
  // The new root gives the point files names of their own, while the line files opened under the
  // old root stay open.
  set_root("run_p");
  ov_output_open_points(work);
  ov_output_line_add_vertex(work, {.at = {1, 2}}, 0);
  ov_output_write_record(work, OvSlot::line);
  ov_output_close_points(work);
  ov_output_close_lines(work);
  ov_output_put_in_place(work);
  EXPECT_EQ(record("run.rte", 1).size(), 14u);
  // One row: columns of 9, 10 and 10 characters and the line end make 30, so opening the points
  // neither cut nor lengthened the table of the lines.
  EXPECT_EQ(read("run.npr").size(), 30u);
}

TEST_F(SinksTest, FailedRunsLeaveNothingOpen) {
  take_notes();
  switch_on(
      {&OvOutputs::area_shapefile, &OvOutputs::coverage, &OvOutputs::database, &OvOutputs::cx});
  // The shapefile and the coverage have already been created when the database ends the opening,
  // so this leaves sinks half open for the abandoning below.
  EXPECT_EQ(thrown_code([&] { ov_output_open_areas(work); }), OV_DATABASE);
  ov_table_cx(work, {1, 2, 3}, {});
  ov_output_abandon_sinks(work);
  // Abandoning calls neither close function: the notes still hold just the two creations, and no
  // file remains in the folder.
  EXPECT_EQ(notes, (Names{"run", "coverage"}));
  EXPECT_TRUE(std::filesystem::is_empty(folder.path));

  params.outputs.database = false;
  ov_output_open_areas(work);
  EXPECT_EQ(thrown_code([&] { ov_output_close_areas(work); }), 24);
  switch_on({&OvOutputs::ct});
  // The folder named here does not exist, so the table cannot be created and opening itself fails.
  set_root("missing/run");
  EXPECT_EQ(thrown_code([&] { ov_output_open_areas(work); }), OV_TABLE_CT);
  switch_on({&OvOutputs::lpr});
  // A directory occupies the final name. Writing and closing still succeed, and only putting the
  // table in place fails.
  std::filesystem::create_directory(folder.path / "taken.lpr");
  set_root("taken");
  ov_output_open_lines(work);
  ov_table_lpr(work, 1, 2, 3);
  ov_output_close_lines(work);
  EXPECT_EQ(thrown_code([&] { ov_output_put_in_place(work); }), OV_TABLE_PARENTAGE);
}

TEST_F(SinksTest, LabelsLeaveTheTablesOfTheirPolygons) {
  switch_on({&OvOutputs::par});
  // With this marker the points write to run_p.par although the root stays the same, so their rows
  // do not mix with those of the areas.
  params.markers.points_after_areas = true;
  ov_output_open_areas(work);
  ov_table_par(work, 1, 1, 7);
  ov_output_close_areas(work);
  ov_output_open_points(work);
  ov_table_par(work, 1, 1, 2, 8);
  ov_output_close_points(work);
  ov_output_put_in_place(work);
  EXPECT_EQ(read("run.par"), "         1         1         7\n");
  EXPECT_EQ(read("run_p.par"), "         1         1         2         8\n");
}

}  // namespace
