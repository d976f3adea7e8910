// Intersects two shapefiles of polygons into a third; "RESULT.par" tells where each piece is from.
// Without arguments two files of data/ are intersected into the current folder.

#include <cstdio>
#include <iterator>

#include "glenvor/glenvor.h"

int main(int count, char** arguments) {
  const char* const samples[] = {SAMPLE_FOLDER "/fields.shp", SAMPLE_FOLDER "/soils.shp",
                                 "fields_and_soils"};
  const char* const* names = count == 1 ? samples : arguments + 1;
  if (count != 1 && count != 4) {
    std::fprintf(stderr, "Usage: shapefiles FIRST.shp SECOND.shp RESULT\n");
    return 2;
  }
  OverlayControlData request{};
  const auto set = [](auto& name, const char* text) {
    return std::snprintf(name, sizeof name, "%s", text) < std::ssize(name);
  };
  if (!set(request.InputFile[0], names[0]) || !set(request.InputFile[1], names[1]) ||
      !set(request.OutputRoot, names[2])) {
    std::fprintf(stderr, "A name is too long.\n");
    return 2;
  }
  request.LayerCount = 2;
  request.LayerType[0] = request.LayerType[1] = KN_LAYER_AREAS;
  request.Weight[0] = request.Weight[1] = 1;
  request.Rank[0] = request.Rank[1] = request.PointPreference = 1;
  request.OperationCode = OV_OP_OVERLAY;
  set(request.CodeFile, "{SEL 1; SEL 2; AND}");
  request.PolygonShapeOutput = request.PolygonParentageTable = 1;

  KN_Status status = KN_Engine_Start();
  if (status.ok()) status = KN_OVPROC_Overlay(&request);
  KN_Engine_Stop();
  if (status.ok())
    std::printf("%s.shp is written.\n", names[2]);
  else
    std::fprintf(stderr, "Failed with {%d, %d}, which glenvor/status.h names.\n", status.kind,
                 status.code);
  return !status.ok();
}
