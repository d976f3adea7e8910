/*
 * Stores features as numbered runs of geometry records and builds them again on demand. An add
 * enters the class number and identifier in an id map, which gives a number, and writes records
 * that bear this number as their label. A read by identifier goes from the id map to the first
 * record; a read in order walks the point records and takes the number from their labels. Both
 * meet in read_feature, which collects records until the label changes. Views share the cache's id
 * map but read the records through channels of their own.
 */
#include "tiling/base/feature_cache.h"

#include <algorithm>
#include <iterator>

#include "host/graph.h"
#include "host/shape_converters.h"
#include "request/feature_assembly.h"
#include "request/shape_builder.h"
#include "runtime/locks.h"
#include "runtime/out_of_memory.h"
#include "runtime/status.h"

namespace {

constexpr int32_t kFirstFeatureRecord = 2;
constexpr int32_t kMarksSite = 1102;

// Slots count from 1, so slot 1 is slots[0], and 0 or a negative number is refused before it can
// index the list.
KN_ChannelCache& channels_of(const KN_Context& context, int32_t slot) {
  if (slot < 1 || slot > std::ssize(context.channels.slots)) throw KN_STATUS_NO_SUCH_SLOT;
  if (!context.channels.slots[slot - 1]) throw KN_STATUS_NO_CHANNEL_CACHE;
  return *context.channels.slots[slot - 1];
}

// The range check needs the codes of area, line and point to follow one another. store_feature
// relies on the same when it picks one of the three `added_twice` lists.
KN_ImageKind& tables_of(KN_TileFeatureCache& cache, int32_t kind) {
  if (kind < KN_FTYPE_AREA || kind > KN_FTYPE_POINT) throw KN_STATUS_CACHED_KIND;
  return cache.image.kind(kind);
}

// ---- Adding

// Gives a feature a new shape and parentage.
void KN_TileFeatureCache_Replace_Feature(KN_TileFeatureCache& cache, const KN_FeatureClass& cls,
                                         const KN_Feature& feature, int32_t number) {
  KN_ImageKind& tables = tables_of(cache, cls.kind);
  // Has to be read before the add, which raises the record count: with 7 records the new shape
  // begins at 8. The entry is then turned to that record, because find_feature starts there and
  // would otherwise return the former shape.
  const int32_t first_record = tables.geometry.records + 1;
  KN_ClassImage_Add_Feature(cache.image, cls, feature, {.attributes = KN_KeptAttributes::none});
  tables.ids.entries[number - 1].first_record = first_record;
}

KN_CacheAdd store_feature(KN_TileFeatureCache& cache, const KN_FeatureClass& cls,
                          const KN_Feature& feature) {
  KN_ImageKind& tables = tables_of(cache, cls.kind);
  // An identifier above the highest that this function has met in the class needs no search. After
  // 5 and 9, a 12 is added at once, while a 7 is looked up. The marks start at 0, so zero and
  // negative identifiers are looked up each time.
  const bool is_highest = feature.id > cache.highest_ids[cls.number];
  if (is_highest) cache.highest_ids[cls.number] = feature.id;
  const int32_t number = is_highest ? 0 : KN_IdMap_Find_Key(tables.ids, cls.number, feature.id);
  if (!number) {
    KN_ClassImage_Add_Feature(cache.image, cls, feature, {.mode = KN_WRITE_IF_CHANGED});
    return KN_CACHE_ADDED;
  }

  std::vector<bool>& added_twice = cache.added_twice[cls.kind - KN_FTYPE_AREA];
  // The list grows only when a key comes again. The number found is at most the count of ids, so
  // place number - 1 then exists, and new places start as false.
  KN_Insert_At_Site(kMarksSite, [&] { added_twice.resize(tables.ids.count()); });
  if (added_twice[number - 1]) return KN_CACHE_IGNORED;
  KN_TileFeatureCache_Replace_Feature(cache, cls, feature, number);
  // Marked only after the replacement. If that throws, the next add of the key tries again instead
  // of being ignored.
  added_twice[number - 1] = true;
  return KN_CACHE_REPLACED;
}

// ---- Reading

bool read_header(const KN_ImageTable& table, int32_t record, KN_ResultHeader& header) {
  // Being past the last record is the normal end and answers false; a record within the count that
  // cannot be read throws.
  if (record > table.records) return false;
  if (!KN_ResultWriter_Read_Header(*table.cache, table.channel, record, header))
    throw KN_STATUS_RESULT_RECORD;
  return true;
}

// Makes the reader's feature of the records that bear a feature's number, from `record` on, and
// moves that behind them. Null when there are none.
KN_Feature* read_feature(KN_ResultWriter& reader, const KN_IdMap& ids, int32_t kind,
                         KN_SHAPE_KIND shape_kind, int32_t number, int32_t& record) {
  KN_ResultWriter_Release_Feature(reader);
  const KN_ImageKind& tables = reader.images[0]->kind(kind);
  // One part with Z, M or identifiers is enough for the whole shape to have them, so the flags are
  // gathered over all parts before the shape is made.
  bool has_z = false, has_m = false, has_ids = false;
  // The records of a feature must lie directly behind one another, since the first other label
  // ends it. For number 4 in records 6 to 8, `record` ends at 9.
  for (KN_ResultHeader header;
       read_header(tables.geometry, record, header) && header.label == number; ++record) {
    KN_ResultWriter_Assemble_Cached_Feature(reader, *tables.geometry.cache, header);
    has_z |= header.has_z();
    has_m |= header.has_m();
    has_ids |= header.has_ids();
  }
  if (!reader.assembly.parts()) return nullptr;

  const KN_IdEntry* entry = KN_IdMap_Find_Record(ids, number);
  if (!entry) throw KN_STATUS_NO_SUCH_FEATURE;
  KN_ResultWriter_Make_Shape(reader, shape_kind, has_z, has_m, has_ids);
  KN_ResultWriter_Copy_Segment_Parentage(reader);
  KN_ResultWriter_Load_Attribute_Rows(reader, kind, number, KN_Kept_In_Mode(entry->mode));
  reader.feature.id = entry->id;
  reader.feature.second_id = entry->second_id;
  reader.feature.part = entry->part;
  return &reader.feature;
}

KN_Feature* find_feature(KN_ResultWriter& reader, const KN_IdMap& ids, const KN_FeatureClass& cls,
                         int64_t id) {
  const int32_t number = KN_IdMap_Find_Key(ids, cls.number, id);
  if (!number) return nullptr;
  // A copy, because read_feature moves it on, while the entry must keep the start for the next
  // read.
  int32_t record = KN_IdMap_Find_Record(ids, number)->first_record;
  return read_feature(reader, ids, cls.kind, KN_Shape_Kind_Of(cls.kind), number, record);
}

// All tables of a cache lie in one channel cache.
KN_ChannelCache view_channels(KN_TileFeatureCache& cache) {
  const KN_LockGuard input(KN_InputLock);
  return KN_ChannelCache_View(*cache.image.rows.cache);
}

}  // namespace

