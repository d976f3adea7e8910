#include "ovproc/input/feature_record.h"

#include <algorithm>
#include <ranges>

#include "ovproc/base/coords.h"
#include "ovproc/base/tolerances.h"
#include "ovproc/input/class_table.h"
#include "runtime/channels.h"
#include "runtime/context.h"
#include "runtime/unaligned.h"

// A record is a header of ten words, the box, the vertices of four words each, the attribute items
// and the part classes. All but header and vertices may be missing.

namespace {

constexpr int32_t kHeaderWords = 10;
constexpr int32_t kBoxWords = 8;
constexpr int32_t kVertexWords = 4;
constexpr int32_t kPartWords = 3;

// Word numbers count from 1.
int64_t first_vertex_word(const OvFeatureRecord& record) {
  return 1 + kHeaderWords + (record.has_box ? kBoxWords : 0);
}
int64_t first_item_word(const OvFeatureRecord& record) {
  return first_vertex_word(record) + int64_t{kVertexWords} * record.vertex_count;
}

// An item is the key of its feature with what the record has of Z, M and point identifier.
int32_t item_words(const OvFeatureRecord& record) {
  const int32_t values = 2 * record.has_z + 2 * record.has_m + record.has_point_ids;
  return values ? 1 + values : 0;
}

// Reads a block of `count` parts into a vector of its size; false when the record ends before.
template <class T>
bool read_block(OvFeatureRecord& record, int64_t first, int64_t count, int32_t part_words,
                std::vector<T>& block) {
  const int64_t words = count * part_words;
  if (count < 0 || first - 1 + words > record.words) return false;
  block.resize(words * sizeof(int32_t) / sizeof(T));
  KN_ChannelCache& cache = *ov_context(record.work)->channels.current;
  return words == 0 || KN_Channel_Read(cache, static_cast<int32_t>(first),
                                       static_cast<int32_t>(words), block.data()) == 1;
}

void give_lists_back(OvFeatureRecord& record) {
  KN_PoolSet& pools = record.work.pools;
  for (OvAttrList*& list : record.attrs) ov_vattr_list_free(pools, list);
  for (OvClassList*& list : record.part_lists) ov_classlist_free(pools, list);
  record.attrs.clear();
  record.parts.clear();
  record.part_lists.clear();
}

int64_t read_z(const OvFeatureRecord& record, const int32_t* word) {
  if (record.form == OvRecordForm::grid) return load<int64_t>(word);
  const OvCoordConversion& c = record.work.frame.mapping;
  const double z = load<double>(word);
  const bool missing = !c.z.present || z == c.z.null_value || !(z >= OV_NO_VALUE_BELOW);
  return missing ? OV_GRID_NULL : ov_coord_to_grid(z, c.z.origin, c.z.scale, c.rounding);
}

int64_t read_m(const OvFeatureRecord& record, const int32_t* word) {
  if (record.form == OvRecordForm::grid) return load<int64_t>(word);
  const OvCoordConversion& c = record.work.frame.mapping;
  const double m = load<double>(word);
  const bool missing = !c.m.present || !(m >= OV_NO_VALUE_BELOW);
  return missing ? OV_GRID_NULL : ov_coord_to_grid(m, c.m.origin, c.m.scale, c.rounding);
}

void read_item(const OvFeatureRecord& record, const int32_t* word, OvVertexAttr& entry) {
  OvWorkArea& work = record.work;
  const int32_t source = ov_key_abs(*word++);
  entry = {.next = nullptr,
           .z = OV_GRID_NULL,
           .m = OV_GRID_NULL,
           .sequence = ++work.store.attr_sequence,
           .key = record.form == OvRecordForm::grid ? source
                                                    : ov_make_key(work.pools, record.layer, source),
           .point_id = 0};
  if (record.has_z) {
    entry.z = read_z(record, word);
    ov_coord_check_z(work.frame, entry.z);
    word += 2;
  }
  if (record.has_m) {
    entry.m = read_m(record, word);
    ov_coord_check_m(work.frame, entry.m);
    word += 2;
  }
  if (record.has_point_ids) entry.point_id = load<uint32_t>(word);
}

// An item with a negative number adds to the vertex of the item before: there the source repeated a
// point, which the record leaves out.
//
// Where a feature passes two vertices several times, the visits with the nearest positions belong
// to one segment. The last segment of a ring leads back to its first position. So each part has as
// much room before and behind it as it is long, and no other part seems nearer.
void read_attrs(OvFeatureRecord& record, int32_t skipped, int32_t items) {
  const int32_t size = item_words(record);
  const int64_t first = first_item_word(record) + int64_t{size} * skipped;
  if (!read_block(record, first, items, size, record.block)) throw OV_CHANNEL_RECORD;
  record.work.store.attr_sequence += items;
  record.attrs.resize(std::max<std::size_t>(items, record.points.size()));
  OvAttrList** list = nullptr;
  for (std::size_t at = 0; at < record.block.size(); at += size) {
    const int32_t* item = &record.block[at];
    if (*item >= 0) {
      list = list ? list + 1 : record.attrs.data();
      *list = ov_take<OvAttrList>(record.work.pools, OV_POOL_LIST_HEADER);
      **list = {};
    } else if (!list) {
      throw OV_ATTRIBUTE_ITEM;
    }
    OvVertexAttr entry;
    read_item(record, item, entry);
    OvVertexAttr* stored = ov_take<OvVertexAttr>(record.work.pools, OV_POOL_VERTEX_ATTR);
    *stored = entry;
    ov_vattr_insert(**list, stored);
  }
  record.work.store.attr_sequence += items;
}

// One entry of the part classes: a run of vertices, from 1, that belongs to a class.
struct PartEntry {
  int32_t first, count;
  OvClassKey key;
};

struct PartEntries {
  int32_t begin, end;
};

bool read_entries(OvFeatureRecord& record, PartEntries entries) {
  const int64_t first = first_item_word(record) + int64_t{item_words(record)} * record.attr_items +
                        int64_t{kPartWords} * entries.begin;
  return read_block(record, first, entries.end - entries.begin, kPartWords, record.block);
}

// The entries that cover some of these vertices. They stand in the order of their vertices.
PartEntries entries_along(OvFeatureRecord& record, int32_t first, int32_t count) {
  const auto leading = [&](auto holds) {
    const auto numbers = std::views::iota(0, record.part_entries);
    const auto end = std::ranges::partition_point(numbers, [&](int32_t i) {
      return read_entries(record, {i, i + 1}) && holds(load<PartEntry>(record.block.data()));
    });
    return static_cast<int32_t>(end - numbers.begin());
  };
  const int32_t begin = leading([=](PartEntry run) { return run.first + run.count <= first; });
  const int32_t end = leading([=](PartEntry run) { return run.first < first + count; });
  return {begin, std::max(begin, end)};
}

// Gives `count` vertices from `first` on, which are those that were read, their classes.
void read_part_classes(OvFeatureRecord& record, PartEntries entries, int32_t first, int32_t count) {
  const int32_t total = entries.end - entries.begin;
  if (total == 0) return;
  record.work.params->has_part_classes = true;
  if (!read_entries(record, entries))
    throw record.form == OvRecordForm::grid ? OV_RESULT_CHANNEL : OV_CHANNEL_RECORD;

  KN_PoolSet& pools = record.work.pools;
  const auto entry = [&](int32_t i) { return load<PartEntry>(&record.block[i * kPartWords]); };
  int32_t next = 0;
  PartEntry run{1, 0, 0};
  for (int32_t vertex = first; vertex < first + count; ++vertex) {
    if (vertex >= run.first + run.count && next < total) {
      run = entry(next);
      record.part_lists.push_back(ov_classlist_new(pools));
      for (; next < total && entry(next).first == run.first; ++next) {
        if (entry(next).count != run.count) throw OV_PART_COUNT;
        ov_classlist_insert(pools, *record.part_lists.back(), entry(next).key);
      }
    }
    if (vertex >= run.first && vertex < run.first + run.count)
      record.parts[vertex - first] = record.part_lists.back();
  }
}

}  // namespace

