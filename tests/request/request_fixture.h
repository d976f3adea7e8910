#pragma once

// Two class images and a request, and channels of an earlier run written by hand.

#include "request/reference_loader.h"
#include "request/setups.h"
#include "tests/host/image_fixture.h"

class RequestTest : public ImageTest {
 protected:
  RequestTest() {
    graph.params.xy_scale = 1000;
    graph.params.z_tolerance = 0.25;
  }

  void open(std::initializer_list<int32_t> kinds) {
    for (KN_ClassImage* opened : {&image, &second})
      for (const int32_t kind : kinds) KN_ClassImage_Open_Tables(*opened, graph, kind);
  }

  // Adds records to a channel of the request's output root.
  void write(const char* suffix, const std::vector<std::vector<int32_t>>& records) {
    KN_ChannelCache& cache = *context.channels.current;
    const std::string name = request.control.OutputRoot + std::string(suffix);
    const int32_t channel = KN_Channel_Open(cache, name.c_str());
    for (int32_t n = 0; const std::vector<int32_t>& record : records) {
      const auto words = static_cast<int32_t>(record.size());
      ASSERT_EQ(KN_Channel_Begin_Record(cache, channel, ++n, words), 1);
      ASSERT_EQ(KN_Channel_Write(cache, 1, words, record.data()), 1);
    }
  }

  KN_ClassImage second{context};
  KN_OverlayRequest request{&context};
};

// The key words and the side of each reference, in order.
using References = std::vector<std::array<int32_t, 4>>;
inline References references(const std::unique_ptr<KN_RefTable>& table) {
  References found;
  if (table)
    for (const KN_RefRecord* ref = table->first(); ref; ref = KN_RefTable::after(ref))
      found.push_back({ref->element, ref->layer, ref->source, ref->side});
  return found;
}
