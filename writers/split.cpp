#include "writers/split.h"

#include "glenvor/host_data.h"
#include "runtime/out_of_memory.h"
#include "writers/delete_features.h"
#include "writers/labels.h"

namespace {

constexpr int32_t kSiteAddPolygon = 1161;

struct OutputPolygon {
  int32_t source;  // number of its source in the first image, 0 for none
  bool added;      // a new feature; else the source itself
};

// Gives the output feature the identifier of a polygon. One without sources gets a new one, which
// the request remembers.
OutputPolygon KN_Write_Resolve_Output_Fid(KN_ResultWriter& writer, KN_Class& cls, int32_t polygon) {
  KN_RefTable& refs = *writer.request->polygon_refs;
  if (const KN_RefRecord* ref = SkipList_Find_Id(refs, polygon)) {
    writer.feature.id = ref->output_id;
    return {ref->source, ref->output_id != ref->source_id};
  }
  KN_Check(KN_Fid_Get_New(writer.context, &cls, &writer.feature.id));
  KN_Insert_At_Site(kSiteAddPolygon, [&] {
    return refs.insert(
        {.element = polygon, .layer = 0, .source = 0, .output_id = writer.feature.id});
  });
  return {0, true};
}

// Adds the rows of a polygon's sources and labels of layer 1. The last source gives the second
// identifier.
void KN_Write_Load_Polygon_Split_Attributes(KN_ResultWriter& writer, int32_t polygon) {
  const KN_OverlayRequest& request = *writer.request;
  int64_t second_id = 0;
  const KN_RefRecord* ref = SkipList_Find_Id(*request.polygon_refs, polygon);
  for (; ref && ref->element == polygon; ref = KN_RefTable::after(ref)) {
    if (ref->layer != 1) continue;
    KN_ResultWriter_Load_Attributes(writer, KN_FTYPE_AREA, ref->source);
    second_id = writer.feature.second_id;
  }
  if (request.label_refs) KN_Write_Load_Label_Attributes(writer, polygon);
  writer.feature.second_id = second_id;
}

}  // namespace

void KN_Write_Polygons_Split(KN_ResultWriter& writer, KN_Class& polygons) {
  KN_Write_Start(writer, polygons);
  KN_Write_Each_Record(writer, ".poly", [&](int32_t n, const KN_ResultHeader& header) {
    KN_ResultWriter_Assemble_Feature(writer, header);
    const OutputPolygon polygon = KN_Write_Resolve_Output_Fid(writer, polygons, n);
    KN_Write_Make_Feature(writer, KN_SHAPE_POLYGON);
    KN_Write_Load_Polygon_Split_Attributes(writer, n);
    if (polygon.added) {
      KN_Write_Add_Numbered_Feature(writer, polygons);
    } else {
      KN_Write_Update_Feature(writer, polygons, KN_FTYPE_AREA, polygon.source);
    }
  });
  KN_Write_Delete_Unwritten_Features(polygons, writer.images[0]->kind(KN_FTYPE_AREA).ids);
}

void KN_Write_Polygons_Split_Lines(KN_ResultWriter& writer, KN_Class& output) {
  KN_Write_Start(writer, output);
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, ".rte");
  int32_t arc = 0;
  const KN_RefRecord* next = nullptr;
  for (const KN_RefRecord* ref = writer.request->arc_refs->first(); ref; ref = next) {
    next = KN_RefTable::after(ref);
    if (next && next->element == ref->element) continue;  // the last source of an arc counts
    const KN_ResultHeader header = KN_Write_Read_Record(writer, channel, ++arc);
    KN_ResultWriter_Assemble_Feature(writer, header, ref->side != 0);
    KN_Write_Make_Feature(writer, KN_SHAPE_POLYLINE);
    KN_ResultWriter_Load_Attributes(writer, KN_FTYPE_LINE, ref->source);
    KN_Write_Add_Feature(writer, output);
  }
}
