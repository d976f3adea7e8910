#pragma once

// Where a run's results go. One result kind is written at a time: its sinks are opened before and
// closed after it. Only the slots of lines may stay open while points are written: an opening
// closes the files and databases of the kind before. Files and coverages take the place of old ones
// together, at the end of the run. The plan turns the request's switches, the working code and its
// markers into the few questions that the writers ask; it is made anew by each opening.

#include <string>

#include "ovproc/base/work_area.h"

struct OvSinkPlan {
  // Sinks in use.
  bool point_shapefile, line_shapefile, area_shapefile, multipoint_shapefile;
  bool coverage, database, channels;
  bool cx, pc, px, ct, par, lpr, npr;  // text tables
  bool arc_refs, coverage_arcs, node_refs, coverage_nodes;

  // What follows from them.
  bool arcs;      // chains go somewhere
  bool rings;     // ring vertices go somewhere
  bool polygons;  // polygons' chains go somewhere
  bool arc_references;
  bool chain_sources;  // the features of chains go somewhere
  bool node_references;
  bool database_arcs;
  bool region_references;  // which polygons lie in each area
  bool region_borders;     // or only where each area ends
  bool region_mode;        // polygons become region records without references
  bool polygon_arcs_as_lines;
  bool counted_polygons;
  bool dissolve;
  bool grid_region_references;
  bool tile_borders, tile_borders_of_overlay;
  bool separate_universe;
  bool area_source_check;
  bool one_sided;  // polygons that lie on one side of their lines
};

// The plan of the sinks that are open.
const OvSinkPlan& ov_output_plan(const OvWorkArea& work);

// Whether the file or coverage is a source of a run that was given no name for its results. Such a
// run names them after its last layer, but it may not replace what it reads unasked.
bool ov_output_keeps(const OvParamBlock& params, const std::string& file);

void ov_output_open_areas(OvWorkArea& work);
void ov_output_open_lines(OvWorkArea& work);
void ov_output_open_points(OvWorkArea& work);
void ov_output_close_areas(OvWorkArea& work);
void ov_output_close_lines(OvWorkArea& work);
void ov_output_close_points(OvWorkArea& work);

// The end of a run that went well, once all sinks are closed.
void ov_output_put_in_place(OvWorkArea& work);

// Closes the files and databases that are still open, whatever fails, and deletes the files that
// are not in place: the way out of a failed run.
void ov_output_abandon_sinks(OvWorkArea& work);
