#pragma once

// Which faces of a net of outlines belong to the buffer. The dissolve finds that by itself; this is
// for faces that were made without it.

#include <cstdint>
#include <span>
#include <vector>

// For each polygon: whether the outlines together run around it clockwise at least once. It is
// asked at one point well inside, so no outline should pass through it.
std::vector<bool> KN_Buffer_Wound_Faces(std::span<const int32_t* const> faces,
                                        std::span<const int32_t* const> outlines);
