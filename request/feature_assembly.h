#pragma once

// Appends the records of a feature, one after the other, to what the result writer has assembled:
// vertices as coordinates, their Z, M and identifiers, parts and parentage. A record is read in two
// steps, first its header, then the rest; no other record of the channel cache may be sought in
// between.
//
// Throws KN_STATUS_RESULT_RECORD when a record cannot be read, KN_STATUS_PARENTAGE_VERTEX for
// parentage without its vertices, and what KN_ResultWriter_Choose_Values throws.

#include "request/result_writer.h"

struct OvWeeding;

// The head of a result record, and of a geometry record of a class image.
struct KN_ResultHeader {
  int32_t label;     // of regions, lines and points: what the run put in; a feature's number
  int32_t vertices;  // with the separators between parts
  uint32_t flags;
  int32_t reserved[3];
  int32_t parentage;
  int32_t values;
  int32_t first_tag, last_tag;  // of lines

  bool has_z() const { return flags & 1; }
  bool has_m() const { return flags & 2; }
  bool has_ids() const { return flags & 4; }
  bool has_values() const { return flags & 7; }
  uint32_t uses() const { return flags >> 4 & 0xffff; }  // of polygons, as their run counts them
  void set_uses(uint32_t uses) { flags = (flags & ~0xffff0u) | uses << 4; }
  bool has_box() const { return flags & 8; }  // in class images, before the vertices
};
static_assert(sizeof(KN_ResultHeader) == 40);

// Opens the channel of the run's output root with that suffix (".poly", ".reg", ".rte" or ".pnt")
// in the context's current channel cache. Throws KN_STATUS_CHANNEL_OPEN.
int32_t KN_ResultWriter_Open_Channel(const KN_ResultWriter& writer, const char* suffix);

// Makes a record current and reads its header; false when the channel has no such record. Writers
// come here for each of their results, so this is where they ask the host whether to go on.
bool KN_ResultWriter_Read_Header(const KN_ResultWriter& writer, int32_t channel, int64_t record,
                                 KN_ResultHeader& header);

// The same in a cache that need not be the current one.
bool KN_ResultWriter_Read_Header(KN_ChannelCache& cache, int32_t channel, int64_t record,
                                 KN_ResultHeader& header);

// Each part of the record becomes a part of the feature. Reversed, the record is read backwards.
void KN_ResultWriter_Assemble_Feature(KN_ResultWriter& writer, const KN_ResultHeader& header,
                                      bool reversed = false, KN_SourceFeature source = {});

// A line record, which has one part. Joined, it continues the part before it: the vertex that both
// share is not repeated.
void KN_ResultWriter_Assemble_Line(KN_ResultWriter& writer, const KN_ResultHeader& header,
                                   bool reversed, bool joined);

// The same for a connector of a buffer outline, of whose end segments one is cut in half: the first
// of the output or the last.
void KN_ResultWriter_Assemble_Buffer_Line(KN_ResultWriter& writer, const KN_ResultHeader& header,
                                          bool reversed, bool joined, bool first_end);

// A record of an in-engine feature class, which holds coordinates. Vertices that it left out
// because they repeat another come back when they have Z, which may differ. A writer with a clip
// rectangle takes the record as a ring and clips it; KN_STATUS_CLIP_POINT_IDS when it has point
// identifiers.
void KN_ResultWriter_Assemble_Cached_Feature(KN_ResultWriter& writer, KN_ChannelCache& cache,
                                             const KN_ResultHeader& header);

// The same for a line without values and parentage, which loses the vertices that are weeded out.
void KN_ResultWriter_Append_Weeded_Part(KN_ResultWriter& writer, KN_ChannelCache& cache,
                                        const KN_ResultHeader& header, OvWeeding& weeding);

// A record of a class image in the given cache, with such vertices only where the writer spreads Z.
// Throws KN_STATUS_IMAGE_RECORD when it cannot be read and KN_STATUS_IMAGE_VALUES for values of
// more vertices than it has.
void KN_ResultWriter_Assemble_Stored_Feature(KN_ResultWriter& writer, KN_ChannelCache& cache,
                                             const KN_ResultHeader& header);
