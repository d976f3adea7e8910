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

struct KN_Context;
struct KN_ChannelCache;

// Makes the cache of a slot (1 to 5) and makes it current. -1 when the slot is taken or there is no
// memory. A large cache has a larger buffer.
int32_t KN_ChannelCache_Create(KN_Context& context, int32_t slot, bool large = false);
void KN_ChannelCache_Destroy(KN_Context& context, int32_t slot);
void KN_ChannelCache_Select(KN_Context& context, int32_t slot);
int32_t KN_ChannelCache_First_Free_Slot(const KN_Context& context);  // or -1
int32_t KN_ChannelCache_Current_Slot(const KN_Context& context);     // or -1

// The next number for a name "cache%d.%s".
int32_t KN_ChannelCache_Next_Name(KN_ChannelCache& cache);

// The number of the channel of that name, which is made when there is none; -1 on failure.
int32_t KN_Channel_Open(KN_ChannelCache& cache, const char* name);

// Makes a record current for writing: a new one, or an old one of the same length.
int32_t KN_Channel_Begin_Record(KN_ChannelCache& cache, int32_t channel, int64_t record,
                                int32_t words);
int32_t KN_Channel_Write(KN_ChannelCache& cache, int32_t offset, int32_t words, const void* source);

// Makes one record stand for another; reading either gives the same words.
int32_t KN_Channel_Alias_Record(KN_ChannelCache& cache, int32_t source_channel,
                                int64_t source_record, int32_t alias_channel, int64_t alias_record);

// Makes a record current for reading and gives its length; -1 past the last record.
int32_t KN_Channel_Seek_Record(KN_Context& context, int32_t channel, int64_t record,
                               int32_t& words);
int32_t KN_Channel_Read(KN_Context& context, int32_t offset, int32_t words, void* destination);

// The same on a named cache.
int32_t KN_Channel_Seek_Record(KN_ChannelCache& cache, int32_t channel, int64_t record,
                               int32_t& words);
int32_t KN_Channel_Read(KN_ChannelCache& cache, int32_t offset, int32_t words, void* destination);

int32_t KN_Channel_Status_To_Code(int32_t result);

// Throws the KN_STATUS of a negative channel result.
void KN_Channel_Check(int32_t result);
