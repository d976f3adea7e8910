/*
 * Places records in a cache's memory or in spill files and finds them again by channel and record
 * number. What moves between the functions is a small descriptor of place, start and length, while
 * the words stay where they were put. Beginning or seeking copies a descriptor into cache.current,
 * and reads and writes then count their offsets from it. Failures travel as negated numbers until
 * KN_Channel_Status_To_Code translates them.
 */
#include "runtime/channels.h"

#include <algorithm>
#include <exception>

#include "runtime/channel_memory.h"
#include "runtime/context.h"
#include "runtime/log.h"

namespace {

constexpr std::size_t kLongestName = 255;

// As the log numbers them; the result of a call is the negative.
enum Failure : int32_t {
  kCannotOpen = 1,
  kNoSuchPlace = 2,
  kOtherLength = 3,
  kNoRoomForRecord = 5,
  kWriteOutside = 6,
  kWriteFailed = 8,
  kSkippedRecord = 9,
  kReadOutside = 10,
  kReadFailed = 12,
  kNoAliasSource = 13,
  kAliasExists = 14,
  kAliasOfSkipped = 15,
  // KN_Channel_Status_To_Code uses this as the highest number; a higher one must take its place
  // there.
  kNoRoomForAlias = 16,
};

int32_t failed(Failure number) {
  if (KN_Log_Enabled()) KN_Log_Print(KN_Log_Stream(), "Cache status %d\n", number);
  return -number;
}

// Searching for null finds the first empty slot, which KN_ChannelCache_First_Free_Slot relies on.
int32_t slot_that_holds(const KN_ContextChannels& channels, const KN_ChannelCache* cache) {
  const auto found = std::find(std::begin(channels.slots), std::end(channels.slots), cache);
  return found == std::end(channels.slots)
             ? -1
             : static_cast<int32_t>(found - std::begin(channels.slots)) + 1;
}

template <class Cache>
auto* find_channel(Cache& cache, int32_t number) {
  const bool exists = number >= 1 && number <= std::ssize(cache.channels);
  return exists ? &cache.channels[number - 1] : nullptr;
}

// Accepts a null channel, so that the result of find_channel can be passed straight in.
const KN_ChannelRecord* find_record(const KN_Channel* channel, int64_t number) {
  const bool exists = channel && number >= 1 && number <= std::ssize(channel->records);
  return exists ? &channel->records[number - 1] : nullptr;
}

// In a record of 10 words, offset 8 takes 3 words (7 + 3 = 10) but not 4. The sum is made in 64
// bits so that it can't overflow. kNoChannelRecord, with -1 words, refuses even an empty piece.
bool lies_inside(const KN_ChannelRecord& record, int32_t offset, int32_t words) {
  return offset >= 1 && words >= 0 && int64_t{offset} - 1 + words <= record.words;
}

// Numbers left out become skipped records. Throws a std::exception when there is no memory.
void append_record(KN_Channel& channel, int64_t number, KN_ChannelRecord record) {
  // With 2 records present and number 5, the resize adds 3 and 4 as skipped and the push makes 5.
  // The number must lie past the last record, else the new one lands under another number.
  if (number > std::ssize(channel.records) + 1) channel.records.resize(number - 1);
  channel.records.push_back(record);
}

// Hands out room for a new record of the channel with that number.
KN_ChannelRecord place_record(KN_ChannelCache& cache, KN_Channel& channel, int32_t number,
                              int32_t words) {
  // A record is never split. With 249,990 words used, one of 20 words spills, yet a later one of
  // 10 still goes to memory.
  if (words <= KN_ChannelCache::kMemoryWords - cache.memory_used) {
    const int32_t start = cache.memory_used;
    cache.memory_used += words;
    return {start, words, kRecordInMemory};
  }
  if (!channel.spill) channel.spill = KN_SpillFile::create();
  const int64_t start = channel.spill_words;
  channel.spill_words += words;
  return {start, words, number};
}

}  // namespace

