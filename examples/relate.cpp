// Lists which polygons, lines or points of one file stand in a relation to which polygons of
// another, by the numbers of their lines.

#include <cstdio>

#include "scene.h"

using namespace example;

namespace {

void relate(const Arguments& given) {
  const KN_OPTION relation = choose(given[1], {{"intersects", KN_OPTION_RELATE_INTERSECTS},
                                               {"disjoint", KN_OPTION_RELATE_DISJOINT},
                                               {"touches", KN_OPTION_RELATE_TOUCHES},
                                               {"crosses", KN_OPTION_RELATE_CROSSES},
                                               {"overlaps", KN_OPTION_RELATE_OVERLAPS},
                                               {"within", KN_OPTION_RELATE_WITHIN},
                                               {"equals", KN_OPTION_RELATE_EQUALS}});
  Scene scene;
  Layer& input = scene.read("input", given[0]);
  if (scene.read("polygons", given[2]).data.name.type != KN_CLASS_AREAS)
    check({KN_KIND_ENGINE, KN_STATUS_NOT_AREAS});
  scene.open();

  const int32_t kind = input.data.name.type;
  const auto with_areas = kind == KN_CLASS_AREAS   ? KN_Graph_Area_Relate_Area
                          : kind == KN_CLASS_LINES ? KN_Graph_Line_Relate_Area
                                                   : KN_Graph_Point_Relate_Area;
  check(with_areas(input, nullptr, relation));

  // The engine looks for partners in the whole graph, among the input's own polygons too.
  for (const KN_RelationTuple& pair : scene.host.relations)
    if (pair.class_b != pair.class_a)
      std::printf("%d %s %d\n", pair.id_a, given[1].c_str(), pair.id_b);
}

}  // namespace

int main(int count, char** arguments) {
  return run(
      count, arguments,
      {"relate SHAPES RELATION POLYGONS", {sample("roads.txt"), "crosses", sample("fields.txt")}},
      relate);
}
