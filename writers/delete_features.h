#pragma once

// Deleting features that a result replaces or no longer has. Writers remove from an identifier map
// what they have written; the rest is deleted here, class by class in the order of the identifiers.
// What the host refuses is thrown, and the features behind it stay.

#include "request/result_writer.h"

struct KN_ErrorKind;

// Deletes what a map still holds from the classes of the graph, except errors of areas and, when
// `keeps_split_lines` is set, lines of KN_CLASS_ARCS, which a second run writes. What was deleted
// leaves the map, so that the second run does not delete it again.
void KN_Write_Delete_Unwritten_Features(KN_Graph& graph, KN_IdMap& map,
                                        bool keeps_split_lines = false);

// The same in a tile. A feature with the crossing mark may be written by another tile: it leaves
// the map, but is only noted in `deferred`, by class number and second identifier.
void KN_Write_Delete_Unwritten_Features_Tiled(KN_Graph& graph, KN_IdMap& map,
                                              bool keeps_split_lines, KN_PairSet& deferred);

// The same for a map whose features all belong to one open class.
void KN_Write_Delete_Unwritten_Features(KN_Class& cls, KN_IdMap& map);

// Deletes every feature of a class number that the writer's first image holds; its maps stay as
// they are. KN_STATUS_NO_FEATURE_KIND for a class of errors.
void KN_Write_Delete_Class_Features(const KN_ResultWriter& writer, KN_Class& cls,
                                    int32_t class_number);

// Deletes the error features that a validation had loaded and did not find again.
void KN_Write_Delete_Error_Features(const KN_ErrorKind& errors);
