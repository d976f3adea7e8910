/*
 * Outlines of stretches are drawn, staged as areas and dissolved here, and each dissolve fills a
 * work image of its own. A drawn outline carries two tags taken from the engine's result record,
 * and staging renumbers them for the image. When the engine cannot tell the sides of the faces,
 * the outline dissolve falls back on making the faces singly, keeping those that the outlines wind
 * around and handing them to the group dissolve. Both dissolves count themselves in the context's
 * statistics and collect their results through the same helper.
 */
#include "buffer/passes/line_steps.h"

#include <algorithm>
#include <utility>

#include "buffer/winding.h"
#include "host/shape_measures.h"
#include "ovproc/run/line_tests.h"

namespace {

KN_BufferSink keep_in(KN_KeptShapes& shapes) {
  // The capture refers to the caller's vector, so the sink stays usable after this returns, but
  // only as long as that vector lives.
  return [&](KN_Feature& feature) { shapes.emplace_back(feature); };
}

KN_KeptShapes results_of(const KN_BufferOperation& op, KN_OverlayRequest& run,
                         KN_BufferPieces pieces) {
  KN_BufferWriting writing = pieces == KN_BufferPieces::by_parts
                                 ? KN_Buffer_By_Parts(op)
                                 : KN_BufferWriting{pieces == KN_BufferPieces::whole};
  // Set after the choice above, so that it holds for `by_parts` as well as for the two other
  // kinds.
  writing.host_numbers = false;
  KN_KeptShapes shapes;
  KN_Buffer_Write(op, run, writing, keep_in(shapes));
  return shapes;
}

// The number that a vertex has in an image, which leaves out repeated ones of shapes with values.
int32_t number_in_image(const int32_t* shape, int32_t number) {
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape);
  // Numbers count from 1. With z, m or ids, the vertices A, A, B give B the number 3 in the shape:
  // the loop finds one repeated pair before it, and the answer is 2. Only x and y are compared, so
  // two vertices that differ just in z count as repeated.
  if (!layout.has_z && !layout.has_m && !layout.has_ids) return number;
  int32_t repeated = 0;
  for (int32_t i = 1; i < number; ++i) {
    const KN_ShapeVertex a = KN_Shape_Vertex(shape, layout, i - 1);
    const KN_ShapeVertex b = KN_Shape_Vertex(shape, layout, i);
    repeated += a.x == b.x && a.y == b.y;
  }
  return number - repeated;
}

// Every face of the outlines is made, also those that lie in holes of the buffer.
KN_KeptShapes wound_faces(const KN_BufferOperation& op, KN_WorkImage& image, double tolerance,
                          std::span<KN_LineOutline> outlines) {
  KN_KeptShapes faces =
      results_of(op, *KN_Buffer_Dissolve_Image(image, KN_Setup::Buffer_Areas_From_Lines, tolerance),
                 KN_BufferPieces::polygons);
  std::vector<const int32_t*> face_shapes, outline_shapes;
  for (KN_KeptShape& face : faces) face_shapes.push_back(face.feature().shape);
  for (KN_LineOutline& outline : outlines) outline_shapes.push_back(outline.shape.feature().shape);
  // The answers stand in the order of `faces`. The pointers are borrowed from `faces` and
  // `outlines`, so no face may be moved out before this call is done.
  const std::vector<bool> wound = KN_Buffer_Wound_Faces(face_shapes, outline_shapes);
  KN_KeptShapes kept;
  for (std::size_t i = 0; i < faces.size(); ++i)
    if (wound[i]) kept.push_back(std::move(faces[i]));
  return kept;
}

}  // namespace

