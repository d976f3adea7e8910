/*
 * Keeps scratch images in slots of a context, and runs and writes the polygons that pass through
 * them. A work image opens its table and slot at first use, takes features under numbers of its
 * own, and must be finished before a run reads it. What a run yields goes through a writer to a
 * sink, which stages it in another image or keeps it among the operation's buffers. Each feature
 * set up leaves its tolerance in the pass, so that the union of a few planar buffers can run at
 * the least of them.
 */
#include "buffer/passes/steps.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "host/mbr.h"
#include "host/shape_measures.h"
#include "request/runs.h"
#include "runtime/channels.h"

namespace {

// The bound is inclusive: buffers with exactly 1,000 segments together still go into the single
// run.
constexpr int64_t kFewSegments = 1'000;

// The inside of a ring is its right. On a globe, what a later zone grows, a band too, covers that
// already, and what it shrinks has nothing to lose on the left.
OvBufferSide needed_side(const KN_BufferOperation& op, const KN_AreaOutlining& how) {
  if (how.outer_side_only) return OvBufferSide::left;
  if (!op.globe || how.zone.first()) return OvBufferSide::full;
  // On a later zone of a globe, a distance of -5 needs the right side only, but the left when the
  // overlay erases.
  const bool grows = how.values.distance > 0 || op.options.overlay == KN_OPTION_ERASE;
  return grows ? OvBufferSide::left : OvBufferSide::right;
}

}  // namespace

KN_WorkImage::KN_WorkImage(KN_Context& context, KN_Graph& graph, KN_FTYPE kind)
    : context_(context),
      graph_(graph),
      kind_(kind),
      former_slot_(KN_ChannelCache_Current_Slot(context)) {}

KN_WorkImage::~KN_WorkImage() {
  renew();
  if (former_slot_ > 0) KN_ChannelCache_Select(context_, former_slot_);
}

// The slot is this one's exactly while there is an image. Results of a run in another may be on
// their way into the image, so that one stays current.
void KN_WorkImage::open() {
  auto image = KN_New_Image(context_);
  const int32_t current = KN_ChannelCache_Current_Slot(context_);
  slot_ = KN_ChannelCache_First_Free_Slot(context_);
  if (KN_ChannelCache_Create(context_, slot_) < 0) throw KN_STATUS_CHANNEL_OPEN;
  try {
    KN_ClassImage_Open_Tables(*image, graph_, kind_);
  } catch (...) {
    // image_ is still empty here, so renew() would pass the slot over; it has to be given back on
    // the spot.
    KN_ChannelCache_Destroy(context_, slot_);
    throw;
  }
  if (current > 0) KN_ChannelCache_Select(context_, current);
  image_ = std::move(image);
}

void KN_WorkImage::renew() {
  if (!image_) return;
  // An empty image_ makes a second renewal, or the destructor's, do nothing. The next use opens
  // afresh, in whichever slot is the first free one then.
  image_.reset();
  KN_ChannelCache_Destroy(context_, slot_);
}

KN_ClassImage& KN_WorkImage::operator*() {
  if (!image_) open();
  return *image_;
}

int32_t KN_WorkImage::records() const {
  // With 4 records in the table the answer is 3. An image that was never used answers 0 and is not
  // opened for the question.
  return image_ ? image_->kind(kind_).geometry.records - 1 : 0;  // without the header
}

void KN_WorkImage::add(const KN_FeatureClass& cls, const KN_Feature& feature,
                       const int32_t (&tags)[2]) {
  KN_ClassImage& image = **this;
  KN_Feature numbered = feature;
  // Only the copy is numbered, so the caller's feature keeps its identifier. With a count of 2 the
  // next one added becomes 3.
  numbered.id = image.kind(kind_).ids.count() + 1;
  KN_ClassImage_Add_Feature(
      image, {cls.number, kind_, cls.weight, cls.xy_rank}, numbered,
      {.attributes = KN_KeptAttributes::none, .values = {tags[0], tags[1]}, .zone = 0});
}

KN_ClassImage& KN_WorkImage::finish() {
  // Comes first because it may open the image, which sets the slot selected next. An image to
  // which nothing was added is thus finished as an empty one.
  KN_ClassImage& image = **this;
  KN_ChannelCache_Select(context_, slot_);
  KN_ClassImage_Finish_Tables(image);
  return image;
}

// ---- A feature

KN_BufferValues KN_Buffer_Set_Up_Feature(const KN_Graph& graph, KN_Context& context,
                                         KN_BufferPass& pass, const KN_Feature& feature,
                                         const KN_BufferValues& given, bool is_red) {
  KN_BufferValues values =
      KN_Buffer_Get_Feature_Params(graph, context, feature, given).value_or(given);
  // The sign goes before the ratio is applied, and the numbers are checked after both, so the
  // chord height is fitted to the zone's distance and not the feature's. In a pass that only
  // grows, -20 at a ratio of 0.5 becomes 10.
  if (pass.only_grows) values.distance = std::abs(values.distance);
  values.distance *= pass.zone.ratio;
  KN_Buffer_Require_Numbers(values);
  KN_Mbr box = KN_EMPTY_MBR;
  if (is_red && context.buffer.globe) KN_Mbr_Expand_By_Shape(box, feature);
  values.tolerance = pass.zone.tolerance_factor *
                     KN_Buffer_Adjust_Chord_Height(graph, context, values,
                                                   {KN_Mbr_Is_Empty(box) ? nullptr : &box});
  // After features with 0.01 and 0.004 the pass holds 0.004.
  pass.least_tolerance = std::min(pass.least_tolerance, values.tolerance);
  return values;
}

