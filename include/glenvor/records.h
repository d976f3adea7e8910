#pragma once

// The records that host and engine exchange. Their layout is part of the interface.

#include <cfloat>
#include <cstddef>
#include <cstdint>

#include "glenvor/status.h"

// Engine records that a host only passes on.
struct KN_Context;
struct KN_ClassImage;
struct KN_MemoryCache;
struct knfeaturecache;
struct KN_TileFeatureCache;

// The type of a class. Each kind of features has two, which only integration, the splits and
// coverages tell apart; a host in doubt takes the first.
enum KN_CLASS_TYPE : int32_t {
  KN_CLASS_AREAS = 1,
  KN_CLASS_POLYGONS = 2,  // areas that are meant to divide the land, without overlaps
  KN_CLASS_LINES = 3,
  KN_CLASS_ARCS = 4,  // lines that are cut into several features where they meet anything
  KN_CLASS_POINTS = 5,
  KN_CLASS_NODES = 6,         // points that are meant to lie where arcs end
  KN_CLASS_AREA_ERRORS = 10,  // what a validation has found
  KN_CLASS_LINE_ERRORS = 11,
  KN_CLASS_POINT_ERRORS = 12,
};

// The kind of a class's features.
enum KN_FTYPE : int32_t {
  KN_FTYPE_AREA = 7,
  KN_FTYPE_LINE = 8,
  KN_FTYPE_POINT = 9,
  KN_FTYPE_AREA_ERROR = 10,
  KN_FTYPE_LINE_ERROR = 11,
  KN_FTYPE_POINT_ERROR = 12,
};

// Options of the operations. Each function names the ones it takes; KN_OPTION_DEFAULT asks for its
// default.
enum KN_OPTION : int32_t {
  KN_OPTION_UPDATE = 3,
  KN_OPTION_UNION = 4,
  KN_OPTION_SIDE_LEFT = 11,
  KN_OPTION_SIDE_RIGHT = 12,
  KN_OPTION_DEFAULT = 15,
  KN_OPTION_RELATE_ADJOINS = 16,  // what the relations mean: glenvor/relate.h
  KN_OPTION_INTERSECTION = 17,
  KN_OPTION_RELATE_INTERIORS_MEET = 17,
  KN_OPTION_RELATE_TOUCHES_ALONG = 18,
  KN_OPTION_RELATE_TOUCHES_AT_POINTS = 19,
  KN_OPTION_RELATE_TOUCHES = 20,
  KN_OPTION_RELATE_WITHIN = 21,
  KN_OPTION_RELATE_COVERED_BY = 22,
  KN_OPTION_RELATE_OVERLAPS = 23,
  KN_OPTION_RELATE_CROSSES = 26,
  KN_OPTION_RELATE_RUNS_ALONG = 27,
  KN_OPTION_RELATE_AT_END = 28,
  KN_OPTION_RELATE_INNER_VERTEX = 29,
  KN_OPTION_RELATE_ENDS_MEET = 30,
  KN_OPTION_RELATE_MEETS_OUTLINE = 31,
  KN_OPTION_RELATE_INTERSECTS = 32,
  KN_OPTION_RELATE_DISJOINT = 33,
  KN_OPTION_LOOSE_ENDS = 25,  // a split also gives the lines that cut nothing
  KN_OPTION_PLANAR = 34,
  KN_OPTION_LINES_IDENTICAL = 37,   // for the engine's own comparison of shapes,
  KN_OPTION_LINES_CONGRUENT = 38,   // and the same in either direction
  KN_OPTION_JOIN_PARTS = 39,        // of a simplified line, where exactly two ends meet
  KN_OPTION_PRECISION_SINGLE = 40,  // 7 significant digits
  KN_OPTION_PRECISION_DOUBLE = 41,  // 15 significant digits on a grid of at most 10^9 units
  KN_OPTION_GAPS_KEEP = 42,
  KN_OPTION_GAPS_FILL = 43,
  KN_OPTION_PARTS_SINGLE = 44,
  KN_OPTION_PARTS_MULTI = 45,
  KN_OPTION_NON_PLANAR = 46,
  KN_OPTION_CLIP = 47,
  KN_OPTION_IDENTITY = 48,
  KN_OPTION_ERASE = 49,
  KN_OPTION_MERGE = 50,  // a union in which areas that overlap become one
  KN_OPTION_SYMMETRIC_DIFFERENCE = 51,
  KN_OPTION_POINT_PREFERENCE_1 = 52,  // what these prefer: glenvor/engine.h
  KN_OPTION_POINT_PREFERENCE_2 = 53,
  KN_OPTION_POINT_PREFERENCE_3 = 54,
  KN_OPTION_PRECISION_FULL = 55,  // 15 significant digits on a grid of up to 10^15 units
  KN_OPTION_MODE_UPDATE = 56,     // new features join those that are there
  KN_OPTION_MODE_REPLACE = 57,    // they take their place
  KN_OPTION_CREATE_LINES = 60,
  KN_OPTION_CREATE_OVERLAPS = 61,  // where areas overlap, an area of its own
  KN_OPTION_CREATE_AREAS = 62,
  KN_OPTION_CREATE_ONE_AREA = 63,  // of all that exactly one area covers
  KN_OPTION_SIDE_FULL = 66,
  KN_OPTION_END_FLAT = 67,
  KN_OPTION_END_ROUND = 68,
  KN_OPTION_INTEGRATE = 69,
  KN_OPTION_DO_NOT_INTEGRATE = 70,
  KN_OPTION_WITH_ATTRIBUTES = 72,
  KN_OPTION_GEOMETRY_ONLY = 73,
  KN_OPTION_RELATE_EQUALS = 74,
  KN_OPTION_INTERSECTION_QUEUED = 75,  // on tracks, its multi-part results all come at the end
};

