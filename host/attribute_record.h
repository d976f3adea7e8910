#pragma once

// How one attribute row of a feature lies in a record channel, so that results can carry the
// attributes of their sources. The record's 32-bit words, counted from 1:
//
//   1-2  a 64-bit value, as a rule the feature's second identifier
//   3-6  the lengths E, T, M, B of the four areas that follow, in words
//   E    the entries as KN_Attribute records with offsets in place of pointers
//   T    names and texts, each ended by a zero byte
//   M    times, as KN_Time records
//   B    blobs, each a 32-bit length + 4 and its bytes
//
// attributes.h reads the rows back.

#include <cstdint>
#include <vector>

#include "glenvor/records.h"

struct KN_ChannelCache;

constexpr int32_t kAttributeHeaderWords = 6;

// A row packed for writing; kept between rows so that packing allocates nothing.
struct KN_AttrRecord {
  std::vector<int32_t> words;
  int32_t length = 0;  // words in use
};

// Packs row `row` (from 0) of the feature, without entries when there is no such row. Null names,
// texts and blobs count as empty, a null time as zeros. Throws KN_STATUS_ATTRIBUTE_TYPE for a type
// that does not exist and KN_STATUS_MALFORMED_INPUT for a row that is too large or for missing
// memory.
void KN_AttrRecord_Pack_Row(KN_AttrRecord& record, const KN_Feature& feature, int32_t row);

// Replaces the value in words 1 and 2.
void KN_AttrRecord_Set_Value(KN_AttrRecord& record, int64_t value);

// Writes the packed row as the given record of a channel. Throws KN_STATUS_CHANNEL_RECORD.
void KN_AttrRecord_Write(const KN_AttrRecord& record, KN_ChannelCache& cache, int32_t channel,
                         int64_t number);
