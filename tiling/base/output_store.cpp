/*
 * Recognises results that several tiles have made, or have made pieces of, by their sorted
 * sources. Each stored source list raises one counter, and the first number a list gets becomes
 * the key of all its pieces. KN_Seam_Add_Piece writes the pieces while tiles run; flattening then
 * sorts them by key and counts them. The end tags of line pieces are kept beside this and lent to
 * a seam run through a lookup hook.
 */
#include "tiling/base/output_store.h"

#include <algorithm>

#include "host/add_feature.h"
#include "ovproc/base/param_block.h"
#include "runtime/locks.h"
#include "runtime/out_of_memory.h"
#include "runtime/status.h"

namespace {

// What the engine log calls the table that could not grow.
enum Site : int32_t {
  kGroupSite = 1118,
  kSeenSite = 1120,
  kKeyGroupSite = 1121,
  kRegionSite = 1122,
  kPieceSite = 1125,
};

// The sources must be sorted, since lists are compared in order. The counter rises even for a
// known list, which keeps its old number: storing A, B, A answers 1, 2, 1 and leaves the counter
// at 3.
int32_t store_sorted(KN_TileOutputStore& store, KN_SourceGroup&& sources, int32_t tile) {
  const KN_TileOutputStore::Stored first{++store.group_counter, tile, false};
  auto& stored = KN_Insert_At_Site(kGroupSite, [&] {
                   return store.groups.try_emplace(std::move(sources), first).first;
                 })->second;
  stored.from_several_tiles |= stored.tile != tile;
  return stored.number;
}

// Gives visit() the pieces of each key, of which the first is the root.
template <class Visit>
void for_each_key(std::span<KN_KeyGroup> sorted, Visit&& visit) {
  // Needs pieces of one key side by side; unsorted, a key would be visited in several parts.
  for (auto first = sorted.begin(); first != sorted.end();) {
    const auto end = std::find_if(first, sorted.end(),
                                  [&](const KN_KeyGroup& next) { return next.key != first->key; });
    visit(std::span(first, end));
    first = end;
  }
}

// ---- Services

int32_t look_up_ends(const OvParamBlock* params, int32_t piece, int32_t* first, int32_t* last) {
  const auto& store = *static_cast<const KN_TileOutputStore*>(params->request.IdMap);
  const KN_PieceEnds* ends = KN_TileOutputStore_Find_Piece(store, piece);
  // `first` and `last` stay unwritten in this case.
  if (!ends) return OV_NO_SUCH_PIECE;
  *first = ends->first;
  *last = ends->last;
  return 0;
}

}  // namespace

// ---- Source groups

std::size_t KN_TileOutputStore::Hash::operator()(const KN_SourceGroup& sorted) const {
  constexpr uint64_t kMix = 0x9e3779b97f4a7c15;
  uint64_t hash = 0;
  for (const KN_Source& source : sorted) {
    hash = ((hash + source.layer) * kMix + source.id) * kMix;
    // Brings the high bits down, so that they count in the low ones as well.
    hash ^= hash >> 32;
  }
  return hash;
}

int32_t KN_TileOutputStore_Store_Group(KN_TileOutputStore& store, KN_SourceGroup sources,
                                       int32_t tile) {
  std::ranges::sort(sources);
  return store_sorted(store, std::move(sources), tile);
}

bool KN_TileOutputStore_Has_Group(const KN_TileOutputStore& store, KN_SourceGroup sources,
                                  int32_t tile) {
  std::ranges::sort(sources);
  const auto found = store.groups.find(sources);
  // If several tiles have stored the list, one of them is another tile, whoever asks. If only tile
  // 2 has, tile 2 gets false and tile 4 true.
  return found != store.groups.end() &&
         (found->second.from_several_tiles || found->second.tile != tile);
}

// ---- Seen features

void KN_TileOutputStore_Reset_Features(KN_TileOutputStore& store) {
  store.seen.clear();
}

void KN_TileOutputStore_Add_Feature(KN_TileOutputStore& store, int32_t layer, int64_t id) {
  KN_Insert_At_Site(kSeenSite, [&] { store.seen.insert({layer, id}); });
}

bool KN_TileOutputStore_All_Sources_Seen(const KN_TileOutputStore& store,
                                         std::span<const KN_Source> sources) {
  return std::ranges::all_of(sources, [&](KN_Source one) { return store.seen.contains(one); });
}

// ---- Seam pieces

