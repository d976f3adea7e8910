#pragma once

// What a pass keeps for the cells of the grid: a small record of its own for each. Cells are made
// where they are used, in blocks of 32 by 32, and live until the pass ends with
// ov_pools_release_work; no destructor runs.

#include <cstdint>
#include <new>

#include "ovproc/base/pools.h"
#include "ovproc/base/uniform_grid.h"

template <class Cell>
class OvCells {
 public:
  explicit OvCells(KN_PoolSet& pools) : pools_(pools) {
    pools[OV_POOL_GRID_CELLS].record_size = sizeof(Block);
    pools[OV_POOL_GRID_DIRECTORY].record_size = sizeof(BlockRow);
  }
  OvCells(const OvCells&) = delete;
  OvCells& operator=(const OvCells&) = delete;

  // Value-initialised on first use.
  Cell& operator[](const OvCell& cell) {
    const uint32_t column = cell.column - 1u, row = cell.row - 1u;
    BlockRow*& blocks = rows_[row / kBlockSide];
    if (!blocks) [[unlikely]]
      blocks = make<BlockRow>(OV_POOL_GRID_DIRECTORY);
    Block*& block = blocks->block[column / kBlockSide];
    if (!block) [[unlikely]]
      block = make<Block>(OV_POOL_GRID_CELLS);
    return block->cell[row % kBlockSide][column % kBlockSide];
  }

 private:
  static constexpr uint32_t kBlockSide = 32;
  static constexpr uint32_t kMaxBlocks = 32768 / kBlockSide;
  struct Block {
    Cell cell[kBlockSide][kBlockSide];
  };
  struct BlockRow {
    Block* block[kMaxBlocks];
  };
  static_assert(sizeof(Block) <= kPoolRecordBytes);

  template <class Record>
  Record* make(OvPool kind) {
    return new (ov_take<Record>(pools_, kind)) Record{};
  }

  KN_PoolSet& pools_;
  BlockRow* rows_[kMaxBlocks] = {};
};
