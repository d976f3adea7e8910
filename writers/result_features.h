#pragma once

// The steps that all writers share. A writer goes through the records of a result, finds the
// sources of each, and makes a feature of one or more:
//
//   KN_Write_Start            once: which values the output class has
//   assemble the records      request/feature_assembly.h
//   KN_Write_Make_Feature     shape and parentage
//   load the attributes       KN_ResultWriter_Load_Attributes
//   KN_Write_Add_Feature or KN_Write_Update_Feature
//
// Loading attributes and updating read other records: what is to be assembled after them must be
// sought again.
//
// Features that were handed over stay with the host when a writer fails later. Failures are thrown:
// KN_STATUS_CHANNEL_OPEN and KN_STATUS_RESULT_RECORD when a result channel cannot be opened or
// read, KN_STATUS_NO_SUCH_FEATURE and KN_STATUS_NOT_IN_MAP for a source that is not in the class
// image, KN_STATUS_POOL_FREE when geometry cannot be given back to a memory cache, and whatever the
// host answers.

#include <vector>

#include "request/feature_assembly.h"
#include "request/reference_loader.h"
#include "request/shape_builder.h"

// Empties the writer and asks the host whether the class's features have Z and M values. The
// context keeps the answers for KN_Write_Make_Feature, but only those of the class asked last: a
// writer that changes between classes starts anew for each.
void KN_Write_Start(KN_ResultWriter& writer, KN_Class& output);
void KN_Write_Ask_Values(KN_Context& context, KN_Class& output);  // the second half of it

// Reads the header of a record that a reference names. Throws KN_STATUS_RESULT_RECORD when there is
// none.
KN_ResultHeader KN_Write_Read_Record(const KN_ResultWriter& writer, int32_t channel,
                                     int32_t record);

// Makes a feature of what was assembled, with the values that the output class has.
void KN_Write_Make_Feature(KN_ResultWriter& writer, KN_SHAPE_KIND kind);

// Adds the feature to the class under a new identifier, and releases it.
void KN_Write_Add_Feature(KN_ResultWriter& writer, KN_Class& output);

// Makes the feature the new version of a source in the first image: the host gets it if its shape
// differs. Removes the source from the identifier map, and releases the feature.
void KN_Write_Update_Feature(KN_ResultWriter& writer, KN_Class& cls, int32_t kind, int32_t source);

// In X and Y, of a line that was assembled.
double KN_Write_Part_Length(const KN_Assembly& line, int32_t part);

// The entry of a feature of the first image. Throws KN_STATUS_NO_SUCH_FEATURE when there is none.
const KN_IdEntry& KN_Write_Find_Source(const KN_ResultWriter& writer, int32_t kind, int32_t source);

// Writes a number over the label of the current record. Throws KN_STATUS_RESULT_WRITE.
void KN_Write_Mark_Record(const KN_ResultWriter& writer, int32_t number);

// ---- Going through a result

// Gives each record to write(number, header), current and ready to be assembled.
template <class Write>
void KN_Write_Each_Record(const KN_ResultWriter& writer, const char* suffix, Write&& write) {
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, suffix);
  KN_ResultHeader header;
  for (int32_t n = 1; KN_ResultWriter_Read_Header(writer, channel, n, header); ++n)
    write(n, header);
}

// Of a table in the order of the sources: calls visit(source, record, is_last) for every result
// record of every source.
template <class Visit>
void KN_Write_Each_Reference(const KN_RefTable& refs, Visit&& visit) {
  const KN_RefRecord* next = nullptr;
  for (const KN_RefRecord* ref = KN_RefTable::Cursor(refs).next(); ref; ref = next) {
    next = KN_RefTable::after(ref);
    const auto [source, layer, element] = ref->by_source();
    visit(KN_SourceFeature{layer, source}, element, !next || !next->same_lead(*ref));
  }
}

// The sources of a result that is not planar. Region n comes from the n-th source; its records
// carry n as label. Throws KN_STATUS_POLYGON_REFS_OPEN and KN_STATUS_POLYGON_REFS_READ.
std::vector<KN_SourceFeature> KN_Write_Load_Region_Sources(const KN_ResultWriter& writer);

// The same for one region; KN_STATUS_POLYGON_REFS_READ when there is none.
KN_SourceFeature KN_Write_Region_Source(const std::vector<KN_SourceFeature>& sources,
                                        int32_t region);

// Assembles all records of each region, then calls write(source). Marked, each record gets the
// number of its source as label. Where the sources are no features but the pieces of one,
// `pieces_of` is its number, and the vertices take their values from it.
template <class Write>
void KN_Write_Each_Region(KN_ResultWriter& writer, bool marks, Write&& write,
                          int32_t pieces_of = 0) {
  const std::vector<KN_SourceFeature> sources = KN_Write_Load_Region_Sources(writer);
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, ".reg");
  KN_ResultHeader header;
  KN_SourceFeature source;
  int32_t region = 0, n = 1;
  for (; KN_ResultWriter_Read_Header(writer, channel, n, header); ++n) {
    if (n == 1 || header.label != region) {
      if (n > 1) {
        write(source);
        KN_ResultWriter_Read_Header(writer, channel, n, header);
      }
      region = header.label;
      source = KN_Write_Region_Source(sources, region);
    }
    KN_ResultWriter_Assemble_Feature(writer, header, false,
                                     {source.layer, pieces_of ? pieces_of : source.number});
    if (marks) KN_Write_Mark_Record(writer, source.number);
  }
  if (n > 1) write(source);
}

// ---- Methods for Z, M and identifiers

constexpr KN_VertexMethods KN_METHODS_FROM_SOURCE{KN_ADJUST_SOURCE, KN_ADJUST_SOURCE,
                                                  KN_ADJUST_SOURCE};

// Those that the host has set, with the source's own value as default.
KN_VertexMethods KN_Write_Context_Methods(const KN_Context& context);

// Sets methods for as long as it lives.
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
