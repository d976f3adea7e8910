// Intersects two shapefiles of polygons into a third; "RESULT.par" tells where each piece is from.
// Without arguments two files of data/ are intersected into the current folder. The engine reads
// and writes the files itself, so no host is needed.

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <stdexcept>

#include "scene.h"

using namespace example;

namespace {

void set(char (&field)[KN_NAME_SIZE], const std::string& text) {
  if (text.size() >= sizeof field) throw std::runtime_error(text + " is too long");
  field[text.copy(field, text.size())] = 0;
}

// The engine would put the result in its place.
void refuse_source_as_result(const std::string& source, const std::string& root) {
  std::error_code missing;
  if (std::filesystem::equivalent(source, root + ".shp", missing))
    throw std::runtime_error("the result would replace " + source);
}

void intersect(const Arguments& given) {
  OverlayControlData request{};
  request.LayerCount = 2;
  for (const int layer : {0, 1}) {
    if (!std::ifstream(given[layer])) throw std::runtime_error(given[layer] + " cannot be read");
    refuse_source_as_result(given[layer], given[2]);
    set(request.InputFile[layer], given[layer]);
    request.LayerType[layer] = KN_LAYER_AREAS;
    request.Weight[layer] = request.Rank[layer] = 1;
  }
  request.PointPreference = 1;
  request.OperationCode = OV_OP_OVERLAY;
  set(request.CodeFile, "{SEL 1; SEL 2; AND}");
  set(request.OutputRoot, given[2]);
  request.PolygonShapeOutput = request.PolygonParentageTable = 1;
  check(KN_OVPROC_Overlay(&request));
  std::printf("%s.shp is written.\n", request.OutputRoot);
}

}  // namespace

int main(int count, char** arguments) {
  return run(count, arguments,
             {"shapefiles FIRST.shp SECOND.shp RESULT",
              {sample("fields.shp"), sample("soils.shp"), "fields_and_soils"}},
             intersect);
}
