#pragma once

// The one loop of all seam writers. The records that a seam run has written carry the key of their
// group as label; the loop finds the group, has the records assembled and the feature written, and
// reports its progress as step 2 of 2.
//
// Throws KN_STATUS_CHANNEL_OPEN and KN_STATUS_RESULT_RECORD for the result channel,
// KN_STATUS_POLYGON_REFS_OPEN and KN_STATUS_POLYGON_REFS_READ for the seam file.

#include <functional>
#include <span>

#include "ovproc/base/seam_record.h"
#include "writers/write_back.h"

// The pieces of one key, never none. After KN_KeyGroupSet_Flatten_Count all have the same rows.
using KN_SeamGroup = std::span<const KN_SeamPieceRecord>;

struct KN_SeamJoin {
  KN_FTYPE kind;
  bool by_label;  // the records of one label make one feature; else each record makes one

  // A record whose label is no key is passed over; else it is KN_STATUS_NO_SEAM_GROUP.
  bool drops_strays = false;

  // The progress counts the labels met, or all groups of the file up to that of the label.
  bool counts_groups = false;
  int32_t first_count = 0;
  bool closes_progress = false;  // reports once more at the end, unless the total was reported
  int32_t track = 0;             // whose log gets the reports

  // Gets each record of a feature, which is current. If empty: KN_ResultWriter_Assemble_Feature.
  std::function<void(int32_t record, const KN_ResultHeader& header, KN_SeamGroup group)> assemble =
      {};

  // Gets each assembled feature, makes it, hands it over and releases it. It may read any record.
  // `first` tells the first feature of its group.
  std::function<void(KN_SeamGroup group, bool first)> write;
};

// The caller has started the writer (KN_Write_Start) and set its methods.
void KN_Write_Seam_Join(KN_ResultWriter& writer, const KN_SeamJoin& join);

// ---- Rows, from the writer's first image

// Those of the group.
void KN_Write_Load_Seam_Rows(KN_ResultWriter& writer, KN_SeamGroup group);

// Where each piece has rows of its own: one for each identifier that their records carry, the first
// that has it, in ascending order.
void KN_Write_Load_Distinct_Seam_Rows(KN_ResultWriter& writer, KN_SeamGroup group);

// ---- Areas

// Of an overlay: a feature with the group's rows for each group, or for each of its polygons. The
// sink may be KN_Write_Add_Or_Subdivide. The track is 0 in a sequential run.
void KN_Write_Areas_Seams(KN_ResultWriter& writer, KN_Class& output, bool multi_part, int32_t track,
                          const KN_FeatureSink& add);

// Of a dissolve: a feature for each polygon, the first of a group with the distinct rows.
void KN_Write_Areas_Dissolve_Seams(KN_ResultWriter& writer, KN_Class& output,
                                   const KN_FeatureSink& add);
