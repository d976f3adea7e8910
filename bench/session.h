#pragma once

// A started engine with the example host, for benchmarks of whole operations.

#include <ctime>
#include <stdexcept>
#include <string>

#include "memory_host.h"

constexpr double kReach = 30'000;  // of all data from the origin

inline void check(KN_Status status) {
  if (!status.ok()) throw std::runtime_error("status " + std::to_string(status.code));
}

inline double processor_seconds() {
  return static_cast<double>(std::clock()) / CLOCKS_PER_SEC;
}

class Session {
 public:
  Session() { check(KN_Engine_Start()); }
  ~Session() {
    KN_Context_Close(context_);
    KN_Engine_Stop();
  }

  // After all classes are added.
  KN_Class* open(const memory_host::Class& cls) {
    if (!graph_) {
      check(host.open_context(&context_));
      check(KN_Graph_Open(context_, host.name, &graph_));
    }
    KN_Class* opened = nullptr;
    check(KN_Class_Open(graph_, cls.name, &opened));
    return opened;
  }

  memory_host::MemoryHost host{{-kReach, -kReach, kReach, kReach}};

 private:
  void* context_ = nullptr;
  KN_Graph* graph_ = nullptr;
};
