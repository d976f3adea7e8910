#pragma once

// Label points, which give polygons their rows and point at them: `related_id` of a label is the
// identifier of the polygon in which it lies. The writer's first image holds the labels, each of
// one point. Except for the update, the request has the references of KN_Refs::Labeled, and those
// of the polygons have their output identifiers.

#include "writers/write_back.h"

// The first reference of a polygon. KN_STATUS_LABEL_POLYGON when it has none.
const KN_RefRecord& KN_Write_Find_Labeled_Polygon(const KN_ResultWriter& writer, int32_t polygon);

// Adds the rows of the labels in a polygon to the output feature, whose second identifier becomes
// 0.
void KN_Write_Load_Label_Attributes(KN_ResultWriter& writer, int32_t polygon);

// ---- One label

struct KN_Label {
  int32_t number;  // in the image
  const KN_IdEntry& entry;
  KN_ResultHeader header;  // of its record, which is current
};

struct KN_PlacedLabel : KN_Label {
  const KN_RefRecord& polygon;  // the first reference of the one in which it lies
};

// Whether the labels of a class are points or multipoints.
KN_SHAPE_KIND KN_Write_Label_Shape(const KN_Class& labels, int32_t class_number);

// Gives every label that lies in a polygon to `write`, and takes it out of the identifier map.
void KN_Write_Each_Label(KN_ResultWriter& writer, KN_Class& labels,
                         const std::function<void(const KN_PlacedLabel&)>& write);

// Makes the output feature of a label, with its row; gives that to the host and releases it.
void KN_Write_Make_Label(KN_ResultWriter& writer, const KN_Class& labels, const KN_Label& label,
                         int64_t polygon_id);
void KN_Write_Update_Label(KN_ResultWriter& writer, KN_Class& labels);

// ---- All labels

// Update the labels whose polygon has a new identifier, or stage them to be updated; in a split,
// those in the first piece of a polygon stay as they are. Labels in no polygon are deleted from the
// host; when staging they stay in the identifier map, and the caller deletes them after the second
// run. KN_STATUS_NO_SUCH_FEATURE for a label that lies in two.
void KN_Write_Labels_Replace(KN_ResultWriter& writer, KN_Class& labels);
void KN_Write_Labels_Stage(KN_ResultWriter& writer, KN_Class& labels, const KN_Staging& staging);

// Writes the staged labels back after a second run (KN_Refs::Arc_Node). They point at no polygon,
// and none is deleted.
void KN_Write_Labels_Update(KN_ResultWriter& writer, KN_Class& labels);
