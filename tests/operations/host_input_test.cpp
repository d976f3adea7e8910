// What operations make of a host's unsound data and stale records, and what they hand back beside
// shapes and attributes.

#include <cmath>

#include "tests/operations/operation_fixture.h"
#include "tests/support/measures.h"

namespace {

using memory_host::kNoValue;
using memory_host::Shape;

constexpr KN_OPTION kAny = KN_OPTION_DEFAULT;

// Walks a class as a database cursor does, which also meets what is added meanwhile. It lends the
// stored shapes themselves, whatever their boxes say.
struct Cursor {
  Class* cls;
  int64_t last = 0;
  KN_Feature lent = {};

  static void serve(void* context) {
    KN_Engine_Register_CB_Area_Get_Feature_Iterator(
        context, [](int32_t*, void* cls, KN_RETRIEVAL_TYPE, void** cursor) {
          *cursor = new Cursor{static_cast<Class*>(cls)};
          return KN_OK;
        });
    KN_Engine_Register_CB_Get_Next_Feature(context, [](void* cursor, KN_Feature** feature) {
      return static_cast<Cursor*>(cursor)->next(*feature);
    });
    KN_Engine_Register_CB_Feature_Free(context, [](KN_Feature*) { return KN_OK; });
  }

  KN_Status next(KN_Feature*& feature) {
    constexpr std::size_t kEndless = 1000;
    const auto found = cls->features.upper_bound(last);
    if (found == cls->features.end() || cls->features.size() > kEndless) {
      delete this;
      return KN_OK;
    }
    lent.id = last = found->first;
    lent.shape = found->second.shape.data();
    feature = &lent;
    return KN_OK;
  }
};

class HostInputTest : public OperationTest {
 protected:
  KN_Status intersect() {
    return KN_Areas_Overlay_With_Areas(nullptr, open_class(parcels), open_class(zones),
                                       open_class(results), KN_OPTION_INTERSECTION, kAny, kAny,
                                       kAny);
  }

  Class& parcels = host.add_class("parcels", KN_CLASS_POLYGONS);
  Class& zones = host.add_class("zones", KN_CLASS_AREAS);
  Class& results = host.add_class("results", KN_CLASS_AREAS);
  Class& roads = host.add_class("roads", KN_CLASS_LINES);
  Class& tracks = host.add_class("tracks", KN_CLASS_LINES);
};

TEST_F(HostInputTest, AreasWithoutClosedRingsAreRefused) {
  constexpr std::size_t kParts = 9, kFirstStart = 11;  // words of a shape
  const auto polygon = [](std::vector<Part> rings) {
    return memory_host::write_shape({Geometry::polygon, std::move(rings)});
  };
  const Part open = {{0, 0}, {0, 2}, {2, 2}};
  std::vector<int32_t> late_start = polygon({{{1, 1}, {0, 0}, {0, 2}, {2, 2}, {0, 0}}});
  late_start[kFirstStart] = 1;
  std::vector<int32_t> no_part = polygon({box(0, 0, 2, 2)});
  no_part[kParts] = 0;
  no_part.erase(no_part.begin() + kFirstStart);

  const int64_t unsound = add(zones, "A", Geometry::polygon, {open});
  add(zones, "B", Geometry::polygon, {box(5, 0, 6, 1)});
  start();
  for (const auto& shape :
       {polygon({open}), polygon({box(3, 3, 4, 4), open}), late_start, no_part}) {
    zones.features[unsound].shape = shape;
    EXPECT_EQ(KN_Graph_Integrate(nullptr, graph), (KN_Status{2, KN_STATUS_MALFORMED_INPUT}));
    EXPECT_EQ(intersect(), (KN_Status{2, KN_STATUS_MALFORMED_INPUT}));
    EXPECT_EQ(news().find_first_of("+*-"), std::string::npos);
  }
}

// What stands in front of the points may be unfilled, and what is no number is no value.
TEST_F(HostInputTest, BoxesRangesAndMissingValuesAreThoseOfThePoints) {
  const auto lot = [](double z, double missing) {
    const Part ring = {
        {8, 8, z, 3}, {8, 2, z, 4}, {2, 2, z, 1}, {2, 8, missing, missing}, {8, 8, z, 3}};
    return Shape{Geometry::polygon, {ring}, true, true};
  };
  const auto fill_header = [](std::vector<int32_t>& shape, double value) {
    const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape.data());
    for (int64_t word = layout.box; word < layout.box + 8; word += 2)
      store<double>(&shape[word], value);
    for (const int64_t range : {layout.z_range, layout.m_range})
      store<KN_Range>(&shape[range], {value, value});
  };
  parcels.has_z = parcels.has_m = results.has_z = results.has_m = true;
  add(zones, "Z", Geometry::polygon, {box(1, 1, 9, 9)});
  start();
  Cursor::serve(context);
  const KN_Mbr extent{0, 0, 20, 20};
  for (const double header : {static_cast<double>(NAN), 0.0})
    for (const bool has_heights : {true, false}) {
      const int64_t id = parcels.add(lot(has_heights ? 5 : NAN, NAN));
      fill_header(parcels.features[id].shape, header);
      ASSERT_EQ(KN_Areas_Overlay_With_Areas_Tiled_SEQ(
                    &extent, open_class(parcels), open_class(zones), open_class(results), nullptr,
                    KN_OPTION_INTERSECTION, kAny, kAny, kAny, 2, 3, nullptr),
                KN_OK);
      ASSERT_EQ(results.features.size(), 1u) << header;
      EXPECT_TRUE(stored_shape(results.features.begin()->second) ==
                  lot(has_heights ? 5 : kNoValue, kNoValue))
          << header << has_heights;
      parcels.features.clear();
      results.features.clear();
    }
}

