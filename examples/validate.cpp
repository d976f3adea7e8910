// Checks that the polygons of a file do not overlap, and that the ends of the lines of another are
// connected. Each error is followed by its rule and the numbers of the lines at fault.

#include <cstdlib>
#include <iostream>
#include <memory>

#include "scene.h"

using namespace example;

namespace {

void print_errors(const Layer& layer, const char* rule) {
  for (const auto& [id, feature] : layer.data.features) {
    const ErrorInfo& error = layer.data.errors.at(id);
    std::cout << write_well_known_text(read_shape(feature.shape.data())) << '\t' << rule << '\t'
              << error.id1;
    if (error.class2) std::cout << ',' << error.id2;
    std::cout << '\n';
  }
}

void validate(const Arguments& given) {
  Scene scene;
  if (scene.read("polygons", given[0]).data.name.type != KN_CLASS_AREAS)
    check({KN_KIND_ENGINE, KN_STATUS_NOT_AREAS});
  if (scene.read("lines", given[1]).data.name.type != KN_CLASS_LINES)
    check({KN_KIND_ENGINE, KN_STATUS_NOT_LINES});
  Layer& overlaps = scene.add("area errors", KN_CLASS_AREA_ERRORS);
  scene.add("line errors", KN_CLASS_LINE_ERRORS);
  Layer& loose_ends = scene.add("point errors", KN_CLASS_POINT_ERRORS);
  scene.open(grid_for(scene.extent(1)));

  // Rules name classes by their places in the graph.
  KN_RuleInstance apart{KN_RULE_AREAS_APART, 1, 1, 1, 0, 0, 0, 0};
  KN_RuleInstance connected{KN_RULE_ENDS_CONNECTED, 2, 2, 2, 0, 0, 0, 0};
  KN_RuleInstance* rules[] = {&apart, &connected, nullptr};

  int32_t* rectangle = nullptr;
  check(KN_Shape_Generate_Rectangle(scene.host.params.extent, &rectangle));
  const std::unique_ptr<int32_t, void (*)(void*)> area(rectangle, std::free);
  check(KN_Graph_Validate(area.get(), scene.graph, rules, KN_NO_ERROR_LIMIT, nullptr));
  print_errors(overlaps, "overlap");
  print_errors(loose_ends, "loose end");
}

}  // namespace

int main(int count, char** arguments) {
  return run(count, arguments,
             {"validate POLYGONS LINES", {sample("surveyed.txt"), sample("roads.txt")}}, validate);
}
