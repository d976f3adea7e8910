#pragma once

// Runs the processor over classes of the memory host and shows what the writers make of the
// results.

#include <algorithm>
#include <sstream>

#include "host/add_feature.h"
#include "host/feature_loop.h"
#include "ovproc/run/run.h"
#include "request/setups.h"
#include "runtime/channels.h"
#include "tests/support/host_session.h"
#include "writers/result_features.h"

using memory_host::Class;
using memory_host::Feature;
using memory_host::Geometry;
using Part = std::vector<memory_host::Vertex>;
using Drawings = std::vector<std::string>;

inline Part box(double xmin, double ymin, double xmax, double ymax, double z = 0) {
  return {{xmin, ymin, z}, {xmin, ymax, z}, {xmax, ymax, z}, {xmax, ymin, z}, {xmin, ymin, z}};
}

inline Part reversed(Part ring) {
  std::ranges::reverse(ring);
  return ring;
}

// Each feature has an attribute with its name.
inline int64_t add(Class& cls, const std::string& name, Geometry geometry,
                   std::vector<Part> parts) {
  return cls.add({geometry, std::move(parts), cls.has_z}, {{{"name", name}}});
}

// "A+B (0 0, 0 1, 1 1)(5 5, 5 6, 6 6)": the names of the sources, after them the parts in the order
// of their first points. Rings start at their lowest point and are not closed.
inline std::string draw(const Feature& feature) {
  std::ostringstream out;
  for (const char* joint = ""; const memory_host::Row& row : feature.rows) {
    out << joint;
    joint = "+";
    for (const memory_host::Attribute& attribute : row) {
      if (attribute.name == "name") out << std::get<std::string>(attribute.value);
      if (attribute.name == "$SideCode") out << std::get<int32_t>(attribute.value);
    }
  }

  const memory_host::Shape shape = memory_host::read_shape(feature.shape.data());
  std::vector<std::string> parts;
  for (Part part : shape.parts) {
    if (shape.geometry == Geometry::polygon) {
      part.pop_back();
      const auto lower = [](const auto& a, const auto& b) {
        return std::pair(a.x, a.y) < std::pair(b.x, b.y);
      };
      std::rotate(part.begin(), std::min_element(part.begin(), part.end(), lower), part.end());
    }
    std::ostringstream drawn;
    for (const char* joint = ""; const memory_host::Vertex& at : part) {
      drawn << joint << at.x << ' ' << at.y;
      if (shape.has_z) drawn << ' ' << at.z;
      joint = ", ";
    }
    parts.push_back(" (" + drawn.str() + ")");
  }
  std::sort(parts.begin(), parts.end());
  for (const std::string& part : parts) out << part;
  return out.str();
}

// The whole status that a call throws.
template <class Call>
KN_Status thrown(Call&& call) {
  try {
    call();
    return KN_OK;
  } catch (...) {
    return KN_Exception_Status();
  }
}

class WriterTest : public HostSession {
 protected:
  // Opens the graph with its classes and notes every change that the engine makes.
  void start() {
    open_graph();
    ASSERT_EQ(KN_ChannelCache_Create(inside(), 1), 1);
    for (auto& image : images) image = std::make_unique<KN_ClassImage>(inside());
    request = std::make_unique<KN_OverlayRequest>(&inside());
    host.before_callback = [this](const std::string& callback) {
      for (const char* noted : {"Fid_Get_New", "Add_Feature", "Update_Feature", "Delete_Feature"})
        if (callback.ends_with(noted)) ++calls[noted];
      return callback == refused ? KN_Status{7, 77} : KN_OK;
    };
  }

  void load(int image, KN_Class* cls) {
    const KN_FeatureClass described = KN_Class_Describe(*cls);
    KN_ClassImage_Open_Tables(*images[image], *graph, described.kind);
    void* iterator = nullptr;
    KN_Check(KN_Table_Get_Feature_Iterator(context, cls->handle, &iterator));
    KN_For_Each_Feature(inside(), iterator, [&](const KN_Feature& feature) {
      KN_ClassImage_Add_Feature(*images[image], described, feature);
    });
    KN_ClassImage_Finish_Tables(*images[image]);
  }

  void run() { ASSERT_EQ(Ovproc_Run(request->control), KN_OK); }

  Drawings drawings(const Class& cls) {
    Drawings drawn;
    for (const auto& [id, feature] : cls.features) drawn.push_back(draw(feature));
    return drawn;
  }
  // With their identifiers.
  Drawings numbered(const Class& cls) {
    Drawings drawn;
    for (const auto& [id, feature] : cls.features)
      drawn.push_back(std::to_string(id) + " " + draw(feature));
    return drawn;
  }

  void TearDown() override {
    request.reset();
    for (auto& image : images) image.reset();
    KN_ChannelCache_Destroy(inside(), 1);
    HostSession::TearDown();
  }

  std::unique_ptr<KN_ClassImage> images[3];
  std::unique_ptr<KN_OverlayRequest> request;
  std::map<std::string, int> calls;
  std::string refused;  // the callback that the host answers with {7, 77}
};
