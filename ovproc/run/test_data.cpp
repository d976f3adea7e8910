/*
 * Draws random lines or points within the extent of a table and writes them out as the body of a
 * guarded run. The template generate loads the request, opens the table and then the sinks, and
 * calls the writer once for each number from 1 on. TestData draws the positions, maps them to the
 * grid and hands them to the output functions. One generator serves all draws, so a change in
 * their number or order changes the features that follow.
 */
#include "ovproc/run/test_data.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "ovproc/base/coords.h"
#include "ovproc/input/class_table.h"
#include "ovproc/input/extents.h"
#include "ovproc/output/results.h"
#include "ovproc/output/sinks.h"
#include "ovproc/run/run_guard.h"
#include "platform/random.h"

namespace {

constexpr int32_t kFewestVertices = 10;

struct Position {
  double x, y;
};
using Line = std::vector<Position>;

class TestData {
 public:
  explicit TestData(OvWorkArea& work) : work_(work) {}

  void open();
  void write_line(int32_t number, int32_t most_vertices);
  void write_point(int32_t number);

 private:
  double draw() { return random_.small() / 32767.0; }  // 0 to 1
  Position draw_position();
  Position draw_between(const Position& a, const Position& b, int32_t round);
  Line draw_line(int32_t most_vertices);
  OvPoint to_grid(const Position& position) const;

  OvWorkArea& work_;
  RandomGenerator random_;
  KN_Mbr extent_{};
};

// Has to run before the first feature: positions are scaled to extent_, which is empty until then,
// and to_grid needs the mapping.
void TestData::open() {
  ov_input_coordinate_conversion(work_);
  const auto [channel, header] = ov_input_open_table(work_, work_.params->layers[0].source);
  extent_ = header.extent;
}

Position TestData::draw_position() {
  const double x = draw() * (extent_.xmax - extent_.xmin) + extent_.xmin;
  const double y = draw() * (extent_.ymax - extent_.ymin) + extent_.ymin;
  return {x, y};
}

// A position beside the middle of a segment, at most a quarter of its length away in round 0.
Position TestData::draw_between(const Position& a, const Position& b, int32_t round) {
  const Position half{(b.x - a.x) / 2, (b.y - a.y) / 2};
  const double length = std::hypot(half.x, half.y);
  // For a at (0, 0) and b at (8, 0), half is (4, 0) and length 4, so the offset is at most 2 in
  // round 0 and 0.5 in round 3. An offset of 2 makes the share 0.5 and the position (4, 2).
  double offset = draw() * length * 0.5 / (round + 1);
  if (draw() > 0.5) offset = -offset;
  // Equal end points have length 0; the share of 0 avoids the division and gives the same point
  // again.
  const double share = length > 0 ? offset / length : 0;
  // A bend near the border can lead outwards, so the position is held within the extent.
  return {std::clamp(a.x + half.x - share * half.y, extent_.xmin, extent_.xmax),
          std::clamp(a.y + half.y + share * half.x, extent_.ymin, extent_.ymax)};
}

// Starts with a single segment and bends every segment, round by round. The last round ends as
// soon as the line has enough vertices, and leaves out what lies behind.
Line TestData::draw_line(int32_t most_vertices) {
  // With most_vertices 100, a draw of 0.5 asks for 50 vertices, and one of 0.05 for the least
  // number, 10.
  const std::size_t wanted =
      std::max(kFewestVertices, static_cast<int32_t>(draw() * most_vertices));
  const Position start = draw_position();
  Line line{start, draw_position()};
  for (int32_t round = 0; line.size() < wanted; ++round) {
    Line bent{line.front()};
    // Each step adds two vertices, so with 10 wanted the line grows from 2 to 3, 5, 9 and then 11,
    // where a full round would give 17. A line cut short like this does not reach the end position
    // drawn for it.
    for (std::size_t i = 1; i < line.size() && bent.size() < wanted; ++i) {
      bent.push_back(draw_between(line[i - 1], line[i], round));
      bent.push_back(line[i]);
    }
    line = std::move(bent);
  }
  return line;
}

OvPoint TestData::to_grid(const Position& position) const {
  const OvCoordConversion& c = work_.frame.mapping;
  const OvPoint at{ov_coord_x_to_grid(c, position.x), ov_coord_y_to_grid(c, position.y)};
  ov_coord_check_range(work_.frame, at);
  return at;
}

void TestData::write_line(int32_t number, int32_t most_vertices) {
  for (const Position& position : draw_line(most_vertices)) {
    ov_output_line_add_vertex(work_, {.at = to_grid(position)}, 0);
  }
  // The vertices added above gather until this call writes them as one record.
  ov_output_write_record(work_, OvSlot::line);
  ov_output_write_arf(work_, number, 1, number);
}

void TestData::write_point(int32_t number) {
  ov_output_write_point_record(work_, to_grid(draw_position()), nullptr);
  ov_output_write_nrf(work_, number, 1, number);
}

using Sinks = void (*)(OvWorkArea&);

template <class WriteFeature>
KN_Status generate(const OverlayControlData& request, int32_t features, Sinks open, Sinks close,
                   WriteFeature write) {
  return ov_run_guarded(request, 0, [&](OvWorkArea& work) {
    Ovproc_Load_Control(&request, *work.params);
    TestData data(work);
    data.open();
    open(work);
    for (int32_t number = 1; number <= features; ++number) write(data, number);
    // Not reached when a feature throws; the guard releases the sinks then.
    close(work);
  });
}

}  // namespace

KN_Status Ovproc_Generate_Lines(const OverlayControlData& request, int32_t lines,
                                int32_t most_vertices) {
  return generate(request, lines, ov_output_open_lines, ov_output_close_lines,
                  [=](TestData& data, int32_t number) { data.write_line(number, most_vertices); });
}

KN_Status Ovproc_Generate_Points(const OverlayControlData& request, int32_t points) {
  return generate(request, points, ov_output_open_points, ov_output_close_points,
                  [](TestData& data, int32_t number) { data.write_point(number); });
}
