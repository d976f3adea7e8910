/*
 * Stores features in the tables of a class image and builds them anew when they are read. Adding
 * writes to the image and keeps totals; a finish completes the tables and makes the reader that
 * reading depends on. A read gathers consecutive geometry records with the same feature number,
 * loads the rows, sets the identifiers and makes a shape in the reader's one feature, which the
 * next read releases. Sequential reads share next_record and at_end. A lookup by identifier starts
 * at the feature's own first record and leaves next_record alone, but can set at_end.
 */
#include "request/feature_cache.h"

#include <algorithm>

#include "glenvor/host_data.h"
#include "request/feature_assembly.h"
#include "request/shape_builder.h"
#include "runtime/channels.h"
#include "runtime/status.h"

namespace {

constexpr int32_t kFirstFeatureRecord = 2;  // behind the table's header

KN_ChannelCache& slot_of(const KN_Context& context, int32_t slot) {
  if (slot < 1 || slot > std::ssize(context.channels.slots)) throw KN_STATUS_NO_SUCH_SLOT;
  KN_ChannelCache* const channels = context.channels.slots[slot - 1];
  if (!channels) throw KN_STATUS_NO_CHANNEL_CACHE;
  return *channels;
}

void ask_for_values(knfeaturecache& cache) {
  int32_t has_z = 0, has_m = 0;
  KN_Check(KN_Class_HasZM(&cache.cls, &has_z, &has_m));
  cache.has_z = has_z;
  cache.has_m = has_m;
}

KN_ImageKind& tables_of(const knfeaturecache& cache) {
  return cache.image->kind(cache.description.kind);
}

// Answers 0 for an unknown identifier, which callers that need the feature turn into
// KN_STATUS_NOT_CACHED.
int32_t number_of(const knfeaturecache& cache, int64_t id) {
  return KN_IdMap_Find_Key(tables_of(cache).ids, cache.description.number, id);
}

// ---- Reading

bool read_header(const KN_ImageTable& table, int32_t record, KN_ResultHeader& header) {
  return KN_ResultWriter_Read_Header(*table.cache, table.channel, record, header);
}

// Appends the records of a feature, which begin at `record`, and its rows. Moves `record` behind
// them and answers the head of the last.
KN_ResultHeader append_feature(knfeaturecache& cache, int32_t number, int32_t& record) {
  KN_ResultWriter& reader = *cache.reader;
  const KN_ImageKind& tables = tables_of(cache);
  KN_ResultHeader header, last{};
  // The label of a geometry record is its feature's number, so the loop ends at a different number
  // or behind the table's last record.
  for (; read_header(tables.geometry, record, header) && header.label == number; ++record) {
    if (cache.weeding && !header.has_values() && !header.parentage)
      KN_ResultWriter_Append_Weeded_Part(reader, *tables.geometry.cache, header, *cache.weeding);
    else
      KN_ResultWriter_Assemble_Cached_Feature(reader, *tables.geometry.cache, header);
    last = header;
  }
  // `record` is now one past the last record taken: after record 9 of nine it is 10, and nothing
  // is left. The flag stays set until the next finish, even if a lookup by identifier set it.
  cache.at_end |= record > tables.geometry.records;

  const KN_IdEntry* entry = KN_IdMap_Find_Record(tables.ids, number);
  if (!entry) throw KN_STATUS_NO_SUCH_FEATURE;
  KN_ResultWriter_Load_Attribute_Rows(reader, cache.description.kind, number,
                                      KN_Kept_In_Mode(entry->mode));
  reader.feature.id = entry->id;
  reader.feature.second_id = entry->second_id;
  return last;
}

KN_Feature* end_feature(knfeaturecache& cache, const KN_ResultHeader& last) {
  KN_ResultWriter& reader = *cache.reader;
  const int32_t kind = cache.description.kind;
  const KN_SHAPE_KIND shape = kind == KN_FTYPE_AREA   ? KN_SHAPE_POLYGON
                              : kind == KN_FTYPE_LINE ? KN_SHAPE_POLYLINE
                                                      : KN_SHAPE_MULTIPOINT;
  // The head of the last record decides for the whole shape which values it has.
  KN_ResultWriter_Make_Shape(reader, shape, last.has_z(), last.has_m(), last.has_ids());
  if (cache.keeps_parentage) KN_ResultWriter_Copy_Segment_Parentage(reader);
  return &reader.feature;
}

KN_Feature* read_feature(knfeaturecache& cache, int32_t number, int32_t& record) {
  // Comes first because append_feature adds to whatever the reader has already assembled.
  knfeaturecache_Release_Feature(cache);
  return end_feature(cache, append_feature(cache, number, record));
}

// The head of the next feature in sequence.
bool peek(const knfeaturecache& cache, KN_ResultHeader& header) {
  return !cache.at_end && read_header(tables_of(cache).geometry, cache.next_record, header);
}

}  // namespace

