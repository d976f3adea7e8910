#pragma once

// Writes the key groups of an output store as seam files (ovproc/base/seam_record.h), in the order
// in which the store has them. The files lie in the current channel cache of the request's context,
// under its output root. Writing leaves the highest key and the number of keys in the request.
//
// Throws KN_STATUS_POLYGON_REFS_OPEN for a file that cannot be opened and the channel's status for
// a record that cannot be written.

#include <span>
#include <string>
#include <vector>

#include "host/class_image.h"
#include "ovproc/base/seam_record.h"
#include "request/overlay_request.h"

// One file with all pieces of store 1 or 2 of the request's ProgressImage. KN_STATUS_NO_SEAM_STORE
// when there is no such store.
void KN_Request_Write_Seam_File(KN_OverlayRequest& request, int32_t store);

// The same for pieces that lie in no store.
void KN_Request_Write_Seam_File(KN_OverlayRequest& request,
                                std::span<const KN_SeamPieceRecord> pieces);

// Deals the keys of store 1 to the shares 1, 2, ..., `shares`, 1, ... KN_STATUS_NO_SEAM_STORE
// unless there are 1 to 10.
void KN_Request_Split_Seam_File(KN_OverlayRequest& request, int32_t shares);

// All records of the file of an output root, or of one of its shares. Throws
// KN_STATUS_POLYGON_REFS_OPEN and KN_STATUS_POLYGON_REFS_READ.
std::vector<KN_SeamPieceRecord> KN_Seam_File_Read(KN_ChannelCache& cache, const std::string& root,
                                                  int32_t share = 0);
