/*
 * Joins the pieces that tiles have left in a seam store, either in one run or divided among
 * tracks. Finishing flattens the store and closes the tables; a dissolve then writes a seam file,
 * runs on it and hands a writer to the driver's callback. For tracks, one request splits the seam
 * file first. Each track reads its share, copies the records into tables of its own and writes a
 * new seam file, because the record numbers have changed. The shared seam image is read under a
 * lock.
 */
#include "tiling/seams.h"

#include <algorithm>
#include <string>
#include <vector>

#include "host/progress.h"
#include "ovproc/run/seam_runs.h"
#include "runtime/channels.h"
#include "runtime/log.h"
#include "tiling/base/seam_file.h"
#include "tiling/tracks.h"

namespace {

using Pieces = std::vector<KN_SeamPieceRecord>;

// Within a tile the pieces are in order already.
void order_by_tiles(KN_TileOutputStore& store, const KN_TileTree& tree) {
  // Sorts by key first, so that the groups of one key stay adjacent, then by the tiles' order in
  // the tree. The sort is stable, which preserves the order of groups from the same tile.
  std::ranges::stable_sort(store.key_groups, [&](const KN_KeyGroup& a, const KN_KeyGroup& b) {
    if (a.key != b.key) return a.key < b.key;
    return KN_TileOrder{}(&tree.tile(a.tile), &tree.tile(b.tile));
  });
}

// ---- A run and its writer

KN_BlockPtr<KN_OverlayRequest> new_request(const KN_SeamDissolve& dissolve, KN_ClassImage& image) {
  // The adjustment comes after the set-up, so its changes to the control data are not overwritten
  // by it.
  auto request = KN_New_Request(*image.context);
  KN_Request_Setup(*request, dissolve.setup, {.images = {&image}});
  if (dissolve.adjust) dissolve.adjust(request->control);
  return request;
}

// The request's seam file is written.
void run_and_write(const KN_SeamDissolve& dissolve, KN_OverlayRequest& request, int32_t track) {
  if (dissolve.kind == KN_FTYPE_LINE)
    KN_TileOutputStore_Lend(*dissolve.seam.seam_stores[dissolve.store - 1], request);
  // The count goes through a local int32_t and is stored back before the writer is made, so the
  // writer finds the number that the run has left.
  auto groups = static_cast<int32_t>(request.seam_group_count);
  KN_Check(Ovproc_Dissolve_Tile_Seams(request.control, track, groups));
  request.seam_group_count = groups;
  // Track 0 works on the seam image itself and needs no second image; other tracks pass it beside
  // their own.
  const auto writer =
      KN_New_Writer(request, *request.control.ProgressImage, track ? &dissolve.seam : nullptr);
  dissolve.write(*writer, track);
}

// ---- A track

// Copies records from the tables of the seam image into those of a track.
class ShareLoader {
 public:
  // Holds references to both images, so it must not outlive them.
  ShareLoader(const KN_ClassImage& seam, KN_ClassImage& own, KN_FTYPE kind)
      : seam_(seam), own_(own), kind_(kind) {}

  // Renumbers the pieces. The rows of a key are copied once.
  void load(Pieces& pieces) {
    // New numbers follow the order of the pieces. The header becomes record 1; a piece with 3
    // records from 40 on then starts at 2, and the next one, with 2 records from 90 on, at 5.
    const KN_ImageTable& geometry = seam_.kind(kind_).geometry;
    KN_ImageTable& own_geometry = own_.kind(kind_).geometry;
    own_geometry.records = 0;
    append(geometry, 1, 1, own_geometry);  // the header
    for (const KN_SeamPieceRecord* previous = nullptr; KN_SeamPieceRecord & piece : pieces) {
      // Must come before the next line, which overwrites the number: for lines and points the tile
      // field now carries the first record in the seam image.
      if (kind_ != KN_FTYPE_AREA) piece.tile = piece.first_record;
      piece.first_record = append(geometry, piece.first_record, piece.part_count, own_geometry);
      // Looks back by one piece, so sharing the rows relies on the pieces of a key being adjacent.
      piece.attribute_record =
          previous && previous->key == piece.key
              ? previous->attribute_record
              : append(seam_.rows, piece.attribute_record, piece.attribute_count, own_.rows);
      previous = &piece;
    }
  }

 private:
  // Answers the first of the new records, or 0.
  int32_t append(const KN_ImageTable& from, int32_t first, int32_t count, KN_ImageTable& to) {
    // The seek also tells the length of the record, by which the buffer is sized before the read.
    for (int32_t record = first; record < first + count; ++record) {
      int32_t words = 0;
      if (KN_Channel_Seek_Record(*from.cache, from.channel, record, words) != 1)
        throw KN_STATUS_SEAM_COPY_READ;
      buffer_.resize(words);
      if (KN_Channel_Read(*from.cache, 1, words, buffer_.data()) != 1)
        throw KN_STATUS_SEAM_COPY_READ;
      if (KN_Channel_Begin_Record(*to.cache, to.channel, ++to.records, words) != 1 ||
          KN_Channel_Write(*to.cache, 1, words, buffer_.data()) != 1)
        throw KN_STATUS_SEAM_COPY_WRITE;
    }
    // After 3 records have brought the total to 4, the first of them is 4 - 3 + 1 = 2.
    return count > 0 ? to.records - count + 1 : 0;
  }

