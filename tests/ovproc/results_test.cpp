/*
 * Checks what the result lists write to the channels, down to the single word. A test opens
 * channels on the shared work area, adds vertices, ends the feature with ov_output_write_record
 * and reads the record back by channel name and a number that counts from 1. A feature record has
 * ten header words, then 64-bit coordinates, then value entries, then groups of sources. Sources
 * and Values build the linked lists that vertices point to. The last tests replace the list
 * storage with a lender that records sizes and can refuse.
 */
#include "ovproc/output/results.h"

#include <algorithm>
#include <cstdlib>
#include <deque>
#include <random>

#include "ovproc/output/result_lists.h"
#include "tests/ovproc/output_fixture.h"
#include "tests/support/thrown_code.h"

namespace {

constexpr int32_t kNoSource = 0x7C000001;  // the key of an empty value entry
// An entry whose z is kLineEnd is left out of the record together with its other values, while
// kNone just means that there is no z or m.
constexpr int64_t kNone = OV_GRID_NULL, kLineEnd = -OV_GRID_NULL;

// Lists that take nothing from the pools.
struct Sources : OvClassList {
  // A deque leaves its elements in place when it grows at the end, so the pointers set in the
  // constructor stay valid; a vector could move them.
  std::deque<OvClassEntry> entries;

  Sources(std::initializer_list<OvClassKey> keys) : OvClassList{} {
    for (const OvClassKey key : keys) {
      entries.push_back({nullptr, key, 1});
      (last ? last->next : first) = &entries.back();
      last = &entries.back();
    }
  }
  // A copy would keep pointing into the entries of the original.
  Sources(const Sources&) = delete;
};

struct Value {
  OvClassKey key;
  int64_t z = kNone, m = kNone;
  uint32_t point_id = 0;
};

struct Values : OvAttrList {
  std::deque<OvVertexAttr> entries;

  Values(std::initializer_list<Value> values) : OvAttrList{} {
    for (const Value& value : values) {
      entries.push_back({nullptr, value.z, value.m, 0, value.key, value.point_id});
      (last ? last->next : first) = &entries.back();
      last = &entries.back();
    }
  }
  Values(const Values&) = delete;
};

class ResultsTest : public OutputTest {
 protected:
  // Adds one part. Its first vertex carries the flag for a new part, so a further call for the
  // same feature puts a separator in between.
  void add_ring(const std::vector<OvPoint>& ring, const OvClassList* sources = nullptr) {
    for (std::size_t i = 0; i < ring.size(); ++i) {
      const OvOutputVertex vertex{.at = ring[i], .sources = sources};
      ov_output_add_vertex(work, OvSlot::polygon, i == 0, vertex);
    }
  }