// How a feature iterator selects: by the envelope of the shape it is given. A host may answer every
// value alike, with the features whose envelope meets the shape's.
enum KN_RETRIEVAL_TYPE : int32_t {
  KN_RETRIEVAL_ENVELOPE = 3,
  KN_RETRIEVAL_TILE = 5,
  KN_RETRIEVAL_VALIDATION = 6,
};

// What has happened to a tile. When a split does not lessen the work, the children are cancelled
// and their parent is restored, never to be split again.
enum KN_TILELIST_ACTIONCODE : int32_t {
  KN_TILE_TOP_CREATED = 1,
  KN_TILE_TAKEN = 3,
  KN_TILE_CHILD_CREATED = 4,
  KN_TILE_CHILD_CANCELLED = 5,
  KN_TILE_PARENT_RESTORED = 6,
};

enum KN_GEOMETRY_STATUS : int32_t { KN_GEOMETRY_UNKNOWN = 3 };

// A rectangle. Empty while a minimum lies above its maximum.
struct KN_Mbr {
  double xmin, ymin, xmax, ymax;
};

// The extent of nothing: whatever is added to it becomes the whole.
constexpr KN_Mbr KN_EMPTY_MBR{DBL_MAX, DBL_MAX, -DBL_MAX, -DBL_MAX};

constexpr std::size_t KN_NAME_SIZE = 129;

struct KN_GraphName {
  char dataset[KN_NAME_SIZE];
  char graph[KN_NAME_SIZE];
};

// The host's description of a class. It is found in its graph by the three names.
//
// Where vertices fall together, those of the higher `xy_rank` keep their place, and equals meet
// between their places, nearer to the greater `weight`. `rank` does the same for Z values under
// KN_ADJUST_RANKED_MEAN. Values out of range give KN_STATUS_WEIGHT or KN_STATUS_RANK when the class
// is used.
struct KN_ClassName {
  char dataset[KN_NAME_SIZE];
  char graph[KN_NAME_SIZE];
  int32_t type;  // a KN_CLASS_TYPE
  char name[136];
  double weight;       // 0 counts as 1, else 1 to 10
  uint32_t xy_rank;    // 0 counts as 1, at most 63
  uint32_t rank;       // likewise; a 0 in the graph's list takes the rank of the open class
  int32_t shape_type;  // of points: 1 single, 8 multipoints; set in the graph's list as they load
  int32_t host_word;   // carried along
};

// The parameters of a graph. The host fills them when the graph is opened; what the comments do not
// name is the host's own and is carried along.
struct KN_GraphParams {
  char host_bytes_1[168];
  int32_t host_word;
  char host_bytes_2[92];
  // Covers all data of the graph. It must lie on the grid below: most operations end with
  // OV_X_OUT_OF_RANGE or OV_Y_OUT_OF_RANGE where it does not.
  KN_Mbr extent;
  double xy_tolerance;  // above 0, and raised to the smallest that the extent allows
  double z_tolerance;   // of heights, in validations and tiled or chunked integrations; 0: none
  double further_tolerance;
  int32_t further[2];
  char text[136];

  // The grids on which results lie: a value is its origin and a whole number divided by its scale.
  // The scales of Z and M may be 0 where the data have none. See also glenvor/tolerance.h.
  double m_origin, m_scale;
  double x_origin, y_origin, z_origin;
  double xy_scale, z_scale;
};

// The settings of a context for work on single shapes: KN_GraphParams from its extent on.
struct KN_ContextParams {
  KN_Mbr extent;
  double xy_tolerance;
  double z_tolerance;
  double further_tolerance;
  int32_t further[2];
  char text[136];
  double m_origin, m_scale;
  double x_origin, y_origin, z_origin;
  double xy_scale, z_scale;
};

// What a context has done. The steps are those of the current operation, and 0 once all are done.
// The counts add up over the operations of the context, but tiled and chunked ones start
// `features_loaded` and the last two anew, except on tracks. Features count as loaded only while
// logging is on; the outlines of tiles count as added only while it is off.
struct KN_ProcessStats {
  int32_t steps_total, steps_done;
  int32_t features_loaded, features_updated, features_added, features_deleted;
  int32_t further;           // segments that the processor has made, in steps of 1,000
  int32_t segment_estimate;  // of the input that was loaded for a tile
};

