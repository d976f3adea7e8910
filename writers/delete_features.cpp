#include "writers/delete_features.h"

#include "glenvor/host_data.h"
#include "host/error_features.h"
#include "writers/graph_class.h"

namespace {

constexpr int32_t kSplitLines = 4;  // types of classes
constexpr int32_t kAreaErrors = 10;

// Hosts delete by the second identifier.
void delete_feature(KN_Class& cls, const KN_IdEntry& entry) {
  KN_Check(KN_Class_Delete_Feature(&cls, entry.second_id));
}

void delete_unwritten(KN_Class& cls, KN_IdMap& map, const KN_IdEntry& entry) {
  delete_feature(cls, entry);
  KN_IdMap_Remove(map, entry.class_number, entry.id);
}

void delete_errors(const KN_ResultWriter& writer, int32_t kind) {
  const KN_ClassImage& image = *writer.images[0];
  for (const KN_IdEntry& entry : image.kind(kind).ids.entries)
    if (entry.has_key) delete_feature(*image.errors->kinds[kind - KN_FTYPE_AREA_ERROR].cls, entry);
}

}  // namespace

void KN_Write_Delete_Unwritten_Features(KN_Graph& graph, KN_IdMap& map, bool spares_split_lines) {
  KN_GraphClass cls(graph);
  for (const int32_t number : KN_IdMap_In_Key_Order(map)) {
    const KN_IdEntry& entry = *KN_IdMap_Find_Record(map, number);
    cls.open(entry.class_number);
    const int32_t type = cls->name.type;
    const bool spared = type == kAreaErrors || (spares_split_lines && type == kSplitLines);
    if (!spared) delete_unwritten(*cls, map, entry);
  }
  cls.close();
}

void KN_Write_Delete_Unwritten_Features(KN_Class& cls, KN_IdMap& map) {
  for (const int32_t number : KN_IdMap_In_Key_Order(map))
    delete_unwritten(cls, map, *KN_IdMap_Find_Record(map, number));
}

void KN_Write_Delete_Class_Features(const KN_ResultWriter& writer, KN_Class& cls,
                                    int32_t class_number) {
  KN_FTYPE kind{};
  if (!KN_Class_Get_FeatureType(&cls, &kind).ok() || kind > KN_FTYPE_POINT)
    throw KN_STATUS_NO_FEATURE_KIND;
  const KN_IdMap& map = writer.images[0]->kind(kind).ids;
  for (const int32_t number : KN_IdMap_In_Key_Order(map)) {
    const KN_IdEntry& entry = *KN_IdMap_Find_Record(map, number);
    if (entry.class_number == class_number) delete_feature(cls, entry);
  }
}

void KN_Write_Delete_Line_Error_Features(const KN_ResultWriter& writer) {
  delete_errors(writer, KN_FTYPE_LINE_ERROR);
}

void KN_Write_Delete_Point_Error_Features(const KN_ResultWriter& writer) {
  delete_errors(writer, KN_FTYPE_POINT_ERROR);
}
