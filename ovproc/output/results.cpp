/*
 * Opens the channels of a run, collects one feature at a time in the lists of its slot, and writes
 * it as a numbered record. Channels have to be opened first, since writing takes the cache and the
 * channel number for granted. Vertices, values and sources are kept in step while spikes are
 * removed; writing then trims the groups, packs the values, puts a header in front and empties the
 * slot. Reference records bypass the slots. All share the state behind work.output, which is made
 * on first use.
 */
#include "ovproc/output/results.h"

#include <string>
#include <utility>

#include "ovproc/base/relation_codes.h"
#include "ovproc/output/output_state.h"
#include "runtime/channels.h"
#include "runtime/context.h"

namespace {

struct SlotKind {
  const char* suffix;
  OvprocStatEnum no_channel;
  OvprocStatEnum no_source_list;
};

// In the order of OvSlot, whose value is the index.
constexpr SlotKind kSlotKinds[kResultSlots] = {
    {".poly", OV_POLYGON_CHANNEL, OV_RESULT_LISTS},
    {".reg", OV_REGION_CHANNEL, OV_RESULT_LISTS},
    {".rte", OV_LINE_CHANNEL, OV_LINE_REFERENCE_LIST},
    {".pnt", OV_POINT_CHANNEL, OV_RESULT_LISTS},
};

// `groups` and `values` count entries, not words; the tags stay 0 except for lines.
struct FeatureHeader {
  int32_t label;
  int32_t vertices;
  uint32_t flags;
  int32_t reserved[3];
  int32_t groups;
  int32_t values;
  int32_t first_tag, last_tag;
};
static_assert(sizeof(FeatureHeader) == 4 * kFeatureHeaderWords);

constexpr uint32_t kOneUse = 1 << 4;  // of the use counter among the flags

struct SeamRecord {
  int32_t polygon, side;
  int64_t lower, upper;
};

KN_ChannelCache& cache_of(const OvWorkArea& work) {
  return *ov_context(work)->channels.current;
}

OvResultSlot& slot_of(OvWorkArea& work, OvSlot kind) {
  return ov_output_state(work).slots[static_cast<int32_t>(kind)];
}

// --- Opening ---

OvResultChannel open_channel(const OvWorkArea& work, const char* suffix, OvprocStatEnum failure) {
  return {.number = ov_output_open_channel(work, suffix, failure)};
}

void open_lists(const OvWorkArea& work, OvResultSlot& slot, const SlotKind& kind) {
  const OverlayControlData& request = work.params->request;
  // Hook and cache count only together; with one missing, the heap serves.
  const bool lent = request.ListStorageHook && request.ListStorageCache;
  const OvListStorage storage =
      lent ? OvListStorage{request.ListStorageHook, request.ListStorageCache} : OvListStorage{};
  const auto open = [](auto& list, const OvListStorage& from, OvprocStatEnum failure) {
    // An open list keeps its room and its storage, since room has to go back to where it came
    // from.
    if (list.words) return;
    list.storage = from;
    ov_fail_as(failure, [&] { ov_output_list_grow(list, list.kItemWords); });
  };
  open(slot.vertices, storage, OV_RESULT_LISTS);
  open(slot.values, storage, OV_RESULT_VALUE_LIST);
  // The groups lie on the heap even when a hook lends the room for the rest.
  open(slot.sources, {}, kind.no_source_list);
}

void open_slot(OvWorkArea& work, OvSlot slot) {
  const SlotKind& kind = kSlotKinds[static_cast<int32_t>(slot)];
  OvResultSlot& opened = slot_of(work, slot);
  // Leftovers of a feature that was not written must not run into the first one of the new
  // channel.
  ov_output_drop_feature(work, slot);
  opened.channel = open_channel(work, kind.suffix, kind.no_channel);
  open_lists(work, opened, kind);
}

void open_line_references(OvWorkArea& work) {
  if (!work.params->outputs.arc_refs) return;
  ov_output_state(work).arf = open_channel(work, ".arf", OV_LINE_REFS_CHANNEL);
}

void open_node_references(OvWorkArea& work) {
  if (!work.params->outputs.node_refs) return;
  ov_output_state(work).nrf = open_channel(work, ".nrf", OV_NODE_REFS_CHANNEL);
}

void open_polygon_references(OvWorkArea& work) {
  ov_output_state(work).prf = open_channel(work, ".prf", OV_POLYGON_REFS_CHANNEL);
}

// --- Collecting a feature ---

// A vertex that lies on the one before the last takes its place: the spike to the last one goes,
// with both vertices' values and sources.
void put_vertex(OvResultSlot& slot, const OvPoint& at) {
  // After A, B, C, a second B takes the list back to A, B. The values of C and of the old B both
  // go, because the caller appends those of the new B next. Trimming to 2 vertices leaves the
  // segment from A its sources, and the new B brings its own.
  OvXYList& vertices = slot.vertices;
  if (vertices.count < 2 || vertices[vertices.count - 2] != at) return vertices.append(at);
  --vertices.count;
  ov_output_zmlist_drop_two(slot.values);
  ov_output_reflist_trim(slot.sources, vertices.count);
}

void put_separator(OvResultSlot& slot) {
  // Before the separator counts as a vertex: otherwise the last vertex of the finished part could
  // keep a segment that leads nowhere.
  ov_output_reflist_trim(slot.sources, slot.vertices.count);
  // A part worn down to one vertex after another separator is a spike here too: it goes, and one
  // separator remains.
  put_vertex(slot, OV_PART_SEPARATOR);
  if (slot.values.count) ov_output_zmlist_end_part(slot.values);
}

void put_ring_vertex(const OvWorkArea& work, OvResultSlot& slot, bool new_part,
                     const OvOutputVertex& vertex) {
  if (new_part && slot.vertices.count) put_separator(slot);
  // Has to come before the values, since removing a spike takes old ones off the end of their
  // list.
  put_vertex(slot, vertex.at);
  try {
    ov_output_zmlist_append_chain(slot.values, vertex.values, work.params->has_vertex_attrs);
  } catch (const OvprocStatEnum status) {
    // ov_output_add_vertex closes the slot on OV_OUTPUT_SPLIT, so this status must get through
    // unchanged.
    throw status == OV_OUTPUT_SPLIT ? status : OV_RESULT_VALUES;
  }
}

void put_sources(OvResultSlot& slot, const OvOutputVertex& vertex) {
  if (!vertex.sources) return;
  ov_fail_as(OV_RESULT_REFERENCES, [&] {
    // The count is the number of the vertex from 1, so the vertex must already be in the list.
    ov_output_reflist_append(slot.sources, slot.vertices.count, *vertex.sources, vertex.new_group);
  });
}

// Whether the engine added the vertex only to lengthen the end of a line.
bool only_lengthens(const OvAttrList& values) {
  // An empty chain gives true as well; one other entry is enough for false.
  const OvVertexAttr* value = values.first;
  while (value && value->z == -OV_GRID_NULL) value = value->next;
  return !value;
}

// --- Writing ---

// A ring that spikes have worn down to one vertex is none.
void drop_lone_vertex(OvResultSlot& slot) {
  OvXYList& vertices = slot.vertices;
  // Only the last ring is left to test, as no separator follows it. Its own separator goes with
  // it, hence two vertices and the values of two.
  if (vertices.count <= 2 || vertices[vertices.count - 2] != OV_PART_SEPARATOR) return;
  vertices.count -= 2;
  ov_output_zmlist_drop_two(slot.values);
}

int32_t label_of(const OvWorkArea& work, OvSlot slot) {
  const int32_t labels[kResultSlots] = {0, work.labels.region, work.labels.line, work.labels.point};
  return labels[static_cast<int32_t>(slot)];
}

void write_feature(OvWorkArea& work, const OvResultSlot& slot, int32_t record,
                   const FeatureHeader& header, int32_t value_words) {
  struct Piece {
    int32_t words;
    const void* source;
  };
  const Piece pieces[] = {{kFeatureHeaderWords, &header},
                          {header.vertices * OvXYList::kItemWords, slot.vertices.words},
                          {header.values * value_words, slot.values.words},
                          {header.groups * OvRefList::kItemWords, slot.sources.words}};
  // The length is announced before the pieces, which follow at word offsets from 1: the header
  // takes 1 to 10, the vertices start at 11. kMostWords bounds each list so that this 32-bit sum
  // cannot overflow.
  int32_t length = 0;
  for (const Piece& piece : pieces) length += piece.words;

  KN_ChannelCache& cache = cache_of(work);
  int32_t result = KN_Channel_Begin_Record(cache, slot.channel.number, record, length);
  int32_t offset = 1;
  for (const Piece& piece : pieces) {
    // 1 means success; after anything else the remaining pieces are not written.
    if (result != 1) break;
    if (!piece.words) continue;
    result = KN_Channel_Write(cache, offset, piece.words, piece.source);
    offset += piece.words;
  }
  ov_check(KN_Channel_Status_To_Code(result));
}

template <class Record>
void write_next(OvWorkArea& work, OvResultChannel& channel, const Record& record) {
  constexpr int32_t kWords = sizeof(Record) / sizeof(int32_t);
  KN_ChannelCache& cache = cache_of(work);
  // Counted up before use, so the first record of a channel is 1.
  int32_t result = KN_Channel_Begin_Record(cache, channel.number, ++channel.records, kWords);
  if (result == 1) result = KN_Channel_Write(cache, 1, kWords, &record);
  ov_check(KN_Channel_Status_To_Code(result));
}

template <class... Words>
void write_reference(OvWorkArea& work, OvResultChannel OvOutputState::*channel, Words... words) {
  const int32_t record[] = {words...};
  write_next(work, ov_output_state(work).*channel, record);
}

}  // namespace

