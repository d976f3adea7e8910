#include "tiling/base/output_store.h"

#include <algorithm>
#include <cmath>

#include "host/shape_measures.h"
#include "ovproc/base/param_block.h"
#include "runtime/locks.h"
#include "runtime/out_of_memory.h"
#include "runtime/status.h"
#include "tiling/base/feature_cache.h"

namespace {

// What the engine log calls the table that could not grow.
enum Site : int32_t {
  kGroupSite = 1118,
  kSeenSite = 1120,
  kKeyGroupSite = 1121,
  kRegionSite = 1122,
  kPieceSite = 1125,
  kBoxSite = 1129,
};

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
  if (!ends) return OV_NO_SUCH_PIECE;
  *first = ends->first;
  *last = ends->last;
  return 0;
}

// ---- Lines that were written already

// Direction and values are those of an arc's first source, which each chunk chooses anew.
bool have_one_course(const int32_t* a, const int32_t* b, double tolerance) {
  const KN_ShapeLayout of_a = KN_Shape_Read_Layout(a), of_b = KN_Shape_Read_Layout(b);
  bool along = of_a.points == of_b.points, against = along;
  for (int32_t i = 0; i < of_a.points && (along || against); ++i) {
    const KN_ShapeVertex at = KN_Shape_Vertex(a, of_a, i);
    const auto lies_at = [&](int32_t k) {
      const KN_ShapeVertex other = KN_Shape_Vertex(b, of_b, k);
      return std::abs(at.x - other.x) <= tolerance && std::abs(at.y - other.y) <= tolerance;
    };
    along &= lies_at(i);
    against &= lies_at(of_b.points - 1 - i);
  }
  return along || against;
}

// Notes the identifier under the envelope.
void KN_TileOutputStore_Add_Box(KN_TileOutputStore& store, int32_t class_number,
                                const KN_Feature& feature) {
  const KN_Mbr box = KN_Shape_Get_Envelope(feature.shape);
  KN_Insert_At_Site(kBoxSite, [&] {
    store.boxes.insert({class_number, box.xmin, box.ymin, box.xmax, box.ymax, feature.id});
  });
}

// All identifiers that were noted under an envelope whose sides lie within reach of the feature's.
// Looks at the boxes with a lower side within reach, for each such left side.
std::vector<int64_t> KN_TileOutputStore_Find_Boxes(KN_TileOutputStore& store, int32_t class_number,
                                                   const KN_Feature& feature, double reach) {
  const KN_Mbr wanted = KN_Shape_Get_Envelope(feature.shape);
  decltype(store.boxes)::Cursor cursor(store.boxes);
  const auto from = [&](double xmin, double ymin) {
    store.boxes.seek({class_number, xmin, ymin, 0, 0});
    cursor.stand_on_current_of(store.boxes);
    return cursor.current();
  };
  std::vector<int64_t> ids;
  for (const auto* box = from(wanted.xmin - reach, -HUGE_VAL); box;) {
    const auto [number, xmin, ymin, xmax, ymax, id] = *box;
    if (number != class_number || xmin > wanted.xmin + reach) break;
    if (ymin < wanted.ymin - reach) {
      box = from(xmin, wanted.ymin - reach);
    } else if (ymin > wanted.ymin + reach) {
      box = from(xmin, HUGE_VAL);
    } else {
      if (std::abs(xmax - wanted.xmax) <= reach && std::abs(ymax - wanted.ymax) <= reach)
        ids.push_back(id);
      box = cursor.next();
    }
  }
  return ids;
}

}  // namespace

// ---- Source groups

std::size_t KN_TileOutputStore::Hash::operator()(const KN_SourceGroup& sorted) const {
  constexpr uint64_t kMix = 0x9e3779b97f4a7c15;
  uint64_t hash = 0;
  for (const KN_Source& source : sorted) {
    hash = ((hash + source.layer) * kMix + source.id) * kMix;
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

bool KN_TileOutputStore_None_Seen(const KN_TileOutputStore& store,
                                  std::span<const KN_Source> sources) {
  return std::ranges::none_of(sources, [&](KN_Source one) { return store.seen.contains(one); });
}

// ---- Seam pieces

KN_KeyGroup KN_Seam_Add_Piece(KN_ClassImage& seam, KN_TileOutputStore& store, KN_TileStatus& tile,
                              KN_SeamPiece piece) {
  std::ranges::sort(piece.sources);
  KN_Feature feature = piece.feature;
  tile.handed_over = true;

  const KN_LockGuard action(KN_ActionLock);
  KN_KeyGroup group{};
  group.key = store_sorted(store, std::move(piece.sources), tile.id);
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
  group.part_count = geometry.records - records_before;

  if (!piece.ends.empty()) {
    if (std::ssize(piece.ends) != group.part_count)
      throw KN_Status{KN_KIND_PROCESSOR, OV_NO_SUCH_PIECE};
    KN_Insert_At_Site(kPieceSite, [&] {
      store.pieces.resize(records_before - 1);
      store.pieces.insert(store.pieces.end(), piece.ends.begin(), piece.ends.end());
    });
  }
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
  return piece >= 1 && piece <= std::ssize(store.pieces) ? &store.pieces[piece - 1] : nullptr;
}

void KN_TileOutputStore_Lend(KN_TileOutputStore& store, KN_OverlayRequest& request) {
  request.control.IdMap = &store;
  request.control.IdLookupHook = look_up_ends;
}

bool KN_ShapeBoxStore_Check_Duplicate(KN_TileOutputStore& store, KN_TileFeatureCache& cache,
                                      int32_t class_number, KN_Feature& line) {
  const KN_FeatureClass cls{class_number, KN_FTYPE_LINE, 1, 1};
  const double tolerance = cache.image.graph->params.xy_tolerance;
  for (const int64_t id : KN_TileOutputStore_Find_Boxes(store, class_number, line, tolerance)) {
    const KN_Feature* kept = KN_TileFeatureCache_Get_Feature(cache, cls, id);
    if (kept && have_one_course(kept->shape, line.shape, tolerance)) return true;
  }
  if (class_number > kMostCachedClasses) throw KN_STATUS_TOO_MANY_CLASSES;
  line.id = cache.highest_ids[class_number] + 1;
  line.second_id = 0;
  KN_TileFeatureCache_Add_Feature(cache, cls, line);
  KN_TileOutputStore_Add_Box(store, class_number, line);
  return false;
}
