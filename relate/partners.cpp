/*
 * Sums up a run's relation records in a skip list, by feature, partner class and partner subtype,
 * and reads the sums back. Loading looks up each partner in the image to learn its class; counting
 * relies on the list keeping records of one feature and class together.
 */
#include "relate/partners.h"

#include "ovproc/validate/validate.h"
#include "request/reference_loader.h"

namespace {

struct Loader {
  KN_FTYPE kind;
  std::optional<int32_t> code{};  // of the records that it takes; all without one
  bool counts = false;
  bool mutual = false;  // and with whole keys
};

// By KN_ValidatePartners.
constexpr Loader kLoaders[] = {
    {.kind = KN_FTYPE_AREA},
    {.kind = KN_FTYPE_POINT, .code = OV_PAIR_POINT_IN_AREA, .counts = true},
    {.kind = KN_FTYPE_LINE, .code = OV_PAIR_COMMON_ENDS, .mutual = true},
    {.kind = KN_FTYPE_LINE, .code = OV_PAIR_CLOSED_LINE, .mutual = true},
};

}  // namespace

void KN_RelateContext_Load_Validate_Partners(KN_ValidatePartners which,
                                             const KN_OverlayRequest& request,
                                             const KN_ClassImage& image, SkipListHandle& partners) {
  // The enumerator's value picks the row, so the rows of kLoaders must keep the order of
  // KN_ValidatePartners.
  const Loader& loader = kLoaders[static_cast<int32_t>(which)];
  const auto add = [&](int32_t feature, int32_t number, int32_t extra) {
    const KN_IdEntry* partner = KN_IdMap_Find_Record(image.kind(loader.kind).ids, number);
    if (!partner) throw KN_STATUS_NO_SUCH_FEATURE;
    const KN_IdRecord record{feature, loader.counts ? 1 : extra, partner->class_number,
                             partner->part, 0};
    KN_IdRecord* known = SkipList_Find_Leading(partners, record.id, record.a, record.b);
    // Three points of one class and subtype give one record with word 3. Where nothing is counted,
    // a later record leaves the first extra value as it is.
    if (!known) partners.insert(record);
    if (known && loader.counts) ++known->word;
  };
  KN_Request_Read_Relations(request, [&](const OvBinRelRecord& record) {
    if (loader.code && record.code != *loader.code) return;
    const auto a = static_cast<OvClassKey>(record.a), b = static_cast<OvClassKey>(record.b);
    if (!loader.mutual) return add(ov_key_feature(a), ov_key_feature(b), record.extra);
    // Each line becomes the other's partner. Where both keys are the same, the second call finds
    // the record of the first and changes nothing.
    add(a, b, record.extra);
    add(b, a, record.extra);
  });
}

int32_t KN_RelateContext_Count_Partners(SkipListHandle& partners, int32_t feature,
                                        int32_t class_number, std::optional<int32_t> subtype) {
  int32_t count = 0;
  // Starts at the feature's first record of the class and ends at the first of another. Words 2
  // for subtype 1 and 3 for subtype 4 give 5 without a subtype, 3 for subtype 4, and 0 for an
  // unknown feature.
  for (const KN_IdRecord* record = SkipList_Find_Leading(partners, feature, int64_t{class_number});
       record && record->id == feature && record->a == class_number;
       record = SkipListHandle::after(record))
    if (!subtype || record->b == *subtype) count += record->word;
  return count;
}
