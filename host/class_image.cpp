/*
 * Opens, fills and finishes the record tables of a class image. Opening a kind gives it a geometry
 * and an attribute channel and writes a provisional header as geometry record 1. Attribute rows go
 * either into the kind's table under the feature's number or to the end of the shared row table;
 * both ways pack into the image's single attribute record, so one row must be written before the
 * next is packed. Finishing writes the headers again with the extent and ranges gathered by then.
 */
#include "host/class_image.h"

#include <algorithm>

#include "host/error_features.h"
#include "runtime/channels.h"
#include "runtime/out_of_memory.h"
#include "runtime/ref_table.h"

namespace {

struct KindNames {
  const char* geometry;
  const char* attributes;
};

// In the order of KN_FTYPE from areas to point errors, since open_kind subtracts KN_FTYPE_AREA to
// find its entry.
constexpr KindNames kTableNames[kImageKinds] = {{"reg", "pat"},           {"rte", "rat"},
                                                {"pnt", "xat"},           {"regerror", "paterror"},
                                                {"rteerror", "raterror"}, {"pnterror", "xaterror"}};

constexpr int32_t kHeaderWords = 18;

// Record 1 of a geometry table.
struct TableHeader {
  // Goes into the channel byte for byte: nine doubles, 72 bytes, 18 words. A new field changes the
  // record's layout.
  KN_Mbr extent;
  double zmin, mmin, zmax, mmax;
  double z_null = -DBL_MAX;
};
static_assert(sizeof(TableHeader) == kHeaderWords * 4);

void open_table(KN_ImageTable& table, KN_ChannelCache& cache, const char* suffix) {
  table.name = "cache" + std::to_string(KN_ChannelCache_Next_Name(cache)) + "." + suffix;
  table.channel = KN_Channel_Open(cache, table.name.c_str());
  if (table.channel < 0) throw KN_STATUS_CHANNEL_OPEN;
  // Set last, because a table counts as open through its cache: if a new table's channel fails to
  // open, it stays closed.
  table.cache = &cache;
}

void write_header(const KN_ImageTable& table, const TableHeader& header) {
  KN_ImageTable_Begin(table, 1, kHeaderWords);
  KN_ImageTable_Write(table, 1, kHeaderWords, &header);
}

void open_kind(KN_ClassImage& image, KN_ChannelCache& cache, KN_Graph& graph, int32_t kind) {
  // Taken even when the kind is open already, so the graph of the latest call supplies the extent
  // and tolerance used later.
  image.graph = &graph;
  KN_ImageKind& opened = image.kind(kind);
  if (opened.open) return;
  const KindNames& names = kTableNames[kind - KN_FTYPE_AREA];
  open_table(opened.geometry, cache, names.geometry);
  open_table(opened.attributes, cache, names.attributes);

  const KN_Mbr& extent = graph.params.extent;
  // The Z and M ranges borrow the XY extent until KN_ClassImage_Finish_Tables writes the image's
  // own.
  write_header(opened.geometry, {extent, extent.xmin, extent.ymin, extent.xmax, extent.ymax});
  opened.geometry.records = 1;
  opened.open = true;
}

// Appends all rows of a feature; `tag` may change each packed row before it is written.
template <class Tag>
KN_AttributeRows append_rows(KN_ClassImage& image, const KN_Feature& feature, Tag&& tag) {
  // With 5 records in the table, a feature of three rows fills records 6 to 8 and the answer is
  // {6, 3}. The table is checked inside the loop, so a feature without rows passes even while it
  // is closed.
  KN_AttributeRows written;
  if (!feature.rows) return written;
  for (; feature.rows[written.count]; ++written.count) {
    KN_AttrRecord_Pack_Row(image.attribute_record, feature, static_cast<int32_t>(written.count));
    tag(image.attribute_record);
    if (!image.rows.cache) throw KN_STATUS_CHANNEL_RECORD;
    KN_AttrRecord_Write(image.attribute_record, *image.rows.cache, image.rows.channel,
                        ++image.rows.records);
    if (!written.count) written.first = image.rows.records;
  }
  return written;
}

}  // namespace

KN_ClassImage::KN_ClassImage(KN_Context& owner)
    : context(&owner), rows_of(&owner), values(&owner) {}

KN_ClassImage::~KN_ClassImage() = default;

void KN_ImageTable_Begin(const KN_ImageTable& table, int64_t record, int32_t words) {
  if (!table.cache || KN_Channel_Begin_Record(*table.cache, table.channel, record, words) < 1)
    throw KN_STATUS_CHANNEL_RECORD;
}

void KN_ImageTable_Write(const KN_ImageTable& table, int32_t offset, int32_t words,
                         const void* source) {
  // The cache is not checked here, so KN_ImageTable_Begin must have succeeded on the table first.
  if (KN_Channel_Write(*table.cache, offset, words, source) < 1) throw KN_STATUS_CHANNEL_RECORD;
}

void KN_ClassImage_Open_Tables(KN_ClassImage& image, KN_Graph& graph, int32_t kind) {
  if (kind < KN_FTYPE_AREA || kind > KN_FTYPE_POINT_ERROR) throw KN_STATUS_FEATURE_KIND;
  if (!image.context->channels.current) throw KN_STATUS_CHANNEL_OPEN;
  open_kind(image, *image.context->channels.current, graph, kind);
}

