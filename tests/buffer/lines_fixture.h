/*
 * Runs the line buffer for a test and lets it look at the result. A test points `input` and
 * `output` at classes, adds lines and calls buffer(), which empties the output and goes through
 * the public entry or, if `attempt` is set, through the run that takes such a function. The other
 * methods then read the output class, the progress of that call or the logs in the scratch folder.
 */
#pragma once

// Buffers of lines as a host asks for them, and random lines to ask with.

#include "buffer/lines.h"
#include "tests/buffer/buffer_fixture.h"
#include "tests/support/scratch_user.h"

constexpr KN_OPTION kFull = KN_OPTION_SIDE_FULL, kLeft = KN_OPTION_SIDE_LEFT,
                    kRight = KN_OPTION_SIDE_RIGHT;
constexpr KN_OPTION kRound = KN_OPTION_END_ROUND, kFlat = KN_OPTION_END_FLAT;

class LineBufferTest : public BufferTest {
 protected:
  struct Options {
    KN_OPTION side = kAny, end = kAny, planarity = kAny, parts = kAny;
    bool tracks = false;
  };

  // Replaces the features of the output class.
  KN_Status buffer(double distance, double chord_height, const Options& o) {
    KN_Class* const from = opened(*input);
    // Set at every call, so that tracks do not stay on from an earlier one.
    inside().settings.parallel_factor = o.tracks ? 100 : -1;
    output->features.clear();
    if (!attempt)
      return KN_Buffer_Lines(nullptr, from, opened(*output), distance, chord_height, o.side, o.end,
                             o.planarity, o.parts, kAny);
    // Filled by position, with side and end last, unlike in `Options`.
    const KN_BufferOptions options{o.planarity, o.parts, kAny, kAny, o.side, o.end};
    return KN_Buffer_Lines_Run({nullptr, from, opened(*output), {distance, chord_height}, options},
                               attempt);
  }
  // These values are behind many areas in the tests: a line of 100 with 10 to either side covers
  // 2000.
  KN_Status buffer(const Options& options) { return buffer(10, 1, options); }

  // The lines are named a, b, c and so on.
  void add_line(std::vector<Part> parts, double own_distance = 0) {
    memory_host::Row row{{"name", std::string(1, static_cast<char>('a' + input->features.size()))}};
    // Without this field a line takes the distance of the call.
    if (own_distance != 0) row.push_back({"bufferdistance", own_distance});
    input->add({Geometry::polyline, std::move(parts), input->has_z, input->has_m}, {row});
  }
  void forget_lines() {
    input->features.clear();
    // Ids start at 1 again, which tests that name a line by its id count on.
    input->last_id = 0;
  }

  int32_t cover_count(const Vertex& at) const {
    int32_t count = 0;
    for (const Shape& shape : shapes(*output)) count += dense::depth(at, shape) > 0;
    return count;
  }
  bool covers(double x, double y) const { return cover_count({x, y}) > 0; }

  KN_Mbr output_box() const {
    return memory_host::shape_box(write_shape(together(*output)).data());
  }

  // Of the zones of the last call, and its connection.
  int32_t sequences() { return inside().progress.sequence; }

  // A log that is not there reads as empty.
  std::string read(const char* log) {
    std::ifstream file(folder.path / log);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  Class& lines_z = host.add_class("lines_z", 3, true);
  Class& lines_m = host.add_class("lines_m", 3, false, true);
  Class& areas_zm = host.add_class("areas_zm", 1, true, true);
  Class& arcs = host.add_class("arcs", 4);
  Class *input = &lines, *output = &new_areas;
  KN_LineAttempt attempt;

  // Declared ahead of `temporary`, which needs its path.
  ScratchFolder folder;
  ScopedVariable temporary{"KALTMPDIR", folder.path};
};

// Segments of one length along the x axis.
inline Part fine_line(int segments, double length = 1) {
  Part line;
  for (int i = 0; i <= segments; ++i) line.push_back({i * length, 0});
  return line;
}
