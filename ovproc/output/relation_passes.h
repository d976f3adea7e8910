#pragma once

// Finds out of the classified store of a relate run which features meet, and how.

#include "ovproc/base/relation_codes.h"
#include "ovproc/base/work_area.h"

// Sets the markers that decide which keys the readers hang on vertices. Before the input stage.
void ov_relate_set_markers(OvParamBlock& params, OvRelateCode code);

// Tells the request's relation set, if there is one, of every feature that is left in the store.
void ov_relate_report_pairs(OvWorkArea& work);

// Opens ".binrel" and writes the pairs of the code's passes to it, one pass after the other. An
// unknown code has no passes, and a run without features no pairs. The codes that compare
// two lines throw an OV_LINES_... status when these differ.
void ov_relate_run_passes(OvWorkArea& work, OvRelateCode code);
