#pragma once

// Calling the host. Every call follows one rule: the plain form of a callback when it is
// registered, else the _Ex form with the context's user pointer first, else the callback is absent.
// Tracks call one at a time.

#include "runtime/context.h"
#include "runtime/log.h"
#include "runtime/profile_clock.h"
#include "runtime/thread_role.h"

// Where a context keeps the two forms of one callback.
template <class Plain, class Extended>
struct KN_CallbackSlots {
  Plain KN_HostCallbacks::*plain;
  Extended KN_HostCallbacks::*extended;
};

// KN_Callback::Graph_Open and so on, one for each callback.
namespace KN_Callback {
#define KN_CALLBACK_SLOT_PAIR(name, ...)                                   \
  inline constexpr KN_CallbackSlots<KN_CB_##name, KN_CB_##name##_Ex> name{ \
      &KN_HostCallbacks::name, &KN_HostCallbacks::name##_Ex};
KN_HOST_CALLBACKS(KN_CALLBACK_SLOT_PAIR)
#undef KN_CALLBACK_SLOT_PAIR
}  // namespace KN_Callback

constexpr KN_Status KN_NO_CALLBACK{KN_KIND_ENGINE, KN_STATUS_NO_CALLBACK};

template <class Plain, class Extended>
bool KN_Host_Has(const KN_Context& context, KN_CallbackSlots<Plain, Extended> callback) {
  return context.callbacks.*callback.plain || context.callbacks.*callback.extended;
}

// Keeps the context open for as long as one of its callbacks runs.
class KN_CallOfHost {
 public:
  explicit KN_CallOfHost(const KN_Context& context) : calls_(context.calls_of_host) { ++calls_; }
  ~KN_CallOfHost() { --calls_; }
  KN_CallOfHost(const KN_CallOfHost&) = delete;
  KN_CallOfHost& operator=(const KN_CallOfHost&) = delete;

 private:
  std::atomic<int32_t>& calls_;
};

// KN_OK, the failure that the host answered, or `absent` when it registered neither form.
template <class Plain, class Extended, class... Args>
KN_Status KN_Host_Call_Or(KN_Status absent, const KN_Context& context,
                          KN_CallbackSlots<Plain, Extended> callback, Args&&... args) {
  const KN_HostCallbacks& forms = context.callbacks;
  const auto turn = KN_Host_Turn();
  const KN_CallOfHost call(context);
  const KN_RoleChange<const KN_Context*> no_operation(KN_ThisThread.operation, nullptr);
  const KN_RoleChange<bool> no_track(KN_ThisThread.on_track, false);
  const unsigned refusals = KN_ThisThread.refusals++;  // until it has answered well: it may throw
  KN_Status status = absent;
  if (forms.*callback.plain)
    status = (forms.*callback.plain)(args...);
  else if (forms.*callback.extended)
    status = (forms.*callback.extended)(context.user, args...);
  if (!status.ok()) return status;
  KN_ThisThread.refusals = refusals;  // whatever calls inside it were refused
  return KN_OK;
}

template <class Plain, class Extended, class... Args>
KN_Status KN_Host_Call(const KN_Context& context, KN_CallbackSlots<Plain, Extended> callback,
                       Args&&... args) {
  return KN_Host_Call_Or(KN_NO_CALLBACK, context, callback, args...);
}

// Runs a call of the host under a profile clock while logging is on. KN_STATUS_PROFILE_CLOCK,
// without the call, when the clock cannot be started. A clock whose call fails runs on.
template <class Call>
KN_Status KN_Host_Timed(const char* clock, Call&& call) {
  const bool timed = KN_Log_Enabled();
  if (timed && !KN_ProfileClock_Start(clock)) return {KN_KIND_ENGINE, KN_STATUS_PROFILE_CLOCK};
  const KN_Status status = call();
  if (timed && status.ok()) KN_ProfileClock_Stop(clock);
  return status;
}
