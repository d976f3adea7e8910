/*
 * Reads the records of a result back into one shape in memory instead of into features for a
 * class. The polygon reader takes all records, the measured one only those of the region with the
 * longest outline, and the line reader chains its records end to end. They share the writer's
 * assembly, which each resets before it gathers the geometry for the shape. The last two go
 * through the result twice, and their first pass uses the assembly as well, so the reset between
 * the passes must stay.
 */
#include "writers/shape_readback.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "request/shape_builder.h"
#include "runtime/out_of_memory.h"
#include "writers/result_features.h"

namespace {

constexpr int32_t kPolygonSite = 1048, kMeasuredSite = 1049, kLineSite = 1050;

KN_ShapeWords assembled_shape(KN_ResultWriter& writer, uint32_t type, int32_t site) {
  const int32_t* shape =
      KN_Assembly_Make_Shape(writer.assembly, type, writer.shape_room, writer.memory_cache);
  const int64_t words = KN_Shape_Read_Layout(shape).words;
  return KN_Insert_At_Site(site, [&] { return KN_ShapeWords(shape, shape + words); });
}

template <class Value>
void move_value(KN_GeometryArray<Value>& values, int32_t from, int32_t to) {
  // Z, M and identifiers may have fewer values than there are points; a vertex without a value
  // moves nothing.
  if (from < values.count) values.set(to, values[from]);
}

// With spread heights a vertex comes once for each feature that passes it, and many have the same
// height. Each height stays once for each visit of the outline.
void drop_repeated_heights(KN_Assembly& assembly) {
  std::vector<int32_t> place(assembly.points());  // of each vertex among those that stay
  int32_t kept = 0, visit = 0, part = 0;
  const auto is_new = [&](int32_t vertex) {
    for (int32_t i = visit; i < kept; ++i)
      if (assembly.z[i] == assembly.z[vertex]) return false;
    return true;
  };
  for (int32_t i = 0; i < assembly.points(); ++i) {
    const KN_CoordPair at = assembly.xy[i];
    const bool starts_part = part < assembly.parts() && assembly.part_starts[part] == i;
    if (starts_part) assembly.part_starts.set(part++, kept);
    // `visit` is the place of the first kept vertex at the current position. A vertex that starts
    // a part is not compared with the one before, so index -1 is not read as long as the first
    // part starts at 0.
    if (starts_part || at.x != assembly.xy[kept - 1].x || at.y != assembly.xy[kept - 1].y)
      visit = kept;
    // Heights 5, 7, 5 at one position and 5 at the next leave three vertices: the third repeats
    // the first, while the last begins a new visit. `place` becomes 0, 1, 1, 2. Vertices beyond
    // the Z values all stay.
    if (i >= assembly.z.count || is_new(i)) {
      move_value(assembly.xy, i, kept);
      move_value(assembly.z, i, kept);
      move_value(assembly.m, i, kept);
      move_value(assembly.ids, i, kept);
      ++kept;
    }
    place[i] = kept - 1;
  }
  for (int32_t i = 0; i < assembly.parentage.count; ++i) {
    KN_ParentageTuple tuple = assembly.parentage[i];
    // `first` counts vertices from 1, and n segments end n vertices later. With the places 0, 1,
    // 1, 2, a tuple with first 1 and 3 segments ends at place 2 and keeps 2 segments.
    const int32_t end = place[tuple.first - 1 + tuple.segments];
    tuple.first = place[tuple.first - 1] + 1;
    tuple.segments = end + 1 - tuple.first;
    assembly.parentage.set(i, tuple);
  }
  assembly.xy.count = kept;
  for (int32_t* count : {&assembly.z.count, &assembly.m.count, &assembly.ids.count})
    *count = std::min(*count, kept);
}

double assembled_length(const KN_Assembly& assembly) {
  double length = 0;
  for (int32_t part = 0; part < assembly.parts(); ++part) {
    const bool is_last = part + 1 == assembly.parts();
    const int32_t end = is_last ? assembly.points() : assembly.part_starts[part + 1];
    for (int32_t i = assembly.part_starts[part] + 1; i < end; ++i) {
      const KN_CoordPair from = assembly.xy[i - 1], to = assembly.xy[i];
      length += std::hypot(to.x - from.x, to.y - from.y);
    }
  }
  return length;
}

// The records of a region follow each other.
std::optional<int32_t> longest_region(KN_ResultWriter& writer) {
  std::optional<int32_t> longest, current;
  double most = 0, length = 0;
  KN_Write_Each_Record(writer, ".reg", [&](int32_t, const KN_ResultHeader& header) {
    // A change of label starts a new sum, and further records add to it: two of length 10 and 5
    // make a region of 15.
    if (std::exchange(current, header.label) != header.label) length = 0;
    KN_ResultWriter_Reset_Feature(writer);
    KN_ResultWriter_Assemble_Feature(writer, header);
    length += assembled_length(writer.assembly);
    // On a tie the earlier region stays, and a region of length 0 is not chosen.
    if (length <= most) return;
    most = length;
    longest = header.label;
  });
  return longest;
}

void build_line_graph(KN_ResultWriter& writer, KN_SegmentGraph& graph) {
  KN_Write_Each_Record(writer, ".rte", [&](int32_t record, const KN_ResultHeader& header) {
    KN_ResultWriter_Reset_Feature(writer);
    KN_ResultWriter_Assemble_Line(writer, header, false, false);
    // A record without points has no ends to join and stays out of the graph.
    if (const int32_t points = writer.assembly.points())
      KN_SegmentGraph_Add_Piece(graph, record, KN_ResultWriter_Segment_Point(writer, 0),
                                KN_ResultWriter_Segment_Point(writer, points - 1));
  });
  KN_SegmentGraph_Build_Chains(graph, KN_SegmentMerge::exactly_two);
}

}  // namespace

