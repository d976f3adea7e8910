// The steps of a buffer that a host can take by themselves: one class of lines, one run, one
// writer.

#include "buffer/frame.h"
#include "buffer/outline/runs.h"
#include "glenvor/buffers.h"
#include "host/progress.h"
#include "ovproc/run/run.h"
#include "runtime/lent_value.h"
#include "runtime/log.h"
#include "writers/dissolve.h"
#include "writers/element_overlay.h"
#include "writers/line_overlay.h"

namespace {

constexpr int32_t kSteps = 16;

// What tells the operations apart beside their processor. Everything else is the same sequence of
// steps in run.
struct SingleRun {
  KN_FTYPE kind;  // as which the lines are loaded, and of the output
  KN_Setup setup;
  void (*write)(KN_ResultWriter& writer, KN_Class& output);
};

// Fits the dissolve writer to the signature that SingleRun wants, by making its third argument
// from the output.
void write_one_area(KN_ResultWriter& writer, KN_Class& output) {
  KN_Write_Areas_Dissolve_Into_Feature(writer, output, KN_Sink_Add(output));
}

// Raw buffer and copy load the same kind with the same setup. They differ in the writer here and
// in the processor that is handed to run.
constexpr SingleRun kRawBuffer{KN_FTYPE_LINE, KN_Setup::Copy_Lines, KN_Write_Generated_Lines};
constexpr SingleRun kDissolve{KN_FTYPE_AREA, KN_Setup::Buffer_Dissolve, write_one_area};
constexpr SingleRun kCopy{KN_FTYPE_LINE, KN_Setup::Copy_Lines,
                          KN_Write_Lines_Overlay_Areas_SinglePart};

using Processor = std::function<KN_Status(const OverlayControlData& request)>;

// The options are checked after the classes.
KN_Status run(const SingleRun& single, const KN_Mbr* area, KN_Class* input, KN_Class* output,
              const Processor& process, const KN_BufferOptions& options = {},
              const std::optional<KN_BufferEllipsoid>& ellipsoid = {}) {
  return KN_Run_Operation([&] {
    KN_Log_Operation_Banner(nullptr);
    const std::optional<OvGlobe> globe = KN_Buffer_Choose_Globe(ellipsoid, area);
    // The input is a class of lines for all three operations, even for the dissolve, whose output
    // has to be areas.
    KN_Require_Kind(KN_Required(input), KN_FTYPE_LINE);
    KN_Require_Kind(KN_Required(output), single.kind);
    KN_Buffer_Choose_Options(options);
    KN_Context& context = *input->graph->context;
    const KN_OperationSlot slot(context);
    // The context gets a pointer to the local globe, or null without one. Being declared after the
    // globe, this object is destroyed before it, so the globe outlives the loan.
    const KN_LentValue<const OvGlobe*> marked(context.buffer.globe, globe ? &*globe : nullptr);
    // The kind in the table decides how the input is loaded: for an area output the lines are
    // taken as areas, otherwise the class is used as it is.
    KN_Class lines = single.kind == KN_FTYPE_AREA ? KN_Buffer_As_Areas(*input) : *input;
    const auto image = KN_Load_Only_Input(lines, KN_Buffer_Choose_Area(area), kSteps);

    const auto request = KN_New_Request(context);
    // From here the order matters: the setup gives the request its image, the processor works on
    // the request's control data, and only after its status has been checked are the references
    // loaded and the results written.
    KN_Request_Setup(*request, single.setup, {.images = {image.get()}});
    request->control.CrackRetryMode = OV_RETRY_WITH_TOLERANCE;  // nobody would divide the lines
    KN_Check(process(request->control));
    KN_Request_Load_Refs(*request, KN_Refs::All);
    single.write(*KN_New_Writer(*request, *image), *output);
    KN_Progress_Steps_Completed(context, 1);
  });
}

KN_Status run_raw_buffer(const KN_BufferCall& call) {
  // Capturing the call by reference is enough, since run has finished with the processor before
  // this function returns.
  const auto draw = [&](const OverlayControlData& request) {
    return Ovproc_Buffer_Raw(request, call.values.distance, ov_buffer_side(call.options.side),
                             ov_buffer_end(call.options.end), call.values.chord_height);
  };
  return run(kRawBuffer, call.area, call.input, call.output, draw, call.options, call.ellipsoid);
}

}  // namespace

KN_Status KN_Raw_Buffer(const KN_Mbr* area, KN_Class* input, KN_Class* output, double distance,
                        KN_OPTION side, KN_OPTION end, double chord_height) {
  // Leaves the ellipsoid of the call empty, which is all that parts this from the geodesic
  // variant.
  return run_raw_buffer(
      {area, input, output, {distance, chord_height}, {.side = side, .end = end}});
}

KN_Status KN_Raw_Buffer_Geodesic(const KN_Mbr* area, KN_Class* input, KN_Class* output,
                                 double distance, double chord_height, double semi_major_axis,
                                 double flattening, double central_meridian, KN_OPTION side,
                                 KN_OPTION end) {
  const KN_BufferEllipsoid ellipsoid{semi_major_axis, flattening, central_meridian};
  return run_raw_buffer(
      {area, input, output, {distance, chord_height}, {.side = side, .end = end}, ellipsoid});
}

// Neither options nor an ellipsoid are given, so run checks the default options and chooses the
// globe without an ellipsoid.
KN_Status KN_Buffer_Dissolve(const KN_Mbr* area, KN_Class* input, KN_Class* output) {
  return run(kDissolve, area, input, output, Ovproc_Run);
}

KN_Status KN_Copy_Lines(const KN_Mbr* area, KN_Class* input, KN_Class* output) {
  return run(kCopy, area, input, output, Ovproc_Copy_Lines);
}
