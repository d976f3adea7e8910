#pragma once

// A run that has only its output: results are handed in by hand and read back as words.

#include <gtest/gtest.h>

#include <cstring>
#include <initializer_list>
#include <vector>

#include "ovproc/output/results.h"
#include "ovproc/output/sinks.h"
#include "runtime/channels.h"
#include "runtime/context.h"

using Words = std::vector<int32_t>;

// The words of a record, from numbers of either width.
class RecordWords {
 public:
  RecordWords& add(std::initializer_list<int32_t> numbers) {
    words_.insert(words_.end(), numbers);
    return *this;
  }
  RecordWords& add_long(std::initializer_list<int64_t> numbers) {
    for (const int64_t number : numbers) {
      int32_t halves[2];
      std::memcpy(halves, &number, sizeof halves);
      add({halves[0], halves[1]});
    }
    return *this;
  }
  operator Words() const { return words_; }

 private:
  Words words_;
};

class OutputTest : public testing::Test {
 protected:
  OutputTest() {
    KN_ChannelCache_Create(context, 1);
    work.params = &params;
    params.request.HookContext = &context;
    std::strcpy(params.base_root, "run");
  }
  ~OutputTest() override {
    ov_output_free_result_lists(work);
    KN_ChannelCache_Destroy(context, 1);
  }

  // Empty when there is no such record.
  Words record(const char* channel, int32_t number) {
    KN_ChannelCache& cache = *context.channels.current;
    int32_t count = 0;
    if (KN_Channel_Seek_Record(cache, KN_Channel_Open(cache, channel), number, count) != 1)
      return {};
    Words words(count);
    KN_Channel_Read(cache, 1, count, words.data());
    return words;
  }

  KN_Context context;
  OvParamBlock params{};
  OvWorkArea work;
};