KN_ShapeWords KN_ResultWriter_Read_Polygon_Shape(KN_ResultWriter& writer, const char* suffix,
                                                 uint32_t type) {
  KN_ResultWriter_Reset_Feature(writer);
  KN_Write_Each_Record(writer, suffix, [&](int32_t, const KN_ResultHeader& header) {
    KN_ResultWriter_Assemble_Feature(writer, header);
  });
  const bool keeps_upright_lines = writer.request->control.GraphKindFlag;
  if (writer.methods.z == KN_ADJUST_SPREAD && !keeps_upright_lines)
    drop_repeated_heights(writer.assembly);
  return assembled_shape(writer, type, kPolygonSite);
}

KN_ShapeWords KN_ResultWriter_Read_Polygon_Shape_Measured(KN_ResultWriter& writer, uint32_t type) {
  const std::optional<int32_t> region = longest_region(writer);
  KN_ResultWriter_Reset_Feature(writer);
  KN_Write_Each_Record(writer, ".reg", [&](int32_t, const KN_ResultHeader& header) {
    // Without a longest region no label equals the empty optional, and nothing is assembled.
    if (header.label == region) KN_ResultWriter_Assemble_Feature(writer, header);
  });
  return assembled_shape(writer, type, kMeasuredSite);
}

KN_ShapeWords KN_ResultWriter_Read_Line_Shape(KN_ResultWriter& writer, uint32_t type) {
  KN_SegmentGraph graph;
  build_line_graph(writer, graph);
  // Building the graph leaves its last record in the assembly, which must not become part of the
  // shape.
  KN_ResultWriter_Reset_Feature(writer);
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, ".rte");
  for (KN_ChainPiece link; KN_SegmentGraph_Next_Chain(graph, link);)
    KN_ResultWriter_Assemble_Line(writer, KN_Write_Read_Record(writer, channel, link.piece),
                                  link.reversed, link.continues);
  return assembled_shape(writer, type, kLineSite);
}

KN_SegmentPoint KN_ResultWriter_Segment_Point(const KN_ResultWriter& writer, int32_t vertex) {
  const KN_Assembly& line = writer.assembly;
  const auto value = [&](const KN_GeometryArray<double>& values) {
    // Z and M become bit patterns: 0.0 and -0.0 give different numbers, while two vertices without
    // a value give the same one.
    return std::bit_cast<int64_t>(vertex < values.count ? values[vertex] : OV_NO_VALUE);
  };
  return {.x = ov_coord_x_to_grid(writer.model, line.xy[vertex].x),
          .y = ov_coord_y_to_grid(writer.model, line.xy[vertex].y),
          .z = value(line.z),
          .m = value(line.m),
          .tag = vertex < line.ids.count ? line.ids[vertex] : 0};
}
