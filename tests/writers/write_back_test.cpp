/*
 * Checks which features and identifiers are left when results go back to the host or into a
 * staging image. The first and last tests drive the processor and a writer step by step; the one
 * between them calls the public split operations on open classes and measures the stored shapes.
 */
#include "writers/write_back.h"

#include "glenvor/operations.h"
#include "tests/support/measures.h"
#include "tests/writers/writer_fixture.h"
#include "writers/integrate.h"

namespace {

using WriteBackTest = WriterTest;

// A new piece of a split area has that area's second identifier, by which hosts delete.
TEST_F(WriteBackTest, OnlyWhatTheHostHasIsDeletedWhenItVanishes) {
  Class& parcels = host.add_class("parcels", KN_CLASS_AREAS);
  add(parcels, "A", Geometry::polygon, {box(10, 10, 20, 20)});
  add(parcels, "speck", Geometry::polygon, {box(30, 30, 30.0003, 30.0003)});
  start();
  KN_Class* cls = open_class(parcels);
  load(0, cls);
  KN_ClassImage_Open_Attribute_Channel(*images[0], true);
  std::vector<int32_t> shape =
      memory_host::write_shape({Geometry::polygon, {box(40, 40, 40.0003, 40.0003)}});
  KN_ResultWriter writer(images[0].get(), nullptr, nullptr, nullptr, request.get());
  // A second speck, staged in the image but unknown to the host. It has the second identifier of
  // A, so a delete for it would hit A. It vanishes in the run like the host's own speck, and the
  // single delete counted below is for the latter.
  writer.feature.id = 3;
  writer.feature.second_id = memory_host::second_id_of(1);
  writer.feature.shape = shape.data();
  KN_Write_Stage_Feature(writer, {*images[0], KN_Class_Describe(*cls)}, KN_WRITE_ADD);

  KN_Request_Setup(*request, KN_Setup::Areas_Self_NonPlanar, {.images = {images[0].get()}});
  run();
  KN_Write_Areas_Update(writer, *cls);
  EXPECT_EQ(numbered(parcels), Drawings{"1 A (10 10, 10 20, 20 20, 20 10)"});
  EXPECT_EQ(calls, (std::map<std::string, int>{{"Delete_Feature", 1}}));
}

// The first piece, which keeps the identifier, is thinner than the tolerance beside a border that
// was surveyed twice.
TEST_F(HostSession, AParcelThatIsSplitAlongItsBorderKeepsItsIdentifier) {
  Class& parcels = host.add_class("parcels", KN_CLASS_AREAS);
  Class& cuts = host.add_class("cuts", KN_CLASS_LINES);
  add(parcels, "A", Geometry::polygon, {box(10, 10, 20, 20)});
  add(parcels, "neighbour", Geometry::polygon, {box(5, 10, 10.0005, 20)});
  // Runs 0.0022 beside the left border of A, which cuts off a strip of about 0.02 square units,
  // well within the 0.1 allowed below. The line across at y = 12 divides A into about 20 and 80,
  // and the piece of 20 has to keep identifier 1.
  add(cuts, "border", Geometry::polyline, {{{10.0022, 5}, {10.0022, 25}}});
  add(cuts, "across", Geometry::polyline, {{{5, 12}, {25, 12}}});
  open_graph();
  const Class whole = parcels;
  for (const auto split : {KN_Areas_Split_With_Lines, KN_Areas_Split_And_Auto_Complete}) {
    // Assigned to the same object, which the host refers to, so that both operations start from
    // uncut parcels.
    parcels = whole;
    ASSERT_EQ(split(nullptr, open_class(parcels), open_class(cuts)), KN_OK);
    ASSERT_TRUE(parcels.features.contains(1));
    EXPECT_NEAR(shape_area(stored_shape(parcels.features[1])), 20, 0.1);
    EXPECT_NEAR(area_named(parcels, "A"), 100, 0.1);
  }
}

TEST_F(WriteBackTest, ACoverageGetsTheWholeLinesOnly) {
  Class& cut = host.add_class("cut", KN_CLASS_ARCS);
  Class& whole = host.add_class("whole", KN_CLASS_LINES);
  // Makes W number 7, so that its identifier cannot be confused with its position in the class.
  whole.last_id = 6;
  add(cut, "C", Geometry::polyline, {{{15, 5}, {15, 15}}});
  add(whole, "W", Geometry::polyline, {{{10, 10}, {20, 10}}});
  start();
  load(0, open_class(cut));
  load(0, open_class(whole));
  KN_Request_Setup(*request, KN_Setup::Integrate, {.images = {images[0].get()}});
  run();
  KN_Request_Load_Refs(*request, KN_Refs::Arc_Node);
  // The staging image needs open tables before the writer can add lines to it.
  KN_ClassImage_Open_Tables(*images[1], *graph, KN_FTYPE_LINE);
  KN_ResultWriter writer(images[0].get(), nullptr, nullptr, nullptr, request.get());
  KN_Write_Build_Coverage_Lines(writer, *graph, *images[1]);

  const KN_ImageKind& staged = images[1]->kind(KN_FTYPE_LINE);
  ASSERT_EQ(staged.ids.count(), 1);
  // C was loaded and took part in the run, but W alone is staged, under class number 2 as the
  // second class of the graph.
  const KN_IdEntry& line = staged.ids.entries[0];
  EXPECT_EQ(std::tuple(line.class_number, line.id, line.second_id),
            std::tuple(2, 7, memory_host::second_id_of(7)));
  KN_ResultHeader header;
  ASSERT_TRUE(
      KN_ResultWriter_Read_Header(writer, staged.geometry.channel, line.first_record, header));
  // The ends of W and the point (15 10), where C crosses it.
  EXPECT_EQ(header.vertices, 3);
  EXPECT_TRUE(calls.empty());
}

}  // namespace
