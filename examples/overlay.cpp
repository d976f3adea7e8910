// Lays polygons over polygons, lines or points. A file holds one shape a line, as well-known text.
// Each result is followed by the numbers of the lines that it comes from, first in INPUT, then in
// POLYGONS.

#include "scene.h"

using namespace example;

namespace {

void overlay(const Arguments& given) {
  const KN_OPTION type = choose(given[0], {{"union", KN_OPTION_UNION},
                                           {"intersection", KN_OPTION_INTERSECTION},
                                           {"clip", KN_OPTION_CLIP},
                                           {"identity", KN_OPTION_IDENTITY},
                                           {"erase", KN_OPTION_ERASE},
                                           {"update", KN_OPTION_UPDATE},
                                           {"symdiff", KN_OPTION_SYMMETRIC_DIFFERENCE}});
  Scene scene;
  Layer& input = scene.read("input", given[1]);
  Layer& polygons = scene.read("polygons", given[2]);
  const int32_t kind = input.data.name.type;
  Layer& output = scene.add("output", kind);
  KN_GraphParams params = grid_for(scene.extent());
  if (given.size() > 3) params.xy_tolerance = number(given[3]);
  scene.open(params);

  const KN_OPTION usual = KN_OPTION_DEFAULT;
  if (kind == KN_CLASS_AREAS)
    check(KN_Areas_Overlay_With_Areas(nullptr, input, polygons, output, type, usual, usual, usual));
  else if (kind == KN_CLASS_LINES)
    check(KN_Lines_Overlay_With_Areas(nullptr, input, polygons, output, type, usual, usual));
  else
    check(KN_Points_Overlay_With_Areas(nullptr, input, polygons, output, type, usual, usual));
  print(output, {"input", "polygons"});
}

}  // namespace

int main(int count, char** arguments) {
  return run(count, arguments,
             {"overlay OPERATION INPUT POLYGONS [TOLERANCE]",
              {"union", sample("fields.txt"), sample("soils.txt")},
              1},
             overlay);
}
