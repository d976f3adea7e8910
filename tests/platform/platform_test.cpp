/*
 * Checks the services that stand between the engine and the system: settings, memory figures,
 * temporary and log files, and tasks run in parallel. Tests that create files do so in a scratch
 * folder, and those for settings use the ScratchUser fixture. Two tests change something for the
 * whole process, the memory figures and the limit on descriptors, and put it back themselves,
 * because later tests in the same process depend on it.
 */
#include <sys/resource.h>
#include <sys/stat.h>

#include <atomic>
#include <thread>

#include "platform/machine.h"
#include "platform/parallel.h"
#include "platform/settings.h"
#include "platform/temporary_file.h"
#include "tests/support/scratch_user.h"

namespace {

using Settings = ScratchUser;

// The installation goes in right behind the root, in whatever letter case the root is written. A
// path that already has v10 there is left alone when V10 is asked for, and so is any path if the
// installation is empty.
TEST(KeyPath, TakesTheInstallationBehindTheRoot) {
  const struct {
    const char *path, *installation, *mapped;
  } cases[] = {
      {R"(Software\dovrel\Fenwold\Glenvor)", "V10", R"(Software\dovrel\V10\Fenwold\Glenvor)"},
      {R"(\SOFTWARE\DOVREL\Fenwold)", "V10", R"(\SOFTWARE\DOVREL\V10\Fenwold)"},
      {R"(Software\dovrel)", "V10", R"(Software\dovrel\V10)"},
      {R"(Software\dovrel\v10\Fenwold)", "V10", R"(Software\dovrel\v10\Fenwold)"},
      {R"(Software\other\Fenwold)", "V10", R"(Software\other\Fenwold)"},
      {R"(Software\dovrel\Fenwold\Glenvor)", "", R"(Software\dovrel\Fenwold\Glenvor)"},
      {"", "V10", ""},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(KN_Registry_Map_Path(c.path, c.installation), c.mapped) << c.path;
  }
}

TEST_F(Settings, KeyPathsStayBelowTheConfigurationFolder) {
  const std::string root = settings();
  // The leading Software and the outer backslashes are dropped, and the other backslashes become
  // slashes.
  EXPECT_EQ(settings_folder(R"(Software\dovrel\Fenwold\Glenvor)"),
            root + "/dovrel/Fenwold/Glenvor");
  EXPECT_EQ(settings_folder(R"(\SOFTWARE\dovrel\)"), root + "/dovrel");
  // An empty result means that the path is refused. That holds for the names . and .. even where
  // slashes put them inside a single key name.
  for (const char* path :
       {R"(Software\..\secrets)", R"(..)", R"(dovrel\a/../../b)", R"(dovrel\.)"}) {
    EXPECT_EQ(settings_folder(path), "") << path;
  }
}

TEST_F(Settings, ComeFromTheFirstKeyThatExists) {
  EXPECT_EQ(engine_setting("Parallel"), std::nullopt);
  set("Parallel", "7", kSecondKey);
  EXPECT_EQ(engine_setting("Parallel"), 7);
  set("LogFile", "-1");
  // Writing LogFile has created the first key, so the second is no longer asked, not even for a
  // value that it alone has.
  EXPECT_EQ(engine_setting("Parallel"), std::nullopt);
  EXPECT_EQ(engine_setting("LogFile"), -1);
  // Empty text, a word and a number beyond 32 bits all count as not set.
  for (const char* text : {"", "on", "99999999999"}) {
    set("LogFile", text);
    EXPECT_EQ(engine_setting("LogFile"), std::nullopt) << text;
  }
}

TEST(Machine, ReportsMemoryAndTakesReplacements) {
  const MachineMemory real = machine_memory();
  EXPECT_GT(real.available_physical, 0);
  EXPECT_LE(real.available_physical, real.total_physical);
  EXPECT_LE(real.available_physical, real.available_page_file);
  EXPECT_LE(real.available_page_file, real.available_virtual);
  EXPECT_GE(machine_processors(), 1);

  const MachineMemory small{4, 3, 8, 7, 16, 15};
  // The replacement holds for the whole process until a null pointer brings the real figures back.
  machine_memory_replace(&small);
  EXPECT_EQ(machine_memory().available_page_file, 7);
  machine_memory_replace(nullptr);
  // The total is compared because the available memory may change between two calls.
  EXPECT_EQ(machine_memory().total_physical, real.total_physical);
}

TEST(Machine, KnowsItsMemoryWithoutAFreeDescriptor) {
  rlimit files{};
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &files), 0);
  machine_memory();  // the sanitizer needs descriptors for its first look at a stream
  // Only the soft limit drops to zero. An ordinary process could not raise the hard limit again.
  const rlimit none{0, files.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none), 0);
  const MachineMemory memory = machine_memory();
  // Restored before the checks, so that whatever follows can open files again.
  setrlimit(RLIMIT_NOFILE, &files);
  EXPECT_GT(memory.available_physical, 0);
  EXPECT_LE(memory.available_physical, memory.total_physical);
}

