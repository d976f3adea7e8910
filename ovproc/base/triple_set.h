#pragma once

// A set of (kind, a, b), in that order: what a pass has reported already.

#include <cstdint>

#include "ovproc/base/class_list.h"

struct OvWorkArea;

struct OvTriple {
  int32_t kind, a, b;
  int32_t count;  // free for the caller; 0 when made
};

struct OvTripleSet;

OvTripleSet* ov_tripleset_new(OvWorkArea& work);
void ov_tripleset_free(OvWorkArea& work, OvTripleSet* set);
OvTriple* ov_tripleset_find_or_insert(OvWorkArea& work, OvTripleSet* set, int32_t kind, int32_t a,
                                      int32_t b);

OvTriple* ov_tripleset_first(OvTripleSet* set);  // null when empty
OvTriple* ov_tripleset_next(OvTriple* triple);   // null at the end
int32_t ov_tripleset_size(const OvTripleSet* set);