TEST_F(HostInputTest, AHeightThatIsNoNumberIsNoChange) {
  roads.has_z = true;
  add(roads, "R", Geometry::polyline, {{{0, 0, 1}, {4, 0, NAN}, {4, 4, 3}}});
  start();
  ASSERT_EQ(KN_Graph_Integrate(nullptr, graph), KN_OK);
  EXPECT_EQ(news().find('*'), std::string::npos);
}

TEST_F(HostInputTest, AClassIsSubdividedIntoItselfOnce) {
  const Part large = {{4, 0}, {4, 2}, {4, 4}, {6, 4}, {8, 4}, {8, 2}, {8, 0}, {6, 0}, {4, 0}};
  start();
  Cursor::serve(context);
  for (const bool in_tiles : {false, true}) {
    zones.features.clear();
    add(zones, "small", Geometry::polygon, {box(0, 0, 2, 2)});
    add(zones, "large", Geometry::polygon, {large});
    KN_Class *input = open_class(zones), *output = open_class(zones);
    EXPECT_EQ(in_tiles ? KN_Areas_Subdivide_With_Tiles(nullptr, 4, input, output, nullptr, kAny, 2,
                                                       4, nullptr)
                       : KN_Areas_Subdivide_For_Size(nullptr, 4, input, output, kAny, 2),
              KN_OK);
    EXPECT_EQ(zones.features.size(), 2u + 1 + 4) << in_tiles;
  }
}

TEST_F(HostInputTest, OnlyDataThatFitTheGridGetAFinerOne) {
  const struct {
    memory_host::Vertex far;
    KN_Status status;
  } cases[] = {{{2, 1e15}, {3, 244}}, {{1e15, 2}, {3, 243}}, {{1e9, 1e9}, KN_OK}};
  add(zones, "Z", Geometry::polygon, {box(0.5, 0.5, 1, 1)});
  start();
  for (const auto& [far, status] : cases) {
    parcels.features.clear();
    add(parcels, "A", Geometry::polygon, {{{0, 0}, {0, 2}, far, {2, 0}, {0, 0}}});
    EXPECT_EQ(intersect(), status);
    EXPECT_EQ(results.features.size(), status.ok() ? 1u : 0u);
  }
}

TEST_F(HostInputTest, AFailedOperationLeavesNoStepsToTheNext) {
  add(parcels, "A", Geometry::polygon, {box(0, 0, 2, 2)});
  add(zones, "open", Geometry::polygon, {{{0, 0}, {0, 2}, {2, 2}}});
  add(roads, "R", Geometry::polyline, {{{-1, 1}, {3, 1}}});
  start();
  ASSERT_FALSE(intersect().ok());
  ASSERT_EQ(KN_Graph_CloseAllClasses(graph), KN_OK);
  ASSERT_EQ(KN_Graph_Close(graph), KN_OK);
  EXPECT_EQ(inside().progress.graph, nullptr);

  ASSERT_EQ(KN_Graph_Open(context, host.name, &graph), KN_OK);
  KN_Engine_Register_CB_Process_Steps_Completed(context, [](void*, int32_t, int32_t) {
    return KN_Status{7, 77};
  });
  EXPECT_EQ(KN_Polygons_Split_With_Lines(nullptr, open_class(parcels), open_class(roads),
                                         open_class(tracks), kAny),
            KN_OK);
}

