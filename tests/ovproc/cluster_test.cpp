/*
 * Checks how vertices within a tolerance of one another are brought together in the segment store,
 * and what becomes of the segments on them. A test fills an empty store with arms, other segments
 * or both, sizes the grid, runs a clustering pass and compares the places of the vertices, and
 * mostly the returned count, with worked values. A pass may put another vertex in place of an old
 * one, so a test keeps the number of an arm's far vertex and looks up the near one through it
 * afterwards. Where the whole store matters, expect_sound_store goes over it once the pass is
 * done.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <random>
#include <set>
#include <vector>

#include "ovproc/crack/crack.h"
#include "tests/ovproc/empty_store.h"

namespace {

constexpr double kTolerance = 100;

class ClusterTest : public testing::Test {
 protected:
  // The parameter block must be attached before start, which opens the pools for the parameters as
  // they stand. LowerRanksArePushedAway counts on the extent ending at 1000000.
  ClusterTest() {
    work.params = &params;
    params.cluster_tolerance = kTolerance;
    work.frame.mapping.xy.grid_xmin = work.frame.mapping.xy.grid_ymin = -1000000;
    work.frame.mapping.xy.grid_xmax = work.frame.mapping.xy.grid_ymax = 1000000;
    start(OvKind::area);
  }

  // Throws away the former contents, so half-segments, vertices and numbers from before the call
  // are void. Kind and code are set first because the store is opened for them. The counter of
  // arms runs on.
  void start(OvKind kind, int32_t code = 0) {
    params.current = kind;
    params.code = OvOpCode{code};
    restart_store(work);
    ov_store_add_frame(work, {});
  }

  // A segment from a vertex to a far end of its own, so that the vertex can be followed. Answers
  // the number of the far vertex.
  int32_t add_arm(const OvEnd& end) {
    // The first far end lies at y = 501000 and each later one 1000 higher, beyond the reach of 200
    // that a tolerance of 100 gives, so far ends do not meet one another. Rank 100 is above the
    // other ranks used here.
    OvEnd near = end, far{.at = {end.at.x, 500000 + 1000 * ++arms}, .rank = 100};
    return ov_store_add_segment(work, near, far, {})->partner()->vertex->number;
  }

  // The grid is sized for what the store holds now, and only then does the pass run; its result is
  // the number of merges. Tests that want a further pass call ov_cluster_run directly.
  int32_t cluster() {
    ov_ugrid_size(work);
    return ov_cluster_run(work);
  }

  // A segment appears twice, once for each end, in the order of the sweep. The list is gathered
  // afresh on each call because a pass can drop segments and reorder their ends.
  std::vector<OvHalfSegment*> halves() {
    std::vector<OvHalfSegment*> all;
    for (OvHalfSegment* half = ov_yskip_first_inside(work); !half->end_mark;
         half = ov_yskip_next(work, half)) {
      all.push_back(half);
    }
    return all;
  }

  // The vertex at the other end of an arm.
  const OvVertex& end_of(int32_t far) {
    // The far vertex is found by its number, and its partner then leads to wherever the near end
    // is now. A missing arm fails the test but still yields some vertex, which needs a store that
    // is not empty.
    for (OvHalfSegment* half : halves()) {
      if (half->vertex->number == far) return *half->partner()->vertex;
    }
    ADD_FAILURE() << "no arm " << far;
    return *halves().front()->vertex;
  }

  // What every phase relies on between two passes.
  void expect_sound_store() {
    // Uses are counted from the half-segments themselves and compared with the count each vertex
    // keeps, so a merge that forgets to add or drop a use shows up here.
    std::map<const OvVertex*, int32_t> ends;
    const OvHalfSegment* last = nullptr;
    for (OvHalfSegment* half : halves()) {
      ++ends[half->vertex];
      EXPECT_EQ(half->vertex->cluster, nullptr);
      EXPECT_EQ(half->partner()->partner(), half);
      EXPECT_TRUE(!last || ov_yskip_precedes(last, half));
      // Neighbours in the order that lie at one point must share a vertex, unless their serials
      // differ: two vertices with the same place and serial should have become one.
      EXPECT_TRUE(!last || last->vertex == half->vertex || last->at() != half->at() ||
                  last->vertex->serial != half->vertex->serial);
      last = half;
    }
    for (const auto& [vertex, count] : ends) EXPECT_EQ(vertex->uses, count);
  }

  OvWorkArea work;
  OvParamBlock params{};
  int32_t arms = 0;
};

// Vertices on the X axis, with a tolerance of 100.
TEST_F(ClusterTest, RanksAndWeightsDecideWhereVerticesMeet) {
  constexpr int64_t kEnd = OV_GRID_LIMIT - 1;
  struct Vertex {
    int64_t x;
    double weight;
    int32_t rank;
  };
  // Weights pull the meeting point: (0 * 1 + 52 * 3) / 4 = 39. Without weights the plain mean
  // counts, 25.5, which rounds to 26, as -1.5 rounds to -2. In "two pairs" the centres 35 and 195
  // are less than 200 apart but stay separate in this pass; meeting at 115 would move the outer
  // vertices farther than the tolerance.
  const struct {
    const char* name;
    std::vector<Vertex> vertices;
    std::vector<int64_t> results;
    int32_t merges;
  } cases[] = {
      {"weights", {{0, 1, 2}, {52, 3, 2}}, {39, 39}, 1},
      {"no weights", {{0, 0, 2}, {51, 0, 2}}, {26, 26}, 1},
      {"equal ranks, up to twice the tolerance", {{0, 1, 2}, {200, 1, 2}}, {100, 100}, 1},
      {"equal ranks, farther", {{0, 1, 2}, {201, 1, 2}}, {0, 201}, 0},
      {"a higher rank stays", {{0, 1, 5}, {90, 9, 3}}, {0, 0}, 1},
      {"and does not reach as far", {{0, 1, 5}, {110, 9, 3}}, {0, 110}, 0},
      {"three in a row", {{0, 1, 2}, {90, 1, 2}, {180, 1, 2}}, {90, 90, 90}, 2},
      {"two pairs", {{0, 1, 2}, {70, 1, 2}, {160, 1, 2}, {230, 1, 2}}, {35, 35, 195, 195}, 2},
      {"halves round away from zero", {{-1, 1, 2}, {-2, 1, 2}}, {-2, -2}, 1},
      {"alone at the end of the grid", {{kEnd, 1, 2}, {kEnd - 250, 1, 2}}, {kEnd, kEnd - 250}, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    start(OvKind::area);
    std::vector<int32_t> far;
    for (const Vertex& v : c.vertices) {
      far.push_back(add_arm({.at = {v.x, 0}, .weight = v.weight, .rank = v.rank}));
    }
    EXPECT_EQ(cluster(), c.merges);
    for (std::size_t k = 0; k < far.size(); ++k) {
      EXPECT_EQ(end_of(far[k]).at, (OvPoint{c.results[k], 0})) << k;
    }
    expect_sound_store();
  }
}

// Neither pair may take in the other, and yet both round to one grid point.
TEST_F(ClusterTest, ClustersAtOnePointShareItsVertex) {
  params.cluster_tolerance = 2.687;
  add_arm({.at = {6, 1}, .rank = 4});
  add_arm({.at = {3, 2}});
  add_arm({.at = {4, 0}});
  add_arm({.at = {1, 1}, .rank = 4});
  // The count is left open here. What matters is the check for neighbours at one point, which
  // fails if two clusters rounded to the same place keep a vertex each.
  cluster();
  expect_sound_store();
}

// Ends that fall together may take whole segments with them; all others follow their ends.
TEST_F(ClusterTest, RandomVerticesMeetUntilAllLieApart) {
  std::mt19937 random(7);
  for (const OvKind kind : {OvKind::area, OvKind::line}) {
    for (int32_t round = 0; round < 40; ++round) {
      SCOPED_TRACE(round);
      start(kind);
      const auto draw = [&](int64_t limit) { return static_cast<int64_t>(random() % limit); };
      // The square grows from 500 to 4400 a side while the number of vertices stays at 60, so the
      // rounds go from crowded to sparse.
      const int64_t extent = 500 + 100 * round;
      std::map<int32_t, OvPoint> arms;
      std::vector<OvEnd> ends;
      for (int32_t k = 0; k < 60; ++k) {
        // In line runs about half the vertices get a serial of their own, from -1 down to -60. The
        // others, and all in area runs, have 0 and may merge freely.
        const int32_t serial = kind == OvKind::line && draw(2) ? -k - 1 : 0;
        ends.push_back({.at = {draw(extent), draw(extent)}, .serial = serial, .weight = 0});
        // This map hides the fixture's counter of the same name, which add_arm goes on using.
        arms[add_arm(ends.back())] = ends.back().at;
      }
      for (int32_t k = 0; k < 100; ++k) {
        OvEnd a = ends[draw(60)], b = ends[draw(60)];
        // Two draws may give the same vertex, or two at one place; such a pair would make a
        // segment without length.
        if (a.at != b.at) ov_store_add_segment(work, a, b, {});
      }

      cluster();
      expect_sound_store();
      for (const auto& [far, before] : arms) {
        const OvPoint after = end_of(far).at;
        const double moved = std::hypot(after.x - before.x, after.y - before.y);
        // Rounding the meeting point to the grid can add a little to the tolerance, less than 1.
        EXPECT_LE(moved, kTolerance + 1);
      }

      int32_t passes = 1;
      std::set<std::pair<int64_t, int64_t>> places;
      // The pass above counts as the first. Passes go on until the number of distinct places stays
      // the same from one to the next, with at least two more in any case, and twenty without rest
      // count as failure.
      for (std::size_t last = 0; last != places.size() || passes < 3; ++passes) {
        ASSERT_LT(passes, 20);
        last = places.size();
        ov_cluster_run(work);
        places.clear();
        for (OvHalfSegment* half : halves()) {
          places.insert({half->at().x, half->at().y});
          EXPECT_TRUE(half->at() != half->partner()->at());
        }
      }
      expect_sound_store();
      for (const auto& a : places) {
        for (const auto& b : places) {
          const double distance = std::hypot(a.first - b.first, a.second - b.second);
          // Places are compared without regard to serials, so vertices that share a point but not
          // a serial count as one. Different places must be out of reach even for equal ranks,
          // which is twice the tolerance.
          EXPECT_TRUE(a == b || distance > 2 * kTolerance);
        }
      }
    }
  }
}

// The segment begins at (0, 0), which moves above its other end.
TEST_F(ClusterTest, MovedSegmentsTurnWithTheirSides) {
  for (const int32_t code : {0, 2}) {
    SCOPED_TRACE(code);
    start(OvKind::area, code);
    // From (0, 0) to (-20, 30) is about 36, within 40, so the arm of rank 5 draws the end up to y
    // = 30, past the other end at y = 10.
    params.cluster_tolerance = 40;
    OvClassList left{}, right{}, self{};
    ov_classlist_insert(work.pools, left, 11);
    ov_classlist_insert(work.pools, right, 12);
    ov_classlist_insert(work.pools, self, 13);
    OvEnd low{.at = {0, 0}, .end_piece = true}, high{.at = {-1000, 10}};
    OvHalfSegment* half = ov_store_add_segment(
        work, low, high,
        {.left_mask = 1, .right_mask = 2, .left = &left, .right = &right, .self = &self});
    const int32_t fixed = half->partner()->vertex->number;
    add_arm({.at = {-20, 30}, .rank = 5});

    EXPECT_EQ(cluster(), 1);
    // The order goes by y, so the first half now belongs to the end at (-1000, 10), which did not
    // move. The pointer from before the pass is not used again.
    half = halves()[0];
    ASSERT_EQ(half->vertex->number, fixed);
    EXPECT_EQ(half->partner()->at(), (OvPoint{-20, 30}));
    EXPECT_TRUE(half->partner()->end_piece);
    EXPECT_FALSE(half->end_piece);
    const OvClassRecord& classes = *half->segment()->classes;
    // Turning swaps the left and right classes with their masks and changes the sign of the self
    // key. Under code 2 the ends change places too, but classes, masks and sign stay as they were.
    const bool turned = code != 2;
    EXPECT_EQ(classes.left.first->key, turned ? 12 : 11);
    EXPECT_EQ(classes.right.first->key, turned ? 11 : 12);
    EXPECT_EQ(classes.left_mask, turned ? 2u : 1u);
    EXPECT_EQ(classes.self->first->key, turned ? -13 : 13);
    EXPECT_EQ(half->segment()->sequence_flag, turned);
    expect_sound_store();
  }
}

TEST_F(ClusterTest, OnlyPointsSurviveWithoutLength) {
  OvEnd a{.at = {0, 0}}, b{.at = {60, 0}};
  ov_store_add_segment(work, a, b, {});
  OvEnd from{.at = {500, 0}}, to{.at = {500, 0}};
  // This segment has no length from the start, but its kind says that it is a point, so it
  // outlives the pass. The one from (0, 0) to (60, 0) shrinks to nothing and goes.
  ov_store_add_segment(work, from, to, {.kind = kPointSegment});
  const int32_t far = add_arm({.at = {540, 0}, .rank = 3});

  EXPECT_EQ(cluster(), 2);
  ASSERT_EQ(halves().size(), 4u);
  EXPECT_EQ(end_of(far).at, (OvPoint{540, 0}));
  // Both ends of the point segment and the near end of the arm now use this vertex.
  EXPECT_EQ(end_of(far).uses, 3);
  expect_sound_store();
}

TEST_F(ClusterTest, VerticesWithSerialsMeetWithoutMerging) {
  start(OvKind::line);
  const int32_t first = add_arm({.at = {0, 0}, .serial = -1, .weight = 1});
  const int32_t second = add_arm({.at = {60, 0}, .serial = -2, .weight = 2});
  const int32_t plain = add_arm({.at = {30, 0}, .weight = 3});

  // The centre is (0 * 1 + 60 * 2 + 30 * 3) / 6 = 35. Each meeting counts as a merge, though the
  // three vertices stay apart and keep their own weights and serials.
  EXPECT_EQ(cluster(), 2);
  const OvPoint centre{35, 0};
  EXPECT_EQ(end_of(first).at, centre);
  EXPECT_EQ(end_of(second).at, centre);
  EXPECT_EQ(end_of(plain).at, centre);
  EXPECT_EQ(end_of(first).serial, -1);
  EXPECT_EQ(end_of(second).serial, -2);
  EXPECT_EQ(end_of(plain).serial, 0);
  EXPECT_EQ(end_of(second).weight, 2);
  EXPECT_EQ(end_of(plain).weight, 3);
  expect_sound_store();

  // Nothing changes any more, though they go on meeting.
  const OvVertex* vertex = &end_of(first);
  EXPECT_EQ(ov_cluster_run(work), 2);
  EXPECT_EQ(&end_of(first), vertex);
}

// Three short pieces of a line, from serial -1 to -4, vanish; what hangs on their ends comes to one
// vertex.
TEST_F(ClusterTest, VanishedSegmentsTieTheirEnds) {
  start(OvKind::line);
  OvEnd ends[4];
  std::vector<int32_t> far;
  for (int32_t k = 0; k < 4; ++k) {
    ends[k] = {.at = {20 * k, 0}, .serial = -1 - k, .key = 10 + k};
    far.push_back(add_arm(ends[k]));
  }
  for (int32_t k = 1; k < 4; ++k) {
    OvEnd a = ends[k - 1], b = ends[k];
    // The pieces carry no key, so the four keys expected below can come only from the arms.
    a.key = b.key = 0;
    ov_store_add_segment(work, a, b, {});
  }
  // Differing serials alone would keep the four vertices apart at one point. Here the vanished
  // pieces link them, and only the four arms are left to use the common vertex.
  EXPECT_EQ(cluster(), 3);
  const OvVertex* vertex = &end_of(far[0]);
  for (const int32_t arm : far) EXPECT_EQ(&end_of(arm), vertex);
  EXPECT_EQ(vertex->uses, 4);
  std::vector<OvClassKey> keys;
  for (const OvClassEntry* entry = vertex->classes->first; entry; entry = entry->next) {
    keys.push_back(entry->key);
  }
  EXPECT_EQ(keys, (std::vector<OvClassKey>{10, 11, 12, 13}));
  expect_sound_store();
}

// ... unless that leads out of the extent: then both meet halfway.
TEST_F(ClusterTest, LowerRanksArePushedAway) {
  const int32_t high = add_arm({.at = {0, 0}, .weight = 0, .rank = 5});
  const int32_t low = add_arm({.at = {150, 0}, .weight = 0, .rank = 3});
  const int32_t near = add_arm({.at = {0, 90}, .weight = 0, .rank = 3});
  const int32_t cornered = add_arm({.at = {999990, 0}, .weight = 0, .rank = 3});
  const int32_t wall = add_arm({.at = {999850, 0}, .weight = 0, .rank = 5});
  // The grid must be sized by hand, since the helper would run the other kind of pass.
  ov_ugrid_size(work);

  // The low vertex at 150 is out of merging range but within 200 of the high one, so it is moved
  // to 201, just clear. The cornered one would have to go to 999850 + 201 = 1000051, past the
  // edge, so it meets the wall at the mean, 999920.
  EXPECT_EQ(ov_cluster_merge_repel_run(work), 3);
  EXPECT_EQ(end_of(high).at, (OvPoint{0, 0}));
  EXPECT_EQ(end_of(near).at, (OvPoint{0, 0}));
  EXPECT_EQ(end_of(low).at, (OvPoint{201, 0}));
  EXPECT_EQ(end_of(wall).at, (OvPoint{999920, 0}));
  EXPECT_EQ(end_of(cornered).at, (OvPoint{999920, 0}));
  expect_sound_store();
}

// A run asks its host whether to go on once it has counted so many records and rounds.
TEST_F(ClusterTest, CountsItsRoundsWhereNothingMerges) {
  constexpr int32_t kVertices = 300;
  const auto rounds = [&](double distance) {
    start(OvKind::area);
    for (int32_t k = 0; k < kVertices; ++k)
      add_arm({.at = {static_cast<int64_t>(k * distance), 0}});
    // Set after the store is filled, so that adding the arms is not counted, and high enough not
    // to run out.
    work.pools.memory.poll_countdown = INT32_MAX;
    EXPECT_EQ(cluster(), 0);
    return INT32_MAX - work.pools.memory.poll_countdown;
  };
  // Spacings of 1000 and 250 are both beyond the reach of 200, so neither merges, but the nearer
  // vertices have to cost at least 900 counts more.
  const int32_t alone = rounds(10 * kTolerance), near = rounds(2.5 * kTolerance);
  EXPECT_GE(near - alone, 3 * kVertices);  // collected, made clusters, and looked at
}

}  // namespace
