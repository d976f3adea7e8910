/*
 * Finishes an integrate run that works tile by tile. While a tile is written, features that its
 * border does not touch go straight to their class, and the others are staged with the places of
 * their ends or points. A clip of the staged features then yields pieces, which are put into a
 * seam image beside a list of their sources. At last a seam run joins the pieces, and the result
 * replaces the source in its class. The set of unwritten features runs through the last steps: a
 * source that has its result, or is to stay as it was, is taken out of it.
 */
#include "writers/tiled_integrate.h"

#include <algorithm>
#include <cmath>

#include "host/graph.h"
#include "host/mbr.h"
#include "tiling/base/cut_ends.h"
#include "tiling/base/reach.h"
#include "writers/delete_features.h"
#include "writers/element_seams.h"
#include "writers/graph_class.h"

namespace {

using Source = KN_IntegratedPieces::Source;

// A seam run joins no pieces where one has a negative tag.
constexpr int32_t kNodeTag = -1, kCutTag = 1;

// ---- Staging

// Calls visit(first vertex, last vertex) for each part that was assembled.
template <class Visit>
void each_part(const KN_Assembly& line, Visit&& visit) {
  for (int32_t part = 0; part < line.parts(); ++part) {
    // The last part has no next start and ends with the points. Starts 0 and 5 with 8 points give
    // the vertices 0 to 4 and 5 to 7. A part must have at least one vertex.
    const int32_t end = part + 1 < line.parts() ? line.part_starts[part + 1] : line.points();
    visit(line.xy[line.part_starts[part]], line.xy[end - 1]);
  }
}

// A pair has an order, by x and then y, which a coordinate need not have. Sorting and searching
// must both use it, or the searches miss places.
std::pair<double, double> place_of(KN_CoordPair at) {
  return {at.x, at.y};
}

bool holds(const KN_Mbr& box, KN_CoordPair at) {
  // The point is tested as a box without extent.
  return KN_Mbr_Meets(box, {at.x, at.y, at.x, at.y});
}

std::vector<KN_CoordPair> places_of(const KN_Assembly& shape, const KN_TileStage& stage) {
  std::vector<KN_CoordPair> places;
  // A line notes both ends of every part, and a point feature those points that lie outside the
  // tile's own box. Areas note nothing.
  if (stage.kind == KN_FTYPE_LINE)
    each_part(shape, [&](KN_CoordPair first, KN_CoordPair last) {
      places.insert(places.end(), {first, last});
    });
  if (stage.kind == KN_FTYPE_POINT)
    for (int32_t i = 0; i < shape.points(); ++i)
      if (!holds(stage.own, shape.xy[i])) places.push_back(shape.xy[i]);
  // Equal places stay in the list, because their number counts later: a closed line has its start
  // there twice.
  std::erase_if(places, [&](KN_CoordPair at) { return !holds(stage.near, at); });
  std::ranges::sort(places, {}, place_of);
  return places;
}

// A place that several tiles note is kept as often as one of them has it.
void keep_places(const KN_TileStage::Feature& staged, KN_IntegratedPieces& pieces) {
  // Leaves early so that a feature without places gets no empty entry in the map.
  if (staged.places.empty()) return;
  auto& kept = pieces.places[{staged.source.class_number, staged.source.id}];
  for (const KN_CoordPair at : staged.places) {
    // The list is sorted, so equal places lie side by side and can be counted. If one tile has a
    // place twice and another once, 2 is kept, not 3.
    const auto times =
        std::ssize(std::ranges::equal_range(staged.places, place_of(at), {}, place_of));
    int32_t& most = kept[place_of(at)];
    most = std::max(most, static_cast<int32_t>(times));
  }
}

bool has_vertex_behind_border(const KN_Assembly& line, const KN_TileStage& stage) {
  const double drift = kTileDrift * stage.image.graph->params.xy_tolerance;
  const KN_Mbr close = KN_Mbr_Widened(stage.own, drift);
  // Looks for a vertex that is outside the tile's own box, but by no more than the drift. Such a
  // vertex may be one of the border that was moved a little.
  for (int32_t i = 0; i < line.points(); ++i)
    if (holds(close, line.xy[i]) && !holds(stage.own, line.xy[i])) return true;
  return false;
}

void stage_feature(KN_ResultWriter& writer, KN_Class& cls, const KN_IdEntry& source,
                   KN_TileStage& stage) {
  KN_TileStage::Feature& staged = stage.features.emplace_back();
  // The source's identity is put aside before the feature gets its staging number below, since
  // that overwrites the identifier.
  staged.source = {source.class_number, source.id, source.second_id, writer.feature.related_id};
  staged.places = places_of(writer.assembly, stage);
  // One such line is enough for the whole stage, so the vertices are no longer searched once the
  // flag is set.
  if (stage.kind == KN_FTYPE_LINE && !stage.has_spares)
    stage.has_spares = has_vertex_behind_border(writer.assembly, stage);
  // The number is the position in the list, counted from 1. The clip's results name their source
  // by it, and the pieces find the staged feature at number - 1, so the list must not be reordered
  // or shortened.
  writer.feature.id = std::ssize(stage.features);
  KN_ClassImage_Add_Feature(stage.image, KN_Class_Describe(cls, source.class_number),
                            writer.feature, {.attributes = KN_KeptAttributes::all_rows});
  KN_ResultWriter_Release_Feature(writer);
}

// ---- Pieces

// Turns what a clip has left of the staged features into pieces.
class PieceWriter {
 public:
  PieceWriter(KN_ResultWriter& writer, const KN_TileStage& stage)
      : writer_(writer), stage_(stage), open_(*stage.image.graph) {
    KN_ResultWriter_Reset_Feature(writer);
  }

