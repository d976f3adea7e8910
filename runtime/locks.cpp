/*
 * Defines the process-wide locks; their order is given in the header.
 */
#include "runtime/locks.h"

KN_Lock KN_ActionLock;
KN_Lock KN_InputLock;
KN_Lock KN_HostLock;
KN_Lock KN_CounterLock;
KN_Lock KN_MemoryCacheLock;
