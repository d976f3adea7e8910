/*
 * Draws outlines around a line and dissolves them into buffer polygons. KN_Buffer_Take_Line copies
 * a line out of the input with its values and end counts, an attempt cuts it into stretches and
 * draws an outline for each, and KN_Buffer_Hand_Over numbers the results and transforms them back.
 * Whether an attempt dissolves its outlines itself or returns them for a shared dissolve depends
 * on the pass and on whether lines are finished one by one. Failures are thrown, so that the
 * caller can try the line again in another way.
 */
#include "buffer/passes/line_attempt.h"

#include <algorithm>
#include <cinttypes>
#include <iterator>

#include "buffer/clear_outline.h"
#include "buffer/passes/outline_pile.h"
#include "buffer/passes/side_split.h"
#include "host/shape_measures.h"
#include "runtime/log.h"
#include "runtime/profile_clock.h"
#include "tiling/base/parallel_features.h"
#include "tiling/merge.h"

namespace {

constexpr int32_t kPieces = 8;

// The first and the last vertex of every part.
std::vector<KN_ShapeVertex> ends_of(const int32_t* shape) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape);
  std::vector<KN_ShapeVertex> ends;
  for (int32_t part = 0; part < layout.parts; ++part) {
    const int32_t begin = KN_Shape_Part_Begin(shape, layout, part);
    const int32_t end = KN_Shape_Part_End(shape, layout, part);
    // An empty part adds nothing and a part of one vertex adds that vertex twice. The list
    // therefore holds a pair for each part that has vertices, which the swap of the end counts for
    // a mirrored line relies on.
    if (begin == end) continue;
    for (const int32_t vertex : {begin, end - 1})
      ends.push_back(KN_Shape_Vertex(shape, layout, vertex));
  }
  return ends;
}

// The counts were taken where the ends lay at first; the outlines ask where they lie now.
void fill_endpoint_index(KN_PointTable& index, KN_BufferLine& line) {
  const std::vector<KN_ShapeVertex> ends = ends_of(line.shape.feature().shape);
  // Ends and counts are matched by position, so more ends than counts would read beyond line.ends.
  if (ends.size() > line.ends.size()) throw KN_STATUS_LINE_END;
  for (std::size_t i = 0; i < ends.size(); ++i)
    index.insert({static_cast<int32_t>(i) + 1, 0, 0, line.ends[i], ends[i].x, ends[i].y});
}

// Clocks are one to a name, so tracks do not run them.
template <class Step>
auto timed(const char* name, Step step) {
  // The optional lets the clock run until step() has returned; a scope declared inside the if
  // would end before the step began.
  std::optional<KN_ProfileScope> clock;
  if (!KN_ThisThread.on_track) clock.emplace(name);
  return step();
}

class Attempt {
 public:
  Attempt(const KN_LineRun& run, KN_Context& context, KN_BufferLine& line,
          const KN_BufferValues& values, const KN_LineTry& how)
      : run_(run),
        op_(run.op),
        context_(context),
        id_(line.id),
        line_(line.shape.feature()),
        how_(how),
        outlining_{values, how.no_clean, nullptr},
        image_(context, op_.graph, KN_FTYPE_LINE) {
    if (run.connection && run.green_first()) {  // else every end has a cap anyway
      // outlining_ now points into this object's own ends_, so an Attempt must not be copied or
      // moved after it is built.
      outlining_.ends = &ends_.emplace();
      fill_endpoint_index(*ends_, line);
    }
    KN_Buffer_Load_Feature(image_, op_.source, line_);
    // The table is built from the image, so the line has to be loaded into it first.
    stretches_ =
        KN_StretchTable_Fill(*image_, KN_FTYPE_LINE,
                             how.green ? kWholeRecords : run.stretch_vertices, run.green_first());
  }

  std::optional<KN_LineResult> run() {
    if (stretches_.empty()) return std::nullopt;
    // This test comes before the choice of a pass, because a class of lines takes the outlines
    // undissolved from either pass.
    if (op_.to_lines) return KN_LineResult{.outlines = draw_all()};
    if (how_.green) return KN_LineResult{timed("dofeaturegreen", [&] { return green(); })};
    return red();
  }

 private:
  double tolerance() const { return outlining_.values.tolerance; }

