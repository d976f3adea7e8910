/*
 * Runs overlays of lines or points with areas or lines, once untiled and once by tiles, and checks
 * that both give the same result. The fixture fills the input classes, turns a short description
 * of a call into the library function that suits it, and collects the output in two classes that
 * are emptied before the next run. What is compared are sums per set of source rows, so that
 * vertices added at borders do not count as differences. Random scenes go through the options;
 * scenes made by hand look at borders, tile corners, scarce memory, batches and failing callbacks.
 */
#include <algorithm>
#include <array>
#include <random>
#include <set>
#include <sstream>

#include "tests/support/dense_data.h"
#include "tests/support/effort.h"
#include "tests/support/host_session.h"
#include "tests/support/measures.h"
#include "tests/support/slope.h"
#include "tests/support/small_machine.h"

namespace {

using namespace memory_host;
using Part = std::vector<Vertex>;

constexpr KN_Mbr kExtent{0, 0, 200, 200};
constexpr KN_OPTION kPlanar = KN_OPTION_PLANAR, kNonPlanar = KN_OPTION_NON_PLANAR;
constexpr KN_OPTION kSingle = KN_OPTION_PARTS_SINGLE, kMulti = KN_OPTION_PARTS_MULTI;
constexpr KN_OPTION kIdentity = KN_OPTION_IDENTITY, kQueued = KN_OPTION_INTERSECTION_QUEUED;
// Values of Call::tracks. A number above zero picks the functions that end in PRL and is handed to
// them as their number of tracks.
constexpr int32_t kUntiled = -1, kInSequence = 0;

// The order matters: run() takes every form up to kPointsAreas as one with areas, so a new form
// with areas belongs before kLinesLines.
enum Form { kLinesAreas, kPointsAreas, kLinesLines, kPointsLines, kPointsPaths };

struct Call {
  Form form;
  KN_OPTION type, planarity, parts;
  int32_t tracks = kInSequence;
  // The first of the two levels that a tiled function gets; run() passes level + 3 as the bottom
  // one. At level 2 the four tiles of kExtent meet at (100, 100).
  int32_t level = 2;
};

std::ostream& operator<<(std::ostream& out, const Call& call) {
  return out << "form " << call.form << " type " << call.type << " planarity " << call.planarity
             << " parts " << call.parts << " tracks " << call.tracks << " level " << call.level;
}

// Closed and clockwise from the south-west corner: box(40, 20, 160, 80) goes to (40, 80), (160,
// 80), (160, 20) and back to (40, 20).
Part box(double west, double south, double east, double north) {
  return {{west, south}, {west, north}, {east, north}, {east, south}, {west, south}};
}

// True if the end of the part and the next vertex both lie on the line through one earlier
// segment, so that the new segment could run over it. For the last segment the end is on it
// anyway, so going straight on counts as well. A part of one vertex has no segment and gives
// false.
bool in_line_with_a_segment(const Part& part, const Vertex& next) {
  for (std::size_t i = 1; i < part.size(); ++i)
    if (ring_area({part[i - 1], part[i], next}) == 0 &&
        ring_area({part[i - 1], part[i], part.back()}) == 0)
      return true;
  return false;
}

// Whether the lines of a seed may run over themselves.
bool turns_back(uint32_t seed) {
  // Seeds 2, 6, 10 and so on. All are even, so scatter() puts them on its lattice, where steps
  // often fall in line.
  return seed % 4 == 2;
}

// Without regard to rows, direction and parts.
double length_of(const Class& lines) {
  double length = 0;
  for (const auto& [id, feature] : lines.features) length += outline_length(stored_shape(feature));
  return length;
}

// ---- What is compared

// Of all features with the same rows. The sums do not change with added vertices or with the order
// of parts, but with direction and with heights. Equal points count once, since a line that
// comes to a corner of the tiles twice can have one there.
struct Measure {
  // For points, parts holds the number of points, so that a multipoint compares by its size and
  // not by how it is divided.
  int features = 0, parts = 0;
  // Length, change in x, change in y, a moment that tells where the line lies, and change in
  // height. For points the changes are the coordinates themselves.
  std::array<double, 5> sums{};
  std::set<std::array<long, 3>> points{};  // in hundredths
  // Text for the failure message; it takes no part in the comparison.
  std::string shapes;
};
using Measures = std::map<std::string, Measure>;

// One key for the features with the same sources, whatever the order of their rows. The multiset
// sorts and keeps repeats, so a line within the first area gives "A1/1 A1/2 L1/0 ", with a space
// at the end that expected strings must have too.
std::string rows_of(const Feature& feature) {
  std::multiset<std::string> rows;
  for (const Row& row : feature.rows)
    rows.insert(value_in<std::string>(row, "name") + "/" +
                std::to_string(value_in<int32_t>(row, "$SideCode")));
  std::string text;
  for (const std::string& row : rows) text += row + " ";
  return text;
}

void add_measures(Measures& measures, const Class& cls) {
  for (const auto& [id, feature] : cls.features) {
    const Shape shape = stored_shape(feature);
    const bool line = shape.geometry == Geometry::polyline;
    // The prefix keeps lines and points with the same rows apart, so both output classes can go
    // into one map.
    Measure& measure = measures[(line ? "line " : "point ") + rows_of(feature)];
    ++measure.features;
    std::ostringstream text;
    dense::operator<<(text, shape);
    measure.shapes += text.str() + "\n";
    for (const Part& part : shape.parts) {
      measure.parts += line ? 1 : static_cast<int>(part.size());
      // Starts at 1 for a line, whose terms need the vertex before, and at 0 for points, which are
      // measured from the origin.
      for (std::size_t i = line; i < part.size(); ++i) {
        const Vertex a = line ? part[i - 1] : Vertex{0, 0, 0}, b = part[i];
        const std::array place{std::lround(100 * b.x), std::lround(100 * b.y),
                               std::lround(100 * b.z)};
        // Points are dropped if another feature with these rows already has one in the same place,
        // to a hundredth. The segments of a line all count.
        if (!line && !measure.points.insert(place).second) continue;
        const double dx = b.x - a.x, dy = b.y - a.y, dz = b.z == kNoValue ? 0 : b.z - a.z;
        // The fourth term is twice the area between the segment and the y axis, divided by 200. It
        // notices a line that has moved sideways with its length and direction unchanged: from
        // (100, 20) to (100, 60) it is 200 * 40 / 200 = 40, but at x = 50 only 20. Dividing a
        // segment leaves the sum as it was.
        const double terms[] = {std::hypot(dx, dy), dx, dy, (a.x + b.x) * dy / kExtent.xmax, dz};
        for (std::size_t k = 0; k < measure.sums.size(); ++k) measure.sums[k] += terms[k];
      }
    }
  }
}

// Where `may_join`, parts that meet end to end may have become one.
testing::AssertionResult agree(Measures tiled, Measures whole, bool may_join) {
  // Gives rows that are found in the tiles alone an empty entry, so that the loop below meets the
  // keys of both sides. The maps are taken by value for the sake of such entries.
  for (const auto& [rows, measure] : tiled) whole[rows];
  for (const auto& [rows, expected] : whole) {
    const Measure& found = tiled[rows];
    // Joining can lower the counts but not raise them, so more parts or features than without
    // tiles fail either way.
    bool same = may_join ? found.parts <= expected.parts && found.features <= expected.features
                         : found.parts == expected.parts && found.features == expected.features;
    for (std::size_t k = 0; k < found.sums.size(); ++k)
      same &= std::abs(found.sums[k] - expected.sums[k]) < 0.02;
    // Rows missing from the tiled result fail even if their sums are near zero, as those of an
    // upright line can be. Two empty results agree.
    if (!same || found.features == 0)
      return testing::AssertionFailure() << rows << "\ntiled:\n"
                                         << found.shapes << "untiled:\n"
                                         << expected.shapes;
  }
  return testing::AssertionSuccess();
}

// The input classes are lines, others, points and areas; others holds the lines that serve as
// overlay. The references are bound while the fixture is built, so the classes are in the host
// before SetUp() opens the graph.
class TiledElements : public HostSession {
 protected:
  void SetUp() override {
    HostSession::SetUp();
    // Replaces all parameters at once, so the tolerance has to be set after it.
    host.params = MemoryHost(kExtent).params;
    host.params.xy_tolerance = 0.001;
    open_graph();
  }

