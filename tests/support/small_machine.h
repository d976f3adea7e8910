#pragma once

#include "platform/machine.h"

// While it lives, the machine has too little memory for an operation to take a memory cache. A real
// one has up to 2 GB, which costs seconds on every call under the address sanitizer.
struct SmallMachine {
  SmallMachine() {
    constexpr MachineMemory kFigures{4e9, 2e9, 4e9, 2e9, 1e14, 1e14};
    machine_memory_replace(&kFigures);
  }
  ~SmallMachine() { machine_memory_replace(nullptr); }
  SmallMachine(const SmallMachine&) = delete;
  SmallMachine& operator=(const SmallMachine&) = delete;
};