OvOutputState& ov_output_state(OvWorkArea& work) {
  if (!work.output) work.output = new OvOutputState;
  return *work.output;
}

int32_t ov_output_open_channel(const OvWorkArea& work, const char* suffix, OvprocStatEnum failure) {
  const KN_Context* context = ov_context(work);
  // Later writes use the current cache without a test and rely on this one.
  if (!context || !context->channels.current) throw failure;
  const std::string name = work.params->base_root + std::string(suffix);
  const int32_t channel = KN_Channel_Open(*context->channels.current, name.c_str());
  if (channel < 1) throw failure;
  return channel;
}

void ov_output_open_polygon_channels(OvWorkArea& work) {
  const OvParamBlock& params = *work.params;
  open_slot(work, OvSlot::polygon);
  if (!params.code_is(OV_OP_LABEL_COVERAGE)) open_polygon_references(work);
  if (params.request.TileBoundaryRefs) {
    OvResultChannel& seams = ov_output_state(work).tbrf;
    seams = open_channel(work, ".tbrf", OV_SEAM_CHANNEL);
  }
  open_line_references(work);
  open_node_references(work);
}

// The runs that dissolve the groups 1, 2, ... of one request write their regions one after the
// other into the same channel.
void ov_output_open_region_channel(OvWorkArea& work) {
  const OvParamBlock& params = *work.params;
  // Regions are numbered by labels.regions, not by the channel, whose own count starts anew at
  // each opening. If group 1 wrote 3 regions, group 2 goes on with 4.
  if (params.dissolve_mode && params.request.ProcessorOption <= 1) work.labels.regions = 0;
  open_slot(work, OvSlot::region);
}

