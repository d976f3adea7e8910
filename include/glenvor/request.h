#pragma once

// One run of the overlay processor, described field by field. The engine's operations fill this
// record themselves; a host fills it only for KN_OVPROC_Overlay, as examples/shapefiles.cpp does.
//
// ---- The least that a request holds
//
// Start from a record of zeros, and set LayerCount; each layer's InputFile, LayerType, Weight (1)
// and Rank (1); PointPreference; OperationCode, CodeFile and OutputRoot. A run between files
// needs no hook and no context. Vertices nearer than Tolerance fall together: on those of the
// higher rank, or among equals between them by weight. A tolerance of 0 is raised to the smallest,
// about a billionth of the extent; so one stray point far away may swallow all small features.
//
// ---- Sources
//
// The points behind the last "/" of InputFile cut it into a name and a kind, in lower case:
//
//   roads.shp  a shapefile, with "roads.shx". Features are numbered by their records, from 1; Z, M
//              and attributes are not read, and what "roads.dbf" marks as deleted has no shape.
//              Outer rings run clockwise. Polygons with M alone, and no Z, are refused; so are
//              coordinates beyond 1e18 (OV_X_OUT_OF_RANGE, OV_Y_OUT_OF_RANGE), which some programs
//              write where they have none.
//   map.cx     a chain table, or
//   map.px     a ring table, as written below. Polygon 1 is the outside.
//   lines      for OV_OP_POLYGONIZE, rows of: line, X, Y, left layer, right layer
//   map.cov    the polygons, arcs or labels of the coverage in the folder "map", by their numbers;
//              "map.cov.region.NAME" are its regions
//   run.poly   a record channel of the context; also ".reg", ".rte" and ".pnt"
//
// So a name has no other point: "parcels.2024.shp" cannot be read (OV_SOURCE_KIND).
//
// Text tables hold whole numbers on the grid, parted by blanks. Beside "map.cx" stands "map.bnd"
// with its extent: X minimum, X maximum, Y minimum, Y maximum.
//
// ---- The selection
//
// CodeFile says which places the result covers, as statements in postfix order. "SEL n" is true
// where layer n is, from 1; "AND", "OR" and "NOT" combine what stands before them. "IDL n m ..."
// then removes the boundaries of those layers ("A": of all) inside the selection.
//
//   {SEL 1; SEL 2; AND}        the intersection
//   {SEL 1; SEL 2; NOT; AND}   the first layer without the second
//   {SEL 1; SEL 2; OR; IDL A}  the union, without inner boundaries
//
// A text without "{" names a file of such statements; where there is none, "{SEL 1}" holds.
//
// ---- Operations for a host
//
//   OV_OP_OVERLAY       areas or lines with areas, which may overlap within a layer
//   OV_OP_SELECT        areas, lines or points with areas; the result is of the lowest LayerType
//   OV_OP_JOINED_LINES  the same for lines, all in one shape
//   OV_OP_POLYGONIZE    the faces that a shapefile of lines encloses
//   OV_OP_INTEGRATE     all layers snapped to each other, with a result for each kind among them.
//                       Where there are areas, the selection should name their layers alone:
//                       lines and points stay anyway, but a selection that names their layers
//                       makes polygons of the areas' holes and gaps too.
//   OV_OP_LINES_LINES, OV_OP_POINTS_AREAS, OV_OP_POINTS_LINES, OV_OP_POINTS_POINTS and their
//                       non-planar forms: two layers of those kinds; the first gives points too
//
// ---- Outputs
//
// A file is named OutputRoot and its suffix, and takes the place of what is there once it is whole.
// A ROOT THAT NAMES A SOURCE REPLACES IT, attributes and all; one that is left empty stands for the
// last source, but replaces none. With several kinds of result, "_a", "_l" and "_p" are added, and
// "_p" also for the tables of points that label polygons. A request without any output but
// parentage gets the shapefile of its result. What a root with a point in its last part gives, as
// "v1.2" the file "v1.2.shp", cannot be a source.
//
//   PolygonShapeOutput     .shp  ID (from 1), Area (1 where it is above 1,000,000)
//   LineShapeOutput        .shp  ID, Length (divided by 1,000,000 where it is above that). Of an
//                                area result its chains, with "_l" beside its polygons.
//   PointShapeOutput       .shp  ID; the points of a multipoint share theirs
//   MultipointShapeOutput  .shp  ID; takes the place of the former
//   CoverageOutput               a coverage, as KN_Graph_Build_Coverage makes them. The holes and
//                                gaps of areas are polygons there too, but in no region. Its arcs
//                                and nodes get rows with CoverageArcTable and CoverageNodeTable. In
//                                one that is there, new arcs replace all but the labels, and the
//                                spatial indexes of other programs go. Other layers in its file
//                                stay, and end a run that needs their name for a table. Regions are
//                                named as their layer's source, with "_" and the layer's number
//                                behind it where an earlier layer has that name.
//   PolygonParentageTable  .par  areas: polygon (its ID in a shapefile), layer, source feature;
//                                by OV_OP_INTEGRATE: layer, source feature, polygon;
//                                points: ID, point within it, layer, the area that it lies in
//   ChainParentageTable    .lpr  chain, layer, source feature (negative: runs the other way)
//   NodeParentageTable     .npr  node or point, layer, source feature
//   ChainSidesTable        .cx   chain, left polygon, right polygon, X, Y, weight, uses
//   PolygonChainsTable     .pc   polygon, ring, chain (negative: its second ring), start, end node
//   PolygonAdjacencyTable  .px   polygon, ring, chain, adjacent polygon, X, Y
//   ChainTopologyTable     .ct   chain, left polygon, right polygon, start node, end node
//
// ".par" stays empty for points of OV_OP_POINTS_AREAS and its non-planar form, whose areas stand in
// ".npr". For lines it has rows only beside a coverage: chain, layer, left area, right area.
//
// Two kinds of table do not read back. Beside a shapefile, database or channel output the outside
// is polygon 0, not 1, and the tables of polygons lack the lines that end inside a face; and ".cx"
// values of 12 characters or more run together.
//
// DatabaseOutput writes to PostgreSQL with PostGIS. ConnectionFile has lines "KEYWORD value", up to
// the first blank one: SERVER (a host or a socket folder), INSTANCE (the port), DATABASE, USERNAME,
// PASSWORD and CONFIG (a tablespace). A value holds no blank and none of = , ; '. Each FeatureType
// (set those not used to KN_OUTPUT_NONE) makes a table of "Fid" and a geometry column "Polygon",
// "Arc" or "Point", and replaces one of its name once it is whole: Dataset, OutputRoot, a word for
// the type and OutputName, joined by "_", in at most 63 bytes. Of two types with one geometry
// column the later gets all rows; the table of the other is empty, and replaces a full one too. The
// tables "Graphs" and "Graph_Classes" list them. A run that is killed leaves a table "draft_...",
// which the next run into the same table deletes. Dangles of an area result that are no longer than
// DangleDistance get no row. Messages go to standard output.

