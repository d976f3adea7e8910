/*
 * Gives a test a memory host with an engine, a context and a graph, and turns a Call into the
 * matching library function. Features put or scattered into the input and overlay stay there,
 * while run empties the output and tiles classes, opens all four, makes the call and closes what
 * it left open. totals and written then boil the output down to sums per set of sources or to
 * sorted lines. equals_untiled makes the same call untiled and in the asked form, evens out the
 * differences that the form is allowed, and compares counts and areas.
 */
#pragma once

// Two classes of areas in a host of their own, and the overlay of them in each of its forms.

#include <cmath>
#include <random>
#include <set>

#include "glenvor/operations.h"
#include "tests/support/measures.h"
#include "tests/support/small_machine.h"
#include "tests/writers/writer_fixture.h"

constexpr KN_Mbr kExtent{0, 0, 100, 100};

enum class Form { untiled, sequential, parallel, chunked, dispatched };

// Level n gives tiles of 100 / 2^(n - 1) on kExtent, so start 2 means 50. tracks and overlap reach
// the parallel form alone, and parts does not reach the chunked one. extent is not owned: what it
// points to must outlive the run, and null is handed on as it is.
struct Call {
  Form form = Form::untiled;
  KN_OPTION type = KN_OPTION_UNION, planarity = KN_OPTION_PLANAR;
  KN_OPTION gaps = KN_OPTION_GAPS_KEEP, parts = KN_OPTION_PARTS_MULTI;
  int32_t start = 2, bottom = 4, tracks = 4;
  KN_OverlapStatus overlap = KN_OVERLAP_NONE;
  const KN_Mbr* extent = &kExtent;

  Call in(Form other) const {
    Call call = *this;
    call.form = other;
    return call;
  }
};

inline std::ostream& operator<<(std::ostream& out, const Call& call) {
  return out << "form " << static_cast<int>(call.form) << " options " << call.type << ' '
             << call.planarity << ' ' << call.gaps << ' ' << call.parts << " levels " << call.start
             << ' ' << call.bottom;
}

// Every combination that gives a result of its own.
inline std::vector<Call> all_options(Form form) {
  std::vector<Call> calls;
  for (const KN_OPTION type :
       {KN_OPTION_UPDATE, KN_OPTION_UNION, KN_OPTION_INTERSECTION, KN_OPTION_CLIP,
        KN_OPTION_IDENTITY, KN_OPTION_ERASE, KN_OPTION_MERGE, KN_OPTION_SYMMETRIC_DIFFERENCE}) {
    for (const KN_OPTION parts : {KN_OPTION_PARTS_MULTI, KN_OPTION_PARTS_SINGLE}) {
      // Without an argument for parts, single parts would repeat the multi calls. This leaves 8 *
      // 3 = 24 calls for chunks, against 48 for the other forms.
      if (form == Form::chunked && parts == KN_OPTION_PARTS_SINGLE) continue;
      calls.push_back({form, type, KN_OPTION_PLANAR, KN_OPTION_GAPS_KEEP, parts});
      calls.push_back({form, type, KN_OPTION_PLANAR, KN_OPTION_GAPS_FILL, parts});
      calls.push_back({form, type, KN_OPTION_NON_PLANAR, KN_OPTION_GAPS_KEEP, parts});
    }
  }
  return calls;
}

// What the features with the same sources come to.
struct Total {
  int features = 0, parts = 0;
  double area = 0, perimeter = 0;
};
using Totals = std::map<std::set<std::string>, Total>;

class Scene {
 public:
  explicit Scene(bool has_z = false)
      : input(host.add_class("input", 1, has_z)),
        overlay(host.add_class("overlay", 1, has_z)),
        output(host.add_class("output", 1, has_z)),
        tiles(host.add_class("tiles", 1)) {
    EXPECT_EQ(KN_Engine_Start(), KN_OK);
    EXPECT_EQ(host.open_context(&context), KN_OK);
    EXPECT_EQ(KN_Graph_Open(context, host.name, &graph), KN_OK);
  }
  ~Scene() {
    // A watcher may refer to locals of the test that were declared after the scene and are gone by
    // now, so it has to go before the context is closed.
    host.before_callback = nullptr;
    EXPECT_EQ(KN_Context_Close(context), KN_OK);
    EXPECT_EQ(KN_Engine_Stop(), KN_OK);
  }

  KN_Context& inside() { return *static_cast<KN_Context*>(context); }

  // Named A1, A2, ... in the input and B1, B2, ... in the overlay.
  void put(Class& cls, std::vector<Part> rings) {
    // The number follows the present size of the class, so names stay unique only while nothing is
    // removed.
    const std::string name = (&cls == &input ? "A" : "B") + std::to_string(cls.features.size() + 1);
    add(cls, name, Geometry::polygon, std::move(rings));
  }

