/*
 * Checks the lists of z and m values that a vertex holds for the features passing it. make()
 * builds a list in the pools of the run from the nodes that entry() fills in. The tests merge,
 * copy, compare or interpolate such lists and read the outcome mostly through z_values(), which
 * takes a null list as an empty one.
 */
#include "ovproc/base/vertex_attrs.h"

#include <gtest/gtest.h>

#include "tests/ovproc/store_fixture.h"

namespace {

class VertexAttrsTest : public testing::Test {
 protected:
  OvAttrList* make(std::initializer_list<OvVertexAttr> entries) {
    OvAttrList* list = ov_take<OvAttrList>(run.work.pools, OV_POOL_LIST_HEADER);
    *list = {};
    for (const OvVertexAttr& entry : entries) {
      OvVertexAttr* added = ov_take<OvVertexAttr>(run.work.pools, OV_POOL_VERTEX_ATTR);
      *added = entry;
      ov_vattr_insert(*list, added);
    }
    return list;
  }

  static OvVertexAttr entry(OvClassKey key, double sequence, int64_t z, int64_t m = 0) {
    return {nullptr, z, m, sequence, key, 0};
  }

  static std::vector<int64_t> z_values(const OvAttrList* list) {
    std::vector<int64_t> values;
    for (const OvVertexAttr* at = list ? list->first : nullptr; at; at = at->next) {
      values.push_back(at->z);
    }
    return values;
  }

  StoreRun run;
};

// Positions beyond 2^24 stay apart: two visits of one feature are two entries.
TEST_F(VertexAttrsTest, MergesByFeatureAndPosition) {
  // A float cannot hold 2^24 + 1 and would round it to 2^24, so the values 11 and 12 would fall
  // together.
  constexpr double kFar = 16777216;
  OvAttrList* a = make({entry(2, 5, 25), entry(1, kFar, 11), entry(2, 3, 23)});
  OvAttrList* b = make({entry(1, kFar + 1, 12), entry(2, 3, 99), entry(3, 1, 31)});
  // Both lists have feature 2 at position 3, and the 23 of the first one wins over the 99. The
  // second list is used up and its pointer becomes null.
  ov_vattr_list_merge(run.work.pools, a, b);
  EXPECT_FALSE(b);
  EXPECT_EQ(z_values(a), (std::vector<int64_t>{11, 12, 23, 25, 31}));

  OvAttrList* same = a;
  ov_vattr_list_merge(run.work.pools, a, same);
  EXPECT_EQ(z_values(a).size(), 5u);

  OvAttrList* copy = ov_vattr_list_copy(run.work.pools, a);
  EXPECT_TRUE(ov_vattr_list_equal(a, copy));
  ++copy->last->m;
  EXPECT_FALSE(ov_vattr_list_equal(a, copy));
  // Two lists without entries do not count as equal.
  OvAttrList *none = make({}), *other_none = make({});
  EXPECT_FALSE(ov_vattr_list_equal(none, other_none));
}

TEST_F(VertexAttrsTest, InterpolatesBetweenNeighbouringVisits) {
  constexpr int64_t kNull = OV_GRID_NULL;
  // Feature 1 passes A at positions 1 and 9, and B at 8; feature 4 is at one end only.
  const OvAttrList* a = make({entry(1, 1, 1000), entry(1, 9, 10, -10), entry(2, 1, kNull, 10),
                              entry(3, 1, -kNull, kNull), entry(4, 1, 5)});
  const OvAttrList* b =
      make({entry(1, 8, 21, -21), entry(2, 2, 7, 21), entry(3, 2, 7, 7), entry(5, 1, 5)});
  // Feature 1 pairs position 9 with 8, not the distant 1. Halfway from 10 to 21 is 15.5 and from
  // -10 to -21 is -15.5, both rounded away from zero. A null of either sign at one end is passed
  // on, and features at one end only drop out.
  const OvAttrList* middle = ov_vattr_interpolate(run.work, a, b, {}, 0.5);
  EXPECT_EQ(z_values(middle), (std::vector<int64_t>{16, kNull, -kNull}));
  EXPECT_EQ(middle->first->m, -16);
  EXPECT_EQ(middle->first->sequence, 8.5);
  EXPECT_EQ(middle->first->next->m, 16);
  EXPECT_EQ(middle->last->m, kNull);

  run.params->markers.point_overlay = true;
  run.params->layers[0].type = OvKind::point;
  EXPECT_FALSE(ov_vattr_interpolate(run.work, a, b, {}, 0.5));
}

}  // namespace
