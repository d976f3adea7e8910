#pragma once

// What every call of the engine answers, and the codes a host can meet.

#include <cstdint>

#define KN_PUBLIC __attribute__((visibility("default")))
#define KN_API extern "C" KN_PUBLIC

// The outcome of a call. Code 0 is success whatever the kind. Kind 2 carries a KN_STATUS, kind 3 an
// OvprocStatEnum. A status that a host callback returned comes back unchanged.
struct KN_PUBLIC KN_Status {
  int32_t kind;
  int32_t code;

  constexpr bool ok() const { return code == 0; }
  constexpr bool operator==(const KN_Status&) const = default;
};

constexpr int32_t KN_KIND_ENGINE = 2;
constexpr int32_t KN_KIND_PROCESSOR = 3;
constexpr KN_Status KN_OK{KN_KIND_ENGINE, 0};

// Engine codes.
enum KN_PUBLIC KN_STATUS : int32_t {
  KN_STATUS_NO_CALLBACK = 1,            // the host registered no callback for what was asked
  KN_STATUS_BOOKKEEPING_MEMORY = 2,     // memory for a list or a context could not be had
  KN_STATUS_NULL_ITEM = 3,              // a null context, graph or list item
  KN_STATUS_NOT_IN_LIST = 4,            // not open here, or closed before
  KN_STATUS_NULL_CONTEXT = 43,          // a call that needs a context was given none
  KN_STATUS_NO_REQUEST_MEMORY = 54,     // memory for an overlay request could not be had
  KN_STATUS_BAD_PRECISION = 105,        // the precision option is not one of 40, 41 and 55
  KN_STATUS_LOG_FILE = 109,             // a log file cannot be opened
  KN_STATUS_NULL_CLASS_IMAGE = 121,     // a service hook was given no class image
  KN_STATUS_Z_METHOD = 201,             // not a Z adjustment method
  KN_STATUS_M_METHOD = 202,             // not an M adjustment method
  KN_STATUS_POINT_ID_METHOD = 203,      // not a point-identifier adjustment method
  KN_STATUS_ID_ABSENT = 224,            // a keyed table does not hold the identifier
  KN_STATUS_INDEX_ID_ABSENT = 238,      // the same for the tables of buffer outlines
  KN_STATUS_PATH_TOO_LONG = 253,        // a path in the temporary folder, or too many track logs
  KN_STATUS_NO_TEMPORARY_NAME = 254,    // no unique file name can be made in the temporary folder
  KN_STATUS_NO_TEMPORARY_FOLDER = 255,  // no usable temporary folder
  KN_STATUS_NO_CLASS_OPEN_CALLBACK = 256,
  KN_STATUS_PAGED_MAP_BROKEN = 265,  // a paged identifier map lost its reverse entry
  KN_STATUS_CHANNEL_FIRST = 268,     // 268 to 283: channel results -1 to -16
  KN_STATUS_CHANNEL_LAST = 283,
  KN_STATUS_CHANNEL = 285,        // any other channel failure
  KN_STATUS_NOT_STARTED = 291,    // the engine is not started
  KN_STATUS_OUT_OF_MEMORY = 292,  // an allocation failed inside an operation
  KN_STATUS_PROFILE_CLOCK = 293,  // a profile clock cannot be started
  KN_STATUS_GUARD_MEMORY = 323,   // the memory guard cannot allocate its working record
  KN_STATUS_ID_TOO_LARGE = 369,   // an identifier does not fit in 32 bits
};