KN_LineOutline KN_Buffer_Draw_Line_Stretch(const KN_BufferOperation& op,
                                           const KN_LineOutlining& how, const KN_Stretch& stretch,
                                           KN_WorkImage& line) {
  const KN_StretchRun run(op, line, KN_Setup::Buffer_Lines_Raw, how.no_clean);
  run.request->control.SharedPointTable = how.ends;
  OvBufferLineResult result;
  KN_Check(Ovproc_Buffer_Lines(run.request->control, how.values, ov_buffer_side(op.options.side),
                               ov_buffer_end(op.options.end), stretch, result));

  const auto writer = KN_New_Writer(*run.request, *line);
  // Record 1 of this channel holds the tags. They number vertices of the shape as it is written,
  // which is why KN_Buffer_Stage_Outline has to convert them.
  const KN_ResultHeader header =
      KN_Write_Read_Record(*writer, KN_ResultWriter_Open_Channel(*writer, ".rte"), 1);
  KN_KeptShapes drawn;
  // An empty outline is to fail with the given status, so `drawn[0]` can be taken below without a
  // look at the size.
  KN_Write_Buffer_Outlines(*writer, op.target,
                           {.if_empty = KN_STATUS_RESULT_RECORD, .host_numbers = false},
                           kLeastValues, keep_in(drawn));
  return {std::move(drawn[0]), {header.first_tag, header.last_tag}, 0, result};
}

void KN_Buffer_Stage_Outline(const KN_BufferOperation& op, KN_WorkImage& image,
                             KN_LineOutline& outline) {
  const KN_Feature ring = outline.shape.feature();
  const auto [first, last] = outline.tags;
  // Both ends are converted, since a repeated vertex before the first tag shifts the last one too.
  image.add(op.staged, ring,
            {number_in_image(ring.shape, first), number_in_image(ring.shape, last)});
}

bool KN_Overlay_Check_Single_Input(KN_ClassImage& image) {
  const auto request = KN_New_Request(*image.context);
  KN_Request_Setup(*request, KN_Setup::Test_Line_Self, {.images = {&image}});
  bool meets = false;
  KN_Check(Ovproc_Test_Line_Self_Intersect(request->control, meets));
  return meets;
}

KN_KeptShapes KN_Buffer_Dissolve_Outlines(const KN_BufferOperation& op, KN_Context& context,
                                          std::span<KN_LineOutline> outlines,
                                          const KN_OutlineDissolve& how) {
  // Counted before the run, so dissolves that fail are in the number too.
  ++context.buffer.stats.buffer_dissolves;
  KN_WorkImage image(context, op.graph);
  for (KN_LineOutline& outline : outlines) KN_Buffer_Stage_Outline(op, image, outline);
  // The watch has to stand before the run starts. If the host has refused meanwhile, even
  // OV_FACE_SIDES is thrown on, and the second way is not tried.
  const KN_RefusalWatch watch;
  try {
    // The empty list replaces the default failures after which the grid is run again, so without
    // `overloads` the first failure is final.
    const KN_BufferRun run = how.overloads
                                 ? KN_Buffer_Dissolve_Image(image, how.setup, how.tolerance)
                                 : KN_Buffer_Dissolve_Image(image, how.setup, how.tolerance, {});
    return results_of(op, *run, how.pieces);
  } catch (const KN_Status& status) {
    if (status.code != OV_FACE_SIDES || watch.host_refused()) throw;
  }
  // The image still holds the staged outlines, so they are dissolved again without being staged
  // anew. The faces then go to the group dissolve with its default tolerance of 0, which also adds
  // one to `group_dissolves`.
  KN_KeptShapes faces = wound_faces(op, image, how.tolerance, outlines);
  return KN_Buffer_Dissolve_Group(op, context, faces, how.pieces);
}

KN_KeptShapes KN_Buffer_Dissolve_Group(const KN_BufferOperation& op, KN_Context& context,
                                       KN_KeptShapes& group, KN_BufferPieces pieces,
                                       double tolerance) {
  ++context.buffer.stats.group_dissolves;
  KN_WorkImage image(context, op.graph);
  // The caller's group is emptied before the run, so it is gone even when the dissolve throws.
  for (KN_KeptShape& area : std::exchange(group, {})) image.add(op.staged, area.feature());
  // A tolerance other than 0 selects the band setup, and names a second failure, besides the
  // overflow, that the run may be repeated after.
  const KN_BufferRun run =
      tolerance != 0 ? KN_Buffer_Dissolve_Image(image, KN_Setup::Buffer_Band_Dissolve, tolerance,
                                                {OV_CRACK_OVERFLOW, OV_STORE_CONTRADICTION})
                     : KN_Buffer_Dissolve_Image(image, KN_Setup::Buffer_Group_Dissolve, tolerance);
  return results_of(op, *run, pieces);
}
