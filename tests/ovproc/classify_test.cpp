/*
 * Small planar scenes are put into a segment store, classified by a selection program, and the
 * resulting flags, class lists and nodes are compared with answers worked out from the geometry. A
 * test first calls `start`, which empties the store, then adds shapes, then sets the selection
 * text, and only then runs a classifier. Programs are also compiled and printed on their own. The
 * area tests keep their rectangles in a vector as well, so that the features covering a unit
 * square can be found without the store.
 */
#include "ovproc/classify/classify.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "ovproc/classify/selection.h"
#include "ovproc/input/universe_frame.h"
#include "tests/ovproc/empty_store.h"
#include "tests/support/scratch_user.h"
#include "tests/support/thrown_code.h"

namespace {

using Keys = std::set<OvClassKey>;

// Layer 1 adds nothing to the feature number, so key(1, 5) is 5. Higher layers fill the bits above
// `kFeatureBits`, and no range is checked.
constexpr OvClassKey key(int32_t layer, int32_t feature) {
  return (layer - 1) << kFeatureBits | feature;
}

// A null list gives an empty set. Counts are lost, so only the presence of a key is compared.
Keys keys_of(const OvClassList* list) {
  Keys keys;
  for (const OvClassEntry* at = list ? list->first : nullptr; at; at = at->next) {
    keys.insert(at->key);
  }
  return keys;
}

struct Rectangle {
  int32_t layer, feature;
  int64_t xmin, ymin, xmax, ymax;
  // The upper bounds are left out: a rectangle from (0, 0) to (1, 1) covers the square at (0, 0)
  // but not those at (1, 0) or (0, 1).
  bool covers(int64_t x, int64_t y) const {  // the unit square right above that point
    return x >= xmin && x < xmax && y >= ymin && y < ymax;
  }
};

// A store filled by hand with what is planar already. Everything runs in unit steps, so that
// crossings fall on vertices and equal segments merge.
class ClassifyTest : public testing::Test {
 protected:
  // The parameters must be linked before `start`, which restarts the store through `work`.
  ClassifyTest() {
    work.params = &params;
    start(17, {OvKind::area, OvKind::area});
    params.markers.feature_overlay = true;
  }

  // Drops what the store held and adds the frame again, so shapes have to be added after this
  // call. Markers and `tiled_run` are left as they are and carry over from one call to the next
  // within a test.
  void start(int32_t code, const std::vector<OvKind>& layers) {
    params.code = OvOpCode{code};
    params.current = *std::min_element(layers.begin(), layers.end());
    params.rings_needed = true;
    params.layer_count = static_cast<int32_t>(layers.size());
    for (std::size_t k = 0; k < layers.size(); ++k) {
      params.layers[k].type = layers[k];
      params.layers[k].no_outside = true;
      params.feature_one_layers |= ov_layer_bit(static_cast<int32_t>(k) + 1);
    }
    restart_store(work);
    ov_input_add_universe_frame(work);
  }

  void select(const std::string& text) {
    // `copy` returns how many characters it wrote, which is where the terminator belongs. Text
    // that is too long is cut to fit.
    params.selection[text.copy(params.selection, sizeof params.selection - 1)] = '\0';
  }

  // From corner to corner in unit steps, along an axis or a diagonal.
  void add_path(const std::vector<OvPoint>& corners, const OvSides& sides, OvClassKey owner = 0) {
    const auto step = [](int64_t from, int64_t to) { return (to > from) - (to < from); };
    // With `own_vertices` each point of a path gets a fresh number by counting down. Otherwise the
    // serial is 0 for every point, also where paths meet.
    const auto serial = [&] { return own_vertices ? --work.store.serial : 0; };
    OvEnd from{.at = corners.front(), .serial = serial(), .key = owner};
    for (const OvPoint& corner : corners) {
      // The first corner is where `from` already stands, so it adds no segment. A leg from (-2, 2)
      // to (0, 2) adds two.
      while (from.at != corner) {
        const OvPoint next{from.at.x + step(from.at.x, corner.x),
                           from.at.y + step(from.at.y, corner.y)};
        OvEnd to{.at = next, .serial = serial(), .key = owner};
        ov_store_add_segment(work, from, to, sides);
        // The next segment starts with the serial the last one ended with, so both name the same
        // vertex.
        from = {.at = to.at, .serial = to.serial};
      }
    }
  }

