/*
 * Writes polygons, outlines and references straight through the output functions, without running
 * an overlay, and then has ov_regbuild_cache() form the regions from them. Polygons come first,
 * then the references and outlines, and the build comes last, since it reads what the others have
 * written. References name polygons by their place in the order of writing, counted from 1.
 */
#include <array>

#include "ovproc/output/results.h"
#include "ovproc/output/sinks.h"
#include "ovproc/output/writers.h"
#include "tests/ovproc/overlay_fixture.h"

namespace {

// The polygons and references of an overlay, written by hand.
class RegionBuild : public OverlayTest {
 protected:
  RegionBuild() {
    work.frame.mapping.xy.grid_xmax = work.frame.mapping.xy.grid_ymax = 1000;
    work.frame.mapping.xy.xmax = work.frame.mapping.xy.ymax = 1000;
    params.code = OV_OP_OVERLAY_NONPLANAR;
    params.current = OvKind::area;
    params.area_result = params.outputs.channels = true;
    params.result_kinds = 1;
    std::strcpy(params.base_root, "run");
    std::strcpy(request.OutputRoot, "run");
  }
  // The result lists hang on the work area and are released here, after each test.
  ~RegionBuild() override { ov_output_free_result_lists(work); }

  void write_polygons(const std::vector<Path>& rings) {
    ov_output_open_areas(work);
    for (const Path& ring : rings) {
      add_ring(ring);
      ov_output_write_record(work, OvSlot::polygon);
    }
    // Opened even if there are no rings, so write_outline() may follow any call of this method.
    ov_output_open_outlines(work);
  }
  // Of what several polygons form together.
  void write_outline(const Path& ring) {
    add_ring(ring);
    ov_output_write_outline(work);
  }
  std::vector<int32_t> labels(const char* suffix) {
    std::vector<int32_t> found;
    for (const Words& words : records(suffix)) found.push_back(words[0]);
    return found;
  }

 private:
  void add_ring(const Path& ring) {
    for (const auto& [x, y] : ring) {
      const OvPoint at{static_cast<int64_t>(x), static_cast<int64_t>(y)};
      // The first vertex is recognised by its address, which works only because the loop binds
      // references into the ring. The flag it sets marks the start of a ring.
      ov_output_add_vertex(work, OvSlot::polygon, &ring[0].x == &x, {.at = at});
    }
  }
};

// The outline around the squares from 200 to 300 and from 300 to 400. It keeps the points where
// they meet, (300, 100) and (300, 0), so it has seven points with the closing one and an area of
// 20,000.
const Path kTwoSquares{{200, 0}, {200, 100}, {300, 100}, {400, 100}, {400, 0}, {300, 0}, {200, 0}};

TEST_F(RegionBuild, CopiesOnePolygonAndMergesSeveral) {
  write_polygons({square(0, 0, 100), square(200, 0, 100), square(300, 0, 100)});
  // Features 7 of layer 1 and 1 of layer 2 consist of polygon 1 alone, so regions 1 and 4 are
  // copies of it. Feature 8 has two polygons and takes the first outline, and feature 9, which
  // refers to polygon 0, takes the second, with an area of 50 * 50 = 2500.
  for (const auto& [layer, feature, polygon] :
       {std::array{1, 7, 1}, {1, 8, 2}, {1, 8, 3}, {1, 9, 0}, {2, 1, 1}})
    ov_output_write_prf(work, layer, feature, polygon);
  write_outline(kTwoSquares);
  write_outline(square(500, 0, 50));
  ov_output_close_areas(work);
  ov_regbuild_cache(work);

  EXPECT_EQ(labels(".reg"), (std::vector{1, 2, 3, 4}));
  EXPECT_EQ(labels(".poly"), (std::vector{1, 0, 0}));
  const auto polygons = features(".poly"), regions = features(".reg");
  EXPECT_EQ(regions[0], polygons[0]);
  EXPECT_EQ(regions[3], polygons[0]);
  ASSERT_EQ(regions[1].size(), 1u);
  EXPECT_EQ(regions[1][0].size(), 7u);
  EXPECT_EQ(ring_area(regions[1][0]), 20000);
  EXPECT_EQ(ring_area(regions[2][0]), 2500);
}

TEST_F(RegionBuild, EndsBehindTheFirstLayerWhereOnlyThatHasRegions) {
  write_polygons({square(0, 0, 100)});
  for (const int32_t layer : {1, 3}) ov_output_write_prf(work, layer, 1, 1);
  // Under this code the reference of layer 3 gives no region, although it names the same polygon
  // as that of layer 1.
  params.code = OV_OP_CLIP_AREAS_NONPLANAR;
  ov_regbuild_cache(work);
  EXPECT_EQ(labels(".reg"), std::vector{1});
}

TEST_F(RegionBuild, MergesManyOneAfterTheOther) {
  constexpr int32_t kRegions = 1001;  // the pools are emptied every now and then
  write_polygons({});
  for (int32_t feature = 1; feature <= kRegions; ++feature) {
    // Polygon 0 makes each feature take an outline of its own, so 1001 merges follow each other.
    // All must equal the first, including those made after the pools have been emptied.
    ov_output_write_prf(work, 1, feature, 0);
    write_outline(kTwoSquares);
  }
  ov_regbuild_cache(work);
  const auto regions = features(".reg");
  ASSERT_EQ(regions.size(), kRegions);
  EXPECT_EQ(std::ranges::count(regions, regions.front()), kRegions);
}

}  // namespace
