#include "buffer/passes/tracks.h"

#include <algorithm>
#include <utility>

#include "host/shape_measures.h"
#include "platform/machine.h"
#include "runtime/log.h"
#include "tiling/dispatch.h"
#include "tiling/tracks.h"

namespace {

constexpr int32_t kTupleWords = 3;

// What the tracks share under the action lock. The result of a stretch is its taker's alone.
class Stretches {
 public:
  explicit Stretches(std::size_t count) : results(count) {}

  bool take(std::size_t& number) {
    const KN_LockGuard action(KN_ActionLock);
    number = next_++;
    return number < results.size();
  }
  void give_up() {
    const KN_LockGuard action(KN_ActionLock);
    next_ = results.size();
  }

  std::vector<std::vector<KN_KeptShape>> results;

 private:
  std::size_t next_ = 0;
};

}  // namespace

KN_KeptShape::KN_KeptShape(const KN_Feature& feature)
    : shape_(feature.shape, feature.shape + KN_Shape_Read_Layout(feature.shape).words) {
  if (const int32_t* block = feature.parentage)
    parentage_.assign(block, block + 1 + int64_t{kTupleWords} * block[0]);
}

KN_Feature KN_KeptShape::feature() {
  KN_Feature feature;
  feature.shape = shape_.data();
  feature.parentage = parentage_.empty() ? nullptr : parentage_.data();
  return feature;
}

void KN_KeptShape::mirror(double sum) {
  KN_Check(KN_Shape_Mirror_X(shape_.data(), sum));
  if (parentage_.empty()) return;
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape_.data());
  const std::span starts(shape_.data() + layout.starts, layout.parts);
  const std::span tuples(reinterpret_cast<KN_ParentageTuple*>(parentage_.data() + 1),
                         parentage_[0]);
  for (KN_ParentageTuple& tuple : tuples) {
    const auto part =
        static_cast<int32_t>(std::ranges::lower_bound(starts, tuple.first) - starts.begin()) - 1;
    if (part < 0) continue;
    const int32_t end = KN_Shape_Part_End(shape_.data(), layout, part);
    tuple.first = starts[part] + 1 + end - (tuple.first + tuple.segments);
  }
  std::ranges::stable_sort(tuples, {}, &KN_ParentageTuple::first);
}

KN_BufferTrackChoice::KN_BufferTrackChoice(KN_BufferOperation& op,
                                           int32_t (*for_cores)(int32_t cores)) {
  if (!KN_Registry_Get_Parallel() && op.context.settings.parallel_factor != KN_ALL_PROCESSORS)
    return;
  const int32_t logical = machine_processors();
  const int32_t cores = machine_hyper_threading() ? logical / 2 : logical;
  op.tracks = for_cores(cores);
  if (!KN_Log_Enabled()) return;
  KN_Log_Print(KN_Log_Stream(),
               "\n-- NumLogicalCPUs %d\n-- NumPhysicalCPUs %d\n-- NumStretchTracks %d\n", logical,
               cores, op.tracks);
  KN_Check(KN_LogFile_Open_Tracks(op.tracks));
  logs_ = op.tracks;
}

KN_BufferTrackChoice::~KN_BufferTrackChoice() {
  KN_LogFile_Close_Tracks(logs_);
}

void KN_BufferTracks_Run(KN_BufferOperation& op, const KN_Feature& feature, KN_FTYPE kind,
                         const KN_StretchTable& stretches, const KN_DrawStretch& draw,
                         const KN_BufferSink& sink, const KN_BandCheck* check) {
  if (stretches.empty()) return;
  Stretches shared(stretches.size());
  KN_BufferWriting writing = KN_Buffer_By_Parts(op);
  writing.host_numbers = false;

  const auto run_track = [&](int32_t track) {
    const KN_TrackContext context(op.context);
    context->buffer.tolerance_override = op.context.buffer.tolerance_override;
    KN_WorkImage outlines(*context, kOutlineSlot, op.graph);
    KN_WorkImage image(*context, kFeatureSlot, op.graph, kind);
    KN_Buffer_Load_Feature(image, op.source, feature);
    const auto bands_of = [&](const KN_Stretch& stretch, const KN_DrawStretch& draw) {
      outlines.renew();
      draw(track, stretch, image, outlines);
      const KN_BufferRun run =
          KN_Buffer_Dissolve_Image(outlines, KN_Setup::Buffer_Dissolve, {OV_CRACK_OVERFLOW});
      std::vector<KN_KeptShape> bands;
      KN_Buffer_Write(op, *run, writing, [&](KN_Feature& band) { bands.emplace_back(band); });
      return bands;
    };
    const auto passes = [&](KN_KeptShape& band) { return check->passes(track, band.feature()); };
    for (std::size_t number = 0; shared.take(number);) {
      std::vector<KN_KeptShape>& bands = shared.results[number];
      bands = bands_of(stretches[number], draw);
      if (check && !std::ranges::all_of(bands, passes))
        bands = bands_of(stretches[number], check->draw_again);
    }
    const KN_LockGuard action(KN_ActionLock);
    op.context.buffer.counts += context->buffer.counts;
  };
  const auto count = static_cast<int32_t>(std::clamp<std::size_t>(op.tracks, 1, stretches.size()));
  KN_Tracks_Run(count, KN_TrackReport::Stretches, [&](int32_t track) {
    try {
      run_track(track);
    } catch (...) {
      shared.give_up();
      throw;
    }
  });

  for (std::vector<KN_KeptShape>& bands : shared.results)
    for (KN_KeptShape& band : std::exchange(bands, {})) {
      KN_Feature polygon = band.feature();
      sink(polygon);
    }
}
