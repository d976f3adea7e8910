#include "writers/area_overlay.h"

#include <utility>
#include <vector>

#include "ovproc/base/class_list.h"
#include "tiling/base/parallel_features.h"

namespace {

// Adds the row of an area of either layer.
void load_source(KN_ResultWriter& writer, int32_t layer, int32_t source) {
  const KN_ClassImage& image = *writer.images[layer == 1 ? 0 : 1];
  KN_ResultWriter_Load_Attributes(writer, image, KN_FTYPE_AREA, source);
}

// Hands the polygons of a planar result, one by one and with their rows, to take().
template <class Take>
void write_polygons(KN_ResultWriter& writer, KN_Class& output, Take&& take) {
  KN_Write_Start(writer, output);
  KN_Write_Each_Record(writer, ".poly", [&](int32_t polygon, const KN_ResultHeader& header) {
    KN_ResultWriter_Assemble_Feature(writer, header);
    KN_Write_Make_Feature(writer, KN_SHAPE_POLYGON);
    KN_Write_Load_Polygon_Attributes_Areas_Areas(writer, polygon);
    take();
  });
}

// Collects the sources of the polygon at whose first reference it starts; answers the next one's.
const KN_RefRecord* collect_sources(const KN_RefRecord* first,
                                    std::vector<KN_SourceFeature>& sources) {
  sources.clear();
  const KN_RefRecord* ref = first;
  for (; ref && ref->same_lead(*first); ref = KN_RefTable::after(ref))
    if (ref->layer != kTileLayer) sources.push_back({ref->layer, ref->source});
  return ref;
}

template <class Take>
void each_planar_area(KN_ResultWriter& writer, const KN_AreaWalk& walk, Take&& take) {
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, ".poly");
  const auto assemble = [&](const KN_RefRecord& ref) {
    const int32_t record = ref.element + walk.starts_with_outside;
    KN_ResultWriter_Assemble_Feature(writer, KN_Write_Read_Record(writer, channel, record));
  };
  std::vector<KN_SourceFeature> sources;
  if (walk.multi_part) {
    return KN_RunIndex_Walk(*writer.request->polygon_runs, [&](const KN_Run& run, bool ends_group) {
      collect_sources(run.first, sources);
      if (sources.empty()) return;
      assemble(*run.first);
      if (ends_group) take(sources);
    });
  }
  for (const KN_RefRecord* ref = writer.request->polygon_refs->first(); ref;) {
    const KN_RefRecord& first = *std::exchange(ref, collect_sources(ref, sources));
    if (sources.empty()) continue;
    assemble(first);
    take(sources);
  }
}

template <class Take>
void each_region_area(KN_ResultWriter& writer, bool multi_part, Take&& take) {
  const KN_WritingMethods methods(writer, KN_METHODS_FROM_SOURCE);
  const auto take_one = [&](KN_SourceFeature source) { take({&source, 1}); };
  if (multi_part) return KN_Write_Each_Region(writer, false, take_one);

  const std::vector<KN_SourceFeature> sources = KN_Write_Load_Region_Sources(writer);
  KN_Write_Each_Record(writer, ".reg", [&](int32_t, const KN_ResultHeader& header) {
    const KN_SourceFeature source = KN_Write_Region_Source(sources, header.label);
    KN_ResultWriter_Assemble_Feature(writer, header, false, source);
    take_one(source);
  });
}

void write_areas(KN_ResultWriter& writer, const KN_AreaWalk& walk, const KN_FeatureSink& sink) {
  KN_Write_Each_Area(writer, walk, [&](KN_AreaSources sources) {
    KN_Write_Load_Area_Rows(writer, sources);
    sink(writer);
  });
}

void write_gaps(KN_ResultWriter& writer, KN_Class& output) {
  KN_Write_Each_Gap(writer, false, [&](int32_t, const KN_ResultHeader& header) {
    KN_ResultWriter_Assemble_Feature(writer, header);
    KN_Write_Make_Feature(writer, KN_SHAPE_POLYGON);
    KN_Write_Add_Feature(writer, output);
  });
}

}  // namespace

