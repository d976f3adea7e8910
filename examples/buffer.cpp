// Draws the land within a distance of the points, lines or polygons of a file. With "geodesic" the
// coordinates are longitudes and latitudes, and the distance is in metres on the earth. Without
// arguments it shows both.

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "scene.h"

using namespace example;

namespace {

constexpr KN_OPTION kUsual = KN_OPTION_DEFAULT;

// How far the chords of an arc may lie from it.
double chord_height(double distance) {
  // Taken from the size of the distance, so a negative one gives a positive height too. A distance
  // of 25000 allows 100.
  return std::abs(distance) / 250;
}

KN_Status in_plane(Layer& input, Layer& output, double distance) {
  const double chord = chord_height(distance);
  // The type of the input layer picks the call. Whatever is neither points nor lines is taken as
  // areas.
  switch (input.data.name.type) {
    case KN_CLASS_POINTS:
      return KN_Buffer_Points(nullptr, input, output, distance, chord, kUsual, kUsual, kUsual);
    case KN_CLASS_LINES:
      return KN_Buffer_Lines(nullptr, input, output, distance, chord, kUsual, kUsual, kUsual,
                             kUsual, kUsual);
    default:
      return KN_Buffer_Areas(nullptr, input, output, distance, chord, kUsual, kUsual, kUsual,
                             kUsual);
  }
}

// In degrees. It serves as the area of the geodesic calls, as the extent of their grid and as the
// bounds that input is checked against.
constexpr KN_Mbr kGlobe{-180, -90, 180, 90};

KN_Status on_earth(Layer& input, Layer& output, double metres) {
  const double chord = chord_height(metres);
  // The axis is in metres, and so are the distance and the chord height.
  const double axis = 6378137, flattening = 1 / 298.257223563, meridian = 0;
  switch (input.data.name.type) {
    case KN_CLASS_POINTS:
      return KN_Buffer_Points_Geodesic(&kGlobe, input, output, metres, chord, axis, flattening,
                                       meridian, kUsual, kUsual, kUsual);
    case KN_CLASS_LINES:
      return KN_Buffer_Lines_Geodesic(&kGlobe, input, output, metres, chord, axis, flattening,
                                      meridian, kUsual, kUsual, kUsual, kUsual, kUsual);
    default:
      return KN_Buffer_Areas_Geodesic(&kGlobe, input, output, metres, chord, axis, flattening,
                                      meridian, kUsual, kUsual, kUsual, kUsual);
  }
}

void buffer(const Arguments& given) {
  const double distance = number(given[1]);
  // A third argument is enough to ask for it, but the next check accepts no other word than
  // "geodesic".
  const bool geodesic = given.size() > 2;
  if (geodesic && given[2] != "geodesic")
    throw std::runtime_error(given[2] + " is not \"geodesic\"");
  Scene scene;
  Layer& input = scene.read("input", given[0]);
  Layer& output = scene.add("output", KN_CLASS_AREAS);
  const KN_Mbr box = scene.extent();
  // The larger of -xmin and xmax is the farthest reach to either side, so one comparison covers
  // both: from -190 to 20 gives 190, which is over 180.
  if (geodesic &&
      (std::max(-box.xmin, box.xmax) > kGlobe.xmax || std::max(-box.ymin, box.ymax) > kGlobe.ymax))
    throw std::runtime_error("a longitude or latitude lies off the globe");
  // A buffer in the plane can reach past its input by the distance, so the bare extent would be
  // too small for the grid. On the earth the whole globe is used whatever the input.
  scene.open(grid_for(geodesic ? kGlobe : scene.extent(2 * std::abs(distance))));
  // The layers are handed over only after the scene has been opened with its grid.
  check(geodesic ? on_earth(input, output, distance) : in_plane(input, output, distance));
  print(output);
}

}  // namespace

int main(int count, char** arguments) {
  // The sample file and the distance of 4 stand in when no arguments are given.
  return run(count, arguments, {"buffer SHAPES DISTANCE [geodesic]", {sample("roads.txt"), "4"}, 1},
             [count](const Arguments& given) {
               buffer(given);
               // A count of 1 is the program's name alone. The lambda captures it because the
               // arguments it receives may be the samples, which do not show whether the user gave
               // any.
               if (count == 1) buffer({sample("harbours.txt"), "25000", "geodesic"});
             });
}