  void add(Class& cls, Geometry geometry, std::vector<Part> parts) {
    // The names L1, L2, K1 and so on appear in the keys of rows_of(). Clearing the features does
    // not reset last_id, so after a clear the numbers go on instead of starting at 1 again.
    const std::string name = cls.name.name + std::to_string(cls.last_id + 1);
    cls.add({geometry, std::move(parts), cls.has_z}, {{{"name", name}}});
  }
  void add_line(Class& cls, Part part) { add(cls, Geometry::polyline, {std::move(part)}); }
  void add_area(Part ring) { add(areas, Geometry::polygon, {std::move(ring)}); }

  void use_heights(bool used = true) { out_lines.has_z = out_points.has_z = used; }

  // Makes the one call that the description stands for and returns its status. The output classes
  // then hold the result of this call alone, until the next run clears them.
  KN_Status run(const Call& call, KN_Class* tile_class = nullptr) {
    out_lines.features.clear();
    out_points.features.clear();
    const bool of_lines = call.form == kLinesAreas || call.form == kLinesLines;
    const bool with_areas = call.form <= kPointsAreas;
    KN_Class *input = open_class(of_lines ? lines : points),
             *overlay = open_class(with_areas ? areas : others);
    // The first output has the geometry of the input, the second the other one. Forms with a
    // single output use the first.
    KN_Class *first = open_class(of_lines ? out_lines : out_points),
             *second = open_class(of_lines ? out_points : out_lines);
    // Set after the classes are opened and taken away after the call, so that a failing callback
    // hits the overlay and not what the test does around it.
    host.before_callback = before_callback;
    const auto tiled = [&](auto function, auto... outputs) {
      // The tiled functions share this order of arguments, with one or two outputs in the middle.
      // Without a tile class no outlines are written.
      return function(&kExtent, input, overlay, outputs..., tile_class, call.type, call.planarity,
                      call.parts, call.level, call.level + 3, nullptr);
    };
    const auto either = [&](auto untiled, auto in_tiles, auto... outputs) {
      // The queued type has a meaning for tiled calls only; the untiled one gets the plain
      // intersection, which should have the same result.
      const KN_OPTION type = call.type == kQueued ? KN_OPTION_INTERSECTION : call.type;
      return call.tracks == kUntiled
                 ? untiled(&kExtent, input, overlay, outputs..., type, call.planarity, call.parts)
                 : tiled(in_tiles, outputs...);
    };
    // Puts the number of tracks before the arguments that tiled() lines up. Just the two forms
    // with areas have such functions, so a call with tracks above zero must have one of these
    // forms.
    const auto on_tracks = [&](auto... arguments) {
      return (of_lines ? KN_Lines_Overlay_With_Areas_Tiled_PRL
                       : KN_Points_Overlay_With_Areas_Tiled_PRL)(call.tracks, arguments...);
    };
    const KN_Status status =
        call.tracks > 0 ? tiled(on_tracks, first)
        : call.form == kLinesAreas
            ? either(KN_Lines_Overlay_With_Areas, KN_Lines_Overlay_With_Areas_Tiled_SEQ, first)
        : call.form == kPointsAreas
            ? either(KN_Points_Overlay_With_Areas, KN_Points_Overlay_With_Areas_Tiled_SEQ, first)
        : call.form == kLinesLines
            ? either(KN_Lines_Overlay_With_Lines, KN_Lines_Overlay_With_Lines_Tiled, first, second)
        : call.form == kPointsLines
            ? either(KN_Points_Overlay_With_Lines, KN_Points_Overlay_With_Lines_Tiled, first)
            : either(KN_Points_Overlay_With_3DPathLines, KN_Points_Overlay_With_3DPathLines_Tiled,
                     first, second);
    host.before_callback = {};
    return status;
  }

