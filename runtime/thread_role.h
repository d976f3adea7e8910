#pragma once

// What the calling thread is doing for the engine: whether it is a track, and whose operation it
// runs. Both decide how the host is called.

#include "runtime/lent_value.h"
#include "runtime/locks.h"

struct KN_Context;

struct KN_ThreadRole {
  // Neither is set inside a callback: that is the host's code.
  bool on_track = false;
  const KN_Context* operation = nullptr;

  unsigned refusals = 0;  // failures of the host's callbacks, also on tracks that it ran
};

inline constinit thread_local KN_ThreadRole KN_ThisThread;

// Whether the engine works on an operation here. What runs inside a callback is the host's code.
inline bool KN_In_Operation() {
  return KN_ThisThread.operation || KN_ThisThread.on_track;
}

// Tells the host's failures from the engine's, which may have the same code but may be tried again.
class KN_RefusalWatch {
 public:
  bool host_refused() const { return KN_ThisThread.refusals != before_; }  // since this was made

 private:
  const unsigned before_ = KN_ThisThread.refusals;
};

// Changes a field of the role for as long as it lives.
template <class Field>
using KN_RoleChange = KN_LentValue<Field>;

// A thread's turn with the host: holds KN_HostLock on a track, and nothing elsewhere, so that
// sequential operations of different contexts do not wait for each other.
[[nodiscard]] inline std::unique_lock<KN_Lock> KN_Host_Turn() {
  return KN_ThisThread.on_track ? std::unique_lock(KN_HostLock) : std::unique_lock<KN_Lock>();
}
