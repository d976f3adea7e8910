#pragma once

// The steps that all writers share. A writer goes through the records of a result, finds the
// sources of each, and makes a feature of one or more:
//
//   KN_Write_Start            once: which values the output class has
//   assemble the records      request/feature_assembly.h
//   KN_Write_Make_Feature     shape and parentage
//   load the attributes
//   KN_Write_Add_Feature or KN_Write_Update_Feature
//
// Everything a writer hands over stays with the host when it fails later. Failures are thrown:
// KN_STATUS 31 and 20 when a result channel cannot be opened or read, 42 and 126 for a source that
// is not in the class image, 245 when geometry cannot be given back to a memory cache, and whatever
// the host answers.

#include "request/feature_assembly.h"
#include "request/reference_loader.h"
#include "request/shape_builder.h"

// Empties the writer and asks the host whether the class's features have Z and M values.
void KN_Write_Start(KN_ResultWriter& writer, KN_Class& output);

// Gives each record of a result to `write(number, header)`. The record is current: it can be
// assembled until another is sought.
template <class Write>
void KN_Write_Each_Record(const KN_ResultWriter& writer, const char* suffix, Write&& write) {
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, suffix);
  KN_ResultHeader header;
  for (int32_t n = 1; KN_ResultWriter_Read_Header(writer, channel, n, header); ++n)
    write(n, header);
}

// Reads the header of a record that a reference names. Throws KN_STATUS 20 when there is none.
KN_ResultHeader KN_Write_Read_Record(const KN_ResultWriter& writer, int32_t channel,
                                     int32_t record);

// Makes a feature of what was assembled, with the values that the output class has.
void KN_Write_Make_Feature(KN_ResultWriter& writer, KN_SHAPE_KIND kind);

// Adds the feature to the class under a new identifier, and releases it.
void KN_Write_Add_Feature(KN_ResultWriter& writer, KN_Class& output);

// Gives a feature of the first image its new shape, if that differs, removes it from the identifier
// map, and releases the output feature, which must have the source's identifier.
void KN_Write_Update_Feature(KN_ResultWriter& writer, KN_Class& cls, int32_t kind, int32_t source);

// The source of each region of a result that is not planar: region n has the n-th, and every record
// of a region carries its number as label. Throws KN_STATUS 14 and 32.
class KN_RegionSources {
 public:
  explicit KN_RegionSources(const KN_ResultWriter& writer);
  KN_SourceFeature operator[](int32_t region) const;

 private:
  std::vector<KN_SourceFeature> sources_;
};

// Holds methods for Z, M and identifiers while a writer runs.
class KN_WritingMethods {
 public:
  KN_WritingMethods(KN_ResultWriter& writer, const KN_VertexMethods& methods) : writer_(writer) {
    writer.methods = methods;
  }
  ~KN_WritingMethods() { writer_.methods = {}; }
  KN_WritingMethods(const KN_WritingMethods&) = delete;
  KN_WritingMethods& operator=(const KN_WritingMethods&) = delete;

 private:
  KN_ResultWriter& writer_;
};