void ov_output_open_line_channels(OvWorkArea& work) {
  open_slot(work, OvSlot::line);
  open_line_references(work);
  open_node_references(work);
}

void ov_output_open_point_channels(OvWorkArea& work) {
  open_slot(work, OvSlot::point);
  open_polygon_references(work);
  if (work.params->markers.points_after_areas) {
    OvResultChannel& points = ov_output_state(work).xprf;
    points = open_channel(work, ".xprf", OV_POINT_REFS_CHANNEL);
  }
  open_node_references(work);
}

void ov_output_open_binrel(OvWorkArea& work) {
  ov_output_state(work).binrel = open_channel(work, ".binrel", OV_RELATION_CHANNEL);
}

void ov_output_add_vertex(OvWorkArea& work, OvSlot kind, bool new_part,
                          const OvOutputVertex& vertex) {
  OvResultSlot& slot = slot_of(work, kind);
  // Running out of room for a vertex or its values costs the whole feature: closing the slot gives
  // the room back. Capacity and count are then both 0 and the storage is still set, so the next
  // vertex makes the lists grow anew.
  try {
    put_ring_vertex(work, slot, new_part, vertex);
  } catch (const OvprocStatEnum status) {
    // The slot opens again when used. Room that is not taken back is no reason to hide the failure.
    if (status == OV_OUTPUT_SPLIT) OvAttempts().take([&] { ov_output_close_slot(work, kind); });
    throw;
  }
  put_sources(slot, vertex);
}

