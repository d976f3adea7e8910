/*
 * Exercises the search for a temporary folder, the log and its numbered tracks, and the report of
 * the profile clocks, mostly by reading back the files they write. The fixtures build on
 * ScratchUser, whose folder and settings the tests use, and environment variables are changed
 * through scoped objects that end with their block. The log, the engine state and the clocks
 * belong to the whole process, so a test closes or resets what it has used.
 */
#include "runtime/log.h"

#include "glenvor/engine.h"
#include "runtime/engine_state.h"
#include "runtime/profile_clock.h"
#include "runtime/temp_folder.h"
#include "tests/support/scratch_user.h"

namespace {

using testing::internal::RE;

class TemporaryFolder : public ScratchUser {
 protected:
  // A folder whose path has this many characters.
  std::string folder_of_length(std::size_t length) {
    // The length must exceed that of the path so far, because the subtraction is unsigned. Pieces
    // of 101 characters are added until at most 200 remain, which keeps the last name below the
    // usual limit of 255 for one name.
    std::string path = folder.path.string() + "/";
    while (length - path.size() > 200) path += std::string(100, 'a') + "/";
    path += std::string(length - path.size(), 'b');
    std::filesystem::create_directories(path);
    return path;
  }

  // Names a folder that does not exist, so the system's choice cannot serve unless a test
  // overrides it.
  ScopedVariable system{"TMPDIR", settings() / "missing"};
};

TEST_F(TemporaryFolder, TakesTheUsersChoiceUpToItsLongestLength) {
  std::string found;
  const std::string longest = folder_of_length(245);
  const ScopedVariable chosen("KALTMPDIR", longest);
  EXPECT_EQ(KN_TempDir_Find(found), 1);
  EXPECT_EQ(found, longest + "/");
  // The search must leave nothing behind in the folder it has chosen.
  EXPECT_TRUE(std::filesystem::is_empty(longest));

  std::string path;
  EXPECT_EQ(KN_TempDir_Make_Path("OvprocLogFile", path), 1);
  // 245 characters, a slash and the 13 of the name make 259. One more character makes 260, which
  // is refused.
  EXPECT_EQ(path, longest + "/OvprocLogFile");
  EXPECT_EQ(KN_TempDir_Make_Path("OvprocLogFile1", path), -1);

  // One character too long, so the search passes over it and takes TMPDIR.
  const ScopedVariable too_long("KALTMPDIR", folder_of_length(246));
  const ScopedVariable system_folder("TMPDIR", folder.path);
  EXPECT_EQ(KN_TempDir_Find(found), 1);
  EXPECT_EQ(found, folder.path.string() + "/");
}

TEST_F(TemporaryFolder, IsTheCurrentOneOnlyWhereTheUserAllowsIt) {
  const ScopedVariable none("KALTMPDIR", "");
  std::string found;
  FILE* file;
  EXPECT_EQ(KN_TempDir_Find(found), -2);
  EXPECT_EQ(KN_TempDir_Open_Temp_File(file), -2);
  EXPECT_EQ(file, nullptr);
  EXPECT_EQ(KN_LogFile_Open(true, nullptr).code, 255);

  // The working directory is shared by the process and is put back before the scratch folder goes.
  const std::filesystem::path before = std::filesystem::current_path();
  std::filesystem::current_path(folder.path);
  set("CWDTempFileUse", "1");
  EXPECT_EQ(KN_TempDir_Find(found), 1);
  EXPECT_EQ(found, std::filesystem::current_path().string() + "/");
  std::filesystem::current_path(before);
}

using Log = ScratchUser;

TEST_F(Log, HasTenTracks) {
  EXPECT_EQ(KN_LogFile_Open_Tracks(0), KN_OK);
  EXPECT_EQ(KN_LogFile_Open_Tracks(11).code, 253);
  EXPECT_EQ(KN_LogFile_Open_Tracks(2), KN_OK);
  // Track 10 can be written to even after the refused request for 11 and the later one for 2.
  KN_Log_Print(KN_Log_Stream(10), "track %d\n", 10);
  KN_LogFile_Close_Tracks(11);
  EXPECT_EQ(read("OvprocLogFile10"), "track 10\n");
  EXPECT_FALSE(exists("OvprocLogFile11"));
  EXPECT_EQ(KN_Log_Stream(1), nullptr);
}

// As when the operation of another context is in the midst of a line.
TEST_F(Log, StreamsOutlastTheirClosing) {
  const auto open = [](int32_t track) {
    // Track 0 means the main log here. A failed ASSERT leaves only this lambda, not the test.
    ASSERT_EQ(track ? KN_LogFile_Open_Tracks(track) : KN_LogFile_Open(true, nullptr), KN_OK);
  };
  const auto close = [](int32_t track) {
    track ? KN_LogFile_Close_Tracks(track) : KN_LogFile_Close();
  };
  for (const int32_t track : {0, 1}) {
    const std::string name = track ? "OvprocLogFile1" : "OvprocLogFile";
    open(track);
    // The stream is kept across the closing and must still reach the file.
    FILE* held = KN_Log_Stream(track);
    close(track);
    KN_Log_Print(held, "late\n");
    EXPECT_EQ(read(name), "late\n");
    // Opening again empties the file, so "late" is gone and only "new" remains.
    open(track);
    KN_Log_Print(KN_Log_Stream(track), "new\n");
    close(track);
    EXPECT_EQ(read(name), "new\n");
  }
}

TEST_F(Log, GoesOnWhereNoOtherCanBeOpened) {
  FILE* log;
  ASSERT_EQ(KN_LogFile_Open(true, &log), KN_OK);
  {
    const ScopedVariable own("KALTMPDIR", "/none"), system("TMPDIR", "/none");
    // Starts out non-null, so the null afterwards shows that the failed call cleared it.
    FILE* other = log;
    EXPECT_EQ(KN_LogFile_Open(true, &other).code, 255);
    EXPECT_EQ(other, nullptr);
  }
  EXPECT_EQ(KN_Log_Stream(), log);
  KN_LogFile_Close();
}

TEST_F(Log, IsEmptiedOrContinued) {
  FILE* log;
  for (const bool truncate : {true, false, true}) {
    EXPECT_EQ(KN_LogFile_Open(truncate, &log), KN_OK);
    EXPECT_EQ(log, KN_Log_Stream());
    KN_Log_Section(log, "CONTROL");
    // A heading takes 46 characters. Continuing gives 46 + 5 + 46 = 97, which includes the
    // unflushed "host" line, so reopening must not lose buffered text.
    EXPECT_EQ(read("OvprocLogFile").size(), truncate ? 46u : 97u);
    std::fputs("host\n", log);  // which need not flush
  }
  KN_LogFile_Close();
  // Closing a log that is already closed must do no harm.
  KN_LogFile_Close();
  EXPECT_EQ(read("OvprocLogFile"), "__CONTROL____________________________________\nhost\n");
}

TEST_F(Log, BannerNamesTheOperation) {
  KN_LogFile_Open(true, nullptr);
  KN_Log_Operation_Banner("KN_Silent");
  KN_EngineState& state = KN_EngineState_Get();
  state.logging = true;
  testing::internal::CaptureStdout();
  KN_Log_Operation_Banner("KN_Graph_Integrate");
  const std::string shown = testing::internal::GetCapturedStdout();
  // Both flags outlive the test, so both are put back.
  state.logging = state.log_switch_read = false;
  KN_LogFile_Close();

  EXPECT_EQ(read("OvprocLogFile"), shown);
  EXPECT_TRUE(
      RE::FullMatch(shown,
                    "\n={40}\nKN_Graph_Integrate\n.{24}\nGlenvor Without Global Or \nFile Scope "
                    "Variables  10/5/2013-1\n={40}\n"))
      << shown;
}

TEST_F(Log, ReportsClocksNewestFirst) {
  KN_ProfileClock_Free_All();
  for (int i = 0; i < 2; ++i) {
    EXPECT_TRUE(KN_ProfileClock_Start("overlay"));
    // The clock is started again while it runs. The report counts 2 for the two rounds, so inner
    // starts do not count.
    EXPECT_TRUE(KN_ProfileClock_Start("overlay"));
    KN_ProfileClock_Stop("overlay");
    KN_ProfileClock_Stop("overlay");
  }
  // Left running on purpose: the report warns about it and shows no time for it.
  EXPECT_TRUE(KN_ProfileClock_Start("ov_input"));
  testing::internal::CaptureStdout();
  KN_ProfileClock_Stop("ov_output");
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "Warning: clock `ov_output' not found\n");

  KN_LogFile_Open(true, nullptr);
  KN_ProfileClock_Print_Report();
  KN_ProfileClock_Free_All();
  KN_LogFile_Close();
  EXPECT_TRUE(
      RE::FullMatch(read("OvprocLogFile"),
                    "\n\n-{11}CPU PROFILE-{43}\n"
                    "Warning: clock `ov_input' not stopped\n"
                    "       ov_input:                    1 x        0\\.00 secs   0\\.00 %\n"
                    "        overlay:                    2 x  .{10} secs .{6} %\n"
                    "-{65}\nTotal CPU: .{10} secs\n"))
      << read("OvprocLogFile");
}

}  // namespace
