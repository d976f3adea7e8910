#pragma once

// What a run of the overlay processor computes.

#include <cstdint>

enum OvOpCode : int32_t {
  // Overlays. A planar one cuts all features at each other and names the sources of every piece; a
  // non-planar one keeps the pieces of each source together.
  OV_OP_SELECT = 0,          // what the expression selects, judged by layer alone
  OV_OP_OVERLAY = 17,        // areas or lines with areas
  OV_OP_OVERLAY_ALONE = 65,  // of that, what one area covers alone
  OV_OP_OVERLAY_NONPLANAR = 18,
  OV_OP_CLIP_AREAS_NONPLANAR = 8,  // regions of the first layer only
  OV_OP_UPDATE_NONPLANAR = 33,     // the second layer replaces the first
  OV_OP_CLIP_LINES = 19,           // lines that do not name the areas around them
  OV_OP_CLIP_LINES_NONPLANAR = 20,
  OV_OP_LINES_LINES = 36,  // lines with lines, and their crossings as points
  OV_OP_LINES_LINES_NONPLANAR = 37,
  OV_OP_POINTS_AREAS = 38,  // points with areas
  OV_OP_POINTS_AREAS_NONPLANAR = 39,
  OV_OP_POINTS_LINES = 41,  // points with lines
  OV_OP_POINTS_LINES_NONPLANAR = 40,
  OV_OP_POINTS_PATHS_NONPLANAR = 59,  // besides, the upright lines at the points
  OV_OP_POINTS_POINTS = 43,           // points with points
  OV_OP_POINTS_POINTS_NONPLANAR = 42,
  OV_OP_JOINED_LINES = 11,  // selected lines as one shape of a shapefile
  OV_OP_RELATE = 9,         // which features meet, and how

  // The elements of a graph.
  OV_OP_INTEGRATE = 5,         // every feature, snapped and cracked by all others
  OV_OP_ARCS = 13,             // arcs with their source lines
  OV_OP_ARCS_UNCRACKED = 7,    // the same of input that is planar already
  OV_OP_ARCS_WITH_SIDES = 30,  // arcs with the areas left and right
  OV_OP_ELEMENTS = 31,         // those, and the points as nodes

  // Areas from lines.
  OV_OP_POLYGONIZE = 3,         // the faces that lines enclose
  OV_OP_COLOR_MAP = 60,         // the same, and which of them are neighbours
  OV_OP_AREAS_FROM_LINES = 45,  // the same, with the labels in each
  OV_OP_SPLIT = 4,              // polygons cut by lines, and their arcs
  OV_OP_SPLIT_WITH_GAPS = 10,   // the same, with gaps and outside as polygons
  OV_OP_SPLIT_AREA = 44,        // one area cut by lines, its pieces by nesting level
  OV_OP_SPLIT_LEFT = 63,        // what borders the lines on their left
  OV_OP_SPLIT_RIGHT = 64,       // and on their right
  OV_OP_AUTO_COMPLETE = 32,     // the faces that lines close between areas

  // Dissolves.
  OV_OP_UNITE = 6,            // areas united into one region
  OV_OP_DISSOLVE = 51,        // overlapping outlines, by how many cover a place
  OV_OP_DISSOLVE_GROUP = 12,  // one group of the polygons of an earlier run

  // Steps of tiled and chunked work.
  OV_OP_GAPS = 34,        // the holes in the ground that all tiles cover
  OV_OP_CARRY = 35,       // what earlier chunks have not covered, uncracked
  OV_OP_CHUNK_MASK = 46,  // planar areas dissolved, uncracked: the ground of a chunk
  OV_OP_LINE_SEAMS = 47,  // lines joined across tile borders
  OV_OP_LINE_SEAMS_NONPLANAR = 48,
  OV_OP_CLIP_SPLIT_LINES = 49,  // integrated arcs cut at a tile, with their nodes marked

  // Validation.
  OV_OP_VALIDATE = 21,                 // an integration that checks the rules for areas
  OV_OP_VALIDATE_ELEMENTS = 22,        // rules for the lines and points of its result
  OV_OP_VALIDATE_LINES_IN_AREAS = 62,  // which areas hold each line of its result
  OV_OP_MERGE_AREA_ERRORS = 23,        // old errors outside the area of interest, and new ones
  OV_OP_MERGE_LINE_ERRORS = 24,
  OV_OP_MERGE_POINT_ERRORS = 25,
  OV_OP_MERGE_WHOLE_AREA_ERRORS = 29,
  OV_OP_MATCH_AREA_ERRORS = 26,  // which merged error lies on which old one
  OV_OP_MATCH_LINE_ERRORS = 27,
  OV_OP_MATCH_POINT_ERRORS = 28,

  // Coverages.
  OV_OP_LABEL_COVERAGE = 1,   // polygons from the lines of one and the labels of another
  OV_OP_COVERAGE_RINGS = 2,   // regions from its rings, whatever their direction
  OV_OP_COVERAGE = 14,        // a coverage of a graph
  OV_OP_COVERAGE_LINES = 16,  // within that run: its lines, for the second pass
  OV_OP_COVERAGE_PASS2 = 15,  // its routes and labels

  // Runs that draw lines and make nothing planar.
  OV_OP_COPY_LINES = 50,     // each part on the grid
  OV_OP_RAW_BUFFER = 53,     // outlines of lines, loops left in
  OV_OP_BUFFER_POINTS = 54,  // circles
  OV_OP_BUFFER_AREAS = 55,   // outlines of areas
  OV_OP_BUFFER_AREAS_NONPLANAR = 52,
  OV_OP_BUFFER_LINES = 56,  // outlines of lines
  OV_OP_BUFFER_LINES_NONPLANAR = 57,
  OV_OP_GENERATE_LINES = 58,   // random lines
  OV_OP_GENERATE_POINTS = 61,  // random points
};
