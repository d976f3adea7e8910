// Most vertices of a run lie alone, and only the memory that they are read from costs time. So a
// first walk reads nothing but the points beside which the store's index keeps its halves. They
// come from bottom to top and are taken in rows as high as the range: points within the range of
// each other then lie in one row or in two that follow each other, and near each other in X.

#include "ovproc/crack/cluster_gather.h"

#include <algorithm>
#include <utility>

#include "ovproc/base/store_index.h"

namespace {

// Finds the points that have another within the range in X and Y, and some with one within twice
// the range in Y.
class Crowding {
 public:
  explicit Crowding(double range) : range_(static_cast<uint64_t>(range) + 1) {}

  // In store order, each point once.
  void add(OvStoreKey point) {
    const auto y = static_cast<uint64_t>(point >> 64);
    if (y - bottom_ > range_) {
      end_row();
      if (y - top_ > range_) below_.clear();
      bottom_ = y;
    }
    top_ = y;
    row_.push_back({static_cast<uint64_t>(point), crowded_.size()});
    crowded_.push_back(false);
  }

  // For each point, in the order of adding.
  std::vector<bool> finish() {
    end_row();
    return std::move(crowded_);
  }

 private:
  struct Point {
    uint64_t x;
    std::size_t number;
    bool operator<(const Point& other) const { return x < other.x; }
  };

  void end_row() {
    if (row_.size() + below_.size() > 1) {
      std::sort(row_.begin(), row_.end());
      both_.resize(row_.size() + below_.size());
      std::merge(row_.begin(), row_.end(), below_.begin(), below_.end(), both_.begin());
      for (std::size_t i = 1; i < both_.size(); ++i) {
        if (both_[i].x - both_[i - 1].x > range_) continue;
        crowded_[both_[i].number] = crowded_[both_[i - 1].number] = true;
      }
    }
    below_.swap(row_);
    row_.clear();
  }

  const uint64_t range_;
  uint64_t bottom_ = 0, top_ = 0;  // of the row at hand
  std::vector<Point> row_, below_, both_;
  std::vector<bool> crowded_;
};

// For each point of the store from a place on.
std::vector<bool> find_crowded(OvWorkArea& work, OvStorePlace place) {
  Crowding crowding(3 * work.params->cluster_tolerance);
  for (OvStoreKey last = 0; ov_index_stand(place); ++place.slot) {
    KN_RecordPool_Count(work.pools);
    if (place.key() != last) crowding.add(place.key());
    last = place.key();
  }
  return crowding.finish();
}

// The halves lie anywhere in memory: those of the next leaf are fetched while this one is read.
void fetch_halves(const OvStoreNode* leaf) {
  for (int32_t slot = 0; leaf && slot < leaf->count; ++slot) {
    __builtin_prefetch(leaf->items[slot].half);
  }
}

}  // namespace

std::vector<OvVertex*> ov_cluster_gather(OvWorkArea& work) {
  std::vector<OvVertex*> gathered;
  const auto gather = [&](OvVertex* vertex) {
    if (vertex->cluster) return;
    vertex->cluster = vertex;
    gathered.push_back(vertex);
  };
  const OvStoreKey end = ov_store_key({-OV_GRID_NULL, OV_GRID_NULL});  // of the frame's upper ends
  OvStorePlace place = ov_index_place(ov_yskip_first_inside(work));
  const std::vector<bool> crowded = find_crowded(work, place);
  auto is_crowded = crowded.begin();
  OvVertex* last = nullptr;
  OvStoreKey last_point = 0;
  for (; ov_index_stand(place) && place.key() < end; ++place.slot) {
    KN_RecordPool_Count(work.pools);
    if (work.store.has_serials && place.slot == 0) fetch_halves(place.leaf->next);
    const bool starts_point = place.key() != last_point;
    last_point = place.key();
    const bool wanted = starts_point && *is_crowded++;
    if (!wanted && !work.store.has_serials) continue;
    OvVertex* vertex = place.half()->vertex;
    if (wanted) {
      gather(vertex);
    } else if (!starts_point && vertex != last) {
      gather(last);
      gather(vertex);
    }
    last = vertex;
  }
  return gathered;
}
