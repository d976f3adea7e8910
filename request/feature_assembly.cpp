/*
 * Turns result records and stored geometry records into the coordinates, values, part starts and
 * parentage that gather in the writer's assembly. A caller makes a record current by reading its
 * header, then passes that header to one of the assemblers, which reads the rest into scratch
 * memory of the writer. There the record is prepared: values are chosen or copied, repeated
 * vertices spread, an end segment halved. It is then cut into stretches at its separators and
 * appended, forwards or backwards, with grid values converted on the way. Records that hold
 * coordinates are copied as they are, or go through the clipper instead.
 */
#include "request/feature_assembly.h"

#include <algorithm>
#include <span>
#include <string>

#include "ovproc/base/weeding.h"
#include "request/polygon_clip.h"
#include "request/vertex_values.h"
#include "runtime/channels.h"
#include "runtime/log.h"
#include "runtime/profile_clock.h"

namespace {

// Sizes in 32-bit words. A vertex takes four because x and y have 64 bits each, as grid integers
// and as doubles alike, so one stride serves both kinds of record.
constexpr int32_t kHeaderWords = 10;
constexpr int32_t kBoxWords = 8;
constexpr int32_t kVertexWords = 4;
constexpr int32_t kTupleWords = 3;

// The current record behind its header, and which way it goes into the feature.
struct Record {
  // Points into the writer's scratch memory, first at the words that were read and after spreading
  // at the spread copy. A Record is therefore good until the writer reads its next one.
  int32_t* xy;  // grid values, or coordinates in records of class images
  int32_t vertices;
  std::span<KN_ParentageTuple> tuples;
  bool on_grid = true;
  bool reversed = false;
  bool joined = false;  // its first output vertex ends the part before it
};

// Reads what lies behind the header in one go and points into it: vertices, then value rows, then
// parentage tuples. Five vertices without values and two tuples make 20 + 0 + 6 = 26 words, with
// the tuples from word 20 on. The caller names the status for a record that cannot be read.
Record read_record(KN_ResultWriter& writer, KN_ChannelCache& cache, const KN_ResultHeader& header,
                   KN_STATUS unreadable = KN_STATUS_RESULT_RECORD) {
  KN_RecordScratch& scratch = writer.record;
  KN_VertexAttrStore& sources = scratch.sources;
  sources.has_z = header.has_z();
  sources.has_m = header.has_m();
  sources.has_ids = header.has_ids();
  sources.entries = header.has_values() ? header.values : 0;
  // A count of zero tells append_values that the record lacks that value. Without this, values of
  // the record before would be appended again.
  scratch.z.count = scratch.m.count = scratch.ids.count = 0;

  const int64_t xy_words = int64_t{kVertexWords} * header.vertices;
  const int64_t entry_words = int64_t{sources.entries} * sources.entry_words();
  const int64_t words = xy_words + entry_words + int64_t{kTupleWords} * header.parentage;
  // Checked before the scratch memory is sized: a negative count would shift the sections behind
  // it, and the total has to fit a 32-bit count.
  if (std::min({header.vertices, header.values, header.parentage}) < 0 || words > INT32_MAX)
    throw unreadable;
  scratch.words.resize(static_cast<int32_t>(words), writer.memory_cache);
  int32_t* const begin = scratch.words.words();
  // Positions in a record count from 1, so the rest begins at word 11, or at word 19 when a box
  // lies between.
  const int32_t offset = 1 + kHeaderWords + (header.has_box() ? kBoxWords : 0);
  // A record with nothing behind its header is valid and needs no second read.
  if (words && KN_Channel_Read(cache, offset, scratch.words.count, begin) < 1) throw unreadable;

  sources.words = begin + xy_words;
  const auto tuples = reinterpret_cast<KN_ParentageTuple*>(begin + xy_words + entry_words);
  return {.xy = begin,
          .vertices = header.vertices,
          .tuples = {tuples, static_cast<std::size_t>(header.parentage)}};
}

Record read_current(KN_ResultWriter& writer, const KN_ResultHeader& header) {
  return read_record(writer, *writer.context->channels.current, header);
}

// ---- Spread vertices

// Segments leave a vertex from its last copy and reach the next one at its first.
void spread_tuples(const KN_VertexAttrStore& sources, std::span<KN_ParentageTuple> tuples) {
  for (KN_ParentageTuple& tuple : tuples) {
    const int64_t end = int64_t{tuple.first} + tuple.segments;
    // Tuples count vertices from 1, and the last vertex of one is first + segments. That may equal
    // the number of vertices but not exceed it.
    if (tuple.first < 1 || tuple.segments < 0 || end > sources.vertices())
      throw KN_STATUS_PARENTAGE_VERTEX;
    // first_entry counts from 0, so the entry behind a vertex's last copy is also that copy's
    // number counted from 1. If the second of three vertices has two copies, first_entry is 0, 1,
    // 3, 4. A tuple from vertex 1 with 2 segments then stays at 1 and gets 3 + 1 - 1 = 3 segments;
    // the added one lies between the copies.
    tuple.first = sources.first_entry[tuple.first];
    tuple.segments = sources.first_entry[static_cast<int32_t>(end) - 1] + 1 - tuple.first;
  }
}

// Repeats a vertex once for each of its value rows, so that vertices and rows match one to one.
// first_entry must be indexed for the record's vertices, and `vertices` must be the total of
// copies. The copies go to a separate array, since writing in place would overwrite vertices that
// are still to be read.
void spread_vertices(KN_ResultWriter& writer, Record& record, int32_t vertices) {
  const KN_VertexAttrStore& sources = writer.record.sources;
  KN_GeometryArray<KN_CoordPair>& spread = writer.record.spread;
  spread.resize(vertices, writer.memory_cache);
  for (int32_t vertex = 0; vertex < record.vertices; ++vertex) {
    const auto at = load<KN_CoordPair>(record.xy + int64_t{kVertexWords} * vertex);
    for (int32_t i = sources.first_entry[vertex]; i < sources.first_entry[vertex + 1]; ++i)
      spread.set(i, at);
  }
  spread_tuples(sources, record.tuples);
  record.xy = spread.words();
  record.vertices = vertices;
}

void choose_values(KN_ResultWriter& writer, Record& record, KN_SourceFeature source) {
  const int32_t vertices = KN_ResultWriter_Choose_Values(writer, record.vertices, source);
  // More vertices than the record has means that some take several values and must be repeated.
  if (vertices > record.vertices) spread_vertices(writer, record, vertices);
}

// ---- Appending

// A stretch of the record between two separators.
struct Stretch {
  int32_t begin, end;
};

void append_vertices(KN_ResultWriter& writer, const Record& record, Stretch stretch) {
  KN_GeometryArray<KN_CoordPair>& xy = writer.assembly.xy;
  const int32_t start = xy.count, count = stretch.end - stretch.begin;
  xy.resize(start + count, writer.memory_cache);
  const int32_t* from = record.xy + int64_t{kVertexWords} * stretch.begin;
  // Taken after the resize, because growing the array may move it.
  int32_t* const to = xy.at(start);
  // The assemblers of coordinate records do not set `reversed`, so a copy in order is enough here.
  if (!record.on_grid) {
    if (count) std::memcpy(to, from, std::size_t{sizeof(KN_CoordPair)} * count);
    return;
  }
  const OvCoordConversion& model = writer.model;
  for (int64_t i = 0; i < count; ++i) {
    const int32_t* vertex = from + kVertexWords * (record.reversed ? count - 1 - i : i);
    const double x = ov_coord_x_from_grid(model, load<int64_t>(vertex));
    const double y = ov_coord_y_from_grid(model, load<int64_t>(vertex + 2));
    store<KN_CoordPair>(to + kVertexWords * i, {x, y});
  }
}

// Vertices before the first values of a feature get missing ones.
template <class Value>
void append_values(const KN_GeometryArray<Value>& values, Stretch stretch, bool reversed,
                   Value missing, int32_t start, KN_GeometryArray<Value>& assembled,
                   KN_MemoryCache* cache) {
  if (!values.count) return;
  const int32_t count = stretch.end - stretch.begin;
  // Closes the gap that earlier records without this value left, so that indexes keep matching
  // vertices. After five vertices without Z, three with Z land at 5 to 7, and 0 to 4 get the
  // missing value. Without a gap this changes nothing.
  assembled.resize(start, cache, missing);
  assembled.resize(start + count, cache);
  for (int32_t i = 0; i < count; ++i)
    assembled.set(start + i, values[reversed ? stretch.end - 1 - i : stretch.begin + i]);
}

// Takes the tuples of a stretch, which start at one of its vertices, off those that are left.
void append_parentage(KN_ResultWriter& writer, const Record& record, Stretch stretch, int32_t start,
                      std::span<const KN_ParentageTuple>& left) {
  // Relies on tuples sorted by their first vertex: the first one beyond the stretch ends the loop
  // and is left for the next call. Backwards, the stretches come from the end of the record, so
  // tuples are taken from the back.
  KN_GeometryArray<KN_ParentageTuple>& parentage = writer.assembly.parentage;
  while (!left.empty()) {
    KN_ParentageTuple tuple = record.reversed ? left.back() : left.front();
    const int32_t vertex = tuple.first - 1;
    if (record.reversed ? vertex < stretch.begin : vertex >= stretch.end) return;
    left = left.subspan(!record.reversed, left.size() - 1);
    // The result counts from 1 again. Backwards, the tuple's last vertex comes first: with start
    // 10, a stretch from 0 to 5 and a tuple over vertices 0 to 2, it becomes 10 + 5 - 0 - 2 = 13,
    // forwards 11. When a shared vertex was cut off the stretch, a tuple that begins there gets
    // `start`, which is that vertex's number in the part before.
    tuple.first = record.reversed ? start + stretch.end - vertex - tuple.segments
                                  : start + vertex - stretch.begin + 1;
    parentage.append(tuple, writer.memory_cache);
  }
}

void append_stretch(KN_ResultWriter& writer, const Record& record, Stretch stretch, bool joined,
                    std::span<const KN_ParentageTuple>& tuples) {
  KN_Assembly& assembly = writer.assembly;
  KN_MemoryCache* const cache = writer.memory_cache;
  // Taken before the vertices are appended, which raises points(). Values and parentage are placed
  // by this same number.
  const int32_t start = assembly.points();
  // An empty stretch still opens a part when it is not joined; a joined one then adds no vertices.
  if (!joined)
    assembly.part_starts.append(start, cache);
  else if (stretch.begin < stretch.end)
    record.reversed ? --stretch.end : ++stretch.begin;  // the shared vertex is there already

  append_vertices(writer, record, stretch);
  const KN_RecordScratch& values = writer.record;
  append_values(values.z, stretch, record.reversed, OV_NO_VALUE, start, assembly.z, cache);
  append_values(values.m, stretch, record.reversed, OV_NO_VALUE, start, assembly.m, cache);
  append_values(values.ids, stretch, record.reversed, 0, start, assembly.ids, cache);
  append_parentage(writer, record, stretch, start, tuples);
}

// Looks at x alone. Coordinates are not tested, so a record that holds them is a single stretch
// and becomes one part.
bool is_separator(const Record& record, int32_t vertex) {
  return record.on_grid &&
         load<int64_t>(record.xy + int64_t{kVertexWords} * vertex) == OV_GRID_NULL;
}

// With a separator at index 3 of seven vertices, the stretches are 0 to 3 and 4 to 7, ends
// excluded; backwards they come in the opposite order. Both loops include the outermost bound, so
// a record without vertices, or one with a separator at its edge, still yields an empty stretch.
// Only the first stretch can continue the part before it.
void append(KN_ResultWriter& writer, const Record& record) {
  std::span<const KN_ParentageTuple> tuples = record.tuples;
  bool joined = record.joined;
  Stretch stretch{0, 0};
  if (record.reversed) {
    for (stretch.end = record.vertices; stretch.end >= 0; stretch.end = stretch.begin - 1) {
      stretch.begin = stretch.end;
      while (stretch.begin > 0 && !is_separator(record, stretch.begin - 1)) --stretch.begin;
      append_stretch(writer, record, stretch, joined, tuples);
      joined = false;
    }
    return;
  }
  for (; stretch.begin <= record.vertices; stretch.begin = stretch.end + 1) {
    stretch.end = stretch.begin;
    while (stretch.end < record.vertices && !is_separator(record, stretch.end)) ++stretch.end;
    append_stretch(writer, record, stretch, joined, tuples);
    joined = false;
  }
}

// ---- Lines

void append_line(KN_ResultWriter& writer, const KN_ResultHeader& header, Record& record,
                 bool reversed, bool joined) {
  // Values are laid out in the record's own order. The direction is set afterwards, and nothing in
  // scratch is turned round: the append functions walk it backwards.
  if (header.has_values()) choose_values(writer, record, {});
  record.reversed = reversed;
  record.joined = joined;
  append(writer, record);
}

// Moves a vertex to the middle between it and its neighbour.
void halve_segment(const Record& record, int32_t vertex, int32_t neighbour) {
  // x lies in words 0 and 1, y in words 2 and 3. The sum is made in doubles because two 64-bit
  // grid values can overflow an integer; 100 and 106 give 103.
  for (int32_t word = 0; word < kVertexWords; word += 2) {
    int32_t* const here = record.xy + int64_t{kVertexWords} * vertex + word;
    const int32_t* there = record.xy + int64_t{kVertexWords} * neighbour + word;
    const auto sum =
        static_cast<double>(load<int64_t>(here)) + static_cast<double>(load<int64_t>(there));
    store<int64_t>(here, ov_round(sum * 0.5));
  }
}

// ---- Records of class images

// Takes the values of the record's vertices. The rows of repeated vertices that it lacks are passed
// over.
void copy_stored_values(KN_ResultWriter& writer, const Record& record) {
  KN_RecordScratch& scratch = writer.record;
  const KN_VertexAttrStore& rows = scratch.sources;
  // With fewer vertices than rows, a first word of 0 or less marks the row of a vertex that was
  // left out. With equal counts the mark is ignored and each row goes to its vertex.
  const bool lacks_vertices = record.vertices < rows.entries;
  // The arrays were emptied when the record was read, so vertices that no row reaches keep the
  // missing value.
  if (rows.has_z) scratch.z.resize(record.vertices, writer.memory_cache, OV_NO_VALUE);
  if (rows.has_m) scratch.m.resize(record.vertices, writer.memory_cache, OV_NO_VALUE);
  if (rows.has_ids) scratch.ids.resize(record.vertices, writer.memory_cache, 0);
  int32_t vertex = 0;
  for (int32_t i = 0; i < rows.entries; ++i) {
    const int32_t* row = rows.entry(i);
    if (*row++ <= 0 && lacks_vertices) continue;
    if (vertex == record.vertices) throw KN_STATUS_IMAGE_VALUES;
    if (rows.has_z) scratch.z.set(vertex, load<double>(row));
    // A flag counts as 0 or 1, so this steps over the two words of a double only if the row has
    // one.
    row += 2 * rows.has_z;
    if (rows.has_m) scratch.m.set(vertex, load<double>(row));
    row += 2 * rows.has_m;
    if (rows.has_ids) scratch.ids.set(vertex, *row);
    ++vertex;
  }
}

void restore_repeated_vertices(KN_ResultWriter& writer, Record& record) {
  KN_VertexAttrStore& rows = writer.record.sources;
  // Builds the index that spread_vertices needs. Afterwards there are as many vertices as rows, so
  // copy_stored_values passes none over.
  KN_VertexAttrStore_Index(rows, record.vertices, writer.memory_cache);
  spread_vertices(writer, record, rows.entries);
}

void append_clipped(KN_ResultWriter& writer, const KN_ResultHeader& header, const Record& record) {
  // The clipper is handed Z, M and parentage but no identifiers. Refusing before the clock starts
  // means that this error does not leave it running.
  if (header.has_ids()) throw KN_STATUS_CLIP_POINT_IDS;
  constexpr char kClock[] = "polygonclip";
  const bool timed = KN_Log_Enabled();
  if (timed && !KN_ProfileClock_Start(kClock)) throw KN_STATUS_PROFILE_CLOCK;
  KN_Polygon_Clip_Rect({.vertices = record.vertices,
                        .xy = record.xy,
                        .z = header.has_z() ? writer.record.z.words() : nullptr,
                        .m = header.has_m() ? writer.record.m.words() : nullptr,
                        .parentage = record.tuples},
                       *writer.clip, writer.assembly);
  if (timed) KN_ProfileClock_Stop(kClock);
}

}  // namespace