  KN_LineOutline draw(const KN_Stretch& stretch) {
    return KN_Buffer_Draw_Line_Stretch(op_, outlining_, stretch, image_);
  }

  std::vector<KN_LineOutline> draw_all() {
    std::vector<KN_LineOutline> outlines;
    for (const KN_Stretch& stretch : stretches_) outlines.push_back(draw(stretch));
    return outlines;
  }

  // The detours of a fine arc (walk.h) all meet in its centre: where they are too many for one
  // dissolve, the line is taken in pieces.
  KN_KeptShapes dissolve(const KN_Stretch& part, KN_LineOutline& outline, KN_BufferPieces pieces) {
    const bool on_track = &context_ != &op_.context;
    // Cutting stops once there are more pieces than the stretch's count. With a count of 20 and
    // pieces at 1, an overflow cuts into 8, a piece that overflows again is cut to 64, and there
    // the overflow is thrown.
    const bool divides = run_.green_first() && part.pieces <= part.count;
    const KN_Setup setup = on_track && !op_.options.one_sided() ? KN_Setup::Buffer_Dissolve
                                                                : KN_Setup::Buffer_Raw_Dissolve;
    const KN_RefusalWatch watch;
    try {
      return KN_Buffer_Dissolve_Outlines(op_, context_, {&outline, 1},
                                         {setup, tolerance(), !divides, pieces});
    } catch (const KN_Status& status) {
      // Only an overflow is answered by cutting. Other failures, and an overflow during which the
      // host refused something, go on to the caller.
      if (status.code != OV_CRACK_OVERFLOW || !divides || watch.host_refused()) throw;
    }
    KN_KeptShapes group;
    KN_Stretch piece = part;
    // Number and count are scaled together, so that the new pieces cover just the old one: piece 2
    // of 4 becomes pieces 16 to 23 of 32.
    piece.pieces *= kPieces;
    piece.piece *= kPieces;
    for (int32_t k = 0; k < kPieces; ++k, ++piece.piece) {
      KN_LineOutline drawn = draw(piece);
      // The pieces are asked for whole, since the group dissolve below joins them and gives the
      // form that the caller wants.
      std::ranges::move(dissolve(piece, drawn, KN_BufferPieces::whole), std::back_inserter(group));
    }
    return KN_Buffer_Dissolve_Group(op_, context_, group, pieces);
  }

  // Adds what of a part's buffer lies on the line's own side. False where the line has no two sides
  // to tell apart.
  bool split(const KN_LineOutline& outline, KN_KeptShapes& polygons, KN_KeptShapes& beside) {
    // The split would drop what lies beyond the edge of the span, away from the line.
    if (polygons.empty() || outline.drawn.crossed_edge) {
      // Copied, not moved, because dissolve_parts still moves the polygons into its list of whole
      // buffers.
      std::ranges::copy(polygons, std::back_inserter(beside));
      return true;
    }
    try {
      KN_KeptShapes pieces = timed("onesidedsplit", [&] {
        return KN_Buffer_OneSided_Split_Run(op_, context_, outline, polygons, tolerance());
      });
      std::ranges::move(pieces, std::back_inserter(beside));
      return true;
    } catch (const KN_STATUS status) {
      // Only this status keeps the buffer whole. Any other failure of the split fails the attempt.
      if (status != KN_STATUS_SIDE_PIECES) throw;
      log_whole({KN_KIND_ENGINE, status});
      return false;
    }
  }

  // A buffer that stays whole is logged like a line that is tried again.
  void log_whole(KN_Status status) const {
    if (!KN_Log_Enabled()) return;
    if (!KN_ThisThread.on_track)
      return KN_Log_Print_Both("Status %d/%d\n", status.kind, status.code);
    KN_Log_Print(KN_Log_Stream(), "Status %d/%d\nRecovery for feature/run %" PRId64 " Status %d\n",
                 status.kind, status.code, id_, status.code);
  }

  // A one-sided buffer is cut back to its side only if that can be done for all parts.
  KN_KeptShapes dissolve_parts(KN_BufferPieces pieces) {
    // Both lists are filled side by side, because a later part may turn out not to split, and then
    // the earlier parts are needed whole too. After the first such part no further split is tried.
    KN_KeptShapes whole, beside;
    bool splits = how_.splits;
    for (const KN_Stretch& part : stretches_) {
      KN_LineOutline outline = timed("rawgeneration", [&] { return draw(part); });
      KN_KeptShapes polygons =
          timed("rawdissolve", [&] { return dissolve(part, outline, pieces); });
      splits = splits && split(outline, polygons, beside);
      std::ranges::move(polygons, std::back_inserter(whole));
    }
    return splits ? std::move(beside) : std::move(whole);
  }

