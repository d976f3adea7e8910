/*
 * Builds a small in-memory graph, validates it against a list of rules and turns the stored error
 * features into short texts that tests can compare. A Scene starts the engine and opens a context
 * when it is made, but opens the graph at the first validation, so settings of the context can
 * still be changed in between. Features are added by class number, and the errors are read back
 * from the host's error classes, not from the engine. Tally sums the pieces of one error, so a
 * text does not depend on how the engine split it.
 */
#pragma once

// A graph with two classes of each geometry and the three classes of errors, and what its errors
// come to.

#include <gtest/gtest.h>

#include <map>
#include <set>
#include <sstream>

#include "memory_host.h"
#include "tests/support/measures.h"
#include "tests/support/print_status.h"

namespace validation {

using memory_host::ErrorInfo;
using memory_host::Geometry;
using memory_host::Shape;
using memory_host::Vertex;

// Class numbers: areas, lines, points, errors.
enum : int32_t { A = 1, B, L, M, P, Q, kAreaErrors, kLineErrors, kPointErrors };

// The ring runs clockwise and repeats its first vertex to close.
inline Shape box(double x0, double y0, double x1, double y1) {
  return {Geometry::polygon, {{{x0, y0}, {x0, y1}, {x1, y1}, {x1, y0}, {x0, y0}}}};
}
inline Shape line(std::vector<Vertex> vertices) {
  return {Geometry::polyline, {std::move(vertices)}};
}
inline Shape point(double x, double y) {
  return {Geometry::point, {{{x, y}}}};
}

// One that does not ask for subtypes; its identifier is its type.
inline KN_RuleInstance rule(int32_t type, int32_t class1, int32_t class2 = 0) {
  // Without a second class the first stands in both places. As the identifier equals the type, two
  // rules of one type in a list would share their errors' texts.
  return {type, type, class1, class2 ? class2 : class1, 0, 0, 0, 0};
}

// What the features of each error add up to.
struct Tally {
  struct Sum {
    double area = 0, length = 0;
    // A multiset keeps points that coincide and sorts them, so the order in which they were stored
    // does not show.
    std::multiset<std::pair<double, double>> points;
  };
  std::map<ErrorInfo, Sum> errors;

  // As "3 A1 A2: area 50", the rule first and "-" for no feature.
  std::vector<std::string> texts() const {
    // Rounds to one decimal, so 49.96 becomes 50; adding 0.0 turns a negative zero into a plain
    // one.
    const auto rounded = [](double value) { return std::round(value * 10) / 10 + 0.0; };
    std::vector<std::string> all;
    for (const auto& [error, sum] : errors) {
      std::ostringstream text;
      text << error.rule;
      // Class 0 stands for no feature and gives "-". A class with identifier 0 is still written,
      // as in "A0" for an error of the class as a whole.
      for (const auto& [cls, id] : {std::pair{error.class1, error.id1}, {error.class2, error.id2}})
        cls ? text << ' ' << " ABLMPQ"[cls] << id : text << " -";
      text << ':';
      if (sum.area != 0) text << " area " << rounded(sum.area);
      if (sum.length != 0) text << " length " << rounded(sum.length);
      for (const auto& [x, y] : sum.points) text << " (" << x << ' ' << y << ')';
      all.push_back(text.str());
    }
    return all;
  }
};

constexpr KN_Mbr kEverywhere{-20, -20, 120, 120};

using ClassTypes = std::vector<KN_CLASS_TYPE>;
// The order has to match the class numbers above, because a Scene numbers its classes by their
// position here.
inline const ClassTypes kEveryType{
    KN_CLASS_AREAS,       KN_CLASS_POLYGONS,    KN_CLASS_LINES,
    KN_CLASS_ARCS,        KN_CLASS_POINTS,      KN_CLASS_NODES,
    KN_CLASS_AREA_ERRORS, KN_CLASS_LINE_ERRORS, KN_CLASS_POINT_ERRORS};

class Scene {
 public:
  explicit Scene(const ClassTypes& types = kEveryType, bool has_z = false) {
    // Names are single letters taken by position, enough for twelve classes. The error classes get
    // no heights even when the others do.
    for (const KN_CLASS_TYPE type : types)
      classes_.push_back(&host.add_class(std::string(1, " ABLMPQalpxyz"[classes_.size() + 1]), type,
                                         has_z && type < KN_CLASS_AREA_ERRORS));
    EXPECT_EQ(KN_Engine_Start(), KN_OK);
    EXPECT_EQ(host.open_context(&context), KN_OK);
    // Notes the writes in order as one character each; returning KN_OK lets them go ahead. The
    // function holds this scene's address, so a Scene must stay where it was made.
    host.before_callback = [this](const std::string& callback) {
      if (callback == "Class_Add_Feature") writes_ += '+';
      if (callback == "Class_Update_Feature") writes_ += '*';
      if (callback == "Class_Delete_Feature") writes_ += '-';
      return KN_OK;
    };
  }
  // The context closes before the engine stops, and the host is still alive meanwhile, as members
  // go after this body.
  ~Scene() {
    EXPECT_EQ(KN_Context_Close(context), KN_OK);
    EXPECT_EQ(KN_Engine_Stop(), KN_OK);
  }

