#include "writers/element_seams.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <tuple>
#include <utility>

#include "writers/shape_readback.h"

namespace {

bool runs_backwards(const KN_ResultWriter& writer, int32_t record) {
  const KN_RefRecord* ref = SkipList_Find_Id(*writer.request->arc_refs, record);
  return ref && ref->side != 0;
}

// The pieces that meet in a vertex all come from the feature's source, but none is known by its
// number.
KN_VertexMethods among_pieces(KN_VertexMethods methods) {
  methods.outruns_source = true;
  return methods;
}

// ---- Upright stretches: several vertices at one place

bool same_place(const KN_Assembly& assembly, int32_t a, int32_t b) {
  return assembly.xy[a].x == assembly.xy[b].x && assembly.xy[a].y == assembly.xy[b].y;
}

// The first of the vertices that lie where the last one does, but not before the second.
int32_t start_of_last_stack(const KN_Assembly& assembly) {
  int32_t vertex = assembly.points() - 1;
  while (vertex > 1 && same_place(assembly, vertex, vertex - 1)) --vertex;
  return vertex;
}

int32_t height_of_first_stack(const KN_Assembly& assembly) {
  int32_t height = 1;
  while (height < assembly.points() && same_place(assembly, height, 0)) ++height;
  return height;
}

// The tiles on both sides of a border have all of a stack that lies on it. The piece that comes
// next brings it once more.
void drop_repeated_stack(KN_Assembly& assembly, int32_t next_height) {
  const int32_t kept = start_of_last_stack(assembly) + 1;
  if (assembly.points() - kept + 1 != next_height) return;
  for (int32_t* count :
       {&assembly.xy.count, &assembly.z.count, &assembly.m.count, &assembly.ids.count})
    *count = std::min(*count, kept);
}

// ---- Chains

// Gathers the records of one label and writes them chain by chain.
class ChainWriter {
 public:
  ChainWriter(KN_ResultWriter& writer, const KN_LineSeams& seams, const KN_SeamSink& sink)
      : writer_(writer),
        seams_(seams),
        sink_(sink),
        channel_(KN_ResultWriter_Open_Channel(writer, ".rte")) {}

  void add(int32_t record, const KN_ResultHeader& header) {
    const bool backwards = runs_backwards(writer_, record);
    KN_ResultWriter_Assemble_Line(writer_, header, backwards, false);
    const KN_Assembly& line = writer_.assembly;
    if (line.points() > 0) {
      const int32_t height = height_of_first_stack(line);
      const bool upright = height == line.points();
      pieces_.push_back({record, backwards, height, {line.xy[0], line.xy[line.points() - 1]}});
      ends_.push_back(end_at(0, backwards ? header.last_tag : header.first_tag, upright));
      ends_.push_back(end_at(start_of_last_stack(line),
                             backwards ? header.first_tag : header.last_tag, upright));
      const int32_t last = line.points() - 1;
      steps_.push_back(step(0, std::min(height, last)));
      steps_.push_back(step(last, std::max(start_of_last_stack(line) - 1, 0)));
    }
    KN_ResultWriter_Reset_Feature(writer_);
  }

  void write(KN_SeamGroup group) {
    equalize_cut_ends();
    if (!seams_.arrange)
      pair_onwards();
    else if (!seams_.arrange(ends_, steps_, group))
      pieces_.clear();
    build_chains();
    bool first = true;
    const auto hand_over = [&] {
      if (writer_.assembly.parts() > 0) sink_(writer_, group, std::exchange(first, false));
    };
    for (KN_ChainPiece link; KN_SegmentGraph_Next_Chain(graph_, link);) {
      if (!link.continues && !seams_.multi_part) hand_over();
      append(link);
    }
    hand_over();
    pieces_.clear();
    ends_.clear();
    steps_.clear();
  }

 private:
  struct Piece {
    int32_t record;
    bool backwards;
    int32_t height;  // of the stack with which it starts
    KN_CoordPair ends[2];
  };

  void append(const KN_ChainPiece& link) {
    const Piece& piece = pieces_[link.piece];
    KN_Assembly& line = writer_.assembly;
    const KN_CoordPair start = piece.ends[link.reversed];
    const KN_CoordPair reached = link.continues ? line.xy[line.points() - 1] : start;
    const bool bridges = reached.x != start.x || reached.y != start.y;
    const bool joined = link.continues && !bridges;
    if (joined && !link.reversed) drop_repeated_stack(line, piece.height);
    KN_ResultWriter_Assemble_Line(writer_, KN_Write_Read_Record(writer_, channel_, piece.record),
                                  piece.backwards != link.reversed, joined);
    if (bridges) --line.part_starts.count;
  }

  KN_CoordPair step(int32_t from, int32_t to) const {
    const KN_GeometryArray<KN_CoordPair>& xy = writer_.assembly.xy;
    return {xy[to].x - xy[from].x, xy[to].y - xy[from].y};
  }

  KN_SegmentPoint end_at(int32_t vertex, int32_t tag, bool upright) const {
    KN_SegmentPoint end = KN_ResultWriter_Segment_Point(writer_, vertex);
    end.flag = tag;
    end.no_merge = upright;
    return end;
  }

  // At one place, with values that only rounding has set apart.
  bool round_alike(const KN_SegmentPoint& a, const KN_SegmentPoint& b) const {
    const auto near = [](int64_t one, int64_t other, const OvCoordValue& grid) {
      constexpr double kRoundingSteps = 2.5;
      return std::abs(std::bit_cast<double>(one) - std::bit_cast<double>(other)) <=
             kRoundingSteps * grid.inverse_scale;
    };
    return a.x == b.x && a.y == b.y && near(a.z, b.z, writer_.model.z) &&
           near(a.m, b.m, writer_.model.m);
  }

