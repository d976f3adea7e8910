#pragma once

// The one owner of a processor run. Phases and readers free nothing when a run ends early: they
// throw, and everything is released here, in one place.

#include <functional>

#include "ovproc/base/work_area.h"

// Makes a work area with cleared parameters, logging to the engine log (track 0) or a track's log,
// and hands it to the body; the request is still to be loaded. On every way out the pools, the
// result lists and all open sinks are released. Answers KN_OK, or the OvprocStatEnum that the body
// has thrown, which is logged; OV_NO_WORK_AREA or OV_NO_PARAMS when there is no memory to start.
//
// A run that ends through KN_RunEnd is released first and then reported to the request's abort
// hook, which throws it on; {3, status} is thrown where there is no hook, or the hook returns.
using OvRunBody = std::function<void(OvWorkArea& work)>;
KN_Status ov_run_guarded(const OverlayControlData& request, int32_t track, const OvRunBody& body);

// Tells the host of steps done; its refusal ends the run.
void ov_run_report_steps(OvWorkArea& work, int32_t steps);

// The last step of a run that went well: releases the pools, leaves the database, puts the files in
// place, writes the report and tells the host.
void ov_run_conclude(OvWorkArea& work);

// Runs a phase of a run, with a profile clock of that name while the run is logged. Throws OV_CLOCK
// when there is no memory for a clock.
void ov_run_timed(OvWorkArea& work, const char* clock, const OvRunBody& phase);
