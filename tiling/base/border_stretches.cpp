// Pieces are cut to their tiles, so those of two tiles can overlap only along a border, in segments
// that run along an axis. Each such segment is measured along its axis against those of earlier
// tiles beside it. So is one that crosses the border at so flat an angle that rounding moves its
// cut far along it: the ends of both pieces then run side by side. The tiles have cracked the line
// differently and may be of different sizes: a cover can end anywhere in a segment, which is then
// cut at the cover's own vertex, so that the two pieces meet exactly.
//
// A spare part gives way to all others, and of what nothing covers only that stays which has a
// place of its own: a tile may have the same stretch a little elsewhere.

#include "tiling/base/border_stretches.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

#include "host/add_feature.h"
#include "host/box_tree.h"
#include "host/mbr.h"
#include "ovproc/base/nearest.h"
#include "request/feature_assembly.h"
#include "request/shape_builder.h"

namespace {

struct Vertex {
  double x, y, z, m;
  int32_t id;
};

struct Part {
  int32_t tile;
  KN_PieceEnds ends;
  std::vector<Vertex> vertices = {};
  std::vector<KN_ParentageTuple> parentage = {};  // counted from the part's first vertex
  int32_t lines = 1;                              // that run together in it
};

// Whether a part gives way to another where both have the same stretch. One in which several lines
// run together goes before those that have a single one of them, since the others may need it.
bool yields(const Part& part, const Part& other) {
  if (part.ends.is_spare != other.ends.is_spare) return part.ends.is_spare;
  if (part.tile == other.tile) return false;
  return part.lines != other.lines ? part.lines < other.lines : part.tile > other.tile;
}

struct Piece {
  KN_KeyGroup& group;
  KN_ResultHeader header = {};  // of any of its records, with the flags of all
  std::vector<Part> parts = {};

  bool is_spare() const { return !parts.empty() && parts.front().ends.is_spare; }
};

KN_Mbr box_of(const Vertex& a, const Vertex& b) {
  return {std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x), std::max(a.y, b.y)};
}

double distance(const Vertex& a, const Vertex& b) {
  return std::hypot(b.x - a.x, b.y - a.y);
}

double distance(KN_CoordPair at, const Vertex& from, const Vertex& to) {
  const OvCoord nearest = ov_nearest_on_segment({at.x, at.y}, {from.x, from.y}, {to.x, to.y});
  return std::hypot(nearest.x - at.x, nearest.y - at.y);
}

double length_of(const Part& part) {
  double length = 0;
  for (std::size_t i = 1; i < part.vertices.size(); ++i)
    length += distance(part.vertices[i - 1], part.vertices[i]);
  return length;
}

// ---- Reading and staging

Piece read_piece(KN_ResultWriter& reader, const KN_TileOutputStore& store, KN_KeyGroup& group) {
  const KN_ImageTable& table = reader.images[0]->kind(KN_FTYPE_LINE).geometry;
  const KN_Assembly& read = reader.assembly;
  Piece piece{group};
  for (int32_t record = group.first_record; record < group.first_record + group.part_count;
       ++record) {
    const KN_PieceEnds* ends = KN_TileOutputStore_Find_Piece(store, record - 1);
    if (!ends) throw KN_Status{KN_KIND_PROCESSOR, OV_NO_SUCH_PIECE};
    if (ends->first == 0) continue;
    KN_ResultHeader header;
    if (!KN_ResultWriter_Read_Header(*table.cache, table.channel, record, header))
      throw KN_STATUS_IMAGE_RECORD;
    KN_ResultWriter_Reset_Feature(reader);
    KN_ResultWriter_Assemble_Cached_Feature(reader, *table.cache, header);
    header.flags |= piece.header.flags;
    piece.header = header;

    Part& part = piece.parts.emplace_back(Part{group.tile, *ends});
    for (int32_t i = 0; i < read.points(); ++i)
      part.vertices.push_back(
          {read.xy[i].x, read.xy[i].y, i < read.z.count ? read.z[i] : OV_NO_VALUE,
           i < read.m.count ? read.m[i] : OV_NO_VALUE, i < read.ids.count ? read.ids[i] : 0});
    for (int32_t i = 0; i < read.parentage.count; ++i) part.parentage.push_back(read.parentage[i]);
  }
  return piece;
}