  void add(const Rectangle& r) {
    OvClassList inside{};
    ov_classlist_insert(work.pools, inside, key(r.layer, r.feature));
    // With depth counts the layers are not told apart: each rectangle brings a 1.
    const uint32_t mask = params.markers.depth_count ? 1 : ov_layer_bit(r.layer);
    // The path climbs the left side first and runs clockwise, so the inside lies on its right.
    add_path(
        {{r.xmin, r.ymin}, {r.xmin, r.ymax}, {r.xmax, r.ymax}, {r.xmax, r.ymin}, {r.xmin, r.ymin}},
        {.right_mask = mask, .right = &inside});
    ov_classlist_clear(work.pools, inside);
  }

  void add_line(int32_t layer, int32_t feature, const std::vector<OvPoint>& corners) {
    OvClassList self{};
    ov_classlist_insert(work.pools, self, key(layer, feature));
    // In a feature overlay lines carry no layer bits, and their layer is known by the key in
    // `self` alone.
    const uint32_t mask = params.markers.feature_overlay ? 0 : ov_layer_bit(layer);
    add_path(corners, {.left_mask = mask, .right_mask = mask, .self = &self}, key(layer, feature));
    ov_classlist_clear(work.pools, self);
  }

  // The sweep meets both halves of a segment, and only the first is passed on, so `visit` runs
  // once per segment. The frame is left out.
  template <class Visit>
  void for_each_segment(Visit visit) {
    for (OvHalfSegment* half = ov_yskip_first_inside(work); !half->end_mark;
         half = ov_yskip_next(work, half)) {
      if (half->is_first()) visit(*half, *half->segment());
    }
  }

  // `from` must be the end that the sweep meets first: (0, 0) to (0, 1) is found, the reverse is
  // not.
  const OvSegmentRecord& segment(const OvPoint& from, const OvPoint& to) {
    const OvSegmentRecord* found = nullptr;
    for_each_segment([&](const OvHalfSegment& half, const OvSegmentRecord& record) {
      if (half.at() == from && half.partner()->at() == to) found = &record;
    });
    EXPECT_TRUE(found);
    return *found;
  }

  // Both halves are looked at, since a node may lie at the upper end of a segment. Halves at one
  // point follow each other in the sweep, so comparing with the last point is enough to avoid
  // repeats.
  std::vector<OvPoint> nodes() {
    std::vector<OvPoint> points;
    for (OvHalfSegment* half = ov_yskip_first_inside(work); !half->end_mark;
         half = ov_yskip_next(work, half)) {
      if (half->vertex->node && (points.empty() || points.back() != half->at())) {
        points.push_back(half->at());
      }
    }
    return points;
  }

  OvParamBlock params{};
  OvWorkArea work;
  bool own_vertices = false;  // of the lines added
};

class SelectionTest : public ClassifyTest {
 protected:
  // As "S1 S2 O I1,3", or the status.
  std::string compile(const std::string& text) {
    select(text);
    const int32_t status = thrown_code([&] { ov_classify_load_program(work); });
    if (status) return std::to_string(status);
    std::string program;
    for (const OvStatement* at = work.program; at->operation != OV_END; ++at) {
      if (at != work.program) program += ' ';
      // The operation's number picks the letter, so the string has to follow the order of the
      // enumeration.
      program += " SAONIX"[at->operation];
      if (at->operation == OV_SEL) program += std::to_string(at->layer);
      // Statements that dissolve nothing have empty masks and add no text here.
      program += layers(at->idl_mask | at->xdl_mask);
    }
    return program;
  }

  static std::string layers(uint32_t mask) {
    // A full mask is what "A" in the text gives, and it is shown as a star instead of 32 numbers.
    if (mask == 0xFFFFFFFF) return "*";
    std::string list;
    for (int32_t layer = 1; layer <= kMaxLayers; ++layer) {
      if (!(mask & ov_layer_bit(layer))) continue;
      if (!list.empty()) list += ',';
      list += std::to_string(layer);
    }
    return list;
  }

  std::string compile_file(const std::string& text) {
    // The temporary stream is closed at the end of this statement, so the file is complete before
    // it is compiled.
    std::ofstream(code_file) << text;
    return compile(code_file);
  }

  static std::string repeat(const std::string& line, int32_t count) {
    std::string text;
    while (count-- > 0) text += line + "\n";
    return text;
  }

