// What the laws do not reach: parts without length, drop-outs, orders, chunks and failures.

#include <algorithm>
#include <chrono>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <thread>
#include <utility>

#include "host/progress.h"
#include "runtime/engine_state.h"
#include "runtime/poll_interval.h"
#include "tests/relate/relate_fixture.h"
#include "tests/support/scratch_user.h"

namespace relate_test {
namespace {

using Ids = std::vector<int32_t>;

// Tests compare kind and code together, so a failure with the right code but of another kind does
// not pass.
constexpr KN_Status engine(int32_t code) {
  return {KN_KIND_ENGINE, code};
}

// The outline runs at 10 and 20, so a vertex at 12 or 15 is inside and one at 10 is on the edge.
const Shape kSquare = box(10, 10, 20, 20);
// With sides of 0.0004 it collapses during a run and is reported as a drop-out, although it lies
// well inside kSquare.
const Shape kSpeck = box(12, 12, 12.0004, 12.0004);

// A tuple holds class a, feature a, class b and feature b, so places 1 and 3 give feature ids.
// Order and duplicates are kept, so comparing the result also checks both.
Ids column(const Tuples& tuples, int place) {
  Ids ids;
  for (const Tuple& tuple : tuples) ids.push_back(tuple[place]);
  return ids;
}

// One input has a single feature; the answers list those of the other.
struct Example {
  const char* what;
  const Pairing& pairing;
  // Features get their ids from their place in these lists, starting at 1.
  std::vector<Shape> first, second;
  std::map<Relation, Ids> answers;
  Ids drop_outs = {};  // of the first input
};

// Each example is loaded once and then asked one relation after the other, so an answer must not
// depend on what was asked before it.
TEST(Relate, AnswersWorkedExamples) {
  // Both lie in kSquare: the first in its interior, the second along its left edge.
  const std::vector<Vertex> inside{{12, 12}, {18, 12}}, along{{10, 12}, {10, 18}};
  const std::vector<Vertex> level{{10, 15}, {20, 15}}, far{{50, 50}, {60, 50}};
  // Two equal vertices make a part without length. It is kept and judged much like a point:
  // dot(15, 15) is within kSquare and does not drop out.
  const auto dot = [](double x, double y) { return std::vector<Vertex>{{x, y}, {x, y}}; };
  // Its vertices differ, but only by 0.0005, so alone it drops out and counts as disjoint from the
  // square around it. Joined to the line inside, it is no drop-out, yet it turns kWithin into
  // kCrosses.
  const Shape tiny = line({{17, 17}, {17.0005, 17}});
  // The hole from 16 to 18 lies inside kSquare. The square is therefore not within this area
  // although the outer ring surrounds it, and the two overlap instead.
  const Shape holed{Geometry::polygon,
                    {ring(5, 5, 35, 35), {{16, 16}, {18, 16}, {18, 18}, {16, 18}, {16, 16}}}};
  // In the first example, box 1 shares the edge x = 20 with the square, so it adjoins and touches
  // along; box 2 shares just the corner (20, 20) and touches at a point. Box 7 surrounds the
  // square, which is then within it, as it is within its equal, box 5. An empty list demands that
  // nothing is sent, while a relation left out is not asked.
  const Example examples[] = {
      {"areas",
       AA,
       {kSquare},
       {box(20, 10, 30, 20), box(20, 20, 30, 30), box(12, 12, 14, 14), box(15, 5, 25, 15), kSquare,
        box(50, 50, 60, 60), box(5, 5, 35, 35), holed},
       {{kAdjoins, {1, 3, 4, 5, 7, 8}},
        {kInteriorsMeet, {3, 4, 5, 7, 8}},
        {kTouchesAlong, {1}},
        {kTouchesAtPoints, {2}},
        {kWithin, {5, 7}},
        {kOverlaps, {4, 8}},
        {kMeetsOutline, {1, 2, 4, 5}},
        {kDisjoint, {6}},
        {kEquals, {5}}}},
      {"equal areas alone", AA, {kSquare}, {kSquare}, {{kAdjoins, {}}}},
      {"lines",
       LA,
       {line(inside), line(along), line({{5, 15}, {10, 15}}), line({{5, 15}, {15, 15}}),
        lines({inside, along}), line(dot(15, 15)), tiny},
       {kSquare},
       {{kInteriorsMeet, {1, 4, 5, 6}},
        {kTouchesAlong, {2}},
        {kTouchesAtPoints, {3}},
        {kWithin, {1, 6}},
        {kCoveredBy, {1, 2, 5, 6}},
        {kCrosses, {4, 5}},
        {kRunsAlong, {2, 5}},
        {kDisjoint, {7}}},
       {7}},
      {"a drop-out without parts of no length",
       LA,
       {line(inside), tiny},
       {kSquare},
       {{kInteriorsMeet, {1}}},
       {2}},
      {"parts of no length on the outline",
       LA,
       {line(dot(10, 15)), lines({dot(10, 15), inside}), lines({dot(10, 15), dot(15, 15)}),
        lines({inside, tiny.parts[0]})},
       {kSquare},
       {{kTouchesAlong, {1, 3}},
        {kWithin, {}},
        {kCoveredBy, {1, 2, 3}},
        {kCrosses, {2, 3, 4}},
        {kRunsAlong, {1, 2, 3}}}},
      {"short lines with heights",
       LA,
       {{Geometry::polyline, {{{15, 15, 1}, {15.002, 15, 2}}}, true},
        {Geometry::polyline, {{{10, 15, 1}, {10, 15, 2}}}, true}},
       {kSquare},
       {{kWithin, {1}}, {kTouchesAtPoints, {2}}, {kDisjoint, {}}}},
      {"an overshoot",
       LL,
       {line({{15, 10}, {15, 15.0005}})},
       {line(level)},
       {{kInteriorsMeet, {}}, {kTouchesAtPoints, {1}}, {kCrosses, {}}, {kAtEnd, {1}}}},
      {"a line that ends where it passes",
       LL,
       {line({{15, 10}, {15, 20}, {16, 20}, {15, 15}})},
       {line({{15, 15}, {10, 15}}), line({{10, 10}, {20, 20}})},
       {{kInteriorsMeet, {2}}, {kAtEnd, {1, 2}}, {kEndsMeet, {1}}}},
      {"parts of no length on a line",
       LL,
       {line(dot(12, 15)), line(dot(10, 15)), lines({dot(14, 15), dot(70, 70)}),
        lines({dot(16, 15), {{17, 15}, {18, 15}}})},
       {line(level)},
       {{kInteriorsMeet, {1, 3, 4}},
        {kTouchesAtPoints, {2}},
        {kWithin, {1, 4}},
        {kCoveredBy, {1, 2, 4}},
        {kCrosses, {3, 4}},
        {kRunsAlong, {1, 2, 3, 4}},
        {kAtEnd, {4}},
        {kIntersects, {1, 2, 3, 4}}}},
      {"partners of no length",
       LL,
       {lines({level, far, dot(70, 70)})},
       {line(dot(12, 15)), line(dot(10, 15)), line(dot(70, 70)), line(dot(80, 80))},
       {{kInteriorsMeet, {1, 3}},
        {kTouchesAtPoints, {2}},
        {kWithin, {}},
        {kOverlaps, {3}},
        {kCrosses, {1}},
        {kAtEnd, {3}},
        {kInnerVertex, {}},
        {kDisjoint, {4}}}},
      {"an empty multipoint",
       PA,
       {points({}), points({{15, 15}, {10, 15}})},
       {kSquare},
       {{kInteriorsMeet, {2}},
        {kTouchesAtPoints, {}},
        {kWithin, {}},
        {kCoveredBy, {2}},
        {kCrosses, {2}},
        {kMeetsOutline, {2}},
        {kDisjoint, {}}},
       {1}},
      {"a sharp tip",
       PA,
       {point(10, 10), points({{10, 10}, {10.5, 19}, {10, 10}}), points({{10, 10}, {15, 15}})},
       {{Geometry::polygon, {{{10, 10}, {10, 20}, {11, 20}, {10, 10}}}}},
       {{kTouchesAtPoints, {1, 3}}, {kWithin, {}}, {kCoveredBy, {1, 2}}}},
      {"a part of no length on a sharp tip",
       LA,
       {line(dot(10, 10))},
       {{Geometry::polygon, {{{10, 10}, {10, 20}, {11, 20}, {10, 10}}}}},
       {{kCoveredBy, {1}}}},
      {"a point on two parts",
       PL,
       {point(15, 10), point(15, 10), point(10, 10)},
       {lines({{{10, 10}, {20, 10}}, dot(15, 10)})},
       {{kInteriorsMeet, {1, 2}},
        {kWithin, {1, 2}},
        {kCrosses, {}},
        {kAtEnd, {3}},
        {kDisjoint, {}}}},
  };
  for (const Example& example : examples) {
    const Pairing& pairing = example.pairing;
    // The first list becomes class 1, which is the queried one, and the second becomes class 2.
    Session session({{{pairing.first, example.first}, {pairing.second, example.second}}},
                    DropOuts::wanted);
    for (const auto& [relation, answer] : example.answers) {
      SCOPED_TRACE(testing::Message() << example.what << ": " << relation);
      const Tuples sent = session.relate(pairing, relation);
      // The ids to compare stand on the side with several features: place 1 if the first input has
      // them, else place 3. With one feature on both sides place 3 is read, and the id can only be
      // 1.
      EXPECT_EQ(column(sent, example.first.size() > 1 ? 1 : 3), answer);
      // A queried class of the right type is also related to itself, and such a pair would show a
      // 1 here.
      EXPECT_EQ(column(sent, 2), Ids(sent.size(), 2));
      // The list has to be the same after each relation, so it must hold the drop-outs of the last
      // call and not pile up.
      EXPECT_EQ(column(session.drop_outs(), 1), example.drop_outs);
    }
  }
}

// So many that they are related in shares.
TEST(Relate, FindsAllAreasOfAHeap) {
  // Strokes rise along the diagonal by kReach in x and y, so they can stick out of a square that
  // covers their start.
  constexpr double kSize = 40, kReach = 3;
  std::vector<Shape> heap, spots, strokes;
  for (int i = 0; i < 200; ++i) {
    // Steps of 1/8 and 1/4 are exact in binary, so the comparisons below can rely on equality at
    // corners and need no tolerance.
    const double at = 10 + i / 8.0, spot = 10 + i / 4.0;
    heap.push_back(box(at, at, at + kSize, at + kSize));
    spots.push_back(point(spot, spot));
    strokes.push_back(line({{spot, spot}, {spot + kReach, spot + kReach}}));
  }
  for (const Pairing* pairing : {&PA, &LA}) {
    const bool of_lines = pairing == &LA;
    Session session({{{pairing->first, of_lines ? strokes : spots}, {pairing->second, heap}}});
    Tuples covered, disjoint;
    for (int32_t a = 1; a <= std::ssize(spots); ++a) {
      // A point is a stroke of reach zero, so one pair of bounds serves both pairings.
      const double from = 10 + (a - 1) / 4.0, to = from + of_lines * kReach;
      // Everything lies on the diagonal, where x equals y, so comparing one interval decides the
      // relation. The loops run by a and then b, the order in which the tuples must arrive.
      for (int32_t b = 1; b <= std::ssize(heap); ++b) {
        const double start = 10 + (b - 1) / 8.0, end = start + kSize;
        // The corner counts as covered. Spot 1 at 10 is covered by square 1, which starts at 10.
        if (start <= from && to <= end) covered.push_back({1, a, 2, b});
        // Strict on both sides, as touching is not disjoint. Square 2 starts at 10.125 and is
        // disjoint from spot 1, but stroke 1 reaches 13 and is then neither covered nor disjoint.
        if (to < start || end < from) disjoint.push_back({1, a, 2, b});
      }
    }
    EXPECT_EQ(session.relate(*pairing, kCoveredBy), covered) << pairing->name;
    EXPECT_EQ(session.relate(*pairing, kDisjoint), disjoint) << pairing->name;
  }
}

TEST(Relate, JudgesPartsOfNoLengthWithinOneClassInBothOrders) {
  // The second line has no length and lies on the first, inside its ends.
  Session session({{{KN_CLASS_LINES, {line({{10, 15}, {20, 15}}), line({{12, 15}, {12, 15}})}}}},
                  DropOuts::wanted);
  // A symmetric relation is sent once from each side, and no feature is paired with itself.
  EXPECT_EQ(session.relate(LL, kInteriorsMeet), (Tuples{{1, 1, 1, 2}, {1, 2, 1, 1}}));
  EXPECT_EQ(session.relate(LL, kWithin), (Tuples{{1, 2, 1, 1}}));
  // An id that is selected twice still gives its answer once.
  EXPECT_EQ(session.relate(LL, kWithin, {.selection = {2, 2}}), (Tuples{{1, 2, 1, 1}}));
  EXPECT_EQ(session.relate(LL, kDisjoint), Tuples{});
  EXPECT_EQ(session.relate(LL, kEndsMeet), Tuples{});
  // A line without length is no drop-out, even where those are wanted.
  EXPECT_EQ(session.drop_outs(), Tuples{});
}

// The queried class is the second of the graph here, so arrival and keys give different orders.
TEST(Relate, SendsInTheOrderOfItsPairing) {
  // The short line is 0.0004 long and vanishes as kSpeck does.
  const Shape far_line = line({{50, 50}, {60, 50}}), short_line = line({{12, 12}, {12.0004, 12}});
  // Returns a letter for each output callback, in the order of arrival, and then the tuples as
  // numbers. Class 1 holds the vanishing shape first, class 2 holds it last, so the kept ones are
  // feature 2 of class 1 and features 1 and 2 of class 2.
  const auto order = [](const Pairing& pairing, const Shape& kept, const Shape& vanishing,
                        const Relation& relation, int32_t level) {
    Session session(
        {{{pairing.first, {vanishing, kept}}, {pairing.first, {kept, kept, vanishing}}}},
        DropOuts::wanted);
    // The session starts with the first class as the queried one; this puts the second in its
    // place.
    EXPECT_EQ(KN_Class_Open(session.graph, session.classes[1]->name, &session.queried), KN_OK);
    std::string events;
    session.host.before_callback = [&](const std::string& callback) {
      // D stands for a list of drop-outs, R for a batch of relations.
      if (callback.starts_with("Graph_Output")) events += callback.ends_with("List") ? "D" : "R";
      return KN_OK;
    };
    // Relations are always written before drop-outs here, whichever came first; the letters alone
    // tell the order of arrival.
    for (Tuples tuples = session.relate(pairing, relation, {.start_level = level});
         const Tuples& list : {tuples, session.drop_outs()})
      for (const Tuple& tuple : list)
        events += ' ' + std::to_string(1000 * tuple[0] + 100 * tuple[1] + 10 * tuple[2] + tuple[3]);
    return events;
  };
  // A whole run over areas sends drop-outs first and partners from class 2 before those from class
  // 1. In chunks, one line below, both orders are reversed.
  EXPECT_EQ(order(AA, kSquare, kSpeck, kEquals, 0), "DR 2122 2112 2221 2212 2300 1100");
  EXPECT_EQ(order(AA, kSquare, kSpeck, kEquals, 1), "RD 2112 2122 2212 2221 1100 2300");
  // Lines arrive sorted by partner class even in a whole run, but their drop-outs still begin with
  // the queried class.
  EXPECT_EQ(order(LL, far_line, short_line, kEquals, 0), "RD 2112 2122 2212 2221 2300 1100");
  // Between points an empty multipoint is not reported, although the worked examples list one as a
  // drop-out against areas.
  EXPECT_EQ(order(PP, point(1, 1), points({}), kEquals, 0), "R 2122 2112 2221 2212");

  // The kept squares are equal, so no pair is disjoint and just the drop-outs are sent.
  EXPECT_EQ(order(AA, kSquare, kSpeck, kDisjoint, 0), "D 2300 1100");
  EXPECT_EQ(order(LL, far_line, short_line, kDisjoint, 1), "D 1100 2300");
  // In a whole run a vanished line counts as disjoint from the others, even from another vanished
  // one, as in 2311. In chunks, one line above, it does not.
  EXPECT_EQ(order(LL, far_line, short_line, kDisjoint, 0),
            "RD 2111 2123 2211 2223 2311 2312 2321 2322 2300 1100");
}

TEST(Relate, ReadsOnlyWhatLiesNearASelection) {
  // The gaps to the first square are 0.005 and 0.02, one on each side of the distance up to which
  // partners are read.
  Session session({{{KN_CLASS_AREAS, {kSquare, box(20.005, 10, 30, 20), box(20.02, 10, 30, 20)}},
                    {KN_CLASS_AREAS, {kSquare, box(50, 50, 60, 60)}}}});
  // With a selection, disjoint covers just what was read around it: feature 2 is near enough,
  // while feature 3 and the far box of class 2 are never sent.
  EXPECT_EQ(session.relate(AA, kDisjoint, {{1}}), (Tuples{{1, 1, 1, 2}}));
  EXPECT_EQ(session.relate(AA, kEquals, {{1}}), (Tuples{{1, 1, 2, 1}}));
  EXPECT_EQ(KN_Graph_Area_Relate_Area(session.queried, nullptr, KN_OPTION_RELATE_EQUALS), KN_OK);

  int searches = 0;
  session.host.before_callback = [&](const std::string& callback) {
    // Counts the searches for areas by adding the comparison as 0 or 1.
    searches += callback == "Area_Get_Feature_Iterator";
    return KN_OK;
  };
  // No feature has the id 99, so there is no place to search around and the host must not be
  // asked.
  EXPECT_EQ(session.relate(AA, kDisjoint, {{99}}), Tuples{});
  EXPECT_EQ(searches, 0);
}

TEST(Relate, SendsAHundredAtATime) {
  Session session(
      {{{KN_CLASS_POINTS, std::vector(250, point(15, 15))}, {KN_CLASS_AREAS, {kSquare}}}});
  // Static, because the callback is a plain function and its lambda cannot capture.
  static Ids counts;
  static KN_Status second_answer;
  KN_Engine_Register_CB_Graph_Output_Binary_Relation(session.context, [](auto* batch) {
    counts.push_back(batch->count);
    // A full batch has class 1 in its last slot; the short one of 50 must have 0 there, not a
    // leftover from the batch before.
    EXPECT_EQ(batch->tuples[99].class_a, batch->count == 100);
    // The answer under test goes to the second batch, so that one batch has succeeded and a third
    // is still due.
    return counts.size() == 2 ? second_answer : KN_OK;
  });
  for (const int32_t level : {0, 2}) {
    counts.clear();
    // Code 0 means success whatever the kind, so the third batch follows.
    second_answer = {9, 0};
    EXPECT_EQ(session.call(PA, kInteriorsMeet, {.start_level = level}), KN_OK);
    EXPECT_EQ(std::exchange(counts, {}), (Ids{100, 100, 50}));
    // A code other than 0 ends the call. The code comes back, but the kind 3 is replaced, and the
    // last 50 are not sent.
    second_answer = {3, 7};
    EXPECT_EQ(session.call(PA, kInteriorsMeet, {.start_level = level}), engine(7));
    EXPECT_EQ(counts, (Ids{100, 100}));
  }
}

TEST(Relate, RefusesWhatItCannotRelate) {
  const Shape a_line = line({{1, 1}, {2, 2}});
  // Each check gets a fresh session, so a refusal cannot influence the next one. Only the code is
  // returned, as 0 for success.
  const auto status = [](const Pairing& pairing, const Relation& relation, const dense::Graph& data,
                         int32_t level = 0) {
    return Session(data).call(pairing, relation, {.start_level = level}).code;
  };
  // Level 0 relates everything at once and level 1 goes through chunks; apart from the weight,
  // both must refuse alike.
  for (const int32_t level : {0, 1}) {
    // The queried class decides the type error, even when it is empty.
    EXPECT_EQ(status(AA, kInteriorsMeet, {{{KN_CLASS_LINES}}}, level), KN_STATUS_NOT_AREAS);
    EXPECT_EQ(status(LL, kInteriorsMeet, {{{KN_CLASS_POINTS}}}, level), KN_STATUS_NOT_LINES);
    EXPECT_EQ(status(PL, kInteriorsMeet, {{{KN_CLASS_AREAS}}}, level), KN_STATUS_NOT_POINTS);
    EXPECT_EQ(status(AA, kEndsMeet, {{{KN_CLASS_AREAS}}}, level), KN_STATUS_RELATION_OPTION);
    EXPECT_EQ(status(PP, {}, {{{KN_CLASS_POINTS}}}, level), KN_STATUS_RELATION_OPTION);
    // The option is refused although there is no area to relate to. With an empty queried class,
    // as in the next check, the same option passes.
    EXPECT_EQ(status(LA, kOverlaps, {{{KN_CLASS_LINES, {a_line}}}}, level),
              KN_STATUS_RELATION_OPTION);
    EXPECT_EQ(status(LA, kOverlaps, {{{KN_CLASS_LINES}, {KN_CLASS_AREAS, {kSquare}}}}, level), 0);
    EXPECT_EQ(status(LL, {KN_OPTION_LINES_IDENTICAL}, {{{KN_CLASS_LINES, {a_line}}}}, level),
              KN_STATUS_LINES_RELATION);
    EXPECT_EQ(status(LL, kTouchesAlong, {{{KN_CLASS_LINES}}}, level), 0);
    // Here the partner matters: without a class of lines the same option is accepted.
    EXPECT_EQ(status(PL, kIntersects,
                     {{{KN_CLASS_POINTS, {point(1, 1)}}, {KN_CLASS_LINES, {a_line}}}}, level),
              KN_STATUS_RELATION_OPTION);
    EXPECT_EQ(status(PL, kIntersects, {{{KN_CLASS_POINTS, {point(1, 1)}}}}, level), 0);
    EXPECT_EQ(status(AA, kInteriorsMeet, {{{KN_CLASS_AREAS}}, -1}, level), KN_STATUS_SEARCH_MARGIN);
    // An empty queried class ends the call before the weight of another class counts.
    EXPECT_EQ(status(PA, kInteriorsMeet,
                     {{{KN_CLASS_POINTS}, {.type = KN_CLASS_LINES, .weight = 0.5}}}, level),
              0);
    EXPECT_EQ(
        status(AA, kInteriorsMeet,
               {{{KN_CLASS_AREAS, {kSquare}}, {.type = KN_CLASS_LINES, .weight = 0.5}}}, level),
        level ? 0 : int32_t{KN_STATUS_WEIGHT});
  }
  // The start level exceeds the default bottom level; start levels up to 3 work elsewhere in these
  // tests.
  EXPECT_EQ(status(AA, kInteriorsMeet, {{{KN_CLASS_AREAS}}}, 5), KN_STATUS_TILE_LEVELS);
  EXPECT_EQ(KN_Graph_Line_Relate_Area(nullptr, nullptr, KN_OPTION_RELATE_WITHIN),
            engine(KN_STATUS_NULL_CLASS));
}

TEST(Relate, RefusesARelationBeforeItComparesAnything) {
  // Fifty equal lines would make 1225 pairs to compare, enough work to be noticed if the refusal
  // came late.
  Session session({{{KN_CLASS_LINES, std::vector(50, line({{1, 1}, {2, 2}}))}}});
  static int questions;
  KN_Engine_Register_CB_Interrupt_Call(session.context, [](auto...) {
    ++questions;
    return KN_OK;
  });
  // Starts the count again at each host callback, so questions asked while features are being read
  // do not matter.
  session.host.before_callback = [](const std::string&) {
    questions = 0;
    return KN_OK;
  };
  // The interval is global to the process, so it is put back right after the call, before a
  // failing check could get in the way.
  const int64_t interval = std::exchange(KN_PollInterval, -1);
  EXPECT_EQ(session.call(LL, kTouches), engine(KN_STATUS_LINES_RELATION));
  KN_PollInterval = interval;
  EXPECT_EQ(questions, 0);  // since the last feature was read
}

TEST(Relate, RefusesIdentifiersOnlyWhereTheyMatter) {
  Session session(
      {{{KN_CLASS_POINTS, {point(15, 15), point(50, 50)}}, {KN_CLASS_AREAS, {kSquare}}}});
  // The next point gets an id beyond what 32 bits hold. It lies on the left edge of the square, so
  // it has no part in kInteriorsMeet but must be sent for kMeetsOutline, and only there is its id
  // refused.
  session.classes[0]->last_id = INT32_MAX;
  session.classes[0]->add(point(10, 15));
  for (const int32_t level : {0, 1}) {
    EXPECT_EQ(session.relate(PA, kInteriorsMeet, {.start_level = level}), (Tuples{{1, 1, 2, 1}}));
    EXPECT_EQ(session.call(PA, kMeetsOutline, {.start_level = level}),
              engine(KN_STATUS_ID_TOO_LARGE));
  }

  static void* context;
  context = session.context;
  // The host now ignores the selection and hands out the whole class. With points 1 and 2 selected
  // by table instead of 2 alone, runs in chunks and between points notice; the whole run against
  // areas accepts it.
  KN_Engine_Register_CB_Set_Get_Feature_Iterator(context, [](int64_t**, void* cls, void** all) {
    return KN_Table_Get_Feature_Iterator(context, cls, all);
  });
  EXPECT_EQ(session.call(PA, kInteriorsMeet, {{2}}), KN_OK);
  EXPECT_EQ(session.call(PA, kInteriorsMeet, {{2}, 1}), engine(KN_STATUS_NOT_SELECTED));
  EXPECT_EQ(session.call(PP, kInteriorsMeet, {{2}}), engine(KN_STATUS_NOT_SELECTED));
}

// ---- Chunks

TEST(RelateChunks, FindsDisjointFeaturesThatShareNoChunk) {
  // At level 2 the chunks are 50 wide, so the point is in the first and the line in the last, and
  // no chunk sees both.
  Session session(
      {{{KN_CLASS_POINTS, {point(10, 10)}}, {KN_CLASS_LINES, {line({{80, 80}, {90, 90}})}}}});
  EXPECT_EQ(session.relate(PL, kDisjoint, {.start_level = 2}), (Tuples{{1, 1, 2, 1}}));
}

// The areas lie in chunks without a selected point, and beyond them is nothing to look for.
TEST(RelateChunks, FindsWhatIsDisjointFromASelection) {
  Session session({{{KN_CLASS_POINTS, {point(10, 10), point(70, 70)}},
                    {KN_CLASS_AREAS, {box(45, 45, 49, 49), box(30, 30, 40, 40)}},
                    {KN_CLASS_AREAS}}});
  KN_Class* tiles = nullptr;
  ASSERT_EQ(KN_Class_Open(session.graph, session.classes[2]->name, &tiles), KN_OK);
  // Start and bottom level are both 3, which fixes a grid of four by four chunks, each 25 wide.
  EXPECT_EQ(session.relate(PA, kDisjoint, {{1, 2}, 3, 3, tiles}),
            (Tuples{{1, 1, 2, 1}, {1, 1, 2, 2}, {1, 2, 2, 1}, {1, 2, 2, 2}}));
  // Outline 16 is the last chunk, at the upper right. It reaches 0.01 below 75 on both axes, while
  // the outer sides stay at 100.
  const KN_Mbr last = memory_host::shape_box(session.classes[2]->features.at(16).shape.data());
  EXPECT_EQ((std::vector{last.xmin, last.ymin, last.xmax, last.ymax}),
            (std::vector{74.99, 74.99, 100., 100.}));
}

TEST(RelateChunks, SplitsWhatDoesNotFitAndDrawsWhereItHasLooked) {
  std::vector<Shape> crowd;
  // The points run from (2, 2) to (40, 40). Those at 12, 14, 16 and 18 are inside the square,
  // which are ids 6 to 9.
  for (int i = 0; i < 20; ++i) crowd.push_back(point(2 + 2 * i, 2 + 2 * i));
  Session session({{{KN_CLASS_POINTS, crowd},
                    {KN_CLASS_AREAS, {kSquare}},
                    {KN_CLASS_AREAS, {box(0, 0, 100, 100)}}}});
  KN_Class* tiles = nullptr;
  ASSERT_EQ(KN_Class_Open(session.graph, session.classes[2]->name, &tiles), KN_OK);
  session.inside().memory.allocation_limit = 5.05;  // twelve segments

  const Tuples sent =
      session.relate(PA, kInteriorsMeet, {.start_level = 1, .bottom_level = 3, .tiles = tiles});
  EXPECT_EQ(column(sent, 1), (Ids{6, 7, 8, 9}));
  const auto& outlines = session.classes[2]->features;
  // The outline that was there before is feature 1. The first quarter of the extent is split again
  // into four chunks, and the other three quarters are drawn whole, which makes seven more.
  ASSERT_EQ(outlines.size(), 1u + 4 + 3);
  // Feature 2 is the first chunk of 25, widened by 0.01 where it has neighbours.
  const KN_Mbr first = memory_host::shape_box(outlines.at(2).shape.data());
  EXPECT_EQ((std::vector{first.xmin, first.ymin, first.xmax, first.ymax}),
            (std::vector{0., 0., 25.01, 25.01}));
}

// A chunk clips areas to its surroundings. Of the first that leaves a corner within the tolerance.
// The other vanishes, which is reported although no point is near.
TEST(RelateChunks, AnAreaDropsOutOnlyWhenAllOfItVanishes) {
  // The two small rings stretch the box of the area down to 5 on both axes, so it covers the chunk
  // of the point although neither ring comes near it.
  const Shape area{Geometry::polygon,
                   {ring(26.0096, 26.0096, 90, 90), ring(92, 5, 95, 8), ring(5, 92, 8, 95)}};
  Session session({{{KN_CLASS_POINTS, {point(10, 10)}}, {KN_CLASS_AREAS, {area, kSpeck}}}},
                  DropOuts::wanted);
  EXPECT_EQ(session.relate(PA, kIntersects, {.start_level = 3}), Tuples{});
  // The first area vanishes in one chunk but survives elsewhere, so it must not be listed.
  EXPECT_EQ(column(session.drop_outs(), 1), Ids{2});
}

// Splitting does not shrink an area that covers everything: its parent is run again, locked.
TEST(RelateChunks, TakesBackASplitThatWasInVain) {
  // Four equal areas fill nearly the whole extent, so each quarter of a chunk holds as many of
  // them as the chunk itself.
  Session session({{{KN_CLASS_AREAS, std::vector(4, box(1, 1, 99, 99))}}});
  session.inside().memory.allocation_limit = 5.05;
  static std::multiset<int32_t> events;
  // A static outlives the test, so a repeated run would otherwise add to the old counts.
  events.clear();
  KN_Engine_Register_CB_Graph_Output_Tile_Info(session.context,
                                               [](void*, KN_TILELIST_ACTIONCODE action, auto...) {
                                                 events.insert(action);
                                                 return KN_OK;
                                               });
  // Each of the four areas equals three others, which gives twelve ordered pairs, each sent once
  // despite the chunks.
  EXPECT_EQ(session.relate(AA, kEquals, {.start_level = 2, .bottom_level = 9}).size(), 12u);
  // Level 2 has four chunks, and each one is restored once.
  EXPECT_EQ(events.count(KN_TILE_PARENT_RESTORED), 4u);
}

using RelateLog = ScratchUser;

TEST_F(RelateLog, TellsWhatAChunkHasFetchedAndWhatIsSent) {
  set("LogFile", "1");
  testing::internal::CaptureStdout();
  {
    // The inner block ends the session before the log is read.
    Session session({{{KN_CLASS_POINTS, {point(15, 15)}}, {KN_CLASS_AREAS, {kSquare, kSpeck}}}});
    session.relate(PA, kInteriorsMeet, {.start_level = 1});
    // This relation does not exist for points and areas, so the call fails and its status has to
    // appear in the log as well.
    session.call(PA, kAdjoins);
  }
  testing::internal::GetCapturedStdout();
  const std::string log = read("OvprocLogFile");
  std::size_t at = 0;
  for (const char* text :
       {" --Query features fetched: 1\n --Relate features fetched: 2\n", "CLUSTERING-CRACKING",
        "MEMORY", "Y-BONE", "$-- 1 1 2 1\n", "KN_Graph_Point_Relate_Area\n", "Status 2/13\n"})
    ASSERT_NE(at = log.find(text, at), log.npos) << text << " in\n" << log;
  EXPECT_EQ(log.find("CrackStatus"), log.npos);
}

// ---- Failures

dense::Graph scene_for(const Pairing& pairing) {
  // Feature 2 of each kind is a vanishing or empty one, so the failure tests also pass through the
  // reporting of drop-outs. Features 1 and 3 give answers.
  const auto shapes = [](int32_t type) -> std::vector<Shape> {
    if (type == KN_CLASS_AREAS) return {kSquare, kSpeck, box(15, 15, 70, 70)};
    if (type == KN_CLASS_POINTS) return {point(15, 15), points({}), point(60, 60)};
    return {line({{5, 5}, {70, 70}}), line({{9, 1}, {9.0004, 1}}), line({{15, 15}, {15, 15}})};
  };
  return {{{pairing.first, shapes(pairing.first)}, {pairing.second, shapes(pairing.second)}}};
}

// Checks that a call, stopped or finished, has returned what it borrowed from the host and
// released its own state. The caller counts the classes it holds open itself.
void expect_at_rest(Session& session, std::size_t open_classes) {
  const KN_Context& context = session.inside();
  EXPECT_EQ(session.host.open_iterators(), 0u);
  EXPECT_EQ(session.host.lent_features(), 0);
  EXPECT_EQ(context.classes.size(), open_classes);
  EXPECT_EQ(std::ranges::count(context.channels.slots, nullptr), 5);
  EXPECT_EQ(context.relation_collector, nullptr);
  EXPECT_EQ(KN_EngineState_Get().active_operations, 0);
}

// The host would keep a feature that it refuses to take back.
void free_before_answering(Session& session) {
  static memory_host::MemoryHost* host;
  static KN_CB_Feature_Free_Ex take_back;
  host = &session.host;
  // Read before the registration below, which replaces the callback for freeing.
  take_back = session.inside().callbacks.Feature_Free_Ex;
  KN_Engine_Register_CB_Feature_Free(session.context, [](KN_Feature* feature) {
    // The hook is taken out while the host frees the feature; otherwise the same call would be
    // counted twice.
    auto answer = std::exchange(host->before_callback, nullptr);
    take_back(host, feature);
    host->before_callback = std::move(answer);
    return host->before_callback("Feature_Free");
  });
}

class RelateFailures : public testing::TestWithParam<Pairing> {};

// A first run counts the callbacks by name. Then each of them fails in turn, and after every
// failure the same session must be at rest and give the right answer again.
TEST_P(RelateFailures, LeaveNothingBehind) {
  const Pairing& pairing = GetParam();
  dense::Graph data = scene_for(pairing);
  data.layers.push_back({KN_CLASS_AREAS});
  Session session(data, DropOuts::wanted);
  KN_Class* tiles = nullptr;
  ASSERT_EQ(KN_Class_Open(session.graph, session.classes[2]->name, &tiles), KN_OK);
  free_before_answering(session);
  // A whole run, one with a selection, one with a selection in chunks, and one that also draws its
  // chunks.
  for (const Ask& ask : {Ask{}, Ask{{1, 3}}, Ask{{1, 3}, 2}, Ask{{}, 2, 2, tiles}}) {
    std::map<std::string, int> calls;
    session.host.before_callback = [&](const std::string& callback) {
      ++calls[callback];
      return KN_OK;
    };
    const Tuples right = session.relate(pairing, kInteriorsMeet, ask);
    ASSERT_FALSE(right.empty());
    for (const auto& [failing, count] : calls) {
      // First, middle and last call; the set drops repeats. A callback made once is tested once,
      // one made four times at calls 1, 2 and 4.
      for (const int turn : std::set{1, (count + 1) / 2, count}) {
        SCOPED_TRACE(failing + ' ' + std::to_string(turn));
        // The counter lives in the hook and moves past the turn, so just one call fails. Callbacks
        // made while cleaning up succeed, and so does the repeated relate below, which keeps this
        // hook.
        session.host.before_callback = [&, n = 0](const std::string& callback) mutable {
          return callback == failing && ++n == turn ? KN_Status{7, 77} : KN_OK;
        };
        // Failures of the output callbacks and of Fid_Get_New come back with kind 2; the others
        // keep the 7 of the host. The code 77 survives in both cases.
        const bool keeps_kind = !failing.starts_with("Graph_Output") && failing != "Fid_Get_New";
        EXPECT_EQ(session.call(pairing, kInteriorsMeet, ask), (KN_Status{keeps_kind ? 7 : 2, 77}));
        // Two classes are open: the queried one and the one for the outlines.
        expect_at_rest(session, 2);
        EXPECT_EQ(session.relate(pairing, kInteriorsMeet, ask), right);
      }
    }
  }
}

TEST_P(RelateFailures, ACallFromACallbackDisturbsNothing) {
  const Pairing& pairing = GetParam();
  Session session(scene_for(pairing));
  const Tuples right = session.relate(pairing, kInteriorsMeet, {.start_level = 2});
  // Static, so that the plain function registered below can reach it. It refers to locals of the
  // running test and is set anew for each pairing.
  static std::function<KN_Status()> intrude;
  intrude = [&] {
    const KN_OPTION relation = KN_OPTION_RELATE_DISJOINT;
    // Both entry points must turn down a nested call, whatever callback it comes from, and the
    // outer call goes on because the hook itself reports success.
    EXPECT_EQ(pairing.whole(session.queried, nullptr, relation), engine(31));
    EXPECT_EQ(pairing.chunked(session.queried, nullptr, relation, nullptr, 1, 1, nullptr),
              engine(31));
    return KN_OK;
  };
  session.host.before_callback = [](const std::string&) { return intrude(); };
  KN_Engine_Register_CB_Graph_Output_Tile_Info(session.context, [](auto...) { return intrude(); });
  EXPECT_EQ(session.relate(pairing, kInteriorsMeet, {.start_level = 2}), right);
  expect_at_rest(session, 1);
}

INSTANTIATE_TEST_SUITE_P(All, RelateFailures, testing::Values(AA, LA, PA, LL, PL, PP),
                         testing::PrintToStringParamName());

// The host dawdles once, so that it is asked whether to go on.
TEST(Relate, StopsWhenInterrupted) {
  Session session(scene_for(LL));
  KN_Engine_Register_CB_Interrupt_Call(session.context, [](auto...) { return KN_Status{7, 77}; });
  for (const int32_t level : {0, 2}) {
    session.host.before_callback = [slept = false](const std::string& callback) mutable {
      // Sleeps at the first freed feature of each call. 260 milliseconds must exceed the poll
      // interval, or the interrupt callback would not be asked.
      if (callback == "Feature_Free" && !std::exchange(slept, true))
        std::this_thread::sleep_for(std::chrono::milliseconds(260));
      return KN_OK;
    };
    EXPECT_EQ(session.call(LL, kInteriorsMeet, {.start_level = level}), (KN_Status{7, 77}));
    expect_at_rest(session, 1);
  }
}

// Relates start no cycle of steps; with one the host can stop their runs in every phase.
TEST(Relate, StopsAtAnyStepOfARun) {
  Session session(scene_for(LL));
  static int steps_left;
  KN_Engine_Register_CB_Process_Steps_Completed(session.context, [](auto...) {
    // Fails at the step after the given number, so 0 stops at the first. The counter then goes
    // below zero, and later steps pass.
    return steps_left-- == 0 ? KN_Status{7, 77} : KN_OK;
  });
  const auto call_for = [&](int steps) {
    KN_Progress_Set_Steps(session.inside(), session.graph, 1000);
    steps_left = steps;
    return session.call(LL, kInteriorsMeet);
  };
  int stops = 0;
  // Each round stops one step later, until a run gets through with no step left to fail. The stop
  // comes back as kind 3, not as the 7 of the callback.
  for (; call_for(stops) == KN_Status{3, 77}; ++stops) expect_at_rest(session, 1);
  // The loop ends on any other status too, so these checks make sure that it went through many
  // steps and that relations arrived.
  EXPECT_GT(stops, 20);
  EXPECT_FALSE(session.host.relations.empty());
}

}  // namespace
}  // namespace relate_test
