#include "writers/created_areas.h"

#include "glenvor/host_data.h"
#include "request/shape_changed.h"
#include "writers/area_overlay.h"
#include "writers/delete_features.h"
#include "writers/labels.h"

namespace {

constexpr int32_t kSplitArea = 1;  // the number of the area in its image, and of its first piece

// Makes a feature of every polygon that `wanted` and gives its number to take().
template <class Wanted, class Take>
void write_polygons(KN_ResultWriter& writer, KN_Class& areas, Wanted&& wanted, Take&& take) {
  KN_Write_Start(writer, areas);
  KN_Write_Each_Record(writer, ".poly", [&](int32_t polygon, const KN_ResultHeader& header) {
    if (!wanted(polygon, header)) return;
    KN_ResultWriter_Assemble_Feature(writer, header);
    KN_Write_Make_Feature(writer, KN_SHAPE_POLYGON);
    take(polygon);
  });
}

bool every_polygon(int32_t, const KN_ResultHeader&) {
  return true;
}

// Makes one feature of all pieces that an area covers alone, for own(source), and one of each piece
// that several cover, for the sink `shared`. Either may be empty: its pieces are passed over.
void write_pieces(KN_ResultWriter& writer, KN_Class& areas, const std::function<void(int32_t)>& own,
                  const KN_FeatureSink& shared) {
  KN_Write_Start(writer, areas);
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, ".poly");
  KN_RunIndex_Walk(*writer.request->polygon_runs, [&](const KN_Run& run, bool ends_group) {
    const bool is_shared = run.length > 1;
    if (is_shared ? !shared : !own) return;
    KN_ResultWriter_Assemble_Feature(writer,
                                     KN_Write_Read_Record(writer, channel, run.first->element));
    if (!is_shared && !ends_group) return;
    KN_Write_Make_Feature(writer, KN_SHAPE_POLYGON);
    KN_Write_Load_Polygon_Attributes_Areas_Areas(writer, run.first->element);
    is_shared ? shared(writer) : own(run.first->source);
  });
}

}  // namespace

// ---- From lines

void KN_Write_Areas_Create_From_Lines(KN_ResultWriter& writer, KN_Class& areas,
                                      const KN_FeatureSink& sink) {
  write_polygons(writer, areas, every_polygon, [&](int32_t) { sink(writer); });
}

void KN_Write_Labeled_Areas_Polygons(KN_ResultWriter& writer, KN_Class& areas,
                                     const KN_FeatureSink& sink) {
  write_polygons(writer, areas, every_polygon, [&](int32_t polygon) {
    writer.feature.id = KN_Write_Find_Labeled_Polygon(writer, polygon).output_id;
    KN_Write_Load_Label_Attributes(writer, polygon);
    sink(writer);
  });
}

bool KN_Write_Areas_Auto_Complete_New(KN_ResultWriter& writer, KN_Class& areas) {
  const KN_WritingMethods methods(writer, {writer.methods.z, KN_ADJUST_NONE, KN_ADJUST_NONE});
  const auto is_gap = [](int32_t, const KN_ResultHeader& header) { return header.uses() == 1; };
  bool added = false;
  write_polygons(writer, areas, is_gap, [&](int32_t) {
    KN_Write_Add_Feature(writer, areas);
    added = true;
  });
  return added;
}

// ---- From one area

void KN_Write_Areas_Split_Stage(KN_ResultWriter& writer, KN_Class& areas, const KN_Staging& staging,
                                KN_ADJUSTMENT_METHOD method) {
  // Inside the area only the lines have vertices.
  const KN_WritingMethods methods(
      writer, {.z = method, .m = method, .ids = method, .outruns_source = true});
  KN_Write_Start(writer, areas);
  const KN_ClassImage& image = *writer.images[0];
  const auto stage = [&](KN_SourceFeature piece) {
    KN_Write_Make_Feature(writer, KN_SHAPE_POLYGON);
    KN_ResultWriter_Load_Attributes(writer, image, KN_FTYPE_AREA, kSplitArea);
    if (piece.number > kSplitArea) {
      KN_Check(KN_Fid_Get_New(writer.context, &areas, &writer.feature.id));
      return KN_Write_Stage_Feature(writer, staging, KN_WRITE_ADD);
    }
    writer.feature.id = KN_Write_Find_Source(writer, KN_FTYPE_AREA, kSplitArea).id;
    const bool changed = KN_ResultWriter_Shape_Changed(writer, areas, kSplitArea, image);
    KN_Write_Stage_Feature(writer, staging, changed ? KN_WRITE_UPDATE : KN_WRITE_IF_CHANGED);
  };
  KN_Write_Each_Region(writer, false, stage, kSplitArea);
}

// ---- From the planar overlay of a class with itself

void KN_Write_Areas_Create_From_Areas_Replace(KN_ResultWriter& writer, KN_Class& areas) {
  const auto update = [&](int32_t source) {
    KN_Write_Update_Feature(writer, areas, KN_FTYPE_AREA, source);
  };
  write_pieces(writer, areas, update, KN_Sink_Add(areas));
  KN_Write_Delete_Unwritten_Features(areas, writer.images[0]->kind(KN_FTYPE_AREA).ids);
}

void KN_Write_Areas_Create_From_Areas_Stage(KN_ResultWriter& writer, KN_Class& areas,
                                            const KN_Staging& staging) {
  write_pieces(writer, areas, nullptr, KN_Sink_Stage(areas, staging));
}

void KN_Write_Areas_Create_From_Areas_Reload(KN_ResultWriter& writer, KN_Class& areas,
                                             const KN_Staging& staging) {
  const auto stage = [&](int32_t source) {
    writer.feature.id = KN_Write_Find_Source(writer, KN_FTYPE_AREA, source).id;
    KN_Write_Stage_Feature(writer, staging, KN_WRITE_IF_CHANGED);
  };
  write_pieces(writer, areas, stage, nullptr);
}
