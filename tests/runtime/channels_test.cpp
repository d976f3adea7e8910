#include "runtime/channels.h"

#include <sys/resource.h>

#include <csignal>
#include <limits>
#include <numeric>
#include <string>
#include <thread>
#include <vector>

#include "platform/random.h"
#include "runtime/context.h"
#include "tests/support/scratch_user.h"

namespace {

using Words = std::vector<int32_t>;

Words counted(int32_t words, int32_t first) {
  Words result(words);
  std::iota(result.begin(), result.end(), first);
  return result;
}

class Channels : public ScratchUser {
 protected:
  Channels() {
    KN_ChannelCache_Create(context, 1);
    a = KN_Channel_Open(cache(), "cache1.poly");
    b = KN_Channel_Open(cache(), "cache1.reg");
  }
  ~Channels() override { KN_ChannelCache_Destroy(context, 1); }

  KN_ChannelCache& cache() { return *context.channels.slots[0]; }

  int32_t put(int32_t channel, int64_t record, const Words& words) {
    const int32_t length = static_cast<int32_t>(words.size());
    const int32_t begun = KN_Channel_Begin_Record(cache(), channel, record, length);
    return begun < 1 ? begun : KN_Channel_Write(cache(), 1, length, words.data());
  }

  Words get(int32_t channel, int64_t record) {
    int32_t length = 0;
    KN_Channel_Check(KN_Channel_Seek_Record(context, channel, record, length));
    Words words(length);
    KN_Channel_Check(KN_Channel_Read(context, 1, length, words.data()));
    return words;
  }

  void fill_memory() { put(KN_Channel_Open(cache(), "filler"), 1, Words(250000)); }

