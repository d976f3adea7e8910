#pragma once

// What a call costs, however busy the machine is: how often it could ask its host whether to go on.

#include <gtest/gtest.h>

#include <functional>

#include "glenvor/callbacks.h"
#include "runtime/lent_value.h"
#include "runtime/poll_interval.h"
#include "tests/support/print_status.h"

// The call must succeed, and work on one thread.
inline int64_t effort(void* context, const std::function<KN_Status()>& call) {
  static int64_t questions;
  questions = 0;
  KN_Engine_Register_CB_Interrupt_Call(context, [](void*) { return ++questions, KN_OK; });
  const KN_LentValue<int64_t> always(KN_PollInterval, -1);
  EXPECT_EQ(call(), KN_OK);
  return questions;
}

// Among the questions for each feature, what a run does with a few features would not show. So here
// it asks after every tenth record.
inline int64_t fine_effort(void* context, const std::function<KN_Status()>& call) {
  const KN_LentValue<int32_t> often(KN_PollRecords, 10);
  return effort(context, call);
}
