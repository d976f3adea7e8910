/*
 * Checks when two shapes count as the same geometry, how malformed ones are refused, and who owns
 * the shapes that the engine makes. Comparison cases build shapes from vertex lists, turn them
 * into words and reduce the outcome to one number: 0 for equal, 1 for different, a negative code
 * for a failure. The later tests make a rectangle and free shapes registered in a context.
 */
#include <cmath>
#include <cstring>

#include "tests/support/host_session.h"

namespace {

using namespace memory_host;
using Ring = std::vector<Vertex>;

constexpr KN_Status engine(int32_t code) {
  return {2, code};
}

// Answers a failure as its negative code.
int32_t differ(const std::vector<int32_t>& a, const std::vector<int32_t>& b) {
  bool result = false;
  const KN_Status status = KN_Shape_Geometry_Compare(a.data(), b.data(), &result);
  return status.ok() ? result : -status.code;
}
int32_t differ(const Shape& a, const Shape& b) {
  return differ(write_shape(a), write_shape(b));
}

// A square whose vertices carry their own Z values, starting at corner `first`.
Ring square(double x, double y, int first = 0, bool reversed = false) {
  const Ring corners{{x, y, 1}, {x, y + 1, 2}, {x + 1, y + 1, 3}, {x + 1, y, 4}};
  Ring ring;
  // The index wraps at 4, so the fifth vertex repeats the first and closes the ring. With first =
  // 2 the corners run 2, 3, 0, 1, 2; reversed from 0 they run 0, 3, 2, 1, 0.
  for (int i = 0; i <= 4; ++i) ring.push_back(corners[(first + (reversed ? 4 - i : i)) % 4]);
  return ring;
}

TEST(ShapeCompare, Cases) {
  const auto polygon = [](std::vector<Ring> rings) {
    return Shape{Geometry::polygon, std::move(rings), true};
  };
  const auto line = [](Ring points) { return Shape{Geometry::polyline, {std::move(points)}}; };
  const auto lines = [](std::vector<Ring> parts) { return Shape{Geometry::polyline, parts}; };
  // Both diagonals have the box from (0, 0) to (1, 1), so parts cannot be paired by their boxes
  // alone and their vertices must decide.
  const Ring rising{{0, 0}, {1, 1}}, falling{{0, 1}, {1, 0}};
  const double nan = std::nan("");
  Ring raised = square(0, 0);
  // Vertex 2 is neither the first nor the closing one, so the ring stays closed and only one Z
  // differs, 2.5 against 3.
  raised[2].z = 2.5;
  struct Case {
    const char* name;
    Shape a, b;
    bool differ;
  };
  // Rings may start at another corner and parts may change places, but direction counts. Each part
  // can be matched only once, or rising and falling would equal falling twice. Coordinates compare
  // as numbers and not as bytes: 0.0 equals -0.0, and a NaN differs even from itself.
  const Case cases[] = {
      {"ring turned", polygon({square(0, 0)}), polygon({square(0, 0, 2)}), false},
      {"ring reversed", polygon({square(0, 0)}), polygon({square(0, 0, 0, true)}), true},
      {"another Z", polygon({square(0, 0)}), polygon({raised}), true},
      {"rings in another order", polygon({square(0, 0), square(3, 0), square(0, 3)}),
       polygon({square(0, 3, 1), square(0, 0), square(3, 0, 3)}), false},
      {"another ring", polygon({square(0, 0), square(1, 0), square(4, 4)}),
       polygon({square(0, 0), square(2, 0), square(4, 4)}), true},
      {"line", line({{0, 0}, {1, 1}, {2, 0}}), line({{0, 0}, {1, 1}, {2, 0}}), false},
      {"line reversed", line({{0, 0}, {1, 1}, {2, 0}}), line({{2, 0}, {1, 1}, {0, 0}}), true},
      {"parts with one box", lines({rising, falling}), lines({rising, falling}), false},
      {"those in another order", lines({rising, falling}), lines({falling, rising}), false},
      {"one of those twice", lines({rising, falling}), lines({falling, falling}), true},
      {"line and polygon", line(square(0, 0)), {Geometry::polygon, {square(0, 0)}}, true},
      {"zeros of both signs",
       {Geometry::point, {{{0.0, 1}}}},
       {Geometry::point, {{{-0.0, 1}}}},
       false},
      {"not a number", {Geometry::point, {{{nan, 1}}}}, {Geometry::point, {{{nan, 1}}}}, true},
      {"identifiers",
       {Geometry::multipoint, {{{0, 0, 0, 0, 1}}}, false, false, true},
       {Geometry::multipoint, {{{0, 0, 0, 0, 2}}}, false, false, true},
       true},
  };
  for (const Case& c : cases) EXPECT_EQ(differ(c.a, c.b), c.differ) << c.name;
}

TEST(ShapeCompare, MalformedShapes) {
  const std::vector<int32_t> good = write_shape({Geometry::polygon, {square(0, 0), square(3, 0)}});
  std::vector<int32_t> bad = good;
  bad[0] = 31;
  EXPECT_EQ(differ(bad, good), -71);
  // The shape has 10 points and its second ring starts at 5. These starts lie before the first
  // point or past the last.
  for (const int32_t start : {-1, 11, 1 << 30}) {
    bad = good;
    bad[12] = start;
    // Even a shape compared with itself is checked first, so identical words are no shortcut to
    // "equal".
    EXPECT_EQ(differ(bad, bad), -2);
    EXPECT_EQ(differ(good, bad), -2);
  }
  bad = good;
  bad[10] = -5;
  EXPECT_EQ(differ(bad, bad), -2);
}

TEST(ShapeRectangle, IsAClockwiseRing) {
  int32_t* words = nullptr;
  ASSERT_EQ(KN_Shape_Generate_Rectangle({0, 0, 2, 1}, &words), KN_OK);
  EXPECT_EQ(read_shape(words),
            (Shape{Geometry::polygon, {{{0, 0}, {0, 1}, {2, 1}, {2, 0}, {0, 0}}}}));
  // One type word, 8 for the box, 2 counts, 1 part start and 5 vertices of 4 words each make 32.
  EXPECT_EQ(shape_words(words), 32u);
  const KN_Mbr box = shape_box(words);
  EXPECT_TRUE(box.xmin == 0 && box.ymin == 0 && box.xmax == 2 && box.ymax == 1);
  // The words belong to the caller, who releases them with free.
  std::free(words);
}

class ShapeMemory : public HostSession {};

TEST_F(ShapeMemory, FreesOnlyWhatTheEngineMade) {
  ASSERT_EQ(host.open_context(&context), KN_OK);
  // Registers a block in a list of the context, as the engine's own shapes are, and returns its
  // address.
  const auto add = [](KN_PtrList<KN_ShapeCell>& list) {
    KN_ShapeCell* cell = KN_PtrList_Append(list, new KN_ShapeCell);
    return cell->words = static_cast<int32_t*>(std::malloc(4));
  };
  int32_t* kept = add(inside().shapes);
  int32_t* shape = add(inside().shapes);
  int32_t* parentage = add(inside().parentage_blocks);
  int32_t own = 5;
  // This address is on the stack and in no list. Freeing it would be undefined behaviour, so the
  // call may only set the pointer to null and still report success.
  int32_t* foreign = &own;

  EXPECT_EQ(KN_Shape_Free(context, &shape, &parentage), KN_OK);
  EXPECT_EQ(KN_Shape_Free(context, &foreign, nullptr), KN_OK);
  EXPECT_TRUE(!shape && !parentage && !foreign);
  ASSERT_EQ(inside().shapes.size(), 1);
  EXPECT_EQ(inside().shapes.items[0]->words, kept);
  EXPECT_EQ(inside().parentage_blocks.size(), 0);
  EXPECT_EQ(KN_Shape_Free(nullptr, &kept, nullptr), engine(KN_STATUS_NULL_CONTEXT));
}

}  // namespace
