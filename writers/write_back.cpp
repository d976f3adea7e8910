/*
 * Passes finished features on to a host class, or stages them in a class image and later settles
 * them by their state. The sinks are closures that a writer calls once its feature is complete.
 * After a second run, the two update functions assemble each result, write it back and take its
 * entry out of the identifier map. What is still in the map at the end counts as unwritten, so the
 * deletion has to come last.
 */
#include "writers/write_back.h"

#include "glenvor/host_data.h"
#include "host/run_status.h"
#include "request/shape_changed.h"
#include "tiling/base/parallel_features.h"
#include "writers/delete_features.h"

namespace {

// What was staged to be added the host has never had.
void delete_unwritten(KN_ResultWriter& writer, KN_Class& cls, int32_t kind) {
  KN_IdMap& map = writer.images[0]->kind(kind).ids;
  for (const KN_IdEntry& entry : map.entries)
    if (entry.has_key && entry.mode == KN_WRITE_ADD)
      KN_IdMap_Remove(map, entry.class_number, entry.id);
  // With the staged additions gone, the entries left are features of the host that got no result,
  // so no deletion is asked for an identifier it doesn't know.
  KN_Write_Delete_Unwritten_Features(*cls.graph, map, true);
}

// The pieces of a split area are staged one after the other, and written in that order. The first
// keeps the area's identifier. But where a line follows a border, it may be too thin for the second
// run: then the next one that is left continues the area.
class SplitAreas {
 public:
  explicit SplitAreas(const KN_IdMap& staged) : staged_(staged) {}

  // The number of the area that has to go on as this piece, or 0.
  int32_t continued_by(int32_t piece) {
    // Pieces must be asked for in ascending order, as the scan never goes back. With entries 1
    // update, 2 add, 3 add and no result for 1, piece 2 gets 1. Writing it back removes entry 1,
    // so piece 3 gets 0 and is added under its own identifier.
    for (; seen_ < piece; ++seen_)
      if (staged_.entries[seen_].mode != KN_WRITE_ADD) area_ = seen_ + 1;
    const KN_IdEntry* area = KN_IdMap_Find_Record(staged_, area_);
    return area && area->mode == KN_WRITE_UPDATE && area->has_key ? area_ : 0;
  }

 private:
  const KN_IdMap& staged_;
  int32_t seen_ = 0, area_ = 0;
};

}  // namespace

// ---- Sinks

KN_FeatureSink KN_Sink_Add(KN_Class& cls) {
  return [&cls](KN_ResultWriter& writer) { KN_Write_Add_Feature(writer, cls); };
}

// The closure holds references to the class and the staging image, so both must outlive it.
KN_FeatureSink KN_Sink_Stage(KN_Class& cls, const KN_Staging& staging) {
  return [&cls, staging](KN_ResultWriter& writer) {
    // The identifier is drawn now, because the later write-back adds the feature under the one in
    // its staged entry.
    KN_Check(KN_Fid_Get_New(writer.context, &cls, &writer.feature.id));
    writer.feature.second_id = 0;
    KN_Write_Stage_Feature(writer, staging, KN_WRITE_ADD);
  };
}

KN_FeatureSink KN_Sink_Add_PRL(KN_Class& cls, knfeaturecache* queue) {
  return [&cls, queue](KN_ResultWriter& writer) {
    KN_Tile_Note_Output(*writer.images[0]);
    KN_Track_Add_Feature(cls, writer.feature, queue);
    KN_ResultWriter_Release_Feature(writer);
  };
}

void KN_Write_Add_Numbered_Feature(KN_ResultWriter& writer, KN_Class& cls) {
  KN_Tile_Note_Output(*writer.images[0]);
  KN_Check(KN_Class_Add_Feature(&cls, &writer.feature));
  KN_ResultWriter_Release_Feature(writer);
}

void KN_Write_Stage_Feature(KN_ResultWriter& writer, const KN_Staging& staging,
                            KN_WRITE_BACK state) {
  KN_ClassImage_Add_Feature(staging.image, staging.cls, writer.feature,
                            {.attributes = KN_Kept_In_Mode(state), .mode = state});
  KN_ResultWriter_Release_Feature(writer);
}

void KN_Write_Back_Feature(KN_ResultWriter& writer, KN_Class& cls, int32_t kind,
                           KN_SHAPE_KIND shape, int32_t source, int32_t continued) {
  KN_ClassImage& image = *writer.images[0];
  const KN_IdEntry& entry = KN_Write_Find_Source(writer, kind, continued ? continued : source);
  KN_Write_Make_Feature(writer, shape);
  // The rows come from the source piece even when another area's identifiers are used, but that
  // area's state decides which are kept.
  KN_ResultWriter_Load_Attribute_Rows(writer, kind, source, KN_Kept_In_Mode(entry.mode));
  writer.feature.id = entry.id;
  writer.feature.second_id = entry.second_id;
  if (entry.mode == KN_WRITE_ADD)
    KN_Check(KN_Class_Add_Feature(&cls, &writer.feature));
  else if (entry.mode == KN_WRITE_UPDATE ||
           (entry.mode == KN_WRITE_IF_CHANGED &&
            KN_ResultWriter_Shape_Changed(writer, cls, source, image)))
    KN_Check(KN_Class_Update_Feature(&cls, &writer.feature));
  // An unchanged feature is removed too, though nothing was written: if it stayed in the map, the
  // final deletion would take it for one without a result.
  KN_IdMap_Remove(image.kind(kind).ids, entry.class_number, entry.id);
  KN_ResultWriter_Release_Feature(writer);
}

// ---- The results of a second run

void KN_Write_Areas_Update(KN_ResultWriter& writer, KN_Class& areas) {
  const KN_WritingMethods methods(writer, KN_METHODS_FROM_SOURCE);
  KN_Write_Start(writer, areas);
  // Refers to the same map that the write-back empties, which is how it learns that an area has
  // already been continued.
  SplitAreas split(writer.images[0]->kind(KN_FTYPE_AREA).ids);
  KN_Write_Each_Region(writer, false, [&](KN_SourceFeature piece) {
    KN_Write_Back_Feature(writer, areas, KN_FTYPE_AREA, KN_SHAPE_POLYGON, piece.number,
                          split.continued_by(piece.number));
  });
  delete_unwritten(writer, areas, KN_FTYPE_AREA);
}

void KN_Write_Lines_Update(KN_ResultWriter& writer, KN_Class& lines) {
  KN_Write_Start(writer, lines);
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, ".rte");
  // Arcs add up in the writer until the last one of their source, and then the whole line is
  // written back once.
  KN_Write_Each_Reference(
      *writer.request->arc_refs, [&](KN_SourceFeature source, int32_t arc, bool last) {
        KN_ResultWriter_Assemble_Feature(writer, KN_Write_Read_Record(writer, channel, arc), false,
                                         {0, source.number});
        if (last)
          KN_Write_Back_Feature(writer, lines, KN_FTYPE_LINE, KN_SHAPE_POLYLINE, source.number);
      });
  delete_unwritten(writer, lines, KN_FTYPE_LINE);
}
