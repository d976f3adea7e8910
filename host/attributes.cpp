/*
 * Turns attribute records back into rows that the host can follow by pointer. A load reads the
 * header, takes a row from the pool, puts the record's entries behind copies of the fixed
 * attributes and changes their offsets into pointers into the row's own memory. The finished row
 * is then appended to the list. Clearing empties the list but not the pool, so later loads
 * overwrite the same rows.
 */
#include "host/attributes.h"

#include <array>
#include <string>

#include "host/attribute_record.h"
#include "runtime/channels.h"
#include "runtime/out_of_memory.h"
#include "runtime/unaligned.h"

constexpr int32_t kAllocationSite = 1088;

// One row with all that it points to. The entries are read as they lie in the record, their offsets
// then become pointers into `areas`.
struct KN_AttrList::Row {
  // The members point into one another, so no vector may change its size once end_row has run. The
  // pool holds rows by pointer because the list keeps the address of this member.
  KN_AttributeRow row{};
  std::vector<KN_Attribute> attributes;
  std::vector<std::string> fixed_names;
  std::vector<KN_Attribute*> pointers;  // ends with a null pointer
  std::vector<int32_t> areas;           // texts, times and blobs
  std::vector<KN_Blob> blobs;
};

namespace {

void read_words(KN_ChannelCache& cache, int64_t first, int64_t words, void* destination) {
  if (words && KN_Channel_Read(cache, first, words, destination) < 1)
    throw KN_STATUS_ATTRIBUTE_READ;
}

void resolve(KN_Attribute& entry, char* texts, char* times, char* blobs, KN_Blob*& next_blob) {
  entry.name = texts + load<int64_t>(&entry.name);
  switch (entry.type) {
    case KN_ATTRIBUTE_TEXT:
      entry.value.text = texts + entry.value.int64;
      break;
    case KN_ATTRIBUTE_TIME:
      entry.value.time = reinterpret_cast<KN_Time*>(times + entry.value.int64);
      break;
    case KN_ATTRIBUTE_BLOB: {
      // Undoes the packing: a stored 7 means 3 bytes, starting 4 bytes further on. The length may
      // lie at an odd address, hence the load.
      char* stored = blobs + entry.value.int64;
      *next_blob = {load<int32_t>(stored) - 4, stored + 4};
      entry.value.blob = next_blob++;
      break;
    }
    default:
      break;
  }
}

// Takes a row from the pool, with the list's fixed attributes and room for further ones.
KN_AttrList::Row& begin_row(KN_AttrList& list, std::size_t further) {
  // The list's closing null is not a row: with two rows loaded its size is 3, and pool[2] is next.
  const std::size_t used = list.rows.size() - 1;
  if (used == list.pool.size()) list.pool.push_back(std::make_unique<KN_AttrList::Row>());
  KN_AttrList::Row& row = *list.pool[used];
  row.attributes = list.fixed;
  row.fixed_names.resize(list.fixed.size());
  for (std::size_t i = 0; i < list.fixed.size(); ++i)
    row.attributes[i].name = (row.fixed_names[i] = list.fixed[i].name).data();
  row.attributes.resize(list.fixed.size() + further);
  return row;
}

void end_row(KN_AttrList& list, KN_AttrList::Row& row) {
  row.pointers.clear();
  for (KN_Attribute& attribute : row.attributes) row.pointers.push_back(&attribute);
  row.pointers.push_back(nullptr);
  row.row = {static_cast<int16_t>(row.attributes.size()), row.pointers.data()};
  // The new row takes the place of the closing null, and a new null follows. A read that fails
  // earlier leaves the list as it was, and the next load takes the same pool row again.
  list.rows.back() = &row.row;
  list.rows.push_back(nullptr);
}

}  // namespace

KN_AttrList::KN_AttrList() : rows{nullptr} {}
KN_AttrList::~KN_AttrList() = default;

void KN_AttrList_Load_Record(KN_AttrList& list, KN_ChannelCache& cache, int32_t channel,
                             int64_t record) {
  int32_t length = 0;
  int32_t header[kAttributeHeaderWords];
  if (KN_Channel_Seek_Record(cache, channel, record, length) < 1) throw KN_STATUS_ATTRIBUTE_READ;
  read_words(cache, 1, kAttributeHeaderWords, header);
  const auto [entries, texts, times, blobs] = load<std::array<int32_t, 4>>(header + 2);

  KN_Insert_At_Site(kAllocationSite, [&] {
    const std::size_t count = entries * 4 / sizeof(KN_Attribute);
    KN_AttrList::Row& row = begin_row(list, count);
    KN_Attribute* loaded = row.attributes.data() + list.fixed.size();
    row.areas.resize(texts + times + blobs);
    row.blobs.resize(count);
    read_words(cache, kAttributeHeaderWords + 1, entries, loaded);
    // Texts, times and blobs lie side by side, so one read fetches them all. With 12 words of
    // entries, which start at word 7, it begins at word 19.
    read_words(cache, kAttributeHeaderWords + 1 + entries, row.areas.size(), row.areas.data());

    int32_t* areas = row.areas.data();
    KN_Blob* next_blob = row.blobs.data();
    for (std::size_t i = 0; i < count; ++i)
      resolve(loaded[i], reinterpret_cast<char*>(areas), reinterpret_cast<char*>(areas + texts),
              reinterpret_cast<char*>(areas + texts + times), next_blob);
    end_row(list, row);
  });
  list.value = load<int64_t>(header);
}

void KN_AttrList_Clear(KN_AttrList& list) {
  list.rows.assign(1, nullptr);
  list.fixed.clear();
}