  ScratchFolder folder;
  std::string code_file = folder.path / "code";
};

TEST_F(SelectionTest, CompilesTexts) {
  // Text in braces is the program itself, and other text names a file. Where none can be read, the
  // program is that of an empty text, "S1". A bare number is a status: 57 for a layer that is no
  // number from 1 to 32, 55 for an unknown word, lower case included, and 25 for an operator that
  // lacks operands.
  const struct {
    const char *text, *program;
  } cases[] = {
      {"{SEL 1; SEL 2; OR}", "S1 S2 O"},
      {"{SEL 1 ; SEL 2 ; AND}", "S1 S2 A"},
      {"{SELECT 1; SEL 3 32; OVER;}", "S1 S32 O"},
      {"{SEL 1; IDL 1; IDL 3 32; XDL A;}", "S1 I1,3,32 X*"},
      {"{SEL 1; SEL 2 ; AND; SEL 3}", "S1 S2 A"},  // the word behind a lone ";" does not end
      {"{\t \r\n SEL 1; NOT 7}", "S1 N"},
      {"{}", ""},
      {"{IDL 1}", "I1"},
      {"", "S1"},
      {"no/such/file", "S1"},
      {"/", "S1"},
      {"{SEL 33}", "57"},
      {"{SEL 0}", "57"},
      {"{SEL 99999999999}", "57"},
      {"{SEL -1}", "57"},
      {"{IDL x}", "57"},
      {"{BOX 1}", "55"},
      {"{sel 1}", "55"},
      {"{AND}", "25"},
      {"{NOT}", "25"},
      {"{SEL 1; AND}", "25"},
  };
  for (const auto& c : cases) EXPECT_EQ(compile(c.text), c.program) << c.text;
}

TEST_F(SelectionTest, CompilesFiles) {
  EXPECT_EQ(compile_file("SEL 1\nSEL 2\nOR\n"), "S1 S2 O");
  EXPECT_EQ(compile_file("SEL 1;\r\n\r\nSEL 2; OR;\r\n"), "S1 S2 O");
  const std::string long_line = "SEL 1; " + std::string(70, ' ') + "SEL 2; AND";
  EXPECT_EQ(compile_file(long_line), "S1 S2 A");
  // An empty file gives an empty program, while an empty text gives "S1".
  EXPECT_EQ(compile_file(""), "");

  // One SEL and 198 NOTs are 199 statements, which with the closing OV_END make 200. One more is
  // refused.
  EXPECT_EQ(compile_file("SEL 1\n" + repeat("NOT", 198)).substr(0, 6), "S1 N N");
  EXPECT_EQ(compile_file("SEL 1\n" + repeat("NOT", 199)), "16");
  // Here the depth is the limit: 100 operands may wait at once, and the next one fails with 25
  // although the program is still short enough.
  EXPECT_EQ(compile_file(repeat("SEL 1", 100)).substr(0, 6), "S1 S1 ");
  EXPECT_EQ(compile_file(repeat("SEL 1", 101)), "25");
}

TEST_F(SelectionTest, FollowsTheRun) {
  const std::string text = "{SEL 1; SEL 2; AND; IDL 1; XDL A}";
  params.current = OvKind::point;
  // For points and in the pass before the overlay, the dissolving statements stay in the program
  // but lose their layers.
  EXPECT_EQ(compile(text), "S1 S2 A I X");
  params.current = OvKind::area;
  params.pre_overlay_pass = params.filtering = true;
  EXPECT_EQ(compile(text), "S1 S2 A I X");
  EXPECT_TRUE(params.filtering);
  // A program with NOT switches the filter off, while the one above left it on.
  compile("{SEL 1; NOT}");
  EXPECT_FALSE(params.filtering);
  params.pre_overlay_pass = false;
  params.code = OV_OP_LABEL_COVERAGE;
  // For this operation an empty text gives a program that also dissolves layer 2.
  EXPECT_EQ(compile(""), "S1 I2");
}

TEST_F(SelectionTest, PrintsTheProgram) {
  char* text = nullptr;
  std::size_t size = 0;
  work.log = open_memstream(&text, &size);
  compile("{SEL 1; SEL 12; AND; NOT; SEL 2; OR; IDL 3 1; XDL A}");
  ov_classify_print_program(work);
  // A memory stream sets `text` and `size` reliably only when flushed or closed, so it is closed
  // before they are read. The buffer then belongs to the test and is freed below.
  std::fclose(work.log);
  work.log = nullptr;
  const std::string log(text, size);
  std::free(text);
  EXPECT_EQ(log,
            "  Classification Code\n"
            "  ___________________\n"
            "  SEL 1\n  SEL 12\n  AND\n  NOT\n  SEL 2\n  OR\n  IDL 1 3\n  XDL all\n");
}

// --- Areas ---

struct Expression {
  // `selects` answers for a set of layers what the text should answer. `inner` holds the layers
  // dissolved where both sides are selected, `border` those dissolved where just one is.
  const char* text;
  bool (*selects)(uint32_t layers);
  uint32_t inner = 0, border = 0;  // dissolved layers
};

constexpr bool has(uint32_t layers, int32_t layer) {
  return layers & ov_layer_bit(layer);
}

// The order matters: tests of lines draw from the first four, which dissolve nothing, and `kForks`
// is indexed by the same positions.
const Expression kExpressions[] = {
    {"{SEL 1}", [](uint32_t on) { return has(on, 1); }},
    {"{SEL 1; SEL 2; OR}", [](uint32_t on) { return has(on, 1) || has(on, 2); }},
    {"{SEL 1; SEL 2; AND}", [](uint32_t on) { return has(on, 1) && has(on, 2); }},
    {"{SEL 1; SEL 2; NOT; AND}", [](uint32_t on) { return has(on, 1) && !has(on, 2); }},
    {"{SEL 1; SEL 2; OR; IDL 1}", [](uint32_t on) { return has(on, 1) || has(on, 2); },
     ov_layer_bit(1)},
    {"{SEL 1; IDL A}", [](uint32_t on) { return has(on, 1); }, 0xFFFFFFFF},
    {"{SEL 1; SEL 2; NOT; AND; XDL 2}", [](uint32_t on) { return has(on, 1) && !has(on, 2); }, 0,
     ov_layer_bit(2)},
};

// Random rectangles on a small grid, checked square by square.
class AreaTest : public ClassifyTest {
 protected:
  // Rectangles of a feature never overlap. With `plain_layers` no others of its layer do.
  void add_random(std::mt19937& random, int32_t count, bool plain_layers) {
    // A rectangle that clashes is dropped and not drawn again, so fewer than `count` may be added.
    // Touching edges are no clash.
    while (count-- > 0) {
      const auto draw = [&](int32_t limit) { return static_cast<int32_t>(random() % limit); };
      const int64_t x = draw(8), y = draw(8);
      const Rectangle r{1 + draw(3), 1 + draw(4), x, y, x + 1 + draw(6), y + 1 + draw(6)};
      const auto clashes = [&](const Rectangle& other) {
        return r.layer == other.layer && (plain_layers || r.feature == other.feature) &&
               r.xmin < other.xmax && other.xmin < r.xmax && r.ymin < other.ymax &&
               other.ymin < r.ymax;
      };
      if (std::ranges::any_of(rectangles, clashes)) continue;
      // The vector and the store must receive the same rectangles, because the expected answers
      // are computed from the vector alone.
      rectangles.push_back(r);
      add(r);
    }
  }

