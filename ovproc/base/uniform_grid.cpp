#include "ovproc/base/uniform_grid.h"

#include <algorithm>
#include <cinttypes>
#include <cmath>

#include "ovproc/base/work_area.h"
#include "runtime/log.h"

namespace {

constexpr int32_t kMaxCells = 32768;  // in a row or column
constexpr int32_t kBlockSide = 32;    // both counts are multiples of this
constexpr double kCellsPerSegment = 8;
constexpr double kLargestCell = 0.2;  // of the extent's longer side
constexpr double kMaxAspect = 10000;
constexpr int32_t kMaxAttempts = 13;
constexpr int64_t kRefinement = 20;

// A direction in which the segments hardly extend takes the other's sum. Where they extend in
// neither, their extent stands in.
void balance_sums(OvUniformGrid& grid, double tolerance) {
  double &x = grid.sum_x, &y = grid.sum_y;
  if (tolerance > x) x = y;
  if (tolerance > y) y = x;
  if (tolerance > x) {
    x = static_cast<double>(grid.extent.xmax - grid.extent.xmin);
    y = static_cast<double>(grid.extent.ymax - grid.extent.ymin);
  }
  if (x / y > kMaxAspect) {
    y = x;
  } else if (y / x > kMaxAspect) {
    x = y;
  }
}

void choose_spacing(OvUniformGrid& grid, double tolerance, bool refined) {
  const double width = static_cast<double>(grid.extent.xmax - grid.extent.xmin);
  const double height = static_cast<double>(grid.extent.ymax - grid.extent.ymin);
  const double largest = kLargestCell * std::max(width, height);
  double x = std::min(largest, grid.sum_x / grid.segments);
  double y = std::min(largest, grid.sum_y / grid.segments);
  const double most_cells = kCellsPerSegment * grid.segments;
  if ((width / x) * (height / y) > most_cells) {
    const double aspect = grid.sum_x / grid.sum_y;
    y = std::sqrt(width * height / (most_cells * aspect));
    x = aspect * y;
    if (x > largest || y > largest) x = y = std::sqrt(width * height / most_cells);
  }
  const int64_t smallest = ov_to_integer(2 * tolerance + 1);
  // Finer cells part short segments that crowd in a corner of the extent. Long ones would only lie
  // in more cells.
  const auto spacing = [=](double size, double mean) {
    const int64_t rounded = std::max(ov_round(size), smallest);
    if (!refined) return rounded;
    return std::max({rounded / kRefinement, std::min(rounded, ov_round(mean)), smallest});
  };
  grid.x_spacing = spacing(x, grid.sum_x / grid.segments);
  grid.y_spacing = spacing(y, grid.sum_y / grid.segments);
}

// Points or short segments at both ends of a long, flat extent never ask for cells that are wide
// enough. These always fit.
void widen_cells(OvUniformGrid& grid) {
  constexpr int64_t kRoomyCells = kMaxCells - kBlockSide;
  const OvBox& extent = grid.extent;
  grid.x_spacing = std::max(grid.x_spacing, (extent.xmax - extent.xmin) / kRoomyCells + 1);
  grid.y_spacing = std::max(grid.y_spacing, (extent.ymax - extent.ymin) / kRoomyCells + 1);
}

// Sets the offset for which the extent, widened by the tolerance, begins in the first cell; answers
// how many cells it takes.
int64_t lay_cells(int64_t minimum, int64_t maximum, int64_t spacing, double tolerance,
                  int64_t& offset) {
  offset = ov_to_integer(tolerance + static_cast<double>(spacing - minimum));
  const double end = static_cast<double>(offset + maximum) + 2 * tolerance;
  const int64_t cells = ov_round(end / static_cast<double>(spacing));
  return (cells + kBlockSide - 1) / kBlockSide * kBlockSide;
}

// Lays cells of the width that the grid was given, from a border on that all such grids share.
// False where they would be too many.
bool lay_given_cells(OvUniformGrid& grid, double tolerance) {
  const int64_t margin = ov_to_integer(2 * tolerance + 1);
  const int64_t spacing = std::max({grid.x_spacing, grid.y_spacing, margin});
  const auto lay = [&](int64_t minimum, int64_t maximum, int64_t& offset) {
    offset = (1 - (minimum - margin) / spacing) * spacing;
    const int64_t cells = (offset + maximum + margin) / spacing + 1;
    return (cells + kBlockSide - 1) / kBlockSide * kBlockSide;
  };
  const int64_t columns = lay(grid.extent.xmin, grid.extent.xmax, grid.x_offset);
  const int64_t rows = lay(grid.extent.ymin, grid.extent.ymax, grid.y_offset);
  if (columns > kMaxCells || rows > kMaxCells) return false;
  grid.x_spacing = grid.y_spacing = spacing;
  grid.columns = static_cast<int32_t>(columns);
  grid.rows = static_cast<int32_t>(rows);
  return true;
}

void print(const OvWorkArea& work) {
  const OvUniformGrid& grid = work.grid;
  KN_Log_Section(work.log, "UNIFORM GRID");
  KN_Log_Print(work.log,
               "\n  X-Min, X-Max, Y-Min, Y-Max: %" PRId64 ",%" PRId64 ",%" PRId64 ",%" PRId64 "\n",
               grid.extent.xmin, grid.extent.xmax, grid.extent.ymin, grid.extent.ymax);
  if (!grid.segments) return;
  KN_Log_Print(work.log, "  Columns, Rows: %d,%d\n", grid.columns, grid.rows);
  KN_Log_Print(work.log, "  X-Spacing, Y-Spacing: %" PRId64 ",%" PRId64 "\n", grid.x_spacing,
               grid.y_spacing);
}

void choose_cells(OvWorkArea& work) {
  OvUniformGrid& grid = work.grid;
  const OvParamBlock& params = *work.params;
  const double tolerance = params.cluster_tolerance;
  const bool is_given = grid.columns == 0 && grid.x_spacing > 0 && grid.segments > 0;
  const bool is_laid = is_given && lay_given_cells(grid, tolerance);
  for (int32_t attempt = 1; grid.segments > 0 && !is_laid; ++attempt) {
    balance_sums(grid, tolerance);
    choose_spacing(grid, tolerance, params.grid_refined);
    if (attempt >= kMaxAttempts) widen_cells(grid);
    const int64_t columns =
        lay_cells(grid.extent.xmin, grid.extent.xmax, grid.x_spacing, tolerance, grid.x_offset);
    const int64_t rows =
        lay_cells(grid.extent.ymin, grid.extent.ymax, grid.y_spacing, tolerance, grid.y_offset);
    if (columns <= kMaxCells && rows <= kMaxCells) {
      grid.columns = static_cast<int32_t>(columns);
      grid.rows = static_cast<int32_t>(rows);
      break;
    }
    grid.sum_x *= 2;
    grid.sum_y *= 2;
  }
  if (ov_logging(work)) print(work);
}

uint16_t clamp_cell(double cells, int32_t count) {
  return static_cast<uint16_t>(std::clamp(cells + 0.5, 1.0, static_cast<double>(count)));
}

// A corridor's box along one axis of the grid. Places are coordinates with the offset added.
struct Reach {
  Reach(int64_t from, int64_t to, int64_t offset, int64_t cell_size, int32_t cell_count)
      : start(static_cast<double>(from + offset)),
        delta(static_cast<double>(to - from)),
        spacing(static_cast<double>(cell_size)),
        count(cell_count) {}

