#pragma once

// Shapes and parentage blocks as text in the engine log. Call these only while logging is on.

#include <cstdint>

void KN_Shape_Dump(const int32_t* shape);

// A null block prints nothing.
void KN_Shape_Dump_Segment_Parentage(const int32_t* parentage);