  // How much more the call costs than one without tiles.
  double share_of_untiled(Call call) {
    // The call is a copy, so its tracks can be changed for the second run. The same scene and
    // options are measured both times.
    const int64_t tiled = fine_effort(context, [&] { return run(call); });
    call.tracks = kUntiled;
    const int64_t whole = fine_effort(context, [&] { return run(call); });
    return static_cast<double>(tiled) / static_cast<double>(whole);
  }

  Measures measured(const Call& call) {
    // Does not stop the test: after a failure the measures are those of whatever was written.
    EXPECT_EQ(run(call), KN_OK) << call;
    Measures measures;
    add_measures(measures, out_lines);
    add_measures(measures, out_points);
    return measures;
  }

  testing::AssertionResult equals_untiled(const Call& call, bool may_join = false) {
    Call untiled = call;
    untiled.tracks = kUntiled;
    // The untiled run comes first, so that afterwards the output classes hold the tiled result.
    // Tests read lengths() or the features right after this call and rely on that.
    const Measures whole = measured(untiled);
    testing::AssertionResult result = agree(measured(call), whole, may_join);
    if (result) return result;
    Measures input;
    // The inputs are listed just for the message, so that a failing random scene can be rebuilt by
    // hand.
    for (const Class* cls : {&lines, &others, &points, &areas}) add_measures(input, *cls);
    result << call << "\n";
    for (const auto& [name, measure] : input) result << "in: " << name << measure.shapes;
    return result;
  }

  // A planar stretch that one line runs both ways takes direction and rows from where its arc
  // starts.
  void expect_untiled_length(const Call& call) {
    measured({call.form, call.type, call.planarity, call.parts, kUntiled});
    // Must be taken before the next run, which clears the lines.
    const double whole = length_of(out_lines);
    measured(call);
    EXPECT_NEAR(length_of(out_lines), whole, 0.02) << call;
  }

  // The lengths of the lines that the last call wrote, ascending.
  std::vector<double> lengths() const {
    std::vector<double> lengths;
    // Rounded to hundredths, so that tests can compare with plain numbers by EXPECT_EQ.
    for (const auto& [id, feature] : out_lines.features)
      lengths.push_back(std::round(100 * outline_length(stored_shape(feature))) / 100);
    std::ranges::sort(lengths);
    return lengths;
  }

