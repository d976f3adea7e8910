/*
 * Joins the input lines of a buffer into chains before its zones are run. The lines go into a work
 * image and one run puts them on the grid. The Connector then goes through the results twice:
 * collect turns them into arcs and has the graph of their ends built, and write walks that graph
 * and stores a line per chain. InputLine carries values and the count of missing parts between
 * these steps, so needed_whole can be asked after collect and not before. The finished cache ends
 * up as op.previous.
 */
#include "buffer/connect/connect.h"

#include <cmath>
#include <string>
#include <unordered_map>

#include "buffer/outline/planar.h"
#include "buffer/passes/steps.h"
#include "host/progress.h"
#include "host/shape_measures.h"

namespace {

constexpr int32_t kChainsPerReport = 500;
constexpr KN_VertexMethods kLargestValues{KN_ADJUST_MAXIMUM, KN_ADJUST_MAXIMUM, KN_ADJUST_MAXIMUM};

// One for each line added to the image and in the same order, so the line that a result calls
// number n is at index n - 1. Leaving one out would shift the values of those after it.
struct InputLine {
  int64_t id;
  KN_BufferValues values;
  int32_t parts;
  int32_t lost_parts = parts;  // until their arcs are found
};

// Parts without points are not counted, as they would otherwise pass for lost in needed_whole.
// Parts that begin at 0, 4 and 4 in a shape of 9 points make 2.
int32_t count_parts(const int32_t* shape) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape);
  int32_t count = 0;
  for (int32_t part = 0; part < layout.parts; ++part)
    count += KN_Shape_Part_Begin(shape, layout, part) < KN_Shape_Part_End(shape, layout, part);
  return count;
}

// The feature is a copy, so the caller's keeps its identifier and rows. The new identifier is one
// above the number of features already there.
void add_chain(knfeaturecache& chains, KN_Feature line, const KN_BufferValues& values) {
  line.id = chains.features + 1;
  line.rows = nullptr;
  knfeaturecache_Add_Feature(chains, line);
  knfeaturecache_Set_Feature_Values(chains, line, values.distance, values.chord_height);
}

// In the order of their numbers in the image.
std::vector<InputLine> load_lines(KN_BufferOperation& op, KN_WorkImage& image) {
  std::vector<InputLine> lines;
  KN_Buffer_Each_Feature(op.inputs(), [&](const KN_Feature& line) {
    image.add(op.source, line);
    KN_BufferValues values =
        KN_Buffer_Get_Feature_Params(op.graph, op.context, line, op.values).value_or(op.values);
    // A distance of -5 becomes 5, so the later comparisons of distances see the width alone.
    values.distance = std::abs(values.distance);
    lines.push_back({line.id, values, count_parts(line.shape)});
  });
  return lines;
}

// A line whose chains do not give all of its buffer, else null. The run may draw a part of a few
// tolerances together into nothing, but its circle is large. And between the flat ends of a line
// that was parted at the edge of the span a slit would open.
const KN_Feature* needed_whole(KN_BufferOperation& op, const InputLine& line) {
  // A loaded line of one part that went into the run as two was parted: 1 < 2, so the whole line
  // is returned. With equal counts its chains are enough.
  if (op.options.flat() && op.cut) {
    const KN_Feature* const uncut = knfeaturecache_Get_Feature(op.loaded, line.id);
    return count_parts(uncut->shape) < line.parts ? uncut : nullptr;
  }
  const bool has_circle = line.lost_parts > 0 && !op.options.one_sided() && !op.options.flat();
  return has_circle ? knfeaturecache_Get_Feature(op.inputs(), line.id) : nullptr;
}

// Where lines cross, the run would give each of them a vertex, which a round buffer on both sides
// has no use for and would pay for dearly in a crowd. So for those it only puts them on the grid.
KN_BufferRun run_over(KN_BufferOperation& op, KN_ClassImage& lines) {
  const KN_BufferOptions& options = op.options;
  if (options.one_sided() || options.flat() || op.target.has_m)
    return KN_Run_Setup(KN_Setup::Buffer_Lines_OneSided, {.images = {&lines}});
  KN_BufferRun request = KN_New_Request(op.context);
  KN_Request_Setup(*request, KN_Setup::Copy_Lines, {.images = {&lines}});
  KN_Check(Ovproc_Copy_Lines(request->control));
  return request;
}

// Turns the results of the run into arcs, and chains of arcs into lines.
class Connector {
 public:
  Connector(KN_ResultWriter& writer, KN_LineConnection& connection)
      : writer_(writer),
        methods_(writer, kLargestValues),
        channel_(KN_ResultWriter_Open_Channel(writer, ".rte")),
        connection_(connection),
        work_(connection.work) {}

  void collect(std::vector<InputLine>& lines) {
    // The key is the bytes of x and y in order. Parts that differ in measures or point numbers
    // alone share one arc, whose ends come from the first of them, while the same course drawn
    // backwards makes an arc of its own.
    std::unordered_map<std::string, std::size_t> arc_with;  // these vertices
    KN_ResultWriter_Reset_Feature(writer_);
    work_.mapping = writer_.model;
    KN_Write_Each_Reference(*writer_.request->arc_refs, [&](auto source, int32_t record, bool) {
      InputLine& line = lines[source.number - 1];
      KN_ResultWriter_Reset_Feature(writer_);
      KN_ResultWriter_Assemble_Line(writer_, read(record), false, false);
      // A part that has shrunk to nothing stays counted in lost_parts, by which needed_whole finds
      // the lines that lack a circle.
      if (writer_.assembly.points() == 0) return;
      --line.lost_parts;
      const auto [found, is_new] = arc_with.try_emplace(vertex_bytes(), work_.arcs.size());
      if (is_new) {
        work_.arcs.push_back(assembled_arc(record, line.values));
        lines_of_.emplace_back();
      }
      // Looked up after the push, which may move the arcs. The values change together: with
      // distances 10, 25 and 25 the second takes over along with its chord height, and the third,
      // being no larger, changes nothing.
      KN_BufferValues& kept = work_.arcs[found->second].values;
      if (line.values.distance > kept.distance) kept = line.values;
      lines_of_[found->second].push_back(line.id);
    });
    KN_LineConnectWork_Build(work_);
  }

