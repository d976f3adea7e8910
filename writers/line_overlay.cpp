/*
 * Turns the arcs of an overlay of lines with areas into polylines, one for each arc or one for
 * each group of arcs with the same sources. Either way an arc is assembled in the direction of its
 * first reference, and the references of the feature's last arc supply its rows before a sink
 * takes it. The request must have its arc references loaded, and for groups also its arc runs
 * indexed.
 */
#include "writers/line_overlay.h"

namespace {

void load_source(KN_ResultWriter& writer, const KN_RefRecord& ref, bool reversed) {
  if (KN_Layer_Has_Side(ref.layer))
    KN_Write_Load_Side_Row(writer, *writer.images[1], ref, reversed);
  else
    KN_ResultWriter_Load_Attributes(writer, KN_FTYPE_LINE, ref.source);
}

// Draws the arc like the source of its first reference, if it has one.
void assemble(KN_ResultWriter& writer, const KN_ResultHeader& header, const KN_RefRecord* first,
              const KN_ElementSink& sink) {
  const KN_RefRecord ref = first ? *first : KN_RefRecord{};
  KN_ResultWriter_Assemble_Feature(writer, header, ref.side != 0, {ref.layer, ref.source});
  if (sink.note_part) sink.note_part(header, ref.side != 0);
}

// Ends the feature with the rows of the arc that was assembled last.
void hand_over(KN_ResultWriter& writer, const KN_RefRecord* first, const KN_ElementSink& sink) {
  KN_Write_Make_Feature(writer, KN_SHAPE_POLYLINE);
  // An arc without references skips the loop, and its feature goes to the sink without rows. The
  // direction passed on is that of the first reference for all rows, since it decided how the line
  // was drawn.
  for (const KN_RefRecord* ref = first; ref && ref->element == first->element;
       ref = KN_RefTable::after(ref)) {
    load_source(writer, *ref, first->side != 0);
    if (sink.note_source) sink.note_source(*ref);
  }
  sink.take(writer);
}

void write_single_parts(KN_ResultWriter& writer, const KN_ElementSink& sink) {
  KN_Write_Each_Record(writer, ".rte", [&](int32_t arc, const KN_ResultHeader& header) {
    const KN_RefRecord* first = SkipList_Find_Id(*writer.request->arc_refs, arc);
    assemble(writer, header, first, sink);
    hand_over(writer, first, sink);
  });
}

void write_multi_parts(KN_ResultWriter& writer, const KN_ElementSink& sink) {
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, ".rte");
  KN_RunIndex_Walk(*writer.request->arc_runs, [&](const KN_Run& run, bool ends_group) {
    // Sought by number, as loading the rows of the group before may have moved on to other
    // records.
    assemble(writer, KN_Write_Read_Record(writer, channel, run.first->element), run.first, sink);
    if (ends_group) hand_over(writer, run.first, sink);
  });
}

}  // namespace

void KN_Write_Lines_Overlay_Areas_SinglePart(KN_ResultWriter& writer, KN_Class& output) {
  KN_Write_Start(writer, output);
  KN_Write_Lines_Overlay_Areas(writer, false, {KN_Sink_Add(output)});
}

void KN_Write_Lines_Overlay_Areas_MultiPart(KN_ResultWriter& writer, KN_Class& output) {
  KN_Write_Start(writer, output);
  KN_Write_Lines_Overlay_Areas(writer, true, {KN_Sink_Add(output)});
}

void KN_Write_Lines_Overlay_Areas(KN_ResultWriter& writer, bool multi_part,
                                  const KN_ElementSink& sink) {
  const KN_WritingMethods methods(writer, KN_Write_Context_Methods(*writer.context));
  multi_part ? write_multi_parts(writer, sink) : write_single_parts(writer, sink);
}

void KN_Write_Load_Side_Row(KN_ResultWriter& writer, const KN_ClassImage& areas,
                            const KN_RefRecord& ref, bool reversed) {
  char name[] = "$SideCode";
  KN_Attribute code{.name = name, .type = KN_ATTRIBUTE_INT32, .width = 2, .value = {}};
  // An area on side 1 of the arc lies on side 2 of a line drawn against it, so the side is taken
  // after the turn.
  code.value.int32 = KN_Layer_Side(KN_Layer_As_Written(ref.layer, reversed));
  std::vector<KN_Attribute>& fixed = writer.attributes.fixed;
  fixed.push_back(code);
  KN_ResultWriter_Load_Attributes(writer, areas, KN_FTYPE_AREA, ref.source);
  // Left in, the side would also lead rows loaded later, such as that of a source line.
  fixed.clear();
}
