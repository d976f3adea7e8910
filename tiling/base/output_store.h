#pragma once

// What a tiled or chunked operation remembers of its output, so that it knows a result again which
// another tile has made too, or has made a piece of. One store serves one kind of output for one
// call.
//
// Missing memory gives KN_STATUS_BOOKKEEPING_MEMORY. Only KN_Seam_Add_Piece takes a lock; whatever
// else changes the store is called while no track runs.

#include <compare>
#include <set>
#include <span>
#include <unordered_map>
#include <vector>

#include "host/run_status.h"
#include "ovproc/base/seam_record.h"
#include "request/overlay_request.h"
#include "runtime/ref_table.h"

// A feature of the host that a result comes from.
struct KN_Source {
  int32_t layer;  // or the number of its class
  int64_t id;

  bool is_sided_area() const { return KN_Layer_Has_Side(layer); }

  auto operator<=>(const KN_Source&) const = default;
};

// All sources of one result, in any order; one that is there twice counts twice. A writer gathers
// them by itself, outside every lock.
using KN_SourceGroup = std::vector<KN_Source>;

// A piece in the seam image. Its count is that of its key once the store is flattened.
using KN_KeyGroup = KN_SeamPieceRecord;

// The tags at the ends of one part of a line piece; both 0 for a part that is to be left out.
struct KN_PieceEnds {
  int32_t first, last;
  bool is_spare = false;  // only for what no other part has (border_stretches.h)

  bool operator==(const KN_PieceEnds&) const = default;
};

struct KN_TileOutputStore {
  struct Stored {
    int32_t number, tile;  // of the first time
    bool from_several_tiles;
  };
  struct Hash {
    std::size_t operator()(const KN_SourceGroup& sorted) const;
  };

  std::unordered_map<KN_SourceGroup, Stored, Hash> groups;
  int32_t group_counter = 0;  // rises with every group that is stored, known or not

  std::set<KN_Source> seen;

  // By key and sequence once flattened, before that as they came.
  std::vector<KN_KeyGroup> key_groups;

  std::vector<KN_PieceEnds> pieces;  // piece n, the line table's record n + 1, at n - 1
};

// ---- Source groups

// Raises the group counter. Answers the number under which these sources were first stored.
int32_t KN_TileOutputStore_Store_Group(KN_TileOutputStore& store, KN_SourceGroup sources,
                                       int32_t tile);

// Whether a tile other than this one has stored these sources.
bool KN_TileOutputStore_Has_Group(const KN_TileOutputStore& store, KN_SourceGroup sources,
                                  int32_t tile);

// ---- Seen features: those that a chunk has loaded only because they lie around it

void KN_TileOutputStore_Reset_Features(KN_TileOutputStore& store);
void KN_TileOutputStore_Add_Feature(KN_TileOutputStore& store, int32_t layer, int64_t id);

// True without sources.
bool KN_TileOutputStore_All_Sources_Seen(const KN_TileOutputStore& store,
                                         std::span<const KN_Source> sources);

// ---- Seam pieces

// A result that may go on in a neighbouring tile.
struct KN_SeamPiece {
  const KN_Feature& feature;  // shape, parentage and rows; its identifiers do not count
  int32_t class_number;       // of the output class
  KN_FTYPE kind;
  KN_SourceGroup sources;
  std::span<const KN_PieceEnds> ends = {};  // of a line: one for each part
};

// Stages a piece, in one step under KN_ActionLock: its group, its geometry and end tags, its rows
// if it is the first of its key, and the key group, which is answered. The seam image has the
// tables of the kind and its attribute channel open; no current cache is read or set. The tile has
// handed something over from then on.
KN_KeyGroup KN_Seam_Add_Piece(KN_ClassImage& seam, KN_TileOutputStore& store, KN_TileStatus& tile,
                              KN_SeamPiece piece);

// Enters a piece whose key and records its caller has found.
void KN_KeyGroupSet_Add_Region(KN_TileOutputStore& store, const KN_KeyGroup& piece);

// After the last tile: sorts the key groups and gives each the number of pieces of its key. The
// second form also gives all pieces of a key the rows that one of them has.
void KN_KeyGroupSet_Flatten(KN_TileOutputStore& store);
void KN_KeyGroupSet_Flatten_Count(KN_TileOutputStore& store);

// Null for a number that no piece has.
const KN_PieceEnds* KN_TileOutputStore_Find_Piece(const KN_TileOutputStore& store, int32_t piece);

// Lets a seam run look up the end tags of pieces; OV_NO_SUCH_PIECE for one that is not there.
void KN_TileOutputStore_Lend(KN_TileOutputStore& store, KN_OverlayRequest& request);