  void widen(double margin) {
    low = start + std::min(delta, 0.0) - margin;
    high = start + std::max(delta, 0.0) + margin;
    first = cell(low);
    last = cell(high);
  }
  int32_t cell(double place) const { return clamp_cell(place / spacing, count); }

  // The k-th of the cells from `lowest` to `highest`, as the segment runs.
  uint16_t in_turn(int32_t lowest, int32_t highest, int32_t k) const {
    return static_cast<uint16_t>(delta < 0 ? highest - k : lowest + k);
  }

  double start, delta, spacing;
  int32_t count;
  double low = 0, high = 0;
  int32_t first = 0, last = 0;
};

// The corridor is where its box and the endless strip around the segment overlap. The walk goes
// from cell border to cell border along one axis; where the strip meets the two borders tells which
// cells across it are covered between them. `width` is the tolerance times the segment's length.
template <class Record>
void walk_corridor(const Reach& along, const Reach& across, double width, Record record) {
  const bool fills_box = across.first == across.last || along.delta == 0;
  for (int32_t step = 0; step <= along.last - along.first; ++step) {
    const uint16_t cell = along.in_turn(along.first, along.last, step);
    int32_t lowest = across.first, highest = across.last;
    if (!fills_box) {
      const auto line_at = [&](double place) {
        return across.start + (place - along.start) * across.delta / along.delta;
      };
      const double a = line_at(cell == along.first ? along.low : (cell - 0.5) * along.spacing);
      const double b = line_at(cell == along.last ? along.high : (cell + 0.5) * along.spacing);
      const double margin = width / std::fabs(along.delta);
      lowest = std::max(lowest, across.cell(std::min(a, b) - margin));
      highest = std::min(highest, across.cell(std::max(a, b) + margin));
    }
    for (int32_t k = 0; k <= highest - lowest; ++k)
      record(cell, across.in_turn(lowest, highest, k));
  }
}

}  // namespace