void assemble(KN_Assembly& assembly, const Part& part) {
  const int32_t start = assembly.points();
  assembly.part_starts.append(start, nullptr);
  for (const Vertex& vertex : part.vertices) {
    assembly.xy.append({vertex.x, vertex.y}, nullptr);
    assembly.z.append(vertex.z, nullptr);
    assembly.m.append(vertex.m, nullptr);
    assembly.ids.append(vertex.id, nullptr);
  }
  for (KN_ParentageTuple tuple : part.parentage) {
    tuple.first += start;
    assembly.parentage.append(tuple, nullptr);
  }
}

// The old records stay where they are, without tags.
void replace_parts(KN_ResultWriter& writer, KN_TileOutputStore& store, const Piece& piece,
                   std::span<const Part> parts) {
  KN_KeyGroup& group = piece.group;
  std::fill_n(&store.pieces[group.first_record - 2], group.part_count, KN_PieceEnds{});
  if (parts.empty()) return;

  KN_ClassImage& seam = *writer.images[0];
  const KN_ImageKind& lines = seam.kind(KN_FTYPE_LINE);
  const KN_IdEntry* const entry = KN_IdMap_Find_Record(lines.ids, piece.header.label);
  if (!entry) throw KN_STATUS_NO_SUCH_FEATURE;
  group.first_record = lines.geometry.records + 1;
  group.part_count = static_cast<int32_t>(parts.size());
  store.pieces.resize(group.first_record - 2);

  KN_ResultWriter_Reset_Feature(writer);
  for (const Part& part : parts) {
    assemble(writer.assembly, part);
    store.pieces.push_back(part.ends);
  }
  KN_ResultWriter_Make_Shape(writer, KN_SHAPE_POLYLINE, piece.header.has_z(), piece.header.has_m(),
                             piece.header.has_ids());
  KN_ResultWriter_Copy_Segment_Parentage(writer);
  writer.feature.id = entry->id;
  KN_ClassImage_Add_Feature(seam, {entry->class_number, KN_FTYPE_LINE, 1, 1}, writer.feature,
                            {.attributes = KN_KeptAttributes::none});
}

// ---- What covers what

// The axis along which a segment runs, in its direction.
class Axis {
 public:
  Axis(const Vertex& from, const Vertex& to)
      : northwards_(std::abs(to.y - from.y) > std::abs(to.x - from.x)),
        backwards_(northwards_ ? to.y < from.y : to.x < from.x) {}

  double along(const Vertex& at) const {
    const double value = northwards_ ? at.y : at.x;
    return backwards_ ? -value : value;
  }
  double across(const KN_Mbr& box) const {
    return northwards_ ? box.xmax - box.xmin : box.ymax - box.ymin;
  }

  // Where the line through a segment lies beside a place on the axis.
  double beside(const Vertex& from, const Vertex& to, double place) const {
    const double share = (place - along(from)) / (along(to) - along(from));
    return northwards_ ? std::lerp(from.x, to.x, share) : std::lerp(from.y, to.y, share);
  }

 private:
  bool northwards_, backwards_;
};

struct Segment {
  const Part* part;
  const Vertex *from, *to;

  bool ends_part() const { return from == &part->vertices.front() || to == &part->vertices.back(); }
};

// A segment as it lies along another one.
struct Cover {
  const Segment* segment;
  const Vertex *from, *to;
  KN_PieceEnds ends;
};

// The segments of a line's pieces that may lie on a border. With spare ones among them, all.
class BorderSegments {
 public:
  BorderSegments(std::span<const Piece> pieces, double reach, bool planar)
      : reach_(reach), planar_(planar), tree_(gather(pieces)) {}