int32_t KN_ChannelCache_Create(KN_Context& context, int32_t slot) {
  KN_ChannelCache*& place = context.channels.slots[slot - 1];
  if (place) return -1;
  // The slot is assigned only once the cache is built, so a failure leaves it empty and the
  // current cache unchanged.
  try {
    place = new KN_ChannelCache{.memory = KN_ChannelMemory_Take()};
  } catch (const std::bad_alloc&) {
    return -1;
  }
  context.channels.current = place;
  return 1;
}

void KN_ChannelCache_Destroy(KN_Context& context, int32_t slot) {
  KN_ChannelCache*& place = context.channels.slots[slot - 1];
  // Cleared before the delete, so that the context keeps no pointer to a destroyed cache.
  if (context.channels.current == place) context.channels.current = nullptr;
  delete place;
  place = nullptr;
}

void KN_ChannelCache_Select(KN_Context& context, int32_t slot) {
  context.channels.current = context.channels.slots[slot - 1];
}

int32_t KN_ChannelCache_First_Free_Slot(const KN_Context& context) {
  return slot_that_holds(context.channels, nullptr);
}

int32_t KN_ChannelCache_Current_Slot(const KN_Context& context) {
  const KN_ChannelCache* current = context.channels.current;
  // Without this test, a null current cache would match the first empty slot.
  return current ? slot_that_holds(context.channels, current) : -1;
}

KN_ChannelCache KN_ChannelCache_View(KN_ChannelCache& viewed) {
  // The view shares the memory but gets no records; seeking finds those through viewed.
  KN_ChannelCache view{.memory = viewed.memory, .viewed = &viewed};
  for (KN_Channel& channel : viewed.channels) {
    // A channel without a spill file gets an entry too, because a record's place is used as an
    // index into the view's channels.
    std::unique_ptr<KN_SpillFile>& spill = view.channels.emplace_back().spill;
    if (channel.spill) spill = channel.spill->view();
    if (channel.spill && !spill) KN_Channel_Throw(failed(kWriteFailed));
  }
  return view;
}

int32_t KN_Channel_Open(KN_ChannelCache& cache, const char* name) {
  if (std::strlen(name) > kLongestName) return failed(kCannotOpen);
  try {
    const int32_t next = static_cast<int32_t>(cache.channel_numbers.size()) + 1;
    // A known name keeps its number, and next goes unused. If the resize below fails, the name
    // stays entered, and the next call that succeeds in resizing makes its channel.
    const int32_t number = cache.channel_numbers.try_emplace(name, next).first->second;
    cache.channels.resize(cache.channel_numbers.size());
    return number;
  } catch (const std::bad_alloc&) {
    return failed(kCannotOpen);
  }
}

void KN_Channel_Discard(KN_ChannelCache& cache, int32_t channel) {
  // The current record may lie in the spill file that is about to close. The name keeps its
  // number, and memory_used doesn't shrink. Aliases in other channels to spilled records of this
  // one must not be read afterwards.
  cache.current = kNoChannelRecord;
  cache.channels[channel - 1] = {};
}

int32_t KN_Channel_Begin_Record(KN_ChannelCache& cache, int32_t channel, int64_t record,
                                int32_t words) {
  cache.current = kNoChannelRecord;
  KN_Channel* home = find_channel(cache, channel);
  if (!home || record < 1) return failed(kNoSuchPlace);
  if (const KN_ChannelRecord* old = find_record(home, record)) {
    // A skipped record has 0 words, so it can't be begun later with any other length.
    if (old->words != words) return failed(kOtherLength);
    cache.current = *old;
    return 1;
  }
  if (words < 0) return failed(kOtherLength);
  // Only a std::exception becomes a channel result here; a KN_STATUS thrown while making the spill
  // file passes through to the caller.
  try {
    const KN_ChannelRecord placed = place_record(cache, *home, channel, words);
    append_record(*home, record, placed);
    cache.current = placed;
    return 1;
  } catch (const std::exception&) {
    return failed(kNoRoomForRecord);
  }
}