  void write(knfeaturecache& chains) {
    KN_Context& context = *writer_.context;
    KN_Progress_Set_Steps(context, chains.cls.graph, static_cast<int32_t>(work_.entries.size()));
    int32_t reported = 0;
    const auto report = [&] {
      KN_Progress_Steps_Completed(context, work_.entries_taken - reported);
      reported = work_.entries_taken;
    };
    for (KN_ConnectChain chain; KN_LineConnectWork_Next_Chain(work_, chain);) {
      write(chain, chains);
      if (chains.features % kChainsPerReport == 0) report();
    }
    // The rest since the last multiple of 500: for 1,200 chains the loop has reported at 500 and
    // 1,000.
    report();
  }

 private:
  KN_ResultHeader read(int32_t record) { return KN_Write_Read_Record(writer_, channel_, record); }

  std::string vertex_bytes() {
    KN_GeometryArray<KN_CoordPair>& xy = writer_.assembly.xy;
    return {reinterpret_cast<const char*>(xy.words()), sizeof(KN_CoordPair) * xy.count};
  }

  KN_ConnectPoint point_at(int32_t vertex) const {
    const KN_Assembly& line = writer_.assembly;
    const OvCoordConversion& mapping = work_.mapping;
    KN_ConnectPoint point{ov_coord_y_to_grid(mapping, line.xy[vertex].y),
                          ov_coord_x_to_grid(mapping, line.xy[vertex].x)};
    // An end without a measure keeps OV_GRID_NULL, so it can meet others without one but stands
    // apart from those that have one.
    if (vertex < line.m.count && line.m[vertex] >= OV_NO_VALUE_BELOW)
      point.m =
          ov_coord_to_grid(line.m[vertex], mapping.m.origin, mapping.m.scale, mapping.rounding);
    if (vertex < line.ids.count) point.point_id = line.ids[vertex];
    return point;
  }

  KN_ConnectArc assembled_arc(int32_t record, const KN_BufferValues& values) const {
    const KN_GeometryArray<KN_CoordPair>& xy = writer_.assembly.xy;
    // For 5 vertices the directions run from 1 to 0 and from 3 to 4, outwards at both ends. A
    // single vertex makes inwards 0, which keeps both indexes at 0 instead of past the array.
    const int32_t last = xy.count - 1, inwards = last > 0;
    const auto direction = [&](int32_t from, int32_t to) {
      return ov_buffer_direction(xy[to].x - xy[from].x, xy[to].y - xy[from].y);
    };
    return {.record = record,
            .points = xy.count,
            .values = values,
            .ends = {point_at(0), point_at(last)},
            .angles = {direction(inwards, 0), direction(last - inwards, last)}};
  }

  void write(const KN_ConnectChain& chain, knfeaturecache& chains) {
    // Must match the identifier that add_chain gives later, as the members are noted before the
    // chain is added.
    const int64_t id = chains.features + 1;
    KN_ResultWriter_Release_Feature(writer_);
    for (const KN_ConnectLink& link : chain.links) {
      const bool joined = &link != &chain.links.front();
      const KN_ResultHeader header = read(work_.arcs[link.arc].record);
      // A connector lends its course to the buffer but adds no member: its lines are listed with
      // the chain its own arc belongs to.
      if (link.connector) {
        KN_ResultWriter_Assemble_Buffer_Line(writer_, header, link.reversed, joined, !joined);
        continue;
      }
      KN_ResultWriter_Assemble_Line(writer_, header, link.reversed, joined);
      for (const int64_t line : lines_of_[link.arc]) connection_.members.emplace_back(id, line);
    }
    KN_ResultWriter_Make_Shape(writer_, KN_SHAPE_POLYLINE, chains.has_z, chains.has_m, false);
    KN_ResultWriter_Copy_Segment_Parentage(writer_);
    add_chain(chains, writer_.feature, chain.values);
  }

  KN_ResultWriter& writer_;
  const KN_WritingMethods methods_;
  const int32_t channel_;
  KN_LineConnection& connection_;
  KN_LineConnectWork& work_;
  std::vector<std::vector<int64_t>> lines_of_;  // each arc
};

}  // namespace

KN_LineConnection KN_Buffer_Lines_Connect(KN_BufferOperation& op) {
  KN_LineConnection connection{{op.options.side, op.tracks > 0}};
  auto chains = std::make_unique<knfeaturecache>(op.input, kBufferCacheSlot);
  KN_WorkImage image(op.context, op.graph, KN_FTYPE_LINE);
  std::vector<InputLine> lines = load_lines(op, image);
  const KN_BufferRun run = run_over(op, image.finish());
  KN_Request_Load_Refs(*run, KN_Refs::Arc_Node);

  const auto writer = KN_New_Writer(*run, *image);
  Connector connector(*writer, connection);
  connector.collect(lines);
  KN_Progress_Start_Sequence(op.context);
  connector.write(*chains);

  // Added after the chains, so these identifiers are the highest and the members stay in order.
  for (const InputLine& line : lines)
    if (const KN_Feature* whole = needed_whole(op, line)) {
      add_chain(*chains, *whole, line.values);
      connection.members.emplace_back(chains->features, line.id);
    }
  op.previous = std::move(chains);
  return connection;
}
