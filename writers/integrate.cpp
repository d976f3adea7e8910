/*
 * Writes the shapes of an integration back to the features they came from. Most writers gather all
 * records of a source in the writer's assembly and, at the last one, open the source's class and
 * pass the feature to the sink; the split writer makes a feature of each arc instead. Updates take
 * their sources out of the first image's identifier map, so the removal has to follow the whole
 * walk: what it finds there had no update. The coverage builder uses no sink and stages its lines
 * in another image.
 */
#include "writers/integrate.h"

#include <vector>

#include "glenvor/host_data.h"
#include "host/add_feature.h"
#include "host/graph.h"
#include "writers/delete_features.h"
#include "writers/graph_class.h"

namespace {

// Gives the sink what was assembled of a source: its new shape, or an arc to be added beside it.
void write_source(KN_ResultWriter& writer, const KN_IntegrationSink& sink, KN_Class& cls,
                  KN_FTYPE kind, int32_t source, bool replaces = true) {
  // Three things must hold besides the kind: a validation, a class of single points and exactly
  // one vertex. With two vertices the feature gets the general shape of its kind.
  const bool is_point = sink.validates && kind == KN_FTYPE_POINT &&
                        cls.name.shape_type == KN_SHAPE_POINT && writer.assembly.points() == 1;
  KN_Write_Make_Feature(writer, is_point ? KN_SHAPE_POINT : KN_Shape_Kind_Of(kind));
  KN_ResultWriter_Load_Attributes(writer, kind, source);
  // An update takes the source out of the identifier map, so of several arcs of one line only one
  // may replace it.
  if (replaces)
    sink.update(writer, cls, kind, source);
  else
    sink.add(writer, cls, source);
}

// Nothing can cut an upright arc, and to the run that cuts the others it is only a point. The first
// takes the place of a line that has no other arcs.
void write_upright_arcs(KN_ResultWriter& writer, const KN_IntegrationSink& sink, KN_Class& cls,
                        int32_t channel, KN_SourceFeature line, const std::vector<int32_t>& arcs,
                        bool are_all) {
  for (const int32_t arc : arcs) {
    const KN_ResultHeader header = KN_Write_Read_Record(writer, channel, arc);
    KN_ResultWriter_Assemble_Feature(writer, header, false, line);
    // With arcs 7 and 9 and no others in the line, 7 updates the feature and 9 is added. If the
    // line has other arcs too, both are added and the feature itself is left for the second run to
    // update.
    write_source(writer, sink, cls, KN_FTYPE_LINE, line.number, are_all && arc == arcs.front());
  }
}

}  // namespace

const KN_IntegrationSink& KN_Integration_Host_Sink() {
  // Built once and kept, because the writers take it by reference as their default argument. It
  // leaves `validates` false, which selects the way with a second run.
  static const KN_IntegrationSink sink{
      .update = KN_Write_Update_Feature,
      .add = [](KN_ResultWriter& writer, KN_Class& cls,
                int32_t) { KN_Write_Add_Feature(writer, cls); },
      .remove =
          [](KN_Graph& graph, KN_IdMap& unwritten, bool keeps_split_lines) {
            KN_Write_Delete_Unwritten_Features(graph, unwritten, keeps_split_lines);
          }};
  return sink;
}

void KN_Write_Integrate_Areas(KN_ResultWriter& writer, KN_Graph& graph, bool marks,
                              const KN_IntegrationSink& sink) {
  const KN_WritingMethods methods(writer, KN_METHODS_FROM_SOURCE);
  KN_ResultWriter_Reset_Feature(writer);
  KN_GraphClass open(graph);
  KN_Write_Each_Region(writer, marks, [&](KN_SourceFeature source) {
    const int32_t number = KN_Write_Find_Source(writer, KN_FTYPE_AREA, source.number).class_number;
    // The region is already assembled when its class is found out. Without the reset its shape
    // would run into that of the next region.
    if (sink.validates && KN_Graph_Class_Entry(graph, number)->type == KN_CLASS_AREA_ERRORS)
      return KN_ResultWriter_Reset_Feature(writer);
    write_source(writer, sink, open.for_writing(number), KN_FTYPE_AREA, source.number);
  });
  // Closed here, and not left to the destructor, so that a failure of the host is thrown instead
  // of ignored and no class is open during the removal.
  open.close();
  sink.remove(graph, writer.images[0]->kind(KN_FTYPE_AREA).ids, false);
}

