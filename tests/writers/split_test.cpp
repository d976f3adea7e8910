/*
 * Splits polygons with an area or with lines, writes the pieces back into their class and checks
 * which piece keeps the identifier. Image 0 holds the polygons, and their labels where there are
 * some; image 1 holds what cuts them. split_polygons() runs the request, loads the references,
 * resolves the identifiers from them and then writes. Labels and cutting lines are written
 * afterwards from the same request.
 */
#include "writers/split.h"

#include "tests/writers/writer_fixture.h"
#include "writers/labels.h"

namespace {

class SplitTest : public WriterTest {
 protected:
  // Runs over the images and writes the polygons back.
  void split_polygons(KN_Setup setup, KN_Refs refs, KN_Class* cls) {
    KN_Request_Setup(*request, setup,
                     {.images = {images[0].get(), images[1].get()}, .option = KN_OPTION_UNION});
    run();
    KN_Request_Load_Refs(*request, refs);
    KN_Request_Resolve_Polygon_Fids(*request, *images[0], cls);
    KN_Write_Polygons_Split(*writer_of(0), *cls);
  }

  // Puts the ring into image 1 as a feature that belongs to no host class, described like the
  // polygons. It calls start() itself, so the polygons must have been added before.
  void add_area(const Part& ring) {
    start();
    KN_Class* cls = open_class(polygons);
    load(0, cls);
    std::vector<int32_t> words = memory_host::write_shape({Geometry::polygon, {ring}});
    KN_Feature area;
    area.id = area.second_id = 1;
    // Points into words, which must stay unchanged until the feature has been added.
    area.shape = words.data();
    KN_ClassImage_Open_Tables(*images[1], *graph, KN_FTYPE_AREA);
    KN_ClassImage_Add_Feature(*images[1], KN_Class_Describe(*cls), area);
    KN_ClassImage_Finish_Tables(*images[1]);
    split_polygons(KN_Setup::Polygons_Create_From_Area, KN_Refs::All, cls);
  }

  std::unique_ptr<KN_ResultWriter> writer_of(int image) {
    return std::make_unique<KN_ResultWriter>(images[image].get(), nullptr, nullptr, nullptr,
                                             request.get());
  }

  Class& other = host.add_class("other", KN_CLASS_AREAS);
  Class& polygons = host.add_class("polygons", KN_CLASS_POLYGONS);
  Class& lines = host.add_class("lines", KN_CLASS_LINES);
  Class& labels = host.add_class("labels", KN_CLASS_POINTS);
  Class& output = host.add_class("output", KN_CLASS_LINES);
};

using Calls = std::map<std::string, int>;

}  // namespace

// The new area from x = 2 to 6 covers half of P. The left half keeps identifier 1 and is updated;
// the shared half is added as 3 with the row of P; the rest is added as 4 without a row, hence the
// two blanks in its drawing.
TEST_F(SplitTest, FirstPieceKeepsTheIdentifier) {
  add(polygons, "P", Geometry::polygon, {box(0, 0, 4, 2)});
  add(polygons, "untouched", Geometry::polygon, {box(20, 0, 24, 2)});
  add_area(box(2, 0, 6, 2));
  EXPECT_EQ(numbered(polygons),
            (Drawings{"1 P (0 0, 0 2, 2 2, 2 0)", "2 untouched (20 0, 20 2, 24 2, 24 0)",
                      "3 P (2 0, 2 2, 4 2, 4 0)", "4  (4 0, 4 2, 6 2, 6 0)"}));
  EXPECT_EQ(calls, (Calls{{"Fid_Get_New", 2}, {"Update_Feature", 1}, {"Add_Feature", 2}}));
}

// The new area covers P exactly, so the one piece belongs to both. It is added with the row of P
// under a new identifier, and the old feature is deleted.
TEST_F(SplitTest, PolygonsWithoutAPieceOfTheirOwnAreReplaced) {
  add(polygons, "P", Geometry::polygon, {box(0, 0, 4, 2)});
  add_area(box(0, 0, 4, 2));
  EXPECT_EQ(numbered(polygons), Drawings{"2 P (0 0, 0 2, 4 2, 4 0)"});
  EXPECT_EQ(calls, (Calls{{"Fid_Get_New", 1}, {"Add_Feature", 1}, {"Delete_Feature", 1}}));
}

TEST_F(SplitTest, LabelsFollowTheirPieces) {
  add(polygons, "P", Geometry::polygon, {box(0, 0, 4, 2)});
  add(polygons, "Q", Geometry::polygon, {box(4, 0, 8, 2)});
  add(lines, "cut", Geometry::polyline, {{{2, -1}, {2, 3}}});
  // The first two labels lie in the halves of P, the third in Q and the last outside both
  // polygons.
  for (const double x : {1, 3, 5, 30}) add(labels, "label", Geometry::point, {{{x, 1}}});
  start();
  KN_Class *cls = open_class(polygons), *label_class = open_class(labels);
  load(0, cls);
  load(0, label_class);
  load(1, open_class(lines));
  split_polygons(KN_Setup::Labeled_Polygons_Split, KN_Refs::Labeled, cls);
  // Q is not cut and keeps its own row alone, although a label lies in it.
  EXPECT_EQ(numbered(polygons),
            (Drawings{"1 P+label (0 0, 0 2, 2 2, 2 0)", "2 Q (4 0, 4 2, 8 2, 8 0)",
                      "3 P+label (2 0, 2 2, 4 2, 4 0)"}));

  // Static, because the callback below captures nothing; cleared in case the test is repeated in
  // one process.
  static std::vector<std::array<int64_t, 2>> moved;  // label, polygon
  moved.clear();
  KN_Engine_Register_CB_Class_Update_Feature(context, [](void*, KN_Feature* label) {
    moved.push_back({label->id, label->related_id});
    return KN_OK;
  });
  KN_Write_Labels_Replace(*writer_of(0), *label_class);
  // Label 2 lies at x = 3, in the half that became polygon 3, and is the only one reported. Label
  // 4 has no polygon and is deleted.
  EXPECT_EQ(moved, (std::vector<std::array<int64_t, 2>>{{2, 3}}));
  EXPECT_EQ(labels.features.size(), 3u);
  EXPECT_EQ(labels.features.count(4), 0u);

  // The line runs from y = -1 to 3, and just the stretch inside P is written. The lines were
  // loaded into image 1, hence that writer.
  KN_Write_Polygons_Split_Lines(*writer_of(1), *open_class(output));
  EXPECT_EQ(drawings(output), Drawings{"cut (2 0, 2 2)"});
}
