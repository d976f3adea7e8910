#include "runtime/locks.h"

KN_Lock KN_ActionLock;
KN_Lock KN_InputLock;
KN_Lock KN_HostLock;
KN_Lock KN_CounterLock;
KN_Lock KN_MemoryCacheLock;
KN_Lock KN_WriterSubdivideLock;
KN_Lock KN_WriterReferenceLock;
KN_Lock KN_WriterPartLock;