// Codes of the overlay processor.
enum KN_PUBLIC OvprocStatEnum : int32_t {
  OV_SHAPEFILE_OPEN = 7,           // a shapefile cannot be opened
  OV_COVERAGE_OPEN = 14,           // a coverage cannot be opened
  OV_SOURCE_KIND = 15,             // a layer's source names no known kind
  OV_COVERAGE_FILE = 18,           // a coverage file cannot be read
  OV_CODE_FILE = 25,               // the selection expression cannot be evaluated
  OV_SOURCE_EMPTY = 49,            // a layer's source is empty
  OV_SOURCE_COVERAGE_KIND = 50,    // a coverage source names no known kind of feature
  OV_REQUEST_LAYERS = 66,          // the request's layers or counts are out of range
  OV_REQUEST_LAYER_TYPES = 67,     // operation 1 needs one line and one area layer
  OV_REQUEST_NEEDS_COVERAGE = 68,  // operation 1 reads and writes coverages
  OV_REQUEST_SELECTION = 69,       // operation 1 takes no selection expression
  OV_EXTENT_X_EMPTY = 88,          // the extent has no width
  OV_EXTENT_Y_EMPTY = 89,          // the extent has no height
  OV_TOO_MANY_VERTICES = 90,
  OV_DATABASE = 98,         // the spatial database cannot be reached
  OV_CHANNEL_RECORD = 114,  // a layer's channel or record cannot be read
  OV_RECORD_SHORT = 115,    // a feature record has too few vertices
  OV_EXTENT_Z_EMPTY = 138,
  OV_EXTENT_M_EMPTY = 141,
  OV_STORE_EQUAL_SEGMENT = 146,  // two segments cannot be told apart in the sweep
  OV_STORE_VERTEX_USE = 148,     // a vertex is used less often than it is released
  OV_STORE_CLASS_USE = 149,      // a class record is used less often than it is released
  OV_TOO_MANY_HALF_SEGMENTS = 150,
  OV_TOO_MANY_SEGMENTS = 151,    // too many segments, or a feature number above 67,108,863
  OV_STORE_CONTRADICTION = 167,  // two segments cross in a store that should be planar
  OV_STORE_EMPTY = 168,          // a walk found no segment store, or the structure is broken
  OV_GROUP_EMPTY = 173,          // not a failure: the selected group held nothing
  OV_NO_SUCH_FEATURE = 179,      // a feature number is not in its class image
  OV_NO_SUCH_KIND = 180,         // not a feature kind
  OV_TOLERANCE_TOO_LARGE = 198,  // the tolerance exceeds a fifth of the extent
  OV_ALLOCATION_LIMIT = 206,     // the run's allocation limit is reached
  OV_GRAPH_NO_PARAMS = 238,      // the graph has no parameters
  OV_GRAPH_EXTENT_EMPTY = 233,   // the graph's extent is empty
  OV_GRAPH_TOLERANCE = 234,      // the graph's XY tolerance is not above 0
  OV_GRAPH_XY_SCALE = 235,       // the graph's XY scale is 0
  OV_GRAPH_Z_SCALE = 236,        // the data carry Z and the graph's Z scale is 0
  OV_GRAPH_M_SCALE = 237,        // the data carry M and the graph's M scale is 0
  OV_X_OUTSIDE_EXTENT = 239,
  OV_Y_OUTSIDE_EXTENT = 240,
  OV_X_OUT_OF_RANGE = 243,  // a coordinate does not fit on the grid
  OV_Y_OUT_OF_RANGE = 244,
  OV_Z_OUT_OF_RANGE = 245,
  OV_M_OUT_OF_RANGE = 246,
  OV_XY_SCALE_NOT_POSITIVE = 247,
  OV_Z_SCALE_NOT_POSITIVE = 248,
  OV_OUTPUT_SPLIT = 254,            // a polygon is too large for one record
  OV_CRACK_OVERFLOW = 285,          // too many segments meet in one place
  OV_ALLOCATION_LIMIT_LISTS = 287,  // the allocation limit is reached while lists grow
  OV_OUT_OF_MEMORY = 288,
  OV_CLOCK = 292,         // a profile clock cannot be started
  OV_NO_WORK_AREA = 294,  // memory for the run's work area could not be had
  OV_NO_PARAMS = 295,     // memory for the run's parameters could not be had
  OV_CLUSTER_LINK = 296,  // clustered vertices are linked in a ring
};
