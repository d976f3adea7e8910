#pragma once

// The folder for spill files and logs: "KALTMPDIR", else the system's temporary folder, else, where
// the setting "CWDTempFileUse" allows it, the current one. It is looked for anew on each call.

#include <cstdio>
#include <string>

// Results: 1 found, -1 the path would be too long or no file can be made, -2 no usable folder.
constexpr int kTempFound = 1;
constexpr int kTempTooLong = -1;
constexpr int kTempNoFolder = -2;

// The folder, ending with a separator.
int KN_TempDir_Find(std::string& folder);
int KN_TempDir_Make_Path(const char* name, std::string& path);

// Opens a file without a name for reading and writing: it is gone once closed, and after a crash.
int KN_TempDir_Open_Temp_File(FILE*& file);
