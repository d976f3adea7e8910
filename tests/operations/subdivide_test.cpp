/*
 * Cuts areas along the cells of a grid and compares the pieces with what geometry demands: their
 * number, order, attributes, parentage and total area. Most tests run both functions for a single
 * area on the same input, draining the output class between runs; others go through the function
 * for whole classes or through a result writer. A memory cache with little room for a shape makes
 * pieces be cut again. Further tests stop the work at successive callbacks, or feed random areas,
 * to see that the context is restored and that pieces match their cells.
 */
#include "operations/subdivide.h"

#include <cmath>
#include <numbers>

#include "host/mbr.h"
#include "host/progress.h"
#include "operations/frame.h"
#include "tests/operations/operation_fixture.h"
#include "tests/support/dense_data.h"
#include "tests/support/measures.h"
#include "tests/support/small_machine.h"
#include "writers/subdivide.h"

namespace {

using memory_host::Shape;
using Form = decltype(&KN_Areas_Subdivide_For_Size_DoArea);
using Memory = std::unique_ptr<KN_MemoryCache, decltype(&KN_MemoryCache_Delete)>;

// The two share one signature, so that tests can loop over them; the last test also uses the index
// to keep their results apart.
constexpr Form kForms[] = {KN_Areas_Subdivide_For_Size_DoArea, KN_Areas_Subdivide_For_Size_DoArea2};
constexpr KN_OPTION kAny = KN_OPTION_DEFAULT;

Memory memory_for_shapes_of(int32_t bytes) {
  return {KN_MemoryCache_Create(10'000'000, bytes), KN_MemoryCache_Delete};
}

// Around (50 50), with vertices on the axes.
Shape disc(int32_t segments) {
  // The ring runs clockwise from the top, (50 90). The remainder in the angle makes the last
  // vertex exactly the first, which a sine of the full circle would miss by rounding. Vertices
  // fall on the axes when the number of segments is a multiple of 4.
  Part ring;
  for (int32_t i = 0; i <= segments; ++i) {
    const double angle = 2 * std::numbers::pi * (i % segments) / segments;
    ring.push_back({50 + 40 * std::sin(angle), 50 + 40 * std::cos(angle), 3});
  }
  return {Geometry::polygon, {ring}};
}

// Taking the features out leaves the class empty, so the next run's pieces are counted alone.
std::vector<Shape> take_shapes(Class& cls) {
  std::vector<Shape> shapes;
  for (const auto& [id, feature] : std::exchange(cls.features, {}))
    shapes.push_back(memory_host::read_shape(feature.shape.data()));
  return shapes;
}

KN_Mbr box_of(const Shape& shape) {
  return memory_host::shape_box(memory_host::write_shape(shape).data());
}

// 1 to 4 in the order of the cells.
int quarter_of(const Shape& piece) {
  // Only upper bounds are compared, as a piece left of the centre ends at 50 and one right of it
  // begins there. A box from (50 50) to (70 90) gives 1 + 1 + 2 = 4.
  const KN_Mbr box = box_of(piece);
  return 1 + (box.xmax > 50) + 2 * (box.ymax > 50);
}

class SubdivideTest : public OperationTest {
 protected:
  // Cuts the first field, as the host lends it.
  KN_Status cut(Form form, KN_MemoryCache* memory, int32_t columns = 2, KN_OPTION option = kAny) {
    KN_Status status{};
    KN_Read_Class(*open_class(fields), nullptr, [&](KN_Feature area) {
      status = form(&area, 50, open_class(pieces), option, memory, columns, 2);
    });
    return status;
  }