  static std::vector<OvPoint> vertices(const Words& record) {
    std::vector<OvPoint> found(record.at(1));
    // The bytes are copied because int32_t words may not be read through an OvPoint pointer.
    std::memcpy(found.data(), &record.at(kFeatureHeaderWords), found.size() * sizeof(OvPoint));
    return found;
  }
};

TEST_F(ResultsTest, WritesPolygonWordForWord) {
  ov_output_open_polygon_channels(work);
  const Sources five{5};
  add_ring({{0, 0}, {0, 10}, {0, 15}, {0, 10}, {10, 10}, {10, 0}, {0, 0}}, &five);
  add_ring({{2, 2}, {4, 2}, {4, 4}, {2, 2}}, &five);
  ov_output_write_record(work, OvSlot::polygon, true);
  // The spike to (0, 15) is gone, so the ten vertices are five of the outer ring, a separator and
  // four of the hole. Word 6 counts the groups, each made of first vertex, length and source: 1,
  // 4, 5 covers the sides that leave vertices 1 to 4, and 7, 3, 5 those that leave 7 to 9.
  // Vertices 5 and 10 end their rings and stay outside the groups.
  const Words expected = RecordWords()
                             .add({0, 10, 1 << 4, 0, 0, 0, 2, 0, 0, 0})
                             .add_long({0, 0, 0, 10, 10, 10, 10, 0, 0, 0})
                             .add_long({kNone, kNone, 2, 2, 4, 2, 4, 4, 2, 2})
                             .add({1, 4, 5, 7, 3, 5});
  EXPECT_EQ(record("run.poly", 1), expected);
}

// Parts go in, vertices come out.
TEST_F(ResultsTest, RemovesSpikesAcrossParts) {
  constexpr OvPoint a{1, 1}, b{2, 7}, c{9, 4}, d{5, 5}, gap = OV_PART_SEPARATOR;
  // A vertex equal to the last but one removes the last, and separators take part in this. In a,
  // b, c, d, c, b, d the second c removes d and the second b removes c, which leaves a, b, d. In
  // the same way the lone part d goes between two separators, and rings that touch in a lose
  // theirs. A last part of one vertex is cut off with its separator.
  const struct {
    std::vector<std::vector<OvPoint>> parts;
    std::vector<OvPoint> expected;
  } cases[] = {
      {{{a, b, a}}, {a}},
      {{{a, b, c, b}}, {a, b}},
      {{{a, b, c, d, c, b, d}}, {a, b, d}},
      {{{a, b, c, a}, {a, d, c, a}}, {a, b, c, a, d, c, a}},  // touching rings join
      {{{a, b, c, a}, {d}, {b, c, d, b}}, {a, b, c, a, gap, b, c, d, b}},
      {{{a, b, c, a}, {d, b, d}}, {a, b, c, a}},
      {{{a}, {b}}, {a}},
  };
  ov_output_open_polygon_channels(work);
  int32_t number = 0;
  for (const auto& [parts, expected] : cases) {
    for (const auto& part : parts) add_ring(part);
    ov_output_write_record(work, OvSlot::polygon);
    EXPECT_EQ(vertices(record("run.poly", ++number)), expected) << number;
  }
}

// Whatever spikes there are, each vertex keeps the values and sources it was added with last.
TEST_F(ResultsTest, KeepsValuesAndSourcesWithTheirVertices) {
  struct Added {
    OvPoint at;
    uint32_t id;  // 0: a separator, or no values
    int32_t sources;
  };
  std::mt19937 random(7);
  const Sources sources[] = {{3}, {3, 8}, {8}, {}};
  params.has_vertex_attrs = true;
  ov_output_open_polygon_channels(work);
  for (int32_t round = 1; round <= 300; ++round) {
    std::vector<Added> kept;
    // A plain model of the expected result: a spike takes off the last vertex, and the new one
    // overwrites its equal before that, so the later values and sources win.
    const auto keep = [&](const Added& vertex) {
      const bool spike = kept.size() > 1 && kept[kept.size() - 2].at == vertex.at;
      spike ? kept.pop_back() : kept.push_back({});
      kept.back() = vertex;
    };
    for (uint32_t id = 1; id <= 40; ++id) {
      const bool new_part = id == 1 || random() % 8 == 0;
      const OvPoint at{static_cast<int64_t>(random() % 3), static_cast<int64_t>(random() % 2)};
      const int32_t source = static_cast<int32_t>(random() % 4);
      const bool marked = random() % 8 == 0;
      // Only the middle entry can reach the record. For a marked vertex none does, which the model
      // notes as id 0.
      const Values values{{2, kLineEnd}, {2, marked ? kLineEnd : kNone, kNone, id}, {4, kLineEnd}};
      if (new_part && !kept.empty()) keep({OV_PART_SEPARATOR, 0, 3});
      keep({at, marked ? 0 : id, source});
      ov_output_add_vertex(work, OvSlot::polygon, new_part,
                           {.at = at, .values = &values, .sources = &sources[source]});
    }
    if (kept.size() > 2 && kept[kept.size() - 2].at == OV_PART_SEPARATOR)
      kept.resize(kept.size() - 2);
    ov_output_write_record(work, OvSlot::polygon);

    const Words written = record("run.poly", round);
    const int32_t count = written.at(1);
    ASSERT_EQ(count, std::ssize(kept));
    ASSERT_EQ(written.at(7), count);
    // Coordinates take four words per vertex. A value entry is just key and point id here, since
    // no stored entry has a z or m, and the groups of three words follow.
    const int32_t* value = &written[kFeatureHeaderWords + 4 * count];
    const int32_t* groups = value + 2 * count;
    for (int32_t i = 0; i < count; ++i, value += 2) {
      EXPECT_EQ(value[0], kept[i].id ? 2 : kNoSource);
      EXPECT_EQ(static_cast<uint32_t>(value[1]), kept[i].id);
      Words found;
      for (int32_t g = 0; g < written.at(6); ++g) {
        const int32_t* group = groups + 3 * g;
        if (i + 1 >= group[0] && i + 1 < group[0] + group[1]) found.push_back(group[2]);
      }
      // Sources belong to the side that leaves a vertex, so the last vertex of a part must not be
      // in any group.
      const bool leaves = i + 1 < count && kept[i + 1].at != OV_PART_SEPARATOR;
      const Words expected[] = {{3}, {3, 8}, {8}, {}};
      EXPECT_EQ(found, leaves ? expected[kept[i].sources] : Words{}) << round << ' ' << i;
    }
  }
}

TEST_F(ResultsTest, StoresOnlyTheValuesThatSomeVertexHas) {
  params.has_vertex_attrs = true;
  work.labels.point = 9;
  ov_output_open_point_channels(work);
  const OvPoint at{-3, 4};
  const auto header = [&](int32_t flags, int32_t values) {
    return RecordWords().add({9, 1, flags, 0, 0, 0, 0, values, 0, 0}).add_long({at.x, at.y});
  };
  // The flags are 1 for z, 2 for m and 4 for the point id. Once one stored entry has a value, the
  // others store it too, as kNone or 0. A negative key marks a further entry of the same vertex.
  // In the fifth case 6 and 8 drop out, so 7 comes first and 9 follows as -9; the flags are 5,
  // because the m that came with key 6 does not count.
  const struct {
    Values values;
    RecordWords expected;
  } cases[] = {
      {{{6, 70}}, header(1, 1).add({6}).add_long({70})},
      {{{6, kNone, -80}}, header(2, 1).add({6}).add_long({-80})},
      {{{6, kNone, kNone, 90}}, header(4, 1).add({6, 90})},
      {{{6, 70, -80, 90}, {7}},
       header(7, 2).add({6}).add_long({70, -80}).add({90, -7}).add_long({kNone, kNone}).add({0})},
      {{{6, kLineEnd, 5}, {7, 1}, {8, kLineEnd}, {9, kNone, kNone, 2}},
       header(5, 2).add({7}).add_long({1}).add({0, -9}).add_long({kNone}).add({2})},
      {{{6}}, header(0, 0)},
      {{}, header(0, 0)},
  };
  int32_t number = 0;
  for (const auto& [values, expected] : cases) {
    ov_output_write_point_record(work, at, &values);
    EXPECT_EQ(record("run.pnt", ++number), Words(expected)) << number;
  }
  ov_output_write_point_record(work, at, nullptr);
  EXPECT_EQ(record("run.pnt", ++number).size(), 14u);
}

TEST_F(ResultsTest, LinesCarryTagsAndLeaveOutLengthenedEnds) {
  work.labels.line = 4;
  params.has_vertex_attrs = true;
  ov_output_open_line_channels(work);
  const Sources pair{-5, 6}, one{6};
  // A list without a usable entry, empty or with kLineEnd alone, marks a lengthened end that is
  // left out. A null list is an ordinary vertex without values and stays.
  const Values lengthened{{5, kLineEnd}}, none{}, value{{5, 1}, {6, 2}};
  const auto add = [&](OvOutputVertex vertex, int32_t tag) {
    ov_output_line_add_vertex(work, vertex, tag);
  };
  add({.at = {0, 0}, .values = &lengthened, .sources = &pair}, 77);
  add({.at = {1, 0}, .values = &value, .sources = &pair}, 0);
  add({.at = {2, 0}, .sources = &pair}, 11);
  add({.at = {1, 0}, .sources = &pair, .new_group = true}, 12);  // lines may turn back
  add({.at = {3, 0}, .sources = &one}, 0);
  add({.at = {4, 0}, .sources = &one}, -13);
  add({.at = {5, 0}, .values = &none, .sources = &one}, 78);
  ov_output_write_record(work, OvSlot::line);
  const auto no_value = [](RecordWords& words) { words.add({kNoSource}).add_long({kNone}); };
  // The header ends with two tags: 11 is the first among the stored vertices that is not 0, and
  // -13 is the last. 77 and 78 have gone with their ends.
  RecordWords expected = RecordWords()
                             .add({4, 5, 1, 0, 0, 0, 5, 6, 11, -13})
                             .add_long({1, 0, 2, 0, 1, 0, 3, 0, 4, 0})
                             .add({5})
                             .add_long({1})
                             .add({-6})
                             .add_long({2});
  for (int32_t i = 0; i < 4; ++i) no_value(expected);
  // Vertices 1 and 2 share a group for each source of the pair. Vertex 3 has the same pair but was
  // added with new_group, so its groups start again; vertex 4 has source 6 alone, and vertex 5
  // ends the line.
  expected.add({1, 2, -5, 1, 2, 6, 3, 1, -5, 3, 1, 6, 4, 1, 6});
  EXPECT_EQ(record("run.rte", 1), Words(expected));

  add({.at = {8, 8}}, 0);
  ov_output_write_record(work, OvSlot::line);
  EXPECT_EQ(record("run.rte", 2),
            Words(RecordWords().add({4, 1, 0, 0, 0, 0, 0, 0, 0, 0}).add_long({8, 8})));
}

TEST_F(ResultsTest, WritesReferencesSeamsPairsAndReport) {
  params.request.TileBoundaryRefs = 1;
  params.outputs.arc_refs = params.outputs.node_refs = true;
  params.markers.points_after_areas = true;
  work.counts = {.iterations = 4, .crack_status = 2, .split = false, .merged = true};
  ov_output_open_polygon_channels(work);
  ov_output_open_binrel(work);
  ov_output_write_prf(work, 1, 2, -3);
  ov_output_write_prf(work, 1, 2, 4);
  ov_output_write_arf(work, 5, 1, 6);
  ov_output_write_nrf(work, 7, 1, 8);
  ov_output_write_tbrf(work, 9, -1, -10, 40);
  ov_output_write_binrel(work, 8, 67108865, -1, 3);
  ov_output_write_report(work);
  ov_output_open_point_channels(work);
  ov_output_write_xprf(work, 1, 1, 2, 9);
  EXPECT_EQ(record("run.prf", 1), (Words{1, 2, -3}));
  EXPECT_EQ(record("run.prf", 2), (Words{1, 2, 4}));
  EXPECT_EQ(record("run.arf", 1), (Words{5, 1, 6}));
  EXPECT_EQ(record("run.nrf", 1), (Words{7, 1, 8}));
  EXPECT_EQ(record("run.tbrf", 1), Words(RecordWords().add({9, -1}).add_long({-10, 40})));
  EXPECT_EQ(record("run.binrel", 1), Words(RecordWords().add({8, 3}).add_long({67108865, -1, 0})));
  EXPECT_EQ(record("run.report", 1), (Words{4, 2, 0, 1}));
  EXPECT_EQ(record("run.xprf", 1), (Words{1, 1, 2, 9}));
  // Points start their references anew, and a stored record keeps its length.
  EXPECT_NE(thrown_code([&] { ov_output_write_prf_point(work, 1, 1, 2, 9); }), 0);
}

// Each group of a request is dissolved by a run of its own, and their regions follow each other.
TEST_F(ResultsTest, RegionsOfLaterGroupsGoOn) {
  params.dissolve_mode = 2;
  params.outputs.channels = true;
  work.labels = {.region = 8, .regions = 5};
  // Opening the areas for group 2 or 3 must keep what is in run.reg already, so that group n
  // becomes record n.
  for (int32_t group = 1; group <= 3; ++group) {
    params.request.ProcessorOption = group;
    ov_output_open_areas(work);
    const OvOutputVertex vertex{.at = {group, 0}};
    ov_output_add_vertex(work, OvSlot::region, true, vertex);
    ov_output_write_record(work, OvSlot::region);
    ov_output_close_areas(work);
  }
  for (int32_t group = 1; group <= 3; ++group) {
    const Words written = record("run.reg", group);
    ASSERT_EQ(written.size(), 14u);
    EXPECT_EQ(written[0], 8);
    EXPECT_EQ(vertices(written), (std::vector<OvPoint>{{group, 0}}));
  }
}

// Lends memory that is aligned to words only, and can refuse to.
struct Lender {
  // With lends_nothing the hook reports success but leaves *out untouched, so a status of 0 alone
  // does not prove that there is a block.
  enum Answer { lends, refuses, lends_nothing };

