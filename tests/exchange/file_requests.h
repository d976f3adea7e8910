/*
 * Turns lists of coordinates into shapefiles on disk and lists of such files into filled requests.
 * The name that the writer answers goes into a layer, and the layers, an operation and a selection
 * become a request that starts from zeros, so whatever is not set here is off. Output to a
 * database is added to a finished request.
 */
#pragma once

// Shapefiles written by hand, and requests over them with the least that a request must hold.

#include <string>
#include <vector>

#include "glenvor/glenvor.h"
#include "platform/shapefile.h"
#include "shapes.h"

using Parts = std::vector<std::vector<memory_host::Vertex>>;

// Answers the name of the source. A shape without parts is a null shape.
inline std::string write_shapefile(const std::string& name, ShapefileType type,
                                   const std::vector<Parts>& shapes) {
  static constexpr ShapefileColumn kColumns[] = {{"N", 1, 0}};
  const bool has_parts = type == ShapefileType::polyline || type == ShapefileType::polygon ||
                         type == ShapefileType::polygon_z;
  ShapefileWriter file;
  file.create(name, type, kColumns);
  for (const Parts& parts : shapes) {
    ShapefileShape shape;
    for (const auto& part : parts) {
      // The start of a part is the number of points before it, so it is noted before they are
      // added. Types without parts get their points in one run.
      if (has_parts) shape.part_starts.push_back(shape.points());
      for (const memory_host::Vertex& at : part) {
        shape.x.push_back(at.x);
        shape.y.push_back(at.y);
      }
    }
    file.write(shape, {0});
  }
  file.close();
  return name + ".shp";
}

inline void set_name(char (&field)[KN_NAME_SIZE], const std::string& text) {
  // Copying answers how many characters it took, which is where the terminator belongs; longer
  // text is cut to fit.
  field[text.copy(field, KN_NAME_SIZE - 1)] = 0;
}

struct FileLayer {
  std::string source;
  int32_t type = KN_LAYER_AREAS;
};

inline OverlayControlData file_request(const std::vector<FileLayer>& layers, OvOpCode code,
                                       const char* selection, const std::string& root) {
  OverlayControlData request{};
  for (const FileLayer& layer : layers) {
    // The count before the increment is the layer's index, so all arrays of the request stay in
    // step.
    const int32_t k = request.LayerCount++;
    set_name(request.InputFile[k], layer.source);
    request.LayerType[k] = layer.type;
    request.Weight[k] = request.Rank[k] = 1;
  }
  request.PointPreference = 1;
  request.OperationCode = code;
  set_name(request.CodeFile, selection);
  set_name(request.OutputRoot, root);
  return request;
}

inline void write_to_database(OverlayControlData& request, const std::string& connection_file,
                              const std::vector<KN_OUTPUT_TYPE>& types) {
  request.DatabaseOutput = 1;
  set_name(request.ConnectionFile, connection_file);
  set_name(request.Dataset, "d");
  for (std::size_t k = 0; k < 3; ++k) {
    // All three outputs are set, those beyond the given types to none.
    request.FeatureType[k] = k < types.size() ? types[k] : KN_OUTPUT_NONE;
    set_name(request.OutputName[k], "c");
  }
}
