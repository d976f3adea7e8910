/*
 * Overlays lines with areas and checks the direction of the written pieces, the rows they carry
 * and how they are grouped into features. overlay() does the whole passage from loading to
 * drawing, so a test adds lines and areas first and calls it once.
 */
#include "writers/line_overlay.h"

#include "tests/writers/writer_fixture.h"

namespace {

using WriteLines = void (*)(KN_ResultWriter&, KN_Class&);

constexpr WriteLines kSingle = KN_Write_Lines_Overlay_Areas_SinglePart;
constexpr WriteLines kMulti = KN_Write_Lines_Overlay_Areas_MultiPart;

class LineOverlayTest : public WriterTest {
 protected:
  Drawings overlay(KN_OPTION option, WriteLines write) {
    start();
    load(0, open_class(lines));
    load(1, open_class(areas));
    KN_Request_Setup(*request, KN_Setup::Lines_Overlay_Areas_Planar,
                     {.images = {images[0].get(), images[1].get()}, .option = option});
    run();
    // The references must be loaded before they can be indexed, and the writer comes after both.
    KN_Request_Load_Refs(*request, KN_Refs::Overlay, option);
    KN_Request_Index_Arc_Refs(*request);
    KN_ResultWriter writer(images[0].get(), images[1].get(), nullptr, nullptr, request.get());
    write(writer, *open_class(output));
    return drawings(output);
  }

  Class& lines = host.add_class("lines", KN_CLASS_LINES);
  Class& areas = host.add_class("areas", KN_CLASS_AREAS);
  Class& output = host.add_class("output", KN_CLASS_LINES);
};

struct LineCase {
  const char* name;
  std::vector<Part> lines;  // L, M, ...
  KN_OPTION option;
  WriteLines write;
  Drawings expected;
};

class LineCases : public LineOverlayTest, public testing::WithParamInterface<LineCase> {};

// The first two run along the left border of the area from x = 1 to 3. Going up it lies to the
// right, side 2; going down it lies to the left, side 1.
const Part kUp{{1, 0}, {1, 2}}, kDown{{1, 2}, {1, 0}}, kAcross{{0, 1}, {8, 1}};

// Lines that coincide become one piece with the rows of both, and the first one gives its
// direction and sides. Across has the area on both sides where it runs inside, from 1 to 3 and
// from 5 to 7; the multipart writer joins these two stretches in one feature and the three outside
// in another. Clip leaves out the area rows.
const LineCase kLineCases[] = {
    {"up", {kUp}, KN_OPTION_INTERSECTION, kSingle, {"L+2B (1 0, 1 2)"}},
    {"down", {kDown}, KN_OPTION_INTERSECTION, kSingle, {"L+1B (1 2, 1 0)"}},
    {"up_and_down", {kUp, kDown}, KN_OPTION_INTERSECTION, kSingle, {"L+M+2B (1 0, 1 2)"}},
    {"down_and_up", {kDown, kUp}, KN_OPTION_INTERSECTION, kMulti, {"L+M+1B (1 2, 1 0)"}},
    {"across",
     {kAcross},
     KN_OPTION_UNION,
     kMulti,
     {"L (0 1, 1 1) (3 1, 5 1) (7 1, 8 1)", "L+1B+2B (1 1, 3 1) (5 1, 7 1)"}},
    {"clip", {kAcross}, KN_OPTION_CLIP, kSingle, {"L (1 1, 3 1)", "L (5 1, 7 1)"}},
    {"outside", {{{0, 5}, {8, 5}}}, KN_OPTION_INTERSECTION, kMulti, {}},
};

}  // namespace

// The number before an area's name is its side.
TEST_P(LineCases, DrawsPiecesLikeTheirSource) {
  const LineCase& c = GetParam();
  // One feature with two parts, so both stretches inside have the same source.
  add(areas, "B", Geometry::polygon, {box(1, 0, 3, 2), box(5, 0, 7, 2)});
  for (char name = 'L'; const Part& line : c.lines)
    add(lines, std::string(1, name++), Geometry::polyline, {line});
  EXPECT_EQ(overlay(c.option, c.write), c.expected);
}

INSTANTIATE_TEST_SUITE_P(, LineCases, testing::ValuesIn(kLineCases),
                         [](const auto& info) { return info.param.name; });
