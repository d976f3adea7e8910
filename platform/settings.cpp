/*
 * Turns registry-style key paths into folders below the user's configuration folder, and reads
 * small numbers from text files there. engine_setting() sends its keys through
 * KN_Registry_Map_Path() and settings_folder(), and the first folder that exists decides. No state
 * is kept between calls, and an empty folder name stands for a path that cannot be used.
 */
#include "platform/settings.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace {

constexpr std::string_view kRoot = R"(Software\dovrel)";
constexpr std::string_view kKeys[] = {R"(Software\dovrel\Fenwold\Glenvor)",
                                      R"(Software\dovrel\Quenlith\Fenwold\Glenvor)"};

// One installation serves a user here, so that its settings need no subkey of their own.
constexpr std::string_view kInstallation = "";

bool starts_with_ignoring_case(std::string_view text, std::string_view start) {
  // std::tolower is undefined for negative values, which a plain char may have.
  const auto lower = [](char c) { return std::tolower(static_cast<unsigned char>(c)); };
  return text.size() >= start.size() &&
         std::equal(start.begin(), start.end(), text.begin(),
                    [&](char a, char b) { return lower(a) == lower(b); });
}

std::string configuration_folder() {
  const char* folder = std::getenv("XDG_CONFIG_HOME");
  if (folder && *folder == '/') return folder;
  const char* home = std::getenv("HOME");
  return home && *home ? std::string(home) + "/.config" : std::string();
}

bool is_plain_name(std::string_view part) {
  // The length is given so that the NUL is searched for too. An empty part passes, and
  // settings_folder() skips it.
  return part != "." && part != ".." && part.find_first_of(std::string_view("/\0", 2)) == part.npos;
}

}  // namespace

std::optional<int32_t> engine_setting(std::string_view name) {
  for (const std::string_view key : kKeys) {
    const std::string folder = settings_folder(KN_Registry_Map_Path(key, kInstallation));
    std::error_code error;
    if (folder.empty() || !std::filesystem::is_directory(folder, error)) continue;
    std::ifstream file(folder + "/" + std::string(name));
    int32_t value;
    // A folder that exists ends the search, even when the value is missing or overflows: the
    // second key is not asked then.
    return file >> value ? std::optional(value) : std::nullopt;
  }
  return std::nullopt;
}

std::string KN_Registry_Map_Path(std::string_view path, std::string_view installation) {
  // A leading backslash counts as part of the root, which has 15 characters without it and 16 with
  // it. With installation "A", Software\dovrel\Fenwold becomes Software\dovrel\A\Fenwold.
  const std::size_t root = kRoot.size() + (path.starts_with('\\') ? 1 : 0);
  if (!starts_with_ignoring_case(path.substr(root - kRoot.size()), kRoot)) return std::string(path);
  std::string mapped(path.substr(0, root));
  if (!installation.empty()) mapped.append("\\").append(installation);
  if (starts_with_ignoring_case(path, mapped)) return std::string(path);
  return mapped.append(path.substr(root));
}

std::string settings_folder(std::string_view path) {
  std::string folder = configuration_folder();
  if (folder.empty()) return folder;
  if (path.starts_with('\\')) path.remove_prefix(1);
  if (starts_with_ignoring_case(path, "Software\\")) path.remove_prefix(9);
  while (!path.empty()) {
    const std::string_view part = path.substr(0, path.find('\\'));
    if (!is_plain_name(part)) return {};
    if (!part.empty()) folder.append("/").append(part);
    path.remove_prefix(std::min(path.size(), part.size() + 1));
  }
  return folder;
}