  Keys cover(int64_t x, int64_t y) const {
    Keys keys;
    for (const Rectangle& r : rectangles) {
      if (r.covers(x, y)) keys.insert(key(r.layer, r.feature));
    }
    return keys;
  }

  struct Sides {
    Keys left, right;
  };
  // Expects the first half of a unit segment along an axis. Upwards from (2, 3), the left square
  // is at (1, 3) and the right one at (2, 3). For a level segment, left is the square above and
  // right the one below.
  Sides sides_of(const OvHalfSegment& half) const {
    const auto [x, y] = half.at();
    const bool upright = half.partner()->at().x == x;
    return upright ? Sides{cover(x - 1, y), cover(x, y)} : Sides{cover(x, y), cover(x, y - 1)};
  }

  // Expressions see layers only, so features of one layer fall together here.
  static uint32_t layers_of(const Keys& keys) {
    uint32_t layers = 0;
    for (const OvClassKey k : keys) layers |= ov_layer_bit(ov_key_layer(k));
    return layers;
  }

  // Segments that another's chain of pieces leads to, each once.
  std::set<const OvSegmentRecord*> pieces() {
    std::set<const OvSegmentRecord*> found;
    // This walk starts at the very first half and not inside the frame, so that chains hanging
    // from the frame are followed too.
    for (OvHalfSegment* half = ov_yskip_first(work); !half->end_mark;
         half = ov_yskip_next(work, half)) {
      const OvSegmentRecord* piece = half->segment()->pieces;
      if (!half->is_first() || !piece) continue;
      // A segment may hang from one place only. A second insertion would mean that two chains
      // share it.
      EXPECT_TRUE(found.insert(piece).second);
    }
    return found;
  }

