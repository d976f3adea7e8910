#pragma once

// Describes the run of every operation of the engine: its layers, selection expression, operation
// code, tolerance and switches. A set-up works on a request as KN_OverlayRequest_Set_Defaults
// leaves it and gives the run's results a root of their own in the current channel cache.
//
// What an operation only hands on to its run it stores in the request's control afterwards. The
// comments below name those fields; besides, GraphKindFlag is 1 in runs of lines that are not
// planar, of integrations and of validations while the context's Z method is KN_ADJUST_SPREAD.

#include <span>

#include "host/class_image.h"
#include "host/run_status.h"
#include "request/overlay_request.h"

// The letters say which images the set-up reads, in order: areas, lines, points, everything.
enum class KN_Setup {
  // Integrations. The second passes read the results of the first.
  Integrate,               // E
  Integrate_Arcs_Chunked,  // E, on a tile
  Integrate_Tiled,         // E
  Integrate_Chunked,       // E
  Integrate_Pass2,         // E, earlier root
  Integrate_Arcs_Chunked_Pass2,
  Integrate_Chunked_Pass2,
  Integrate_Tiled_Pass2,

  // What a tile has integrated, cut at its border.
  Integrate_Tiled_Clip_Areas,        // A, A for the tile
  Integrate_Tiled_Clip_Lines,        // L, A for the tile
  Integrate_Tiled_Clip_Split_Lines,  // the same
  Integrate_Tiled_Clip_Points,       // P, A for the tile

  // The elements of a graph.
  Graph_Arcs,                     // L
  Graph_Arcs_With_Sides,          // L and A
  Graph_Arcs_With_Sides_Chunked,  // the same, on a tile
  Graph_Elements,                 // E

  // One class by itself.
  Lines_From_Lines,       // L
  Lines_From_Areas,       // A
  Lines_Create,           // L
  Buffer_Lines_OneSided,  // L
  Shape_Simplify,         // L; option: kind
  Shape_Faces,            // L
  Shape_Color_Map,        // L; NestingMap
  Shape_Inner_Faces,      // L, earlier root with the faces; ProcessorOption: their group
  Copy_Lines,             // L
  Areas_Self_Planar,      // A
  Areas_Self_Alone,       // A
  Areas_Self_NonPlanar,   // A
  Generate_Lines,         // A, of which only the extent counts
  Generate_Points,

  // Questions about two records of one table.
  Test_Line_Self,        // L, all records
  Test_Line_Error_Pair,  // errors of lines
  Test_Area_Error_Pair,  // errors of areas

  // Relations between two classes, with RelationSet.
  Area_Relate_Area,
  Point_Relate_Area,
  Line_Points_Relate_Area,  // P of a line class, A
  Line_Relate_Area,
  Line_Relate_Line,
  Point_Relate_Line,
  Line_Points_Relate_Line,  // P of a line class, L
  Point_Relate_Point,
  Point_Parts_Relate,  // P, P, of which one belongs to a line class
  Shape_Validate,      // L, L

  // Splitting areas, and making them from lines.
  Polygons_Create_From_Area,         // A, A for the new area; option: update or union
  Polygons_Split,                    // A, L; option: loose ends or not
  Polygons_Split_OneSided,           // L, A; option: side; ends
  Polygons_Split_OneSided_By_Areas,  // A for the outlines that split, A; option: side; ends
  Buffer_Areas_From_Lines,           // A
  Labeled_Polygons_Split,            // A and P, L; option: loose ends or not
  Area_Split,                        // A and L; NestingMap
  Areas_From_Lines,                  // L
  Labeled_Areas_From_Lines,          // L and P
  Labeled_Areas_Update,              // A, P
  Labeled_Areas_From_Lines_Tiled,    // L and P, A for the tile
  Areas_Auto_Complete,               // A, L