  // Those that overlap a segment and go before it, in the order in which they begin. Only a spare
  // segment lies beyond its own tile, where others can have any stretch of it. A planar stretch is
  // there once, in the direction of one of the lines or passes that run along it.
  std::vector<Cover> covers(const Segment& segment) {
    std::vector<Cover> covers;
    const Axis axis(*segment.from, *segment.to);
    const KN_Mbr box = box_of(*segment.from, *segment.to);
    const bool is_spare = segment.part->ends.is_spare;
    if (!is_spare && !may_lie_on_border(segment)) return covers;
    tree_.find(KN_Mbr_Widened(box, reach_), found_);
    for (const int32_t position : found_) {
      const Segment& other = segments_[position];
      if (!yields(*segment.part, *other.part)) continue;
      if (!is_spare && !may_lie_on_border(other)) continue;
      Cover cover{&other, other.from, other.to, other.part->ends};
      if ((is_spare || planar_) && axis.along(*cover.to) < axis.along(*cover.from)) {
        std::swap(cover.from, cover.to);
        std::swap(cover.ends.first, cover.ends.last);
      }
      const double first = std::max(axis.along(*segment.from), axis.along(*cover.from));
      const double last = std::min(axis.along(*segment.to), axis.along(*cover.to));
      if (first >= last) continue;
      // Along a slanted segment half as far as tiles may differ, for a line can pass beside itself.
      if (axis.across(KN_Mbr_Union(box, box_of(*other.from, *other.to))) <= reach_ ||
          (last - first > reach_ &&
           gap(axis, segment, other, first) + gap(axis, segment, other, last) <= reach_))
        covers.push_back(cover);
    }
    std::ranges::stable_sort(covers, {}, [&](const Cover& one) { return axis.along(*one.from); });
    return covers;
  }

  // Whether a stretch has a place that nothing to which it gives way comes near.
  bool lack(const Segment& stretch) {
    const Vertex &from = *stretch.from, &to = *stretch.to;
    const KN_CoordPair places[] = {
        {from.x, from.y}, {(from.x + to.x) / 2, (from.y + to.y) / 2}, {to.x, to.y}};
    return !std::ranges::all_of(places, [&](KN_CoordPair at) {
      tree_.find(KN_Mbr_Widened({at.x, at.y, at.x, at.y}, reach_), found_);
      return std::ranges::any_of(found_, [&](int32_t position) {
        const Segment& other = segments_[position];
        return yields(*stretch.part, *other.part) && distance(at, *other.from, *other.to) <= reach_;
      });
    });
  }

  // Whether another tile has the heights of a part without length: within a longer part, or by
  // themselves in an earlier tile.
  bool repeat_upright(const Part& upright) {
    const Vertex& at = upright.vertices.front();
    tree_.find(KN_Mbr_Widened(box_of(at, at), reach_), found_);
    return std::ranges::any_of(found_, [&](int32_t position) {
      const Segment& other = segments_[position];
      return !other.part->ends.is_spare && distance(*other.from, *other.to) == 0 &&
             other.part->tile != upright.tile &&
             (other.part->tile < upright.tile || length_of(*other.part) > 0);
    });
  }

  // Where a line runs over itself, each tile has the stretch several times. So a cover counts but
  // once for another tile, and once for its spares. Answers whether it does.
  bool take(const Segment& cover, const Part& part, double first, double last) {
    auto& taken = taken_[{&cover, part.ends.is_spare ? -part.tile : part.tile}];
    for (const auto& [from, to] : taken)
      if (2 * (std::min(last, to) - std::max(first, from)) > last - first) return false;
    taken.push_back({first, last});
    return true;
  }

 private:
  bool may_lie_on_border(const Segment& segment) const {
    const Vertex &from = *segment.from, &to = *segment.to;
    return segment.ends_part() || Axis(from, to).across(box_of(from, to)) <= reach_;
  }

  // How far two segments lie apart at a place.
  static double gap(const Axis& axis, const Segment& a, const Segment& b, double place) {
    return std::abs(axis.beside(*a.from, *a.to, place) - axis.beside(*b.from, *b.to, place));
  }