void KN_ClassImage_Open_Tables(KN_ClassImage& image, KN_Graph& graph, int32_t kind,
                               KN_ChannelCache& cache) {
  if (kind < KN_FTYPE_AREA || kind > KN_FTYPE_POINT) throw KN_STATUS_FEATURE_KIND;
  open_kind(image, cache, graph, kind);
}

void KN_ClassImage_Open_Attribute_Channel(KN_ClassImage& image, bool maps_rows) {
  if (!image.context->channels.current) throw KN_STATUS_CHANNEL_OPEN;
  KN_ClassImage_Open_Attribute_Channel(image, maps_rows, *image.context->channels.current);
}

void KN_ClassImage_Open_Attribute_Channel(KN_ClassImage& image, bool maps_rows,
                                          KN_ChannelCache& cache) {
  open_table(image.rows, cache, "att");
  image.rows.records = 0;
  // Once asked for, the mapping stays on, even if the table is opened again without it.
  image.maps_rows |= maps_rows;
}

void KN_ClassImage_Finish_Tables(KN_ClassImage& image) {
  for (int32_t kind = KN_FTYPE_AREA; kind <= KN_FTYPE_POINT_ERROR; ++kind) {
    const KN_ImageKind& finished = image.kind(kind);
    if (!finished.open) continue;
    // Other kinds state the graph's extent even when the image has gathered its own. The Z and M
    // ranges are the image's, the same in each header.
    const bool own_extent =
        image.headers_extent &&
        (kind == KN_FTYPE_AREA || kind == KN_FTYPE_LINE || kind == KN_FTYPE_AREA_ERROR);
    write_header(finished.geometry,
                 {own_extent ? image.extent : image.graph->params.extent, image.z.minimum,
                  image.m.minimum, image.z.maximum, image.m.maximum});
  }
}

void KN_ClassImage_Write_Packed_Attributes(KN_ClassImage& image, const KN_Feature& feature,
                                           int32_t kind, int32_t number) {
  const KN_ImageTable& table = image.kind(kind).attributes;
  if (!table.cache) throw KN_STATUS_CHANNEL_RECORD;
  KN_AttrRecord_Pack_Row(image.attribute_record, feature, 0);
  KN_AttrRecord_Write(image.attribute_record, *table.cache, table.channel, number);
}

KN_AttributeRows KN_ClassImage_Write_Attribute_Rows(KN_ClassImage& image,
                                                    const KN_Feature& feature) {
  return append_rows(image, feature, [](KN_AttrRecord&) {});
}

KN_AttributeRows KN_ClassImage_Write_Tagged_Attribute_Rows(KN_ClassImage& image,
                                                           const KN_Feature& feature,
                                                           int32_t polygon, const KN_IdMap& points,
                                                           KN_RefTable* labels) {
  // Labels and rows advance in step, which needs the table to keep a polygon's labels together. If
  // polygon 4 has labels 9 and 12 and three rows, the first two rows get the identifiers of points
  // 9 and 12, the third gets 0.
  const KN_RefRecord* label = labels ? SkipList_Find_Id(*labels, polygon) : nullptr;
  return append_rows(image, feature, [&](KN_AttrRecord& row) {
    if (!label) return KN_AttrRecord_Set_Value(row, 0);
    const KN_IdEntry* point = KN_IdMap_Find_Record(points, label->by_labeled_polygon().label);
    // Rows before the unknown label are already written by now.
    if (!point) throw KN_STATUS_NO_SUCH_FEATURE;
    KN_AttrRecord_Set_Value(row, point->id);
    label = KN_RefTable::after(label);
    if (label && label->by_labeled_polygon().polygon != polygon) label = nullptr;
  });
}

void KN_ClassImage_Add_Attribute_Rows(KN_ClassImage& image, const KN_Feature& feature,
                                      int32_t number) {
  const KN_AttributeRows written = KN_ClassImage_Write_Attribute_Rows(image, feature);
  // Rows added again under a known number are still written, but the map keeps the first entry. A
  // feature without rows is entered too, with a count of 0.
  if (image.maps_rows && !SkipList_Find_Id(image.rows_of, number))
    image.rows_of.insert({number, 0, written.first, written.count, 0});
}

KN_Mbr KN_ClassImage_Expand_Tile_Mbr(const KN_ClassImage& image, const KN_Mbr& tile, int32_t level,
                                     int32_t column, int32_t row, double factor) {
  // Level 3 gives 4 columns and rows. At level 1 the only tile is both first and last, so it is
  // not widened at all.
  const int32_t last = 1 << (level - 1);
  // A tile 100 wide with tolerance 0.001 and factor 10 grows by min(25, 0.01) = 0.01 on each inner
  // side. The width in x sets the limit for y as well.
  const double width =
      std::min((tile.xmax - tile.xmin) * 0.25, factor * image.graph->params.xy_tolerance);
  KN_Mbr wide = tile;
  if (column != 1) wide.xmin -= width;
  if (column != last) wide.xmax += width;
  if (row != 1) wide.ymin -= width;
  if (row != last) wide.ymax += width;
  return wide;
}
