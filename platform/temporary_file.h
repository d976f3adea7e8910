#pragma once

// Files that others must not get at, in folders that others may write to.

#include <cstdio>
#include <string>

// The system's folder for temporary files, ending with a separator: "TMPDIR", else "/tmp".
std::string temporary_folder();

// A new file in a folder that ends with a separator, open for reading and writing. It has no name,
// so that it is gone once it is closed, after a crash too. Null when it cannot be made.
FILE* temporary_file(const std::string& folder);

// Opens a log for writing, emptied first or to be continued. Null when that fails, and when the
// path is a link.
FILE* open_log_file(const std::string& path, bool truncate);
