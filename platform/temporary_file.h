#pragma once

// Files that others must not get at, in folders that others may write to.

#include <cstdint>
#include <cstdio>
#include <string>

// The system's folder for temporary files, ending with a separator: "TMPDIR", else "/tmp".
std::string temporary_folder();

// A new file in a folder that ends with a separator, open for reading and writing. It has no name,
// so that it is gone once it is closed, after a crash too. Null when it cannot be made.
FILE* temporary_file(const std::string& folder);

// Read or write at a position in bytes, past the stream's buffer and position. They answer how many
// bytes they moved: fewer than asked at the end of the file, or when it fails.
int64_t read_at(FILE* file, int64_t position, void* destination, int64_t bytes);
int64_t write_at(FILE* file, int64_t position, const void* source, int64_t bytes);

// Opens a log for writing, emptied first or to be continued. Null when that fails, and when the
// path is a link or a pipe that nobody reads.
FILE* open_log_file(const std::string& path, bool truncate);

// Lets a stream go on in the file of another, which is closed. Threads may be writing to the first.
void redirect_log_file(FILE* stream, FILE* other);