  // Areas that overlap, with holes and second parts. Most have their vertices on a lattice that
  // holds the tiles' borders; the first lies over all tiles.
  void scatter(uint32_t seed, int count) {
    // The standard fixes what mt19937 yields but not what its distributions do, so plain
    // remainders keep a seed's scene the same on all platforms. One draw more or less changes the
    // areas after it.
    std::mt19937 random(seed);
    const auto step = [&](int least, int most) {
      return 6.25 * (least + static_cast<int>(random() % (most - least + 1)));
    };
    for (int i = 0; i < count; ++i) {
      Class& cls = random() % 2 ? input : overlay;
      const double width = step(1, 7), height = step(1, 7);
      // The largest offset, 9 * 6.25, and the largest size, 7 * 6.25, add up to 100, so the boxes
      // stay within kExtent.
      const double x = step(0, 9), y = step(0, 9), east = x + width, north = y + height;
      switch (i ? random() % 5 : 5) {
        case 0:
          put(cls, {box(x, y, east, north)});
          break;
        case 1:
          put(cls, {{{x, y}, {x + step(0, 4), north}, {east, y}, {x, y}}});
          break;
        case 2:
          // The second box has its x values swapped to make it a hole. Even in the smallest box,
          // 6.25 a side, it is 6.25 - 4.6875 = 1.5625 wide and high.
          put(cls,
              {box(x, y, east, north), box(east - 1.5625, y + 1.5625, x + 3.125, north - 3.125)});
          break;
        case 3:
          put(cls, {box(x, y, x + 3.125, north), box(east - 1.5625, y, east, north)});
          break;
        case 4:
          put(cls, {star(random, x + width / 2, y + height / 2, std::min(width, height) / 2)});
          break;
        default:
          put(cls, {star(random, 50, 50, 49), box(56.25, 43.75, 43.75, 56.25)});
      }
    }
  }

  // Into an emptied output class.
  KN_Status run(const Call& call) {
    output.features.clear();
    tiles.features.clear();
    // Opening and closing go unwatched, so a test counts or refuses just the calls made by the
    // overlay. The watcher is put back at the end and serves the next run too.
    const auto watcher = std::exchange(host.before_callback, nullptr);
    KN_Class *a = open(input), *b = open(overlay), *out = open(output), *outlines = open(tiles);
    host.before_callback = watcher;
    const KN_Status status = run(call, a, b, out, outlines);
    host.before_callback = nullptr;
    // Counted before the graph closes its classes, which would hide what the call itself left
    // open.
    left_open = 0;
    for (KN_Class* cls : inside().classes) left_open += cls != nullptr;
    KN_Graph_CloseAllClasses(graph);
    host.before_callback = watcher;
    return status;
  }

  Totals totals(const Call& call) {
    EXPECT_EQ(run(call), KN_OK) << call;
    Totals totals;
    for (const auto& [id, feature] : output.features) {
      // A source that stands in several rows of a feature counts once, and a feature without rows
      // goes under the empty set.
      std::set<std::string> names;
      for (const memory_host::Row& row : feature.rows)
        names.insert(value_in<std::string>(row, "name"));
      const memory_host::Shape shape = stored_shape(feature);
      Total& total = totals[names];
      ++total.features;
      total.parts += static_cast<int>(shape.parts.size());
      total.area += shape_area(shape);
      total.perimeter += outline_length(shape);
    }
    return totals;
  }

  // "A1+B1 400/1": sources, area and number of rings of each feature, sorted.
  Drawings written() const {
    Drawings lines;
    for (const auto& [id, feature] : output.features) {
      const std::string drawn = draw(feature);
      const memory_host::Shape shape = stored_shape(feature);
      lines.push_back(drawn.substr(0, drawn.find(' ')) + ' ' +
                      std::to_string(std::lround(shape_area(shape))) + '/' +
                      std::to_string(shape.parts.size()));
    }
    std::ranges::sort(lines);
    return lines;
  }

  Drawings summary(const Call& call) {
    EXPECT_EQ(run(call), KN_OK) << call;
    return written();
  }

  // Members are built in this order: the machine's figures are in place before the host, and the
  // host exists before the references that its add_class returns. They are destroyed in reverse.
  const SmallMachine machine;
  memory_host::MemoryHost host{kExtent};
  Class &input, &overlay, &output, &tiles;
  void* context = nullptr;
  KN_Graph* graph = nullptr;
  int left_open = 0;  // of the four classes, by the last call