  std::vector<Rectangle> rectangles;
};

TEST_F(AreaTest, SidesAreSelectedByWhatCoversThem) {
  enum Way { plain, features, planar, relate, kWays };
  std::mt19937 random(5);
  for (int32_t round = 0; round < 400; ++round) {
    // The four ways take turns, so each gets 100 rounds. The rectangles drawn grow from 1 to 20
    // over the test.
    const Way way = static_cast<Way>(round % kWays);
    const Expression& expression = kExpressions[random() % std::size(kExpressions)];
    SCOPED_TRACE(testing::Message() << round << " " << way << " " << expression.text);
    params.markers.feature_overlay = way == features || way == planar;
    start(way == planar     ? OV_OP_OVERLAY
          : way == features ? OV_OP_ARCS_WITH_SIDES
                            : OV_OP_RELATE,
          std::vector(3, OvKind::area));
    rectangles.clear();
    // Without a feature overlay, rectangles of one layer must not overlap.
    add_random(random, 1 + round / 20, way == plain || way == relate);
    select(expression.text);
    way == relate ? ov_classify_areas_relate(work) : ov_classify_run(work);

    const auto hung = pieces();
    for_each_segment([&](const OvHalfSegment& half, const OvSegmentRecord& segment) {
      SCOPED_TRACE(testing::Message() << half.at().x << "," << half.at().y << " up "
                                      << half.partner()->at().y - half.at().y);
      const auto [left, right] = sides_of(half);
      EXPECT_EQ(keys_of(&segment.classes->right), right);
      // In the plain way the left list is not compared, only the right one.
      EXPECT_TRUE(way == plain || keys_of(&segment.classes->left) == left);

      const bool on_left = expression.selects(layers_of(left));
      const bool on_right = expression.selects(layers_of(right));
      Keys own;
      // What covers just one side is what the segment itself bounds.
      std::ranges::set_symmetric_difference(left, right, std::inserter(own, own.end()));
      const uint32_t mask = on_left && on_right   ? expression.inner
                            : on_left != on_right ? expression.border
                                                  : 0;
      // A segment goes only if whatever it bounds belongs to dissolved layers. With "SEL 1; SEL 2;
      // OR; IDL 1", layers 1 and 2 on the left and 2 on the right, it bounds layer 1 alone and
      // goes. With 1 on the right it bounds layer 2 and stays.
      const bool dissolved = mask && !(layers_of(own) & ~mask);
      // This holds one way only: a dissolved segment must hang in a chain, but others may hang
      // there as well.
      EXPECT_TRUE(!dissolved || hung.contains(&segment));
      // A planar overlay also drops a segment with the same features on both sides, such as the
      // seam between two touching rectangles of one feature.
      const bool separates = !dissolved && (way != planar || left != right);
      EXPECT_EQ(segment.selected_left, separates && on_left);
      EXPECT_EQ(segment.selected_right, separates && on_right);
    });
  }
}

TEST_F(AreaTest, DepthCountsFindTheOuterBorder) {
  std::mt19937 random(6);
  params.markers.depth_count = true;
  for (int32_t round = 0; round < 50; ++round) {
    start(17, {OvKind::area});
    rectangles.clear();
    add_random(random, 1 + round / 3, false);
    // Dissolving the counted layer removes borders that are covered on both sides, however many
    // rectangles lie there, so a segment stays only where one side is bare.
    select("{SEL 1; IDL 1}");
    ov_classify_run(work);
    for_each_segment([&](const OvHalfSegment& half, const OvSegmentRecord& segment) {
      const auto [left, right] = sides_of(half);
      EXPECT_EQ(segment.selected_left, !left.empty() && right.empty());
      EXPECT_EQ(segment.selected_right, left.empty() && !right.empty());
    });
  }
}

TEST_F(ClassifyTest, BothSidesAreSelectedWhereNoRingsAreNeeded) {
  add({1, 1, 0, 0, 1, 1});
  params.rings_needed = false;
  ov_classify_run(work);
  for_each_segment([](const OvHalfSegment&, const OvSegmentRecord& record) {
    EXPECT_TRUE(record.selected_left && record.selected_right);
  });
  // The kind still tells the sides apart: the left edge has the square on its right, the right
  // edge has it on its left only.
  EXPECT_EQ(segment({0, 0}, {0, 1}).kind, kPlainSegment);
  EXPECT_EQ(segment({1, 0}, {1, 1}).kind, kLeftOnlySegment);
}

TEST_F(ClassifyTest, SegmentsOfOneChainShareTheirClasses) {
  add({1, 1, 0, 0, 2, 3});
  ov_classify_run(work);
  // The records are compared by address, so equal contents in separate records would not pass.
  const OvClassRecord* left = segment({0, 0}, {0, 1}).classes;
  EXPECT_EQ(segment({0, 1}, {0, 2}).classes, left);
  EXPECT_EQ(segment({0, 2}, {0, 3}).classes, left);
  EXPECT_NE(segment({2, 0}, {2, 1}).classes, left);
}

// --- Lines ---

// A line from outside a square to its left side, along that, and through the square.
TEST_F(ClassifyTest, LinesTakeTheAreasBesideThem) {
  // Along the border one side is covered and the other is not, so both "AND" and "NOT; AND" select
  // the line there. Dissolving layer 1 by XDL drops it for that very difference. In the last case
  // the line stays inside, but the dissolved area is not named on its sides.
  const struct {
    const char* expression;
    bool outside, on_border, inside;
    Keys named{key(2, 7)};  // on the sides of what is written there
  } cases[] = {
      {"{SEL 1; SEL 2; AND}", false, true, true},
      {"{SEL 1; SEL 2; NOT; AND}", true, true, false},
      {"{SEL 1; SEL 2; NOT; AND; XDL 1}", true, false, false},
      {"{SEL 1; SEL 2; OR; IDL 1}", false, false, false},
      {"{SEL 2; IDL 2}", false, true, true, {}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.expression);
    start(18, {OvKind::line, OvKind::area});
    // The square's vertices keep serial 0 and those of the line get their own, which is how the
    // check below leaves out the square.
    own_vertices = false;
    add({2, 7, 0, 0, 4, 4});
    own_vertices = true;
    add_line(1, 5, {{-2, 2}, {0, 2}, {0, 3}, {2, 3}, {2, 6}});
    select(c.expression);
    ov_classify_run(work);
    for_each_segment([&](const OvHalfSegment& half, const OvSegmentRecord& segment) {
      if (half.vertex->serial == 0) return;
      const auto [x, y] = half.at();
      SCOPED_TRACE(testing::Message() << x << "," << y);
      const bool on_border = x == 0 && half.partner()->at().x == 0;
      // The last leg runs up from (2, 3) and leaves the square at y = 4, so its first step is
      // inside and the other two are outside.
      const bool inside = !on_border && x >= 0 && y < 4;
      const bool expected = on_border ? c.on_border : inside ? c.inside : c.outside;
      EXPECT_EQ(segment.selected_left, expected);
      EXPECT_EQ(segment.selected_right, expected);
      EXPECT_TRUE(!inside || keys_of(&segment.classes->right) == (expected ? c.named : Keys{}));
    });
  }
}

// On the borders of rectangles, with vertices of their own or not, and across them.
TEST_F(AreaTest, LinesNameWhatCoversThem) {
  constexpr int32_t kLines = 4;
  std::mt19937 random(7);
  for (int32_t round = 0; round < 200; ++round) {
    const Expression& expression = kExpressions[random() % 4];
    SCOPED_TRACE(testing::Message() << round << " " << expression.text);
    own_vertices = false;
    start(round % 2 ? OV_OP_OVERLAY : OV_OP_OVERLAY_NONPLANAR,
          {OvKind::area, OvKind::area, OvKind::area, OvKind::line});
    rectangles.clear();
    add_random(random, 1 + round / 10, false);
    // The rectangles above are stored with shared vertices in each round; only the lines get their
    // own, and only in the nonplanar rounds.
    own_vertices = round % 2 == 0;
    for (int32_t line = 1; line < 6; ++line) {
      const int64_t x = random() % 15, y = random() % 15;
      // The path runs round but stops one step short of its start, so it does not close.
      add_line(kLines, line, {{x, y}, {15, y}, {15, 15}, {x, 15}, {x, y + 1}});
    }
    select(expression.text);
    ov_classify_run(work);
    for_each_segment([&](const OvHalfSegment& half, const OvSegmentRecord& segment) {
      if (!segment.classes->self) return;
      SCOPED_TRACE(testing::Message() << half.at().x << "," << half.at().y << " up "
                                      << half.partner()->at().y - half.at().y);
      const auto [left, right] = sides_of(half);
      // One selected side is enough. The line's own layer 4 appears in no expression and does not
      // influence the result.
      const bool selected =
          expression.selects(layers_of(left)) || expression.selects(layers_of(right));
      EXPECT_EQ(segment.selected(), selected);
      EXPECT_EQ(keys_of(&segment.classes->left), selected ? left : Keys{});
      EXPECT_EQ(keys_of(&segment.classes->right), selected ? right : Keys{});
    });
  }
}

// Two lines cross at (2, 2) and lie on each other from (4, 4) to (6, 4). A tile takes in what lies
// left of x = 5.
class LinesWithLinesTest : public ClassifyTest {
 protected:
  // The tile is a rectangle of the last layer, added only for tiled runs. Code 37 is the feature
  // overlay, where the lines keep vertices of their own.
  void classify(int32_t code, const Expression& expression, bool tiled) {
    params.tiled_run = tiled;
    params.markers.feature_overlay = code == 37;
    start(code, {OvKind::line, OvKind::line, OvKind::area});
    own_vertices = false;
    if (tiled) add({3, 1, -1, -1, 5, 9});
    own_vertices = code == 37;
    add_line(1, 1, {{0, 0}, {4, 4}, {6, 4}, {8, 6}});
    add_line(2, 1, {{0, 4}, {4, 0}, {4, 4}, {6, 4}, {8, 2}});
    select(expression.text);
    ov_classify_run(work);
  }
};

TEST_F(LinesWithLinesTest, SegmentsAndNodesAreSelectedByWhatMeets) {
  // Where more than two selected pieces meet, for each expression: no seam may join lines there.
  const std::vector<OvPoint> kForks[] = {{}, {{2, 2}, {4, 4}, {6, 4}}, {}, {}};
  for (const int32_t code : {36, 37}) {
    for (const bool tiled : {false, true}) {
      for (int32_t k = 1; k < 4; ++k) {
        const Expression& expression = kExpressions[k];
        SCOPED_TRACE(testing::Message() << code << expression.text << tiled);
        classify(code, expression, tiled);
        std::vector<OvPoint> crossing;
        // No node is expected at the crossing where both layers together are not selected, as with
        // "NOT; AND", nor for OR with code 37.
        if (expression.selects(ov_layer_bit(1) | ov_layer_bit(2)) && !(code == 37 && k == 1)) {
          crossing = {{2, 2}};
        }
        EXPECT_EQ(nodes(), crossing);
        for_each_segment([&](const OvHalfSegment& half, const OvSegmentRecord& segment) {
          uint32_t layers = 0;
          for (const OvClassKey own : keys_of(segment.classes->self)) {
            layers |= ov_layer_bit(ov_key_layer(own));
          }
          const bool joint = half.at().y == 4 && half.partner()->at().y == 4;
          // Segments on the shared stretch may name one line each, yet they are judged as lying on
          // both. No other segment has both ends at y = 4.
          if (layers && joint) layers = ov_layer_bit(1) | ov_layer_bit(2);
          // The sum is twice the middle of the segment, so more than 10 means it lies right of x =
          // 5: from 4 to 5 stays, from 5 to 6 goes.
          const bool clipped = tiled && half.at().x + half.partner()->at().x > 10;
          const bool expected = layers && !clipped && expression.selects(layers);
          EXPECT_EQ(segment.selected_left, expected) << half.at().x << "," << half.at().y;
          EXPECT_EQ(segment.selected_right, expected);
          const bool parts = half.vertex->node || std::ranges::count(kForks[k], half.at());
          // Ends of pieces are marked only in tiled runs with code 36, at nodes and at forks.
          EXPECT_EQ(half.end_piece, tiled && code == 36 && parts);
        });
      }
    }
  }
}

TEST_F(LinesWithLinesTest, VerticesOfPointsStayNodesWhereTheyAreSelected) {
  // Layer 1 has vertices (1, 1) and (2, 2), layer 2 has (2, 2) and (3, 2). With code 40 only the
  // vertices of layer 1 can stay nodes, so "SEL 2" leaves the common one. With code 42 it also
  // keeps (3, 2).
  const struct {
    int32_t code;
    const char* expression;
    std::vector<OvPoint> nodes;
  } cases[] = {
      {40, "{SEL 1; SEL 2; AND}", {{2, 2}}},
      {40, "{SEL 1}", {{1, 1}, {2, 2}}},
      {40, "{SEL 2}", {{2, 2}}},
      {40, "{SEL 2; NOT}", {{1, 1}}},
      {42, "{SEL 2}", {{2, 2}, {3, 2}}},
  };
  params.markers.feature_overlay = false;
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.code << c.expression);
    start(c.code, {OvKind::point, OvKind::line});
    add_line(1, 1, {{1, 1}, {2, 2}});
    add_line(2, 1, {{2, 2}, {3, 2}});
    select(c.expression);
    ov_classify_run(work);
    EXPECT_EQ(nodes(), c.nodes);
  }
}

