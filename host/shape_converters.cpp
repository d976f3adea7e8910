/*
 * Turns shapes into records of the geometry tables. Each public converter reads the layout through
 * open_shape, which also widens the image's extent and ranges, builds one header and then writes a
 * record for each part or point. For parts, for_each_part does the work in a fixed order: take the
 * part's parentage tuples, build the vertex and row blocks, collapse them where asked, renumber
 * the tuples and hand the blocks on. Blocks may lie in the image's scratch memory, which the next
 * part overwrites, so a record must be written before the next part begins.
 */
#include "host/shape_converters.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "host/mbr.h"
#include "host/parentage.h"
#include "host/part_index.h"
#include "host/shape_dump.h"
#include "ovproc/base/tolerances.h"
#include "runtime/out_of_memory.h"

namespace {

constexpr int32_t kScratchSite = 1104;

constexpr int32_t kHeaderWords = 10;
// Four doubles of two words each.
constexpr int32_t kBoxWords = 8;
// Feature number, two words each for Z and M, and one for the identifier: 1 + 2 + 2 + 1.
constexpr int32_t kLongestRow = 6;
constexpr int64_t kMostBytes = INT32_MAX;

using Tuple = KN_ParentageTuple;

// A shape on its way into records, without what the image drops.
struct Shape {
  const int32_t* words;
  KN_ShapeLayout layout;
  int32_t row_words;  // 0 without vertex rows
};

// A half-open range counted from 0, whereas parentage tuples count vertices from 1.
struct Part {
  int32_t begin, end;  // vertices of the shape

