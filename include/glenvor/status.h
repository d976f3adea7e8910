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
  KN_STATUS_NO_CALLBACK = 1,           // the host registered no callback for what was asked
  KN_STATUS_BOOKKEEPING_MEMORY = 2,    // memory for a list or a context could not be had
  KN_STATUS_NULL_ITEM = 3,             // a null context, graph or list item
  KN_STATUS_NOT_IN_LIST = 4,           // not open here, or closed before
  KN_STATUS_CHANNEL_RECORD = 10,       // a record of a temporary channel cannot be begun or written
  KN_STATUS_CREATION_OPTION = 13,      // polygons are created by update (3) or union (4) only
  KN_STATUS_POLYGON_REFS_OPEN = 14,    // a run's references cannot be opened: of polygons
  KN_STATUS_ARC_REFS_OPEN = 15,        // of arcs
  KN_STATUS_NODE_REFS_OPEN = 16,       // of nodes, points or labels
  KN_STATUS_RESULT_RECORD = 20,        // a record of a run's result cannot be read
  KN_STATUS_IMAGE_RECORD = 26,         // a geometry record of a class image cannot be read
  KN_STATUS_NO_SOURCE = 28,            // a reference names a feature that is not in the class image
  KN_STATUS_ATTRIBUTE_TYPE = 29,       // not a type of attribute value
  KN_STATUS_ATTRIBUTE_READ = 30,       // an attribute record cannot be read
  KN_STATUS_CHANNEL_OPEN = 31,         // a record channel cannot be opened
  KN_STATUS_POLYGON_REFS_READ = 32,    // a run's references cannot be read: of polygons
  KN_STATUS_ARC_REFS_READ = 33,        // of arcs
  KN_STATUS_NODE_REFS_READ = 34,       // of nodes
  KN_STATUS_NOT_POLYGONS = 37,         // a class whose polygons are split is not of type 2
  KN_STATUS_NOT_SPLITTING_LINES = 38,  // a class of splitting lines is not of type 3
  KN_STATUS_FEATURE_KIND = 39,         // not a kind of features that can be loaded
  KN_STATUS_REPORT_OPEN = 40,          // a run's report cannot be opened
  KN_STATUS_RESULT_WRITE = 41,         // a record of a run's result cannot be marked
  KN_STATUS_NO_SUCH_FEATURE = 42,      // a feature number is not in its class image
  KN_STATUS_NULL_CONTEXT = 43,         // a call that needs a context was given none
  KN_STATUS_NOT_AREAS = 46,            // a class is not of areas
  KN_STATUS_SEARCH_MARGIN = 51,        // the graph's tolerance is below 0
  KN_STATUS_CLASS_NOT_IN_GRAPH = 52,   // the graph has no class of that dataset, graph and name
  KN_STATUS_NO_IMAGE_MEMORY = 53,      // memory for a class image could not be had
  KN_STATUS_NO_REQUEST_MEMORY = 54,    // memory for an overlay request could not be had
  KN_STATUS_NO_WRITER_MEMORY = 55,     // memory for a result writer could not be had
  KN_STATUS_NULL_CLASS = 58,           // a call that needs a class was given none
  KN_STATUS_NOT_LINES = 61,            // a class is not of lines
  KN_STATUS_LABEL_POLYGON = 62,        // a label lies in a polygon that has no source
  KN_STATUS_LABEL_REFS_READ = 64,      // a run's references of labels cannot be read
  KN_STATUS_REFS_LOADED = 65,          // a request's references are loaded already, or not at all
  KN_STATUS_SHAPE_TYPE = 71,           // a shape buffer of no known type
  KN_STATUS_SHAPE_CURVES = 72,         // the shape has true curves
  KN_STATUS_NO_CLASSES = 74,           // the graph has no classes
  KN_STATUS_NO_FEATURE_KIND = 75,      // a class's type code names no kind of feature
  KN_STATUS_OVERLAY_TYPE = 96,         // an operation does not take this option: type of overlay
  KN_STATUS_PLANARITY = 97,            // planarity
  KN_STATUS_GAPS = 98,                 // gaps
  KN_STATUS_PARTS = 99,                // parts
  KN_STATUS_POLYGONS_INDEXED = 100,    // a request's references are indexed already: of polygons
  KN_STATUS_ARCS_INDEXED = 101,        // of arcs
  KN_STATUS_RULE_TYPES = 102,          // a validation checks too many types of rules
  KN_STATUS_BAD_PRECISION = 105,       // the precision option is not one of 40, 41 and 55
  KN_STATUS_WEIGHT = 106,              // a class weight is neither 0 nor from 1 to 10
  KN_STATUS_PARENTAGE = 108,           // a parentage tuple crosses the end of its part
  KN_STATUS_LOG_FILE = 109,            // a log file cannot be opened
  KN_STATUS_NO_SUCH_RULE = 116,        // an error feature names a rule that is not checked
  KN_STATUS_RANK = 120,                // a class rank is above 63
  KN_STATUS_NULL_CLASS_IMAGE = 121,    // a service hook was given no class image
  KN_STATUS_NOT_IN_MAP = 126,          // an identifier map does not hold the feature
  KN_STATUS_NO_SPLITTING_LINES = 127,  // there are no lines to split with
  KN_STATUS_NO_ERROR_INFO = 128,       // the host cannot tell what an error feature stands for
  KN_STATUS_POINT_CLASS_RULE = 133,    // a rule for lines or areas names a class of points
  KN_STATUS_ERROR_RULE = 135,          // the rule identifier of an error feature is not above 0
  KN_STATUS_ERROR_CLASSES_REVERSED = 138,  // an error feature names its rule's classes in reverse
  KN_STATUS_ERROR_CLASSES = 139,           // an error feature's classes are not its rule's
  KN_STATUS_ERROR_PAIR = 140,    // an error within one class names the larger identifier first
  KN_STATUS_FIRST_SOURCE = 153,  // the first values of a result record belong to no vertex
  KN_STATUS_SOURCE_LAYER = 154,  // a result names a source in a layer that the run does not have
  KN_STATUS_SOURCE_LAYER_TYPE = 155,  // a result names a source in a layer of no known type
  KN_STATUS_STORED_RANK = 156,        // a rank in the graph's class list is above 63
  KN_STATUS_VERTEX_Z = 158,         // a result has values for more or fewer vertices than it has: Z
  KN_STATUS_VERTEX_M = 159,         // M
  KN_STATUS_VERTEX_IDS = 160,       // point identifiers
  KN_STATUS_IMAGE_VALUES = 161,     // a class image has values for more vertices than it has
  KN_STATUS_NO_CURRENT_TILE = 164,  // a tiled operation stands on no tile
  KN_STATUS_NODES_INDEXED = 170,    // a request's references of nodes are indexed already
  KN_STATUS_BORDER_OPEN = 190,      // a run's stretches along the tile border cannot be opened
  KN_STATUS_BORDER_READ = 191,      // nor read
  KN_STATUS_BORDER_SIDE = 192,      // a stretch lies on none of the four sides
  KN_STATUS_Z_METHOD = 201,         // not a Z adjustment method
  KN_STATUS_M_METHOD = 202,         // not an M adjustment method
  KN_STATUS_POINT_ID_METHOD = 203,  // not a point-identifier adjustment method
  KN_STATUS_NO_CROSSING = 207,      // a region merge does not hold a crossing
  KN_STATUS_NO_CHANNEL_CACHE = 214,   // a slot holds no channel cache
  KN_STATUS_ID_ABSENT = 224,          // a keyed table does not hold the identifier
  KN_STATUS_INDEX_ID_ABSENT = 238,    // the same for the tables of buffer outlines
  KN_STATUS_POOL_ALLOC = 243,         // a memory cache has no block for the geometry of a feature
  KN_STATUS_POOL_GROW = 244,          // nor room to grow one
  KN_STATUS_POOL_FREE = 245,          // a memory cache does not take a block back
  KN_STATUS_NOT_RELATED = 247,        // a run reports a feature that the relation set does not hold
  KN_STATUS_PATH_TOO_LONG = 253,      // a path in the temporary folder, or too many track logs
  KN_STATUS_NO_TEMPORARY_NAME = 254,  // no unique file name can be made in the temporary folder
  KN_STATUS_NO_TEMPORARY_FOLDER = 255,  // no usable temporary folder
  KN_STATUS_NO_CLASS_OPEN_CALLBACK = 256,
  KN_STATUS_NO_SHAPE = 257,          // the host gave a feature without a shape
  KN_STATUS_PAGED_MAP_BROKEN = 265,  // a paged identifier map lost its reverse entry
  KN_STATUS_CHANNEL_FIRST = 268,     // 268 to 283: channel results -1 to -16
  KN_STATUS_SPILL_WRITE = 275,       // of these: a temporary file cannot be written
  KN_STATUS_SPILL_READ = 279,        // of these: a temporary file cannot be read
  KN_STATUS_CHANNEL_LAST = 283,
  KN_STATUS_CHANNEL = 285,           // any other channel failure
  KN_STATUS_NOT_STARTED = 291,       // the engine is not started
  KN_STATUS_OUT_OF_MEMORY = 292,     // an allocation failed inside an operation
  KN_STATUS_PROFILE_CLOCK = 293,     // a profile clock cannot be started
  KN_STATUS_NO_TILE = 311,           // a parallel track runs no tile
  KN_STATUS_GUARD_MEMORY = 323,      // the memory guard cannot allocate its working record
  KN_STATUS_UNRANKED_SOURCE = 329,   // the source of a value is in no class image
  KN_STATUS_PARENTAGE_VERTEX = 337,  // parentage names vertices that its record does not have
  KN_STATUS_ID_TOO_LARGE = 369,      // an identifier does not fit in 32 bits
};