  const SmallMachine machine;
  const std::vector<memory_host::Row> two_rows = {{{"name", "A"}}, {{"name", "B"}}};
  Class& fields = host.add_class("fields", KN_CLASS_AREAS);
  Class& pieces = host.add_class("pieces", KN_CLASS_AREAS);
};

TEST(SubdivideGrid, IsTheSmallestThatLeavesACellFewEnoughSegments) {
  // Segments are shared out evenly over the cells in whole numbers: 4003 / 4 is 1000 and fits,
  // 4004 / 4 is 1001 and needs 3 by 3. For 40'000, 36 cells would hold 1111 each and 49 hold 816,
  // hence 7. The dimension stops at 50, where 10'000'000 would want 100, and a negative limit
  // gives 50 too.
  const std::array<int32_t, 3> cases[] = {
      {5, 4, 2},         {4003, 1000, 2},        {4004, 1000, 3},
      {40'000, 1000, 7}, {10'000'000, 1000, 50}, {200'000'000, 3'000'000, 9},
      {4, -1, 50}};
  for (const auto& [segments, most, dimension] : cases)
    EXPECT_EQ(KN_Subdivide_Grid_Dimension(segments, most), dimension) << segments;
}

TEST_F(SubdivideTest, CopiesSmallAreasAndCutsLargeOnes) {
  fields.add({Geometry::polygon, {box(0, 0, 4, 4)}}, two_rows);
  fields.add({Geometry::polygon, {{{10, 0}, {10, 6}, {16, 6}, {16, 3}, {13, 0}, {10, 0}}}},
             two_rows);
  start();
  const auto subdivide = [&](KN_OPTION option, int32_t dimension) {
    pieces.features.clear();
    pieces.last_id = 0;
    return KN_Areas_Subdivide_For_Size(nullptr, 4, open_class(fields), open_class(pieces), option,
                                       dimension);
  };
  // With dimension 0 the grid follows from the limit of 4 segments. The square has 4 and is
  // copied; the other area has 5 and gets 2 by 2 cells of side 3, written row by row from the
  // bottom.
  ASSERT_EQ(subdivide(kAny, 0), KN_OK);
  EXPECT_EQ(drawings(pieces),
            (Drawings{"1 A+B (0 0, 0 4, 4 4, 4 0)", "2 A+B (10 0, 10 3, 13 3, 13 0)",
                      "3 A+B (13 0, 13 3, 16 3)", "4 A+B (10 3, 10 6, 13 6, 13 3)",
                      "5 A+B (13 3, 13 6, 16 6, 16 3)"}));
  ASSERT_EQ(subdivide(KN_OPTION_GEOMETRY_ONLY, 3), KN_OK);
  // One copy and the pieces of 3 by 3 cells. The copy keeps its two rows even when only geometry
  // is asked for.
  EXPECT_EQ(pieces.features.size(), 10u);
  for (const auto& [id, piece] : pieces.features) {
    EXPECT_EQ(piece.rows.size(), id == 1 ? 2u : 0u);
    EXPECT_EQ(piece.given_second_id, 0);
  }

  news();
  EXPECT_EQ(subdivide(KN_OPTION_PARTS_MULTI, 0).code, 230);
  EXPECT_EQ(news(), "x");
  // Holding a slot of the context makes the next operation fail with 31.
  const KN_OperationSlot taken(inside());
  EXPECT_EQ(subdivide(kAny, 0).code, 31);
}

TEST_F(SubdivideTest, CutsPiecesAgainOnlyWhenTheyOutgrowTheMemoryCache) {
  fields.has_z = pieces.has_z = true;
  Shape area = disc(400);
  area.has_z = true;
  fields.features[fields.add(area, two_rows)].parentage = {1, 1, 400, 77};
  start();
  const Memory memory = memory_for_shapes_of(1000);
  for (const Form form : kForms) {
    ASSERT_EQ(cut(form, nullptr), KN_OK);
    ASSERT_EQ(pieces.features.size(), 4u);
    for (int quarter = 1; const Shape& piece : take_shapes(pieces)) {
      // A quarter has 100 of the 400 segments, thus 101 vertices, then the centre and the closing
      // vertex.
      EXPECT_EQ(piece.parts[0].size(), 103u);
      EXPECT_EQ(quarter_of(piece), quarter++);
    }

    ASSERT_EQ(cut(form, memory.get()), KN_OK);
    ASSERT_EQ(pieces.features.size(), 16u);
    int32_t inherited = 0;
    for (const auto& [id, piece] : pieces.features) {
      EXPECT_TRUE(draw(piece).starts_with("A+B ("));
      for (std::size_t i = 2; i < piece.parentage.size(); i += 3) inherited += piece.parentage[i];
    }
    // Cutting the quarters again crosses the circle at 30 and 70 on both axes, where no vertex
    // lies. That makes two crossings in each of four quarters, and each crossing turns one segment
    // into two. The edges along the cuts inherit nothing.
    EXPECT_EQ(inherited, 400 + 8);
    double sum = 0;
    for (int i = 0; const Shape& piece : take_shapes(pieces)) {
      // Pieces that are too large are taken up again from the last quarter to the first.
      EXPECT_EQ(quarter_of(piece), 4 - i++ / 4);
      // New vertices on the outline keep height 3, as both ends of their segment have it; what
      // lies further in than 39 is not checked.
      for (const auto& at : piece.parts[0])
        EXPECT_TRUE(std::hypot(at.x - 50, at.y - 50) < 39 || at.z == 3);
      sum += shape_area(piece);
    }
    EXPECT_NEAR(sum, shape_area(area), 0.001 * outline_length(area));
  }
}

TEST_F(SubdivideTest, EndsAndKeepsTheAreaWhereCellsWouldCollapse) {
  fields.add({Geometry::polygon, {box(0, 0, 0.05, 0.004)}});
  start();
  KN_Feature area;
  area.shape = fields.features[1].shape.data();
  // No piece fits into one byte, so only the size of the cells can end the cutting. Eight equal
  // pieces fit three halvings of the length, to 0.00625; the height of 0.004 is too small to
  // divide.
  const Memory memory = memory_for_shapes_of(1);
  for (const Form form : kForms) {
    ASSERT_EQ(form(&area, 1, open_class(pieces), kAny, memory.get(), 2, 50), KN_OK);
    const std::vector<Shape> shapes = take_shapes(pieces);
    EXPECT_EQ(shapes.size(), 8u);
    for (const Shape& piece : shapes) EXPECT_NEAR(shape_area(piece), 0.05 * 0.004 / 8, 1e-6);
  }
}

TEST_F(SubdivideTest, CopiesAnAreaThatNoGridCanCut) {
  fields.add({Geometry::polygon, {box(0, 0, 0.004, 0.004)}});
  start();
  // Four segments exceed the limit of 3, so this area would be cut if its extent allowed a grid.
  ASSERT_EQ(
      KN_Areas_Subdivide_For_Size(nullptr, 3, open_class(fields), open_class(pieces), kAny, 0),
      KN_OK);
  EXPECT_EQ(pieces.features.at(1).shape, fields.features.at(1).shape);
}

// Also when the host stops it in any callback.
TEST_F(SubdivideTest, OneFeatureLeavesTheContextAsItWas) {
  fields.add(disc(400), two_rows);
  start();
  KN_Context& engine = inside();
  const KN_OperationSlot outer(engine, 2);
  KN_Progress_Set_Steps(engine, graph, 10);
  // Unusual values, so that a run that leaves its own settings behind shows in the comparison.
  engine.model.xy.scale = 123;
  engine.output.has_z = true;
  const auto state = [&] {
    return std::tuple(std::to_array(engine.channels.slots), engine.channels.current,
                      engine.model.xy.scale, engine.run_settings, engine.output.has_z,
                      engine.progress.suppressed, engine.progress.steps_total,
                      engine.progress.steps_done);
  };
  const Memory memory = memory_for_shapes_of(1000);
  KN_Feature area;
  area.shape = fields.features[1].shape.data();
  KN_Class* output = open_class(pieces);
  for (const Form form : kForms) {
    KN_Status status{7, 77};
    // Round n stops the n-th callback, and the counter then goes below zero and lets later ones
    // pass. The loop ends once a run has fewer callbacks than n and succeeds. Odd and even rounds
    // differ in the suppressed flag, so both of its values must survive.
    for (int stop_at = 1; !status.ok(); ++stop_at) {
      engine.progress.suppressed = stop_at % 2;
      const auto before = state();
      host.before_callback = [left = stop_at](const std::string&) mutable {
        return --left ? KN_OK : KN_Status{7, 77};
      };
      status = form(&area, 50, output, kAny, memory.get(), 2, 2);
      ASSERT_TRUE(status.ok() || status.code == 77) << status.code;
      ASSERT_EQ(state(), before);
    }
  }
  // The last counter has not run out, and would otherwise stop a callback after the test.
  host.before_callback = nullptr;
}

TEST_F(SubdivideTest, OneFeatureRefusesWhatItCannotCut) {
  Shape area = disc(8);
  area.has_ids = true;
  fields.add(area);
  start();
  KN_Feature shapeless;
  for (const Form form : kForms) {
    EXPECT_EQ(cut(form, nullptr, 0).code, 230);
    EXPECT_EQ(cut(form, nullptr, 2, KN_OPTION_PLANAR).code, 230);
    EXPECT_EQ(form(nullptr, 1, open_class(pieces), kAny, nullptr, 2, 2).code, 257);
    EXPECT_EQ(form(&shapeless, 1, open_class(pieces), kAny, nullptr, 2, 2).code, 257);
  }
  // Only the second function refuses an area with vertex ids; the first cuts the same area below.
  EXPECT_EQ(cut(KN_Areas_Subdivide_For_Size_DoArea2, nullptr).code, 366);
  EXPECT_EQ(news(), "");
  EXPECT_EQ(cut(KN_Areas_Subdivide_For_Size_DoArea, nullptr), KN_OK);
}

// With so coarse a graph every run makes a grid of its own, to fit its extent.
TEST_F(SubdivideTest, AWriterGoesOnUndisturbedAfterAnOversizedFeature) {
  host.params.xy_scale = 1000;
  fields.add(disc(400));
  fields.add({Geometry::polygon, {box(2001, 95, 2002, 96)}});
  host.params.extent.xmax = 3000;
  start();
  KN_Class* output = open_class(pieces);
  const auto written = [&](int32_t limit) {
    // The writer holds a bare pointer to the cache, which is declared first and so outlives it.
    const Memory memory = memory_for_shapes_of(3000);
    const KN_OperationSlot slot(inside());
    const auto image = KN_Load_Only_Input(*open_class(fields), nullptr, 16);
    const auto request = KN_Run_Setup(KN_Setup::Areas_Self_Planar, {.images = {image.get()}});
    const auto writer = KN_New_Writer(*request, *image);
    writer->memory_cache = memory.get();
    writer->upper_segments = writer->lower_segments = limit;
    KN_Write_Start(*writer, *output);
    KN_Write_Each_Record(*writer, ".poly", [&](int32_t, const KN_ResultHeader& header) {
      KN_ResultWriter_Assemble_Feature(*writer, header);
      KN_Write_Make_Feature(*writer, KN_SHAPE_POLYGON);
      KN_Write_Add_Or_Subdivide(*writer, *output, KN_Sink_Add(*output),
                                KN_Areas_Subdivide_For_Size_DoArea);
    });
    return take_shapes(pieces);
  };
  // At a limit of 401 the disc stays whole, at 400 it becomes four pieces. The small box is
  // written after it and must come out the same both times, although cutting the disc ran on
  // another grid in between.
  const std::vector<Shape> whole = written(401), divided = written(400);
  ASSERT_EQ(whole.size(), 2u);
  ASSERT_EQ(divided.size(), 5u);
  EXPECT_EQ(box_of(whole.back()).xmin, 2001);
  EXPECT_EQ(divided.back(), whole.back());
}

TEST(SubdivideLaws, PiecesLieInTheirCellsAndAddUpInBothForms) {
  for (const uint32_t seed : dense::seeds(80)) {
    dense::Random random(seed);
    dense::Graph data = random.graph({KN_CLASS_AREAS}, 1);
    data.layers[0].shapes = {random.area()};
    data.layers.push_back({KN_CLASS_AREAS});
    const Shape& whole = data.layers[0].shapes[0];
    const int32_t columns = random.between(1, 5), rows = random.between(1, 5);
    const KN_CellGrid grid = KN_CellGrid_Create(box_of(whole), columns, rows, data.tolerance);
    if (std::max(grid.envelope.xmax - grid.envelope.xmin, grid.envelope.ymax - grid.envelope.ymin) <
        6 * data.tolerance)
      continue;  // no run takes so small an extent
    SCOPED_TRACE(testing::Message()
                 << "seed " << seed << ' ' << grid.columns << 'x' << grid.rows << data);
    dense::Session session(data);
    KN_Feature area;
    area.shape = session.classes[0]->features[1].shape.data();

    // What is thinner than three tolerances may collapse.
    const double slack = 1.5 * data.tolerance * outline_length(whole);
    std::vector<double> areas[2];  // by form, of each cell
    for (int form = 0; form < 2; ++form) {
      ASSERT_EQ(kForms[form](&area, 1, session.open(1), kAny, nullptr, columns, rows), KN_OK);
      areas[form].resize(grid.cells());
      int64_t cell = 0;
      double sum = 0;
      for (const Shape& piece : take_shapes(*session.classes[1])) {
        // Pieces come in the order of the cells, but a cell may have none. Each piece moves on to
        // the next cell that holds it, with four tolerances to spare, so two pieces cannot share a
        // cell, and one out of order runs past the last cell and fails.
        do ASSERT_LE(++cell, grid.cells());
        while (
            !KN_Mbr_Contains(KN_Mbr_Widened(grid.cell(cell), 4 * data.tolerance), box_of(piece)));
        sum += areas[form][cell - 1] = shape_area(piece);
      }
      ASSERT_NEAR(sum, shape_area(whole), slack) << form;
    }
    // A cell without a piece counts as 0, so a piece made by one function alone must be
    // negligible.
    for (int64_t cell = 0; cell < grid.cells(); ++cell)
      ASSERT_NEAR(areas[0][cell], areas[1][cell], slack);
  }
}

}  // namespace
