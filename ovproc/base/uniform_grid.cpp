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
// neither, the run's extent stands in.
void balance_sums(OvUniformGrid& grid, double tolerance, const OvBox& run) {
  double &x = grid.sum_x, &y = grid.sum_y;
  if (tolerance > x) x = y;
  if (tolerance > y) y = x;
  if (tolerance > x) {
    x = static_cast<double>(run.xmax - run.xmin);
    y = static_cast<double>(run.ymax - run.ymin);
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
  const auto spacing = [=](double size) {
    const int64_t rounded = std::max(ov_round(size), smallest);
    return refined ? std::max(rounded / kRefinement, smallest) : rounded;
  };
  grid.x_spacing = spacing(x);
  grid.y_spacing = spacing(y);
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

int32_t choose_cells(OvWorkArea& work) {
  OvUniformGrid& grid = work.grid;
  const OvParamBlock& params = *work.params;
  const double tolerance = params.cluster_tolerance;
  for (int32_t attempt = 1; grid.segments > 0; ++attempt) {
    balance_sums(grid, tolerance, params.extent);
    choose_spacing(grid, tolerance, params.grid_refined);
    const int64_t columns =
        lay_cells(grid.extent.xmin, grid.extent.xmax, grid.x_spacing, tolerance, grid.x_offset);
    const int64_t rows =
        lay_cells(grid.extent.ymin, grid.extent.ymax, grid.y_spacing, tolerance, grid.y_offset);
    if (columns <= kMaxCells && rows <= kMaxCells) {
      grid.columns = static_cast<int32_t>(columns);
      grid.rows = static_cast<int32_t>(rows);
      break;
    }
    if (attempt == kMaxAttempts) return OV_GRID_CELLS;
    grid.sum_x *= 2;
    grid.sum_y *= 2;
  }
  if (ov_logging(work)) print(work);
  return 0;
}

uint16_t clamp_cell(double cells, int32_t count) {
  return static_cast<uint16_t>(std::clamp(cells + 0.5, 1.0, static_cast<double>(count)));
}

// One of the two lines beside a segment. It records each cell that it comes to; between two cells
// that only touch at a corner it takes the one of the other two that lies closer to the line.
class CorridorSide {
 public:
  CorridorSide(const OvUniformGrid& grid, const OvPoint& from, double ux, double uy,
               double distance, std::vector<OvCell>& cells)
      : grid_(grid),
        ux_(ux),
        uy_(uy),
        distance_(distance),
        x1_(static_cast<double>(from.x + grid.x_offset)),
        y1_(static_cast<double>(from.y + grid.y_offset)),
        cells_(cells) {}

  void move_to(double along) {
    const double x = x1_ - distance_ * uy_ + along * ux_;
    const double y = y1_ + distance_ * ux_ + along * uy_;
    const OvCell next{clamp_cell(x / static_cast<double>(grid_.x_spacing), grid_.columns),
                      clamp_cell(y / static_cast<double>(grid_.y_spacing), grid_.rows)};
    if (at_.column != 0 && next.column != at_.column && next.row != at_.row) {
      const OvCell above{at_.column, next.row}, beside{next.column, at_.row};
      record(offset(beside) > offset(above) ? above : beside);
    }
    if (next != at_) record(next);
    at_ = next;
  }

 private:
  // How far a cell's centre lies from the line.
  double offset(const OvCell& cell) const {
    const double x = cell.column * static_cast<double>(grid_.x_spacing) - x1_;
    const double y = cell.row * static_cast<double>(grid_.y_spacing) - y1_;
    return std::fabs(y * ux_ - x * uy_ - distance_);
  }

  // The two lines are less than a cell apart: a cell that both meet is among the last ones.
  void record(const OvCell& cell) {
    constexpr std::ptrdiff_t kRecent = 16;
    const auto recent = cells_.end() - std::min<std::ptrdiff_t>(kRecent, std::ssize(cells_));
    if (std::find(recent, cells_.end(), cell) == cells_.end()) cells_.push_back(cell);
  }

  const OvUniformGrid& grid_;
  double ux_, uy_;
  double distance_;  // to the left
  double x1_, y1_;
  std::vector<OvCell>& cells_;
  OvCell at_{0, 0};
};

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
  grid.extent = {std::min(grid.extent.xmin, left), std::max(grid.extent.xmax, right),
                 std::min(grid.extent.ymin, low), std::max(grid.extent.ymax, high)};
}

int32_t ov_ugrid_size(OvWorkArea& work) {
  if (work.params->markers.matches_errors()) return 0;
  return choose_cells(work);
}

int32_t ov_ugrid_fit(OvWorkArea& work) {
  const OvUniformGrid& grid = work.grid;
  const double needed = 2 * work.params->cluster_tolerance;
  const bool fits = grid.columns > 0 && static_cast<double>(grid.x_spacing) > needed &&
                    static_cast<double>(grid.y_spacing) > needed;
  return fits || grid.segments == 0 ? 0 : choose_cells(work);
}

OvCell ov_ugrid_cell(const OvUniformGrid& grid, const OvPoint& p) {
  const double x = static_cast<double>(p.x + grid.x_offset) / static_cast<double>(grid.x_spacing);
  const double y = static_cast<double>(p.y + grid.y_offset) / static_cast<double>(grid.y_spacing);
  return {clamp_cell(x, grid.columns), clamp_cell(y, grid.rows)};
}

void ov_ugrid_corridor(const OvUniformGrid& grid, const OvPoint& a, const OvPoint& b,
                       double tolerance, std::vector<OvCell>& cells) {
  cells.clear();
  const double dx = static_cast<double>(b.x - a.x), dy = static_cast<double>(b.y - a.y);
  const double length = std::sqrt(dx * dx + dy * dy);
  const double ux = length > 0 ? dx / length : 0, uy = length > 0 ? dy / length : 0;
  // A step never passes over a cell.
  const double step = static_cast<double>(std::min(grid.x_spacing, grid.y_spacing) - 1);
  CorridorSide right(grid, a, ux, uy, -tolerance, cells);
  CorridorSide left(grid, a, ux, uy, tolerance, cells);
  for (double along = 0;; along = std::min(along + step, length)) {
    right.move_to(along);
    left.move_to(along);
    if (along >= length) return;
  }
}
