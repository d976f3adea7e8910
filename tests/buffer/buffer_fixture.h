#pragma once

// A host with a class of each kind to buffer and two to take the results, and the distance law.

#include <cmath>
#include <filesystem>
#include <numbers>
#include <random>

#include "runtime/channels.h"
#include "tests/operations/operation_fixture.h"
#include "tests/support/dense_data.h"
#include "tests/support/measures.h"
#include "tests/support/small_machine.h"

using memory_host::Shape;
using memory_host::Vertex;
using memory_host::write_shape;

constexpr KN_OPTION kAny = KN_OPTION_DEFAULT;
constexpr KN_OPTION kPlanar = KN_OPTION_PLANAR, kNonPlanar = KN_OPTION_NON_PLANAR;
constexpr KN_OPTION kMulti = KN_OPTION_PARTS_MULTI, kSingle = KN_OPTION_PARTS_SINGLE;
constexpr KN_OPTION kUnion = KN_OPTION_UNION, kErase = KN_OPTION_ERASE;

constexpr double kCircle = 312.567;  // of radius 10 with 36 points

class BufferTest : public OperationTest {
 protected:
  // Opens the graph at the first call. The classes stay open.
  KN_Class* opened(const Class& cls) {
    if (!graph) start();
    KN_Class*& open = open_[&cls];
    return open ? open : open = open_class(cls);
  }

  static std::vector<Shape> shapes(const Class& cls) {
    std::vector<Shape> all;
    for (const auto& [id, feature] : cls.features) all.push_back(stored_shape(feature));
    return all;
  }

  // The parts of all features.
  static Shape together(const Class& cls) {
    Shape all{Geometry::polygon, {}};
    for (const Shape& shape : shapes(cls))
      all.parts.insert(all.parts.end(), shape.parts.begin(), shape.parts.end());
    return all;
  }

  static double area_of(const Class& cls) { return shape_area(together(cls)); }

  // Each callback refuses for good, from each of its calls on. The call must then answer with that,
  // and leave nothing open.
  template <class Call>
  void refuse_each_callback(KN_Status refusal, Call call) {
    const auto open_files = [] {
      return std::ranges::distance(std::filesystem::directory_iterator("/dev/fd"));
    };
    const auto files = open_files();
    for (int sound = 0, calls = INT32_MAX; sound < calls; ++sound) {
      std::string failing;
      calls = 0;
      host.before_callback = [&](const std::string& callback) {
        EXPECT_NE(callback, "Class_Close");
        const bool releases = callback == "Feature_Free" || callback.starts_with("Area_Delete");
        if (!releases && calls++ == sound) failing = callback;
        return callback == failing ? refusal : KN_OK;
      };
      const KN_Status status = call();
      EXPECT_EQ(status, failing.empty() ? KN_OK : refusal) << failing;
      if (!failing.empty()) calls = INT32_MAX;
      EXPECT_EQ(KN_ChannelCache_First_Free_Slot(inside()), 1);
      EXPECT_EQ(open_files(), files);
    }
    host.before_callback = nullptr;
  }

  SmallMachine machine;
  Class& areas = host.add_class("areas", 1);
  Class& lines = host.add_class("lines", 3);
  Class& points = host.add_class("points", 5);
  Class& new_areas = host.add_class("new_areas", 1);
  Class& new_lines = host.add_class("new_lines", 3);

 private:
  std::map<const Class*, KN_Class*> open_;
};

// A clockwise ring with radius(k) at its k-th vertex.
template <class Radius>
Part star(Vertex centre, int vertices, Radius radius) {
  Part ring;
  for (int k = 0; k < vertices; ++k) {
    const double angle = -2 * std::numbers::pi * k / vertices, r = radius(k);
    ring.push_back({centre.x + r * std::cos(angle), centre.y + r * std::sin(angle)});
  }
  ring.push_back(ring.front());
  return ring;
}

// A ring with bays of many depths, 3 wide.
inline Part comb_of_teeth() {
  Part comb{{0, -5}};
  for (int tooth = 0; tooth < 12; ++tooth) {
    const double x = 4 * tooth, height = 5 + tooth * 7 % 23;
    comb.insert(comb.end(), {{x, 0}, {x, height}, {x + 1, height}, {x + 1, 0}});
  }
  comb.insert(comb.end(), {{45, -5}, {0, -5}});
  return comb;
}

// How far a result strays from the places at which `beyond` is 0: the most by which a vertex or the
// middle of a segment misses them, or by which a sample point in the box lies on the wrong side.
// `beyond` is negative inside the true buffer and grows as a distance does.
template <class Beyond>
double buffer_error(const Shape& result, const KN_Mbr& box, Beyond beyond, int samples = 200) {
  double error = 0;
  for (const Vertex& at : dense::samples(result)) error = std::max(error, std::abs(beyond(at)));
  std::mt19937 numbers(1);
  std::uniform_real_distribution<double> x(box.xmin, box.xmax), y(box.ymin, box.ymax);
  for (int i = 0; i < samples; ++i) {
    const Vertex at{x(numbers), y(numbers)};
    const double truth = beyond(at);
    if ((dense::depth(at, result) > 0) != (truth < 0)) error = std::max(error, std::abs(truth));
  }
  return error;
}

// How far a vertex of one lies from the boundary of the other.
inline double departure(const Shape& one, const Shape& other) {
  double most = 0;
  for (const Part& ring : one.parts)
    for (const Vertex& at : ring) most = std::max(most, std::abs(dense::depth(at, other)));
  return most;
}
