#pragma once

// Lets a failed expectation show a status as {kind, code}.

#include <ostream>

#include "glenvor/status.h"

inline void PrintTo(const KN_Status& status, std::ostream* out) {
  *out << '{' << status.kind << ", " << status.code << '}';
}
