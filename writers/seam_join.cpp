/*
 * Goes once through the records of a seam run and makes features of them, one for each record or
 * one for each run of records with the same label. `Groups` reads the seam file and finds the
 * pieces of a key, `Progress` turns the groups met into reports, and the loop leaves the writing
 * to a callback of the join. The two area writers supply such callbacks, which make a polygon,
 * load rows from the pieces and pass the feature on. Joining by label needs the records of a label
 * to follow each other.
 */
#include "writers/seam_join.h"

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "host/progress.h"
#include "runtime/channels.h"
#include "runtime/log.h"
#include "tiling/base/seam_file.h"

namespace {

constexpr int32_t kReportEvery = 500;  // groups

// The groups of a seam file, by key. The file itself is in that order only until a run has split a
// group.
class Groups {
 public:
  struct Entry {
    int32_t key;
    int32_t position;  // among the groups of the file, from 1
    KN_SeamGroup pieces;
  };

  explicit Groups(const KN_ResultWriter& writer)
      : pieces_(KN_Seam_File_Read(*writer.context->channels.current,
                                  writer.request->control.OutputRoot)) {
    for (auto first = pieces_.begin(); first != pieces_.end();) {
      // The search starts at `first`, which matches itself, so a group has at least one piece.
      const auto end = std::find_if(first, pieces_.end(),
                                    [&](const auto& piece) { return piece.key != first->key; });
      // Positions are given before the sort and keep the order of the file. Keys 5, 5, 9, 2 make
      // the groups 5, 9 and 2 with positions 1, 2 and 3; sorting then puts key 2 first, still with
      // position 3.
      entries_.push_back({first->key, static_cast<int32_t>(entries_.size()) + 1, {first, end}});
      first = end;
    }
    std::ranges::sort(entries_, {}, &Entry::key);
  }

  const Entry* find(int32_t key) const {
    const auto found = std::ranges::lower_bound(entries_, key, {}, &Entry::key);
    return found != entries_.end() && found->key == key ? &*found : nullptr;
  }

 private:
  // The groups are spans into this vector, so it is filled before them and must not change
  // afterwards.
  const std::vector<KN_SeamPieceRecord> pieces_;
  std::vector<Entry> entries_;
};

class Progress {
 public:
  Progress(const KN_ResultWriter& writer, const KN_SeamJoin& join)
      : image_(*writer.images[0]),
        join_(join),
        total_(static_cast<int32_t>(writer.request->seam_group_count)),
        count_(join.first_count) {}

  void reach(const Groups::Entry& group) {
    // When groups are counted, a label at position 40 moves the count to 40 past the first count,
    // whatever was skipped; else each label met adds 1. The total caps both, and a position
    // already passed changes nothing.
    const int32_t target = join_.counts_groups ? join_.first_count + group.position : count_ + 1;
    while (count_ < std::min(target, total_))
      if (++count_ % kReportEvery == 0 || count_ == total_) report();
  }

  void close() {
    if (join_.closes_progress && !reported_total_) report();
  }

 private:
  void report() {
    reported_total_ = count_ == total_;
    KN_Progress_Report_Final_Step(KN_Log_Stream(join_.track), image_, count_, total_);
  }

  const KN_ClassImage& image_;
  const KN_SeamJoin& join_;
  const int32_t total_;
  int32_t count_;
  bool reported_total_ = false;
};

// What a record of a table of rows starts with.
int64_t identifier_of_row(const KN_ImageTable& rows, int32_t record) {
  int32_t words = 0;
  int64_t id = 0;
  if (KN_Channel_Seek_Record(*rows.cache, rows.channel, record, words) != 1 ||
      KN_Channel_Read(*rows.cache, 1, sizeof id / sizeof words, &id) != 1)
    throw KN_STATUS_ATTRIBUTE_READ;
  return id;
}

KN_SeamJoin join_of_areas(bool by_label) {
  return {.kind = KN_FTYPE_AREA,
          .by_label = by_label,
          .drops_strays = true,
          .counts_groups = true,
          .closes_progress = true,
          .write = {}};
}

}  // namespace

void KN_Write_Seam_Join(KN_ResultWriter& writer, const KN_SeamJoin& join) {
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, KN_Result_Suffix(join.kind));
  const Groups groups(writer);
  Progress progress(writer, join);
  const Groups::Entry* group = nullptr;  // of the record before
  KN_ResultHeader header;
  for (int32_t n = 1; KN_ResultWriter_Read_Header(writer, channel, n, header); ++n) {
    const bool first = !group || group->key != header.label;
    if (first) {
      if (group && join.by_label) {
        join.write(group->pieces, true);
        // The write may have read other records, so record n is made current again before it is
        // assembled.
        header = KN_Write_Read_Record(writer, channel, n);
      }
      group = groups.find(header.label);
      if (!group && !join.drops_strays) throw KN_STATUS_NO_SEAM_GROUP;
      if (!group) continue;
      progress.reach(*group);
    }
    if (join.assemble)
      join.assemble(n, header, group->pieces);
    else
      KN_ResultWriter_Assemble_Feature(writer, header);
    if (!join.by_label) join.write(group->pieces, first);
  }
  // The last group has no later label to trigger its write. After trailing strays `group` is null,
  // and the feature before them is already written.
  if (group && join.by_label) join.write(group->pieces, true);
  progress.close();
}

void KN_Write_Load_Seam_Rows(KN_ResultWriter& writer, KN_SeamGroup group) {
  KN_ResultWriter_Load_Attribute_Rows(
      writer, {group.front().attribute_record, group.front().attribute_count});
}

void KN_Write_Load_Distinct_Seam_Rows(KN_ResultWriter& writer, KN_SeamGroup group) {
  std::map<int64_t, int32_t> records;
  for (const KN_SeamPieceRecord& piece : group) {
    const int32_t end = piece.attribute_record + piece.attribute_count;
    // `emplace` keeps the record that came first for an identifier. Records 10 and 11 with
    // identifiers 8 and 3, then 20 with 8, are loaded as 11 and 10.
    for (int32_t record = piece.attribute_record; record < end; ++record)
      records.emplace(identifier_of_row(writer.images[0]->rows, record), record);
  }
  for (const auto& [id, record] : records) KN_ResultWriter_Load_Attribute_Rows(writer, {record, 1});
}

void KN_Write_Areas_Seams(KN_ResultWriter& writer, KN_Class& output, bool multi_part, int32_t track,
                          const KN_FeatureSink& add) {
  KN_SeamJoin join = join_of_areas(multi_part);
  join.first_count = multi_part && !track;
  join.track = multi_part ? track : 0;
  join.write = [&](KN_SeamGroup group, bool) {
    KN_Write_Make_Feature(writer, KN_SHAPE_POLYGON);
    KN_Write_Load_Seam_Rows(writer, group);
    writer.feature.second_id = 0;
    add(writer);
  };
  KN_Write_Start(writer, output);
  KN_Write_Seam_Join(writer, join);
}

void KN_Write_Areas_Dissolve_Seams(KN_ResultWriter& writer, KN_Class& output,
                                   const KN_FeatureSink& add) {
  KN_SeamJoin join = join_of_areas(false);
  join.write = [&](KN_SeamGroup group, bool first) {
    KN_Write_Make_Feature(writer, KN_SHAPE_POLYGON);
    // Later polygons of the group load no rows, so the distinct rows are handed over once for each
    // group.
    if (first) KN_Write_Load_Distinct_Seam_Rows(writer, group);
    writer.feature.second_id = 0;
    add(writer);
  };
  KN_Write_Start(writer, output);
  KN_Write_Seam_Join(writer, join);
}
