/*
 * Generates two registration functions for each callback in the list, one per form, and one
 * function that empties all slots.
 */
#include "host/callbacks.h"

#include "runtime/open_records.h"

namespace {

// The member pointer selects the slot, so one template serves both forms. A new callback replaces
// the one in its slot and leaves the other form registered; a null one empties the slot.
template <class Form>
KN_Status register_form(void* context, Form KN_HostCallbacks::*slot, Form callback) {
  return KN_Guarded([&] {
    KN_Required_Context(context).callbacks.*slot = callback;
    return KN_OK;
  });
}

}  // namespace

#define KN_DEFINE_REGISTRATION(name, ...)                                                  \
  KN_Status KN_Engine_Register_CB_##name(void* context, KN_CB_##name callback) {           \
    return register_form(context, &KN_HostCallbacks::name, callback);                      \
  }                                                                                        \
  KN_Status KN_Engine_Register_CB_##name##_Ex(void* context, KN_CB_##name##_Ex callback) { \
    return register_form(context, &KN_HostCallbacks::name##_Ex, callback);                 \
  }
KN_HOST_CALLBACKS(KN_DEFINE_REGISTRATION)
#undef KN_DEFINE_REGISTRATION

KN_Status KN_Engine_UnRegister_Callbacks(void* context) {
  return KN_Guarded([&] {
    KN_Required_Context(context).callbacks = {};
    return KN_OK;
  });
}
