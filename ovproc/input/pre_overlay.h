#pragma once

// A small run inside the run, over nothing but the layers' boxes: it tells in what window results
// can lie, so that the readers may skip all else.

#include "ovproc/base/work_area.h"

// How far windows reach beyond what they are made from: as far as features can change each other's
// place in a run with these parameters.
int64_t ov_input_window_margin(const OvWorkArea& work);

// Sets the parameters' window, and filtering when the window is worth it; leaves the rest as it was
// and the pools empty. Throws OV_STORE_EMPTY when the driver has handed down no phases.
void ov_input_pre_overlay(OvWorkArea& work);
