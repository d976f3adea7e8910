/*
 * Answers whether a new feature takes the same course as a recorded error, by running a small test
 * on both. The feature is first added to the image's error table, then a request over that single
 * image compares the two records. The two public functions differ just in the setup and the table
 * they choose.
 */
#include "tiling/base/pair_tests.h"

#include "host/add_feature.h"
#include "ovproc/run/line_tests.h"
#include "request/setups.h"
#include "runtime/block_cache.h"

namespace {

bool coincides(KN_Setup setup, KN_FTYPE kind, const KN_Feature& feature, KN_ClassImage& image,
               int32_t error) {
  // Taken before the feature is added: with 7 records in the table it is 7, which names record 8,
  // the feature's first.
  const int32_t added = image.kind(kind).geometry.records;
  KN_ClassImage_Add_Error(image, kind, added, feature, 1);
  KN_ClassImage_Finish_Tables(image);  // the feature may reach beyond what the header says

  const auto request = KN_Block_Make<KN_OverlayRequest>(image.context);
  if (!request) throw KN_STATUS_NO_REQUEST_MEMORY;
  KN_Request_Setup(*request, setup, {.images = {&image}});
  bool answer = false;
  KN_Check(Ovproc_Test_Features_Coincide(request->control, error, added, answer));
  return answer;
}

}  // namespace

bool KN_Validate_Test_Line_Error_Coincides(const KN_Feature& feature, KN_ClassImage& image,
                                           int32_t error) {
  return coincides(KN_Setup::Test_Line_Error_Pair, KN_FTYPE_LINE_ERROR, feature, image, error);
}

bool KN_Validate_Test_Area_Error_Coincides(const KN_Feature& feature, KN_ClassImage& image,
                                           int32_t error) {
  return coincides(KN_Setup::Test_Area_Error_Pair, KN_FTYPE_AREA_ERROR, feature, image, error);
}
