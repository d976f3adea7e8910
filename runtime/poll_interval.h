#pragma once

#include <cstdint>

// Long work asks the host whether to go on when so many milliseconds have passed since it last did.
// Only tests change it: below 0, work asks at every chance.
inline constinit int64_t KN_PollInterval = 250;
