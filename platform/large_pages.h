#pragma once

// Memory in large pages.

#include <cstddef>

constexpr std::size_t kLargePage = std::size_t{2} << 20;

// Asks the system to back a stretch of memory, aligned to large pages, with them where it can.
void prefer_large_pages(void* memory, std::size_t size);
