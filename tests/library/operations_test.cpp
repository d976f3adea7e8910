// Every operation once, on a scene whose answers are worked out by hand:
//
//   field  10..50 by 10..50    soil   30..70 by 30..70
//   road   (5, 20) to (65, 20)    rail   (20, 5) to (20, 65)    fence  around 75..85 by 5..25
//   wells  (20, 20), (80, 80)     mark   (80, 80)               labels (40, 15), (80, 15)

#include <functional>
#include <numbers>
#include <thread>

#include "tests/library/session.h"

namespace library {
namespace {

// Runs engine calls on one small scene and compares what they store with answers kept in tables
// beside the calls. A table entry holds its call twice, as a lambda to run and as text that the
// tests search for the arguments it takes. One test runs the entries that have results on a new
// session and on a long-lived one and compares the two; another runs them on three threads at
// once. The other two first close something the call takes and expect one particular refusal.
// Where a call should succeed, open_graph comes before it and sets the grid for the plane or the
// globe.
constexpr KN_Mbr kExtent{0, 0, 90, 90};
constexpr const KN_Mbr* kAll = &kExtent;
constexpr KN_OPTION kAny = KN_OPTION_DEFAULT, kAnd = KN_OPTION_INTERSECTION;
constexpr KN_OPTION kReplace = KN_OPTION_MODE_REPLACE, kRows = KN_OPTION_WITH_ATTRIBUTES;
constexpr KN_OPTION kWithin = KN_OPTION_RELATE_WITHIN, kMeet = KN_OPTION_RELATE_INTERIORS_MEET;
constexpr double kPi = std::numbers::pi;

// A sphere on which a degree is 100 km.
constexpr double kDegree = 1e5, kRadius = kDegree * 180 / kPi;

// The flag goes to each class alike, so a scene has Z throughout or not at all.
Data scene(bool has_z) {
  Data data;
  add(data.add_class("field", KN_CLASS_POLYGONS, has_z), Geometry::polygon,
      ring_of({10, 10, 50, 50}));
  // Field and soil share 30..50 by 30..50, which is 400 and leaves 1200 of each. The union
  // therefore has 1200 + 400 + 1200 = 2800 in three features, and erasing the soil from the field
  // leaves 1200.
  add(data.add_class("soil", KN_CLASS_AREAS, has_z), Geometry::polygon, ring_of({30, 30, 70, 70}));
  // Of its 60, 40 lie in the field; 5 before it and 15 behind it make the 20 that the erase case
  // keeps as one feature. It cuts the field at y = 20 into 400 below and 1200 above, and the
  // one-sided split on the right expects the 400.
  add(data.add_class("road", KN_CLASS_LINES, has_z), Geometry::polyline, {{5, 20}, {65, 20}});
  // Crosses the road at (20, 20), so the two lines together give four arcs of 15, 45, 15 and 45,
  // 120 in all.
  add(data.add_class("rail", KN_CLASS_LINES, has_z), Geometry::polyline, {{20, 5}, {20, 65}});
  // A closed line, not a polygon: it is 60 long and encloses 10 by 20 = 200. It stands apart from
  // the field, so completing areas with it gives a second feature and 1600 + 200 = 1800.
  add(data.add_class("fence", KN_CLASS_LINES, has_z), Geometry::polyline, ring_of({75, 5, 85, 25}));
  // On the same spot as the second well, which is the one match when points are laid over points.
  add(data.add_class("mark", KN_CLASS_NODES, has_z), Geometry::point, {{80, 80}});
  // Both wells belong to one class, so asking for a name again has to give the class that is
  // already there. The well at (20, 20) is in the field and on both road and rail, hence two
  // relations with lines; the one at (80, 80) is outside them all.
  for (const double at : {20, 80})
    add(data.add_class("wells", KN_CLASS_POINTS, has_z), Geometry::point, {{at, at}});
  // The first label is in the part of the field below the road, the second inside the fence. Both
  // have y = 15, so a single stretch by latitude holds for both of their buffers on the globe.
  for (const double x : {40, 80})
    add(data.add_class("labels", KN_CLASS_POINTS, has_z), Geometry::point, {{x, 15}});
  // These three start empty and take results, so what is counted in them afterwards comes from the
  // operation alone.
  data.add_class("areas", KN_CLASS_AREAS, has_z);
  data.add_class("lines", KN_CLASS_LINES, has_z);
  data.add_class("points", KN_CLASS_POINTS, has_z);
  return data;
}

// The field as a feature of the caller's.
struct Field : KN_Feature {
  // The shape is borrowed from the session's store, not copied, so it must not be used after that
  // stored feature is gone. A field without feature 1 makes at() throw.
  explicit Field(Session& s) { shape = s.stored("field").features.at(1).shape.data(); }
  // Lets a temporary be passed by pointer: Field(s).get() stays good until the end of the full
  // expression, which includes the call it is an argument of.
  KN_Feature* get() { return this; }
};

// Area, length, or the number of points.
double size_of(const Shape& shape) {
  // A polyline is measured by its outline. For points only the first part is counted, which is
  // enough for shapes with a single part.
  return shape.geometry == Geometry::polygon    ? shape_area(shape)
         : shape.geometry == Geometry::polyline ? outline_length(shape)
                                                : static_cast<double>(shape.parts[0].size());
}

// One table entry. The first three members say what to expect, and CALL fills the last two.
struct Case {
  // Some operations change a class they read, so this can name an input, as "field" does for the
  // splits.
  const char* cls;  // that has the result; null for relations
  // Counts the features of that class, or the relations the host has recorded if there is no
  // class.
  std::size_t count;
  // For example, a buffer of -1 takes 1 off each side of the field and leaves 38 by 38. The raw
  // buffer of the road at a distance of 2 is an outline: two sides of 60 and two half circles of
  // radius 2, so 120 + 4 pi.
  double size;  // of all together, to a hundredth; below 0: any
  // Besides naming the entry in a failure, this text decides which arguments the refusal tests
  // close, so the calls must spell them as s["name"], s.tiles, s.graph and s.context.
  const char* call;
  std::function<KN_Status(Session&)> run;
};
// Gives two initializers from one argument, the text and the lambda. It is variadic because calls
// contain commas. The # operator takes the argument unexpanded, so the text keeps names such as
// TILES while the lambda gets their values.
#define CALL(...) #__VA_ARGS__, [](Session & s) { return __VA_ARGS__; }

// Tiles from level 2 to 4, without a log.
#define TILES 2, 4, nullptr

// A degree of longitude is shorter than one of latitude.
double stretched(double latitude) {
  // The factor is 1 at the equator and 2 at 60 degrees. At latitude 15 it is about 1.035, so two
  // discs with a radius of one degree cover about 2 pi * 1.035 = 6.5 square degrees instead of
  // 6.28.
  return 1 / std::cos(latitude * kPi / 180);
}

// clang-format off
const Case kCases[] = {
  {"areas", 1, 400, CALL(KN_Areas_Overlay_With_Areas(kAll, s["field"], s["soil"], s["areas"], kAnd, kAny, kAny, kAny))},
  {"areas", 3, 2800, CALL(KN_Areas_Overlay_With_Areas_Tiled(kAll, s["field"], s["soil"], s["areas"], s.tiles, kAny, kAny, kAny, kAny, TILES))},
  {"areas", 1, 1200, CALL(KN_Areas_Overlay_With_Areas_Tiled_SEQ(kAll, s["field"], s["soil"], s["areas"], s.tiles, KN_OPTION_ERASE, kAny, kAny, kAny, TILES))},
  {"areas", 1, 400, CALL(KN_Areas_Overlay_With_Areas_Tiled_PRL(4, kAll, s["field"], s["soil"], s["areas"], s.tiles, KN_OPTION_INTERSECTION_QUEUED, kAny, kAny, kAny, 2, 4, KN_OVERLAP_NONE, nullptr))},
  {"areas", 1, 400, CALL(KN_Areas_Overlay_With_Areas_Chunked(kAll, s["field"], s["soil"], s["areas"], s.tiles, kAnd, kAny, kAny, TILES))},

  {"lines", 1, 40, CALL(KN_Lines_Overlay_With_Areas(kAll, s["road"], s["field"], s["lines"], kAnd, kAny, kAny))},
  {"lines", 1, 40, CALL(KN_Lines_Overlay_With_Areas_Tiled(kAll, s["road"], s["field"], s["lines"], s.tiles, kAnd, kAny, kAny, TILES))},
  {"lines", 1, 20, CALL(KN_Lines_Overlay_With_Areas_Tiled_SEQ(kAll, s["road"], s["field"], s["lines"], s.tiles, KN_OPTION_ERASE, kAny, kAny, TILES))},
  {"lines", 1, 40, CALL(KN_Lines_Overlay_With_Areas_Tiled_PRL(4, kAll, s["road"], s["field"], s["lines"], s.tiles, kAnd, KN_OPTION_NON_PLANAR, kAny, TILES))},
  {"points", 1, 1, CALL(KN_Lines_Overlay_With_Lines(kAll, s["road"], s["rail"], s["lines"], s["points"], kAnd, kAny, kAny))},
  {"lines", 2, 120, CALL(KN_Lines_Overlay_With_Lines_Tiled(kAll, s["road"], s["rail"], s["lines"], s["points"], s.tiles, kAny, kAny, kAny, TILES))},

  {"points", 1, 1, CALL(KN_Points_Overlay_With_Areas(kAll, s["wells"], s["field"], s["points"], kAnd, kAny, kAny))},
  {"points", 2, 2, CALL(KN_Points_Overlay_With_Areas_Tiled(kAll, s["wells"], s["field"], s["points"], s.tiles, KN_OPTION_IDENTITY, kAny, kAny, TILES))},
  {"points", 1, 1, CALL(KN_Points_Overlay_With_Areas_Tiled_SEQ(kAll, s["wells"], s["field"], s["points"], s.tiles, kAnd, kAny, kAny, TILES))},
  {"points", 1, 1, CALL(KN_Points_Overlay_With_Areas_Tiled_PRL(4, kAll, s["wells"], s["field"], s["points"], s.tiles, kAnd, kAny, kAny, TILES))},
  {"points", 1, 1, CALL(KN_Points_Overlay_With_Lines(kAll, s["wells"], s["road"], s["points"], kAnd, kAny, kAny))},
  {"points", 1, 1, CALL(KN_Points_Overlay_With_Lines_Tiled(kAll, s["wells"], s["road"], s["points"], s.tiles, kAnd, kAny, kAny, TILES))},
  {"points", 1, 1, CALL(KN_Points_Overlay_With_3DPathLines(kAll, s["wells"], s["road"], s["points"], s["lines"], kAnd, kAny, kAny))},
  {"points", 1, 1, CALL(KN_Points_Overlay_With_3DPathLines_Tiled(kAll, s["wells"], s["road"], s["points"], s["lines"], s.tiles, kAnd, kAny, kAny, TILES))},
  {"points", 1, 1, CALL(KN_Points_Overlay_With_Points(kAll, s["wells"], s["mark"], s["points"], kAnd, kAny, kAny))},

  {"areas", 1, 1600, CALL(KN_Areas_Dissolve_Tiled(kAll, s["field"], s["areas"], s.tiles, kAny, kAny, TILES))},
  {"areas", 4, 1600, CALL(KN_Areas_Subdivide_For_Size(kAll, 3, s["field"], s["areas"], kRows, 2))},
  {"areas", 6, 1600, CALL(KN_Areas_Subdivide_For_Size_DoArea(Field(s).get(), 3, s["areas"], kRows, nullptr, 2, 3))},
  {"areas", 6, 1600, CALL(KN_Areas_Subdivide_For_Size_DoArea2(Field(s).get(), 3, s["areas"], kRows, nullptr, 2, 3))},
  {"areas", 6, 1600, CALL(KN_Areas_Subdivide_For_Size_DoArea_PRL(Field(s).get(), 3, s["areas"], kRows, nullptr, 2, 3, nullptr))},
  {"areas", 4, 1600, CALL(KN_Areas_Subdivide_With_Tiles(kAll, 3, s["field"], s["areas"], nullptr, kRows, 2, 2, nullptr))},
  {"areas", 4, 1600, CALL(KN_Areas_Subdivide_With_Tiles_DoArea(Field(s).get(), 3, s["areas"], s.tiles, kRows, 2, 2, nullptr, nullptr))},
  {"lines", 3, -1, CALL(KN_Generate_Lines(kAll, 3, 20, s["field"], s["lines"]))},
  {"points", 3, 3, CALL(KN_Generate_Points(kAll, 3, s["field"], s["points"]))},

  {"soil", 3, 2800, CALL(KN_Polygons_Create_From_Area(s["soil"], Field(s).get(), KN_OPTION_UNION))},
  {"field", 2, 1600, CALL(KN_Polygons_Split_With_Lines(kAll, s["field"], s["road"], s["lines"], kAny))},
  {"labels", 1, 1, CALL(KN_Labeled_Polygons_Split_With_Lines(kAll, s["field"], s["road"], s["labels"], s["lines"], kAny))},
  {"field", 1, 400, CALL(KN_Polygons_Split_With_Lines_OneSided(kAll, s["field"], s["road"], KN_OPTION_SIDE_RIGHT))},
  {"field", 2, 1600, CALL(KN_Areas_Split_With_Lines(kAll, s["field"], s["road"]))},
  {"field", 2, 1800, CALL(KN_Areas_Auto_Complete(kAll, s["field"], s["fence"]))},
  {"field", 2, 1800, CALL(KN_Areas_Split_And_Auto_Complete(kAll, s["field"], s["fence"]))},
  {"road", 1, 60, CALL(KN_Lines_Create_From_Lines(kAll, s["road"], KN_OPTION_CREATE_LINES, kReplace))},
  {"lines", 1, 160, CALL(KN_Lines_Create_From_Areas(kAll, s["field"], s["lines"], KN_OPTION_CREATE_LINES, kReplace))},
  {"areas", 1, 200, CALL(KN_Areas_Create_From_Lines(kAll, s["areas"], s["fence"], KN_OPTION_CREATE_AREAS, kReplace))},
  {"areas", 1, 200, CALL(KN_Labeled_Areas_Create_From_Lines(kAll, s["areas"], s["fence"], s["labels"], KN_OPTION_CREATE_AREAS, kReplace))},
  {"areas", 1, 200, CALL(KN_Labeled_Areas_Create_From_Lines_Tiled(kAll, s["areas"], s["fence"], s["labels"], s.tiles, KN_OPTION_CREATE_AREAS, kReplace, TILES))},
  {"soil", 1, 1600, CALL(KN_Areas_Create_From_Areas(kAll, s["soil"], KN_OPTION_CREATE_ONE_AREA, kReplace))},

  {"road", 1, 60, CALL(KN_Graph_Integrate_Chunked(kAll, s.graph, s.tiles, TILES))},
  {"road", 1, 60, CALL(KN_Graph_Integrate_Tiled(kAll, s.graph, s.tiles, TILES))},
  {"lines", 4, 120, CALL(KN_Graph_Get_Arcs(kAll, s.graph_of({"road", "rail"}), s["lines"], nullptr))},
  {"lines", 4, 120, CALL(KN_Graph_Get_Arcs_With_LeftRights(kAll, s.graph_of({"road", "rail"}), s["lines"], nullptr))},
  {"lines", 4, 120, CALL(KN_Graph_Get_Arcs_With_LeftRights_Chunked(kAll, s.graph_of({"road", "rail"}), s["lines"], s.tiles, nullptr, TILES))},
  {"lines", 2, 60, CALL(KN_Graph_Get_Topo_Elements(kAll, s.graph_of({"road", "wells"}), s["lines"], s["points"], nullptr))},
  {"lines", 4, 120, CALL(KN_Graph_Integrate_And_Get_Arcs(kAll, s.graph_of({"road", "rail"}), s["lines"]))},
  {"lines", 4, 120, CALL(KN_Graph_Integrate_And_Get_Arcs_Chunked(kAll, s.graph_of({"road", "rail"}), s["lines"], s.tiles, TILES))},
  {"areas", 3, 2800, CALL(KN_Graph_Integrate_And_Get_Polygons(kAll, s.graph_of({"field", "soil"}), s["areas"]))},

  {nullptr, 1, -1, CALL(KN_Graph_Area_Relate_Area(s["field"], nullptr, kMeet))},
  {nullptr, 1, -1, CALL(KN_Graph_Line_Relate_Area(s["road"], nullptr, kMeet))},
  {nullptr, 1, -1, CALL(KN_Graph_Line_Relate_Line(s["road"], nullptr, kMeet))},
  {nullptr, 2, -1, CALL(KN_Graph_Point_Relate_Line(s["wells"], nullptr, kWithin))},
  {nullptr, 1, -1, CALL(KN_Graph_Point_Relate_Point(s["wells"], nullptr, kMeet))},
  {nullptr, 1, -1, CALL(KN_Graph_Area_Relate_Area_Chunked(s["field"], nullptr, kMeet, s.tiles, TILES))},
  {nullptr, 1, -1, CALL(KN_Graph_Line_Relate_Area_Chunked(s["road"], nullptr, kMeet, s.tiles, TILES))},
  {nullptr, 1, -1, CALL(KN_Graph_Point_Relate_Area_Chunked(s["wells"], nullptr, kWithin, s.tiles, TILES))},
  {nullptr, 1, -1, CALL(KN_Graph_Line_Relate_Line_Chunked(s["road"], nullptr, kMeet, s.tiles, TILES))},
  {nullptr, 2, -1, CALL(KN_Graph_Point_Relate_Line_Chunked(s["wells"], nullptr, kWithin, s.tiles, TILES))},
  {nullptr, 1, -1, CALL(KN_Graph_Point_Relate_Point_Chunked(s["wells"], nullptr, kMeet, s.tiles, TILES))},

  {"areas", 1, 38 * 38, CALL(KN_Buffer_Areas(kAll, s["field"], s["areas"], -1, 0.002, kAny, kAny, kAny, kAny))},
  {"areas", 1, 120, CALL(KN_Buffer_Lines(kAll, s["road"], s["areas"], 2, 0.002, KN_OPTION_SIDE_LEFT, KN_OPTION_END_FLAT, kAny, kAny, kAny))},
  {"areas", 2, 8 * kPi, CALL(KN_Buffer_Points(kAll, s["wells"], s["areas"], 2, 0.002, KN_OPTION_NON_PLANAR, kAny, KN_OPTION_INTEGRATE))},
  {"lines", 1, 120 + 4 * kPi, CALL(KN_Raw_Buffer(kAll, s["road"], s["lines"], 2, kAny, kAny, 0.002))},
  {"areas", 1, 200, CALL(KN_Buffer_Dissolve(kAll, s["fence"], s["areas"]))},
  {"lines", 1, 60, CALL(KN_Copy_Lines(kAll, s["road"], s["lines"]))},
};

// The rail runs along a meridian, where a strip is as much wider as its latitude makes it.
const double kBesideRail = 180 / kPi * (std::asinh(std::tan(65 * kPi / 180)) - std::asinh(std::tan(5 * kPi / 180)));

// Distances are in metres, areas in square degrees. At latitude b a strip one degree to either
// side of the rail is 2 / cos(b) wide; summed from 5 to 65 that is 2 * 81.3 = 162.6, where the
// plane would give 2 * 60 = 120. Entries with -1 are checked only for one feature of a size above
// 0.
const Case kCasesOnTheGlobe[] = {
  {"areas", 1, -1, CALL(KN_Buffer_Areas_Geodesic(kAll, s["field"], s["areas"], kDegree, 100, kRadius, 0, 0, kAny, kAny, kAny, kAny))},
  {"areas", 1, 2 * kBesideRail, CALL(KN_Buffer_Lines_Geodesic(kAll, s["rail"], s["areas"], kDegree, 100, kRadius, 0, 0, kAny, KN_OPTION_END_FLAT, kAny, kAny, kAny))},
  {"areas", 1, 2 * kPi * stretched(15), CALL(KN_Buffer_Points_Geodesic(kAll, s["labels"], s["areas"], kDegree, 100, kRadius, 0, 0, kAny, kAny, kAny))},
  {"lines", 1, -1, CALL(KN_Raw_Buffer_Geodesic(kAll, s["rail"], s["lines"], kDegree, 100, kRadius, 0, 0, kAny, kAny))},
};

// Where the functions below would put what they answer.
struct Places {
  // One set of targets does for the whole table below, because its entries run one after another
  // and are expected to be refused.
  KN_FTYPE kind;
  // The same flag is passed for two outputs in some calls, which is fine as long as nobody reads
  // the answers.
  int32_t flag, *shape = nullptr;
  int64_t id;
  void* iterator;
  KN_Graph* graph;
  KN_Class *cls, **classes;
  KN_Feature feature, *next;
} to;
const KN_ClassName kName{};
KN_ClassName name_to_copy{};

// The other functions that take a graph, a class or a context.
const Case kOthers[] = {
  {nullptr, 0, 0, CALL(KN_Areas_Dissolve_Into_Feature(kAll, s["field"], s["areas"]))},
  {nullptr, 0, 0, CALL(KN_Areas_Clip_With_MBR(s["field"], nullptr, nullptr, nullptr, kAny, kAny, kAny, 1, 1, 1))},
  {nullptr, 0, 0, CALL(KN_Graph_Point_Relate_Area(s["wells"], nullptr, kWithin))},
  {nullptr, 0, 0, CALL(KN_Graph_Integrate(kAll, s.graph))},
  {nullptr, 0, 0, CALL(KN_Graph_Validate(nullptr, s.graph, nullptr, KN_NO_ERROR_LIMIT, nullptr))},
  {nullptr, 0, 0, CALL(KN_Graph_Build_Coverage(kAll, s.graph, "none", kAny))},

  {nullptr, 0, 0, CALL(KN_Graph_Open(s.context, s.host.name, &to.graph))},
  {nullptr, 0, 0, CALL(KN_Graph_Close(s.graph))},
  {nullptr, 0, 0, CALL(KN_Graph_Copy_With_Empty_Class_Array(s.graph, &to.graph))},
  {nullptr, 0, 0, CALL(KN_Graph_Add_ClassName(s.graph, &name_to_copy))},
  {nullptr, 0, 0, CALL(KN_Graph_CloseAllClasses(s.graph))},
  {nullptr, 0, 0, CALL(KN_Graph_CloseAreaClasses(s.graph))},
  {nullptr, 0, 0, CALL(KN_Context_Get_OpenClassArray(s.graph, &to.classes))},
  {nullptr, 0, 0, CALL(KN_Class_Open(s.graph, kName, &to.cls))},
  {nullptr, 0, 0, CALL(KN_Class_Close(s["field"]))},
  {nullptr, 0, 0, CALL(KN_Class_Get_FeatureType(s["field"], &to.kind))},
  {nullptr, 0, 0, CALL(KN_Class_HasZM(s["field"], &to.flag, &to.flag))},
  {nullptr, 0, 0, CALL(KN_Class_Flush(s["field"]))},

  {nullptr, 0, 0, CALL(KN_Area_Get_Feature_Iterator(s.context, nullptr, nullptr, KN_RETRIEVAL_ENVELOPE, &to.iterator))},
  {nullptr, 0, 0, CALL(KN_Table_Get_Feature_Iterator(s.context, nullptr, &to.iterator))},
  {nullptr, 0, 0, CALL(KN_Set_Get_Feature_Iterator(s.context, nullptr, nullptr, &to.iterator))},
  {nullptr, 0, 0, CALL(KN_Area_Delete_Feature_Iterator(s.context, nullptr))},
  {nullptr, 0, 0, CALL(KN_Get_Next_Feature(s.context, nullptr, &to.next))},
  {nullptr, 0, 0, CALL(KN_Feature_Free(s.context, nullptr))},
  {nullptr, 0, 0, CALL(KN_Fid_Get_New(s.context, s["field"], &to.id))},
  {nullptr, 0, 0, CALL(KN_Class_Add_Feature(s["field"], &to.feature))},
  {nullptr, 0, 0, CALL(KN_Class_Update_Feature(s["field"], &to.feature))},
  {nullptr, 0, 0, CALL(KN_Class_Delete_Feature(s["field"], 1))},
  {nullptr, 0, 0, CALL(KN_Class_Transform_Feature(s["field"], true, &to.feature))},
  {nullptr, 0, 0, CALL(KN_Fid_Get_New_PRL(s["field"], &to.id))},
  {nullptr, 0, 0, CALL(KN_Class_HasZM_PRL(s.context, s["field"], &to.flag, &to.flag))},
  {nullptr, 0, 0, CALL(KN_Class_Add_Area_Feature_PRL(s["field"], &to.feature, nullptr))},
  {nullptr, 0, 0, CALL(KN_Class_Add_Line_Feature_PRL(s["road"], &to.feature, nullptr))},
  {nullptr, 0, 0, CALL(KN_Class_Add_Point_Feature_PRL(s["wells"], &to.feature, nullptr, nullptr))},
  {nullptr, 0, 0, CALL(KN_Class_Add_Point_Feature_NoDelay_PRL(s["wells"], &to.feature))},
  {nullptr, 0, 0, CALL(KN_ErrorFid_Get(s.context, s["field"], 1, 1, 1, 2, 1, &to.id, &to.id))},
  {nullptr, 0, 0, CALL(KN_ErrorInfo_Get(s.context, s["field"], 1, 1, &to.flag, &to.flag, &to.id, &to.flag, &to.id, &to.flag))},

  {nullptr, 0, 0, CALL(KN_Context_Close(s.context))},
  {nullptr, 0, 0, CALL(KN_Context_Set_ClusterPointTypePreference(s.context, kAny))},
  {nullptr, 0, 0, CALL(KN_Context_Set_Z_AdjustmentMethod(s.context, KN_ADJUST_DEFAULT))},
  {nullptr, 0, 0, CALL(KN_Get_ParallelProcessingFactor(s.context, &to.flag))},
  {nullptr, 0, 0, CALL(KN_Engine_Register_CB_Interrupt_Call(s.context, nullptr))},
  {nullptr, 0, 0, CALL(KN_Engine_UnRegister_Callbacks(s.context))},
  {nullptr, 0, 0, CALL(KN_Shape_Simplify(s.context, Field(s).shape, nullptr, KN_STYPE_AREAS, kAny, 0, &to.shape, nullptr))},
  {nullptr, 0, 0, CALL(KN_Shape_Free(s.context, &to.shape, nullptr))},
};
// clang-format on

// A graph for one case. That of the globe has a much finer grid.
void open_graph(Session& session, bool on_the_globe) {
  // Classes are closed before their graph, and the graph before its parameters change, so that the
  // open at the end starts with the new ones. The function has to return void because ASSERT_EQ
  // returns from it.
  ASSERT_EQ(KN_Graph_CloseAllClasses(session.graph), KN_OK);
  ASSERT_EQ(KN_Graph_Close(session.graph), KN_OK);
  // Starts from the defaults of a throwaway host; otherwise a session used for several cases would
  // carry the globe's grid into the plane's. The reference makes the changes below land in the
  // session's own host.
  KN_GraphParams& params = session.host.params = MemoryHost(kExtent).params;
  if (on_the_globe) {
    // The origin lies well below any longitude or latitude, so negative degrees fit too.
    params.x_origin = params.y_origin = -400;
    params.xy_scale = 1e9;
    // With 1e5 metres to a degree this is a millimetre, and ten steps of a grid with 1e9 steps to
    // the degree.
    params.xy_tolerance = 1e-8;
  }
  ASSERT_EQ(KN_Graph_Open(session.context, session.host.name, &session.graph), KN_OK);
}

// Meant for a session that has run nothing but this case, as counts and sizes are taken over all
// that is stored.
void check(const Case& c, Session& session) {
  if (!c.cls) {
    // Relations are handed to the host and not stored in a class, so their number is the whole
    // result.
    EXPECT_EQ(session.host.relations.size(), c.count);
    return;
  }
  double size = 0;
  for (const auto& [id, feature] : session.stored(c.cls).features)
    size += size_of(stored_shape(feature));
  EXPECT_EQ(session.stored(c.cls).features.size(), c.count);
  // Also holds where the size is left open, so a feature with an empty shape does not pass.
  EXPECT_GT(size, 0);
  if (c.size >= 0) {
    // One part in a hundred leaves room for circles made of chords: 8 pi, about 25.13, may be off
    // by 0.25. It is too coarse to show a stray sliver, which the count above can.
    EXPECT_NEAR(size, c.size, c.size / 100);
  }
}

// The globe's entries come first, so a session used throughout goes from the fine grid to the
// coarse one. The flag tells the callee which grid to open.
void each_case(const std::function<void(const Case&, bool on_the_globe)>& run) {
  for (const Case& c : kCasesOnTheGlobe) run(c, true);
  for (const Case& c : kCases) run(c, false);
}

using OperationsThreads = ScratchUser;

// Each runs on a fresh context, and on one that has run all before it. Data with and without Z
// take turns, so that a grid that outlasts its operation shows.
TEST_F(OperationsThreads, GiveTheirResultsOnFreshAndUsedContexts) {
  // Lives through all cases; its first scene is replaced before the first of them runs.
  Session used(scene(false), kExtent);
  bool has_z = false;
  each_case([&](const Case& c, bool on_the_globe) {
    SCOPED_TRACE(c.call);
    // Flips before use, so the first case has Z, the second has none, and so on.
    const Data data = scene(has_z = !has_z);
    Session fresh(data, kExtent);
    // Both sessions must begin with the same data, or the comparison at the end would say nothing.
    used.store(data);
    for (Session* session : {&fresh, &used}) {
      open_graph(*session, on_the_globe);
      EXPECT_EQ(c.run(*session), KN_OK);
    }
    check(c, fresh);
    // Only the fresh session is held against the table. The used one has to match it in full, so
    // anything left over from an earlier case shows as a difference.
    EXPECT_EQ(used.contents(), fresh.contents());
  });
}

// Whichever of its arguments is closed: nothing of it is read, as the sanitizer build tells.
TEST_F(OperationsThreads, RefuseWhatIsClosed) {
  // The one status expected throughout this test, whether a class, the tiles, a graph or a context
  // is closed.
  constexpr KN_Status kNotOpen{KN_KIND_ENGINE, KN_STATUS_NOT_IN_LIST};
  const Data data = scene(false);
  // One session serves all cases, as a call that is refused should leave its data alone.
  Session session(data, kExtent);
  const auto check = [&](const Case& c) {
    SCOPED_TRACE(c.call);
    const std::string call = c.call;
    // A failed find gives npos, the largest value, and adding 1 wraps it to 0; a match at position
    // 0 gives 1.
    const auto takes = [&](const std::string& argument) { return call.find(argument) + 1 != 0; };
    // Back to a known state: nothing open but the classes this call names. Clearing the map first
    // drops pointers to classes that were closed in the round before.
    const auto open_all = [&] {
      session.opened.clear();
      EXPECT_EQ(KN_Graph_CloseAllClasses(session.graph), KN_OK);
      for (const auto& [name, cls] : data.classes)
        if (takes("s[\"" + name + "\"]")) session.opened[name] = session[name];
    };
    open_all();
    // Walks a copy, because open_all empties and refills the map inside the loop.
    for (const auto& [name, cls] : std::map(session.opened)) {
      SCOPED_TRACE(name);
      open_all();
      // Closes behind the session's back: the map still holds the pointer, so the call below is
      // given the closed class while its other arguments are open.
      EXPECT_EQ(KN_Class_Close(session.opened[name]), KN_OK);
      EXPECT_EQ(c.run(session), kNotOpen);
    }
    // Opens the last closed class again, so that from here on only the tiles, graph or context can
    // be the reason for a refusal.
    open_all();
    if (takes("s.tiles")) {
      // The tiles need a pointer to a class that was once open; any class would do, and this one
      // is closed again at once.
      EXPECT_EQ(KN_Class_Open(session.graph, session.stored("areas").name, &session.tiles), KN_OK);
      EXPECT_EQ(KN_Class_Close(session.tiles), KN_OK);
      EXPECT_EQ(c.run(session), kNotOpen);
      // Null again, so that later cases do not pass the closed class.
      session.tiles = nullptr;
    }
    // This also matches s.graph_of(...), which is why the closed graph is put in the session's
    // copy as well as in its graph.
    if (takes("s.graph")) {
      KN_Graph* const open = session.graph;
      session.graph = session.copy = session.graph_of({});
      EXPECT_EQ(KN_Graph_Close(session.copy), KN_OK);
      EXPECT_EQ(c.run(session), kNotOpen);
      // The classes opened above belong to this graph, and the next case needs it to close and
      // reopen them.
      session.graph = open;
      session.copy = nullptr;
    }
    if (takes("s.context")) {
      void* const open = session.context;
      // A second context is opened and closed, so the call gets a pointer that was once good while
      // the session's own context stays open for the rest of the test.
      EXPECT_EQ(KN_Context_Open(&session.context), KN_OK);
      EXPECT_EQ(KN_Context_Close(session.context), KN_OK);
      EXPECT_EQ(c.run(session), kNotOpen);
      session.context = open;
    }
  };
  each_case([&](const Case& c, bool) { check(c); });
  // Here only the call and its status matter, so the zeros for count and size in this table are
  // not looked at.
  for (const Case& c : kOthers) check(c);
}

// The host can still close such a class, but has no graph any more that it could hand out.
TEST_F(OperationsThreads, RefuseClassesWhoseGraphIsClosed) {
  Session session(scene(false), kExtent);
  KN_Graph* const graph = session.graph;
  each_case([&](const Case& c, bool) {
    for (const auto& [name, cls] : session.data().classes) {
      // Looks for the name with its brackets and quotes, so "areas" is not found in a function's
      // name. Classes named only in a graph_of list are passed over.
      if (std::string(c.call).find("s[\"" + name + "\"]") == std::string::npos) continue;
      SCOPED_TRACE(name + " in " + c.call);
      // A second graph takes the place of the first for a moment, so that just this one class is
      // opened in it.
      EXPECT_EQ(KN_Graph_Open(session.context, session.host.name, &session.graph), KN_OK);
      session.opened = {{name, session[name]}};
      EXPECT_EQ(KN_Graph_Close(session.graph), KN_OK);
      // The call's other classes are then opened in the first graph, which is still open, and only
      // the one class lacks its graph.
      session.graph = graph;
      // Not the status for a closed class: the class itself was left open, only its graph is gone.
      EXPECT_EQ(c.run(session), (KN_Status{KN_KIND_ENGINE, KN_STATUS_CLASS_NOT_IN_GRAPH}));
      // Without this the next round would be given the old pointer instead of opening the class in
      // its new graph.
      session.opened.clear();
    }
  });
}

// Each thread also starts and stops the engine for itself, again and again.
TEST_F(OperationsThreads, RunSideBySideOnContextsOfTheirOwn) {
  const auto run = [](const Case& c, bool on_the_globe) {
    SCOPED_TRACE(c.call);
    // The session is made and ended within the case, so contexts come and go on one thread while
    // the others are at work.
    Session session(scene(true), kExtent);
    open_graph(session, on_the_globe);
    EXPECT_EQ(c.run(session), KN_OK);
    check(c, session);
  };
  // The destructors join at the end of the test, so it does not finish before its threads do.
  std::jthread hosts[3];
  // Each thread gets its own copy of the lambda and walks both tables in the same order. They
  // share only constant entries; none of these writes to the common targets used by the refusal
  // table.
  for (std::jthread& host : hosts) host = std::jthread(each_case, run);
}

}  // namespace
}  // namespace library
