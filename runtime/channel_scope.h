#pragma once

#include "runtime/channels.h"

// Takes the channels that are opened in a cache while it lives out again, with their memory and
// their spill files, so that any number of runs can read one input there. The older channels must
// get no new records meanwhile.
class KN_ChannelScope {
 public:
  explicit KN_ChannelScope(KN_ChannelCache& cache)
      : cache_(cache), channels_(std::ssize(cache.channels)), memory_used_(cache.memory_used) {}

  ~KN_ChannelScope() {
    std::erase_if(cache_.channel_numbers,
                  [&](const auto& name) { return name.second > channels_; });
    cache_.channels.resize(channels_);
    cache_.memory_used = memory_used_;
    cache_.current = kNoChannelRecord;
  }

  KN_ChannelScope(const KN_ChannelScope&) = delete;
  KN_ChannelScope& operator=(const KN_ChannelScope&) = delete;

 private:
  KN_ChannelCache& cache_;
  int64_t channels_;
  int32_t memory_used_;
};
