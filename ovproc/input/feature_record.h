#pragma once

// Feature records, as the input readers walk over them.
//
// A channel holds one record for each line, ring or set of points, in one of two forms. A reader
// makes one OvFeatureRecord for its channel and lets it move over the records:
//
//   OvFeatureRecord record(work, channel, layer + 1, OvRecordForm::coordinates);
//   ov_input_each_record(record, [&] {
//     if (!wanted(record)) return;
//     ov_input_read_vertices(record);
//     ...  // add segments between record.points
//   });

#include <algorithm>
#include <compare>
#include <vector>

#include "ovproc/base/coord_pair.h"
#include "ovproc/base/work_area.h"

enum class OvRecordForm {
  coordinates,  // class-image tables: features from record 2 on, behind the table's header
  grid,         // result channels of earlier runs: features from record 1 on
};

// Between the rings or lines of one grid record.
constexpr OvPoint OV_SEPARATOR{OV_GRID_NULL, OV_GRID_NULL};

struct OvFeatureRecord {
  OvWorkArea& work;
  const int32_t channel;  // in the current cache of the run's context, which must have one
  const int32_t layer;    // the number, from 1, that its keys name
  const OvRecordForm form;

  int32_t number = 0;  // of the current record

  // The header.
  int32_t feature = 0;  // records of one feature follow each other; 0 while it has no number
  int32_t vertex_count = 0;
  bool has_z = false, has_m = false, has_point_ids = false;
  bool has_box = false;
  uint32_t group = 0;  // 16 bits, in the grid form
  int32_t rank = 0;    // 0: the layer's
  double weight = 0;   // 0: the layer's
  int32_t attr_items = 0, part_entries = 0;
  int32_t window_start = 0, window_end = 0;  // two vertices, for the readers that look at them

  // The vertices. Points are on the grid, but may lie outside its valid range. Attributes and part
  // classes, null where there are none, have at least as many entries as there are points.
  // Whoever puts attributes into the store takes them out with std::exchange; what is left is given
  // back with the next record. Part classes stay the record's, and neighbours share them.
  std::vector<OvCoord> coords;  // as stored; empty in the grid form
  std::vector<OvPoint> points;
  std::vector<OvAttrList*> attrs;
  std::vector<const OvClassList*> parts;

  // Working room of the functions below.
  int32_t words = 0;           // of the record
  std::vector<int32_t> block;  // as read
  std::vector<OvClassList*> part_lists;

  OvFeatureRecord(OvWorkArea& work, int32_t channel, int32_t layer, OvRecordForm form);
  ~OvFeatureRecord();
  OvFeatureRecord(const OvFeatureRecord&) = delete;
  OvFeatureRecord& operator=(const OvFeatureRecord&) = delete;
};

// Opens the channel of a layer, given by its index. Throws OV_CHANNEL_RECORD or OV_RESULT_CHANNEL,
// by the form.
OvFeatureRecord ov_input_open_layer(OvWorkArea& work, int32_t layer, OvRecordForm form);

// Makes a record the current one of the channel cache. False when the channel has no such record.
bool ov_input_seek_record(OvFeatureRecord& record, int32_t number);

// Reads the header, and notes in the run's parameters that there are Z or vertex attributes.
// Throws OV_CHANNEL_RECORD.
void ov_input_read_header(OvFeatureRecord& record);

// Reads the box of the source feature, which a class-image record may have. Throws
// OV_CHANNEL_RECORD.
void ov_input_read_box(OvFeatureRecord& record, KN_Mbr& box);

// Reads the points and their attributes, and leaves the part classes null. Throws
// OV_CHANNEL_RECORD, OV_ATTRIBUTE_ITEM, OV_Z_OUT_OF_RANGE and OV_M_OUT_OF_RANGE.
void ov_input_read_vertices(OvFeatureRecord& record);

// Makes the points of a record whose coordinates came from elsewhere, without attributes.
void ov_input_convert_vertices(OvFeatureRecord& record);

// Whether there are points, and all in the valid range. Whoever adds others to the store says what
// is wrong with them.
bool ov_input_has_valid_points(const OvFeatureRecord& record);

// Reads the part classes behind them, if there are any, and notes so in the run's parameters.
// Throws OV_CHANNEL_RECORD or OV_RESULT_CHANNEL, by the form, and OV_PART_COUNT.
void ov_input_read_part_classes(OvFeatureRecord& record);

// Reads `count` vertices of a class-image record from vertex `first` (from 1) on, as if it had no
// others: coordinates, part classes and, only where it has Z, attributes. Failures as above.
void ov_input_read_stretch(OvFeatureRecord& record, int32_t first, int32_t count);

// What the vertices of the record's feature bring: its key, and its weight and rank, for which the
// layer's stand in where it has none and in the second phases of a run.
OvClassKey ov_input_feature_key(const OvFeatureRecord& record);
double ov_input_vertex_weight(const OvFeatureRecord& record);
int32_t ov_input_vertex_rank(const OvFeatureRecord& record);

constexpr int32_t kMaxVertexRank = 127;  // the store keeps seven bits

// Whether the run's validation mode takes the record's group. Throws OV_VALIDATION_MODE when it is
// no such mode.
bool ov_input_in_group(const OvFeatureRecord& record);

// The next number for a serial or for the key of a line end, from 1 on.
int32_t ov_input_next_number(OvWorkArea& work);

// How far apart, on the grid, line ends and points must lie to stand clear of the clustering.
int64_t ov_input_clear_distance(const OvWorkArea& work);

// How far apart, on the grid, features must lie for a run to do without one of them: well beyond
// kInfluence, within which they may change each other's place.
int64_t ov_input_skip_distance(const OvWorkArea& work);

// By this a record is known again when its layer is read a second time.
struct OvRecordPlace {
  int32_t layer, number;

  explicit OvRecordPlace(const OvFeatureRecord& record)
      : layer(record.layer), number(record.number) {}
  auto operator<=>(const OvRecordPlace&) const = default;
};

// What was noted of the record, or null; by notes that have a `place` and lie in the order of it.
template <class Note>
Note* ov_input_find_note(std::vector<Note>& notes, const OvFeatureRecord& record) {
  const OvRecordPlace place(record);
  const auto note = std::ranges::lower_bound(notes, place, {}, &Note::place);
  return note != notes.end() && note->place == place ? &*note : nullptr;
}

// A list of one key that takes nothing from the pools, for what the store copies.
struct OvKeyList {
  OvClassEntry entry;
  OvClassList list{&entry, &entry};

  explicit OvKeyList(OvClassKey key) : entry{nullptr, key, 1} {}
  OvKeyList(const OvKeyList&) = delete;
  OvKeyList& operator=(const OvKeyList&) = delete;
};

// Calls `take` for every feature record, its header read, until it answers false; answers whether
// it never did.
template <class Take>
bool ov_input_each_record_while(OvFeatureRecord& record, Take&& take) {
  const int32_t first = record.form == OvRecordForm::coordinates ? 2 : 1;
  for (int32_t number = first; ov_input_seek_record(record, number); ++number) {
    ov_input_read_header(record);
    if (!take()) return false;
  }
  return true;
}

template <class Take>
void ov_input_each_record(OvFeatureRecord& record, Take&& take) {
  ov_input_each_record_while(record, [&take] {
    take();
    return true;
  });
}