  std::vector<KN_Mbr> gather(std::span<const Piece> pieces) {
    std::vector<KN_Mbr> boxes;
    const bool has_spares = std::ranges::any_of(pieces, &Piece::is_spare);
    for (const Piece& piece : pieces) {
      for (const Part& part : piece.parts) {
        for (std::size_t i = 1; i < part.vertices.size(); ++i) {
          const Vertex &from = part.vertices[i - 1], &to = part.vertices[i];
          const Segment segment{&part, &from, &to};
          if (!has_spares && !may_lie_on_border(segment)) continue;
          segments_.push_back(segment);
          boxes.push_back(box_of(from, to));
        }
      }
    }
    return boxes;
  }

  double reach_;
  bool planar_;
  std::vector<Segment> segments_;
  KN_BoxTree tree_;
  std::vector<int32_t> found_;
  std::map<std::pair<const Segment*, int32_t>, std::vector<std::pair<double, double>>> taken_;
};

// ---- Cutting

// Walks along a part and appends its stretches that nothing covers to `left`.
class Cutter {
 public:
  Cutter(const Part& whole, double reach, double shortest_spare, std::vector<Part>& left)
      : whole_(whole),
        reach_(reach),
        shortest_spare_(shortest_spare),
        left_(left),
        open_{whole.tile, whole.ends} {}

  // Whether anything was covered.
  bool cut(BorderSegments& border) {
    for (segment_ = 0; segment_ + 1 < std::ssize(whole_.vertices); ++segment_) {
      const Segment segment{&whole_, &whole_.vertices[segment_], &whole_.vertices[segment_ + 1]};
      pass(segment, border);
    }
    if (covered_)
      close(whole_.ends.last);
    else
      left_.push_back(whole_);
    return covered_;
  }

 private:
  void pass(const Segment& segment, BorderSegments& border) {
    const Axis axis(*segment.from, *segment.to);
    const Vertex* at = segment.from;
    for (const Cover& cover : border.covers(segment)) {
      const double reached = axis.along(*at);
      const double first = std::max(reached, axis.along(*cover.from));
      const double last = std::min(axis.along(*segment.to), axis.along(*cover.to));
      if (first >= last || !border.take(*cover.segment, whole_, first, last)) continue;
      if (first > reached) keep(*at, *cover.from, border);
      leave_out(cover.ends);
      at = cover.to;
    }
    if (at == segment.from || axis.along(*at) < axis.along(*segment.to))
      keep(*at, *segment.to, border);
  }

  // What follows is cut off where the cover ends.
  void leave_out(const KN_PieceEnds& cover) {
    close(cover.first);
    open_.ends.first = cover.last;
    covered_ = true;
  }

  void keep(const Vertex& from, const Vertex& to, BorderSegments& border) {
    if (whole_.ends.is_spare && !border.lack({&whole_, &from, &to})) return leave_out(whole_.ends);
    if (open_.vertices.empty()) {
      open_.vertices.push_back(from);
      first_segment_ = segment_;
    }
    open_.vertices.push_back(to);
  }

  // What is left between two covers that snapping has moved apart is no stretch.
  void close(int32_t tag) {
    Part part = std::exchange(open_, {whole_.tile, {}});
    if (length_of(part) <= (whole_.ends.is_spare ? shortest_spare_ : reach_)) return;
    part.ends.last = tag;
    const auto last_vertex = static_cast<int32_t>(part.vertices.size());
    for (const KN_ParentageTuple& tuple : whole_.parentage) {
      const int32_t first = std::max(tuple.first - first_segment_, 1);
      const int32_t last = std::min(tuple.first + tuple.segments - first_segment_, last_vertex);
      if (first < last) part.parentage.push_back({first, last - first, tuple.source});
    }
    left_.push_back(std::move(part));
  }

  const Part& whole_;
  const double reach_, shortest_spare_;
  std::vector<Part>& left_;
  Part open_;
  int32_t segment_ = 0, first_segment_ = 0;  // of the whole, from 0: the present one, open_'s first
  bool covered_ = false;
};

// ---- Which pieces are compared

// Two tiles may differ about the areas at a stretch, and about which lines run together there. So
// each piece is compared with all others of each of its lines.
struct OfLine {
  KN_Source line;
  std::size_t piece;  // among the store's
};

