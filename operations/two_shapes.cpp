/*
 * Answers whether two polygons overlap by putting each into an image of a single area, relating
 * the two images and counting the records that come back. The slot, the images and the request
 * live inside the run, and the answer is set as its last step, so a step that throws before leaves
 * it alone. Slot 1 is selected behind the run.
 */
#include "operations/two_shapes.h"

#include "operations/frame.h"
#include "request/reference_loader.h"
#include "request/runs.h"
#include "runtime/channels.h"

namespace {

constexpr int32_t kTwoShapesSlot = 5;

// Each area has a marker, and where they overlap a pair with the other.
constexpr int32_t kRecordsOfOverlap = 4;

KN_BlockPtr<KN_ClassImage> image_of(KN_Graph& graph, KN_Context& context, const int32_t* shape,
                                    int64_t id) {
  auto image = KN_New_Image(context);
  image->widens_extent = true;
  KN_ClassImage_Open_Tables(*image, graph, KN_FTYPE_AREA);
  KN_Feature feature;
  feature.id = id;
  feature.shape = const_cast<int32_t*>(shape);
  KN_ClassImage_Add_Feature(*image, {.number = 1, .kind = KN_FTYPE_AREA, .weight = 1, .xy_rank = 1},
                            feature, {.attributes = KN_KeptAttributes::none});
  KN_ClassImage_Finish_Tables(*image);
  return image;
}

}  // namespace

KN_Status KN_Shapes_Relate_Binrel(KN_Graph& graph, KN_Context& context, const int32_t* first,
                                  const int32_t* second, bool& meet) noexcept {
  const KN_Status status = KN_Run_Operation([&] {
    // Declared first and so destroyed last: the request and the images go while the slot is still
    // held.
    const KN_OperationSlot slot(context, kTwoShapesSlot);
    const auto a = image_of(graph, context, first, 1), b = image_of(graph, context, second, 2);
    const auto request = KN_New_Request(context);
    KN_Request_Setup(*request, KN_Setup::Area_Relate_Area, {.images = {a.get(), b.get()}});
    KN_Check(KN_Request_Run_Relate(*request, KN_Pairing::area_area, KN_OPTION_RELATE_OVERLAPS));
    int32_t records = 0;
    KN_Request_Read_Relations(*request, [&](const OvBinRelRecord&) { ++records; });
    // Two markers and two pair records make 4; without an overlap only the 2 markers come.
    meet = records == kRecordsOfOverlap;
  });
  KN_ChannelCache_Select(context, 1);
  return status;
}