  const KN_ClassImage& seam_;
  KN_ClassImage& own_;
  const KN_FTYPE kind_;
  std::vector<int32_t> buffer_;
};

// Every read moves the one current record of the seam image's cache, so tracks load in turn.
Pieces load_share(const KN_ClassImage& seam, KN_ClassImage& own, KN_FTYPE kind,
                  const std::string& root, int32_t track) {
  KN_ClassImage_Open_Tables(own, *seam.graph, kind);
  KN_ClassImage_Open_Attribute_Channel(own, false);
  // Copies pointers, not stores: both images refer to the same two stores.
  std::ranges::copy(seam.seam_stores, own.seam_stores);
  const KN_LockGuard action(KN_ActionLock);
  Pieces pieces = KN_Seam_File_Read(*seam.kind(kind).geometry.cache, root, track);
  ShareLoader(seam, own, kind).load(pieces);
  return pieces;
}

void run_track(const KN_SeamDissolve& dissolve, const KN_OverlayRequest& split, int32_t track) {
  constexpr char kRule[] =
      "========================================================================";
  FILE* const log = KN_Log_Stream_If_Enabled(track);
  KN_Log_Print(log,
               "\n\n\n== PARALLEL TILE SEAM DISSOLVE =======================================\n"
               "   Track: %d\n%s\n\n",
               track, kRule);
  // Declared before the image and the request that are made in it, so it is destroyed after them.
  const KN_TrackContext context(*dissolve.seam.context);
  const auto image = KN_New_Image(*context);
  const Pieces pieces =
      load_share(dissolve.seam, *image, dissolve.kind, split.control.OutputRoot, track);

  const auto request = new_request(dissolve, *image);
  // These pieces carry the track's own record numbers, so the split file, which counts in the seam
  // image, can't serve this run.
  KN_Request_Write_Seam_File(*request, pieces);
  // The group figures come from the split request, not from the pieces of this track.
  request->seam_group_max = split.seam_group_max;
  request->seam_group_count = split.seam_group_count;
  request->control.LargestSeamGroup = split.control.LargestSeamGroup;
  run_and_write(dissolve, *request, track);
  KN_Log_Print(log, "\n%s\n", kRule);
}

}  // namespace

KN_SeamImage::KN_SeamImage(KN_Graph& graph, std::initializer_list<KN_FTYPE> kinds)
    : image(KN_New_Image(*graph.context)) {
  for (const KN_FTYPE kind : kinds) KN_ClassImage_Open_Tables(*image, graph, kind);
  KN_ClassImage_Open_Attribute_Channel(*image, false);
  // The image keeps the addresses of these members, so the object must stay in place while the
  // image is used.
  image->seam_stores[0] = &stores[0];
  image->seam_stores[1] = &stores[1];
}

bool KN_Seams_Finish(KN_ClassImage& seam, int32_t store, const KN_TileTree* tracked) {
  KN_TileOutputStore& pieces = *seam.seam_stores[store - 1];
  // Flattening comes first, as the sort and the test for emptiness work on the key groups.
  KN_KeyGroupSet_Flatten_Count(pieces);
  if (tracked) order_by_tiles(pieces, *tracked);
  return KN_Seams_Finish_Flattened(seam, store);
}

bool KN_Seams_Finish_Flattened(KN_ClassImage& seam, int32_t store) {
  KN_ClassImage_Finish_Tables(seam);
  if (!seam.seam_stores[store - 1]->key_groups.empty()) return true;
  KN_Progress_Report_Step(seam, 1, 2, 0, 0);
  KN_Progress_Report_Step(seam, 2, 2, 0, 0);
  return false;
}

void KN_Seams_Dissolve(const KN_SeamDissolve& dissolve) {
  const auto request = new_request(dissolve, dissolve.seam);
  KN_Request_Write_Seam_File(*request, dissolve.store);
  run_and_write(dissolve, *request, 0);
}

// The seam file must be split before the tracks start, since each reads its part by track number.
// They share the split request, which they don't change, and call the driver's adjust and write
// functions, which must bear calls from several threads.
void KN_Seams_Dissolve_PRL(const KN_SeamDissolve& dissolve, int32_t tracks) {
  const auto split = new_request(dissolve, dissolve.seam);
  KN_Request_Split_Seam_File(*split, tracks);
  KN_Tracks_Run(tracks, KN_TrackReport::Seams,
                [&](int32_t track) { run_track(dissolve, *split, track); });
}
