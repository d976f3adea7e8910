#include "writers/dissolve.h"

void KN_Write_Areas_Dissolve_Into_Feature(KN_ResultWriter& writer, KN_Class& cls,
                                          const KN_FeatureSink& sink) {
  KN_Write_Start(writer, cls);
  KN_Write_Each_Record(writer, ".poly", [&](int32_t, const KN_ResultHeader& header) {
    KN_ResultWriter_Assemble_Feature(writer, header);
  });
  if (writer.assembly.points() == 0) return;
  KN_Write_Make_Feature(writer, KN_SHAPE_POLYGON);
  if (const auto& refs = writer.request->polygon_refs) {
    for (const KN_RefRecord* ref = refs->first(); ref; ref = KN_RefTable::after(ref))
      KN_ResultWriter_Load_Attributes(writer, KN_FTYPE_AREA, ref->source);
  }
  sink(writer);
}

void KN_Write_Areas_Dissolve_Batch(KN_ResultWriter& writer, KN_Class& cls,
                                   const KN_FeatureSink& sink) {
  KN_Write_Start(writer, cls);
  KN_Write_Each_Record(writer, ".poly", [&](int32_t, const KN_ResultHeader& header) {
    KN_ResultWriter_Assemble_Feature(writer, header);
    KN_Write_Make_Feature(writer, KN_SHAPE_POLYGON);
    sink(writer);
  });
}
