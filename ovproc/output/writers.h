#pragma once

// Writes the classified and structured store into the open sinks, one result kind at a time.
//

#include "ovproc/base/work_area.h"

void ov_output_write_areas(OvWorkArea& work);
void ov_output_write_lines(OvWorkArea& work);
void ov_output_write_points(OvWorkArea& work);

// Gives a vertex its node number, unless it has one, and writes the node's references.
void ov_output_number_node(OvWorkArea& work, OvVertex& vertex);
void ov_output_node_references(OvWorkArea& work, int32_t node, const OvVertex& vertex);

// Writes a finished arc into the coverage, with the attribute rows that go with it.
void ov_output_write_coverage_arc(OvWorkArea& work, const OvArc& arc);

// Merges the polygons of each source feature into its region and writes those to ".reg".
void ov_regbuild_cache(OvWorkArea& work);
