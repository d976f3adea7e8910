#include "writers/area_overlay.h"

namespace {

// Adds the row of an area of either layer.
void load_source(KN_ResultWriter& writer, int32_t layer, int32_t source) {
  const KN_ClassImage& image = *writer.images[layer == 1 ? 0 : 1];
  KN_ResultWriter_Load_Attributes(writer, image, KN_FTYPE_AREA, source);
}

// Hands the polygons of a planar result, one by one and with their rows, to take().
template <class Take>
void write_polygons(KN_ResultWriter& writer, KN_Class& output, Take&& take) {
  KN_Write_Start(writer, output);
  KN_Write_Each_Record(writer, ".poly", [&](int32_t polygon, const KN_ResultHeader& header) {
    KN_ResultWriter_Assemble_Feature(writer, header);
    KN_Write_Make_Feature(writer, KN_SHAPE_POLYGON);
    KN_Write_Load_Polygon_Attributes_Areas_Areas(writer, polygon);
    take();
  });
}

// Polygons that no reference names. The references lie in the order of the polygons.
void write_polygons_without_sources(KN_ResultWriter& writer, KN_Class& output, int32_t channel) {
  const KN_RefRecord* ref = KN_RefTable::Cursor(*writer.request->polygon_refs).next();
  KN_ResultHeader header;
  for (int32_t polygon = 1;; ++polygon) {
    while (ref && ref->element < polygon) ref = KN_RefTable::after(ref);
    if (ref && ref->element == polygon) continue;
    if (!KN_ResultWriter_Read_Header(writer, channel, polygon, header)) return;
    KN_ResultWriter_Assemble_Feature(writer, header);
    KN_Write_Make_Feature(writer, KN_SHAPE_POLYGON);
    KN_Write_Add_Feature(writer, output);
  }
}

void add_region(KN_ResultWriter& writer, KN_Class& output, KN_SourceFeature source) {
  KN_Write_Make_Feature(writer, KN_SHAPE_POLYGON);
  load_source(writer, source.layer, source.number);
  KN_Write_Add_Feature(writer, output);
}

}  // namespace

void KN_Write_Areas_Overlay_Planar_SinglePart(KN_ResultWriter& writer, KN_Class& output) {
  write_polygons(writer, output, [&] { KN_Write_Add_Feature(writer, output); });
}

void KN_Write_Areas_Overlay_Planar_MultiPart(KN_ResultWriter& writer, KN_Class& output) {
  KN_Write_Start(writer, output);
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, ".poly");
  KN_RunIndex_Walk(*writer.request->polygon_runs, [&](const KN_Run& run, bool ends_group) {
    KN_ResultWriter_Assemble_Feature(writer,
                                     KN_Write_Read_Record(writer, channel, run.first->element));
    if (!ends_group) return;
    KN_Write_Make_Feature(writer, KN_SHAPE_POLYGON);
    KN_Write_Load_Run_Attributes_Areas_Areas(writer, run);
    KN_Write_Add_Feature(writer, output);
  });
  write_polygons_without_sources(writer, output, channel);
}

void KN_Write_Areas_Overlay_NonPlanar_SinglePart(KN_ResultWriter& writer, KN_Class& output) {
  const KN_WritingMethods methods(writer, KN_METHODS_FROM_SOURCE);
  KN_Write_Start(writer, output);
  const std::vector<KN_SourceFeature> sources = KN_Write_Load_Region_Sources(writer);
  KN_Write_Each_Record(writer, ".reg", [&](int32_t, const KN_ResultHeader& header) {
    const KN_SourceFeature source = KN_Write_Region_Source(sources, header.label);
    KN_ResultWriter_Assemble_Feature(writer, header, false, source);
    add_region(writer, output, source);
  });
}

void KN_Write_Areas_Overlay_NonPlanar_MultiPart(KN_ResultWriter& writer, KN_Class& output) {
  const KN_WritingMethods methods(writer, KN_METHODS_FROM_SOURCE);
  KN_Write_Start(writer, output);
  KN_Write_Each_Region(writer, false,
                       [&](KN_SourceFeature source) { add_region(writer, output, source); });
}

void KN_Write_Areas_Clip_With_MBR(KN_ResultWriter& writer, KN_Class& cls,
                                  const KN_FeatureClass& staged) {
  write_polygons(writer, cls, [&] {
    writer.feature.id = ++writer.context->output.parallel_features;
    writer.feature.second_id = 0;
    KN_ClassImage_Add_Feature(*writer.images[2], staged, writer.feature);
    KN_ResultWriter_Release_Feature(writer);
  });
}

void KN_Write_Load_Polygon_Attributes_Areas_Areas(KN_ResultWriter& writer, int32_t polygon) {
  const KN_RefRecord* ref = SkipList_Find_Id(*writer.request->polygon_refs, polygon);
  for (; ref && ref->element == polygon; ref = KN_RefTable::after(ref))
    load_source(writer, ref->layer, ref->source);
}

void KN_Write_Load_Run_Attributes_Areas_Areas(KN_ResultWriter& writer, const KN_Run& run) {
  const KN_RefRecord* ref = run.first;
  for (int32_t i = 0; i < run.length; ++i, ref = KN_RefTable::after(ref))
    load_source(writer, ref->layer, ref->source);
}
