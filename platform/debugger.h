#pragma once

#include <cstdint>
#include <cstdio>

// A failure below the engine that no operation can handle.
struct RaisedException {
  uint32_t code;
};

// For whoever watches the process: text to standard error.
inline void debugger_output(const char* text) {
  std::fputs(text, stderr);
}
