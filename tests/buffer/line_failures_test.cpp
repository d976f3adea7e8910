/*
 * Makes the buffering of lines fail on purpose and checks what is left of the result. A test puts
 * a function into `attempt` that throws or spoils what the real attempt returned, and buffer()
 * runs the engine through it. Areas, log lines and counters then show whether a line was tried
 * again, was dropped or failed the whole call. The recovery tests start from three parallel lines,
 * and retries() hands out only what the log gained since it was last asked, so the order of its
 * calls matters.
 */
#include <atomic>
#include <filesystem>

#include "host/progress.h"
#include "tests/buffer/lines_fixture.h"

namespace {

constexpr double kWhole = 2000 + kCircle;  // the buffer of each of the three lines

// With the engine log.
class LineRecoveryThreads : public LineBufferTest {
 protected:
  // `folder` and `configuration` are set up before this body runs, so the settings land below the
  // folder that the variable names. The lines lie 50 apart, so their buffers of 10 do not touch
  // and the areas add up.
  LineRecoveryThreads() {
    const std::filesystem::path settings = folder.path / "dovrel/Fenwold/Glenvor";
    std::filesystem::create_directories(settings);
    std::ofstream(settings / "LogFile") << "1\n";
    for (const double y : {0, 50, 100}) add_line({{{0, y}, {100, y}}});
    testing::internal::CaptureStdout();
  }
  ~LineRecoveryThreads() override {
    const std::string said = testing::internal::GetCapturedStdout();
    if (HasFailure()) std::cout << said;
  }

  // The first attempts at one line fail.
  void fail(int64_t id, int32_t times, int32_t code = OV_FACE_SIDES) {
    // The count is shared by all copies of the function and atomic, since attempts may run on
    // several threads. The real attempt is made before the throw, and only attempts at line `id`
    // use the count up: with `times` 1 the first throws and the next returns its result.
    attempt = [=, left = std::make_shared<std::atomic<int32_t>>(times)](
                  const KN_LineRun& run, KN_Context& own, KN_BufferLine& line, auto... rest) {
      auto result = KN_Buffer_Lines_Attempt(run, own, line, rest...);
      if (line.id == id && --*left >= 0) throw KN_Status{KN_KIND_PROCESSOR, code};
      return result;
    };
  }

  // The lines about retries and drop-outs since the last time.
  std::string retries() {
    const std::string log = read("OvprocLogFile");
    // exchange() gives the old end of the log and keeps the new one, so each call starts where the
    // last one ended.
    std::istringstream news(log.substr(std::exchange(seen_, log.size())));
    std::string found;
    for (std::string line; std::getline(news, line);)
      for (const char* word : {"retry", "Dropout F", "Recovery"})
        if (line.find(word) != std::string::npos) found += line + '\n';
    return found;
  }

  ScopedVariable configuration{"XDG_CONFIG_HOME", folder.path};

