/*
 * Keeps the state behind one output feature: it empties and releases the buffers, fills attribute
 * rows from an image's tables and copies the assembled parentage into a block. The pointers in
 * `feature` lead into the writer's attribute list and rooms, so code that alters such a buffer has
 * to renew or null the pointer. The grid model lives in the context of the first image; the writer
 * holds a copy that a reset brings up to date.
 */
#include "request/result_writer.h"

#include "host/progress.h"

namespace {

OvCoordValue graph_value(double scale, double origin) {
  OvCoordValue value;
  // A scale of zero stands for a graph without the value, so the scale doubles as the presence
  // flag.
  value.present = scale != 0;
  value.origin = origin;
  value.scale = scale;
  value.null_value = OV_NO_VALUE;
  return value;
}

void load_record(KN_ResultWriter& writer, const KN_ImageTable& table, int64_t record) {
  KN_AttrList_Load_Record(writer.attributes, *table.cache, table.channel, record);
  // Loading may grow and move the rows, so the pointer is taken anew after each record.
  writer.feature.rows = writer.attributes.rows.data();
  writer.feature.second_id = writer.attributes.value;
}

}  // namespace

void KN_Assembly::clear() {
  const auto clear_each = [](auto&... arrays) { (arrays.clear(), ...); };
  clear_each(xy, z, m, ids, parentage, part_starts);
}

int32_t* KN_Assembly_Make_Parentage(const KN_Assembly& assembly, KN_GeometryRoom& room,
                                    KN_MemoryCache* cache) {
  if (!assembly.parentage.count) return nullptr;
  // The number includes the leading count word, hence only `words - 1` words are copied behind it.
  // The result points into the room and holds only as long as the room is left alone.
  const int64_t words = KN_Parentage_Words(assembly.parentage.count);
  room.reserve(words, cache);
  *room.words() = assembly.parentage.count;
  std::memcpy(room.words() + 1, assembly.parentage.words(), (words - 1) * sizeof(int32_t));
  return room.words();
}

OvCoordConversion KN_Graph_Model(const KN_GraphParams& params) {
  OvCoordConversion model;
  model.rounding = OvRounding::false_origin;
  model.xy.x_origin = params.x_origin;
  model.xy.y_origin = params.y_origin;
  model.xy.scale = params.xy_scale;
  model.z = graph_value(params.z_scale, params.z_origin);
  model.m = graph_value(params.m_scale, params.m_origin);
  return model;
}

const OvCoordConversion& KN_ClassImage_Model(const KN_ClassImage& image) {
  OvCoordConversion& model = image.context->model;
  // A scale of -1 marks a context without a model. The graph's model is then stored in the context
  // itself, although the image is const, so later readers of the context see it too. Without a
  // graph the marker stays.
  if (model.xy.scale == -1 && image.graph) model = KN_Graph_Model(image.graph->params);
  return model;
}

KN_ResultWriter::KN_ResultWriter(KN_ClassImage* image1, KN_ClassImage* image2,
                                 KN_ClassImage* image3, KN_ClassImage* output_image,
                                 KN_OverlayRequest* request)
    : images{image1, image2, image3},
      output_image(output_image),
      request(request),
      context(image1->context) {
  // Zero in the context means that it sets no limit, and the default of the member stays.
  if (context->output.upper_segments) upper_segments = context->output.upper_segments;
  if (context->output.lower_segments) lower_segments = context->output.lower_segments;
  model = KN_ClassImage_Model(*image1);
  feature.rows = attributes.rows.data();
}

void KN_ResultWriter_Reset_Feature(KN_ResultWriter& writer) {
  writer.model = writer.context->model;
  writer.assembly.clear();
  const auto clear = [](auto&... arrays) { (arrays.clear(), ...); };
  KN_RecordScratch& record = writer.record;
  clear(record.words, record.spread, record.z, record.m, record.ids, record.sources.first_entry,
        record.sources.ranks);
}

void KN_ResultWriter_Release_Feature(KN_ResultWriter& writer) {
  KN_ResultWriter_Reset_Feature(writer);
  KN_AttrList_Clear(writer.attributes);
  writer.feature.rows = writer.attributes.rows.data();
  writer.feature.shape = writer.feature.parentage = nullptr;
  for (KN_GeometryRoom* room : {&writer.shape_room, &writer.parentage_room, &writer.compared_room})
    room->trim();
}

void KN_ResultWriter_Poll(const KN_ResultWriter& writer) {
  KN_Interrupt_Poll(*writer.context, writer.images[0]->graph);
}

void KN_ResultWriter_Copy_Segment_Parentage(KN_ResultWriter& writer) {
  writer.feature.parentage =
      KN_Assembly_Make_Parentage(writer.assembly, writer.parentage_room, writer.memory_cache);
}

void KN_ResultWriter_Load_Attributes(KN_ResultWriter& writer, const KN_ClassImage& image,
                                     int32_t kind, int32_t number) {
  load_record(writer, image.kind(kind).attributes, number);
}

void KN_ResultWriter_Load_Attributes(KN_ResultWriter& writer, int32_t kind, int32_t number) {
  KN_ResultWriter_Load_Attributes(writer, *writer.images[0], kind, number);
}

void KN_ResultWriter_Load_Attribute_Rows(KN_ResultWriter& writer, int32_t kind, int32_t number,
                                         KN_KeptAttributes kept) {
  KN_ClassImage& image = *writer.images[0];
  if (kept == KN_KeptAttributes::first_row)
    return load_record(writer, image.kind(kind).attributes, number);
  KN_AttributeRows rows;
  int32_t unused;
  // A feature without an entry is no error: it adds no rows, and the second identifier keeps its
  // old value.
  if (SkipList_Find_Id_Pair64(image.rows_of, number, rows.first, rows.count, unused))
    KN_ResultWriter_Load_Attribute_Rows(writer, rows);
}

void KN_ResultWriter_Load_Attribute_Rows(KN_ResultWriter& writer, KN_AttributeRows rows) {
  for (int64_t row = 0; row < rows.count; ++row)
    load_record(writer, writer.images[0]->rows, rows.first + row);
}

bool KN_ResultWriter_Shape_Exceeds_Pool(const KN_ResultWriter& writer, int32_t segments,
                                        int32_t parts, int32_t most_segments, bool has_z,
                                        bool has_m) {
  if (segments < most_segments || !writer.memory_cache) return false;
  const int64_t values = (has_z + has_m) * (int64_t{2} * segments + 4);
  constexpr int64_t kHeadWords = 11;  // type, box and the two counts
  // Each segment takes four words for x and y, and two more for each of Z and M, which also add
  // four fixed words. One part of 1,000,000 segments with Z alone needs 11 + 1 + 4,000,000 +
  // 2,000,004 = 6,000,016 words, or 24,000,064 bytes. The sum is made in 64 bits because four
  // times the segments can exceed 32.
  const int64_t words = kHeadWords + parts + int64_t{4} * segments + values;
  return words * 4 > KN_MemoryCache_Third(*writer.memory_cache);
}