// An open graph, made by KN_Graph_Open and freed by KN_Graph_Close.
struct KN_Graph {
  KN_Context* context;
  KN_GraphName name;
  KN_GraphParams params;
  KN_ClassName** classes;  // null-terminated
  void* handle;            // the host's
};

// An open class, made by KN_Class_Open and freed by KN_Class_Close.
struct KN_Class {
  KN_Graph* graph;
  KN_ClassName name;
  void* handle;  // the host's
};

// An open class as the features of a run describe it.
struct KN_ClassRunInfo {
  KN_Class* cls;
  int32_t number;  // in its graph's class list, from 1
  KN_FTYPE kind;
  double weight;
  int32_t xy_rank;
};

// Which member of KN_AttributeValue holds. An operation that meets another type fails with
// KN_STATUS_ATTRIBUTE_TYPE.
enum KN_ATTRIBUTE_TYPE : uint32_t {
  KN_ATTRIBUTE_INT16 = 1,
  KN_ATTRIBUTE_INT32 = 2,
  KN_ATTRIBUTE_FLOAT = 3,
  KN_ATTRIBUTE_DOUBLE = 4,
  KN_ATTRIBUTE_TEXT = 5,
  KN_ATTRIBUTE_BLOB = 6,
  KN_ATTRIBUTE_TIME = 7,
  KN_ATTRIBUTE_INT64 = 11,
};

struct KN_Blob {
  int32_t length;
  void* bytes;
};

// The first nine fields of the standard library's broken-down time, with their meanings.
struct KN_Time {
  int32_t second, minute, hour, day, month, year, weekday, yearday, daylight_saving;
};

union KN_AttributeValue {
  int16_t int16;
  int32_t int32;
  float float32;
  double float64;
  char* text;
  KN_Blob* blob;
  KN_Time* time;
  int64_t int64;
};

// A row leaves out what has no value: a null text would come back empty, a null blob without bytes,
// and a null time as zeros.
struct KN_Attribute {
  char* name;
  uint32_t type;  // a KN_ATTRIBUTE_TYPE
  int64_t width;  // carried along; a coverage makes its item for a text that wide
  KN_AttributeValue value;
};

// Of a feature that the host lends only the first row counts, except in the subdivisions and in
// tiled integrations. A result, and a feature that is updated, has one for each source that it
// inherits from.
struct KN_AttributeRow {
  int16_t count;
  KN_Attribute** attributes;  // null-terminated all the same
};

// A feature on its way between host and engine. The record frees nothing: shape, rows and parentage
// belong to whoever made the feature.
//
// Parentage tells where the segments of a shape come from. It is a count, then three words for each
// run of segments, in the shape's order: its first vertex (from 1, over all parts), its number of
// segments, and its source.
struct KN_PUBLIC KN_Feature {
  int64_t id = 0;
  int64_t related_id = 0;            // of a label that the engine writes: the area that it lies in
  int64_t second_id = 0;             // what Class_Delete_Feature is given; when in doubt, `id`
  int32_t part = 0;                  // the subtype, for the rules of a validation
  int32_t* shape = nullptr;          // a shape buffer: glenvor/shapes.h
  KN_AttributeRow** rows = nullptr;  // null-terminated, may be null
  int32_t* parentage = nullptr;      // may be null

  virtual ~KN_Feature() = default;
};

// A batch of relations. Classes count from 1 in the graph's class list.
struct KN_RelationTuple {
  int32_t class_a, id_a, class_b, id_b;
};

struct KN_RelationTupleBuffer {
  KN_Graph* graph;
  int32_t count;
  KN_RelationTuple tuples[100];
};

static_assert(sizeof(KN_Status) == 8);
static_assert(sizeof(KN_Mbr) == 32);
static_assert(sizeof(KN_GraphName) == 258);
static_assert(offsetof(KN_ClassName, type) == 260 && offsetof(KN_ClassName, name) == 264);
static_assert(offsetof(KN_ClassName, weight) == 400 && sizeof(KN_ClassName) == 424);
static_assert(offsetof(KN_GraphParams, host_word) == 168);
static_assert(offsetof(KN_GraphParams, extent) == 264);
static_assert(offsetof(KN_GraphParams, text) == 328);
static_assert(offsetof(KN_GraphParams, m_origin) == 464 && sizeof(KN_GraphParams) == 520);
static_assert(sizeof(KN_ContextParams) == 256 && sizeof(KN_ProcessStats) == 32);
static_assert(offsetof(KN_Graph, params) == 272 && offsetof(KN_Graph, classes) == 792);
static_assert(sizeof(KN_Graph) == 808);
static_assert(offsetof(KN_Class, handle) == 432 && sizeof(KN_Class) == 440);
static_assert(sizeof(KN_Attribute) == 32 && offsetof(KN_Attribute, value) == 24);
static_assert(sizeof(KN_AttributeRow) == 16 && sizeof(KN_Time) == 36 && sizeof(KN_Blob) == 16);
static_assert(sizeof(KN_Feature) == 64);
static_assert(sizeof(KN_RelationTupleBuffer) == 1616);
