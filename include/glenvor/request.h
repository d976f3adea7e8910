#pragma once

// One run of the overlay processor, described field by field. The engine's operations fill this
// record themselves; a host fills it only for KN_OVPROC_Overlay.

#include <cstdio>

#include "glenvor/operation_codes.h"
#include "glenvor/records.h"

struct OvParamBlock;
struct OvWorkArea;
struct OvCoordConversion;
struct OvClassList;
struct OvTripleSet;
struct KN_NestingMap;
struct KN_RegionMerge;

// Services that a run calls. A host-built request may leave any of them null. Statuses are 0 for
// success; `image` is ProgressImage, `context` is HookContext.
using KN_StepsHook = int32_t (*)(void* context, int32_t steps);
using KN_SetRuleSwitchHook = int32_t (*)(void* context, int32_t value);
using KN_GetRuleSwitchHook = int32_t (*)(void* context);
using KN_AbortHook = void (*)(int32_t code);
using KN_DistressHook = int32_t (*)(int32_t code, void* image);
using KN_InterruptHook = int32_t (*)(void* image);
using KN_StepProgressHook = int32_t (*)(void* image, int32_t step, int32_t steps, int32_t processed,
                                        int32_t total);
using KN_StepProgressStreamHook = int32_t (*)(FILE* log, void* image, int32_t step, int32_t steps,
                                              int32_t processed, int32_t total);
using KN_RecordIdentityHook = int32_t (*)(void* image, int32_t record, int32_t kind, int64_t* fid,
                                          int32_t* class_number, const KN_ClassName** class_name,
                                          int32_t* class_type);
using KN_RecordRankHook = int32_t (*)(void* image, int32_t record, int32_t kind, int32_t* rank);
using KN_GraphPrecisionHook = int32_t (*)(void* image, double* xy_scale, double* false_x,
                                          double* false_y, double* z_scale, double* false_z,
                                          double* m_scale, double* false_m);
using KN_StoreCoordModelHook = int32_t (*)(void* context, const OvCoordConversion* model);
using KN_LoadCoordModelHook = void (*)(void* context, OvWorkArea* work);
using KN_StoreBaselineHook = void (*)(const double* baseline);  // three doubles
using KN_LoadBaselineHook = void (*)(double* baseline);
using KN_AddRunStatsHook = void (*)(void* statistics, const OvWorkArea* work);
using KN_WorkAreaHook = void (*)(void* context, OvWorkArea* work);
using KN_CountProcessedHook = int32_t (*)(void* image, int32_t count);
using KN_RuleCheckHook = int32_t (*)(OvWorkArea* work, int32_t rule, int32_t operation,
                                     OvClassList* a, OvClassList* out, OvClassList* b,
                                     OvTripleSet* pairs);
using KN_PrecisionKindHook = int32_t (*)(void* context);
using KN_DecrementCounterHook = int32_t (*)(void* context);
using KN_NestingLevelHook = void (*)(const OvParamBlock* params, int32_t operation, int32_t a,
                                     int32_t b, int32_t* level);
using KN_ListStorageHook = int32_t (*)(KN_MemoryCache* cache, int32_t operation, void* block,
                                       void** out, int32_t words);
using KN_PointIdHook = void (*)(const OvParamBlock* params, const OvCoordConversion* model,
                                int32_t operation, int64_t x, int64_t y, int64_t* id);
using KN_RegionMergeHook = void (*)(const OvParamBlock* params, void* edge, int64_t key);
using KN_RelatePairHook = int32_t (*)(const OvParamBlock* params, int32_t operation, int32_t layer,
                                      int32_t key);
using KN_IdLookupHook = int32_t (*)(const OvParamBlock* params, int32_t id, int32_t* first,
                                    int32_t* second);
using KN_IdTableHook = int32_t (*)(void* image, int32_t operation, uint32_t id, uint32_t* first,
                                   uint32_t* second);
using KN_IdToXYHook = int32_t (*)(const OvParamBlock* params, int32_t operation, int32_t id,
                                  double* first, double* second);

struct OverlayControlData {
  int32_t LayerCount;                // 1 to 32
  double Tolerance;                  // XY cluster tolerance in data units
  double DangleDistance;             // -1: none
  double ZTolerance;                 // 0: none
  char InputFile[32][KN_NAME_SIZE];  // where each layer comes from
  double Weight[32];
  int32_t Rank[32];
  int32_t LayerType[32];  // 1 point, 2 line, 3 area
  KN_ClassImage* LayerImage[32];
  char CodeFile[KN_NAME_SIZE];    // selection expression in braces, or a file that holds it
  char OutputRoot[KN_NAME_SIZE];  // what the names of all results begin with
  char Dataset[KN_NAME_SIZE];
  int32_t FeatureType[3];  // 1 poly, 2 arc, 3 node, 4 route, 5 line, 6 point, 7 region, 8 none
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
  int32_t RelatePointMode;
  int32_t CrackRetryMode;  // 1 retry with ten times the tolerance, 2 refine the grid
  int32_t UFGridOverload, TileLock;
  int32_t GraphKindFlag;  // upright lines, with several heights at one place, are kept
  int32_t TileBoundaryRefs, TileLayer;
  int32_t TileFieldB;  // the run keeps the grid of the run before it
  int32_t PreOverlay, ClipToTileLayer;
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
  int32_t PointPreference;  // 1, 2 or 3
  int32_t ValidationMode;   // 0 to 3
  int32_t BufferDistanceSet, RawDissolve, EndCap;
  double BufferDistance;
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
// read gives {3, 66}, a failed run {3, its status}.
KN_API KN_Status KN_OVPROC_Overlay(OverlayControlData* request);
