#pragma once

// The interface asks for outer rings that run clockwise, but many sources draw them the other way
// round, or each ring as it came. A run does not mind: it takes for ground what rings run around
// more often in one direction than in the other. Whoever looks at single rings asks here.

#include <cstdint>
#include <vector>

// Which rings of a polygon to reverse, so that outer rings run clockwise and holes against them.
// Empty when none, and for other shapes. Where rings cross, which leaves open what they mean, all
// are reversed or none: that changes no ground.
std::vector<bool> KN_Shape_Rings_To_Turn(const int32_t* shape);

// How many rings of a polygon are no holes, whichever way they run.
int32_t KN_Shape_Count_Outer_Rings(const int32_t* shape);
