// Whatever is loaded can be walked back out of the store, however features share points and sides.

#include <algorithm>
#include <cmath>
#include <map>
#include <random>
#include <set>
#include <tuple>

#include "tests/ovproc/reader_fixture.h"

namespace {

// Random features of an area, a line and a point layer are written to channels, read into the
// store and compared with a tally kept beside them. Corners fall on a 9 by 9 grid, so features
// often meet in points and sides. As features are made, their values and segments go into
// `expected`; `found` then walks the store into the same shape, and plain equality decides. Layers
// must be added before the run starts, and the three readers come after that.
constexpr OvRecordForm kImage = OvRecordForm::coordinates;

using KeySet = std::set<OvClassKey>;
// Keys of the areas on either side of a segment and of the lines along it. In `self` a key is
// negative where the line runs against store order.
struct Lists {
  KeySet left, right, self;
  auto operator<=>(const Lists&) const = default;
};
using Value = std::tuple<OvClassKey, int64_t, int64_t, uint32_t>;  // with Z, M and identifier

class Loading : public ReaderTest {
 protected:
  using Place = std::pair<int64_t, int64_t>;  // Y and X: pairs compare as the store orders points
  struct Contents {
    std::map<std::pair<Place, Place>, Lists> segments;
    std::map<Place, std::set<Value>> vertices;
    bool operator==(const Contents&) const = default;
  };

  static Place place(const OvCoord& at) {
    return {static_cast<int64_t>(at.y), static_cast<int64_t>(at.x)};
  }
  static Place place(const OvPoint& at) { return {at.y, at.x}; }

  // A feature through different points of a small grid, each with values of its own.
  TestRecord make_feature(int32_t number) {
    TestRecord record{.feature = number, .flags = kZ | kM | kIds};
    const std::size_t count = 3 + random() % 5;
    while (record.vertices.size() < count) {
      const OvCoord at{static_cast<double>(random() % 9), static_cast<double>(random() % 9)};
      // Points of a feature stay distinct, so no side has length zero. The loop ends because at
      // most 7 of the grid's 81 points are wanted.
      if (std::ranges::count(record.vertices, at)) continue;
      record.vertices.push_back(at);
      const auto value = [&] { return static_cast<uint32_t>(random() % 50); };
      record.items.push_back({number, double(value()), double(value()), value()});
    }
    return record;
  }

  void expect_values(int32_t layer, const TestRecord& record) {
    for (std::size_t i = 0; i < record.vertices.size(); ++i) {
      const TestItem& item = record.items[i];
      // Z and M are expected in tenths: a Z of 7 is awaited as 70, while identifiers go in
      // unscaled.
      expected.vertices[place(record.vertices[i])].insert(
          {key(layer, item.source), std::lround(10 * item.z), std::lround(10 * item.m),
           item.point_id});
    }
  }

  // Gives each segment of a path to `add`, with whether the path runs in store order there.
  template <class Add>
  void expect_segments(const TestRecord& record, Add add) {
    for (std::size_t i = 1; i < record.vertices.size(); ++i) {
      const Place from = place(record.vertices[i - 1]), to = place(record.vertices[i]);
      // A path from (y 2, x 5) to (y 2, x 3) is filed under (2, 3), (2, 5) and reported as out of
      // order. Indexing creates the entry, so features along one segment share its lists.
      add(expected.segments[std::minmax(from, to)], from < to);
    }
  }

  Contents found() {
    Contents contents;
    const auto set = [](const OvClassList* list) {
      const Keys all = keys(list);
      return KeySet(all.begin(), all.end());
    };
    for (const OvHalfSegment* half : segments()) {
      const OvClassRecord& record = *half->segment()->classes;
      contents.segments[{place(half->at()), place(half->partner()->at())}] = {
          set(&record.left), set(&record.right), set(record.self)};
      // Segments that meet in a vertex lead to it repeatedly; the set absorbs the repeats.
      for (const OvVertex* vertex : {half->vertex, half->partner()->vertex})
        for (const OvVertexAttr* at = vertex->attrs ? vertex->attrs->first : nullptr; at;
             at = at->next)
          contents.vertices[place(vertex->at)].insert({at->key, at->z, at->m, at->point_id});
    }
    return contents;
  }

  std::mt19937 random{1};
  Contents expected;
};

TEST_F(Loading, LosesNothing) {
  params.code = OV_OP_OVERLAY;
  params.feature_one_layers = ~0u;
  params.outputs.lpr = true;
  std::vector<TestRecord> areas, lines, points;
  for (int32_t number = 1; number <= 100; ++number) {
    TestRecord& area = areas.emplace_back(make_feature(number));
    expect_values(1, area);
    // Closing the ring gives `expect_segments` the last side too: 5 corners make 5 sides.
    area.vertices.push_back(area.vertices[0]);
    area.items.push_back(area.items[0]);
    expect_segments(area, [&](Lists& lists, bool in_order) {
      (in_order ? lists.right : lists.left).insert(key(1, number));
    });

    const TestRecord& line = lines.emplace_back(make_feature(number));
    expect_values(2, line);
    expect_segments(line, [&](Lists& lists, bool in_order) {
      lists.self.insert(in_order ? key(2, number) : -key(2, number));
    });

    const TestRecord& point = points.emplace_back(make_feature(number));
    expect_values(3, point);
    // The far end lies at y 12 or more, beyond the grid's top row 8, so no area or line can share
    // the segment and its lists stay empty.
    for (const OvCoord& at : point.vertices)  // points stand on short segments
      expected.segments[{place(at), place(OvCoord{at.x, at.y + 12})}];
  }
  for (const auto& records : {areas, lines, points}) add_layer(kImage, records);
  start();
  ov_input_read_areas(work, 0);
  ov_input_read_lines(work, 1);
  ov_input_read_points(work, 2);
  const Contents contents = found();
  EXPECT_TRUE(contents.segments == expected.segments);
  EXPECT_TRUE(contents.vertices == expected.vertices);
}

}  // namespace