int32_t KN_ResultWriter_Open_Channel(const KN_ResultWriter& writer, const char* suffix) {
  const std::string name = writer.request->control.OutputRoot + std::string(suffix);
  const int32_t channel = KN_Channel_Open(*writer.context->channels.current, name.c_str());
  if (channel < 1) throw KN_STATUS_CHANNEL_OPEN;
  return channel;
}

bool KN_ResultWriter_Read_Header(const KN_ResultWriter& writer, int32_t channel, int64_t record,
                                 KN_ResultHeader& header) {
  KN_ResultWriter_Poll(writer);
  return KN_ResultWriter_Read_Header(*writer.context->channels.current, channel, record, header);
}

bool KN_ResultWriter_Read_Header(KN_ChannelCache& cache, int32_t channel, int64_t record,
                                 KN_ResultHeader& header) {
  int32_t words = 0;
  // A record that does not exist is an ordinary end and answers false; one whose header cannot be
  // read throws. The seek also makes the record current for read_record, which names neither
  // channel nor record.
  if (KN_Channel_Seek_Record(cache, channel, record, words) < 1) return false;
  if (KN_Channel_Read(cache, 1, kHeaderWords, &header) < 1) throw KN_STATUS_RESULT_RECORD;
  return true;
}

void KN_ResultWriter_Assemble_Feature(KN_ResultWriter& writer, const KN_ResultHeader& header,
                                      bool reversed, KN_SourceFeature source) {
  Record record = read_current(writer, header);
  if (header.has_values())
    choose_values(writer, record, source);
  else
    KN_ResultWriter_Fill_Flat_Z(writer, record.vertices, source);
  record.reversed = reversed;
  append(writer, record);
}

