#include "well_known_text.h"

#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstdlib>
#include <sstream>
#include <stdexcept>

namespace memory_host {

namespace {

using Ring = std::vector<Vertex>;

// Above 0 for rings that run anticlockwise. Relative to the first vertex, which keeps the sum exact
// where coordinates are large.
double signed_area(const Ring& ring) {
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
    if (type != "POLYGON" && type != "MULTIPOLYGON") fail("not a polygon");
    if (type == "POLYGON")
      read_polygon();
    else
      read_list([this] { read_polygon(); });
    if (!word().empty() || *rest_) fail("text behind the polygon");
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
    if (end == rest_ || !std::isfinite(value)) fail("a coordinate is missing");
    rest_ = end;
    return value;
  }

  // Outer rings run clockwise, holes against them.
  void read_polygon() {
    bool is_hole = false;
    read_list([&] {
      Ring ring;
      read_list([&] {
        const double x = number();
        ring.push_back({x, number()});
      });
      if (ring.size() < 4 || !(ring.front() == ring.back())) fail("a ring is not closed");
      if ((signed_area(ring) > 0) != is_hole) std::reverse(ring.begin(), ring.end());
      shape_.parts.push_back(std::move(ring));
      is_hole = true;
    });
  }

  const char* rest_;
  Shape shape_{Geometry::polygon, {}};
};

}  // namespace

Shape read_well_known_text(const std::string& text) {
  return Reader(text).read();
}

std::string write_well_known_text(const Shape& shape) {
  const auto is_outer = [](const Ring& ring) { return signed_area(ring) <= 0; };
  const bool multiple = std::count_if(shape.parts.begin(), shape.parts.end(), is_outer) > 1;
  std::ostringstream text;
  text.precision(15);
  text << (multiple ? "MULTIPOLYGON ((" : "POLYGON (");
  const char* separator = "";
  for (const Ring& ring : shape.parts) {  // holes follow their outer ring
    text << (*separator && is_outer(ring) ? "), (" : separator);
    separator = "(";
    for (const Vertex& vertex : ring) {
      text << separator << vertex.x << ' ' << vertex.y;
      separator = ", ";
    }
    text << ')';
  }
  text << (multiple ? "))" : ")");
  return text.str();
}

}  // namespace memory_host