#include "glenvor/hooks.h"
#include "glenvor/operation_codes.h"
#include "glenvor/records.h"

// What the features of a layer are read as.
enum KN_LAYER_TYPE : int32_t { KN_LAYER_POINTS = 1, KN_LAYER_LINES = 2, KN_LAYER_AREAS = 3 };

// What a layer of a spatial database holds. Without a database, KN_OUTPUT_REGION as the first type
// says that only the regions of the areas are read, not the polygons in them. This counts for
// integrations, validations and completions, and for overlays and clips that are not planar.
enum KN_OUTPUT_TYPE : int32_t {
  KN_OUTPUT_POLY = 1,    // of an area result: its polygons
  KN_OUTPUT_ARC = 2,     // of an area result: the chains between its polygons
  KN_OUTPUT_NODE = 3,    // makes no layer, and prints "Not implemented"
  KN_OUTPUT_ROUTE = 4,   // those chains, or the lines of a line result
  KN_OUTPUT_LINE = 5,    // of a line result: its lines
  KN_OUTPUT_POINT = 6,   // of a point result: its points; but it stays empty for OV_OP_SELECT
  KN_OUTPUT_REGION = 7,  // as KN_OUTPUT_POLY, under another name
  KN_OUTPUT_NONE = 8,
};

// For points that are parts of lines: references name them by the first word of their records, and
// in the first mode so do their keys.
enum OvRelatePointMode : int32_t { OV_POINTS_BY_SOURCE = 1, OV_POINT_REFS_BY_SOURCE = 2 };

