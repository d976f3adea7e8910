#include "ovproc/base/ring_index.h"

namespace {

constexpr int32_t kWaysInAStretch = 8;

class Division {
 public:
  Division(std::span<const OvPoint> ring, std::vector<OvNode>& stretches)
      : ring_(ring), stretches_(stretches), start_(stretches.size()) {}

  OvBox divide(int32_t first, int32_t last) {
    const std::size_t number = stretches_.size();
    stretches_.push_back({.box = OvWay{ring_[first], ring_[first]}.box(),
                          .first = first,
                          .last = last,
                          .behind = 0});
    OvBox box = stretches_[number].box;
    if (last - first <= kWaysInAStretch) {
      for (int32_t i = first + 1; i <= last; ++i) box = box.united(ov_way(ring_, i).box());
    } else {
      const int32_t middle = first + (last - first) / 2;
      box = divide(first, middle);
      box = box.united(divide(middle, last));
    }
    stretches_[number].box = box;
    stretches_[number].behind = static_cast<int32_t>(stretches_.size() - start_);
    return box;
  }

 private:
  const std::span<const OvPoint> ring_;
  std::vector<OvNode>& stretches_;
  const std::size_t start_;
};

}  // namespace

void ov_divide_ring(std::span<const OvPoint> ring, std::vector<OvNode>& stretches) {
  Division(ring, stretches).divide(0, static_cast<int32_t>(ring.size()) - 1);
}

void OvRingIndex::reserve(std::size_t rings, std::size_t vertices) {
  starts_.reserve(rings + 1);
  vertices_.reserve(vertices);
  stretches_.reserve(rings + 2 * vertices / kWaysInAStretch);
  boxes_.reserve(rings);
}

void OvRingIndex::add(std::span<const OvPoint> ring) {
  vertices_.insert(vertices_.end(), ring.begin(), ring.end());
  boxes_.push_back({});
  ov_divide_ring(ring, stretches_);
  boxes_.back() = stretches_[starts_.back().stretch].box.grown(margin_);
  starts_.push_back({vertices_.size(), stretches_.size()});
  looks.allow(ring.size());
}

void OvRingIndex::sort() {
  tree_ = OvBoxTree(boxes_);
}

void OvRingIndex::clear() {
  starts_ = {{0, 0}};
  vertices_ = {};
  stretches_ = {};
  boxes_ = {};
  tree_ = {};
}

bool OvRingIndex::keep_apart(int32_t a, int32_t b) {
  return each_near_pair(a, b, [this](int32_t, const OvWay& way, int32_t, const OvWay& other) {
    return ov_keep_apart(way, other, margin_);
  });
}

bool OvRingIndex::stand_apart(int32_t a, int32_t b) {
  return keep_apart(a, b) && turns_around(a, vertices(b).front()) == 0 &&
         turns_around(b, vertices(a).front()) == 0;
}

bool OvRingIndex::comes_near_itself(int32_t ring) {
  return !each_near_pair(ring, ring,
                         [this](int32_t, const OvWay& way, int32_t, const OvWay& other) {
                           return ov_parts_keep_apart(way, other, margin_);
                         });
}

bool OvRingIndex::comes_near_itself(int32_t ring, int32_t number) {
  const OvWay way = ov_way(vertices(ring), number);
  return !each_way_near(ring, way, [&](int32_t other_number, const OvWay& other) {
    looks.take(OvLooks::kOfTwoWays);
    return number == other_number || ov_parts_keep_apart(way, other, margin_);
  });
}

int32_t OvRingIndex::turns_around(int32_t number, const OvPoint& at) {
  int32_t turns = 0;
  if (!boxes_[number].holds(at)) return turns;
  const std::span<const OvPoint> ring = vertices(number);
  const auto follow = [&](const OvNode& stretch) {
    looks.take(stretch.last - stretch.first);
    for (int32_t i = stretch.first + 1; i <= stretch.last; ++i)
      turns += ov_turns_of(at, ring[i - 1], ring[i]);
    return true;
  };
  const auto pass = [&](const OvNode& stretch) {
    looks.take();
    turns += ov_turns_beside(stretch, ring, at);
    return true;
  };
  ov_walk(stretches(number), OvWay{at, at}.box(), follow, pass);
  return turns;
}
