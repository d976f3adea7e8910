/*
 * Turns the records of a run into features: arcs, nodes and polygons. For each record a shape is
 * assembled and made into the writer's current feature, and then the attributes of its sources are
 * loaded. The writer has one current feature, so it must be added, passed to a sink or released
 * before the next record. write_arcs walks the references and so meets just the arcs that have
 * some, while write_sided_arcs walks the records and looks the references up.
 */
#include "writers/arcs.h"

#include "writers/line_overlay.h"

namespace {

// The layers of a run that tells sides. Any other word in their place holds a side.
constexpr int32_t kLinesLayer = 1, kOutlinesLayer = 2;

// Gives `first` and the references behind it that belong to the same element to visit(), and
// answers the one after them.
template <class Visit>
const KN_RefRecord* each_of_element(const KN_RefRecord* first, Visit&& visit) {
  // Relies on the references of an element lying next to each other. A null `first` visits nothing
  // and answers null, so callers may pass on a failed search.
  const KN_RefRecord* ref = first;
  for (; ref && ref->same_lead(*first); ref = KN_RefTable::after(ref)) visit(*ref);
  return ref;
}

// Draws a record like the source of its first reference, if it has any.
void assemble(KN_ResultWriter& writer, const KN_ResultHeader& header, const KN_RefRecord* first,
              bool reversed = false) {
  // Without a reference the source keeps its default values, and the record is still assembled.
  const KN_SourceFeature source =
      first ? KN_SourceFeature{first->layer, first->source} : KN_SourceFeature{};
  KN_ResultWriter_Assemble_Feature(writer, header, reversed, source);
}

// Both walks call take(first reference) for each arc that they have made, which releases it.
template <class Take>
void write_arcs(KN_ResultWriter& writer, KN_Class& cls, bool keeps_single_vertices, Take&& take) {
  KN_Write_Start(writer, cls);
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, ".rte");
  const int32_t line_layer = KN_Layer_Of_Lines(*writer.images[0]);
  const KN_RefRecord* next = nullptr;
  // Each round handles one arc and jumps past its references. If they belong to arcs 4, 4 and 7,
  // the first round visits two and the second begins at 7.
  for (const KN_RefRecord* first = writer.request->arc_refs->first(); first; first = next) {
    const KN_ResultHeader header = KN_Write_Read_Record(writer, channel, first->element);
    assemble(writer, header, first);
    KN_Write_Make_Feature(writer, KN_SHAPE_POLYLINE);
    // Loading comes after the feature is made, and visits all sources, though the first alone
    // decided how the arc is drawn.
    next = each_of_element(first, [&](const KN_RefRecord& ref) {
      KN_ResultWriter_Load_Attributes(
          writer, ref.layer == line_layer ? KN_FTYPE_LINE : KN_FTYPE_AREA, ref.source);
    });
    // An arc of a single vertex has no length. Unless the caller keeps such arcs, it is released
    // here and `take` does not see it.
    if (keeps_single_vertices || header.vertices != 1)
      take(first);
    else
      KN_ResultWriter_Release_Feature(writer);
  }
}

template <class Take>
void write_sided_arcs(KN_ResultWriter& writer, KN_Class& output, Take&& take) {
  const KN_WritingMethods methods(writer, KN_METHODS_FROM_SOURCE);
  KN_Write_Start(writer, output);
  KN_Write_Each_Record(writer, ".rte", [&](int32_t arc, const KN_ResultHeader& header) {
    // Null for an arc without references, which is written all the same, without attributes.
    const KN_RefRecord* first = SkipList_Find_Id(*writer.request->arc_refs, arc);
    // The side of the first reference sets the direction for the whole arc. The rows of the sides
    // are told of the reversal as well, so that they stay in step with the shape.
    const bool reversed = first && first->side != 0;
    assemble(writer, header, first, reversed);
    KN_Write_Make_Feature(writer, KN_SHAPE_POLYLINE);
    each_of_element(first, [&](const KN_RefRecord& ref) {
      if (ref.layer == kLinesLayer)
        KN_ResultWriter_Load_Attributes(writer, KN_FTYPE_LINE, ref.source);
      else if (ref.layer == kOutlinesLayer)
        KN_ResultWriter_Load_Attributes(writer, KN_FTYPE_AREA, ref.source);
      else
        KN_Write_Load_Side_Row(writer, *writer.images[0], ref, reversed);
    });
    take(first);
  });
}

