// What files and a database cost beside the overlay itself: the intersection of two shapefiles of
// 100,000 parcels each, into a shapefile and into a layer of a local server.
//
// The time is that of the run into a shapefile. "read" and "write" are the seconds that its files
// take by themselves, "layer" those of the database output. The two shares compare them with the
// rest of the run.

#include <benchmark/benchmark.h>

#include <cstdlib>

#include "bench/measure.h"
#include "bench/parcels.h"
#include "tests/exchange/file_requests.h"
#include "tests/support/database_server.h"

namespace {

double run(OverlayControlData request) {
  return clock_seconds([&] {
    if (const int32_t status = KN_OVPROC_Overlay(&request).code)
      throw std::runtime_error("status " + std::to_string(status));
  });
}

FileLayer write_parcels(const std::string& name, bool turned) {
  std::vector<Parts> shapes;
  for (const Ring& ring : make_layer(kSizes[std::size(kSizes) - 1], turned))
    shapes.push_back({ring});
  return {write_shapefile(name, ShapefileType::polygon, shapes)};
}

template <class Take>
void read_shapes(const std::string& name, Take take) {
  ShapefileReader file(name);
  ShapefileShape shape;
  for (int32_t record = 0; record < file.records() && file.read(record, shape); ++record)
    take(shape);
}

double time_to_write(const std::string& result, const std::string& copy) {
  static constexpr ShapefileColumn kColumns[] = {{"ID", 7, 0}, {"Area", 10, 3}};
  std::vector<ShapefileShape> shapes;
  read_shapes(result, [&](const ShapefileShape& shape) { shapes.push_back(shape); });
  return clock_seconds([&] {
    ShapefileWriter file;
    file.create(copy, ShapefileType::polygon, kColumns);
    double id = 0;
    for (const ShapefileShape& shape : shapes) file.write(shape, {++id, shape.x[0]});
    file.close();
  });
}

void measure(benchmark::State& state, const std::filesystem::path& folder) {
  const DatabaseServer server(folder);
  OverlayControlData request =
      file_request({write_parcels(folder / "a", false), write_parcels(folder / "b", true)},
                   OV_OP_OVERLAY, "{SEL 1; SEL 2; AND}", folder / "out");
  request.Tolerance = 0.001;
  const double files = run(request);
  constexpr int kReadings = 3;  // twice for the extent
  const double read = kReadings * clock_seconds([&] {
                        for (const char* name : {"a", "b"})
                          read_shapes(folder / name, [](const ShapefileShape&) {});
                      });
  const double write = time_to_write(folder / "out", folder / "copy");
  const double rest = files - read - write;

  set_name(request.OutputRoot, "g");
  write_to_database(request, server.connection_file(), {KN_OUTPUT_POLY});
  const double layer = run(request) - read - rest;

  state.SetIterationTime(files);
  state.SetLabel(server.query("SELECT count(*) FROM d_g_mxregion_c") + " polygons");
  state.counters = {{"read", read},
                    {"write", write},
                    {"file_share", (read + write) / rest},
                    {"layer", layer},
                    {"layer_share", layer / rest}};
}

void exchange(benchmark::State& state) {
  std::string folder = std::filesystem::temp_directory_path() / "glenvorXXXXXX";
  if (!mkdtemp(folder.data()) || !KN_Engine_Start().ok()) return state.SkipWithError("no start");
  for (auto _ : state) measure(state, folder);
  KN_Engine_Stop();
  std::filesystem::remove_all(folder);
}
BENCHMARK(exchange)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
