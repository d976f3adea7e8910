#pragma once

// A small run inside the run, over nothing but the layers' boxes: it tells in what window results
// can lie, so that the readers may skip all else.

#include "ovproc/base/work_area.h"

// How far, in grid units, windows reach beyond what they are made from: farther than crack and
// cluster passes without a tolerance move a vertex.
constexpr int64_t kWindowMargin = 4;

// Sets the parameters' window, and filtering when the window is worth it; leaves the rest as it was
// and the pools empty. 0 or a status: 168 when the driver has handed down no phases.
int32_t ov_input_pre_overlay(OvWorkArea& work);
