#include "host/add_feature.h"

#include "host/error_features.h"
#include "host/graph.h"
#include "host/progress.h"
#include "host/shape_converters.h"
#include "runtime/log.h"
#include "runtime/thread_role.h"

namespace {

// What precedes every feature: counting it, and a look at the clock.
void begin_feature(KN_ClassImage& image, const KN_Feature& feature) {
  if (!feature.shape) throw KN_STATUS_NO_SHAPE;
  if (KN_Log_Enabled()) {
    const auto turn = KN_Host_Turn();  // images that tracks share have the operation's context
    ++image.context->counts.features_loaded;
  }
  if (image.counts_segments) {
    int32_t segments = 0;
    KN_Check(KN_Shape_Count_Segments(feature.shape, segments));
    image.segments += segments;
  }
  KN_ClassImage_Poll(image);
}

int32_t add_to_map(KN_ClassImage& image, const KN_FeatureClass& cls, int32_t kind,
                   const KN_Feature& feature, int32_t mode = 0) {
  KN_ImageKind& tables = image.kind(kind);
  return KN_IdMap_Add(tables.ids, {.class_number = cls.number,
                                   .id = feature.id,
                                   .second_id = feature.second_id,
                                   .part = feature.part,
                                   .first_record = tables.geometry.records + 1,
                                   .mode = mode});
}

void convert(KN_ClassImage& image, int32_t kind, const KN_Feature& feature,
             const KN_RecordSource& source, const KN_AddOptions& options) {
  KN_ImageTable& table = image.kind(kind).geometry;
  const bool keeps_flat_z = kind == KN_FTYPE_AREA && options.attributes != KN_KeptAttributes::none;
  if (kind == KN_FTYPE_POINT)
    KN_ClassImage_Convert_Points(image, table, feature.shape, source);
  else if (options.zone)
    KN_ClassImage_Convert_Arcs_Buffer_Zone(image, table, feature.shape, feature.parentage, source,
                                           *options.zone, keeps_flat_z);
  else if (kind == KN_FTYPE_AREA && !options.takes_open_rings)
    KN_ClassImage_Convert_Rings(image, table, feature.shape, feature.parentage, source,
                                keeps_flat_z);
  else
    KN_ClassImage_Convert_Arcs(image, table, feature.shape, feature.parentage, source,
                               keeps_flat_z);
}

}  // namespace

void KN_ClassImage_Poll(KN_ClassImage& image) {
  KN_Interrupt_Poll(*image.context, image.graph);
}

KN_FeatureClass KN_Class_Describe(KN_Class& cls) {
  int32_t number = 0;
  KN_Check(KN_Graph_Get_Class_Number(*cls.graph, cls, number));
  return KN_Class_Describe(cls, number);
}

KN_FeatureClass KN_Class_Describe(KN_Class& cls, int32_t number) {
  KN_FeatureClass described{.number = number, .kind = 0, .weight = 0, .xy_rank = 0};
  described.kind = KN_Class_Kind(cls.name.type);
  KN_Check(KN_Class_Get_Weight_And_Rank(cls, described.weight, described.xy_rank));
  return described;
}

void KN_ClassImage_Note_Shape_Type(KN_ClassImage& image, const KN_FeatureClass& cls,
                                   const int32_t* shape) {
  int32_t kind = 0;
  KN_Check(KN_Shape_Get_Basic_Type(shape[0], kind));
  if (!image.graph || KN_ThisThread.on_track) return;
  if (KN_ClassName* entry = KN_Graph_Class_Entry(*image.graph, cls.number))
    entry->shape_type = kind;
}

int32_t KN_ClassImage_Add_Feature(KN_ClassImage& image, const KN_FeatureClass& cls,
                                  const KN_Feature& feature, const KN_AddOptions& options) {
  begin_feature(image, feature);
  if (cls.kind < KN_FTYPE_AREA || cls.kind > KN_FTYPE_POINT_ERROR) return 0;
  if (cls.kind > KN_FTYPE_POINT)
    return KN_ClassImage_Add_Error_Feature(image, feature, cls.kind, cls.weight, cls.xy_rank);

  const int32_t number = add_to_map(image, cls, cls.kind, feature, options.mode);
  if (cls.kind == KN_FTYPE_POINT && options.attributes != KN_KeptAttributes::none)
    KN_ClassImage_Note_Shape_Type(image, cls, feature.shape);
  convert(image, cls.kind, feature,
          {number, cls.weight, cls.xy_rank, {options.values[0], options.values[1]}}, options);
  if (options.attributes == KN_KeptAttributes::first_row)
    KN_ClassImage_Write_Packed_Attributes(image, feature, cls.kind, number);
  else if (options.attributes == KN_KeptAttributes::all_rows)
    KN_ClassImage_Add_Attribute_Rows(image, feature, number);
  return number;
}

void KN_ClassImage_Add_Error(KN_ClassImage& image, int32_t kind, int32_t number,
                             const KN_Feature& feature, double weight) {
  begin_feature(image, feature);
  KN_ImageTable& table = image.kind(kind).geometry;
  const KN_RecordSource source{number, weight, 1, {}};
  if (kind == KN_FTYPE_POINT_ERROR)
    KN_ClassImage_Convert_Points(image, table, feature.shape, source);
  else if (kind == KN_FTYPE_AREA_ERROR)
    KN_ClassImage_Convert_Rings(image, table, feature.shape, feature.parentage, source);
  else
    KN_ClassImage_Convert_Arcs(image, table, feature.shape, feature.parentage, source);
}

int32_t KN_ClassImage_Add_Line_Parts(KN_ClassImage& image, const KN_FeatureClass& cls,
                                     const KN_Feature& feature, KN_PartIndex& index) {
  begin_feature(image, feature);
  add_to_map(image, cls, KN_FTYPE_LINE, feature);
  const int32_t number = add_to_map(image, cls, KN_FTYPE_POINT, feature);
  KN_ClassImage_Convert_Line_Parts(image, feature.shape, feature.parentage,
                                   {number, cls.weight, cls.xy_rank, {}}, index);
  KN_ClassImage_Write_Packed_Attributes(image, feature, KN_FTYPE_LINE, number);
  return number;
}

int32_t KN_ClassImage_Add_Point_Parts(KN_ClassImage& image, const KN_FeatureClass& cls,
                                      const KN_Feature& feature, KN_PartIndex& index) {
  begin_feature(image, feature);
  const int32_t number = add_to_map(image, cls, KN_FTYPE_POINT, feature);
  KN_ClassImage_Note_Shape_Type(image, cls, feature.shape);
  KN_ClassImage_Convert_Point_Parts(image, feature.shape, {number, cls.weight, cls.xy_rank, {}},
                                    index);
  KN_ClassImage_Write_Packed_Attributes(image, feature, KN_FTYPE_POINT, number);
  return number;
}
