/*
 * Fills class images with features and reads the resulting tables back record by record. Tables
 * have to be opened for a kind before features of that kind are added; adding then returns the
 * feature's number in the image, and this number also leads to its attributes, rows and
 * identifiers. Record 1 of a geometry table is a header, so shapes start at record 2. Failures are
 * thrown as codes, which thrown_code turns into values to compare, with 0 for no failure.
 */
#include "host/class_image.h"

#include "host/error_features.h"
#include "runtime/poll_interval.h"
#include "runtime/ref_table.h"
#include "tests/host/image_fixture.h"
#include "tests/support/thrown_code.h"

namespace {

using memory_host::Geometry;
using memory_host::Vertex;

// A closed ring of four points, thus three segments, with an extent from 1 to 9.
const memory_host::Shape kTriangle{Geometry::polygon, {{{1, 1}, {1, 9}, {9, 1}, {1, 1}}}};
const KN_FeatureClass kAreas{1, KN_FTYPE_AREA, 1, 1};
const KN_FeatureClass kPoints{1, KN_FTYPE_POINT, 1, 1};

class ClassImageTest : public ImageTest {
 protected:
  // A feature with rows of one number each.
  TestFeature with_rows(int64_t id, int32_t count) {
    // The feature points into rows_, which the next call fills anew, so only the latest feature
    // may be used. The array has ten places and needs one for the closing null, which limits count
    // to 9. All entries share one row.
    TestFeature feature(kTriangle);
    feature.id = id;
    for (int32_t i = 0; i <= count; ++i) rows_[i] = i < count ? &row_ : nullptr;
    feature.rows = rows_;
    return feature;
  }