// Coordinates are compared exactly. Three alike features bring `current` to 3; a different one
// then moves that 3 to `longest` and starts again at 1.
void KN_AlikeRuns_Add(KN_AlikeRuns& runs, int32_t segments, const KN_Mbr& envelope) {
  if (segments == runs.segments && envelope.xmin == runs.xmin && envelope.ymin == runs.ymin)
    ++runs.current;
  else
    runs = {std::max(runs.longest, runs.current), 1, segments, envelope.xmin, envelope.ymin};
}

KN_TileFeatureCache::KN_TileFeatureCache(KN_Graph& graph, int32_t slot)
    : KN_TileFeatureCache(graph, channels_of(*graph.context, slot)) {}

KN_TileFeatureCache::KN_TileFeatureCache(KN_Graph& graph, KN_ChannelCache& channels)
    : image(*graph.context),
      reader(&image, nullptr, nullptr, nullptr, nullptr),
      next_point_record(kFirstFeatureRecord) {
  for (const KN_FTYPE kind : {KN_FTYPE_AREA, KN_FTYPE_LINE, KN_FTYPE_POINT})
    KN_ClassImage_Open_Tables(image, graph, kind, channels);
  KN_ClassImage_Open_Attribute_Channel(image, true, channels);
}

KN_CacheAdd KN_TileFeatureCache_Add_Feature(KN_TileFeatureCache& cache, const KN_FeatureClass& cls,
                                            const KN_Feature& feature) {
  // The number indexes `highest_ids`, which has one place more than the limit, so 0 to 100 fit.
  if (cls.number < 0 || cls.number > kMostCachedClasses) throw KN_STATUS_TOO_MANY_CLASSES;
  // Read before anything is stored, so that a failure here leaves neither records nor counts
  // behind.
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(feature.shape);
  const KN_CacheAdd added = store_feature(cache, cls, feature);

  const int32_t segments = KN_Shape_Segments(layout);
  ++cache.features;
  cache.segments += segments;
  KN_AlikeRuns_Add(cache.alike, segments, KN_Shape_Box(feature.shape, layout));
  return added;
}