 private:
  std::size_t seen_ = 0;
};

TEST_F(LineRecoveryThreads, ALineThatFailsTakesNothingFromThePile) {
  for (const int64_t id : {2, 3}) {
    fail(id, 1);
    ASSERT_EQ(buffer({}), KN_OK);
    EXPECT_NEAR(area_of(new_areas), 3 * kWhole, 0.1);
    EXPECT_EQ(retries(), "");
  }
  add_line({{{50, 105}, {50.2, 105}}});  // too small to halve a zone for
  fail(4, INT32_MAX);
  ASSERT_EQ(buffer({}), KN_OK);
  EXPECT_NEAR(area_of(new_areas), 3 * kWhole, 0.1);
  EXPECT_EQ(retries(),
            "First retry feature 4 -- mirror feature\n"
            "Second retry feature 4 -- smaller tolerance\n"
            "Third retry feature 4 -- larger tolerance\n"
            "Fourth retry feature 4 -- no buffer clean\n General Dropout Feature 4\n");
  EXPECT_TRUE(read("BufferLogFile.txt").ends_with("name: d \n"));
}

TEST_F(LineRecoveryThreads, ALineThatFailsEveryRetryHalvesTheZoneOrIsDropped) {
  // Five failures are one more than the four retries that the test above finds in the log, which
  // leaves halving the zone.
  fail(2, 5);
  ASSERT_EQ(buffer({kFull, kRound, kNonPlanar}), KN_OK);
  EXPECT_EQ(sequences(), 3);
  EXPECT_NEAR(area_named(new_areas, "b"), kWhole, 3);
  EXPECT_EQ(read("BufferLogFile.txt").find("FEATURE"), std::string::npos);
  // With round ends a line that keeps failing fails the call. With flat ends, below, only that
  // line is lost, and two strips of 2000 remain.
  fail(2, INT32_MAX);
  EXPECT_FALSE(buffer({}).ok());

  for (const KN_OPTION planarity : {kPlanar, kNonPlanar})
    for (const bool tracks : {false, true}) {
      retries();
      ASSERT_EQ(buffer({kFull, kFlat, planarity, kAny, tracks}), KN_OK);
      EXPECT_NEAR(area_of(new_areas), 4000, 0.1);
      EXPECT_TRUE(read("BufferLogFile.txt").ends_with("name: b \n"));
      const std::string again = "Recovery for feature/run 2 Status 109\n";
      EXPECT_TRUE(retries().ends_with(tracks ? again + "First retry -- mirror image\n" + again +
                                                   "Second retry -- smaller tolerance\n" + again +
                                                   "No Recovery for 2\n"
                                             : "clean\nSingleZone Dropout Feature 2\n"));
    }
}

TEST_F(LineRecoveryThreads, OtherCodesFailTheCall) {
  for (const bool tracks : {false, true}) {
    // One failure is enough here: this code is no cause for a retry and comes back as the result,
    // with the line still named in the log.
    fail(2, 1, OV_X_OUT_OF_RANGE);
    EXPECT_EQ(buffer({kFull, kRound, kNonPlanar, kAny, tracks}).code, OV_X_OUT_OF_RANGE);
    EXPECT_TRUE(read("BufferLogFile.txt").ends_with("name: b \n"));
  }
}

// A line that coils around its end has no two sides.
TEST_F(LineRecoveryThreads, TheLogTellsWhichBuffersAreNotCutBackToTheirSide) {
  forget_lines();
  add_line({{{62, 50}, {62, 54}, {58, 54}, {58, 46}, {66, 46}, {66, 58}, {54, 58}, {54, 42}}});
  for (const bool tracks : {false, true}) {
    // The search starts here, so the line that the first pass wrote cannot satisfy the second.
    const std::size_t before = read("OvprocLogFile").size();
    ASSERT_EQ(buffer({kLeft, kFlat, kAny, kAny, tracks}), KN_OK);
    EXPECT_NE(read("OvprocLogFile").find("Status 2/346\n", before), std::string::npos) << tracks;
    EXPECT_EQ(retries(), tracks ? "Recovery for feature/run 1 Status 346\n" : "");
  }
}

TEST_F(LineRecoveryThreads, AMirroredBufferLiesWhereThePlainOneDoes) {
  forget_lines();
  add_line({{{0, 0}, {100, 0}, {100, 40}}}, 10);
  add_line({{{100, 40}, {150, 90}}}, 11);
  for (const KN_OPTION side : {kFull, kLeft, kRight})
    for (const KN_OPTION parts : {kSingle, kMulti}) {
      const Options options{side, side == kLeft ? kRound : kFlat, kPlanar, parts, parts == kMulti};
      // Without an attempt function buffer() takes the plain road, so the one that fail() set in
      // the round before must go.
      attempt = nullptr;
      ASSERT_EQ(buffer(options), KN_OK);
      const Shape plain = together(new_areas);
      fail(1, 1);
      ASSERT_EQ(buffer(options), KN_OK);
      EXPECT_NEAR(area_of(new_areas), shape_area(plain), 1);
      for (const Vertex& at : dense::samples(together(new_areas)))
        ASSERT_LT(dense::distance(at, plain), 0.1) << side;
    }
}

TEST_F(LineRecoveryThreads, APileThatFailsIsDoneLineByLine) {
  // A ring that runs backwards covers nothing, so the pile has no area to show. Full areas at the
  // end and a count of three tell that each line was done by itself.
  std::vector<int32_t> nothing = write_shape({Geometry::polyline, {reversed(box(0, 0, 9, 9))}});
  attempt = [&](const KN_LineRun& run, KN_Context& own, KN_BufferLine& line, auto... rest) {
    auto result = KN_Buffer_Lines_Attempt(run, own, line, rest...);
    KN_Feature feature;
    feature.shape = nothing.data();
    for (KN_LineOutline& outline : result->outlines) outline.shape = KN_KeptShape(feature);
    return result;
  };
  ASSERT_EQ(buffer({}), KN_OK);
  EXPECT_NEAR(area_of(new_areas), 3 * kWhole, 0.1);
  EXPECT_EQ(inside().buffer.stats.buffer_features, 3);
}

// An outline that is not closed makes the dissolve fail with 109.
TEST_F(LineRecoveryThreads, FacesInPlaceOfADissolveLeaveTheHoleOfARingRoad) {
  forget_lines();
  add_line({box(0, 0, 100, 100)});
  add_line({{{40, 50}, {60, 50}}});
  std::vector<int32_t> open = write_shape({Geometry::polyline, {{{20, 75}, {20, 80}}}});
  attempt = [&](const KN_LineRun& run, KN_Context& own, KN_BufferLine& line, auto... rest) {
    auto result = KN_Buffer_Lines_Attempt(run, own, line, rest...);
    KN_Feature feature;
    feature.shape = open.data();
    if (line.id == 1) result->outlines.push_back({KN_KeptShape(feature), {}});
    return result;
  };
  ASSERT_EQ(buffer({}), KN_OK);
  EXPECT_NEAR(area_of(new_areas), 7600 + 400 + 2 * kCircle, 0.1);
  EXPECT_EQ(together(new_areas).parts.size(), 3u);
  EXPECT_EQ(inside().buffer.stats.group_dissolves, 1);
  EXPECT_EQ(inside().buffer.stats.buffer_features, 0);
}

// The code is one for which the engine would try again were it its own.
using LineFailureThreads = LineBufferTest;
TEST_F(LineFailureThreads, EveryCallbackCanStopEveryRoad) {
  constexpr KN_Status kRefusal{KN_KIND_PROCESSOR, OV_FACE_SIDES};
  add_line({{{0, 0}, {30, 0}}});
  add_line({{{30, 0}, {30, 30}}, {{0, 20}, {10, 20}}});
  // Asks ahead of each attempt, so that a refusal can also come from there.
  attempt = [](const KN_LineRun& run, KN_Context& own, auto&... rest) {
    KN_Check(KN_Interrupt_Ask(own, &run.op.graph));
    return KN_Buffer_Lines_Attempt(run, own, rest...);
  };
  opened(lines);
  KN_Engine_Register_CB_Interrupt_Call_Ex(context, [](void* user, void*) {
    auto& told = static_cast<MemoryHost*>(user)->before_callback;
    return told ? told("Interrupt_Call") : KN_OK;
  });
  const Options roads[] = {{},
                           {kLeft, kFlat, kNonPlanar, kSingle},
                           {kFull, kRound, kNonPlanar, kMulti, true},
                           {kRight, kRound, kPlanar, kMulti, true}};
  for (const Options& road : roads) {
    ASSERT_EQ(buffer(2, 1, road), KN_OK);
    const std::vector<Shape> expected = shapes(new_areas);
    refuse_each_callback(kRefusal, [&] {
      const KN_Status status = buffer(2, 1, road);
      // A halved zone would make it three, as above, so a refusal must not be taken for a line
      // that failed.
      EXPECT_LE(sequences(), 2);
      return status;
    });
    EXPECT_TRUE(shapes(new_areas) == expected);
  }
}

}  // namespace
