#include "runtime/temp_folder.h"

#include <cstdlib>
#include <filesystem>

#include "platform/settings.h"
#include "platform/temporary_file.h"

namespace {

// Folders with their separator leave room for a file name in a path of 260 characters.
constexpr std::size_t kLongestFolder = 246;
constexpr std::size_t kLongestPath = 260;

// Whether a folder is writable shows only when a file is made there, which is handed out.
int find_folder(std::string& folder, FILE*& file) {
  const char* own = std::getenv("KALTMPDIR");
  if (own && *own) {
    folder = std::string(own) + "/";
    if (folder.size() <= kLongestFolder && (file = temporary_file(folder))) return kTempFound;
  }
  folder = temporary_folder();
  if (folder.size() < kLongestFolder && (file = temporary_file(folder))) return kTempFound;

  if (engine_setting("CWDTempFileUse").value_or(0) == 0) return kTempNoFolder;
  std::error_code error;
  folder = std::filesystem::current_path(error).string() + "/";
  if (error || folder.size() >= kLongestFolder) return kTempTooLong;
  file = temporary_file(folder);
  return file ? kTempFound : kTempTooLong;
}

}  // namespace

int KN_TempDir_Find(std::string& folder) {
  FILE* file = nullptr;
  const int result = find_folder(folder, file);
  if (file) std::fclose(file);
  return result;
}

int KN_TempDir_Make_Path(const char* name, std::string& path) {
  const int result = KN_TempDir_Find(path);
  if (result != kTempFound) return result;
  path += name;
  return path.size() < kLongestPath ? kTempFound : kTempTooLong;
}

int KN_TempDir_Open_Temp_File(FILE*& file) {
  std::string folder;
  file = nullptr;
  return find_folder(folder, file);
}