class Comparison {
 public:
  Comparison(KN_TileOutputStore& store, KN_ClassImage& seam, const KN_GroupingRules& rules)
      : store_(store),
        reach_(kTileDrift * seam.graph->params.xy_tolerance),
        shortest_spare_(rules.shortest_spare * seam.graph->params.xy_tolerance),
        planar_(rules.planar),
        writer_(&seam, nullptr, nullptr, nullptr, nullptr),
        lines_(store.key_groups.size()) {}

  void run() {
    const std::vector<OfLine> pieces = by_line();
    for (auto first = pieces.begin(); first != pieces.end();) {
      const auto end = std::find_if(first, pieces.end(),
                                    [&](const OfLine& next) { return next.line != first->line; });
      if (end - first > 1) compare({first, end});
      KN_ResultWriter_Poll(writer_);
      first = end;
    }
    for (const auto& [piece, covered] : covered_)
      if (covered.lines == lines_[piece])
        replace_parts(writer_, store_, {store_.key_groups[piece], covered.header}, covered.left);
  }

 private:
  // Where lines run together, a stretch stays as long as one of them needs it.
  struct Covered {
    KN_ResultHeader header;
    int32_t lines = 0;  // for which other pieces cover some of it
    double length = 0;  // of what is left for the line that needs most
    std::vector<Part> left = {};
  };

  std::vector<OfLine> by_line() {
    std::vector<std::vector<KN_Source>> lines(store_.group_counter + 1);
    for (const auto& [sources, stored] : store_.groups) {
      std::vector<KN_Source>& of_group = lines[stored.number];
      of_group.assign(sources.begin(), std::ranges::find_if(sources, &KN_Source::is_sided_area));
      of_group.erase(std::ranges::unique(of_group).begin(), of_group.end());
    }
    std::vector<OfLine> pieces;
    for (std::size_t piece = 0; piece < lines_.size(); ++piece) {
      const std::vector<KN_Source>& of_piece = lines[store_.key_groups[piece].key];
      lines_[piece] = static_cast<int32_t>(of_piece.size());
      for (const KN_Source& line : of_piece) pieces.push_back({line, piece});
    }
    std::ranges::stable_sort(pieces, {}, &OfLine::line);
    return pieces;
  }

  void compare(std::span<const OfLine> of_line) {
    std::vector<Piece> pieces;
    for (const OfLine& one : of_line) {
      pieces.push_back(read_piece(writer_, store_, store_.key_groups[one.piece]));
      for (Part& part : pieces.back().parts) part.lines = lines_[one.piece];
    }
    BorderSegments border(pieces, reach_, planar_);
    for (std::size_t i = 0; i < pieces.size(); ++i) {
      std::vector<Part> left;
      bool changed = false;
      for (const Part& part : pieces[i].parts) {
        const bool upright = !part.vertices.empty() && length_of(part) == 0;
        changed |= (upright && border.repeat_upright(part)) ||
                   Cutter(part, reach_, shortest_spare_, left).cut(border);
      }
      if (changed) note(of_line[i].piece, pieces[i], std::move(left));
    }
  }

  void note(std::size_t piece, const Piece& whole, std::vector<Part> left) {
    Covered& covered = covered_.try_emplace(piece, Covered{whole.header}).first->second;
    ++covered.lines;
    double length = 0;
    for (const Part& part : left) length += length_of(part);
    if (length < covered.length) return;
    covered.length = length;
    covered.left = std::move(left);
  }

  KN_TileOutputStore& store_;
  const double reach_, shortest_spare_;
  const bool planar_;
  KN_ResultWriter writer_;
  std::vector<int32_t> lines_;  // of each piece
  std::map<std::size_t, Covered> covered_;
};

}  // namespace

void KN_TileOutputStore_Group_Pieces(KN_TileOutputStore& store, KN_ClassImage& seam,
                                     const KN_GroupingRules& rules) {
  Comparison(store, seam, rules).run();
  KN_ClassImage_Finish_Tables(seam);
}