  // A part that is too small to leave anything does not cost the others their buffers.
  KN_KeptShapes green() {
    ++context_.buffer.stats.buffer_features;
    context_.buffer.stats.buffer_parts += KN_Shape_Read_Layout(line_.shape).parts;
    // A single stretch has nothing to be joined with, so its own dissolve may give the final form.
    // Several are kept whole until the heap merge and the group dissolve have joined them, and
    // only that last step works by parts.
    if (stretches_.size() == 1) return dissolve_parts(KN_BufferPieces::by_parts);
    KN_KeptShapes group =
        KN_Buffer_Merge_Heap(op_, context_, dissolve_parts(KN_BufferPieces::whole));
    return timed("groupdissolve", [&] {
      return KN_Buffer_Dissolve_Group(op_, context_, group, KN_BufferPieces::by_parts);
    });
  }

  KN_KeptShapes draw_on_tracks() {
    KN_KeptShapes polygons;
    const auto draw = [&](int32_t, const KN_Stretch& stretch, KN_WorkImage& line,
                          KN_WorkImage& outlines) {
      KN_LineOutline outline = KN_Buffer_Draw_Line_Stretch(op_, outlining_, stretch, line);
      outlines.add(op_.staged, outline.shape.feature());
    };
    KN_BufferTracks_Run(op_, line_, KN_FTYPE_LINE, stretches_, tolerance(), draw,
                        [&](KN_Feature& polygon) { polygons.emplace_back(polygon); });
    return polygons;
  }

  KN_LineResult red() {
    if (run_.finishes_each()) return {finish_alone()};
    // An attempt that runs on a track draws its stretches itself and does not start tracks of its
    // own.
    const bool on_track = &context_ != &op_.context;
    return op_.tracks && !on_track ? KN_LineResult{.polygons = draw_on_tracks()}
                                   : KN_LineResult{.outlines = draw_all()};
  }

  KN_KeptShapes finish_alone() {
    KN_KeptShapes polygons;
    // Being on a track is not tested here, since LinePass has its tracks take lines that are
    // finished by themselves in the green pass, which does not come this way.
    if (op_.tracks) {
      polygons =
          KN_Merge_Neighbours({context_, op_.graph, op_.staged, op_.target}, draw_on_tracks());
    } else {
      KN_OutlinePile pile;
      for (KN_LineOutline& outline : draw_all()) pile.add(std::move(outline));
      // A small pile goes through one dissolve that gives the final form at once. A larger one is
      // merged first and needs the group dissolve at the end.
      if (pile.is_small()) {
        std::vector<KN_LineOutline> outlines = pile.take();
        return KN_Buffer_Dissolve_Outlines(
            op_, context_, outlines,
            {KN_Setup::Buffer_Dissolve, tolerance(), true, KN_BufferPieces::by_parts});
      }
      polygons = KN_Buffer_Merge_Pile(op_, context_, pile, tolerance());
    }
    return KN_Buffer_Dissolve_Group(op_, context_, polygons, KN_BufferPieces::by_parts,
                                    tolerance());
  }

  const KN_LineRun& run_;
  KN_BufferOperation& op_;
  KN_Context& context_;
  const int64_t id_;  // of the source, which the feature does not have
  const KN_Feature line_;
  const KN_LineTry& how_;
  std::optional<KN_PointTable> ends_;
  KN_LineOutlining outlining_;
  KN_WorkImage image_;
  KN_StretchTable stretches_;
};

}  // namespace

