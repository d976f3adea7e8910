// Overlays two files of polygons:
//
//   overlay OPERATION INPUT OVERLAY [TOLERANCE]
//
// OPERATION is union, intersection, clip, identity, erase, update or symdiff. A file holds one
// polygon or multipolygon a line, as well-known text. Each result stands on a line with the numbers
// of the lines that it comes from, first in INPUT, then in OVERLAY; 0 stands for none. Without
// arguments two layers that lie beside this file are overlaid.

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <fstream>
#include <iostream>
#include <sstream>
#include <stdexcept>

#include "memory_host.h"
#include "well_known_text.h"

using namespace memory_host;

namespace {

const std::map<std::string, KN_OPTION> kOperations = {{"union", KN_OPTION_UNION},
                                                      {"intersection", KN_OPTION_INTERSECTION},
                                                      {"clip", KN_OPTION_CLIP},
                                                      {"identity", KN_OPTION_IDENTITY},
                                                      {"erase", KN_OPTION_ERASE},
                                                      {"update", KN_OPTION_UPDATE},
                                                      {"symdiff", KN_OPTION_SYMMETRIC_DIFFERENCE}};

constexpr KN_Mbr kNothing{HUGE_VAL, HUGE_VAL, -HUGE_VAL, -HUGE_VAL};

void check(KN_Status status) {
  if (!status.ok())
    throw std::runtime_error("status " + std::to_string(status.kind) + "/" +
                             std::to_string(status.code));
}

std::vector<Shape> read_file(const std::string& name) {
  std::ifstream file(name);
  if (!file) throw std::runtime_error(name + " cannot be read");
  std::vector<Shape> shapes;
  for (std::string line; std::getline(file, line);) {
    try {
      shapes.push_back(read_well_known_text(line));
    } catch (const std::invalid_argument& refusal) {
      throw std::runtime_error(name + ", line " + std::to_string(shapes.size() + 1) + ": " +
                               refusal.what());
    }
  }
  return shapes;
}

void widen(KN_Mbr& extent, const std::vector<Shape>& shapes) {
  for (const Shape& shape : shapes)
    for (const auto& ring : shape.parts)
      for (const Vertex& vertex : ring)
        extent = {std::min(extent.xmin, vertex.x), std::min(extent.ymin, vertex.y),
                  std::max(extent.xmax, vertex.x), std::max(extent.ymax, vertex.y)};
}

// The engine computes on a grid that the extent of the data decides.
void choose_grid(KN_GraphParams& params, const std::string& tolerance) {
  double unused;
  const KN_OPTION precision = KN_OPTION_PRECISION_DOUBLE;
  check(KN_GetFenwoldConvParamsFromExtents(precision, &params.extent, 0, 0, 0, 0, &params.xy_scale,
                                           &params.x_origin, &params.y_origin, &unused, &unused,
                                           &unused, &unused));
  check(KN_Mbr_Get_Minimum_Tolerance(&params.extent, precision, &params.xy_tolerance));
  if (tolerance.empty()) return;
  std::istringstream number(tolerance);
  if (!(number >> params.xy_tolerance) || !number.eof())
    throw std::runtime_error("the tolerance is no number");
}

// Result features carry the attributes of their sources: here the number of the source's line.
void fill(Class& layer, const std::string& name, const std::vector<Shape>& shapes) {
  int32_t line = 0;
  for (const Shape& shape : shapes) layer.add(shape, {{{name, ++line}}});
}

std::string sources(const Feature& feature, const std::string& layer) {
  std::string lines;
  for (const Row& row : feature.rows) {
    for (const Attribute& attribute : row) {
      if (attribute.name != layer) continue;
      if (!lines.empty()) lines += ',';
      lines += std::to_string(std::get<int32_t>(attribute.value));
    }
  }
  return lines.empty() ? "0" : lines;
}

void overlay(KN_OPTION operation, const std::string& input_file, const std::string& overlay_file,
             const std::string& tolerance) {
  const std::vector<Shape> inputs = read_file(input_file), overlays = read_file(overlay_file);
  KN_Mbr extent = kNothing;
  widen(extent, inputs);
  widen(extent, overlays);
  if (extent.xmin > extent.xmax) throw std::runtime_error("there are no polygons");
  MemoryHost host(extent);
  choose_grid(host.params, tolerance);
  Class& input = host.add_class("input", 1);
  Class& overlay = host.add_class("overlay", 1);
  Class& output = host.add_class("output", 1);
  fill(input, "input", inputs);
  fill(overlay, "overlay", overlays);

  void* context = nullptr;
  KN_Graph* graph = nullptr;
  KN_Class *input_class = nullptr, *overlay_class = nullptr, *output_class = nullptr;
  check(host.open_context(&context));
  check(KN_Graph_Open(context, host.name, &graph));
  check(KN_Class_Open(graph, input.name, &input_class));
  check(KN_Class_Open(graph, overlay.name, &overlay_class));
  check(KN_Class_Open(graph, output.name, &output_class));

  const auto start = std::chrono::steady_clock::now();
  check(KN_Areas_Overlay_With_Areas(nullptr, input_class, overlay_class, output_class, operation,
                                    KN_OPTION_DEFAULT, KN_OPTION_DEFAULT, KN_OPTION_DEFAULT));
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
  check(KN_Context_Close(context));

  for (const auto& [id, feature] : output.features)
    std::cout << write_well_known_text(read_shape(feature.shape.data())) << '\t'
              << sources(feature, "input") << '\t' << sources(feature, "overlay") << '\n';
  std::fprintf(stderr, "%zu and %zu features gave %zu in %.3f s\n", inputs.size(), overlays.size(),
               output.features.size(), time.count());
}

}  // namespace

int main(int count, char** arguments) {
  const std::string folder = SAMPLE_FOLDER;
  std::vector<std::string> given(arguments + 1, arguments + count);
  if (given.empty()) given = {"union", folder + "/fields.txt", folder + "/soils.txt"};
  const auto operation = kOperations.find(given[0]);
  if (given.size() < 3 || given.size() > 4 || operation == kOperations.end()) {
    std::fprintf(stderr,
                 "overlay union|intersection|clip|identity|erase|update|symdiff INPUT OVERLAY "
                 "[TOLERANCE]\n");
    return 2;
  }
  try {
    check(KN_Engine_Start());
    overlay(operation->second, given[1], given[2], given.size() > 3 ? given[3] : "");
    check(KN_Engine_Stop());
  } catch (const std::exception& failure) {
    std::fprintf(stderr, "%s\n", failure.what());
    return 1;
  }
}