knfeaturecache::knfeaturecache(KN_Class& cls, int32_t slot)
    : knfeaturecache(cls, *cls.graph->context, slot) {}

knfeaturecache::knfeaturecache(KN_Class& cls, KN_Context& context, int32_t slot)
    : cls(cls), description(KN_Class_Describe(cls)) {
  ask_for_values(*this);
  KN_ChannelCache& channels = slot_of(context, slot);
  image = KN_Block_Make<KN_ClassImage>(context);
  if (!image) throw KN_STATUS_NO_IMAGE_MEMORY;
  image->widens_extent = true;
  KN_ClassImage_Open_Tables(*image, *cls.graph, description.kind, channels);
  KN_ClassImage_Open_Attribute_Channel(*image, true, channels);
}

// ---- Adding

void knfeaturecache_Add_Feature(knfeaturecache& cache, const KN_Feature& feature,
                                const KN_AddOptions& kept) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(feature.shape, KN_PartStarts::marked);
  KN_AddOptions options = kept;
  // Without rows there is nothing to keep, whatever the caller asked for. The write mode below
  // follows from the corrected choice.
  if (!feature.rows || !*feature.rows) options.attributes = KN_KeptAttributes::none;
  const bool packed = options.attributes == KN_KeptAttributes::first_row;
  options.mode = packed ? KN_WRITE_IF_CHANGED : KN_WRITE_UPDATE;
  KN_ClassImage_Add_Feature(*cache.image, cache.description, feature, options);

  // Counted after the add, so one that throws leaves the totals as they were.
  ++cache.features;
  cache.segments += KN_Shape_Segments(layout);
  cache.largest_id = std::max(cache.largest_id, feature.id);
  cache.has_parentage |= feature.parentage != nullptr;
  cache.has_point_ids |= layout.has_ids;
}

void knfeaturecache_Set_Feature_Values(knfeaturecache& cache, const KN_Feature& line, double a,
                                       double b) {
  const int32_t number = number_of(cache, line.id);
  if (!number) throw KN_STATUS_NOT_CACHED;
  KN_IdPointMap_Add_XY(cache.image->values, number, a, b);
}

bool knfeaturecache_Get_Feature_Values(knfeaturecache& cache, const KN_Feature& line, double& a,
                                       double& b) {
  return KN_IdPointMap_Find(cache.image->values, number_of(cache, line.id), a, b);
}

// ---- Reading

void knfeaturecache_Finish(knfeaturecache& cache, bool keeps_parentage) {
  KN_ClassImage_Finish_Tables(*cache.image);
  // Holds until the reader exists. If making it fails, sequential reads answer null instead of
  // using a reader that is not there.
  cache.at_end = true;
  cache.reader =
      KN_Block_Make<KN_ResultWriter>(cache.image.get(), nullptr, nullptr, nullptr, nullptr);
  if (!cache.reader) throw KN_STATUS_NO_WRITER_MEMORY;
  cache.reader->memory_cache = cache.image->context->memory.cache;
  cache.keeps_parentage = keeps_parentage;
  // Weeding lasts for one finish and is cleared here; a clip window goes away with the reader that
  // held it.
  cache.weeding.reset();
  cache.next_record = kFirstFeatureRecord;
  cache.at_end = false;
}