// Mirrored, a line is swept in another order and rounds otherwise. Its sides stay what they were.
std::optional<KN_LineResult> KN_Buffer_Lines_Attempt(const KN_LineRun& run, KN_Context& context,
                                                     KN_BufferLine& line,
                                                     const KN_BufferValues& values,
                                                     const KN_LineTry& how) {
  // Flat ends that meet others are not flat.
  const bool is_flat = run.op.options.flat() && !run.op.options.one_sided() && !run.connection;
  // The direct outline is tried for lines finished by themselves, in the red pass or with flat
  // ends. A retry that is mirrored or leaves out the clean skips it, while one that only changes
  // the tolerance asks for it again. Without a buffer from it the full attempt follows.
  if (run.finishes_each() && (!how.green || is_flat) && !how.mirrored && !how.no_clean)
    if (auto buffer = KN_Buffer_Clear_Outline(run.op, line.shape.feature(), values)) {
      KN_LineResult result;
      result.buffers.push_back(std::move(*buffer));
      return result;
    }
  if (!how.mirrored) return Attempt(run, context, line, values, how).run();

  // Mirroring a copy leaves the line as it was for the next retry.
  KN_BufferLine mirrored = line;
  const OvGlobe* const globe = run.op.globe;  // its span must come to lie on itself
  // Mirroring takes x to sum - x. A box from 2 to 10 has the sum 12, so 3 becomes 9 and the box
  // stays in place; the same sum later turns the results back.
  const double sum = globe ? 2 * globe->meridian : KN_Shape_Box_X_Sum(line.shape.feature().shape);
  mirrored.shape.mirror(sum);
  // The mirrored parts run the other way, so start and end trade their counts: 1, 3, 2, 1 becomes
  // 3, 1, 1, 2. Without a connection there are no counts and nothing is swapped.
  for (std::size_t start = 0; start < mirrored.ends.size(); start += 2)
    std::swap(mirrored.ends[start], mirrored.ends[start + 1]);
  std::optional<KN_LineResult> result = Attempt(run, context, mirrored, values, how).run();
  if (!result) return result;
  // The polygons need no turning back. They come from the red pass of lines that are not finished
  // by themselves, and Recovery moves such a line to the green pass before it mirrors it.
  for (KN_KeptShape& buffer : result->buffers) buffer.mirror(sum);
  for (KN_LineOutline& outline : result->outlines) outline.shape.mirror(sum);
  return result;
}

KN_BufferLine KN_Buffer_Take_Line(const KN_LineRun& run, KN_Feature& feature,
                                  const KN_BufferValues& given) {
  KN_BufferOperation& op = run.op;
  std::vector<int32_t> ends;
  // The ends are counted before the host transforms the feature, while they still lie where the
  // connection knows them.
  if (run.connection)
    for (const KN_ShapeVertex& end : ends_of(feature.shape))
      ends.push_back(KN_LineConnectWork_Count_At(run.connection->work, end.x, end.y));
  const int64_t id = feature.id;
  KN_BufferValues values = given;
  knfeaturecache_Get_Feature_Values(op.zone_input(), feature, values.distance, values.chord_height);
  KN_Check(KN_Class_Transform_Feature(&op.input, true, &feature));
  // Values from the line's own row win over those gathered above, and the flag returned with them
  // tells Recovery that their chord height must still be adjusted.
  const std::optional<KN_BufferValues> own = KN_Buffer_Own_Values(feature, op.values);
  return {id, KN_KeptShape(feature), own.value_or(values), own.has_value(), std::move(ends)};
}

void KN_Buffer_Hand_Over(KN_BufferOperation& op, KN_LineResult& result, const KN_Feature* line) {
  const KN_Feature* const source = op.options.planar() ? nullptr : line;
  const auto finish = [&](KN_KeptShape& shape) {
    KN_Feature feature = shape.feature();
    if (source) feature.rows = source->rows;
    // On a track, or for a class of lines, the numbers come from the output's track counter and
    // not from the operation's context.
    if (op.to_lines || KN_ThisThread.on_track)
      feature.id = KN_Track_Next_Number(op.output);
    else
      KN_Check(KN_Fid_Get_New(&op.context, &op.output, &feature.id));
    KN_Check(KN_Class_Transform_Feature(&op.output, false, &feature));
    return feature;
  };
  for (KN_KeptShape& buffer : result.buffers) KN_Buffer_Keep(op, finish(buffer), source);
  for (KN_LineOutline& outline : result.outlines) {
    KN_Feature feature = finish(outline.shape);
    // The map is keyed by the new number, so this has to follow finish().
    if (source) KN_FidAliasMap_Insert(*op.ids.current, feature.id, source->id);
    KN_Buffer_Add(op, feature);
  }
}
