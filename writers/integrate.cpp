#include "writers/integrate.h"

#include "glenvor/host_data.h"
#include "writers/delete_features.h"
#include "writers/graph_class.h"

namespace {

// Types of classes.
constexpr int32_t kWholeLines = 3;
constexpr int32_t kMarkedPoints = 6;

// Goes over to the class of a feature.
KN_Class& class_of(KN_GraphClass& open, const KN_IdEntry& source) {
  if (open.open(source.class_number)) {
    int32_t has_z = 0, has_m = 0;  // the context keeps the answers
    KN_Check(KN_Class_HasZM(&*open, &has_z, &has_m));
  }
  return *open;
}

// Gives the source what was assembled as its shape.
void write_source(KN_ResultWriter& writer, KN_Class& cls, int32_t kind, KN_SHAPE_KIND shape,
                  int32_t source) {
  KN_Write_Make_Feature(writer, shape);
  KN_ResultWriter_Load_Attributes(writer, *writer.images[0], kind, source);
  KN_Write_Update_Feature(writer, cls, kind, source);
}

// Calls visit(source, record, is_last) for every result record of every source.
template <class Visit>
void each_reference(const KN_RefTable& refs, Visit&& visit) {
  const KN_RefRecord* next = nullptr;
  for (const KN_RefRecord* ref = KN_RefTable::Cursor(refs).next(); ref; ref = next) {
    next = KN_RefTable::after(ref);
    const auto [source, layer, element] = ref->by_source();
    visit(KN_SourceFeature{layer, source}, element, !next || !next->same_lead(*ref));
  }
}

}  // namespace

void KN_Write_Integrate_Areas(KN_ResultWriter& writer, KN_Graph& graph, bool marks) {
  const KN_WritingMethods methods(writer, KN_METHODS_FROM_SOURCE);
  KN_ResultWriter_Reset_Feature(writer);
  KN_GraphClass open(graph);
  KN_Write_Each_Region(writer, marks, [&](KN_SourceFeature source) {
    KN_Class& cls = class_of(open, KN_Write_Find_Source(writer, KN_FTYPE_AREA, source.number));
    write_source(writer, cls, KN_FTYPE_AREA, KN_SHAPE_POLYGON, source.number);
  });
  open.close();
  KN_Write_Delete_Unwritten_Features(graph, writer.images[0]->kind(KN_FTYPE_AREA).ids);
}

void KN_Write_Integrate_Lines(KN_ResultWriter& writer, KN_Graph& graph, bool marks) {
  const KN_WritingMethods methods(writer, KN_Write_Context_Methods(*writer.context));
  KN_ResultWriter_Reset_Feature(writer);
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, ".rte");
  KN_GraphClass open(graph);
  each_reference(*writer.request->arc_refs, [&](KN_SourceFeature source, int32_t arc, bool last) {
    KN_ResultWriter_Assemble_Feature(writer, KN_Write_Read_Record(writer, channel, arc), false,
                                     source);
    if (marks) KN_Write_Mark_Record(writer, source.number);
    if (!last) return;
    KN_Class& cls = class_of(open, KN_Write_Find_Source(writer, KN_FTYPE_LINE, source.number));
    if (cls.name.type == kWholeLines)
      write_source(writer, cls, KN_FTYPE_LINE, KN_SHAPE_POLYLINE, source.number);
    else
      KN_ResultWriter_Reset_Feature(writer);
  });
  open.close();
  KN_Write_Delete_Unwritten_Features(graph, writer.images[0]->kind(KN_FTYPE_LINE).ids, true);
}

void KN_Write_Integrate_Points(KN_ResultWriter& writer, KN_Graph& graph, bool marks) {
  KN_ResultWriter_Reset_Feature(writer);
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, ".pnt");
  KN_GraphClass open(graph);
  each_reference(
      *writer.request->node_refs, [&](KN_SourceFeature source, int32_t point, bool last) {
        KN_Class& cls = class_of(open, KN_Write_Find_Source(writer, KN_FTYPE_POINT, source.number));
        KN_ResultWriter_Assemble_Feature(writer, KN_Write_Read_Record(writer, channel, point),
                                         false, source);
        if (marks && cls.name.type == kMarkedPoints) KN_Write_Mark_Record(writer, source.number);
        if (last) write_source(writer, cls, KN_FTYPE_POINT, KN_SHAPE_MULTIPOINT, source.number);
      });
  open.close();
  KN_Write_Delete_Unwritten_Features(graph, writer.images[0]->kind(KN_FTYPE_POINT).ids);
}

void KN_Write_Integrate_Lines_Split(KN_ResultWriter& writer, KN_Graph& graph) {
  const KN_WritingMethods methods(writer, KN_METHODS_FROM_SOURCE);
  KN_ResultWriter_Reset_Feature(writer);
  KN_ClassImage& image = *writer.images[0];
  const int32_t line_layer = image.kind(KN_FTYPE_AREA).open ? 2 : 1;
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, ".rte");
  KN_GraphClass open(graph);
  const KN_RefRecord* ref = writer.request->arc_refs->first();
  for (; ref; ref = KN_RefTable::after(ref)) {
    const auto [line, class_number, arc] = ref->of_split_line();
    KN_Class& cls = class_of(open, KN_Write_Find_Source(writer, KN_FTYPE_LINE, line));
    KN_ResultWriter_Assemble_Feature(writer, KN_Write_Read_Record(writer, channel, arc),
                                     ref->side != 0, {line_layer, line});
    if (ref->output_id != -1) {
      write_source(writer, cls, KN_FTYPE_LINE, KN_SHAPE_POLYLINE, line);
      continue;
    }
    KN_Write_Make_Feature(writer, KN_SHAPE_POLYLINE);
    KN_ResultWriter_Load_Attributes(writer, image, KN_FTYPE_LINE, line);
    KN_Write_Add_Feature(writer, cls);
  }
  open.close();
  KN_Write_Delete_Unwritten_Features(graph, image.kind(KN_FTYPE_LINE).ids);
}
