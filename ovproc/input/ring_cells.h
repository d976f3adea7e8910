#pragma once

// A regular grid with about one cell for each ring, to find what lies near a ring or a line.

#include <cmath>
#include <vector>

#include "ovproc/base/uniform_grid.h"
#include "ovproc/input/ring_tests.h"

class OvRingCells {
 public:
  OvRingCells(const OvBox& extent, std::size_t rings, int64_t margin)
      : margin_(static_cast<double>(margin)) {
    const auto side = std::min(static_cast<int32_t>(std::sqrt(rings)) + 1, 4000);
    grid_.columns = grid_.rows = side;
    grid_.x_spacing = std::max((extent.xmax - extent.xmin) / side, 4 * margin) + 1;
    grid_.y_spacing = std::max((extent.ymax - extent.ymin) / side, 4 * margin) + 1;
    grid_.x_offset = grid_.x_spacing - extent.xmin;
    grid_.y_offset = grid_.y_spacing - extent.ymin;
  }

  std::size_t count() const { return static_cast<std::size_t>(grid_.columns) * grid_.rows; }
  std::size_t at(const OvPoint& point) const { return number(ov_ugrid_cell(grid_, point)); }

  // Empty for a box that meets too many.
  const std::vector<std::size_t>& in(const OvBox& box) {
    constexpr int32_t kMost = 64;
    found_.clear();
    const OvCell low = ov_ugrid_cell(grid_, {box.xmin, box.ymin});
    const OvCell high = ov_ugrid_cell(grid_, {box.xmax, box.ymax});
    if ((high.row - low.row + 1) * (high.column - low.column + 1) > kMost) return found_;
    for (uint16_t row = low.row; row <= high.row; ++row)
      for (uint16_t column = low.column; column <= high.column; ++column)
        found_.push_back(number({column, row}));
    return found_;
  }
  const std::vector<std::size_t>& along(const OvWay& way) {
    ov_ugrid_corridor(grid_, way.from, way.to, margin_, corridor_);
    found_.clear();
    for (const OvCell& cell : corridor_) found_.push_back(number(cell));
    return found_;
  }

 private:
  std::size_t number(const OvCell& cell) const {
    return (cell.row - std::size_t{1}) * grid_.columns + cell.column - 1;
  }

  const double margin_;
  OvUniformGrid grid_{};
  std::vector<OvCell> corridor_;
  std::vector<std::size_t> found_;
};

// Numbered things of one kind, by the cells that they lie in.
class OvCellItems {
 public:
  explicit OvCellItems(std::size_t cells) : newest_(cells, kNone) {}

  void add(std::size_t cell, int32_t item) {
    entries_.push_back({item, newest_[cell]});
    newest_[cell] = static_cast<int32_t>(entries_.size()) - 1;
  }

  // Visits those of a cell until one answers true; answers whether it did.
  template <class Visit>
  bool any(std::size_t cell, Visit visit) const {
    for (int32_t k = newest_[cell]; k != kNone; k = entries_[k].older)
      if (visit(entries_[k].item)) return true;
    return false;
  }

 private:
  static constexpr int32_t kNone = -1;
  struct Entry {
    int32_t item, older;
  };

  std::vector<int32_t> newest_;
  std::vector<Entry> entries_;
};
