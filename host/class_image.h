#pragma once

// A class image holds one input class of an operation in the form that the overlay processor reads:
// tables of geometry and attribute records in a channel cache, and the maps that lead from a record
// back to the host's feature.
//
// An operation makes an image, opens the tables of the kinds that it loads, adds every feature
// (add_feature.h) and finishes the tables. The image then serves the processor run and the result
// writers. Its channels live as long as the channel cache in which they were opened. One thread at
// a time uses an image.

#include <memory>
#include <string>
#include <vector>

#include "host/attribute_record.h"
#include "host/id_map.h"
#include "host/shape_buffer.h"
#include "runtime/keyed_tables.h"

struct KN_ErrorImage;
struct KN_RefTable;
struct KN_TileOutputStore;
struct KN_TileStatus;

constexpr int32_t kImageKinds = 6;

// A channel of numbered records in the cache in which it was opened.
struct KN_ImageTable {
  KN_ChannelCache* cache = nullptr;  // null while closed
  int32_t channel = 0;
  std::string name;
  int32_t records = 0;  // the number of the last record written
};

// Making a record current and writing into it. Throw KN_STATUS_CHANNEL_RECORD, also for a closed
// table.
void KN_ImageTable_Begin(const KN_ImageTable& table, int64_t record, int32_t words);
void KN_ImageTable_Write(const KN_ImageTable& table, int32_t offset, int32_t words,
                         const void* source);

// What an image holds of one kind of features.
struct KN_ImageKind {
  bool open = false;
  KN_ImageTable geometry;    // record 1 is the header, the features follow
  KN_ImageTable attributes;  // record n: the first attribute row of feature n
  KN_IdMap ids;
};

// Consecutive records of the attribute-row table.
struct KN_AttributeRows {
  int64_t first = 0;
  int64_t count = 0;
};

// Where shapes are rebuilt on their way into records.
struct KN_ConvertScratch {
  std::vector<int32_t> xy, rows, tuples, kept;
};

struct KN_ClassImage {
  KN_Context* context;
  KN_Graph* graph = nullptr;  // null until a table is opened; not owned

  KN_ImageKind kinds[kImageKinds];  // by kind(), from areas to point errors

  // All rows of the features whose rows are stored one by one, and, when the image maps them, the
  // first row (a) and the number of rows (b) of each feature.
  KN_ImageTable rows;
  bool maps_rows = false;
  SkipListHandle rows_of;

  // The Z of areas that lie in one height, or the two values that a buffer keeps for a line.
  KN_IdPointMap values;

  // Set before loading.
  bool keeps_boxes = false;      // every record carries its shape's box
  bool widens_extent = false;    // shapes widen the extent below
  bool headers_extent = false;   // they do, and the headers state it instead of the graph's
  bool plain_xy = false;         // Z, M and point identifiers are dropped
  bool counts_segments = false;  // features add their segments to the number below

  KN_Mbr extent = KN_EMPTY_MBR;  // of the shapes added
  KN_Range z, m;                 // of their values; missing ones do not count
  int64_t segments = 0;

  // Of a tiled operation, which owns them; null otherwise.
  KN_TileStatus* tile_status = nullptr;
  KN_TileOutputStore* seam_stores[2] = {};
  bool pre_integrated = false;  // the points that tiles repeat have been taken out

  std::unique_ptr<KN_ErrorImage> errors;  // of a validation; null otherwise

  // Kept between features so that adding one allocates nothing.
  KN_AttrRecord attribute_record;
  KN_ConvertScratch scratch;

  explicit KN_ClassImage(KN_Context& context);
  ~KN_ClassImage();
  KN_ClassImage(const KN_ClassImage&) = delete;
  KN_ClassImage& operator=(const KN_ClassImage&) = delete;

  // The kind must be one of KN_FTYPE.
  KN_ImageKind& kind(int32_t kind) { return kinds[kind - KN_FTYPE_AREA]; }
  const KN_ImageKind& kind(int32_t kind) const { return kinds[kind - KN_FTYPE_AREA]; }
};

// Opens the tables of a kind in the context's current channel cache, named "cache%d.%s" by the
// cache's counter, and writes the geometry table's header. An open kind stays as it is. Throws
// KN_STATUS_FEATURE_KIND for no such kind, KN_STATUS_CHANNEL_OPEN when a channel cannot be opened,
// KN_STATUS_CHANNEL_RECORD when the header cannot be written.
void KN_ClassImage_Open_Tables(KN_ClassImage& image, KN_Graph& graph, int32_t kind);

// Opens a new, empty table for attribute rows; with `maps_rows` the image remembers which rows a
// feature has.
void KN_ClassImage_Open_Attribute_Channel(KN_ClassImage& image, bool maps_rows);

// Both in a cache that need not be the current one, for areas, lines and points.
void KN_ClassImage_Open_Tables(KN_ClassImage& image, KN_Graph& graph, int32_t kind,
                               KN_ChannelCache& cache);
void KN_ClassImage_Open_Attribute_Channel(KN_ClassImage& image, bool maps_rows,
                                          KN_ChannelCache& cache);

// Writes extent and ranges into the headers of all open tables; may be repeated.
void KN_ClassImage_Finish_Tables(KN_ClassImage& image);

// Stores the feature's first attribute row as record `number` of the kind's attribute table; a
// feature without rows gets an empty record.
void KN_ClassImage_Write_Packed_Attributes(KN_ClassImage& image, const KN_Feature& feature,
                                           int32_t kind, int32_t number);

// Appends every attribute row of the feature to the attribute-row table; {0, 0} without rows.
KN_AttributeRows KN_ClassImage_Write_Attribute_Rows(KN_ClassImage& image,
                                                    const KN_Feature& feature);

// The same for a polygon whose rows come from the label points that lie in it: each row's record
// states, in place of the second identifier, the identifier of its label, or 0 without one.
// `labels` has the polygon's labels in the order of its rows, by their numbers in `points`, and may
// be null. Throws KN_STATUS_NO_SUCH_FEATURE for a label that `points` does not know.
KN_AttributeRows KN_ClassImage_Write_Tagged_Attribute_Rows(KN_ClassImage& image,
                                                           const KN_Feature& feature,
                                                           int32_t polygon, const KN_IdMap& points,
                                                           KN_RefTable* labels);

// As KN_ClassImage_Write_Attribute_Rows, and remembers the rows under the feature's number unless
// the number has rows already.
void KN_ClassImage_Add_Attribute_Rows(KN_ClassImage& image, const KN_Feature& feature,
                                      int32_t number);

// A tile of the grid with 2^(level - 1) columns and rows, counted from 1, widened on its inner
// sides by a quarter of its width or `factor` times the graph's tolerance, whichever is less.
KN_Mbr KN_ClassImage_Expand_Tile_Mbr(const KN_ClassImage& image, const KN_Mbr& tile, int32_t level,
                                     int32_t column, int32_t row, double factor);