void knfeaturecache_Finish_With_Mode(knfeaturecache& cache, const KN_ClipWindow& clip) {
  // Must come first, since it replaces the reader on which the window is set.
  knfeaturecache_Finish(cache);
  cache.reader->memory_cache = nullptr;
  if (cache.description.kind == KN_FTYPE_AREA) cache.reader->clip = clip;
}

void knfeaturecache_Finish_Geodesic(knfeaturecache& cache, const OvGlobe& globe,
                                    double chord_height) {
  // Must come first, since it clears the weeding that is set below.
  knfeaturecache_Finish(cache, false);
  cache.reader->memory_cache = nullptr;
  if (cache.description.kind == KN_FTYPE_LINE) cache.weeding = OvWeeding{globe, chord_height};
}

KN_Feature* knfeaturecache_Next_Feature(knfeaturecache& cache) {
  KN_ResultHeader header;
  // The peek comes before the release in read_feature, so at the end the feature that was read
  // last stays valid.
  return peek(cache, header) ? read_feature(cache, header.label, cache.next_record) : nullptr;
}

KN_Feature* knfeaturecache_Next_Feature_For_Class(knfeaturecache& cache, bool asks_host) {
  // Tested before the kind, so a cache of points that is empty or read to its end answers null and
  // does not throw.
  if (cache.at_end || cache.features == 0) return nullptr;
  if (cache.description.kind == KN_FTYPE_POINT) throw KN_STATUS_CACHED_KIND;
  if (asks_host && cache.description.kind == KN_FTYPE_AREA) ask_for_values(cache);
  return knfeaturecache_Next_Feature(cache);
}

KN_Feature* knfeaturecache_Next_Area_Batch(knfeaturecache& cache, int32_t most_segments) {
  KN_ResultHeader header, last{};
  if (!peek(cache, header)) return nullptr;
  ask_for_values(cache);
  knfeaturecache_Release_Feature(cache);
  KN_ResultWriter& reader = *cache.reader;
  for (int64_t vertices = 0; peek(cache, header);) {
    if (header.vertices == 0) throw KN_STATUS_EMPTY_CACHED_RING;
    // Held at INT32_MAX because the test below takes 32 bits, and a sum that wrapped would look
    // small.
    vertices = std::min<int64_t>(vertices + header.vertices, INT32_MAX);
    const int32_t parts = reader.assembly.parts();
    // Tested before the area is appended, so one that does not fit stays next in sequence for the
    // following batch. While there are no parts yet the test is skipped: a single area that is too
    // large is still taken, and the caller's loop moves on.
    if (parts > 0 &&
        KN_ResultWriter_Shape_Exceeds_Pool(reader, static_cast<int32_t>(vertices), parts + 1,
                                           most_segments, cache.has_z, cache.has_m))
      break;
    last = append_feature(cache, header.label, cache.next_record);
  }
  // append_feature left the identifiers of the last area here, which would be wrong for a batch.
  reader.feature.id = reader.feature.second_id = 0;
  return end_feature(cache, last);
}

KN_Feature* knfeaturecache_Get_Feature(knfeaturecache& cache, int64_t id) {
  const int32_t number = number_of(cache, id);
  if (!number) throw KN_STATUS_NOT_CACHED;
  const KN_ImageKind& tables = tables_of(cache);
  // A local copy, so append_feature moves this one and the sequential reads go on where they were.
  int32_t record = KN_IdMap_Find_Record(tables.ids, number)->first_record;
  KN_ResultHeader header;
  // For a feature without parts, the record at this place may belong to another feature or not
  // exist, hence the check of the label.
  const bool has_parts = read_header(tables.geometry, record, header) && header.label == number;
  return has_parts ? read_feature(cache, number, record) : nullptr;
}

KN_Feature* knfeaturecache_Get_Area_Feature(knfeaturecache& cache, int64_t id) {
  if (cache.description.kind != KN_FTYPE_AREA) throw KN_STATUS_CACHE_NOT_AREAS;
  ask_for_values(cache);
  return knfeaturecache_Get_Feature(cache, id);
}

void knfeaturecache_Release_Feature(knfeaturecache& cache) {
  // There is no reader before the first finish.
  if (cache.reader) KN_ResultWriter_Release_Feature(*cache.reader);
}
