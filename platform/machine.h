#pragma once

// What the machine has: memory in bytes, and processors.

#include <cstdint>

struct MachineMemory {
  double total_physical, available_physical;
  double total_page_file, available_page_file;  // physical memory and swap space together
  double total_virtual, available_virtual;
};

// The figures of this moment, to a fiftieth of a second. A container's memory limit and the
// process's address limit count where they are lower than the machine.
MachineMemory machine_memory();

// Makes machine_memory answer these figures from now on, null its own ones again. For tests.
void machine_memory_replace(const MachineMemory* figures);

int32_t machine_processors();  // logical ones, at least 1

// Whether the processor reports that it can run two threads on a core.
bool machine_hyper_threading();
