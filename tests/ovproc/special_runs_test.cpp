/*
 * Checks that a vertex equal to the one before it is dropped while a later return to the same
 * place stays, and that a third segment end at a vertex is noticed.
 */
#include "ovproc/run/special_runs.h"

#include <gtest/gtest.h>

#include "tests/ovproc/store_fixture.h"

TEST(SpecialRuns, DropRepeatedVertices) {
  std::vector<double> xy{1, 2, 1, 2, 1, 3, 1, 2, 1, 2, 1, 2};
  // The vertices are compacted in place and their new number is returned, at two doubles each: six
  // become three here.
  xy.resize(2 * ov_drop_repeated_vertices(xy.data(), 6));
  EXPECT_EQ(xy, (std::vector<double>{1, 2, 1, 3, 1, 2}));
}

TEST(SpecialRuns, SeeWhereALineTouchesItself) {
  StoreRun run;
  run.add({0, 0}, {10, 0});
  run.add({10, 0}, {10, 10});
  EXPECT_FALSE(ov_store_scan_vertex_uses(run.work));
  run.add({10, 0}, {0, 10});
  EXPECT_TRUE(ov_store_scan_vertex_uses(run.work));
}
