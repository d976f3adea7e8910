// Tiled and chunked integration and arcs, held against the operations on the whole graph.

#include <algorithm>
#include <map>
#include <random>
#include <set>

#include "glenvor/host_data.h"
#include "host/mbr.h"
#include "runtime/engine_state.h"
#include "tests/operations/operation_fixture.h"
#include "tests/support/dense_data.h"
#include "tests/support/measures.h"
#include "tests/support/slope.h"

namespace {

using memory_host::Shape;
using memory_host::Vertex;

constexpr KN_Mbr kExtent{0, 0, 200, 200};
constexpr double kTolerance = 0.001;

// Whole, whole_with_arcs and sides take the graph in one go and give what the chunked and tiled
// forms are held against.
enum class Form { whole, chunked, tiled, whole_with_arcs, chunked_with_arcs, sides, chunked_sides };

// Level n has 2^(n-1) tiles to a side. Start 2 thus divides the extent of 200 by 200 into four
// tiles that meet at (100, 100), and many tests lay their features across x 100 or y 100 for that
// reason.
struct Call {
  Form form;
  int32_t start = 2, bottom = 6;
  KN_Mbr extent = kExtent;
};

// Classes of the types 1 to 6, in this order. The output classes are not in the graph's list.
class Scene {
 public:
  // A lower number of types leaves out the higher ones: 2 keeps only areas, 4 does without
  // multipoints.
  explicit Scene(bool has_z = false, int32_t types = 6) {
    for (int32_t type = 1; type <= types; ++type)
      classes.push_back(&host.add_class("class" + std::to_string(type), type, has_z));
    arcs = &host.add_class("arcs", 3, has_z);
    tiles = &host.add_class("tiles", 1);
    EXPECT_EQ(KN_Engine_Start(), KN_OK);
  }
  // The context has to be closed before the engine stops. After that the host must have all its
  // iterators and features back, so every test that uses a scene also checks that nothing leaks.
  ~Scene() {
    if (context_) KN_Context_Close(context_);
    EXPECT_EQ(KN_Engine_Stop(), KN_OK);
    EXPECT_EQ(host.open_iterators(), 0u);
    EXPECT_EQ(host.lent_features(), 0);
  }

  Class& of_type(int32_t type) { return *classes[type - 1]; }
  // Names count up over all types. Two scenes that are filled in the same order therefore give the
  // same names, by which agree pairs their features.
  int64_t put(int32_t type, std::vector<Part> parts) {
    const Geometry geometry = type <= 2   ? Geometry::polygon
                              : type <= 4 ? Geometry::polyline
                                          : Geometry::multipoint;
    return add(of_type(type), std::to_string(++names_), geometry, std::move(parts));
  }
  Shape shape(int32_t type, int64_t id) { return stored_shape(of_type(type).features.at(id)); }

  // Opened on first use, so that a test can set the host's parameters and fill the classes
  // beforehand.
  KN_Context& context() {
    if (!context_) open();
    return *static_cast<KN_Context*>(context_);
  }

  // Only the two forms with sides hand out integrated; after the others it still holds -1.
  KN_Status run(const Call& call) {
    context();
    const auto& [form, start, bottom, extent] = call;
    switch (form) {
      case Form::whole:
        return KN_Graph_Integrate(&extent, graph_);
      case Form::chunked:
        return KN_Graph_Integrate_Chunked(&extent, graph_, tiles_, start, bottom, nullptr);
      case Form::tiled:
        return KN_Graph_Integrate_Tiled(&extent, graph_, tiles_, start, bottom, nullptr);
      case Form::whole_with_arcs:
        return KN_Graph_Integrate_And_Get_Arcs(&extent, graph_, arcs_);
      case Form::chunked_with_arcs:
        return KN_Graph_Integrate_And_Get_Arcs_Chunked(&extent, graph_, arcs_, tiles_, start,
                                                       bottom, nullptr);
      case Form::sides:
        return KN_Graph_Get_Arcs_With_LeftRights(&extent, graph_, arcs_, &integrated);
      case Form::chunked_sides:
        return KN_Graph_Get_Arcs_With_LeftRights_Chunked(&extent, graph_, arcs_, tiles_,
                                                         &integrated, start, bottom, nullptr);
    }
    return KN_OK;
  }

  MemoryHost host{kExtent};
  std::vector<Class*> classes;
  Class *arcs, *tiles;
  int32_t integrated = -1;

 private:
  // The working graph starts without classes and gets the input by name, in the order of types.
  // Arcs and tiles are opened from the host's full graph and stay off the list, so that output is
  // not taken for input.
  void open() {
    KN_Graph* all = nullptr;
    EXPECT_EQ(host.open_context(&context_), KN_OK);
    EXPECT_EQ(KN_Graph_Open(context_, host.name, &all), KN_OK);
    EXPECT_EQ(KN_Graph_Copy_With_Empty_Class_Array(all, &graph_), KN_OK);
    for (Class* cls : classes) EXPECT_EQ(KN_Graph_Add_ClassName(graph_, &cls->name), KN_OK);
    EXPECT_EQ(KN_Class_Open(all, arcs->name, &arcs_), KN_OK);
    EXPECT_EQ(KN_Class_Open(all, tiles->name, &tiles_), KN_OK);
  }

