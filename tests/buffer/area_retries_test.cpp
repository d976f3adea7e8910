/*
 * Drives area buffers into their recovery and reads from the engine log which retries were made.
 * The fixture writes the setting for the log into a scratch folder, which the environment
 * variables name as the place for configuration and temporary files.
 */
#include <filesystem>

#include "tests/buffer/buffer_fixture.h"
#include "tests/support/scratch_user.h"

namespace {

// With the engine log. The distance is too small to leave a band. An area whose hole is as large as
// itself then leaves nothing until it is simplified, and a sliver never leaves anything.
class AreaRetries : public BufferTest {
 protected:
  AreaRetries() {
    const std::filesystem::path settings = folder.path / "dovrel/Fenwold/Glenvor";
    std::filesystem::create_directories(settings);
    std::ofstream(settings / "LogFile") << "1\n";
    testing::internal::CaptureStdout();
  }
  // Ends the capture in any case, but shows the output only when the test has failed.
  ~AreaRetries() override {
    const std::string said = testing::internal::GetCapturedStdout();
    if (HasFailure()) std::cout << said;
  }

  KN_Status buffer(KN_OPTION planarity) {
    constexpr double kDistance = 0.0001, kFine = kDistance / 100;
    return KN_Buffer_Areas(nullptr, opened(areas), opened(new_areas), kDistance, kFine, planarity,
                           kAny, kAny, kAny);
  }

  // The lines of the log about retries.
  std::string retries() {
    std::ifstream log(folder.path / "OvprocLogFile");
    std::string found;
    for (std::string line; std::getline(log, line);)
      if (line.find("retry --") != line.npos || line.starts_with("No output -"))
        found += line + '\n';
    return found;
  }

  const std::string both = "First retry -- no buffer clean\nSecond retry -- input simplification\n";
  const std::string in_vain = "No output - recovery failed\n";
  const Part square{{20, 20, 5}, {20, 70, 5}, {70, 70, 5}, {70, 20, 5}, {20, 20, 5}};
  const Part sliver{{20, 20}, {70, 20}, {70, 20.0002}, {20, 20}};

  // Must stand before the two variables: they take its path when they are made, and are released
  // before it.
  ScratchFolder folder;
  ScopedVariable configuration{"XDG_CONFIG_HOME", folder.path};
  ScopedVariable temporary{"KALTMPDIR", folder.path};
};

TEST_F(AreaRetries, SimplifyingMendsTheInput) {
  // The second ring is the square itself run backwards, a hole that takes away the whole area. The
  // full 50 by 50 in the result shows that simplifying has dropped it; the band of 0.0001 along
  // 200 of outline adds only 0.02.
  areas.add({Geometry::polygon, {square, reversed(square)}, true}, {{{"name", std::string("a")}}});
  ASSERT_EQ(buffer(kNonPlanar), KN_OK);
  EXPECT_EQ(retries(), both);
  EXPECT_NEAR(area_named(new_areas, "a"), 2500, 0.2);
}

TEST_F(AreaRetries, APlanarBufferHasNone) {
  areas.add({Geometry::polygon, {sliver}});
  EXPECT_EQ(buffer(kPlanar).code, KN_STATUS_BUFFER_FAILED);
  EXPECT_EQ(retries(), in_vain);
}

TEST_F(AreaRetries, AnAreaThatSimplifiesToNothingFailsTheCall) {
  areas.add({Geometry::polygon, {sliver}});
  EXPECT_EQ(buffer(kNonPlanar).code, KN_STATUS_BUFFER_FAILED);
  EXPECT_EQ(retries(), both + in_vain);
}

}  // namespace
