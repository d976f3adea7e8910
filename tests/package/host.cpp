// Starts the engine, opens a context, closes it and stops.

#include <cstdio>

#include "glenvor/glenvor.h"

int main() {
  void* context = nullptr;
  // The context is opened only once the engine has started.
  if (!KN_Engine_Start().ok() || !KN_Context_Open(&context).ok()) {
    std::fprintf(stderr, "The engine does not start.\n");
    return 1;
  }
  KN_ProcessStats* stats = nullptr;
  KN_Context_Get_Process_Stats(context, &stats);
  std::printf("Engine started, context open, %d features loaded.\n", stats->features_loaded);

  // The context goes first, and if it does not close, the engine is not asked to stop. The
  // statistics are read before that, while the context is open.
  const bool closed = KN_Context_Close(context).ok() && KN_Engine_Stop().ok();
  std::printf(closed ? "Context closed, engine stopped.\n" : "The engine does not stop.\n");
  return closed ? 0 : 1;
}
