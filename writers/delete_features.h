#pragma once

// Deleting features that a result replaces or no longer has. Writers remove from an identifier map
// what they have written; the rest is deleted here, class by class in the order of the identifiers.
//
// The maps stay as they are. A failure of the host is thrown, and what was not deleted yet stays.

#include "request/result_writer.h"

// Deletes what a map still holds from the classes of the graph, except errors of areas and, when
// `spares_split_lines` is set, lines of type 4, which a second run writes.
void KN_Write_Delete_Unwritten_Features(KN_Graph& graph, const KN_IdMap& map,
                                        bool spares_split_lines = false);

// The same for a map whose features all belong to one open class.
void KN_Write_Delete_Unwritten_Features(KN_Class& cls, const KN_IdMap& map);

// Deletes every feature of a class number that the writer's first image holds. KN_STATUS 75 for a
// class of errors.
void KN_Write_Delete_Class_Features(const KN_ResultWriter& writer, KN_Class& cls,
                                    int32_t class_number);

// Delete the errors that a validation had loaded and did not find again.
void KN_Write_Delete_Line_Error_Features(const KN_ResultWriter& writer);
void KN_Write_Delete_Point_Error_Features(const KN_ResultWriter& writer);