  // Assembles the lines or points of each staged feature, then calls write(its number).
  template <class Write>
  void each_group(const KN_RunIndex& runs, const char* suffix, Write&& write) {
    const int32_t channel = KN_ResultWriter_Open_Channel(writer_, suffix);
    // Several runs can belong to one staged feature. They gather in the assembly, turned round
    // where the side is set, and are written together after the last.
    KN_RunIndex_Walk(runs, [&](const KN_Run& run, bool ends_group) {
      const KN_RefRecord& ref = *run.first;
      KN_ResultWriter_Assemble_Feature(writer_, KN_Write_Read_Record(writer_, channel, ref.element),
                                       ref.side != 0, {ref.layer, ref.source});
      if (ends_group) write(ref.source);
    });
  }

  KN_Class& class_of(int32_t number) {
    return open_.for_writing(KN_Write_Find_Source(writer_, stage_.kind, number).class_number);
  }

  void add(int32_t number, KN_IntegratedPieces& pieces, std::span<const KN_PieceEnds> ends = {}) {
    class_of(number);
    // Staged features count from 1, the list from 0.
    const Source& source = stage_.features[number - 1].source;
    KN_Write_Make_Feature(writer_, KN_Shape_Kind_Of(stage_.kind));
    KN_ResultWriter_Load_Attribute_Rows(writer_, stage_.kind, number, KN_KeptAttributes::all_rows);
    // Each piece that goes into the seam image must have its source appended in the same step. The
    // seam run finds a source by the sequence number of the piece, so one addition without the
    // other would shift all that follow.
    KN_Seam_Add_Piece(pieces.seam, *pieces.seam.seam_stores[0], *stage_.image.tile_status,
                      {writer_.feature,
                       source.class_number,
                       stage_.kind,
                       {{source.class_number, source.id}},
                       ends});
    pieces.sources.push_back(source);
    KN_ResultWriter_Release_Feature(writer_);
  }

  void add_line(int32_t number, bool is_spare, KN_IntegratedPieces& pieces) {
    const std::vector<KN_CoordPair>& nodes = stage_.features[number - 1].places;
    // An end that coincides exactly with a staged place is an end of the line itself and gets the
    // negative tag, which keeps a seam run from joining pieces there. Any other end counts as a
    // cut and may be joined.
    const auto tag_at = [&](KN_CoordPair at) {
      return std::ranges::binary_search(nodes, place_of(at), {}, place_of) ? kNodeTag : kCutTag;
    };
    std::vector<KN_PieceEnds> ends;
    each_part(writer_.assembly, [&](KN_CoordPair first, KN_CoordPair last) {
      ends.push_back({tag_at(first), tag_at(last), is_spare});
    });
    // Must come before the piece is added, since that takes the tags as they are then.
    leave_out_crumbs(ends);
    add(number, pieces, ends);
    keep_places(stage_.features[number - 1], pieces);
  }

  void close() { open_.close(); }