// Codes of the overlay processor.
enum KN_PUBLIC OvprocStatEnum : int32_t {
  OV_TEXT_OPEN = 1,                // a text table or its extent file cannot be read
  OV_SHAPEFILE_OPEN = 7,           // a shapefile cannot be opened
  OV_COVERAGE_OPEN = 14,           // a coverage cannot be opened
  OV_SOURCE_KIND = 15,             // a layer's source names no known kind
  OV_TOO_MANY_STATEMENTS = 16,     // in a selection expression
  OV_COVERAGE_FILE = 18,           // a coverage file cannot be read
  OV_POLYGON_REFS_CHANNEL = 23,    // the channel of polygon references cannot be opened
  OV_CODE_FILE = 25,               // the selection expression cannot be evaluated
  OV_TABLE_CX = 33,                // a text table cannot be written: ".cx"
  OV_TABLE_PC = 34,                // ".pc"
  OV_TABLE_PX = 35,                // ".px"
  OV_TABLE_CT = 36,                // ".ct"
  OV_TABLE_PARENTAGE = 38,         // ".par", ".lpr" or ".npr"
  OV_GRID_CELLS = 40,              // no size of grid cells fits the data
  OV_SOURCE_EMPTY = 49,            // a layer's source is empty
  OV_SOURCE_COVERAGE_KIND = 50,    // a coverage source names no known kind of feature
  OV_SOURCE_FOR_POINTS = 51,       // a point layer cannot be read from this kind of source
  OV_SOURCE_FOR_LAYER = 52,        // nor a line or area layer
  OV_LINE_REFS_CHANNEL = 53,       // the channel of line references cannot be opened
  OV_NO_STATEMENT = 55,            // a word of a selection expression is no statement
  OV_NODE_REFS_CHANNEL = 56,       // the channel of node references cannot be opened
  OV_NO_SUCH_LAYER = 57,           // a layer number is none of the run's
  OV_REGION_SOURCES_CHANNEL = 61,  // the references that regions are built from cannot be opened
  OV_REQUEST_LAYERS = 66,          // the request's layers or counts are out of range
  OV_REQUEST_LAYER_TYPES = 67,     // operation 1 needs one line and one point layer
  OV_REQUEST_NEEDS_COVERAGE = 68,  // operation 1 reads and writes coverages
  OV_REQUEST_SELECTION = 69,       // operation 1 takes no selection expression
  OV_POLYGON_EMPTY = 84,           // a polygon has no ring
  OV_REGION_SOURCES = 85,          // nor read
  OV_EXTENT_X_EMPTY = 88,          // the extent has no width
  OV_EXTENT_Y_EMPTY = 89,          // the extent has no height
  OV_TOO_MANY_VERTICES = 90,
  OV_LINE_VERTEX = 91,       // no memory for a vertex of a line
  OV_DATABASE = 98,          // the spatial database cannot be reached
  OV_FACE_SIDES = 109,       // a face is selected at some of its segments and not at others
  OV_SOURCE_TEXT = 110,      // a text segment list in a run that takes none
  OV_CHANNEL_RECORD = 114,   // a layer's channel or record cannot be read
  OV_RECORD_SHORT = 115,     // a feature record has too few vertices
  OV_NO_SUCH_RECORD = 117,   // a channel does not hold the record asked for
  OV_RESULT_LISTS = 119,     // no memory for the lists in which a result is collected
  OV_POLYGON_CHANNEL = 126,  // the channel of polygons cannot be opened
  OV_REGION_CHANNEL = 130,   // the channel of regions cannot be opened
  OV_RESULT_CHANNEL = 131,   // the result channel of an earlier run cannot be read
  OV_REGION_RECORD = 132,    // a region cannot be written
  OV_LINE_CHANNEL = 135,     // the channel of lines cannot be opened
  OV_POINT_CHANNEL = 136,    // the channel of points cannot be opened
  OV_EXTENT_Z_EMPTY = 138,
  OV_EXTENT_M_EMPTY = 141,
  OV_REPORT_CHANNEL = 144,       // the channel of the run's report cannot be opened
  OV_STORE_EQUAL_SEGMENT = 146,  // two segments cannot be told apart in the sweep
  OV_STORE_VERTEX_USE = 148,     // a vertex is used less often than it is released
  OV_STORE_CLASS_USE = 149,      // a class record is used less often than it is released
  OV_TOO_MANY_HALF_SEGMENTS = 150,
  OV_TOO_MANY_SEGMENTS = 151,  // too many segments, or a feature number above 67,108,863
  OV_TOO_MANY_FACES = 152,
  OV_TOO_MANY_CHAINS = 153,
  OV_TOO_MANY_RINGS = 154,
  OV_STORE_CONTRADICTION = 167,  // two segments cross in a store that should be planar
  OV_STORE_EMPTY = 168,          // a walk found no segment store, or the structure is broken
  OV_RELATION_CHANNEL = 171,     // the channel of related pairs cannot be opened
  OV_POINT_REFS_CHANNEL = 172,   // the channel for points taken with areas cannot be opened
  OV_GROUP_EMPTY = 173,          // not a failure: the selected group held nothing
  OV_NO_SUCH_FEATURE = 179,      // a feature number is not in its class image
  OV_NO_SUCH_KIND = 180,         // not a feature kind
  OV_LINE_SOURCE = 193,          // a line has no source feature to refer to
  OV_RULE_NOT_CHECKED = 194,     // the run cannot check one of its topology rules
  OV_PART_COUNT = 195,           // part classes that begin at one vertex end at different ones
  OV_RESULT_REFERENCES = 196,    // no memory for the sources of a result
  OV_TOLERANCE_TOO_LARGE = 198,  // the tolerance exceeds a fifth of the extent
  OV_NO_SUCH_RULE = 201,         // not a type of topology rule
  OV_VALIDATION_LAYER = 205,     // validation takes closed lines from the first ten layers only
  OV_ALLOCATION_LIMIT = 206,     // the run's allocation limit is reached
  OV_ATTRIBUTE_ITEM = 222,       // the first attributes of a record belong to no vertex
  OV_RESULT_VALUE_LIST = 223,    // no memory for the list of a result's values
  OV_RESULT_VALUES = 224,        // no memory for the values of a vertex
  OV_DISSOLVE_POINT = 228,       // a selection expression for points dissolves boundaries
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
  OV_LINE_REFERENCE_LIST = 250,  // no memory for the list of a line's sources
  OV_OUTPUT_SPLIT = 254,         // a polygon is too large for one record
  OV_SEAM_CHANNEL = 255,         // the channel of stretches along the tile frame cannot be opened
  OV_LENT_FREE = 266,            // a lent block cannot be given back
  OV_LENT_ALLOC = 267,           // a memory cache has no block to lend
  OV_LENT_GROW = 268,            // nor room to resize one
  OV_VALIDATION_MODE = 274,      // no mode of validation
  OV_CRACK_OVERFLOW = 285,       // too many segments meet in one place
  OV_ALLOCATION_LIMIT_LISTS = 287,  // the allocation limit is reached while lists grow
  OV_OUT_OF_MEMORY = 288,
  OV_NO_SUCH_PIECE = 289,         // a tile has stored no piece of that number
  OV_CLOCK = 292,                 // a profile clock cannot be started
  OV_NO_WORK_AREA = 294,          // memory for the run's work area could not be had
  OV_NO_PARAMS = 295,             // memory for the run's parameters could not be had
  OV_CLUSTER_LINK = 296,          // clustered vertices are linked in a ring
  OV_NO_SUCH_TABLE_ACTION = 334,  // not an action on the table of pieces
};
