/*
 * Moves one feature at a time from the records of a result to the host. A record's geometry
 * gathers in the writer's assembly, a shape is made of it in `writer.feature`, and that is added
 * or updated and then released. The Z and M flags asked at the start stay in the context and
 * decide the form of later shapes, so the start must come before the first feature. Sources are
 * looked up by record in the identifier map, or by region number in a list read from a file.
 */
#include "writers/result_features.h"

#include <cmath>
#include <string>

#include "glenvor/host_data.h"
#include "host/run_status.h"
#include "request/shape_changed.h"
#include "runtime/channels.h"
#include "runtime/thread_role.h"

void KN_Write_Start(KN_ResultWriter& writer, KN_Class& output) {
  KN_ResultWriter_Reset_Feature(writer);
  KN_Write_Ask_Values(*writer.context, output);
}

void KN_Write_Ask_Values(KN_Context& context, KN_Class& output) {
  int32_t has_z = 0, has_m = 0;
  KN_Check(KN_Class_HasZM(&output, &has_z, &has_m));
  context.output.has_z = has_z != 0;
  context.output.has_m = has_m != 0;
}

KN_ResultHeader KN_Write_Read_Record(const KN_ResultWriter& writer, int32_t channel,
                                     int32_t record) {
  KN_ResultHeader header;
  if (!KN_ResultWriter_Read_Header(writer, channel, record, header)) throw KN_STATUS_RESULT_RECORD;
  return header;
}

void KN_Write_Make_Feature(KN_ResultWriter& writer, KN_SHAPE_KIND kind) {
  const KN_ContextOutput& output = writer.context->output;
  // Unlike Z and M, which follow the output class, identifiers go into the shape whenever the
  // assembly holds some.
  const bool has_ids = writer.assembly.ids.count > 0;
  KN_ResultWriter_Make_Shape(writer, kind, output.has_z, output.has_m, has_ids);
  KN_ResultWriter_Copy_Segment_Parentage(writer);
}

void KN_Write_Add_Feature(KN_ResultWriter& writer, KN_Class& output) {
  {
    // One turn for both: a host may give the same identifier until a feature has it.
    const auto turn = KN_Host_Turn();
    KN_Check(KN_Fid_Get_New(writer.context, &output, &writer.feature.id));
    writer.feature.second_id = 0;
    KN_Tile_Note_Output(*writer.images[0]);
    KN_Check(KN_Class_Add_Feature(&output, &writer.feature));
  }
  KN_ResultWriter_Release_Feature(writer);
}

void KN_Write_Update_Feature(KN_ResultWriter& writer, KN_Class& cls, int32_t kind, int32_t source) {
  KN_ClassImage& image = *writer.images[0];
  const KN_IdEntry& entry = KN_Write_Find_Source(writer, kind, source);
  writer.feature.id = entry.id;
  KN_Tile_Note_Output(image);
  // An unchanged shape is not sent, yet its source leaves the map below like an updated one, so it
  // does not count as a feature without a result.
  if (KN_ResultWriter_Shape_Changed(writer, cls, source, image))
    KN_Check(KN_Class_Update_Feature(&cls, &writer.feature));
  KN_IdMap_Remove(image.kind(kind).ids, entry.class_number, entry.id);
  KN_ResultWriter_Release_Feature(writer);
}

double KN_Write_Part_Length(const KN_Assembly& line, int32_t part) {
  // With part starts 0 and 5 and 9 points, part 0 has vertices 0 to 4 and part 1 has 5 to 8. A
  // part of one vertex has length 0.
  const int32_t end = part + 1 < line.parts() ? line.part_starts[part + 1] : line.points();
  double length = 0;
  for (int32_t i = line.part_starts[part] + 1; i < end; ++i)
    length += std::hypot(line.xy[i].x - line.xy[i - 1].x, line.xy[i].y - line.xy[i - 1].y);
  return length;
}

const KN_IdEntry& KN_Write_Find_Source(const KN_ResultWriter& writer, int32_t kind,
                                       int32_t source) {
  const KN_IdEntry* entry = KN_IdMap_Find_Record(writer.images[0]->kind(kind).ids, source);
  if (!entry) throw KN_STATUS_NO_SUCH_FEATURE;
  return *entry;
}

void KN_Write_Mark_Record(const KN_ResultWriter& writer, int32_t number) {
  if (KN_Channel_Write(*writer.context->channels.current, 1, 1, &number) < 1)
    throw KN_STATUS_RESULT_WRITE;
}

std::vector<KN_SourceFeature> KN_Write_Load_Region_Sources(const KN_ResultWriter& writer) {
  KN_Context& context = *writer.context;
  const std::string name = writer.request->control.OutputRoot + std::string(".prf");
  const int32_t channel = KN_Channel_Open(*context.channels.current, name.c_str());
  if (channel < 0) throw KN_STATUS_POLYGON_REFS_OPEN;

  // Each record names a source and one polygon of its region.
  std::vector<KN_SourceFeature> sources;
  int32_t words = 0;
  for (int64_t n = 1; KN_Channel_Seek_Record(context, channel, n, words) > 0; ++n) {
    KN_SourceFeature source;
    // Fills the struct with two words straight from the file, so its members must keep the size
    // and order of the record.
    if (KN_Channel_Read(context, 1, 2, &source) < 1) throw KN_STATUS_POLYGON_REFS_READ;
    // Compares with the last source only, so the records of one source must follow each other.
    // Records 1/4, 1/4 and 2/7 (layer/number) give two sources, which makes 2/7 the source of
    // region 2.
    const bool same = !sources.empty() && sources.back().layer == source.layer &&
                      sources.back().number == source.number;
    if (!same) sources.push_back(source);
  }
  return sources;
}

KN_SourceFeature KN_Write_Region_Source(const std::vector<KN_SourceFeature>& sources,
                                        int32_t region) {
  // Regions count from 1: with two sources, 1 and 2 are accepted, while 0 and 3 throw.
  if (region < 1 || region > std::ssize(sources)) throw KN_STATUS_POLYGON_REFS_READ;
  return sources[region - 1];
}

KN_VertexMethods KN_Write_Context_Methods(const KN_Context& context) {
  const auto method = [](int32_t set) { return set == KN_ADJUST_DEFAULT ? KN_ADJUST_SOURCE : set; };
  const KN_ContextSettings& settings = context.settings;
  return {method(settings.z_method), method(settings.m_method), method(settings.point_id_method)};
}
