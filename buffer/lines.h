#pragma once

#include "buffer/passes/line_attempt.h"

// KN_Buffer_Lines, with every attempt at a line made by the given function.
KN_Status KN_Buffer_Lines_Run(const KN_BufferCall& call,
                              const KN_LineAttempt& attempt = KN_Buffer_Lines_Attempt);
