/*
 * Packs rows of host attributes into records of a channel and loads them back into a list. The
 * fixture numbers the records from 1 as it writes them, and it reuses one pack buffer and one list
 * throughout a test. What an earlier call left in either is therefore visible to the next, which
 * the tests use to check that loads append rows and that a failed call leaves nothing behind.
 */
#include "host/attributes.h"

#include <string>

#include "host/attribute_record.h"
#include "tests/host/image_fixture.h"
#include "tests/support/thrown_code.h"

namespace {

// Owns the attributes of one row together with the null-terminated pointer array that the host
// interface expects. The pointers and the row refer to this object's own vectors, so a copy would
// still point into the original.
struct TestRow {
  std::vector<KN_Attribute> attributes;
  std::vector<KN_Attribute*> pointers;
  KN_AttributeRow row{};

  explicit TestRow(std::vector<KN_Attribute> from) : attributes(std::move(from)) {
    for (KN_Attribute& attribute : attributes) pointers.push_back(&attribute);
    pointers.push_back(nullptr);
    row = {static_cast<int16_t>(attributes.size()), pointers.data()};
  }
};

// The attribute fields take a char*, but a literal must not be written to through it.
char* text(const char* literal) {
  return const_cast<char*>(literal);
}

class AttributesTest : public ImageTest {
 protected:
  AttributesTest() : channel(KN_Channel_Open(cache(), "rows")) {}

  KN_ChannelCache& cache() { return *context.channels.current; }

  // Stores a row as the next record.
  void write(TestRow& row, int64_t value = 0) {
    // The list of rows ends with a null pointer.
    KN_AttributeRow* rows[] = {&row.row, nullptr};
    KN_Feature feature;
    feature.rows = rows;
    feature.second_id = value;
    KN_AttrRecord_Pack_Row(packed, feature, 0);
    // The record number advances only once packing has succeeded, so a row that cannot be packed
    // uses up no number.
    KN_AttrRecord_Write(packed, cache(), channel, ++records);
  }
  const KN_Attribute& loaded(int row, int attribute) {
    return *list.rows[row]->attributes[attribute];
  }

