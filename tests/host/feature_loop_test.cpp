/*
 * Runs features of a three-point class from an in-memory host through KN_For_Each_Feature and into
 * a class image. SetUp adds the class before it opens the graph, then opens the class from that
 * graph. Each read takes a new iterator, so it starts at the first feature again even when the
 * read before it broke off, and it reduces the outcome to a code, 0 for a loop that ran to its
 * end.
 */
#include "host/feature_loop.h"

#include "tests/host/image_fixture.h"
#include "tests/support/host_session.h"
#include "tests/support/thrown_code.h"

namespace {

using memory_host::Geometry;

class FeatureLoop : public HostSession {
 protected:
  void SetUp() override {
    HostSession::SetUp();
    memory_host::Class& towns = host.add_class("towns", 5);
    for (double x : {1, 2, 3}) towns.add({Geometry::point, {{{x, x}}}});
    open_graph();
    cls = open_class(towns);
  }

  // Reads the class until `use` throws; answers what it threw.
  template <class Use>
  int32_t read(Use&& use) {
    void* iterator = nullptr;
    EXPECT_EQ(KN_Table_Get_Feature_Iterator(context, cls->handle, &iterator), KN_OK);
    return thrown_code([&] { KN_For_Each_Feature(inside(), iterator, use); });
  }

  KN_Class* cls = nullptr;
};

// The session sees at its end whether the host got everything back.
TEST_F(FeatureLoop, GivesBackWhatTheHostLent) {
  int64_t last = 0;
  EXPECT_EQ(read([&](const KN_Feature& feature) { last = feature.id; }), 0);
  EXPECT_EQ(last, 3);
  EXPECT_EQ(read([](const KN_Feature& feature) {
              if (feature.id == 2) throw KN_STATUS_SHAPE_CURVES;
            }),
            KN_STATUS_SHAPE_CURVES);
  int reads = 0;
  // The name is compared first, so ++reads counts Get_Next_Feature calls alone. Feature 1 arrives,
  // the second fetch fails with {9, 77}, and the loop must end by throwing 77.
  host.before_callback = [&](const std::string& callback) {
    return callback == "Get_Next_Feature" && ++reads == 2 ? KN_Status{9, 77} : KN_OK;
  };
  EXPECT_EQ(read([](const KN_Feature&) {}), 77);
}

TEST_F(FeatureLoop, LoadsAClassAsItsGraphKnowsIt) {
  const KN_FeatureClass described = KN_Class_Describe(*cls);
  EXPECT_EQ(described.number, 1);
  EXPECT_EQ(described.kind, KN_FTYPE_POINT);
  EXPECT_EQ(described.weight, 1);
  EXPECT_EQ(described.xy_rank, 1);

  // The image's tables work through the channel cache, so it must exist before they are opened.
  KN_ChannelCache_Create(inside(), 1);
  KN_ClassImage image(inside());
  KN_ClassImage_Open_Tables(image, *graph, described.kind);
  EXPECT_EQ(read([&](const KN_Feature& feature) {
              KN_ClassImage_Add_Feature(image, described, feature);
            }),
            0);
  EXPECT_EQ(image.kind(described.kind).geometry.records, 4);
  EXPECT_EQ(graph->classes[0]->shape_type, KN_SHAPE_POINT);
  KN_ChannelCache_Destroy(inside(), 1);
}

}  // namespace
