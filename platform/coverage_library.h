#pragma once

// The library that reads and writes coverages. It keeps nothing between calls, so that starting and
// ending it costs nothing.

inline void feskar_start() {}
inline void feskar_end() {}
