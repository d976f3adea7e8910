// Judges each polygon or line of a file by itself, outside any graph, and mends it: each line of
// the output has the mended shape and what was wrong.

#include <iostream>

#include "scene.h"

using namespace example;

namespace {

const char* in_words(KN_SVALID_STATUS verdict) {
  switch (verdict) {
    case KN_SVALID_OK:
      return "sound";
    case KN_SVALID_CUT_OR_MERGED:
      return "crossed itself, or had vertices within the tolerance";
    case KN_SVALID_BOUNDARY_DIFFERS:
      return "ran a stretch twice";
    case KN_SVALID_WRONG_DIRECTION:
      return "had a ring the wrong way round";
    case KN_SVALID_NOT_PLANAR:
      return "met itself";
    default:
      return "unsound";
  }
}

void simplify(const Arguments& given) {
  Scene scene;
  const Class& shapes = scene.read("shapes", given[0]).data;
  if (shapes.name.type == KN_CLASS_POINTS) check({KN_KIND_ENGINE, KN_STATUS_SHAPE_WITHOUT_PARTS});
  const KN_STYPE kind = shapes.name.type == KN_CLASS_AREAS ? KN_STYPE_AREAS : KN_STYPE_PLANAR_LINES;

  // A context needs no callbacks for this, only a grid.
  const KN_GraphParams grid = grid_for(scene.extent());
  KN_ContextParams params{};
  params.extent = grid.extent;
  params.x_origin = grid.x_origin;
  params.y_origin = grid.y_origin;
  params.xy_scale = grid.xy_scale;
  params.z_scale = params.m_scale = 1;
  check(KN_Context_Open(&scene.context));
  KN_Context_Set_Params(scene.context, &params);

  const double tolerance = given.size() > 1 ? number(given[1]) : grid.xy_tolerance;
  for (const auto& [line, feature] : shapes.features) {
    KN_SVALID_STATUS verdict;
    int32_t* mended = nullptr;
    check(KN_Shape_Validate_And_Simplify(scene.context, feature.shape.data(), nullptr, tolerance,
                                         &verdict, kind, &mended, nullptr));
    std::cout << write_well_known_text(read_shape(mended)) << '\t' << in_words(verdict) << '\n';
    check(KN_Shape_Free(scene.context, &mended, nullptr));
  }
}

}  // namespace

int main(int count, char** arguments) {
  return run(count, arguments, {"simplify SHAPES [TOLERANCE]", {sample("tangled.txt")}, 1},
             simplify);
}
