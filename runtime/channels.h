#pragma once

// Record channels: the temporary store through which engine and processor exchange all bulk data.
// A cache holds named channels, a channel numbered records, a record a fixed number of 32-bit
// words. The first 250,000 words of a cache lie in memory, the rest in one spill file for each
// channel.
//
// Channels, records and word offsets count from 1. Results are 1 for success, else a negative
// channel result that KN_Channel_Status_To_Code turns into a KN_STATUS. Writing goes to the cache
// that is named, seeking and reading to the context's current cache. A cache has one current
// record: every begin and seek moves it, and a failed begin leaves none.

#include <cstdint>
#include <cstring>
#include <deque>
#include <memory>
#include <string>
#include <unordered_map>

#include "runtime/spill_file.h"

struct KN_Context;

// Where a record lies. Begun once, it keeps place and length, so an alias is a copy of this.
//   begun:    place is kRecordInMemory or the number of the channel whose spill file holds it
//   skipped:  kRecordNowhere with 0 words; a later record of the channel was begun first
//   none:     kRecordNowhere with -1 words; only as a cache's current record
constexpr int32_t kRecordNowhere = -1;
constexpr int32_t kRecordInMemory = 0;

struct KN_ChannelRecord {
  int64_t start = 0;  // its first word in memory or in the file
  int32_t words = 0;
  int32_t place = kRecordNowhere;
};

constexpr KN_ChannelRecord kNoChannelRecord{0, -1, kRecordNowhere};

struct KN_Channel {
  std::deque<KN_ChannelRecord> records;  // often millions: growing must not move them
  std::unique_ptr<KN_SpillFile> spill;   // null while all records fit in memory
  int64_t spill_words = 0;               // handed out in the spill file
};

struct KN_ChannelCache {
  static constexpr int32_t kMemoryWords = 250000;

  KN_ChannelRecord current = kNoChannelRecord;
  std::shared_ptr<int32_t[]> memory = std::make_unique_for_overwrite<int32_t[]>(kMemoryWords);
  int32_t memory_used = 0;  // words; never given back
  int32_t last_name = 0;
  std::deque<KN_Channel> channels = {};
  std::unordered_map<std::string, int32_t> channel_numbers = {};
  const KN_ChannelCache* viewed = nullptr;  // of a view: the cache that knows the records
};

// A cache in which a thread seeks and reads the records of another, with a current record and pages
// of its own. The other outlives it and is not written meanwhile; views are made one at a time.
// Throws the KN_STATUS of a failed write, and std::bad_alloc.
KN_ChannelCache KN_ChannelCache_View(KN_ChannelCache& viewed);

// Makes the cache of a slot (1 to 5) and makes it current. -1 when the slot is taken or there is no
// memory.
[[nodiscard]] int32_t KN_ChannelCache_Create(KN_Context& context, int32_t slot);
void KN_ChannelCache_Destroy(KN_Context& context, int32_t slot);
void KN_ChannelCache_Select(KN_Context& context, int32_t slot);
int32_t KN_ChannelCache_First_Free_Slot(const KN_Context& context);  // or -1
int32_t KN_ChannelCache_Current_Slot(const KN_Context& context);     // or -1

// The next number for a name "cache%d.%s".
inline int32_t KN_ChannelCache_Next_Name(KN_ChannelCache& cache) {
  return ++cache.last_name;
}

// The number of the channel of that name, which is made when there is none; -1 on failure.
[[nodiscard]] int32_t KN_Channel_Open(KN_ChannelCache& cache, const char* name);

// Forgets the records of a channel that is needed no more, and closes its spill file.
void KN_Channel_Discard(KN_ChannelCache& cache, int32_t channel);

// Makes a record current for writing: a new one, or an old one of the same length. Throws
// KN_STATUS_NO_TEMPORARY_FOLDER or KN_STATUS_NO_TEMPORARY_NAME when a spill file is needed and
// cannot be made.
[[nodiscard]] int32_t KN_Channel_Begin_Record(KN_ChannelCache& cache, int32_t channel,
                                              int64_t record, int32_t words);
[[nodiscard]] int32_t KN_Channel_Write(KN_ChannelCache& cache, int32_t offset, int32_t words,
                                       const void* source);

// Makes one record stand for another; reading either gives the same words.
[[nodiscard]] int32_t KN_Channel_Alias_Record(KN_ChannelCache& cache, int32_t source_channel,
                                              int64_t source_record, int32_t alias_channel,
                                              int64_t alias_record);

// Makes a record current for reading and gives its length; -1 past the last record.
[[nodiscard]] int32_t KN_Channel_Seek_Record(KN_Context& context, int32_t channel, int64_t record,
                                             int32_t& words);
[[nodiscard]] int32_t KN_Channel_Read(KN_Context& context, int32_t offset, int32_t words,
                                      void* destination);

// The same on a named cache.
[[nodiscard]] int32_t KN_Channel_Seek_Record(KN_ChannelCache& cache, int32_t channel,
                                             int64_t record, int32_t& words);
[[nodiscard]] int32_t KN_Channel_Read(KN_ChannelCache& cache, int32_t offset, int32_t words,
                                      void* destination);

int32_t KN_Channel_Status_To_Code(int32_t result);

// Throws the KN_STATUS of a channel result that is no success.
void KN_Channel_Check(int32_t result);

// What the inline functions below leave to others: spilled records, empty pieces, failures.
int32_t KN_Channel_Write_Elsewhere(KN_ChannelCache& cache, int32_t offset, int32_t words,
                                   const void* source);
int32_t KN_Channel_Read_Elsewhere(KN_ChannelCache& cache, int32_t offset, int32_t words,
                                  void* destination);
[[noreturn]] void KN_Channel_Throw(int32_t result);

// A piece of the current record, null unless it has words and all of them lie in memory.
inline int32_t* KN_Channel_Piece_In_Memory(const KN_ChannelCache& cache, int32_t offset,
                                           int32_t words) {
  const KN_ChannelRecord& record = cache.current;
  const bool in_memory = record.place == kRecordInMemory && offset > 0 && words > 0 &&
                         int64_t{offset} - 1 + words <= record.words;
  return in_memory ? cache.memory.get() + record.start + offset - 1 : nullptr;
}

inline int32_t KN_Channel_Write(KN_ChannelCache& cache, int32_t offset, int32_t words,
                                const void* source) {
  int32_t* piece = KN_Channel_Piece_In_Memory(cache, offset, words);
  if (!piece) return KN_Channel_Write_Elsewhere(cache, offset, words, source);
  std::memcpy(piece, source, std::size_t{4} * words);
  return 1;
}

inline int32_t KN_Channel_Read(KN_ChannelCache& cache, int32_t offset, int32_t words,
                               void* destination) {
  const int32_t* piece = KN_Channel_Piece_In_Memory(cache, offset, words);
  if (!piece) return KN_Channel_Read_Elsewhere(cache, offset, words, destination);
  std::memcpy(destination, piece, std::size_t{4} * words);
  return 1;
}

inline void KN_Channel_Check(int32_t result) {
  if (result < 1) [[unlikely]]
    KN_Channel_Throw(result);
}
