#include "platform/machine.h"

#include <sys/resource.h>
#include <sys/sysinfo.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <optional>
#include <string>
#include <thread>

#include "platform/clock.h"

namespace {

constexpr double kNoFigure = -1;
constexpr double kAddressSpace = 0x1p47;
constexpr int64_t kFreshMilliseconds = 20;

std::optional<MachineMemory> replaced;

// The number after a word of a system file, or its first number when the word is empty.
double figure(const char* path, const std::string& word) {
  std::ifstream file(path);
  std::string read;
  while (!word.empty() && file >> read && read != word) {
  }
  double value = kNoFigure;
  return file >> value ? value : kNoFigure;
}

double kilobytes(const char* word) {
  return std::max(0.0, figure("/proc/meminfo", word)) * 1024;
}

// Needs no file, but counts none of the cached file pages as available.
void ask_system(MachineMemory& memory) {
  struct sysinfo system {};
  if (sysinfo(&system) != 0) return;
  const auto bytes = [&](unsigned long units) {
    return static_cast<double>(units) * system.mem_unit;
  };
  memory.total_physical = bytes(system.totalram);
  memory.available_physical = bytes(system.freeram + system.bufferram);
  memory.total_page_file = memory.total_physical + bytes(system.totalswap);
  memory.available_page_file = memory.available_physical + bytes(system.freeswap);
}

struct ContainerFiles {
  const char* limit;
  const char* usage;
  const char* statistics;
  const char* file_pages[2];
};

constexpr ContainerFiles kContainers[] = {
    {"/sys/fs/cgroup/memory.max",
     "/sys/fs/cgroup/memory.current",
     "/sys/fs/cgroup/memory.stat",
     {"inactive_file", "active_file"}},
    {"/sys/fs/cgroup/memory/memory.limit_in_bytes",
     "/sys/fs/cgroup/memory/memory.usage_in_bytes",
     "/sys/fs/cgroup/memory/memory.stat",
     {"total_inactive_file", "total_active_file"}},
};

// Lowers the figures to a container's limit. Cached file pages count as available, as they do in
// the machine's own figure: a container that reads much would else seem to have no memory left.
// Swap space does not count, since the container may be kept from it.
void apply_container_limit(MachineMemory& memory) {
  for (const ContainerFiles& files : kContainers) {
    const double limit = figure(files.limit, "");
    if (limit == kNoFigure || limit >= memory.total_physical) continue;
    double used = figure(files.usage, "");
    for (const char* pages : files.file_pages)
      used -= std::max(0.0, figure(files.statistics, pages));
    memory.total_physical = memory.total_page_file = limit;
    memory.available_physical = std::clamp(limit - used, 0.0, memory.available_physical);
    memory.available_page_file = memory.available_physical;
  }
}

// Lowers the figures to what the process may still map, where its address space is limited, as by
// batch queues. Stacks and heaps of threads count there before they are used.
void apply_address_limit(MachineMemory& memory) {
  rlimit limit{};
  if (getrlimit(RLIMIT_AS, &limit) != 0 || limit.rlim_cur == RLIM_INFINITY) return;
  const auto total = static_cast<double>(limit.rlim_cur);
  const double pages = std::max(0.0, figure("/proc/self/statm", ""));
  const double left = std::max(0.0, total - pages * static_cast<double>(sysconf(_SC_PAGESIZE)));
  for (double* all : {&memory.total_physical, &memory.total_page_file, &memory.total_virtual})
    *all = std::min(*all, total);
  for (double* available :
       {&memory.available_physical, &memory.available_page_file, &memory.available_virtual})
    *available = std::min(*available, left);
}

MachineMemory measure_memory() {
  MachineMemory memory;
  memory.total_physical = kilobytes("MemTotal:");
  memory.available_physical = kilobytes("MemAvailable:");
  memory.total_page_file = memory.total_physical + kilobytes("SwapTotal:");
  memory.available_page_file = memory.available_physical + kilobytes("SwapFree:");
  if (memory.total_physical == 0 || memory.available_physical == 0) ask_system(memory);
  memory.total_virtual = memory.available_virtual = kAddressSpace;
  apply_container_limit(memory);
  apply_address_limit(memory);
  return memory;
}

}  // namespace

// Every run asks, and reading the files takes longer than a small run does.
MachineMemory machine_memory() {
  if (replaced) return *replaced;
  thread_local MachineMemory memory;
  thread_local int64_t good_until = INT64_MIN;
  if (const int64_t now = clock_milliseconds(); now > good_until) {
    memory = measure_memory();
    good_until = now + kFreshMilliseconds;
  }
  return memory;
}

void machine_memory_replace(const MachineMemory* figures) {
  replaced = figures ? std::optional(*figures) : std::nullopt;
}

int32_t machine_processors() {
  return std::max(1, static_cast<int32_t>(std::thread::hardware_concurrency()));
}

bool machine_hyper_threading() {
  std::ifstream file("/proc/cpuinfo");
  std::string word;
  while (file >> word) {
    if (word == "ht") return true;
  }
  return false;
}