void ov_ugrid_clear(OvUniformGrid& grid) {
  grid.extent = {OV_GRID_NULL, -OV_GRID_NULL, OV_GRID_NULL, -OV_GRID_NULL};
  grid.sum_x = grid.sum_y = 0;
  grid.segments = 0;
}

void ov_ugrid_add_segment(OvUniformGrid& grid, const OvPoint& a, const OvPoint& b) {
  const auto [left, right] = std::minmax(a.x, b.x);
  const auto [low, high] = std::minmax(a.y, b.y);
  grid.sum_x += static_cast<double>(right - left);
  grid.sum_y += static_cast<double>(high - low);
  ++grid.segments;
  grid.extent = grid.extent.united({left, right, low, high});
}

void ov_ugrid_size(OvWorkArea& work) {
  if (!work.params->markers.matches_errors() && work.params->cracks()) choose_cells(work);
}

void ov_ugrid_fit(OvWorkArea& work) {
  const OvUniformGrid& grid = work.grid;
  const double needed = 2 * work.params->cluster_tolerance;
  const bool fits = grid.columns > 0 && static_cast<double>(grid.x_spacing) > needed &&
                    static_cast<double>(grid.y_spacing) > needed;
  if (!fits && grid.segments > 0) choose_cells(work);
}

OvCell ov_ugrid_cell(const OvUniformGrid& grid, const OvPoint& p) {
  const double x = static_cast<double>(p.x + grid.x_offset) / static_cast<double>(grid.x_spacing);
  const double y = static_cast<double>(p.y + grid.y_offset) / static_cast<double>(grid.y_spacing);
  return {clamp_cell(x, grid.columns), clamp_cell(y, grid.rows)};
}

void ov_ugrid_corridor(const OvUniformGrid& grid, const OvPoint& a, const OvPoint& b,
                       double tolerance, std::vector<OvCell>& cells) {
  Reach x(a.x, b.x, grid.x_offset, grid.x_spacing, grid.columns);
  Reach y(a.y, b.y, grid.y_offset, grid.y_spacing, grid.rows);
  const double length = std::sqrt(x.delta * x.delta + y.delta * y.delta);
  const double share = length > 0 ? tolerance / length : 0;
  x.widen(share * std::fabs(y.delta));
  y.widen(share * std::fabs(x.delta));
  cells.clear();
  if (x.last - x.first > y.last - y.first) {
    walk_corridor(x, y, tolerance * length, [&](uint16_t column, uint16_t row) {
      cells.push_back({column, row});
    });
  } else {
    walk_corridor(y, x, tolerance * length, [&](uint16_t row, uint16_t column) {
      cells.push_back({column, row});
    });
  }
}
