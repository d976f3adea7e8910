/*
 * Gives tests of single shapes a running context and short calls that take and return points
 * instead of raw words. SetUp opens the context and sets its grid; the simplified and verdict_of
 * helpers then call the engine with the current tolerance, which a test may change between calls.
 * Results belong to the engine until take copies and frees them, and TearDown fails a test that
 * leaves one behind.
 */
#pragma once

// A context with a grid for single shapes, and the operations on them in terms of points.

#include <sstream>

#include "tests/support/dense_data.h"
#include "tests/support/host_session.h"
#include "tests/support/measures.h"

class ShapeTest : public HostSession {
 protected:
  using Shape = memory_host::Shape;
  using Vertex = memory_host::Vertex;
  using Path = std::vector<Vertex>;
  using Words = std::vector<int32_t>;
  using Simplify = decltype(&KN_Shape_Simplify);

  static constexpr double kTolerance = 0.001;
  static constexpr KN_STYPE kAreas = KN_STYPE_AREAS, kLines = KN_STYPE_LINES,
                            kPlanarLines = KN_STYPE_PLANAR_LINES;

  void SetUp() override {
    HostSession::SetUp();
    ASSERT_EQ(host.open_context(&context), KN_OK);
    params.extent = KN_EMPTY_MBR;
    // Steps of 1 / 10,000 = 0.0001 are a tenth of kTolerance, so the grid is finer than what the
    // tests measure.
    params.x_origin = params.y_origin = params.z_origin = params.m_origin = -1000;
    params.xy_scale = params.z_scale = params.m_scale = 10'000;
    KN_Context_Set_Params(context, &params);
  }
  void TearDown() override {
    EXPECT_EQ(inside().shapes.size() + inside().parentage_blocks.size(), 0);
    HostSession::TearDown();
  }

  static Shape polygon(std::vector<Path> rings) {
    return {memory_host::Geometry::polygon, std::move(rings)};
  }
  static Shape line(std::vector<Path> parts) {
    return {memory_host::Geometry::polyline, std::move(parts)};
  }
  // Runs clockwise and closes itself, so it has five vertices.
  static Path square(double x, double y, double side) {
    return {{x, y}, {x, y + side}, {x + side, y + side}, {x + side, y}, {x, y}};
  }
  static Path backwards(const Path& path) { return {path.rbegin(), path.rend()}; }
  static std::string text(const Shape& shape) {
    std::ostringstream out;
    out.precision(10);
    // Named in full because the operator lives in another namespace than Shape and would not be
    // found by its argument.
    dense::operator<<(out, shape);
    return out.str();
  }

  // Gives a result back to the engine.
  Words take(int32_t*& shape) {
    // The words must be copied before the engine frees them.
    Words words(shape, shape + memory_host::shape_words(shape));
    KN_Shape_Free(context, &shape, nullptr);
    return words;
  }

  Words simplified(const Words& shape, KN_STYPE kind, KN_OPTION option = KN_OPTION_DEFAULT,
                   Simplify simplify = KN_Shape_Simplify) {
    int32_t* result = nullptr;
    EXPECT_EQ(simplify(context, shape.data(), nullptr, kind, option, tolerance, &result, nullptr),
              KN_OK);
    // A null result is read as "the given shape stands".
    return result ? take(result) : shape;
  }
  Shape simplified(const Shape& shape, KN_STYPE kind, KN_OPTION option = KN_OPTION_DEFAULT,
                   Simplify simplify = KN_Shape_Simplify) {
    return memory_host::read_shape(simplified(write_shape(shape), kind, option, simplify).data());
  }

  KN_SVALID_STATUS verdict_of(const Words& shape, KN_STYPE kind) {
    KN_SVALID_STATUS verdict{};
    EXPECT_EQ(KN_Shape_Validate(context, shape.data(), kind, tolerance, &verdict), KN_OK);
    return verdict;
  }

  KN_ContextParams params{};
  double tolerance = kTolerance;
};