TEST(TemporaryFile, HasNoNameAndKeepsItsContent) {
  const ScratchFolder folder;
  FILE* file = temporary_file(folder.path.string() + "/");
  ASSERT_TRUE(file);
  // The file is still open here but has no entry in the folder, so nothing needs to be deleted
  // later.
  EXPECT_TRUE(std::filesystem::is_empty(folder.path));
  std::fputs("words", file);
  std::rewind(file);
  // Five of the eight bytes are read, and the zeros behind them end the string.
  char text[8] = {};
  EXPECT_EQ(std::fread(text, 1, sizeof text, file), 5u);
  EXPECT_STREQ(text, "words");
  std::fclose(file);
  EXPECT_FALSE(temporary_file(folder.path.string() + "/missing/"));
}

TEST(LogFile, IsNotWrittenThroughALinkAndWaitsForNoReader) {
  const ScratchFolder folder;
  const std::string pipe = folder.path / "pipe";
  // Opening a pipe for writing normally waits for a reader, and as there is none, the test would
  // hang.
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  EXPECT_FALSE(open_log_file(pipe, true));
  const std::string victim = folder.path / "victim", log = folder.path / "log";
  // The unnamed stream closes at the end of this statement, so all 8 bytes are in the file before
  // the link is tried.
  std::ofstream(victim) << "precious";
  std::filesystem::create_symlink(victim, log);
  EXPECT_FALSE(open_log_file(log, true));
  EXPECT_EQ(std::filesystem::file_size(victim), 8u);
}

// To empty the old one would have the disk write it at once. But whoever was let at it stays so.
TEST(LogFile, StartsAnewInANewFileUnlessOthersReadIt) {
  using std::filesystem::perms;
  constexpr perms kForUser = perms::owner_read | perms::owner_write;
  for (const perms allowed : {kForUser, kForUser | perms::group_read}) {
    const ScratchFolder folder;
    const std::string log = folder.path / "log", old = folder.path / "old";
    std::ofstream(log) << "yesterday";
    // Set outright, because the permissions of a newly created file depend on the umask.
    std::filesystem::permissions(log, allowed);
    // The second name keeps the old file within reach: 9 bytes there mean that the log got a new
    // file, 0 that the same file was emptied.
    std::filesystem::create_hard_link(log, old);
    FILE* file = open_log_file(log, true);
    ASSERT_TRUE(file);
    std::fclose(file);
    EXPECT_EQ(std::filesystem::file_size(log), 0u);
    EXPECT_EQ(std::filesystem::file_size(old), allowed == kForUser ? 9u : 0u);
    EXPECT_EQ(std::filesystem::status(log).permissions(), allowed);
  }
}

TEST(ParallelInvokeThreads, RunsEveryTaskOnceAndTheFirstHere) {
  std::atomic<int32_t> runs[10] = {};
  std::thread::id first;
  parallel_invoke(10, [&](int32_t task) {
    ++runs[task];
    // Only task 0 writes this variable, and it is read after all tasks have ended, so it needs no
    // lock.
    if (task == 0) first = std::this_thread::get_id();
  });
  for (const auto& count : runs) EXPECT_EQ(count, 1);
  EXPECT_EQ(first, std::this_thread::get_id());
  parallel_invoke(0, [](int32_t) { FAIL(); });
}

TEST(ParallelInvokeThreads, ThrowsTheLowestFailureAfterAllHaveEnded) {
  std::atomic<int32_t> ended = 0;
  try {
    parallel_invoke(8, [&](int32_t task) {
      // Counted before the throw, so that failing tasks are included. Tasks 3 to 7 all fail, in no
      // fixed order of time, and the caller gets the one with the lowest number.
      ++ended;
      if (task >= 3) throw task;
    });
    FAIL();
  } catch (const int32_t task) {
    EXPECT_EQ(task, 3);
  }
  EXPECT_EQ(ended, 8);
}

}  // namespace
