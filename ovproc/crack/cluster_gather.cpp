// Most vertices of a run lie alone, and only the memory that they are read from costs time. So a
// first walk reads nothing but the points beside which the store's index keeps its halves, and
// counts them by cells in a table that fits in the processor's cache. Cells that fall on the same
// entry only make a vertex seem less alone than it is.

#include "ovproc/crack/cluster_gather.h"

#include <bit>

#include "ovproc/base/store_index.h"

namespace {

// Counts points by coarse cells: none, one, or more. A point is counted in each cell that its box
// touches; the boxes of points within the range overlap, and so these share a cell.
class PointCells {
 public:
  PointCells(double range, uint64_t points)
      : half_box_(static_cast<uint64_t>(range / 2) + 1),
        cell_shift_(std::bit_width(16 * half_box_)),
        hash_shift_(64 - std::bit_width(2 * points)),
        words_((uint64_t{1} << (64 - hash_shift_)) / kEntriesPerWord + 1) {}

  void count(OvStoreKey point) {
    for_each_cell(point, [](uint64_t& word, int32_t shift) {
      const uint64_t seen = word >> shift & 1;
      word |= (1 | seen << 1) << shift;
      return false;
    });
  }

  bool is_crowded(OvStoreKey point) {
    return for_each_cell(
        point, [](const uint64_t& word, int32_t shift) { return (word >> shift & 2) != 0; });
  }

 private:
  static constexpr uint64_t kEntriesPerWord = 32;

  // Until a visit answers true; answers whether one did.
  template <class Visit>
  bool for_each_cell(OvStoreKey point, Visit visit) {
    const uint64_t x = static_cast<uint64_t>(point), y = static_cast<uint64_t>(point >> 64);
    const uint64_t last_column = (x + half_box_) >> cell_shift_;
    const uint64_t last_row = (y + half_box_) >> cell_shift_;
    for (uint64_t row = (y - half_box_) >> cell_shift_; row <= last_row; ++row) {
      for (uint64_t column = (x - half_box_) >> cell_shift_; column <= last_column; ++column) {
        const uint64_t entry =
            (row * 0x9E3779B97F4A7C15 + column) * 0xD6E8FEB86659FD93 >> hash_shift_;
        const int32_t shift = static_cast<int32_t>(entry % kEntriesPerWord * 2);
        if (visit(words_[entry / kEntriesPerWord], shift)) return true;
      }
    }
    return false;
  }

  uint64_t half_box_;
  int32_t cell_shift_, hash_shift_;
  std::vector<uint64_t> words_;
};

PointCells count_points(const OvWorkArea& work) {
  PointCells cells(3 * work.params->cluster_tolerance,
                   static_cast<uint64_t>(work.store.leaves) * kStoreNodeRoom);
  OvStoreKey last = 0;
  for (const OvStoreNode* leaf = ov_index_first(work.store.root)->leaf; leaf; leaf = leaf->next) {
    for (int32_t slot = 0; slot < leaf->count; ++slot) {
      if (leaf->keys[slot] != last) cells.count(leaf->keys[slot]);
      last = leaf->keys[slot];
    }
  }
  return cells;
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
  PointCells cells = count_points(work);
  OvStorePlace place = ov_index_place(ov_yskip_first_inside(work));
  OvVertex* last = nullptr;
  OvStoreKey last_point = 0;
  for (; ov_index_stand(place) && !place.half()->end_mark; ++place.slot) {
    if (place.slot == 0) fetch_halves(place.leaf->next);
    OvVertex* vertex = place.half()->vertex;
    if (vertex == last) continue;
    if (place.key() == last_point) {
      gather(last);
      gather(vertex);
    } else if (cells.is_crowded(place.key())) {
      gather(vertex);
    }
    last = vertex;
    last_point = place.key();
  }
  return gathered;
}