// Which points of one rank keep their place; see KN_Context_Set_ClusterPointTypePreference.
enum OvPointPreference : int32_t { OV_PREFER_NONE = 1, OV_PREFER_VERTICES, OV_PREFER_CROSSINGS };

// What a run does when too many segments meet in one place.
enum OvCrackRetryMode : int32_t {
  OV_RETRY_NEVER,           // it fails with OV_CRACK_OVERFLOW
  OV_RETRY_WITH_TOLERANCE,  // it goes on with the tolerance it has, however long that takes
  OV_RETRY_ON_FINER_GRID,   // on a track; elsewhere it fails
};

// Which run of a validation this is.
enum OvValidationMode : int32_t {
  OV_STEP_INTEGRATION,  // also of every run that validates nothing
  OV_STEP_LINES,
  OV_STEP_POINTS,
  OV_STEP_LINES_IN_AREAS,
};

// The layout is part of the interface, so these fields keep their places although no run reads
// them: ValidateSwitch1, GeodesicDeloopSwitch, LoadCoordModelHook, PointIdHook, RegionMergeHook,
// IdTableHook, TrackPointTables, TrackNumber, RegionMerge, EndCap and Reserved.
struct OverlayControlData {
  int32_t LayerCount;                // 1 to 32
  double Tolerance;                  // XY cluster tolerance in data units
  double DangleDistance;             // -1: none
  double ZTolerance;                 // 0: none
  char InputFile[32][KN_NAME_SIZE];  // where each layer comes from
  double Weight[32];
  int32_t Rank[32];
  int32_t LayerType[32];  // each a KN_LAYER_TYPE
  KN_ClassImage* LayerImage[32];
  char CodeFile[KN_NAME_SIZE];    // selection expression in braces, or a file that holds it
  char OutputRoot[KN_NAME_SIZE];  // what the names of all results begin with
  char Dataset[KN_NAME_SIZE];
  int32_t FeatureType[3];  // each a KN_OUTPUT_TYPE
  char OutputName[3][KN_NAME_SIZE];
  char ConnectionFile[KN_NAME_SIZE];

  // Outputs, each 0 or 1.
  int32_t PointShapeOutput, LineShapeOutput, PolygonShapeOutput, MultipointShapeOutput;
  int32_t CoverageOutput, DatabaseOutput, ChannelOutput;
  int32_t PolygonParentageTable, ChainParentageTable, NodeParentageTable;
  int32_t ChainSidesTable, PolygonChainsTable, PolygonAdjacencyTable, ChainTopologyTable;
  int32_t TextOutputSpare;
  int32_t ArcRefsOutput, CoverageArcTable, NodeRefsOutput, CoverageNodeTable;
  int32_t CoverageRegionSwitch;

  // How the run goes, each 0 or 1 unless said otherwise.
  int32_t NoGaps;
  int32_t ValidateSwitch1, ValidateSwitch2, ValidateSwitch3;
  int32_t ChunkRun, TileRun;
  int32_t LogSwitch;
  int32_t NoLineResults, NoPointResults;
  int32_t ProcessorSwitch1;  // line ends are not numbered
  int32_t ProcessorSwitch2;  // the input is planar already
  int32_t SkipDelooping, GeodesicDeloopSwitch;
  int32_t RelatePointMode;  // 0, or an OvRelatePointMode
  int32_t CrackRetryMode;   // an OvCrackRetryMode
  int32_t UFGridOverload, TileLock;
  int32_t GraphKindFlag;  // upright lines, with several heights at one place, are kept
  int32_t TileBoundaryRefs, TileLayer;
  int32_t TileFieldB;  // the run keeps the grid of the run before it
  int32_t PreOverlay;
  int32_t ClipToTileLayer;   // 0 to 2, and 0 for requests of a host
  int32_t ProcessorSwitch3;  // half the allocation limit
  int32_t ZeroTolerance;     // take the grid from the extents, not from the graph
  int32_t OperationCode;     // an OvOpCode

