/*
 * Runs whole overlays on lines drawn as short texts and compares what is written with texts in the
 * same notation. add_texts turns texts into a layer, overlay runs an operation with a selection,
 * and lines reads the result back, so input and expectation look alike. The .arf records tell
 * which sources a written line came from. The coverage tests swap functions in ov_exchange for
 * ones that note their calls, and put the old table back at the end.
 */
#include <cmath>
#include <random>
#include <sstream>

#include "ovproc/base/exchange.h"
#include "tests/ovproc/height_fixture.h"

namespace {

using Texts = std::vector<std::string>;

// Lines are written as "0,0 10,5 20,0", in units far above the tolerance.
constexpr int32_t kUnit = 1000;

// ignore takes the comma, and >> skips the blank before the next pair, so the loop ends with the
// text. "10,5" gives 10000, 5000.
Path parse(const std::string& text) {
  Path line;
  std::istringstream in(text);
  for (OvCoord at; in >> at.x && in.ignore() && in >> at.y;)
    line.push_back({at.x * kUnit, at.y * kUnit});
  return line;
}

// Undoes parse. The division is done in double, so a vertex that the overlay moved shows as a
// fraction of a unit.
template <class Points>
std::string print(const Points& line) {
  std::ostringstream out;
  for (const auto& [x, y] : line)
    out << (out.tellp() ? " " : "") << static_cast<double>(x) / kUnit << ','
        << static_cast<double>(y) / kUnit;
  return out.str();
}

class LineOutput : public HeightTest {
 protected:
  void add_texts(OvKind type, const Texts& texts) {
    std::vector<std::vector<Path>> features;
    for (const std::string& text : texts) features.push_back({parse(text)});
    add_layer(type, features);
  }

