/*
 * Points a test's settings and temporary files at a fresh folder through two environment
 * variables, and undoes both afterwards. ScratchUser makes the folder first and derives the
 * variables from it; its helpers work on paths below. The environment belongs to the whole
 * process, so two such tests must not overlap within one.
 */
#pragma once

// A user with a temporary folder and settings of his own, for the time of a test.

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <optional>
#include <string>

class ScopedVariable {
 public:
  ScopedVariable(const char* name, const std::string& value) : name_(name) {
    if (const char* old = std::getenv(name)) old_ = old;
    setenv(name, value.c_str(), 1);
  }
  ~ScopedVariable() { old_ ? setenv(name_, old_->c_str(), 1) : unsetenv(name_); }
  ScopedVariable(const ScopedVariable&) = delete;
  ScopedVariable& operator=(const ScopedVariable&) = delete;

 private:
  // Only the pointer is kept, so the name must outlive the object, as a literal does.
  const char* name_;
  // Without a value if the variable was not set, which differs from set but empty.
  std::optional<std::string> old_;
};

class ScratchFolder {
 public:
  ScratchFolder() {
    // mkdtemp() overwrites the X's in place, so it needs a buffer that can be written.
    std::string name = (std::filesystem::temp_directory_path() / "glenvorXXXXXX").string();
    path = mkdtemp(name.data());
  }
  ~ScratchFolder() { std::filesystem::remove_all(path); }
  ScratchFolder(const ScratchFolder&) = delete;
  ScratchFolder& operator=(const ScratchFolder&) = delete;

  std::filesystem::path path;
};

class ScratchUser : public testing::Test {
 protected:
  static constexpr const char* kKey = "dovrel/Fenwold/Glenvor";
  static constexpr const char* kSecondKey = "dovrel/Quenlith/Fenwold/Glenvor";

  void set(const char* name, const std::string& value, const char* key = kKey) {
    std::filesystem::create_directories(settings() / key);
    std::ofstream(settings() / key / name) << value << '\n';
  }
  std::string read(const std::string& name) {
    std::ifstream file(folder.path / name);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  bool exists(const std::string& name) { return std::filesystem::exists(folder.path / name); }
  std::filesystem::path settings() { return folder.path / "settings"; }

  // Must stay ahead of the variables, which read its path; they are also restored before it is
  // removed.
  ScratchFolder folder;
  ScopedVariable configuration{"XDG_CONFIG_HOME", settings()};
  ScopedVariable temporary{"KALTMPDIR", folder.path};
};
