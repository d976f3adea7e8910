// Random features for tests. The run needs a layer only to learn the graph's extent from it.

#include "glenvor/operations.h"
#include "host/progress.h"
#include "operations/frame.h"
#include "ovproc/run/test_data.h"
#include "runtime/log.h"
#include "writers/element_overlay.h"

namespace {

// The cycle's length, given to KN_Load_Only_Input, which starts it and reports the first step.
constexpr int32_t kSteps = 16;  // of which the processor reports none

struct Generator {
  KN_FTYPE kind;
  KN_Setup setup;
  void (*write)(KN_ResultWriter& writer, KN_Class& output);
};

constexpr Generator kLines = {KN_FTYPE_LINE, KN_Setup::Generate_Lines, KN_Write_Generated_Lines};
constexpr Generator kPoints = {KN_FTYPE_POINT, KN_Setup::Generate_Points, KN_Write_Generate_Points};

// Both entry points run through here. `draw` works on the control block that the set-up filled, in
// the place where other operations call KN_Run_Request, so the references can be loaded only after
// it.
template <class Draw>
KN_Status generate(const Generator& generator, const KN_Mbr* area, KN_Class* areas,
                   KN_Class* output, Draw draw) {
  const auto body = [&] {
    KN_Log_Operation_Banner(nullptr);
    KN_Require_Kind(KN_Required(areas), KN_FTYPE_AREA);
    KN_Require_Kind(KN_Required(output), generator.kind);
    KN_Context& context = *areas->graph->context;
    const KN_OperationSlot slot(context);
    const auto image = KN_Load_Only_Input(*areas, area, kSteps);

    const auto request = KN_New_Request(context);
    KN_Request_Setup(*request, generator.setup, {.images = {image.get()}});
    KN_Check(draw(request->control));
    KN_Request_Load_Refs(*request, KN_Refs::All);
    generator.write(*KN_New_Writer(*request, *image), *output);
    // Reported after the writing is done; the writer, a temporary of the line before, has been
    // released by then.
    KN_Progress_Steps_Completed(context, 1);
  };
  // A failure may close the areas but not the output. The areas are also tested for being closed
  // before the body runs, thus before its null checks.
  return KN_Run_Operation(body, {areas});
}

}  // namespace

KN_Status KN_Generate_Lines(const KN_Mbr* area, int32_t count, int32_t most_vertices,
                            KN_Class* areas, KN_Class* output) {
  return generate(kLines, area, areas, output, [=](const OverlayControlData& request) {
    return Ovproc_Generate_Lines(request, count, most_vertices);
  });
}

KN_Status KN_Generate_Points(const KN_Mbr* area, int32_t count, KN_Class* areas, KN_Class* output) {
  return generate(kPoints, area, areas, output, [=](const OverlayControlData& request) {
    return Ovproc_Generate_Points(request, count);
  });
}
