#pragma once

// The results of dissolves, in which the boundaries between areas have vanished.

#include "writers/write_back.h"

// Makes one area of all polygons of the run, with the Z and M values that the class has, and gives
// it to the sink. It has a row for every polygon reference of the request, and none when no
// references were loaded. A run without polygons gives nothing.
void KN_Write_Areas_Dissolve_Into_Feature(KN_ResultWriter& writer, KN_Class& cls,
                                          const KN_FeatureSink& sink);

// Gives each polygon of the run to the sink as an area of its own, without rows.
void KN_Write_Areas_Dissolve_Batch(KN_ResultWriter& writer, KN_Class& cls,
                                   const KN_FeatureSink& sink);