  // Even seeds draw on a lattice that holds all borders down to level 4, with many steps along it.
  bool scatter(uint32_t seed) {
    std::mt19937 random(seed);
    const bool lattice = seed % 2 == 0;
    const auto coordinate = [&] {
      // On the lattice 25, 50 and so on up to 175, since the tiles of level 4 are 200 / 8 = 25
      // wide. Otherwise from 5 to just under 195, in thousandths.
      return lattice ? 25.0 * (1 + random() % 7) : 5 + (random() % 190'000) / 1000.0;
    };
    // Braces evaluate from left to right, so the draws come in a fixed order and a seed gives the
    // same scene everywhere.
    const auto vertex = [&] { return Vertex{coordinate(), coordinate(), 1.0 + random() % 50}; };
    for (Class* cls : {&lines, &others, &points, &areas}) cls->features.clear();
    for (int i = 0; i < 3; ++i) {
      const Vertex corner = vertex();
      const double east = corner.x + (lattice ? 25 * (1 + random() % 3) : coordinate() / 2);
      // On the lattice the box begins one step west of its corner, so a corner at x = 25 gives a
      // box on the edge of the extent. Off it, the corner's y is halved to make the box taller.
      // The upper limits keep both kinds within 200.
      add_area(box(corner.x - 25 * lattice, corner.y / (lattice ? 1 : 2), std::min(east, 200.0),
                   std::min(corner.y + 25 * (1 + random() % 3), 200.0)));
      for (Class* cls : {&lines, &others}) {
        Part part{vertex()};
        while (part.size() < 4) {
          Vertex next = vertex();
          // Two steps in three on the lattice keep x or y, and so run along an axis and often
          // along a border.
          if (lattice && random() % 3)
            (random() % 2 ? next.x = part.back().x : next.y = part.back().y);
          const bool moves = next.x != part.back().x || next.y != part.back().y;
          // A step that goes nowhere, or that could run over the part itself, is drawn again until
          // there are four vertices.
          if (moves && (turns_back(seed) || !in_line_with_a_segment(part, next)))
            part.push_back(next);
        }
        add_line(*cls, part);
        // A vertex of the line, so that points with lines have places where they meet for certain.
        add(points, Geometry::point, {{part[1]}});
      }
      // The third point is on x = 100, a border from level 2 on.
      add(points, Geometry::multipoint, {{vertex(), vertex(), {100, coordinate(), 3}}});
    }
    return lattice;
  }

  // All options; those calls that would go to the batches are made with the queued type.
  void expect_law(Form form, uint32_t seeds, std::vector<int32_t> tracks = {kInSequence}) {
    for (const uint32_t seed : dense::seeds(seeds)) {
      const bool lattice = scatter(seed);
      // The distance is five times the tolerance of the fixture. Such a scene is left out for all
      // options, so fewer seeds may be tested than asked for.
      if (dense::has_near_misses({&lines, &others, &points, &areas}, kExtent, 4, 0.005)) continue;
      uint32_t turn = seed / 2;
      for (KN_OPTION type : {KN_OPTION_UNION, KN_OPTION_INTERSECTION, KN_OPTION_CLIP, kIdentity,
                             KN_OPTION_ERASE, KN_OPTION_SYMMETRIC_DIFFERENCE}) {
        for (const KN_OPTION planarity : {kPlanar, kNonPlanar}) {
          for (const KN_OPTION parts : {kSingle, kMulti}) {
            use_heights(planarity == kNonPlanar);  // a planar node keeps any one of them
            // The turn goes on with each combination, also with those skipped below, and picks the
            // next number of tracks from the list.
            Call call{form, type, planarity, parts, tracks[++turn % tracks.size()]};
            // Levels from 1 to 4: turns 1 to 4 give 2, 3, 4 and 2. Planarity and parts come round
            // every four turns, so without turn / 4 each pair of them would meet one and the same
            // level throughout a scene.
            call.level = 1 + (turn + turn / 4) % 4;
            // For lines with areas it is the planarity that decides, for points with areas the
            // tracks. Forms with lines as overlay run in sequence and so are not batched.
            const bool batched = (type == KN_OPTION_INTERSECTION || type == KN_OPTION_CLIP) &&
                                 (form == kLinesAreas ? planarity == kNonPlanar : call.tracks > 0);
            // There is no queued clip to take its place, and lines with areas on tracks are left
            // out here as well.
            if (batched && (type == KN_OPTION_CLIP || (form == kLinesAreas && call.tracks > 0)))
              continue;
            if (batched) call.type = kQueued;
            SCOPED_TRACE(seed);
            // Direction and rows are not settled for a planar stretch that is run both ways, so
            // just the length is compared. On the lattice without planarity, parts that meet end
            // to end may have been joined.
            if (planarity == kPlanar && turns_back(seed))
              expect_untiled_length(call);
            else
              EXPECT_TRUE(equals_untiled(call, lattice && planarity == kNonPlanar));
          }
        }
      }
    }
  }

  void expect_failures_to_leave_nothing(const Call& call);

  const SmallMachine machine;
  Class& lines = host.add_class("L", 3, true);
  Class& others = host.add_class("K", 3, true);
  Class& points = host.add_class("P", 5, true);
  Class& areas = host.add_class("A", 1);
  Class& out_lines = host.add_class("lines", 3);
  Class& out_points = host.add_class("points", 5);
  // Gets the outlines of the tiles if a test passes it to run(). Their number tells how far the
  // extent was divided.
  Class& tiles = host.add_class("tiles", 1);
  // Empty unless a test sets it. It is asked with the name of a host callback, and a status other
  // than KN_OK makes that callback fail.
  std::function<KN_Status(const std::string& callback)> before_callback;
};
using TiledElementsThreads = TiledElements;

// ---- Tiled equals untiled

TEST_F(TiledElements, LinesWithAreasEqualTheUntiledOverlay) {
  expect_law(kLinesAreas, 4);
}
TEST_F(TiledElements, LinesWithLinesEqualTheUntiledOverlay) {
  expect_law(kLinesLines, 4);
}
TEST_F(TiledElements, PointsWithAreasEqualTheUntiledOverlay) {
  expect_law(kPointsAreas, 4);
}
TEST_F(TiledElements, PointsWithLinesEqualTheUntiledOverlay) {
  expect_law(kPointsLines, 2);
  expect_law(kPointsPaths, 2);
}

TEST_F(TiledElementsThreads, TracksChangeNothingForLines) {
  // Five entries against four combinations of planarity and parts, so that no number of tracks
  // stays with one combination.
  expect_law(kLinesAreas, 1, {1, 4, 8, 10, 4});
}
TEST_F(TiledElementsThreads, TracksChangeNothingForPoints) {
  expect_law(kPointsAreas, 1, {1, 4, 8, 10, 4});
}

TEST_F(TiledElementsThreads, ScarceMemoryChangesOnlyTheTiling) {
  for (int i = 0; i < 40; ++i) {
    // Each line runs two units along x = 100, so scarce memory meets stretches on a border too.
    add_line(lines,
             {{3.0 + 4.7 * i, 5}, {100, 7.0 + 4.5 * i}, {100, 9.0 + 4.5 * i}, {195, 4.9 * i}});
    add_area(box(4.0 * i, 4.5 * i, 4.0 * i + 30, 4.5 * i + 3));
    for (int k = 1; k < 8; ++k) add(points, Geometry::point, {{{25.0 * k, 4.5 * i + 1}}});
  }
  for (const Form form : {kLinesAreas, kPointsAreas}) {
    Call call{form, kIdentity, kNonPlanar, kMulti, kUntiled};
    inside().memory.allocation_limit = 1000;
    const Measures whole = measured(call);
    // The untiled reference above had the generous limit, since it has to take the whole scene at
    // once. The tiled calls must get the same counts and sums under this one.
    inside().memory.allocation_limit = 5.08;
    for (const int32_t tracks : {kInSequence, 4}) {
      call.tracks = tracks;
      EXPECT_TRUE(agree(measured(call), whole, false)) << call;
    }
  }
}

// Every tile inside the area is as heavy as the whole.
TEST_F(TiledElements, AnAreaThatFitsNowhereStopsNoPoints) {
  add_area(box(10, 10, 190, 190));
  for (int i = 1; i < 8; ++i) add(points, Geometry::point, {{{25.0 * i, 30}}});
  inside().memory.allocation_limit = 5.0475;  // two segments
  const Call call{kPointsAreas, kIdentity, kPlanar, kSingle};
  ASSERT_EQ(run(call, open_class(tiles)), KN_OK);
  EXPECT_EQ(out_points.features.size(), 7u);
  // Four tiles are what level 2 gives. More would mean that tiles were divided although a quarter
  // of them weighs no less.
  EXPECT_LE(tiles.features.size(), 4u);
}

TEST_F(TiledElements, PointsInManyAreasTakeNoLongerThanInOneRun) {
  for (int i = 0; i < 1000; ++i) {
    // The boxes reach from 5 to 84.92 around (90, 90), and the points lie between x = 90 and 93,
    // so every point is in every box. The erasure thus has a million pairs to deal with and leaves
    // no point.
    const double reach = 5 + 0.08 * i;
    add_area(box(90 - reach, 90 - reach, 90 + reach, 90 + reach));
    add(points, Geometry::point, {{{90 + 0.003 * i, 89}}});
  }
  EXPECT_LT(share_of_untiled({kPointsAreas, KN_OPTION_ERASE, kPlanar, kSingle}), 1.5);
}

// ---- Lines of many parts that spread over the extent, as a class of roads has them

TEST_F(TiledElements, PartsFarAwayCostATileNothing) {
  std::vector<Part> parts, across;
  for (int i = 0; i < 4000; ++i) {
    // Columns of 63 parts, 3.1 apart, all within the extent. Both classes have a single feature,
    // and each part of one is crossed by a part of the other.
    const double x = 1 + i % 63 * 3.1, y = 1 + i / 63 * 3.1;
    parts.push_back({{x, y}, {x + 0.5, y + 1}, {x + 1, y + 1.2}, {x + 2, y + 2}});
    across.push_back({{x, y + 2}, {x + 2, y}});
  }
  add(lines, Geometry::polyline, parts);
  add(others, Geometry::polyline, across);
  add_area(box(10, 10, 190, 190));
  for (const auto& [form, type] : {std::pair(kLinesLines, KN_OPTION_INTERSECTION),
                                   {kLinesAreas, KN_OPTION_UNION},
                                   {kLinesAreas, kIdentity}})
    EXPECT_LT(share_of_untiled({form, type, kPlanar, kMulti, kInSequence, 4}), 30) << form;

  // Nor do they fill its memory.
  inside().memory.allocation_limit = 5.5;
  ASSERT_EQ(run({kLinesLines, KN_OPTION_INTERSECTION, kPlanar, kMulti}, open_class(tiles)), KN_OK);
  // Sixteen is each of the four tiles divided once.
  EXPECT_LE(tiles.features.size(), 16u);
}

// Parts all run north or east, so that no stretch is run both ways.
TEST_F(TiledElementsThreads, LinesOfManyPartsEqualTheUntiledOverlay) {
  use_heights();
  for (const uint32_t seed : dense::seeds(3)) {
    std::mt19937 random(seed);
    // Multiples of 12.5 from 12.5 to 175, so that many parts start or run on borders.
    const auto place = [&] { return 12.5 * static_cast<double>(1 + random() % 14); };
    lines.features.clear();
    areas.features.clear();
    for (int i = 0; i < 4; ++i) {
      const Vertex corner{place(), place()};
      add_area(box(corner.x, corner.y, 187.5 + 2.5 * i, corner.y + 12.5));
      std::vector<Part> parts(40);
      for (Part& part : parts) {
        const double step = std::array{0.5, 2.5, 12.5, 50.0}[random() % 4];
        Vertex at{place(), place()};
        for (int k = 0; k < 4 && at.x < 200 && at.y < 200; ++k) {
          // The height is a linear function of the place, so a vertex put in anywhere along a
          // segment gets the same height, whichever tile cuts it.
          part.push_back({at.x, at.y, at.x + 2 * at.y});
          // 0 goes north, 1 east, and 2 both at once.
          const uint32_t way = random() % 3;
          if (way != 0) at.x += step;
          if (way != 1) at.y += step;
        }
      }
      // A part that starts at 175 with a step of 50 leaves the extent at once and has one vertex,
      // which makes no line.
      std::erase_if(parts, [](const Part& part) { return part.size() < 2; });
      add(lines, Geometry::polyline, parts);
    }
    for (const int32_t tracks : {kInSequence, 4})
      for (const KN_OPTION parts : {kSingle, kMulti})
        EXPECT_TRUE(equals_untiled({kLinesAreas, KN_OPTION_UNION, kPlanar, parts, tracks, 4}))
            << seed;
  }
}

// Where one part cuts another, the rest of that moves a little, and ends in another place on a
// border that it crosses at a flat angle.
TEST_F(TiledElements, TilesSeeTheSameCutsOfALineThatCrossesTheirBorder) {
  for (int i = 1; i < 20; ++i) {
    lines.features.clear();
    others.features.clear();
    const double x = 20 + i * 0.01;
    // The first part rises by 0.2 over 80 and meets y = 100 at x = 50. At this slope of 0.0025, a
    // shift by the tolerance of 0.001 moves that place by 0.4. The second parts lie apart from the
    // crossing, above the border.
    add(lines, Geometry::polyline, {{{10, 99.9}, {90, 100.1}}, {{50, 120}, {60, 120}}});
    add(others, Geometry::polyline, {{{x, 99}, {x, 99.95}}, {{50, 130}, {60, 130}}});
    for (const KN_OPTION planarity : {kPlanar, kNonPlanar})
      for (const KN_OPTION parts : {kSingle, kMulti})
        EXPECT_TRUE(equals_untiled({kLinesLines, KN_OPTION_UNION, planarity, parts}));
  }
}

// ---- Borders

TEST_F(TiledElementsThreads, ALineIsWholeAcrossABorder) {
  add_line(lines, {{10, 50}, {190, 50}});
  add_area(box(40, 20, 160, 80));
  for (const int32_t tracks : {kInSequence, 4}) {
    ASSERT_EQ(run({kLinesAreas, kIdentity, kPlanar, kSingle, tracks}), KN_OK);
    // Outside the area from 10 to 40 and from 160 to 190, inside from 40 to 160. A line left open
    // at the border x = 100 would give two lengths of 60 in place of 120.
    EXPECT_EQ(lengths(), (std::vector{30.0, 30.0, 120.0}));
    for (const auto& [id, feature] : out_lines.features) {
      // The pieces outside have the row of the line alone.
      if (feature.rows.size() == 1) continue;
      EXPECT_EQ(rows_of(feature), "A1/1 A1/2 L1/0 ");
      // The vertex where the border was stays in the joined line.
      EXPECT_EQ(stored_shape(feature).parts, (std::vector<Part>{{{40, 50}, {100, 50}, {160, 50}}}));
    }
    ASSERT_EQ(run({kLinesAreas, kIdentity, kPlanar, kMulti, tracks}), KN_OK);
    // As multiparts the two pieces outside become one feature of 30 + 30.
    EXPECT_EQ(lengths(), (std::vector{60.0, 120.0}));
  }
}

TEST_F(TiledElementsThreads, AStretchOnABorderCountsOnce) {
  // Runs along the border x = 100 from y = 20 to 60: 50 + 40 + 50 = 140 in all.
  const Part across = {{50, 20}, {100, 20}, {100, 40}, {100, 60}, {150, 60}};
  const struct {
    const char* what;
    Part line;
    double area_east;
    KN_OPTION type;
    double length;
  } cases[] = {
      {"crosses the border", across, 190, kIdentity, 140},
      {"is erased on one side", across, 100, KN_OPTION_ERASE, 50},
      {"comes back to its side", {{150, 20}, {100, 20}, {100, 60}, {150, 60}}, 190, kIdentity, 140},
      {"turns back on the border", {{100, 20}, {100, 60}, {100, 30}}, 190, kIdentity, 70}};
  for (const auto& c : cases) {
    lines.features.clear();
    areas.features.clear();
    add_line(lines, c.line);
    add_area(box(10, 10, c.area_east, 90));
    for (const int32_t tracks : {kInSequence, 4}) {
      const Call call{kLinesAreas, c.type, kNonPlanar, kMulti, tracks};
      EXPECT_TRUE(equals_untiled(call)) << c.what;
      EXPECT_EQ(lengths(), std::vector{c.length}) << c.what;
      // Comes after the check of the lengths, since it overwrites the output.
      EXPECT_TRUE(equals_untiled({kLinesAreas, kQueued, kNonPlanar, kSingle, tracks}));
    }
  }
}

TEST_F(TiledElements, AStretchOnABorderKeepsItsParentage) {
  add_area(box(10, 10, 190, 90));
  add_line(lines, {{150, 20}, {100, 20}, {100, 60}, {170, 60}, {170, 80}});
  // The second and third field give the first segment, counted from 1, and how many there are. The
  // segments are 50, 40, 70 and 20 long, so {2, 2} stands for 40 + 70 = 110. The 40 lie on the
  // border.
  for (const auto& [first, segments, length] : {std::tuple{1, 1, 50}, {2, 2, 110}, {4, 1, 20}}) {
    lines.features.begin()->second.parentage = {1, first, segments, 7};
    ASSERT_EQ(run({kLinesAreas, kIdentity, kNonPlanar, kMulti}), KN_OK);
    EXPECT_NEAR(length_with_parentage(out_lines), length, 0.01) << first;
  }
}

TEST_F(TiledElementsThreads, SeamsJoinNothingThroughANode) {
  add_line(lines, {{60, 30}, {140, 70}});
  add_line(lines, {{60, 70}, {140, 30}});
  add_area(box(10, 10, 190, 90));
  for (const int32_t tracks : {kInSequence, 4}) {
    ASSERT_EQ(run({kLinesAreas, kIdentity, kPlanar, kSingle, tracks}), KN_OK);
    // The lines cross at (100, 50), right on a border. Each is cut there into two, and the seam
    // must not put the halves together again.
    EXPECT_EQ(out_lines.features.size(), 4u);
  }
}

TEST_F(TiledElements, LinesThatMeetThemselvesOrOthersBreakAndRunAsWithoutTiles) {
  // Goes south to y = 50, back north to 75 and then west. The stretch from 50 to 75 is run both
  // ways and lies on the east edge of the first area, with x = 175 a border at level 4.
  const Part back = {{175, 150}, {175, 50}, {175, 75}, {75, 75}};
  const struct {
    std::vector<Part> lines;
    Part area;
    KN_OPTION type, planarity, parts;
  } cases[] = {
      // A stretch that is run both ways, along an area's edge.
      {{back}, box(125, 25, 175, 75), KN_OPTION_UNION, kPlanar, kMulti},
      {{{{175, 125}, {125, 125}, {150, 125}}}, box(100, 125, 200, 175), kQueued, kPlanar, kSingle},
      // A line that passes its own start.
      {{{{125, 50}, {150, 50}, {100, 50}}}, box(10, 10, 190, 90), kIdentity, kNonPlanar, kMulti},
      // A line that is not in the result ends on one that is: inside a tile, and on a border.
      {{{{60, 40}, {140, 40}}, {{110, 10}, {110, 40}}},
       box(10, 40, 190, 90),
       kQueued,
       kPlanar,
       kSingle},
      {{{{60, 40}, {140, 40}}, {{90, 10}, {100, 40}}},
       box(10, 40, 190, 90),
       kQueued,
       kPlanar,
       kSingle}};
  for (const auto& c : cases) {
    lines.features.clear();
    areas.features.clear();
    for (const Part& line : c.lines) add_line(lines, line);
    add_area(c.area);
    EXPECT_TRUE(equals_untiled({kLinesAreas, c.type, c.planarity, c.parts, kInSequence, 4}));
  }
}

TEST_F(TiledElements, ALineAlongABorderGoesOnThroughTileCorners) {
  // A multiple of four: on the lattice, with no line running over itself. Any change to the draws
  // in scatter() would put another scene here.
  scatter(36);
  EXPECT_TRUE(equals_untiled({kLinesLines, KN_OPTION_UNION, kPlanar, kSingle, kInSequence, 4}));
}

TEST_F(TiledElements, LinesCrossInACornerAndTheTileClassGetsOutlines) {
  // Static because the callback is a lambda without captures, as a plain function pointer needs.
  // Being a set, it merges steps that are reported more than once.
  static std::set<std::pair<int32_t, int32_t>> steps;
  KN_Engine_Register_CB_Progress_Call(context, [](void*, int32_t step, int32_t total, auto...) {
    steps.insert({step, total});
    return KN_OK;
  });
  add_line(lines, {{50, 50}, {150, 150}});
  add_line(others, {{50, 150}, {150, 50}});
  ASSERT_EQ(run({kLinesLines, KN_OPTION_UNION, kPlanar, kSingle}, open_class(tiles)), KN_OK);
  EXPECT_EQ(out_lines.features.size(), 4u);
  ASSERT_EQ(out_points.features.size(), 1u);
  // The lines cross in (100, 100), where all four tiles meet, and yet the point comes once, with
  // both lines as sources.
  EXPECT_EQ(rows_of(out_points.features.begin()->second), "K1/0 L1/0 ");
  EXPECT_EQ(tiles.features.size(), 4u);
  EXPECT_EQ(steps, (std::set<std::pair<int32_t, int32_t>>{{1, 4}, {2, 4}, {3, 4}, {4, 4}}));
}

// At a flat angle both lines meet the border in one vertex, a little beyond their crossing.
TEST_F(TiledElements, ACrossingBesideABorderIsKept) {
  for (const double x : {99.997, 99.998, 100.002, 100.003}) {
    for (const double rise : {1.5, 2.5}) {
      lines.features.clear();
      others.features.clear();
      // Both lines pass through (x, 45), two or three thousandths from the border. With a rise of
      // 1.5 the slopes are 0.1 and 0.3, so at 0.003 from the crossing the lines are 0.0006 apart,
      // less than the tolerance.
      add_line(lines, {{x - 5, 44.5}, {x + 5, 45.5}});
      add_line(others, {{x - 5, 45 - rise}, {x + 5, 45 + rise}});
      for (const KN_OPTION planarity : {kPlanar, kNonPlanar})
        EXPECT_TRUE(equals_untiled({kLinesLines, KN_OPTION_INTERSECTION, planarity, kMulti})) << x;
    }
  }
}

TEST_F(TiledElementsThreads, PointsOnBordersComeOnce) {
  // On the corner of four tiles, on a border, 0.05 beside it, and well inside a tile.
  const Part places = {{100, 100}, {100, 30}, {99.95, 30}, {30, 30}};
  add_area(box(10, 10, 190, 190));
  for (const bool as_one : {false, true}) {
    points.features.clear();
    if (as_one)
      add(points, Geometry::multipoint, {places});
    else
      for (const Vertex& place : places) add(points, Geometry::point, {{place}});
    for (const int32_t tracks : {kInSequence, 4}) {
      for (const KN_OPTION planarity : {kPlanar, kNonPlanar}) {
        for (const KN_OPTION parts : {kSingle, kMulti}) {
          EXPECT_TRUE(equals_untiled({kPointsAreas, kIdentity, planarity, parts, tracks}));
          // The points of one multipoint stay together only if multiparts are asked for; otherwise
          // each of the four is a feature.
          EXPECT_EQ(out_points.features.size(), as_one && parts == kMulti ? 1u : 4u);
        }
      }
    }
  }
}

TEST_F(TiledElements, ABorderCarriesNoHeightsFromOneCrossingToTheNext) {
  use_heights();
  // The line meets the border x = 100 at y = 135 and at y = 100, both at height 40. The point lies
  // between them on the border at height 10, where the line does not pass, and must not get
  // anything from it.
  add_line(others, {{175, 75, 40}, {50, 175, 40}, {150, 25, 40}});
  add(points, Geometry::point, {{{100, 125, 10}}});
  EXPECT_TRUE(equals_untiled({kPointsLines, kIdentity, kPlanar, kSingle}));
}

TEST_F(TiledElements, UprightLinesNearABorderComeOnce) {
  use_heights();
  inside().settings.z_method = KN_ADJUST_SPREAD;
  add_area(box(10, 10, 190, 90));
  for (const double x : {99.95, 100.0}) {
    for (const KN_OPTION parts : {kSingle, kMulti}) {
      for (Class* cls : {&lines, &others, &points}) cls->features.clear();
      // Rises from 1 to 5 in one place. The other line passes there at height 5, the top of the
      // rise.
      add_line(lines, {{x - 20, 30, 1}, {x, 50, 1}, {x, 50, 5}, {x + 20, 70, 5}});
      add_line(others, {{x - 20, 70, 5}, {x + 20, 30, 5}});
      EXPECT_TRUE(equals_untiled({kLinesLines, KN_OPTION_INTERSECTION, kNonPlanar, parts})) << x;
      // One line is written, and its length in the plane is zero since it is upright.
      EXPECT_EQ(lengths(), std::vector{0.0}) << x;

      // The rise has a vertex halfway, at height 3, so its two segments share one place in the
      // plane.
      const Part riser = {{50, 20, 1}, {x, 20, 1}, {x, 20, 3}, {x, 20, 5}, {150, 20, 5}};
      add_line(lines, riser);
      add_line(lines, {{50, 80, 1}, {x, 80, 1}, {x, 80, 5}});
      EXPECT_TRUE(equals_untiled({kLinesAreas, kIdentity, kNonPlanar, parts})) << x;
      add_line(others, riser);
      add(points, Geometry::point, {{{x, 20}}});
      // The point meets the upright stretch of the path, so the second output gets a line, again
      // of length zero.
      EXPECT_TRUE(equals_untiled({kPointsPaths, KN_OPTION_INTERSECTION, kNonPlanar, parts})) << x;
      EXPECT_EQ(lengths(), std::vector{0.0}) << x;
    }
  }
}

// ---- Batches and dispatchers

TEST_F(TiledElementsThreads, TilesTakeOverFromBatchesThatHaveAddedNothing) {
  add_line(lines, {{10, 50}, {190, 50}});
  ASSERT_EQ(run({kLinesAreas, kIdentity, kPlanar, kMulti, 4}), KN_OK);
  for (const int32_t tracks : {kInSequence, 4}) {
    EXPECT_EQ(run({kLinesAreas, KN_OPTION_CLIP, kNonPlanar, kMulti, tracks}), KN_OK);
    // There are no areas yet, so a clip has nothing to keep, and that is no failure.
    EXPECT_TRUE(out_lines.features.empty());
  }
  add_area(box(40, 20, 160, 80));
  for (const int32_t tracks : {kInSequence, 4}) {
    for (const KN_OPTION type : {KN_OPTION_CLIP, KN_OPTION_INTERSECTION}) {
      EXPECT_TRUE(equals_untiled({kLinesAreas, type, kNonPlanar, kMulti, tracks}));
      // Just the two ends: no vertex is left at x = 100, where ALineIsWholeAcrossABorder finds the
      // one that tiles put in.
      EXPECT_EQ(stored_shape(out_lines.features.begin()->second).parts[0].size(), 2u);
    }
  }
}

TEST_F(TiledElementsThreads, TilesDoNotRepeatWhatBatchesHaveAdded) {
  add_area(box(10, 10, 190, 190));
  for (int i = 0; i < 30; ++i) add(points, Geometry::point, {{{20.0 + i, 20}}});
  int adds = 0;
  before_callback = [&](const std::string& callback) {
    // Only the tenth add fails and later ones would succeed, so a second attempt by tiles would
    // show as KN_OK and with points written twice.
    return callback == "Class_Add_Feature" && ++adds == 10 ? KN_Status{2, 77} : KN_OK;
  };
  EXPECT_EQ(run({kPointsAreas, KN_OPTION_INTERSECTION, kPlanar, kSingle, 4}), (KN_Status{2, 77}));
  EXPECT_LT(out_points.features.size(), 30u);
}

TEST_F(TiledElementsThreads, DispatchersTakeTracksWhereTheySuit) {
  add_line(lines, {{10, 50}, {190, 50}});
  add(points, Geometry::point, {{{100, 50}}});
  // Calls the function that chooses the way itself, and returns the number of outlines: four show
  // that the tiles were run and reported, none that another way was taken.
  const auto outlines = [&](bool of_lines, KN_OPTION parts) {
    tiles.features.clear();
    EXPECT_EQ((of_lines ? KN_Lines_Overlay_With_Areas_Tiled : KN_Points_Overlay_With_Areas_Tiled)(
                  &kExtent, open_class(of_lines ? lines : points), open_class(areas),
                  open_class(of_lines ? out_lines : out_points), open_class(tiles), kIdentity,
                  kPlanar, parts, 2, 2, nullptr),
              KN_OK);
    return tiles.features.size();
  };
  EXPECT_EQ(outlines(true, kMulti), 4u);
  EXPECT_EQ(outlines(false, kMulti), 4u);
  inside().settings.parallel_factor = 100;
  EXPECT_EQ(outlines(true, kMulti), 0u);
  EXPECT_EQ(outlines(true, kSingle), 4u);
  EXPECT_EQ(outlines(false, kSingle), 0u);
  // These calls do not go through run(), so nothing clears the outputs between them. Three calls
  // for lines and two for points have each added one feature.
  EXPECT_EQ(out_lines.features.size(), 3u);
  EXPECT_EQ(out_points.features.size(), 2u);
}

// ---- Failures

TEST_F(TiledElements, RefusesBadArguments) {
  // The output for lines is null throughout, so the one passed here is that for points. A null
  // there leaves the call without any output.
  const auto refusal = [&](const KN_Mbr* extent, const Class& overlay, const Class* output,
                           KN_OPTION type) {
    return KN_Lines_Overlay_With_Lines_Tiled(extent, open_class(lines), open_class(overlay),
                                             nullptr, output ? open_class(*output) : nullptr,
                                             nullptr, type, kPlanar, kMulti, 1, 1, nullptr)
        .code;
  };
  EXPECT_EQ(refusal(&kExtent, areas, &out_points, kIdentity), 61);
  EXPECT_EQ(refusal(&kExtent, others, &out_lines, kIdentity), 59);
  EXPECT_EQ(refusal(&kExtent, others, nullptr, kIdentity), 171);
  EXPECT_EQ(refusal(&kExtent, others, &out_points, kQueued), 96);
  EXPECT_EQ(refusal(nullptr, others, &out_points, kIdentity), 264);
  EXPECT_EQ(run({kLinesAreas, KN_OPTION_CLIP, kNonPlanar, kMulti, 3}), (KN_Status{-1, -1}));
}

// Each callback fails for good from its first, its middle and its last call on.
void TiledElements::expect_failures_to_leave_nothing(const Call& call) {
  constexpr KN_Status kRefusal{7, 77};
  std::map<std::string, int> calls;
  before_callback = [&](const std::string& callback) { return ++calls[callback], KN_OK; };
  // A run without failures, which counts how often each callback is made and gives the full result
  // to compare with.
  const Measures whole = measured(call);
  for (const char* failing : {"Area_Get_Feature_Iterator", "Get_Next_Feature", "Class_HasZM",
                              "Fid_Get_New", "Class_Add_Feature"}) {
    if (calls[failing] == 0) continue;
    // With nine calls these are 0, 4 and 8. Callbacks that this call does not use have been
    // skipped, so the last is not negative.
    for (const int first : {0, calls[failing] / 2, calls[failing] - 1}) {
      int seen = 0;
      before_callback = [&](const std::string& callback) {
        return callback == failing && seen++ >= first ? kRefusal : KN_OK;
      };
      const KN_Status status = run(call);
      // On tracks the call may report this status in place of the one from the host.
      const bool in_drain = call.tracks > 0 && status.code == KN_STATUS_ELEMENT_DRAIN;
      EXPECT_TRUE(status.code == kRefusal.code || in_drain)
          << call << " " << failing << " " << first << ": " << status.code;
      Measures partial;
      add_measures(partial, out_lines);
      add_measures(partial, out_points);
      // A part of the result may have been written, but no more than the whole has. Rows that the
      // whole does not know make at() throw, which fails the test.
      for (const auto& [rows, measure] : partial) EXPECT_LE(measure.parts, whole.at(rows).parts);
      // Iterators must be closed and features given back on the way out of a failure too.
      EXPECT_EQ(host.open_iterators() + host.lent_features(), 0u);
    }
  }
  before_callback = {};
  // With the callbacks working again, the same context has to give the full result.
  EXPECT_TRUE(agree(measured(call), whole, false));
}

TEST_F(TiledElementsThreads, AFailingHostGetsItsCodeAndTheNextCallWorks) {
  // An odd seed, so off the lattice, where the vertices seldom lie on borders.
  scatter(1);
  for (const Call& call : {Call{kLinesAreas, kIdentity, kPlanar, kSingle},
                           {kLinesAreas, kIdentity, kNonPlanar, kMulti, 4},
                           {kLinesAreas, kQueued, kPlanar, kMulti, 4},
                           {kLinesLines, KN_OPTION_UNION, kNonPlanar, kMulti},
                           {kPointsAreas, kIdentity, kPlanar, kSingle, 4},
                           {kPointsPaths, kIdentity, kNonPlanar, kMulti}})
    expect_failures_to_leave_nothing(call);
}

}  // namespace
