/*
 * Integrates all classes of a graph in one image, writes the results back into the same host
 * classes, and checks both the geometry and the exact number of host calls. integrate() loads,
 * runs and writes areas, lines and points; with splits it goes on to split(), which feeds the
 * output of the first run to a second one and cuts lines into pieces. The last test needs no run
 * and calls the deleting functions directly.
 */
#include "writers/integrate.h"

#include "host/error_features.h"
#include "tests/writers/writer_fixture.h"
#include "writers/delete_features.h"

namespace {

class IntegrateTest : public WriterTest {
 protected:
  // Loads all classes and writes them back; `splits` runs over the results once more.
  void integrate(bool splits) {
    start();
    // The list of names ends with a null pointer. Every class goes into image 0, so that features
    // of different classes can meet.
    for (KN_ClassName** name = graph->classes; *name; ++name) {
      KN_Class* cls = nullptr;
      KN_Check(KN_Class_Open(graph, **name, &cls));
      load(0, cls);
      // Closed once its features are read, since the writers get the graph and not an open class,
      // and a test expects none to be open after a failure.
      KN_Check(KN_Class_Close(cls));
    }
    KN_ClassImage& image = *images[0];
    KN_Request_Setup(*request, KN_Setup::Integrate, {.images = {&image}});
    run();
    KN_Request_Load_Refs(*request, KN_Refs::Arc_Node);
    KN_ResultWriter writer(&image, nullptr, nullptr, nullptr, request.get());
    KN_Write_Integrate_Areas(writer, *graph, false);
    KN_Write_Integrate_Lines(writer, *graph, splits);
    KN_Write_Integrate_Points(writer, *graph, splits);
    if (splits) split();
  }

  void split() {
    KN_ClassImage& image = *images[0];
    // Copied before the next line destroys the request that holds it; the copy has to live until
    // the setup below has taken it.
    const std::string root = request->control.OutputRoot;
    request = std::make_unique<KN_OverlayRequest>(&inside());
    KN_Request_Setup(*request, KN_Setup::Integrate_Pass2,
                     {.images = {&image}, .root = root.c_str()});
    run();
    KN_Request_Load_Integrate_Arc_Refs(*request, *graph, image);
    KN_Request_Resolve_Arc_Fids(*request, image);
    KN_ResultWriter writer(&image, nullptr, nullptr, nullptr, request.get());
    KN_Write_Integrate_Lines_Split(writer, *graph);
  }
};

using Calls = std::map<std::string, int>;

}  // namespace

// The borders at 2 and 2.0004 meet halfway at 2.0002, so A and B are each updated once. C stays
// where it was and causes no call; the comparison of the whole map would also show an unwanted add
// or delete.
TEST_F(IntegrateTest, OnlyWhatMovedIsUpdated) {
  Class& areas = host.add_class("areas", KN_CLASS_AREAS);
  add(areas, "A", Geometry::polygon, {box(0, 0, 2, 2)});
  add(areas, "B", Geometry::polygon, {box(2.0004, 0, 4, 2)});
  add(areas, "C", Geometry::polygon, {box(10, 10, 12, 12)});
  integrate(false);
  EXPECT_EQ(drawings(areas),
            (Drawings{"A (0 0, 0 2, 2.0002 2, 2.0002 0)", "B (2.0002 0, 2.0002 2, 4 2, 4 0)",
                      "C (10 10, 10 12, 12 12, 12 10)"}));
  EXPECT_EQ(calls, (Calls{{"Update_Feature", 2}}));
}