  KN_Context context;
  int32_t a = 0, b = 0;
};

TEST_F(Channels, SlotsHoldOneCacheEach) {
  EXPECT_EQ(KN_ChannelCache_Create(context, 1), -1);
  EXPECT_EQ(KN_ChannelCache_First_Free_Slot(context), 2);
  EXPECT_EQ(KN_ChannelCache_Create(context, 4), 1);
  EXPECT_EQ(KN_ChannelCache_Current_Slot(context), 4);
  KN_ChannelCache_Select(context, 1);
  KN_ChannelCache_Destroy(context, 4);
  EXPECT_EQ(KN_ChannelCache_Current_Slot(context), 1);
  KN_ChannelCache_Destroy(context, 1);
  EXPECT_EQ(KN_ChannelCache_Current_Slot(context), -1);

  int32_t length = 0, word = 0;
  EXPECT_EQ(KN_Channel_Seek_Record(context, 1, 1, length), -1);
  EXPECT_EQ(KN_Channel_Read(context, 1, 1, &word), -10);
}

TEST_F(Channels, AreFoundByName) {
  EXPECT_EQ(a, 1);
  EXPECT_EQ(b, 2);
  EXPECT_EQ(KN_Channel_Open(cache(), "cache1.poly"), a);
  EXPECT_EQ(KN_Channel_Open(cache(), std::string(256, 'n').c_str()), -1);
  EXPECT_EQ(KN_Channel_Open(cache(), std::string(255, 'n').c_str()), 3);
}

TEST_F(Channels, RecordsKeepTheirLength) {
  ASSERT_EQ(put(a, 5, counted(10, 1)), 1);
  int32_t length = 0;
  EXPECT_EQ(KN_Channel_Seek_Record(context, a, 3, length), -9);
  EXPECT_EQ(KN_Channel_Seek_Record(context, a, 0, length), -1);
  EXPECT_EQ(KN_Channel_Seek_Record(context, a, 6, length), -1);
  EXPECT_EQ(KN_Channel_Seek_Record(context, 3, 1, length), -1);

  const struct {
    int32_t channel;
    int64_t record;
    int32_t words, result;
  } begins[] = {{a, 3, 10, -3}, {a, 3, 0, 1},  {a, 5, 9, -3}, {a, 6, -1, -3},
                {a, 0, 1, -2},  {0, 1, 1, -2}, {3, 1, 1, -2}, {a, 5, 10, 1}};
  for (const auto& begin : begins) {
    EXPECT_EQ(KN_Channel_Begin_Record(cache(), begin.channel, begin.record, begin.words),
              begin.result);
    const bool has_words = begin.result == 1 && begin.words > 0;
    int32_t word = 1;
    EXPECT_EQ(KN_Channel_Write(cache(), 1, 1, &word), has_words ? 1 : -6);
    EXPECT_EQ(KN_Channel_Read(context, 1, 1, &word), has_words ? 1 : -10);
  }

  constexpr int32_t kMost = std::numeric_limits<int32_t>::max();
  const struct {
    int32_t offset, words;
    bool inside;
  } pieces[] = {{8, 3, true},   {11, 0, true},  {9, 3, false},        {0, 1, false},
                {12, 0, false}, {1, -1, false}, {kMost, kMost, false}};
  for (const auto& piece : pieces) {
    Words words = counted(10, 1);
    EXPECT_EQ(KN_Channel_Write(cache(), piece.offset, piece.words, words.data()),
              piece.inside ? 1 : -6);
    EXPECT_EQ(KN_Channel_Read(context, piece.offset, piece.words, words.data()),
              piece.inside ? 1 : -10);
  }
  EXPECT_EQ(get(a, 5), (Words{1, 2, 3, 4, 5, 6, 7, 1, 2, 3}));
}

TEST_F(Channels, FillTheMemoryBeforeTheySpill) {
  put(a, 1, Words(249999));
  put(b, 1, {1});
  EXPECT_EQ(cache().current.place, kRecordInMemory);
  put(b, 2, {2});
  EXPECT_EQ(cache().current.place, b);
  EXPECT_EQ(cache().current.start, 0);
  EXPECT_EQ(get(b, 1), Words{1});
  EXPECT_EQ(get(b, 2), Words{2});
}

TEST_F(Channels, AliasesReadAndWriteTheOriginal) {
  for (const bool spilled : {false, true}) {
    if (spilled) fill_memory();
    const int32_t c = KN_Channel_Open(cache(), spilled ? "c2" : "c1");
    const int32_t d = KN_Channel_Open(cache(), spilled ? "d2" : "d1");
    put(c, 2, {1, 2, 3});
    EXPECT_EQ(KN_Channel_Alias_Record(cache(), c, 2, d, 2), 1);
    EXPECT_EQ(KN_Channel_Alias_Record(cache(), d, 2, d, 3), 1);
    EXPECT_EQ(put(d, 3, {4, 5, 6}), 1);
    for (const auto& [channel, record] : {std::pair(c, 2), {d, 2}, {d, 3}})
      EXPECT_EQ(get(channel, record), (Words{4, 5, 6}));

    EXPECT_EQ(KN_Channel_Alias_Record(cache(), c, 3, d, 4), -13);
    EXPECT_EQ(KN_Channel_Alias_Record(cache(), c, 2, d, 3), -14);
    EXPECT_EQ(KN_Channel_Alias_Record(cache(), d, 1, d, 4), -15);
    EXPECT_EQ(KN_Channel_Alias_Record(cache(), c, 2, d + 1, 1), -16);
  }
}

// Pieces of all sizes, some so long that they go past the pages in memory, in order and at random.
TEST_F(Channels, EqualAModelWhenSpilledAndRewrittenAtRandom) {
  fill_memory();
  RandomGenerator random(7);
  const auto below = [&](int64_t limit) { return static_cast<int32_t>(random.next() % limit); };
  std::vector<Words> model[2];
  for (int32_t step = 0; step < 1000; ++step) {
    std::vector<Words>& records = model[step % 2];
    const int32_t channel = step % 2 ? b : a;
    if (step < 200) {
      records.push_back(counted(1 + below(step % 10 ? 300 : 40000), below(1 << 20)));
      ASSERT_EQ(put(channel, std::ssize(records), records.back()), 1);
      continue;
    }
    const int32_t record = below(std::ssize(records));
    Words& words = records[record];
    const int32_t length = static_cast<int32_t>(words.size());
    const int32_t at = below(length), count = 1 + below(length - at);
    const Words piece = counted(count, below(1 << 20));
    ASSERT_EQ(KN_Channel_Begin_Record(cache(), channel, record + 1, length), 1);
    ASSERT_EQ(KN_Channel_Write(cache(), at + 1, count, piece.data()), 1);
    std::copy(piece.begin(), piece.end(), words.begin() + at);
    const int32_t other = below(std::ssize(records));
    ASSERT_EQ(get(channel, other + 1), records[other]);
  }
  for (int32_t record = 0; record < 100; ++record) {
    ASSERT_EQ(get(a, record + 1), model[0][record]);
    ASSERT_EQ(get(b, record + 1), model[1][record]);
  }
  EXPECT_TRUE(std::filesystem::is_empty(folder.path));
}

// All files share the memory for pages, and the last ones here get next to none.
TEST_F(Channels, KeepTheirWordsWhenTheMemoryForPagesIsGone) {
  fill_memory();
  constexpr int32_t kChannels = 20, kPieces = 40, kApart = 1 << 17;
  const auto each_piece = [&](auto visit) {
    for (int32_t channel = b + 2; channel < b + 2 + kChannels; ++channel) {
      ASSERT_EQ(KN_Channel_Begin_Record(cache(), channel, 1, kPieces * kApart), 1);
      for (int32_t k = 0; k < kPieces; ++k) visit(k * kApart + 1, channel * kPieces + k);
    }
  };
  for (int32_t k = 0; k < kChannels; ++k) KN_Channel_Open(cache(), std::to_string(k).c_str());
  each_piece(
      [&](int32_t at, int32_t word) { ASSERT_EQ(KN_Channel_Write(cache(), at, 1, &word), 1); });
  each_piece([&](int32_t at, int32_t word) {
    int32_t read = 0;
    ASSERT_EQ(KN_Channel_Read(cache(), at, 1, &read), 1);
    ASSERT_EQ(read, word);
  });
}

TEST_F(Channels, SpilledWordsAreZeroUntilTheyAreWritten) {
  fill_memory();
  for (const int64_t record : {1, 2})
    ASSERT_EQ(KN_Channel_Begin_Record(cache(), a, record, 40000), 1);
  put(a, 3, {7});
  EXPECT_EQ(get(a, 1), Words(40000));
}

using ChannelsThreads = Channels;

TEST_F(ChannelsThreads, ViewsReadMemoryFileAndUnsavedPagesSideBySide) {
  constexpr int32_t kRecords = 500, kWords = 1000, kStride = 71;
  for (int32_t record = 1; record <= kRecords; ++record) put(a, record, counted(kWords, record));
  KN_ChannelCache views[] = {KN_ChannelCache_View(cache()), KN_ChannelCache_View(cache())};
  std::vector<std::jthread> threads;
  for (KN_ChannelCache& view : views) {
    threads.emplace_back([&] {
      Words words(kWords);
      for (int32_t i = 0, length = 0; i < kRecords; ++i) {
        const int32_t record = 1 + i * kStride % kRecords;
        ASSERT_EQ(KN_Channel_Seek_Record(view, a, record, length), 1);
        ASSERT_EQ(KN_Channel_Read(view, 1, length, words.data()), 1);
        ASSERT_EQ(words, counted(kWords, record));
      }
    });
  }
}

TEST_F(Channels, ReportAFullDiskAndKeepWhatWasWritten) {
  fill_memory();
  rlimit unlimited;
  getrlimit(RLIMIT_FSIZE, &unlimited);
  const auto signal = std::signal(SIGXFSZ, SIG_IGN);
  const rlimit full{100000, unlimited.rlim_max};
  setrlimit(RLIMIT_FSIZE, &full);
  int32_t written = 0;
  while (written < 10000 && put(a, written + 1, counted(1000, written)) == 1) ++written;
  const int32_t long_record = put(b, 1, Words(50000));
  setrlimit(RLIMIT_FSIZE, &unlimited);
  std::signal(SIGXFSZ, signal);

  EXPECT_EQ(long_record, -8);
  EXPECT_LT(written, 10000);
  for (int32_t i = 0; i < written; ++i) ASSERT_EQ(get(a, i + 1), counted(1000, i));
}

TEST_F(Channels, NeedATemporaryFolderOnlyToSpill) {
  fill_memory();
  {
    const ScopedVariable own("KALTMPDIR", settings());
    const ScopedVariable system("TMPDIR", settings());
    KN_STATUS thrown{};
    try {
      put(a, 1, {1});
    } catch (KN_STATUS status) {
      thrown = status;
    }
    EXPECT_EQ(thrown, 255);
    EXPECT_EQ(KN_Channel_Write(cache(), 1, 1, &thrown), -6);
  }
  EXPECT_EQ(put(a, 1, {1}), 1);
  EXPECT_EQ(get(a, 1), Words{1});
}

TEST(ChannelResults, BecomeStatusCodes) {
  const std::pair<int32_t, int32_t> codes[] = {{1, 0},     {0, 285},   {-1, 268},
                                               {-16, 283}, {-17, 285}, {-2147483647 - 1, 285}};
  for (const auto& [result, code] : codes) EXPECT_EQ(KN_Channel_Status_To_Code(result), code);
}

}  // namespace