// A host may leave the extent as it gets it, which is empty. Nothing is changed for it then.
TEST_F(HostInputTest, WithoutAnExtentOfTheGraphNoFeatureIsDeleted) {
  const KN_Mbr all{0, 0, 10, 10};
  const auto shape = memory_host::write_shape({Geometry::polygon, {box(0, 0, 10, 10)}});
  KN_Feature ground;
  ground.id = 9;
  ground.shape = const_cast<int32_t*>(shape.data());
  constexpr KN_OPTION kReplace = KN_OPTION_MODE_REPLACE;
  const std::pair<const char*, std::function<KN_Status()>> operations[] = {
      {"integrate", [&] { return KN_Graph_Integrate(&all, graph); }},
      {"integrate in tiles",
       [&] { return KN_Graph_Integrate_Tiled(&all, graph, nullptr, 2, 3, nullptr); }},
      {"validate", [&] { return KN_Graph_Validate(shape.data(), graph, nullptr, -1, nullptr); }},
      {"split",
       [&] {
         return KN_Polygons_Split_With_Lines(&all, open_class(parcels), open_class(roads),
                                             open_class(tracks), kAny);
       }},
      {"lines",
       [&] {
         return KN_Lines_Create_From_Lines(&all, open_class(roads), KN_OPTION_CREATE_LINES,
                                           kReplace);
       }},
      {"areas",
       [&] {
         return KN_Areas_Create_From_Areas(&all, open_class(zones), KN_OPTION_CREATE_ONE_AREA,
                                           kReplace);
       }},
      {"polygons",
       [&] { return KN_Polygons_Create_From_Area(open_class(parcels), &ground, KN_OPTION_UNION); }},
  };
  host.params.extent = KN_EMPTY_MBR;
  start();
  EXPECT_EQ(KN_Graph_Integrate(&all, graph), KN_OK);  // without features all is well
  add(parcels, "P", Geometry::polygon, {box(0, 0, 2, 2)});
  add(zones, "Z", Geometry::polygon, {box(1, 1, 3, 3)});
  add(roads, "R", Geometry::polyline, {{{-1, 1}, {3, 1}}});
  for (const auto& [name, operation] : operations) {
    news();
    EXPECT_EQ(operation(), (KN_Status{3, OV_GRAPH_EXTENT_EMPTY})) << name;
    EXPECT_EQ(news().find_first_of("+*-"), std::string::npos) << name;
  }
  EXPECT_EQ(KN_Copy_Lines(&all, open_class(roads), open_class(tracks)), KN_OK);  // needs none
  EXPECT_EQ(tracks.features.size(), 1u);
}

TEST_F(HostInputTest, ClassesOfAClosedGraphAreRefused) {
  start();
  KN_Class* open[] = {open_class(parcels), open_class(zones), open_class(results)};
  ASSERT_EQ(KN_Graph_Close(graph), KN_OK);
  EXPECT_EQ(KN_Areas_Overlay_With_Areas(nullptr, open[0], open[1], open[2], kAny, kAny, kAny, kAny),
            (KN_Status{2, KN_STATUS_CLASS_NOT_IN_GRAPH}));
  EXPECT_EQ(KN_Class_Close(open[0]),
            (KN_Status{2, KN_STATUS_NOT_IN_LIST}));  // the failure has closed it
  EXPECT_EQ(KN_Class_Close(open[2]), KN_OK);
}

TEST_F(HostInputTest, AGraphWithoutAClassListTakesResults) {
  add(parcels, "A", Geometry::polygon, {box(0, 0, 2, 2)});
  add(zones, "B", Geometry::polygon, {box(1, 1, 3, 3)});
  start();
  KN_Engine_Register_CB_Graph_Get_Classes(context, [](void*, KN_ClassName***) { return KN_OK; });
  KN_Graph* empty = nullptr;
  KN_Class* output = nullptr;
  ASSERT_EQ(KN_Graph_Open(context, host.name, &empty), KN_OK);
  ASSERT_EQ(KN_Class_Open(empty, results.name, &output), KN_OK);
  EXPECT_EQ(KN_Areas_Overlay_With_Areas(nullptr, open_class(parcels), open_class(zones), output,
                                        KN_OPTION_INTERSECTION, kAny, kAny, kAny),
            KN_OK);
  EXPECT_EQ(results.features.size(), 1u);
}

TEST_F(HostInputTest, IntegrationKeepsParentageAndTellsTheIdentifiersApart) {
  const int64_t road = add(roads, "R", Geometry::polyline, {{{0, 0}, {4, 0}, {4, 4}}});
  roads.features[road].parentage = {2, 1, 1, 70, 2, 1, 80};
  add(tracks, "T", Geometry::polyline, {{{2, -1}, {2, 1}}});
  add(tracks, "vanishes", Geometry::polyline, {{{9, 9}, {9, 9.0002}}});
  start();
  ASSERT_EQ(KN_Graph_Integrate(nullptr, graph), KN_OK);
  EXPECT_EQ(roads.features[road].parentage,
            (std::vector<int32_t>{3, 1, 1, 70, 2, 1, 70, 3, 1, 80}));
  EXPECT_EQ(roads.features[road].given_second_id, memory_host::second_id_of(road));
  EXPECT_EQ(drawings(tracks), Drawings{"1 T (2 -1, 2 0, 2 1)"});
}

}  // namespace