void KN_ResultWriter_Assemble_Line(KN_ResultWriter& writer, const KN_ResultHeader& header,
                                   bool reversed, bool joined) {
  Record record = read_current(writer, header);
  append_line(writer, header, record, reversed, joined);
}

void KN_ResultWriter_Assemble_Buffer_Line(KN_ResultWriter& writer, const KN_ResultHeader& header,
                                          bool reversed, bool joined, bool first_end) {
  Record record = read_current(writer, header);
  const int32_t last = record.vertices - 1;
  // `first_end` speaks of the output. For a reversed line the first output vertex is the record's
  // last, so with five vertices index 4 moves towards index 3.
  const bool at_start = reversed != first_end;
  // Done before append_line, whose spreading could put a copy of the vertex beside it and leave no
  // segment to halve. A record with fewer than two vertices has none either.
  if (last > 0) halve_segment(record, at_start ? 0 : last, at_start ? 1 : last - 1);
  append_line(writer, header, record, reversed, joined);
}

void KN_ResultWriter_Assemble_Cached_Feature(KN_ResultWriter& writer, KN_ChannelCache& cache,
                                             const KN_ResultHeader& header) {
  Record record = read_record(writer, cache, header);
  record.on_grid = false;
  // Has to come before the values are copied. Five vertices with seven rows of Z become seven, one
  // for each row; without Z the five stay, and copy_stored_values passes over the marked rows.
  if (header.has_z() && header.values != header.vertices) restore_repeated_vertices(writer, record);
  if (header.has_values()) copy_stored_values(writer, record);
  writer.clip ? append_clipped(writer, header, record) : append(writer, record);
}

