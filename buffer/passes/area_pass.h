#pragma once

// One zone of a buffer of areas. The later zones of a buffer of lines are such zones too.

#include "buffer/frame.h"

// Buffers every area of the zone's input by the zone's share of its distance, and reports them as
// steps. Areas that only grow take the red pass, all others the dissolve run.
//
// A feature that fails with OV_FACE_SIDES or KN_STATUS_EMPTY_BUFFER fails the pass, which asks for
// a halved zone. From level 2 on it is tried again instead, without cleaning and then simplified,
// and the pass fails with KN_STATUS_BUFFER_FAILED if that does not help. Failures that no halving
// can mend go to the buffer log.
void KN_Buffer_Areas_DoFeature(KN_BufferOperation& op, KN_BufferPass& pass);

// The codes with which that pass asks for a halved zone.
constexpr int32_t KN_AREA_HALVING_CODES[] = {OV_FACE_SIDES, OV_STORE_EQUAL_SEGMENT,
                                             OV_STORE_CONTRADICTION, KN_STATUS_EMPTY_BUFFER,
                                             KN_STATUS_HOLE_UNDECIDED};