  int32_t channel;
  int32_t records = 0;
  KN_AttrRecord packed;
  KN_AttrList list;
};

TEST_F(AttributesTest, PacksTextAndBlob) {
  char bytes[] = {1, 2, 3, 4, 5};
  KN_Blob blob{5, bytes};
  TestRow row({{text("A"), KN_ATTRIBUTE_TEXT, 0, {.text = text("xyz")}},
               {text("B"), KN_ATTRIBUTE_BLOB, 9, {.blob = &blob}}});
  write(row, 77);
  int32_t length = 0;
  KN_Channel_Seek_Record(cache(), channel, 1, length);
  int32_t header[6];
  KN_Channel_Read(cache(), 1, 6, header);
  // Counted in words of four bytes: 6 for the record, 8 for each of the two attributes, 1 + 1 for
  // "A" and "xyz", and 1 + 2 for "B" and the five bytes of the blob, 27 in all.
  EXPECT_EQ(length, 27);
  EXPECT_EQ(std::vector<int32_t>(header, header + 6), (std::vector<int32_t>{77, 0, 16, 2, 0, 3}));

  KN_AttrList_Load_Record(list, cache(), channel, 1);
  EXPECT_EQ(list.value, 77);
  EXPECT_EQ(list.rows[0]->count, 2);
  EXPECT_STREQ(loaded(0, 0).name, "A");
  EXPECT_STREQ(loaded(0, 0).value.text, "xyz");
  EXPECT_EQ(loaded(0, 1).width, 9);
  ASSERT_EQ(loaded(0, 1).value.blob->length, 5);
  EXPECT_EQ(std::memcmp(loaded(0, 1).value.blob->bytes, bytes, 5), 0);
}

TEST_F(AttributesTest, ReadsEveryTypeBack) {
  KN_Time time{1, 2, 3, 4, 5, 120, 0, 7, -1};
  TestRow row({{text("a"), KN_ATTRIBUTE_INT16, 0, {.int16 = -3}},
               {text("b"), KN_ATTRIBUTE_INT32, 0, {.int32 = 1 << 30}},
               {text("c"), KN_ATTRIBUTE_FLOAT, 0, {.float32 = 0.5f}},
               {text("d"), KN_ATTRIBUTE_DOUBLE, 0, {.float64 = 1e300}},
               {text("e"), KN_ATTRIBUTE_TIME, 0, {.time = &time}},
               {text("f"), KN_ATTRIBUTE_INT64, 0, {.int64 = int64_t{1} << 60}}});
  // What a host may leave out.
  TestRow nothing({{nullptr, KN_ATTRIBUTE_TEXT, 0, {.text = nullptr}},
                   {nullptr, KN_ATTRIBUTE_BLOB, 0, {.blob = nullptr}},
                   {nullptr, KN_ATTRIBUTE_TIME, 0, {.time = nullptr}}});
  write(row);
  write(nothing);

  // Fixed attributes stand first. The host may change their names, but only for itself.
  char name[] = "$SideCode";
  // Put in front of the stored attributes by each load that follows, which makes row 0 hold 1 + 6
  // attributes.
  list.fixed.push_back({name, KN_ATTRIBUTE_INT32, 0, {.int32 = 4}});
  KN_AttrList_Load_Record(list, cache(), channel, 1);
  EXPECT_STREQ(loaded(0, 0).name, name);
  loaded(0, 0).name[0] = '_';
  EXPECT_STREQ(name, "$SideCode");
  list.fixed.clear();
  // A load appends: record 2 becomes row 1, while row 0 keeps its fixed attribute although the
  // fixed list is now empty.
  KN_AttrList_Load_Record(list, cache(), channel, 2);

  EXPECT_EQ(list.rows[0]->count, 7);
  EXPECT_EQ(loaded(0, 0).value.int32, 4);
  EXPECT_EQ(loaded(0, 1).value.int16, -3);
  EXPECT_EQ(loaded(0, 2).value.int32, 1 << 30);
  EXPECT_EQ(loaded(0, 3).value.float32, 0.5f);
  EXPECT_EQ(loaded(0, 4).value.float64, 1e300);
  EXPECT_EQ(std::memcmp(loaded(0, 5).value.time, &time, sizeof time), 0);
  EXPECT_EQ(loaded(0, 6).value.int64, int64_t{1} << 60);
  EXPECT_EQ(list.rows[0]->attributes[7], nullptr);

  // Null values come back as an empty text, an empty blob and a zero time, so a reader finds a
  // valid pointer in each.
  EXPECT_STREQ(loaded(1, 0).value.text, "");
  EXPECT_EQ(loaded(1, 1).value.blob->length, 0);
  EXPECT_EQ(loaded(1, 2).value.time->year, 0);
  EXPECT_EQ(list.rows[2], nullptr);

  KN_AttrList_Clear(list);
  EXPECT_EQ(list.rows[0], nullptr);
}

TEST_F(AttributesTest, FailsWithoutTrace) {
  char byte = 0;
  KN_Blob blob{-1, &byte};
  // The first attribute is valid, so packing has already begun when type 8 is met.
  TestRow unknown({{text("long name"), KN_ATTRIBUTE_INT32, 0, {}}, {text("b"), 8, 0, {}}});
  TestRow negative({{text("b"), KN_ATTRIBUTE_BLOB, 0, {.blob = &blob}}});
  TestRow good({{text("A"), KN_ATTRIBUTE_TEXT, 0, {.text = text("xyz")}}});
  EXPECT_EQ(thrown_code([&] { write(unknown); }), KN_STATUS_ATTRIBUTE_TYPE);
  EXPECT_EQ(thrown_code([&] { write(negative); }), KN_STATUS_BOOKKEEPING_MEMORY);
  write(good);
  int32_t length = 0;
  KN_Channel_Seek_Record(cache(), channel, 1, length);
  // 6 + 8 + 1 + 1 words: neither failed row has left anything in the shared buffer, and the good
  // one became record 1.
  EXPECT_EQ(length, 16);
  EXPECT_EQ(thrown_code([&] { KN_AttrList_Load_Record(list, cache(), channel, 2); }),
            KN_STATUS_ATTRIBUTE_READ);
  EXPECT_EQ(list.rows[0], nullptr);
}

}  // namespace