int32_t KN_Channel_Write_Elsewhere(KN_ChannelCache& cache, int32_t offset, int32_t words,
                                   const void* source) {
  const KN_ChannelRecord& record = cache.current;
  if (!lies_inside(record, offset, words)) return failed(kWriteOutside);
  // Must precede the lookup: an empty piece may belong to a record in memory, whose place 0 is no
  // channel number.
  if (words == 0) return 1;
  KN_SpillFile& spill = *cache.channels[record.place - 1].spill;
  return spill.write(record.start + offset - 1, words, source) ? 1 : failed(kWriteFailed);
}

int32_t KN_Channel_Read_Elsewhere(KN_ChannelCache& cache, int32_t offset, int32_t words,
                                  void* destination) {
  const KN_ChannelRecord& record = cache.current;
  if (!lies_inside(record, offset, words)) return failed(kReadOutside);
  if (words == 0) return 1;
  // For an alias, place names the channel whose file holds the words, not the one that was sought.
  KN_SpillFile& spill = *cache.channels[record.place - 1].spill;
  return spill.read(record.start + offset - 1, words, destination) ? 1 : failed(kReadFailed);
}

int32_t KN_Channel_Alias_Record(KN_ChannelCache& cache, int32_t source_channel,
                                int64_t source_record, int32_t alias_channel,
                                int64_t alias_record) {
  const KN_ChannelRecord* source = find_record(find_channel(cache, source_channel), source_record);
  if (!source) return failed(kNoAliasSource);
  KN_Channel* home = find_channel(cache, alias_channel);
  if (!home) return failed(kNoRoomForAlias);
  // Refuses numbers below 1 as well, and skipped records, which an alias can't fill.
  if (alias_record <= std::ssize(home->records)) return failed(kAliasExists);
  if (source->place == kRecordNowhere) return failed(kAliasOfSkipped);
  try {
    // The descriptor is passed by value, since source may point into the same deque that grows
    // here. An alias of an alias copies the final place, so no chains arise.
    append_record(*home, alias_record, *source);
    return 1;
  } catch (const std::exception&) {
    return failed(kNoRoomForAlias);
  }
}

int32_t KN_Channel_Seek_Record(KN_ChannelCache& cache, int32_t channel, int64_t record,
                               int32_t& words) {
  const KN_ChannelCache& home = cache.viewed ? *cache.viewed : cache;
  const KN_ChannelRecord* found = find_record(find_channel(home, channel), record);
  // Returns without a log entry and leaves the current record and words as they were. A skipped
  // record, in contrast, does become current.
  if (!found) return -1;
  cache.current = *found;
  if (found->place == kRecordNowhere) return failed(kSkippedRecord);
  words = found->words;
  return 1;
}

int32_t KN_Channel_Seek_Record(KN_Context& context, int32_t channel, int64_t record,
                               int32_t& words) {
  KN_ChannelCache* cache = context.channels.current;
  return cache ? KN_Channel_Seek_Record(*cache, channel, record, words) : -1;
}

int32_t KN_Channel_Read(KN_Context& context, int32_t offset, int32_t words, void* destination) {
  KN_ChannelCache* cache = context.channels.current;
  return cache ? KN_Channel_Read(*cache, offset, words, destination) : failed(kReadOutside);
}

int32_t KN_Channel_Status_To_Code(int32_t result) {
  if (result > 0) return 0;
  const bool numbered = result <= -1 && result >= -kNoRoomForAlias;
  // Result -1 gives KN_STATUS_CHANNEL_FIRST and -16 gives that plus 15; 0 and anything below -16
  // give KN_STATUS_CHANNEL.
  return numbered ? KN_STATUS_CHANNEL_FIRST - 1 - result : KN_STATUS_CHANNEL;
}

void KN_Channel_Throw(int32_t result) {
  throw static_cast<KN_STATUS>(KN_Channel_Status_To_Code(result));
}
