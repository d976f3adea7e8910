#pragma once

// The one writer of the buffers. Every stage of a buffer is a run whose results become features for
// the next stage, for the operation's cache or for the host; the stages differ in what follows.
// No references are read: where features have a row, all of a run come from one source.

#include <functional>

#include "writers/result_features.h"

// The class that buffers are made for. The host is asked about its values once, beforehand.
struct KN_BufferTarget {
  KN_Class& cls;
  bool has_z, has_m;
};

struct KN_BufferWriting {
  bool one_feature = true;  // of all records; else of each
  KN_STATUS if_empty = {};  // thrown when there is no record for that one feature; 0: no failure
  KN_AttributeRow** rows = nullptr;
  bool host_numbers = true;  // features get new identifiers of the class; else the sink gives them
};

// Takes a feature, which it may change but not keep.
using KN_BufferSink = std::function<void(KN_Feature& feature)>;

// The outlines of a run that has buffered the first feature of its image, as lines.
void KN_Write_Buffer_Outlines(KN_ResultWriter& writer, const KN_BufferTarget& target,
                              const KN_BufferWriting& writing, const KN_VertexMethods& methods,
                              const KN_BufferSink& sink);

// The polygons of a dissolve or an overlay.
void KN_Write_Buffer_Areas(KN_ResultWriter& writer, const KN_BufferTarget& target,
                           const KN_BufferWriting& writing, const KN_BufferSink& sink);