  int32_t vertices() const { return end - begin; }
};

Part part_of(const Shape& shape, int32_t number) {
  return {KN_Shape_Part_Begin(shape.words, shape.layout, number),
          KN_Shape_Part_End(shape.words, shape.layout, number)};
}

// The words at the head of each record.
struct Header {
  // Indexed from 0, so word n of a record is words[n - 1]. words[3] is not set anywhere and stays
  // 0.
  int32_t words[kHeaderWords + kBoxWords] = {};
  // Words in use: 10, or 18 once make_header has added the box.
  int32_t length = kHeaderWords;
};

// The blocks that follow it; they lie in the shape or in the image's scratch memory.
struct Blocks {
  const int32_t* xy;
  int32_t vertices;
  const int32_t* rows;
  int32_t row_count;
  std::span<const Tuple> tuples;
};

// The memory grows but does not shrink, and old contents stay in it. Growing may move it, so a
// pointer from an earlier call on the same vector is stale afterwards; rows, XY, tuples and kept
// counts have a vector each and can be held side by side.
int32_t* scratch_words(std::vector<int32_t>& scratch, std::size_t words) {
  if (scratch.size() < words) KN_Insert_At_Site(kScratchSite, [&] { scratch.resize(words); });
  return scratch.data();
}

// Missing values, and no numbers, widen nothing.
void widen(KN_Range& range, const KN_Range& by) {
  // A comparison with NaN is false, so NaN fails this test just as the missing values do.
  if (by.minimum >= KN_SHAPE_NO_VALUE_BELOW) range.minimum = std::min(range.minimum, by.minimum);
  if (by.maximum >= KN_SHAPE_NO_VALUE_BELOW) range.maximum = std::max(range.maximum, by.maximum);
}

// Checks the shape before the image is touched, so a shape of the wrong kind or with curves leaves
// extent and ranges as they were. A failure found later, while records are made, does not take the
// widening back.
Shape open_shape(KN_ClassImage& image, const int32_t* words, bool has_parts,
                 KN_PartStarts starts = KN_PartStarts::plain) {
  Shape shape{words, KN_Shape_Read_Layout(words, starts), 0};
  KN_ShapeLayout& layout = shape.layout;
  if (layout.has_parts() != has_parts) throw KN_Status{KN_KIND_ENGINE, KN_STATUS_SHAPE_TYPE};
  if (KN_Shape_Has_Curves(words, layout)) throw KN_STATUS_SHAPE_CURVES;

  // Must come before the row length and the ranges are worked out: with the flags cleared the
  // shape gets no rows, widens no Z or M range and keeps its repeated vertices.
  if (image.plain_xy) layout.has_z = layout.has_m = layout.has_ids = false;
  // The flags count as 0 or 1. Z and identifiers without M give 1 + 2 + 0 + 1 = 4 words.
  if (layout.has_z || layout.has_m || layout.has_ids)
    shape.row_words = 1 + 2 * layout.has_z + 2 * layout.has_m + layout.has_ids;
  if (layout.has_z) widen(image.z, KN_Shape_Z_Range(words, layout));
  if (layout.has_m) widen(image.m, KN_Shape_M_Range(words, layout));
  if (image.widens_extent || image.headers_extent)
    image.extent = KN_Mbr_Union(image.extent, KN_Shape_Box(words, layout));
  return shape;
}

// Fills what the records of a shape share. The vertex, tuple and row counts in words[1], words[6]
// and words[7] are left to write_record, which sets them anew for each record.
Header make_header(const KN_ClassImage& image, const Shape& shape, const KN_RecordSource& source,
                   uint16_t zone = 0) {
  Header header;
  header.words[0] = source.feature;
  // The zone has 16 bits and ends at bit 19; the mask holds the rank to 6 bits so that it cannot
  // spill past bit 25. Z and a box with zone 2 and rank 1 give 1 + 8 + 32 + 1048576 = 1048617.
  header.words[2] = static_cast<int32_t>(shape.layout.has_z | shape.layout.has_m << 1 |
                                         shape.layout.has_ids << 2 | image.keeps_boxes << 3 |
                                         zone << 4 | (source.xy_rank & 63) << 20);
  store<double>(header.words + 4, source.weight);
  header.words[8] = source.values[0];
  header.words[9] = source.values[1];
  if (image.keeps_boxes) {
    // This is the box of the whole shape, also when the record holds just one of its parts.
    store<KN_Mbr>(header.words + kHeaderWords, KN_Shape_Box(shape.words, shape.layout));
    header.length += kBoxWords;
  }
  return header;
}

// ---- Parentage

// Takes the tuples of a part off the front of those that are left.
std::span<const Tuple> take_tuples(std::span<const Tuple>& left, const Part& part,
                                   const Shape& shape, const int32_t* parentage) {
  // Stops at the first tuple that starts outside the part, so the tuples have to come in the order
  // of the parts.
  std::size_t count = 0;
  for (; count < left.size(); ++count) {
    const Tuple& tuple = left[count];
    // tuple.first counts from 1: a part with begin 5 and end 9 owns the firsts 6 to 9.
    if (tuple.first <= part.begin || tuple.first > part.end) break;
    // A tuple of n segments reaches vertex first + n, which must still lie in the part. With end
    // 9, first 6 may have 3 segments but not 4. The sum is made in 64 bits because a damaged tuple
    // could overflow 32.
    if (tuple.segments >= 0 && int64_t{tuple.first} + tuple.segments <= part.end) continue;
    if (KN_Log_Enabled()) {
      KN_Shape_Dump(shape.words);
      KN_Shape_Dump_Segment_Parentage(parentage);
    }
    throw KN_STATUS_PARENTAGE;
  }
  const std::span<const Tuple> taken = left.first(count);
  left = left.subspan(count);
  return taken;
}

// Compares with the vertex before, exactly and without a tolerance. `vertex` must be at least 1,
// as the four words before it are read. NaN equals nothing, so such a vertex does not count as
// repeated.
bool repeats(const int32_t* xy, int32_t vertex) {
  const int32_t* here = xy + int64_t{4} * vertex;
  return load<double>(here) == load<double>(here - 4) &&
         load<double>(here + 2) == load<double>(here - 2);
}

// Counts a part's tuples in the vertices of its record. Tuples that lie in repeated vertices alone
// are left out.
std::span<const Tuple> record_tuples(KN_ConvertScratch& scratch, std::span<const Tuple> tuples,
                                     const int32_t* xy, const Part& part, int32_t kept_vertices) {
  if (tuples.empty()) return {};
  Tuple* const begin = reinterpret_cast<Tuple*>(scratch_words(scratch.tuples, 3 * tuples.size()));
  Tuple* end = begin;
  // No vertex was left out, so it is enough to shift the numbers: with begin 5, first 6 becomes 1.
  if (kept_vertices == part.vertices()) {
    for (const Tuple& tuple : tuples)
      *end++ = {tuple.first - part.begin, tuple.segments, tuple.source};
    return {begin, end};
  }
  // One vertex is left of several, as after a collapse, and it has no segments that a tuple could
  // name.
  if (kept_vertices == 1) return {};

  // kept[n] tells how many of the part's first n vertices are in the record. It has one entry more
  // than the part has vertices because n runs from 0 up to the full count.
  int32_t* kept = scratch_words(scratch.kept, part.vertices() + 1);  // among the first n vertices
  kept[0] = 0;
  // `xy` must be the part's vertices in the shape, since the compacted copy has lost the repeats
  // looked for here.
  for (int32_t i = 0; i < part.vertices(); ++i) kept[i + 1] = kept[i] + (i == 0 || !repeats(xy, i));
  for (const Tuple& tuple : tuples) {
    // For vertices A A B C, kept is 0 1 1 2 3. The tuple with first 1 and 1 segment gets 1 - 1 = 0
    // segments and is dropped; the one with first 2 and 2 segments becomes first 1 with 3 - 1 = 2
    // segments.
    const int32_t first = kept[tuple.first - part.begin];
    const int32_t segments = kept[tuple.first - part.begin + tuple.segments] - first;
    if (segments) *end++ = {first, segments, tuple.source};
  }
  return {begin, end};
}

// ---- Vertices

template <int words>
void fill_column(int32_t*& column, int32_t row_words, const int32_t* values, int32_t count) {
  // Spreads a dense array over one column of the rows. The caller's column pointer then moves on
  // by the width of the value, so the next call fills the column to the right. With a single value
  // the stride has no effect and may be 0.
  for (int32_t i = 0; i < count; ++i)
    std::memcpy(column + int64_t{i} * row_words, values + int64_t{i} * words, 4 * words);
  column += words;
}

// The rows of a part; their first words are still to be set.
int32_t* vertex_rows(KN_ConvertScratch& scratch, const Shape& shape, const Part& part) {
  const int32_t count = part.vertices();
  // Multiplied in 64 bits and checked before memory is asked for, so a huge vertex count fails
  // here instead of wrapping.
  if (int64_t{count} * shape.row_words * 4 > kMostBytes) throw KN_STATUS_MALFORMED_INPUT;
  int32_t* const rows = scratch_words(scratch.rows, int64_t{count} * shape.row_words);
  const KN_ShapeLayout& layout = shape.layout;
  // The order Z, M, identifier is fixed by the record format, and a missing column takes no room.
  int32_t* column = rows + 1;
  if (layout.has_z)
    fill_column<2>(column, shape.row_words, shape.words + layout.z + int64_t{2} * part.begin,
                   count);
  if (layout.has_m)
    fill_column<2>(column, shape.row_words, shape.words + layout.m + int64_t{2} * part.begin,
                   count);
  if (layout.has_ids)
    fill_column<1>(column, shape.row_words, shape.words + layout.ids + part.begin, count);
  return rows;
}

// The part's vertices and rows. Without rows the vertices stay where they are.
Blocks part_blocks(KN_ClassImage& image, const Shape& shape, const Part& part, const int32_t* xy,
                   int32_t feature) {
  const int32_t count = part.vertices();
  if (!shape.row_words) return {xy, count, nullptr, 0, {}};

  int32_t* const rows = vertex_rows(image.scratch, shape, part);
  // Room for all vertices of the part, though fewer may be kept: the loop also copies a repeated
  // vertex before it is given up.
  int32_t* const kept = scratch_words(image.scratch.xy, int64_t{4} * count);
  int64_t vertices = 0;
  // For feature 7 and vertices A A B the first words of the rows become 7, -7, 7, and the XY block
  // holds A B. Rows thus stay one for each vertex of the part while the XY block shrinks.
  for (int32_t i = 0; i < count; ++i) {
    // A repeated vertex is overwritten by the next one.
    const bool repeated = i > 0 && repeats(xy, i);
    std::memcpy(kept + 4 * vertices, xy + int64_t{4} * i, 16);
    rows[int64_t{i} * shape.row_words] = repeated ? -feature : feature;
    vertices += !repeated;
  }
  return {kept, static_cast<int32_t>(vertices), rows, count, {}};
}

// Moves all vertices of a part that is hardly longer than the tolerance to its centre.
void collapse(KN_ClassImage& image, const Shape& shape, int32_t feature, Blocks& blocks) {
  KN_Mbr box = KN_EMPTY_MBR;
  for (int64_t i = 0; i < blocks.vertices; ++i) {
    const double x = load<double>(blocks.xy + 4 * i), y = load<double>(blocks.xy + 4 * i + 2);
    box = KN_Mbr_Union(box, {x, y, x, y});
  }
  const double width = box.xmax - box.xmin, height = box.ymax - box.ymin;
  const double limit = kClusterReach * image.graph->params.xy_tolerance * 2.00001;
  if (blocks.vertices < 2 || (width == 0 && height == 0) ||
      !(std::sqrt(width * width + height * height) < limit))
    return;

  // Writes into the scratch copy, so blocks.xy must point there. That holds because the one caller
  // that asks for a collapse does so for shapes with Z, and these have rows and hence a copy.
  store<double>(image.scratch.xy.data(), (box.xmin + box.xmax) / 2);
  store<double>(image.scratch.xy.data() + 2, (box.ymin + box.ymax) / 2);
  blocks.vertices = 1;
  // The first row keeps the positive number and stands for the one vertex that is left; the others
  // become repeats, so rows 7, 7, 7 end as 7, -7, -7. Their Z, M and identifiers stay.
  for (int32_t i = 1; i < blocks.row_count; ++i)
    image.scratch.rows[int64_t{i} * shape.row_words] = -feature;
}

// A single vertex has no length, nor has a run of equal ones, which can occur in shapes without
// rows. An empty part returns false and so is not taken for a point.
bool has_no_length(const Blocks& blocks) {
  for (int32_t i = 1; i < blocks.vertices; ++i)
    if (!repeats(blocks.xy, i)) return false;
  return blocks.vertices > 0;
}

// ---- Records

void write_record(KN_ImageTable& table, Header& header, const Blocks& blocks, int32_t row_words) {
  const int64_t xy_words = int64_t{4} * blocks.vertices;
  const int64_t rows_words = int64_t{row_words} * blocks.row_count;
  const int64_t tuple_words = 3 * static_cast<int64_t>(blocks.tuples.size());
  // Two vertices with Z rows and one tuple, without a box, give 10 + 8 + 6 + 3 = 27 words. The
  // length is checked before the record is begun, so one that is too long leaves nothing behind.
  const int64_t length = header.length + xy_words + rows_words + tuple_words;
  if (length > INT32_MAX) throw KN_STATUS_MALFORMED_INPUT;

  header.words[1] = blocks.vertices;
  header.words[6] = static_cast<int32_t>(blocks.tuples.size());
  header.words[7] = blocks.row_count;
  KN_ImageTable_Begin(table, ++table.records, static_cast<int32_t>(length));
  int32_t at = 1;
  // Blocks follow each other without gaps, at word positions from 1. An empty block is skipped, as
  // its pointer may be null.
  const auto write = [&](const void* words, int64_t count) {
    if (count) KN_ImageTable_Write(table, at, static_cast<int32_t>(count), words);
    at += static_cast<int32_t>(count);
  };
  write(header.words, header.length);
  write(blocks.xy, xy_words);
  write(blocks.rows, rows_words);
  write(blocks.tuples.data(), tuple_words);
}

// Gives the blocks of each part's record to `write`.
template <class Write>
void for_each_part(KN_ClassImage& image, const Shape& shape, const int32_t* parentage,
                   int32_t feature, bool collapses, Write&& write) {
  std::span<const Tuple> tuples = KN_Parentage_Tuples(parentage);
  for (int32_t k = 0; k < shape.layout.parts; ++k) {
    const Part part = part_of(shape, k);
    // The tuples come off the front even if the part is then left out. Otherwise the next part
    // would meet them first, stop at once and get none of its own.
    const std::span<const Tuple> own = take_tuples(tuples, part, shape, parentage);
    if (shape.words[shape.layout.starts + k] < 0) continue;

    const int32_t* xy = shape.words + shape.layout.xy + int64_t{4} * part.begin;
    Blocks blocks = part_blocks(image, shape, part, xy, feature);
    if (collapses) collapse(image, shape, feature, blocks);
    // Comes after the collapse because the final vertex count decides how the tuples are
    // renumbered.
    blocks.tuples = record_tuples(image.scratch, own, xy, part, blocks.vertices);
    write(blocks);
  }
}

// What is no number passes: the range check of the run refuses it.
bool ends_at_start(const Shape& shape, const Part& ring) {
  const int32_t* first = shape.words + shape.layout.xy + int64_t{4} * ring.begin;
  // The ring needs at least one vertex. A ring of exactly one is compared with itself and passes.
  const int32_t* last = first + int64_t{4} * (ring.vertices() - 1);
  return !std::islessgreater(load<double>(first), load<double>(last)) &&
         !std::islessgreater(load<double>(first + 2), load<double>(last + 2));
}

// Empty rings are accepted. The vertices of the rings must add up to the points of the shape:
// rings of 4 and 5 vertices in a shape of 10 points are refused. Runs before the first record is
// written.
void require_closed_rings(const Shape& shape) {
  int32_t in_rings = 0;
  for (int32_t k = 0; k < shape.layout.parts; ++k) {
    const Part ring = part_of(shape, k);
    if (ring.vertices() > 0 && !ends_at_start(shape, ring)) throw KN_STATUS_MALFORMED_INPUT;
    in_rings += ring.vertices();
  }
  if (in_rings != shape.layout.points) throw KN_STATUS_MALFORMED_INPUT;
}

void convert_arcs(KN_ClassImage& image, KN_ImageTable& table, const Shape& shape,
                  const int32_t* parentage, const KN_RecordSource& source, uint16_t zone,
                  bool keeps_flat_z) {
  if (keeps_flat_z && shape.layout.has_z) {
    const KN_Range z = KN_Shape_Z_Range(shape.words, shape.layout);
    // If both bounds are missing they may be equal too, so the first test keeps a missing Z from
    // being stored as a height.
    if (z.minimum >= KN_SHAPE_NO_VALUE_BELOW && z.minimum == z.maximum)
      KN_IdPointMap_Add_X(image.values, source.feature, z.minimum);
  }
  Header header = make_header(image, shape, source, zone);
  for_each_part(image, shape, parentage, source.feature, false, [&](const Blocks& blocks) {
    write_record(table, header, blocks, shape.row_words);
  });
}

// One record for each point; `record_number` gives its first word.
template <class Number>
void convert_points(KN_ClassImage& image, KN_ImageTable& table, const Shape& shape,
                    const KN_RecordSource& source, Number&& record_number) {
  Header header = make_header(image, shape, source);
  for (int32_t i = 0; i < shape.layout.points; ++i) {
    int32_t row[kLongestRow] = {source.feature};
    int32_t* column = row + 1;
    const KN_ShapeLayout& layout = shape.layout;
    if (layout.has_z) fill_column<2>(column, 0, shape.words + layout.z + int64_t{2} * i, 1);
    if (layout.has_m) fill_column<2>(column, 0, shape.words + layout.m + int64_t{2} * i, 1);
    if (layout.has_ids) fill_column<1>(column, 0, shape.words + layout.ids + i, 1);
    // Asked once for each point, in the order of the points. The row keeps the feature number of
    // the source even when the record gets a number of its own.
    header.words[0] = record_number();
    // No point is dropped here, not even one equal to its neighbour, so the row's number stays
    // positive.
    write_record(table, header,
                 {shape.words + layout.xy + int64_t{4} * i, 1, row, shape.row_words ? 1 : 0, {}},
                 shape.row_words);
  }
}

}  // namespace

