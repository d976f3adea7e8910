#pragma once

// How long a call takes, and how much memory beyond what the process held before it.

#include <malloc.h>

#include <chrono>
#include <fstream>
#include <string>

template <class Call>
double clock_seconds(Call&& call) {
  const auto start = std::chrono::steady_clock::now();
  call();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

inline double process_megabytes(const std::string& field) {
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);)
    if (line.starts_with(field)) return std::stod(line.substr(field.size())) / 1024;
  return 0;
}

template <class Call>
double peak_megabytes(Call&& call) {
  malloc_trim(0);
  std::ofstream("/proc/self/clear_refs") << "5";  // forgets the peak so far
  const double before = process_megabytes("VmRSS:");
  call();
  return process_megabytes("VmHWM:") - before;
}
