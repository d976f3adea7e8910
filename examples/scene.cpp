/*
 * Carries an example program from its arguments to its printed result. `run` starts the engine
 * around a body, in which a Scene reads files into layers of a memory host, opens them for the
 * engine and hands the results to `print`. Each shape's line number becomes its identifier and an
 * attribute named after its layer, by which `print` finds the sources of a result. Layers must be
 * added before the scene is opened, as only those present then are opened. Failures travel as
 * exceptions, which `run` turns into a message and an exit code.
 */
#include "scene.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <set>
#include <sstream>
#include <stdexcept>
#include <string_view>

namespace example {

namespace {

struct Reason {
  KN_Status status;
  const char* words;
};

// What a user's input can cause.
constexpr Reason kReasons[] = {
    {{KN_KIND_ENGINE, KN_STATUS_MALFORMED_INPUT},
     "a shape is unsound, as a ring that is not closed"},
    {{KN_KIND_ENGINE, KN_STATUS_RELATION_OPTION}, "there is no such relation between these shapes"},
    {{KN_KIND_ENGINE, KN_STATUS_NOT_AREAS}, "polygons are needed here"},
    {{KN_KIND_ENGINE, KN_STATUS_NOT_LINES}, "lines are needed here"},
    {{KN_KIND_ENGINE, KN_STATUS_NOT_POINTS}, "points are needed here"},
    {{KN_KIND_ENGINE, KN_STATUS_SHAPE_WITHOUT_PARTS}, "polygons or lines are needed here"},
    {{KN_KIND_ENGINE, KN_STATUS_OVERLAY_TYPE}, "there is no such overlay of these shapes"},
    {{KN_KIND_ENGINE, KN_STATUS_RADIUS}, "the distance is 0"},
    {{KN_KIND_ENGINE, KN_STATUS_EMPTY_BUFFER}, "the distance is too small"},
    {{KN_KIND_ENGINE, KN_STATUS_EMPTY_CIRCLE}, "the distance is too small"},
    {{KN_KIND_PROCESSOR, OV_GRAPH_TOLERANCE}, "the tolerance must be above 0"},
    {{KN_KIND_PROCESSOR, OV_TOLERANCE_TOO_LARGE}, "the tolerance exceeds a fifth of the extent"},
    {{KN_KIND_PROCESSOR, OV_X_OUT_OF_RANGE}, "an x coordinate lies off the grid"},
    {{KN_KIND_PROCESSOR, OV_Y_OUT_OF_RANGE}, "a y coordinate lies off the grid"},
    {{KN_KIND_PROCESSOR, OV_CRACK_OVERFLOW}, "too many segments meet in one place"},
    {{KN_KIND_PROCESSOR, OV_GEODESIC_POLES}, "a buffer would cover both poles"},
    {{KN_KIND_PROCESSOR, OV_SOURCE_KIND}, "a file is of no kind that the engine reads"},
    {{KN_KIND_PROCESSOR, OV_TEXT_OPEN},
     "a name without \".shp\" is of a text table, and none opens"},
    {{KN_KIND_PROCESSOR, OV_SHAPEFILE_OPEN}, "a shapefile cannot be opened or made"},
    {{KN_KIND_PROCESSOR, OV_SHAPEFILE_READ}, "a shapefile is damaged"},
    {{KN_KIND_PROCESSOR, OV_SHAPEFILE_TYPE},
     "a shapefile is of a type that is not read here, as polygons with M alone"},
    {{KN_KIND_PROCESSOR, OV_SOURCE_TEXT}, "a file holds lines where polygons are needed"},
    {{KN_KIND_PROCESSOR, OV_SHAPEFILE_WRITE}, "the result cannot be written"},
};

// Left in place, these bytes would stand before the first shape's text.
constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";

KN_Mbr widened(const KN_Mbr& box, double margin) {
  return {box.xmin - margin, box.ymin - margin, box.xmax + margin, box.ymax + margin};
}

int32_t class_type(const Shape& shape) {
  if (shape.geometry == Geometry::polygon) return KN_CLASS_AREAS;
  return shape.geometry == Geometry::polyline ? KN_CLASS_LINES : KN_CLASS_POINTS;
}

// The set sorts the numbers and drops repeats: rows with 7, 3 and 7 give "3,7". Without a source
// in the layer the answer is "0", which no line has, as they count from 1. The attribute must be
// an int32_t, as Scene::read stores it, or std::get throws.
std::string source_lines(const Feature& feature, const std::string& layer) {
  std::set<int32_t> lines;  // an area has a row for each side of a line that it lies on
  for (const Row& row : feature.rows)
    for (const Attribute& attribute : row)
      if (attribute.name == layer) lines.insert(std::get<int32_t>(attribute.value));
  std::string text;
  for (const int32_t line : lines)
    text.append(text.empty() ? "" : ",").append(std::to_string(line));
  return text.empty() ? "0" : text;
}

}  // namespace

// A status that is not in kReasons still shows its kind and code, behind general words.
void check(KN_Status status) {
  if (status.ok()) return;
  const Reason* reason = std::ranges::find(kReasons, status, &Reason::status);
  std::ostringstream text;
  text << (reason != std::end(kReasons) ? reason->words : "the engine failed") << " (status "
       << status.kind << '/' << status.code << ')';
  throw std::runtime_error(text.str());
}

// The whole text must be used up: "0.5" reaches the end of the stream, while "0.5m" and "0.5 "
// stop short of it and are refused.
double number(const std::string& text) {
  std::istringstream stream(text);
  double value;
  if (!(stream >> value) || !stream.eof()) throw std::runtime_error(text + " is no number");
  return value;
}

std::string sample(const std::string& name) {
  return std::filesystem::path(__FILE__).parent_path() / "data" / name;
}

std::map<int32_t, Shape> read_shapes(const std::string& file) {
  std::ifstream stream(file);
  if (!stream) throw std::runtime_error(file + " cannot be read");
  std::map<int32_t, Shape> shapes;
  std::string text;
  for (int32_t line = 1; std::getline(stream, text); ++line) {
    if (line == 1 && text.starts_with(kByteOrderMark)) text.erase(0, kByteOrderMark.size());
    if (text.find_first_not_of(" \t\r") == std::string::npos) continue;
    try {
      shapes[line] = read_well_known_text(text);
      if (class_type(shapes[line]) != class_type(shapes.begin()->second))
        throw std::invalid_argument("another kind of shape than the first");
    } catch (const std::invalid_argument& refusal) {
      throw std::runtime_error(file + ", line " + std::to_string(line) + ": " + refusal.what());
    }
  }
  if (stream.bad()) throw std::runtime_error(file + " cannot be read");  // as a folder
  // Scene::read takes the layer's type from the first entry, so an empty map must not get out.
  if (shapes.empty()) throw std::runtime_error(file + " holds no shape");
  return shapes;
}

// One flat side widens both: a line from (0, 5) to (10, 5) gets the extent -1 to 11 by 4 to 6.
// Scale, origins and tolerance all follow from the widened box.
KN_GraphParams grid_for(KN_Mbr extent) {
  // A single point or a level line must have some room too.
  if (extent.xmin == extent.xmax || extent.ymin == extent.ymax) extent = widened(extent, 1);
  KN_GraphParams params{};
  params.extent = extent;
  const KN_OPTION precision = KN_OPTION_PRECISION_DOUBLE;
  check(KN_GetFenwoldConvParamsFromExtents(precision, &extent, 0, 1, 0, 1, &params.xy_scale,
                                           &params.x_origin, &params.y_origin, &params.z_scale,
                                           &params.z_origin, &params.m_scale, &params.m_origin));
  check(KN_Mbr_Get_Minimum_Tolerance(&extent, precision, &params.xy_tolerance));
  return params;
}

// Also runs when a check throws in a body. The context goes first, while the host that its
// callbacks reach still exists.
Scene::~Scene() {
  if (context) KN_Context_Close(context);
}

Layer& Scene::read(const std::string& name, const std::string& file) {
  const std::map<int32_t, Shape> shapes = read_shapes(file);
  Layer& layer = add(name, class_type(shapes.begin()->second));
  for (const auto& [line, shape] : shapes) {
    layer.data.last_id = line - 1;
    layer.data.add(shape, {{{name, line}}});
  }
  return layer;
}

// Callers hold on to earlier layers while they add more, so layers_ must be a container that keeps
// references valid when it grows.
Layer& Scene::add(const std::string& name, int32_t type) {
  layers_.push_back({host.add_class(name, type)});
  return layers_.back();
}

KN_Mbr Scene::extent(double margin) const {
  // This reversed box gives way to the first feature's on all four sides. Empty layers add
  // nothing, but at least one layer must hold a feature.
  KN_Mbr all{HUGE_VAL, HUGE_VAL, -HUGE_VAL, -HUGE_VAL};
  for (const Layer& layer : layers_) {
    for (const auto& [id, feature] : layer.data.features) {
      const KN_Mbr box = shape_box(feature.shape.data());
      all = {std::min(all.xmin, box.xmin), std::min(all.ymin, box.ymin),
             std::max(all.xmax, box.xmax), std::max(all.ymax, box.ymax)};
    }
  }
  return widened(all, margin);
}

void Scene::open(const KN_GraphParams& params) {
  // The engine asks the host for these through a callback, so they must be in place before the
  // graph is opened.
  host.params = params;
  check(host.open_context(&context));
  check(KN_Graph_Open(context, host.name, &graph));
  for (Layer& layer : layers_) check(KN_Class_Open(graph, layer.data.name, &layer.opened));
}

void print(const Layer& layer, const std::vector<std::string>& sources) {
  for (const auto& [id, feature] : layer.data.features) {
    std::cout << write_well_known_text(read_shape(feature.shape.data()));
    for (const std::string& source : sources) std::cout << '\t' << source_lines(feature, source);
    std::cout << '\n';
  }
}

// The samples stand in when no argument is given, and their number is also the least that is
// accepted: three samples and one optional argument allow 3 or 4. The exit code is 2 for a wrong
// count and 1 for a failure.
int run(int count, char** arguments, const Command& command,
        const std::function<void(const Arguments&)>& body) {
  const Arguments given = count > 1 ? Arguments(arguments + 1, arguments + count) : command.samples;
  const std::size_t needed = command.samples.size();
  if (given.size() < needed || given.size() > needed + command.optional) {
    std::cerr << "Usage: " << command.usage << '\n';
    return 2;
  }
  try {
    check(KN_Engine_Start());
    body(given);
    check(KN_Engine_Stop());
    return 0;
  } catch (const std::exception& failure) {
    std::cerr << failure.what() << '\n';
    // The status is dropped, since a throw from here would leave `run`. A Scene made in the body
    // is already gone, and its context with it.
    KN_Engine_Stop();
    return 1;
  }
}

KN_OPTION choose(const std::string& name, const std::map<std::string, KN_OPTION>& options) {
  if (options.contains(name)) return options.at(name);
  std::string text = name + " is none of:";
  for (const auto& [known, option] : options) text.append(" ").append(known);
  throw std::runtime_error(text);
}

}  // namespace example
