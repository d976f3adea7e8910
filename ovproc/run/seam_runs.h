#pragma once

// Joins what tiles have cut. The run walks the seam file of its output root, loads the pieces of
// one key at a time into an empty store, makes them planar and writes them with the key as label:
// areas to ".reg", lines to ".rte" and ".arf", points to ".pnt".

#include "glenvor/request.h"

// The request's only layer is the seam image's table of areas, lines or points. A run of lines asks
// the IdLookupHook for the end tags of each record, and passes over those without. Track 0 is the
// sequential form. `groups` is the number of keys, for the progress.
//
// An area that is too large for one record is written piece by piece: the records of the file get
// new keys above LargestSeamGroup, which then stand out of order, and `groups` grows.
//
// Answers OV_SEAM_FILE_OPEN, OV_SEAM_FILE_READ and OV_SEAM_FILE_WRITE when the file cannot be
// opened, read or rewritten, OV_OUTPUT_SPLIT for a single piece that is too large, and those of the
// phases.
KN_Status Ovproc_Dissolve_Tile_Seams(const OverlayControlData& request, int32_t track,
                                     int32_t& groups);