  void* context_ = nullptr;
  KN_Graph* graph_ = nullptr;
  KN_Class *arcs_ = nullptr, *tiles_ = nullptr;
  int32_t names_ = 0;
};

// Rounded to whole units, so that shifts by a tolerance do not show in lengths near a whole
// number. A multiset, since pieces of equal length all have to count.
std::multiset<int64_t> lengths_in(const Class& cls) {
  std::multiset<int64_t> lengths;
  for (const auto& [id, line] : cls.features)
    lengths.insert(std::llround(outline_length(stored_shape(line))));
  return lengths;
}

// The host gives a line only where one of its segments may lie, not in all of its envelope.
void select_by_shape(Scene& scene) {
  // The callback is a plain function that captures nothing, so the context reaches it through a
  // static, which each call sets anew.
  static void* context;
  context = &scene.context();
  KN_Engine_Register_CB_Area_Get_Feature_Iterator_Ex(
      context, [](void*, int32_t* area, void* cls, KN_RETRIEVAL_TYPE, void** iterator) {
        const KN_Mbr wanted = memory_host::shape_box(area);
        std::vector<int64_t> ids;
        for (const auto& [id, feature] : static_cast<Class*>(cls)->features) {
          const Shape shape = stored_shape(feature);
          // Compares the boxes of single segments, and of the first part only. A line along two
          // sides of a square is thus not given for a tile in the square's middle.
          const auto meets = [&](const Vertex& a, const Vertex& b) {
            return KN_Mbr_Meets(wanted, {std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x),
                                         std::max(a.y, b.y)});
          };
          if (shape.geometry == Geometry::polyline
                  ? std::ranges::adjacent_find(shape.parts[0], meets) != shape.parts[0].end()
                  : KN_Mbr_Meets(wanted, memory_host::shape_box(feature.shape.data())))
            ids.push_back(id);
        }
        // Pointers are taken only when ids is complete, since a growing vector may move its
        // elements. A null pointer ends the selection.
        std::vector<int64_t*> selection;
        for (int64_t& id : ids) selection.push_back(&id);
        selection.push_back(nullptr);
        return KN_Set_Get_Feature_Iterator(context, selection.data(), cls, iterator);
      });
}

// ---- Worked by hand

TEST(TiledIntegration, ALineThatEachTileCracksOtherwiseStaysWhole) {
  Scene scene;
  const int64_t id = scene.put(3, {{{10, 50}, {50, 50}, {190, 50}}});
  // All five crossings lie left of the border at 100, so the tiles on the right know nothing of
  // them. The vertex at 100 is where the border cuts the line; the pieces have to be joined there
  // into one part.
  for (double x = 20; x <= 40; x += 5) scene.put(3, {{{x, 45}, {x, 55}}});
  ASSERT_EQ(scene.run({Form::tiled}), KN_OK);
  EXPECT_EQ(draw(scene.of_type(3).features.at(id)),
            "1 (10 50, 20 50, 25 50, 30 50, 35 50, 40 50, 50 50, 100 50, 190 50)");
  EXPECT_EQ(scene.tiles->features.size(), 4u);
}

TEST(TiledIntegration, ALineOfType4IsCutAtItsNodesAndNotAtTheBorder) {
  for (const Form form : {Form::tiled, Form::chunked, Form::chunked_with_arcs}) {
    Scene scene;
    const int64_t id = scene.put(4, {{{10, 50}, {190, 50}}});
    // Nodes at 40 and 160 give pieces of 30, 120 and 30; a cut at the border would make two more
    // of 60 out of the longest. One piece keeps the old identifier. The arcs are these three
    // pieces and two halves of each upright line, 7 in all.
    for (const double x : {40, 160}) scene.put(3, {{{x, 40}, {x, 60}}});
    ASSERT_EQ(scene.run({form}), KN_OK);
    const Class& cut = scene.of_type(4);
    EXPECT_EQ(lengths_in(cut), (std::multiset<int64_t>{30, 30, 120}));
    EXPECT_TRUE(cut.features.contains(id));
    for (const auto& [piece, line] : cut.features) EXPECT_EQ(draw(line).substr(0, 2), "1 ");
    EXPECT_EQ(scene.arcs->features.size(), form == Form::chunked_with_arcs ? 7u : 0u);
  }
}

TEST(TiledIntegration, ALineThatMeetsItselfOnABorderKeepsItsParts) {
  // Each case comes to x 100 more than once, or has several parts that end there. Joining the
  // wrong ends on the border would change the number of parts or the length.
  const std::vector<Part> cases[] = {
      {{{150, 50}, {50, 50}, {50, 20}, {100, 50}}},                        // ends on itself
      {{{100, 50}, {150, 50}, {150, 80}, {100, 50}, {50, 20}}},            // passes its start
      {{{100, 50}, {150, 50}, {150, 80}, {50, 20}, {50, 50}, {100, 50}}},  // an eight
      {{{50, 20}, {100, 50}, {150, 80}, {150, 20}, {100, 50}, {50, 80}}},  // a loop
      {{{150, 20}, {100, 30}, {100, 60}, {100, 30}, {150, 40}}},           // a spur along it
      {{{50, 50}, {100, 50}}, {{100, 50}, {150, 50}}},                     // two parts end to end
      {{{50, 50}, {100, 50}}, {{100, 50}, {150, 50}}, {{100, 50}, {150, 80}}}};
  for (const std::vector<Part>& parts : cases) {
    Scene scene;
    const int64_t id = scene.put(3, parts);
    const Shape before = scene.shape(3, id);
    ASSERT_EQ(scene.run({Form::tiled}), KN_OK);
    EXPECT_EQ(scene.shape(3, id).parts.size(), parts.size()) << draw(scene.of_type(3).features[id]);
    EXPECT_NEAR(outline_length(scene.shape(3, id)), outline_length(before), kTolerance);
  }
}