  KN_StepsHook StepsHook;
  void* HookContext;
  void* CounterData;
  KN_SetRuleSwitchHook SetRuleSwitchHook;
  KN_GetRuleSwitchHook GetRuleSwitchHook;
  KN_AbortHook AbortHook;
  KN_DistressHook DistressHook;
  KN_InterruptHook InterruptHook;
  KN_StepProgressHook StepProgressHook;
  KN_StepProgressStreamHook StepProgressStreamHook;
  int32_t ProcessorOption;  // selected group, -1: none
  KN_RecordIdentityHook RecordIdentityHook;
  KN_RecordRankHook RecordRankHook;
  KN_GraphPrecisionHook GraphPrecisionHook;
  KN_StoreCoordModelHook StoreCoordModelHook;
  KN_LoadCoordModelHook LoadCoordModelHook;
  KN_StoreBaselineHook StoreBaselineHook;
  KN_AddRunStatsHook AddRunStatsHook;
  KN_LoadBaselineHook LoadBaselineHook;
  KN_WorkAreaHook SaveWorkAreaHook;
  KN_WorkAreaHook LoadWorkAreaHook;
  KN_CountProcessedHook CountProcessedHook;
  KN_RuleCheckHook RuleCheckHook;
  KN_PrecisionKindHook PrecisionKindHook;
  KN_DecrementCounterHook DecrementCounterHook;
  KN_NestingLevelHook NestingLevelHook;
  KN_ListStorageHook ListStorageHook;
  KN_PointIdHook FindPointHook;
  KN_PointIdHook PointIdHook;
  KN_RegionMergeHook RegionMergeHook;
  KN_RelatePairHook RelatePairHook;
  KN_IdLookupHook IdLookupHook;
  KN_IdTableHook IdTableHook;
  KN_IdToXYHook IdToXYHook;

  // What the services work on.
  KN_ClassImage* ProgressImage;
  void* ValidationObject;
  KN_NestingMap* NestingMap;
  KN_MemoryCache* ListStorageCache;
  void* SharedPointTable;
  void* TrackPointTables;
  int32_t TrackNumber;
  KN_RegionMerge* RegionMerge;
  void* RelationSet;
  void* IdMap;

  int32_t RuleType[50];
  int32_t RuleTypeCount;
  int32_t PointPreference;    // an OvPointPreference
  int32_t ValidationMode;     // an OvValidationMode
  int32_t BufferDistanceSet;  // 1: OV_OP_DISSOLVE holds vertices on the edge of the globe in place
  int32_t RawDissolve, EndCap;
  double BufferDistance;  // the central meridian of that globe
  int32_t Reserved;
  int32_t LargestSeamGroup;
};

static_assert(offsetof(OverlayControlData, InputFile) == 32);
static_assert(offsetof(OverlayControlData, Weight) == 4160);
static_assert(offsetof(OverlayControlData, LayerImage) == 4672);
static_assert(offsetof(OverlayControlData, CodeFile) == 4928);
static_assert(offsetof(OverlayControlData, OutputRoot) == 5057);
static_assert(offsetof(OverlayControlData, FeatureType) == 5316);
static_assert(offsetof(OverlayControlData, PointShapeOutput) == 5844);
static_assert(offsetof(OverlayControlData, OperationCode) == 6024);
static_assert(offsetof(OverlayControlData, StepsHook) == 6032);
static_assert(offsetof(OverlayControlData, ProcessorOption) == 6112);
static_assert(offsetof(OverlayControlData, ProgressImage) == 6304);
static_assert(offsetof(OverlayControlData, TrackNumber) == 6352);
static_assert(offsetof(OverlayControlData, RuleType) == 6384);
static_assert(offsetof(OverlayControlData, BufferDistance) == 6608);
static_assert(offsetof(OverlayControlData, LargestSeamGroup) == 6620);
static_assert(sizeof(OverlayControlData) == 6624);

// Runs the processor once on a request that the host has built, with sources and sinks of its own.
// Layers and results that are record channels lie in the current channel cache of the context in
// HookContext. ClipToTileLayer and the two baseline hooks are overwritten. A request that cannot be
// read gives OV_REQUEST_LAYERS, a failed run its OvprocStatEnum.
KN_API KN_Status KN_OVPROC_Overlay(OverlayControlData* request);
