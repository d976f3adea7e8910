#include "writers/buffer.h"

#include "glenvor/host_data.h"

namespace {

struct Results {
  const char* suffix;
  KN_SHAPE_KIND shape;
  KN_SourceFeature source;  // whose values the vertices prefer
};

constexpr Results kOutlines{".rte", KN_SHAPE_POLYLINE, {1, 1}};
constexpr Results kPolygons{".poly", KN_SHAPE_POLYGON, {}};

void write(KN_ResultWriter& writer, const Results& results, const KN_BufferTarget& target,
           const KN_BufferWriting& writing, const KN_BufferSink& sink) {
  const auto hand_over = [&] {
    writer.context->output.has_z = target.has_z;
    writer.context->output.has_m = target.has_m;
    KN_Write_Make_Feature(writer, results.shape);
    KN_Feature& feature = writer.feature;
    feature.rows = writing.rows;
    feature.second_id = 0;
    if (writing.host_numbers) KN_Check(KN_Fid_Get_New(writer.context, &target.cls, &feature.id));
    sink(feature);
    KN_ResultWriter_Release_Feature(writer);
  };

  KN_ResultWriter_Reset_Feature(writer);
  KN_Write_Each_Record(writer, results.suffix, [&](int32_t, const KN_ResultHeader& header) {
    KN_ResultWriter_Assemble_Feature(writer, header, false, results.source);
    if (!writing.one_feature) hand_over();
  });
  if (!writing.one_feature) return;
  if (writer.assembly.parts() > 0) return hand_over();
  if (writing.if_empty) throw writing.if_empty;
}

}  // namespace

void KN_Write_Buffer_Outlines(KN_ResultWriter& writer, const KN_BufferTarget& target,
                              const KN_BufferWriting& writing, const KN_VertexMethods& methods,
                              const KN_BufferSink& sink) {
  const KN_WritingMethods set(writer, methods);
  write(writer, kOutlines, target, writing, sink);
}

void KN_Write_Buffer_Areas(KN_ResultWriter& writer, const KN_BufferTarget& target,
                           const KN_BufferWriting& writing, const KN_BufferSink& sink) {
  write(writer, kPolygons, target, writing, sink);
}
