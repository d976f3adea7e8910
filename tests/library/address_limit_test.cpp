// Where little address space is left, as batch queues leave it, what goes tile by tile succeeds all
// the same. Sanitizers need more than that for themselves.

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

#include <sys/resource.h>

#include <cstdlib>
#include <iostream>

#include "tests/library/session.h"

namespace library {
namespace {

constexpr KN_Mbr kExtent{0, 0, 101, 101};
constexpr const KN_Mbr* kAll = &kExtent;
constexpr KN_OPTION kAny = KN_OPTION_DEFAULT, kUnion = KN_OPTION_UNION;

// Two layers of 2,500 adjoining squares each; a corner of each square is the middle of another.
Data squares() {
  Data data;
  for (const auto& [name, start] : {std::pair("fields", 0), {"soils", 1}})
    for (double x = start; x < 100; x += 2)
      for (double y = start; y < 100; y += 2)
        add(data.add_class(name, KN_CLASS_AREAS), Geometry::polygon, ring_of({x, y, x + 2, y + 2}));
  data.add_class("result", KN_CLASS_AREAS);
  return data;
}

void run_within(rlim_t bytes) {
  const rlimit limit{bytes, bytes};
  ASSERT_EQ(setrlimit(RLIMIT_AS, &limit), 0);
  Session s(squares(), kExtent);
  const auto expect_area = [&](double expected, KN_Status status) {
    EXPECT_EQ(status, KN_OK);
    double area = 0;
    for (const auto& [id, feature] : s.stored("result").features)
      area += shape_area(stored_shape(feature));
    EXPECT_NEAR(area, expected, 0.1);
    std::cerr << testing::PrintToString(status) << ", area " << area << '\n';  // if the test fails
    s.stored("result").features.clear();
  };
  constexpr double kOfOne = 10'000, kOfBoth = 10'199;
  expect_area(kOfBoth, KN_Areas_Overlay_With_Areas_Tiled_SEQ(kAll, s["fields"], s["soils"],
                                                             s["result"], nullptr, kUnion, kAny,
                                                             kAny, kAny, 4, 8, nullptr));
  expect_area(kOfBoth, KN_Areas_Overlay_With_Areas_Tiled_PRL(
                           10, kAll, s["fields"], s["soils"], s["result"], nullptr, kUnion, kAny,
                           kAny, kAny, 5, 8, KN_OVERLAP_NONE, nullptr));
  expect_area(kOfOne, KN_Areas_Dissolve_Tiled(kAll, s["fields"], s["result"], nullptr, kAny, kAny,
                                              4, 8, nullptr));
}

TEST(AddressLimitThreads, LeavesRoomForTilesAndTracks) {
  testing::GTEST_FLAG(death_test_style) = "threadsafe";  // starts this program anew
  const auto run = [] {
    run_within(1'500'000'000);
    std::exit(HasFailure());
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace library

#endif