  int32_t lent = 0;  // blocks
  Words sizes{};
  Answer answer = lends;
  int32_t refuses_from = 0;  // words, with an answer other than lends

  static int32_t hook(KN_MemoryCache* cache, int32_t operation, void* block, void** out,
                      int32_t words) {
    Lender& lender = *reinterpret_cast<Lender*>(cache);
    // Blocks are handed out four bytes behind the start of the allocation, so that much is taken
    // off before the pointer goes to free or realloc.
    char* old = block ? static_cast<char*>(block) - 4 : nullptr;
    // Returning a block comes before the test for refusals, so it works whatever the answer is set
    // to.
    if (operation == 3) {
      std::free(old);
      --lender.lent;
      return 0;
    }
    if (lender.answer != lends && words >= lender.refuses_from)
      return lender.answer == refuses ? 267 : 0;
    lender.lent += operation == 1;
    lender.sizes.push_back(words);
    *out = static_cast<char*>(std::realloc(old, std::size_t{4} * words + 4)) + 4;
    return 0;
  }
};

class LentListsTest : public ResultsTest {
 protected:
  LentListsTest() {
    params.request.ListStorageHook = Lender::hook;
    params.request.ListStorageCache = reinterpret_cast<KN_MemoryCache*>(&lender);
    params.has_vertex_attrs = true;
  }

