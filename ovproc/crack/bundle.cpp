#include "ovproc/crack/bundle.h"

#include <algorithm>
#include <cmath>

namespace {

int64_t span_of(const OvBox& box) {
  return box.xmax - box.xmin + box.ymax - box.ymin;
}

// The box opposite to the given one; null if the bundle has no such box.
const OvBox* other_end(const OvBundle& bundle, const OvBox& end) {
  return bundle.ends[0] == end   ? &bundle.ends[1]
         : bundle.ends[1] == end ? &bundle.ends[0]
                                 : nullptr;
}

// How far a bundle reaches in a direction, times the length of that.
double reach(const OvBundle& bundle, double x, double y) {
  const auto of = [=](const OvBox& box) {
    return x * static_cast<double>(x > 0 ? box.xmax : box.xmin) +
           y * static_cast<double>(y > 0 ? box.ymax : box.ymin);
  };
  return std::max(of(bundle.ends[0]), of(bundle.ends[1]));
}

// Whether a strip as wide as `gap` fits between a slanted edge of the first bundle and the second
// bundle. Such edges join like corners of the first one's boxes.
bool lies_beside(const OvBundle& a, const OvBundle& b, int64_t gap) {
  const auto& [from, to] = a.ends;
  const auto west = static_cast<double>(to.xmin - from.xmin);
  const auto east = static_cast<double>(to.xmax - from.xmax);
  const auto south = static_cast<double>(to.ymin - from.ymin);
  const auto north = static_cast<double>(to.ymax - from.ymax);
  const auto parts = [&](double x, double y) {  // outwards from the edge
    return -reach(a, x, y) - reach(b, -x, -y) >
           static_cast<double>(gap) * (std::fabs(x) + std::fabs(y));
  };
  return (west * north > 0 && parts(-std::fabs(north), std::fabs(west))) ||
         (east * south > 0 && parts(std::fabs(south), -std::fabs(east))) ||
         (east * north < 0 && parts(std::fabs(north), std::fabs(east))) ||
         (west * south < 0 && parts(-std::fabs(south), -std::fabs(west)));
}

bool lie_apart(const OvBundle& a, const OvBundle& b, int64_t gap) {
  return !a.box().grown(gap).meets(b.box()) || lies_beside(a, b, gap) || lies_beside(b, a, gap);
}

}  // namespace

// An end that all parts share keeps a box to itself. Else each goes to the nearer end of the
// longest part.
OvBundle ov_bundle_around(std::span<const OvBundle> parts) {
  const OvBundle& longest = *std::ranges::max_element(
      parts, {}, [](const OvBundle& part) { return span_of(part.box()); });
  const auto& [first, second] = longest.ends;
  const auto is_shared = [&](const OvBox& end) {
    return std::ranges::all_of(parts, [&](const OvBundle& part) { return other_end(part, end); });
  };
  const bool shares_first = is_shared(first), shares_second = is_shared(second);
  const auto goes_to_second = [&](const OvBox& end) {
    if (shares_first) return end != first;
    if (shares_second) return end == second;
    return span_of(second.united(end)) < span_of(first.united(end));
  };
  OvBundle all = longest;
  for (const OvBundle& part : parts) {
    for (const OvBox& end : part.ends) {
      OvBox& box = all.ends[goes_to_second(end)];
      box = box.united(end);
    }
  }
  return all;
}

bool ov_bundle_is_clear_of(const OvBundle& one, const OvBundle& others, int64_t tolerance) {
  const int64_t gap = tolerance + kBundleRounding;
  for (const OvBox& hub : one.ends) {
    const OvBox* tips = other_end(others, hub);
    if (!tips) continue;
    // Segments with a common end cannot cross: only their other ends can come near.
    const OvBox* tip = other_end(one, hub);
    return lie_apart(one, {{*tips, *tips}}, gap) && lie_apart(others, {{*tip, *tip}}, gap);
  }
  return lie_apart(one, others, gap);
}