void KN_ResultWriter_Append_Weeded_Part(KN_ResultWriter& writer, KN_ChannelCache& cache,
                                        const KN_ResultHeader& header, OvWeeding& weeding) {
  KN_GeometryArray<KN_CoordPair>& xy = writer.assembly.xy;
  const int32_t start = xy.count;
  KN_ResultWriter_Assemble_Cached_Feature(writer, cache, header);
  std::vector<OvCoord> line;
  for (int32_t i = start; i < xy.count; ++i) line.push_back({xy[i].x, xy[i].y});
  ov_geodesic_weed_polyline(weeding, line);
  // Cuts back to where this part began, so earlier parts and this part's start stay valid. Only
  // coordinates are rewritten, which is why the record must have no values or parentage: their
  // positions would no longer fit.
  xy.count = start;
  for (const OvCoord& at : line) xy.append({at.x, at.y}, writer.memory_cache);
}

void KN_ResultWriter_Assemble_Stored_Feature(KN_ResultWriter& writer, KN_ChannelCache& cache,
                                             const KN_ResultHeader& header) {
  Record record = read_record(writer, cache, header, KN_STATUS_IMAGE_RECORD);
  record.on_grid = false;
  // Where Z is not spread, the vertices stay as stored and copy_stored_values passes over the
  // marked rows. The writer's clip window plays no role here.
  if (writer.methods.z == KN_ADJUST_SPREAD && header.has_z() && header.values != header.vertices)
    restore_repeated_vertices(writer, record);
  if (header.has_values()) copy_stored_values(writer, record);
  append(writer, record);
}
