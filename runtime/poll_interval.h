#pragma once

#include <cstdint>

// Long work asks the host whether to go on when so many milliseconds have passed since it last did.
constexpr int64_t kPollInterval = 250;
