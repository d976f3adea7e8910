/*
 * Runs the whole overlay processor on small layers and checks the channels, statuses and logs that
 * it leaves. A test adds layers to the request of the fixture, calls overlay with an operation
 * code and a selection, and reads features or records back by suffix. Hooks in the request note
 * steps, tolerance and filtering in the static outcome, which listen clears. Request, exchange
 * table and log state outlive a single run, so tests that run several times set back what they
 * changed.
 */
#include "ovproc/run/run.h"

#include <gmock/gmock.h>

#include <cmath>
#include <fstream>
#include <map>
#include <optional>
#include <sstream>

#include "host/service_hooks.h"
#include "ovproc/base/exchange.h"
#include "platform/random.h"
#include "runtime/engine_state.h"
#include "runtime/log.h"
#include "runtime/profile_clock.h"
#include "tests/ovproc/overlay_fixture.h"
#include "tests/support/print_status.h"
#include "tests/support/scratch_user.h"

namespace {

// What a run has told of itself.
struct Outcome {
  int32_t steps = 0, calls = 0;
  // Counts from 1, so the default of 0 refuses no call.
  int32_t refuse_call = 0;
  double tolerance = 0;  // used in the end
  bool filtering = false;
};

class RunDriver : public OverlayTest {
 protected:
  // The hooks are lambdas without captures, which is why they write to a static outcome. They stay
  // in the request for later runs, so calling this again just starts the count anew.
  void listen() {
    outcome = {};
    request.StepsHook = [](void*, int32_t steps) {
      outcome.steps += steps;
      return ++outcome.calls == outcome.refuse_call ? 77 : 0;
    };
    request.SaveWorkAreaHook = [](void*, OvWorkArea* work) {
      outcome.tolerance = work->params->xy_used;
      outcome.filtering = work->params->filtering;
    };
  }

  std::vector<double> areas(const char* suffix = ".poly") {
    std::vector<double> found;
    for (const Feature& feature : features(suffix)) {
      found.push_back(0);
      // Holes run the other way round and have a negative area, so the sum is the area without
      // them.
      for (const Ring& ring : feature) found.back() += ring_area(ring);
    }
    return found;
  }

