/*
 * Writes label points back to their class, either from a labelled run or from a second run. The
 * first way walks the node references, pairs each label with the polygon around it and passes the
 * finished feature to a sink, which updates the host or stages it. The second gathers the result
 * points of one source before it writes that source back. The labelled walk takes each label it
 * meets out of the identifier map, so those left at its end lie in no polygon.
 */
#include "writers/labels.h"

#include "glenvor/host_data.h"
#include "host/graph.h"
#include "writers/delete_features.h"

namespace {

void write_labels(KN_ResultWriter& writer, KN_Class& labels, const KN_FeatureSink& sink) {
  KN_Write_Each_Label(writer, labels, [&](const KN_PlacedLabel& label) {
    // Returning early still lets the walk take the label out of the identifier map, so a label
    // whose polygon keeps its identifier is not deleted as unwritten. If polygon 7 is split into 7
    // and 12, only the labels in 12 are made and passed on.
    if (label.polygon.output_id == label.polygon.source_id) return;
    KN_Write_Make_Label(writer, labels, label, label.polygon.output_id);
    sink(writer);
  });
}

}  // namespace

const KN_RefRecord& KN_Write_Find_Labeled_Polygon(const KN_ResultWriter& writer, int32_t polygon) {
  const KN_RefRecord* ref = SkipList_Find_Id(*writer.request->polygon_refs, polygon);
  if (!ref) throw KN_STATUS_LABEL_POLYGON;
  return *ref;
}

void KN_Write_Load_Label_Attributes(KN_ResultWriter& writer, int32_t polygon) {
  const KN_RefRecord* first = SkipList_Find_Id(*writer.request->label_refs, polygon);
  // The null test comes first, so `first` is not dereferenced for a polygon without labels.
  for (const KN_RefRecord* ref = first; ref && ref->same_lead(*first);
       ref = KN_RefTable::after(ref)) {
    const auto [around, layer, label] = ref->by_labeled_polygon();
    if (layer == 1) KN_ResultWriter_Load_Attributes(writer, KN_FTYPE_POINT, label);
  }
  writer.feature.second_id = 0;
}

// Points and multipoints share a class type; the graph's list says which the class has.
KN_SHAPE_KIND KN_Write_Label_Shape(const KN_Class& labels, int32_t class_number) {
  const KN_ClassName* cls = KN_Graph_Class_Entry(*labels.graph, class_number);
  return cls && cls->shape_type == KN_SHAPE_POINT ? KN_SHAPE_POINT : KN_SHAPE_MULTIPOINT;
}

// The point records of a labelled run are numbered like the labels.
void KN_Write_Each_Label(KN_ResultWriter& writer, KN_Class& labels,
                         const std::function<void(const KN_PlacedLabel&)>& write) {
  const KN_WritingMethods methods(writer, KN_METHODS_FROM_SOURCE);
  KN_Write_Start(writer, labels);
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, ".pnt");
  KN_IdMap& ids = writer.images[0]->kind(KN_FTYPE_POINT).ids;

  const KN_RefRecord* ref = writer.request->node_refs->first();
  for (; ref; ref = KN_RefTable::after(ref)) {
    const auto [label, layer, around] = ref->by_label();
    const KN_ResultHeader header = KN_Write_Read_Record(writer, channel, label);
    const KN_RefRecord& polygon = KN_Write_Find_Labeled_Polygon(writer, around);
    const KN_IdEntry& entry = KN_Write_Find_Source(writer, KN_FTYPE_POINT, label);
    // A label met before was already removed from the map. Whether the lookup above fails or finds
    // an entry without key, a second polygon around one label ends in the same status.
    if (!entry.has_key) throw KN_STATUS_NO_SUCH_FEATURE;
    write({{label, entry, header}, polygon});
    // The callback still uses `entry`, so the removal comes after it.
    KN_IdMap_Remove(ids, entry.class_number, entry.id);
  }
  writer.feature.related_id = 0;
}

void KN_Write_Make_Label(KN_ResultWriter& writer, const KN_Class& labels, const KN_Label& label,
                         int64_t polygon_id) {
  // Comes before the row is loaded, because the header belongs to the current record and loading
  // reads others.
  KN_ResultWriter_Assemble_Feature(writer, label.header, false, {0, label.number});
  KN_Write_Make_Feature(writer, KN_Write_Label_Shape(labels, label.entry.class_number));
  KN_ResultWriter_Load_Attributes(writer, KN_FTYPE_POINT, label.number);
  writer.feature.id = label.entry.id;
  writer.feature.related_id = polygon_id;
}

void KN_Write_Update_Label(KN_ResultWriter& writer, KN_Class& labels) {
  KN_Check(KN_Class_Update_Feature(&labels, &writer.feature));
  KN_ResultWriter_Release_Feature(writer);
}

void KN_Write_Labels_Replace(KN_ResultWriter& writer, KN_Class& labels) {
  write_labels(writer, labels, [&](KN_ResultWriter&) { KN_Write_Update_Label(writer, labels); });
  // Must follow the whole walk: before that, the map also holds labels that have a polygon.
  KN_Write_Delete_Unwritten_Features(labels, writer.images[0]->kind(KN_FTYPE_POINT).ids);
}

void KN_Write_Labels_Stage(KN_ResultWriter& writer, KN_Class& labels, const KN_Staging& staging) {
  write_labels(writer, labels,
               [&](KN_ResultWriter&) { KN_Write_Stage_Feature(writer, staging, KN_WRITE_UPDATE); });
}

// An integration writes its points in the order of their coordinates, not of their sources.
void KN_Write_Labels_Update(KN_ResultWriter& writer, KN_Class& labels) {
  const KN_WritingMethods methods(writer, KN_METHODS_FROM_SOURCE);
  KN_Write_Start(writer, labels);
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, ".pnt");
  KN_Write_Each_Reference(
      *writer.request->node_refs, [&](KN_SourceFeature label, int32_t point, bool last) {
        KN_ResultWriter_Assemble_Feature(writer, KN_Write_Read_Record(writer, channel, point),
                                         false, {0, label.number});
        // A label with points in records 4 and 9 is assembled twice into one feature and written
        // once, after record 9.
        if (!last) return;
        const KN_IdEntry& entry = KN_Write_Find_Source(writer, KN_FTYPE_POINT, label.number);
        KN_Write_Back_Feature(writer, labels, KN_FTYPE_POINT,
                              KN_Write_Label_Shape(labels, entry.class_number), label.number);
      });
}
