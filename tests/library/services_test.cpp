// The exported functions that are no operations on classes.

#include "tests/library/session.h"

namespace library {
namespace {

// Calls the engine's functions for settings, callbacks, features, tolerances and single shapes,
// and checks that what goes in comes back out or is refused with the right code. The tests share a
// fixture that opens a new session on a tiny scene for each of them, so one may close its graph or
// change its classes without harm to the next. Expected values come from the scene, from plain
// geometry, or from a second function that should undo the first.
constexpr KN_Status refused(KN_STATUS code) {
  return {KN_KIND_ENGINE, code};
}

// The session is a member, so it is built anew for each test and goes away with it.
class Services : public ScratchUser {
 protected:
  static constexpr KN_Mbr kExtent{0, 0, 100, 100};

  static Data scene() {
    Data data;
    // Feature 1, the one the iterators below should find and the deletion should remove.
    add(data.add_class("areas", KN_CLASS_AREAS), Geometry::polygon, ring_of({10, 10, 20, 20}));
    data.add_class("lines", KN_CLASS_LINES);
    // The only class with Z, so that the queries for Z have a yes to give.
    data.add_class("points", KN_CLASS_POINTS, true);
    data.add_class("errors", KN_CLASS_POINT_ERRORS);
    return data;
  }

  Session s{scene(), kExtent};
};

TEST_F(Services, SettingsAreKeptOrRefused) {
  void* context = nullptr;
  ASSERT_EQ(KN_Context_Open(&context), KN_OK);
  KN_ContextParams params{};
  params.xy_tolerance = 0.5;
  KN_Context_Set_Params(context, &params);
  KN_Context_Set_ContextMbr(context, &kExtent);
  // The struct is emptied before its address is passed, so the values checked next can only come
  // from the context and not from what was set above.
  KN_Context_Get_Params(context, &(params = {}));
  // The extent was set by a call of its own after the parameters, and both must show in one
  // answer.
  EXPECT_EQ(std::pair(params.xy_tolerance, params.extent.xmax), std::pair(0.5, 100.0));

  int32_t factor = 0;
  EXPECT_EQ(KN_Set_ParallelProcessingFactor(context, 100), KN_OK);
  EXPECT_EQ(KN_Get_ParallelProcessingFactor(context, &factor), KN_OK);
  EXPECT_EQ(factor, 100);
  // The three setters share a signature and are held to the same rule: the maximum is taken, the
  // minimum refused.
  for (const auto set : {KN_Context_Set_Z_AdjustmentMethod, KN_Context_Set_M_AdjustmentMethod,
                         KN_Context_Set_PID_AdjustmentMethod}) {
    EXPECT_EQ(set(context, KN_ADJUST_MAXIMUM), KN_OK);
    EXPECT_FALSE(set(context, KN_ADJUST_MINIMUM).ok());
  }

  KN_Context_Set_Precision(context, KN_OPTION_PRECISION_FULL);
  KN_Context_Set_FastFunctionStartup(context);
  KN_Context_Set_ForceValidateRegionUpdate(context, true);
  // Nothing has run on this context yet, so there is no geometry to have a status.
  EXPECT_EQ(KN_Context_Get_GeometryStatus(context), KN_GEOMETRY_UNKNOWN);
  EXPECT_EQ(KN_Context_Set_ClusterPointTypePreference(context, KN_OPTION_POINT_PREFERENCE_2),
            KN_OK);
  EXPECT_EQ(KN_Context_Set_OverlayAllocSize(context, 1), KN_OK);
  EXPECT_EQ(KN_Context_Set_OverlayPhysicalAllocSize(context, 1), KN_OK);
  EXPECT_EQ(KN_Initialize_Coordinate_Adaptation(s.graph), KN_OK);
  // Holds if the coordinates come back unchanged: 3 + 4 = 7.
  EXPECT_EQ(KN_X_Adapt(3) + KN_Y_Adapt(4), 7);
  EXPECT_EQ(KN_Context_Close(context), KN_OK);

  FILE* log = nullptr;
  EXPECT_EQ(KN_LogFile_Open(true, &log), KN_OK);
  EXPECT_NE(log, nullptr);
  KN_LogFile_Close();
}

TEST_F(Services, EveryCallbackCanBeTakenBack) {
// Expanded once for each callback in the host's list, for the plain form and the _Ex form; further
// columns of the list fall into the unused dots. With the callbacks gone, closing the graph is
// expected to return code 1.
#define TAKE_BACK(name, ...)                                          \
  EXPECT_EQ(KN_Engine_Register_CB_##name(s.context, nullptr), KN_OK); \
  EXPECT_EQ(KN_Engine_Register_CB_##name##_Ex(s.context, nullptr), KN_OK);
  KN_HOST_CALLBACKS(TAKE_BACK)
#undef TAKE_BACK
  EXPECT_EQ(KN_Graph_Close(s.graph).code, 1);
  // Has to succeed even though the callbacks were already set to null one by one.
  EXPECT_EQ(KN_Engine_UnRegister_Callbacks(s.context), KN_OK);
}

TEST_F(Services, ClassesAreClosedByKind) {
  // The order matters: the loop below closes kinds from the last opened to the first.
  for (const char* name : {"areas", "lines", "points"}) s[name];
  for (const auto& [close, kind] : {std::pair{&KN_Graph_ClosePointClasses, KN_FTYPE_POINT},
                                    {&KN_Graph_CloseLineClasses, KN_FTYPE_LINE},
                                    {&KN_Graph_CloseAreaClasses, KN_FTYPE_AREA}}) {
    // The array ends with a null, and the walk stops at the entry before it. It needs at least one
    // open class, which holds because a pass closes its kind only after looking.
    KN_Class** open = nullptr;
    ASSERT_EQ(KN_Context_Get_OpenClassArray(s.graph, &open), KN_OK);
    while (open[1]) ++open;
    KN_FTYPE last{};
    EXPECT_EQ(KN_Class_Get_FeatureType(*open, &last), KN_OK);
    // Also shows that the pass before did its work: had the points stayed open, the last class
    // would not be a line.
    EXPECT_EQ(last, kind);
    EXPECT_EQ(close(s.graph), KN_OK);
  }
  EXPECT_EQ(KN_Class_Close(s["areas"]), KN_OK);
}

TEST_F(Services, FeaturesPassThroughToTheHost) {
  KN_Class* cls = s["areas"];
  int64_t id = 1;
  // A list of pointers to ids, ended by null; id has to stay 1 until the iterator has been read.
  int64_t* selection[] = {&id, nullptr};
  void *in_table = nullptr, *in_set = nullptr, *in_area = nullptr;
  // Covers the whole extent, so the search by area must find the feature at 10..20.
  std::vector<int32_t> area = write_shape({Geometry::polygon, {ring_of(kExtent)}});
  ASSERT_EQ(KN_Table_Get_Feature_Iterator(s.context, cls->handle, &in_table), KN_OK);
  ASSERT_EQ(KN_Set_Get_Feature_Iterator(s.context, selection, cls->handle, &in_set), KN_OK);
  ASSERT_EQ(KN_Area_Get_Feature_Iterator(s.context, area.data(), cls->handle, KN_RETRIEVAL_ENVELOPE,
                                         &in_area),
            KN_OK);
  // Table, set and area should each lead to feature 1, and the same function deletes all three
  // kinds of iterator. The feature is freed before the iterator it came from.
  for (void* iterator : {in_table, in_set, in_area}) {
    KN_Feature* feature = nullptr;
    ASSERT_EQ(KN_Get_Next_Feature(s.context, iterator, &feature), KN_OK);
    EXPECT_EQ(feature->id, 1);
    EXPECT_EQ(KN_Feature_Free(s.context, feature), KN_OK);
    EXPECT_EQ(KN_Area_Delete_Feature_Iterator(s.context, iterator), KN_OK);
  }

  KN_Feature feature;
  // Only points at the vector, which must outlive the calls below.
  feature.shape = area.data();
  EXPECT_EQ(KN_Fid_Get_New(s.context, cls, &feature.id), KN_OK);
  EXPECT_EQ(KN_Class_Transform_Feature(cls, false, &feature), KN_OK);
  EXPECT_EQ(KN_Class_Add_Feature(cls, &feature), KN_OK);
  EXPECT_EQ(KN_Class_Update_Feature(cls, &feature), KN_OK);
  EXPECT_EQ(KN_Class_Delete_Feature(cls, second_id_of(1)), KN_OK);
  EXPECT_EQ(KN_Class_Flush(cls), KN_OK);
  // The lowest id left is 2: feature 1 is gone, and the new one was given the next number.
  EXPECT_EQ(s.stored("areas").features.begin()->first, 2);
  KN_ProcessStats* stats = nullptr;
  KN_Context_Get_Process_Stats(s.context, &stats);
  // One each; reading and transforming features do not count.
  EXPECT_EQ(std::tuple(stats->features_added, stats->features_updated, stats->features_deleted),
            std::tuple(1, 1, 1));

  int64_t second_id = 0, id1 = 0, id2 = 0;
  int32_t rule = 0, class1 = 0, class2 = 0, flag = 0;
  // Five different numbers go in, so that two of them swapped on the way would show.
  EXPECT_EQ(KN_ErrorFid_Get(s.context, s["errors"], 1, 2, 3, 4, 5, &id, &second_id), KN_OK);
  EXPECT_EQ(KN_ErrorInfo_Get(s.context, s["errors"], id, second_id, &rule, &class1, &id1, &class2,
                             &id2, &flag),
            KN_OK);
  // The rule went in last and comes out first, hence 5 before 1, 2, 3, 4.
  EXPECT_EQ((ErrorInfo{rule, class1, id1, class2, id2}), (ErrorInfo{5, 1, 2, 3, 4}));
}

// A host has neither a store of points nor class images to pass.
TEST_F(Services, TracksAddUnderRunningNumbers) {
  KN_Class* cls = s["points"];
  // has_m starts at 1, so the check below sees that it was really set to 0.
  int32_t has_z = 0, has_m = 1, track_has_z = 0;
  EXPECT_EQ(KN_Class_HasZM(cls, &has_z, &has_m), KN_OK);
  EXPECT_EQ(KN_Class_HasZM_PRL(s.context, cls, &track_has_z, &has_m), KN_OK);
  EXPECT_TRUE(has_z && track_has_z && !has_m);

  std::vector<int32_t> shape = write_shape({Geometry::point, {{{1, 2}}}});
  KN_Feature feature;
  feature.shape = shape.data();
  // The functions for areas and lines take a point here too; what counts is that each adds one
  // feature.
  EXPECT_EQ(KN_Class_Add_Area_Feature_PRL(cls, &feature, nullptr), KN_OK);
  EXPECT_EQ(KN_Class_Add_Line_Feature_PRL(cls, &feature, nullptr), KN_OK);
  EXPECT_EQ(KN_Class_Add_Point_Feature_NoDelay_PRL(cls, &feature), KN_OK);
  EXPECT_EQ(s.stored("points").features.size(), 3u);
  EXPECT_EQ(KN_Fid_Get_New_PRL(cls, &feature.id), KN_OK);
  // The three additions used 1 to 3.
  EXPECT_EQ(feature.id, 4);

  // The two nulls stand where the store of points would be passed, and the call must refuse
  // instead of adding.
  EXPECT_EQ(KN_Class_Add_Point_Feature_PRL(cls, &feature, nullptr, nullptr),
            refused(KN_STATUS_NULL_ITEM));
  EXPECT_EQ(KN_Areas_Clip_With_MBR(s["areas"], nullptr, nullptr, nullptr, KN_OPTION_CLIP,
                                   KN_OPTION_DEFAULT, KN_OPTION_GAPS_KEEP, 1, 1, 1),
            refused(KN_STATUS_NULL_CLASS_IMAGE));
}

TEST_F(Services, TolerancesFitTheGridOfAnExtent) {
  constexpr KN_OPTION kPrecision = KN_OPTION_PRECISION_DOUBLE;
  // The array takes the five outputs that are not looked at.
  double xy_scale = 0, z_scale = 0, other[5];
  ASSERT_EQ(
      KN_GetFenwoldConvParamsFromExtents(kPrecision, &kExtent, 0, 10, 0, 0, &xy_scale, other,
                                         other + 1, &z_scale, other + 2, other + 3, other + 4),
      KN_OK);
  double least = 0, most = 0, at_scale = 0, of_z = 0;
  EXPECT_EQ(KN_Mbr_Get_Minimum_Tolerance(&kExtent, kPrecision, &least), KN_OK);
  EXPECT_EQ(KN_Mbr_Get_Maximum_Tolerance(&kExtent, kPrecision, &most), KN_OK);
  EXPECT_EQ(KN_Get_Minimum_XYTolerance(xy_scale, &at_scale), KN_OK);
  EXPECT_EQ(KN_Get_Minimum_ZTolerance(z_scale, &of_z), KN_OK);
  EXPECT_NEAR(most / least, 100'000, 1);
  // The smallest tolerance times the scale is its length in grid steps, which should be between
  // one and three; the same goes for Z below.
  EXPECT_NEAR(at_scale * xy_scale, 2, 1);
  EXPECT_NEAR(of_z * z_scale, 2, 1);

  int32_t points = 0;
  // The two functions should undo each other. By geometry, a circle of radius 5 in 72 pieces has a
  // chord height of 5 * (1 - cos 2.5°), about 0.0048, and that height should lead back to 72.
  EXPECT_EQ(KN_Buffer_Get_NumCirclePoints(5, KN_Buffer_Get_ChordHeight(5, 72), &points), KN_OK);
  EXPECT_EQ(points, 72);
}

TEST_F(Services, ABowTieIsJudgedAndMended) {
  KN_ContextParams params{};
  params.extent = kExtent;
  params.xy_scale = 10'000;
  // Ten steps of the grid set above, and far smaller than the shape.
  params.xy_tolerance = 0.001;
  KN_Context_Set_Params(s.context, &params);
  // The sides from (1, 3) to (5, 1) and from (5, 3) to (1, 1) cross at (3, 2). That makes two
  // triangles with base 2 and height 2, so a mended shape has an area of 2 + 2 = 4.
  const auto tie = write_shape({Geometry::polygon, {{{1, 1}, {1, 3}, {5, 1}, {5, 3}, {1, 1}}}});

  KN_SVALID_STATUS verdict{}, second_verdict{};
  int32_t* mended[3] = {};
  EXPECT_EQ(KN_Shape_Validate(s.context, tie.data(), KN_STYPE_AREAS, 0, &verdict), KN_OK);
  // Fills the first of the three places in mended; the loop below fills the other two.
  ASSERT_EQ(KN_Shape_Validate_And_Simplify(s.context, tie.data(), nullptr, 0, &second_verdict,
                                           KN_STYPE_AREAS, mended, nullptr),
            KN_OK);
  EXPECT_TRUE(verdict == KN_SVALID_CUT_OR_MERGED && second_verdict == verdict);
  // out moves on before it is used, so it starts at the place already filled and ends at the last.
  for (int32_t** out = mended; const auto mend : {KN_Shape_Simplify, KN_Shape_ColorMap_Simplify})
    ASSERT_EQ(
        mend(s.context, tie.data(), nullptr, KN_STYPE_AREAS, KN_OPTION_DEFAULT, 0, ++out, nullptr),
        KN_OK);
  // Taken by reference, because freeing is given the address of the pointer itself.
  for (int32_t*& shape : mended) {
    EXPECT_NEAR(shape_area(read_shape(shape)), 4, 1e-6);
    EXPECT_EQ(KN_Shape_Free(s.context, &shape, nullptr), KN_OK);
  }

  int32_t* box = nullptr;
  bool differ = false;
  // The rectangle has the same bounds as the bow tie but twice its area, so the comparison has to
  // look beyond the extent.
  ASSERT_EQ(KN_Shape_Generate_Rectangle({1, 1, 5, 3}, &box), KN_OK);
  EXPECT_EQ(KN_Shape_Geometry_Compare(box, tie.data(), &differ), KN_OK);
  EXPECT_TRUE(differ);
  // The rectangle was made without a context and is released with free, unlike the mended shapes
  // above.
  std::free(box);
}

}  // namespace
}  // namespace library