// The whole lines keep their identifier, the others are cut where they meet anything and keep it
// for their first piece. Lines shorter than the tolerance vanish.
TEST_F(IntegrateTest, LinesAreWrittenWholeOrInPieces) {
  Class& whole = host.add_class("whole", KN_CLASS_LINES);
  Class& cut = host.add_class("cut", KN_CLASS_ARCS, true);
  Class& points = host.add_class("points", KN_CLASS_NODES);
  add(whole, "W", Geometry::polyline, {{{0, 5}, {10, 5}}, {{20, 5}, {30, 5}}});
  add(whole, "short", Geometry::polyline, {{{50, 5}, {50.0005, 5}}});
  add(whole, "alone", Geometry::polyline, {{{50, 50}, {60, 50}}});
  // X is cut by Y at y = 8, by W at y = 5 and by the point at y = 2, which gives four pieces.
  // Identifier 1 stays with the piece from (5 2) to (5 0), at the far end of the line as it was
  // drawn, and the others get 5, 6 and 7. Y is cut once and its new piece gets 8.
  add(cut, "X", Geometry::polyline, {{{5, 10, 3}, {5, 0, 3}}});
  add(cut, "Y", Geometry::polyline, {{{8, 8, 7}, {0, 8, 7}}});
  add(cut, "short", Geometry::polyline, {{{70, 5, 4}, {70.0005, 5, 4}}});
  add(cut, "alone", Geometry::polyline, {{{25, 20, 4}, {25, 30, 4}}});
  add(points, "p", Geometry::multipoint, {{{5, 2}, {80, 80}}});
  integrate(true);
  EXPECT_EQ(numbered(whole),
            (Drawings{"1 W (0 5, 5 5, 10 5) (20 5, 30 5)", "3 alone (50 50, 60 50)"}));
  EXPECT_EQ(numbered(cut),
            (Drawings{"1 X (5 2 3, 5 0 3)", "2 Y (5 8 7, 0 8 7)", "4 alone (25 20 4, 25 30 4)",
                      "5 X (5 5 3, 5 2 3)", "6 X (5 8 3, 5 5 3)", "7 X (5 10 3, 5 8 3)",
                      "8 Y (8 8 7, 5 8 7)"}));
  EXPECT_EQ(numbered(points), Drawings{"1 p (5 2, 80 80)"});
  // Four new pieces are added. W is updated because it gains the point (5 5), X and Y because they
  // become shorter, and each of the two short lines is deleted. The lines named alone and the
  // points cause no call.
  EXPECT_EQ(
      calls,
      (Calls{
          {"Fid_Get_New", 4}, {"Add_Feature", 4}, {"Update_Feature", 3}, {"Delete_Feature", 2}}));
}

TEST_F(IntegrateTest, FailingWritersCloseTheirClass) {
  Class& areas = host.add_class("areas", KN_CLASS_AREAS);
  add(areas, "A", Geometry::polygon, {box(0, 0, 2, 2)});
  add(areas, "B", Geometry::polygon, {box(2.0004, 0, 4, 2)});
  // Can be set before start(), because the hook reads this member on each callback.
  refused = "Class_Update_Feature";
  EXPECT_EQ(thrown([&] { integrate(false); }), (KN_Status{7, 77}));
  EXPECT_EQ(inside().classes.size(), 0);
}

// ---- Deleting

TEST_F(IntegrateTest, DeletesByClass) {
  Class& first = host.add_class("first", KN_CLASS_LINES);
  Class& second = host.add_class("second", KN_CLASS_ARCS);
  Class& errors = host.add_class("errors", KN_CLASS_LINE_ERRORS);
  for (Class* cls : {&first, &second, &errors})
    for (const double x : {1, 2}) add(*cls, "line", Geometry::polyline, {{{x, 0}, {x, 1}}});
  start();
  // Both classes share the image, and their features have the same identifiers 1 and 2, so only
  // the class number tells their entries apart.
  load(0, open_class(first));
  load(0, open_class(second));
  KN_ClassImage& image = *images[0];
  KN_IdMap& ids = image.kind(KN_FTYPE_LINE).ids;

  // Nothing was written, yet with true the class of lines is emptied and the class of arcs is left
  // alone.
  KN_Write_Delete_Unwritten_Features(*graph, ids, true);
  EXPECT_EQ(first.features.size(), 0u);
  EXPECT_EQ(second.features.size(), 2u);

  const KN_ResultWriter writer(&image, nullptr, nullptr, nullptr, nullptr);
  KN_Class *second_class = open_class(second), *error_class = open_class(errors);
  // Class number 1 has nothing left to delete, so the class passed keeps its features although
  // their identifiers are the same. Number 2 then empties it.
  KN_Write_Delete_Class_Features(writer, *second_class, 1);
  EXPECT_EQ(second.features.size(), 2u);
  KN_Write_Delete_Class_Features(writer, *second_class, 2);
  EXPECT_EQ(second.features.size(), 0u);
  // Two of the four loaded entries remain in the map, even though both classes are empty now.
  EXPECT_EQ(KN_IdMap_In_Key_Order(ids).size(), 2u);
  EXPECT_EQ(thrown([&] { KN_Write_Delete_Class_Features(writer, *error_class, 3); }),
            (KN_Status{KN_KIND_ENGINE, KN_STATUS_NO_FEATURE_KIND}));

  KN_ErrorKind line_errors;
  line_errors.cls = error_class;
  // Apart from the identifiers the entries differ in the last field alone: the feature where it is
  // true stays, the other is deleted.
  for (const int64_t id : {1, 2})
    line_errors.loaded.push_back({1, 0, 1, id, memory_host::second_id_of(id), 0, id == 1});
  KN_Write_Delete_Error_Features(line_errors);
  EXPECT_EQ(errors.features.size(), 1u);
  EXPECT_EQ(errors.features.count(1), 1u);
}