OvFeatureRecord::OvFeatureRecord(OvWorkArea& work, int32_t channel, int32_t layer,
                                 OvRecordForm form)
    : work(work), channel(channel), layer(layer), form(form) {}

OvFeatureRecord::~OvFeatureRecord() {
  give_lists_back(*this);
}

OvFeatureRecord ov_input_open_layer(OvWorkArea& work, int32_t layer, OvRecordForm form) {
  const char* source = work.params->layers[layer].source;
  int32_t channel;
  if (form == OvRecordForm::grid)
    ov_fail_as(OV_RESULT_CHANNEL, [&] { channel = ov_input_open_channel(work, source); });
  else
    channel = ov_input_open_table(work, source).channel;
  return OvFeatureRecord(work, channel, layer + 1, form);
}

bool ov_input_seek_record(OvFeatureRecord& record, int32_t number) {
  KN_ChannelCache& cache = *ov_context(record.work)->channels.current;
  record.number = number;
  return KN_Channel_Seek_Record(cache, record.channel, number, record.words) == 1;
}

void ov_input_read_header(OvFeatureRecord& record) {
  if (!read_block(record, 1, 1, kHeaderWords, record.block)) throw OV_CHANNEL_RECORD;
  const int32_t* word = record.block.data();
  const uint32_t flags = load<uint32_t>(word + 2);
  const bool grid = record.form == OvRecordForm::grid;
  record.feature = word[0];
  record.vertex_count = word[1];
  record.has_z = flags & 1;
  record.has_m = flags & 2;
  record.has_point_ids = flags & 4;
  record.has_box = !grid && flags & 8;
  record.group = grid ? flags >> 4 & 0xFFFF : 0;
  record.rank = grid ? 0 : static_cast<int32_t>(flags >> 20 & 63);
  record.weight = grid ? 0 : load<double>(word + 4);
  record.part_entries = word[6];
  record.attr_items = word[7];
  record.window_start = word[8];
  record.window_end = word[9];

  OvParamBlock& params = *record.work.params;
  params.has_z |= record.has_z;
  params.has_vertex_attrs |= record.attr_items != 0;
}