TEST_F(LinesWithLinesTest, ReportsWhatCannotBeEvaluated) {
  for (const int32_t code : {36, 37, 40, 42}) {
    params.markers.feature_overlay = code == 37;
    start(code, {OvKind::line, OvKind::line});
    select("{SEL 1; IDL 1}");
    // Dissolving is refused with 228 for these codes, while an AND short of an operand fails with
    // 25 as it does elsewhere.
    EXPECT_EQ(thrown_code([&] { ov_classify_run(work); }), 228);
    select("{SEL 1; AND}");
    EXPECT_EQ(thrown_code([&] { ov_classify_run(work); }), 25);
  }
}

TEST_F(ClassifyTest, PointsAreEvaluatedByTheFeaturesAroundThem) {
  OvClassList none{}, third{};
  ov_classlist_insert(work.pools, third, key(3, 5));
  // Whether each is selected, or the failure.
  const auto evaluate = [&](const char* text) {
    select(text);
    ov_classify_load_program(work);
    // Status and answer share one number: 0 and 1 are the answers, and anything larger is a
    // failure.
    const auto answer = [&](auto eval, const OvClassList& around) -> int32_t {
      bool selected = false;
      const int32_t failure = thrown_code([&] { selected = eval(work, &around); });
      return failure ? failure : selected;
    };
    return std::vector{answer(ov_classify_eval_point, none), answer(ov_classify_eval_point, third),
                       answer(ov_classify_eval_point_list, third)};
  };
  // The surrounding feature is of layer 3. The first function treats whatever surrounds the point
  // as layer 2, so SEL 2 holds and SEL 3 does not. The list function goes by the real layers, so
  // the answers swap. To both, the point itself is layer 1.
  EXPECT_EQ(evaluate("{SEL 1; SEL 2; AND}"), (std::vector{0, 1, 0}));
  EXPECT_EQ(evaluate("{SEL 1; SEL 3; AND}"), (std::vector{0, 0, 1}));
  EXPECT_EQ(evaluate("{SEL 1; XDL 2}"), (std::vector{228, 228, 228}));
}