 private:
  static Part star(std::mt19937& random, double x, double y, double radius) {
    Part ring;
    for (int k = 0; k < 12; ++k) {
      // The reach lies between half the radius and just under the whole, since 10006 / 20014 is
      // below 0.5. The angle falls by 30 degrees a step, so the ring runs clockwise.
      const double reach = radius * (0.5 + random() % 10007 / 20014.0), angle = 0.1 - k * M_PI / 6;
      ring.push_back({x + reach * std::cos(angle), y + reach * std::sin(angle)});
    }
    ring.push_back(ring[0]);
    return ring;
  }

  KN_Class* open(const Class& cls) {
    KN_Class* opened = nullptr;
    EXPECT_EQ(KN_Class_Open(graph, cls.name, &opened), KN_OK);
    return opened;
  }

  static KN_Status run(const Call& c, KN_Class* a, KN_Class* b, KN_Class* out, KN_Class* outlines) {
    switch (c.form) {
      case Form::untiled:
        return KN_Areas_Overlay_With_Areas(c.extent, a, b, out, c.type, c.planarity, c.gaps,
                                           c.parts);
      case Form::sequential:
        return KN_Areas_Overlay_With_Areas_Tiled_SEQ(c.extent, a, b, out, outlines, c.type,
                                                     c.planarity, c.gaps, c.parts, c.start,
                                                     c.bottom, nullptr);
      case Form::parallel:
        return KN_Areas_Overlay_With_Areas_Tiled_PRL(c.tracks, c.extent, a, b, out, outlines,
                                                     c.type, c.planarity, c.gaps, c.parts, c.start,
                                                     c.bottom, c.overlap, nullptr);
      case Form::chunked:
        return KN_Areas_Overlay_With_Areas_Chunked(c.extent, a, b, out, outlines, c.type,
                                                   c.planarity, c.gaps, c.start, c.bottom, nullptr);
      case Form::dispatched:
        break;
    }
    return KN_Areas_Overlay_With_Areas_Tiled(c.extent, a, b, out, outlines, c.type, c.planarity,
                                             c.gaps, c.parts, c.start, c.bottom, nullptr);
  }
};

// Whether a tiled or chunked call gives what one run gives, as far as it promises to.
inline testing::AssertionResult equals_untiled(Scene& scene, const Call& call) {
  Totals expected = scene.totals(call.in(Form::untiled));
  Totals found = scene.totals(call);
  const bool merges = call.type == KN_OPTION_MERGE;
  const bool loses_rows = (merges || call.type == KN_OPTION_UPDATE) && call.form != Form::chunked;
  const bool is_cut = merges && call.form == Form::parallel;
  for (Totals* totals : {&expected, &found}) {
    if (!loses_rows) break;
    Totals folded;
    for (const auto& [names, total] : *totals) {
      // Names sort A before B, so this keeps the overlay's sources: {A1, B2} and {A3, B2} both
      // fold into {B2}. A set of A names alone keeps its key, and a merge on tracks puts whatever
      // has a source under "all".
      std::set<std::string> kept(names.lower_bound("B"), names.end());
      Total& sum = folded[is_cut && !names.empty() ? decltype(kept){"all"}
                          : kept.empty()           ? names
                                                   : kept];
      // Pieces with the same overlay sources may be one feature in one run and several in the
      // other, so both count as one. Areas and perimeters are still added up in full.
      const bool may_join = call.parts == KN_OPTION_PARTS_MULTI && !kept.empty();
      sum = {is_cut || may_join ? 1 : sum.features + total.features,
             is_cut ? 1 : sum.parts + total.parts, sum.area + total.area,
             sum.perimeter + total.perimeter};
    }
    *totals = folded;
  }

  const double tolerance = scene.host.params.xy_tolerance;
  // Indexing adds an empty total for sources that only the tiled run has, so a surplus is compared
  // with 0; found[names] below does the same for what is missing.
  for (const auto& [names, total] : found) expected[names];
  for (const auto& [names, wanted] : expected) {
    const Total& got = found[names];
    // An outline moved by the tolerance along its whole length changes the area by about tolerance
    // times perimeter. A strip of length L has a perimeter near 2L, so below a width of four
    // tolerances it passes as a sliver, whatever its counts.
    const double slack = tolerance * std::max(wanted.perimeter, got.perimeter);
    const bool is_sliver = std::max(wanted.area, got.area) < 2 * slack;
    const bool same_count = wanted.features == got.features && wanted.parts == got.parts;
    if (is_sliver || (same_count && std::abs(wanted.area - got.area) <= slack)) continue;
    return testing::AssertionFailure()
           << call << ": " << testing::PrintToString(names) << " has " << got.features << '/'
           << got.parts << '/' << got.area << ", not " << wanted.features << '/' << wanted.parts
           << '/' << wanted.area;
  }
  return testing::AssertionSuccess();
}
