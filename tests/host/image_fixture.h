#pragma once

// A class image in a context of its own, and its records as words. The tests call as operations do,
// with graphs and classes that no host has opened.

#include <gtest/gtest.h>

#include <vector>

#include "host/add_feature.h"
#include "host/class_image.h"
#include "runtime/channels.h"
#include "runtime/thread_role.h"
#include "shapes.h"

class ImageTest : public testing::Test {
 protected:
  ImageTest() {
    KN_ChannelCache_Create(context, 1);
    graph.context = &context;
    graph.params.extent = {0, 0, 100, 100};
    graph.params.xy_tolerance = 0.5;
  }
  ~ImageTest() override { KN_ChannelCache_Destroy(context, 1); }

  // The words of a record; none when there is no such record.
  std::vector<int32_t> record(const KN_ImageTable& table, int64_t number) {
    int32_t length = 0;
    if (KN_Channel_Seek_Record(*table.cache, table.channel, number, length) < 1) return {};
    std::vector<int32_t> words(length);
    KN_Channel_Read(*table.cache, 1, length, words.data());
    return words;
  }

  KN_Context context;
  const KN_RoleChange<const KN_Context*> in_operation{KN_ThisThread.operation, &context};
  KN_Graph graph{};
  KN_ClassImage image{context};
};

// A feature whose shape and parentage lie in the test.
struct TestFeature : KN_Feature {
  explicit TestFeature(const memory_host::Shape& from, std::vector<int32_t> tuples = {})
      : words(memory_host::write_shape(from)), blocks(std::move(tuples)) {
    id = second_id = 1;
    shape = words.data();
    if (!blocks.empty()) parentage = blocks.data();
  }

  std::vector<int32_t> words;
  std::vector<int32_t> blocks;
};

// Words to compare a record with: Words() << 3 << 1.5 has three of them.
struct Words : std::vector<int32_t> {
  Words& operator<<(int32_t word) {
    push_back(word);
    return *this;
  }
  Words& operator<<(double value) {
    resize(size() + 2);
    store<double>(data() + size() - 2, value);
    return *this;
  }
};