  // Adds so many vertices, the first of the feature included; the first status that is not 0.
  int32_t add(OvSlot slot, int32_t count, const OvAttrList* values = nullptr) {
    return thrown_code([&] {
      for (int32_t i = 0; i < count; ++i) {
        const OvOutputVertex vertex{.at = {i, 0}, .values = values};
        slot == OvSlot::line ? ov_output_line_add_vertex(work, vertex, 0)
                             : ov_output_add_vertex(work, slot, i == 0, vertex);
      }
    });
  }

  Lender lender;
};

TEST_F(LentListsTest, GrowsAndReturnsWhatItBorrows) {
  const Values value{{3, 7}};
  ov_output_open_polygon_channels(work);
  ASSERT_EQ(add(OvSlot::polygon, 1001, &value), 0);
  // The lists start with 500 entries and double, at 4 words per vertex and 6 per value entry: 2000
  // and 3000 words on opening, 4000 and 6000 at vertex 501, 8000 and 12000 at vertex 1001.
  EXPECT_EQ(lender.sizes, (Words{2000, 3000, 4000, 6000, 8000, 12000}));
  ov_output_write_record(work, OvSlot::polygon);
  const Words written = record("run.poly", 1);
  EXPECT_EQ(written.size(), 10u + 1001 * (4 + 3));
  EXPECT_EQ(vertices(written).back(), (OvPoint{1000, 0}));
  // The last value is a z of 7 with its low word first, so the record ends with the upper half, 0.
  EXPECT_EQ(written.back(), 0);
  ov_output_free_result_lists(work);
  EXPECT_EQ(lender.lent, 0);

  lender.sizes.clear();
  ov_output_open_polygon_channels(work);
  ASSERT_EQ(add(OvSlot::polygon, 266001), 0);
  // Doubling alone would go from 256000 to 512000 entries. The last loan of 276000 is just 9999
  // more than needed, so long lists grow in smaller steps.
  EXPECT_EQ(lender.sizes.back(), 276000 * 6);
}

TEST_F(LentListsTest, TellsWhichListWasRefused) {
  // Two values per vertex use up the 500 value entries after 250 vertices, while the vertex list
  // still has room.
  const Values two{{3, 7}, {4, 7}};
  lender.answer = Lender::refuses;
  EXPECT_EQ(thrown_code([&] { ov_output_open_polygon_channels(work); }), OV_RESULT_LISTS);
  // From 3000 words on, the vertex list of 2000 is lent and the value list is not. At 4000 both
  // open, and the first growth fails.
  lender.refuses_from = 3000;
  EXPECT_EQ(thrown_code([&] { ov_output_open_line_channels(work); }), OV_RESULT_VALUE_LIST);
  lender.refuses_from = 4000;
  ov_output_open_polygon_channels(work);
  ov_output_open_line_channels(work);
  EXPECT_EQ(add(OvSlot::polygon, 501), 267);
  EXPECT_EQ(add(OvSlot::line, 501), OV_LINE_VERTEX);
  ov_output_drop_feature(work, OvSlot::polygon);
  ov_output_drop_feature(work, OvSlot::line);
  EXPECT_EQ(add(OvSlot::polygon, 300, &two), OV_RESULT_VALUES);
  EXPECT_EQ(add(OvSlot::line, 300, &two), OV_RESULT_VALUES);

  // Without memory the feature is lost, and the next one finds the slot as new.
  ov_output_drop_feature(work, OvSlot::polygon);
  lender.answer = Lender::lends_nothing;
  EXPECT_EQ(add(OvSlot::polygon, 501), OV_OUTPUT_SPLIT);
  EXPECT_EQ(add(OvSlot::polygon, 500), 0);
  ov_output_write_record(work, OvSlot::polygon);
  // This is record 1, so the failed features have written nothing. Its size is 10 header words and
  // 4 for each of the 500 vertices.
  EXPECT_EQ(record("run.poly", 1).size(), 2010u);
}

}  // namespace