  inline static Outcome outcome;
};

using Report = std::vector<int32_t>;

TEST_F(RunDriver, LinesMeetWithinTheTolerance) {
  // The last two words of the report tell whether lines were split and whether points were merged:
  // 1, 0 for a crossing, 0, 1 for two ends that meet, and 1, 1 for an end that is pulled onto a
  // line.
  struct Case {
    const char* what;
    Path first, second;
    int32_t rank_of_first = 1;
    Report report;
    std::optional<OvPoint> meet;
  };
  const Path level{{0, 0}, {100, 0}};
  // With equal ranks both sides move: ends at 100 and 105 meet at 102.5, rounded to 103. With
  // ranks 2 and 1 the first end stays at 100, and a distance of 5 is too much. In the last case
  // the foot of (676, 563) on the first line is about (677.6, 564.8), 2.45 away, but rounded to
  // (678, 565) it is 2.83 away, and nothing is joined.
  const Case cases[] = {
      {"a crossing", {{0, 0}, {100, 100}}, {{0, 100}, {100, 0}}, 1, {2, 3, 1, 0}, OvPoint{50, 50}},
      {"an end near a line", level, {{50, 2}, {50, 80}}, 1, {2, 3, 1, 1}, OvPoint{50, 1}},
      {"an end beyond the tolerance", level, {{50, 3}, {50, 80}}, 1, {2, 3, 0, 0}, {}},
      {"ends that meet halfway", level, {{105, 0}, {200, 0}}, 1, {2, 3, 0, 1}, OvPoint{103, 0}},
      {"ends too far apart", level, {{106, 0}, {200, 0}}, 1, {2, 3, 0, 0}, {}},
      {"ends of two ranks too far apart", level, {{105, 0}, {200, 0}}, 2, {2, 3, 0, 0}, {}},
      {"ends of two ranks", level, {{102, 0}, {200, 0}}, 2, {2, 3, 0, 1}, OvPoint{100, 0}},
      {"a rounded foot that lies too far off",
       {{682, 561}, {666, 575}},
       {{676, 563}, {600, 500}},
       1,
       {2, 3, 0, 0},
       {}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    request.LayerCount = 0;
    add_layer(OvKind::line, {{c.first}}, c.rank_of_first);
    add_layer(OvKind::line, {{c.second}});
    ASSERT_EQ(overlay(36, ""), 0);
    EXPECT_EQ(records(".report"), std::vector<Report>{c.report});
    const auto points = features(".pnt");
    EXPECT_EQ(points, c.meet ? std::vector<Feature>{{{*c.meet}}} : std::vector<Feature>{});
  }
}

TEST_F(RunDriver, OverlaysAreas) {
  add_layer(OvKind::area, {{square(0, 0, 100)}});
  add_layer(OvKind::area, {{square(50, 50, 100)}});
  listen();
  ASSERT_EQ(overlay(17, "{SEL 1; SEL 2; OR}"), 0);
  // The squares share 50 by 50, so 2500 is covered twice and 7500 of each once. A reference names
  // polygon, layer and area, and so the middle polygon has two of them.
  EXPECT_EQ(areas(), (std::vector<double>{7500, 2500, 7500}));
  EXPECT_EQ(records(".prf"), (std::vector<Words>{{1, 1, 1}, {2, 1, 1}, {2, 2, 1}, {3, 2, 1}}));
  EXPECT_EQ(outcome.steps, 14);
}

TEST_F(RunDriver, KeepsHoles) {
  Path hole = square(40, 40, 20);
  std::ranges::reverse(hole);
  add_layer(OvKind::area, {{square(0, 0, 100), hole}});
  ASSERT_EQ(overlay(17, "{SEL 1}"), 0);
  const auto polygons = features(".poly");
  ASSERT_EQ(polygons.size(), 1u);
  ASSERT_EQ(polygons[0].size(), 2u);
  EXPECT_EQ(polygons[0][0].size(), 5u);
  EXPECT_EQ(polygons[0][1].size(), 5u);
  EXPECT_EQ(areas(), std::vector<double>{9600});
}

// Parts of an area may overlap, areas of a layer too, and outlines may cross themselves. Whatever
// is covered comes back.
TEST_F(RunDriver, KeepsWhatOverlapsInALayer) {
  const Path first = square(0, 0, 100), second = square(50, 50, 100);
  // The outline crosses itself in (50, 50) and goes round its two triangles in opposite
  // directions. Both count as covered, each with 100 * 50 / 2 = 2500.
  const Path bow = {{0, 0}, {100, 100}, {100, 0}, {0, 100}, {0, 0}};
  const std::pair<std::vector<std::vector<Path>>, std::vector<double>> cases[] = {
      {{{first}, {second}}, {7500, 2500, 7500}},
      {{{bow}}, {2500, 2500}},
  };
  for (const auto& [layer, expected] : cases) {
    for (const int32_t code : {0, 17}) {
      SCOPED_TRACE(testing::Message() << "case " << expected.size() << ", code " << code);
      request.LayerCount = 0;
      add_layer(OvKind::area, layer);
      ASSERT_EQ(overlay(code, "{SEL 1}"), 0);
      EXPECT_EQ(areas(), expected);
    }
  }
  // An overlay draws no boundary within one area.
  request.LayerCount = 0;
  add_layer(OvKind::area, {{first, second}});
  ASSERT_EQ(overlay(OV_OP_SELECT, "{SEL 1}"), 0);
  // One area with two parts this time: a selection keeps the three pieces, and the overlay joins
  // them to 7500 + 2500 + 7500 = 17500.
  EXPECT_EQ(areas(), (std::vector<double>{7500, 2500, 7500}));
  ASSERT_EQ(overlay(OV_OP_OVERLAY, "{SEL 1}"), 0);
  EXPECT_EQ(areas(), std::vector<double>{17500});
}

// The left edge of the second part bounds nothing, but it stands between what has dissolved behind
// it and the outline.
TEST_F(RunDriver, NamesWhatHasDissolvedBehindAnInnerEdge) {
  add_layer(OvKind::area, {{square(0, 0, 100), square(50, 50, 100)}});
  // This square lies wholly where the two parts overlap, from 50 to 100, and touches no part of
  // the outline.
  add_layer(OvKind::area, {{square(60, 60, 20)}});
  ASSERT_EQ(overlay(OV_OP_OVERLAY, "{SEL 1; IDL 2}"), 0);
  EXPECT_EQ(records(".prf"), (std::vector<Words>{{1, 1, 1}, {1, 2, 1}}));
}

TEST_F(RunDriver, SelectsLinesInAreasThatOverlap) {
  add_layer(OvKind::line, {{{{0, 50}, {400, 50}}}});
  add_layer(OvKind::area, {{square(50, 0, 100)}, {square(100, 10, 100)}});
  // The areas cover x from 50 to 150 and from 100 to 200 at this height. The line stays one
  // feature from 50 to 200, with a vertex at every edge it crosses.
  ASSERT_EQ(overlay(OV_OP_SELECT, "{SEL 1; SEL 2; AND}"), 0);
  EXPECT_EQ(features(".rte"),
            (std::vector<Feature>{{{{50, 50}, {100, 50}, {150, 50}, {200, 50}}}}));
}

// Between lines nothing is covered, but what they enclose is an area.
TEST_F(RunDriver, FindsTheAreasBetweenLines) {
  add_layer(OvKind::line, {{square(0, 0, 100)}, {{{0, 0}, {100, 100}}}});
  request.NoGaps = 1;
  for (const int32_t code : {4, 32}) {
    SCOPED_TRACE(code);
    ASSERT_EQ(overlay(code, "{SEL 1}"), 0);
    EXPECT_EQ(areas(), (std::vector<double>{5000, 5000}));
  }
}

// Squares inside each other become polygons; each following run takes the outermost polygons that
// are left and gives the next ones to the level below. The odd levels are the shape's inside.
TEST_F(RunDriver, DissolvesLevelByLevel) {
  add_layer(OvKind::line, {{square(0, 0, 400), square(50, 50, 300), square(100, 100, 200),
                            square(150, 150, 100)}});
  request.LoadWorkAreaHook = KN_Service_Load_WorkArea_Defaults;
  request.SaveWorkAreaHook = KN_Service_Save_WorkArea;
  ASSERT_EQ(overlay(3, "{SEL 1}"), 0);
  ASSERT_EQ(features(".poly").size(), 4u);

  // A copy is needed because dissolve writes to OutputRoot, and strcpy must not copy a buffer onto
  // itself.
  const std::string polygons = request.OutputRoot;
  std::snprintf(request.InputFile[0], KN_NAME_SIZE, "%s.poly", polygons.c_str());
  request.LayerType[0] = 3;
  request.OperationCode = 12;
  const auto dissolve = [&](const char* selection, const std::string& root) {
    std::strcpy(request.CodeFile, selection);
    std::strcpy(request.OutputRoot, root.c_str());
    return Ovproc_Run(request).code;
  };
  // The order matters: each run with XDL takes its input from what the level before has left.
  // After four levels no polygon remains, so the fifth is refused as empty.
  for (int32_t level = 1; level <= 4; ++level) {
    request.ProcessorOption = level;
    ASSERT_EQ(dissolve("{SEL 1; XDL 1}", polygons), 0);
    if (level % 2 == 1) {
      ASSERT_EQ(dissolve("{SEL 1; IDL 1}", "inside"), 0);
    }
  }
  request.ProcessorOption = 5;
  EXPECT_EQ(dissolve("{SEL 1; XDL 1}", polygons), OV_GROUP_EMPTY);
  std::strcpy(request.OutputRoot, "inside");
  // Level 1 is the outer frame, 400 * 400 - 300 * 300 = 70000, and level 3 is 200 * 200 - 100 *
  // 100 = 30000.
  EXPECT_EQ(areas(".reg"), (std::vector<double>{70000, 30000}));
}

// Every result polygon names the sources that cover it, so that together they have the areas of
// all sources.
TEST_F(RunDriver, RandomAreasAddUp) {
  RandomGenerator random;
  for (int32_t round = 0; round < 10; ++round) {
    SCOPED_TRACE(round);
    request.LayerCount = 0;
    double sources = 0, lengths = 0;
    for (int32_t layer = 0; layer < 2; ++layer) {
      std::vector<std::vector<Path>> stars;
      for (int32_t k = 0; k < 15; ++k) {
        // Centres keep 200000 away from the borders, the longest reach of a star, so that
        // coordinates stay between 0 and a million.
        const double x = 2e5 + 6e5 * random.unit(), y = 2e5 + 6e5 * random.unit();
        Path outer, inner;
        for (int32_t spike = 0; spike < 12; ++spike) {
          const double angle = -spike * 0.5235987755982988;
          // The hole reaches 40000 at most. Corners of the outer ring are at least 50000 out and
          // 30 degrees apart, so its sides stay more than 48000 from the centre and the two rings
          // cannot touch.
          const double reach = 5e4 + 1.5e5 * random.unit(), hole = 1e4 + 3e4 * random.unit();
          outer.push_back(
              {std::round(x + reach * std::cos(angle)), std::round(y + reach * std::sin(angle))});
          inner.push_back(
              {std::round(x + hole * std::cos(angle)), std::round(y + hole * std::sin(angle))});
        }
        outer.push_back(outer.front());
        inner.push_back(inner.front());
        std::ranges::reverse(inner);
        for (const Path& ring : {outer, inner}) {
          sources += ring_area(ring);
          for (std::size_t i = 1; i < ring.size(); ++i)
            lengths += std::hypot(ring[i].x - ring[i - 1].x, ring[i].y - ring[i - 1].y);
        }
        stars.push_back({outer, inner});
      }
      add_layer(OvKind::area, stars);
    }
    ASSERT_EQ(overlay(17, "{SEL 1; SEL 2; OR}"), 0);

    const auto polygons = features(".poly");
    for (const Feature& polygon : polygons) {
      for (const Ring& ring : polygon) {
        ASSERT_GE(ring.size(), 4u);
        EXPECT_EQ(ring.front(), ring.back());
        // The first ring of a polygon is its outline with a positive area; those after it are
        // holes. The comparison is by address, so the loops have to go by reference.
        EXPECT_EQ(ring_area(ring) > 0, &ring == &polygon.front());
      }
    }
    const std::vector<double> sizes = areas();
    double covered = 0;
    // A polygon counts once for each source that covers it. For the two squares of OverlaysAreas
    // this gives 7500 + 2500 + 2500 + 7500 = 20000, the sum of both.
    for (const Words& reference : records(".prf")) covered += sizes.at(reference[0] - 1);
    // Rounding and merging shift the outlines a little, so the sums may differ by as much as a
    // shift of one unit along all of them.
    EXPECT_NEAR(covered, sources, lengths);
  }
}

TEST_F(RunDriver, SameInputGivesTheSameBytes) {
  RandomGenerator random;
  std::vector<std::vector<Path>> lines;
  for (int32_t k = 0; k < 1000; ++k) {
    Path line{{1000 * random.unit(), 1000 * random.unit()}};
    for (int32_t i = 0; i < 4; ++i)
      line.push_back({std::clamp(line.back().x + 100 * random.unit() - 50, 0.0, 1000.0),
                      std::clamp(line.back().y + 100 * random.unit() - 50, 0.0, 1000.0)});
    lines.push_back({line});
  }
  add_layer(OvKind::line, lines);
  const auto run = [&] {
    EXPECT_EQ(overlay(5, ""), 0);
    std::vector<std::vector<Words>> channels;
    for (const char* suffix : {".rte", ".arf", ".nrf", ".report"})
      channels.push_back(records(suffix));
    return channels;
  };
  const auto first = run();
  EXPECT_EQ(first[0].size(), 1000u);
  // These blocks stay allocated during the second run, so its own memory is likely to lie
  // elsewhere; a result that depends on addresses would then differ.
  const std::vector<std::vector<int32_t>> unrelated(1000, std::vector<int32_t>(3001));
  EXPECT_TRUE(run() == first);
}

// The far corners make the grid's cells so wide that all other lines lie in one.
TEST_F(RunDriver, OverfullCellsEndTheRunWhereAsked) {
  std::vector<std::vector<Path>> lines{{{{0, 0}, {100, 0}}}, {{{1e9, 1e9}, {1e9 - 100, 1e9}}}};
  // The lines are 100 long with gaps of 200, in rows 300 apart. None meets another, so it is their
  // number alone that overfills the cell.
  for (int32_t k = 0; k < 10050; ++k) {
    const double x = 1e6 + 300 * (k % 100), y = 1e6 + 300 * (k / 100);
    lines.push_back({{{x, y}, {x + 100, y}}});
  }
  add_layer(OvKind::line, lines);
  struct Case {
    int32_t retry_mode, track, status;
    double tolerance;
  };
  // Mode 1 tries again in a plain run, mode 2 only in a run on a track. A run that ends with the
  // overflow does not get as far as saving its settings, so its tolerance stays at the 0 that
  // listen has set.
  for (const auto& [retry_mode, track, status, tolerance] :
       {Case{0, 0, OV_CRACK_OVERFLOW, 0}, Case{2, 0, OV_CRACK_OVERFLOW, 0}, Case{1, 0, 0, 1.9},
        Case{2, 1, 0, 1.9}}) {
    SCOPED_TRACE(retry_mode);
    listen();
    request.CrackRetryMode = retry_mode;
    prepare(5, "");
    EXPECT_EQ((track ? Ovproc_Run_Track(request, track) : Ovproc_Run(request)).code, status);
    EXPECT_EQ(outcome.tolerance, tolerance);
  }
}

TEST_F(RunDriver, ReadsOnlyWhereResultsCanLie) {
  add_layer(OvKind::area, {{square(0, 0, 100)}, {square(800, 0, 100)}});
  add_layer(OvKind::area, {{square(50, 50, 100)}});
  request.PreOverlay = 1;
  listen();
  // What both layers cover lies between 50 and 100, so the square at 800 need not be read. With OR
  // it is a result of its own, the fourth polygon, and filtering has to be off.
  ASSERT_EQ(overlay(17, "{SEL 1; SEL 2; AND}"), 0);
  EXPECT_EQ(areas(), std::vector<double>{2500});
  EXPECT_TRUE(outcome.filtering);
  ASSERT_EQ(overlay(17, "{SEL 1; SEL 2; OR}"), 0);
  EXPECT_EQ(areas().size(), 4u);
  EXPECT_FALSE(outcome.filtering);
}

TEST_F(RunDriver, EmptyLayersGiveEmptyResults) {
  constexpr int32_t kCodes[] = {5, 8, 17, 21, 36};
  add_layer(OvKind::area, {{square(0, 0, 100)}});
  add_layer(OvKind::line, {{{{0, 50}, {200, 50}}}});
  std::map<int32_t, int32_t> steps;
  for (const int32_t code : kCodes) {
    listen();
    EXPECT_EQ(overlay(code, "{SEL 1; SEL 2; OR}"), 0);
    // The steps of the filled layers are the measure for the empty ones: a host that shows
    // progress must get the same total either way.
    steps[code] = outcome.steps;
  }

  request.LayerCount = 0;
  add_layer(OvKind::area, {});
  add_layer(OvKind::line, {});
  for (const int32_t code : kCodes) {
    SCOPED_TRACE(code);
    listen();
    // listen sets this to 0, the very value expected below, so another one is needed to show that
    // the hook was called.
    outcome.tolerance = -1;
    EXPECT_EQ(overlay(code, "{SEL 1; SEL 2; OR}"), 0);
    EXPECT_EQ(outcome.steps, steps[code]);
    EXPECT_EQ(records(".poly").size() + records(".rte").size() + records(".pnt").size(), 0u);
    EXPECT_EQ(records(".report"), std::vector<Report>{Report(4)});
    EXPECT_EQ(outcome.tolerance, 0);  // the settings were saved
  }
}

// The host may stop a run at every step. Nothing of it remains, and the next one is not disturbed.
TEST_F(RunDriver, EndsWhenTheHostRefuses) {
  add_layer(OvKind::area, {{square(0, 0, 100)}});
  add_layer(OvKind::area, {{square(50, 50, 100)}});
  listen();
  ASSERT_EQ(overlay(8, "{SEL 1; SEL 2; OR}"), 0);
  const int32_t calls = outcome.calls;
  const auto thrown = [&] {
    prepare(8, "{SEL 1; SEL 2; OR}");
    try {
      return Ovproc_Run(request);
    } catch (const KN_Status& status) {
      return status;
    }
  };
  // Runs again with a refusal at each call that the full run made. Setting outcome anew also puts
  // its count of calls back to 0.
  for (int32_t call = 1; call <= calls; ++call) {
    SCOPED_TRACE(call);
    outcome = {.refuse_call = call};
    EXPECT_EQ(thrown(), (KN_Status{3, 77}));
  }
  // An abort hook that throws decides the status itself: it gets the 77 of the host, and its own
  // kind 2 arrives in place of 3.
  request.AbortHook = [](int32_t code) { throw KN_Status{2, code}; };
  outcome = {.refuse_call = 2};
  EXPECT_EQ(thrown(), (KN_Status{2, 77}));
  outcome = {};
  EXPECT_EQ(thrown(), KN_OK);
}

// Routes and coverages through an exchange that only says yes.
class CoverageRun : public RunDriver {
 protected:
  // The exchange table is global. Its state is copied when the test object is made, before the
  // test changes it, and goes back here even if an assertion has ended the test early.
  ~CoverageRun() override { ov_exchange = exchange_; }

 private:
  const OvExchange exchange_ = ov_exchange;
};

TEST_F(CoverageRun, EndsWithTheInputWhereThatWritesTheResult) {
  add_layer(OvKind::line, {{{{0, 0}, {100, 0}}}});
  ov_exchange.Coverage_Build_Route_Sections = [](OvWorkArea&, int32_t) {};
  listen();
  EXPECT_EQ(overlay(15, ""), 0);
  // With this code the exchange writes the result during input, so the run ends after one step and
  // without a report.
  EXPECT_EQ(outcome.steps, 1);
  EXPECT_TRUE(records(".report").empty());
}

TEST_F(CoverageRun, LeavesTheLinesOfABuiltCoverageInChannels) {
  add_layer(OvKind::area, {{square(0, 0, 100)}});
  // The line leaves the square at its own vertex (100, 50) and goes on outside. It still has to
  // come back whole, as one feature.
  add_layer(OvKind::line, {{{{50, 50}, {100, 50}, {200, 50}}}});
  request.RecordIdentityHook = [](void*, int32_t, int32_t, int64_t*, int32_t*, const KN_ClassName**,
                                  int32_t* type) {
    *type = 3;
    return 0;
  };
  ov_exchange.Coverage_Build_Regions_By_Class = [](OvWorkArea&) {};
  ASSERT_EQ(overlay(14, "{SEL 1}"), 0);
  EXPECT_EQ(features(".rte"), (std::vector<Feature>{{{{50, 50}, {100, 50}, {200, 50}}}}));
  EXPECT_TRUE(records(".reg").empty());
  EXPECT_TRUE(records(".report").empty());
}

// Logs to a folder of its own.
class LoggedRun : public RunDriver {
 protected:
  using Titles = std::vector<std::string>;

  // Members are set up before this body, so the log files open in the scratch folder. The
  // destructor closes them before that folder goes.
  LoggedRun() {
    KN_LogFile_Open(true, nullptr);
    KN_LogFile_Open_Tracks(1);
    state_.logging = state_.log_switch_read = true;
  }
  ~LoggedRun() override {
    state_.logging = state_.log_switch_read = false;
    KN_LogFile_Close();
    KN_LogFile_Close_Tracks(1);
    KN_ProfileClock_Free_All();
  }

  std::string read(const char* name) {
    std::ifstream file(folder_.path / name);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  // A title stands between two leading underscores and the next one: a line that begins with
  // __INPUT_ gives INPUT.
  static Titles titles(const std::string& log) {
    Titles found;
    std::istringstream lines(log);
    for (std::string line; std::getline(lines, line);)
      if (line.starts_with("__")) found.push_back(line.substr(2, line.find('_', 2) - 2));
    return found;
  }

 private:
  ScratchFolder folder_;
  ScopedVariable temporary_{"KALTMPDIR", folder_.path};
  KN_EngineState& state_ = KN_EngineState_Get();
};

TEST_F(LoggedRun, ShowsItsPhases) {
  const Titles phases{"COORDINATE CONVERSION",
                      "INITIAL MEMORY STATUS X64",
                      "TOLERANCES",
                      "INPUT",
                      "UNIFORM GRID",
                      "CLUSTERING-CRACKING",
                      "CLASSIFICATION",
                      "STRUCTURING",
                      "OUTPUT",
                      "Y-BONE",
                      "REGION-BUILDING",
                      "MEMORY",
                      "END OVERLAY PROCESSOR"};
  add_layer(OvKind::area, {{square(0, 0, 100)}});
  ASSERT_EQ(overlay(8, "{SEL 1}"), 0);
  Titles expected{"CONTROL", "START OVERLAY PROCESSOR"};
  expected.insert(expected.end(), phases.begin(), phases.end());
  const std::string log = read("OvprocLogFile");
  EXPECT_EQ(titles(log), expected);
  EXPECT_NE(log.find("NumIterations 2\n"), std::string::npos);
  EXPECT_NE(log.find("  Normal End\n\n__END"), std::string::npos);

  prepare(8, "{SEL 1}");
  ASSERT_EQ(Ovproc_Run_Track(request, 1), KN_OK);
  // A track writes its start before the control data, the other way round than a plain run, and it
  // does so in a log of its own.
  std::swap(expected[0], expected[1]);
  const std::string track_log = read("OvprocLogFile1");
  EXPECT_EQ(titles(track_log), expected);
  EXPECT_EQ(track_log.find("Normal End"), std::string::npos);
  EXPECT_EQ(read("OvprocLogFile"), log);

  request.LogSwitch = 0;
  EXPECT_EQ(overlay(8, "{SEL 1}"), 0);
  EXPECT_EQ(overlay(8, "{AND}"), OV_CODE_FILE);
  // With the switch off the good run adds nothing, but the failed one still leaves its status.
  EXPECT_EQ(read("OvprocLogFile"), log + "Status 25\n");
}

TEST_F(LoggedRun, TellsHowFarItCameBeforeItFailed) {
  const OvExchange exchange = ov_exchange;
  ov_exchange.Shapefile_Create_Area_Output = [](OvWorkArea&, const char*) {};
  ov_exchange.Shapefile_Create_Point_Output = [](OvWorkArea&, const char*, bool) {};
  ov_exchange.Shapefile_Polygon_Add_Vertex = [](auto&, bool, auto&) { throw OV_SHAPEFILE_WRITE; };
  ov_exchange.Shapefile_Point_Add_Vertex = [](auto&, auto&) { throw OV_SHAPEFILE_WRITE; };
  request.ChannelOutput = 0;
  const auto last_words = [&](const char* selection) {
    EXPECT_EQ(overlay(OV_OP_SELECT, selection), OV_SHAPEFILE_WRITE);
    const std::string log = read("OvprocLogFile");
    // rfind gives npos if the title is missing, and substr would throw on that; the minimum turns
    // it into an empty text.
    return log.substr(std::min(log.size(), log.rfind("OUTPUT___")));
  };
  add_layer(OvKind::area, {{square(0, 0, 100)}});
  request.PolygonShapeOutput = 1;
  EXPECT_THAT(last_words("{SEL 1}"), testing::EndsWith("  Rows: 0\nStatus 31\n"));
  request.LayerCount = 0;
  add_layer(OvKind::point, {{{{50, 50}}}});
  add_layer(OvKind::area, {{square(0, 0, 100)}});
  request.PolygonShapeOutput = 0;
  request.PointShapeOutput = 1;
  // The point was counted before its shape failed, so the log has one point and no shape.
  EXPECT_THAT(last_words("{SEL 1; SEL 2; AND}"),
              testing::EndsWith("  Points: 1, Shapes: 0\nStatus 31\n"));
  // The fixture does not put the table back, so this has to be done here. EXPECT goes on after a
  // failure, and the line is reached all the same.
  ov_exchange = exchange;
}

TEST_F(RunDriver, RefusesWhatItCannotDo) {
  add_layer(OvKind::area, {{square(0, 0, 100)}});
  // Refusals come back as a status from the run; the hook must not be called for them.
  request.AbortHook = [](int32_t code) { ADD_FAILURE() << "no host has ended the run: " << code; };
  request.RuleTypeCount = 1;
  EXPECT_EQ(overlay(21, "{SEL 1}"), OV_RULE_NOT_CHECKED);
  request.RuleTypeCount = 0;
  request.PolygonShapeOutput = 1;
  for (const int32_t code : {OV_OP_UNITE, OV_OP_COPY_LINES, OV_OP_CLIP_LINES, OvOpCode{99}})
    EXPECT_EQ(overlay(code, "{SEL 1}"), OV_OUTPUT_TYPE) << code;  // they have nothing for files
  prepare(OV_OP_OVERLAY, "{SEL 1}");
  std::strcpy(request.OutputRoot, "no such folder/run");
  EXPECT_EQ(Ovproc_Run(request).code, OV_SHAPEFILE_OPEN);
  request.PolygonShapeOutput = 0;
  EXPECT_EQ(overlay(17, "{AND}"), OV_CODE_FILE);
  std::strcpy(request.InputFile[0], "missing.reg");
  EXPECT_EQ(overlay(17, "{SEL 1}"), OV_CHANNEL_RECORD);
}

TEST_F(RunDriver, HostBuiltRequestsAreChecked) {
  add_layer(OvKind::area, {{square(0, 0, 100)}});
  prepare(17, "{SEL 1}");
  EXPECT_EQ(KN_OVPROC_Overlay(&request), KN_OK);
  EXPECT_EQ(areas(), std::vector<double>{10000});

  constexpr KN_Status kRefused{3, OV_REQUEST_LAYERS};
  EXPECT_EQ(KN_OVPROC_Overlay(nullptr), kRefused);
  // Each case starts again from the request that has just worked and spoils one field, so the
  // refusal can be due to that field alone.
  OverlayControlData bad = request;
  bad.LayerCount = 33;
  EXPECT_EQ(KN_OVPROC_Overlay(&bad), kRefused);
  bad = request;
  bad.RuleTypeCount = 51;
  EXPECT_EQ(KN_OVPROC_Overlay(&bad), kRefused);
  bad = request;
  // This leaves no terminating zero in the name, and the request is accepted even so.
  std::ranges::fill(bad.OutputRoot, 'x');
  EXPECT_EQ(KN_OVPROC_Overlay(&bad), KN_OK);
  bad = {};
  bad.LayerCount = 1;
  EXPECT_EQ(KN_OVPROC_Overlay(&bad).kind, 3);
}

}  // namespace