void KN_TileFeatureCache_Add_Point_PRL(KN_TileFeatureCache& cache, const KN_FeatureClass& cls,
                                       const KN_Feature& feature) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(feature.shape);
  KN_ClassImage& image = cache.image;
  KN_ImageKind& points = image.kind(KN_FTYPE_POINT);
  // The entry comes first because records and rows are written under its number. Its first record
  // is the one that the conversion below writes next.
  const int32_t number = KN_IdMap_Add(points.ids, {.class_number = cls.number,
                                                   .id = feature.id,
                                                   .second_id = feature.second_id,
                                                   .part = feature.part,
                                                   .first_record = points.geometry.records + 1});
  KN_ClassImage_Note_Shape_Type(image, cls, feature.shape);
  KN_ClassImage_Convert_Points(image, points.geometry, feature.shape,
                               {number, cls.weight, cls.xy_rank, {}});
  KN_ClassImage_Add_Attribute_Rows(image, feature, number);
  ++cache.features;
  cache.segments += KN_Shape_Segments(layout);
}

KN_FeatureClass KN_Graph_Describe_Class(const KN_Graph& graph, int32_t class_number) {
  const KN_ClassName* entry = KN_Graph_Class_Entry(graph, class_number);
  if (!entry) throw KN_Status{KN_KIND_ENGINE, KN_STATUS_CLASS_NOT_IN_GRAPH};
  const KN_Class unopened{nullptr, *entry, nullptr};
  KN_FeatureClass described{class_number, KN_Class_Kind(entry->type), 0, 0};
  KN_Check(KN_Class_Get_Weight_And_Rank(unopened, described.weight, described.xy_rank));
  return described;
}

KN_Feature* KN_TileFeatureCache_Get_Feature(KN_TileFeatureCache& cache, const KN_FeatureClass& cls,
                                            int64_t id) {
  return find_feature(cache.reader, tables_of(cache, cls.kind).ids, cls, id);
}

void KN_TileFeatureCache_Start_Read(KN_TileFeatureCache& cache) {
  KN_ClassImage_Finish_Tables(cache.image);
  // The position belongs to the cache, not to a caller, so only one pass over the points can run
  // at a time.
  cache.next_point_record = kFirstFeatureRecord;
}

KN_Feature* KN_TileFeatureCache_Next_Point(KN_TileFeatureCache& cache, KN_OPTION parts) {
  KN_ResultHeader first;
  const KN_ImageKind& points = cache.image.kind(KN_FTYPE_POINT);
  if (!read_header(points.geometry, cache.next_point_record, first)) return nullptr;
  // The position goes in by reference and comes back behind the feature's last record, even if
  // only its first point is wanted. If records 2 and 3 have label 1, the next call starts at 4.
  return read_feature(cache.reader, points.ids, KN_FTYPE_POINT,
                      parts == KN_OPTION_PARTS_SINGLE ? KN_SHAPE_POINT : KN_SHAPE_MULTIPOINT,
                      first.label, cache.next_point_record);
}

void KN_TileFeatureCache_Release_Feature(KN_TileFeatureCache& cache) {
  KN_ResultWriter_Release_Feature(cache.reader);
}

KN_TileFeatureView::KN_TileFeatureView(KN_TileFeatureCache& cache, KN_Context& track)
    : cache_(cache),
      channels_(view_channels(cache)),
      tables_(track),
      reader_(&tables_, nullptr, nullptr, nullptr, nullptr) {
  for (const KN_FTYPE kind : {KN_FTYPE_AREA, KN_FTYPE_LINE, KN_FTYPE_POINT}) {
    for (const auto table : {&KN_ImageKind::geometry, &KN_ImageKind::attributes}) {
      KN_ImageTable& own = tables_.kind(kind).*table;
      own = cache.image.kind(kind).*table;
      // Must follow the copy, which has just brought along the cache's own channel pointer; with
      // that, the track would read through the shared channels. The record counts are copied too,
      // so the view ends where the tables ended when it was made.
      own.cache = &channels_;
    }
  }
}

const KN_Feature* KN_TileFeatureView::get(const KN_FeatureClass& cls, int64_t id) {
  return find_feature(reader_, tables_of(cache_, cls.kind).ids, cls, id);
}
