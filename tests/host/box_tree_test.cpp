/*
 * Checks the box tree against a plain scan over the same boxes, for every size from 0 to 299.
 */
#include "host/box_tree.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "host/mbr.h"

namespace {

TEST(BoxTree, FindsWhatAScanFinds) {
  std::mt19937 random(1);
  const auto random_box = [&] {
    const double x = random() % 50, y = random() % 50;
    return KN_Mbr{x, y, x + random() % 6, y + random() % 6};
  };
  std::vector<KN_Mbr> boxes;
  std::vector<int32_t> found;
  // Box 100 has no valid xmin and must turn up in each search. The result vector is reused, so
  // find has to replace its contents, in ascending order.
  for (; boxes.size() < 300;
       boxes.push_back(boxes.size() == 100 ? KN_Mbr{NAN, 0, 0, 0} : random_box())) {
    const KN_Mbr wanted = random_box();
    std::vector<int32_t> scanned;
    for (int32_t i = 0; i < std::ssize(boxes); ++i)
      if (std::isnan(boxes[i].xmin) || KN_Mbr_Meets(boxes[i], wanted)) scanned.push_back(i);
    KN_BoxTree(boxes).find(wanted, found);
    ASSERT_EQ(found, scanned);
  }
}

}  // namespace
