// Single relate runs, as the validation and the shape operations make and read them.

#include "request/runs.h"

#include <algorithm>

#include "operations/frame.h"
#include "operations/two_shapes.h"
#include "ovproc/run/relate_run.h"
#include "relate/partners.h"
#include "request/reference_loader.h"
#include "runtime/channels.h"
#include "tests/relate/relate_fixture.h"
#include "tiling/rectangle_tests.h"

namespace relate_test {
namespace {

// A record names a feature by its layer in the high bits and its id below: k1 + 1 is feature 1 of
// layer 1, and a plain 1 is feature 1 of layer 0.
constexpr int32_t k1 = 1 << kFeatureBits, k2 = 2 << kFeatureBits;

// The first two classes as the layers of a request.
struct Layers {
  // The data needs at least two classes. Their tables are finished before the setup takes the
  // images, and the request keeps pointers to them, so the object has to stay where it was built.
  Layers(const dense::Graph& data, KN_Setup setup) : session(data), slot(session.inside()) {
    for (const int k : {0, 1}) {
      KN_Class* cls = nullptr;
      EXPECT_EQ(KN_Class_Open(session.graph, session.classes[k]->name, &cls), KN_OK);
      KN_Load_Class(images[k], *cls, KN_Class_Describe(*cls), nullptr);
      KN_ClassImage_Finish_Tables(images[k]);
    }
    KN_Request_Setup(request, setup, {.images = {&images[0], &images[1]}});
  }

  // Code, a, b and count of each record.
  Tuples run(OvRelateCode code) {
    // A failed run is reported, but the records are still read, so the comparison shows how far it
    // got.
    EXPECT_EQ(Ovproc_Run_Relate(request.control, code), KN_OK);
    Tuples records;
    KN_Request_Read_Relations(request, [&](const OvBinRelRecord& r) {
      records.push_back({r.code, int32_t(r.a), int32_t(r.b), r.extra});
    });
    return records;
  }