// Of each kind one feature crosses a border, and one is changed inside a tile.
TEST(TiledIntegration, KeepsAllRowsAndRelations) {
  Scene scene;
  // Its side at 20 is 0.0004 from the features that start at 19.9996, so these are changed. Its
  // side at 25 also cuts the line of type 4, which is why that class ends up with 3 features
  // instead of 2.
  scene.put(2, {box(20, 5, 25, 90)});
  for (const int32_t type : {1, 3, 4, 5}) {
    const double y = 15 * type;
    for (const double x : {19.9996, 99.9996}) {
      const Part shape = type == 1 ? box(x, y, x + 9, y + 9) : Part{{x, y}, {x + 9, y}};
      Feature& feature = scene.of_type(type).features[scene.put(type, {shape})];
      feature.rows.push_back({{"name", std::string("more")}});
      feature.related_id = 7;
    }
  }
  ASSERT_EQ(scene.run({Form::tiled}), KN_OK);
  for (const int32_t type : {1, 3, 4, 5}) {
    EXPECT_EQ(scene.of_type(type).features.size(), type == 4 ? 3u : 2u);
    for (const auto& [id, feature] : scene.of_type(type).features) {
      EXPECT_NE(draw(feature).find("+more "), std::string::npos) << type << ": " << draw(feature);
      EXPECT_EQ(feature.related_id, 7);
    }
  }
}

TEST(TiledIntegration, KeepsMeasuresAndParentageAcrossBorders) {
  for (const Form form : {Form::tiled, Form::chunked}) {
    for (const int32_t type : {1, 3, 4}) {
      Scene scene;
      Class& cls = scene.of_type(type);
      cls.has_m = true;
      // Each side is 100 long and crosses a border in its middle, so two sides with parentage add
      // up to 200.
      const Part ring = on_slope(box(50, 50, 150, 150));
      const int64_t id =
          cls.add({type == 1 ? Geometry::polygon : Geometry::polyline, {ring}, false, true});
      cls.features[id].parentage = {1, 2, 2, 7};  // of the second and third side
      // Shares the bottom side of the ring from 140 to 150. The ring gets a new vertex at 140,
      // which needs a measure as well.
      scene.put(2, {box(140, 20, 180, 50)});
      ASSERT_EQ(scene.run({form}), KN_OK);
      EXPECT_TRUE(lies_on_slope(cls));
      EXPECT_NEAR(length_with_parentage(cls), 200, kTolerance);
    }
  }
}

TEST(TiledIntegration, EndsThatTwoTilesCutApartAreBridged) {
  for (const int32_t type : {3, 4}) {
    Scene scene;
    scene.host.params.xy_tolerance = 0.1;
    const int64_t line = scene.put(type, {{{10, 50}, {190, 50}}});
    // The point is 0.08 from the line, within the tolerance of 0.1, but lies 10 beyond the border,
    // so the tiles on the left do not have it. The line's ends on the border may then differ in
    // height. For type 4 the point is also a node, which gives pieces of 100 and 80.
    const int64_t point = scene.put(6, {{{110, 50.08}}});
    ASSERT_EQ(scene.run({Form::tiled}), KN_OK);
    const Vertex at = scene.shape(6, point).parts[0][0];
    const Shape first = scene.shape(type, line);
    EXPECT_LT(dense::distance(at, first), 1e-9);
    EXPECT_EQ(first.parts.size(), 1u);
    EXPECT_EQ(lengths_in(scene.of_type(type)),
              (type == 3 ? std::multiset<int64_t>{180} : std::multiset<int64_t>{80, 100}));
  }
}

// Each tile then rounds the crossing to another place, far along the line.
TEST(TiledIntegration, ALineThatCrossesABorderAtAFlatAngleDoesNotTurnBack) {
  for (const int32_t type : {3, 4}) {
    Scene scene;
    // The line moves by 0.0044 in x over 54.8 in y. A shift of 0.001 in x therefore moves its
    // crossing with the border at x 100 by about 12.5 along the line. If the pieces were joined at
    // two such places, the line would turn back and grow longer.
    const int64_t id = scene.put(type, {{{100.0018, 138}, {99.9974, 83.2}}});
    ASSERT_EQ(scene.run({Form::tiled}), KN_OK);
    EXPECT_EQ(scene.of_type(type).features.size(), 1u);
    EXPECT_NEAR(outline_length(scene.shape(type, id)), 54.8, 5 * kTolerance);
  }
}

TEST(TiledIntegration, AnOutlineBesideATilesCornerLeavesNoSlit) {
  // The first corner of each triangle is less than 0.01 from (100, 100), where four tiles meet. A
  // slit would show as a second part or as extra length.
  const Part cases[] = {
      {{99.99874528, 99.99973074}, {103.4488555, 101.9839033}, {101.4101, 98.0465}},
      {{99.99562176, 100.0041246}, {101.4600892, 102.4433612}, {104.0576, 95.8138}}};
  for (Part ring : cases) {
    Scene scene;
    ring.push_back(ring[0]);
    const int64_t id = scene.put(1, {ring});
    const double length = outline_length(scene.shape(1, id));
    ASSERT_EQ(scene.run({Form::tiled}), KN_OK);
    EXPECT_EQ(scene.shape(1, id).parts.size(), 1u);
    EXPECT_NEAR(outline_length(scene.shape(1, id)), length, 5 * kTolerance);
  }
}

TEST(TiledIntegration, ANodeJustBeyondABorderCutsALineThatTurnsThere) {
  Scene scene;
  // The line turns 0.0008 above the border at y 100, just where the second line starts. Cut at
  // that node it gives 5.0008 and 3.89, rounded to 5 and 4.
  scene.put(4, {{{96, 95}, {96, 100.0008}, {97.2, 96.3}}});
  scene.put(3, {{{96, 100.0008}, {98, 105}}});
  ASSERT_EQ(scene.run({Form::tiled}), KN_OK);
  EXPECT_EQ(lengths_in(scene.of_type(4)), (std::multiset<int64_t>{4, 5}));
}