  // Ends at one place in one segment of the source are one vertex, although each tile has
  // interpolated its values between other neighbours and rounded them otherwise.
  void equalize_cut_ends() {
    const auto cut = [](const KN_SegmentPoint* end) {
      return std::tuple(end->x, end->y, std::abs(end->flag));
    };
    sorted_.clear();
    for (KN_SegmentPoint& end : ends_)
      if (!end.no_merge) sorted_.push_back(&end);
    std::ranges::stable_sort(sorted_, {}, cut);
    for (std::size_t i = 1; i < sorted_.size(); ++i) {
      if (cut(sorted_[i]) != cut(sorted_[i - 1]) && !round_alike(*sorted_[i], *sorted_[i - 1]))
        continue;
      sorted_[i]->z = sorted_[i - 1]->z;
      sorted_[i]->m = sorted_[i - 1]->m;
    }
  }

  // A line that passes itself leaves more than two ends at a place. Joined two by two as they come,
  // one start could meet another, which would turn a piece round.
  void pair_onwards() {
    const auto place = [](const KN_SegmentPoint* end) {
      return std::tuple(end->x, end->y, end->z, end->m, end->tag);
    };
    sorted_.clear();
    for (KN_SegmentPoint& end : ends_) sorted_.push_back(&end);
    std::ranges::stable_sort(sorted_, {}, [&](const KN_SegmentPoint* end) {
      return std::tuple(place(end), std::abs(end->flag), is_start(end));
    });
    for (std::span<KN_SegmentPoint*> rest = sorted_; !rest.empty();) {
      const auto here =
          rest.first(std::ranges::upper_bound(rest, place(rest.front()), {}, place) - rest.begin());
      rest = rest.subspan(here.size());
      if (std::ranges::none_of(here, &KN_SegmentPoint::no_merge)) pair_at_place(here);
    }
  }

  // Gives each start the last free end that comes before it along the source, else one behind it.
  // The graph joins ends in the order of their flags, and those left over not at all.
  void pair_at_place(std::span<KN_SegmentPoint*> in_source_order) {
    int32_t pairs = 0;
    const auto pair = [&](KN_SegmentPoint* end, KN_SegmentPoint* start) {
      end->flag = start->flag = pairs++;
      end->no_merge = start->no_merge = false;
    };
    free_ends_.clear();
    for (KN_SegmentPoint* end : in_source_order) {
      end->flag = INT32_MAX;
      end->no_merge = true;
      if (!is_start(end)) {
        free_ends_.push_back(end);
      } else if (!free_ends_.empty()) {
        pair(free_ends_.back(), end);
        free_ends_.pop_back();
      }
    }
    auto behind = free_ends_.begin();
    for (KN_SegmentPoint* end : in_source_order)
      if (is_start(end) && end->no_merge && behind != free_ends_.end()) pair(*behind++, end);
  }

  bool is_start(const KN_SegmentPoint* end) const { return (end - ends_.data()) % 2 == 0; }

  void build_chains() {
    KN_SegmentGraph_Clear(graph_);
    for (uint32_t piece = 0; piece < pieces_.size(); ++piece)
      KN_SegmentGraph_Add_Piece(graph_, piece, ends_[2 * piece], ends_[2 * piece + 1]);
    KN_SegmentGraph_Build_Chains(graph_, *seams_.merge);
  }

  KN_ResultWriter& writer_;
  const KN_LineSeams& seams_;
  const KN_SeamSink& sink_;
  const int32_t channel_;

  std::vector<Piece> pieces_;
  std::vector<KN_SegmentPoint> ends_;  // the first and the last of each piece
  std::vector<KN_CoordPair> steps_;
  std::vector<KN_SegmentPoint*> sorted_, free_ends_;
  KN_SegmentGraph graph_;
};

}  // namespace

KN_SeamSink KN_Seam_Sink(KN_SHAPE_KIND shape, KN_FeatureSink add) {
  return [shape, add = std::move(add)](KN_ResultWriter& writer, KN_SeamGroup group, bool) {
    KN_Write_Make_Feature(writer, shape);
    if (shape != KN_SHAPE_POLYLINE) writer.feature.parentage = nullptr;
    KN_Write_Load_Seam_Rows(writer, group);
    add(writer);
  };
}

void KN_Write_Lines_Seams(KN_ResultWriter& writer, const KN_LineSeams& seams,
                          const KN_SeamSink& sink) {
  KN_Request_Load_Refs(*writer.request, KN_Refs::All);
  const KN_WritingMethods methods(writer, among_pieces(seams.methods));
  ChainWriter chains(writer, seams, sink);
  const auto assemble = [&](int32_t record, const KN_ResultHeader& header, KN_SeamGroup) {
    if (seams.merge)
      chains.add(record, header);
    else
      KN_ResultWriter_Assemble_Feature(writer, header, runs_backwards(writer, record));
  };
  const auto write = [&](KN_SeamGroup group, bool first) {
    seams.merge ? chains.write(group) : sink(writer, group, first);
  };
  KN_Write_Seam_Join(writer, {.kind = KN_FTYPE_LINE,
                              .by_label = seams.multi_part || seams.merge,
                              .closes_progress = seams.closes_progress,
                              .track = seams.track,
                              .assemble = assemble,
                              .write = write});
}

void KN_Write_Points_Seams(KN_ResultWriter& writer, bool multi_part, const KN_SeamSink& sink) {
  KN_Write_Seam_Join(
      writer, {.kind = KN_FTYPE_POINT,
               .by_label = multi_part,
               .write = [&](KN_SeamGroup group, bool first) { sink(writer, group, first); }});
}
