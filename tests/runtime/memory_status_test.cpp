/*
 * Checks how the memory left on a machine becomes a limit for a run or a context, and whether an
 * estimated operation fits below it. The fixture replaces the machine's figures, so the expected
 * numbers can be worked out by hand. Run limits and queries are in bytes, but a context's limit is
 * in millions of bytes.
 */
#include "runtime/memory_status.h"

#include <gtest/gtest.h>

#include "platform/machine.h"
#include "runtime/context.h"

namespace {

constexpr double kBillion = 1e9;

class MemoryStatus : public testing::Test {
 protected:
  // Billions of bytes.
  void machine(double physical, double page_file, double addresses = 1e5) {
    const MachineMemory figures{kBillion * 64,        kBillion * physical,  kBillion * 64,
                                kBillion * page_file, kBillion * addresses, kBillion * addresses};
    machine_memory_replace(&figures);
  }

  // Runs after a failed test too, so made-up figures do not reach the next one.
  void TearDown() override { machine_memory_replace(nullptr); }
};

TEST_F(MemoryStatus, ARunMayTakeSixTenthsOfWhatIsLeft) {
  KN_PoolSet set;
  KN_RunHooks hooks;
  machine(4, 8);
  KN_PoolSet_Create(set, hooks);
  // 0.6 of the 4e9 physical bytes, not of the larger page file; halving gives 1.2e9.
  EXPECT_DOUBLE_EQ(set.memory.limit, 2.4e9);
  hooks.halve_limit = true;
  KN_PoolSet_Create(set, hooks);
  EXPECT_DOUBLE_EQ(set.memory.limit, 1.2e9);
}

// At namespace scope because the hook lambdas capture nothing.
double stored[3];

TEST_F(MemoryStatus, TheFirstMeasurementIsTheBaseline) {
  stored[0] = -1;
  KN_RunHooks hooks;
  hooks.store_baseline = [](const double* baseline) { std::copy_n(baseline, 3, stored); };
  hooks.load_baseline = [](double* baseline) { std::copy_n(stored, 3, baseline); };

  // Two billion bytes of the page file lie beyond the address space, then and later.
  machine(5, 12, 10);
  EXPECT_DOUBLE_EQ(KN_Memory_Query_Status(hooks).available, 10e9);
  EXPECT_DOUBLE_EQ(stored[0], 2e9);
  EXPECT_DOUBLE_EQ(stored[1], 10e9);
  EXPECT_DOUBLE_EQ(stored[2], 2e9);
  machine(3, 11, 8);
  // The 11e9 of the page file less the stored 2e9, although the address space now leaves only 8e9.
  EXPECT_DOUBLE_EQ(KN_Memory_Query_Status(hooks).available, 9e9);
  EXPECT_DOUBLE_EQ(KN_Memory_Query_Status(hooks).available_physical, 3e9);
  EXPECT_DOUBLE_EQ(stored[0], 2e9);
}

TEST_F(MemoryStatus, AnEstimateFitsBelowTheContextsLimit) {
  // At a limit of 100 the border lies between 372,000 and 373,500 segments. With 5 even no
  // segments are too many, so the estimate has a constant part.
  const struct {
    double limit;  // millions of bytes
    int32_t segments;
    bool fits;
  } cases[] = {
      {100, 100'000, true},    {100, 372'000, true},     {100, 373'500, false},
      {1e5, 31'398'000, true}, {1e5, 31'399'000, false}, {5, 0, false},
  };
  for (const auto& c : cases) {
    KN_Context context;
    context.memory.allocation_limit = c.limit;
    context.counts.segment_estimate = c.segments;
    EXPECT_EQ(KN_Memory_Estimate_Fits(context), c.fits) << c.segments;
  }
}

// Else no tile would fit, however small, and a tiled operation would go on splitting.
TEST_F(MemoryStatus, ASmallEstimateFitsEvenWhenItHasRunOut) {
  machine(0, 0);
  KN_Context context;
  context.counts.segment_estimate = 10'000;
  EXPECT_TRUE(KN_Memory_Estimate_Fits(context));
}

TEST_F(MemoryStatus, TheFirstGuardFixesTheContextsLimit) {
  machine(0.1, 1);
  KN_Context context;
  context.memory.parallel_tiling = true;
  EXPECT_TRUE(KN_Memory_Estimate_Fits_PRL(context));
  EXPECT_DOUBLE_EQ(context.memory.allocation_limit, 30);
  // Far more memory is left now, but the limit set by the first check stays at 30.
  machine(50, 50);
  EXPECT_TRUE(KN_Memory_Estimate_Fits(context));
  EXPECT_DOUBLE_EQ(context.memory.allocation_limit, 30);
}

}  // namespace