void KN_Write_Integrate_Lines(KN_ResultWriter& writer, KN_Graph& graph, bool marks,
                              const KN_IntegrationSink& sink) {
  const KN_WritingMethods methods(writer, KN_Write_Context_Methods(*writer.context));
  KN_ResultWriter_Reset_Feature(writer);
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, ".rte");
  KN_GraphClass open(graph);
  std::vector<int32_t> upright;  // arcs of the line at hand
  bool has_length = false;
  const auto take_arc = [&](KN_SourceFeature source, int32_t arc, bool last) {
    const KN_ResultHeader header = KN_Write_Read_Record(writer, channel, arc);
    KN_ResultWriter_Assemble_Feature(writer, header, false, source);
    // The call names no record, so it has to come before the next one is read.
    if (marks) KN_Write_Mark_Record(writer, source.number);
    // An upright arc has a single vertex in its record. It is noted by number, because whether it
    // is written alone is known only at the line's last arc.
    if (header.vertices == 1) upright.push_back(arc);
    has_length |= header.vertices > 1;
    if (!last) return;
    KN_Class& cls =
        open.for_writing(KN_Write_Find_Source(writer, KN_FTYPE_LINE, source.number).class_number);
    if (cls.name.type == KN_CLASS_LINES || sink.validates) {
      write_source(writer, sink, cls, KN_FTYPE_LINE, source.number);
    } else {
      // The whole line was assembled by now, but only its upright arcs are wanted, so it is
      // dropped and they are read again. For arc 4 with one vertex and arc 5 with three, only 4 is
      // written, as an addition, since 5 gives the line length.
      KN_ResultWriter_Reset_Feature(writer);
      write_upright_arcs(writer, sink, cls, channel, source, upright, !has_length);
    }
    // Both outlive the call, and what is left in them would count for the next line.
    upright.clear();
    has_length = false;
  };
  KN_Write_Each_Reference(*writer.request->arc_refs, take_arc);
  open.close();
  // Outside a validation, lines left to the second run are still in the map here. The flag tells
  // the sink to keep split lines.
  sink.remove(graph, writer.images[0]->kind(KN_FTYPE_LINE).ids, !sink.validates);
}

void KN_Write_Integrate_Points(KN_ResultWriter& writer, KN_Graph& graph, bool marks,
                               const KN_IntegrationSink& sink) {
  const KN_WritingMethods methods(writer, sink.validates ? KN_METHODS_FROM_SOURCE : writer.methods);
  KN_ResultWriter_Reset_Feature(writer);
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, ".pnt");
  KN_GraphClass open(graph);
  KN_Write_Each_Reference(*writer.request->node_refs, [&](KN_SourceFeature source, int32_t point,
                                                          bool last) {
    // The class is needed at every point and not just at the last, since its type decides on the
    // mark. While the number stays the same, nothing is opened again.
    KN_Class& cls =
        open.for_writing(KN_Write_Find_Source(writer, KN_FTYPE_POINT, source.number).class_number);
    KN_ResultWriter_Assemble_Feature(writer, KN_Write_Read_Record(writer, channel, point), false,
                                     source);
    if (marks && cls.name.type == KN_CLASS_NODES) KN_Write_Mark_Record(writer, source.number);
    if (last) write_source(writer, sink, cls, KN_FTYPE_POINT, source.number);
  });
  open.close();
  sink.remove(graph, writer.images[0]->kind(KN_FTYPE_POINT).ids, false);
}

void KN_Write_Integrate_Lines_Split(KN_ResultWriter& writer, KN_Graph& graph,
                                    const KN_IntegrationSink& sink) {
  const KN_WritingMethods methods(writer, KN_METHODS_FROM_SOURCE);
  KN_ResultWriter_Reset_Feature(writer);
  KN_ClassImage& image = *writer.images[0];
  const int32_t line_layer = KN_Layer_Of_Lines(image);
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, ".rte");
  KN_GraphClass open(graph);
  const KN_RefRecord* ref = writer.request->arc_refs->first();
  for (; ref; ref = KN_RefTable::after(ref)) {
    const auto [line, class_number, arc] = ref->of_split_line();
    KN_Class& cls =
        open.for_writing(KN_Write_Find_Source(writer, KN_FTYPE_LINE, line).class_number);
    KN_ResultWriter_Assemble_Feature(writer, KN_Write_Read_Record(writer, channel, arc),
                                     ref->side != 0, {line_layer, line});
    // A reference with an identifier replaces the line, one without adds an arc. If a line is cut
    // in three and only the first reference has one, that makes one update and two additions.
    write_source(writer, sink, cls, KN_FTYPE_LINE, line, ref->output_id != KN_NO_IDENTIFIER);
  }
  open.close();
  // No run comes after this one, so split lines are no longer kept.
  sink.remove(graph, image.kind(KN_FTYPE_LINE).ids, false);
}

void KN_Write_Build_Coverage_Lines(KN_ResultWriter& writer, KN_Graph& graph,
                                   KN_ClassImage& coverage) {
  KN_ResultWriter_Reset_Feature(writer);
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, ".rte");
  KN_GraphClass open(graph);
  const auto append = [&](KN_SourceFeature source, int32_t arc, bool last) {
    KN_ResultWriter_Assemble_Feature(writer, KN_Write_Read_Record(writer, channel, arc));
    if (!last) return;
    const KN_IdEntry& line = KN_Write_Find_Source(writer, KN_FTYPE_LINE, source.number);
    if (open.for_writing(line.class_number).name.type == KN_CLASS_LINES) {
      KN_Write_Make_Feature(writer, KN_SHAPE_POLYLINE);
      KN_ResultWriter_Load_Attributes(writer, KN_FTYPE_LINE, source.number);
      // Set from the map's entry, so that the staged line goes by the identifier of its source and
      // not by a new one.
      writer.feature.id = line.id;
      KN_ClassImage_Add_Feature(coverage, {line.class_number, KN_FTYPE_LINE, 0, 1}, writer.feature);
    }
    // Done for lines of other classes too, whose arcs were gathered before the class was known and
    // would otherwise become part of the next line.
    KN_ResultWriter_Release_Feature(writer);
  };
  KN_Write_Each_Reference(*writer.request->arc_refs, append);
  open.close();
}
