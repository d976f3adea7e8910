#include "writers/delete_features.h"

#include "glenvor/host_data.h"
#include "host/error_features.h"
#include "writers/graph_class.h"

namespace {

constexpr int32_t kCrossingMark = 1;

// Hosts delete by the second identifier.
void delete_feature(KN_Class& cls, const KN_IdEntry& entry) {
  KN_Check(KN_Class_Delete_Feature(&cls, entry.second_id));
}

void delete_unwritten(KN_Class& cls, KN_IdMap& map, const KN_IdEntry& entry) {
  delete_feature(cls, entry);
  KN_IdMap_Remove(map, entry.class_number, entry.id);
}

// Gives each feature of the map that is not spared to remove(class, entry).
template <class Remove>
void remove_unwritten(KN_Graph& graph, KN_IdMap& map, bool keeps_split_lines, Remove&& remove) {
  KN_GraphClass cls(graph);
  for (const int32_t number : KN_IdMap_In_Key_Order(map)) {
    const KN_IdEntry& entry = *KN_IdMap_Find_Record(map, number);
    cls.open(entry.class_number);
    const int32_t type = cls->name.type;
    if (type == KN_CLASS_AREA_ERRORS || (keeps_split_lines && type == KN_CLASS_ARCS)) continue;
    remove(*cls, entry);
    KN_IdMap_Remove(map, entry.class_number, entry.id);
  }
  cls.close();
}

}  // namespace

void KN_Write_Delete_Unwritten_Features(KN_Graph& graph, KN_IdMap& map, bool keeps_split_lines) {
  remove_unwritten(graph, map, keeps_split_lines, delete_feature);
}

void KN_Write_Delete_Unwritten_Features_Tiled(KN_Graph& graph, KN_IdMap& map,
                                              bool keeps_split_lines, KN_PairSet& deferred) {
  remove_unwritten(graph, map, keeps_split_lines, [&](KN_Class& cls, const KN_IdEntry& entry) {
    if (entry.part == kCrossingMark)
      deferred.emplace(entry.class_number, entry.second_id);
    else
      delete_feature(cls, entry);
  });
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

void KN_Write_Delete_Error_Features(const KN_ErrorKind& errors) {
  for (const KN_LoadedError& error : errors.loaded)
    if (!error.stays) KN_Check(KN_Class_Delete_Feature(errors.cls, error.second_id));
}
