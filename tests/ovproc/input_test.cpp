/*
 * Feeds small made-up layers to the input stage and checks the mapping, extents, window, counts
 * and log that it leaves behind. A test fills the request through add_image or add_layer; run
 * turns it into params, hands the work area to the stage and returns the thrown code, or 0. The
 * request, the channel cache and work.frame live on between the runs of a test, while params and
 * the pools start afresh, so a test can change a field and run again. The pre-overlay test also
 * supplies phase functions, which pass their result on through a file-level box.
 */
#include "ovproc/input/input.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <limits>
#include <string>
#include <vector>

#include "ovproc/crack/crack.h"
#include "runtime/channels.h"
#include "runtime/context.h"
#include "runtime/engine_state.h"
#include "tests/support/scratch_user.h"
#include "tests/support/thrown_code.h"

namespace {

struct Square {
  double xmin, ymin, side;
};

// Runs the input stage on class images of squares, at a scale of 1000 from the origin.
class InputStage : public testing::Test {
 protected:
  InputStage() {
    KN_ChannelCache_Create(context, 1);
    work.params = &params;
    request.OperationCode = 17;
    request.ChannelOutput = 1;
    request.PointPreference = 1;
    request.HookContext = &context;
    request.GraphPrecisionHook = [](void*, double* xy, double* x, double* y, double* z, double* z0,
                                    double* m, double* m0) {
      *xy = *z = *m = 1000;
      *x = *y = *z0 = *m0 = 0;
      return 0;
    };
    request.StoreCoordModelHook = [](void* to, const OvCoordConversion* model) {
      static_cast<KN_Context*>(to)->model = *model;
      return 0;
    };
  }
  ~InputStage() override { KN_ChannelCache_Destroy(context, 1); }

  // Fills the next free slot, then raises LayerCount. std::string::copy writes no terminating
  // zero, so the name ends where it should because the slot is zero-filled; a slot used twice must
  // be cleared first.
  void add_layer(const std::string& source, int32_t type = 3) {
    source.copy(request.InputFile[request.LayerCount], KN_NAME_SIZE - 1);
    request.LayerType[request.LayerCount++] = type;
  }

  // Record 1 is the header, and square n goes to record n + 1 with feature number n. Without
  // squares the extent stays KN_EMPTY_MBR, which is how a test makes a layer without data.
  void add_image(const std::vector<Square>& squares) {
    KN_ChannelCache& cache = *context.channels.current;
    const std::string name = "cache" + std::to_string(KN_ChannelCache_Next_Name(cache)) + ".reg";
    const int32_t channel = KN_Channel_Open(cache, name.c_str());
    KN_Mbr extent = KN_EMPTY_MBR;
    for (const auto& [x, y, side] : squares)
      extent = {std::min(extent.xmin, x), std::min(extent.ymin, y), std::max(extent.xmax, x + side),
                std::max(extent.ymax, y + side)};
    const double most = KN_EMPTY_MBR.xmin;
    const double header[] = {extent.xmin, extent.ymin, extent.xmax, extent.ymax, most,
                             most,        -most,       -most,       -most};
    KN_Channel_Begin_Record(cache, channel, 1, 18);
    KN_Channel_Write(cache, 1, 18, header);
    int32_t number = 0;
    for (const auto& [x, y, side] : squares) {
      // Ten words here and five vertices of two doubles, 20 words, make up the 30 words of the
      // record. The ring repeats its first vertex to close.
      const int32_t words[10] = {++number, 5};
      const double ring[] = {x, y, x, y + side, x + side, y + side, x + side, y, x, y};
      KN_Channel_Begin_Record(cache, channel, number + 1, 30);
      KN_Channel_Write(cache, 1, 10, words);
      KN_Channel_Write(cache, 11, 20, ring);
    }
    add_layer(name);
  }

  // Releases what an earlier run put into the pools and resets params in place, so that
  // work.params stays valid. The control is loaded before the stage reads params, and the levels
  // are set up before it fills the store. work.frame is not reset, so a run can still find the
  // mapping of the one before.
  int32_t run() {
    KN_PoolSet_Release(work.pools);
    params = {};
    return thrown_code([&] {
      Ovproc_Load_Control(&request, params);
      ov_yskip_init_levels(work);
      ov_input_run(work);
    });
  }

