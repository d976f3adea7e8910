// Melts the polygons of a file into one feature, followed by the numbers of the lines it covers.

#include "scene.h"

using namespace example;

namespace {

void dissolve(const Arguments& given) {
  Scene scene;
  Layer& input = scene.read("input", given[0]);
  Layer& output = scene.add("output", KN_CLASS_AREAS);
  scene.open();
  check(KN_Areas_Dissolve_Into_Feature(nullptr, input, output));
  print(output, {"input"});
}

}  // namespace

int main(int count, char** arguments) {
  return run(count, arguments, {"dissolve POLYGONS", {sample("fields.txt")}}, dissolve);
}
