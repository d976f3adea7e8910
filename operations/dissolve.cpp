// All areas of a cache melted into one feature, in one run.

#include "operations/dissolve.h"

#include "operations/frame.h"
#include "runtime/log.h"
#include "writers/dissolve.h"

namespace {

// Exactly this many segments are still accepted.
constexpr int64_t kMostCachedSegments = 30'000'000;

KN_BlockPtr<KN_ClassImage> load_cache(KN_Class& cls, knfeaturecache& cache) {
  KN_BlockPtr<KN_ClassImage> image = KN_New_Image(*cls.graph->context);
  image->keeps_boxes = true;
  const KN_FeatureClass description = KN_Class_Describe(cls);
  KN_ClassImage_Open_Tables(*image, *cls.graph, description.kind);
  // The cache is finished before the first feature is read back from it.
  knfeaturecache_Finish(cache);
  // Only the shapes matter to the dissolve, so attributes are left out of the image.
  while (const KN_Feature* area = knfeaturecache_Next_Feature(cache))
    KN_ClassImage_Add_Feature(*image, description, *area, {.attributes = KN_KeptAttributes::none});
  knfeaturecache_Release_Feature(cache);
  KN_ClassImage_Finish_Tables(*image);
  return image;
}

// Strips what the feature has from its sources before it is stored: the one result gets a fixed
// identifier and no parentage. The writer's feature is released only after the cache has taken it.
void add_to_cache(KN_ResultWriter& writer, knfeaturecache& cache) {
  writer.feature.id = 1;
  writer.feature.second_id = 0;
  writer.feature.parentage = nullptr;
  knfeaturecache_Add_Feature(cache, writer.feature);
  KN_ResultWriter_Release_Feature(writer);
}

}  // namespace

KN_Status KN_Areas_Dissolve_FeatureCache(KN_Class& cls, knfeaturecache& input,
                                         knfeaturecache& output) {
  return KN_Run_Operation([&] {
    if (KN_Log_Enabled())
      KN_Log_Print(KN_Log_Stream(), "--Dissolve: NumInputAreaSegments %lld\n",
                   static_cast<long long>(input.segments));
    // Tested before the slot is taken and the image is built, so a refusal costs nothing.
    if (input.segments > kMostCachedSegments) throw KN_STATUS_TOO_MANY_TO_DISSOLVE;
    KN_Context& context = *cls.graph->context;
    // The constructor with a slot number does not mark the context as busy, so this also works
    // inside a running operation.
    const KN_OperationSlot slot(context, 1);
    const auto image = load_cache(cls, input);

    const auto request = KN_New_Request(context);
    KN_Request_Setup(*request, KN_Setup::Areas_Dissolve_FeatureCache, {.images = {image.get()}});
    // Cleared after the setup and before the run, so that the run reports no steps into the
    // progress of a surrounding operation.
    request->control.StepsHook = nullptr;
    KN_Run_Request(*request);
    KN_Write_Areas_Dissolve_Into_Feature(
        *KN_New_Writer(*request, *image), cls,
        [&](KN_ResultWriter& writer) { add_to_cache(writer, output); });
  });
}
