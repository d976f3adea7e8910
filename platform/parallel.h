#pragma once

#include <cstdint>
#include <functional>

// Runs task(0) to task(count - 1), each on a thread of its own and the first on the caller's, and
// returns when all have ended. A task for which no thread can be started runs on the caller's
// thread after the first. When tasks end with an exception, that of the lowest number is thrown
// again at the end.
void parallel_invoke(int32_t count, const std::function<void(int32_t)>& task);