KN_KeyGroup KN_Seam_Add_Piece(KN_ClassImage& seam, KN_TileOutputStore& store, KN_TileStatus& tile,
                              KN_SeamPiece piece) {
  // Sorted before the lock is taken, so that other tracks wait less.
  std::ranges::sort(piece.sources);
  KN_Feature feature = piece.feature;
  tile.handed_over = true;

  const KN_LockGuard action(KN_ActionLock);
  KN_KeyGroup group{};
  group.key = store_sorted(store, std::move(piece.sources), tile.id);
  // Equals the key exactly when the sources are new, which marks the first piece of a key. It must
  // be read under the same lock as the store above, before another track raises the counter.
  group.sequence = store.group_counter;
  group.count = 1;
  group.tile = tile.id;

  const KN_ImageTable& geometry = seam.kind(piece.kind).geometry;
  const int32_t records_before = geometry.records;
  feature.id = group.sequence;
  feature.second_id = 0;
  group.record_number = KN_ClassImage_Add_Feature(seam, {piece.class_number, piece.kind, 1, 1},
                                                  feature, {.attributes = KN_KeptAttributes::none});
  group.first_record = records_before + 1;
  // The parts are counted by how far the table has grown, which holds only while the lock keeps
  // other pieces out.
  group.part_count = geometry.records - records_before;

  if (!piece.ends.empty()) {
    if (std::ssize(piece.ends) != group.part_count)
      throw KN_Status{KN_KIND_PROCESSOR, OV_NO_SUCH_PIECE};
    KN_Insert_At_Site(kPieceSite, [&] {
      // Fills the places of earlier pieces without tags with zeros, so that the new tags land at
      // their piece number. With 5 records before, the new record 6 is piece 5 and belongs at
      // index 4, so the list is first brought to 4.
      store.pieces.resize(records_before - 1);
      store.pieces.insert(store.pieces.end(), piece.ends.begin(), piece.ends.end());
    });
  }
  // Later pieces of the key write no rows and keep attribute record 0, which
  // KN_KeyGroupSet_Flatten_Count takes as having none.
  if (group.key == group.sequence) {
    const KN_AttributeRows rows = KN_ClassImage_Write_Attribute_Rows(seam, feature);
    group.attribute_record = static_cast<int32_t>(rows.first);
    group.attribute_count = static_cast<int32_t>(rows.count);
  }
  KN_Insert_At_Site(kKeyGroupSite, [&] { store.key_groups.push_back(group); });
  return group;
}

void KN_KeyGroupSet_Add_Region(KN_TileOutputStore& store, const KN_KeyGroup& piece) {
  KN_Insert_At_Site(kRegionSite, [&] { store.key_groups.push_back(piece); });
}

void KN_KeyGroupSet_Flatten(KN_TileOutputStore& store) {
  // Puts the piece whose sequence equals its key in front, as the root, because later pieces of
  // that key have higher sequences.
  std::ranges::stable_sort(store.key_groups, {}, [](const KN_KeyGroup& piece) {
    return std::pair(piece.key, piece.sequence);
  });
  for_each_key(store.key_groups, [](std::span<KN_KeyGroup> pieces) {
    for (KN_KeyGroup& piece : pieces) piece.count = static_cast<int32_t>(pieces.size());
  });
}

void KN_KeyGroupSet_Flatten_Count(KN_TileOutputStore& store) {
  KN_KeyGroupSet_Flatten(store);
  for_each_key(store.key_groups, [](std::span<KN_KeyGroup> pieces) {
    // A copy, since the loop below overwrites the pieces. The last piece with rows wins; if none
    // has any, all get the values of the root.
    KN_KeyGroup with_rows = pieces.front();
    for (const KN_KeyGroup& piece : pieces)
      if (piece.attribute_record != 0) with_rows = piece;
    for (KN_KeyGroup& piece : pieces) {
      piece.attribute_record = with_rows.attribute_record;
      piece.attribute_count = with_rows.attribute_count;
    }
  });
}

const KN_PieceEnds* KN_TileOutputStore_Find_Piece(const KN_TileOutputStore& store, int32_t piece) {
  // Piece numbers start at 1, so 0 gives null.
  return piece >= 1 && piece <= std::ssize(store.pieces) ? &store.pieces[piece - 1] : nullptr;
}

void KN_TileOutputStore_Lend(KN_TileOutputStore& store, KN_OverlayRequest& request) {
  // Only the address is lent, so the store must outlive the run that uses the request.
  request.control.IdMap = &store;
  request.control.IdLookupHook = look_up_ends;
}
