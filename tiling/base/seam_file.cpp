/*
 * Writes key groups to seam files record by record, and reads them back. Whole and split files
 * both go through deal, which changes file at each new key, so that the pieces of one key stay
 * together. It also keeps the request's highest key and key count up to date. The pieces must come
 * with equal keys side by side.
 */
#include "tiling/base/seam_file.h"

#include "runtime/channels.h"
#include "tiling/base/output_store.h"

namespace {

constexpr int32_t kMostShares = 10;

struct File {
  int32_t channel;
  int64_t records = 0;
};

// The whole file has the bare suffix, and shares have their number after it. Record numbers start
// at 1, so callers raise `records` before they use it.
File open_file(KN_ChannelCache& cache, const std::string& root, int32_t share) {
  const std::string name = root + kSeamSuffix + (share ? std::to_string(share) : "");
  const int32_t channel = KN_Channel_Open(cache, name.c_str());
  if (channel < 0) throw KN_STATUS_POLYGON_REFS_OPEN;
  return {channel};
}

std::span<const KN_SeamPieceRecord> pieces_of(const KN_OverlayRequest& request, int32_t store) {
  const auto& stores = request.control.ProgressImage->seam_stores;
  // Stores count from 1, and an empty slot is treated like a missing one.
  if (store < 1 || store > std::ssize(stores) || !stores[store - 1]) throw KN_STATUS_NO_SEAM_STORE;
  return stores[store - 1]->key_groups;
}

// Deals the keys to the files from one share to another; share 0 is the whole file.
void deal(KN_OverlayRequest& request, std::span<const KN_SeamPieceRecord> pieces,
          int32_t first_share, int32_t last_share) {
  KN_ChannelCache& cache = *request.context->channels.current;
  std::vector<File> files;
  for (int32_t share = first_share; share <= last_share; ++share)
    files.push_back(open_file(cache, request.control.OutputRoot, share));

  std::size_t keys = 0;
  for (const KN_SeamPieceRecord* previous = nullptr; const KN_SeamPieceRecord& piece : pieces) {
    keys += !previous || previous->key != piece.key;
    previous = &piece;
    // With three files, the keys 4, 4, 7, 9, 12 go to the files 1, 1, 2, 3, 1.
    File& file = files[(keys - 1) % files.size()];
    KN_Channel_Check(
        KN_Channel_Begin_Record(cache, file.channel, ++file.records, kSeamRecordWords));
    KN_Channel_Check(KN_Channel_Write(cache, 1, kSeamRecordWords, &piece));
    // Counts a key when it exceeds the highest so far, which relies on rising keys. The maximum
    // stays in the request between calls, so writing the same store again counts nothing twice.
    if (static_cast<uint32_t>(piece.key) > request.seam_group_max) {
      request.seam_group_max = piece.key;
      ++request.seam_group_count;
    }
  }
  request.control.LargestSeamGroup = static_cast<int32_t>(request.seam_group_max);
}

}  // namespace

void KN_Request_Write_Seam_File(KN_OverlayRequest& request, int32_t store) {
  KN_Request_Write_Seam_File(request, pieces_of(request, store));
}

void KN_Request_Write_Seam_File(KN_OverlayRequest& request,
                                std::span<const KN_SeamPieceRecord> pieces) {
  deal(request, pieces, 0, 0);
}

void KN_Request_Split_Seam_File(KN_OverlayRequest& request, int32_t shares) {
  if (shares < 1 || shares > kMostShares) throw KN_STATUS_NO_SEAM_STORE;
  deal(request, pieces_of(request, 1), 1, shares);
}

std::vector<KN_SeamPieceRecord> KN_Seam_File_Read(KN_ChannelCache& cache, const std::string& root,
                                                  int32_t share) {
  File file = open_file(cache, root, share);
  std::vector<KN_SeamPieceRecord> pieces;
  int32_t words;
  // Reads on from record 1 until the seek no longer answers 1. A record that is found but cannot
  // be read throws, and no partial list is returned.
  while (KN_Channel_Seek_Record(cache, file.channel, ++file.records, words) == 1)
    if (KN_Channel_Read(cache, 1, kSeamRecordWords, &pieces.emplace_back()) != 1)
      throw KN_STATUS_POLYGON_REFS_READ;
  return pieces;
}
