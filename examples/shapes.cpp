/*
 * Turns a Shape, whose vertices are grouped in parts, into one flat run of 32-bit words and back.
 * Writing lays down type, box, counts, part starts, x and y, then the Z, M and identifier blocks
 * where present. Reading goes through read_header, which decodes type and counts into a Header,
 * whose methods give the offsets and length of what follows. Writer and Header know the layout
 * separately, so a change to one needs the same change in the other.
 */
#include "shapes.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

namespace memory_host {

namespace {

struct Type {
  uint32_t word;
  Geometry geometry;
  bool z, m;
};

// The whole word must match here, and the number alone settles which blocks follow: 19 is a
// polygon with Z, 15 one with Z and M.
constexpr Type kTypes[] = {
    {1, Geometry::point, false, false},      {9, Geometry::point, true, false},
    {11, Geometry::point, true, true},       {21, Geometry::point, false, true},
    {8, Geometry::multipoint, false, false}, {20, Geometry::multipoint, true, false},
    {18, Geometry::multipoint, true, true},  {28, Geometry::multipoint, false, true},
    {3, Geometry::polyline, false, false},   {10, Geometry::polyline, true, false},
    {13, Geometry::polyline, true, true},    {23, Geometry::polyline, false, true},
    {5, Geometry::polygon, false, false},    {19, Geometry::polygon, true, false},
    {15, Geometry::polygon, true, true},     {25, Geometry::polygon, false, true},
};

// The types that can carry point identifiers, in their low byte.
constexpr Type kGeneralTypes[] = {
    {50, Geometry::polyline, false, false},
    {51, Geometry::polygon, false, false},
    {52, Geometry::point, false, false},
    {53, Geometry::multipoint, false, false},
};
constexpr uint32_t kZ = 0x80000000, kM = 0x40000000, kCurves = 0x20000000, kIds = 0x10000000;
constexpr uint32_t kModifiers = 0x3f000000;

// What the first words of a shape say about the rest.
struct Header {
  Geometry geometry;
  bool z, m, ids, curve_count;
  int32_t parts, points;

  bool has_parts() const { return geometry == Geometry::polyline || geometry == Geometry::polygon; }
  // The type word and eight words of box come first, then the point count, or both counts and one
  // start for each part. A point has only the type before its x.
  std::size_t xy() const { return geometry == Geometry::point ? 1 : has_parts() ? 11 + parts : 10; }
  // The range of a point's values is left out.
  std::size_t value_words() const { return (geometry == Geometry::point ? 0 : 4) + 2 * points; }
  // A plain polygon of one ring and 5 points takes 12 + 20 = 32 words. Z adds 4 for the range and
  // 10 for the values, which makes 46.
  std::size_t words() const {
    return xy() + 4 * points + (z + m) * value_words() + curve_count + (ids ? points : 0);
  }
};

Header read_header(const int32_t* words) {
  const uint32_t type = words[0];
  Header header{};
  const auto plain = std::find_if(std::begin(kTypes), std::end(kTypes),
                                  [type](const Type& t) { return t.word == type; });
  const auto general = std::find_if(std::begin(kGeneralTypes), std::end(kGeneralTypes),
                                    [type](const Type& t) { return t.word == (type & 0xff); });
  if (plain != std::end(kTypes)) {
    header.geometry = plain->geometry;
    header.z = plain->z;
    header.m = plain->m;
  } else if (general != std::end(kGeneralTypes)) {
    header.geometry = general->geometry;
    header.z = type & kZ;
    header.m = type & kM;
    header.ids = type & kIds;
    // Without a modifier bit a general line or polygon has a curve count too: 51 has one, 51 with
    // kIds alone has none. kZ and kM lie outside kModifiers and do not matter here.
    header.curve_count = header.has_parts() && (!(type & kModifiers) || (type & kCurves));
  } else {
    throw std::invalid_argument("not a shape");
  }
  header.parts = header.has_parts() ? words[9] : 1;
  header.points = header.geometry == Geometry::point ? 1 : words[header.has_parts() ? 10 : 9];
  return header;
}

uint32_t type_word(const Shape& shape) {
  // kIds is a modifier, so without kCurves read_header expects no curve count, and write_shape
  // writes none. A polygon with Z and identifiers becomes 0x90000033.
  if (shape.has_ids) {
    for (const Type& type : kGeneralTypes)
      if (type.geometry == shape.geometry)
        return type.word | kIds | (shape.has_z ? kZ : 0) | (shape.has_m ? kM : 0);
  }
  for (const Type& type : kTypes)
    if (type.geometry == shape.geometry && type.z == shape.has_z && type.m == shape.has_m)
      return type.word;
  throw std::invalid_argument("not a geometry");
}

double read_double(const int32_t* words) {
  double value;
  // A double may start at an odd word, where access through a double pointer would break
  // alignment, so the bytes are copied.
  std::memcpy(&value, words, sizeof value);
  return value;
}

void append(std::vector<int32_t>& words, double value) {
  const std::size_t end = words.size();
  words.resize(end + 2);
  std::memcpy(&words[end], &value, sizeof value);
}

struct Range {
  // The bounds start crossed, so the first value sets both, and they stay crossed when nothing is
  // added.
  double minimum = std::numeric_limits<double>::max();
  double maximum = std::numeric_limits<double>::lowest();