 private:
  // At a corner of the tiles, one can have the little that rounding leaves between the cuts of two
  // others. These find each other without it, and its own ends would find none.
  void leave_out_crumbs(std::vector<KN_PieceEnds>& ends) const {
    for (int32_t part = 0; part < std::ssize(ends); ++part) {
      const double length = KN_Write_Part_Length(writer_.assembly, part);
      // With a tolerance of 0.001, a part of 0.0004 between two cuts loses its tags, and a seam
      // run passes over it. One of length 0, or with an end of the line itself, keeps them. The
      // entry stays in the list, so that tags and parts still match by position.
      const bool is_cut_off = ends[part].first == kCutTag && ends[part].last == kCutTag;
      if (is_cut_off && length > 0 && length < stage_.image.graph->params.xy_tolerance)
        ends[part] = {};
    }
  }

  KN_ResultWriter& writer_;
  const KN_TileStage& stage_;
  KN_GraphClass open_;
};

// ---- Seams

// Gives the sources what a seam run has made of their pieces.
class SourceWriter {
 public:
  SourceWriter(const KN_IntegratedPieces& pieces, KN_FTYPE kind, KN_PairSet& unwritten)
      : pieces_(pieces), kind_(kind), unwritten_(unwritten), open_(*pieces.seam.graph) {}

  // By sequence, since a seam run may give areas new keys.
  const Source& source_of(KN_SeamGroup group) const {
    // Sequence numbers start at 1. A 0 wraps round to the largest index and so fails the range
    // check too.
    const auto index = static_cast<std::size_t>(group.front().sequence) - 1;
    if (index >= pieces_.sources.size()) throw KN_STATUS_NO_SUCH_FEATURE;
    return pieces_.sources[index];
  }

  std::vector<KN_CoordPair> places_of(KN_SeamGroup group) const {
    const Source& source = source_of(group);
    const auto found = pieces_.places.find({source.class_number, source.id});
    // A source for which nothing was noted has no entry, and the answer is an empty list.
    if (found == pieces_.places.end()) return {};
    std::vector<KN_CoordPair> places;
    // Spreads the counts out again: a place kept with 2 comes twice.
    for (const auto& [at, times] : found->second)
      places.insert(places.end(), times, {at.first, at.second});
    return places;
  }

  void keep(KN_SeamGroup group) {
    const Source& source = source_of(group);
    // The set knows a source by its second identifier, while the noted places go by the first.
    unwritten_.erase({source.class_number, source.second_id});
  }

  // What was assembled takes the source's place, or is added beside it.
  void write(KN_ResultWriter& writer, KN_SeamGroup group, bool replaces) {
    const Source& source = source_of(group);
    KN_Class& cls = open_.for_writing(source.class_number);
    KN_Write_Make_Feature(writer, KN_Shape_Kind_Of(kind_));
    KN_Write_Load_Seam_Rows(writer, group);
    // A feature that is added beside the source also gets the source's related identifier, but not
    // its own two, which pass to the one that replaces it.
    writer.feature.related_id = source.related_id;
    if (!replaces) return KN_Write_Add_Feature(writer, cls);
    writer.feature.id = source.id;
    writer.feature.second_id = source.second_id;
    // A failed update throws here, before the source is taken out of the unwritten set.
    KN_Check(KN_Class_Update_Feature(&cls, &writer.feature));
    KN_ResultWriter_Release_Feature(writer);
    keep(group);
  }

  // The sink holds a pointer to this object, which must outlive the run that uses it.
  KN_SeamSink sink() { return std::bind_front(&SourceWriter::write, this); }
  void close() { open_.close(); }

 private:
  const KN_IntegratedPieces& pieces_;
  const KN_FTYPE kind_;
  KN_PairSet& unwritten_;
  KN_GraphClass open_;
};

void write_line_seams(KN_ResultWriter& writer, KN_IntegratedPieces& pieces, KN_PairSet& unwritten,
                      bool multi_part, const KN_VertexMethods& methods) {
  KN_ResultWriter_Reset_Feature(writer);
  SourceWriter sources(pieces, KN_FTYPE_LINE, unwritten);
  // The ends are compared in grid steps: a tolerance of 0.001 at a scale of 10000 becomes 10.
  const int64_t tolerance =
      std::llround(pieces.seam.graph->params.xy_tolerance * writer.model.xy.scale);
  const auto arrange = [&](std::span<KN_SegmentPoint> ends, std::span<const KN_CoordPair> steps,
                           KN_SeamGroup group) {
    // Comes first, so that the source is no longer counted as unwritten even if its ends cannot be
    // paired below.
    sources.keep(group);
    std::vector<KN_LineNode> nodes;  // on this run's grid; the tiles may have had a finer one
    for (const KN_CoordPair at : sources.places_of(group))
      nodes.push_back(
          {ov_coord_x_to_grid(writer.model, at.x), ov_coord_y_to_grid(writer.model, at.y)});
    // Rounding to a coarser grid can make places equal in x that were not, which changes their
    // order, so they are sorted again.
    std::ranges::sort(nodes);
    // If the cut ends find no partners, the arrangement is refused as a whole, and no passing ends
    // are paired.
    if (!KN_Pair_Cut_Ends(ends, steps, nodes, tolerance)) return false;
    if (multi_part) KN_Pair_Passing_Ends(ends, nodes);
    return true;
  };
  KN_Write_Lines_Seams(writer,
                       {.multi_part = multi_part,
                        .merge = KN_SegmentMerge::pairs,
                        .methods = methods,
                        .arrange = arrange},
                       sources.sink());
  sources.close();
}

}  // namespace