  Texts lines() {
    Texts texts;
    for (const Feature& line : features(".rte")) texts.push_back(print(line[0]));
    return texts;
  }
};

TEST_F(LineOutput, JoinsWhatTheRunDoesNotKeepApart) {
  const std::string area = "10,0 10,10 20,10 20,0 10,0";
  const Texts crossing = {"0,5 20,5", "10,0 10,10"};
  const struct {
    const char* what;
    int32_t code;
    // Under code 47 two pieces join where one ends and the other begins and no third meets them.
    // Ends that face each other stay apart, and so do three lines at a vertex.
    Texts lines;
    Texts others;  // lines, or one area
    // Results come in order of place, not of input, and keep their direction: the line from 30 to
    // 0 is cut at 20 and 10, and its pieces still run towards 0, the leftmost first.
    Texts expected;
  } cases[] = {
      {"different features", 17, {"0,0 10,0", "10,0 20,0"}, {}, {"0,0 10,0", "10,0 20,0"}},
      {"pieces of a tiled line", 47, {"0,0 10,0", "10,0 20,0"}, {}, {"0,0 10,0 20,0"}},
      {"over a hill and a valley",
       47,
       {"0,0 10,9", "20,0 30,5", "10,9 20,0"},
       {},
       {"0,0 10,9 20,0 30,5"}},
      {"end against end", 47, {"0,0 10,0", "20,0 10,0"}, {}, {"0,0 10,0", "20,0 10,0"}},
      {"three at a vertex",
       47,
       {"0,0 10,0", "10,0 20,0", "10,0 10,5"},
       {},
       {"0,0 10,0", "10,0 20,0", "10,0 10,5"}},
      {"a ring", 47, {"0,0 9,0 9,9", "9,9 0,9 0,0"}, {}, {"9,9 0,9 0,0 9,0 9,9"}},
      {"borders of areas", 17, {"30,5 0,5"}, {area}, {"10,5 0,5", "20,5 10,5", "30,5 20,5"}},
      {"crossings of two layers",
       36,
       {crossing[0]},
       {crossing[1]},
       {"0,5 10,5", "10,0 10,5", "10,5 20,5", "10,5 10,10"}},
      {"lines of their own",
       37,
       {crossing[0]},
       {crossing[1]},
       {"0,5 10,5 20,5", "10,0 10,5 10,10"}},
      {"integrated lines", 5, crossing, {}, {"0,5 10,5 20,5", "10,0 10,5 10,10"}},
  };
  for (const auto& c : cases) {
    request.LayerCount = 0;
    add_texts(OvKind::line, c.lines);
    if (!c.others.empty())
      add_texts(c.others.front() == area ? OvKind::area : OvKind::line, c.others);
    EXPECT_EQ(overlay(c.code, c.others.empty() ? "{SEL 1}" : "{SEL 1; SEL 2; OR}"), 0) << c.what;
    EXPECT_EQ(lines(), c.expected) << c.what;
  }
}

// Whatever crosses them, lines that keep their own vertices come back whole.
TEST_F(LineOutput, RandomLinesKeepTheirVertices) {
  std::mt19937 random(1);
  const auto draw = [&](int32_t most) { return static_cast<int32_t>(random() % (most + 1)); };
  for (int32_t round = 0; round < 200; ++round) {
    std::vector<std::vector<Path>> drawn(1 + draw(5), {{}});
    for (std::vector<Path>& feature : drawn) {
      Path& line = feature[0];
      for (int32_t count = 2 + draw(6); count;) {
        const OvCoord at{1.0 * kUnit * draw(20), 1.0 * kUnit * draw(20)};
        // A repeated vertex is drawn again without counting, since a segment of no length would
        // not come back as a vertex of its own.
        if (!line.empty() && line.back() == at) continue;
        line.push_back(at);
        --count;
      }
    }
    request.LayerCount = 0;
    add_layer(OvKind::line, drawn);
    ASSERT_EQ(overlay(5, "{SEL 1}"), 0);

    const std::vector<Feature> written = features(".rte");
    const std::vector<Words> sources = records(".arf");
    ASSERT_EQ(written.size(), drawn.size()) << round;
    ASSERT_EQ(sources.size(), drawn.size()) << round;
    for (std::size_t i = 0; i < written.size(); ++i) {
      EXPECT_EQ(sources[i][0], static_cast<int32_t>(i) + 1);
      const Path& source = drawn[sources[i][2] - 1][0];
      std::size_t met = 0;
      // Counts the source vertices met in order: a written vertex moves the count on if it lies
      // within 10 grid units of the next one expected. With source A, B and written A, X, B the
      // count goes 1, 1, 2, so crossings in between do no harm, while a lost or swapped vertex
      // shows.
      for (const auto& [x, y] : written[i][0])
        met += met < source.size() && std::hypot(x - source[met].x, y - source[met].y) < 10;
      EXPECT_EQ(met, source.size())
          << round << ": " << print(source) << " | " << print(written[i][0]);
    }
  }
}

// Two lines run through an area, and inside it on each other, one against the other.
TEST_F(LineOutput, NamesSourcesAndAreasBeside) {
  add_texts(OvKind::line, {"0,5 30,5", "20,5 10,5"});
  add_texts(OvKind::area, {"10,0 10,10 20,10 20,0 10,0"});
  ASSERT_EQ(overlay(17, "{SEL 1; SEL 2; OR}"), 0);
  const int32_t left = key(2, 1), right = key(2, 2);  // in place of a layer
  EXPECT_EQ(records(".arf"),
            (std::vector<Words>{
                {1, 1, 1}, {2, left, 1}, {2, right, 1}, {2, 1, -2}, {2, 1, 1}, {3, 1, 1}}));
}

// A line passes one place at three heights: twice in a row, and once more later.
TEST_F(LineOutput, PathsOfPointsOnLines) {
  request.GraphKindFlag = 1;
  add_texts(OvKind::point, {"10,0"});
  // Seven values serve six vertices: the one with -1 is a second value of the vertex before it. So
  // 10,0 has 2 and 3, and later 6 when the line returns; the expected path holds the first two.
  add_layer_with_z(OvKind::line,
                   {{.vertices = parse("0,0 10,0 20,0 20,9 10,0 0,9"),
                     .items = {{1, 1}, {1, 2}, {-1, 3}, {1, 4}, {1, 5}, {1, 6}, {1, 7}}}});
  ASSERT_EQ(overlay(59, "{SEL 1; SEL 2; AND}"), 0);
  const OvClassKey line = key(2, 1);
  const Words header = {0, 1, 1, 0, 0, 0, 0, 2, 1, 1};  // one vertex with two values
  Words path = header;
  for (const int32_t word : {10 * kUnit, 0, 0, 0, line, 2, 0, -line, 3, 0}) path.push_back(word);
  EXPECT_EQ(records(".rte"), std::vector<Words>{path});
  EXPECT_EQ(records(".arf"), (std::vector<Words>{{1, 2, 1}, {1, 1, 1}}));
  EXPECT_EQ(records(".pnt").size(), 1u);
}

// Arcs of this coverage hold three vertices.
class LinesInCoverages : public LineOutput {
 protected:
  LinesInCoverages() {
    notes.clear();
    vertices.clear();
    request.CoverageOutput = 1;
    ov_exchange.Coverage_Create_Line_Output = [](OvWorkArea&) {};
    ov_exchange.Coverage_Close_Output = [](OvWorkArea&) {};
    // True asks the caller to end the arc with the next vertex, so an answer at two vertices gives
    // arcs of three.
    ov_exchange.Coverage_Arc_Add_Vertex = [](OvWorkArea&, const OvPoint& at) {
      if (at.x == 66 * kUnit) throw OV_COVERAGE_FILE;
      vertices.push_back({static_cast<double>(at.x), static_cast<double>(at.y)});
      return vertices.size() >= 2;
    };
    ov_exchange.Coverage_Write_Arc = [](OvWorkArea&, const OvArc& arc) {
      std::ostringstream note;
      note << arc.number << ": " << arc.start_node << " to " << arc.end_node << ": "
           << print(std::exchange(vertices, {}));
      notes.push_back(note.str());
    };
    ov_exchange.Coverage_Write_Line_Parentage = [](OvWorkArea&, int32_t chain, int32_t layer,
                                                   int32_t feature) {
      std::ostringstream note;
      note << chain << " from " << layer << '/' << feature;
      notes.push_back(note.str());
    };
  }
  ~LinesInCoverages() override { ov_exchange = exchange_; }

