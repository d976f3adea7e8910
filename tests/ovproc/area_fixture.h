#pragma once

// Areas from a store that is filled by hand with what is planar already, up to the result channels.
// Everything runs in unit steps along axes and diagonals, so that crossings fall on vertices and
// equal segments merge; what needs no such care may have whole edges.

#include <algorithm>
#include <string>
#include <vector>

#include "ovproc/classify/classify.h"
#include "ovproc/input/universe_frame.h"
#include "ovproc/output/writers.h"
#include "ovproc/structure/structure.h"
#include "runtime/unaligned.h"
#include "tests/ovproc/empty_store.h"
#include "tests/ovproc/output_fixture.h"
#include "tests/support/thrown_code.h"

constexpr OvClassKey key(int32_t layer, int32_t feature) {
  return (layer - 1) << kFeatureBits | feature;
}

struct Rectangle {
  int64_t xmin, ymin, xmax, ymax;

  // With what it surrounds on the right, or around a hole.
  std::vector<OvPoint> ring(bool hole = false) const {
    std::vector<OvPoint> corners{
        {xmin, ymin}, {xmin, ymax}, {xmax, ymax}, {xmax, ymin}, {xmin, ymin}};
    if (hole) std::ranges::reverse(corners);
    return corners;
  }
  bool covers(int64_t x, int64_t y) const {  // the unit square right above that point
    return x >= xmin && x < xmax && y >= ymin && y < ymax;
  }
};

class AreaRun : public OutputTest {
 protected:
  AreaRun() {
    params.result_kinds = 1;
    params.area_result = true;
    params.outputs.channels = params.outputs.arc_refs = params.outputs.node_refs = true;
    params.markers.feature_overlay = true;
    params.rings_needed = true;
    start(17, 2);
  }

  void start(int32_t code, int32_t layers) {
    params.code = OvOpCode{code};
    params.current = OvKind::area;
    params.layer_count = layers;
    for (int32_t k = 0; k < layers; ++k) {
      params.layers[k] = {};
      params.layers[k].type = OvKind::area;
      params.layers[k].no_outside = true;
      params.feature_one_layers |= ov_layer_bit(k + 1);
    }
    KN_ChannelCache_Destroy(context, 1);  // records keep their lengths
    KN_ChannelCache_Create(context, 1);
    restart_store(work);
    ov_input_add_universe_frame(work);
  }

  void add_path(const std::vector<OvPoint>& corners, const OvSides& sides) {
    const auto step = [](int64_t from, int64_t to) { return (to > from) - (to < from); };
    OvPoint at = corners.front();
    for (const OvPoint& corner : corners) {
      while (at != corner) {
        const OvPoint next =
            whole_edges ? corner
                        : OvPoint{at.x + step(at.x, corner.x), at.y + step(at.y, corner.y)};
        OvEnd from{.at = at}, to{.at = next};
        ov_store_add_segment(work, from, to, sides);
        at = next;
      }
    }
  }

  // The boundary belongs to the feature too, if it has one.
  void add(int32_t layer, int32_t feature, const std::vector<OvPoint>& ring,
           bool has_boundary = false, uint32_t number = 0) {
    OvClassList inside{};
    ov_classlist_insert(work.pools, inside, key(layer, feature));
    add_path(ring, {.right_mask = ov_layer_bit(layer),
                    .right = &inside,
                    .self = has_boundary ? &inside : nullptr,
                    .number = number});
    ov_classlist_clear(work.pools, inside);
  }

  void add_line(int32_t layer, int32_t feature, const std::vector<OvPoint>& path) {
    OvClassList self{};
    ov_classlist_insert(work.pools, self, key(layer, feature));
    add_path(path, {.self = &self});
    ov_classlist_clear(work.pools, self);
  }

  int32_t classify(const std::string& selection) {
    params.selection[selection.copy(params.selection, sizeof params.selection - 1)] = '\0';
    return thrown_code([&] { ov_classify_run(work); });
  }

  // From the classified store to the channels.
  int32_t structure_and_write() {
    return thrown_code([&] {
      ov_output_open_areas(work);
      ov_structure_run(work, ov_output_node_references);
      ov_output_write_areas(work);
      ov_output_close_areas(work);
    });
  }
  int32_t run(const std::string& selection) {
    const int32_t status = classify(selection);
    return status ? status : structure_and_write();
  }

  template <class Visit>
  void for_each_segment(Visit visit) {
    for (OvHalfSegment* half = ov_yskip_first_inside(work); !half->end_mark;
         half = ov_yskip_next(work, half)) {
      if (half->is_first()) visit(*half, *half->segment());
    }
  }

  OvSegmentRecord& segment(const OvPoint& from, const OvPoint& to) {
    OvSegmentRecord* found = nullptr;
    for_each_segment([&](const OvHalfSegment& half, OvSegmentRecord& record) {
      if (half.at() == from && half.partner()->at() == to) found = &record;
    });
    EXPECT_TRUE(found);
    return *found;
  }

  // Makes the vertex at which the segment begins a feature's.
  void own_vertex(const OvPoint& from, const OvPoint& to, OvClassKey owner) {
    for_each_segment([&](const OvHalfSegment& half, const OvSegmentRecord&) {
      if (half.at() != from || half.partner()->at() != to) return;
      half.vertex->classes = ov_classlist_new(work.pools);
      ov_classlist_insert(work.pools, *half.vertex->classes, owner);
    });
  }

  // The parts of a feature record's vertices.
  std::vector<std::vector<OvPoint>> parts(const char* channel, int32_t number) {
    const Words words = record(channel, number);
    std::vector<std::vector<OvPoint>> parts;
    if (words.empty()) return parts;
    parts.emplace_back();
    for (int32_t i = 0; i < words[1]; ++i) {
      const auto at = load<OvPoint>(&words[kFeatureHeaderWords + 4 * i]);
      if (at == OV_PART_SEPARATOR) {
        parts.emplace_back();
      } else {
        parts.back().push_back(at);
      }
    }
    return parts;
  }

  std::vector<Words> records(const char* channel) {
    std::vector<Words> all;
    for (Words words; !(words = record(channel, static_cast<int32_t>(all.size()) + 1)).empty();)
      all.push_back(words);
    return all;
  }

  bool whole_edges = false;
};

// Above 0 for rings that run clockwise.
inline int64_t twice_area(const std::vector<OvPoint>& ring) {
  int64_t sum = 0;
  for (std::size_t i = 1; i < ring.size(); ++i)
    sum += ring[i].x * ring[i - 1].y - ring[i - 1].x * ring[i].y;
  return sum;
}