// Names the sources by class number and identifier, in the order of the references, and lets
// `passes` decide with the finished feature at hand. One of the two branches must run, or the
// feature would stay in the writer.
void add_if_it_passes(KN_ResultWriter& writer, KN_Class& output, const KN_RefRecord* first,
                      int32_t line_layer, const KN_ArcVerdict& passes) {
  KN_SourceGroup sources;
  each_of_element(first, [&](const KN_RefRecord& ref) {
    // A reference holds the number of a source within the run. This finds the entry with its class
    // and identifier.
    const KN_IdEntry& source = KN_Write_Find_Source(
        writer, ref.layer == line_layer ? KN_FTYPE_LINE : KN_FTYPE_AREA, ref.source);
    sources.push_back({source.class_number, source.id});
  });
  if (passes(writer.feature, sources))
    KN_Write_Add_Feature(writer, output);
  else
    KN_ResultWriter_Release_Feature(writer);
}

}  // namespace

void KN_Write_Arcs(KN_ResultWriter& writer, KN_Class& output) {
  const KN_WritingMethods methods(writer, KN_METHODS_FROM_SOURCE);
  write_arcs(writer, output, false,
             [&](const KN_RefRecord*) { KN_Write_Add_Feature(writer, output); });
}

void KN_Write_Lines_Create(KN_ResultWriter& writer, KN_Class& lines, const KN_FeatureSink& sink) {
  KN_VertexMethods of_joined_lines = KN_METHODS_FROM_SOURCE;
  // Set on a copy, so KN_METHODS_FROM_SOURCE stays as it is for the other functions here.
  of_joined_lines.outruns_source = true;
  const KN_WritingMethods methods(writer, of_joined_lines);
  // Unlike the other two callers of write_arcs, this one keeps arcs of a single vertex. The sink
  // has to release the feature, as in KN_Write_Arcs_With_LeftRights.
  write_arcs(writer, lines, true, [&](const KN_RefRecord*) { sink(writer); });
}

void KN_Write_Arcs_With_LeftRights(KN_ResultWriter& writer, KN_Class& output,
                                   const KN_FeatureSink& sink) {
  // write_sided_arcs sets the vertex methods itself and does not sift out arcs of a single vertex.
  write_sided_arcs(writer, output, [&](const KN_RefRecord*) { sink(writer); });
}

void KN_Write_Arcs_Chunked(KN_ResultWriter& writer, KN_Class& output, const KN_ArcVerdict& passes) {
  const KN_WritingMethods methods(writer, KN_METHODS_FROM_SOURCE);
  write_arcs(writer, output, false, [&](const KN_RefRecord* first) {
    // In a run without sides the layer of the lines depends on the images, so it is asked for. The
    // sided form below has a fixed one.
    add_if_it_passes(writer, output, first, KN_Layer_Of_Lines(*writer.images[0]), passes);
  });
}

void KN_Write_Arcs_With_LeftRights_Chunked(KN_ResultWriter& writer, KN_Class& output,
                                           const KN_ArcVerdict& passes) {
  write_sided_arcs(writer, output, [&](const KN_RefRecord* first) {
    add_if_it_passes(writer, output, first, kLinesLayer, passes);
  });
}

void KN_Write_Topo_Elements_Nodes(KN_ResultWriter& writer, KN_Class& output) {
  const KN_WritingMethods methods(writer, KN_METHODS_FROM_SOURCE);
  KN_Write_Start(writer, output);
  KN_Write_Each_Record(writer, ".pnt", [&](int32_t node, const KN_ResultHeader& header) {
    // A node without references is still written, as a point without attributes.
    const KN_RefRecord* first = SkipList_Find_Id(*writer.request->node_refs, node);
    assemble(writer, header, first);
    KN_Write_Make_Feature(writer, KN_SHAPE_POINT);
    // Cleared after the feature is made and before it is added, so the points are written without
    // parentage.
    writer.feature.parentage = nullptr;
    each_of_element(first, [&](const KN_RefRecord& ref) {
      KN_ResultWriter_Load_Attributes(writer, KN_FTYPE_POINT, ref.source);
    });
    KN_Write_Add_Feature(writer, output);
  });
}

void KN_Write_Integrate_Polygons(KN_ResultWriter& writer, KN_Class& output) {
  // No single source is named for a polygon below, so its vertex values cannot be taken from one;
  // the maximum is used instead.
  const KN_WritingMethods methods(writer,
                                  {KN_ADJUST_MAXIMUM, KN_ADJUST_MAXIMUM, KN_ADJUST_MAXIMUM});
  KN_Write_Start(writer, output);
  KN_Write_Each_Record(writer, ".poly", [&](int32_t polygon, const KN_ResultHeader& header) {
    KN_ResultWriter_Assemble_Feature(writer, header);
    KN_Write_Make_Feature(writer, KN_SHAPE_POLYGON);
    // Loads the attributes of each area that a polygon came from. If the search finds none, the
    // polygon is added without.
    each_of_element(SkipList_Find_Id(*writer.request->polygon_refs, polygon),
                    [&](const KN_RefRecord& ref) {
                      KN_ResultWriter_Load_Attributes(writer, KN_FTYPE_AREA, ref.source);
                    });
    KN_Write_Add_Feature(writer, output);
  });
}