void KN_ClassImage_Convert_Arcs(KN_ClassImage& image, KN_ImageTable& table, const int32_t* shape,
                                const int32_t* parentage, const KN_RecordSource& source,
                                bool keeps_flat_z) {
  convert_arcs(image, table, open_shape(image, shape, true), parentage, source, 0, keeps_flat_z);
}

void KN_ClassImage_Convert_Rings(KN_ClassImage& image, KN_ImageTable& table, const int32_t* words,
                                 const int32_t* parentage, const KN_RecordSource& source,
                                 bool keeps_flat_z) {
  const Shape shape = open_shape(image, words, true);
  // Must precede convert_arcs, which writes records part by part and could not take the earlier
  // ones back.
  require_closed_rings(shape);
  convert_arcs(image, table, shape, parentage, source, 0, keeps_flat_z);
}

void KN_ClassImage_Convert_Arcs_Buffer_Zone(KN_ClassImage& image, KN_ImageTable& table,
                                            const int32_t* shape, const int32_t* parentage,
                                            const KN_RecordSource& source, uint16_t zone,
                                            bool keeps_flat_z) {
  convert_arcs(image, table, open_shape(image, shape, true, KN_PartStarts::marked), parentage,
               source, zone, keeps_flat_z);
}

void KN_ClassImage_Convert_Points(KN_ClassImage& image, KN_ImageTable& table, const int32_t* words,
                                  const KN_RecordSource& source) {
  const Shape shape = open_shape(image, words, false);
  convert_points(image, table, shape, source, [&] { return source.feature; });
}