// ---- The steps of a tile's sink

void KN_Write_Integrate_Tiled_Update(KN_ResultWriter& writer, KN_Class& cls, int32_t source,
                                     KN_TileStage& stage) {
  const KN_IdEntry& entry = KN_Write_Find_Source(writer, stage.kind, source);
  // Features that the border does not concern are final and need no stage.
  if (entry.part == KN_MARK_CLEAR) return KN_Write_Update_Feature(writer, cls, stage.kind, source);
  stage_feature(writer, cls, entry, stage);
  // What is left in this map counts as unwritten. The staged feature must leave it, or it would be
  // deleted while its pieces still wait for the seam run.
  KN_IdMap_Remove(writer.images[0]->kind(stage.kind).ids, entry.class_number, entry.id);
}

void KN_Write_Integrate_Tiled_Add(KN_ResultWriter& writer, KN_Class& cls, int32_t line,
                                  KN_TileStage& stage) {
  const KN_IdEntry& entry = KN_Write_Find_Source(writer, KN_FTYPE_LINE, line);
  // The same choice as for an update, but a staged line leaves the entry of its source in the map.
  if (entry.part == KN_MARK_CLEAR)
    KN_Write_Add_Feature(writer, cls);
  else
    stage_feature(writer, cls, entry, stage);
}

void KN_Write_Integrate_Tiled_Remove(KN_Graph& graph, KN_IdMap& map, bool keeps_split_lines,
                                     KN_PairSet& unwritten) {
  // The loop relies on a removal leaving the list of entries in place, for instance by just taking
  // the key away.
  for (const KN_IdEntry& entry : map.entries) {
    if (!entry.has_key || entry.part != KN_MARK_NEIGHBOUR) continue;
    // Features marked as a neighbour's leave the map before the deletion, so this tile does not
    // count them as unwritten. With split lines kept, those of classes other than line classes
    // stay in it and are passed on to the deletion.
    const bool is_kept = keeps_split_lines &&
                         KN_Graph_Class_Entry(graph, entry.class_number)->type != KN_CLASS_LINES;
    if (!is_kept) KN_IdMap_Remove(map, entry.class_number, entry.id);
  }
  KN_Write_Delete_Unwritten_Features_Tiled(graph, map, keeps_split_lines, unwritten);
}

// ---- The results of a clip

void KN_Write_Integrate_Areas_Tiled(KN_ResultWriter& writer, const KN_TileStage& stage,
                                    KN_IntegratedPieces& pieces) {
  const KN_WritingMethods methods(writer, KN_METHODS_FROM_SOURCE);
  PieceWriter out(writer, stage);
  // The number of a region's area is that of a staged feature, so a region becomes one piece of
  // that feature.
  KN_Write_Each_Region(writer, false, [&](KN_SourceFeature area) { out.add(area.number, pieces); });
  out.close();
}

// Upright arcs of lines that are cut come with the whole lines.
void KN_Write_Integrate_Lines_Tiled(KN_ResultWriter& writer, const KN_TileStage& stage,
                                    bool are_spare, KN_IntegratedPieces& whole,
                                    KN_IntegratedPieces& split) {
  const KN_WritingMethods methods(writer, KN_Write_Context_Methods(*writer.context));
  PieceWriter out(writer, stage);
  out.each_group(*writer.request->arc_runs, ".rte", [&](int32_t line) {
    // The type of the source's class, not the line itself, decides into which of the two
    // collections a piece goes.
    out.add_line(line, are_spare, out.class_of(line).name.type == KN_CLASS_LINES ? whole : split);
  });
  out.close();
}