void KN_Write_Areas_Overlay_Planar_SinglePart(KN_ResultWriter& writer, KN_Class& output) {
  write_polygons(writer, output, [&] { KN_Write_Add_Feature(writer, output); });
}

void KN_Write_Areas_Overlay_Planar_MultiPart(KN_ResultWriter& writer, KN_Class& output) {
  KN_Write_Start(writer, output);
  write_areas(writer, {.planar = true, .multi_part = true}, KN_Sink_Add(output));
  write_gaps(writer, output);
}

void KN_Write_Areas_Overlay_NonPlanar_SinglePart(KN_ResultWriter& writer, KN_Class& output) {
  KN_Write_Start(writer, output);
  KN_Write_Areas_Overlay_NonPlanar(writer, false, KN_Sink_Add(output));
}

void KN_Write_Areas_Overlay_NonPlanar_MultiPart(KN_ResultWriter& writer, KN_Class& output) {
  KN_Write_Start(writer, output);
  KN_Write_Areas_Overlay_NonPlanar(writer, true, KN_Sink_Add(output));
}

void KN_Write_Areas_Overlay_NonPlanar(KN_ResultWriter& writer, bool multi_part,
                                      const KN_FeatureSink& sink) {
  write_areas(writer, {.planar = false, .multi_part = multi_part}, sink);
}

void KN_Write_Areas_Overlay_Final(KN_ResultWriter& writer, KN_Class& output) {
  KN_Write_Start(writer, output);
  write_gaps(writer, output);
}

void KN_Write_Areas_Clip_With_MBR(KN_ResultWriter& writer, KN_Class& cls,
                                  const KN_FeatureClass& staged) {
  write_polygons(writer, cls, [&] {
    writer.feature.id = KN_Track_Next_Number(cls);
    writer.feature.second_id = 0;
    KN_ClassImage_Add_Feature(*writer.images[2], staged, writer.feature);
    KN_ResultWriter_Release_Feature(writer);
  });
}

void KN_Write_Load_Polygon_Attributes_Areas_Areas(KN_ResultWriter& writer, int32_t polygon) {
  const KN_RefRecord* ref = SkipList_Find_Id(*writer.request->polygon_refs, polygon);
  for (; ref && ref->element == polygon; ref = KN_RefTable::after(ref))
    load_source(writer, ref->layer, ref->source);
}

void KN_Write_Each_Area(KN_ResultWriter& writer, const KN_AreaWalk& walk,
                        const std::function<void(KN_AreaSources sources)>& take) {
  const auto make_and_take = [&](KN_AreaSources sources) {
    KN_Write_Make_Feature(writer, KN_SHAPE_POLYGON);
    take(sources);
  };
  walk.planar ? each_planar_area(writer, walk, make_and_take)
              : each_region_area(writer, walk.multi_part, make_and_take);
}

// The references lie in the order of the polygons.
void KN_Write_Each_Gap(KN_ResultWriter& writer, bool starts_with_outside,
                       const std::function<void(int32_t record, const KN_ResultHeader&)>& take) {
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, ".poly");
  const KN_RefRecord* ref = writer.request->polygon_refs->first();
  KN_ResultHeader header;
  for (int32_t record = 1;; ++record) {
    const int32_t polygon = record - starts_with_outside;
    while (ref && (ref->element < polygon || ref->layer == kTileLayer))
      ref = KN_RefTable::after(ref);
    if (ref && ref->element == polygon) continue;
    if (!KN_ResultWriter_Read_Header(writer, channel, record, header)) return;
    take(record, header);
  }
}

void KN_Write_Load_Area_Rows(KN_ResultWriter& writer, KN_AreaSources sources) {
  for (const KN_SourceFeature source : sources) load_source(writer, source.layer, source.number);
}