void ov_output_line_add_vertex(OvWorkArea& work, const OvOutputVertex& vertex, int32_t tag) {
  // A vertex without a value list is kept. One that is left out does not pass on its tag or
  // sources either.
  if (vertex.values && only_lengthens(*vertex.values)) return;
  OvResultSlot& slot = slot_of(work, OvSlot::line);
  // Appended directly, so a line keeps its spikes, unlike a ring.
  ov_fail_as(OV_LINE_VERTEX, [&] { slot.vertices.append(vertex.at); });
  ov_fail_as(OV_RESULT_VALUES, [&] {
    ov_output_zmlist_append_chain(slot.values, vertex.values, work.params->has_vertex_attrs);
  });
  put_sources(slot, vertex);
  if (tag) {
    // Tags 0, 4, 5, -6 leave 4 as the first and -6 as the last.
    if (!slot.first_tag) slot.first_tag = tag;
    slot.last_tag = tag;
  }
}

void ov_output_drop_feature(OvWorkArea& work, OvSlot kind) {
  OvResultSlot& slot = slot_of(work, kind);
  // The room stays open for the next feature. last_set must fall with the count, or the next
  // append would look for groups before the start of the list.
  slot.vertices.count = slot.values.count = slot.sources.count = slot.sources.last_set = 0;
  // Flags left set would give the next feature's entries words that none of its vertices needs.
  slot.values.has_z = slot.values.has_m = slot.values.has_ids = false;
  slot.first_tag = slot.last_tag = 0;
}

void ov_output_write_record(OvWorkArea& work, OvSlot kind, bool marked) {
  OvResultSlot& slot = slot_of(work, kind);
  // The lone vertex must be gone before the groups are cut to the vertex count, and both steps
  // must be done before the header takes the counts.
  if (kind == OvSlot::polygon) drop_lone_vertex(slot);
  ov_output_reflist_trim(slot.sources, slot.vertices.count);
  const OvZMList& values = slot.values;
  const int32_t value_words = ov_output_zmlist_compact(slot.values);
  // Z and point ids in a marked record give flags 1 + 4 + 16 = 21. Where only empty entries were
  // collected, value_words is 0 and the header announces no values.
  const FeatureHeader header{
      .label = label_of(work, kind),
      .vertices = slot.vertices.count,
      .flags = values.has_z | values.has_m << 1u | values.has_ids << 2u | (marked ? kOneUse : 0),
      .reserved = {},
      .groups = slot.sources.count,
      .values = value_words ? values.count : 0,
      .first_tag = slot.first_tag,
      .last_tag = slot.last_tag};
  int32_t& records = kind == OvSlot::region ? work.labels.regions : slot.channel.records;
  write_feature(work, slot, ++records, header, value_words);
  ov_output_drop_feature(work, kind);
}

void ov_output_open_outlines(OvWorkArea& work) {
  ov_output_state(work).outlines = open_channel(work, ".outline", OV_REGION_CHANNEL);
}