// The tiles then work on a finer grid than the host's, the seams do not.
TEST(TiledIntegration, KeepsNodesWhenTheToleranceIsAFewGridUnits) {
  Scene scene;
  scene.host.params.xy_tolerance = 0.0002;
  scene.put(1, {box(0, 150, 200, 200)});
  scene.put(4, {{{0, 50}, {200, 50}}});
  // The first part crosses y 50 at x 33 + 50 / 70 = 33.71, and the second runs along the border at
  // x 100. The line of type 4 is cut at both, into 33.71, 66.29 and 100.
  scene.put(3, {{{33, 0}, {34, 70}}, {{100, 40}, {100, 60}}});
  ASSERT_EQ(scene.run({Form::tiled}), KN_OK);
  EXPECT_EQ(lengths_in(scene.of_type(4)), (std::multiset<int64_t>{34, 66, 100}));
  EXPECT_NEAR(shape_area(scene.shape(1, 1)), 10'000, 1e-6);
}

TEST(TiledIntegration, KeepsAreasWhenTheToleranceIsBelowTheGrid) {
  Scene scene;
  scene.host.params.xy_tolerance = 1e-16;
  // The two areas share a side on the border at x 100, and their upper sides lie on the border at
  // y 100.
  for (const double x : {50., 100.}) scene.put(1, {box(x, 50, x + 50, 100)});
  ASSERT_EQ(scene.run({Form::tiled}), KN_OK);
  ASSERT_EQ(scene.of_type(1).features.size(), 2u);
  for (const int64_t id : {1, 2}) EXPECT_NEAR(shape_area(scene.shape(1, id)), 2500, 1e-6);
}

TEST(TiledIntegration, ReachesTheEndOfTheGrid) {
  Scene scene;
  scene.host.params.x_origin = scene.host.params.y_origin = 0;
  // The corner at 200 then lies five tolerances before the end of the grid.
  scene.host.params.xy_scale = static_cast<double>(OV_GRID_LIMIT) / (200 + 5 * kTolerance);
  scene.put(5, {{{200, 200}}});
  scene.put(3, {{{0, 200}, {200, 0}}});
  EXPECT_EQ(scene.run({Form::tiled}), KN_OK);
}

// The tiles around it have only one point of the first. Each moves that to another's side.
TEST(TiledIntegration, KeepsThePointThatTwoTilesLeaveToEachOther) {
  Scene scene;
  scene.put(5, {{{16.0005, 40.0004}, {22, 4}}});
  scene.put(5, {{{15.9993, 39.9994}, {15.9987, 39.9989}}});
  scene.put(3, {{{15.9975, 39.9979}, {14, 37}}});
  scene.put(1, {box(4, 30, 45, 51)});
  // Start 4 divides 64 into tiles 8 wide, so (16, 40) is a corner of four tiles, and the points
  // near it lie within 0.004 of it. As the bottom is level 4 too, no tile is divided further.
  ASSERT_EQ(scene.run({Form::tiled, 4, 4, {0, 0, 64, 64}}), KN_OK);
  EXPECT_EQ(scene.shape(5, 1).parts[0].size(), 2u);
}

// Runs take a finer grid then, and nothing else may raise such a tolerance either.
TEST(TiledIntegration, KeepsApartWhatLiesAGridUnitApartWhenTheToleranceIsSmaller) {
  for (const Form form : {Form::whole, Form::tiled}) {
    Scene scene;
    // The tolerance is a fifth of a grid unit, and the area is one unit wide. Its long sides are
    // thus five tolerances apart and must not be merged.
    scene.host.params.xy_tolerance = 0.2 / scene.host.params.xy_scale;
    scene.put(1, {box(50, 50, 50 + 1 / scene.host.params.xy_scale, 90)});
    ASSERT_EQ(scene.run({form}), KN_OK);
    EXPECT_EQ(scene.of_type(1).features.size(), 1u);
  }
}

TEST(TiledIntegration, KeepsWhatReachesBeyondTheExtent) {
  // These starts give one, four and sixteen tiles.
  for (const int32_t start : {1, 2, 3}) {
    Scene scene;
    const int64_t near = scene.put(1, {box(90, 10, 130, 20)});
    const int64_t across = scene.put(1, {box(90, 30, 130, 180)});
    const int64_t line = scene.put(3, {{{80, 5}, {150, 5}, {150, 190}}});
    // Only 0.0004 from the long line, but at x 140, beyond the extent. It must therefore keep
    // every coordinate.
    const int64_t outside = scene.put(3, {{{140, 5.0004}, {140, 9}}});
    scene.put(5, {{{95, 9.9996}}});
    const Shape untouched = scene.shape(3, outside);
    select_by_shape(scene);
    ASSERT_EQ(scene.run({Form::tiled, start, 6, {0, 0, 100, 100}}), KN_OK);
    EXPECT_NEAR(shape_area(scene.shape(1, near)), 400, 100 * kTolerance);
    // The closed ring has 5 vertices, and the point at (95, 9.9996) adds a sixth. The end of the
    // extent at x 100 must not leave another.
    EXPECT_EQ(scene.shape(1, near).parts[0].size(), 6u);
    EXPECT_NEAR(shape_area(scene.shape(1, across)), 6000, 1e-6);
    EXPECT_NEAR(outline_length(scene.shape(3, line)), 255, 1e-6);
    EXPECT_EQ(scene.shape(3, outside), untouched);
  }
}

TEST(TiledIntegration, TouchesOnlyWhatChangesOrCrossesAndReportsNineSteps) {
  Scene scene;
  scene.put(1, {box(10, 10, 20, 20)});
  scene.put(1, {box(90, 10, 110, 20)});
  scene.put(2, {box(90, 150, 110, 160)});
  scene.put(3, {{{30, 30}, {30.0004, 30}}});
  scene.put(4, {{{99.9998, 100}, {100.0002, 100}}});  // vanishes in all four tiles
  KN_Engine_Register_CB_Progress_Call_Ex(&scene.context(), [](void* host, void*, int32_t step,
                                                              int32_t steps, int32_t, int32_t) {
    // Steps go through the same hook as the host's callbacks, under a name of one digit, so that a
    // single string records both in order. With another number of steps than nine the name is
    // empty and the digit is not recorded.
    return static_cast<MemoryHost*>(host)->before_callback(steps == 9 ? std::to_string(step) : "");
  });
  std::string events;
  scene.host.before_callback = [&](const std::string& callback) {
    // A step that is reported several times in a row counts once.
    if (callback.size() == 1 && !events.ends_with(callback)) events += callback;
    if (callback == "Class_Update_Feature") events += '*';
    if (callback == "Class_Delete_Feature") events += '-';
    return KN_OK;
  };
  ASSERT_EQ(scene.run({Form::tiled}), KN_OK);
  // The two updates belong to the areas that cross x 100, the two deletions to the lines that are
  // only 0.0004 long. The area that lies inside one tile causes no event at all.
  EXPECT_EQ(events, "-12**3456789-");
  // Start 3 lies deeper than bottom 2, which is refused.
  EXPECT_EQ(scene.run({Form::tiled, 3, 2}).code, KN_STATUS_TILE_LEVELS);
}

// The integration in one run leaves heights alone.
TEST(TiledIntegration, HeightsWithinTheZToleranceAgree) {
  for (const Form form : {Form::tiled, Form::chunked, Form::whole}) {
    Scene scene(true);
    scene.host.params.z_tolerance = 1;
    // 1 and 1.6 differ by less than the tolerance of 1 and meet at their mean of 1.3, whereas 4 is
    // 2.4 away from the nearest and stays.
    const std::vector<double> heights{1, 1.6, 4}, agreed{1.3, 1.3, 4};
    // The lines fan out from (20, 20), so that only their first vertices meet.
    for (const double z : heights) scene.put(3, {{{20, 20, z}, {20 + 10 * z, 60, z}}});
    ASSERT_EQ(scene.run({form}), KN_OK);
    for (int line = 0; line < 3; ++line)
      EXPECT_NEAR(scene.shape(3, line + 1).parts[0][0].z,
                  (form == Form::whole ? heights : agreed)[line], 0.001);
  }
}

TEST(TiledIntegration, KeepsHeightsAndUprightLinesOnABorder) {
  const auto integrated = [](Form form) {
    Scene scene(true);
    scene.put(1, {box(80, 120, 120, 140, 7)});
    for (const int32_t type : {3, 4}) {
      // Rises from 1 to 5 at one place on the border, so it has no length in the plane. The line
      // after it has a vertex on the border instead.
      scene.put(type, {{{100, 10.0 * type, 1}, {100, 10.0 * type, 5}}});
      scene.put(type, {{{90, 20.0 * type, 0}, {100, 20.0 * type, 3}, {110, 20.0 * type, 4}}});
    }
    scene.put(5, {{{100, 100, 9}, {150, 150, 2}}});
    EXPECT_EQ(KN_Context_Set_Z_AdjustmentMethod(&scene.context(), KN_ADJUST_SPREAD), KN_OK);
    EXPECT_EQ(scene.run({form}), KN_OK);
    // The loop runs over a copy, since shape() returns a temporary that would otherwise be gone,
    // before C++23, when the loop begins.
    for (const Vertex& at : Part(scene.shape(1, 1).parts[0])) EXPECT_EQ(at.z, 7);
    return std::vector{drawings(scene.of_type(3)), drawings(scene.of_type(4)),
                       drawings(scene.of_type(5))};
  };
  EXPECT_EQ(integrated(Form::tiled), integrated(Form::whole));
}

// ---- Laws

// Half of the features lie on a grid that holds the borders down to level 4; the others anywhere,
// but never near a border without being on it.
void fill(Scene& scene, uint32_t seed, int32_t features = 12) {
  std::mt19937 random(seed);
  for (int32_t n = 0; n < features; ++n) {
    const bool on_grid = random() % 2;
    // Multiples of 25 from 0 to 200 hit every border of level 4, where tiles are 25 wide. The
    // other places lie 0.3 above a whole number and so at least 0.3 from any border.
    const auto place = [&] { return on_grid ? 25.0 * (random() % 9) : 0.3 + random() % 199; };
    const auto places = [&](std::size_t count) {
      // A place that the part already has is drawn again, so its vertices all differ. The braces
      // fix the order of the two draws; a seed could otherwise give x and y exchanged.
      Part part;
      while (part.size() < count)
        if (const Vertex at{place(), place()}; !std::ranges::count(part, at)) part.push_back(at);
      return part;
    };
    const int32_t type = 1 + random() % scene.classes.size();
    Part part = places(type <= 2 ? 3 : type <= 4 ? 2 + random() % 3 : 1 + random() % 3);
    if (type <= 2) {
      // Leaves out thin triangles, which take no name. Scenes with the same seed skip the same
      // ones, so their names still match.
      if (std::abs(ring_area(part)) < 100) continue;
      // Exchanging two corners turns the ring over, so that all areas run the same way round.
      if (ring_area(part) < 0) std::swap(part[1], part[2]);
      part.push_back(part[0]);
    }
    scene.put(type, {part});
  }
}

constexpr double kMove = 10 * kTolerance;  // of a crossing at a very small angle

// Goes one way only: a piece lies on the whole line, but not the reverse. That is why agree asks
// in both directions.
bool lies_on(const Shape& a, const Shape& b) {
  return std::ranges::all_of(dense::samples(a),
                             [&](const Vertex& at) { return dense::distance(at, b) <= kMove; });
}

// The points of a multipoint come by their places, which two forms may round otherwise.
bool are_as_long(const Shape& a, const Shape& b) {
  return a.geometry == Geometry::multipoint ||
         std::abs(outline_length(a) - outline_length(b)) < 0.1;
}

// The names in its rows, each with its side unless that is to be turned over.
std::multiset<std::string> rows_of(const Feature& feature, bool turned) {
  std::multiset<std::string> rows;
  for (const memory_host::Row& row : feature.rows) {
    const int32_t side = value_in<int32_t>(row, "$SideCode");
    // A line that runs the other way has its sides exchanged, as 3 - 1 is 2 and 3 - 2 is 1. Side 0
    // stays as it is.
    rows.insert(value_in<std::string>(row, "name") + ':' +
                std::to_string(side && turned ? 3 - side : side));
  }
  return rows;
}

// Where two tiles cut a line at a crossing on their border, an arc may come between the cuts.
bool is_between_cuts(const Shape& shape) {
  return shape.geometry == Geometry::polyline && outline_length(shape) < kMove;
}

// Pairs the features of two classes; by identifier unless the engine has given some.
testing::AssertionResult agree(const Class& found, const Class& expected, bool by_id) {
  // A copy from which each twin is struck out, so that a feature can match only once. Whatever is
  // left at the end was not found.
  auto left = expected.features;
  std::erase_if(left, [](const auto& one) { return is_between_cuts(stored_shape(one.second)); });
  for (const auto& [id, feature] : found.features) {
    const Shape shape = stored_shape(feature);
    if (is_between_cuts(shape)) continue;
    const auto twin =
        std::ranges::find_if(left, [&, id = id, &feature = feature](const auto& other) {
          const auto rows = rows_of(other.second, false);
          if (by_id && other.first != id) return false;
          // An arc may run either way, so its rows may agree as they stand or with all sides
          // exchanged.
          if (rows != rows_of(feature, false) && rows != rows_of(feature, true)) return false;
          const Shape theirs = stored_shape(other.second);
          return theirs.parts.size() == shape.parts.size() && lies_on(shape, theirs) &&
                 lies_on(theirs, shape) && are_as_long(shape, theirs);
        });
    if (twin == left.end()) {
      auto failure = testing::AssertionFailure() << "not expected: " << draw(feature);
      // Lists those with equal rows that were not paired, so that a difference in shape alone can
      // be seen.
      for (const auto& [other_id, other] : left)
        if (other.rows.size() == feature.rows.size() &&
            rows_of(other, false) == rows_of(feature, false))
          failure << "\n  but " << draw(other);
      return failure;
    }
    left.erase(twin);
  }
  if (left.empty()) return testing::AssertionSuccess();
  return testing::AssertionFailure() << "missing: " << draw(left.begin()->second);
}

// Chunks with a cache weigh their input. The others ask the host, who can wish for a split.
void split_unevenly(Scene& scene, Form form, uint32_t seed) {
  constexpr double kRoomFor40Segments = 5.057;
  scene.context().memory.allocation_limit = kRoomFor40Segments;
  if (form != Form::tiled && form != Form::chunked) return;
  // The first query for features is refused, then about one in 16 of the later ones, up to four in
  // all. The hook owns its generator and its count, so a seed gives the same refusals as long as
  // the calls come in the same order.
  scene.host.before_callback = [random = std::mt19937(seed),
                                splits = 0](const std::string& callback) mutable {
    const bool wishes = callback == "Area_Get_Feature_Iterator" && splits < 4 &&
                        (splits == 0 || random() % 16 == 0);
    splits += wishes;
    return wishes ? KN_Status{KN_KIND_ENGINE, KN_STATUS_MEMORY_ESTIMATE} : KN_OK;
  };
}

// Odd seeds give tiles of unequal size.
void expect_equal_results(Form form, Form whole, uint32_t seed, int32_t types) {
  SCOPED_TRACE(testing::Message() << "seed " << seed);
  Scene expected(false, types), found(false, types);
  // The same seed gives both scenes the same features, names and identifiers, on which the
  // comparison rests.
  fill(expected, seed);
  fill(found, seed);
  // Every third seed puts the origin of x at 0, so that tiles are also tried on another grid.
  if (seed % 3 == 0) found.host.params.x_origin = expected.host.params.x_origin = 0;
  ASSERT_EQ(expected.run({whole}), KN_OK);
  if (seed % 2) split_unevenly(found, form, seed);
  // Even seeds run through the starts 1 to 4; seed 6, for instance, gives 1 + 6 / 2 % 4 = 4. Odd
  // ones begin with a single tile and leave the dividing to the engine.
  ASSERT_EQ(found.run({form, seed % 2 ? 1 : 1 + static_cast<int32_t>(seed / 2 % 4), 4}), KN_OK);
  for (int32_t type = 1; type <= types; ++type)
    EXPECT_TRUE(agree(found.of_type(type), expected.of_type(type), type != 4)) << "type " << type;
  EXPECT_TRUE(agree(*found.arcs, *expected.arcs, false));
  EXPECT_EQ(found.integrated, expected.integrated);
}

// Leaves out scenes where two forms may rightly merge vertices otherwise.
void expect_law(Form form, Form whole, uint32_t seeds, int32_t types) {
  for (const uint32_t seed : dense::seeds(seeds)) {
    // This scene is only examined, not run; expect_equal_results makes two of its own.
    Scene scene(false, types);
    fill(scene, seed);
    const std::vector<const Class*> classes(scene.classes.begin(), scene.classes.end());
    if (!dense::has_near_misses(classes, kExtent, 4, 5 * kTolerance))
      expect_equal_results(form, whole, seed, types);
  }
}

TEST(IntegrationLaws, TilesGiveWhatOneRunGives) {
  expect_law(Form::tiled, Form::whole, 24, 6);

  // Runs without the check for near misses. The seed is odd and divisible by 3, so it takes uneven
  // tiles and the origin at 0.
  constexpr uint32_t kCrossesACorner = 3006675;  // where rounding leaves a piece of a line
  expect_equal_results(Form::tiled, Form::whole, kCrossesACorner, 6);
}

TEST(IntegrationLaws, ChunksGiveWhatOneRunGives) {
  expect_law(Form::chunked, Form::whole, 24, 6);
}

TEST(IntegrationLaws, ChunksGiveTheIntegratedArcsOfOneRun) {
  expect_law(Form::chunked_with_arcs, Form::whole_with_arcs, 8, 4);

  // The seed is even, and 1 + 116 / 2 % 4 is 3, so these chunks start at level 3.
  constexpr uint32_t kMovesAWrittenNode = 116;  // by more than the tolerance, at a flat crossing
  expect_equal_results(Form::chunked_with_arcs, Form::whole_with_arcs, kMovesAWrittenNode, 4);
}

TEST(IntegrationLaws, ChunksGiveTheSidedArcsOfOneRun) {
  // Areas alone first, then areas together with lines and points.
  for (const int32_t types : {2, 6}) expect_law(Form::chunked_sides, Form::sides, 8, types);
}

TEST(ChunkedArcs, AreasThatMeetOnlyWithinTheToleranceShareAnArcAcrossABorder) {
  for (const Form form : {Form::chunked_sides, Form::chunked_with_arcs}) {
    Scene scene(false, 2);
    // Two outlines of 40 each, 0.0004 apart across the border. Their facing sides have to become
    // one arc, which leaves 80 - 10 = 70; two separate arcs would give 80.
    scene.put(1, {box(90, 10, 99.9998, 20)});
    scene.put(2, {box(100.0002, 10, 110, 20)});
    ASSERT_EQ(scene.run({form}), KN_OK);
    int64_t length = 0;
    for (const int64_t arc : lengths_in(*scene.arcs)) length += arc;
    EXPECT_EQ(length, 70);
    EXPECT_EQ(scene.tiles->features.size(), 4u);  // outline and mask of the two that are not empty
  }
}

TEST(IntegrationLaws, AFailureOfAnyCallbackComesBackAndLeavesNothingBehind) {
  constexpr KN_Status kRefusal{7, 77};
  for (const Form form :
       {Form::chunked, Form::tiled, Form::chunked_with_arcs, Form::chunked_sides}) {
    Scene scene(false, 5);
    // The features cross the border, meet each other and partly vanish there, so that a run comes
    // to update, delete and cut.
    scene.put(1, {box(90, 10, 110, 20)});
    scene.put(3, {{{95, 5}, {95, 150}}, {{99.9998, 70}, {100.0002, 70}}});
    scene.put(3, {{{99.9998, 60}, {100.0002, 60}}});
    scene.put(4, {{{80, 15}, {120, 15}}});
    scene.put(5, {{{100, 15.0004}}});
    std::vector<Class> originals;
    for (const Class* cls : scene.classes) originals.push_back(*cls);
    const KN_Context& context = scene.context();
    const auto open_classes = context.classes.size();
    KN_Engine_Register_CB_Graph_Output_Tile_Info_Ex(&scene.context(), [](void* host, auto...) {
      return static_cast<MemoryHost*>(host)->before_callback("Tile_Info");
    });

    // Opening and asking are the same for every class, so a few of those calls will do.
    std::map<std::string, int32_t> calls;
    const auto attempt = [&](const std::string& failing, int32_t from) {
      // A failed attempt may have changed some of the input already. It is restored in the same
      // objects, so that pointers to the classes still hold.
      for (std::size_t i = 0; i < originals.size(); ++i) *scene.classes[i] = originals[i];
      calls.clear();
      scene.host.before_callback = [&](const std::string& callback) {
        // Counts every callback but refuses only the chosen one, from the given call onwards. An
        // empty name refuses nothing, and such an attempt serves to count the calls.
        return ++calls[callback] >= from && callback == failing ? kRefusal : KN_OK;
      };
      const KN_Status status = scene.run({form, 2, 2, {0, 0, 200, 140}});
      // The hook refers to locals of this attempt and must not outlast it.
      scene.host.before_callback = nullptr;
      return status;
    };
    ASSERT_EQ(attempt("", 0), KN_OK);
    // Goes over a copy, since each attempt clears the counts.
    for (const auto& [callback, count] : std::map(calls)) {
      if (callback == "Feature_Free" || callback == "Class_Close" ||
          callback == "Area_Delete_Feature_Iterator")
        continue;  // what the host does not take back stays with the engine
      // Goes back from the last call in steps that grow with the count. Up to 7 calls are all
      // tried; 40 are tried at 40, 34, 28, 22, 16, 10 and 4.
      for (int32_t from = count; from > 0; from -= 1 + count / 8) {
        SCOPED_TRACE(testing::Message() << callback << ' ' << from);
        // The host's own code comes back, except from the tile callback, whose refusal is reported
        // as 164.
        ASSERT_EQ(attempt(callback, from).code, callback == "Tile_Info" ? 164 : kRefusal.code);
        for (const KN_ChannelCache* slot : context.channels.slots) ASSERT_EQ(slot, nullptr);
        ASSERT_EQ(context.classes.size(), open_classes);
        ASSERT_EQ(KN_EngineState_Get().active_operations, 0);
      }
    }
    // The same context must still do its work after all those failures.
    EXPECT_EQ(attempt("", 0), KN_OK);
  }
}

// Outlines cross each other at flat angles, and chunks round such places otherwise.
TEST(ChunkedArcs, CloseEveryOutline) {
  const std::vector<Part> scenes[] = {{{{5.001, 50}, {27.498, 50.002}, {27.499, 27.499}},
                                       {{4.999, 27.498}, {4.999, 49.998}, {27.501, 27.502}},
                                       {{5.002, 94.999}, {27.498, 94.999}, {27.499, 50.001}},
                                       {{27.501, 27.502}, {27.499, 50.001}, {50, 27.501}},
                                       {{50, 50.002}, {94.998, 50.002}, {95, 27.5}}},
                                      {{{27.499, 27.502}, {27.499, 72.499}, {94.998, 94.998}},
                                       {{50.002, 27.502}, {72.501, 94.997}, {95, 27.498}},
                                       {{72.502, 4.998}, {27.501, 27.498}, {50, 50.003}}}};
  for (const std::vector<Part>& rings : scenes) {
    for (const Form form : {Form::chunked_sides, Form::chunked_with_arcs}) {
      Scene scene;
      scene.host.params.xy_scale = 100'000;
      for (Part ring : rings) {
        ring.push_back(ring[0]);
        // The first ring goes into type 1, the others into type 2.
        scene.put(scene.of_type(1).features.empty() ? 1 : 2, {ring});
      }
      ASSERT_EQ(scene.run({form, 4, 6, {0, 0, 100, 100}}), KN_OK);
      // A closed outline leaves each place as often as it arrives there, so arcs with its name
      // must have an even number of ends at every place. An arc that closes on itself counts twice
      // at the same place.
      std::map<std::tuple<std::string, double, double>, int> ends;
      for (const auto& [id, arc] : scene.arcs->features) {
        const Part part = stored_shape(arc).parts[0];
        for (const memory_host::Row& row : arc.rows)
          if (value_in<int32_t>(row, "$SideCode") == 0)
            for (const Vertex& end : {part.front(), part.back()})
              ++ends[{value_in<std::string>(row, "name"), end.x, end.y}];
      }
      // Without any ends the loop below would pass without having checked anything.
      EXPECT_FALSE(ends.empty());
      for (const auto& [end, arcs] : ends) EXPECT_EQ(arcs % 2, 0) << std::get<0>(end);
    }
  }
}

// The host gives features by descending identifier. Nothing may be updated.
void count_down(Scene& scene) {
  static void* context;  // reaches the host's own callback
  ASSERT_EQ(scene.host.open_context(&context), KN_OK);
  KN_Engine_Register_CB_Get_Next_Feature_Ex(
      &scene.context(), [](void*, void* iterator, KN_Feature** feature) {
        const KN_Status status = KN_Get_Next_Feature(context, iterator, feature);
        // Identifiers 1 and 2 become 999 and 998 while the order of the features stays, so the one
        // that comes first has the highest. At the end there is no feature to change.
        if (*feature) (*feature)->id = 1000 - (*feature)->id;
        return status;
      });
}

// All chunks share one run where the memory allows it.
TEST(ChunkedArcs, AnEarlierCallDoesNotCountAgainstTheMemory) {
  Scene scene;
  scene.put(3, {{{1, 199}, {1, 1}, {150, 1}}});
  scene.put(3, {{{180, 180}, {190, 190}}});
  // The two lines have three segments together, so each call fits into one run. If the memory of
  // an earlier call still counted, a later one would have to divide its chunks.
  constexpr double kRoomForFourSegments = 5.048;
  scene.context().memory.allocation_limit = kRoomForFourSegments;
  static int runs;
  KN_Engine_Register_CB_Process_Steps_Completed(&scene.context(), [](void*, int32_t done, int32_t) {
    runs += done == 1;
    return KN_OK;
  });
  for (const Form form : {Form::chunked_sides, Form::chunked_sides, Form::chunked_with_arcs}) {
    runs = 0;
    ASSERT_EQ(scene.run({form}), KN_OK);
    EXPECT_EQ(runs, 1);
  }
}

// The second line lies in the first chunk, the first one does not.
TEST(ChunkedArcs, TakeDirectionRowsAndHeightsFromTheFeatureThatCameFirst) {
  for (const Form form : {Form::whole_with_arcs, Form::chunked_with_arcs}) {
    for (const int32_t second_type : {3, 4}) {
      Scene scene(true);
      scene.put(3, {{{120, 110, 5}, {170, 120, 7}}});
      // Passes the shared stretch the other way and at height 1, so an arc taken from it would
      // show both in direction and in heights.
      scene.put(second_type, {{{170, 120, 1}, {120, 110, 1}, {10, 10, 1}}});
      scene.of_type(4).has_z = false;
      // Both lines are in one class here. With the identifiers turned round, the first feature
      // cannot be found by its lower identifier, only by the order in which the host gives them.
      if (second_type == 3) count_down(scene);
      ASSERT_EQ(scene.run({form}), KN_OK);
      Drawings drawn;
      for (const auto& [id, feature] : scene.arcs->features) drawn.push_back(draw(feature));
      EXPECT_EQ(std::ranges::count(drawn, "1+2 (120 110 5, 170 120 7)"), 1)
          << testing::PrintToString(drawn);
    }
  }
}

}  // namespace