  KN_Context context;
  OverlayControlData request{};
  OvParamBlock params{};
  OvWorkArea work;
};

TEST_F(InputStage, MapsAndLoadsEveryLayer) {
  add_image({{0, 0, 10}, {20, 0, 10}});
  add_image({{5, 5, 20}});
  ASSERT_EQ(run(), 0);
  // At 1000 per unit the first layer reaches x = 30000 and the second lifts y from 10000 to 25000.
  // OvBox lists xmin, xmax, ymin, ymax, unlike the header of an image.
  EXPECT_EQ(params.extent, (OvBox{0, 30000, 0, 25000}));
  EXPECT_EQ(params.layers[1].extent, (OvBox{5000, 25000, 5000, 25000}));
  EXPECT_EQ(context.model.xy.grid_xmax, 30000);
  EXPECT_EQ(work.store.sequence, 2 + 3 * 4);  // with the frame
  EXPECT_EQ(params.layers[1].features, 3);    // counted on from the layer before
  EXPECT_EQ(params.feature_one_layers, 6u);
  EXPECT_STREQ(params.output_root, "cache2");
  EXPECT_FALSE(params.filtering);
}

TEST_F(InputStage, NothingToRunOn) {
  add_image({});
  add_image({});
  ASSERT_EQ(run(), 0);
  EXPECT_TRUE(params.no_features);
  EXPECT_STREQ(params.output_root, "cache2");

  // A run that continues this one finds a mapping; without an earlier run there is none.
  request.OperationCode = 35;
  EXPECT_EQ(run(), 0);
  work.frame = {};
  EXPECT_EQ(run(), OV_XY_SCALE_NOT_POSITIVE);

  request.OperationCode = 17;
  add_image({{7, 7, 0}});  // all data at one point
  EXPECT_EQ(run(), 0);
  EXPECT_FALSE(params.no_features);
  // All corners map to 7 * 1000 = 7000. A box without width or height is opened by 4 grid units at
  // its upper end.
  EXPECT_EQ(params.extent, (OvBox{7000, 7004, 7000, 7004}));
}

TEST_F(InputStage, RefusesCoordinatesThatAreNoNumbers) {
  // std::min and std::max keep their first argument when the second is a NaN, so the y range in
  // the header stays empty and the NaN arrives in the ring alone. It compares false with both
  // bounds, so a test for too small or too large would let it through.
  add_image({{0, std::numeric_limits<double>::quiet_NaN(), 10}});
  EXPECT_EQ(run(), OV_Y_OUT_OF_RANGE);
}

TEST_F(InputStage, RunsWithoutHooks) {
  add_image({{0, 0, 10}});
  request.GraphPrecisionHook = nullptr;
  request.StoreCoordModelHook = nullptr;
  EXPECT_EQ(run(), 0);
  request.HookContext = nullptr;
  EXPECT_EQ(run(), OV_CHANNEL_RECORD);
}

TEST_F(InputStage, TextSourcesBringTheirExtent) {
  const ScratchFolder folder;
  const std::string name = folder.path / "chains";
  add_layer(name + ".cx");
  EXPECT_EQ(run(), OV_TEXT_OPEN);
  // The streams are temporaries that close at the end of their statements, so both texts are
  // complete before the next run. The extent takes the numbers of the .bnd text as they are,
  // without the scale of 1000.
  std::ofstream(name + ".bnd") << "0 1000\n0 500\n";
  std::ofstream(name + ".cx") << "1 1 2 0 0\n";
  EXPECT_EQ(run(), 0);
  EXPECT_EQ(params.extent, (OvBox{0, 1000, 0, 500}));
  request.Tolerance = 201;
  EXPECT_EQ(run(), OV_TOLERANCE_TOO_LARGE);
}

TEST_F(InputStage, RefusesSourcesThatCannotHoldTheLayer) {
  struct Case {
    const char* source;
    int32_t type;
    int32_t code;
    int32_t status;
  };
  const Case cases[] = {
      {"a.cov.region", 2, 17, OV_SOURCE_FOR_LAYER},
      {"a.cov.region", 1, 17, OV_SOURCE_FOR_POINTS},
      {"a.cov.route", 3, 17, OV_SOURCE_FOR_LAYER},
      {"a.cov.section", 1, 17, OV_SOURCE_FOR_POINTS},
      {"lines", 2, 17, OV_SOURCE_TEXT},
      {"lines", 2, 3, 0},
      {"a.cov.region", 3, 17, 0},
  };
  for (const Case& c : cases) {
    request.LayerCount = 0;
    request.OperationCode = c.code;
    // Without the clearing, "lines" copied over "a.cov.section" would read "lines.section".
    std::memset(request.InputFile[0], 0, KN_NAME_SIZE);
    add_layer(c.source, c.type);
    params = {};
    Ovproc_Load_Control(&request, params);
    EXPECT_EQ(thrown_code([&] { ov_input_check_sources(params); }), c.status)
        << c.source << ' ' << c.type;
  }
  // The request still holds the last case, which passes the check, so this run gets as far as
  // opening the source.
  EXPECT_EQ(run(), OV_COVERAGE_OPEN);  // there is no such coverage
}

TEST_F(InputStage, ALayerCanBeTheWindow) {
  add_image({{0, 0, 100}});
  add_image({{20, 30, 10}});
  request.TileLayer = 2;
  request.ClipToTileLayer = 1;
  ASSERT_EQ(run(), 0);
  EXPECT_TRUE(params.filtering);
  // The square of layer 2 covers 20000 to 30000 by 30000 to 40000; the window is that, grown by 4
  // grid units on each side.
  EXPECT_EQ(params.window, (OvBox{19996, 30004, 29996, 40004}));
  // There are two layers, so 33 names none; the run goes on without a window and does not fail.
  request.TileLayer = 33;
  ASSERT_EQ(run(), 0);
  EXPECT_FALSE(params.filtering);
}

// The title replaces as many underscores as it has letters, from the third on, so the heading
// stays 45 wide for titles of up to 43.
std::string section(const std::string& title) {
  return std::string(45, '_').replace(2, title.size(), title) + "\n";
}

TEST_F(InputStage, ReportsToTheRunsLog) {
  add_image({{0, 0, 10}});
  request.Weight[0] = request.Rank[0] = 1;
  request.Tolerance = 0.01;
  request.DangleDistance = -1;
  request.LogSwitch = 1;
  request.DatabaseOutput = 1;
  std::strcpy(request.OutputRoot, "result");
  std::strcpy(request.Dataset, "towns");
  request.FeatureType[0] = 2;
  request.FeatureType[1] = 8;

  KN_EngineState& engine = KN_EngineState_Get();
  engine.log_switch_read = engine.logging = true;
  char* text = nullptr;
  std::size_t size = 0;
  work.log = open_memstream(&text, &size);
  ASSERT_EQ(run(), 0);
  Ovproc_Print_Control(work);
  // Closing the stream brings text and size up to date. The buffer then belongs to the caller,
  // hence the copy and the free.
  std::fclose(work.log);
  engine.log_switch_read = engine.logging = false;
  std::string log(text, size);
  std::free(text);
  // Cuts from one heading up to the next, which stays. The next heading is searched from the start
  // of the log, so it must not occur before the section that is cut.
  const auto leave_out = [&log](const char* section, const char* next) {
    const std::size_t start = log.find(section);
    log.erase(start, log.find(next) - start);
  };
  leave_out("\n__INITIAL MEMORY", "\n__TOLERANCES");  // the machine's own figures
  leave_out("__UNIFORM GRID", "\n__CONTROL");

  // Four sides of the square and two segments of the frame give the 6 segments, and two vertices
  // for each give 12.
  const std::string expected = "\n" + section("COORDINATE CONVERSION") +
                               "\n"
                               "  Original Extent: 0.000000,10.000000,0.000000,10.000000\n"
                               "  Converted Extent: 0,10000,0,10000\n"
                               "  XY-Scale Factor: 1000.000000\n"
                               "  X-Origin, Y-Origin: 0.000000 0.000000\n"
                               "  Z-Scale Factor: 1000.000000\n"
                               "  Z-Origin: 0.000000\n"
                               "  M-Scale Factor: 1000.000000\n"
                               "  M-Origin: 0.000000\n"
                               "\n" +
                               section("TOLERANCES") +
                               "\n"
                               "            XY External            XY Internal\n"
                               "            -----------            -----------\n"
                               "  In :  0.0100000000000000 10.0000000000000000\n"
                               "  Out:  0.0100000000000000 10.0000000000000000\n"
                               "  Min:  0.0019000000000000  1.8999999999999999\n"
                               "  C/C:  0.0141421356237310 14.1421356237309510\n"
                               "\n"
                               "             Z External             Z Internal\n"
                               "             ----------             ----------\n"
                               "  In :  0.0000000000000000\n"
                               "  Out:                      0.0000000000000000\n"
                               "  Min:  0.0015000000000000  1.5000000000000000\n"
                               "\n" +
                               section("INPUT") +
                               "\n"
                               "  File: cache1\n"
                               "  Layer type: 3\n"
                               "\n"
                               "  12 vertices input\n"
                               "  6 line segments input\n"
                               "\n"
                               "\n" +
                               section("CONTROL") +
                               "\n"
                               "  Tolerance: 0.010000\n"
                               "  Dangle distance: -1.000000\n"
                               "  Point preference: 1\n"
                               "  InputFile: cache1.reg \n"
                               "  Weight: 1.000000\n"
                               "  Rank: 1\n"
                               "  CodeFile:  \n"
                               "  OutputRoot: result\n"
                               "  Dataset: towns\n"
                               "  FeatureType: arc\n"
                               "  Invalid output type";
  EXPECT_EQ(log, expected);
}

// Phases that find the overlap of the boxes which the store holds.
OvBox overlap;
void no_phase(OvWorkArea&) {}
// Grows one box per layer over the points in the store. The boxes start inside out, so the first
// point sets all four bounds; the overlap runs from the larger of the lows to the smaller of the
// highs. Boxes of 0 to 10000 and 5000 to 15000 give 5000 to 10000. The layer number picks the box,
// so there may be no layers but 1 and 2.
void find_overlap(OvWorkArea& work) {
  OvBox boxes[2] = {{INT64_MAX, INT64_MIN, INT64_MAX, INT64_MIN},
                    {INT64_MAX, INT64_MIN, INT64_MAX, INT64_MIN}};
  for (OvHalfSegment* half = ov_yskip_first_inside(work); !half->end_mark;
       half = ov_yskip_next(work, half)) {
    const OvClassRecord& classes = *half->segment()->classes;
    // The class of a box may lie on either side of its edge. One side must hold a class, since the
    // first entry is read without a check.
    const OvClassList& side = classes.left.empty() ? classes.right : classes.left;
    OvBox& box = boxes[ov_key_layer(side.first->key) - 1];
    box = {std::min(box.xmin, half->at().x), std::max(box.xmax, half->at().x),
           std::min(box.ymin, half->at().y), std::max(box.ymax, half->at().y)};
  }
  overlap = {std::max(boxes[0].xmin, boxes[1].xmin), std::min(boxes[0].xmax, boxes[1].xmax),
             std::max(boxes[0].ymin, boxes[1].ymin), std::min(boxes[0].ymax, boxes[1].ymax)};
}
// A phase receives the work area alone, so the result of find_overlap comes here through the
// file-level box.
void write_overlap(OvWorkArea& work) {
  work.params->window = overlap;
}

TEST_F(InputStage, PreOverlayFindsTheWindow) {
  add_image({{0, 0, 10}});  // its corner is the grid's
  add_image({{5, 5, 10}});
  request.PreOverlay = 1;
  request.Tolerance = 0.01;
  std::strcpy(request.CodeFile, "{SEL 1; SEL 2; AND}");
  EXPECT_NE(run(), 0);  // nobody runs the later phases

  OvPhases phases{no_phase, ov_crack_cluster_boxes, find_overlap,
                  no_phase, write_overlap,          no_phase};
  work.phases = &phases;
  ASSERT_EQ(run(), 0);
  EXPECT_TRUE(params.filtering);
  // The squares share 5000 to 10000 in both directions; the window is that, grown by 108 grid
  // units on each side.
  EXPECT_EQ(params.window, (OvBox{4892, 10108, 4892, 10108}));
  EXPECT_EQ(work.store.sequence, 2 + 2 * 4);  // the boxes are gone
  // The pre-overlay shares params with the main run, so code, tolerance, outputs and markers must
  // be those of the main run once it is over.
  EXPECT_EQ(params.code, OV_OP_OVERLAY);
  EXPECT_EQ(params.xy_used, 0.01);
  EXPECT_TRUE(params.outputs.channels && params.markers.feature_overlay && params.pre_overlay);
  EXPECT_FALSE(params.pre_overlay_pass);

  phases.structure = [](OvWorkArea& run) {  // as a selection with NOT does
    run.params->filtering = false;
  };
  ASSERT_EQ(run(), 0);
  EXPECT_FALSE(params.filtering);

  phases.structure = no_phase;
  // The window is then a null box. Filtering by it would keep nothing, so the run goes on without
  // a window.
  phases.write_areas = [](OvWorkArea& run) {  // nothing selected
    run.params->window = {OV_GRID_NULL, -OV_GRID_NULL, OV_GRID_NULL, -OV_GRID_NULL};
  };
  ASSERT_EQ(run(), 0);
  EXPECT_FALSE(params.filtering);
}

TEST_F(InputStage, FrameKnowsTheOutsideOfEachLayer) {
  params.layer_count = 32;
  for (OvLayer& layer : params.layers) {
    layer.type = OvKind::area;
    layer.no_outside = true;
  }
  params.layers[1].no_outside = false;
  params.layers[31].type = OvKind::point;
  params.layers[31].no_outside = false;
  work.frame.mapping.xy.scale = 1;
  ov_start_pools(work);
  ov_yskip_init_levels(work);
  ov_input_init_store(work);
  const OvClassRecord& classes = *ov_yskip_first(work)->segment()->classes;
  EXPECT_TRUE(classes.left.empty());
  // A key holds the layer less one above the feature bits, and feature 1 is the outside, so layers
  // 2 and 32 show as 1 and 31. Layer 1 is an area too, but has no_outside set and so does not come
  // first.
  EXPECT_EQ(classes.right.first->key, (1 << kFeatureBits) + 1);
  EXPECT_EQ(classes.right.last->key, (31 << kFeatureBits) + 1);
  EXPECT_EQ(classes.left_mask, 1u);
  EXPECT_EQ(classes.right_mask, 1u);
}

}  // namespace