void ov_output_write_outline(OvWorkArea& work) {
  OvResultChannel& polygons = slot_of(work, OvSlot::polygon).channel;
  OvResultChannel& outlines = ov_output_state(work).outlines;
  // Channel number and record count change places together, so the outline gets the next number of
  // its own channel and the count of polygons stands still.
  std::swap(polygons, outlines);
  ov_output_write_record(work, OvSlot::polygon);
  std::swap(polygons, outlines);
}

void ov_output_write_point_record(OvWorkArea& work, const OvPoint& at, const OvAttrList* values) {
  // Anything half collected would become part of this point. Its vertex has no sources, so the
  // record has no groups.
  ov_output_drop_feature(work, OvSlot::point);
  const OvOutputVertex vertex{.at = at, .values = values};
  ov_fail_as(OV_RESULT_VALUES, [&] { ov_output_add_vertex(work, OvSlot::point, false, vertex); });
  ov_output_write_record(work, OvSlot::point);
}

void ov_output_write_prf(OvWorkArea& work, int32_t polygon, int32_t layer, int32_t feature) {
  write_reference(work, &OvOutputState::prf, polygon, layer, feature);
}

void ov_output_write_arf(OvWorkArea& work, int32_t line, int32_t layer, int32_t feature) {
  write_reference(work, &OvOutputState::arf, line, layer, feature);
}

void ov_output_write_nrf(OvWorkArea& work, int32_t point, int32_t layer, int32_t feature) {
  write_reference(work, &OvOutputState::nrf, point, layer, feature);
}

void ov_output_write_prf_point(OvWorkArea& work, int32_t point, int32_t part, int32_t layer,
                               int32_t area) {
  write_reference(work, &OvOutputState::prf, point, part, layer, area);
}

void ov_output_write_xprf(OvWorkArea& work, int32_t label, int32_t part, int32_t layer,
                          int32_t area) {
  write_reference(work, &OvOutputState::xprf, label, part, layer, area);
}

void ov_output_write_tbrf(OvWorkArea& work, int32_t polygon, int32_t side, int64_t lower,
                          int64_t upper) {
  write_next(work, ov_output_state(work).tbrf, SeamRecord{polygon, side, lower, upper});
}

void ov_output_write_report(OvWorkArea& work) {
  // Not kept in the output state, as the channel takes this one record only.
  OvResultChannel channel = open_channel(work, ".report", OV_REPORT_CHANNEL);
  const OvRunCounts& counts = work.counts;
  const int32_t report[] = {counts.iterations, counts.crack_status, counts.split, counts.merged};
  write_next(work, channel, report);
}

void ov_output_write_binrel(OvWorkArea& work, int32_t code, OvClassKey first, OvClassKey second,
                            int32_t extra) {
  // The order differs from the parameters: `extra` moves up to second place, before the keys.
  write_next(work, ov_output_state(work).binrel, OvBinRelRecord{code, extra, first, second, 0});
}

void ov_output_close_slot(OvWorkArea& work, OvSlot kind) {
  OvResultSlot& slot = slot_of(work, kind);
  ov_output_drop_feature(work, kind);
  OvAttempts closing;
  // Each list has an attempt of its own, so that a hook that fails on one does not keep the others
  // from being freed.
  for (OvListRoom* list :
       {static_cast<OvListRoom*>(&slot.vertices), static_cast<OvListRoom*>(&slot.values),
        static_cast<OvListRoom*>(&slot.sources)})
    closing.take([list] { ov_output_list_free(*list); });
  closing.conclude();
}

void ov_output_free_result_lists(OvWorkArea& work) {
  // Also ends a second call, since the first one leaves the pointer null.
  if (!work.output) return;
  ov_output_abandon_sinks(work);
  OvAttempts closing;
  for (int32_t slot = 0; slot < kResultSlots; ++slot)
    closing.take([&] { ov_output_close_slot(work, static_cast<OvSlot>(slot)); });
  // Must follow the closing of the slots: they live in this state, and closing one while
  // work.output is null would create a new state.
  delete work.output;
  work.output = nullptr;
}
