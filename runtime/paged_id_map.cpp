#include "runtime/paged_id_map.h"

#include "runtime/out_of_memory.h"

namespace {

constexpr int32_t kSiteByFeature = 1102;
constexpr int32_t kSiteByNumber = 1103;

}  // namespace

int32_t PagedSkipList_Map_Pair_Rec48(KN_PagedIdMap& map, int32_t class_number, int64_t fid,
                                     int64_t second_id, int32_t part, int32_t first_record,
                                     KN_PagedIdOutcome& outcome) {
  const KN_PagedIdEntry entry{class_number, fid, map.last_number + 1, second_id, part,
                              first_record, 0};
  if (const KN_PagedIdEntry* found = map.by_feature.find(entry)) {
    const int32_t number = found->number;
    outcome = found->seen ? KN_PagedIdOutcome::met_again : KN_PagedIdOutcome::met;
    if (found->seen) return number;

    if (!SkipList_Find_Leading(map.by_number, number)) throw KN_STATUS_PAGED_MAP_BROKEN;
    for (KN_PagedIdEntry* both :
         {&map.by_feature.change_current(), &map.by_number.change_current()}) {
      both->first_record = first_record;
      both->seen = 1;
    }
    return number;
  }

  // The half that decides whether a feature is known comes last: after a failure the feature can be
  // entered again.
  KN_Insert_At_Site(kSiteByNumber, [&] { return map.by_number.insert(entry); });
  KN_Insert_At_Site(kSiteByFeature, [&] { return map.by_feature.insert(entry); });
  outcome = KN_PagedIdOutcome::entered;
  return ++map.last_number;
}

bool PagedSkipList_Lookup_Rec48(KN_PagedIdMap& map, int32_t number, int64_t& fid,
                                int32_t& class_number, int64_t& second_id) {
  const KN_PagedIdEntry* found = SkipList_Find_Leading(map.by_number, number);
  if (!found) return false;
  fid = found->fid;
  class_number = found->class_number;
  second_id = found->second_id;
  return true;
}