  // Overlays; option: their type. The tiled ones have the tile's area as third image.
  Areas_Overlay_Planar,  // A, A; gaps
  Areas_Overlay_NonPlanar,
  Areas_Overlay_Planar_Chunked,  // gaps
  Areas_Overlay_NonPlanar_Chunked,
  Areas_Overlay_Planar_Tiled,  // gaps
  Areas_Overlay_NonPlanar_Tiled,
  Areas_NoGaps,                // A
  Chunk_Mask,                  // A for what a chunk has loaded, A for the chunk
  Chunk_Carry,                 // A for the ground of a chunk's run, A for what others write of it
  Areas_Subdivide,             // A, A for the cells
  Areas_Subdivide_Tile,        // A, A for the tile
  Areas_Clip_Areas_Batched,    // A, A
  Lines_Clip_Areas_Batched,    // L, A
  Lines_Overlay_Areas_Planar,  // L, A
  Lines_Overlay_Areas_NonPlanar,
  Lines_Overlay_Lines_Planar,     // L, L; NoLineResults, NoPointResults
  Lines_Overlay_Lines_NonPlanar,  // the same
  Points_Overlay_Areas_Planar,    // P, A
  Points_Overlay_Areas_NonPlanar,
  Points_Overlay_Lines_Planar,  // P, L
  Points_Overlay_Lines_NonPlanar,
  Points_Overlay_3DPathLines_NonPlanar,  // NoLineResults, NoPointResults
  Points_Overlay_Points_Planar,          // P, P
  Points_Overlay_Points_NonPlanar,
  Lines_Overlay_Areas_Planar_Tiled,
  Lines_Overlay_Areas_NonPlanar_Tiled,
  Lines_Overlay_Lines_Planar_Tiled,     // NoLineResults, NoPointResults
  Lines_Overlay_Lines_NonPlanar_Tiled,  // the same
  Points_Overlay_Areas_Planar_Tiled_SEQ,
  Points_Overlay_Areas_Planar_Tiled_PRL,
  Points_Overlay_Areas_NonPlanar_Tiled_SEQ,
  Points_Overlay_Areas_NonPlanar_Tiled_PRL,
  Points_Overlay_Lines_Planar_Tiled,
  Points_Overlay_Lines_NonPlanar_Tiled,
  Points_Overlay_3DPathLines_NonPlanar_Tiled,  // NoLineResults, NoPointResults

  // Validations, with ValidateSwitch1 to 3. The steps read the results of the first run.
  Validate_Integrate,           // E; rules
  Validate_Second_Phase_Step1,  // E, earlier root; rules
  Validate_Second_Phase_Step2,
  Validate_Second_Phase_Step3,

  // Errors: the known ones, and those found with their window. Identities read what was merged.
  Validate_Area_Merge,
  Validate_Line_Merge,
  Validate_Point_Merge,
  Validate_Whole_Area_Merge,
  Validate_Area_Identity,  // the known errors, earlier root
  Validate_Line_Identity,
  Validate_Point_Identity,

  // Dissolves, also of what tiles have cut.
  Areas_Dissolve_In_Tile,       // A, which the tile does not confine
  Areas_Clip_Tile,              // A, A for the tile
  Areas_Dissolve_Into_Feature,  // A
  Areas_Dissolve_FeatureCache,  // A
  Areas_Dissolve_Batch,         // A
  Areas_Dissolve_Planar,        // A that do not overlap
  Area_Tile_Dissolve,
  Area_Seam_Dissolve,
  Line_Seam_Dissolve_Planar,
  Line_Seam_Dissolve_NonPlanar,
  Point_Seam_Dissolve_Planar,
  Point_Seam_Dissolve_NonPlanar,

  // Buffers.
  Buffer_Final_Dissolve,  // A
  Buffer_Band_Dissolve,   // A that tracks have made; UFGridOverload
  Buffer_Group_Dissolve,  // A
  Buffer_Dissolve,        // A; UFGridOverload
  Buffer_Raw_Dissolve,    // the same
  Buffer_Lines_Raw,       // L; option: planarity; SkipDelooping, SharedPointTable, CounterData
  Buffer_Areas_Raw,       // A; option: planarity; SkipDelooping, CounterData
  Buffer_Points_Raw,      // P
  Buffer_Area_Grow,       // A of one feature, A for the band along its boundary
  Buffer_Area_Shrink,
  Buffer_Area_Outer_Band,
  Buffer_Area_Inner_Band,
  Buffer_Erase_Grown,  // A for all buffers, A for the areas that they were made of
  Buffer_Erase_Shrunk,

  // Coverages. The root is the coverage's name.
  Build_Coverage,        // E; CoverageArcTable, CoverageNodeTable
  Build_Coverage_Pass2,  // E; option: the kind of the coverage's layer, above 1 if it has one
};

struct KN_SetupInput {
  KN_ClassImage* images[3] = {};  // the first also serves the run's progress and identity services
  int32_t option = 0;             // a KN_OPTION unless the set-up says otherwise
  KN_OPTION gaps = KN_OPTION_GAPS_KEEP;
  KN_OPTION ends = KN_OPTION_DEFAULT;

  // The current tile of a tiled operation. Set-ups that need one throw KN_STATUS_NO_CURRENT_TILE
  // without.
  const KN_TileStatus* tile = nullptr;

  // The output root of the earlier run whose results are the layers, or a coverage.
  const char* root = nullptr;

  double tolerance = -1;  // in place of the graph's

  // The types of the rules of a validation, in the order of its rule set, and for each class of the
  // graph what KN_RuleSet::class_flags says.
  std::span<const int32_t> rule_types = {};
  std::span<const int32_t> class_flags = {};
};

// Throws KN_STATUS_RULE_TYPES for more than 50 types of rules in a row, and
// KN_STATUS_POINT_CLASS_RULE when a rule for lines or areas names a class of points.
void KN_Request_Setup(KN_OverlayRequest& request, KN_Setup setup, const KN_SetupInput& input);