 private:
  KN_Attribute attribute_{nullptr, KN_ATTRIBUTE_INT32, 0, {}};
  KN_Attribute* attributes_[2] = {&attribute_, nullptr};
  KN_AttributeRow row_{1, attributes_};
  KN_AttributeRow* rows_[10] = {};
};

TEST_F(ClassImageTest, NamesTablesByTheCachesCounter) {
  KN_ClassImage_Open_Tables(image, graph, KN_FTYPE_AREA);
  // Opening a kind a second time changes nothing and takes no number, or the rows below would not
  // be cache3.
  KN_ClassImage_Open_Tables(image, graph, KN_FTYPE_AREA);
  KN_ClassImage_Open_Attribute_Channel(image, false);
  KN_ClassImage_Open_Tables(image, graph, KN_FTYPE_POINT_ERROR);
  EXPECT_EQ(image.kind(KN_FTYPE_AREA).geometry.name, "cache1.reg");
  EXPECT_EQ(image.kind(KN_FTYPE_AREA).attributes.name, "cache2.pat");
  EXPECT_EQ(image.rows.name, "cache3.att");
  EXPECT_EQ(image.kind(KN_FTYPE_POINT_ERROR).geometry.name, "cache4.pnterror");
  EXPECT_EQ(thrown_code([&] { KN_ClassImage_Open_Tables(image, graph, 13); }),
            KN_STATUS_FEATURE_KIND);
}

TEST_F(ClassImageTest, HeadersStateTheExtentOfTheShapes) {
  KN_ClassImage_Open_Tables(image, graph, KN_FTYPE_AREA);
  KN_ClassImage_Open_Tables(image, graph, KN_FTYPE_POINT);
  image.headers_extent = true;
  KN_ClassImage_Add_Feature(image, kAreas, TestFeature(kTriangle));
  const auto xmax = [&](int32_t kind) {
    // Words 4 and 5 of the header, counted from 0, hold xmax.
    return load<double>(record(image.kind(kind).geometry, 1).data() + 4);
  };
  // The extent is read after this call, once the shapes are known.
  KN_ClassImage_Finish_Tables(image);
  EXPECT_EQ(xmax(KN_FTYPE_AREA), 9);
  // No point was added, so there is no shape to take an extent from and the header falls back to
  // 100.
  EXPECT_EQ(xmax(KN_FTYPE_POINT), 100);
}

TEST_F(ClassImageTest, KeepsAttributesAsAsked) {
  KN_ClassImage_Open_Tables(image, graph, KN_FTYPE_AREA);
  KN_ClassImage_Open_Attribute_Channel(image, true);
  const KN_ImageTable& packed = image.kind(KN_FTYPE_AREA).attributes;
  image.counts_segments = true;

  EXPECT_EQ(KN_ClassImage_Add_Feature(image, kAreas, with_rows(10, 3)), 1);
  // By default just the first of the three rows is kept: 6 words for the record, 8 for its
  // attribute and 1 for the number. The name is null and takes no room.
  EXPECT_EQ(record(packed, 1).size(), 6u + 8 + 1);
  EXPECT_EQ(KN_ClassImage_Add_Feature(image, kAreas, TestFeature(kTriangle)), 2);
  EXPECT_EQ(record(packed, 2).size(), 6u);  // without rows
  EXPECT_EQ(image.rows.records, 0);

  const KN_AddOptions all_rows{.attributes = KN_KeptAttributes::all_rows, .mode = 2};
  EXPECT_EQ(KN_ClassImage_Add_Feature(image, kAreas, with_rows(11, 2), all_rows), 3);
  EXPECT_EQ(KN_ClassImage_Add_Feature(image, kAreas, with_rows(12, 3), all_rows), 4);
  // Features 3 and 4 brought 2 and 3 rows. Those of feature 4 thus start at row record 3 and
  // number 3, and the table ends at 5.
  EXPECT_EQ(SkipList_Find_Id(image.rows_of, 4)->a, 3);
  EXPECT_EQ(SkipList_Find_Id(image.rows_of, 4)->b, 3);
  EXPECT_EQ(image.rows.records, 5);
  // Feature 4 has its shape in record 5, because the header comes first.
  EXPECT_EQ(KN_IdMap_Find_Record(image.kind(KN_FTYPE_AREA).ids, 4)->first_record, 5);
  EXPECT_EQ(KN_IdMap_Find_Record(image.kind(KN_FTYPE_AREA).ids, 4)->mode, 2);

  const KN_AddOptions geometry{.attributes = KN_KeptAttributes::none};
  EXPECT_EQ(KN_ClassImage_Add_Feature(image, kAreas, with_rows(13, 1), geometry), 5);
  // The record is written even though it is empty, so attribute records stay in step with feature
  // numbers.
  EXPECT_TRUE(record(packed, 5).empty());
  // Five triangles of three segments, however their attributes were kept.
  EXPECT_EQ(image.segments, 5 * 3);
}

TEST_F(ClassImageTest, TagsRowsWithTheirLabels) {
  KN_ClassImage_Open_Attribute_Channel(image, false);
  KN_IdMap points;
  // The points get the numbers 1, 2 and 3 in this order, and the labels below refer to them by
  // number.
  for (const int64_t id : {70, 80, 90}) KN_IdMap_Add(points, {.class_number = 1, .id = id});
  KN_RefTable labels;
  for (const KN_RefRecord& label :
       std::initializer_list<KN_RefRecord>{{4, 1, 2}, {5, 1, 1}, {5, 1, 3}, {6, 1, 9}})
    labels.insert(label);

  // Writes three rows for a polygon and returns the tag at the start of each, an identifier of 64
  // bits.
  const auto tags = [&](int32_t polygon, KN_RefTable* table) {
    const KN_AttributeRows rows =
        KN_ClassImage_Write_Tagged_Attribute_Rows(image, with_rows(10, 3), polygon, points, table);
    std::vector<int64_t> found;
    for (int64_t i = 0; i < rows.count; ++i)
      found.push_back(load<int64_t>(record(image.rows, rows.first + i).data()));
    return found;
  };
  // Polygon 5 is labelled by points 1 and 3, which are 70 and 90. The third row has no label left
  // and gets 0.
  EXPECT_EQ(tags(5, &labels), (std::vector<int64_t>{70, 90, 0}));
  EXPECT_EQ(tags(5, nullptr), (std::vector<int64_t>{0, 0, 0}));
  // The label of polygon 6 names point 9, but there are only three.
  EXPECT_EQ(thrown_code([&] { tags(6, &labels); }), KN_STATUS_NO_SUCH_FEATURE);
}

TEST_F(ClassImageTest, RemembersAreasInOneHeight) {
  KN_ClassImage_Open_Tables(image, graph, KN_FTYPE_AREA);
  TestFeature flat({Geometry::polygon, {{{1, 1, 7}, {1, 9, 7}, {9, 1, 7}, {1, 1, 7}}}, true});
  KN_ClassImage_Add_Feature(image, kAreas, flat);
  // One vertex at 8 instead of 7 is enough for no height to be remembered.
  TestFeature steep({Geometry::polygon, {{{1, 1, 7}, {1, 9, 8}, {9, 1, 7}, {1, 1, 7}}}, true});
  steep.id = 2;
  KN_ClassImage_Add_Feature(image, kAreas, steep);
  double z = 0, unused = 0;
  EXPECT_TRUE(KN_IdPointMap_Find(image.values, 1, z, unused));
  EXPECT_EQ(z, 7);
  EXPECT_FALSE(KN_IdPointMap_Find(image.values, 2, z, unused));
}

TEST_F(ClassImageTest, NotesThePointTypeOfListedClassesOnly) {
  KN_ClassName name{};
  KN_ClassName* classes[] = {&name, nullptr};
  graph.classes = classes;
  KN_ClassImage_Open_Tables(image, graph, KN_FTYPE_POINT);
  KN_ClassImage_Add_Feature(image, kPoints, TestFeature({Geometry::multipoint, {{{1, 1}}}}));
  // Shapefile type 8 is a multipoint and 1 a point.
  EXPECT_EQ(name.shape_type, 8);
  const TestFeature point({Geometry::point, {{{1, 1}}}});
  // Class numbers count from 1 and the list has one entry: 0 lies before it, 2 meets the closing
  // null and 3 lies beyond. None of them may touch the name.
  for (const int32_t beyond : {0, 2, 3})
    KN_ClassImage_Add_Feature(image, {beyond, KN_FTYPE_POINT, 1, 1}, point);
  EXPECT_EQ(name.shape_type, 8);
  KN_ClassImage_Add_Feature(image, kPoints, point);
  EXPECT_EQ(name.shape_type, 1);
}

TEST_F(ClassImageTest, WritesToTheCacheInWhichItWasOpened) {
  KN_ChannelCache_Create(context, 2);
  KN_ChannelCache_Select(context, 1);
  // Slots are numbered from 1 but stored from 0, so this is slot 2, while slot 1 stays selected.
  KN_ClassImage_Open_Tables(image, graph, KN_FTYPE_POINT, *context.channels.slots[1]);
  KN_ClassImage_Add_Feature(image, kPoints, TestFeature({Geometry::point, {{{1, 1}}}}));
  EXPECT_EQ(image.kind(KN_FTYPE_POINT).geometry.cache, context.channels.slots[1]);
  EXPECT_EQ(record(image.kind(KN_FTYPE_POINT).geometry, 2).size(), 14u);
  // Adding the feature must leave the caller's choice of cache as it was.
  EXPECT_EQ(context.channels.current, context.channels.slots[0]);
  KN_ChannelCache_Destroy(context, 2);
}

TEST_F(ClassImageTest, AsksTheHostWhetherToGoOn) {
  KN_ClassImage_Open_Tables(image, graph, KN_FTYPE_AREA);
  context.callbacks.Interrupt_Call = [](void*) { return KN_Status{5, 77}; };
  const TestFeature feature(kTriangle);
  // With a poll just noted, the first feature goes in without the host being asked.
  KN_LastPoll = clock_milliseconds();
  EXPECT_EQ(KN_ClassImage_Add_Feature(image, kAreas, feature), 1);
  // Makes the next poll overdue. The host's answer then stops the call and its code 77 is thrown.
  KN_LastPoll -= 2 * KN_PollInterval;
  EXPECT_EQ(thrown_code([&] { KN_ClassImage_Add_Feature(image, kAreas, feature); }), 77);
  // The poll restarted the interval, so the host is not asked again. The feature is known by now
  // and keeps number 1.
  EXPECT_EQ(KN_ClassImage_Add_Feature(image, kAreas, feature), 1);
  TestFeature without_shape(kTriangle);
  without_shape.shape = nullptr;
  EXPECT_EQ(thrown_code([&] { KN_ClassImage_Add_Feature(image, kAreas, without_shape); }),
            KN_STATUS_NO_SHAPE);
}

TEST_F(ClassImageTest, WidensTilesOnTheirInnerSides) {
  KN_ClassImage_Open_Tables(image, graph, KN_FTYPE_AREA);
  const KN_Mbr tile{0, 0, 40, 40};
  // The first of two tiles each way: left and bottom are outer sides and stay, right and top move
  // out by 2.
  const KN_Mbr corner = KN_ClassImage_Expand_Tile_Mbr(image, tile, 2, 1, 1, 4);
  EXPECT_EQ(corner.xmin, 0);
  EXPECT_EQ(corner.ymin, 0);
  EXPECT_EQ(corner.xmax, 42);
  EXPECT_EQ(corner.ymax, 42);
  // The middle tile of three has inner sides all round. Even a width of 1000 moves a side by no
  // more than 10 here.
  EXPECT_EQ(KN_ClassImage_Expand_Tile_Mbr(image, tile, 3, 2, 2, 1000).xmin, -10);
  // A single tile has no inner side.
  EXPECT_EQ(KN_ClassImage_Expand_Tile_Mbr(image, tile, 1, 1, 1, 4).xmax, 40);
}

TEST_F(ClassImageTest, NumbersExistingErrors) {
  // Errors 1 and 2 stand for the same, as do all identifiers beyond 32 bits.
  context.callbacks.ErrorInfo_Get = [](KN_Class*, int64_t fid, int64_t, int32_t* rule,
                                       int32_t* class1, int64_t* id1, int32_t* class2, int64_t* id2,
                                       int32_t* flag) {
    *rule = fid == 100 ? 0 : 9;
    *class1 = 3;
    *class2 = 5;
    *id1 = fid <= 2 ? 1 : fid;
    *id2 = *flag = 4;
    return KN_OK;
  };
  KN_ClassImage_Open_Tables(image, graph, KN_FTYPE_LINE_ERROR);
  // Creates the error maps that the next lines fill, so it has to come before them.
  KN_ClassImage_Init_Error_Maps(image);
  KN_Class error_class{&graph, {}, nullptr};
  image.errors->kinds[1].cls = &error_class;
  const KN_FeatureClass errors{7, KN_FTYPE_LINE_ERROR, 1, 1};
  TestFeature error({Geometry::polyline, {{{0, 0}, {1, 1}}}});
  const auto add = [&](int64_t id) {
    error.id = error.second_id = id;
    return KN_ClassImage_Add_Feature(image, errors, error);
  };
  EXPECT_EQ(add(1), 1);
  EXPECT_EQ(add(2), 1);
  EXPECT_EQ(add(4294967301), 2);
  const std::vector<KN_LoadedError>& loaded = image.errors->kinds[1].loaded;
  // This is 2^32 + 5; cut to 32 bits it would read 5.
  EXPECT_EQ(loaded.back().second_id, 4294967301);
  EXPECT_EQ(loaded.back().records_before, 3);
  EXPECT_EQ(thrown_code([&] { add(100); }), KN_STATUS_ERROR_RULE);

  // Rule 9 now expects classes 5 and 3, while the callback reports 3 and 5. Until here no rule was
  // known and the order was not checked.
  image.errors->rules[9] = {1, 5, 3};
  EXPECT_EQ(thrown_code([&] { add(6); }), KN_STATUS_ERROR_CLASSES_REVERSED);
  context.callbacks.ErrorInfo_Get = nullptr;
  EXPECT_EQ(thrown_code([&] { add(7); }), KN_STATUS_NO_ERROR_INFO);
}

TEST(ErrorFeatures, FitTheirRule) {
  KN_ErrorImage errors;
  // No rules are loaded yet, and the pair passes.
  EXPECT_EQ(thrown_code([&] { KN_ClassImage_Check_Error_Pair(errors, {1, 2, 9, 2, 1}); }), 0);
  // Rule 1 expects classes 3 and 5. Rule 2 differs in its first number and accepts other classes,
  // as the case with 8 and 9 shows. Rule 3 leaves its first class open.
  errors.rules = {{1, {4, 3, 5}}, {2, {16, 3, 5}}, {3, {4, 0, 5}}};
  struct Case {
    int32_t rule, class1, class2, expected;
  };
  // Class 0 stands for an absent partner. One may be absent if the other fits its place, as in 3
  // and 0; with 0 and 3 the class is in the wrong place and counts as reversed. Both may be absent
  // just where the rule itself has a 0, as rule 3 does.
  for (const Case& c : {Case{1, 3, 5, 0},
                        {1, 3, 0, 0},
                        {1, 0, 5, 0},
                        {1, 5, 3, KN_STATUS_ERROR_CLASSES_REVERSED},
                        {1, 0, 3, KN_STATUS_ERROR_CLASSES_REVERSED},
                        {1, 4, 5, KN_STATUS_ERROR_CLASSES},
                        {1, 0, 0, KN_STATUS_ERROR_CLASSES},
                        {2, 8, 9, 0},
                        {3, 0, 0, 0},
                        {8, 3, 5, KN_STATUS_NO_SUCH_RULE}}) {
    EXPECT_EQ(
        thrown_code([&] { KN_ClassImage_Check_Rule_Classes(errors, c.rule, c.class1, c.class2); }),
        c.expected)
        << c.rule << ' ' << c.class1 << ' ' << c.class2;
  }
  EXPECT_EQ(thrown_code([&] {
              KN_ClassImage_Check_Error_Pair(errors, {1, 3, 9, 3, 1});
            }),
            KN_STATUS_ERROR_PAIR);
}

}  // namespace
