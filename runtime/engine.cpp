// Starting and stopping the engine, opening and closing contexts.

#include "glenvor/engine.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <mutex>

#include "platform/base_library.h"
#include "platform/coverage_library.h"
#include "platform/debugger.h"
#include "runtime/block_cache.h"
#include "runtime/channel_memory.h"
#include "runtime/context.h"
#include "runtime/engine_state.h"
#include "runtime/log.h"
#include "runtime/profile_clock.h"
#include "runtime/status.h"

namespace {

std::mutex engine_mutex;  // starts, stops and the list of contexts
tullan_call library_abnormal_exit = nullptr;

// The base library would end the host's process.
[[noreturn]] void KN_Engine_Abort_Hook() {
  debugger_output("TULLAN::AEXEND\n");
  throw RaisedException{0xA0000001};
}

void start_libraries() {
  if (tullan_start()) feskar_start();
  tullan_calls& table = tullan_call_table();
  library_abnormal_exit = tullan_get_call(table, TULLAN_ABNORMAL_EXIT);
  tullan_set_call(table, TULLAN_ABNORMAL_EXIT, KN_Engine_Abort_Hook);
}

void end_libraries() {
  tullan_set_call(tullan_call_table(), TULLAN_ABNORMAL_EXIT, library_abnormal_exit);
  if (tullan_end()) feskar_end();
}

KN_Status start_log() {
  if (!KN_ProfileClock_Start("engine")) throw KN_STATUS_PROFILE_CLOCK;
  return KN_LogFile_Open(true, nullptr);
}

void end_log() {
  if (KN_Log_Enabled()) {
    KN_ProfileClock_Stop("engine");
    KN_ProfileClock_Print_Report();
  }
  KN_ProfileClock_Free_All();
  KN_LogFile_Free();
}

// The log switch is read again at the next start.
void reset_state(KN_EngineState& state) {
  state.active_operations = 0;
  state.log_switch_read = false;
  state.logging = false;
}

// An operation that still runs, on another thread or around the callback that calls here, would go
// on with a context that is gone. So would any other function that waits for a callback, such as
// the one that closes a class.
void require_idle(const KN_Context& context) {
  if (context.busy || context.calls_of_host ||
      std::ranges::any_of(context.channels.slots, std::identity()))
    throw KN_STATUS_BUSY;
}

// Runs the body of an exported function under the engine's lock.
template <class Body>
KN_Status locked(Body&& body) {
  return KN_Guarded(
      [&] {
        const std::lock_guard lock(engine_mutex);
        return body(KN_EngineState_Get());
      },
      KN_STATUS_BOOKKEEPING_MEMORY);
}

}  // namespace

KN_Status KN_Engine_Start() {
  return locked([](KN_EngineState& state) {
    if (++state.starts > 1) return KN_OK;
    start_libraries();
    return KN_Log_Enabled() ? start_log() : KN_OK;
  });
}

KN_Status KN_Engine_Stop() {
  return locked([](KN_EngineState& state) {
    if (state.starts == 0) return KN_OK;
    if (state.starts == 1 && state.contexts)
      for (const KN_Context* context : *state.contexts) require_idle(*context);
    if (--state.starts > 0) return KN_OK;
    end_libraries();
    delete state.contexts;
    state.contexts = nullptr;
    end_log();
    reset_state(state);
    KN_BlockCache_Purge();
    KN_ChannelMemory_Purge();
    return KN_OK;
  });
}

KN_Status KN_Context_Open(void** context) {
  return KN_Context_Open_Ex(context, nullptr);
}

KN_Status KN_Context_Open_Ex(void** context, void* user) {
  if (!context) return {KN_KIND_ENGINE, KN_STATUS_NULL_ITEM};
  *context = nullptr;
  return locked([=](KN_EngineState& state) {
    if (state.starts == 0) throw KN_STATUS_NOT_STARTED;
    if (!state.contexts) state.contexts = new KN_PtrList<KN_Context>;
    auto opened = std::make_unique<KN_Context>();
    opened->user = user;
    KN_PtrList_Append(*state.contexts, opened.get());
    *context = opened.release();
    return KN_OK;
  });
}

KN_Status KN_Context_Close(void* context) {
  return locked([=](KN_EngineState& state) {
    if (!context) throw KN_STATUS_NULL_ITEM;
    auto* closed = static_cast<KN_Context*>(context);
    if (!state.contexts || !state.contexts->contains(closed)) throw KN_STATUS_NOT_IN_LIST;
    require_idle(*closed);
    KN_PtrList_Remove(*state.contexts, closed);
    KN_BlockCache_Trim();
    return KN_OK;
  });
}
