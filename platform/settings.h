#pragma once

// The user's settings. A key path such as "Software\dovrel\Fenwold\Glenvor" names a folder below
// the user's configuration folder, and each value is a small text file in it:
// ~/.config/dovrel/Fenwold/Glenvor/LogFile holds 1 to switch the logs on.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// A number among the engine's settings, read anew on each call from the first of the engine's two
// keys that exists. Nothing when it is missing or no 32-bit number.
std::optional<int32_t> engine_setting(std::string_view name);

// The key path of one installation among several: its subkey stands behind "Software\dovrel". A
// path outside that root, or one that holds the subkey already, comes back unchanged.
std::string KN_Registry_Map_Path(std::string_view path, std::string_view installation);

// The folder of a key path. Empty when the user has no configuration folder, and for a path with a
// part that would lead out of it.
std::string settings_folder(std::string_view path);