void KN_Buffer_Load_Feature(KN_WorkImage& image, KN_FeatureClass cls, const KN_Feature& feature) {
  // Without this the former feature would stay in the image beside the new one. The flag is set
  // afterwards because renewing drops the image that carries it.
  image.renew();
  (*image).keeps_boxes = true;
  image.add(cls, feature);
  image.finish();
}

// ---- Runs

KN_StretchRun::KN_StretchRun(const KN_BufferOperation& op, KN_WorkImage& feature, KN_Setup setup,
                             bool no_clean)
    : context(*(*feature).context),
      results(context, KN_ChannelCache_First_Free_Slot(context)),
      request(KN_New_Request(context)) {
  KN_ClassImage_Poll(*feature);
  // The image is taken as it stands and not finished here, so it must come in finished, as
  // KN_Buffer_Load_Feature leaves it.
  KN_Request_Setup(*request, setup, {.images = {&*feature}, .option = op.options.planarity});
  request->control.SkipDelooping = no_clean;
  request->control.CounterData = &context;
}

void KN_Buffer_Draw_Area_Stretch(const KN_BufferOperation& op, const KN_AreaOutlining& how,
                                 const KN_Stretch& stretch, KN_WorkImage& feature,
                                 const KN_BufferSink& sink, bool host_numbers,
                                 std::vector<OvCoord>* vertices) {
  // Stays alive to the end of the function, since the writer still needs the request and the
  // results in its slot.
  const KN_StretchRun run(op, feature, KN_Setup::Buffer_Areas_Raw, how.no_clean);
  KN_Check(Ovproc_Buffer_Areas(run.request->control, how.values, stretch, how.zone.last,
                               needed_side(op, how), vertices));
  KN_Write_Buffer_Outlines(*KN_New_Writer(*run.request, *feature), op.target,
                           {.if_empty = KN_STATUS_RESULT_RECORD, .host_numbers = host_numbers},
                           KN_Write_Context_Methods(run.context), sink);
}

KN_BufferRun KN_Buffer_Dissolve_Image(KN_WorkImage& image, KN_Setup setup, double tolerance,
                                      std::initializer_list<int32_t> retried) {
  // Two rounds at most. The second starts from a new request, and if it fails too, its status is
  // thrown whatever the code.
  for (bool overloaded = false;; overloaded = true) {
    KN_BufferRun request = KN_New_Request(*(*image).context);
    KN_Request_Setup(*request, setup, {.images = {&image.finish()}, .tolerance = tolerance});
    request->control.UFGridOverload = overloaded;
    if (overloaded) request->control.CrackRetryMode = OV_RETRY_WITH_TOLERANCE;
    const KN_RefusalWatch watch;
    const KN_Status status = KN_Request_Run(*request);
    if (status.ok()) return request;
    // Only a listed code earns the second round, and not when the watch, set up just before the
    // run, saw the host refuse.
    if (!std::ranges::count(retried, status.code) || watch.host_refused() || overloaded)
      throw status;
  }
}

void KN_Buffer_Write(const KN_BufferOperation& op, KN_OverlayRequest& run,
                     const KN_BufferWriting& writing, const KN_BufferSink& sink) {
  KN_ClassImage* const* images = run.control.LayerImage;
  KN_Write_Buffer_Areas(*KN_New_Writer(run, *images[0], images[1]), op.target, writing, sink);
}

KN_BufferWriting KN_Buffer_By_Parts(const KN_BufferOperation& op, KN_AttributeRow** rows) {
  return {.one_feature = op.options.multi_part(), .if_empty = KN_STATUS_EMPTY_BUFFER, .rows = rows};
}

// ---- Sinks

KN_BufferSink KN_Buffer_Stage(const KN_BufferOperation& op, KN_WorkImage& image) {
  // The sink refers to the operation and the image, so both must outlive it.
  return [&](KN_Feature& feature) { image.add(op.staged, feature); };
}

void KN_Buffer_Keep(KN_BufferOperation& op, const KN_Feature& buffer, const KN_Feature* source) {
  KN_Feature kept = buffer;
  // With a largest identifier of 7 the buffer becomes 8. The alias below is entered under this new
  // number.
  if (op.options.planar()) kept.id = op.buffers->largest_id + 1;
  knfeaturecache_Add_Feature(*op.buffers, kept, KN_CACHE_BUFFER);
  if (source)
    KN_FidAliasMap_Insert_Resolved(*op.ids.previous, *op.ids.current, kept.id, source->id);
}

bool KN_Buffer_Dissolve_Few(KN_BufferOperation& op, KN_BufferPass& pass, KN_STATUS if_empty) {
  if (op.buffers->segments > kFewSegments || op.buffers->features == 0) return false;
  KN_WorkImage pieces(op.context, op.graph);
  KN_Buffer_Each_Feature(*op.buffers,
                         [&](const KN_Feature& piece) { pieces.add(op.staged, piece); });
  const KN_BufferRun run =
      KN_Buffer_Dissolve_Image(pieces, KN_Setup::Buffer_Band_Dissolve, pass.least_tolerance);
  // Exchanged only once the run has succeeded, so a failing run leaves the old pieces in place.
  // They were copied into the image before, and the sink below fills the new cache.
  op.buffers = KN_Buffer_New_Cache(op);
  KN_BufferWriting writing = KN_Buffer_By_Parts(op);
  writing.host_numbers = false;
  writing.if_empty = if_empty;
  KN_Buffer_Write(op, *run, writing,
                  [&](KN_Feature& buffer) { KN_Buffer_Keep(op, buffer, nullptr); });
  return pass.direct = true;
}