// --- What follows the classifiers ---

TEST_F(ClassifyTest, PartNodesAreWherePartClassesChange) {
  params.has_part_classes = true;
  start(18, {OvKind::line});
  OvClassList first{}, second{};
  ov_classlist_insert(work.pools, first, 11);
  ov_classlist_insert(work.pools, second, 12);
  add_path({{0, 0}, {0, 2}, {0, 4}}, {.own = &first});
  add_path({{0, 4}, {0, 6}}, {.own = &second});
  add_path({{0, 2}, {2, 2}}, {.own = &first});
  ov_classify_run(work);
  for_each_segment([&](const OvHalfSegment& half, const OvSegmentRecord&) {
    const OvPoint &from = half.at(), &to = half.partner()->at();
    // At (0, 4) two segments with different classes meet. At (0, 2) three meet, which makes an end
    // although their classes are equal. The vertices between and the free ends are none.
    const auto node = [](const OvPoint& at) { return at.x == 0 && (at.y == 2 || at.y == 4); };
    EXPECT_EQ(half.part_end, node(from)) << from.y;
    EXPECT_EQ(half.partner()->part_end, node(to)) << to.y;
  });
}

// Only segments of the first layer count.
TEST_F(ClassifyTest, LinesOfATileEndWhereThreeSegmentsMeet) {
  params.tiled_run = own_vertices = true;
  start(17, {OvKind::line, OvKind::line, OvKind::area});
  add_line(1, 5, {{0, 0}, {4, 0}});
  add_line(1, 6, {{2, 0}, {2, 2}});
  // This line also makes three segments meet, at (3, 0), but just two of them are of layer 1, so
  // no piece ends there.
  add_line(2, 5, {{3, 0}, {3, 2}});
  ov_classify_run(work);
  for_each_segment([&](const OvHalfSegment& half, const OvSegmentRecord&) {
    const auto node = [](const OvHalfSegment& at) { return at.at() == OvPoint{2, 0}; };
    EXPECT_EQ(half.end_piece, node(half));
    EXPECT_EQ(half.partner()->end_piece, node(*half.partner()));
  });
}

TEST_F(ClassifyTest, TheTileFrameLeavesTheSidesOfLines) {
  params.tiled_run = true;
  start(18, {OvKind::line, OvKind::area});
  // The last layer is the tile in this run. It covers the whole line, yet its key must not appear
  // on any side.
  add({2, 1, 0, 0, 4, 4});
  own_vertices = true;
  add_line(1, 5, {{1, 1}, {3, 1}});
  ov_classify_run(work);
  for_each_segment([&](const OvHalfSegment&, const OvSegmentRecord& segment) {
    EXPECT_TRUE(segment.classes->left.empty());
    EXPECT_TRUE(segment.classes->right.empty());
  });
}

}  // namespace
