/*
 * Gives each test a started engine and a scratch folder, writes small shapefiles there, runs
 * requests over them and reads the results back as shapes or as text. The layer helpers hand a
 * file's name and type on to prepare, which fills the one shared request. A run takes that request
 * as it stands, so tests may change fields after preparing it and run it again.
 */
#pragma once

// Runs between files in a scratch folder, whose name has a point in it, and what they leave there.

#include <algorithm>
#include <cmath>
#include <sstream>
#include <utility>

#include "tests/exchange/file_requests.h"
#include "tests/support/print_status.h"
#include "tests/support/scratch_user.h"

using Texts = std::vector<std::string>;

constexpr const char* kBoth = "{SEL 1; SEL 2; AND}";
constexpr const char* kEither = "{SEL 1; SEL 2; OR}";

// Clockwise, as outer rings run.
inline Parts::value_type square(double x, double y, double size) {
  return {{x, y}, {x, y + size}, {x + size, y + size}, {x + size, y}, {x, y}};
}

// A square of 100 with a hole of 4, and one whose hole of 6 touches its outline.
inline std::vector<Parts> holed_squares() {
  // The areas left are 100 - 4 = 96 and 100 - 6 = 94, which many tests expect. The second hole has
  // its corner (20, 5) on the left side of its square.
  return {{square(0, 0, 10), {{4, 4}, {6, 4}, {6, 6}, {4, 6}, {4, 4}}},
          {square(20, 0, 10), {{20, 5}, {23, 3}, {23, 7}, {20, 5}}}};
}

inline Texts sorted(Texts texts) {
  std::ranges::sort(texts);
  return texts;
}

class ExchangeTest : public ScratchUser {
 protected:
  ExchangeTest() { std::filesystem::create_directory(path("")); }
  void SetUp() override { ASSERT_EQ(KN_Engine_Start(), KN_OK); }
  void TearDown() override { EXPECT_EQ(KN_Engine_Stop(), KN_OK); }

  std::string path(const std::string& name) const { return folder.path / "v1.2" / name; }
  std::string contents(const std::string& name) { return read("v1.2/" + name); }
  std::string text_file(const std::string& name, const std::string& text) {
    // The stream is a temporary, so the file is complete and closed before its name is returned.
    std::ofstream(path(name)) << text;
    return path(name);
  }

  FileLayer areas(const std::vector<Parts>& shapes) {
    return layer(ShapefileType::polygon, shapes, KN_LAYER_AREAS);
  }
  FileLayer lines(const std::vector<Parts>& shapes) {
    return layer(ShapefileType::polyline, shapes, KN_LAYER_LINES);
  }
  FileLayer layer(ShapefileType type, const std::vector<Parts>& shapes, int32_t layer_type) {
    // Numbered from in1 in the order of the calls; tests that name a source directly depend on
    // that order.
    return {write_shapefile(path("in" + std::to_string(++files_)), type, shapes), layer_type};
  }

  // Its results are named "out".
  OverlayControlData& prepare(const std::vector<FileLayer>& layers, OvOpCode code = OV_OP_OVERLAY,
                              const char* selection = "{SEL 1}") {
    // Replaces the whole request, so options and hooks set earlier are gone.
    return request = file_request(layers, code, selection, path("out"));
  }
  int32_t run() { return KN_OVPROC_Overlay(&request).code; }
  int32_t run(const std::vector<FileLayer>& layers, OvOpCode code = OV_OP_OVERLAY,
              const char* selection = "{SEL 1}") {
    prepare(layers, code, selection);
    return run();
  }

  // The first step of the run is reported once its sinks are open.
  void run_at_first_step(OverlayControlData& other) {
    // A hook without captures cannot hold the request, so a static does. It is emptied before the
    // inner run begins, which keeps later steps from starting that run again.
    static OverlayControlData* next;
    next = &other;
    ASSERT_EQ(KN_Context_Open(&request.HookContext), KN_OK);
    request.StepsHook = [](void*, int32_t) {
      OverlayControlData* const inner = std::exchange(next, nullptr);
      return inner ? KN_OVPROC_Overlay(inner).code : 0;
    };
  }

  std::vector<Parts> shapes(const std::string& name = "out") const {
    ShapefileReader file(path(name));
    EXPECT_TRUE(file.is_open()) << name;
    std::vector<Parts> found(file.records());
    for (int32_t record = 0; record < file.records(); ++record) {
      ShapefileShape shape;
      EXPECT_TRUE(file.read(record, shape));
      for (int32_t i = 0; i < shape.points(); ++i) {
        // Shapes of points have no part starts, so the first point opens their single part. Null
        // shapes stay empty but keep their place.
        if (i == 0 || std::ranges::count(shape.part_starts, i)) found[record].emplace_back();
        found[record].back().push_back({shape.x[i], shape.y[i]});
      }
    }
    return found;
  }

  // The rows of a text table, and of a shapefile's attributes, with one blank between the columns.
  Texts rows(const std::string& name) {
    Texts found;
    std::istringstream text(contents(name));
    for (std::string line; std::getline(text, line);) found.push_back(squeezed(line));
    return found;
  }
  Texts attributes(const std::string& name = "out") {
    constexpr std::size_t kHeaderSizeAt = 8, kRowSizeAt = 10, kIdEnd = 8;
    const std::string bytes = contents(name + ".dbf");
    // Just the low byte of each 16-bit size is read, so the tables must keep to short headers and
    // rows.
    const std::size_t header = uint8_t(bytes.at(kHeaderSizeAt)), row = bytes.at(kRowSizeAt);
    Texts found;
    // The blank after byte 8 parts the first column from a second one that fills its width. The
    // end mark behind the last row is too short to count as a row.
    for (std::size_t at = header; at + row <= bytes.size(); at += row)
      found.push_back(squeezed(bytes.substr(at, row).insert(kIdEnd, " ")));
    return found;
  }

  // "Area" or "Length" of all records, sorted as text.
  Texts measures(const std::string& name = "out") {
    Texts found = attributes(name);
    // Rows of points hold a number alone and stay whole, since npos + 1 is 0.
    for (std::string& row : found) row.erase(0, row.find(' ') + 1);
    return sorted(found);
  }

  OverlayControlData request{};

 private:
  static std::string squeezed(const std::string& line) {
    std::istringstream words(line);
    std::string row;
    for (std::string word; words >> word;) row += (row.empty() ? "" : " ") + word;
    return row;
  }

  int32_t files_ = 0;
};
