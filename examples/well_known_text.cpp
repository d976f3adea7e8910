/*
 * Parses well-known text into a Shape and prints a Shape as text. The Reader moves one pointer
 * forward through the text: read chooses the geometry and the method for a member, and read_list
 * handles the brackets and commas at each level. Writing builds the text from the inside out,
 * vertices to parts to members, and named adds the type. Ring direction joins the two halves: the
 * Reader turns rings so that outer ones run clockwise, and polygons_of finds the holes by it.
 */
#include "well_known_text.h"

#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstdlib>
#include <sstream>
#include <stdexcept>

namespace memory_host {

namespace {

using Path = std::vector<Vertex>;

// Above 0 for rings that run anticlockwise. Relative to the first vertex, which keeps the sum exact
// where coordinates are large.
double signed_area(const Path& ring) {
  // Sums triangles that fan out from the first vertex. A clockwise unit square from the origin
  // gives (-1 - 1 + 0) / 2 = -1; fewer than three vertices give 0.
  double area = 0;
  for (std::size_t i = 1; i + 1 < ring.size(); ++i)
    area += (ring[i].x - ring[0].x) * (ring[i + 1].y - ring[0].y) -
            (ring[i + 1].x - ring[0].x) * (ring[i].y - ring[0].y);
  return area / 2;
}

class Reader {
 public:
  explicit Reader(const std::string& text) : rest_(text.c_str()) {}

  Shape read() {
    const std::string type = word();
    const bool multiple = type.starts_with("MULTI");
    const std::string single = multiple ? type.substr(5) : type;
    void (Reader::*read_one)();
    if (single == "POINT") {
      // The one empty part must be there already, since read_point appends to parts[0].
      shape_ = {multiple ? Geometry::multipoint : Geometry::point, {{}}};
      read_one = &Reader::read_point;
    } else if (single == "LINESTRING") {
      shape_ = {Geometry::polyline, {}};
      read_one = &Reader::read_line;
    } else if (single == "POLYGON") {
      shape_ = {Geometry::polygon, {}};
      read_one = &Reader::read_polygon;
    } else {
      fail("no well-known text of a point, line or polygon");
    }
    // A word here would be EMPTY or a mark such as Z.
    if (!word().empty()) fail("an empty shape, or one with more than x and y");
    if (multiple)
      read_list([&] { (this->*read_one)(); });
    else
      (this->*read_one)();
    // word also skips trailing space, so it must run before *rest_ is tested.
    if (!word().empty() || *rest_) fail("text behind the shape");
    return std::move(shape_);
  }

 private:
  [[noreturn]] static void fail(const char* reason) { throw std::invalid_argument(reason); }

  void skip_space() {
    while (std::isspace(static_cast<unsigned char>(*rest_))) ++rest_;
  }
  std::string word() {
    std::string word;
    for (skip_space(); std::isalpha(static_cast<unsigned char>(*rest_)); ++rest_)
      word += static_cast<char>(std::toupper(static_cast<unsigned char>(*rest_)));
    return word;
  }
  bool take(char sign) {
    skip_space();
    if (*rest_ != sign) return false;
    ++rest_;
    return true;
  }
  template <class ReadItem>
  void read_list(ReadItem&& read_item) {
    if (!take('(')) fail("a bracket is missing");
    do read_item();
    while (take(','));
    if (!take(')')) fail("a bracket is missing");
  }
  double number() {
    char* end = nullptr;
    const double value = std::strtod(rest_, &end);
    // strtod also accepts inf and nan, and turns 1e999 into infinity; all of these are refused
    // here.
    if (end == rest_ || !std::isfinite(value)) fail("a coordinate is missing");
    rest_ = end;
    return value;
  }

  Vertex vertex() {
    const double x = number();
    return {x, number()};
  }
  Path path() {
    Path path;
    read_list([&] { path.push_back(vertex()); });
    return path;
  }

  // The points of a multipoint may stand without brackets.
  void read_point() {
    const bool in_brackets = take('(');
    shape_.parts[0].push_back(vertex());
    if (in_brackets && !take(')')) fail("a bracket is missing");
  }
  void read_line() {
    shape_.parts.push_back(path());
    if (shape_.parts.back().size() < 2) fail("a line has one point");
  }
  // Outer rings run clockwise, holes against them.
  void read_polygon() {
    // Local to one polygon, so the first ring of each member of a MULTIPOLYGON counts as outer.
    bool is_hole = false;
    read_list([&] {
      Path ring = path();
      if (ring.size() < 4 || !(ring.front() == ring.back())) fail("a ring is not closed");
      // An outer ring is reversed if its area is above 0, a hole if it is not.
      if ((signed_area(ring) > 0) != is_hole) std::reverse(ring.begin(), ring.end());
      shape_.parts.push_back(std::move(ring));
      is_hole = true;
    });
  }

  // Points into the caller's string, which must outlive the Reader.
  const char* rest_;
  Shape shape_;
};

std::string listed(const std::vector<std::string>& items) {
  std::string text = "(";
  for (const std::string& item : items) text.append(text.size() > 1 ? ", " : "").append(item);
  return text + ')';
}

std::string text_of(const Path& path) {
  std::vector<std::string> vertices;
  for (const Vertex& vertex : path) {
    std::ostringstream text;
    // Twelve significant digits: 1234567.123456 is written as 1234567.12346.
    text.precision(12);
    text << vertex.x << ' ' << vertex.y;
    vertices.push_back(text.str());
  }
  return listed(vertices);
}

std::string named(const std::string& type, const std::vector<std::string>& members) {
  // A single member drops MULTI, so a multipoint of one point reads back as a point. The Reader
  // does not accept EMPTY.
  if (members.empty()) return type + " EMPTY";
  return members.size() == 1 ? type + ' ' + members[0] : "MULTI" + type + ' ' + listed(members);
}

// Holes follow their outer ring.
std::vector<std::string> polygons_of(const Shape& shape) {
  std::vector<std::vector<std::string>> rings;
  for (const Path& ring : shape.parts) {
    // A ring with an area above 0 is a hole and joins the polygon before it; the very first ring
    // opens a polygon whatever its direction.
    if (rings.empty() || signed_area(ring) <= 0) rings.emplace_back();
    rings.back().push_back(text_of(ring));
  }
  std::vector<std::string> polygons(rings.size());
  std::ranges::transform(rings, polygons.begin(), listed);
  return polygons;
}

}  // namespace

Shape read_well_known_text(const std::string& text) {
  return Reader(text).read();
}

std::string write_well_known_text(const Shape& shape) {
  if (shape.geometry == Geometry::polygon) return named("POLYGON", polygons_of(shape));
  const bool of_lines = shape.geometry == Geometry::polyline;
  std::vector<std::string> members;
  for (const Path& part : shape.parts) {
    if (of_lines)
      members.push_back(text_of(part));
    else
      for (const Vertex& point : part) members.push_back(text_of({point}));
  }
  return named(of_lines ? "LINESTRING" : "POINT", members);
}

}  // namespace memory_host