  // Static, because the functions above capture nothing and must still reach them. The constructor
  // therefore clears what an earlier test left.
  inline static Texts notes;
  inline static Path vertices;

 private:
  // Copied before the body of the constructor changes the table, so the destructor has the old
  // functions to put back.
  const OvExchange exchange_ = ov_exchange;
};

TEST_F(LinesInCoverages, LongLinesBecomeSeveralArcs) {
  add_texts(OvKind::line, {"0,0 1,0 2,0 3,0 4,0 5,0", "0,9 1,9 2,9"});
  ASSERT_EQ(overlay(17, "{SEL 1}"), 0);
  // Neighbouring arcs share a vertex and its node: six vertices make arcs of 3, 3 and 2, with 2,0
  // and 4,0 written twice.
  EXPECT_EQ(notes,
            (Texts{"1: 1 to 2: 0,0 1,0 2,0", "1 from 1/1", "2: 2 to 3: 2,0 3,0 4,0", "2 from 1/1",
                   "3: 3 to 4: 4,0 5,0", "3 from 1/1", "4: 5 to 6: 0,9 1,9 2,9", "4 from 1/2"}));
  EXPECT_EQ(lines(), (Texts{"0,0 1,0 2,0 3,0 4,0 5,0", "0,9 1,9 2,9"}));
}

TEST_F(LinesInCoverages, FailuresEndTheRun) {
  add_texts(OvKind::line, {"0,0 1,0 66,0 70,0"});
  EXPECT_EQ(overlay(17, "{SEL 1}"), OV_COVERAGE_FILE);
}

}  // namespace
