#pragma once

// The identifier map of a class image that may outgrow memory: numbers features from 1 in the order
// of their arrival, and leads from a number back to its feature.

#include "runtime/paged_skip_list.h"

struct KN_PagedIdEntry {
  int32_t class_number;
  int64_t fid;
  int32_t number;
  int64_t second_id;
  int32_t part;
  int32_t first_record;  // the feature's first geometry record
  int32_t seen;          // met again since it was entered
};

struct KN_PagedIdMap {
  PagedSkipList<KN_PagedIdEntry, OrderedBy<&KN_PagedIdEntry::class_number, &KN_PagedIdEntry::fid>>
      by_feature;
  PagedSkipList<KN_PagedIdEntry, OrderedBy<&KN_PagedIdEntry::number>> by_number;
  int32_t last_number = 0;
};

enum class KN_PagedIdOutcome : int32_t {
  entered = 1,   // new, under the next number
  met = 2,       // was there; took the first record given now
  met_again = 3  // was met before; nothing changed
};

// The number of a feature, which is entered when it is new. Throws KN_STATUS 265 when the two
// halves of the map disagree, and 2 when memory is missing.
int32_t PagedSkipList_Map_Pair_Rec48(KN_PagedIdMap& map, int32_t class_number, int64_t fid,
                                     int64_t second_id, int32_t part, int32_t first_record,
                                     KN_PagedIdOutcome& outcome);

// The feature of a number; false when there is none.
bool PagedSkipList_Lookup_Rec48(KN_PagedIdMap& map, int32_t number, int64_t& fid,
                                int32_t& class_number, int64_t& second_id);
