/*
 * Feeds the engine plain-text tables in place of shapefiles: segment lists without a suffix, chain
 * tables ending in .cx and ring tables ending in .px. The fixture writes each table next to a .bnd
 * file with its extent; the tests run an operation on it and compare areas, attributes or the
 * status. The first test instead reads back the tables that an overlay has just written.
 */
#include "tests/exchange/exchange_fixture.h"

namespace {

class TextTables : public ExchangeTest {
 protected:
  // The .bnd name is cut at the first dot, so t.cx and t.px share t.bnd. Without a dot, find
  // returns npos and the whole name is kept.
  FileLayer table(const std::string& name, const std::string& text) {
    text_file(name.substr(0, name.find('.')) + ".bnd", "0 1000 0 1000");
    return {text_file(name, text)};
  }
};

TEST_F(TextTables, ReadBackWithOneMorePolygonForEachGap) {
  prepare({areas(holed_squares()), areas({{square(8, 0, 4)}})}, OV_OP_OVERLAY, kEither);
  request.ChainSidesTable = request.PolygonAdjacencyTable = 1;
  set_name(request.OutputRoot, path("map"));
  ASSERT_EQ(run(), 0);
  text_file("map.bnd", "-1000000000 1000000000 -1000000000 1000000000");

  // The 2e9 grid units of the extent stand for 30 units of the input, so an area is divided by
  // this twice.
  constexpr double kScale = 2e9 / 30;
  for (const auto& [name, code] : {std::pair{"map.cx", OV_OP_SELECT},
                                   {"map.px", OV_OP_SELECT},
                                   {"map.cx", OV_OP_INTEGRATE},
                                   {"map.px", OV_OP_INTEGRATE}}) {
    ASSERT_EQ(run({{path(name)}}, code), 0) << name;
    Texts found;
    for (const Parts& polygon : shapes()) {
      // The sum is positive for clockwise rings and negative for the others, so holes subtract
      // themselves.
      double area = 0;
      for (const auto& ring : polygon)
        for (std::size_t i = 1; i < ring.size(); ++i)
          area += (ring[i].x * ring[i - 1].y - ring[i - 1].x * ring[i].y) / 2;
      found.push_back(std::to_string(std::lround(area / kScale / kScale)));
    }
    EXPECT_EQ(sorted(found), (Texts{"4", "6", "8", "8", "88", "94"})) << name;
  }
}

TEST_F(TextTables, SegmentListsEncloseFaces) {
  const FileLayer fences = table("fences",
                                 "1 0 0 0 0\r\n\n1 0 100 1 1 and more\n1 0 100 1 1\n"
                                 "1 +100 100 1 -1\n  \n1 100 0 1 1\n1 0 0 1 1" +
                                     std::string(100, ' ') + "7\n2 40 0 1 1\n2 40 100 1 1");
  ASSERT_EQ(run({fences}, OV_OP_POLYGONIZE), 0);
  EXPECT_EQ(measures(), (Texts{"4000.000", "6000.000"}));
  EXPECT_EQ(run({fences}), OV_SOURCE_TEXT);
}

TEST_F(TextTables, CoordinatesHave64Bits) {
  // 5000000000 is beyond the 32-bit limit of 2147483647. The triangle measures 100 * 100 / 2 =
  // 5000 and lies to the right of its chain, hence parent 2.
  const FileLayer far = table("far.cx",
                              "1 1 2 5000000000 0\n1 1 2 5000000000 100\n1 1 2 5000000100 0\n"
                              "1 1 2 5000000000 0\n");
  prepare({far}, OV_OP_SELECT).PolygonParentageTable = 1;
  ASSERT_EQ(run(), 0);
  EXPECT_EQ(attributes(), Texts{"1 5000.000"});
  EXPECT_EQ(rows("out.par"), Texts{"1 1 2"});
  EXPECT_EQ(ShapefileReader(path("out")).extent().xmin, 5e9);
}

TEST_F(TextTables, PolygonsMustBeClosed) {
  // The chains of polygon 2 run against each other, and miss by a grid unit.
  const std::string chains = "1 1 2 0 0\n1 1 2 0 100\n1 1 2 100 100\n2 2 1 1 0\n2 2 1 100 0\n";
  const std::string ring = "2 1 1 1 0 0\n2 1 1 1 0 100\n2 1 1 1 100 100\n";
  EXPECT_EQ(run({table("t.cx", chains)}, OV_OP_SELECT), OV_TEXT_OPEN);
  EXPECT_EQ(run({table("t.px", ring)}, OV_OP_SELECT), OV_TEXT_OPEN);
  EXPECT_EQ(run({table("t.px", "1 1 1 2 0 0\n1 1 1 2 100 100\n")}, OV_OP_SELECT), OV_TEXT_OPEN);
  // The new point closes the wide gap at 100 100. The one between 0 0 and 1 0 stays and is
  // bridged.
  ASSERT_EQ(run({table("t.cx", chains + "2 2 1 100 100")}, OV_OP_SELECT), 0);
  EXPECT_EQ(shapes().size(), 1u);
}

TEST_F(TextTables, RefuseBadRows) {
  // Limits are tried from both sides: layers 32 and -32 pass, 33 and -40 do not, and numbers of
  // chains, rings and polygons end below 268435456. Some rows break two rules at once and so fix
  // which one is reported, such as x before the chain number.
  const struct {
    const char *name, *text;
    int32_t status;
  } cases[] = {
      {"t", "", 0},
      {"t", "1 0 0 32 -32\n1 9 9 32 -32", 0},
      {"t", "1 0 0 1", OV_TEXT_OPEN},
      {"t", "1 0 0.5 1 1", OV_TEXT_OPEN},
      {"t", "1 0 0 33 1", OV_TEXT_LAYER},
      {"t", "1 9007199254740993 0 1 -40", OV_TEXT_LAYER},
      {"t.cx", "1 2 3          -51234567890123    2.500000    4", OV_TEXT_OPEN},
      {"t.cx", "268435456 9007199254740993 1 9007199254740993 0", OV_X_OUT_OF_RANGE},
      {"t.cx", "1 1 2 0 -9007199254740993", OV_Y_OUT_OF_RANGE},
      {"t.cx", "268435456 1 2 0 0", OV_TEXT_CHAIN},
      {"t.cx", "1 -268435456 2 0 0", OV_TEXT_LEFT_POLYGON},
      {"t.cx", "1 1 268435456 0 0", OV_TEXT_RIGHT_POLYGON},
      {"t.cx", "1 1 67108864 0 0\n1 1 2 9 9", OV_TOO_MANY_SEGMENTS},
      {"t.px", "268435456 1 1 1 0 0", OV_TEXT_POLYGON},
      {"t.px", "2 268435456 1 1 0 0", OV_TEXT_RING},
      {"t.px", "2 1 268435456 1 0 0", OV_TEXT_CHAIN},
      {"t.px", "2 1 1 268435456 0 0", OV_TEXT_LEFT_POLYGON},
  };
  for (const auto& [name, text, status] : cases)
    EXPECT_EQ(run({table(name, text)}, OV_OP_POLYGONIZE), status) << name << ": " << text;
  std::filesystem::remove(path("t.cx"));
  EXPECT_EQ(run({{path("t.cx")}}), OV_TEXT_OPEN);
  std::filesystem::create_directory(path("t.cx"));
  // Repeats the last request, now with a directory where the table should be.
  EXPECT_EQ(run(), OV_TEXT_OPEN);
}

}  // namespace
