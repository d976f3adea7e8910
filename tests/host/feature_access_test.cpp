/*
 * Moves features and relations between an in-memory host and the engine. The feature tests run
 * once with plain and once with extended callbacks, on a class of three points whose identifiers
 * are 1 to 3: they iterate, copy, update, delete and load features into a class image. The
 * relation tests send one batch of tuples either to the host or, once a collector is attached to
 * the context, into channels.
 */
#include "glenvor/host_data.h"
#include "host/add_feature.h"
#include "host/relation_output.h"
#include "runtime/channels.h"
#include "tests/support/host_session.h"

namespace {

using namespace memory_host;

constexpr KN_Status engine(int32_t code) {
  return {2, code};
}

class FeatureAccess : public HostSession, public testing::WithParamInterface<memory_host::Forms> {
 protected:
  void SetUp() override {
    HostSession::SetUp();
    points = &host.add_class("points", 5, true);
    // The points lie at (10, 10), (20, 20) and (30, 30), all with z = 5.
    for (double x : {10, 20, 30}) points->add({Geometry::point, {{{x, x, 5}}}, true});
    open_graph(GetParam());
    cls = open_class(*points);
  }

  // Reads an iterator to its end.
  std::vector<int64_t> read(void* iterator) {
    // Success with a null feature marks the end. Each feature received has to be handed back with
    // KN_Feature_Free.
    std::vector<int64_t> ids;
    for (;;) {
      KN_Feature* feature = nullptr;
      EXPECT_EQ(KN_Get_Next_Feature(context, iterator, &feature), KN_OK);
      if (!feature) return ids;
      ids.push_back(feature->id);
      EXPECT_EQ(KN_Feature_Free(context, feature), KN_OK);
    }
  }