  void add(double value) {
    minimum = std::min(minimum, value);
    maximum = std::max(maximum, value);
  }
};

// The Z or the M block.
void append_values(std::vector<int32_t>& words, const Shape& shape,
                   const std::vector<Vertex>& points, double Vertex::*value) {
  if (shape.geometry != Geometry::point) {
    Range range;
    // Values at or below -1e38, such as kNoValue, stay out of the range but are still written
    // below. If no others exist, both bounds become kNoValue.
    for (const Vertex& point : points)
      if (point.*value > -1e38) range.add(point.*value);
    const bool empty = range.minimum > range.maximum;
    append(words, empty ? kNoValue : range.minimum);
    append(words, empty ? kNoValue : range.maximum);
  }
  for (const Vertex& point : points) append(words, point.*value);
}

}  // namespace

std::vector<int32_t> write_shape(const Shape& shape) {
  std::vector<Vertex> points;
  std::vector<int32_t> starts;
  for (const std::vector<Vertex>& part : shape.parts) {
    starts.push_back(static_cast<int32_t>(points.size()));
    points.insert(points.end(), part.begin(), part.end());
  }

  std::vector<int32_t> words{static_cast<int32_t>(type_word(shape))};
  if (shape.geometry != Geometry::point) {
    Range x, y;
    for (const Vertex& point : points) {
      x.add(point.x);
      y.add(point.y);
    }
    for (double bound : {x.minimum, y.minimum, x.maximum, y.maximum}) append(words, bound);
    const bool has_parts = shape.geometry != Geometry::multipoint;
    if (has_parts) words.push_back(static_cast<int32_t>(starts.size()));
    words.push_back(static_cast<int32_t>(points.size()));
    if (has_parts) words.insert(words.end(), starts.begin(), starts.end());
  }
  for (const Vertex& point : points) {
    append(words, point.x);
    append(words, point.y);
  }
  if (shape.has_z) append_values(words, shape, points, &Vertex::z);
  if (shape.has_m) append_values(words, shape, points, &Vertex::m);
  if (shape.has_ids)
    for (const Vertex& point : points) words.push_back(point.id);
  return words;
}

Shape read_shape(const int32_t* words) {
  const Header header = read_header(words);
  std::vector<Vertex> points(header.points);
  const int32_t* position = words + header.xy();
  for (Vertex& point : points) {
    point.x = read_double(position);
    point.y = read_double(position + 2);
    position += 4;
  }
  const auto read_values = [&](double Vertex::*value) {
    // The values stand at the end of their block: with 5 points, 14 - 10 skips the 4 words of
    // range, and for a point nothing is skipped. position must be at the start of the block, so Z
    // is read before M.
    const int32_t* first = position + header.value_words() - 2 * header.points;
    for (int32_t i = 0; i < header.points; ++i) points[i].*value = read_double(first + 2 * i);
    position += header.value_words();
  };
  if (header.z) read_values(&Vertex::z);
  if (header.m) read_values(&Vertex::m);
  // The curve count, if there is one, stands between the values and the identifiers and is passed
  // over.
  position += header.curve_count;
  if (header.ids)
    for (Vertex& point : points) point.id = *position++;

  Shape shape{header.geometry, {}, header.z, header.m, header.ids};
  for (int32_t i = 0; i < header.parts; ++i) {
    const int32_t begin = header.has_parts() ? words[11 + i] : 0;
    // A part ends where the next starts, and the last at the point count. Points and multipoints
    // store no starts and take all vertices as one part.
    const int32_t end = i + 1 < header.parts ? words[12 + i] : header.points;
    shape.parts.emplace_back(points.begin() + begin, points.begin() + end);
  }
  return shape;
}

std::size_t shape_words(const int32_t* words) {
  return read_header(words).words();
}

KN_Mbr shape_box(const int32_t* words) {
  // A point stores no box, so its position serves as both corners.
  if (read_header(words).geometry == Geometry::point) {
    const double x = read_double(words + 1), y = read_double(words + 3);
    return {x, y, x, y};
  }
  return {read_double(words + 1), read_double(words + 3), read_double(words + 5),
          read_double(words + 7)};
}

}  // namespace memory_host