  // The order matters: slot, images and request use the context of the session, and members are
  // destroyed in reverse, so the session goes last.
  Session session;
  KN_OperationSlot slot;
  KN_ClassImage images[2] = {KN_ClassImage(session.inside()), KN_ClassImage(session.inside())};
  KN_OverlayRequest request{&session.inside()};
};

TEST(RelateRuns, WriteTheRecordsOfTheirPasses) {
  const Shape square = box(10, 10, 20, 20);
  const auto areas = [&](const Shape& other, OvRelateCode code) {
    return Layers({{{KN_CLASS_AREAS, {square}}, {KN_CLASS_AREAS, {other}}}},
                  KN_Setup::Area_Relate_Area)
        .run(code);
  };
  const Tuples counted = areas(square, OvRelateCode::areas_overlap);
  ASSERT_FALSE(counted.empty());
  // The count is taken from the first record; the test demands that all four agree, not a certain
  // value.
  const int32_t n = counted[0][3];
  EXPECT_EQ(
      counted,
      (Tuples{
          {8, k1 + 1, 1, n}, {8, k1 + 1, k2 + 1, n}, {8, k2 + 1, 1, n}, {8, k2 + 1, k1 + 1, n}}));
  // One code can run several passes, and each writes records under its own code, here 5, 1 and 2.
  EXPECT_EQ(areas(box(15, 15, 30, 30), OvRelateCode::areas_touch_at_points),
            (Tuples{{5, 1, k1 + 1, 0}, {1, 1, k1 + 1, 0}, {2, 1, k1 + 1, 0}}));
  // A code without passes is no error: the run succeeds and writes nothing.
  EXPECT_EQ(areas(square, OvRelateCode{55}), Tuples{});

  Layers outside({{{KN_CLASS_LINES, {line({{1, 1}, {2, 2}})}}, {KN_CLASS_AREAS, {square}}}},
                 KN_Setup::Line_Relate_Area);
  // A line that meets no area still gets a record, with kNoArea in place of the partner.
  EXPECT_EQ(outside.run(OvRelateCode::line_area_interiors_meet), (Tuples{{13, 1, kNoArea, 0}}));
  EXPECT_THROW(KN_Request_Run_Relate(outside.request, KN_Pairing::line_area, kAdjoins), KN_STATUS);
}

TEST(RelateRuns, CompareTwoLines) {
  const Shape one = line({{1, 1}, {5, 1}});
  struct Case {
    Shape other;
    int32_t identical, congruent;
  };
  for (const auto& [other, identical, congruent] :
       {Case{line({{1, 1}, {3, 1}, {5, 1}}), 0, 0}, Case{line({{5, 1}, {1, 1}}), 175, 0},
        Case{line({{1, 1}, {6, 1}}), 176, 176}, Case{line({{1, 1}, {5, 1}, {1, 1}}), 174, 174}}) {
    // Each option gets its own layers, so the second run does not start from what the first has
    // left.
    const auto answer = [&](KN_OPTION option) {
      const Layers layers({{{KN_CLASS_LINES, {one}}, {KN_CLASS_LINES, {other}}}},
                          KN_Setup::Shape_Validate);
      return KN_Request_Run_Relate(layers.request, KN_Pairing::line_line, option).code;
    };
    EXPECT_EQ(answer(KN_OPTION_LINES_IDENTICAL), identical) << identical;
    EXPECT_EQ(answer(KN_OPTION_LINES_CONGRUENT), congruent) << identical;
  }
}

TEST(RelateRuns, AnswerAThrownStatusExceptInRelations) {
  Layers layers({{{KN_CLASS_AREAS, {box(1, 1, 2, 2)}}, {KN_CLASS_AREAS}}},
                KN_Setup::Area_Relate_Area);
  // Stops the run at its first step. The plain run turns this into a status of kind 3, while the
  // relation throws it to its caller.
  layers.request.control.StepsHook = [](void*, int32_t) { return 77; };
  EXPECT_EQ(KN_Request_Run(layers.request), (KN_Status{3, 77}));
  EXPECT_THROW(KN_Request_Run_Relate(layers.request, KN_Pairing::area_area, kInteriorsMeet),
               KN_Status);
}

TEST(RelateRuns, TellWhetherAnAreaSurroundsARectangle) {
  Session session(dense::Graph{{{KN_CLASS_AREAS}}});
  std::vector<Vertex> hole = ring(40, 40, 60, 60);
  // The hole has to wind against the outer ring.
  std::ranges::reverse(hole);
  const auto shape = memory_host::write_shape({Geometry::polygon, {ring(10, 10, 90, 90), hole}});
  const auto meets = [&](const KN_Mbr& rectangle) {
    bool answer = false;
    EXPECT_EQ(KN_Shape_Area_Meets_Rectangle(*session.graph, session.inside(), shape.data(),
                                            rectangle, answer),
              KN_OK);
    return answer;
  };
  const KN_OperationSlot first(session.inside());
  EXPECT_TRUE(meets({20, 20, 30, 30}));
  // This rectangle lies wholly inside the hole, so it does not meet the area although the outer
  // ring surrounds it.
  EXPECT_FALSE(meets({45, 45, 55, 55}));
  EXPECT_TRUE(meets({20, 20, 20.0001, 20.0001}));

  const KN_OperationSlot taken(session.inside(), 5);
  // The same rectangle as above, but while the second slot is held the question is answered with
  // true and still without an error, so a caller must not read true as proof.
  EXPECT_TRUE(meets({45, 45, 55, 55}));
  EXPECT_EQ(KN_ChannelCache_Current_Slot(session.inside()), 1);
}

TEST(RelateRuns, ListThePartnersOfValidatedFeatures) {
  Layers layers({{{KN_CLASS_AREAS}, {KN_CLASS_AREAS}}}, KN_Setup::Area_Relate_Area);
  KN_ClassImage& image = layers.images[0];
  for (const int32_t kind : {KN_FTYPE_AREA, KN_FTYPE_LINE, KN_FTYPE_POINT})
    for (const int32_t n : {1, 2, 3})
      KN_IdMap_Add(image.kind(kind).ids, {.class_number = kind + n / 3, .id = n, .part = n / 3});
  KN_ChannelCache& cache = *layers.session.inside().channels.current;
  const int32_t channel =
      KN_Channel_Open(cache, (layers.request.control.OutputRoot + std::string(".binrel")).c_str());
  int32_t records = 0;
  // Records are numbered from 1 without gaps, in the order of these calls.
  const auto write = [&](const OvBinRelRecord& record) {
    KN_Channel_Check(KN_Channel_Begin_Record(cache, channel, ++records, 8));
    KN_Channel_Check(KN_Channel_Write(cache, 1, 8, &record));
  };
  write({34, 5, k1 + 2, k2 + 1, 0});
  write({34, 6, 2, 2, 0});
  write({56, 7, 1, 3, 0});
  write({57, 8, 2, 1, 0});

  const auto load = [&](KN_ValidatePartners which) {
    SkipListHandle partners;
    KN_RelateContext_Load_Validate_Partners(which, layers.request, image, partners);
    Tuples entries;
    // Just ids 1 to 3 are looked up; comparing the size afterwards reveals entries under any other
    // id.
    for (int32_t id = 1; id <= 3; ++id)
      if (const KN_IdRecord* r = SkipList_Find_Id(partners, id))
        entries.push_back({r->id, int32_t(r->a), int32_t(r->b), r->word});
    EXPECT_EQ(partners.size(), std::ssize(entries));
    return entries;
  };
  EXPECT_EQ(load(KN_ValidatePartners::holding_areas), (Tuples{{1, 8, 1, 7}, {2, 7, 0, 5}}));
  EXPECT_EQ(load(KN_ValidatePartners::inner_points), (Tuples{{2, 9, 0, 2}}));
  EXPECT_EQ(load(KN_ValidatePartners::joined_lines), (Tuples{{1, 9, 1, 7}, {3, 8, 0, 7}}));
  EXPECT_EQ(load(KN_ValidatePartners::closed_lines), (Tuples{{1, 8, 0, 8}, {2, 8, 0, 8}}));
  // The tables end at id 3, so a record that names feature 4 cannot be resolved and loading
  // throws.
  write({56, 0, 1, 4, 0});
  EXPECT_THROW(load(KN_ValidatePartners::joined_lines), KN_STATUS);
}

}  // namespace
}  // namespace relate_test