void KN_ClassImage_Convert_Point_Parts(KN_ClassImage& image, const int32_t* words,
                                       const KN_RecordSource& source, KN_PartIndex& index) {
  const Shape shape = open_shape(image, words, false);
  index.part_counts.push_back(shape.layout.points);
  convert_points(image, image.kind(KN_FTYPE_POINT).geometry, shape, source, [&] {
    // The number is stored and returned in one step, so point_sources lists the numbers in the
    // order in which the records are written.
    return index.point_sources.emplace_back(index.next_source(source.feature));
  });
}

void KN_ClassImage_Convert_Line_Parts(KN_ClassImage& image, const int32_t* words,
                                      const int32_t* parentage, const KN_RecordSource& source,
                                      KN_PartIndex& index) {
  const Shape shape = open_shape(image, words, true);
  index.part_counts.push_back(shape.layout.parts);
  Header header = make_header(image, shape, source);
  // Takes the blocks by value because a part without length is cut down before it is written.
  const auto write_part = [&](Blocks blocks) {
    // Drawn for each part that is written, whichever table it goes to. The vertex rows still carry
    // source.feature.
    header.words[0] = index.next_source(source.feature);
    const bool is_point = has_no_length(blocks);
    if (is_point) {
      // The XY block shrinks to its first vertex, but the rows stay, one for each vertex of the
      // part. Tuples go, as no segment is left.
      blocks.vertices = 1;
      blocks.tuples = {};
      index.point_sources.push_back(header.words[0]);
    }
    write_record(image.kind(is_point ? KN_FTYPE_POINT : KN_FTYPE_LINE).geometry, header, blocks,
                 shape.row_words);
  };
  for_each_part(image, shape, parentage, source.feature, shape.layout.has_z, write_part);
}

void KN_ClassImage_Add_Shape(KN_ClassImage& image, const int32_t* shape, const int32_t* parentage) {
  KN_ClassImage_Convert_Arcs(image, image.kind(KN_FTYPE_LINE).geometry, shape, parentage, {});
}