  memory_host::Class* points = nullptr;
  KN_Class* cls = nullptr;
};

using Ids = std::vector<int64_t>;

TEST_P(FeatureAccess, Iterators) {
  int32_t* rectangle = nullptr;
  // The rectangle starts at x = 20, so point 2 lies on its edge and must still be found.
  ASSERT_EQ(KN_Shape_Generate_Rectangle({20, 0, 50, 50}, &rectangle), KN_OK);
  void* iterator = nullptr;
  EXPECT_EQ(KN_Area_Get_Feature_Iterator(context, rectangle, cls->handle, KN_RETRIEVAL_ENVELOPE,
                                         &iterator),
            KN_OK);
  // The caller owns the rectangle. It is freed before the first read, so the iterator must not
  // depend on it.
  std::free(rectangle);
  EXPECT_EQ(read(iterator), (Ids{2, 3}));

  EXPECT_EQ(KN_Table_Get_Feature_Iterator(context, cls->handle, &iterator), KN_OK);
  EXPECT_EQ(read(iterator), (Ids{1, 2, 3}));

  int64_t selected[] = {3, 1, 77};
  // The selection is a null-terminated list of pointers. Identifier 77 does not exist and is
  // passed over, and the result follows the class and not the selection.
  int64_t* selection[] = {&selected[0], &selected[1], &selected[2], nullptr};
  EXPECT_EQ(KN_Set_Get_Feature_Iterator(context, selection, cls->handle, &iterator), KN_OK);
  EXPECT_EQ(read(iterator), (Ids{1, 3}));

  // An iterator that is given up before its end has to be deleted; those read to the end above are
  // not.
  EXPECT_EQ(KN_Table_Get_Feature_Iterator(context, cls->handle, &iterator), KN_OK);
  EXPECT_EQ(KN_Area_Delete_Feature_Iterator(context, iterator), KN_OK);
}

// Whatever travels out must come back the same, and changes are counted only when they succeed.
TEST_P(FeatureAccess, ChangesAreCountedAndCopied) {
  // One attribute of each kind, with a zero byte inside the blob that would cut it short if it
  // were treated as text.
  const std::vector<Row> rows{{{"count", int32_t{7}},
                               {"name", std::string("north")},
                               {"area", 2.5},
                               {"image", std::vector<uint8_t>{1, 0, 2}},
                               {"key", int64_t{1} << 40}}};
  // Given to the host directly, so it does not count as added by the engine.
  points->add({Geometry::point, {{{1, 2, 3}}}, true}, rows);

  void* iterator = nullptr;
  ASSERT_EQ(KN_Table_Get_Feature_Iterator(context, cls->handle, &iterator), KN_OK);
  // Adds a copy of each feature while the iterator is still running. The copies must not show up
  // in it, so 4 features become 8, and feature 8 is the copy of 4.
  for (KN_Feature* feature = nullptr;;) {
    ASSERT_EQ(KN_Get_Next_Feature(context, iterator, &feature), KN_OK);
    if (!feature) break;
    EXPECT_EQ(KN_Class_Add_Feature(cls, feature), KN_OK);
    EXPECT_EQ(KN_Feature_Free(context, feature), KN_OK);
  }
  EXPECT_EQ(points->features.size(), 8u);
  const memory_host::Feature& copy = points->features.at(8);
  EXPECT_EQ(copy.shape, points->features.at(4).shape);
  ASSERT_EQ(copy.rows.size(), 1u);
  for (std::size_t i = 0; i < rows[0].size(); ++i) {
    EXPECT_EQ(copy.rows[0][i].name, rows[0][i].name);
    EXPECT_EQ(copy.rows[0][i].value.index(), rows[0][i].value.index());
  }
  EXPECT_EQ(std::get<std::string>(copy.rows[0][1].value), "north");
  EXPECT_EQ(std::get<std::vector<uint8_t>>(copy.rows[0][3].value), (std::vector<uint8_t>{1, 0, 2}));
  EXPECT_EQ(std::get<int64_t>(copy.rows[0][4].value), int64_t{1} << 40);

  KN_Feature update;
  // Borrowed from the host's feature 1, which must keep its shape until the update is done.
  update.shape = points->features.at(1).shape.data();
  update.id = 2;
  EXPECT_EQ(KN_Class_Update_Feature(cls, &update), KN_OK);
  EXPECT_EQ(read_shape(points->features.at(2).shape.data()).parts[0][0].x, 10);
  EXPECT_EQ(KN_Class_Delete_Feature(cls, second_id_of(1)), KN_OK);
  // The second attempt finds nothing, and the count of deletions below stays at 1.
  EXPECT_EQ(KN_Class_Delete_Feature(cls, second_id_of(1)), engine(KN_STATUS_NOT_IN_LIST));

  KN_ProcessStats* stats = nullptr;
  KN_Context_Get_Process_Stats(context, &stats);
  EXPECT_EQ(stats->features_added, 4);
  EXPECT_EQ(stats->features_updated, 1);
  EXPECT_EQ(stats->features_deleted, 1);
}

TEST_P(FeatureAccess, FeaturesReachAClassImage) {
  // The image writes to the current channel cache, so one has to exist before the tables are
  // opened.
  ASSERT_EQ(KN_ChannelCache_Create(inside(), 1), 1);
  KN_ClassImage image(inside());
  KN_ClassImage_Open_Tables(image, *graph, KN_FTYPE_POINT);
  void* iterator = nullptr;
  ASSERT_EQ(KN_Table_Get_Feature_Iterator(context, cls->handle, &iterator), KN_OK);
  for (KN_Feature* feature = nullptr;;) {
    ASSERT_EQ(KN_Get_Next_Feature(context, iterator, &feature), KN_OK);
    if (!feature) break;
    KN_ClassImage_Add_Feature(image, {1, KN_FTYPE_POINT, 1, 1}, *feature);
    EXPECT_EQ(KN_Feature_Free(context, feature), KN_OK);
  }

  const KN_ImageTable& table = image.kind(KN_FTYPE_POINT).geometry;
  // A header and three points, which puts point n in record n + 1.
  EXPECT_EQ(table.records, 4);
  for (int32_t number = 1; number <= 3; ++number) {
    int32_t words = 0;
    double xy[2] = {};
    EXPECT_EQ(KN_Channel_Seek_Record(*table.cache, table.channel, number + 1, words), 1);
    // Positions count from 1: the coordinates are the two doubles in words 11 to 14.
    EXPECT_EQ(KN_Channel_Read(*table.cache, 11, 4, xy), 1);
    EXPECT_TRUE(xy[0] == 10 * number && xy[1] == 10 * number);
  }
  EXPECT_TRUE(image.z.minimum == 5 && image.z.maximum == 5);
  KN_ChannelCache_Destroy(inside(), 1);
}

TEST_P(FeatureAccess, ClassQueries) {
  // The 9 shows whether the call really writes both answers, also when an answer is 0.
  int32_t has_z = 9, has_m = 9;
  EXPECT_EQ(KN_Class_HasZM(cls, &has_z, &has_m), KN_OK);
  EXPECT_TRUE(has_z == 1 && has_m == 0);

  int64_t id = 0;
  EXPECT_EQ(KN_Fid_Get_New(context, cls, &id), KN_OK);
  EXPECT_EQ(id, 4);
}

TEST_P(FeatureAccess, FeatureWithoutShape) {
  KN_Engine_Register_CB_Get_Next_Feature(context, [](void*, KN_Feature** feature) {
    // Static, because the engine uses the feature after the callback has returned.
    static KN_Feature empty;
    *feature = &empty;
    return KN_OK;
  });
  KN_Feature* feature = nullptr;
  EXPECT_EQ(KN_Get_Next_Feature(context, nullptr, &feature), engine(KN_STATUS_NO_SHAPE));
  // The feature is handed out despite the error, so the caller still holds it.
  EXPECT_NE(feature, nullptr);
}

INSTANTIATE_TEST_SUITE_P(Both, FeatureAccess, testing::Values(Forms::extended, Forms::plain),
                         [](const auto& forms) {
                           return forms.param == Forms::plain ? "Plain" : "Extended";
                         });

class Relations : public HostSession {
 protected:
  void SetUp() override {
    HostSession::SetUp();
    open_graph();
    batch.graph = graph;
    batch.count = 100;
    // Each tuple is different, so a lost or shifted one would be noticed.
    for (int32_t i = 0; i < 100; ++i) batch.tuples[i] = {1, i, 2, -i};
  }
  KN_RelationTupleBuffer batch{};
};

TEST_F(Relations, ToTheHostUnlessTheEngineCollectsThem) {
  EXPECT_EQ(KN_Output_DropOut_List(inside(), batch), engine(KN_STATUS_NO_CALLBACK));
  // The callbacks answer with the count, or the count plus 1, as their code. This shows both that
  // the batch arrived and which of the two was called.
  KN_Engine_Register_CB_Graph_Output_Binary_Relation(
      context, [](KN_RelationTupleBuffer* b) { return engine(b->count); });
  KN_Engine_Register_CB_Graph_Output_DropOut_List(
      context, [](KN_RelationTupleBuffer* b) { return engine(b->count + 1); });
  EXPECT_EQ(KN_Output_Binary_Relation(inside(), batch), engine(100));
  EXPECT_EQ(KN_Output_DropOut_List(inside(), batch), engine(101));
}

TEST_F(Relations, ChunksWriteOneRecordForEachBatch) {
  // Creating a cache also selects it. The channels are therefore opened in slot 2, and slot 1
  // becomes current afterwards.
  ASSERT_EQ(KN_ChannelCache_Create(inside(), 2), 1);
  KN_RelationCollector collector{.context = &inside()};
  for (KN_RelationChannel* target : {&collector.relations, &collector.drop_outs}) {
    const char* name = target == &collector.relations ? "related" : "dropped";
    target->channel = KN_Channel_Open(*inside().channels.current, name);
  }
  ASSERT_EQ(KN_ChannelCache_Create(inside(), 1), 1);
  // From here on batches go to the channels and need no callback.
  inside().relation_collector = &collector;

  EXPECT_EQ(KN_Output_Binary_Relation(inside(), batch), KN_OK);
  EXPECT_EQ(KN_Output_DropOut_List(inside(), batch), KN_OK);
  // An empty batch is written as well, as a record of its first three words alone.
  batch.count = 0;
  EXPECT_EQ(KN_Output_Binary_Relation(inside(), batch), KN_OK);
  // The collector's channels are in slot 2, yet the caller's slot must still be selected after the
  // output.
  EXPECT_EQ(KN_ChannelCache_Current_Slot(inside()), 1);

  KN_ChannelCache_Select(inside(), 2);
  int32_t words = 0, read[403] = {};
  EXPECT_EQ(KN_Channel_Seek_Record(inside(), collector.relations.channel, 2, words), 1);
  EXPECT_EQ(words, 3);
  EXPECT_EQ(KN_Channel_Seek_Record(inside(), collector.relations.channel, 1, words), 1);
  // Three words and 100 tuples of four. The count is the third word, and the last tuple starts at
  // 3 + 99 * 4 = 399.
  EXPECT_EQ(words, 403);
  EXPECT_EQ(KN_Channel_Read(inside(), 1, words, read), 1);
  EXPECT_EQ(read[2], 100);
  EXPECT_EQ((std::vector<int32_t>(read + 399, read + 403)), (std::vector<int32_t>{1, 99, 2, -99}));
  EXPECT_EQ(KN_Channel_Seek_Record(inside(), collector.drop_outs.channel, 1, words), 1);
  EXPECT_EQ(words, 403);
  for (int32_t slot : {1, 2}) KN_ChannelCache_Destroy(inside(), slot);
}

}  // namespace
