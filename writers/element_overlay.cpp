/*
 * Turns the node or arc records of a run into point or line features. Single parts walk records
 * and references side by side; multi parts follow an index of runs, read records by number and
 * gather parts until a group ends. Either way a record is first assembled in the writer, then made
 * into a shape, given its sources' rows and passed to the sink. The generators take the
 * single-part way without layers, hence without rows.
 */
#include "writers/element_overlay.h"

namespace {

class ElementWriter {
 public:
  ElementWriter(KN_ResultWriter& writer, const KN_ElementOutput& output, const KN_ElementSink& sink)
      : writer_(writer), output_(output), sink_(sink), lines_(output.kind == KN_FTYPE_LINE) {}

  void write_single_parts() {
    KN_RefTable& refs = lines_ ? *writer_.request->arc_refs : *writer_.request->node_refs;
    const KN_RefRecord* first = refs.first();
    // Both sequences must ascend by element, since a reference once passed is not looked at again.
    // With references to 2, 2 and 5, record 1 finds 2 ahead and is left out, record 2 takes the
    // first of its two, and record 3 moves on to 5 and is left out.
    KN_Write_Each_Record(writer_, suffix(), [&](int32_t element, const KN_ResultHeader& header) {
      while (first && first->element < element) first = KN_RefTable::after(first);
      if (!first || first->element != element) return;
      assemble(header, *first);
      hand_over(lines_ ? KN_SHAPE_POLYLINE : KN_SHAPE_POINT, *first);
    });
  }

  void write_multi_parts() {
    const int32_t channel = KN_ResultWriter_Open_Channel(writer_, suffix());
    const KN_RunIndex& runs = lines_ ? *writer_.request->arc_runs : *writer_.request->node_runs;
    KN_RunIndex_Walk(runs, [&](const KN_Run& run, bool ends_group) {
      assemble(KN_Write_Read_Record(writer_, channel, run.first->element), *run.first);
      // The runs of a group have the same sources, so the references of its last run serve for the
      // rows of the whole feature.
      if (ends_group) hand_over(lines_ ? KN_SHAPE_POLYLINE : KN_SHAPE_MULTIPOINT, *run.first);
    });
  }

 private:
  const char* suffix() const { return lines_ ? ".rte" : ".pnt"; }

  void assemble(const KN_ResultHeader& header, const KN_RefRecord& first) {
    const bool reversed = lines_ && first.side != 0;
    KN_ResultWriter_Assemble_Feature(writer_, header, reversed, {first.layer, first.source});
    if (sink_.note_part) sink_.note_part(header, reversed);
  }

  void load_source(const KN_RefRecord& ref) {
    // Layers count from 1 and the arrays from 0: layer 2 takes the second image, and layer 3 is
    // turned away before it could index past the two kinds.
    if (!output_.layers || ref.layer < 1 || ref.layer > std::ssize(*output_.layers)) return;
    KN_ResultWriter_Load_Attributes(writer_, *writer_.images[ref.layer - 1],
                                    (*output_.layers)[ref.layer - 1], ref.source);
    if (sink_.note_source) sink_.note_source(ref);
  }

  void hand_over(KN_SHAPE_KIND shape, const KN_RefRecord& first) {
    KN_Write_Make_Feature(writer_, shape);
    if (!lines_) writer_.feature.parentage = nullptr;
    for (const KN_RefRecord* ref = &first; ref && ref->same_lead(first);
         ref = KN_RefTable::after(ref))
      load_source(*ref);
    sink_.take(writer_);
  }

  KN_ResultWriter& writer_;
  const KN_ElementOutput& output_;
  const KN_ElementSink& sink_;
  const bool lines_;
};

void add_generated(KN_ResultWriter& writer, KN_Class& output, KN_FTYPE kind,
                   const KN_VertexMethods& methods) {
  KN_Write_Elements(writer, {.kind = kind, .multi_part = false, .methods = methods},
                    {KN_Sink_Add(output)});
}

}  // namespace

void KN_Write_Elements(KN_ResultWriter& writer, const KN_ElementOutput& output,
                       const KN_ElementSink& sink) {
  const KN_WritingMethods methods(writer, output.methods);
  ElementWriter elements(writer, output, sink);
  output.multi_part ? elements.write_multi_parts() : elements.write_single_parts();
}

bool KN_Write_Point_As_Upright_Line(KN_ResultWriter& writer) {
  // With fewer than two vertices the assembly stays as it is, so the caller can still make another
  // shape of it.
  if (writer.assembly.points() < 2) return false;
  KN_Write_Make_Feature(writer, KN_SHAPE_POLYLINE);
  writer.feature.parentage = nullptr;
  return true;
}

void KN_Write_Generate_Points(KN_ResultWriter& writer, KN_Class& output) {
  // The two flags stand in for KN_Write_Start, which otherwise has to run before
  // KN_Write_Elements.
  if (writer.images[0]->plain_xy)
    writer.context->output.has_z = writer.context->output.has_m = false;
  else
    KN_Write_Start(writer, output);
  add_generated(writer, output, KN_FTYPE_POINT, KN_METHODS_FROM_SOURCE);
}

void KN_Write_Generated_Lines(KN_ResultWriter& writer, KN_Class& output) {
  KN_Write_Start(writer, output);
  add_generated(writer, output, KN_FTYPE_LINE, KN_Write_Context_Methods(*writer.context));
}