void ov_input_read_box(OvFeatureRecord& record, KN_Mbr& box) {
  static_assert(sizeof(KN_Mbr) == sizeof(int32_t) * kBoxWords);
  if (!read_block(record, 1 + kHeaderWords, 1, kBoxWords, record.block)) throw OV_CHANNEL_RECORD;
  box = load<KN_Mbr>(record.block.data());
}

void ov_input_convert_vertices(OvFeatureRecord& record) {
  const OvCoordConversion& c = record.work.frame.mapping;
  const std::size_t count = record.coords.size();
  record.points.resize(count);
  std::ranges::transform(record.coords, record.points.begin(), [&](const OvCoord& at) {
    return OvPoint{ov_coord_x_to_grid(c, at.x), ov_coord_y_to_grid(c, at.y)};
  });
  record.attrs.resize(count);
  record.parts.resize(count);
}

void ov_input_read_vertices(OvFeatureRecord& record) {
  give_lists_back(record);
  const int64_t first = first_vertex_word(record);
  const int32_t count = record.vertex_count;
  if (record.form == OvRecordForm::grid) {
    if (!read_block(record, first, count, kVertexWords, record.points)) throw OV_CHANNEL_RECORD;
    record.attrs.resize(count);
    record.parts.resize(count);
  } else {
    if (!read_block(record, first, count, kVertexWords, record.coords)) throw OV_CHANNEL_RECORD;
    ov_input_convert_vertices(record);
  }
  if (item_words(record)) read_attrs(record, 0, record.attr_items);
}

bool ov_input_has_valid_points(const OvFeatureRecord& record) {
  return !record.points.empty() && std::ranges::all_of(record.points, [&](const OvPoint& at) {
    return ov_coord_in_range(record.work.frame, at);
  });
}

void ov_input_read_part_classes(OvFeatureRecord& record) {
  read_part_classes(record, {0, record.part_entries}, 1, record.vertex_count);
}

void ov_input_read_stretch(OvFeatureRecord& record, int32_t first, int32_t count) {
  give_lists_back(record);
  const int32_t skipped = first - 1;
  const int64_t word = first_vertex_word(record) + int64_t{kVertexWords} * skipped;
  if (skipped < 0 || count > record.vertex_count - skipped ||
      !read_block(record, word, count, kVertexWords, record.coords))
    throw OV_CHANNEL_RECORD;
  ov_input_convert_vertices(record);
  if (record.has_z) {
    // Where points were repeated, only reading all items tells which are those of a vertex.
    const bool in_step = record.attr_items == record.vertex_count;
    read_attrs(record, in_step ? skipped : 0, in_step ? count : record.attr_items);
    if (!in_step) std::ranges::rotate(record.attrs, record.attrs.begin() + skipped);
  }
  read_part_classes(record, entries_along(record, first, count), first, count);
}

OvClassKey ov_input_feature_key(const OvFeatureRecord& record) {
  return ov_make_key(record.work.pools, record.layer, ov_key_abs(record.feature));
}

double ov_input_vertex_weight(const OvFeatureRecord& record) {
  const bool own = record.weight > 0 && !record.work.input.second_phase;
  return own ? record.weight : record.work.params->layers[record.layer - 1].weight;
}

int32_t ov_input_vertex_rank(const OvFeatureRecord& record) {
  const OvParamBlock& params = *record.work.params;
  const bool own = record.rank && !record.work.input.second_phase;
  const int32_t rank = own ? record.rank : params.layers[record.layer - 1].rank;
  // The corners of a tile hold their place against crossings on its frame. If both gave way by
  // their weights, which differ between tiles, an outline close to a corner would run through it in
  // one tile and past it in the next.
  const bool holds_place =
      params.point_preference == OV_PREFER_VERTICES || record.layer == params.frame_layer();
  return std::min(2 * rank + holds_place, kMaxVertexRank);
}

bool ov_input_in_group(const OvFeatureRecord& record) {
  const int32_t mode = record.work.params->request.ValidationMode;
  if (mode < OV_STEP_LINES || mode > OV_STEP_LINES_IN_AREAS) throw OV_VALIDATION_MODE;
  return record.group >> mode & 1;
}

int32_t ov_input_next_number(OvWorkArea& work) {
  return -(--work.store.serial);
}

// In cluster tolerances.
constexpr int32_t kClearReach = 3, kSkipReach = 12;
static_assert(kSkipReach * kClusterReach > kInfluence);

int64_t ov_input_clear_distance(const OvWorkArea& work) {
  return kClearReach * ov_round(work.params->cluster_tolerance + 1);
}

int64_t ov_input_skip_distance(const OvWorkArea& work) {
  return kSkipReach * ov_round(work.params->cluster_tolerance + 1);
}
