#pragma once

// The engine as a host sees it. The tests of this folder are linked against the shared library, and
// include nothing but its public headers and the example host.

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <sstream>
#include <string>
#include <tuple>
#include <vector>

#include "memory_host.h"
#include "tests/support/measures.h"
#include "tests/support/print_status.h"
#include "tests/support/scratch_user.h"

namespace library {

using namespace memory_host;

// All that a host stores.
struct Data {
  std::map<std::string, Class> classes;

  Class& add_class(const std::string& name, int32_t type, bool has_z = false) {
    Class& cls = classes[name];
    cls.name.type = type;
    cls.has_z = has_z;
    return cls;
  }
};

// A started engine with one context. Whatever data it is given must have the same classes.
class Session {
 public:
  Session(const Data& data, const KN_Mbr& extent) : host(extent) {
    for (const auto& [name, cls] : data.classes)
      stored_[name] = &host.add_class(name, cls.name.type);
    store(data);
    EXPECT_EQ(KN_Engine_Start(), KN_OK);
    EXPECT_EQ(host.open_context(&context), KN_OK);
    EXPECT_EQ(KN_Graph_Open(context, host.name, &graph), KN_OK);
  }
  ~Session() {
    EXPECT_EQ(KN_Context_Close(context), KN_OK);
    EXPECT_EQ(KN_Engine_Stop(), KN_OK);
    EXPECT_EQ(host.open_iterators(), 0u);
    EXPECT_EQ(host.lent_features(), 0);
  }

  // Opens the class anew, since an operation may have closed it.
  KN_Class* operator[](const std::string& name) {
    if (const auto found = opened.find(name); found != opened.end()) return found->second;
    KN_Class* cls = nullptr;
    EXPECT_EQ(KN_Class_Open(graph, stored(name).name, &cls), KN_OK);
    return cls;
  }
  Class& stored(const std::string& name) { return *stored_.at(name); }
  int32_t number(const std::string& name) const {
    return 1 + static_cast<int32_t>(std::distance(stored_.begin(), stored_.find(name)));
  }

  // A copy of the graph that has only these classes.
  KN_Graph* graph_of(std::initializer_list<const char*> names) {
    if (copy) return copy;
    KN_Graph* made = nullptr;
    EXPECT_EQ(KN_Graph_Copy_With_Empty_Class_Array(graph, &made), KN_OK);
    for (const char* name : names)
      EXPECT_EQ(KN_Graph_Add_ClassName(made, &stored(name).name), KN_OK);
    return made;
  }

  Data data() const {
    Data copy;
    for (const auto& [name, cls] : stored_) copy.classes[name] = *cls;
    return copy;
  }
  void store(Data data) {
    for (auto& [name, cls] : data.classes) {
      cls.name = stored(name).name;
      stored(name) = std::move(cls);
    }
    host.relations.clear();
  }

  // Every feature to the last bit, and the relations. The identifiers are left out and the lines
  // sorted, since tracks hand their results over in any order.
  std::vector<std::string> contents() const {
    std::vector<std::string> lines;
    for (const auto& [name, cls] : stored_)
      for (const auto& [id, feature] : cls->features) lines.push_back(name + text_of(feature));
    std::sort(lines.begin(), lines.end());
    for (const KN_RelationTuple& t : host.relations)
      lines.push_back(testing::PrintToString(std::tuple(t.class_a, t.id_a, t.class_b, t.id_b)));
    return lines;
  }

  MemoryHost host;
  void* context = nullptr;
  KN_Graph* graph = nullptr;
  KN_Class* tiles = nullptr;  // takes the outlines of tiles

  // Handed out in place of classes newly opened and graphs newly copied.
  std::map<std::string, KN_Class*> opened;
  KN_Graph* copy = nullptr;

 private:
  static std::string text_of(const Feature& feature) {
    std::ostringstream text;
    text.precision(17);
    for (const std::vector<Vertex>& part : stored_shape(feature).parts) {
      text << " |";
      for (const Vertex& at : part) text << ' ' << at.x << ',' << at.y << ',' << at.z;
    }
    for (const Row& row : feature.rows) text << " [" << value_in<std::string>(row, "name") << ']';
    return text.str();
  }

  std::map<std::string, Class*> stored_;
};

inline std::vector<Vertex> ring_of(const KN_Mbr& box) {
  return {{box.xmin, box.ymin},
          {box.xmin, box.ymax},
          {box.xmax, box.ymax},
          {box.xmax, box.ymin},
          {box.xmin, box.ymin}};
}

// With a name of its own, and, where the class has Z, on a slope.
inline void add(Class& cls, Geometry geometry, std::vector<Vertex> vertices) {
  if (cls.has_z)
    for (Vertex& at : vertices) at.z = at.x / 2 + at.y / 4;
  const std::string name = std::to_string(cls.name.type) + '.' + std::to_string(cls.last_id + 1);
  cls.add({geometry, {vertices}, cls.has_z}, {{{"name", name}}});
}

// Has the processor copy the polygons of a coverage into a shapefile beside it.
inline KN_Status copy_to_shapefile(const std::string& coverage, const std::string& root) {
  OverlayControlData request{};
  request.LayerCount = 1;
  (coverage + ".cov").copy(request.InputFile[0], KN_NAME_SIZE - 1);
  root.copy(request.OutputRoot, KN_NAME_SIZE - 1);
  request.LayerType[0] = KN_LAYER_AREAS;
  request.Weight[0] = request.Rank[0] = request.PointPreference = request.PolygonShapeOutput = 1;
  request.OperationCode = OV_OP_OVERLAY;
  return KN_OVPROC_Overlay(&request);
}

}  // namespace library
