/*
 * Packs one attribute row into a flat run of 32-bit words and writes it to a channel. A first walk
 * over the row measures the four areas, so that the record is sized once and each area's start is
 * known; a second walk copies the values through one writer per area. Both walks have to stop at
 * the same entry and count the same bytes, since the writers check no bounds. The packed row stays
 * in the caller's record, where its value can still be replaced before writing.
 */
#include "host/attribute_record.h"

#include "runtime/channels.h"
#include "runtime/out_of_memory.h"
#include "runtime/status.h"
#include "runtime/unaligned.h"

namespace {

constexpr int32_t kAllocationSite = 1083;

// The lengths of a row's areas in bytes.
struct AreaSizes {
  int64_t entries = 0, texts = 0, times = 0, blobs = 0;
};

// Rounds up, so that each area starts on a whole word: 5 bytes take 2 words, 0 bytes none.
int64_t words_of(int64_t bytes) {
  return (bytes + 3) / 4;
}

int64_t text_size(const char* text) {
  return text ? std::strlen(text) + 1 : 1;
}

// A blob without bytes is empty whatever its length says; a negative length is refused before it
// could reach memcpy as a huge size.
int64_t blob_length(const KN_Blob* blob) {
  if (!blob || !blob->bytes) return 0;
  if (blob->length < 0) throw KN_STATUS_MALFORMED_INPUT;
  return blob->length;
}

// A null pointer ends the row before its count does. An unknown type is thrown here, before the
// record is touched, so pack_entries can copy whatever is not a text, blob or time as a plain
// value.
AreaSizes measure(const KN_AttributeRow& row) {
  AreaSizes sizes;
  for (int32_t i = 0; i < row.count && row.attributes[i]; ++i) {
    const KN_Attribute& attribute = *row.attributes[i];
    sizes.entries += sizeof(KN_Attribute);
    sizes.texts += text_size(attribute.name);
    switch (attribute.type) {
      case KN_ATTRIBUTE_INT16:
      case KN_ATTRIBUTE_INT32:
      case KN_ATTRIBUTE_FLOAT:
      case KN_ATTRIBUTE_DOUBLE:
      case KN_ATTRIBUTE_INT64:
        break;
      case KN_ATTRIBUTE_TEXT:
        sizes.texts += text_size(attribute.value.text);
        break;
      case KN_ATTRIBUTE_BLOB:
        sizes.blobs += 4 + blob_length(attribute.value.blob);
        break;
      case KN_ATTRIBUTE_TIME:
        sizes.times += sizeof(KN_Time);
        break;
      default:
        throw KN_STATUS_ATTRIBUTE_TYPE;
    }
  }
  return sizes;
}

// Fills one area from its start; answers the offset of what it appends.
class AreaWriter {
 public:
  explicit AreaWriter(int32_t* area) : start_(reinterpret_cast<char*>(area)) {}

  int64_t append(const void* bytes, int64_t size) {
    const int64_t offset = used_;
    std::memcpy(start_ + used_, bytes, size);
    used_ += size;
    return offset;
  }
  int64_t append_text(const char* text) { return append(text ? text : "", text_size(text)); }
  int64_t append_blob(const KN_Blob* blob) {
    const int64_t length = blob_length(blob);
    // The length counts its own 4 bytes: 3 bytes are stored under 7. Nothing is padded, so the
    // next blob then starts at offset 7, off the word boundary.
    const int32_t stored_length = static_cast<int32_t>(length + 4);
    const int64_t offset = append(&stored_length, 4);
    if (length) append(blob->bytes, length);
    return offset;
  }
  int64_t append_time(const KN_Time* time) {
    constexpr KN_Time none{};
    return append(time ? time : &none, sizeof(KN_Time));
  }

 private:
  char* start_;
  int64_t used_ = 0;
};

// Each writer is a copy with its own position. A first attribute named "ID" with the text "abc"
// gets name offset 0 and value offset 3; together they fill 7 bytes, for which 2 words were
// measured.
void pack_entries(const KN_AttributeRow& row, AreaWriter entries, AreaWriter texts,
                  AreaWriter times, AreaWriter blobs) {
  for (int32_t i = 0; i < row.count && row.attributes[i]; ++i) {
    const KN_Attribute& attribute = *row.attributes[i];
    KN_Attribute entry{};
    entry.type = attribute.type;
    entry.width = attribute.width;
    store<int64_t>(&entry.name, texts.append_text(attribute.name));
    switch (attribute.type) {
      case KN_ATTRIBUTE_TEXT:
        entry.value.int64 = texts.append_text(attribute.value.text);
        break;
      case KN_ATTRIBUTE_BLOB:
        entry.value.int64 = blobs.append_blob(attribute.value.blob);
        break;
      case KN_ATTRIBUTE_TIME:
        entry.value.int64 = times.append_time(attribute.value.time);
        break;
      default:
        entry.value = attribute.value;
    }
    entries.append(&entry, sizeof(entry));
  }
}

// The feature's row of that number, or null.
const KN_AttributeRow* find_row(const KN_Feature& feature, int32_t row) {
  if (!feature.rows) return nullptr;
  // A null pointer is the only sign of where the rows end, so they are walked from the front.
  for (int32_t i = 0; i < row; ++i)
    if (!feature.rows[i]) return nullptr;
  const KN_AttributeRow* found = feature.rows[row];
  return found && found->attributes ? found : nullptr;
}

}  // namespace

void KN_AttrRecord_Pack_Row(KN_AttrRecord& record, const KN_Feature& feature, int32_t row) {
  const KN_AttributeRow* source = find_row(feature, row);
  const AreaSizes sizes = source ? measure(*source) : AreaSizes{};
  const int64_t areas[] = {words_of(sizes.entries), words_of(sizes.texts), words_of(sizes.times),
                           words_of(sizes.blobs)};
  const int64_t length = kAttributeHeaderWords + areas[0] + areas[1] + areas[2] + areas[3];
  // Summed in 64 bits, so that a row too long for the 32-bit length is noticed before the casts
  // below.
  if (length > INT32_MAX) throw KN_STATUS_MALFORMED_INPUT;
  if (record.words.size() < static_cast<std::size_t>(length))
    KN_Insert_At_Site(kAllocationSite, [&] { record.words.resize(length); });

  record.length = static_cast<int32_t>(length);
  KN_AttrRecord_Set_Value(record, feature.second_id);
  int32_t* words = record.words.data();
  for (int i = 0; i < 4; ++i) words[2 + i] = static_cast<int32_t>(areas[i]);
  if (!source) return;

  int32_t* entries = words + kAttributeHeaderWords;
  int32_t* texts = entries + areas[0];
  int32_t* times = texts + areas[1];
  int32_t* blobs = times + areas[2];
  pack_entries(*source, AreaWriter(entries), AreaWriter(texts), AreaWriter(times),
               AreaWriter(blobs));
}

// The record must have been packed before, or it has no words to write into. Packing sets the
// value anew, so a replacement lasts until the next row.
void KN_AttrRecord_Set_Value(KN_AttrRecord& record, int64_t value) {
  store<int64_t>(record.words.data(), value);
}

void KN_AttrRecord_Write(const KN_AttrRecord& record, KN_ChannelCache& cache, int32_t channel,
                         int64_t number) {
  if (KN_Channel_Begin_Record(cache, channel, number, record.length) < 1 ||
      KN_Channel_Write(cache, 1, record.length, record.words.data()) < 1)
    throw KN_STATUS_CHANNEL_RECORD;
}