void KN_Write_Integrate_Points_Tiled(KN_ResultWriter& writer, const KN_TileStage& stage,
                                     KN_IntegratedPieces& pieces) {
  const KN_WritingMethods methods(writer, KN_METHODS_FROM_SOURCE);
  PieceWriter out(writer, stage);
  // The places are noted for all staged features, also for those of which the clip has left no
  // point in this tile. So the seam run can tell that a point is lacking.
  for (const KN_TileStage::Feature& staged : stage.features) keep_places(staged, pieces);
  out.each_group(*writer.request->node_runs, ".pnt",
                 [&](int32_t point) { out.add(point, pieces); });
  out.close();
}

// ---- The results of a seam run

// The pieces of an area that was too large for one record come as groups of their own, one after
// the other. So a source is written only when the next one begins.
void KN_Write_Integrate_Areas_Seams(KN_ResultWriter& writer, KN_IntegratedPieces& pieces,
                                    KN_PairSet& unwritten) {
  KN_VertexMethods of_any_piece = KN_METHODS_FROM_SOURCE;
  of_any_piece.outruns_source = true;
  const KN_WritingMethods methods(writer, of_any_piece);
  KN_ResultWriter_Reset_Feature(writer);
  SourceWriter sources(pieces, KN_FTYPE_AREA, unwritten);
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, ".reg");
  std::optional<KN_SeamPieceRecord> pending;  // a piece of the source that is being assembled
  const auto assemble = [&](int32_t record, KN_ResultHeader header, KN_SeamGroup group) {
    // For groups of sources A, A, B the first two gather in one assembly. The third finds another
    // source, writes A, and starts B.
    if (pending && sources.source_of({&*pending, 1}) != sources.source_of(group)) {
      sources.write(writer, {&*pending, 1}, true);
      // Writing A can make another record current, so the header of the group's own record is read
      // again before it is assembled.
      header = KN_Write_Read_Record(writer, channel, record);
    }
    // Keeps a copy of the piece, since the group may be gone when the source is written.
    pending = group.front();
    KN_ResultWriter_Assemble_Feature(writer, header);
  };
  KN_Write_Seam_Join(writer, {.kind = KN_FTYPE_AREA,
                              .by_label = false,
                              .drops_strays = true,
                              .counts_groups = true,
                              .first_count = 1,
                              .assemble = assemble,
                              .write = [](KN_SeamGroup, bool) {}});
  // No further group follows the last source, so it is written here. Without any groups nothing is
  // pending.
  if (pending) sources.write(writer, {&*pending, 1}, true);
  sources.close();
}

void KN_Write_Integrate_Lines_Seams(KN_ResultWriter& writer, KN_IntegratedPieces& pieces,
                                    KN_PairSet& unwritten) {
  write_line_seams(writer, pieces, unwritten, true, KN_Write_Context_Methods(*writer.context));
}

void KN_Write_Integrate_Lines_Split_Seams(KN_ResultWriter& writer, KN_IntegratedPieces& pieces,
                                          KN_PairSet& unwritten) {
  KN_VertexMethods methods;
  // Spreading of heights is the one setting taken over from the context. Any other Z method leaves
  // the default in place.
  if (writer.context->settings.z_method == KN_ADJUST_SPREAD) methods.z = KN_ADJUST_SPREAD;
  write_line_seams(writer, pieces, unwritten, false, methods);
}

void KN_Write_Integrate_Points_Seams(KN_ResultWriter& writer, KN_IntegratedPieces& pieces,
                                     KN_PairSet& unwritten) {
  KN_ResultWriter_Reset_Feature(writer);
  SourceWriter sources(pieces, KN_FTYPE_POINT, unwritten);
  const double drift = kTileDrift * pieces.seam.graph->params.xy_tolerance;
  const auto is_there = [&](KN_CoordPair wanted) {
    const KN_GeometryArray<KN_CoordPair>& points = writer.assembly.xy;
    for (int32_t i = 0; i < points.count; ++i)
      if (std::abs(points[i].x - wanted.x) + std::abs(points[i].y - wanted.y) <= drift) return true;
    return false;
  };
  KN_Write_Points_Seams(writer, true, [&](KN_ResultWriter&, KN_SeamGroup group, bool) {
    // A feature replaces its source if all places noted for it have a point, which also holds when
    // none were noted. If one is lacking, the joined feature would lose a point, so the source
    // stays as it was and the assembly is dropped.
    if (std::ranges::all_of(sources.places_of(group), is_there))
      return sources.write(writer, group, true);
    sources.keep(group);
    KN_ResultWriter_Release_Feature(writer);
  });
  sources.close();
}