  // Numbers start at 1; there is no check for 0 or one too high.
  memory_host::Class& operator[](int32_t number) { return *classes_[number - 1]; }

  void add(int32_t number, const Shape& shape, int32_t subtype = 0) {
    memory_host::Class& cls = (*this)[number];
    cls.features[cls.add(shape)].subtype = subtype;
  }
  void move(int32_t number, int64_t id, const Shape& shape) {
    (*this)[number].features.at(id).shape = write_shape(shape);
  }

  // Whatever the outcome, nothing stays out.
  KN_Status validate(std::vector<KN_RuleInstance> rules, const KN_Mbr& where = kEverywhere,
                     int32_t limit = KN_NO_ERROR_LIMIT, std::ostream* report = nullptr) {
    // The engine takes a list of pointers ended by null. They point into the by-value parameter,
    // which lives until the call returns.
    std::vector<KN_RuleInstance*> pointers;
    for (KN_RuleInstance& given : rules) pointers.push_back(&given);
    pointers.push_back(nullptr);
    const auto area = write_shape(box(where.xmin, where.ymin, where.xmax, where.ymax));
    const KN_Status status =
        KN_Graph_Validate(area.data(), graph(), pointers.data(), limit, report);
    EXPECT_EQ(host.open_iterators(), 0u);
    EXPECT_EQ(host.lent_features(), 0);
    return status;
  }

  KN_Graph* graph() {
    if (!graph_) {
      EXPECT_EQ(KN_Graph_Open(context, host.name, &graph_), KN_OK);
    }
    return graph_;
  }

  // Added, updated and deleted since the last time.
  std::string writes() { return std::exchange(writes_, {}); }

  std::vector<std::string> errors() const {
    Tally tally;
    for (const memory_host::Class* cls : classes_) {
      // Relies on the error types having the highest values.
      if (cls->name.type < KN_CLASS_AREA_ERRORS) continue;
      for (const auto& [id, feature] : cls->features) {
        const Shape shape = stored_shape(feature);
        Tally::Sum& sum = tally.errors[cls->errors.at(id)];
        if (shape.geometry == Geometry::polygon) sum.area += shape_area(shape);
        if (shape.geometry == Geometry::polyline) sum.length += outline_length(shape);
        if (shape.geometry == Geometry::point)
          sum.points.emplace(shape.parts[0][0].x, shape.parts[0][0].y);
      }
    }
    return tally.texts();
  }

  memory_host::MemoryHost host{kEverywhere};
  void* context = nullptr;

 private:
  std::vector<memory_host::Class*> classes_;
  KN_Graph* graph_ = nullptr;
  std::string writes_;
};

using Texts = std::vector<std::string>;

}  // namespace validation
